#pragma once

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObject.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

/// A test in a started engine with one context, which writes its console lines into `console`. Tests that
/// need more classes register them in their constructor's body and call MakeContext again.
class EngineTest : public testing::Test
{
protected:
    EngineTest();
    ~EngineTest() override;

    /// Ends the present context and makes a new one.
    void MakeContext();

    template <class T = QXObject>
    T* Create(QXClassId id, const char* name = nullptr, std::uint32_t options = 0)
    {
        return static_cast<T*>(context->CreateObject(id, name, options));
    }

    /// Writes a scene file of the objects.
    QXResult SaveObjects(const std::string& path, const std::vector<QXObject*>& objects);

    QXEngineContext* context = nullptr;
    std::string console;
};

/*
 * Declares a parameter that gives access to a variable: the value access of its base classes is
 * overridden, so code that works with parameters in general reaches the variable's value through
 * the same calls.
 */
#pragma once

#include "behavior/QXParameterLocal.h"

class QXVariable;

/// A local parameter whose value is that of a named variable.
class QXParameterVariable final : public QXParameterLocal
{
public:
    explicit QXParameterVariable(QXEngineContext* context, const char* name = nullptr);
    ~QXParameterVariable() override;

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    // ReadWord and ReadObjectValue of QXParameter go through ReadValueAddress, so they follow its
    // override here without one of their own.
    QXResult CopyValueOut(void* destination, bool refresh) override;
    QXResult StoreValue(const void* source, int size) override;
    QXResult TakeValueFrom(QXParameter* other, bool refresh) override;
    void* ReadValueAddress(bool refresh) override;
    void* WriteValueAddress() override;
    QXResult ParseValueText(const char* text) override;
    int FormatValueText(char* buffer, bool refresh) override;

    QXResult BindVariable(const char* name);

private:
    QXVariable* variable = nullptr;
};

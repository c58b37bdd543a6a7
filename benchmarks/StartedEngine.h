#pragma once

#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"

/// A started engine with one context.
class StartedEngine
{
public:
    /// Calls the function, which may register more classes and managers, before the context is made.
    explicit StartedEngine(void (*prepare)() = nullptr)
    {
        QXStartEngine(nullptr);
        if (prepare != nullptr)
            prepare();
        QXNewContext(context, nullptr, nullptr);
    }
    ~StartedEngine()
    {
        QXDeleteContext(context);
        QXStopEngine();
    }
    StartedEngine(const StartedEngine&) = delete;
    StartedEngine& operator=(const StartedEngine&) = delete;

    QXEngineContext* context = nullptr;
};

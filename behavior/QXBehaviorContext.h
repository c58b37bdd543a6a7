#pragma once

#include "Sources/QXTypes.h"

/// What the functions of a building block are called with.
struct QXBehaviorContext
{
    QXBehavior* behavior = nullptr;
    float elapsedMilliseconds = 0.0f; ///< since the previous frame
    QXEngineContext* context = nullptr;
    QXScene* currentScene = nullptr;
    QXRenderContext* renderContext = nullptr; ///< the one being drawn
    int message = 0;                          ///< callback message
    void* callbackArgument = nullptr;
};

/// What the run function of a building block answers.
struct QXBehaviorResult
{
    enum : int
    {
        Done = 0,
        RunAgain = 1, ///< in the next frame
        Failed = 0xA000,
        NoTarget = 0xA004,
        BadInput = 0xA008,
    };
};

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

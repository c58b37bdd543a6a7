#pragma once

#include <cstdint>

/// What a render context did in one frame. Times are milliseconds; none is part of another.
struct QXFrameStatistics
{
    std::int32_t rasterizerWords[4] = {}; ///< for rasterizers that draw
    std::int32_t drawnMeshes = 0;
    float framesPerSecond = 0.0f;
    std::int32_t skippedStates = 0; ///< render states that had their value already
    std::int32_t writtenStates = 0;
    float preRenderTime = 0.0f; ///< callbacks before the 3D scene
    float walkTime = 0.0f;      ///< through the scene graph
    float sortTime = 0.0f;      ///< of transparent entities
    float sceneTime = 0.0f;     ///< rest of the 3D scene
    float entity3dTime = 0.0f;
    float skinTime = 0.0f;
    float layerTime = 0.0f; ///< rest of the 2D layers
    float entity2dTime = 0.0f;
    float callbackTime = 0.0f; ///< callbacks after the 3D scene
    float presentTime = 0.0f;
    float clearTime = 0.0f;
};

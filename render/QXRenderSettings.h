/*
 * Holds the render engine's adjustable values and some of its measurements as plain public fields,
 * grouped by the prefix of their variable names. Every field has an initial value, so a freshly
 * made object is a complete set of defaults; QXGetRenderSettings relies on this when a context has
 * no render manager. Changing an initial value here therefore also changes what such callers see.
 */
#pragma once

#include "mathlib/pictures/JxImageDesc.h"

#include <cstdint>

/// Storage of the render engine's named variables. The values here are the defaults.
struct QXRenderSettings
{
    // "QX2_3D/..."
    std::int32_t forceLinearFog = 0;
    std::int32_t enableScreenDump = 0;
    std::int32_t enableDebugMode = 0;
    std::int32_t vertexCache = 16; ///< vertices
    // As a count of refreshes, 2 would mean 30 frames a second on a 60 Hz screen.
    std::int32_t forceVblRate = 0; ///< screen refreshes a frame; 0 for the usual rate
    std::int32_t batchingDisable = 0;
    std::int32_t enableRefRasterizer = 0;
    std::int32_t debugModeLineCount = 10;
    std::int32_t sortTransparentObjects = 1;
    std::int32_t textureCacheManagement = 1;
    std::int32_t forceSoftware = 0;
    std::int32_t disableFilter = 0;
    std::int32_t disableDithering = 0;
    std::int32_t disableMipmap = 0;
    std::int32_t disableSpecular = 0;
    std::int32_t disablePerspectiveCorrection = 0;
    std::int32_t disableTexturesFlushing = 0;
    std::int32_t usePixelFog = 1;
    std::int32_t disableAnimationSorting = 0;
    std::int32_t antialias = 0; ///< samples
    std::int32_t maxAnisotropy = 2;
    // Both formats are stored as plain integers but hold JxPixelFormats numbers.
    std::int32_t textureVideoFormat = JxPixelFormats::Argb8888;
    std::int32_t spriteVideoFormat = JxPixelFormats::Argb8888;
    std::int32_t bitmapSystemCaching = 0;
    std::int32_t displayObjectInformation = 0;
    std::int32_t dx5LightingModel = 1;
    std::int32_t linkLightMapTransparency = 0;
    std::int32_t forceGpuFlushing = 0; ///< frames
    std::int32_t saveOptimizedMesh = 1;
    std::int32_t forceTwoSidedLighting = 0;
    std::int32_t offscreenMultiSampledBuffer = 0;

    // "Profiling/..."; the first three are results
    std::int32_t renderStateCacheHit = 0;
    std::int32_t renderStateCacheMiss = 0;
    float averageFps = 0.0f;
    std::int32_t profilingBar = 0;
    std::int32_t profilingHistogram = 0;
    // The default amounts to one second.
    float profilingHistogramRate = 1000.0f; ///< milliseconds

    // "Points Cloud/..."; from pointsTreeMemory on they are results, in bytes and milliseconds
    std::int32_t pointsPerVertexBuffer = 135535;
    float pointsMaxFillTime = 50.0f; ///< milliseconds
    float pointsDefaultPrecision = 0.000005f;
    float pointsMinSize = 1.0f;
    // With the minimum above, the defaults span sizes from 1 to 128.
    float pointsMaxSize = 128.0f;
    std::int32_t pointsTreeMemory = 0;
    std::int32_t pointsAttributeMemory = 0;
    std::int32_t pointsVideoMemory = 0;
    std::int32_t pointsCount = 0;
    std::int32_t pointsDrawn = 0;
    std::int32_t pointsBuffersDrawn = 0;
    float pointsLoadingTime = 0.0f;
    float pointsLodTime = 0.0f;
    float pointsCullingTime = 0.0f;
    float pointsFillTime = 0.0f;
};

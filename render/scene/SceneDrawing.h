#pragma once

#include "mathlib/math/JxRect.h"
#include "mathlib/math/JxVector.h"

#include <cstdint>

class QXRenderContext;
class RQX3dEntity;

/// One drawing of the scene graph: what the graph knows and asks of the render context that it is drawn for.
class SceneDrawing
{
public:
    virtual ~SceneDrawing() = default;

    /// Draws the entity now, or keeps it until the walk is over.
    virtual void DrawEntity(RQX3dEntity& entity, std::uint32_t drawFlags) = 0;

    /// Draws into a part of the view only, given in pixels, until the whole is asked for again.
    virtual void NarrowView(const JxRect& pixels) = 0;
    virtual void RestoreView() = 0;

    QXRenderContext* renderContext = nullptr;
    std::int32_t frame = 0; ///< the render context's frame number
    bool overridesMaterials = false;
    JxVec3 viewpoint;              ///< in the world
    float sortMilliseconds = 0.0f; ///< time that the last sort of transparent entities took
};

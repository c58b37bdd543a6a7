#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/math/JxRect.h"
#include "mathlib/math/JxVector.h"

#include <cstdint>

class QXRenderContext;
class RenderNode;
class RQX3dEntity;

/// One drawing of the scene graph: what the graph knows and asks of the render context that it is drawn for.
class SceneDrawing
{
public:
    /// An entity that has to wait for the opaque ones.
    struct BlendedEntity
    {
        RenderNode* node = nullptr;
        float nearest = 0.0f; ///< depths of its box
        float farthest = 0.0f;
    };
    /// What a walk collects on its way.
    struct Lists
    {
        JxArray<BlendedEntity> blended;
        JxArray<RenderNode*> siblings; ///< those still to be visited, on all levels above the present node
    };

    virtual ~SceneDrawing() = default;

    /// Draws the entity now, or keeps it until the walk is over.
    virtual void DrawEntity(RQX3dEntity& entity, std::uint32_t drawFlags) = 0;

    /// Draws into a part of the view only, given in pixels, until the whole is asked for again.
    virtual void NarrowView(const JxRect& pixels) = 0;
    virtual void RestoreView() = 0;

    QXRenderContext* renderContext = nullptr;
    bool overridesMaterials = false;
    JxVec3 viewpoint;              ///< in the world
    float sortMilliseconds = 0.0f; ///< time that the last sort of blended entities took
    Lists lists;
};

/*
 * Tells a draw pass whether an entity is drawn at all, whether it goes with the blended ones, and
 * which of two blended entities comes first from a viewpoint.
 */
#include "entities/Entity3d.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/JxPlane.h"

using RenderFlags = QX3dRenderFlags;

bool RQX3dEntity::WantsDrawing() const
{
    if ((renderFlags & RenderFlags::Shown) == 0)
        return false;
    return GetDrawCallbacks() != nullptr ||
           (activeMesh != nullptr && (activeMesh->GetMeshFlags() & QXMeshFlags::Visible) != 0);
}

bool RQX3dEntity::NeedsBlending() const
{
    if ((renderFlags & RenderFlags::DrawnFirst) != 0)
        return false;
    return (renderFlags & RenderFlags::BlendingForced) != 0 ||
           (activeMesh != nullptr && activeMesh->IsDrawnTransparent());
}

void RQX3dEntity::GetScreenExtents(JxRect& out) const
{
    out = screenExtents;
}

int RQX3dEntity::CompareTransparentDepth(const RQX3dEntity& other, const JxVec3& viewpoint) const
{
    constexpr float flat = 1.1920929e-7f;

    const JxVec3 size = localBox.max - localBox.min;
    // Looks for an axis without extent, z first, then y, then x; -1 means that the box is solid.
    int axis = 2;
    while (axis >= 0 && size[axis] >= flat)
        --axis;
    if (axis >= 0) {
        // The plane of a flat entity parts what is in front of it from what is behind.
        const JxPlane plane = JxPlane::FromNormalAndPoint(worldMatrix.GetRow(axis), worldMatrix.GetRow(3));
        // Signed distances: 2 * 5 puts the other box on the viewer's side and gives 1, -2 * 5
        // gives -1. With 0 the boxes decide.
        const float side = plane.DistanceToBox(other.worldBox) * plane.DistanceTo(viewpoint);
        if (side != 0.0f)
            return side > 0.0f ? 1 : -1;
    }
    return worldBox.CompareSeenFrom(other.worldBox, viewpoint);
}

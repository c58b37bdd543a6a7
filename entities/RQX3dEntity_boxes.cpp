/*
 * Computes an entity's bounding box in its own frame and in the world, the box around its subtree
 * and its bounding radius. GetBox runs RecomputeBox on each call, which takes the box from the
 * mesh or from the bones of the skin. BoxForced lets a caller's box stand in for these until
 * ForceBox gets null, and HasBox is off while the boxes are mere points.
 */
#include "animation/QXSkin.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/RQXMesh.h"

#include <algorithm>

using RenderFlags = QX3dRenderFlags;

void RQX3dEntity::InvalidateBox()
{
    renderFlags &= ~RenderFlags::BoxCurrent;
    node.InvalidateBox();
}

void RQX3dEntity::RecomputeBox(bool)
{
    if ((renderFlags & RenderFlags::BoxForced) != 0) {
        renderFlags |= RenderFlags::HasBox;
        worldBox.SetTransformed(localBox, worldMatrix);
        return;
    }
    // Both boxes shrink to a point, the entity's position in the world and zero in its own frame.
    // With HasBox off, GetBoundingRadius gives 0.
    if (activeMesh == nullptr) {
        worldBox = {worldMatrix.GetRow(3), worldMatrix.GetRow(3)};
        localBox = {JxZeroVec3, JxZeroVec3};
        renderFlags &= ~RenderFlags::HasBox;
        return;
    }
    if (skin != nullptr) {
        // The vertices of the mesh stand where the entity that was drawn last wants them.
        skin->ComputeBonesBox(localBox, this);
        const int skinned = skin->CountVertices();
        if (skinned == 0 || skinned < activeMesh->GetDeformVertexCount())
            localBox.GrowToBox(activeMesh->GetLocalBox()); // it moves no vertex
        localBox.Inflate(static_cast<RQXMesh*>(activeMesh)->GetBlendShapeReach());
    } else {
        const JxBox& meshBox = activeMesh->GetLocalBox();
        // Comparing the boxes catches a mesh that changed without a call of InvalidateBox. A
        // change of worldMatrix is not noticed here, so it has to clear BoxCurrent or the world
        // box stays behind.
        if ((renderFlags & RenderFlags::BoxCurrent) != 0 && localBox == meshBox)
            return;
        localBox = meshBox;
    }
    worldBox.SetTransformed(localBox, worldMatrix);
    renderFlags |= RenderFlags::HasBox | RenderFlags::BoxCurrent;
}

const JxBox& RQX3dEntity::GetBox(bool local)
{
    RecomputeBox(!local);
    return local ? localBox : worldBox;
}

void RQX3dEntity::ForceBox(const JxBox* box, bool local)
{
    if (box == nullptr) {
        renderFlags &= ~RenderFlags::BoxForced;
        InvalidateBox();
        return;
    }
    if (local) {
        localBox = *box;
        worldBox.SetTransformed(localBox, worldMatrix);
    } else {
        worldBox = *box;
        localBox.SetTransformed(worldBox, GetWorldToLocal());
    }
    node.InvalidateBox();
    renderFlags |= RenderFlags::BoxForced | RenderFlags::HasBox;
}

const JxBox& RQX3dEntity::GetSubtreeBox(bool local)
{
    if (local && children.IsEmpty()) {
        RecomputeBox(true);
        return localBox;
    }
    node.ComputeHierarchyBox();
    if (!local)
        return node.GetBox();
    subtreeBox.SetTransformed(node.GetBox(), GetWorldToLocal());
    return subtreeBox;
}

bool RQX3dEntity::GetCentre(JxVec3& out)
{
    if (activeMesh == nullptr) {
        out = worldMatrix.GetRow(3);
        return false;
    }
    PointToFrame(out, activeMesh->GetBoxCenter());
    return true;
}

float RQX3dEntity::GetBoundingRadius()
{
    if (activeMesh != nullptr) {
        JxVec3 scale;
        GetScaling(scale, false);
        return activeMesh->GetRadius() * std::max({scale.x, scale.y, scale.z});
    }
    RecomputeBox(true);
    if ((renderFlags & RenderFlags::HasBox) == 0)
        return 0.0f;
    // Half the longest side in the world: half sizes of 1, 2 and 3 give 3.
    const JxVec3 half = worldBox.HalfSize();
    return std::max({half.x, half.y, half.z});
}

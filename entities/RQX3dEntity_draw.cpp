/*
 * Draws an entity, at once or by way of the render batcher, and also answers picking rays and
 * orders transparent entities by depth. Draw is the way in: unless FrustumTested is still set from
 * an earlier test, it runs TestFrustum, and then it files the entity with the batcher or calls
 * DrawDirectly. Callbacks run around the shape and may delete the entity, draw other views or
 * change the mesh, so several steps check or restore state after them. A mesh may be shared, and
 * posedStamp tells whether its vertices still stand in the pose of this entity.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/objects/QXRenderContext.h"
#include "animation/QXSkin.h"
#include "entities/RQX3dEntity.h"
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/math/JxIntersect.h"
#include "mathlib/math/JxPlane.h"
#include "mathlib/math/JxTransform.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"
#include "render/RunTimed.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/ScopedStates.h"
#include "render/scene/RenderBatcher.h"

#include <optional>

using RenderFlags = QX3dRenderFlags;
using NodeFlags = RenderNode::Flags;

namespace {

/// Null when there is nothing to draw on.
QXRasterizerContext* RasterizerOf(const QXRenderContext* renderContext)
{
    return renderContext != nullptr ? renderContext->RasterizerContext() : nullptr;
}

/// From the entity's frame to clip space, when the main render context looks from the viewpoint.
const JxMat4* FindClipMatrix(const RQX3dEntity& entity, const RQX3dEntity* viewpoint, JxMat4& matrix)
{
    const QXEngineContext* const context = entity.GetContext();
    const QXRenderContext* const main = context != nullptr ? context->GetMainRenderContext() : nullptr;
    QXRasterizerContext* const rasterizer = RasterizerOf(main);
    // Clip space only means something for the view that is being asked about, so any other
    // viewpoint gives null and IntersectRay goes on without a matrix.
    if (rasterizer == nullptr || viewpoint == nullptr || main->Viewpoint() != viewpoint)
        return nullptr;
    return &JxMultiplyMatrices(matrix, rasterizer->GetViewProjectionMatrix(), entity.GetWorldTransform());
}

} // namespace

bool RQX3dEntity::WantsDrawing() const
{
    // Callbacks are reason enough to draw, even without a visible mesh.
    return (renderFlags & RenderFlags::Shown) != 0 && (GetDrawCallbacks() != nullptr || IsShapeShown());
}

bool RQX3dEntity::IsShapeShown() const
{
    return activeMesh != nullptr && (activeMesh->GetMeshFlags() & QXMeshFlags::Visible) != 0;
}

bool RQX3dEntity::NeedsBlending() const
{
    // DrawnFirst wins over BlendingForced and over a transparent mesh.
    if ((renderFlags & RenderFlags::DrawnFirst) != 0)
        return false;
    return (renderFlags & RenderFlags::BlendingForced) != 0 ||
           (activeMesh != nullptr && activeMesh->IsDrawnTransparent());
}

// In view or not

bool RQX3dEntity::NoteVisibility(QXBoxVisibility visibility)
{
    // Both flags are cleared first, so a box that is partly in view leaves neither of them set.
    node.ChangeFlags(0, NodeFlags::FullyInside | NodeFlags::FullyOutside);
    if (visibility == QXBoxVisibility::Inside)
        node.ChangeFlags(NodeFlags::FullyInside, 0);
    else if (visibility == QXBoxVisibility::Outside)
        node.ChangeFlags(NodeFlags::FullyOutside, 0);
    return visibility != QXBoxVisibility::Outside;
}

bool RQX3dEntity::TestFrustum(QXRenderContext* renderContext, std::uint32_t drawFlags)
{
    QXRasterizerContext* const rasterizer = RasterizerOf(renderContext);
    if (rasterizer == nullptr)
        return false;
    // Cleared before the test and set again only at its end, so each early return leaves the
    // entity untested.
    renderFlags &= ~RenderFlags::FrustumTested;
    const bool wantsExtents = (drawFlags & QX3dDrawFlags::ExtentsMask) != 0;
    // The minima lie above the maxima, which marks an empty rectangle until the visibility test
    // writes real extents.
    if (wantsExtents)
        screenExtents = {1e8f, 1e8f, -1e8f, -1e8f};

    // With neither a forced box nor a mesh, FindShapeBox succeeds and leaves this point at the
    // origin, so an entity that has only callbacks is tested by its position.
    JxBox box{{}, {}};
    if (!FindShapeBox(box))
        return NoteVisibility(QXBoxVisibility::Outside);
    // The box is in the entity's frame, so the world matrix must be in place before the test. A
    // caller that passes MatrixIsSet has seen to that already.
    if ((drawFlags & QX3dDrawFlags::MatrixIsSet) == 0)
        rasterizer->SetTransform(QXTransformKind::World, worldMatrix);
    if (!NoteVisibility(
            rasterizer->ComputeBoxVisibility(box, false, wantsExtents ? &screenExtents : nullptr)))
        return false;
    renderFlags |= RenderFlags::FrustumTested;
    return true;
}

bool RQX3dEntity::FindShapeBox(JxBox& box)
{
    constexpr std::uint32_t forced = RenderFlags::BoxForced | RenderFlags::HasBox;
    if ((renderFlags & forced) == forced) {
        box = localBox;
    } else if (activeMesh != nullptr) {
        // Patches get their vertices here, so this comes before the vertex count and the box are
        // read.
        static_cast<RQXMesh*>(activeMesh)->TessellatePatches();
        if (activeMesh->GetVertexCount() == 0)
            return false;
        // RecomputeBox would notice the new box by itself, but InvalidateBox also tells the node,
        // on which the boxes of the hierarchy rest.
        if (skin == nullptr && localBox != activeMesh->GetLocalBox())
            InvalidateBox();
        box = GetBox(true);
    }
    return true;
}

bool RQX3dEntity::TestFrustumHierarchy(QXRenderContext* renderContext)
{
    QXRasterizerContext* const rasterizer = RasterizerOf(renderContext);
    if (rasterizer == nullptr)
        return false;
    // Callbacks may draw anywhere, so what encloses nothing is looked at entity by entity.
    return NoteVisibility(node.ComputeHierarchyBox()
                              ? rasterizer->ComputeBoxVisibility(node.GetBox(), true, nullptr)
                              : QXBoxVisibility::Partial);
}

void RQX3dEntity::GetScreenExtents(JxRect& out) const
{
    out = screenExtents;
}

// Drawing

bool RQX3dEntity::Draw(QXRenderContext* renderContext, std::uint32_t drawFlags)
{
    QXRasterizerContext* const rasterizer = RasterizerOf(renderContext);
    // False means that there was nothing to draw or to draw on. An entity that is out of view
    // still gives true.
    if (rasterizer == nullptr || (activeMesh == nullptr && GetDrawCallbacks() == nullptr && !IsShapeShown()))
        return false;
    JxCycleTimer timer;
    timer.Start();
    // A test made ahead of this call is not repeated. Other entities may have set their own world
    // matrix since then, so the direct path sets this one again.
    const bool wasTested = (renderFlags & RenderFlags::FrustumTested) != 0;
    if (!wasTested && !TestFrustum(renderContext, drawFlags)) {
        ListDraw(*renderContext, "Skipped", timer.ElapsedMilliseconds());
        return true;
    }

    // Lasts to the end of the method, and so spans the callbacks and the checks for deletion that
    // follow them.
    const QXObjectHold hold(GetContext());
    RenderBatcher* const batcher = renderContext->GetActiveBatcher();
    if (batcher != nullptr && !CanBeBatched()) {
        // Comes back here when the batches are drawn.
        batcher->GetPriorityGroup(GetDrawOrder()).directEntities.PushBack(this);
        // FrustumTested stays set, so the later call skips the test and sets the world matrix
        // itself.
        return true;
    }
    const JxRect extents = screenExtents; // callbacks may draw other views
    if (batcher != nullptr) {
        DrawIntoBatch(*renderContext, batcher->GetPriorityGroup(GetDrawOrder()));
    } else {
        if (wasTested && (drawFlags & QX3dDrawFlags::MatrixIsSet) == 0)
            rasterizer->SetTransform(QXTransformKind::World, worldMatrix);
        DrawDirectly(*renderContext);
    }
    // Cleared even when a callback has deleted the entity, so the next draw tests afresh.
    renderFlags &= ~RenderFlags::FrustumTested;
    if (IsMarkedForDeletion())
        return true;

    if ((drawFlags & QX3dDrawFlags::ExtentsMask) != 0)
        renderContext->AddExtents(extents, this);
    else
        renderContext->RecordDrawnObject(this);
    // The shape is only filed so far, so there is no drawing time to list and no object
    // information to show.
    if (batcher != nullptr)
        return true;
    QXRenderManager* const manager = QXGetRenderManager(GetContext());
    if (manager != nullptr && manager->GetSettings().enableDebugMode != 0)
        manager->DrawObjectInformation(renderContext, *this);
    ListDraw(*renderContext, "", timer.ElapsedMilliseconds());
    return true;
}

/// Batches are drawn when the whole frame is known. By then another entity may have given the mesh its own
/// shape, and the rasterizer's blend matrices.
bool RQX3dEntity::CanBeBatched() const
{
    if (skin != nullptr || (activeMesh != nullptr && activeMesh->GetBlendShapeCount() != 0))
        return false;
    if (GetDrawCallbacks() != nullptr && GetDrawCallbacks()->ForcesDrawingAlone())
        return false;
    if (activeMesh != nullptr && !static_cast<const RQXMesh*>(activeMesh)->CanBeBatched())
        return false;
    // Object information is drawn on the direct path alone, so asking for it keeps entities out of
    // the batches.
    QXRenderManager* const manager = QXGetRenderManager(GetContext());
    return manager == nullptr || manager->GetSettings().displayObjectInformation == 0;
}

void RQX3dEntity::DrawIntoBatch(QXRenderContext& renderContext, BatchPriorityGroup& group)
{
    // The callbacks may clear the list that they stand in.
    const std::shared_ptr<QXDrawCallbacks> callbacks = GetDrawCallbacks();
    if (callbacks != nullptr)
        RunPreCallbacks(renderContext, [&] { callbacks->RunPreCallbacks(&renderContext, this); });
    // A pre callback may have deleted the entity. Then neither its shape nor its post callbacks
    // follow.
    if (IsMarkedForDeletion())
        return;
    if (IsShapeShown())
        FileShape(renderContext, group);
    if (callbacks != nullptr)
        RunTimed(renderContext, [&] { callbacks->RunPostCallbacks(&renderContext, this); });
}

void RQX3dEntity::FileShape(QXRenderContext& renderContext, BatchPriorityGroup& group)
{
    static_cast<RQXMesh*>(activeMesh)->Draw(&renderContext, this, &group);
}

void RQX3dEntity::DrawDirectly(QXRenderContext& renderContext)
{
    QXRasterizerContext& rasterizer = *renderContext.RasterizerContext();
    std::optional<ScopedRenderState> winding;
    // Mirroring turns the triangles around, so the winding is set to the opposite of its usual
    // value. The optional lives as long as the method, so the callbacks run under the same
    // winding. For an entity that is not mirrored the state is left alone.
    if (IsShapeMirrored(false)) {
        winding.emplace(rasterizer, QXRenderStateId::InverseWinding);
        winding->Set(winding->Usual() == 0);
    }

    // The callbacks may clear the list that they stand in. They also choose levels of detail, which are
    // deformed as they are drawn.
    const std::shared_ptr<QXDrawCallbacks> callbacks = GetDrawCallbacks();
    const bool deformsLate = activeMesh != nullptr && activeMesh->HasProgressiveMesh();
    if (!deformsLate)
        DeformMesh(&renderContext);
    if (callbacks != nullptr)
        RunPreCallbacks(renderContext, [&] { callbacks->RunPreCallbacks(&renderContext, this); });
    if (IsMarkedForDeletion())
        return;
    if (deformsLate)
        DeformMesh(&renderContext);
    // An override takes the place of the shape and runs even when the mesh is hidden.
    if (callbacks != nullptr && callbacks->HasOverride())
        callbacks->RunOverride(&renderContext, this);
    else if (IsShapeShown())
        DrawShape(renderContext, rasterizer);
    if (callbacks != nullptr && !IsMarkedForDeletion())
        RunTimed(renderContext, [&] { callbacks->RunPostCallbacks(&renderContext, this); });
}

// Runs the callbacks and compares the context's counter before and after. When it has moved, the
// callbacks may have drawn other views, which replaces the world matrix and may pose a shared mesh
// for another entity, so both are set up again.
void RQX3dEntity::RunPreCallbacks(QXRenderContext& renderContext, const std::function<void()>& run)
{
    const auto countFrames = [this] { return GetContext() != nullptr ? GetContext()->ChangeCounter : 0; };
    const std::int32_t framesBefore = countFrames();
    RunTimed(renderContext, run);
    if (countFrames() == framesBefore || IsMarkedForDeletion())
        return;
    // Called for its effects, not its answer: without flags it sets the world matrix of this
    // entity again and renews the visibility of its node.
    TestFrustum(&renderContext, 0);
    DeformMesh(&renderContext);
    // DrawShape makes the entity current after it has prepared the skin, so only then do the blend
    // matrices have to be written again. Before that, DrawShape still does it.
    const bool isMeshBeingDrawn = renderContext.GetCurrentEntity() == this;
    if (skin != nullptr && isMeshBeingDrawn)
        skin->PrepareHardwareSkinning(renderContext.RasterizerContext(), this);
}

/// Moves the vertices of the active mesh to where this entity wants them.
void RQX3dEntity::DeformMesh(QXRenderContext* renderContext)
{
    if (activeMesh == nullptr)
        return;
    FitShapeWeights();
    auto& mesh = static_cast<RQXMesh&>(*activeMesh);
    // For the rasterizer the skin writes its pose at rest, for itself it begins with that of the shapes.
    const bool inHardware = skin != nullptr && skin->CanSkinInHardware(this, renderContext);
    if (inHardware)
        skin->DeformMesh(this, renderContext);
    if (!shapeWeights.IsEmpty())
        mesh.ApplyBlendShapes(*this, renderContext, shapeWeights);
    if (skin != nullptr && !inHardware)
        skin->DeformMesh(this, renderContext);
    // Zero stands for vertices that do not hold the pose. Hardware skinning leaves them at rest,
    // so RestorePose has to deform them before they are used for picking.
    posedStamp = inHardware ? 0 : mesh.GetPositionStamp();
}

void RQX3dEntity::RestorePose()
{
    // A mesh with neither skin nor blend shapes has only one pose. Otherwise the vertices are
    // moved again when their stamp shows that something else has written them since, or when the
    // skin finds its pose outdated.
    const bool isPosed = activeMesh != nullptr && (skin != nullptr || activeMesh->GetBlendShapeCount() != 0);
    if (isPosed && (posedStamp != static_cast<const RQXMesh*>(activeMesh)->GetPositionStamp() ||
                    (skin != nullptr && skin->IsPoseOutdated(*this))))
        DeformMesh(nullptr);
}

bool RQX3dEntity::IsShapeMirrored(bool local) const
{
    const bool isPoseMirrored = skin != nullptr && skin->IsPoseMirrored(*this);
    // Two mirrorings cancel out: a mirrored pose under a mirrored matrix gives true != true, so
    // false. In the entity's own frame only the pose counts.
    return isPoseMirrored != (!local && (renderFlags & RenderFlags::Mirrored) != 0);
}

void RQX3dEntity::DrawShape(QXRenderContext& renderContext, QXRasterizerContext& rasterizer)
{
    if (skin != nullptr)
        skin->PrepareHardwareSkinning(&rasterizer, this);
    RQX3dEntity* const previous = renderContext.GetCurrentEntity();
    // The former entity is put back afterwards, since a draw may happen inside that of another
    // entity.
    renderContext.SetCurrentEntity(this);
    activeMesh->Draw(&renderContext, this);
    renderContext.SetCurrentEntity(previous);
    if (skin != nullptr) {
        // Blending is switched off again, or the next mesh without a skin would be moved by these
        // matrices.
        rasterizer.WriteRenderState(QXRenderStateId::VertexBlend, 0);
        rasterizer.WriteRenderState(QXRenderStateId::IndexedVertexBlend, 0);
    }
}

void RQX3dEntity::ListDraw(QXRenderContext& renderContext, const char* remark, float milliseconds) const
{
    if (!renderContext.ListsDraws())
        return;
    JxString line(GetName());
    if (NeedsBlending())
        line.AppendText(" (as transparent Object)");
    line.AppendText(" : ");
    line.AppendText(remark);
    line.AppendFloat(milliseconds);
    line.AppendText(" ms ");
    renderContext.ListDraw(line.CStr());
}

// Picking and order

int RQX3dEntity::IntersectRay(const JxVec3& origin, const JxVec3& end, QXRayHit* hit,
                              const RQX3dEntity* reference, std::uint32_t flags)
{
    if (activeMesh == nullptr)
        return 0;
    JxVec3 localOrigin = origin;
    JxVec3 localEnd = end;
    if (reference != this) {
        PointFromFrame(localOrigin, origin, reference);
        PointFromFrame(localEnd, end, reference);
    }
    static_cast<RQXMesh*>(activeMesh)->TessellatePatches();
    // Another entity may have posed the shared mesh last. The pose must be right before the face
    // normals are built from it.
    RestorePose();
    if ((activeMesh->GetMeshFlags() & QXMeshFlags::FaceNormalsValid) == 0)
        activeMesh->BuildFaceNormals();
    // The ray is already in the entity's frame, so a mirrored world matrix does not matter here,
    // only a mirrored pose.
    if (IsShapeMirrored(true))
        flags |= QXRayFlags::InsideOut;
    JxMat4 clipMatrix;
    const JxMat4* const toClipSpace = FindClipMatrix(*this, reference, clipMatrix);
    if (hit != nullptr)
        hit->viewpoint = const_cast<RQX3dEntity*>(reference);
    const int count =
        QXIntersectRayMesh(*activeMesh, {localOrigin, localEnd - localOrigin}, flags, hit, toClipSpace);
    if (count != 0 && hit != nullptr) {
        hit->entity = this;
        // The distance comes back as a fraction of the ray, which is the same in both frames.
        // Scaling it by the length of the given ray makes it a distance in the reference's frame:
        // 0.25 on a ray of length 20 becomes 5.
        hit->distance *= JxLengthVec3(end - origin);
    }
    return count;
}

int RQX3dEntity::CompareTransparentDepth(const RQX3dEntity& other, const JxVec3& viewpoint) const
{
    constexpr float flat = 1.1920929e-7f;

    const JxVec3 size = localBox.max - localBox.min;
    // Looks for a side without thickness, from z down to x. A size of (4, 3, 0) stops at axis 2
    // and (0, 3, 4) at axis 0, while a solid box ends at -1 and leaves the choice to the world
    // boxes.
    int axis = 2;
    while (axis >= 0 && size[axis] >= flat)
        --axis;
    if (axis >= 0) {
        // The plane of a flat entity parts what is in front of it from what is behind. It is brought into the
        // frame of the other one, whose own box is tighter than that in the world.
        constexpr float samePlane = 1e-6f; // of the distance from which they are seen
        const JxVec3 normal = worldMatrix.GetRow(axis);
        const JxVec3 center = worldBox.Center();
        const JxVec3 sight = viewpoint - center;
        const JxMat4& frame = other.worldMatrix;
        // Put into this plane, a point in the other entity's frame gives the dot product of the
        // normal with its world position less the center, so the other box need not be
        // transformed.
        const JxPlane plane{{JxDotVec3(normal, frame.GetRow(0)), JxDotVec3(normal, frame.GetRow(1)),
                             JxDotVec3(normal, frame.GetRow(2))},
                            JxDotVec3(normal, frame.GetRow(3) - center)};
        const float distance = plane.DistanceToBox(other.localBox);
        // Positive when the other box and the viewer are on the same side of the plane: a distance
        // of 2 and a dot product of 5 give 10, so the result is 1. A distance of 0 gives no
        // verdict, and the world boxes decide.
        const float side = distance * JxDotVec3(normal, sight);
        // The normal carries the scale of the entity, so its length belongs in the tolerance. With
        // a normal of length 1 seen from 1000 away, distances up to 0.001 count as lying in the
        // plane.
        if (side != 0.0f && JxAbs(distance) > samePlane * JxLengthVec3(normal) * JxLengthVec3(sight))
            return side > 0.0f ? 1 : -1;
    }
    return worldBox.CompareSeenFrom(other.worldBox, viewpoint);
}

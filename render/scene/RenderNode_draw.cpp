/*
 * Draws the scene of one render context in two steps. TraverseAndCull walks the tree from the
 * root, leaves out subtrees that the context doesn't show or whose box is out of view, draws
 * entities as it meets them and lists those that need blending. DrawTransparentList has to come
 * after it, as it sorts and draws that list, which the two share through the SceneDrawing. Drawing
 * may run functions that change the scene, so both look at an entity's state again right before
 * its turn.
 */
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXRenderContext.h"
#include "entities/grids/RQXPlace.h"
#include "entities/sprites/RQXSprite3D.h"
#include "mathlib/JxTimer.h"
#include "mathlib/math/JxTransform.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/scene/RenderNode.h"
#include "render/scene/SceneDrawing.h"

#include <algorithm>
#include <tuple>
#include <utility>

namespace {
using Flags = RenderNode::Flags;
using RenderFlags = QX3dRenderFlags;

// Whole and Empty leave the view alone; only Narrowed must be followed by RestoreView.
enum class PortalView
{
    Whole,
    Narrowed,
    Empty,
};

/// Narrows the view to the portal of the entity, should it be a place that has one.
PortalView EnterPortal(SceneDrawing& drawing, const RQX3dEntity& entity)
{
    if (!QXObjectDerivesFrom(&entity, QXClassIds::Place))
        return PortalView::Whole;
    const JxRect& portal = static_cast<const RQXPlace&>(entity).GetPortalRectangle();
    // A rectangle of zeros counts as no portal, as does one that covers the whole view.
    if (portal.IsAllZero() || portal == JxRect{0.0f, 0.0f, 1.0f, 1.0f})
        return PortalView::Whole;
    JxRect view;
    drawing.renderContext->GetViewRectangle(view);
    const JxRect pixels = portal.FromFractionsOf(view);
    // Less than a pixel shows nothing: 0.001 of a view 800 wide is 0.8, cut to 0.
    if (static_cast<int>(pixels.Width()) == 0 || static_cast<int>(pixels.Height()) == 0)
        return PortalView::Empty;
    drawing.NarrowView(pixels);
    return PortalView::Narrowed;
}

bool IsCharacter(const RQX3dEntity& entity)
{
    return QXObjectDerivesFrom(&entity, QXClassIds::Character);
}
} // namespace

/// The walk of one frame.
class RenderNodeWalk
{
public:
    RenderNodeWalk(SceneDrawing& drawing, std::uint32_t drawFlags)
        : drawing(drawing), drawFlags(drawFlags), contextBit(drawing.renderContext->GetContextBit()),
          opaqueOnly((drawing.renderContext->GetRenderOptions() & QXRenderOptions::OpaqueOnly) != 0)
    {}

    void Visit(RenderNode& node)
    {
        node.flags &= ~(Flags::FullyInside | Flags::FullyOutside);
        // With nothing rendering below, the owner's own test is enough and that of the hierarchy
        // is left out.
        if (node.renderingCount == 0) {
            if (node.owner != nullptr && IsWanted(node) &&
                node.owner->TestFrustum(drawing.renderContext, drawFlags))
                DrawOrList(node, drawFlags | QX3dDrawFlags::MatrixIsSet);
            return;
        }
        node.SortChildren();
        if (node.owner == nullptr) {
            // The root has no owner to test, so its children are tested one by one.
            VisitChildren(node, false);
            return;
        }
        RQX3dEntity& owner = *node.owner;
        owner.ChangeRenderFlags(0, RenderFlags::FrustumTested);
        const bool visible = owner.TestFrustumHierarchy(drawing.renderContext);
        // A character just outside the view counts as seen too. The wider test runs only when the
        // first has failed.
        if (IsCharacter(owner) && (visible || IsNearView(node)))
            owner.ChangeRenderFlags(RenderFlags::CharacterSeen, 0);
        if (!visible) {
            // The walk goes no deeper here, so the nodes below would keep the flags of an earlier
            // view.
            MarkOutside(node);
            return;
        }
        // The owner's own test changes the flag.
        const bool inside = node.HasFlag(Flags::FullyInside);
        const PortalView portal = EnterPortal(drawing, owner);
        // The portal bounds the whole subtree, so nothing below is visited either.
        if (portal == PortalView::Empty)
            return;
        if (IsWanted(node)) {
            // What is listed is drawn without a test of its own later.
            if (!BlendsLater(owner) || inside || opaqueOnly ||
                owner.TestFrustum(drawing.renderContext, drawFlags))
                DrawOrList(node, drawFlags);
        }
        // The children are visited whatever the owner's own test said, since the box that passed
        // encloses them too. The view is restored only after them, so that the portal holds for
        // all of them.
        VisitChildren(node, inside);
        if (portal == PortalView::Narrowed)
            drawing.RestoreView();
    }

private:
    /// For a node whose whole box is in view.
    void VisitInside(RenderNode& node)
    {
        // No test sets the flag on this path, so it is set here.
        node.flags = (node.flags & ~Flags::FullyOutside) | Flags::FullyInside;
        node.SortChildren();
        RQX3dEntity& owner = *node.owner;
        const PortalView portal = EnterPortal(drawing, owner);
        if (portal == PortalView::Empty)
            return;
        if (IsCharacter(owner))
            owner.ChangeRenderFlags(RenderFlags::CharacterSeen, 0);
        if (IsWanted(node)) {
            owner.ChangeRenderFlags(0, RenderFlags::FrustumTested);
            DrawOrList(node, drawFlags);
        }
        VisitChildren(node, true);
        if (portal == PortalView::Narrowed)
            drawing.RestoreView();
    }

    // Drawing calls functions that may hide, move and delete entities, and draw other frames: the list of
    // children changes meanwhile.
    void VisitChildren(const RenderNode& node, bool inside)
    {
        // The levels of the walk share this array as a stack. When a node has its children at
        // places 0 to 2, those of the first go from 3 on and are taken off again before the second
        // has its turn.
        JxArray<RenderNode*>& siblings = drawing.lists.siblings;
        const int first = siblings.Count();
        for (int i = 0; i < node.renderingSlots; ++i) {
            // SortChildren has closed the gaps, but drawing the owner since then may have made new
            // ones.
            if (node.children[i] != nullptr && (node.children[i]->combinedMask & contextBit) != 0)
                siblings.PushBack(node.children[i]);
        }
        const int end = siblings.Count();
        for (int i = first; i < end; ++i) {
            // The node is read even when its entity is marked for deletion, so it must exist until
            // the walk has passed it. One that has moved to another parent meanwhile is left out
            // here.
            RenderNode& child = *siblings[i];
            if (child.parent != &node || child.owner->IsMarkedForDeletion())
                continue;
            if (inside)
                VisitInside(child);
            else
                Visit(child);
        }
        siblings.Resize(first);
    }

    bool IsWanted(const RenderNode& node) const
    {
        return (node.ownMask & contextBit) != 0 && node.owner->WantsDrawing();
    }

    bool BlendsLater(const RQX3dEntity& entity) const
    {
        // With overridden materials such entities are drawn at once like the rest, unless the
        // context is opaque only: then they are still listed.
        return entity.NeedsBlending() && (!drawing.overridesMaterials || opaqueOnly);
    }

    void DrawOrList(RenderNode& node, std::uint32_t flags)
    {
        // The flags aren't kept with the entry: DrawTransparentList brings its own.
        if (BlendsLater(*node.owner))
            drawing.lists.blended.PushBack({&node});
        else
            drawing.DrawEntity(*node.owner, flags);
    }

    /// Characters close to the view are animated in full.
    bool IsNearView(const RenderNode& node) const
    {
        QXRasterizerContext* rasterizer = drawing.renderContext->RasterizerContext();
        // Half the size on each side doubles the box: 0 to 2 becomes -1 to 3.
        const JxVec3 margin = (node.box.max - node.box.min) * 0.5f;
        const JxBox larger{node.box.max + margin, node.box.min - margin};
        return rasterizer != nullptr &&
               rasterizer->ComputeBoxVisibility(larger, true, nullptr) != QXBoxVisibility::Outside;
    }

    static void MarkOutside(RenderNode& node)
    {
        node.flags = (node.flags & ~Flags::FullyInside) | Flags::FullyOutside;
        for (int i = 0; i < node.renderingSlots; ++i) {
            if (node.children[i] != nullptr)
                MarkOutside(*node.children[i]);
        }
    }

    SceneDrawing& drawing;
    const std::uint32_t drawFlags;
    const std::uint32_t contextBit;
    const bool opaqueOnly;
};

void RenderRootNode::TraverseAndCull(SceneDrawing& drawing, std::uint32_t drawFlags)
{
    // Cleared here and not after the walk, because the blended entities must stay listed for
    // DrawTransparentList.
    drawing.lists.blended.Clear();
    drawing.lists.siblings.Clear();
    RenderNodeWalk(drawing, drawFlags).Visit(*this);
}

void RenderRootNode::DrawTransparentList(SceneDrawing& drawing, std::uint32_t drawFlags)
{
    // Callbacks have run since the walk, and more run below.
    const std::uint32_t contextBit = drawing.renderContext->GetContextBit();
    const auto isDone = [contextBit](const SceneDrawing::BlendedEntity& blended) {
        const RQX3dEntity& entity = *blended.node->GetOwner();
        return entity.IsMarkedForDeletion() || (blended.node->GetOwnMask() & contextBit) == 0 ||
               !entity.WantsDrawing();
    };
    JxArray<SceneDrawing::BlendedEntity>& blended = drawing.lists.blended;
    // Taken out before the sorting, which would otherwise spend box updates and comparisons on
    // them.
    const auto* const end = std::remove_if(blended.begin(), blended.end(), isDone);
    blended.Resize(static_cast<int>(end - blended.begin()));
    if (blended.Count() > 1 &&
        QXGetRenderSettings(drawing.renderContext->GetContext()).sortTransparentObjects != 0)
        SortTransparent(drawing);
    for (int i = 0; i < blended.Count(); ++i) {
        // Asked again, since drawing one entry may hide or delete a later one.
        if (!isDone(blended[i]))
            blended[i].node->GetOwner()->Draw(drawing.renderContext, drawFlags);
    }
}

/// Farthest first. The comparison of two entities is no consistent order, which an insertion sort can bear.
/// It is quick when the order is nearly right already, so they are sorted by their depth first.
void RenderRootNode::SortTransparent(SceneDrawing& drawing)
{
    QXRasterizerContext* rasterizer = drawing.renderContext->RasterizerContext();
    // Without a rasterizer the entries stay in the order of the walk, and sortMilliseconds keeps
    // its former value.
    if (rasterizer == nullptr)
        return;
    JxTimer timer;
    timer.Start();
    using Blended = SceneDrawing::BlendedEntity;
    JxArray<Blended>& blended = drawing.lists.blended;
    const JxMat4& viewProjection = rasterizer->GetViewProjectionMatrix();
    const RQX3dEntity* const viewpoint = drawing.renderContext->Viewpoint();
    for (Blended& entry : blended) {
        RQX3dEntity& entity = *entry.node->GetOwner();
        // It may still be turned to another view.
        if (auto* sprite = QXCastObject<RQXSprite3D>(&entity, QXClassIds::Sprite3d); sprite && viewpoint)
            sprite->FaceViewpoint(viewpoint->GetWorldTransform());
        // Comes after the turn towards the viewpoint, so that the depths fit the sprite as it will
        // be drawn.
        entity.RecomputeBox(true);
        JxMat4 matrix;
        JxMultiplyMatrices(matrix, viewProjection, entity.GetWorldTransform());
        JxBoxDepthRange(matrix, entity.GetOwnLocalBox(), entry.nearest, entry.farthest);
    }
    std::stable_sort(blended.begin(), blended.end(), [](const Blended& a, const Blended& b) {
        const auto key = [](const Blended& entry) {
            // Negated, so that the higher priority and then the greater depth come first:
            // priorities 1 and 0 give -1 and 0. The id settles ties, whatever order the walk had.
            return std::tuple(-entry.node->GetPriority(), -entry.nearest, entry.node->GetOwner()->GetId());
        };
        return key(a) < key(b);
    });

    // True when the first must be drawn after the second. A lower priority is enough for that,
    // whatever the depths.
    const auto standsInFront = [&](const Blended& a, const Blended& b) {
        if (a.node->GetPriority() != b.node->GetPriority())
            return a.node->GetPriority() < b.node->GetPriority();
        // Depths that don't overlap decide alone: 0.2 to 0.4 stands in front of 0.5 to 0.9.
        if (b.farthest <= a.nearest)
            return false;
        if (a.farthest < b.nearest)
            return true;
        const RQX3dEntity& first = *a.node->GetOwner();
        const RQX3dEntity& second = *b.node->GetOwner();
        // A negative answer puts the first in front. At 0 the second is asked the other way round,
        // where a positive answer means the same. Only when both are undecided do the nearest
        // depths count, with a small margin so that equal ones don't swap.
        const int order = first.CompareTransparentDepth(second, drawing.viewpoint);
        if (order != 0)
            return order < 0;
        const int reverse = second.CompareTransparentDepth(first, drawing.viewpoint);
        return reverse > 0 || (reverse == 0 && a.nearest + 1.1920929e-7f < b.nearest);
    };
    // All behind the start are placed already. The new entry moves on past each neighbour that it
    // stands in front of and stops at the first other one, so it takes one pass to the end at
    // most, even when the comparisons contradict each other.
    for (int start = blended.Count() - 2; start >= 0; --start) {
        for (int i = start; i + 1 < blended.Count() && standsInFront(blended[i], blended[i + 1]); ++i)
            std::swap(blended[i], blended[i + 1]);
    }
    // Includes the time for turning sprites and updating boxes, not only the sorting.
    drawing.sortMilliseconds = timer.ElapsedMilliseconds();
}

#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXRenderContext.h"
#include "entities/grids/RQXPlace.h"
#include "mathlib/JxTimer.h"
#include "mathlib/math/JxTransform.h"
#include "render/QXRenderManager.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/scene/RenderNode.h"
#include "render/scene/SceneDrawing.h"

#include <utility>

namespace {
using Flags = RenderNode::Flags;
using RenderFlags = QX3dRenderFlags;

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
    if (portal.IsAllZero() || portal == JxRect{0.0f, 0.0f, 1.0f, 1.0f})
        return PortalView::Whole;
    JxRect view;
    drawing.renderContext->GetViewRectangle(view);
    const JxRect pixels = portal.FromFractionsOf(view);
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
    RenderNodeWalk(RenderRootNode& root, SceneDrawing& drawing, std::uint32_t drawFlags)
        : root(root), drawing(drawing), drawFlags(drawFlags),
          contextBit(drawing.renderContext->GetContextBit()),
          opaqueOnly((drawing.renderContext->GetRenderOptions() & QXRenderOptions::OpaqueOnly) != 0)
    {}

    void Visit(RenderNode& node)
    {
        node.flags &= ~(Flags::FullyInside | Flags::FullyOutside);
        if (node.renderingCount == 0) {
            if (node.owner != nullptr && IsWanted(node) &&
                node.owner->TestFrustum(drawing.renderContext, drawFlags))
                DrawOrList(node, drawFlags | QX3dDrawFlags::MatrixIsSet);
            return;
        }
        node.SortChildren();
        if (node.owner == nullptr) {
            VisitChildren(node, false);
            return;
        }
        RQX3dEntity& owner = *node.owner;
        owner.ChangeRenderFlags(0, RenderFlags::FrustumTested);
        const bool visible = owner.TestFrustumHierarchy(drawing.renderContext);
        if (IsCharacter(owner) && (visible || IsNearView(node)))
            owner.ChangeRenderFlags(RenderFlags::CharacterSeen, 0);
        if (!visible) {
            MarkOutside(node);
            return;
        }
        // The owner's own test changes the flag.
        const bool inside = node.HasFlag(Flags::FullyInside);
        const PortalView portal = EnterPortal(drawing, owner);
        if (portal == PortalView::Empty)
            return;
        if (IsWanted(node)) {
            // What is listed is drawn without a test of its own later.
            if (!BlendsLater(owner) || inside || opaqueOnly ||
                owner.TestFrustum(drawing.renderContext, drawFlags))
                DrawOrList(node, drawFlags);
        }
        VisitChildren(node, inside);
        if (portal == PortalView::Narrowed)
            drawing.RestoreView();
    }

private:
    /// For a node whose whole box is in view.
    void VisitInside(RenderNode& node)
    {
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

    // Drawing calls functions that may hide, add or remove entities.
    void VisitChildren(RenderNode& node, bool inside)
    {
        for (int i = 0; i < node.renderingSlots; ++i) {
            RenderNode* child = node.children[i];
            if (child == nullptr || (child->combinedMask & contextBit) == 0)
                continue;
            if (inside)
                VisitInside(*child);
            else
                Visit(*child);
        }
    }

    bool IsWanted(const RenderNode& node) const
    {
        return (node.ownMask & contextBit) != 0 && node.owner->WantsDrawing();
    }

    bool BlendsLater(const RQX3dEntity& entity) const
    {
        return entity.NeedsBlending() && (!drawing.overridesMaterials || opaqueOnly);
    }

    void DrawOrList(RenderNode& node, std::uint32_t flags)
    {
        if (!BlendsLater(*node.owner)) {
            drawing.DrawEntity(*node.owner, flags);
        } else if (!opaqueOnly) {
            node.frameStamp = drawing.frame;
            root.AddTransparent(node);
        }
    }

    /// Characters close to the view are animated in full.
    bool IsNearView(const RenderNode& node) const
    {
        QXRasterizerContext* rasterizer = drawing.renderContext->RasterizerContext();
        const JxBox larger{node.box.max * 2.0f, node.box.min * 2.0f};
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

    RenderRootNode& root;
    SceneDrawing& drawing;
    const std::uint32_t drawFlags;
    const std::uint32_t contextBit;
    const bool opaqueOnly;
};

void RenderRootNode::TraverseAndCull(SceneDrawing& drawing, std::uint32_t drawFlags)
{
    RenderNodeWalk(*this, drawing, drawFlags).Visit(*this);
}

void RenderRootNode::AddTransparent(RenderNode& node)
{
    if (node.HasFlag(Flags::Transparent))
        return;
    node.ChangeFlags(Flags::Transparent, 0);
    transparent.PushBack({&node});
}

void RenderRootNode::DrawTransparentList(SceneDrawing& drawing, std::uint32_t drawFlags)
{
    QXEngineContext* context = drawing.renderContext->GetContext();
    const std::uint32_t contextBit = drawing.renderContext->GetContextBit();
    const bool sorts =
        transparent.Count() > 1 && QXGetRenderSetting(context, "QX2_3D/SortTransparentObjects", 1) != 0;
    // Without a sort, entries of other render contexts stay in the list.
    int kept = 0;
    for (int i = 0; i < transparent.Count(); ++i) {
        RenderNode& node = *transparent[i].node;
        const bool shown = (node.ownMask & contextBit) != 0;
        if (shown ? node.frameStamp == drawing.frame : !sorts)
            transparent[kept++] = transparent[i];
        else
            node.ChangeFlags(0, Flags::Transparent);
    }
    transparent.Resize(kept);
    if (sorts)
        SortTransparent(drawing);
    for (int i = 0; i < transparent.Count(); ++i) {
        RenderNode& node = *transparent[i].node;
        if ((node.ownMask & contextBit) != 0)
            node.owner->Draw(drawing.renderContext, drawFlags);
    }
}

/// Farthest first. The order of the last frame is mostly right already, and the comparison is no consistent
/// order: a bubble sort is both quick and safe here.
void RenderRootNode::SortTransparent(SceneDrawing& drawing)
{
    QXRasterizerContext* rasterizer = drawing.renderContext->RasterizerContext();
    if (rasterizer == nullptr)
        return;
    JxTimer timer;
    timer.Start();
    const JxMat4& viewProjection = rasterizer->GetViewProjectionMatrix();
    for (TransparentEntry& entry : transparent) {
        RQX3dEntity& entity = *entry.node->owner;
        // Sprites may have turned towards the viewpoint.
        if (QXObjectDerivesFrom(&entity, QXClassIds::Sprite3d))
            entity.ChangeRenderFlags(0, RenderFlags::BoxCurrent);
        entity.RecomputeBox(true);
        JxMat4 matrix;
        JxMultiplyMatrices(matrix, viewProjection, entity.GetWorldTransform());
        JxBoxDepthRange(matrix, entity.GetOwnLocalBox(), entry.nearest, entry.farthest);
    }

    const auto standsInFront = [&](const TransparentEntry& a, const TransparentEntry& b) {
        if (a.node->ownPriority != b.node->ownPriority)
            return a.node->ownPriority < b.node->ownPriority;
        if (b.farthest <= a.nearest)
            return false;
        if (a.farthest < b.nearest)
            return true;
        const int order = a.node->owner->CompareTransparentDepth(*b.node->owner, drawing.viewpoint);
        if (order != 0)
            return order < 0;
        const int reverse = b.node->owner->CompareTransparentDepth(*a.node->owner, drawing.viewpoint);
        return reverse > 0 || (reverse == 0 && a.nearest + 1.1920929e-7f < b.nearest);
    };
    bool swapped = true;
    for (int start = 0; swapped && start < transparent.Count(); ++start) {
        swapped = false;
        for (int i = transparent.Count() - 1; i > start; --i) {
            if (standsInFront(transparent[i - 1], transparent[i])) {
                std::swap(transparent[i - 1], transparent[i]);
                swapped = true;
            }
        }
    }
    drawing.sortMilliseconds = timer.ElapsedMilliseconds();
}

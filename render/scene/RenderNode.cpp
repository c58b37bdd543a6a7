/*
 * Keeps the scene graph in order while entities come, go, hide and change priority. Masks, highest
 * priorities and the places of the children are corrected at once: a change climbs from parent to
 * parent and ends at the first node that it leaves as it was. Sorting and boxes wait: flags mark
 * what is stale, and SortChildren and ComputeHierarchyBox do the work when asked. In each list of
 * children the first renderingSlots places belong to those that render, and removed children leave
 * nulls that CloseGaps takes out.
 */
#include "render/scene/RenderNode.h"

#include "entities/RQX3dEntity.h"
#include "render/QXRenderManager.h"

#include <algorithm>
#include <utility>

static constexpr std::uint32_t BoxFlags = RenderNode::Flags::BoxValid | RenderNode::Flags::BoxComputed;

void RenderNode::AddChild(RenderNode& child)
{
    // With 8 places the fifth gap exceeds 8 / 2, so the next child added has them all closed
    // first.
    if (gapCount > children.Count() / 2)
        CloseGaps();
    // The last place lies behind renderingSlots, so the child counts as not rendering until
    // RefreshVisibility moves it forward.
    child.index = children.Count();
    child.parent = this;
    children.PushBack(&child);
    child.InvalidateBox();
    // IsRendering looks at the combined masks, so they are brought up to date before
    // RefreshVisibility asks it.
    AddToMasks(child.combinedMask);
    child.RefreshVisibility();
    RaiseSubtreePriority(std::max(child.ownPriority, child.subtreePriority));
}

// Leaves a gap: moving the siblings up each time would take forever when thousands go.
void RenderNode::RemoveChild(RenderNode& child)
{
    if (child.parent != this)
        return;
    child.parent = nullptr;
    // The place tells whether the child was counted. Its index stays as it is, because the
    // searches below start there.
    if (child.index < renderingSlots)
        --renderingCount;
    children[child.index] = nullptr;
    ++gapCount;
    while (!children.IsEmpty() && children.Back() == nullptr) {
        children.Resize(children.Count() - 1);
        --gapCount;
    }
    renderingSlots = std::min(renderingSlots, children.Count());

    if (std::max(child.ownPriority, child.subtreePriority) == subtreePriority)
        LowerSubtreePriority(child.index);
    ClearBoxFlagsUpward(this);
    if (child.combinedMask != 0)
        RecomputeMasks(child.index);
    // The masks may be as before and yet the last rendering child be gone.
    RefreshVisibility();
}

const JxArray<RenderNode*>& RenderNode::GetChildren()
{
    CloseGaps();
    return children;
}

void RenderNode::CloseGaps()
{
    if (gapCount == 0)
        return;
    int next = 0;
    for (RenderNode* child : children) {
        if (child == nullptr)
            continue;
        child->index = next;
        children[next++] = child;
    }
    children.Resize(next);
    gapCount = 0;
    // The order has stayed, so those that render still fill the front, now without nulls.
    renderingSlots = renderingCount;
}

void RenderNode::SetPriority(int priority)
{
    // Stored from 0 to 20000 to fit the unsigned type: -10000 becomes 0, 0 becomes 10000, and
    // 25000 is cut to 20000.
    const auto previous = std::exchange(
        ownPriority,
        static_cast<std::uint16_t>(std::clamp(priority, -MaxPriority, MaxPriority) + MaxPriority));
    if (ownPriority == previous || parent == nullptr)
        return;
    parent->flags |= Flags::MustSort;
    // A fall matters above only when this child may have been the one that set the highest value.
    if (ownPriority > previous)
        parent->RaiseSubtreePriority(ownPriority);
    else if (previous == parent->subtreePriority)
        parent->LowerSubtreePriority(index);
}

/// Calls with the children, the nearest to the place first, until the call answers false. When thousands
/// change one after the other, one that is still as they were stands near.
template <class Call>
void RenderNode::VisitChildrenAround(int place, Call call) const
{
    const auto goesOn = [&](int at) {
        // Places beyond both ends are asked for too, so this counts on GetAt answering null there.
        // From place 2 of 10 the distances go up to 8.
        const RenderNode* const child = children.GetAt(at);
        return child == nullptr || call(*child);
    };
    for (int distance = 0; distance <= std::max(place, children.Count() - place); ++distance) {
        if (!goesOn(place - distance) || !goesOn(place + distance))
            return;
    }
}

void RenderNode::RaiseSubtreePriority(std::uint16_t priority)
{
    // A node's value is never below that of a node under it, so the climb can end at the first
    // that is high enough.
    for (RenderNode* node = this; node != nullptr && priority > node->subtreePriority; node = node->parent) {
        node->subtreePriority = priority;
        node->flags |= Flags::MustSort;
    }
}

// For a node that has lost the child with the highest priority, or whose child has fallen from it.
void RenderNode::LowerSubtreePriority(int changedChild)
{
    for (RenderNode* node = this; node != nullptr; node = node->parent) {
        // Starts at priority 0, the least that is reported. When the only child with 5 goes and
        // one with 3 stays, the node falls to 3 and its parent is looked at next.
        std::uint16_t highest = MaxPriority;
        node->VisitChildrenAround(changedChild, [&](const RenderNode& child) {
            highest = std::max({highest, child.ownPriority, child.subtreePriority});
            return highest < node->subtreePriority;
        });
        if (highest == node->subtreePriority)
            return;
        node->subtreePriority = highest;
        node->flags |= Flags::MustSort;
        changedChild = node->index;
    }
}

void RenderNode::SetRenderMask(std::uint32_t mask)
{
    // From mask 3 to 6, bit 4 is added up the tree and bit 1 is lost. Only a lost bit needs the
    // search through the children, as another node may still have it.
    const std::uint32_t lost = ownMask & ~mask;
    ownMask = mask;
    AddToMasks(mask);
    if (lost != 0)
        RecomputeMasks(0);
}

void RenderNode::AddToMasks(std::uint32_t mask)
{
    for (RenderNode* node = this; node != nullptr && (mask & ~node->combinedMask) != 0; node = node->parent) {
        node->combinedMask |= mask;
        node->RefreshVisibility();
    }
}

// For a node that may have lost bits.
void RenderNode::RecomputeMasks(int changedChild)
{
    for (RenderNode* node = this; node != nullptr; node = node->parent) {
        std::uint32_t mask = node->ownMask;
        // No child has a bit that the node lacks, so at the old mask the answer is known.
        node->VisitChildrenAround(changedChild, [&](const RenderNode& child) {
            mask |= child.combinedMask;
            return mask != node->combinedMask;
        });
        if (mask == node->combinedMask)
            return;
        node->combinedMask = mask;
        node->RefreshVisibility();
        changedChild = node->index;
    }
}

bool RenderNode::IsRendering() const
{
    // Without a bit no context shows anything here. Otherwise a node that isn't shown itself still
    // renders for the sake of its children, unless it hides them too.
    if (combinedMask == 0)
        return false;
    const std::uint32_t shown = owner->GetRenderFlags();
    return (shown & QX3dRenderFlags::Shown) != 0 ||
           ((shown & QX3dRenderFlags::HiddenWithChildren) == 0 && renderingCount != 0);
}

void RenderNode::RefreshVisibility()
{
    for (RenderNode* node = this; node->parent != nullptr; node = node->parent) {
        RenderNode& above = *node->parent;
        const bool rendering = node->IsRendering();
        // The place says what the parent has counted. When that agrees, nothing changes above
        // either.
        if (rendering == (node->index < above.renderingSlots))
            return;
        // Without gaps the count is the border between the two groups. With 3 of 5 rendering, a
        // child at place 4 that starts swaps with place 3; one at place 1 that stops swaps with
        // place 2.
        above.CloseGaps();
        const int border = rendering ? above.renderingCount++ : --above.renderingCount;
        above.renderingSlots = above.renderingCount;
        RenderNode* other = above.children[border];
        std::swap(above.children[border], above.children[node->index]);
        std::swap(other->index, node->index);
        above.flags |= Flags::MustSort;
    }
}

void RenderNode::SortChildren()
{
    if (!HasFlag(Flags::MustSort))
        return;
    flags &= ~Flags::MustSort;
    CloseGaps();
    // Only those that render are sorted. The own priority decides before the subtree's: 1 with 0
    // below it comes before 0 with 50 below it. Equal ones keep their order.
    std::stable_sort(children.begin(), children.begin() + renderingCount,
                     [](const RenderNode* a, const RenderNode* b) {
                         return std::pair(a->ownPriority, a->subtreePriority) >
                                std::pair(b->ownPriority, b->subtreePriority);
                     });
    for (int i = 0; i < renderingCount; ++i)
        children[i]->index = i;
}

std::uint32_t RenderNode::RebuildOrder()
{
    CloseGaps();
    combinedMask = ownMask;
    // Children go first, since IsRendering needs their masks and counts to be finished. Priorities
    // aren't worked out again here.
    for (RenderNode* child : children)
        combinedMask |= child->RebuildOrder();
    if (children.Count() > 1)
        flags |= Flags::MustSort;

    RenderNode** const others = std::stable_partition(
        children.begin(), children.end(), [](const RenderNode* child) { return child->IsRendering(); });
    std::reverse(others, children.end());
    renderingCount = static_cast<int>(others - children.begin());
    renderingSlots = renderingCount;
    for (int i = 0; i < children.Count(); ++i)
        children[i]->index = i;
    return combinedMask;
}

void RenderNode::InvalidateBox(bool withAncestors)
{
    flags &= ~BoxFlags;
    if (withAncestors)
        ClearBoxFlagsUpward(parent);
}

void RenderNode::ClearBoxFlagsUpward(RenderNode* node)
{
    // A box that took in an uncomputed one isn't marked as computed itself, so the climb can end
    // at the first node without the mark.
    for (; node != nullptr && node->HasFlag(Flags::BoxComputed); node = node->parent)
        node->flags &= ~BoxFlags;
}

bool RenderNode::ComputeHierarchyBox()
{
    QXRenderManager* const manager = owner != nullptr ? QXGetRenderManager(owner->GetContext()) : nullptr;
    return ComputeHierarchyBox(manager != nullptr ? manager->GetRootNode().shapeChanges : 0);
}

/// Takes the present number of changed shapes.
bool RenderNode::ComputeHierarchyBox(std::uint32_t changes)
{
    // The flag alone isn't enough: a mesh that has changed its extent clears no flags and only
    // raises the number.
    if (HasFlag(Flags::BoxComputed) && shapeChanges == changes)
        return HasFlag(Flags::BoxValid);
    flags = (flags & ~Flags::BoxValid) | Flags::BoxComputed;
    shapeChanges = changes;
    bool valid = false;
    bool followsOthers = false;
    if (owner != nullptr) {
        owner->RecomputeBox(true);
        box = owner->GetRoomInAnyView();
        // With OwnerBoxForSubtree the owner's box stands for all below it, and the children aren't
        // looked at.
        valid =
            HasFlag(Flags::OwnerBoxForSubtree) || (owner->GetRenderFlags() & QX3dRenderFlags::HasBox) != 0;
        followsOthers = owner->FollowsOthers();
    }
    if (!HasFlag(Flags::OwnerBoxForSubtree)) {
        for (RenderNode* child : children) {
            if (child == nullptr)
                continue;
            const bool isChildValid = child->ComputeHierarchyBox(changes);
            // A child that has to be computed anew at each request passes this on to its parent,
            // whose box contains it.
            followsOthers |= !child->HasFlag(Flags::BoxComputed);
            if (!isChildValid)
                continue;
            // Without a valid box so far, what the member holds doesn't count and must be
            // replaced, not grown.
            if (valid)
                box.GrowToBox(child->box);
            else
                box = child->box;
            valid = true;
        }
    }
    if (followsOthers)
        flags &= ~Flags::BoxComputed;
    if (valid)
        flags |= Flags::BoxValid;
    return valid;
}

void RenderRootNode::ResetRoot()
{
    JxArray<RenderNode*> former;
    // AddChild appends to the member, so the loop goes over the former list. The counters are
    // cleared before it because AddChild builds on them. The number of changed shapes goes on, as
    // boxes below the survivors are still compared with it.
    former.Swap(children);
    gapCount = 0;
    renderingSlots = 0;
    renderingCount = 0;
    flags = 0;
    combinedMask = 0;
    subtreePriority = MaxPriority;
    for (RenderNode* child : former) {
        if (child == nullptr)
            continue;
        child->parent = nullptr;
        if (child->owner->HasObjectFlags(QXObjectFlags::SurvivesClearAll))
            AddChild(*child);
    }
}

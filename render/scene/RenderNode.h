#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/math/JxBox.h"

#include <cstdint>

class RQX3dEntity;
class SceneDrawing;

/// The place of a 3D entity in the scene graph. The nodes follow the hierarchy of the entities, below one
/// root that the render manager holds. They tell each render context what it has to look at, and in which
/// order.
///
/// Children that have something to draw, themselves or below them, stand in front of the others.
class RenderNode
{
public:
    /// Priorities go from minus this to this.
    static constexpr int MaxPriority = 10000;

    struct Flags
    {
        enum : std::uint32_t
        {
            FullyInside = 0x1, ///< of the view that was last looked at
            FullyOutside = 0x2,
            BoxValid = 0x4,    ///< there is something to enclose
            BoxComputed = 0x8, ///< nothing has changed since the box was computed
            MustSort = 0x10,   ///< the children
            OwnerBoxForSubtree = 0x40,
        };
    };

    /// The owner outlives the node; the root has none.
    explicit RenderNode(RQX3dEntity* owner = nullptr) : owner(owner) {}
    RenderNode(const RenderNode&) = delete;
    RenderNode& operator=(const RenderNode&) = delete;

    RQX3dEntity* GetOwner() const { return owner; }
    RenderNode* GetParent() const { return parent; }
    std::uint32_t GetFlags() const { return flags; }
    bool HasFlag(std::uint32_t flag) const { return (flags & flag) != 0; }
    void ChangeFlags(std::uint32_t set, std::uint32_t clear) { flags = (flags & ~clear) | set; }

    /// The child leaves no parent by itself: remove it there first.
    void AddChild(RenderNode& child);
    /// Does nothing for a node that isn't a child of this one.
    void RemoveChild(RenderNode& child);
    const JxArray<RenderNode*>& GetChildren();
    /// How many children, from the first on, have something to draw.
    int RenderingCount() const { return renderingCount; }

    /// Children with a higher priority are drawn first.
    void SetPriority(int priority);
    int GetPriority() const { return ownPriority - MaxPriority; }
    /// The highest priority below the node; 0 when that is lower, and without children.
    int GetSubtreePriority() const { return subtreePriority - MaxPriority; }

    /// The render contexts that show the owner, one bit each.
    void SetRenderMask(std::uint32_t mask);
    /// The same, leaving the combined masks to the next RebuildOrder of the root.
    void StoreRenderMask(std::uint32_t mask) { ownMask = mask; }
    std::uint32_t GetOwnMask() const { return ownMask; }
    /// The masks of the node and of all below it.
    std::uint32_t GetCombinedMask() const { return combinedMask; }

    /// Whether the node or anything below it is to be drawn.
    bool IsRendering() const;
    /// Finds the places of the node and those above among their siblings again, after a change of what
    /// IsRendering looks at.
    void RefreshVisibility();
    /// Works out masks and order of the whole subtree again; answers its combined mask.
    std::uint32_t RebuildOrder();

    /// Encloses the owner and all below it, in the world. False when there is nothing to enclose.
    bool ComputeHierarchyBox();
    const JxBox& GetBox() const { return box; }
    /// To be called when the owner's box may have changed; with ancestors unless their boxes are invalid
    /// already.
    void InvalidateBox(bool withAncestors = true);

protected:
    /// In the root, how often a mesh has changed its extent: meshes don't know who shows them. In other nodes
    /// that number when the box was computed.
    std::uint32_t shapeChanges = 0;

private:
    friend class RenderNodeWalk;
    friend class RenderRootNode;

    void CloseGaps();
    void SortChildren();
    template <class Call>
    void VisitChildrenAround(int place, Call call) const;
    void AddToMasks(std::uint32_t mask);
    void RecomputeMasks(int changedChild);
    void RaiseSubtreePriority(std::uint16_t priority);
    void LowerSubtreePriority(int changedChild);
    static void ClearBoxFlagsUpward(RenderNode* node);
    bool ComputeHierarchyBox(std::uint32_t changes);

    RQX3dEntity* owner;
    std::uint32_t flags = 0;
    int index = 0; ///< among the parent's children
    JxBox box;
    std::uint16_t subtreePriority = MaxPriority; ///< plus MaxPriority, as the own one
    std::uint16_t ownPriority = MaxPriority;
    std::uint32_t ownMask = 0;
    std::uint32_t combinedMask = 0;
    RenderNode* parent = nullptr;
    JxArray<RenderNode*> children; ///< null where one was removed, until the gaps are closed
    int gapCount = 0;
    int renderingSlots = 0; ///< with gaps
    int renderingCount = 0;
};

/// The root of a scene graph.
class RenderRootNode : public RenderNode
{
public:
    /// Draws all entities that the render context shows and that are in its view, except for those that need
    /// blending: they are listed. The low byte of the draw flags asks for screen extents.
    void TraverseAndCull(SceneDrawing& drawing, std::uint32_t drawFlags);
    /// Draws the entities that the walk has listed, the farthest first. A shader batch that is still open
    /// afterwards is the caller's to end.
    void DrawTransparentList(SceneDrawing& drawing, std::uint32_t drawFlags);

    /// To be called when a mesh may have got another box.
    void NoteChangedShape() { ++shapeChanges; }

    /// Forgets all nodes but those of entities that survive a clear-all.
    void ResetRoot();

private:
    static void SortTransparent(SceneDrawing& drawing);
};

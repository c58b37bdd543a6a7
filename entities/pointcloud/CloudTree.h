#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/math/JxBox.h"

#include <cstdint>
#include <span>

class QXChunk;

/// The part of space that a node of the tree covers. Its octant k is its upper half along x, y and z where
/// bits 0, 1 and 2 of k are set.
struct CloudCell
{
    JxVec3 min;
    JxVec3 size;

    static constexpr CloudCell FromBox(const JxBox& box) { return {box.min, box.max - box.min}; }
    constexpr JxBox GetBox() const { return {min + size, min}; }
    CloudCell GetOctant(int octant) const;

    // Places in the cell are stored as codes: x, y and z in steps of 1/256 of the cell, one byte each from
    // bit 8 on.

    std::uint32_t GetCode(const JxVec3& position) const;
    JxVec3 GetPosition(std::uint32_t code) const;
    /// Becomes the octant in which the code's place lies, and answers it. The place stays the same.
    int EnterOctant(std::uint32_t& code);
};

/// Two words, as they are stored: an inner node, a leaf or a point of a leaf. A leaf with one point is that
/// point itself.
struct CloudNode
{
    enum Kind : std::uint32_t
    {
        Inner = 0,
        ListedPoint = 0x20,
        Points = 0x40,
        SinglePoint = 0x80,
        KindMask = 0xE0,
    };
    static constexpr std::uint32_t ChildCountMask = 0xF;
    static constexpr int OctantShift = 8;
    static constexpr int CountShift = 8;
    static constexpr std::uint32_t MaxPoints = 1 << 28; ///< of a cloud
    static constexpr std::uint32_t IndexMask = MaxPoints - 1;

    /// Levels of detail to which a point belongs, or any point below an inner node: bit k - 1 for level k. A
    /// leaf with several points has none: all its reference is an index.
    static constexpr int InnerLevelShift = 16;
    static constexpr int PointLevelShift = 28;
    static constexpr std::uint32_t LevelMask = 0xF;

    std::uint32_t GetKind() const { return word & KindMask; }
    bool IsInner() const { return GetKind() == Inner; }

    // Inner nodes

    int GetChildCount() const { return static_cast<int>(word & ChildCountMask); }
    std::uint32_t GetOctants() const { return word >> OctantShift & 0xFF; }
    /// Whether the node has a child in the octant, and which of its children that is.
    bool HasOctant(int octant) const { return (GetOctants() >> octant & 1) != 0; }
    int FindChild(int octant) const;

    // Points

    int GetPointIndex() const { return static_cast<int>(reference & IndexMask); }

    std::uint32_t GetLevels() const;
    void AddLevels(std::uint32_t levels);
    void ClearLevels();

    std::uint32_t word = 0;
    /// Index of the first child or of the first of several points; the point itself for the others.
    std::uint32_t reference = 0;
};

/// Where all points of a cloud are: an octree whose leaves hold points as places in their cells. It is made
/// by a CloudTreeBuilder or loaded, and stays as it is but for the marks of the levels of detail.
class CloudTree
{
public:
    /// Deeper trees can't come about.
    static constexpr int MaxDepth = 64;

    CloudTree() = default;
    /// Without points.
    explicit CloudTree(const JxBox& box) : box(box) {}

    bool IsEmpty() const { return nodes.IsEmpty(); }
    const CloudNode& GetRoot() const { return nodes[0]; }
    CloudCell GetRootCell() const { return CloudCell::FromBox(box); }
    const JxBox& GetBox() const { return box; }
    void MoveBy(const JxVec3& offset) { box = {box.max + offset, box.min + offset}; }
    int GetDepth() const { return levelStarts.Count(); }
    std::int64_t GetMemory() const { return std::int64_t{nodes.Count()} * sizeof(CloudNode); }

    /// A number for each node, from 0 up.
    int GetIndex(const CloudNode& node) const { return static_cast<int>(&node - nodes.begin()); }

    /// In the order of their octants; none for a leaf.
    std::span<const CloudNode> GetChildren(const CloudNode& node) const;
    /// None for an inner node.
    std::span<const CloudNode> GetPoints(const CloudNode& leaf) const;

    std::span<CloudNode> GetChildren(CloudNode& node)
    {
        return Mutable(std::as_const(*this).GetChildren(node));
    }
    std::span<CloudNode> GetPoints(CloudNode& leaf) { return Mutable(std::as_const(*this).GetPoints(leaf)); }
    CloudNode& GetRoot() { return nodes[0]; }

    /// Calls visit(child, cell) for the children.
    template <class Visit>
    void ForEachChild(const CloudNode& node, const CloudCell& cell, Visit visit) const;
    /// Calls visit(point, cell) for all points below the node, whose cell is given.
    template <class Visit>
    void ForEachPoint(const CloudNode& node, const CloudCell& cell, const Visit& visit) const;

    void Save(QXChunk& chunk) const;
    /// The tree of the points in the box; an empty one when the chunk is damaged.
    void Load(QXChunk& chunk, const JxBox& newBox);

private:
    friend class CloudTreeBuilder;

    static std::span<CloudNode> Mutable(std::span<const CloudNode> part)
    {
        return {const_cast<CloudNode*>(part.data()), part.size()};
    }

    JxBox box{{}, {}};
    /// Level after level, the root first. Behind the children of a node stand the points of those children
    /// that have several.
    JxArray<CloudNode> nodes;
    JxArray<int> levelStarts;
};

template <class Visit>
void CloudTree::ForEachChild(const CloudNode& node, const CloudCell& cell, Visit visit) const
{
    const CloudNode* child = GetChildren(node).data();
    for (int octant = 0; child != nullptr && octant < 8; ++octant) {
        if (node.HasOctant(octant))
            visit(*child++, cell.GetOctant(octant));
    }
}

template <class Visit>
void CloudTree::ForEachPoint(const CloudNode& node, const CloudCell& cell, const Visit& visit) const
{
    if (node.IsInner()) {
        ForEachChild(node, cell, [&](const CloudNode& child, const CloudCell& childCell) {
            ForEachPoint(child, childCell, visit);
        });
        return;
    }
    for (const CloudNode& point : GetPoints(node))
        visit(point, cell);
}

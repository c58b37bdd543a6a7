/*
 * Turns positions into codes of one byte per axis within octree cells, reads and marks nodes
 * packed into two words, and saves and loads whole trees. A walk down the tree carries a cell and
 * a code along; each step halves the cell and rewrites the code to fit it. In memory, nodes refer
 * to others by index into one array, level after level, while in a chunk the same references are
 * addresses counted from a base for each level. Loading therefore reads all levels first, then
 * checks and converts the references from the root down, and ends with an empty tree if that
 * fails.
 */
#include "entities/pointcloud/CloudTree.h"

#include "Sources/files/QXChunk.h"

#include <algorithm>
#include <bit>
#include <vector>

// Cells

CloudCell CloudCell::GetOctant(int octant) const
{
    // A set bit moves the corner up by the halved size, so octant 5 moves along x and z.
    CloudCell cell{min, size * 0.5f};
    if ((octant & 1) != 0)
        cell.min.x += cell.size.x;
    if ((octant & 2) != 0)
        cell.min.y += cell.size.y;
    if ((octant & 4) != 0)
        cell.min.z += cell.size.z;
    return cell;
}

namespace {
constexpr float Steps = 256.0f;

/// What lies on the upper bound goes into the last step.
std::uint32_t CodeOf(const JxVec3& place, const CloudCell& cell, float rounding)
{
    const auto along = [rounding](float offset, float size) {
        // A cell of no extent needs no case of its own: zero divided by zero is NaN, which fails
        // the comparison and gives step 0. In a cell from 0 to 10, offset 5 gives 5 * 256 / 10 =
        // 128, and offset 10 gives 256, which is cut to 255.
        const float step = offset * Steps / size + rounding;
        return step > 0.0f ? static_cast<std::uint32_t>(std::min(step, Steps - 1.0f)) : 0;
    };
    return along(place.x - cell.min.x, cell.size.x) << 8 | along(place.y - cell.min.y, cell.size.y) << 16 |
           along(place.z - cell.min.z, cell.size.z) << 24;
}
} // namespace

std::uint32_t CloudCell::GetCode(const JxVec3& position) const
{
    return CodeOf(position, *this, 0.0f);
}

// Answers the lower bound of each step, so byte 128 is the middle of the cell.
JxVec3 CloudCell::GetPosition(std::uint32_t code) const
{
    const auto along = [code](int shift, float start, float length) {
        return start + 1.0f / Steps * (static_cast<float>(code >> shift & 0xFF) * length);
    };
    return {along(8, min.x, size.x), along(16, min.y, size.y), along(24, min.z, size.z)};
}

int CloudCell::EnterOctant(std::uint32_t& code)
{
    const JxVec3 place = GetPosition(code);
    // The top bit of each byte tells the upper half from the lower. An x byte of 200 sets bit 0 of
    // the octant and becomes (200 - 128) * 2 = 144 in the child; 100 lies in the lower half and
    // becomes 200.
    const int octant = static_cast<int>((code >> 15 & 1) | (code >> 22 & 2) | (code >> 29 & 4));
    *this = GetOctant(octant);
    // Doubling the code isn't enough: far from the origin the new cell's corner has been rounded. For the
    // same reason the place may lie a little below its step.
    code = CodeOf(place, *this, 0.5f);
    return octant;
}

// Nodes

int CloudNode::FindChild(int octant) const
{
    // Counts the children in lower octants, as children are stored in octant order without gaps.
    // With octants 1, 4 and 7 present, octant 4 gives the mask 0xF, which leaves octant 1 and
    // answers 1. This is only a child's index if HasOctant holds.
    return std::popcount(GetOctants() & ((1u << octant) - 1));
}

// An inner node has room for the bits in its word, as its reference is an index. A point's word is
// filled by code and kind, so there they take the top four bits of the reference.
std::uint32_t CloudNode::GetLevels() const
{
    if (GetKind() == Points)
        return 0;
    return (IsInner() ? word >> InnerLevelShift : reference >> PointLevelShift) & LevelMask;
}

void CloudNode::AddLevels(std::uint32_t levels)
{
    if (IsInner())
        word |= levels << InnerLevelShift;
    else if (GetKind() != Points)
        reference |= levels << PointLevelShift;
}

void CloudNode::ClearLevels()
{
    if (IsInner())
        word &= ~(LevelMask << InnerLevelShift);
    else if (GetKind() != Points)
        reference &= IndexMask;
}

// The tree

std::span<const CloudNode> CloudTree::GetChildren(const CloudNode& node) const
{
    if (!node.IsInner() || node.GetChildCount() == 0)
        return {};
    return {nodes.begin() + node.reference, static_cast<std::size_t>(node.GetChildCount())};
}

std::span<const CloudNode> CloudTree::GetPoints(const CloudNode& leaf) const
{
    // A single point is leaf and point in one, so the span covers the very node passed in and is
    // good only as long as that is.
    if (leaf.GetKind() == CloudNode::SinglePoint)
        return {&leaf, 1};
    if (leaf.GetKind() == CloudNode::Points)
        return {nodes.begin() + leaf.reference, leaf.word >> CloudNode::CountShift};
    return {};
}

// Saving and loading. Stored references are addresses: each level has a base, and nodes are 8 bytes long.

namespace {
constexpr std::uint32_t NodeBytes = 8;

constexpr std::uint32_t AddressOf(std::uint32_t node)
{
    return NodeBytes * (node + 1); // 0 stands for none
}

/// Turns the addresses of a loaded tree into indexes.
class Relocation
{
public:
    struct Level
    {
        std::uint32_t base;
        int start;
        int end;
    };

    Relocation(JxArray<CloudNode>& nodes, const std::vector<Level>& levels)
        : nodes(nodes), levels(levels), taken(nodes.Count())
    {}

    /// False for a tree that can't be right.
    bool Run() { return levels[0].end > 0 && Take(0, 1) && RelocateNode(0, 0); }

private:
    /// Every node has one parent. Without this a small file could stand for an endless tree.
    bool Take(int first, int count)
    {
        for (int i = first; i < first + count; ++i) {
            if (taken[i])
                return false;
            taken[i] = true;
        }
        return true;
    }

    bool RelocateReference(CloudNode& node, std::size_t level, int count)
    {
        if (level >= levels.size())
            return false;
        // A reference below the base wraps round to a large offset, which the check against the
        // end of the level then turns down.
        const std::uint32_t offset = node.reference - levels[level].base;
        const std::int64_t first = levels[level].start + std::int64_t{offset / NodeBytes};
        if (offset % NodeBytes != 0 || first + count > levels[level].end)
            return false;
        node.reference = static_cast<std::uint32_t>(first);
        return Take(static_cast<int>(first), count);
    }

    // RelocateReference fails past the last level, which bounds this recursion, and it checks a
    // range before any node in it is read.
    bool RelocateNode(int index, std::size_t level)
    {
        CloudNode& node = nodes[index];
        if (node.GetKind() == CloudNode::SinglePoint)
            return true;
        if (node.GetKind() == CloudNode::Points) {
            const int count = static_cast<int>(node.word >> CloudNode::CountShift);
            // The points of a leaf stand on the leaf's own level; only children are one level
            // further.
            if (!RelocateReference(node, level, count))
                return false;
            const CloudNode* const first = nodes.begin() + node.reference;
            return std::all_of(first, first + count, [](const CloudNode& point) {
                return point.GetKind() == CloudNode::ListedPoint;
            });
        }
        const int count = node.GetChildCount();
        // Turns down listed points that pose as children. The count must match the octants because
        // ForEachChild steps through the children by octants alone.
        if (!node.IsInner() || count != std::popcount(node.GetOctants()))
            return false;
        // The rest of the word is for drawing, which starts anew.
        node.word &= (1u << (CloudNode::InnerLevelShift + 4)) - 1;
        if (count == 0)
            return true;
        if (!RelocateReference(node, level + 1, count))
            return false;
        for (int i = 0; i < count; ++i) {
            if (!RelocateNode(static_cast<int>(node.reference) + i, level + 1))
                return false;
        }
        return true;
    }

    JxArray<CloudNode>& nodes;
    const std::vector<Level>& levels;
    std::vector<bool> taken;
};
} // namespace

void CloudTree::Save(QXChunk& chunk) const
{
    chunk.PutInt(GetDepth());
    for (int level = 0; level < GetDepth(); ++level) {
        const int start = levelStarts[level];
        const int end = level + 1 < GetDepth() ? levelStarts[level + 1] : nodes.Count();
        chunk.PutDword(AddressOf(start));
        chunk.PutInt(end - start);
        std::uint32_t* words = chunk.ReserveWords(2 * (end - start));
        for (int i = start; i < end; ++i) {
            const CloudNode& node = nodes[i];
            // Only these references lead to nodes. Those of points are point indexes with level
            // bits on top and are written as they are.
            const bool refersToNodes =
                node.GetKind() == CloudNode::Points || (node.IsInner() && node.GetChildCount() != 0);
            *words++ = node.word;
            *words++ = refersToNodes ? AddressOf(node.reference) : node.reference;
        }
        chunk.SkipWords(2 * (end - start));
        chunk.SyncSize();
    }
}

void CloudTree::Load(QXChunk& chunk, const JxBox& newBox)
{
    *this = {};
    box = newBox;
    std::vector<Relocation::Level> levels;
    constexpr int wordsPerLevel = 2;
    const int levelCount = chunk.FetchCount(wordsPerLevel);
    for (int level = 0; level < levelCount && !chunk.IsDamaged(); ++level) {
        const std::uint32_t base = chunk.FetchDword();
        const int start = nodes.Count();
        const int count = chunk.FetchCount(sizeof(CloudNode) / 4);
        levelStarts.PushBack(start);
        nodes.GrowBy(count);
        levels.push_back({base, start, start + count});
        chunk.FetchRawBytes(count * static_cast<int>(sizeof(CloudNode)), nodes.begin() + start);
    }
    // Checked before the relocation, whose recursion can go as deep as there are levels.
    if (levelCount > MaxDepth || (levelCount > 0 && nodes.IsEmpty()))
        chunk.MarkDamaged();
    if (levelCount > 0 && !chunk.IsDamaged() && !Relocation(nodes, levels).Run())
        chunk.MarkDamaged();
    if (chunk.IsDamaged()) {
        *this = {};
        box = newBox;
    }
    nodes.Reserve(nodes.Count());
}

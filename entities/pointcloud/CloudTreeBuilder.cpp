/*
 * Sorts points into an octree that grows as they arrive, then writes it out as a CloudTree. Add
 * walks down from the root, splitting leaves until the point's code is exact enough; AddToLeaf
 * chains the point to its leaf, and Split hands a chain on to new children, which leads back into
 * AddToLeaf. The chains run by index through one array of points, and children lie in blocks that
 * don't move, so references to nodes stay valid while the tree grows. Finish copies the nodes
 * level by level and replaces the builder's references with indexes.
 */
#include "entities/pointcloud/CloudTreeBuilder.h"

#include <cmath>

namespace {
constexpr int MaxLeafPoints = 512;
constexpr int MaxRefinement = 40;
constexpr std::uint32_t NoPoint = ~0u;

// Answers 0 for a stored single point too, so StorePoints passes over it.
int CountOf(const CloudNode& leaf)
{
    return leaf.GetKind() == CloudNode::Points ? static_cast<int>(leaf.word >> CloudNode::CountShift) : 0;
}
} // namespace

CloudTreeBuilder::CloudTreeBuilder(const JxBox& box, const JxVec3& precision) : precision(precision), box(box)
{}

std::uint32_t CloudTreeBuilder::MakeBlock()
{
    if (blockCount % BlocksPerChunk == 0)
        chunks.PushBack(std::make_unique<Block[]>(BlocksPerChunk));
    return blockCount++;
}

bool CloudTreeBuilder::IsPlace(const JxVec3& position)
{
    constexpr float farthest = 1e18f; // squares of distances still have a value
    // NaN fails these comparisons, so such a position is no place either.
    return std::abs(position.x) < farthest && std::abs(position.y) < farthest &&
           std::abs(position.z) < farthest;
}

/// A cell without extent along an axis is exact there.
bool CloudTreeBuilder::IsExactEnough(const JxVec3& position, const CloudCell& cell, std::uint32_t code) const
{
    // When the whole cell is smaller than the precision on all axes, any code in it will do.
    if (precision.x > cell.size.x && precision.y > cell.size.y && precision.z > cell.size.z)
        return true;
    const JxVec3 error = cell.GetPosition(code) - position;
    const auto isExact = [](float distance, float limit) {
        // A distance of zero passes even if the precision is zero, as it can be along the flat
        // side of a box.
        return distance == 0.0f || std::abs(distance) < limit;
    };
    return isExact(error.x, precision.x) && isExact(error.y, precision.y) && isExact(error.z, precision.z);
}

void CloudTreeBuilder::Add(const JxVec3& position)
{
    const auto index = static_cast<std::uint32_t>(points.Count());
    // Entered before the check, so that a position that is no place still uses up its index.
    points.PushBack({0, NoPoint});
    if (!IsPlace(position))
        return;
    Node* node = &root;
    CloudCell cell = CloudCell::FromBox(box);
    std::uint32_t code = cell.GetCode(position);
    bool isExact = IsExactEnough(position, cell, code);
    for (int depth = 0;; ++depth) {
        const bool hasChildren = node->IsInner() && node->GetChildCount() != 0;
        const bool isDeepEnough = isExact || depth > MaxRefinement;
        // However exact its code, a point can't stop at a node with children. Nor can it stop at a
        // full leaf of another place: that leaf is split and the walk goes on.
        if (isDeepEnough && !hasChildren && !IsFullOfOthers(*node, code))
            break;
        if (!hasChildren)
            Split(*node, cell);
        node = &EnterOctant(*node, cell, code);
        // A position that lies a hair below a step is cut off to the one before, so an exact code may be
        // better than a new one.
        const std::uint32_t newCode = cell.GetCode(position);
        const bool isNewExact = IsExactEnough(position, cell, newCode);
        // An exact code gives way only to another exact one.
        if (isNewExact || !isExact)
            code = newCode;
        isExact = isExact || isNewExact;
    }
    AddToLeaf(*node, cell, index, code);
}

/// Cell and code become those of the child.
CloudTreeBuilder::Node& CloudTreeBuilder::EnterOctant(Node& node, CloudCell& cell, std::uint32_t& code)
{
    // The node must have a block by now, which is why Add and Split see to that first.
    const int octant = cell.EnterOctant(code);
    if (!node.HasOctant(octant)) {
        node.word |= 1u << (octant + CloudNode::OctantShift);
        ++node.word; // the number of children
        ++nodeCount;
    }
    return BlockAt(node.reference).children[octant];
}

void CloudTreeBuilder::AddToLeaf(Node& leaf, const CloudCell& cell, std::uint32_t point, std::uint32_t code)
{
    const int count = CountOf(leaf);
    // Only a leaf full of points with this same code gets here, and the point stays out of the
    // tree.
    if (count >= MaxLeafPoints)
        return;
    points[point] = {code, count > 0 ? leaf.reference : NoPoint};
    // Two points take two listed nodes besides their leaf, so the first three points of a leaf
    // raise nodeCount by 0, 2 and 1.
    leaf = {CloudNode::Points | static_cast<std::uint32_t>(count + 1) << CloudNode::CountShift, point};
    // A single point is a node itself.
    nodeCount += count == 0 ? 0 : count == 1 ? 2 : 1;
    if (count + 1 == MaxLeafPoints && !HasOnePlace(leaf))
        Split(leaf, cell);
}

/// Leaves are only full when all their points have one place.
bool CloudTreeBuilder::IsFullOfOthers(const Node& leaf, std::uint32_t code) const
{
    return CountOf(leaf) >= MaxLeafPoints && points[leaf.reference].code != code;
}

bool CloudTreeBuilder::HasOnePlace(const Node& leaf) const
{
    const std::uint32_t code = points[leaf.reference].code;
    for (std::uint32_t point = leaf.reference; point != NoPoint; point = points[point].next) {
        if (points[point].code != code)
            return false;
    }
    return true;
}

/// Hands the points of a leaf on to children.
void CloudTreeBuilder::Split(Node& node, const CloudCell& cell)
{
    const int count = CountOf(node);
    // The head of the chain must be read before the node is overwritten as an inner one.
    std::uint32_t point = count > 0 ? node.reference : NoPoint;
    nodeCount -= count > 1 ? count : 0;
    node = {CloudNode::Inner, MakeBlock()};
    while (point != NoPoint) {
        // Read first, because AddToLeaf links the entry into the child's chain.
        const std::uint32_t next = points[point].next;
        std::uint32_t code = points[point].code;
        CloudCell childCell = cell;
        Node& child = EnterOctant(node, childCell, code);
        AddToLeaf(child, childCell, point, code);
        point = next;
    }
}

// The finished tree

/// References still lead into the builder.
void CloudTreeBuilder::Store(CloudTree& tree, const Node& node) const
{
    // Codes begin at bit 8, which leaves the low byte free for the kind.
    if (CountOf(node) == 1)
        tree.nodes.PushBack({CloudNode::SinglePoint | points[node.reference].code, node.reference});
    else
        tree.nodes.PushBack(node);
}

/// Behind the last node, if the leaf has several.
void CloudTreeBuilder::StorePoints(CloudTree& tree, int leaf) const
{
    if (CountOf(tree.nodes[leaf]) == 0)
        return;
    std::uint32_t point = tree.nodes[leaf].reference;
    tree.nodes[leaf].reference = static_cast<std::uint32_t>(tree.nodes.Count());
    for (; point != NoPoint; point = points[point].next)
        tree.nodes.PushBack({CloudNode::ListedPoint | points[point].code, point});
}

CloudTree CloudTreeBuilder::Finish()
{
    CloudTree tree;
    tree.box = box;
    tree.nodes.Reserve(nodeCount);
    tree.levelStarts.PushBack(0);
    Store(tree, root);
    StorePoints(tree, 0);
    int first = 0;
    while (true) {
        const int end = tree.nodes.Count();
        for (int i = first; i < end; ++i) {
            // A copy, because the stored reference changes to the index of the first child while
            // the loop below still needs the old one to find the block.
            const CloudNode node = tree.nodes[i];
            if (!node.IsInner() || node.GetChildCount() == 0)
                continue;
            const int firstChild = tree.nodes.Count();
            tree.nodes[i].reference = static_cast<std::uint32_t>(firstChild);
            for (int octant = 0; octant < 8; ++octant) {
                if (node.HasOctant(octant))
                    Store(tree, BlockAt(node.reference).children[octant]);
            }
            // Only after all the children, which must stand side by side for GetChildren to give
            // them as one span.
            for (int child = firstChild; child < firstChild + node.GetChildCount(); ++child)
                StorePoints(tree, child);
        }
        // A round that stored nothing has gone through the deepest level.
        if (tree.nodes.Count() == end)
            break;
        tree.levelStarts.PushBack(end);
        first = end;
    }
    return tree;
}

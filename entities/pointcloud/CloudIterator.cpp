/*
 * Walks the tree without recursion: above is a stack of the nodes passed on the way down, each
 * with its cell and the child that NextNode entered last. The cell is worked out along with each
 * step, because points are read relative to it. NextPoint relies on NextNode, which relies on
 * EnterChild and Up, so all of them move the same position.
 */
#include "entities/pointcloud/CloudIterator.h"

#include <algorithm>

namespace {
/// Where an iterator stands in an empty tree.
constexpr CloudNode NoNode;
} // namespace

CloudIterator::CloudIterator(const CloudTree& tree, float fileScale, const JxVec3& fileOffset)
    : tree(&tree), fileScale(fileScale), fileOffset(fileOffset),
      node(tree.IsEmpty() ? &NoNode : &tree.GetRoot()), cell(tree.GetRootCell())
{}

void CloudIterator::MovePoints(const JxVec3& offset)
{
    cell.min += offset;
    for (Place& place : above)
        place.cell.min += offset;
    // Keeps positions in file units as they were: with scale 2 and offset 10, position 6 gives 2;
    // moved by 3 it gives 9 * 2 - 16, which is 2 again.
    fileOffset += offset * fileScale;
}

JxVec3 CloudIterator::ToFileUnits(const JxVec3& position) const
{
    return position * fileScale - fileOffset;
}

JxBox CloudIterator::GetCellBoxInFileUnits() const
{
    const JxBox box = GetCellBox();
    return {ToFileUnits(box.max), ToFileUnits(box.min)};
}

// Nodes

bool CloudIterator::HasOctant(int octant) const
{
    return node->IsInner() && octant >= 0 && octant < 8 && node->HasOctant(octant);
}

bool CloudIterator::EnterOctant(int octant)
{
    if (!HasOctant(octant))
        return false;
    above.PushBack({node, cell, lastChild});
    node = &tree->GetChildren(*node)[node->FindChild(octant)];
    cell = cell.GetOctant(octant);
    lastChild = -1;
    point = 0;
    return true;
}

bool CloudIterator::EnterChild(int index)
{
    if (index < 0 || index >= GetChildCount())
        return false;
    int octant = 0;
    // The cell depends on the octant, not on the index, so the octant is looked up. The search
    // ends because index is below the child count.
    while (!node->HasOctant(octant) || node->FindChild(octant) != index)
        ++octant;
    return EnterOctant(octant);
}

bool CloudIterator::Up()
{
    if (above.IsEmpty())
        return false;
    const Place place = above.Back();
    above.Resize(above.Count() - 1);
    node = place.node;
    cell = place.cell;
    lastChild = place.lastChild;
    point = 0;
    return true;
}

bool CloudIterator::NextNode()
{
    do {
        // Counted up before entering, so that the place saved on the stack goes on with the next
        // sibling after Up.
        ++lastChild;
        if (lastChild < GetChildCount())
            return EnterChild(lastChild);
    } while (Up());
    return false;
}

// Points

bool CloudIterator::NextPoint()
{
    if (IsLeafNode()) {
        if (point + 1 < static_cast<int>(tree->GetPoints(*node).size())) {
            ++point;
            return true;
        }
        if (!Up())
            return false;
    }
    // Entering a leaf sets point to 0, so arriving there already gives its first point.
    while (IsInternalNode()) {
        if (!NextNode())
            return false;
    }
    return true;
}

const CloudNode* CloudIterator::FindPoint() const
{
    const std::span<const CloudNode> points = tree->GetPoints(*node);
    return points.empty() ? nullptr : &points[std::max(point, 0)];
}

JxVec3 CloudIterator::GetPointPosition() const
{
    const CloudNode* const found = FindPoint();
    return found != nullptr ? cell.GetPosition(found->word) : JxZeroVec3;
}

JxVec3 CloudIterator::GetPointPositionInFileUnits() const
{
    // Without this check a missing point would give the negated offset instead of zero.
    return FindPoint() != nullptr ? ToFileUnits(GetPointPosition()) : JxZeroVec3;
}

int CloudIterator::GetPointIndex() const
{
    const CloudNode* const found = FindPoint();
    return found != nullptr ? found->GetPointIndex() : 0;
}

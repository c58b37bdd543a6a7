#include "entities/pointcloud/CloudIterator.h"

#include <algorithm>

CloudIterator::CloudIterator(const CloudTree& tree, float fileScale, const JxVec3& fileOffset)
    : tree(&tree), fileScale(fileScale), fileOffset(fileOffset), node(&tree.GetRoot()),
      cell(tree.GetRootCell())
{}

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
    while (IsInternalNode()) {
        if (!NextNode())
            return false;
    }
    return true;
}

const CloudNode& CloudIterator::GetPoint() const
{
    return tree->GetPoints(*node)[std::max(point, 0)];
}

JxVec3 CloudIterator::GetPointPosition() const
{
    return cell.GetPosition(GetPoint().word);
}

JxVec3 CloudIterator::GetPointPositionInFileUnits() const
{
    return ToFileUnits(GetPointPosition());
}

int CloudIterator::GetPointIndex() const
{
    return GetPoint().GetPointIndex();
}

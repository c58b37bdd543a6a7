#pragma once

#include "entities/pointcloud/CloudTree.h"

/// Walks through the tree of a cloud, node by node or point by point. It stands on the root first and is
/// valid until the cloud gets other points or makes another iterator.
class CloudIterator
{
public:
    /// File units are those of the text file that a cloud comes from: position * scale - offset. The tree may
    /// be empty.
    CloudIterator(const CloudTree& tree, float fileScale, const JxVec3& fileOffset);
    /// For the cloud: its frame has moved against the points, and the tree with it.
    void MovePoints(const JxVec3& offset);

    bool IsInternalNode() const { return node->IsInner(); }
    bool IsLeafNode() const { return !node->IsInner(); }
    JxBox GetCellBox() const { return cell.GetBox(); }
    JxBox GetCellBoxInFileUnits() const;

    /// Visits every node once, parents first. False when there is no other.
    bool NextNode();
    /// Visits every point once. The root of a small cloud may be a leaf.
    bool NextPoint();

    // Each answers false, and stays where it is, when there is no such node.

    bool Up();
    bool EnterChild(int index);
    bool EnterOctant(int octant);

    int GetChildCount() const { return node->IsInner() ? node->GetChildCount() : 0; }
    bool HasOctant(int octant) const;

    // On a leaf; 0 elsewhere

    JxVec3 GetPointPosition() const;
    JxVec3 GetPointPositionInFileUnits() const;
    int GetPointIndex() const;

private:
    struct Place
    {
        const CloudNode* node;
        CloudCell cell;
        int lastChild; ///< entered from here; -1 for none
    };

    JxVec3 ToFileUnits(const JxVec3& position) const;
    /// Null where no point is.
    const CloudNode* FindPoint() const;

    const CloudTree* tree;
    float fileScale;
    JxVec3 fileOffset;
    JxArray<Place> above;
    const CloudNode* node;
    CloudCell cell;
    int lastChild = -1;
    int point = -1; ///< -1 before the first point
};

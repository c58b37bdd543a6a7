#pragma once

#include "entities/pointcloud/CloudTree.h"

#include <memory>

/// Puts points into an octree one by one. Each point goes down until its place in a cell is as exact as
/// wanted.
class CloudTreeBuilder
{
public:
    /// The precision says for each axis how far a point may be moved.
    CloudTreeBuilder(const JxBox& box, const JxVec3& precision);

    /// Points get the indexes 0, 1, 2 and so on. A leaf that is full of points at one place takes no more of
    /// them; such a point still has its index.
    void Add(const JxVec3& position);
    /// Whether a point can be somewhere: far away, positions lose all meaning.
    static bool IsPlace(const JxVec3& position);

    CloudTree Finish();

private:
    /// While the tree is built, a leaf refers to its latest point, and an inner node to eight children.
    using Node = CloudNode;
    struct Point
    {
        std::uint32_t code; ///< in the cell of its leaf
        std::uint32_t next; ///< the one added before it to the same leaf
    };
    struct Block
    {
        Node children[8];
    };

    Block& BlockAt(std::uint32_t index) { return chunks[index / BlocksPerChunk][index % BlocksPerChunk]; }
    std::uint32_t MakeBlock();

    bool IsExactEnough(const JxVec3& position, const CloudCell& cell, std::uint32_t code) const;
    Node& EnterOctant(Node& node, CloudCell& cell, std::uint32_t& code);
    void AddToLeaf(Node& leaf, const CloudCell& cell, std::uint32_t point, std::uint32_t code);
    bool HasOnePlace(const Node& leaf) const;
    bool IsFullOfOthers(const Node& leaf, std::uint32_t code) const;
    void Split(Node& node, const CloudCell& cell);

    void Store(CloudTree& tree, const Node& node) const;
    void StorePoints(CloudTree& tree, int leaf) const;

    static constexpr std::uint32_t BlocksPerChunk = 1 << 10;

    JxVec3 precision;
    JxBox box;
    Node root;
    JxArray<Point> points;
    JxArray<std::unique_ptr<Block[]>> chunks;
    std::uint32_t blockCount = 0;
    int nodeCount = 1; ///< with the points of leaves that have several
};

#pragma once

#include "entities/pointcloud/CloudTree.h"
#include "mathlib/containers/JxHashMap.h"
#include "mathlib/math/JxPlane.h"
#include "render/RasterizerIndex.h"

#include <array>
#include <span>
#include <vector>

class CloudAttributes;

/// Levels of detail of a cloud: level 0 has all points, each further one a part of them.
struct CloudLevels
{
    static constexpr int Count = 4;
    static constexpr int Coarsest = Count - 1;

    /// How a point or node of the tree says that it belongs to the level; 0 for level 0.
    static constexpr std::uint32_t MaskOf(int level) { return level == 0 ? 0 : 1u << (level - 1); }

    /// Gives each level about as many points as wanted, evenly out of the given number.
    static void Mark(CloudTree& tree, int pointCount, const std::array<int, Count>& wanted);
};

/// The points that one level has below a node, in one vertex buffer.
struct CloudDrawBuffer
{
    RasterizerIndex index;
    int count = 0;
    JxArray<int> points; ///< by vertex, once a rasterizer context has the positions
    bool isVisible = false;
};

/// A node of the tree whose points are drawn together.
struct CloudDrawGroup
{
    const CloudNode* node = nullptr;
    CloudCell cell;
    std::array<CloudDrawBuffer, CloudLevels::Count> levels;
    /// Index of the group whose coarsest level stands in while a buffer isn't ready; -1 for none.
    int fallback = -1;
    bool standsIn = false;
};

/// Divides a cloud into groups, each small enough for its vertex buffers.
class CloudDrawGroups
{
public:
    bool IsEmpty() const { return groups.empty(); }
    void Clear();

    /// For a tree whose levels are marked.
    void Build(const CloudTree& tree, int verticesPerBuffer, const QXEngineContext* context);
    int GetVerticesPerBuffer() const { return verticesPerBuffer; }

    /// Finds out which buffers of the level, and of the coarsest one, are in view. Points are in view behind
    /// all planes.
    void Cull(const CloudTree& tree, std::span<const JxPlane> planes, int level);
    void HideAll();

    void MovePoints(const JxVec3& offset);

    std::vector<CloudDrawGroup>& GetGroups() { return groups; }
    const std::vector<CloudDrawGroup>& GetGroups() const { return groups; }

private:
    using Counts = std::array<int, CloudLevels::Count>;
    /// Points below a node: those that no group has yet, and all.
    struct Report
    {
        Counts pending{};
        Counts total{};
    };

    Report Divide(const CloudTree& tree, const CloudNode& node, const CloudCell& cell,
                  const QXEngineContext* context);
    void AddBuffer(const CloudTree& tree, const CloudNode& node, const CloudCell& cell, int level, int count,
                   const QXEngineContext* context);
    CloudDrawGroup* FindGroup(const CloudTree& tree, const CloudNode& node);
    void FindFallbacks(const CloudTree& tree, const CloudNode& node, int fallback);
    void CullNode(const CloudTree& tree, const CloudNode& node, const CloudCell& cell,
                  std::span<const JxPlane> planes, int level);

    int verticesPerBuffer = 0;
    std::vector<CloudDrawGroup> groups;
    JxHashMap<int, int> groupOfNode;
};

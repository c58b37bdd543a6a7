/*
 * Thins a point cloud into levels of detail and splits its tree into groups of points, each with
 * one vertex buffer per level that has points there. Mark must come before Build, which counts
 * points by the level bits that Mark sets. Build divides the tree from the leaves upwards and then
 * links the groups to the coarsest ones that can stand in for them. After that, Cull can run for
 * each new view, as it changes only visibility flags. Groups point to nodes of the tree, so they
 * are of use only as long as those nodes stay in place.
 */
#include "entities/pointcloud/CloudDrawGroups.h"

#include "render/rasterizer/QXRasterizerObjects.h"

#include <algorithm>

// Levels of detail

namespace {
void ClearLevels(CloudTree& tree, CloudNode& node)
{
    node.ClearLevels();
    for (CloudNode& child : tree.GetChildren(node))
        ClearLevels(tree, child);
    for (CloudNode& point : tree.GetPoints(node)) {
        if (&point != &node)
            point.ClearLevels();
    }
}

/// Marks one point after each so many others. True when any below the node was marked.
bool MarkEvery(CloudTree& tree, CloudNode& node, int step, int& passed, std::uint32_t mask)
{
    bool isMarked = false;
    // Every child is visited even when one is marked already, because passed has to count on
    // through the whole tree.
    for (CloudNode& child : tree.GetChildren(node)) {
        if (MarkEvery(tree, child, step, passed, mask))
            isMarked = true;
    }
    if (node.IsInner()) {
        if (isMarked)
            node.AddLevels(mask);
        return isMarked;
    }
    for (CloudNode& point : tree.GetPoints(node)) {
        // With step 3 the points 3, 6 and 9 are marked, counting from 0: the increment below
        // follows the reset, so a marked point is the first of the next run.
        if (passed == step) {
            point.AddLevels(mask);
            passed = 0;
            isMarked = true;
        }
        ++passed;
    }
    return isMarked;
}

bool BelongsTo(const CloudNode& node, std::uint32_t mask)
{
    return (node.GetLevels() & mask) == mask;
}
} // namespace

void CloudLevels::Mark(CloudTree& tree, int pointCount, const std::array<int, Count>& wanted)
{
    if (tree.IsEmpty())
        return;
    ClearLevels(tree, tree.GetRoot());
    // Level 0 needs no marks, as its mask is 0 and fits any point. A level of which no points are
    // wanted stays empty, which also avoids a division by zero.
    for (int level = 1; level < Count; ++level) {
        int passed = 0;
        if (wanted[level] > 0)
            MarkEvery(tree, tree.GetRoot(), pointCount / wanted[level], passed, MaskOf(level));
    }
}

// Groups

void CloudDrawGroups::Clear()
{
    groups.clear();
    groupOfNode.Clear();
    verticesPerBuffer = 0;
}

void CloudDrawGroups::Build(const CloudTree& tree, int newVerticesPerBuffer, const QXEngineContext* context)
{
    Clear();
    verticesPerBuffer = newVerticesPerBuffer;
    if (tree.IsEmpty())
        return;
    const Report report = Divide(tree, tree.GetRoot(), tree.GetRootCell(), context);
    for (int level = 0; level < CloudLevels::Count; ++level)
        AddBuffer(tree, tree.GetRoot(), tree.GetRootCell(), level, report.pending[level], context);
    FindFallbacks(tree, tree.GetRoot(), -1);
}

// Works from the leaves upwards, for each level on its own. The points that a level has below a
// node are either all pending or all in groups, so groups of one level never nest. With a limit of
// 100 and two children of 60 and 50 points, 110 is too many: each child gets its own buffer, and
// the node reports 0 pending but a total of 110.
CloudDrawGroups::Report CloudDrawGroups::Divide(const CloudTree& tree, const CloudNode& node,
                                                const CloudCell& cell, const QXEngineContext* context)
{
    Report report;
    if (!node.IsInner()) {
        for (const CloudNode& point : tree.GetPoints(node)) {
            for (int level = 0; level < CloudLevels::Count; ++level)
                report.pending[level] += BelongsTo(point, CloudLevels::MaskOf(level)) ? 1 : 0;
        }
        report.total = report.pending;
        return report;
    }

    std::array<Report, 8> children;
    std::array<bool, CloudLevels::Count> isDivided{};
    int childCount = 0;
    tree.ForEachChild(node, cell, [&](const CloudNode& child, const CloudCell& childCell) {
        const Report& added = children[childCount++] = Divide(tree, child, childCell, context);
        for (int level = 0; level < CloudLevels::Count; ++level) {
            report.pending[level] += added.pending[level];
            report.total[level] += added.total[level];
            // A child with points but none pending was divided further down, so its siblings must
            // get their buffers here too.
            if ((added.pending[level] == 0 && added.total[level] != 0) ||
                report.pending[level] > verticesPerBuffer)
                isDivided[level] = true;
        }
    });
    for (int level = 0; level < CloudLevels::Count; ++level) {
        if (!isDivided[level])
            continue;
        int index = 0;
        // This pass must visit the children in the order of the first one, as index picks their
        // reports by position.
        tree.ForEachChild(node, cell, [&](const CloudNode& child, const CloudCell& childCell) {
            AddBuffer(tree, child, childCell, level, children[index++].pending[level], context);
        });
        report.pending[level] = 0;
    }
    return report;
}

// The result points into a vector, so it is stale once AddBuffer has added another group.
CloudDrawGroup* CloudDrawGroups::FindGroup(const CloudTree& tree, const CloudNode& node)
{
    const int* const index = groupOfNode.FindValue(tree.GetIndex(node));
    return index != nullptr ? &groups[*index] : nullptr;
}

void CloudDrawGroups::AddBuffer(const CloudTree& tree, const CloudNode& node, const CloudCell& cell,
                                int level, int count, const QXEngineContext* context)
{
    if (count == 0)
        return;
    CloudDrawGroup* group = FindGroup(tree, node);
    if (group == nullptr) {
        // The size before the insertion is the index of the new group. Levels that end at the same
        // node share its group.
        groupOfNode.Insert(tree.GetIndex(node), static_cast<int>(groups.size()));
        group = &groups.emplace_back();
        group->node = &node;
        group->cell = cell;
    }
    group->levels[level].index = RasterizerIndex(context, QXRasterizerObjectKind::VertexBuffer);
    group->levels[level].count = count;
}

/// No finer level has its groups above those of the coarsest.
void CloudDrawGroups::FindFallbacks(const CloudTree& tree, const CloudNode& node, int fallback)
{
    if (CloudDrawGroup* const group = FindGroup(tree, node)) {
        if (group->levels[CloudLevels::Coarsest].count > 0)
            fallback = static_cast<int>(group - groups.data());
        group->fallback = fallback;
        // No level has more points than level 0, so none is divided further down than it: there
        // are no groups below.
        if (group->levels[0].count > 0)
            return;
    }
    for (const CloudNode& child : tree.GetChildren(node))
        FindFallbacks(tree, child, fallback);
}

// In view or not

void CloudDrawGroups::HideAll()
{
    for (CloudDrawGroup& group : groups) {
        for (CloudDrawBuffer& buffer : group.levels)
            buffer.isVisible = false;
    }
}

void CloudDrawGroups::Cull(const CloudTree& tree, std::span<const JxPlane> planes, int level)
{
    HideAll();
    if (!tree.IsEmpty())
        CullNode(tree, tree.GetRoot(), tree.GetRootCell(), planes, level);
}

void CloudDrawGroups::CullNode(const CloudTree& tree, const CloudNode& node, const CloudCell& cell,
                               std::span<const JxPlane> planes, int level)
{
    // MarkEvery puts level bits on inner nodes and on points, not on a leaf that merely holds
    // points, so only inner nodes can be skipped by them.
    if (node.IsInner() && !BelongsTo(node, CloudLevels::MaskOf(level)))
        return;
    if (!planes.empty()) {
        const JxBox box = cell.GetBox();
        bool isInside = true;
        for (const JxPlane& plane : planes) {
            const float distance = plane.DistanceToBox(box);
            if (distance > 0.0f)
                return;
            isInside = isInside && distance < 0.0f;
        }
        if (isInside)
            planes = {}; // and so is all below
    }
    if (CloudDrawGroup* const group = FindGroup(tree, node)) {
        CloudDrawBuffer& coarsest = group->levels[CloudLevels::Coarsest];
        coarsest.isVisible = coarsest.count > 0;
        CloudDrawBuffer& shown = group->levels[level];
        shown.isVisible = shown.count > 0;
        if (shown.isVisible)
            return;
    }
    tree.ForEachChild(node, cell, [&](const CloudNode& child, const CloudCell& childCell) {
        CullNode(tree, child, childCell, planes, level);
    });
}

void CloudDrawGroups::MovePoints(const JxVec3& offset)
{
    // Groups hold copies of the cells, so moving those of the tree doesn't reach them. Sizes and
    // counts stay as they are.
    for (CloudDrawGroup& group : groups)
        group.cell.min += offset;
}

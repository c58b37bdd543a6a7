/*
 * Sorts the faces of a mesh into one group per material and makes the 16-bit index lists that are
 * drawn. Group 0 stands for faces without material and is kept even when empty, so material i, as
 * callers count it, is group i + 1. EnsureGroups builds on demand: BuildMaterialGroups clears the
 * old lists, repairs indices, lists faces by group, makes primitives, drops empty groups,
 * optimizes and last updates the channels. Removing a group renumbers the rest, so faces and
 * channel lists must be renumbered with it.
 */
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/mesh/VertexNumbering.h"
#include "geometry/optimize/TriangleStripBuilder.h"
#include "geometry/optimize/VertexCacheOptimizer.h"
#include "mathlib/math/JxStrided.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"

#include <numeric>

using Flags = QXMeshFlags;

namespace {

// A mesh within these limits needs no sub-primitives.
constexpr int MaxVertices = 65534;
constexpr int MaxFaces = 65533;

// A primitive with more than these takes no further face.
constexpr int MaxPrimitiveVertices = 65532;
// The limits are tested before a face is added, so one more still fits: 65532 vertices plus 3 new
// ones make 65535, whose highest index 65534 still fits 16 bits.
constexpr int MaxPrimitiveFaces = 65534;

// Faces store their group in 16 bits, which gives the numbers 0 to 65535.
constexpr int MaxGroups = 0x10000;

} // namespace

// The list of groups

int RQXMesh::FindMaterialGroup(const QXMaterial* material) const
{
    for (int i = 0; i < groups.Count(); ++i)
        if (groups[i]->material == material)
            return i;
    return -1;
}

int RQXMesh::FindOrAddGroup(QXMaterial* material)
{
    // Runs of calls with the same material are answered from lastGroup without a search. The range
    // test is needed because groups may have been removed since.
    if (lastGroup < groups.Count() && groups[lastGroup]->material == material)
        return lastGroup;
    const int existing = FindMaterialGroup(material);
    if (existing >= 0)
        return lastGroup = existing;
    // When no number is left, the faces fall back to group 0 and so have no material.
    if (groups.Count() == MaxGroups)
        return 0;
    groups.PushBack(std::make_unique<QXMaterialGroup>(GetContext(), material));
    InvalidateRenderData();
    return lastGroup = groups.Count() - 1;
}

// Leaves just group 0. Face records are not touched here, so group numbers above 0 in them must be
// set again before use.
void RQXMesh::ResetGroups()
{
    groups.Clear();
    FindOrAddGroup(nullptr);
    // Channels draw all faces again: their lists name materials of the past.
    for (QXMeshChannel& channel : channels)
        channel.materials.Free();
}

void RQXMesh::MoveFaces(int fromGroup, int toGroup)
{
    bool moved = false;
    for (QXMeshFace& face : faces)
        if (face.group == fromGroup) {
            face.group = static_cast<std::uint16_t>(toGroup);
            moved = true;
        }
    if (moved)
        InvalidateRenderData();
}

void RQXMesh::RemoveGroup(int group)
{
    JxArray<int> newIndexes;
    newIndexes.Resize(groups.Count());
    // Maps old numbers to new ones. Removing group 2 of 4 gives {0, 1, 0, 2}: its faces fall to
    // group 0 and group 3 moves down.
    for (int i = 0; i < groups.Count(); ++i)
        newIndexes[i] = i < group ? i : i == group ? 0 : i - 1;
    groups.RemoveAt(group);
    RenumberGroups(newIndexes);
    InvalidateRenderData();
}

void RQXMesh::RemoveEmptyGroups()
{
    JxArray<int> newIndexes;
    newIndexes.Resize(groups.Count());
    int kept = 0;
    for (int i = 0; i < groups.Count(); ++i) {
        // Emptiness is judged by vertexCount, so the lists must have been built before. Counts {0,
        // 8, 0, 5} keep groups 0, 1 and 3, and group 3 moves to place 2.
        const bool keep = i == 0 || groups[i]->vertexCount != 0;
        newIndexes[i] = keep ? kept : 0;
        if (keep && kept != i)
            groups[kept] = std::move(groups[i]);
        kept += keep ? 1 : 0;
    }
    if (kept == groups.Count())
        return;
    groups.Resize(kept);
    RenumberGroups(newIndexes);
}

void RQXMesh::RenumberGroups(const JxArray<int>& newIndexes)
{
    for (QXMeshFace& face : faces)
        face.group = static_cast<std::uint16_t>(newIndexes[face.group]);
    for (QXMeshChannel& channel : channels) {
        JxArray<int> materials;
        // Channels list materials, which are one less than their group. With newIndexes {0, 1, 0,
        // 2}, the list {1, 2} becomes {1}: material 1 was group 2 and is dropped, material 2 was
        // group 3 and is now group 2.
        for (int material : channel.materials)
            if (const int group = newIndexes[material + 1]; group != 0)
                materials.PushBack(group - 1);
        // This holds only for a channel that listed materials and lost every one. A list that was
        // empty before keeps its meaning.
        if (materials.IsEmpty() && !channel.materials.IsEmpty()) {
            // An empty list would stand for all materials.
            channel.ChangeFlags(0, QXChannelFlags::ListedGroups);
            channel.SetFaces(nullptr, 0, vertices.Count());
        }
        channel.materials = std::move(materials);
    }
}

// Materials as others see them

void RQXMesh::EnsureGroups()
{
    if (progressive != nullptr)
        return RebuildProgressiveFaces();
    if (HasMeshFlag(Flags::GroupsBuilt))
        return;
    TessellatePatches();
    // The flag is tested again because tessellating may have built the groups already.
    if (!HasMeshFlag(Flags::GroupsBuilt))
        BuildMaterialGroups();
}

int RQXMesh::GetMaterialCount()
{
    EnsureGroups();
    return groups.Count() - 1;
}

QXMaterial* RQXMesh::GetMaterial(int index)
{
    // The count is taken before groups is read, since taking it may rebuild and renumber the
    // groups.
    return index >= 0 && index < RQXMesh::GetMaterialCount() ? groups[index + 1]->material : nullptr;
}

const int* RQXMesh::GetMaterialFaceList(int index, int& count)
{
    count = 0;
    if (index < 0 || index >= RQXMesh::GetMaterialCount())
        return nullptr;
    const QXMaterialGroup& group = *groups[index + 1];
    // A group that draws indices but has no face list covers the whole mesh; BuildMaterialGroups
    // frees the list to say so. The list 0, 1, 2 and so on is then made once and reused until the
    // face count changes. The returned pointer belongs to the mesh.
    const bool hasAllFaces = group.faceList.IsEmpty() && group.indexCount != 0;
    if (hasAllFaces && allFaces.Count() != faces.Count()) {
        allFaces.Resize(faces.Count());
        std::iota(allFaces.begin(), allFaces.end(), 0);
    }
    const JxArray<int>& list = hasAllFaces ? allFaces : group.faceList;
    count = list.Count();
    return list.begin();
}

// Building

bool RQXMesh::BuildMaterialGroups()
{
    ClearGroupLists();
    if (vertices.IsEmpty() || faces.IsEmpty()) {
        for (QXMeshChannel& channel : channels)
            UpdateChannelTriangles(channel);
        // An empty mesh counts as built too, or each query would start over.
        meshFlags |= Flags::DrawsFaceIndexes | Flags::GroupsBuilt;
        return false;
    }
    CheckIndices();
    ListFacesByGroup();

    QXMaterialGroup& first = *groups[faces[0].group];
    // If one group has every face and the mesh is within the limits, it draws faceIndices directly
    // and needs no lists of its own. The other groups stay empty and are removed below.
    if (first.faceList.Count() == faces.Count() && vertices.Count() <= MaxVertices &&
        faces.Count() <= MaxFaces) {
        first.faceList.Free();
        first.vertexCount = vertices.Count();
        first.indexCount = faceIndices.Count();
        meshFlags |= Flags::DrawsFaceIndexes;
    } else {
        VertexNumbering numbering(vertices.Count());
        for (const std::unique_ptr<QXMaterialGroup>& group : groups)
            BuildPrimitives(*group, numbering);
        meshFlags &= ~Flags::DrawsFaceIndexes;
    }
    RemoveEmptyGroups();
    OptimizePrimitives();
    // Channels come last, as they depend on the final group numbers.
    GroupListsChanged();
    return true;
}

// Takes finished lists in place of building them. There must be one list per group, in group
// order, with indices that count the vertices of the whole mesh; groups after 0 are then
// compacted.
void RQXMesh::TakeGroupIndices(std::vector<JxArray<std::uint16_t>> lists, QXPrimitiveType type)
{
    ClearGroupLists();
    ListFacesByGroup();
    for (int i = 0; i < groups.Count(); ++i) {
        QXMaterialGroup& group = *groups[i];
        group.indices = std::move(lists[static_cast<std::size_t>(i)]);
        group.indexCount = group.indices.Count();
        if (group.indexCount == 0)
            continue;
        group.type = type;
        group.vertexCount = vertices.Count();
        if (i > 0)
            group.CompactVertices(vertices.Count());
    }
    meshFlags &= ~Flags::DrawsFaceIndexes;
    RemoveEmptyGroups();
    GroupListsChanged();
}

void RQXMesh::ClearGroupLists()
{
    RefillBuffers();
    Touch();
    ++partsStamp;
    for (const std::unique_ptr<QXMaterialGroup>& group : groups)
        group->Clear();
}

void RQXMesh::GroupListsChanged()
{
    for (QXMeshChannel& channel : channels)
        UpdateChannelTriangles(channel);
    meshFlags |= Flags::GroupsBuilt | Flags::PositionsChanged | Flags::IndexListsChanged;
}

void RQXMesh::ListFacesByGroup()
{
    // Counting first lets each list reserve its exact size. PushBack appends, so the lists must be
    // empty on entry. Face groups {1, 0, 1} give {1} for group 0 and {0, 2} for group 1.
    JxArray<int> faceCounts;
    faceCounts.Resize(groups.Count());
    std::fill(faceCounts.begin(), faceCounts.end(), 0);
    for (const QXMeshFace& face : faces)
        ++faceCounts[face.group];
    for (int i = 0; i < groups.Count(); ++i)
        groups[i]->faceList.Reserve(faceCounts[i]);
    for (int face = 0; face < faces.Count(); ++face)
        groups[faces[face].group]->faceList.PushBack(face);
}

/// Makes the group's lists of indexes and vertices from its face list.
void RQXMesh::BuildPrimitives(QXMaterialGroup& group, VertexNumbering& numbering)
{
    const bool mayNeedMore = vertices.Count() > MaxVertices || faces.Count() > MaxFaces;
    QX65KPrimitive* primitive = &group;
    JxArray<std::uint32_t> vertexList;
    JxArray<std::uint16_t> indices(3 * std::min(group.faceList.Count(), MaxPrimitiveFaces + 1));
    // Stores the current primitive and restarts the numbering, so the next one counts from 0
    // again. A vertex used by two primitives is listed in both.
    const auto finish = [&] {
        primitive->vertexList = vertexList;
        primitive->indices = indices;
        primitive->vertexCount = vertexList.Count();
        primitive->indexCount = indices.Count();
        vertexList.Clear();
        indices.Clear();
        numbering.Restart();
    };
    for (int face : group.faceList) {
        if (mayNeedMore &&
            (vertexList.Count() > MaxPrimitiveVertices || indices.Count() > 3 * MaxPrimitiveFaces)) {
            finish();
            primitive = &group.AddSubPrimitive();
        }
        // Indices are places in vertexList, not mesh vertices: faces (10, 20, 30) and (30, 20, 40)
        // give the vertices {10, 20, 30, 40} and the indices 0, 1, 2, 2, 1, 3.
        for (int corner = 0; corner < 3; ++corner)
            indices.PushBack(
                static_cast<std::uint16_t>(numbering.PlaceOf(faceIndices[3 * face + corner], vertexList)));
    }
    // Also runs for a group without faces, whose zero counts then let RemoveEmptyGroups drop it.
    finish();
}

/// Orders the triangles for the graphics card, or makes strips of them.
void RQXMesh::OptimizePrimitives()
{
    const bool buildsStrips = HasMeshFlag(Flags::BuildStrips);
    const int cacheSize = QXGetRenderSettings(GetContext()).vertexCache;
    if (!buildsStrips && cacheSize <= 0)
        return;
    VertexCacheOptimizer optimizer;
    TriangleStripBuilder stripBuilder;
    for (const std::unique_ptr<QXMaterialGroup>& group : groups)
        group->ForEachPrimitive([&](QX65KPrimitive& primitive) {
            if (primitive.vertexCount == 0)
                return;
            // This is the group that draws faceIndices directly. It needs its own copy to reorder,
            // and its vertex limit makes the narrowing to 16 bits lossless.
            if (primitive.indices.IsEmpty()) {
                primitive.indices.Resize(faceIndices.Count());
                JxNarrowIndices(primitive.indices.begin(), faceIndices.begin(), faceIndices.Count());
            }
            if (!buildsStrips) {
                optimizer.Optimize(primitive.vertexCount, primitive.indices, cacheSize);
                return;
            }
            JxArray<std::uint16_t> strip = stripBuilder.Build(primitive.indices);
            // A strip is taken only if it is shorter: 6 indices replace 12, but 12 would not.
            // Otherwise the triangle list stays as it was.
            if (strip.IsEmpty() || strip.Count() >= primitive.indices.Count())
                return;
            primitive.type = QXPrimitiveType::TriangleStrip;
            primitive.indices = std::move(strip);
            primitive.indexCount = primitive.indices.Count();
        });
}

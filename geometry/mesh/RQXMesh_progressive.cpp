/*
 * Lets a mesh be drawn with any number of its vertices. Building puts the vertices in an order of
 * worth, so that a level of n uses just the first n, and notes in the collapse map into which
 * earlier vertex each one goes. Faces are sorted by the level at which they vanish, so each level
 * is a run from the front of that order. The setters only store a wish and clear UpToDate;
 * RebuildProgressiveFaces then fills the material groups and channels, from one level or from a
 * blend of two.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/optimize/EdgeCollapse.h"
#include "mathlib/containers/JxBitSet.h"

#include <algorithm>
#include <numeric>
#include <set>

using Flags = QXMeshFlags;

namespace {

using Triangle = std::array<std::uint32_t, 3>;

// Looks at indexes alone: a triangle whose corners are distinct vertices at one position doesn't
// count as degenerate here.
bool IsDegenerate(const Triangle& triangle)
{
    return triangle[0] == triangle[1] || triangle[1] == triangle[2] || triangle[2] == triangle[0];
}

/// The vertex that stands for one of the whole mesh while only those below the level are there.
std::uint32_t MapToLevel(const JxArray<std::uint32_t>& collapseMap, std::uint32_t vertex, int level)
{
    // No index is below 0, so the loop couldn't end. With all corners at 0 every face is
    // degenerate and level 0 draws nothing.
    if (level <= 0)
        return 0;
    // Ends only because each entry above 0 leads to a lower index. With the map 0, 0, 1, 2 and
    // level 2, vertex 3 goes to 2 and then to 1, which is there.
    while (vertex >= static_cast<std::uint32_t>(level))
        vertex = collapseMap[static_cast<int>(vertex)];
    return vertex;
}

Triangle MapToLevel(const JxArray<std::uint32_t>& collapseMap, const std::uint32_t* corners, int level)
{
    return {MapToLevel(collapseMap, corners[0], level), MapToLevel(collapseMap, corners[1], level),
            MapToLevel(collapseMap, corners[2], level)};
}

/// The highest level at which the face has no area left.
std::uint32_t FindLastLevel(const JxArray<std::uint32_t>& collapseMap, const std::uint32_t* corners)
{
    // Replays the collapses from the highest corner down until two corners meet. With the map 0,
    // 0, 1, 2 the face 1, 2, 3 becomes 1, 2, 2 when vertex 3 goes, so the answer is 3: level 4
    // still draws it, level 3 doesn't.
    Triangle triangle{corners[0], corners[1], corners[2]};
    // Degenerate from the start: the answer is the full level, so no level draws the face.
    if (IsDegenerate(triangle))
        return static_cast<std::uint32_t>(collapseMap.Count());
    for (;;) {
        std::uint32_t& highest = *std::max_element(triangle.begin(), triangle.end());
        // Copied first, since the reference is overwritten by the next step.
        const std::uint32_t level = highest;
        highest = collapseMap[static_cast<int>(highest)];
        if (IsDegenerate(triangle))
            return level;
    }
}

/// The triangles between places, three indexes for each. Those of both sides of a sheet are one.
JxArray<std::uint32_t> ListPlaceTriangles(const JxArray<std::uint32_t>& indices,
                                          const JxArray<std::int32_t>& places)
{
    JxArray<std::uint32_t> listed(indices.Count());
    std::set<Triangle> known;
    for (int i = 0; i < indices.Count(); i += 3) {
        Triangle triangle;
        for (int corner = 0; corner < 3; ++corner)
            triangle[corner] = static_cast<std::uint32_t>(places[static_cast<int>(indices[i + corner])]);
        // Only the copy is sorted, to find the same three places in any order; the listed triangle
        // keeps its winding. Of 4, 7, 9 and 9, 7, 4 the first is listed and the second skipped.
        Triangle sorted = triangle;
        std::sort(sorted.begin(), sorted.end());
        if (IsDegenerate(triangle) || !known.insert(sorted).second)
            continue;
        for (const std::uint32_t place : triangle)
            listed.PushBack(place);
    }
    return listed;
}

/// The one of these vertices whose normal is most like the given one.
int FindMostEven(const JxArray<QXMeshVertex>& vertices, const JxArray<int>& candidates, const JxVec3& normal)
{
    // The candidates must not be empty, as the result is dereferenced at once. Among equals the
    // first one wins.
    return *std::max_element(candidates.begin(), candidates.end(), [&](int a, int b) {
        return JxDotVec3(vertices[a].normal, normal) < JxDotVec3(vertices[b].normal, normal);
    });
}

/// Two levels and how far the wanted one lies from the lower towards the higher.
struct LevelBlend
{
    int low = 0;
    int high = 0;
    float share = 0.0f;
};

// Picks the two levels for a geomorph. With steps above 0 they lie that far apart, counted down
// from the full mesh; otherwise they come from halving the vertex count again and again.
LevelBlend FindLevelBlend(int wanted, int steps, int vertexCount)
{
    LevelBlend blend;
    if (steps > 0) {
        const int below = std::max(vertexCount - wanted, 0);
        // Rounds the distance from the top up to whole steps. For 100 vertices, steps of 30 and 60
        // wanted, 40 becomes 60, so low is 40, high 70 and the share 20/30. The sum is made in 64
        // bits because a huge step count could overflow an int. Low may fall below 0, which
        // MapToLevel treats like 0.
        const std::int64_t low = vertexCount - (std::int64_t{below} + steps - 1) / steps * steps;
        blend.low = static_cast<int>(low);
        blend.high = static_cast<int>(std::min<std::int64_t>(low + steps, vertexCount));
    } else if (wanted == 0) {
        // The halving below would never end for 0, as 0 >= 0 stays true. Level 1 has only vertex
        // 0, so nothing is drawn either.
        blend.high = 1;
    } else {
        blend.low = vertexCount / 2;
        // For 100 vertices and 30 wanted, 50 is halved to 25, so high is 50 and the share 5/25.
        // For 1 wanted both levels end at 0.
        while (blend.low >= wanted)
            blend.low /= 2;
        blend.high = 2 * blend.low;
    }
    // Equal levels would divide by 0; the share then stays 0, which is right for both.
    if (blend.high != blend.low)
        blend.share = static_cast<float>(wanted - blend.low) / static_cast<float>(blend.high - blend.low);
    return blend;
}

} // namespace

// A change of the level clears QXObjectFlags::UpToDate: the faces of the new one are built when they are
// needed.

void RQXMesh::SetRenderedVertexCount(int count)
{
    // Clamped before the comparison, so that asking for 500 of 100 vertices while all 100 are
    // drawn causes no rebuild.
    count = std::clamp(count, 0, vertices.Count());
    if (progressive == nullptr || progressive->renderedVertexCount == count)
        return;
    progressive->renderedVertexCount = count;
    RemoveObjectFlags(QXObjectFlags::UpToDate);
}

int RQXMesh::GetRenderedVertexCount() const
{
    return progressive != nullptr ? progressive->renderedVertexCount : 0;
}

void RQXMesh::DestroyProgressiveMesh()
{
    if (progressive == nullptr)
        return;
    progressive.reset();
    // The groups hold just the faces of the last level, so they have to be built anew for the
    // whole mesh.
    BuildMaterialGroups();
}

void RQXMesh::SetGeomorph(bool on)
{
    if (progressive == nullptr || progressive->geomorph == on)
        return;
    progressive->geomorph = on;
    RemoveObjectFlags(QXObjectFlags::UpToDate);
}

bool RQXMesh::IsGeomorphOn() const
{
    return progressive != nullptr && progressive->geomorph;
}

// A count of 0 or less is allowed and makes FindLevelBlend halve the vertex count instead. It has
// no effect on the faces while geomorph is off.
void RQXMesh::SetGeomorphSteps(int count)
{
    if (progressive == nullptr || progressive->geomorphSteps == count)
        return;
    progressive->geomorphSteps = count;
    RemoveObjectFlags(QXObjectFlags::UpToDate);
}

int RQXMesh::GetGeomorphSteps() const
{
    return progressive != nullptr ? progressive->geomorphSteps : 0;
}

int RQXMesh::GetCollapsedVertex(int vertex) const
{
    if (progressive == nullptr)
        return 0;
    const std::uint32_t* const target = progressive->collapseMap.GetAt(vertex);
    // An answer of 0 can be a real target, a vertex without an entry or a mesh that isn't
    // progressive.
    return target != nullptr ? static_cast<int>(*target) : 0;
}

// Building

QXResult RQXMesh::BuildProgressiveMesh()
{
    if (IsMadeOfPatches() || progressive != nullptr)
        return QXResults::InvalidParameter;
    // RebuildProgressiveFaces stores the indexes of the groups in 16 bits.
    if (vertices.Count() > ProgressiveMeshData::MaxVertices) {
        if (GetContext() != nullptr)
            GetContext()->OutputToConsole(
                "Error: cannot create a progressive mesh with more than 65535 vetices", true);
        return QXResults::InvalidParameter;
    }
    // Done before RemoveDegenerateFaces, which keeps faces without area as long as there are
    // targets that may move them.
    if (!blendShapes.names.IsEmpty() || !blendShapes.targets.IsEmpty()) {
        if (GetContext() != nullptr)
            GetContext()->OutputToConsole("Blend shapes have been detected and are not currently supported "
                                          "in conjunction with progressive meshs, they will be removed",
                                          true);
        GetDeformPositions(); // without the expression of the moment
        SetBlendShapes({});
    }
    meshFlags |= Flags::DynamicBuffers;
    // Has to come before the progressive data are made, because it destroys any it finds and may
    // renumber the vertices.
    RemoveDegenerateFaces();

    progressive = std::make_unique<ProgressiveMeshData>();
    // Asked only now, since the removal above may have left no vertex at all.
    if (!vertices.IsEmpty())
        OrderByWorth();
    SetRenderedVertexCount(vertices.Count());
    // SetRenderedVertexCount leaves the flag alone when the count is already the same, so it is
    // cleared here in any case.
    RemoveObjectFlags(QXObjectFlags::UpToDate);
    return QXResults::Ok;
}

/// Gives the vertices and faces the order that all levels need. Vertices that differ in their normals alone
/// are one place of the surface. They go together, or each would take its faces with it.
void RQXMesh::OrderByWorth()
{
    JxArray<std::int32_t> places;
    const int placeCount = NumberAlike(places, false);
    JxArray<JxVec3> positions(placeCount);
    // Numbers are given in the order of first appearance, so a place is new exactly when its
    // number equals the count of positions so far. For the places 0, 1, 0, 2 the vertices 0, 1 and
    // 3 supply the positions.
    for (int i = 0; i < vertices.Count(); ++i)
        if (places[i] == positions.Count())
            positions.PushBack(vertices[i].position);
    EdgeCollapse collapse(positions, ListPlaceTriangles(faceIndices, places));
    collapse.Run();

    // The vertices of each place, in the order of their worth
    JxArray<JxArray<int>> members;
    members.Resize(placeCount);
    for (int i = 0; i < vertices.Count(); ++i)
        members[collapse.GetNewIndexes()[places[i]]].PushBack(i);
    JxArray<std::int32_t> newIndexes;
    newIndexes.Resize(vertices.Count());
    int next = 0;
    // Vertices of one place get neighboring numbers. If vertices 0 and 2 share a place that comes
    // second and vertex 1 has the first, the new indexes are 1, 0, 2.
    for (const JxArray<int>& place : members)
        for (const int vertex : place)
            newIndexes[vertex] = next++;

    JxArray<std::uint32_t>& collapseMap = progressive->collapseMap;
    collapseMap.Reserve(vertices.Count());
    // Runs through places and members in the same order as the numbering above, so that the entry
    // pushed n-th belongs to new vertex n.
    for (int place = 0; place < placeCount; ++place) {
        const JxArray<int>& targets = members[static_cast<int>(collapse.GetCollapseMap()[place])];
        // Place 0 has no lower place to go to, so its vertices all go into its first one. Chosen
        // by normal, each could pick itself, and an index above 0 that leads to itself would keep
        // MapToLevel in its loop for ever.
        for (const int vertex : members[place]) {
            // Into the one of the same face, or of the face that goes on most evenly.
            const int target =
                place == 0 ? targets[0] : FindMostEven(vertices, targets, vertices[vertex].normal);
            collapseMap.PushBack(static_cast<std::uint32_t>(newIndexes[target]));
        }
    }
    // Comes after the choice of targets, which reads normals by old indexes, and before the faces
    // are sorted, which looks up their corners in the map of new ones.
    RenumberVertices(newIndexes, vertices.Count());

    JxArray<QXMeshFace> sortedFaces(faces.Count());
    JxArray<std::uint32_t> sortedIndices(faceIndices.Count());
    for (const int face : SortFacesByLifetime()) {
        sortedFaces.PushBack(faces[face]);
        for (int corner = 0; corner < 3; ++corner)
            sortedIndices.PushBack(faceIndices[3 * face + corner]);
    }
    faces = std::move(sortedFaces);
    faceIndices = std::move(sortedIndices);
    InvalidateRenderData();
}

/// The numbers of the faces, those first that the lowest levels still have: each level draws the first ones.
JxArray<int> RQXMesh::SortFacesByLifetime() const
{
    JxArray<std::uint32_t> lastLevels(faces.Count());
    for (int face = 0; face < faces.Count(); ++face)
        lastLevels.PushBack(FindLastLevel(progressive->collapseMap, &faceIndices[3 * face]));
    JxArray<int> order;
    order.Resize(faces.Count());
    std::iota(order.begin(), order.end(), 0);
    // Stable, so faces that vanish at the same level keep their order among each other.
    std::stable_sort(order.begin(), order.end(), [&](int a, int b) { return lastLevels[a] < lastLevels[b]; });
    return order;
}

// The faces of the present level

void RQXMesh::RebuildProgressiveFaces()
{
    if (HasObjectFlags(QXObjectFlags::UpToDate) && HasMeshFlag(Flags::GroupsBuilt))
        return;
    if (vertices.IsEmpty() || progressive->collapseMap.Count() != vertices.Count())
        return DestroyProgressiveMesh(); // the mesh has been given other vertices
    Touch();
    CheckIndices();
    // A new level clears UpToDate but not GroupsBuilt, so the order is kept and only another
    // length of it is drawn.
    if (!HasMeshFlag(Flags::GroupsBuilt) || progressive->faceOrder.Count() != faces.Count())
        progressive->faceOrder = SortFacesByLifetime(); // the faces have changed
    for (const std::unique_ptr<QXMaterialGroup>& group : groups)
        group->Clear();

    JxArray<std::uint32_t> levelIndices(faceIndices.Count());
    if (progressive->geomorph)
        BlendLevels(levelIndices);
    else
        CollectLevelFaces(levelIndices, progressive->renderedVertexCount);
    const int faceCount = levelIndices.Count() / 3;
    // Triangle i of the level belongs to face i of the order, because CollectLevelFaces stops at
    // the first vanished face instead of leaving out single ones.
    for (int i = 0; i < faceCount; ++i) {
        const int face = progressive->faceOrder[i];
        QXMaterialGroup& group = *groups[faces[face].group];
        group.faceList.PushBack(face);
        for (int corner = 0; corner < 3; ++corner)
            group.indices.PushBack(static_cast<std::uint16_t>(levelIndices[3 * i + corner]));
    }
    // With geomorph on, the normals come from BlendLevels instead.
    if (!progressive->geomorph && faceCount != 0 && HasMeshFlag(Flags::NeedsLevelNormals)) {
        QXBuildVertexNormals(faces.begin(), levelIndices.begin(), faceCount, vertices.begin(),
                             progressive->builtVertexCount);
        ChangeMeshFlags(Flags::NormalsChanged, Flags::NeedsLevelNormals | Flags::FaceNormalsValid);
    }

    levelIndices.Clear(); // again in the order of the groups
    for (const std::unique_ptr<QXMaterialGroup>& group : groups) {
        for (const std::uint16_t vertex : group->indices)
            levelIndices.PushBack(vertex);
        group->indexCount = group->indices.Count();
        group->vertexCount = group->indices.IsEmpty() ? 0 : vertices.Count();
        if (group->vertexCount != 0)
            group->CompactVertices(vertices.Count());
    }
    // Channels with triangles of their own keep them at each level. The others follow the faces
    // collected above.
    for (QXMeshChannel& channel : channels) {
        if (channel.HasOwnTriangles())
            continue;
        channel.ChangeFlags(0, QXChannelFlags::OwnFaces);
        if (channel.HasFlags(QXChannelFlags::ListedGroups))
            UpdateChannelTriangles(channel);
        else
            channel.BuildIndexLists(levelIndices.begin(), levelIndices.Count(), vertices.Count(), true);
    }
    ChangeMeshFlags(Flags::GroupsBuilt | Flags::IndexListsChanged, Flags::DrawsFaceIndexes);
    RefreshPositions();
    // Set at the end; with GroupsBuilt it makes further calls return at once until something
    // clears either flag.
    AddObjectFlags(QXObjectFlags::UpToDate);
}

void RQXMesh::CollectLevelFaces(JxArray<std::uint32_t>& indices, int level)
{
    // When two levels are blended this is the higher one, not the count that was asked for.
    progressive->builtVertexCount = level;
    for (const int face : progressive->faceOrder) {
        const Triangle triangle = MapToLevel(progressive->collapseMap, &faceIndices[3 * face], level);
        if (IsDegenerate(triangle))
            return; // and so are all that follow
        for (const std::uint32_t vertex : triangle)
            indices.PushBack(vertex);
    }
}

/// Collects the faces of the higher of two levels and moves their vertices towards the lower one.
void RQXMesh::BlendLevels(JxArray<std::uint32_t>& indices)
{
    const LevelBlend blend =
        FindLevelBlend(progressive->renderedVertexCount, progressive->geomorphSteps, vertices.Count());
    CollectLevelFaces(indices, blend.high);
    JxArray<QXMeshVertex>& morphed = progressive->morphedVertices;
    morphed = vertices; // lines and triangles of channels may use any of them
    JxBitSet blended;
    // Reads from the untouched vertices and writes to the copy, so the order of the vertices
    // doesn't matter; the bit set spares those shared by several faces a second round.
    for (const std::uint32_t vertex : indices) {
        if (blended.TestBit(vertex))
            continue;
        blended.SetBit(vertex);
        const int index = static_cast<int>(vertex);
        const QXMeshVertex& high = vertices[index];
        const QXMeshVertex& low =
            vertices[static_cast<int>(MapToLevel(progressive->collapseMap, vertex, blend.low))];
        // A share of 1 gives the higher level and 0 the lower: from 4 to 10 with a share of 0.25
        // the result is 5.5. A vertex that the lower level still has maps to itself and stays
        // where it is.
        morphed[index].position = low.position + (high.position - low.position) * blend.share;
        morphed[index].normal = low.normal + (high.normal - low.normal) * blend.share;
        morphed[index].uv = high.uv * blend.share + low.uv * (1.0f - blend.share);
    }
}

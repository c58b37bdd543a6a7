// Operations that give the vertices of a mesh new numbers. Everything that goes by the old ones follows:
// faces, lines, channels, blend shapes and the skins of the entities that show the mesh.

#include "Sources/QXEngineContext.h"
#include "animation/QXSkin.h"
#include "entities/Entity3d.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/mesh/VertexSplitMap.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace {

// Builds the new array beside the old one, because a source may be repeated, left out or come
// later than its copy. Each source must be a valid index of the old array.
template <class Array>
void Take(Array& array, const JxArray<int>& sources)
{
    // Empty means that the mesh has no such values. Resizing would make it seem to have them.
    if (array.IsEmpty())
        return;
    Array taken;
    taken.Resize(sources.Count());
    for (int i = 0; i < sources.Count(); ++i)
        taken[i] = array[sources[i]];
    array = std::move(taken);
}

/// Gives each record the new numbers of its vertex, as many as there are, in ascending order.
void RenumberShape(JxArray<QXBlendShapeVertex>& records, const JxArray<JxArray<int>>& numbersOf)
{
    // With the numbers 2 and 7 for old vertex 5, a record of 5 becomes two records that differ
    // only in their vertex. A record whose vertex has no new number, or is out of range, is
    // dropped.
    JxArray<QXBlendShapeVertex> renumbered;
    for (const QXBlendShapeVertex& record : records) {
        const JxArray<int>* const numbers = numbersOf.GetAt(record.vertex);
        for (int i = 0; numbers != nullptr && i < numbers->Count(); ++i) {
            renumbered.PushBack(record);
            renumbered.Back().vertex = (*numbers)[i];
        }
    }
    records = std::move(renumbered);
}

/// The words of all that makes one vertex what it is.
class VertexKeys
{
public:
    // Must be called once for each vertex, in order, before its words are added, as Get() finds a
    // vertex by the position noted here.
    void Begin() { starts.push_back(words.size()); }
    void Add(std::uint32_t word) { words.push_back(word); }
    // Floats count by their bits, so 0.0 and -0.0 make different keys.
    void Add(float value) { words.push_back(std::bit_cast<std::uint32_t>(value)); }
    void Add(const JxVec3& vector)
    {
        Add(vector.x);
        Add(vector.y);
        Add(vector.z);
    }
    /// Good until a word is added.
    std::string_view Get(std::size_t vertex) const
    {
        // A vertex's words end where the next one's start. The last vertex has no next one and
        // takes the rest.
        const std::size_t end = vertex + 1 < starts.size() ? starts[vertex + 1] : words.size();
        return {reinterpret_cast<const char*>(words.data() + starts[vertex]),
                (end - starts[vertex]) * sizeof(std::uint32_t)};
    }

private:
    std::vector<std::uint32_t> words;
    std::vector<std::size_t> starts;
};

} // namespace

/// Calls `call(skin)` for the skin of every entity that shows the mesh.
template <class Call>
void RQXMesh::ForEachSkin(const Call& call)
{
    if (GetContext() == nullptr)
        return;
    const JxArray<QXObject*> entities = GetContext()->ListObjectsOfClass(QXClassIds::Entity3d, true);
    for (QXObject* object : entities) {
        const auto* entity = static_cast<const RQX3dEntity*>(object);
        if (entity->GetActiveMesh() == this && entity->GetSkinData() != nullptr)
            call(*entity->GetSkinData());
    }
}

/// New vertex i becomes a copy of the old vertex sources[i].
void RQXMesh::TakeVertices(const JxArray<int>& sources)
{
    // The inverse of sources: with sources {4, 4, 1}, old vertex 4 gets the numbers {0, 1} and old
    // vertex 1 gets {2}. It is sized by the old vertex count, so it has to be built before the
    // vertices are replaced.
    JxArray<JxArray<int>> numbersOf;
    if (!blendShapes.baseVertices.IsEmpty()) {
        numbersOf.Resize(vertices.Count());
        for (int i = 0; i < sources.Count(); ++i)
            numbersOf[sources[i]].PushBack(i);
        RenumberShape(blendShapes.baseVertices, numbersOf);
        for (QXBlendShapeTarget& target : blendShapes.targets)
            RenumberShape(target.deltas, numbersOf);
        FreeBlendShapeTangents();
    }
    Take(vertices, sources);
    Take(colors, sources);
    Take(weights, sources);
    Take(tangents, sources);
    Take(binormals, sources);
    SetBlendRecords({}, 0); // skins make them anew
    for (QXMeshChannel& channel : channels) {
        Take(channel.colors, sources);
        if (channel.data.IsEmpty())
            continue;
        // The old values are moved out first, because the channel's own array is then sized for
        // the new vertex count and filled from them, one element of several floats at a time.
        const JxArray<float> old = std::move(channel.data);
        channel.data = {};
        channel.FitData(sources.Count());
        const int size = channel.ElementFloats();
        for (int i = 0; i < sources.Count(); ++i)
            std::copy_n(old.begin() + sources[i] * size, size, channel.ElementAt(i));
    }
    // Has to follow the exchange of the vertices and the shape records, since it matches the one
    // against the other.
    ComputeBlendShapeExtents();
    ChangeMeshFlags(0, QXMeshFlags::BoundsValid);
}

/// Renumbers the corners of lines and of the triangles that channels have of their own. `renumber(corners)`
/// gets two or three and answers false when they are to go.
template <class Renumber>
void RQXMesh::RenumberParts(int newVertexCount, const Renumber& renumber)
{
    // The callback changes the corners in place, and only parts it accepts are copied over.
    // Indices left at the end that don't fill a whole part are dropped.
    const auto keepParts = [&renumber](JxArray<std::uint32_t>& indices, int size) {
        JxArray<std::uint32_t> kept;
        for (int i = 0; i + size <= indices.Count(); i += size) {
            if (renumber(indices.begin() + i, size)) {
                for (int corner = 0; corner < size; ++corner)
                    kept.PushBack(indices[i + corner]);
            }
        }
        indices = std::move(kept);
    };
    keepParts(lines, 2);
    for (QXMeshChannel& channel : channels) {
        if (!channel.HasFlags(QXChannelFlags::OwnFaces))
            continue;
        // The channel's triangles are read out as vertex indices of the mesh, renumbered like the
        // lines and handed back along with the new vertex count, which the mesh itself doesn't
        // have yet.
        JxArray<std::uint32_t> triangles;
        channel.CollectVertexIndices(triangles);
        keepParts(triangles, 3);
        channel.SetOwnTriangles(triangles.begin(), triangles.Count(), newVertexCount);
    }
}

/// Every old vertex gets its new number, -1 when nothing uses it. Skins follow the first of each new one.
void RQXMesh::RenumberVertices(const JxArray<int>& numbers, const JxArray<int>& sources)
{
    // Accepts every part. A corner must not have the number -1, which the cast would turn into a
    // huge index, so callers number all vertices that faces, lines or channels use.
    const auto renumber = [&numbers](std::uint32_t* corners, int size) {
        for (int i = 0; i < size; ++i)
            corners[i] = static_cast<std::uint32_t>(numbers[static_cast<int>(corners[i])]);
        return true;
    };
    renumber(faceIndices.begin(), faceIndices.Count());
    RenumberParts(sources.Count(), renumber);
    // For each old vertex, its new number if it is the one copied, else -1. If old vertices 0 and
    // 1 merge and 2 stays, numbers is {0, 0, 1}, sources is {0, 2} and this becomes {0, -1, 1}.
    JxArray<std::int32_t> firsts;
    firsts.Resize(numbers.Count());
    std::fill(firsts.begin(), firsts.end(), -1);
    for (int i = 0; i < sources.Count(); ++i)
        firsts[sources[i]] = i;
    ForEachSkin([&firsts](QXSkin& skin) { skin.ReorderVertices(firsts.begin(), firsts.Count()); });
    TakeVertices(sources);
    InvalidateRenderData();
}

// Gives each face corner a vertex of its own, so that afterwards there are as many vertices as
// face indices. Faces {0, 1, 2} and {2, 1, 3} lead to the sources {0, 1, 2, 2, 1, 3} and the
// indices 0 to 5. Vertices that no face uses disappear, along with the lines and channel triangles
// that need them.
void RQXMesh::SplitVertices()
{
    DestroyProgressiveMesh();
    if (vertices.IsEmpty())
        return;
    CheckIndices();
    const QXVertexSplitMap map(faceIndices.begin(), faceIndices.Count(), vertices.Count());
    RenumberParts(faceIndices.Count(), [&map](std::uint32_t* corners, int size) {
        for (int i = 0; i < size; ++i) {
            if (map.GetSplitVertices(static_cast<int>(corners[i])).empty())
                return false; // no face has kept the vertex
        }
        // The corners of a triangle are mapped together by the split map. For a line any copy
        // would do, since all copies start out alike, so it takes the first.
        if (size == 3) {
            map.RemapTriangle(corners[0], corners[1], corners[2]);
            return true;
        }
        for (int i = 0; i < size; ++i)
            corners[i] = map.GetSplitVertices(static_cast<int>(corners[i])).front();
        return true;
    });
    // The old face indices are just the list of vertices to copy, corner by corner. They must be
    // saved before the next step overwrites them with consecutive numbers.
    JxArray<int> sources;
    sources.Resize(faceIndices.Count());
    std::copy(faceIndices.begin(), faceIndices.end(), sources.begin());
    std::iota(faceIndices.begin(), faceIndices.end(), 0u);
    ForEachSkin([&map](QXSkin& skin) { skin.SplitVertices(map); });
    TakeVertices(sources);
    InvalidateRenderData();
}

// Makes one vertex of those that agree bit for bit in all their values and in how shapes and skins
// move them. The first of each group stays, and those that stay keep their order. The progressive
// mesh is given up even when nothing merges.
void RQXMesh::MergeVertices()
{
    DestroyProgressiveMesh();
    if (vertices.IsEmpty())
        return;
    CheckIndices();

    // Shapes and skins move vertices: only those that move alike are one.
    std::vector<std::vector<std::uint32_t>> moves(static_cast<std::size_t>(vertices.Count()));
    // Shape records may name vertices that the mesh doesn't have; these are ignored.
    const auto addWord = [&moves](int vertex, std::uint32_t word) {
        if (vertex >= 0 && static_cast<std::size_t>(vertex) < moves.size())
            moves[static_cast<std::size_t>(vertex)].push_back(word);
    };
    for (int target = 0; target < blendShapes.targets.Count(); ++target) {
        for (const QXBlendShapeVertex& delta : blendShapes.targets[target].deltas) {
            // The target is part of the key, so that equal deltas in different targets, which can
            // have different weights, keep their vertices apart.
            addWord(delta.vertex, static_cast<std::uint32_t>(target));
            for (int axis = 0; axis < 3; ++axis) {
                addWord(delta.vertex, std::bit_cast<std::uint32_t>(delta.position[axis]));
                addWord(delta.vertex, std::bit_cast<std::uint32_t>(delta.normal[axis]));
            }
        }
    }
    ForEachSkin([&](QXSkin& skin) {
        // A skin with another number of vertices than the mesh is passed over, as its records
        // can't be matched to them.
        for (int i = 0; skin.CountVertices() == vertices.Count() && i < skin.CountVertices(); ++i) {
            const QXSkinVertexData& record = *skin.FetchVertexRecord(i);
            for (int j = 0; j < record.CountInfluences(); ++j) {
                // The order of influences counts too: vertices with the same bones and weights
                // listed in a different order stay separate.
                addWord(i, static_cast<std::uint32_t>(record.FetchBone(j)));
                addWord(i, std::bit_cast<std::uint32_t>(record.FetchWeight(j)));
            }
        }
    });

    // Whether an array is present is the same for all vertices, so these words line up from key to
    // key. The moves, whose number varies, come last.
    VertexKeys keys;
    for (int i = 0; i < vertices.Count(); ++i) {
        keys.Begin();
        keys.Add(vertices[i].position);
        keys.Add(vertices[i].normal);
        keys.Add(vertices[i].uv.x);
        keys.Add(vertices[i].uv.y);
        keys.Add(colors[i].diffuse);
        keys.Add(colors[i].specular);
        if (!tangents.IsEmpty()) {
            keys.Add(tangents[i]);
            keys.Add(binormals[i]);
        }
        if (!weights.IsEmpty())
            keys.Add(weights[i]);
        for (const QXMeshChannel& channel : channels) {
            for (int j = 0; !channel.data.IsEmpty() && j < channel.ElementFloats(); ++j)
                keys.Add(channel.ElementAt(i)[j]);
            if (!channel.colors.IsEmpty())
                keys.Add(channel.colors[i]);
        }
        for (const std::uint32_t word : moves[static_cast<std::size_t>(i)])
            keys.Add(word);
    }
    // The map's keys are views into the words gathered above, so nothing may be added to them
    // while it is in use.
    std::unordered_map<std::string_view, int> numberOf;
    JxArray<int> numbers;
    numbers.Resize(vertices.Count());
    JxArray<int> sources;
    for (int i = 0; i < vertices.Count(); ++i) {
        // A new key gets the next free number, a known one returns the number it had. Keys A, B, A
        // give the numbers 0, 1, 0 and the sources {0, 1}.
        const auto [entry, isNew] =
            numberOf.try_emplace(keys.Get(static_cast<std::size_t>(i)), sources.Count());
        if (isNew)
            sources.PushBack(i);
        numbers[i] = entry->second;
    }
    // With equal counts every vertex has kept its number and there is nothing to do.
    if (sources.Count() < vertices.Count())
        RenumberVertices(numbers, sources);
}

// Drops faces that use a vertex twice or have a zero normal, then channel triangles with
// coinciding corners, and last the vertices that this leaves unused.
void RQXMesh::RemoveDegenerateFaces()
{
    if (vertices.IsEmpty())
        return;
    CheckIndices();
    // The test below reads the normals to find faces without area, so they have to be up to date.
    if (!HasMeshFlag(QXMeshFlags::FaceNormalsValid))
        BuildFaceNormals();
    int count = faces.Count();
    for (int face = 0; face < count;) {
        const std::uint32_t* corners = faceIndices.begin() + 3 * face;
        const bool isDegenerate = corners[0] == corners[1] || corners[1] == corners[2] ||
                                  corners[0] == corners[2] || faces[face].normal == JxVec3();
        if (!isDegenerate) {
            ++face;
            continue;
        }
        // The last face fills the gap, so the order of faces changes. The loop doesn't advance,
        // because that face hasn't been tested yet: with 5 faces and face 1 dropped, face 4 moves
        // to 1 and is looked at next.
        --count;
        faces[face] = faces[count];
        std::copy_n(faceIndices.begin() + 3 * count, 3, faceIndices.begin() + 3 * face);
    }
    // Must be noted before SetFaceCount(), as it is needed again at the end.
    const bool hasFewerFaces = count < faces.Count();
    if (hasFewerFaces) {
        DestroyProgressiveMesh();
        SetFaceCount(count);
    }
    for (QXMeshChannel& channel : channels) {
        if (!channel.HasFlags(QXChannelFlags::OwnFaces))
            continue;
        JxArray<std::uint32_t> triangles;
        channel.CollectVertexIndices(triangles);
        JxArray<std::uint32_t> kept;
        for (int i = 0; i + 3 <= triangles.Count(); i += 3) {
            // Channel triangles are compared by position, so different vertices in the same place
            // also count as one corner.
            const auto position = [&](int corner) -> const JxVec3& {
                return vertices[static_cast<int>(triangles[i + corner])].position;
            };
            if (position(0) == position(1) || position(1) == position(2) || position(0) == position(2))
                continue;
            for (int corner = 0; corner < 3; ++corner)
                kept.PushBack(triangles[i + corner]);
        }
        if (kept.Count() < triangles.Count())
            channel.SetOwnTriangles(kept.begin(), kept.Count(), vertices.Count());
    }
    // Runs even when no face was dropped, since vertices may have been unused before. It
    // invalidates the render data only if it renumbers, hence the call below for when only faces
    // went.
    RemoveUnusedVertices();
    if (hasFewerFaces)
        InvalidateRenderData();
}

/// Keeps the vertices of faces, lines and the channels' own triangles.
void RQXMesh::RemoveUnusedVertices()
{
    // Serves first as marks, -1 for unused and 0 for used, and then takes the new numbers.
    JxArray<int> numbers;
    numbers.Resize(vertices.Count());
    std::fill(numbers.begin(), numbers.end(), -1);
    const auto mark = [&numbers](const JxArray<std::uint32_t>& indices) {
        for (const std::uint32_t index : indices)
            numbers[static_cast<int>(index)] = 0;
    };
    mark(faceIndices);
    mark(lines);
    for (const QXMeshChannel& channel : channels) {
        // Stays empty for a channel without faces of its own, which then marks nothing.
        JxArray<std::uint32_t> triangles;
        if (channel.HasFlags(QXChannelFlags::OwnFaces))
            channel.CollectVertexIndices(triangles);
        mark(triangles);
    }
    JxArray<int> sources;
    // Each mark is read before its number replaces it, so the new number 0 can't be mistaken for a
    // mark. If vertices 0, 2 and 3 of four are used, numbers becomes {0, -1, 1, 2} and sources {0,
    // 2, 3}.
    for (int i = 0; i < numbers.Count(); ++i) {
        if (numbers[i] == 0) {
            numbers[i] = sources.Count();
            sources.PushBack(i);
        }
    }
    // Leaving here keeps the progressive mesh when all vertices are in use.
    if (sources.Count() == vertices.Count())
        return;
    DestroyProgressiveMesh();
    RenumberVertices(numbers, sources);
}

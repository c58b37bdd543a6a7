#include "Sources/QXEngineContext.h"
#include "animation/QXObjectAnimation.h"
#include "animation/QXSkin.h"
#include "animation/controllers/QXMorphController.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/QXVertexSplitMap.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/containers/JxHashMap.h"

#include <cstring>
#include <numeric>

using Flags = QXMeshFlags;

namespace {

/// What the targets of blend shapes do with each vertex. Deltas of 0 are left out.
class BlendDeltaTable
{
public:
    BlendDeltaTable(const QXBlendShapeData& shapes, int vertexCount)
    {
        // Sorted by counting, with the counts one place ahead so that they end up as the beginnings.
        first.Resize(vertexCount + 1);
        std::fill(first.begin(), first.end(), 0);
        ForEachDelta(shapes, [&](int, const QXBlendShapeVertex& delta) { ++first[delta.vertex + 1]; });
        std::partial_sum(first.begin(), first.end(), first.begin());
        JxArray<int> next = first;
        deltas.Resize(first.Back());
        ForEachDelta(shapes, [&](int target, const QXBlendShapeVertex& delta) {
            deltas[next[delta.vertex]++] = {target, delta.position, delta.normal};
        });
    }

    bool AreEqual(int a, int b) const
    {
        return std::equal(deltas.begin() + first[a], deltas.begin() + first[a + 1], deltas.begin() + first[b],
                          deltas.begin() + first[b + 1]);
    }

private:
    struct Delta
    {
        int target = 0;
        JxVec3 position;
        JxVec3 normal;

        bool operator==(const Delta&) const = default;
    };

    template <class Call>
    void ForEachDelta(const QXBlendShapeData& shapes, Call call) const
    {
        for (int target = 0; target < shapes.targets.Count(); ++target)
            for (const QXBlendShapeVertex& delta : shapes.targets[target].deltas)
                if (delta.vertex >= 0 && delta.vertex < first.Count() - 1 &&
                    (delta.position != JxZeroVec3 || delta.normal != JxZeroVec3))
                    call(target, delta);
    }

    JxArray<int> first; ///< of each vertex in `deltas`, and the end of the last one
    JxArray<Delta> deltas;
};

bool AreSkinnedAlike(QXSkin& skin, int a, int b)
{
    QXSkinVertexData& vertexA = *skin.FetchVertexRecord(a);
    QXSkinVertexData& vertexB = *skin.FetchVertexRecord(b);
    if (vertexA.CountInfluences() != vertexB.CountInfluences() ||
        *vertexA.FetchInitialPosition() != *vertexB.FetchInitialPosition())
        return false;
    for (int i = 0; i < vertexA.CountInfluences(); ++i)
        if (vertexA.FetchBone(i) != vertexB.FetchBone(i) || vertexA.FetchWeight(i) != vertexB.FetchWeight(i))
            return false;
    return true;
}

/// Compares vertices by all that a mesh and its companions hold for them, bit by bit.
class VertexComparison
{
public:
    VertexComparison(const QXBlendShapeData& shapes, int vertexCount) : blendDeltas(shapes, vertexCount) {}

    /// Adds an array with that many elements for each vertex; it may be empty.
    template <class Array>
    void Add(const Array& array, int elementsPerVertex = 1)
    {
        if (!array.IsEmpty())
            streams.PushBack({reinterpret_cast<const std::byte*>(array.begin()),
                              elementsPerVertex * sizeof(*array.begin())});
    }
    void Add(QXSkin& skin) { skins.PushBack(&skin); }

    std::uint32_t Hash(int vertex) const
    {
        std::uint32_t hash = 0;
        for (const Stream& stream : streams)
            for (std::size_t offset = 0; offset < stream.size; offset += sizeof(std::uint32_t)) {
                std::uint32_t word;
                std::memcpy(&word, stream.At(vertex) + offset, sizeof(word));
                hash = (hash ^ word) * 0x9E3779B1u;
                hash ^= hash >> 15;
            }
        return hash;
    }

    bool AreEqual(int a, int b) const
    {
        for (const Stream& stream : streams)
            if (std::memcmp(stream.At(a), stream.At(b), stream.size) != 0)
                return false;
        for (QXSkin* skin : skins)
            if (!AreSkinnedAlike(*skin, a, b))
                return false;
        return blendDeltas.AreEqual(a, b);
    }

private:
    struct Stream
    {
        const std::byte* first = nullptr;
        std::size_t size = 0; ///< of the data of one vertex, a multiple of 4

        const std::byte* At(int vertex) const { return first + static_cast<std::size_t>(vertex) * size; }
    };

    JxArray<Stream> streams;
    JxArray<QXSkin*> skins;
    BlendDeltaTable blendDeltas;
};

struct VertexKey
{
    const VertexComparison* comparison = nullptr;
    int vertex = 0;
};

struct VertexKeyTraits
{
    using Lookup = const VertexKey&;
    static std::uint32_t Hash(const VertexKey& key) { return key.comparison->Hash(key.vertex); }
    static bool Equal(const VertexKey& a, const VertexKey& b)
    {
        return a.comparison->AreEqual(a.vertex, b.vertex);
    }
};

/// Puts the last of `count` elements in the place of each that is to go, by `move(from, to)`. Answers how
/// many stay.
template <class Condition, class Move>
int RemoveBySwapping(int count, Condition isToGo, Move move)
{
    for (int i = 0; i < count;) {
        if (isToGo(i))
            move(--count, i);
        else
            ++i;
    }
    return count;
}

/// Makes each place hold what the one with its old index held, in groups of so many elements.
template <class Array>
void Rearrange(Array& array, const JxArray<int>& oldIndexes, int groupSize = 1)
{
    if (array.IsEmpty())
        return;
    Array arranged;
    arranged.Resize(oldIndexes.Count() * groupSize);
    for (int i = 0; i < oldIndexes.Count(); ++i)
        std::copy_n(array.begin() + std::ptrdiff_t{oldIndexes[i]} * groupSize, groupSize,
                    arranged.begin() + std::ptrdiff_t{i} * groupSize);
    array = std::move(arranged);
}

/// Gives the records of each vertex to all that it became: `find(vertex)` lists them.
template <class Find>
void RenumberRecords(JxArray<QXBlendShapeVertex>& records, Find find)
{
    JxArray<QXBlendShapeVertex> renumbered(records.Count());
    for (const QXBlendShapeVertex& record : records)
        for (const auto vertex : find(record.vertex))
            renumbered.PushBack({static_cast<int>(vertex), record.position, record.normal});
    records = std::move(renumbered);
}

template <class Find>
void RenumberShapes(QXBlendShapeData& shapes, Find find)
{
    RenumberRecords(shapes.baseVertices, find);
    for (QXBlendShapeTarget& target : shapes.targets)
        RenumberRecords(target.deltas, find);
}

/// Takes the new index of each vertex, -1 for those that go.
void RenumberMorphKey(QXMorphKey& key, const JxArray<std::int32_t>& newIndexes, int newCount)
{
    if (key.GetVertexCount() != newIndexes.Count())
        return;
    QXMorphKey renumbered(key.time, newCount, key.GetNormals() != nullptr);
    for (int i = 0; i < newIndexes.Count(); ++i) {
        if (newIndexes[i] < 0)
            continue;
        renumbered.GetPositions()[newIndexes[i]] = key.GetPositions()[i];
        if (key.GetNormals() != nullptr)
            renumbered.GetNormals()[newIndexes[i]] = key.GetNormals()[i];
    }
    key = std::move(renumbered);
}

/// The same for all animations that move the vertices of the mesh.
void RenumberMorphKeys(const QXMesh& mesh, const JxArray<std::int32_t>& newIndexes, int newCount)
{
    if (mesh.GetContext() == nullptr)
        return;
    JxArray<const QXMorphController*> done; // animations share controllers
    for (QXObject* object : mesh.GetContext()->ListObjectsOfClass(QXClassIds::ObjectAnimation, true)) {
        const auto* const animation = static_cast<QXObjectAnimation*>(object);
        const RQX3dEntity* const entity = animation->FetchEntity();
        QXMorphController* const controller = animation->FetchMorphController();
        if (entity == nullptr || entity->GetActiveMesh() != &mesh || controller == nullptr ||
            !done.AddIfAbsent(controller))
            continue;
        for (int i = 0; i < controller->GetKeyCount(); ++i)
            RenumberMorphKey(*controller->FetchKey(i), newIndexes, newCount);
        if (controller->GetVertexCount() == newIndexes.Count())
            controller->SetVertexCount(newCount);
    }
}

} // namespace

// Companions of the vertices

/// Calls `call(skin)` for the skin of every entity that shows the mesh.
template <class Call>
void RQXMesh::ForEachSkin(Call call)
{
    if (GetContext() == nullptr)
        return;
    for (QXObject* object : GetContext()->ListObjectsOfClass(QXClassIds::Entity3d, true)) {
        const auto* const entity = static_cast<RQX3dEntity*>(object);
        if (entity->GetActiveMesh() == this && entity->GetSkinData() != nullptr)
            call(*entity->GetSkinData());
    }
}

/// Gives each channel that has triangles of its own those that `change(triangles)` makes of them.
template <class Change>
void RQXMesh::ChangeChannelTriangles(Change change)
{
    for (QXMeshChannel& channel : channels) {
        if (!channel.HasFlags(QXChannelFlags::OwnFaces))
            continue;
        JxArray<std::uint32_t> triangles;
        channel.CollectVertexIndices(triangles);
        if (!triangles.IsEmpty()) {
            change(triangles);
            channel.SetFaces(triangles.begin(), triangles.Count(), vertices.Count());
        } else if (channel.indexList.vertexCount != 0) {
            // It draws the faces of the mesh as they are.
            channel.ChangeFlags(0, QXChannelFlags::OwnFaces);
        }
    }
}

/// Makes each vertex a copy of the one with its old index.
void RQXMesh::RearrangeVertices(const JxArray<int>& oldIndexes)
{
    if (!weights.IsEmpty())
        SetVertexWeightCount(vertices.Count());
    Rearrange(vertices, oldIndexes);
    Rearrange(colors, oldIndexes);
    Rearrange(weights, oldIndexes);
    Rearrange(tangents, oldIndexes);
    Rearrange(binormals, oldIndexes);
    for (QXMeshChannel& channel : channels) {
        Rearrange(channel.data, oldIndexes, channel.ElementFloats());
        channel.FitData(vertices.Count());
        Rearrange(channel.colors, oldIndexes);
        channel.ChangeFlags(0, QXChannelFlags::BufferCurrent);
        // Without triangles of its own it draws from all vertices.
        if (channel.indexList.indices.IsEmpty() && channel.indexList.vertexCount != 0 &&
            channel.materials.IsEmpty())
            channel.indexList.vertexCount = vertices.Count();
    }
    SetBlendRecords({}, 0); // the skin makes them anew
    RQXMesh::PositionsChanged();
    InvalidateRenderData();
}

/// Takes the new index of each vertex. Several may have the same one: the first of them is kept. Vertices
/// with -1 go; nothing may use them.
void RQXMesh::RenumberVertices(const JxArray<std::int32_t>& newIndexes, int newCount)
{
    JxArray<int> oldIndexes;
    oldIndexes.Resize(newCount);
    std::fill(oldIndexes.begin(), oldIndexes.end(), -1);
    JxArray<std::int32_t> keptIndexes = newIndexes;
    for (int i = 0; i < newIndexes.Count(); ++i) {
        if (newIndexes[i] < 0)
            continue;
        if (oldIndexes[newIndexes[i]] < 0)
            oldIndexes[newIndexes[i]] = i;
        else
            keptIndexes[i] = -1;
    }

    RearrangeVertices(oldIndexes);
    const auto renumber = [&](JxArray<std::uint32_t>& indices) {
        for (std::uint32_t& index : indices)
            index = static_cast<std::uint32_t>(newIndexes[static_cast<int>(index)]);
    };
    renumber(faceIndices);
    renumber(lines);
    ChangeChannelTriangles(renumber);
    RenumberShapes(blendShapes, [&](int vertex) {
        const std::int32_t* const index = keptIndexes.GetAt(vertex);
        return std::span(index, index != nullptr && *index >= 0 ? 1 : 0);
    });
    FreeBlendShapeTangents();
    ComputeBlendShapeExtents();
    ForEachSkin([&](QXSkin& skin) { skin.ReorderVertices(keptIndexes.begin(), keptIndexes.Count()); });
    RenumberMorphKeys(*this, keptIndexes, newCount);
}

/// Which vertices faces, lines and the triangles of channels use.
JxBitSet RQXMesh::FindUsedVertices() const
{
    JxBitSet used;
    const auto add = [&](const JxArray<std::uint32_t>& indices) {
        for (std::uint32_t index : indices)
            used.SetBit(index);
    };
    add(faceIndices);
    add(lines);
    JxArray<std::uint32_t> channelIndices;
    for (const QXMeshChannel& channel : channels)
        if (channel.HasFlags(QXChannelFlags::OwnFaces))
            channel.CollectVertexIndices(channelIndices);
    add(channelIndices);
    return used;
}

// Operations

void RQXMesh::SplitVertices()
{
    DestroyProgressiveMesh();
    if (faces.IsEmpty() || vertices.IsEmpty())
        return;
    CheckIndices();

    // Vertices that only lines or channels use follow those of the face corners.
    JxArray<std::uint32_t> oldIndexes = faceIndices;
    JxBitSet ofFaces;
    for (std::uint32_t vertex : faceIndices)
        ofFaces.SetBit(vertex);
    const JxBitSet used = FindUsedVertices();
    for (std::uint32_t vertex = 0; vertex < static_cast<std::uint32_t>(vertices.Count()); ++vertex)
        if (used.TestBit(vertex) && !ofFaces.TestBit(vertex))
            oldIndexes.PushBack(vertex);

    const QXVertexSplitMap map(oldIndexes.begin(), oldIndexes.Count(), vertices.Count());
    JxArray<int> sources;
    sources.Resize(oldIndexes.Count());
    std::copy(oldIndexes.begin(), oldIndexes.end(), sources.begin());
    RearrangeVertices(sources);
    RQXMesh::NormalsChanged(); // corners keep them, though their faces alone would have others

    std::iota(faceIndices.begin(), faceIndices.end(), 0);
    for (std::uint32_t& vertex : lines)
        vertex = map.GetSplitVertices(static_cast<int>(vertex)).front();
    ChangeChannelTriangles([&](JxArray<std::uint32_t>& triangles) {
        for (std::uint32_t* corner = triangles.begin(); corner != triangles.end(); corner += 3)
            map.RemapTriangle(corner[0], corner[1], corner[2]);
    });
    RenumberShapes(blendShapes, [&](int vertex) { return map.GetSplitVertices(vertex); });
    FreeBlendShapeTangents();
    ComputeBlendShapeExtents();
    ForEachSkin([&](QXSkin& skin) { skin.SplitVertices(map); });
}

void RQXMesh::MergeVertices()
{
    DestroyProgressiveMesh();
    if (vertices.IsEmpty())
        return;
    CheckIndices();

    VertexComparison comparison(blendShapes, vertices.Count());
    comparison.Add(vertices);
    comparison.Add(colors);
    comparison.Add(tangents);
    comparison.Add(binormals);
    for (const QXMeshChannel& channel : channels) {
        comparison.Add(channel.data, channel.ElementFloats());
        comparison.Add(channel.colors);
    }
    if (!weights.IsEmpty())
        SetVertexWeightCount(vertices.Count());
    comparison.Add(weights);
    ForEachSkin([&](QXSkin& skin) {
        if (skin.CountVertices() == vertices.Count())
            comparison.Add(skin);
    });

    JxHashMap<VertexKey, int, VertexKeyTraits> merged(vertices.Count());
    JxArray<std::int32_t> newIndexes;
    newIndexes.Resize(vertices.Count());
    for (int i = 0; i < vertices.Count(); ++i) {
        const VertexKey key{&comparison, i};
        const int* const present = merged.FindValue(key);
        newIndexes[i] = present != nullptr ? *present : merged.Count();
        if (present == nullptr)
            merged.Insert(key, merged.Count());
    }
    if (merged.Count() != vertices.Count())
        RenumberVertices(newIndexes, merged.Count());
}

void RQXMesh::RemoveDegenerateFaces()
{
    CheckIndices();
    if (faces.IsEmpty() || vertices.IsEmpty())
        return;
    DestroyProgressiveMesh();
    GetFaceRecordArray(); // with current normals

    const int faceCount = RemoveBySwapping(
        faces.Count(),
        [&](int face) {
            const std::uint32_t* const corner = &faceIndices[3 * face];
            return corner[0] == corner[1] || corner[1] == corner[2] || corner[2] == corner[0] ||
                   faces[face].normal == JxZeroVec3;
        },
        [&](int from, int to) {
            faces[to] = faces[from];
            std::copy_n(&faceIndices[3 * from], 3, &faceIndices[3 * to]);
        });
    if (faceCount != faces.Count())
        SetFaceCount(faceCount);

    ChangeChannelTriangles([&](JxArray<std::uint32_t>& triangles) {
        const auto positionOf = [&](int corner) -> const JxVec3& {
            return vertices[static_cast<int>(triangles[corner])].position;
        };
        const int count = RemoveBySwapping(
            triangles.Count() / 3,
            [&](int triangle) {
                const JxVec3& a = positionOf(3 * triangle);
                const JxVec3& b = positionOf(3 * triangle + 1);
                const JxVec3& c = positionOf(3 * triangle + 2);
                return a == b || b == c || c == a;
            },
            [&](int from, int to) { std::copy_n(&triangles[3 * from], 3, &triangles[3 * to]); });
        triangles.Resize(3 * count);
    });

    const JxBitSet used = FindUsedVertices();
    JxArray<std::int32_t> newIndexes;
    newIndexes.Resize(vertices.Count());
    int keptCount = 0;
    for (int i = 0; i < vertices.Count(); ++i)
        newIndexes[i] = used.TestBit(static_cast<std::uint32_t>(i)) ? keptCount++ : -1;
    if (keptCount != vertices.Count())
        RenumberVertices(newIndexes, keptCount);
}

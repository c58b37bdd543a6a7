/*
 * Changes which vertices a mesh has and keeps all indexes in step: it merges equal vertices, gives
 * face corners vertices of their own, and drops faces without area together with vertices that
 * nothing uses. Each operation first discards a progressive mesh, whose collapse map speaks of the
 * old vertices, and checks the indexes. Merging numbers equal vertices through a hash map over all
 * data held for them. Merging and removal then share RenumberVertices, while splitting builds its
 * own map, since there one old vertex can become several.
 */
#include "animation/QXObjectAnimation.h"
#include "animation/QXSkin.h"
#include "animation/controllers/QXMorphController.h"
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
        // The array has its full length before ForEachDelta runs, which takes the range of
        // vertices from it. Deltas for the vertices 0, 2, 2 of three give the counts 0, 1, 0, 2
        // and the sums 0, 1, 1, 3, so vertex 2 owns the places 1 and 2 and vertex 1 none.
        std::fill(first.begin(), first.end(), 0);
        ForEachDelta(shapes, [&](int, const QXBlendShapeVertex& delta) { ++first[delta.vertex + 1]; });
        std::partial_sum(first.begin(), first.end(), first.begin());
        // A copy to count up while filling; the beginnings themselves are still needed by
        // AreEqual.
        JxArray<int> next = first;
        deltas.Resize(first.Back());
        // Visits the targets in ascending order, so the deltas of a vertex are sorted by target
        // and two vertices can be compared entry by entry.
        ForEachDelta(shapes, [&](int target, const QXBlendShapeVertex& delta) {
            deltas[next[delta.vertex]++] = {target, delta.position, delta.normal};
        });
    }

    bool AreEqual(int a, int b) const
    {
        // Runs of different length are unequal, and two vertices without deltas are equal.
        return std::equal(deltas.begin() + first[a], deltas.begin() + first[a + 1], deltas.begin() + first[b],
                          deltas.begin() + first[b + 1]);
    }

private:
    struct Delta
    {
        // Part of the comparison, so the same movement by different targets keeps vertices apart.
        int target = 0;
        JxVec3 position;
        JxVec3 normal;

        bool operator==(const Delta&) const = default;
    };

    template <class Call>
    void ForEachDelta(const QXBlendShapeData& shapes, Call call) const
    {
        // Both passes of the constructor must see the same deltas, or the filled places wouldn't
        // match the counts; therefore the choice is made here. Vertices outside the mesh are
        // passed over.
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
    // The counts are compared first, so that the loop below asks both vertices for influences they
    // have.
    if (vertexA.CountInfluences() != vertexB.CountInfluences() ||
        *vertexA.FetchInitialPosition() != *vertexB.FetchInitialPosition())
        return false;
    // Compares by position in the list: the same bones and weights in another order count as
    // different, and the vertices just stay separate.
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
        // Only the address is kept, not the data. The array must neither go away nor change its
        // length while the comparison is in use.
        if (!array.IsEmpty())
            streams.PushBack({reinterpret_cast<const std::byte*>(array.begin()),
                              elementsPerVertex * sizeof(*array.begin())});
    }
    void Add(QXSkin& skin) { skins.PushBack(&skin); }
    /// One value for each vertex; may be null.
    template <class Value>
    void Add(const Value* values)
    {
        if (values != nullptr)
            streams.PushBack({reinterpret_cast<const std::byte*>(values), sizeof(Value)});
    }

    std::uint32_t Hash(int vertex) const
    {
        // Covers the streams alone. Vertices that differ just in skins or blend shapes share a
        // hash and are told apart by AreEqual; equal ones always have the same hash, as the map
        // requires.
        std::uint32_t hash = 0;
        for (const Stream& stream : streams)
            for (std::size_t offset = 0; offset < stream.size; offset += sizeof(std::uint32_t)) {
                std::uint32_t word;
                std::memcpy(&word, stream.At(vertex) + offset, sizeof(word));
                // A product carries a bit only upwards, so the shift after it brings the high bits
                // back to the low ones.
                hash = (hash ^ word) * 0x9E3779B1u;
                hash ^= hash >> 15;
            }
        return hash;
    }

    bool AreEqual(int a, int b) const
    {
        // By bits, not by value: 0.0 and -0.0 differ here, in agreement with the hash.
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

// Stands for the data of a vertex in the hash map, which thus holds no copies of them. The
// comparison has to outlive the map.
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
        // Asks the comparison of the first key alone, so both keys must come from the same one.
        return a.comparison->AreEqual(a.vertex, b.vertex);
    }
};

/// Puts the last of `count` elements in the place of each that is to go, by `move(from, to)`. Answers how
/// many stay.
template <class Condition, class Move>
int RemoveBySwapping(int count, Condition isToGo, Move move)
{
    // The place isn't passed after a move, since the element brought there has to be tested too.
    // If A and D go from A, B, C, D, then D comes to the front, goes as well and C takes its
    // place: C, B stay. The order is lost, and cutting off the rest is left to the caller.
    for (int i = 0; i < count;) {
        if (isToGo(i))
            move(--count, i);
        else
            ++i;
    }
    return count;
}

} // namespace

/// Takes the new index of each vertex. Several may have the same one: the first of them is kept. Vertices
/// with -1 go; nothing may use them.
void RQXMesh::RenumberVertices(const JxArray<std::int32_t>& newIndexes, int newCount)
{
    JxArray<std::uint32_t> oldIndexes;
    oldIndexes.Resize(newCount);
    // Backwards, so that the first vertex with a number is the last to write it. For 0, 1, 0 the
    // entry 0 is first 2 and then 0. Each number below newCount has to occur, as only those
    // entries are filled.
    for (int i = newIndexes.Count() - 1; i >= 0; --i)
        if (newIndexes[i] >= 0)
            oldIndexes[newIndexes[i]] = static_cast<std::uint32_t>(i);
    RearrangeVertices(QXVertexSplitMap(oldIndexes.begin(), newCount, newIndexes.Count()), newIndexes);

    const auto renumber = [&](JxArray<std::uint32_t>& indices) {
        // An index to a vertex marked -1 would turn into a huge unsigned number, hence the rule
        // that nothing may use such vertices.
        for (std::uint32_t& index : indices)
            index = static_cast<std::uint32_t>(newIndexes[static_cast<int>(index)]);
    };
    renumber(faceIndices);
    renumber(lines);
    ChangeChannelTriangles(renumber);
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
    // Channels without OwnFaces draw faces of the mesh, whose vertices are already in.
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

    // Entry n names the old vertex of new vertex n. The triangles 0, 1, 2 and 2, 1, 3 and a line
    // that uses vertex 4 give 0, 1, 2, 2, 1, 3, 4, which makes seven vertices.
    const QXVertexSplitMap map(oldIndexes.begin(), oldIndexes.Count(), vertices.Count());
    JxArray<std::int32_t> newIndexes(vertices.Count());
    for (int i = 0; i < vertices.Count(); ++i) {
        const std::span<const std::uint32_t> copies = map.GetSplitVertices(i);
        // The first copy stands for the vertex wherever a single index is wanted, as in lines; -1
        // marks one without copies.
        newIndexes.PushBack(copies.empty() ? -1 : static_cast<std::int32_t>(copies.front()));
    }
    RearrangeVertices(map, newIndexes);
    RQXMesh::NormalsChanged(); // corners keep them, though their faces alone would have others

    // Corner n now owns vertex n, because the map begins with the corners in their order.
    std::iota(faceIndices.begin(), faceIndices.end(), 0);
    for (std::uint32_t& vertex : lines)
        vertex = static_cast<std::uint32_t>(newIndexes[static_cast<int>(vertex)]);
    ChangeChannelTriangles([&](JxArray<std::uint32_t>& triangles) {
        // The three corners are passed together, as each old vertex may have several copies to
        // choose from.
        for (std::uint32_t* corner = triangles.begin(); corner != triangles.end(); corner += 3)
            map.RemapTriangle(corner[0], corner[1], corner[2]);
    });
}

void RQXMesh::MergeVertices()
{
    DestroyProgressiveMesh();
    if (vertices.IsEmpty())
        return;
    CheckIndices();
    JxArray<std::int32_t> newIndexes;
    // As many numbers as vertices means that no two are alike, and the indexes can stay.
    if (const int count = NumberAlike(newIndexes, true); count != vertices.Count())
        RenumberVertices(newIndexes, count);
}

/// Gives vertices the same number when the mesh and its companions hold the same for them, from 0 in the
/// order of the first ones. Answers how many numbers there are.
int RQXMesh::NumberAlike(JxArray<std::int32_t>& numbers, bool withNormals)
{
    // A copy, so that the normals can be blanked for the comparison without harm to the mesh. The
    // comparison points into it, so it has to live until the numbers are given.
    JxArray<QXMeshVertex> compared = vertices;
    if (!withNormals)
        for (QXMeshVertex& vertex : compared)
            vertex.normal = JxZeroVec3;
    VertexComparison comparison(blendShapes, vertices.Count());
    comparison.Add(compared);
    comparison.Add(colors);
    // Tangents and binormals go with the normals: OrderByWorth wants one number for vertices that
    // differ just in these.
    if (withNormals) {
        comparison.Add(tangents);
        comparison.Add(binormals);
    }
    for (const QXMeshChannel& channel : channels) {
        comparison.Add(channel.data, channel.ElementFloats());
        comparison.Add(channel.colors);
    }
    // Comes before the array is added, because the stream keeps its address and a change of length
    // may move it.
    if (!weights.IsEmpty())
        SetVertexWeightCount(vertices.Count());
    comparison.Add(weights);
    for (QXSkin* const skin : ListSkins(vertices.Count()))
        comparison.Add(*skin);
    for (const QXObjectAnimation* const animation : ListVertexAnimations(vertices.Count()))
        for (int i = 0; i < animation->FetchMorphController()->GetKeyCount(); ++i) {
            const QXMorphKey& key = *animation->FetchMorphController()->FetchKey(i);
            // Keys for another number of vertices can't be read by vertex index and are left out.
            // The others keep apart vertices that coincide at rest but move differently.
            if (key.GetVertexCount() == vertices.Count()) {
                comparison.Add(key.GetPositions());
                if (withNormals)
                    comparison.Add(key.GetNormals());
            }
        }

    JxHashMap<VertexKey, int, VertexKeyTraits> found(vertices.Count());
    numbers.Resize(vertices.Count());
    for (int i = 0; i < vertices.Count(); ++i) {
        const VertexKey key{&comparison, i};
        const int* const present = found.FindValue(key);
        // The count before the insertion is the next free number: vertices A, B, A, C get 0, 1, 0,
        // 2, and the answer is 3.
        numbers[i] = present != nullptr ? *present : found.Count();
        if (present == nullptr)
            found.Insert(key, found.Count());
    }
    return found.Count();
}

void RQXMesh::RemoveDegenerateFaces()
{
    CheckIndices();
    if (faces.IsEmpty() || vertices.IsEmpty())
        return;
    DestroyProgressiveMesh();
    GetFaceRecordArray(); // with current normals

    // What moves may have an area at other times.
    const bool isMoved = !blendShapes.targets.IsEmpty() || !ListVertexAnimations(vertices.Count()).IsEmpty();
    const int faceCount = RemoveBySwapping(
        faces.Count(),
        [&](int face) {
            // A repeated index always means no area. A zero normal is taken as a sign of it only
            // if nothing can move the vertices.
            const std::uint32_t* const corner = &faceIndices[3 * face];
            return corner[0] == corner[1] || corner[1] == corner[2] || corner[2] == corner[0] ||
                   (!isMoved && faces[face].normal == JxZeroVec3);
        },
        [&](int from, int to) {
            // The record of a face and its three indexes must move together, as both are found by
            // the face number.
            faces[to] = faces[from];
            std::copy_n(&faceIndices[3 * from], 3, &faceIndices[3 * to]);
        });
    if (faceCount != faces.Count())
        SetFaceCount(faceCount);

    // These triangles have no stored normal, so corners at equal positions are looked for instead.
    // Three distinct points on one line therefore stay.
    ChangeChannelTriangles([&](JxArray<std::uint32_t>& triangles) {
        const auto areOne = [&](std::uint32_t a, std::uint32_t b) {
            return a == b || (!isMoved && vertices[static_cast<int>(a)].position ==
                                              vertices[static_cast<int>(b)].position);
        };
        const int count = RemoveBySwapping(
            triangles.Count() / 3,
            [&](int triangle) {
                const std::uint32_t* const corner = &triangles[3 * triangle];
                return areOne(corner[0], corner[1]) || areOne(corner[1], corner[2]) ||
                       areOne(corner[2], corner[0]);
            },
            [&](int from, int to) { std::copy_n(&triangles[3 * from], 3, &triangles[3 * to]); });
        triangles.Resize(3 * count);
    });

    // Looked for after the removal, so that vertices used by nothing but the removed triangles go
    // as well.
    const JxBitSet used = FindUsedVertices();
    JxArray<std::int32_t> newIndexes;
    newIndexes.Resize(vertices.Count());
    int keptCount = 0;
    // The vertices that stay keep their order: used, unused, used gives 0, -1, 1.
    for (int i = 0; i < vertices.Count(); ++i)
        newIndexes[i] = used.TestBit(static_cast<std::uint32_t>(i)) ? keptCount++ : -1;
    if (keptCount != vertices.Count())
        RenumberVertices(newIndexes, keptCount);
}

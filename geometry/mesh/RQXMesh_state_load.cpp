/*
 * Brings a mesh back from a saved chunk, in full through LoadState or with its vertices alone
 * through LoadVertices. Groups are read before faces, which look up their group in the returned
 * table, and vertices before the data that is checked against their number. Data that doesn't fit
 * marks the chunk as damaged, and the result comes from the chunk at the end. For an earlier state
 * of the same mesh, the history relates the two vertex orders and sinceState holds the changes of
 * frame and winding. Where LoadVertices can't match the vertices, it falls back to a full load.
 */
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectCast.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/MeshSections.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/mesh/ResizeFilled.h"
#include "mathlib/math/JxStrided.h"

#include <algorithm>
#include <cstdint>

using Sections = MeshSections;
using BlockFlags = QXVertexBlockFlags;

namespace {

/// Bits that describe the state of this process are left out.
constexpr std::uint32_t LoadedMeshFlags = 0x1FFBE39A;

/// Vertices and weights that share all their values take no words, so nothing in the chunk speaks for their
/// number. A mesh needs about as many words for the faces that use them, and an earlier state of it may have
/// as many as it has now.
bool IsPlausibleCount(const QXChunk& chunk, int count, int presentCount)
{
    // The largest of three limits holds. A payload of 400000 bytes has 100000 words, so 90000
    // vertices pass, but 120000 do so only when the mesh already has that many.
    constexpr int alwaysPlausible = 0x10000;
    constexpr int wordSize = 4;
    return count >= 0 && count <= std::max({alwaysPlausible, chunk.PayloadSize() / wordSize, presentCount});
}

/// A block as a list of values.
template <class Value>
void FetchArray(QXChunk& chunk, JxArray<Value>& out)
{
    // Looks at the size word in front of the block without consuming it, as FetchBlockInto reads
    // it again. The clamp keeps a negative or huge size from deciding how much is allocated.
    const int size = chunk.WordsLeft() > 0 ? static_cast<int>(*chunk.ReadAddress()) : 0;
    out.Resize(std::clamp(size, 0, 4 * chunk.WordsLeft()) / static_cast<int>(sizeof(Value)));
    const int room = out.Count() * static_cast<int>(sizeof(Value));
    // The size has to be a whole number of values: 10 bytes of four-byte values make room for 2,
    // or 8 bytes, and a result other than 8 empties the list.
    if (chunk.FetchBlockInto(out.begin(), room) != room) {
        chunk.MarkDamaged();
        out.Clear();
    }
}

/// The same for a list of known length; false when the block has another one.
template <class Value>
bool FetchArrayOf(QXChunk& chunk, JxArray<Value>& out, int count)
{
    // On failure the list keeps the length it was read with, so callers have to bring it back in
    // step with their own counts.
    FetchArray(chunk, out);
    if (out.Count() == count)
        return true;
    chunk.MarkDamaged();
    return false;
}

void FetchWidened(QXChunk& chunk, JxArray<std::uint32_t>& out)
{
    JxArray<std::uint16_t> narrow;
    FetchArray(chunk, narrow);
    // A damaged block leaves the narrow list empty, and so this one too.
    out.Resize(narrow.Count());
    JxWidenIndices(out.begin(), narrow.begin(), narrow.Count());
}

void FetchCounts(QXChunk& chunk, QX65KPrimitive& primitive)
{
    // Taken over unchecked; IsSound later refuses types and counts that don't fit the mesh.
    primitive.type = static_cast<QXPrimitiveType>(chunk.FetchDword());
    primitive.vertexCount = chunk.FetchInt();
    primitive.indexCount = chunk.FetchInt();
}

template <class Value>
bool AllBelow(const JxArray<Value>& list, int end)
{
    // Compared without sign, so an index of -1 becomes 0xFFFFFFFF and fails. An empty list passes.
    return std::all_of(list.begin(), list.end(), [&](Value value) {
        return static_cast<std::uint32_t>(value) < static_cast<std::uint32_t>(end);
    });
}

void FetchShapeVertices(QXChunk& chunk, JxArray<QXBlendShapeVertex>& out)
{
    // One word for the vertex number and three each for position and normal.
    constexpr int words = 7;
    out.Resize(chunk.FetchCount(words));
    for (QXBlendShapeVertex& vertex : out) {
        vertex.vertex = chunk.FetchInt();
        chunk.FetchVec3(vertex.position);
        chunk.FetchVec3(vertex.normal);
    }
}

/// Reads the values of all vertices, or one that all get.
class VertexRunReader
{
public:
    // Keeps a bare pointer and doesn't look for the end of the chunk. The caller must have
    // compared the words of all runs with what is left.
    explicit VertexRunReader(const std::uint32_t* words) : next(words) {}

    template <class Record, class Value>
    void GetAll(JxArray<Record>& records, Value Record::*member, bool isShared = false)
    {
        // Needs at least one record; LoadVertexBlock has returned by now when the count is 0.
        void* const first = &(records[0].*member);
        if (isShared)
            JxFillStrided(records.Count(), first, sizeof(Record), sizeof(Value), next);
        else
            JxCopyStrided(records.Count(), first, sizeof(Record), sizeof(Value), next, sizeof(Value));
        // A texture coordinate has two words: 100 vertices move the pointer by 200, or by 2 when
        // they share one.
        next += sizeof(Value) / sizeof(*next) * (isShared ? 1 : static_cast<std::size_t>(records.Count()));
    }

private:
    const std::uint32_t* next;
};

/// States leave out what is empty. Those that were asked for all have the sections of groups and of shapes in
/// any case.
bool IsWholeState(QXChunk& chunk)
{
    return chunk.FindSection(Sections::Groups) && chunk.FindSection(Sections::BlendShapes);
}

} // namespace

QXResult RQXMesh::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    // Reset even when there is no chunk to load.
    fillCount = drawCount = 0;
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXMesh::LoadState(chunk, file);
    RemoveObjectFlags(QXObjectFlags::UpToDate);
    VertexHistory past; // for an earlier state of this very mesh
    if (file == nullptr) {
        PutShapesAtRest(); // a skin would keep the expression
        RemoveAllChannels();
        // Has to come before the load replaces the vertices and the collapse map it compares. The
        // history then moves to a local variable, because the member starts afresh for the loaded
        // mesh.
        FindHistory(*chunk);
        past = std::move(history);
    }
    history = VertexHistory();
    sinceState = SinceState();
    if (chunk->FindSection(Sections::Flags))
        SetMeshFlags(chunk->FetchDword() & LoadedMeshFlags);
    if (!IsMadeOfPatches()) {
        // A state asked for in parts says nothing about what it lacks, so the present lists are
        // cleared just for a whole one. Sections that do exist replace them below.
        if (file == nullptr && IsWholeState(*chunk))
            EmptyWhatLacks(*chunk);
        if (chunk->ObjectVersion() >= FirstGroupedVersion)
            LoadGeometry(*chunk);
        else
            LoadLegacyGeometry(*chunk);
        LoadChannels(*chunk);
    }
    // Meshes made of patches once had a section of the same number.
    if ((!IsMadeOfPatches() || chunk->FindSection(Sections::Patches)) &&
        chunk->FindSection(Sections::BlendShapes))
        blendShapes = FetchBlendShapes(*chunk);
    ShapesChanged();
    ForgetPose();
    LoadWeights(*chunk);
    if (chunk->FindSection(Sections::FaceWords))
        LoadFaceWords(*chunk);
    // Waits for the geometry, so that the frames come from the loaded vertices and faces.
    if (HasMeshFlag(QXMeshFlags::KeepsTangents))
        BuildTangentFrames();
    // The collapse map must have an entry for each vertex, so the vertex count has to be final
    // here.
    LoadProgressiveData(*chunk);
    // Skins and vertex animations follow, whether they are reset or not: see BringFromState.
    if (!past.IsEmpty() && past.CountStateVertices() == vertices.Count())
        RearrangeCompanions(past.ToState(faceIndices));
    return chunk->LoadResult();
}

void RQXMesh::EmptyWhatLacks(QXChunk& state)
{
    // Weights and vertices have no second section for wide data, so their callers give the same
    // number twice.
    const auto lacks = [&state](std::uint32_t section, std::uint32_t wideSection) {
        return !state.FindSection(section) && !state.FindSection(wideSection);
    };
    if (lacks(Sections::Weights, Sections::Weights))
        SetVertexWeightCount(0);
    if (lacks(Sections::Lines, Sections::WideLines))
        SetLineCount(0);
    if (lacks(Sections::Faces, Sections::WideFaces))
        SetFaceCount(0);
    // Comes last, after the lists that refer to vertices have had their turn.
    if (lacks(Sections::Vertices, Sections::Vertices))
        SetVertexCount(0);
}

/// Levels out of a file don't know the order from before them. Those of the state itself have the same one,
/// unless the mesh has changed in between.
void RQXMesh::FindHistory(QXChunk& chunk)
{
    // There is nothing to find when the history is known, when the mesh has no levels, or when the
    // chunk has a collapse map of its own.
    if (!history.IsEmpty() || progressive == nullptr || chunk.FindSection(Sections::Progressive) ||
        chunk.ObjectVersion() < FirstGroupedVersion)
        return;
    RQXMesh state(GetContext()); // which knows the materials of the channels
    // IsPlausibleCount accepts as many vertices as a mesh already has. Without this, a large state
    // whose vertices share their values could be refused here and yet load into the mesh itself.
    state.SetVertexCount(vertices.Count());
    const std::uint32_t blockFlags = state.LoadVertexSection(chunk);
    // With an empty table the faces all go to group 0.
    state.LoadFaces(chunk, {});
    state.LoadLines(chunk);
    state.LoadChannels(chunk);
    state.RestoreNormals(blockFlags);
    // Rebuilds the levels from the saved geometry, which leaves the order before and after in the
    // history of the temporary mesh.
    if (state.BuildProgressiveMesh() != QXResults::Ok)
        return;
    const JxArray<std::uint32_t>& present = progressive->collapseMap;
    const JxArray<std::uint32_t>& built = state.progressive->collapseMap;
    // Equal maps are taken as proof that both meshes were reordered in the same way: {0, 0, 1}
    // against {0, 0, 1} gives the history, against {0, 0, 0} it stays empty.
    if (std::equal(present.begin(), present.end(), built.begin(), built.end()))
        history = state.history;
}

/// What isn't a material counts as missing.
QXMaterial* RQXMesh::FetchMaterial(QXChunk& chunk) const
{
    return QXCastObject<QXMaterial>(chunk.FetchObject(GetContext()), QXClassIds::Material);
}

// Geometry

void RQXMesh::LoadGeometry(QXChunk& chunk)
{
    // Stays empty without a group section; the faces then fall back to group 0.
    JxArray<int> groupTable;
    if (chunk.FindSection(Sections::Groups))
        groupTable = LoadGroups(chunk);
    const std::uint32_t blockFlags = LoadVertexSection(chunk);
    LoadFaces(chunk, groupTable);
    LoadLines(chunk);
    CheckIndices();
    // Faces that were not in the chunk may have lost their group.
    for (QXMeshFace& face : faces)
        if (face.group >= groups.Count())
            face.group = 0;
    // Compares its lists with the groups, vertices and faces, so it has to follow them.
    LoadPrimitives(chunk);
    RestoreNormals(blockFlags);
}

JxArray<int> RQXMesh::LoadGroups(QXChunk& chunk)
{
    constexpr int words = 2;
    JxArray<int> groupTable;
    // Turns saved group numbers into present ones. If ResetGroups leaves one group, saved groups
    // with the materials none, A, missing and B give {0, 1, 0, 2}, and faces of the missing
    // material go to group 0.
    groupTable.Resize(chunk.FetchCount(words));
    ResetGroups();
    for (int i = 0; i < groupTable.Count(); ++i) {
        QXMaterial* const material = FetchMaterial(chunk);
        chunk.SkipWords(1);
        groupTable[i] = 0;
        // Faces keep their group in 16 bits, so the last number to be given out is 65535.
        if (i == 0 || material == nullptr || groups.Count() > UINT16_MAX)
            continue;
        // The number is noted before the group is added, which makes it the index of the new one.
        groupTable[i] = groups.Count();
        groups.PushBack(std::make_unique<QXMaterialGroup>(GetContext(), material));
    }
    InvalidateRenderData();
    return groupTable;
}

std::uint32_t RQXMesh::LoadVertexSection(QXChunk& chunk)
{
    // Without the section 0 is returned, which RestoreNormals takes for positions and normals that
    // are there.
    return chunk.FindSection(Sections::Vertices) ? LoadVertexBlock(chunk, {}) : 0;
}

std::uint32_t RQXMesh::LoadVertexBlock(QXChunk& chunk, const VertexBlockLayout& layout)
{
    const int count = chunk.FetchInt();
    // An empty block ends here, before the word with the flags is read.
    if (count == 0) {
        SetVertexCount(0);
        return 0;
    }
    const std::uint32_t flags = chunk.FetchDword();
    const auto has = [&](std::uint32_t flag) { return (flags & flag) != 0; };
    const bool hasPositions = !has(BlockFlags::NoPositions);
    const bool hasNormals = layout.hasNormals && !has(BlockFlags::NoNormals);

    // Counted in 64 bits, since three words for each of 800 million vertices are already too many
    // for an int. For 100 vertices with positions, normals, one diffuse colour, separate specular
    // ones and one texture coordinate it comes to 300 + 1 + 100 + 300 + 2 = 703 words.
    std::int64_t words = layout.headWords;
    words += hasPositions ? std::int64_t{3} * count : 0;
    if (layout.hasColors)
        words += std::int64_t{has(BlockFlags::OneDiffuse) ? 1 : count} +
                 (has(BlockFlags::OneSpecular) ? 1 : count);
    words += hasNormals ? std::int64_t{3} * count : 0;
    words += has(BlockFlags::OneUV) ? 2 : std::int64_t{2} * count;
    // Both tests are needed. When the values are shared, a huge count takes just a few words and
    // passes the second one. A negative count is caught by the first.
    if (!IsPlausibleCount(chunk, count, vertices.Count()) || words > chunk.WordsLeft()) {
        chunk.MarkDamaged();
        SetVertexCount(0);
        return 0;
    }

    SetVertexCount(count);
    ForgetBounds();
    RefillBuffers();
    // The runs follow each other without marks, so the calls below have to keep the order
    // positions, diffuse, specular, normals, coordinates. A run that is absent must not be asked
    // for.
    VertexRunReader reader(chunk.ReadAddress() + layout.headWords);
    if (hasPositions)
        reader.GetAll(vertices, &QXMeshVertex::position);
    if (layout.hasColors) {
        reader.GetAll(colors, &QXVertexColorPair::diffuse, has(BlockFlags::OneDiffuse));
        reader.GetAll(colors, &QXVertexColorPair::specular, has(BlockFlags::OneSpecular));
    }
    if (hasNormals)
        reader.GetAll(vertices, &QXMeshVertex::normal);
    reader.GetAll(vertices, &QXMeshVertex::uv, has(BlockFlags::OneUV));
    return flags;
}

void RQXMesh::RestoreNormals(std::uint32_t blockFlags)
{
    // Nothing new can be worked out from positions that the chunk didn't bring.
    if ((blockFlags & BlockFlags::NoPositions) != 0)
        return;
    // Built from the faces, so these must be loaded first.
    if ((blockFlags & BlockFlags::NoNormals) != 0)
        BuildNormals();
    else
        BuildFaceNormals();
}

QXResult RQXMesh::LoadVertices(QXChunk* chunk)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    // Older layouts have no path for vertices alone.
    if (chunk->ObjectVersion() < FirstGroupedVersion)
        return LoadWholeShape(*chunk);
    chunk->BeginReading();
    FindHistory(*chunk);
    // The vertices go into a temporary mesh first, because they come in the order of the state and
    // may turn out damaged. The vertices of this mesh are not touched until TakeVertices.
    RQXMesh state(nullptr);
    state.SetVertexCount(vertices.Count());
    const std::uint32_t blockFlags = state.LoadVertexSection(*chunk);
    if (chunk->IsDamaged())
        return chunk->LoadResult();
    // The order counts as known when the history gives it, when the mesh has no levels, or when
    // the state was saved with levels itself.
    const bool isOrderKnown =
        !history.IsEmpty() || progressive == nullptr || chunk->FindSection(Sections::Progressive);
    // With a history the number to expect is that of the state, which can differ from the present
    // one.
    const int stateCount = history.IsEmpty() ? vertices.Count() : history.CountStateVertices();
    if (!isOrderKnown || state.vertices.Count() != stateCount)
        return LoadWholeShape(*chunk);
    if (!blendShapes.baseVertices.IsEmpty() && chunk->FindSection(Sections::BlendShapes))
        state.blendShapes = FetchBlendShapes(*chunk);
    // Has to happen while the vertices are still in the temporary mesh. Afterwards they are in the
    // present frame and can be copied one by one.
    state.FollowChanges(sinceState);
    TakeVertices(state, blockFlags);
    PositionsChanged();
    RestoreNormals(blockFlags);
    // Comes after the vertices, as the shapes are to rest on the new positions.
    ResetShapes(std::move(state.blendShapes));
    return chunk->LoadResult();
}

/// For a state whose vertices aren't those of the mesh.
QXResult RQXMesh::LoadWholeShape(QXChunk& chunk)
{
    // A copy, because LoadState clears the member, and it is needed again after the load.
    const SinceState changes = sinceState;
    if (&chunk == changes.source.get())
        return QXResults::Ok; // what else it holds belongs to the source
    const QXResult result = LoadState(&chunk, nullptr);
    FollowChanges(changes);
    return result;
}

/// What was just loaded goes into the present frame, and shows the present side.
void RQXMesh::FollowChanges(const SinceState& changes)
{
    // Done before the test of the frame, since the winding can have been reversed without any
    // change of frame.
    if (changes.isInsideOut)
        ReverseWinding();
    if (changes.frame == JxIdentityMatrix)
        return;
    // A mirroring frame, such as a scale of -1 along x, turns clockwise triangles into
    // counterclockwise ones, so the faces are turned to make up for it.
    if (JxMatrixMirrors(changes.frame))
        TurnFaces();
    ChangeFrame(changes.frame, true);
}

void RQXMesh::LoadFaces(QXChunk& chunk, const JxArray<int>& groupTable)
{
    const auto groupOf = [&](std::uint32_t savedGroup) {
        // A saved number outside the table gives group 0.
        const int* const group = groupTable.GetAt(static_cast<int>(savedGroup));
        return static_cast<std::uint16_t>(group != nullptr ? *group : 0);
    };
    if (chunk.FindSection(Sections::Faces)) {
        constexpr int words = 2;
        const int count = chunk.FetchCount(words);
        if (count == 0)
            return;
        SetFaceCount(count);
        std::uint32_t* index = faceIndices.begin();
        for (QXMeshFace& face : faces) {
            // The words 0x00050004 and 0x00020006 hold the corners 4, 5 and 6 and the saved group
            // 2, which still has to go through the table.
            const std::uint32_t first = chunk.FetchDword();
            const std::uint32_t second = chunk.FetchDword();
            *index++ = first & 0xFFFF;
            *index++ = first >> 16;
            *index++ = second & 0xFFFF;
            face.group = groupOf(second >> 16);
        }
    } else if (chunk.FindSection(Sections::WideFaces)) {
        constexpr int words = 4;
        const int count = chunk.FetchCount(words);
        if (count == 0)
            return;
        SetFaceCount(count);
        // The indices of all faces come first as one block, followed by one group word per face.
        // If the block has another length, index list and face list no longer agree, so both are
        // emptied.
        if (!FetchArrayOf(chunk, faceIndices, 3 * count))
            return SetFaceCount(0);
        for (QXMeshFace& face : faces)
            face.group = groupOf(chunk.FetchDword());
    }
}

void RQXMesh::LoadLines(QXChunk& chunk)
{
    if (chunk.FindSection(Sections::Lines)) {
        const int count = chunk.FetchCount();
        FetchWidened(chunk, lines);
        // Two indices for each line: 3 lines need exactly 6. Both layouts end in the damage below
        // when that fails, while a missing section leaves the lines as they are.
        if (lines.Count() == 2 * count)
            return;
    } else if (chunk.FindSection(Sections::WideLines)) {
        const int count = chunk.FetchCount(2);
        if (FetchArrayOf(chunk, lines, 2 * count))
            return;
    } else {
        return;
    }
    chunk.MarkDamaged();
    SetLineCount(0);
}

// What materials draw

/// Whether a loaded primitive can be drawn as it is.
bool RQXMesh::IsSound(const QX65KPrimitive& primitive) const
{
    // An empty vertex list stands for all vertices of the mesh, and an empty index list for its
    // own face indices.
    const bool usesAllVertices = primitive.vertexList.IsEmpty();
    const int vertexCount = usesAllVertices ? vertices.Count() : primitive.vertexList.Count();
    const int indexCount = primitive.indices.IsEmpty() ? faceIndices.Count() : primitive.indices.Count();
    // A primitive that draws nothing must not have lists either, as empty ones would mean the
    // whole mesh.
    if (primitive.vertexCount == 0 && primitive.indexCount == 0)
        return usesAllVertices && primitive.indices.IsEmpty();
    int stripIndices = 0;
    for (int length : primitive.stripLengths) {
        // A strip of n triangles uses n + 2 indices. With 10 indices, two strips of 3 fit exactly:
        // the second may have at most 10 - 5 - 2 = 3. Subtracting on this side keeps a huge length
        // from overflowing.
        if (length < 1 || length > indexCount - stripIndices - 2)
            return false;
        stripIndices += length + 2;
    }
    // Indices point into the primitive's own vertex list, so they are held against its length, and
    // the list in turn against the vertices of the mesh.
    return (primitive.type == QXPrimitiveType::TriangleList ||
            primitive.type == QXPrimitiveType::TriangleStrip) &&
           primitive.vertexCount == vertexCount && primitive.indexCount == indexCount &&
           AllBelow(primitive.vertexList, vertices.Count()) && AllBelow(primitive.indices, vertexCount);
}

/// The groups stay to be built when their primitives don't fit the mesh.
void RQXMesh::LoadPrimitives(QXChunk& chunk)
{
    // Done first, so that each early return below leaves the groups marked as not built, even if
    // some were already filled.
    InvalidateRenderData();
    const bool isWide = !chunk.FindSection(Sections::Primitives);
    if (isWide && !chunk.FindSection(Sections::WidePrimitives))
        return;
    if (chunk.FetchInt() != groups.Count())
        return;
    for (const std::unique_ptr<QXMaterialGroup>& group : groups) {
        if (isWide && chunk.FetchInt() != 0)
            return chunk.MarkDamaged();
        // Another number of groups or another material isn't damage: the saved lists just belong
        // to other groups, and new ones get built.
        if (FetchMaterial(chunk) != group->material)
            return;
        if (isWide) {
            // One skipped word, three for type and counts, and one size word for each of the three
            // lists.
            constexpr int wordsPerPrimitive = 7;
            group->flags = chunk.FetchDword();
            const int primitiveCount = chunk.FetchCount(wordsPerPrimitive);
            // The group is its own first primitive, so a count of 3 adds two.
            for (int i = 1; i < primitiveCount; ++i)
                group->AddSubPrimitive();
            group->ForEachPrimitive([&](QX65KPrimitive& primitive) {
                chunk.SkipWords(1);
                FetchArray(chunk, primitive.vertexList);
                FetchArray(chunk, primitive.indices);
                FetchCounts(chunk, primitive);
                FetchArray(chunk, primitive.stripLengths);
            });
            FetchArray(chunk, group->faceList);
        } else {
            FetchWidened(chunk, group->vertexList);
            FetchArray(chunk, group->indices);
            FetchCounts(chunk, *group);
            group->flags = chunk.FetchDword();
            FetchArray(chunk, group->faceList);
            FetchArray(chunk, group->stripLengths);
        }
        // Checked before going on to the next group, since the indices are used without another
        // look once the groups count as built.
        bool isSound = AllBelow(group->faceList, faces.Count());
        group->ForEachPrimitive(
            [&](const QX65KPrimitive& primitive) { isSound = isSound && IsSound(primitive); });
        if (!isSound)
            return chunk.MarkDamaged();
    }
    // Reached only when each group has passed.
    meshFlags |= QXMeshFlags::GroupsBuilt | QXMeshFlags::PositionsChanged | QXMeshFlags::IndexListsChanged;
}

// Channels

void RQXMesh::LoadChannels(QXChunk& chunk)
{
    if (!chunk.FindSection(Sections::Channels))
        return;
    constexpr int words = 5;
    const int count = chunk.FetchCount(words);
    constexpr int MostEmptyValues = 64 * 0x10000; // 64 channels of a large mesh
    int emptyValues = 0;
    // Channels added in the loop below lie behind this number and are not taken for old ones.
    const int oldCount = channels.Count();
    // Channels without material are not made, and there may have been others before. Several can have one
    // material.
    JxArray<int> newIndexes(count);
    const auto findOld = [&](const QXMaterial* material) {
        // An old channel already in the list is passed over, so two saved channels with one
        // material find two old ones instead of the same one twice.
        for (int i = 0; i < oldCount; ++i)
            if (channels[i].material == material && !newIndexes.Contains(i))
                return i;
        return -1;
    };
    while (newIndexes.Count() < count) {
        QXMaterial* const material = FetchMaterial(chunk);
        const std::uint32_t flagsOrType = chunk.FetchDword();
        const std::uint32_t sourceBlend = chunk.FetchDword();
        const std::uint32_t destBlend = chunk.FetchDword();
        const int uvCount = chunk.FetchCount(2);
        int newIndex = -1;
        // Colours and plain numbers get room before the chunk has brought any.
        if (material == nullptr || (flagsOrType & QXChannelFlags::OwnColors) != 0)
            emptyValues += vertices.Count();
        // At 65536 vertices, 64 such channels reach the limit exactly and the next one exceeds it,
        // unless the payload is larger still.
        if (emptyValues > std::max(MostEmptyValues, chunk.PayloadSize() / 4))
            return chunk.MarkDamaged();
        if (material != nullptr) {
            newIndex = findOld(material);
            if (newIndex < 0)
                newIndex = AppendChannel(material, QXChannelDataType::UV, true);
            QXMeshChannel& channel = channels[newIndex];
            channel.SetFlagWord(flagsOrType);
            // Without a pair for each vertex the coordinates are those of the mesh.
            if (uvCount < vertices.Count())
                channel.ChangeFlags(QXChannelFlags::BaseUVs, 0);
            channel.sourceBlend = sourceBlend;
            channel.destBlend = destBlend;
            channel.FitData(vertices.Count());
            channel.FitColors(vertices.Count());
            const bool hasUVs = channel.dataType == QXChannelDataType::UV && !channel.data.IsEmpty();
            // With 100 vertices and 120 saved pairs, 100 are read and the other 20 skipped as 40
            // words. The next channel starts at the right word either way.
            const int usedCount = hasUVs ? std::min(uvCount, vertices.Count()) : 0;
            chunk.FetchRawBytes(usedCount * static_cast<int>(sizeof(JxVec2)), channel.data.begin());
            chunk.SkipWords(2 * (uvCount - usedCount));
        } else {
            // Without a material the flag word can be a data type instead. It counts as one only
            // in this range and with both blend words 0.
            if (sourceBlend == 0 && destBlend == 0 && flagsOrType >= QXChannelDataType::Float1 &&
                flagsOrType <= QXChannelDataType::Float4)
                newIndex = AddChannelEx(nullptr, false, static_cast<int>(flagsOrType));
            chunk.SkipWords(2 * uvCount);
        }
        // Also done with -1 for a channel that wasn't made, because the data section refers to
        // channels by their saved number.
        newIndexes.PushBack(newIndex);
    }

    if (!chunk.FindSection(Sections::ChannelData))
        return;
    for (int left = chunk.FetchCount(); left > 0; --left) {
        const int* const newIndex = newIndexes.GetAt(chunk.FetchInt());
        QXMeshChannel* const channel = newIndex != nullptr ? ChannelAt(*newIndex) : nullptr;
        const std::int64_t floats =
            channel != nullptr ? std::int64_t{channel->ElementFloats()} * vertices.Count() : 0;
        // The length of an entry follows from its channel. When that is unknown, the start of the
        // next entry is too, so reading has to stop.
        if (channel == nullptr || channel->dataType == QXChannelDataType::UV || floats > chunk.WordsLeft())
            return chunk.MarkDamaged();
        chunk.FetchRawBytes(static_cast<int>(floats * 4), channel->data.begin());
    }
}

// The rest

/// Those of a state, as far as it has them.
void RQXMesh::TakeVertices(const RQXMesh& state, std::uint32_t blockFlags)
{
    for (int i = 0; i < vertices.Count(); ++i) {
        // Both orders meet here: i counts the present vertices, the result those of the state.
        // LoadVertices has compared the counts before.
        const int from = history.FindInState(i);
        const QXMeshVertex& vertex = state.vertices[from];
        // What the block left out keeps its present value instead of the blank one of the
        // temporary mesh.
        if ((blockFlags & BlockFlags::NoPositions) == 0)
            vertices[i].position = vertex.position;
        if ((blockFlags & BlockFlags::NoNormals) == 0)
            vertices[i].normal = vertex.normal;
        vertices[i].uv = vertex.uv;
        colors[i] = state.colors[from];
    }
}

/// After a load of the vertices alone: the shapes rest where these are.
void RQXMesh::ResetShapes(QXBlendShapeData saved)
{
    if (blendShapes.baseVertices.IsEmpty())
        return;
    // Brings the saved shapes from the order of the state into the present one before they can
    // replace anything.
    if (!history.IsEmpty())
        RearrangeShapes(saved, history.FromState());
    // The mesh may have got its shapes later.
    areShapesAtRest = !std::equal(saved.names.begin(), saved.names.end(), blendShapes.names.begin(),
                                  blendShapes.names.end());
    // With the same names the saved shapes take over. Otherwise, as when the state had none, the
    // present ones stay and count as at rest.
    if (!areShapesAtRest)
        blendShapes = std::move(saved);
    GetDeformPositions();
    DeformPositionsDone(false, false);
}

QXBlendShapeData RQXMesh::FetchBlendShapes(QXChunk& chunk)
{
    QXBlendShapeData shapes;
    shapes.names.Resize(chunk.FetchCount());
    for (JxString& name : shapes.names)
        chunk.FetchTextInto(name);
    // Weight index, three floats and the number of deltas; the deltas themselves come on top.
    constexpr int wordsPerTarget = 5;
    shapes.targets.Resize(chunk.FetchCount(wordsPerTarget));
    for (QXBlendShapeTarget& target : shapes.targets) {
        target.weightIndex = chunk.FetchInt();
        target.peakWeight = chunk.FetchFloat();
        target.slopeBelow = chunk.FetchFloat();
        target.slopeAbove = chunk.FetchFloat();
        FetchShapeVertices(chunk, target.deltas);
    }
    FetchShapeVertices(chunk, shapes.baseVertices);
    return shapes;
}

void RQXMesh::LoadWeights(QXChunk& chunk)
{
    // One word for the count and one for the weight. A section of this size gives its single value
    // to all, so 500 equal weights take 8 bytes.
    constexpr int sharedValueSize = 8;
    const int size = chunk.FindSectionWithSize(Sections::Weights);
    if (size <= 0)
        return;
    const int count = chunk.FetchInt();
    if (!IsPlausibleCount(chunk, count, vertices.Count())) {
        chunk.MarkDamaged();
        return SetVertexWeightCount(0);
    }
    SetVertexWeightCount(count);
    // The argument is evaluated once, so a single word is read however many weights there are.
    if (size <= sharedValueSize)
        std::fill(weights.begin(), weights.end(), chunk.FetchFloat());
    else if (chunk.FetchBlockInto(weights.begin(), count * 4) != count * 4) {
        chunk.MarkDamaged();
        SetVertexWeightCount(0);
    }
}

/// Older files have a word for each face, two in one.
void RQXMesh::LoadFaceWords(QXChunk& chunk)
{
    const int count = chunk.FetchInt();
    // A chunk with fewer words than faces leaves the other faces as they are, and a negative count
    // reads nothing.
    const int last = std::clamp(count, 0, faces.Count());
    for (int i = 0; i + 1 < last; i += 2) {
        const std::uint32_t pair = chunk.FetchDword();
        faces[i].reserved = static_cast<std::int16_t>(pair);
        faces[i + 1].reserved = static_cast<std::int16_t>(pair >> 16);
    }
    // With 5 faces and 5 words in three pairs, the loop fills faces 0 to 3, and face 4 gets the
    // low half of the last pair.
    if (last == count && count % 2 == 1)
        faces[count - 1].reserved = static_cast<std::int16_t>(chunk.FetchDword());
}

void RQXMesh::LoadProgressiveData(QXChunk& chunk)
{
    constexpr int headSize = 12;
    const int size = chunk.FindSectionWithSize(Sections::Progressive);
    // A state without levels takes them from the mesh as well.
    if (size < 0)
        return DestroyProgressiveMesh();
    auto loaded = std::make_unique<ProgressiveMeshData>();
    loaded->renderedVertexCount = std::clamp(chunk.FetchInt(), 0, vertices.Count());
    loaded->geomorph = chunk.FetchInt() != 0;
    loaded->geomorphSteps = chunk.FetchInt();
    // The rest of the section is the map: 52 bytes give (52 - 12) / 4 = 10 entries.
    loaded->collapseMap.Resize((size - headSize) / 4);
    for (std::uint32_t& vertex : loaded->collapseMap)
        vertex = chunk.FetchDword();

    // Whoever follows the map comes to an end only when it leads down.
    bool leadsDown = !vertices.IsEmpty() && vertices.Count() <= ProgressiveMeshData::MaxVertices &&
                     loaded->collapseMap.Count() == vertices.Count();
    // Each entry must be smaller than its own index, and the first must be 0. {0, 0, 1, 2} passes;
    // {0, 2, 1} fails at index 1, where 1 and 2 would lead to each other forever.
    for (int i = 0; leadsDown && i < vertices.Count(); ++i)
        leadsDown = loaded->collapseMap[i] < static_cast<std::uint32_t>(std::max(i, 1));
    if (leadsDown) {
        // Replaces the present levels only after the whole map has passed.
        progressive = std::move(loaded);
    } else {
        chunk.MarkDamaged();
        progressive.reset();
        InvalidateRenderData(); // the groups may be those of a level
    }
}

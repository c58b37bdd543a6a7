// The saved state of a patch mesh.

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectState.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/ResizeFilled.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "mathlib/math/JxTransform.h"

#include <algorithm>

using Flags = QXPatchFlags;

namespace {

// SavePatches writes the Patches section alone; the legacy sections are still read when loading.
struct Sections
{
    enum : std::uint32_t
    {
        Patches = 0x8000000,

        // The older layout
        LegacyPatches = 0x1000000,
        LegacySmoothingGroups = 0x2000000,
        LegacyMaterials = 0x4000000,

        // Covers bits 20 to 27, so the flag of each section above asks for patches too.
        Any = 0xFF00000, ///< save flags that ask for patches
    };
};

// Bytes per item as SavePatches writes it: three floats for a point, six narrow numbers for an
// edge, four for a texture patch, two floats for a UV. A change of the layout has to change these
// too.
constexpr int PointSize = 12;
constexpr int EdgeSize = 12;
constexpr int TexturePatchSize = 8;
constexpr int UVSize = 8;

/// Two numbers in each word, the first one in its lower half.
template <std::size_t Count>
void PutNarrow(QXChunk& chunk, const std::array<std::uint16_t, Count>& numbers)
{
    // With an odd count the last number would have no partner, and numbers[i + 1] would lie past
    // the end.
    static_assert(Count % 2 == 0);
    // The numbers 1 and 2 become the word 0x00020001.
    for (std::size_t i = 0; i < Count; i += 2)
        chunk.PutDword(numbers[i] | std::uint32_t{numbers[i + 1]} << 16);
}

// Undoes PutNarrow: the cast keeps the lower 16 bits, the shift brings down the upper ones.
template <std::size_t Count>
void FetchNarrow(QXChunk& chunk, std::array<std::uint16_t, Count>& numbers)
{
    for (std::size_t i = 0; i < Count; i += 2) {
        const std::uint32_t pair = chunk.FetchDword();
        numbers[i] = static_cast<std::uint16_t>(pair);
        numbers[i + 1] = static_cast<std::uint16_t>(pair >> 16);
    }
}

/// Numbers of the older layout have a word each.
template <std::size_t Count>
void FetchWide(QXChunk& chunk, std::array<std::uint16_t, Count>& numbers)
{
    // Only the lower 16 bits of each word are kept, so both layouts fill the same arrays.
    for (std::uint16_t& number : numbers)
        number = static_cast<std::uint16_t>(chunk.FetchDword());
}

using EdgeNumbers = std::array<std::uint16_t, 6>;

// Fixes the order of an edge's numbers in the saved state. EdgeOf takes them in the same order, so
// the two can only change together.
EdgeNumbers NumbersOf(const QXPatchEdge& edge)
{
    return {edge.firstVertex,  edge.firstVector, edge.secondVector,
            edge.secondVertex, edge.firstPatch,  edge.secondPatch};
}

QXPatchEdge EdgeOf(const EdgeNumbers& numbers)
{
    return {numbers[0], numbers[1], numbers[2], numbers[3], numbers[4], numbers[5]};
}

/// A list that stands behind its size in bytes.
int FetchListCount(QXChunk& chunk, int wordsPerItem)
{
    chunk.SkipWords(1);
    return chunk.FetchCount(wordsPerItem);
}

// Writes what FetchListCount reads: 10 points of 12 bytes give 120, then 10.
void PutListCount(QXChunk& chunk, int count, int itemSize)
{
    chunk.PutInt(count * itemSize);
    chunk.PutInt(count);
}

void FetchUVs(QXChunk& chunk, JxArray<JxVec2>& uvs)
{
    ResizeFilled(uvs, FetchListCount(chunk, 2), JxVec2());
    for (JxVec2& uv : uvs) {
        uv.x = chunk.FetchFloat();
        uv.y = chunk.FetchFloat();
    }
}

/// What isn't made from the patches yet has to be.
std::uint32_t LoadedFlags(std::uint32_t saved)
{
    // Without Tessellated, TessellatePatches doesn't return at once; without FacesCurrent it makes
    // the faces again.
    return (saved & ~(Flags::Tessellated | Flags::FacesCurrent)) | Flags::BuildsNormals;
}

} // namespace

// Puts the patches behind the state that RQXMesh saves. A save to a file always has them; without
// a file they are added only if saveFlags has a bit of Any.
std::unique_ptr<QXChunk> RQXPatchMesh::SaveState(QXSceneFile* file, std::uint32_t saveFlags)
{
    std::unique_ptr<QXChunk> base = RQXMesh::SaveState(file, saveFlags);
    if (file == nullptr && (saveFlags & Sections::Any) == 0)
        return base;
    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::PatchMesh, file);
    SavePatches(*chunk);
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::PatchMesh);
}

// The order of these writes is the layout. LoadPatches has to read the same fields in the same
// order, and LoadVertices relies on flags, iteration count and points standing first.
void RQXPatchMesh::SavePatches(QXChunk& chunk) const
{
    chunk.BeginSection(Sections::Patches);
    chunk.PutDword(patchFlags);
    chunk.PutInt(iterationCount);
    chunk.PutInt(model.VectorCount());
    PutListCount(chunk, model.points.Count(), PointSize);
    for (const JxVec3& point : model.points)
        chunk.PutVec3(point);

    // All material ids go in one run before the patches. LoadPatches takes the number of patches
    // from the length of this run, as no other count is written.
    chunk.BeginIdRun(model.patches.Count());
    for (const QXPatch& patch : model.patches)
        chunk.PutRunObject(FindMaterial(patch.material));
    for (const QXPatch& patch : model.patches) {
        chunk.PutInt(patch.type);
        chunk.PutDword(patch.smoothingGroups);
        PutNarrow(chunk, patch.vertices);
        PutNarrow(chunk, patch.vectors);
        PutNarrow(chunk, patch.interiors);
        PutNarrow(chunk, patch.edges);
    }
    PutListCount(chunk, model.edges.Count(), EdgeSize);
    for (const QXPatchEdge& edge : model.edges)
        PutNarrow(chunk, NumbersOf(edge));

    // As with the patches, the length of this run is the number of layers.
    chunk.BeginIdRun(model.channels.Count());
    for (const QXPatchChannel& layer : model.channels)
        chunk.PutRunObject(FindMaterial(layer.material));
    for (const QXPatchChannel& layer : model.channels) {
        chunk.PutDword(layer.sourceBlend);
        chunk.PutDword(layer.destBlend);
        chunk.PutDword(layer.flags);
        PutListCount(chunk, layer.patches.Count(), TexturePatchSize);
        for (const QXTexturePatch& patch : layer.patches)
            PutNarrow(chunk, patch.vertices);
        PutListCount(chunk, layer.vertices.Count(), UVSize);
        for (const JxVec2& uv : layer.vertices) {
            chunk.PutFloat(uv.x);
            chunk.PutFloat(uv.y);
        }
    }
}

QXResult RQXPatchMesh::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    RQXMesh::LoadState(chunk, file);
    // New vertices drop the shapes.
    const QXBlendShapeData shapes = blendShapes;
    if (chunk->FindSection(Sections::Patches))
        LoadPatches(*chunk);
    else if (chunk->FindSection(Sections::LegacyPatches))
        LoadLegacyPatches(*chunk);
    else
        ReportObsolete();
    // TessellatePatches returns at once for a mesh without a surface, so what earlier patches made
    // has to be emptied here.
    if (!HasSurface())
        ClearRenderMesh();
    TessellatePatches();
    // The shapes go back only now, when the vertices they belong to have been made.
    if (!shapes.names.IsEmpty())
        SetBlendShapes(shapes);
    return chunk->LoadResult();
}

QXResult RQXPatchMesh::ReportObsolete() const
{
    // The alert goes through the context, so a mesh without one stays silent and gets Ok.
    if (GetContext() == nullptr)
        return QXResults::Ok;
    return GetContext()->ConsoleAlertf("%s : Obsolete version of PatchMesh format: Cannot Load",
                                       GetName() != nullptr ? GetName() : "");
}

/// The vectors' number, then all control points.
void RQXPatchMesh::LoadPoints(QXChunk& chunk)
{
    // The count of all points includes the vectors: 12 vectors among 20 points leave 8 vertices.
    const int vectorCount = chunk.FetchInt();
    const int count = FetchListCount(chunk, 3);
    if (vectorCount < 0 || vectorCount > count)
        chunk.MarkDamaged();
    // Bad numbers are brought into range so that neither count gets negative: 25 vectors of 20
    // points become 20 vectors and no vertices.
    const int vectors = std::clamp(vectorCount, 0, count);
    SetPointCounts(count - vectors, vectors);
    for (JxVec3& point : model.points)
        chunk.FetchVec3(point);
}

void RQXPatchMesh::LoadPatches(QXChunk& chunk)
{
    ClearPatches();
    patchFlags = LoadedFlags(chunk.FetchDword());
    // The tessellation cuts each side into iterationCount + 1 segments, so a negative number would
    // leave none.
    iterationCount = std::max(chunk.FetchInt(), 0);
    LoadPoints(chunk);

    const JxArray<QXObjectId> materials = chunk.FetchIdArray();
    SetPatchCount(materials.Count());
    for (int i = 0; i < materials.Count(); ++i) {
        QXPatch& patch = model.patches[i];
        patch.material = materials[i];
        patch.type = chunk.FetchInt();
        patch.smoothingGroups = chunk.FetchDword();
        FetchNarrow(chunk, patch.vertices);
        FetchNarrow(chunk, patch.vectors);
        FetchNarrow(chunk, patch.interiors);
        FetchNarrow(chunk, patch.edges);
    }
    SetEdgeCount(FetchListCount(chunk, EdgeSize / 4));
    for (QXPatchEdge& edge : model.edges) {
        EdgeNumbers numbers;
        FetchNarrow(chunk, numbers);
        edge = EdgeOf(numbers);
    }

    const JxArray<QXObjectId> channelMaterials = chunk.FetchIdArray();
    // One channel stands even if none was saved; the loop below fills only the saved ones.
    ResizeFilled(model.channels, std::max(channelMaterials.Count(), 1), QXPatchChannel());
    for (int i = 0; i < channelMaterials.Count(); ++i) {
        QXPatchChannel& layer = model.channels[i];
        layer.material = channelMaterials[i];
        layer.sourceBlend = chunk.FetchDword();
        layer.destBlend = chunk.FetchDword();
        layer.flags = chunk.FetchDword();
        ResizeFilled(layer.patches, FetchListCount(chunk, TexturePatchSize / 4), QXTexturePatch());
        for (QXTexturePatch& patch : layer.patches)
            FetchNarrow(chunk, patch.vertices);
        FetchUVs(chunk, layer.vertices);
    }
}

// The older layout has one material for all patches and a single texture layer, which goes to
// channels[0]. Smoothing groups and materials of single patches may follow in sections of their
// own.
void RQXPatchMesh::LoadLegacyPatches(QXChunk& chunk)
{
    // A patch's 22 words are its type, the twenty numbers of its four arrays and one word that is
    // skipped.
    constexpr int patchWords = 22;
    constexpr int edgeWords = 6;
    constexpr int texturePatchWords = 4;

    ClearPatches();
    patchFlags = LoadedFlags(chunk.FetchDword());
    const QXObjectId material = chunk.FetchObjectId();
    iterationCount = std::max(chunk.FetchInt(), 0);
    LoadPoints(chunk);

    SetPatchCount(FetchListCount(chunk, patchWords));
    for (QXPatch& patch : model.patches) {
        patch.material = material;
        patch.type = chunk.FetchInt();
        FetchWide(chunk, patch.vertices);
        FetchWide(chunk, patch.vectors);
        FetchWide(chunk, patch.interiors);
        // Nothing is taken from this word, but it has to be passed to reach the edges.
        chunk.SkipWords(1);
        FetchWide(chunk, patch.edges);
    }
    SetEdgeCount(FetchListCount(chunk, edgeWords));
    for (QXPatchEdge& edge : model.edges) {
        EdgeNumbers numbers;
        FetchWide(chunk, numbers);
        edge = EdgeOf(numbers);
    }
    SetTexturePatchCount(FetchListCount(chunk, texturePatchWords));
    for (QXTexturePatch& patch : model.channels[0].patches)
        FetchWide(chunk, patch.vertices);
    FetchUVs(chunk, model.channels[0].vertices);

    if (chunk.FindSection(Sections::LegacySmoothingGroups)) {
        // The smaller count keeps the writes inside model.patches when the list is longer. Patches
        // beyond a shorter list keep what they have.
        const int count = std::min(FetchListCount(chunk, 1), model.patches.Count());
        for (int i = 0; i < count; ++i)
            model.patches[i].smoothingGroups = chunk.FetchDword();
    }
    // Replaces the one material given above. No size in bytes stands before this count, so
    // FetchListCount would read the wrong word.
    if (chunk.FindSection(Sections::LegacyMaterials)) {
        const int count = std::min(chunk.FetchCount(), model.patches.Count());
        for (int i = 0; i < count; ++i)
            model.patches[i].material = chunk.FetchObjectId();
    }
}

// Takes only the flags and the control points from a saved state. Patches and edges stay and refer
// to points by number, so the state has to be one of the same model.
QXResult RQXPatchMesh::LoadVertices(QXChunk* chunk)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    if (chunk->FindSection(Sections::Patches)) {
        patchFlags = LoadedFlags(chunk->FetchDword());
    } else if (chunk->FindSection(Sections::LegacyPatches)) {
        patchFlags = LoadedFlags(chunk->FetchDword());
        // In the older layout the material stands between the flags and the iteration count.
        chunk->FetchObjectId();
    } else {
        return ReportObsolete();
    }
    // Passes over the iteration count, so the present one stays.
    chunk->SkipWords(1);
    LoadPoints(*chunk);
    // Vertices and vectors are moved alike and in place, the vectors being stored as points too.
    JxTransformPointArray(model.points.begin(), sinceState.frame, model.points.begin(), model.points.Count(),
                          sizeof(JxVec3));
    PointsMoved();
    return chunk->LoadResult();
}

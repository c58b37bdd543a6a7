/*
 * Writes a mesh into a state chunk, as sections that saveFlags selects. SaveState runs the whole:
 * it continues the base class's chunk, has the other Save methods add their sections and closes
 * the chunk. The values go out in a fixed order without names, so a change of order changes the
 * format. Faces, lines and primitives have a narrow form and a wide one, chosen by comparing
 * counts with FirstWideCount. Vertex values are packed further: ComputeVertexBlockFlags finds what
 * can be left out or written once, and SaveVertices follows its flags.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectState.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/MeshSections.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/mesh/ResizeFilled.h"
#include "mathlib/math/JxStrided.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"

#include <algorithm>
#include <bit>
#include <cmath>

using Sections = MeshSections;
using BlockFlags = QXVertexBlockFlags;

namespace {

// Copies the elements as raw bytes, so Value must be plain data. Five 32-bit values make a block
// of 20 bytes; an empty array still makes a call, with size 0.
template <class Value>
void PutArray(QXChunk& chunk, const JxArray<Value>& array)
{
    chunk.PutBlock(array.Count() * static_cast<int>(sizeof(Value)), array.begin());
}

/// Keeps the low 16 bits of each index.
void PutNarrowed(QXChunk& chunk, const JxArray<std::uint32_t>& indices)
{
    // The low bits are the whole index only below 65536: 5 stays 5, but 65541 would also come out
    // as 5. SaveLines and SavePrimitives therefore come here only in their narrow form.
    JxArray<std::uint16_t> narrow;
    narrow.Resize(indices.Count());
    JxNarrowIndices(narrow.begin(), indices.begin(), indices.Count());
    PutArray(chunk, narrow);
}

void PutCounts(QXChunk& chunk, const QX65KPrimitive& primitive)
{
    chunk.PutDword(static_cast<std::uint32_t>(primitive.type));
    chunk.PutInt(primitive.vertexCount);
    chunk.PutInt(primitive.indexCount);
}

void PutShapeVertices(QXChunk& chunk, const JxArray<QXBlendShapeVertex>& vertices)
{
    chunk.PutInt(vertices.Count());
    for (const QXBlendShapeVertex& vertex : vertices) {
        chunk.PutInt(vertex.vertex);
        chunk.PutVec3(vertex.position);
        chunk.PutVec3(vertex.normal);
    }
}

/// Writes the values of all vertices, or only the first one.
class VertexRunWriter
{
public:
    VertexRunWriter(std::uint32_t* words) : next(words) {}

    void Put(float value) { *next++ = std::bit_cast<std::uint32_t>(value); }
    void Put(std::uint32_t value) { *next++ = value; }
    void Put(const JxVec2& value) { Put(value.x), Put(value.y); }
    void Put(const JxVec3& value) { Put(value.x), Put(value.y), Put(value.z); }

    template <class Record, class Value>
    void PutAll(const JxArray<Record>& records, Value Record::*member, bool onlyFirst = false)
    {
        // With onlyFirst the loop reads records[0] without looking at the count, so records must
        // not be empty then.
        for (int i = 0; i < (onlyFirst ? 1 : records.Count()); ++i)
            Put(records[i].*member);
    }

    std::uint32_t* next;
};

/// Not for values that are not a number: they differ from themselves.
template <class Record, class Value>
bool IsSameForAll(const JxArray<Record>& records, Value Record::*member)
{
    // An empty array counts as the same: all_of is true for it, and records[0] is not read.
    return std::all_of(records.begin(), records.end(),
                       [&](const Record& record) { return record.*member == records[0].*member; });
}

} // namespace

// Without a file, saving also changes the mesh: if vertices are wanted, the history and the
// changes since the last state start anew, so that they count from this state on.
std::unique_ptr<QXChunk> RQXMesh::SaveState(QXSceneFile* file, std::uint32_t saveFlags)
{
    std::unique_ptr<QXChunk> base = QXMesh::SaveState(file, saveFlags);
    if (file == nullptr && (saveFlags & Sections::Any) == 0)
        return base;

    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::Mesh, file);
    const auto wants = [&](std::uint32_t section) { return (saveFlags & section) != 0; };
    // Only in a file can another object tell the positions.
    const std::uint32_t forFiles = file == nullptr ? meshFlags & QXMeshFlags::PositionsNotSaved : 0;
    // Taken off before anything is written, so that the Flags section and the vertex block both go
    // without it and the positions are stored. The bit is put back near the end; a return in
    // between would lose it.
    meshFlags &= ~forFiles;
    if (wants(Sections::Flags)) {
        chunk->BeginSection(Sections::Flags);
        chunk->PutDword(meshFlags);
    }
    // A mesh made of patches skips its groups, faces, lines, vertices and channels. The sections
    // after this block can still be written for it.
    if (!IsMadeOfPatches()) {
        CheckIndices(); // 16 bits would make other vertices of missing ones
        if (wants(Sections::Groups))
            SaveGroups(*chunk);
        if (wants(Sections::Faces) && !faces.IsEmpty())
            SaveFaces(*chunk);
        if (wants(Sections::Lines) && !lines.IsEmpty())
            SaveLines(*chunk);
        if (wants(Sections::Vertices) && !vertices.IsEmpty())
            SaveVertices(*chunk);
        if (wants(Sections::Channels) && !channels.IsEmpty()) {
            SaveChannels(*chunk);
            if (wants(Sections::ChannelData))
                SaveChannelData(*chunk);
        }
    }
    if (wants(Sections::Vertices) && file == nullptr) { // they begin again with each state
        history = VertexHistory();
        sinceState = SinceState();
    }
    if (wants(Sections::Weights) && !weights.IsEmpty())
        SaveWeights(*chunk);
    if (wants(Sections::Progressive) && progressive != nullptr && !progressive->collapseMap.IsEmpty())
        SaveProgressiveData(*chunk);
    if (wants(Sections::Primitives) && (GetMeshFlags() & QXMeshFlags::GroupsBuilt) != 0 &&
        QXGetRenderSettings(GetContext()).saveOptimizedMesh != 0)
        SavePrimitives(*chunk);
    // Unlike weights or progressive data, blend shapes are written even when there are none, as
    // counts of 0.
    if (wants(Sections::BlendShapes))
        SaveBlendShapes(*chunk);
    meshFlags |= forFiles;

    return QXEndState(std::move(chunk), ClassId() == QXClassIds::Mesh);
}

void RQXMesh::SaveGroups(QXChunk& chunk) const
{
    chunk.BeginSection(Sections::Groups);
    chunk.PutInt(groups.Count());
    for (const std::unique_ptr<QXMaterialGroup>& group : groups) {
        chunk.PutObject(group->material);
        chunk.PutInt(0);
    }
}

void RQXMesh::SaveFaces(QXChunk& chunk) const
{
    if (vertices.Count() >= FirstWideCount) {
        chunk.BeginSection(Sections::WideFaces);
        chunk.PutInt(faces.Count());
        PutArray(chunk, faceIndices);
        for (const QXMeshFace& face : faces)
            chunk.PutDword(face.group);
        return;
    }
    chunk.BeginSection(Sections::Faces);
    chunk.PutInt(faces.Count());
    const std::uint32_t* index = faceIndices.begin();
    for (const QXMeshFace& face : faces) {
        // Two words hold a face: corners 5, 7 and 9 in group 2 give 0x00070005 and 0x00020009.
        // index[1] needs no mask, as the shift drops its high bits.
        chunk.PutDword((index[0] & 0xFFFF) | index[1] << 16);
        chunk.PutDword((index[2] & 0xFFFF) | std::uint32_t{face.group} << 16);
        index += 3;
    }
}

void RQXMesh::SaveLines(QXChunk& chunk) const
{
    const bool isWide = vertices.Count() >= FirstWideCount;
    chunk.BeginSection(isWide ? Sections::WideLines : Sections::Lines);
    chunk.PutInt(GetLineCount());
    if (isWide)
        PutArray(chunk, lines);
    else
        PutNarrowed(chunk, lines);
}

// Vertices

std::uint32_t RQXMesh::ComputeVertexBlockFlags()
{
    // Each flag makes SaveVertices drop an array or write just its first value. UVsNotSaved leads
    // to OneUV, so one pair is still written. Without positions the normals go too, and
    // CanRebuildNormals is not even called.
    std::uint32_t flags = 0;
    if (HasMeshFlag(QXMeshFlags::PositionsNotSaved))
        flags |= BlockFlags::NoPositions;
    if (HasMeshFlag(QXMeshFlags::UVsNotSaved) || IsSameForAll(vertices, &QXMeshVertex::uv))
        flags |= BlockFlags::OneUV;
    if (IsSameForAll(colors, &QXVertexColorPair::diffuse))
        flags |= BlockFlags::OneDiffuse;
    if (IsSameForAll(colors, &QXVertexColorPair::specular))
        flags |= BlockFlags::OneSpecular;
    if (HasMeshFlag(QXMeshFlags::PositionsNotSaved) || CanRebuildNormals())
        flags |= BlockFlags::NoNormals;
    return flags;
}

/// Whether all normals are what BuildNormals makes of the faces, as far as one can see.
bool RQXMesh::CanRebuildNormals()
{
    constexpr float tolerance = 0.01f; // half a degree
    BuildFaceNormals();
    JxArray<JxVec3> sums;
    ResizeFilled(sums, vertices.Count(), JxZeroVec3);
    // Three indices make a face, so the index at 7 adds the normal of face 2 to its vertex.
    for (int i = 0; i < faceIndices.Count(); ++i)
        sums[static_cast<int>(faceIndices[i])] += faces[i / 3].normal;
    for (int i = 0; i < vertices.Count(); ++i) {
        // A vertex that no face uses has a sum of zero. If its stored normal has length 1, the
        // distance is 1, far above the tolerance, and all normals are written.
        const JxVec3 rebuilt = sums[i] != JxZeroVec3 ? JxNormalizeVec3(sums[i]) : JxZeroVec3;
        // Negated so that a distance that is not a number fails as well; a plain test for greater
        // would let it pass.
        if (!(JxLengthVec3(vertices[i].normal - rebuilt) <= tolerance))
            return false;
    }
    return true;
}

void RQXMesh::SaveVertices(QXChunk& chunk)
{
    // Position 3, colors 2, normal 3 and texture coordinates 2 make 10 words. The eleventh pays
    // for the length word: 10n + 1 fits into 11n as long as n is at least 1, and SaveState comes
    // here only then.
    constexpr int mostWordsPerVertex = 11;
    const std::uint32_t flags = ComputeVertexBlockFlags();
    const auto has = [&](std::uint32_t flag) { return (flags & flag) != 0; };
    chunk.BeginSection(Sections::Vertices);
    chunk.PutInt(vertices.Count());
    chunk.PutDword(flags);

    // The writer fills this memory directly, so nothing else may be put into the chunk before
    // SkipWords. It starts one word in, which leaves room for the length.
    std::uint32_t* const run = chunk.ReserveWords(mostWordsPerVertex * vertices.Count());
    VertexRunWriter writer(run + 1);
    if (!has(BlockFlags::NoPositions))
        writer.PutAll(vertices, &QXMeshVertex::position);
    writer.PutAll(colors, &QXVertexColorPair::diffuse, has(BlockFlags::OneDiffuse));
    writer.PutAll(colors, &QXVertexColorPair::specular, has(BlockFlags::OneSpecular));
    if (!has(BlockFlags::NoNormals))
        writer.PutAll(vertices, &QXMeshVertex::normal);
    writer.PutAll(vertices, &QXMeshVertex::uv, has(BlockFlags::OneUV));
    // The length counts its own word. Four vertices with positions and texture coordinates, one
    // diffuse color, one specular color and no normals take 1 + 12 + 1 + 1 + 8 = 23 words of the
    // 44 reserved.
    const auto length = static_cast<int>(writer.next - run);
    *run = static_cast<std::uint32_t>(length);
    chunk.SkipWords(length);
    chunk.SyncSize();
}

// Channels

void RQXMesh::SaveChannels(QXChunk& chunk) const
{
    chunk.BeginSection(Sections::Channels);
    chunk.PutInt(channels.Count());
    for (const QXMeshChannel& channel : channels) {
        if (channel.dataType != QXChannelDataType::UV) {
            // These five entries keep the layout of a texture channel: no material, the type in
            // place of the flags, and zeros for both blends and the count. The values follow in
            // SaveChannelData.
            chunk.PutObject(nullptr);
            chunk.PutInt(channel.dataType);
            for (int i = 0; i < 3; ++i)
                chunk.PutInt(0);
            continue;
        }
        chunk.PutObject(channel.material);
        chunk.PutDword(channel.GetFlagWord());
        chunk.PutDword(channel.sourceBlend);
        chunk.PutDword(channel.destBlend);
        chunk.PutInt(channel.data.IsEmpty() ? 0 : vertices.Count());
        for (float value : channel.data)
            chunk.PutFloat(value);
    }
}

void RQXMesh::SaveChannelData(QXChunk& chunk) const
{
    const auto hasFloats = [](const QXMeshChannel& channel) {
        return channel.dataType != QXChannelDataType::UV;
    };
    const auto count = std::count_if(channels.begin(), channels.end(), hasFloats);
    if (count == 0)
        return;
    chunk.BeginSection(Sections::ChannelData);
    chunk.PutInt(static_cast<int>(count));
    for (int i = 0; i < channels.Count(); ++i) {
        const QXMeshChannel& channel = channels[i];
        if (!hasFloats(channel))
            continue;
        // The place in the full list, not among the channels written here: if only channels[1]
        // holds such data, the count is 1 and this number is 1.
        chunk.PutInt(i);
        // A channel without data still fills its place with zeros: 10 vertices with 3 floats each
        // give 30.
        for (int k = 0; k < vertices.Count() * channel.ElementFloats(); ++k)
            chunk.PutFloat(channel.data.IsEmpty() ? 0.0f : channel.data[k]);
    }
}

// The rest

void RQXMesh::SaveWeights(QXChunk& chunk) const
{
    chunk.BeginSection(Sections::Weights);
    chunk.PutInt(weights.Count());
    if (!std::all_of(weights.begin(), weights.end(), [&](float weight) { return weight == weights[0]; }))
        chunk.PutBlock(weights.Count() * static_cast<int>(sizeof(float)), weights.begin());
    chunk.PutFloat(weights[0]);
}

void RQXMesh::SaveProgressiveData(QXChunk& chunk) const
{
    chunk.BeginSection(Sections::Progressive);
    chunk.PutInt(progressive->renderedVertexCount);
    chunk.PutInt(progressive->geomorph);
    chunk.PutInt(progressive->geomorphSteps);
    for (std::uint32_t vertex : progressive->collapseMap)
        chunk.PutDword(vertex);
}

void RQXMesh::SavePrimitives(QXChunk& chunk) const
{
    // Either count can make the section wide, for all groups alike. The narrow form holds just the
    // group's own primitive, the wide one a list of them.
    const bool isWide = std::max(vertices.Count(), faces.Count()) >= FirstWideCount;
    chunk.BeginSection(isWide ? Sections::WidePrimitives : Sections::Primitives);
    chunk.PutInt(groups.Count());
    const JxArray<int> none;
    for (const std::unique_ptr<QXMaterialGroup>& group : groups) {
        // The faces of patches get new numbers when they are loaded.
        const JxArray<int>& faceList = IsMadeOfPatches() ? none : group->faceList;
        if (!isWide) {
            chunk.PutObject(group->material);
            PutNarrowed(chunk, group->vertexList);
            PutArray(chunk, group->indices);
            PutCounts(chunk, *group);
            chunk.PutDword(group->flags);
            PutArray(chunk, faceList);
            PutArray(chunk, group->stripLengths);
            continue;
        }
        chunk.PutInt(0);
        chunk.PutObject(group->material);
        chunk.PutDword(group->flags);
        // The 1 stands for the group itself, which is a primitive too. ForEachPrimitive must call
        // back exactly this many times, or the count does not fit what follows.
        chunk.PutInt(group->subPrimitives.Count() + 1);
        group->ForEachPrimitive([&](const QX65KPrimitive& primitive) {
            chunk.PutInt(0);
            PutArray(chunk, primitive.vertexList);
            PutArray(chunk, primitive.indices);
            PutCounts(chunk, primitive);
            PutArray(chunk, primitive.stripLengths);
        });
        PutArray(chunk, faceList);
    }
}

void RQXMesh::SaveBlendShapes(QXChunk& chunk) const
{
    chunk.BeginSection(Sections::BlendShapes);
    chunk.PutInt(blendShapes.names.Count());
    for (const JxString& name : blendShapes.names)
        chunk.PutText(name.CStr());
    chunk.PutInt(blendShapes.targets.Count());
    for (const QXBlendShapeTarget& target : blendShapes.targets) {
        chunk.PutInt(target.weightIndex);
        chunk.PutFloat(target.peakWeight);
        chunk.PutFloat(target.slopeBelow);
        chunk.PutFloat(target.slopeAbove);
        PutShapeVertices(chunk, target.deltas);
    }
    PutShapeVertices(chunk, blendShapes.baseVertices);
}

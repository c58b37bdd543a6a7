/*
 * Brings vertices and indices of a mesh into the shared buffers of a rasterizer context, and fills
 * only those that are out of date. UpdateBuffers describes the mesh's arrays once through
 * FillDrawVertexData, then goes through the primitives of the material groups and the channels
 * that are passes. Each filled buffer is stamped with a change number, and it is current as long
 * as its stamp equals the number the mesh or channel holds. Counts of draws and fills decide
 * between static and dynamic buffers.
 */
#include "geometry/mesh/QXVertexCopyList.h"
#include "geometry/mesh/RQXMesh.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"

#include <algorithm>
#include <utility>

using Flags = QXMeshFlags;
using ChannelFlags = QXChannelFlags;
using Kind = QXRasterizerObjectKind;

namespace {

/// After so many draws the mesh chooses again between static and dynamic buffers.
constexpr int DrawsPerChoice = 20;

/// Whether a buffer made for one format can hold another: it may have more texture coordinates.
bool Holds(QXVertexFormat made, QXVertexFormat wanted)
{
    // The exclusive or leaves the bits in which the formats differ, and only the texture count
    // may. A buffer made with three sets can take vertices with two, but not the other way round.
    return ((made ^ wanted) & ~QXVertexFormatBits::TextureCountMask) == 0 &&
           QXTextureSetCount(made) >= QXTextureSetCount(wanted);
}

template <class T>
JxStridedData ArrayOf(const T& first, std::size_t stride)
{
    // Nothing is copied: the result points into the caller's array and is good only until that
    // array is resized or freed. The stride is the size of the whole record, so element 3 lies
    // three records after the first.
    return {const_cast<T*>(&first), static_cast<std::uint32_t>(stride)};
}

/// Another one at each call, whatever the mesh: what a rasterizer context still holds under the number of a
/// buffer may be from somebody who had it before.
std::uint32_t NewChangeNumber()
{
    static std::uint32_t last = 0;
    // The first number is 1, and 0 comes up only once the counter has wrapped.
    return ++last;
}

void FillVertexBuffer(QXRasterizerContext& target, int index, const QXDrawVertexDataEx& vertices,
                      QXVertexFormat format, const JxArray<std::uint32_t>& vertexList, int vertexCount,
                      int influenceCount, std::uint32_t change)
{
    QXDrawVertexDataEx buffer;
    buffer.vertexCount = vertexCount;
    if (!target.LockSharedVertexBuffer(index, 0, buffer, 0)) {
        // Nothing is drawn from a buffer without content, and the next draw tries again.
        target.DeleteObject(index, Kind::SharedVertexBuffer);
        return;
    }
    QXVertexCopyList list;
    list.Add(vertices.positions, buffer.positions, sizeof(JxVec3));
    list.Add(vertices.normals, buffer.normals, sizeof(JxVec3));
    list.AddColor(vertices.diffuse, buffer.diffuse);
    list.AddColor(vertices.specular, buffer.specular);
    list.Add(vertices.textureSet0, buffer.textureSet0, QXTextureSetBytes(format, 0));
    // One weight fewer than there are influences is stored, since the last is what the others
    // leave of 1. Three influences take two floats, and the maximum keeps a mesh without
    // influences from a negative size.
    list.Add(vertices.weights, buffer.weights, std::max(influenceCount - 1, 0) * sizeof(float));
    list.Add(vertices.boneIndexes, buffer.boneIndexes, sizeof(std::uint32_t));
    // Set 0 has a field of its own, so further set i is texture set i + 1 in the format.
    for (int i = 0; i < QXDrawVertexDataEx::FurtherSetCount; ++i)
        list.Add(vertices.furtherSets[i], buffer.furtherSets[i], QXTextureSetBytes(format, i + 1));
    list.Run(vertexList, vertexCount,
             target.GetDriver()->HasCapability(QXRasterizerCapabilityFlags::RedInLowByte));
    target.UnlockSharedVertexBuffer(index);
    // Stamped only after the content is in, so that a buffer that couldn't be locked never passes
    // for current.
    target.SharedVertexBufferDescAt(index)->contentChange = change;
}

} // namespace

QXDrawVertexDataEx RQXMesh::FillDrawVertexData() const
{
    // Morphed vertices are used only if there are enough for the whole mesh, as the strided arrays
    // run over all of vertexCount.
    const bool isMorphed = progressive != nullptr && progressive->geomorph &&
                           progressive->morphedVertices.Count() >= vertices.Count();
    // The first elements are taken directly here and below, so vertices and colors mustn't be
    // empty.
    const QXMeshVertex& vertex = isMorphed ? progressive->morphedVertices[0] : vertices[0];
    QXDrawVertexDataEx data;
    data.vertexCount = vertices.Count();
    data.positions = ArrayOf(vertex.position, sizeof(QXMeshVertex));
    data.normals = ArrayOf(vertex.normal, sizeof(QXMeshVertex));
    data.textureSet0 = ArrayOf(vertex.uv, sizeof(QXMeshVertex));
    data.diffuse = ArrayOf(colors[0].diffuse, sizeof(QXVertexColorPair));
    data.specular = ArrayOf(colors[0].specular, sizeof(QXVertexColorPair));
    // The bone indexes follow the stored weights in the record. With three influences, words 0 and
    // 1 are weights and word 2 holds the indexes; with one, word 0 holds the indexes and no weight
    // is copied.
    if (influenceCount > 0) {
        data.weights = ArrayOf(blendRecords[0].words[0], sizeof(QXVertexBlendRecord));
        data.boneIndexes = ArrayOf(blendRecords[0].words[influenceCount - 1], sizeof(QXVertexBlendRecord));
    }

    JxStridedData* nextSet = data.furtherSets;
    if (HasTangentSets()) {
        // Vertices without faces have none.
        if (!tangents.IsEmpty()) {
            nextSet[0] = ArrayOf(tangents[0], sizeof(JxVec3));
            nextSet[1] = ArrayOf(binormals[0], sizeof(JxVec3));
        }
        // Both places are taken even if there are no tangents, otherwise the stage channels would
        // slip into the wrong texture sets.
        nextSet += 2;
    }
    // Channels without coordinates of their own take those of the mesh. Together with the tangent
    // sets they have to fit into furtherSets.
    for (const int index : stageChannels) {
        const QXMeshChannel& channel = channels[index];
        *nextSet++ = channel.data.IsEmpty()
                         ? data.textureSet0
                         : ArrayOf(channel.data[0], channel.ElementFloats() * sizeof(float));
    }
    return data;
}

void RQXMesh::UpdateBuffers(QXRasterizerContext& target)
{
    if (drawCount > DrawsPerChoice) {
        // Dynamic if more than half of the draws had to fill something. After 21 draws, 11 with a
        // fill give 22 > 21 and choose dynamic, 10 choose static. Buffers of the other kind are
        // then replaced, as NeedsVertices and UpdateIndexBuffer compare the kind.
        SwitchMeshFlag(Flags::DynamicBuffers, 2 * fillCount > drawCount);
        fillCount = drawCount = 0;
    }

    const QXDrawVertexDataEx data = FillDrawVertexData();
    // The exchange has to stand first: behind a true UVsChanged it would be skipped, and the stale
    // mark would cause another fill at the next draw.
    if (std::exchange(areVerticesStale, false) || HasMeshFlag(Flags::UVsChanged))
        vertexChange = NewChangeNumber();
    // Indices have their own number, so that moving vertices doesn't fill the index buffers again.
    if (HasMeshFlag(Flags::IndexListsChanged))
        indexChange = NewChangeNumber();
    bool filled = false;
    for (const std::unique_ptr<QXMaterialGroup>& group : groups) {
        if (group->vertexCount == 0 || group->indexCount == 0)
            continue;
        group->ForEachPrimitive([&](const QX65KPrimitive& primitive) {
            // The number is compared for each buffer, so one that was just made gets filled even
            // if the mesh hasn't changed.
            if (NeedsVertices(target, primitive.vertexBuffer, vertexFormat, primitive.vertexCount,
                              vertexChange)) {
                FillVertexBuffer(target, primitive.vertexBuffer, data, vertexFormat, primitive.vertexList,
                                 primitive.vertexCount, influenceCount, vertexChange);
                filled = true;
            }
            UpdateIndexBuffer(target, primitive);
        });
    }
    for (QXMeshChannel& channel : channels) {
        if (channel.IsPass() && UpdateChannelBuffers(target, channel, data))
            filled = true;
    }
    // Counts once per draw however many buffers were filled, so that it can be compared with
    // drawCount. Index buffers don't count.
    fillCount += filled ? 1 : 0;
    ++drawCount;
    lastTarget = &target;
}

/// Sees to a buffer with room for the vertices. True when it doesn't have them as they are since the change.
bool RQXMesh::NeedsVertices(QXRasterizerContext& target, int index, QXVertexFormat format, int vertexCount,
                            std::uint32_t change) const
{
    const bool isDynamic = HasMeshFlag(Flags::DynamicBuffers);
    const QXSharedVBDesc* const present = target.SharedVertexBufferDescAt(index);
    // A larger buffer is kept, so a mesh that loses vertices doesn't need a new one.
    if (present != nullptr && present->vertexCount >= vertexCount && Holds(present->format, format) &&
        ((present->flags & QXRasterizerObjectFlags::Dynamic) != 0) == isDynamic)
        return present->contentChange != change;
    QXSharedVBDesc wanted;
    wanted.flags = QXRasterizerObjectFlags::Exists | QXRasterizerObjectFlags::Buffer |
                   (isDynamic ? +QXRasterizerObjectFlags::Dynamic : 0u);
    wanted.format = format;
    wanted.vertexSize = QXComputeVertexSize(format);
    wanted.vertexCount = vertexCount;
    target.MakeObject(index, Kind::SharedVertexBuffer, &wanted);
    // A new buffer is empty, whatever its number.
    return true;
}

void RQXMesh::UpdateIndexBuffer(QXRasterizerContext& target, const QX65KPrimitive& primitive) const
{
    const bool isDynamic = HasMeshFlag(Flags::DynamicBuffers);
    const QXSharedIBDesc* const present = target.SharedIndexBufferDescAt(primitive.indexBuffer);
    // As with vertices, a buffer for 300 indices is kept when only 240 are needed.
    const bool fits = present != nullptr && present->indexCount >= primitive.indexCount &&
                      ((present->flags & QXRasterizerObjectFlags::Dynamic) != 0) == isDynamic;
    if (fits && present->contentChange == indexChange)
        return;
    if (!fits) {
        QXSharedIBDesc wanted;
        wanted.flags = QXRasterizerObjectFlags::Exists | QXRasterizerObjectFlags::Buffer |
                       (isDynamic ? +QXRasterizerObjectFlags::Dynamic : 0u);
        wanted.indexCount = primitive.indexCount;
        target.MakeObject(primitive.indexBuffer, Kind::SharedIndexBuffer, &wanted);
    }
    std::uint16_t* const buffer =
        target.LockSharedIndexBuffer(primitive.indexBuffer, 0, primitive.indexCount, 0);
    if (buffer == nullptr) {
        // Without the buffer, the next call finds nothing that fits and tries again.
        target.DeleteObject(primitive.indexBuffer, Kind::SharedIndexBuffer);
        return;
    }
    // A primitive without its own list uses the mesh's face indices from the start. They are
    // narrowed to 16 bits, so they must lie below 65536.
    if (primitive.indices.IsEmpty())
        JxNarrowIndices(buffer, faceIndices.begin(), primitive.indexCount);
    else
        std::copy_n(primitive.indices.begin(), primitive.indexCount, buffer);
    target.UnlockSharedIndexBuffer(primitive.indexBuffer);
    target.SharedIndexBufferDescAt(primitive.indexBuffer)->contentChange = indexChange;
}

/// True when any buffer was filled.
bool RQXMesh::UpdateChannelBuffers(QXRasterizerContext& target, QXMeshChannel& channel,
                                   const QXDrawVertexDataEx& vertices) const
{
    // A channel can draw with the buffers of the groups if it has no faces of its own, or if its
    // faces are listed by group.
    const bool drawsGroups = channel.CanDrawGroups() && (!channel.HasFlags(ChannelFlags::OwnFaces) ||
                                                         channel.HasFlags(ChannelFlags::ListedGroups));
    channel.drawsGroups = drawsGroups;
    if (drawsGroups) {
        // The channel's own vertex buffers aren't needed then and are given back. Clearing
        // isBufferCurrent makes sure they are filled anew if the channel needs them again.
        channel.ForEachList([&](const QXChannelIndexList& list) {
            if (target.SharedVertexBufferDescAt(list.vertexBuffer) != nullptr)
                target.DeleteObject(list.vertexBuffer, Kind::SharedVertexBuffer);
        });
        channel.isBufferCurrent = false;
        return false;
    }

    const bool hasColors =
        (channel.vertexFormat & (QXVertexFormatBits::Diffuse | QXVertexFormatBits::Specular)) != 0;
    const bool hasNormals = (channel.vertexFormat & QXVertexFormatBits::Normal) != 0;
    // Only changes that reach this channel's format count: new colors don't matter to a format
    // without them, and the mesh's coordinates matter only if the channel has none of its own.
    const bool isStale = !channel.isBufferCurrent || HasMeshFlag(Flags::PositionsChanged) ||
                         (hasColors && HasMeshFlag(Flags::ColorsChanged)) ||
                         (hasNormals && HasMeshFlag(Flags::NormalsChanged)) ||
                         (channel.data.IsEmpty() && HasMeshFlag(Flags::UVsChanged));
    if (isStale)
        channel.bufferChange = NewChangeNumber();

    QXDrawVertexDataEx data = vertices;
    // A channel's pass takes its coordinates from set 0 alone, so the tangents and stage channels
    // of the mesh are left out.
    std::fill(std::begin(data.furtherSets), std::end(data.furtherSets), JxStridedData());
    // Only diffuse is replaced; specular still comes from the mesh.
    if (!channel.colors.IsEmpty())
        data.diffuse = ArrayOf(channel.colors[0], sizeof(std::uint32_t));
    if (!channel.data.IsEmpty())
        data.textureSet0 = ArrayOf(channel.data[0], channel.ElementFloats() * sizeof(float));
    bool filled = false;
    channel.ForEachList([&](const QXChannelIndexList& list) {
        if (list.vertexCount == 0)
            return;
        if (!NeedsVertices(target, list.vertexBuffer, channel.vertexFormat, list.vertexCount,
                           channel.bufferChange))
            return;
        FillVertexBuffer(target, list.vertexBuffer, data, channel.vertexFormat, list.vertexTable,
                         list.vertexCount, influenceCount, channel.bufferChange);
        filled = true;
    });
    // Holds even if a lock failed: that buffer was deleted, and NeedsVertices asks for it again at
    // the next draw.
    channel.isBufferCurrent = true;
    return filled;
}

/*
 * Manages the extra layers of a mesh: their materials and shaders, blend factors, flags,
 * per-vertex data and the triangles they draw. Channels are addressed by their place in one list.
 * Adding runs from AddChannel through AddChannelEx to AppendChannel, which lets SetChannelDataType
 * size the arrays before base UVs go into them. A channel takes its triangles from the whole mesh,
 * from listed material groups or from a list of its own, and the flags ListedGroups and OwnFaces
 * tell these cases apart. Adding and removing also raise partsStamp, besides calling Touch.
 */
#include "Sources/QXEngineContext.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXShaderData.h"
#include "geometry/mesh/QXMeshChannel.h"
#include "geometry/mesh/RQXMesh.h"

#include <algorithm>

using Flags = QXChannelFlags;

namespace {

// True when each index lies in 0 to end - 1 and none comes twice; an empty list passes.
// SetChannelGroups relies on this when it takes a list as long as the material count for all
// materials: with 3 materials {2, 0, 1} passes, while {0, 0, 1} fails at the second 0.
bool AreDistinctIndexes(const int* indexes, int count, int end)
{
    JxBitSet seen;
    for (int i = 0; i < count; ++i) {
        // The range is tested first, since a negative index cast to unsigned would ask for a huge
        // bit number.
        if (indexes[i] < 0 || indexes[i] >= end || seen.TestBit(static_cast<std::uint32_t>(indexes[i])))
            return false;
        seen.SetBit(static_cast<std::uint32_t>(indexes[i]));
    }
    return true;
}

} // namespace

int RQXMesh::AddChannel(QXMaterial* material, bool copyBaseUVs)
{
    return AddChannelEx(material, copyBaseUVs, QXChannelDataType::UV);
}

int RQXMesh::AddChannelEx(QXMaterial* material, bool copyBaseUVs, int dataType)
{
    if (dataType < QXChannelDataType::UV || dataType > QXChannelDataType::Float4)
        return -1;
    // A UV channel is shared by material: a second request returns the index of the first and
    // copies no UVs. Without a material the search has given -1, so this one return also reports
    // the failure. The other data types skip this and get a new channel each time, with or without
    // a material.
    if (dataType == QXChannelDataType::UV) {
        const int existing = RQXMesh::FindChannelOfMaterial(material);
        if (material == nullptr || existing >= 0)
            return existing;
    }
    return AppendChannel(material, dataType, copyBaseUVs);
}

int RQXMesh::AppendChannel(QXMaterial* material, int dataType, bool copyBaseUVs)
{
    Touch();
    ++partsStamp;
    const int index = channels.Count();
    channels.PushBack(QXMeshChannel(GetContext(), material));
    // Forced, because the new channel may already have this type, and the call would then return
    // before the arrays are sized for the vertices.
    RQXMesh::SetChannelDataType(index, dataType, true);
    if (copyBaseUVs) {
        QXMeshChannel& channel = channels[index];
        for (int vertex = 0; vertex < vertices.Count(); ++vertex) {
            float* const element = channel.ElementAt(vertex);
            // Elements lie packed one after another, so v is written only if there is a second
            // float; with one float per vertex it would land in the element of the next vertex.
            element[0] = vertices[vertex].uv.x;
            if (channel.ElementFloats() > 1)
                element[1] = vertices[vertex].uv.y;
        }
    }
    return index;
}

template <class Condition>
void RQXMesh::RemoveChannelsIf(Condition condition)
{
    // Goes from the end, so that a removal doesn't move channels that are still to be tested. A
    // mesh without a match isn't touched.
    for (int i = channels.Count() - 1; i >= 0; --i)
        if (condition(channels[i])) {
            channels.RemoveAt(i);
            Touch();
            ++partsStamp;
        }
}

void RQXMesh::RemoveAllChannels()
{
    RemoveChannelsIf([](const QXMeshChannel&) { return true; });
}

void RQXMesh::RemoveChannel(int index)
{
    // Null means that nothing was removed, so the mesh doesn't count as changed.
    if (channels.RemoveAt(index) == nullptr)
        return;
    Touch();
    ++partsStamp;
}

// Passing null removes the channels that have no shader data.
void RQXMesh::RemoveChannelsUsing(const QXShaderData* shaderData)
{
    RemoveChannelsIf([&](const QXMeshChannel& channel) { return channel.shaderData == shaderData; });
}

// Removes all channels with this material, not just the first. Null matches here, unlike in
// FindChannelOfMaterial, and removes the channels without a material.
void RQXMesh::RemoveChannelOfMaterial(const QXMaterial* material)
{
    RemoveChannelsIf([&](const QXMeshChannel& channel) { return channel.material == material; });
}

void RQXMesh::RemoveDyingChannels()
{
    RemoveChannelsIf([](const QXMeshChannel& channel) {
        return channel.material != nullptr && channel.material->IsMarkedForDeletion();
    });
}

int RQXMesh::FindChannelOfMaterial(const QXMaterial* material) const
{
    if (material != nullptr)
        for (int i = 0; i < channels.Count(); ++i)
            if (channels[i].material == material)
                return i;
    return -1;
}

// Both must match, and null is a value like others: a null material finds a channel that has none.
int RQXMesh::FindChannelByShader(const QXMaterial* material, const QXShaderData* shaderData) const
{
    for (int i = 0; i < channels.Count(); ++i)
        if (channels[i].material == material && channels[i].shaderData == shaderData)
            return i;
    return -1;
}

QXShaderData* RQXMesh::GetChannelShaderData(int index) const
{
    const QXMeshChannel* const channel = ChannelAt(index);
    return channel != nullptr ? channel->shaderData : nullptr;
}

void RQXMesh::SetChannelShader(int index, int technique, QXShaderData* shaderData)
{
    if (QXMeshChannel* const channel = ChannelAt(index)) {
        channel->technique = technique;
        channel->shaderData = shaderData;
    }
}

// Flags and states

void RQXMesh::ActivateChannel(int index, bool on)
{
    // The range test guards the direct access below: IsChannelActive gives false for a bad index,
    // which alone would let a request to switch it on through. A channel already in the wanted
    // state causes no Touch.
    if (index < 0 || index >= channels.Count() || RQXMesh::IsChannelActive(index) == on)
        return;
    channels[index].SwitchFlag(Flags::Active, on);
    Touch();
}

bool RQXMesh::IsChannelActive(int index) const
{
    const QXMeshChannel* const channel = ChannelAt(index);
    return channel != nullptr && channel->HasFlags(Flags::Active);
}

void RQXMesh::ActivateAllChannels(bool on)
{
    for (QXMeshChannel& channel : channels)
        channel.SwitchFlag(Flags::Active, on);
    Touch();
}

// The flag is stored the other way round, so a channel without NotLit is lit.
void RQXMesh::SetChannelLit(int index, bool lit)
{
    if (QXMeshChannel* const channel = ChannelAt(index)) {
        channel->SwitchFlag(Flags::NotLit, !lit);
        Touch();
    }
}

bool RQXMesh::IsChannelLit(int index) const
{
    const QXMeshChannel* const channel = ChannelAt(index);
    return channel != nullptr && !channel->HasFlags(Flags::NotLit);
}

std::uint32_t RQXMesh::GetChannelFlags(int index) const
{
    const QXMeshChannel* const channel = ChannelAt(index);
    return channel != nullptr ? channel->GetFlagWord() : 0;
}

void RQXMesh::SetChannelFlags(int index, std::uint32_t flags)
{
    QXMeshChannel* const channel = ChannelAt(index);
    if (channel == nullptr)
        return;
    constexpr std::uint32_t partial = Flags::OwnFaces | Flags::ListedGroups;
    // Must be worked out before the new flag word replaces the old one. It holds when the channel
    // had OwnFaces or ListedGroups and the new flags have neither, so that it goes back to the
    // faces of the whole mesh.
    const bool becomesWhole = (channel->flags & partial) != 0 && (flags & partial) == 0;
    channel->SetFlagWord(flags);
    channel->FitData(vertices.Count());
    channel->FitColors(vertices.Count());
    Touch();
    if (becomesWhole) {
        channel->materials.Free();
        UpdateChannelTriangles(*channel);
    }
    // A channel that can't draw from the buffers of the materials gets their faces as its own.
    if (channel->HasFlags(Flags::ListedGroups) && !channel->CanDrawGroups() &&
        !channel->materials.IsEmpty()) {
        // A copy is needed, because SetChannelGroups frees the channel's own list before it reads
        // the one passed in.
        const JxArray<int> materials = channel->materials;
        RQXMesh::SetChannelGroups(index, materials.begin(), materials.Count());
    }
}

QXMaterial* RQXMesh::GetChannelMaterial(int index) const
{
    const QXMeshChannel* const channel = ChannelAt(index);
    return channel != nullptr ? channel->material : nullptr;
}

void RQXMesh::SetChannelMaterial(int index, QXMaterial* material)
{
    QXMeshChannel* const channel = ChannelAt(index);
    if (channel == nullptr || channel->dataType != QXChannelDataType::UV)
        return;
    channel->material = material;
    Touch();
}

// A missing channel gives Zero too, so the result alone doesn't tell whether the channel exists.
std::uint32_t RQXMesh::GetChannelSourceBlend(int index) const
{
    const QXMeshChannel* const channel = ChannelAt(index);
    return channel != nullptr ? channel->sourceBlend : +QXBlendFactor::Zero;
}

std::uint32_t RQXMesh::GetChannelDestBlend(int index) const
{
    const QXMeshChannel* const channel = ChannelAt(index);
    return channel != nullptr ? channel->destBlend : +QXBlendFactor::Zero;
}

void RQXMesh::SetChannelSourceBlend(int index, std::uint32_t factor)
{
    if (QXMeshChannel* const channel = ChannelAt(index)) {
        channel->sourceBlend = factor;
        Touch();
    }
}

void RQXMesh::SetChannelDestBlend(int index, std::uint32_t factor)
{
    if (QXMeshChannel* const channel = ChannelAt(index)) {
        channel->destBlend = factor;
        Touch();
    }
}

// Data

int RQXMesh::GetChannelDataType(int index) const
{
    const QXMeshChannel* const channel = ChannelAt(index);
    return channel != nullptr ? channel->dataType : 0;
}

// Drops the present values and colors of the channel, so they must be set again afterwards. The
// same type does nothing unless forced. Types other than UV become unlit, lose BaseUVs and get
// Zero as their destination factor.
void RQXMesh::SetChannelDataType(int index, int dataType, bool force)
{
    QXMeshChannel* const channel = ChannelAt(index);
    if (channel == nullptr || dataType < QXChannelDataType::UV || dataType > QXChannelDataType::Float4 ||
        (dataType == channel->dataType && !force))
        return;
    channel->dataType = dataType;
    if (dataType != QXChannelDataType::UV) {
        channel->ChangeFlags(Flags::NotLit, Flags::BaseUVs);
        channel->destBlend = QXBlendFactor::Zero;
    }
    channel->data.Free();
    channel->colors.Free();
    channel->FitData(vertices.Count());
    channel->FitColors(vertices.Count());
    DrawAllFaces(*channel, false);
}

// `values` must hold as many floats as an element of the channel has. A bad index or a channel
// without data is ignored.
void RQXMesh::SetChannelVertexData(int vertex, int channel, const float* values)
{
    QXMeshChannel* const found = ChannelAt(channel);
    if (found != nullptr && !found->data.IsEmpty() && vertex >= 0 && vertex < vertices.Count())
        std::copy_n(values, found->ElementFloats(), found->ElementAt(vertex));
}

// On a bad index or without data `values` stays as it was, so the caller should fill it beforehand
// if that matters.
void RQXMesh::GetChannelVertexData(int vertex, int channel, float* values) const
{
    const QXMeshChannel* const found = ChannelAt(channel);
    if (found != nullptr && !found->data.IsEmpty() && vertex >= 0 && vertex < vertices.Count())
        std::copy_n(found->ElementAt(vertex), found->ElementFloats(), values);
}

// Triangles

/// Those of the present level, which are found before the next drawing.
void RQXMesh::DrawAllFaces(QXMeshChannel& channel, bool force)
{
    channel.BuildIndexLists(faceIndices.begin(), faceIndices.Count(), vertices.Count(), force);
    if (progressive != nullptr)
        RemoveObjectFlags(QXObjectFlags::UpToDate);
}

void RQXMesh::UpdateChannelTriangles(QXMeshChannel& channel)
{
    if (channel.HasOwnTriangles())
        return;
    if (faces.IsEmpty()) {
        channel.ChangeFlags(0, Flags::OwnFaces);
        return channel.ClearIndexLists();
    }
    if (!channel.HasFlags(Flags::ListedGroups) || channel.materials.IsEmpty()) {
        DrawAllFaces(channel, false);
        return;
    }
    // No index list is built for listed groups, since Draw uses their own buffers. vertexCount
    // holds the sum of their index counts here: materials 0 and 2 name groups[1] and groups[3],
    // and with 30 and 12 indices give 42.
    channel.ClearIndexLists();
    for (int material : channel.materials)
        channel.indexList.vertexCount += groups[material + 1]->indexCount;
}

bool RQXMesh::SetChannelFaces(int index, int indexCount, const std::uint32_t* indices)
{
    QXMeshChannel* const channel = ChannelAt(index);
    if (channel == nullptr)
        return false;
    Touch();
    channel->materials.Free();
    channel->ChangeFlags(0, Flags::ListedGroups);
    if (indexCount == 0 && !channel->HasFlags(Flags::OwnFaces))
        return false;
    // No indices, or as many as the mesh has, stand for the whole mesh; the entries aren't
    // compared.
    const bool isWhole = indexCount == 0 || indexCount == faceIndices.Count();
    if (isWhole && vertices.Count() <= QXMeshChannel::MaxSharedVertices &&
        faces.Count() < QXMeshChannel::MaxSharedVertices) {
        // An empty list with a vertex count means the faces of the mesh as they are:
        // QXMeshChannel::Draw then takes the index array of the mesh. This saves a copy, but works
        // only below the limits tested above.
        channel->ClearIndexLists();
        channel->indexList.vertexCount = vertices.Count();
        if (progressive != nullptr)
            RemoveObjectFlags(QXObjectFlags::UpToDate);
    } else if (indexCount == 0 || indices == nullptr) {
        channel->ChangeFlags(0, Flags::OwnFaces);
        DrawAllFaces(*channel, true);
    } else {
        channel->SetFaces(indices, indexCount, vertices.Count());
    }
    return true;
}

bool RQXMesh::SetChannelGroups(int index, const int* materials, int count)
{
    QXMeshChannel* const channel = ChannelAt(index);
    const int materialCount = RQXMesh::GetMaterialCount();
    if (channel == nullptr || !AreDistinctIndexes(materials, count, materialCount))
        return false;
    Touch();
    channel->materials.Free();
    channel->ChangeFlags(0, Flags::OwnFaces | Flags::ListedGroups);
    // Since the indexes are distinct, an equal count means every material, and with both flags
    // cleared the channel takes the whole mesh.
    if (count != 0 && count == materialCount) {
        UpdateChannelTriangles(*channel);
    } else if (count != 0 && channel->CanDrawGroups()) {
        channel->ChangeFlags(Flags::ListedGroups, 0);
        channel->materials.Reserve(count);
        for (int i = 0; i < count; ++i)
            channel->materials.PushBack(materials[i]);
        UpdateChannelTriangles(*channel);
    } else {
        // Also reached with an empty list, which gives the channel no triangles. Bits stand for
        // group numbers, one above the material index: materials {0, 2} set bits 1 and 3. A face 5
        // in group 3 then adds the indices at 15, 16 and 17.
        JxBitSet listedGroups;
        for (int i = 0; i < count; ++i)
            listedGroups.SetBit(static_cast<std::uint32_t>(materials[i] + 1));
        JxArray<std::uint32_t> triangles;
        for (int face = 0; face < faces.Count(); ++face)
            if (listedGroups.TestBit(faces[face].group))
                for (int corner = 0; corner < 3; ++corner)
                    triangles.PushBack(faceIndices[3 * face + corner]);
        channel->SetFaces(triangles.begin(), triangles.Count(), vertices.Count());
    }
    return true;
}

#include "geometry/mesh/QXMeshChannel.h"

#include "Sources/QXEngineContext.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXShaderData.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/mesh/ResizeFilled.h"
#include "geometry/mesh/VertexNumbering.h"
#include "render/QXShaderManager.h"
#include "render/rasterizer/QXRasterizerObjects.h"

#include <algorithm>

using Flags = QXChannelFlags;

namespace {

// Up to these numbers a channel is drawn with the vertices and face indexes of the mesh.
constexpr int MaxSharedVertices = 65534;
constexpr int MaxSharedIndices = 196601;

/// A list that counts more vertices than this takes no further triangle.
constexpr int MaxListVertices = 65529;

bool AreDistinctIndexes(const int* indexes, int count, int end)
{
    JxBitSet seen;
    for (int i = 0; i < count; ++i) {
        if (indexes[i] < 0 || indexes[i] >= end || seen.TestBit(static_cast<std::uint32_t>(indexes[i])))
            return false;
        seen.SetBit(static_cast<std::uint32_t>(indexes[i]));
    }
    return true;
}

} // namespace

// QXMeshChannel

QXChannelIndexList::QXChannelIndexList(const QXEngineContext* context)
    : vertexBuffer(context, QXRasterizerObjectKind::SharedVertexBuffer)
{}

QXMeshChannel::QXMeshChannel(const QXEngineContext* context, QXMaterial* material)
    : material(material), indexList(context), context(context)
{}

float* QXMeshChannel::ElementAt(int vertex)
{
    return data.IsEmpty() ? nullptr : data.begin() + std::ptrdiff_t{vertex} * ElementFloats();
}

const float* QXMeshChannel::ElementAt(int vertex) const
{
    return const_cast<QXMeshChannel*>(this)->ElementAt(vertex);
}

void QXMeshChannel::FitData(int meshVertexCount)
{
    const bool needed = !HasFlags(Flags::BaseUVs) && meshVertexCount > 0;
    // Readers of texture coordinates take two floats, also from the last single one.
    const int spare = dataType == QXChannelDataType::Float1 ? 1 : 0;
    ResizeFilled(data, needed ? meshVertexCount * ElementFloats() + spare : 0, 0.0f);
}

void QXMeshChannel::FitColors(int meshVertexCount)
{
    ResizeFilled(colors, HasFlags(Flags::OwnColors) ? meshVertexCount : 0, ~std::uint32_t{0});
}

bool QXMeshChannel::CanDrawGroups() const
{
    return HasFlags(Flags::MayDrawGroups | Flags::BaseUVs) && !HasFlags(Flags::OwnColors);
}

bool QXMeshChannel::HasOwnTriangles() const
{
    // Flags from a file or a caller may speak of triangles that the channel doesn't have.
    const bool drawsMeshFaces = indexList.indices.IsEmpty() && indexList.vertexCount != 0;
    return HasFlags(Flags::OwnFaces) && !drawsMeshFaces;
}

void QXMeshChannel::ClearIndexLists()
{
    extraIndexLists.Free();
    indexList.indices.Free();
    indexList.vertexTable.Free();
    indexList.vertexCount = 0;
}

void QXMeshChannel::BuildIndexLists(const std::uint32_t* triangles, int indexCount, int meshVertexCount,
                                    bool force)
{
    ClearIndexLists();
    if (!force && indexCount <= MaxSharedIndices && meshVertexCount <= MaxSharedVertices) {
        indexList.vertexCount = meshVertexCount;
        return;
    }
    VertexNumbering numbering(meshVertexCount);
    QXChannelIndexList* list = &indexList;
    list->indices.Reserve(std::min(indexCount, MaxSharedIndices + 1));
    for (const std::uint32_t* triangle = triangles; triangle != triangles + indexCount / 3 * 3;
         triangle += 3) {
        if (std::max({triangle[0], triangle[1], triangle[2]}) >= static_cast<std::uint32_t>(meshVertexCount))
            continue;
        if (list->vertexTable.Count() > MaxListVertices || list->indices.Count() > MaxSharedIndices) {
            list->vertexCount = list->vertexTable.Count();
            extraIndexLists.PushBack(QXChannelIndexList(context));
            list = &extraIndexLists.Back();
            numbering.Restart();
        }
        for (int corner = 0; corner < 3; ++corner)
            list->indices.PushBack(
                static_cast<std::uint16_t>(numbering.PlaceOf(triangle[corner], list->vertexTable)));
    }
    list->vertexCount = list->vertexTable.Count();
}

void QXMeshChannel::SetOwnTriangles(const std::uint32_t* triangles, int indexCount, int meshVertexCount)
{
    ChangeFlags(Flags::OwnFaces, Flags::BufferCurrent);
    BuildIndexLists(triangles, indexCount, meshVertexCount, true);
}

void QXMeshChannel::CollectVertexIndices(JxArray<std::uint32_t>& out) const
{
    ForEachList([&](const QXChannelIndexList& list) {
        for (std::uint16_t place : list.indices)
            out.PushBack(list.vertexTable[place]);
    });
}

QXResolvedMaterial QXMeshChannel::GetShaderBinding() const
{
    QXShaderData* const materialData = material != nullptr ? material->GetShaderData(true) : nullptr;
    if (materialData != nullptr && technique != QXShaderData::NoTechnique)
        return {material, material, materialData, technique};
    if (shaderData != nullptr) {
        QXShader* const shader = shaderData->shader;
        if (shader != nullptr)
            shader->RefreshParameters(shaderData->scratch, shaderData->parameters);
        return {material, material, shaderData, shader ? shaderData->technique : QXShaderData::NoTechnique};
    }
    return {material, material, nullptr, materialData ? materialData->technique : QXShaderData::NoTechnique};
}

// Channels of a mesh

int RQXMesh::AddChannel(QXMaterial* material, bool copyBaseUVs)
{
    return AddChannelEx(material, copyBaseUVs, QXChannelDataType::UV);
}

int RQXMesh::AddChannelEx(QXMaterial* material, bool copyBaseUVs, int dataType)
{
    if (dataType < QXChannelDataType::UV || dataType > QXChannelDataType::Float4)
        return -1;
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
    const int index = channels.Count();
    channels.PushBack(QXMeshChannel(GetContext(), material));
    RQXMesh::SetChannelDataType(index, dataType, true);
    if (copyBaseUVs) {
        QXMeshChannel& channel = channels[index];
        for (int vertex = 0; vertex < vertices.Count(); ++vertex) {
            float* const element = channel.ElementAt(vertex);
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
    for (int i = channels.Count() - 1; i >= 0; --i)
        if (condition(channels[i])) {
            channels.RemoveAt(i);
            Touch();
        }
}

void RQXMesh::RemoveAllChannels()
{
    RemoveChannelsIf([](const QXMeshChannel&) { return true; });
}

void RQXMesh::RemoveChannel(int index)
{
    if (channels.RemoveAt(index) != nullptr)
        Touch();
}

void RQXMesh::RemoveChannelsUsing(const QXShaderData* shaderData)
{
    RemoveChannelsIf([&](const QXMeshChannel& channel) { return channel.shaderData == shaderData; });
}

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
    return channel != nullptr ? channel->flags : 0;
}

void RQXMesh::SetChannelFlags(int index, std::uint32_t flags)
{
    QXMeshChannel* const channel = ChannelAt(index);
    if (channel == nullptr)
        return;
    constexpr std::uint32_t partial = Flags::OwnFaces | Flags::ListedGroups;
    const bool becomesWhole = (channel->flags & partial) != 0 && (flags & partial) == 0;
    channel->flags = flags;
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
    channel->ChangeFlags(0, Flags::BufferCurrent);
    channel->data.Free();
    channel->colors.Free();
    channel->FitData(vertices.Count());
    channel->FitColors(vertices.Count());
    channel->BuildIndexLists(faceIndices.begin(), faceIndices.Count(), vertices.Count(), false);
}

void RQXMesh::SetChannelVertexData(int vertex, int channel, const float* values)
{
    QXMeshChannel* const found = ChannelAt(channel);
    if (found != nullptr && !found->data.IsEmpty() && vertex >= 0 && vertex < vertices.Count())
        std::copy_n(values, found->ElementFloats(), found->ElementAt(vertex));
}

void RQXMesh::GetChannelVertexData(int vertex, int channel, float* values) const
{
    const QXMeshChannel* const found = ChannelAt(channel);
    if (found != nullptr && !found->data.IsEmpty() && vertex >= 0 && vertex < vertices.Count())
        std::copy_n(found->ElementAt(vertex), found->ElementFloats(), values);
}

// Triangles

void RQXMesh::UpdateChannelTriangles(QXMeshChannel& channel)
{
    if (channel.HasOwnTriangles())
        return;
    if (faces.IsEmpty()) {
        channel.ChangeFlags(0, Flags::OwnFaces);
        return channel.ClearIndexLists();
    }
    if (!channel.HasFlags(Flags::ListedGroups) || channel.materials.IsEmpty()) {
        channel.BuildIndexLists(faceIndices.begin(), faceIndices.Count(), vertices.Count(), false);
        return;
    }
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
    const bool isWhole = indexCount == 0 || indexCount == faceIndices.Count();
    if (isWhole && vertices.Count() <= MaxSharedVertices && faces.Count() < MaxSharedVertices) {
        channel->ClearIndexLists();
        channel->indexList.vertexCount = vertices.Count();
    } else if (indexCount == 0 || indices == nullptr) {
        channel->ChangeFlags(0, Flags::OwnFaces | Flags::BufferCurrent);
        channel->BuildIndexLists(faceIndices.begin(), faceIndices.Count(), vertices.Count(), true);
    } else {
        channel->SetOwnTriangles(indices, indexCount, vertices.Count());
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
    if (count != 0 && count == materialCount) {
        UpdateChannelTriangles(*channel);
    } else if (count != 0 && channel->CanDrawGroups()) {
        channel->ChangeFlags(Flags::ListedGroups, 0);
        channel->materials.Reserve(count);
        for (int i = 0; i < count; ++i)
            channel->materials.PushBack(materials[i]);
        UpdateChannelTriangles(*channel);
    } else {
        JxBitSet listedGroups;
        for (int i = 0; i < count; ++i)
            listedGroups.SetBit(static_cast<std::uint32_t>(materials[i] + 1));
        JxArray<std::uint32_t> triangles;
        for (int face = 0; face < faces.Count(); ++face)
            if (listedGroups.TestBit(faces[face].group))
                for (int corner = 0; corner < 3; ++corner)
                    triangles.PushBack(faceIndices[3 * face + corner]);
        channel->SetOwnTriangles(triangles.begin(), triangles.Count(), vertices.Count());
    }
    return true;
}

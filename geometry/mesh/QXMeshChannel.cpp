/*
 * Keeps a further layer of a mesh ready for drawing: numbers and colours for each vertex, sized by
 * the flags, and triangles cut into lists that 16-bit indexes can address. New flags reach the
 * data and colours only once FitData and FitColors run after them. A first list without indices
 * has two meanings: with a vertex count it stands for the mesh's own faces, with a count of 0 for
 * nothing to draw.
 */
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

/// Up to so many face indexes a channel is drawn with those of the mesh.
constexpr int MaxSharedIndices = 196601;

/// A list that counts more vertices than this takes no further triangle.
constexpr int MaxListVertices = 65529;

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
    // The stride follows dataType, so the data must have been fitted for the present type. The
    // index isn't checked.
    return data.IsEmpty() ? nullptr : data.begin() + std::ptrdiff_t{vertex} * ElementFloats();
}

const float* QXMeshChannel::ElementAt(int vertex) const
{
    return const_cast<QXMeshChannel*>(this)->ElementAt(vertex);
}

std::uint32_t QXMeshChannel::GetFlagWord() const
{
    const auto bit = [](bool on, std::uint32_t flag) { return on ? flag : 0; };
    return flags | bit(isTextureStage, Flags::TextureStage) | bit(isLastPass, Flags::LastPass) |
           bit(drawsGroups, Flags::DrawsGroups) | bit(isBufferCurrent, Flags::BufferCurrent);
}

void QXMeshChannel::SetFlagWord(std::uint32_t word)
{
    flags = word & ~Flags::OfDrawing;
    isBufferCurrent = false;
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

bool QXMeshChannel::IsLit() const
{
    // Both pairs multiply the layer with what is below: 0.5 over 0.8 gives 0.4 either way. A new
    // channel starts with the first pair and so is unlit.
    const bool isModulated =
        (sourceBlend == QXBlendFactor::Zero && destBlend == QXBlendFactor::SourceColor) ||
        (sourceBlend == QXBlendFactor::DestColor && destBlend == QXBlendFactor::Zero);
    return !isModulated && !HasFlags(Flags::NotLit);
}

bool QXMeshChannel::HasOwnTriangles() const
{
    // Flags from a file or a caller may speak of triangles that the channel doesn't have.
    const bool drawsMeshFaces = indexList.indices.IsEmpty() && indexList.vertexCount != 0;
    // After SetFaces without a usable triangle the count is 0, which still means own triangles:
    // the channel draws nothing rather than the whole mesh.
    return HasFlags(Flags::OwnFaces) && !drawsMeshFaces;
}

void QXMeshChannel::ClearIndexLists()
{
    isBufferCurrent = false;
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
        // Checked before a triangle goes in, so a list may pass the limits by one triangle: 65529
        // vertices can become 65532, and 196599 indices 196602, which is the most that is reserved
        // above.
        if (list->vertexTable.Count() > MaxListVertices || list->indices.Count() > MaxSharedIndices) {
            // The count must be stored before PushBack, since growing the array may move the list
            // that the pointer names.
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

void QXMeshChannel::SetFaces(const std::uint32_t* triangles, int indexCount, int meshVertexCount)
{
    ChangeFlags(Flags::OwnFaces, 0);
    // Forced, because a small mesh would otherwise take the shortcut and draw all its faces
    // instead of these.
    BuildIndexLists(triangles, indexCount, meshVertexCount, true);
}

void QXMeshChannel::CollectVertexIndices(JxArray<std::uint32_t>& out) const
{
    // Places restart at 0 in each list, so each needs its own table to get back to mesh vertices.
    // A channel that shares the mesh's faces adds nothing.
    ForEachList([&](const QXChannelIndexList& list) {
        for (std::uint16_t place : list.indices)
            out.PushBack(list.vertexTable[place]);
    });
}

QXResolvedMaterial QXMeshChannel::GetShaderBinding() const
{
    // The channel's own technique on the material's shader data comes first, then the channel's
    // shader data with the technique stored there. Failing both, only the material's technique is
    // passed on, without data.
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

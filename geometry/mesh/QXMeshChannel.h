#pragma once

#include "geometry/mesh/MeshTypes.h"
#include "render/QXResolvedMaterial.h"
#include "render/RasterizerIndex.h"
#include "render/rasterizer/QXRenderStates.h"
#include "render/rasterizer/QXVertexFormat.h"

class QXMaterial;
class QXRasterizerContext;
class RQXMesh;
struct QXShaderData;

/// Triangles that a channel draws from a vertex buffer of its own.
struct QXChannelIndexList
{
    explicit QXChannelIndexList(const QXEngineContext* context = nullptr);

    JxArray<std::uint16_t> indices;     ///< empty when the mesh's face indexes are drawn as they are
    JxArray<std::uint32_t> vertexTable; ///< the mesh's vertex at each place; empty for all in their order
    RasterizerIndex vertexBuffer;
    int vertexCount = 0; ///< 0 when there is nothing to draw
};

/// A further layer of a mesh: texture coordinates or other numbers for each vertex, with a material and the
/// way in which it blends with what is below.
class QXMeshChannel
{
public:
    /// Up to so many vertices a channel is drawn with the vertices and face indexes of the mesh.
    static constexpr int MaxSharedVertices = 65534;

    /// An empty place in an array; it holds no rasterizer index.
    QXMeshChannel() = default;
    QXMeshChannel(const QXEngineContext* context, QXMaterial* material);

    bool HasFlags(std::uint32_t bits) const { return (flags & bits) == bits; }
    void ChangeFlags(std::uint32_t set, std::uint32_t clear) { flags = (flags & ~clear) | set; }
    void SwitchFlag(std::uint32_t bit, bool on) { ChangeFlags(on ? bit : 0, bit); }

    /// The flags as callers and files see them, with those of the last drawing. Whoever sets the word can't
    /// change the latter.
    std::uint32_t GetFlagWord() const;
    void SetFlagWord(std::uint32_t word);

    /// Floats in the data of one vertex, from 1 to 4.
    int ElementFloats() const { return dataType == QXChannelDataType::UV ? 2 : dataType; }
    /// The data of one vertex; null when the channel has none.
    float* ElementAt(int vertex);
    const float* ElementAt(int vertex) const;

    /// The same for data that start with texture coordinates.
    JxVec2* UVAt(int vertex) { return reinterpret_cast<JxVec2*>(ElementAt(vertex)); }
    const JxVec2* UVAt(int vertex) const { return reinterpret_cast<const JxVec2*>(ElementAt(vertex)); }

    /// Make the data and colours that the flags ask for, or free what they don't. New data are 0 and new
    /// colours white.
    void FitData(int meshVertexCount);
    void FitColors(int meshVertexCount);

    /// Whether the channel can be drawn from the buffers of the mesh's materials.
    bool CanDrawGroups() const;

    // Triangles. A channel without any of its own draws all faces of the mesh.

    bool HasOwnTriangles() const;
    void ClearIndexLists();
    /// Draws these triangles of mesh vertices. Unless forced, they are all faces of the mesh, and no lists
    /// are made while 16 bits can count its vertices. Triangles that name missing vertices are left out.
    void BuildIndexLists(const std::uint32_t* triangles, int indexCount, int meshVertexCount, bool force);
    void SetFaces(const std::uint32_t* triangles, int indexCount, int meshVertexCount);
    /// Appends the mesh vertices of all triangles that the channel has of its own.
    void CollectVertexIndices(JxArray<std::uint32_t>& out) const;

    /// Calls `call(list)` for every list of triangles.
    template <class Call>
    void ForEachList(Call call) const
    {
        call(indexList);
        for (const QXChannelIndexList& list : extraIndexLists)
            call(list);
    }

    // Drawing

    /// The material with the shader that the channel has for itself. Without shader data it has none.
    QXResolvedMaterial GetShaderBinding() const;
    /// Whether the channel is drawn over the materials, in a pass of its own.
    bool IsPass() const
    {
        return HasFlags(QXChannelFlags::Active) && !isTextureStage && material != nullptr &&
               indexList.vertexCount != 0;
    }
    /// Whether it takes light, be it from lamps or out of the vertex colours. What darkens or tints the
    /// layers below by its texture alone never does.
    bool IsLit() const;
    /// Draws the triangles with the present states.
    void Draw(QXRasterizerContext& target, RQXMesh& mesh) const;

    JxArray<float> data;
    JxArray<std::uint32_t> colors;
    QXMaterial* material = nullptr;
    /// With QXChannelFlags::ListedGroups, those whose faces are drawn, as in QXMesh::GetMaterial. Empty for
    /// all: copies and files don't have the list.
    JxArray<int> materials;
    int technique = -1;
    QXShaderData* shaderData = nullptr; ///< borrowed
    std::uint32_t sourceBlend = QXBlendFactor::Zero;
    std::uint32_t destBlend = QXBlendFactor::SourceColor;
    std::uint32_t flags = QXChannelFlags::Active; ///< without QXChannelFlags::OfDrawing
    QXChannelIndexList indexList;
    JxArray<QXChannelIndexList> extraIndexLists; ///< for more vertices than one list can count

    // Worked out when the mesh is drawn
    QXVertexFormat vertexFormat = 0;
    bool isTextureStage = false; ///< drawn together with the mesh's materials
    bool isLastPass = false;
    bool drawsGroups = false;       ///< from the buffers of the mesh's materials
    bool isBufferCurrent = false;   ///< its own for a pass, those of the mesh for a texture stage
    std::uint32_t bufferChange = 0; ///< the last that its own buffers had to follow

    int dataType = QXChannelDataType::UV;

private:
    const QXEngineContext* context = nullptr;
};

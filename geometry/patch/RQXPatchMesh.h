#pragma once

#include "geometry/mesh/RQXMesh.h"
#include "geometry/patch/PatchModel.h"
#include "geometry/patch/PatchTopology.h"

/// Bits of a patch mesh's flag word.
struct QXPatchFlags
{
    enum : std::uint32_t
    {
        Tessellated = 0x1, ///< vertices and faces are those of the present patches
        BuildsNormals = 0x2,
        FacesCurrent = 0x4,
        PlacesEdgeVectors = 0x8, ///< the handles of edges follow from the positions of the vertices
    };
};

/// A mesh made of bezier patches. Only the patches are saved; the vertices, faces and materials of the mesh
/// are made from them by TessellatePatches.
///
/// Changes of positions and materials show when the mesh is drawn next. Changes of counts, of whole patches
/// and of smoothing groups alone don't: clear QXPatchFlags::Tessellated for them.
///
/// Channel -1 has the texture coordinates of the vertices themselves, the others are those of the mesh.
/// Indexes that don't exist are treated as in QXMesh.
class RQXPatchMesh : public RQXMesh
{
public:
    /// 16 bits number the parts of a patch mesh.
    static constexpr int MaxIndexedCount = 0xFFFF;

    using RQXMesh::RQXMesh;

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t saveFlags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t saveFlags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& from, QXDependencyContext& walk) override;

    // Deforming moves the control points: the vertices, then the vectors.

    QXVertexArray<JxVec3> GetDeformPositions() override;
    int GetDeformVertexCount() const override { return model.points.Count(); }
    void GetDeformPosition(int index, JxVec3& position) const override;
    void SetDeformPosition(int index, const JxVec3& position) override;
    void PoseDone(bool rebuildNormals, bool faceNormalsStale) override;
    QXVertexArray<JxVec2> GetDeformUVs(int channel) override;
    int GetDeformUVCount(int channel) const override { return GetTextureVertexCount(channel); }
    void GetDeformUV(int index, float& u, float& v, int channel) const override;
    void SetDeformUV(int index, float u, float v, int channel) override;
    void DeformUVsDone(int channel) override;

    void ReplaceMaterial(QXMaterial* oldMaterial, QXMaterial* newMaterial, bool merge) override;
    void SetMeshMaterial(QXMaterial* material) override;

    int GetChannelCount() const override { return model.channels.Count() - 1; }
    /// Without a material the channel is always a new one.
    int AddChannel(QXMaterial* material, bool copyBaseUVs) override;
    /// Channels of patches hold texture coordinates only.
    int AddChannelEx(QXMaterial* material, bool copyBaseUVs, int dataType) override;
    void RemoveChannel(int index) override;
    void RemoveChannelOfMaterial(const QXMaterial* material) override;
    int FindChannelOfMaterial(const QXMaterial* material) const override;
    void ActivateChannel(int index, bool on) override;
    bool IsChannelActive(int index) const override;
    void ActivateAllChannels(bool on) override;
    void SetChannelLit(int index, bool lit) override;
    bool IsChannelLit(int index) const override;
    std::uint32_t GetChannelFlags(int index) const override;
    void SetChannelFlags(int index, std::uint32_t flags) override;
    QXMaterial* GetChannelMaterial(int index) const override;
    std::uint32_t GetChannelSourceBlend(int index) const override;
    std::uint32_t GetChannelDestBlend(int index) const override;
    void SetChannelMaterial(int index, QXMaterial* material) override;
    void SetChannelSourceBlend(int index, std::uint32_t factor) override;
    void SetChannelDestBlend(int index, std::uint32_t factor) override;

    /// Takes only the control points out of a saved state.
    QXResult LoadVertices(QXChunk* chunk) override;

    // Tessellation

    /// Into how many segments a side is cut, less one. Tessellating lowers it for meshes that get too large.
    void SetIterationCount(int count);
    int GetIterationCount() const { return iterationCount; }
    void TessellatePatches() override;
    void ClearRenderMesh();
    void TurnFaces() override;
    std::uint32_t GetPatchFlags() const { return patchFlags; }
    void SetPatchFlags(std::uint32_t flags) { patchFlags = flags; }

    // Control points

    /// New points, all at the origin.
    void SetPointCounts(int vertexPoints, int vectors);
    int GetVertexPointCount() const { return model.vertexCount; }
    void SetVertexPoint(int index, const JxVec3& position);
    void GetVertexPoint(int index, JxVec3& position) const;
    JxVec3* GetVertexPointArray() { return model.points.begin(); }
    int GetVectorCount() const { return model.VectorCount(); }
    void SetVector(int index, const JxVec3& position);
    void GetVector(int index, JxVec3& position) const;
    /// Null without vectors.
    JxVec3* GetVectorArray() { return GetVectorCount() > 0 ? &model.VectorAt(0) : nullptr; }

    // Edges and patches

    void ClearPatches();
    void SetEdgeCount(int count);
    int GetEdgeCount() const { return model.edges.Count(); }
    void SetEdge(int index, const QXPatchEdge& edge);
    void GetEdge(int index, QXPatchEdge& edge) const;
    const JxArray<QXPatchEdge>& GetEdgeArray() const { return model.edges; }

    void SetPatchCount(int count);
    int GetPatchCount() const { return model.patches.Count(); }
    void SetPatch(int index, const QXPatch& patch);
    void GetPatch(int index, QXPatch& patch) const;
    /// The smoothing groups.
    std::uint32_t GetPatchWord(int index) const;
    void SetPatchWord(int index, std::uint32_t smoothingGroups);
    QXMaterial* GetPatchMaterial(int index) const;
    void SetPatchMaterial(int index, const QXMaterial* material);
    const JxArray<QXPatch>& GetPatchArray() const { return model.patches; }

    // Texture coordinates

    void SetTexturePatchCount(int count, int channel = BaseChannel);
    int GetTexturePatchCount(int channel = BaseChannel) const;
    void SetTexturePatch(int index, const QXTexturePatch& patch, int channel = BaseChannel);
    void GetTexturePatch(int index, QXTexturePatch& patch, int channel = BaseChannel) const;
    /// Null without such a channel, as the array of texture vertices.
    const JxArray<QXTexturePatch>* GetTexturePatchArray(int channel = BaseChannel) const
    {
        return LayerAt(channel) != nullptr ? &LayerAt(channel)->patches : nullptr;
    }
    void SetTextureVertexCount(int count, int channel = BaseChannel);
    int GetTextureVertexCount(int channel = BaseChannel) const;
    void SetTextureVertex(int index, float u, float v, int channel = BaseChannel);
    void GetTextureVertex(int index, float& u, float& v, int channel = BaseChannel) const;
    const JxArray<JxVec2>* GetTextureVertexArray(int channel = BaseChannel) const
    {
        return LayerAt(channel) != nullptr ? &LayerAt(channel)->vertices : nullptr;
    }

protected:
    bool IsMadeOfPatches() const override { return true; }

private:
    class Tessellation;

    const QXPatchChannel* LayerAt(int channel) const { return model.channels.GetAt(channel + 1); }
    QXPatchChannel* LayerAt(int channel) { return model.channels.GetAt(channel + 1); }
    /// Null unless there is a channel of that index behind the texture coordinates of the vertices.
    QXPatchChannel* ChannelLayerAt(int index) { return index >= 0 ? LayerAt(index) : nullptr; }
    const QXPatchChannel* ChannelLayerAt(int index) const { return index >= 0 ? LayerAt(index) : nullptr; }
    QXMaterial* FindMaterial(QXObjectId id) const;
    template <class Condition>
    void RemoveLayersIf(Condition condition);
    /// The materials of faces and channels will be taken from the patches again.
    void MaterialsChanged();
    bool HasSurface() const
    {
        return !model.edges.IsEmpty() && !model.patches.IsEmpty() && model.vertexCount != 0 &&
               model.VectorCount() != 0;
    }
    void PointsMoved();
    void FitIterationCount();
    void MatchChannels();

    void SavePatches(QXChunk& chunk) const;
    void LoadPatches(QXChunk& chunk);
    void LoadLegacyPatches(QXChunk& chunk);
    void LoadPoints(QXChunk& chunk);
    QXResult ReportObsolete() const;

    PatchModel model;
    int iterationCount = 0;
    std::uint32_t patchFlags = QXPatchFlags::BuildsNormals;
    PatchTopology topology;
    bool topologyChanged = true; ///< since the topology was built
};

#pragma once

#include "geometry/mesh/ProgressiveMeshData.h"
#include "geometry/mesh/QXMaterialGroup.h"
#include "geometry/mesh/QXMesh.h"
#include "geometry/mesh/QXMeshChannel.h"
#include "geometry/mesh/VertexHistory.h"
#include "mathlib/containers/JxBitSet.h"
#include "mathlib/containers/JxCompactArray.h"
#include "mathlib/math/JxBox.h"
#include "mathlib/math/JxMat4.h"

#include <functional>
#include <memory>
#include <vector>

class VertexNumbering;
class QXRasterizerContext;
class QXMorphController;
class QXObjectAnimation;
class QXSkin;
enum class QXDefaultMaterial;
struct BatchPriorityGroup;
struct ChannelSetKey;
struct VertexBlockLayout;

/// The mesh of the render engine.
///
/// Faces with the same material form a group. Group 0 always exists and has no material; GetMaterial(i) is
/// that of group i + 1. What a group draws is made from the faces when it is needed (GroupsBuilt).
class RQXMesh : public QXMesh
{
public:
    explicit RQXMesh(QXEngineContext* context, const char* name = nullptr);
    ~RQXMesh() override;

    void SetVisibility(std::uint32_t mode) override;
    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t saveFlags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t saveFlags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    /// Lines, blend records and the colours and own triangles of channels stay behind.
    QXResult CopyFrom(const QXObject& from, QXDependencyContext& walk) override;
    /// For a copy that takes the place of its source: brings the lines and what the channels lack.
    void CompleteCopy(const RQXMesh& source);

    bool IsDrawnTransparent() override;
    void ForceTransparent(bool on) override;
    void SetUVLooping(std::uint32_t mode) override;
    std::uint32_t GetUVLooping() const override;
    void SetLitMode(QXLitMode mode) override;
    QXLitMode GetLitMode() const override;
    std::uint32_t GetMeshFlags() const override { return meshFlags; }
    void SetMeshFlags(std::uint32_t flags) override;

    QXVertexArray<JxVec3> GetDeformPositions() override;
    int GetDeformVertexCount() const override;
    void GetDeformPosition(int index, JxVec3& position) const override;
    void SetDeformPosition(int index, const JxVec3& position) override;
    void DeformPositionsDone(bool rebuildNormals, bool faceNormalsStale) override;
    /// The same for a pose that each drawing makes anew: shapes don't follow it.
    virtual void PoseDone(bool rebuildNormals, bool faceNormalsStale);
    QXVertexArray<JxVec2> GetDeformUVs(int channel) override;
    int GetDeformUVCount(int channel) const override;
    void GetDeformUV(int index, float& u, float& v, int channel) const override;
    void SetDeformUV(int index, float u, float v, int channel) override;
    void DeformUVsDone(int channel) override;

    int GetVertexCount() const override { return vertices.Count(); }
    void SetVertexCount(int count) override;
    void SetVertexColor(int index, std::uint32_t argb) override;
    void SetVertexSpecularColor(int index, std::uint32_t argb) override;
    void SetVertexNormal(int index, const JxVec3& normal) override;
    void SetVertexPosition(int index, const JxVec3& position) override;
    void SetVertexUV(int index, float u, float v, int channel) override;
    QXVertexArray<std::uint32_t> GetColorArray(int channel) override;
    QXVertexArray<std::uint32_t> GetSpecularArray() override;
    QXVertexArray<JxVec3> GetNormalArray() override;
    QXVertexArray<JxVec3> GetPositionArray() override;
    QXVertexArray<JxVec2> GetUVArray(int channel) override;
    std::uint32_t GetVertexColor(int index) const override;
    std::uint32_t GetVertexSpecularColor(int index) const override;
    void GetVertexNormal(int index, JxVec3& normal) const override;
    void GetVertexPosition(int index, JxVec3& position) const override;
    void GetVertexUV(int index, float& u, float& v, int channel) const override;
    void TranslateVertices(const JxVec3& offset) override;
    void ScaleVertices(float x, float y, float z, const JxVec3* pivot) override;
    void ScaleVertices(const JxVec3& scale, const JxVec3* pivot) override;
    void RotateVertices(const JxVec3& axis, float angle) override;
    void PositionsChanged() override;
    void UVsChanged(int channel) override;
    void NormalsChanged() override;
    void ColorsChanged() override;

    int GetFaceCount() const override { return faces.Count(); }
    void SetFaceCount(int count) override;
    std::uint32_t* GetFaceIndexArray() override { return faceIndices.begin(); }
    void GetFaceVertexIndices(int face, int& a, int& b, int& c) const override;
    QXMaterial* GetFaceMaterial(int face) const override;
    const JxVec3& GetFaceNormal(int face) override;
    QXMeshVertex* GetFaceVertex(int face, int corner) override;
    QXMeshFace* GetFaceRecordArray() override;
    void SetFaceVertexIndices(int face, int a, int b, int c) override;
    void SetFacesMaterial(const int* list, int count, QXMaterial* material) override;
    void SetFaceMaterial(int face, QXMaterial* material) override;
    void ReplaceMaterial(QXMaterial* oldMaterial, QXMaterial* newMaterial, bool merge) override;
    void SetMeshMaterial(QXMaterial* material) override;
    void SplitVertices() override;
    void MergeVertices() override;

    void SetLineCount(int count) override;
    int GetLineCount() const override { return lines.Count() / 2; }
    std::uint32_t* GetLineIndexArray() override { return lines.begin(); }
    void SetLine(int line, int a, int b) override;
    void GetLine(int line, int& a, int& b) const override;
    int MakeLineStrip(int firstLine, int count, int firstVertex) override;

    void ClearGeometry(bool keepVertices) override;
    void ReverseWinding() override;
    void RemoveDegenerateFaces() override;
    void InvalidateRenderData() override;

    float GetRadius() override;
    const JxBox& GetLocalBox() override;
    const JxVec3& GetBoxCenter() override;

    int GetChannelCount() const override { return channels.Count(); }
    int AddChannel(QXMaterial* material, bool copyBaseUVs) override;
    void RemoveChannelsUsing(const QXShaderData* shaderData) override;
    void RemoveChannel(int index) override;
    void RemoveChannelOfMaterial(const QXMaterial* material) override;
    int FindChannelOfMaterial(const QXMaterial* material) const override;
    int FindChannelByShader(const QXMaterial* material, const QXShaderData* shaderData) const override;
    QXShaderData* GetChannelShaderData(int index) const override;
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
    void SetChannelShader(int index, int technique, QXShaderData* shaderData) override;

    void BuildNormals() override;
    void BuildFaceNormals() override;

    QXResult Draw(QXRenderContext* renderContext, RQX3dEntity* entity) override;
    bool AddPreRenderCallback(QXMeshDrawCallback function, std::intptr_t argument, bool temporary) override;
    bool RemovePreRenderCallback(QXMeshDrawCallback function, std::intptr_t argument) override;
    bool AddPostRenderCallback(QXMeshDrawCallback function, std::intptr_t argument, bool temporary) override;
    bool RemovePostRenderCallback(QXMeshDrawCallback function, std::intptr_t argument) override;
    void SetRenderCallback(QXMeshDrawCallback function, std::intptr_t argument) override;
    void RemoveRenderCallback() override;
    void RemoveAllCallbacks() override;

    int GetMaterialCount() override;
    QXMaterial* GetMaterial(int index) override;
    const int* GetMaterialFaceList(int index, int& count) override;

    int GetVertexWeightCount() const override { return weights.Count(); }
    void SetVertexWeightCount(int count) override;
    float* GetVertexWeightArray() override { return weights.begin(); }
    float GetVertexWeight(int index) const override;
    void SetVertexWeight(int index, float weight) override;

    QXResult LoadVertices(QXChunk* chunk) override;

    void SetRenderedVertexCount(int count) override;
    int GetRenderedVertexCount() const override;
    QXResult BuildProgressiveMesh() override;
    void DestroyProgressiveMesh() override;
    bool HasProgressiveMesh() const override { return progressive != nullptr; }
    void SetGeomorph(bool on) override;
    bool IsGeomorphOn() const override;
    void SetGeomorphSteps(int count) override;
    int GetGeomorphSteps() const override;

    bool SetChannelFaces(int index, int indexCount, const std::uint32_t* indices) override;
    bool SetChannelGroups(int index, const int* materials, int count) override;
    int GetCollapsedVertex(int vertex) const override;
    int AddChannelEx(QXMaterial* material, bool copyBaseUVs, int dataType) override;
    int GetChannelDataType(int index) const override;
    void SetChannelDataType(int index, int dataType, bool force) override;
    void SetChannelVertexData(int vertex, int channel, const float* values) override;
    void GetChannelVertexData(int vertex, int channel, float* values) const override;

    void SetBlendShapes(const QXBlendShapeData& shapes) override;
    void GetBlendShapes(QXBlendShapeData& shapes) const override { shapes = blendShapes; }
    int GetBlendShapeCount() const override { return blendShapes.names.Count(); }
    const JxString& GetBlendShapeName(int index) const override;
    int FindBlendShape(const char* name) const override;

    // For bits that need no other work.

    bool HasMeshFlag(std::uint32_t bit) const { return (meshFlags & bit) != 0; }
    void ChangeMeshFlags(std::uint32_t set, std::uint32_t clear) { meshFlags = (meshFlags & ~clear) | set; }
    void SwitchMeshFlag(std::uint32_t bit, bool on) { ChangeMeshFlags(on ? bit : 0, bit); }

    /// How the mesh is drawn is worked out anew at the next draw.
    void Touch();
    /// Another one after each change of positions.
    std::uint32_t GetPositionStamp() const { return positionStamp; }
    /// Gives a skin or a vertex animation that was loaded out of a state without a file the present order of
    /// vertices. Takes what it replaces, null or empty for nothing: the state may be newer than the order.
    void BringFromState(QXSkin& skin, const QXSkin* replaced) const;
    void BringFromState(QXMorphController& controller, const JxArray<JxVec3>& replaced) const;
    /// That of the mesh that this one was copied from, until it has a state of its own; null for none.
    std::shared_ptr<QXChunk> GetSourceState() const { return sinceState.source; }
    /// Shows the other side of the faces, in the light of this one. Whoever mirrors the vertices calls it
    /// before.
    virtual void TurnFaces();
    /// Moves all vertices, with their normals, into another frame. States of the mesh follow when their
    /// vertices are loaded. The shapes of a skinned mesh stay with the skin, unless that is moved, too.
    void ChangeFrame(const JxMat4& matrix, bool withSkin);
    /// By how much its shapes can move a vertex.
    float GetBlendShapeReach() const { return blendShapeReach; }
    /// Turns and scales what the shapes add. For whoever does so with the vertices, right after
    /// GetDeformPositions. The shapes of a skinned mesh stay with the skin, unless that is moved, too.
    /// The second matrix is for normals.
    void TransformShapes(const JxMat4& matrix, const JxMat4& normalMatrix, bool withSkin = false);
    /// Moves the vertices, or the rest positions of the entity's skin, to where the shapes take them. Does
    /// nothing unless there is one weight for each shape. The render context may be null.
    void ApplyBlendShapes(const RQX3dEntity& entity, const QXRenderContext* renderContext,
                          const JxArray<float>& shapeWeights);

    // Vertex blending by the rasterizer, set up by skins

    /// One for each vertex, or none.
    const JxArray<QXVertexBlendRecord>& GetBlendRecords() const { return blendRecords; }
    /// Bones that move each vertex; 0 without records.
    int GetInfluenceCount() const { return influenceCount; }
    /// Of the pose at rest that the records belong to; 0 when the vertices have been moved since.
    std::uint32_t GetBlendedRest() const { return blendedRest; }
    void SetBlendRecords(JxArray<QXVertexBlendRecord> records, int influences, std::uint32_t rest = 0);

    // What is drawn

    /// Sorts the faces by material and makes what each material draws. False for a mesh without faces.
    bool BuildMaterialGroups();
    /// Current while the mesh has the flag GroupsBuilt.
    const JxArray<std::unique_ptr<QXMaterialGroup>>& GetGroups() const { return groups; }
    /// Null for a mesh without levels of detail.
    const ProgressiveMeshData* GetProgressiveData() const { return progressive.get(); }
    /// Null when there is none.
    QXMeshChannel* ChannelAt(int index) { return channels.GetAt(index); }
    const QXMeshChannel* ChannelAt(int index) const { return channels.GetAt(index); }

    // Drawing

    /// Draws the mesh as it is, without callbacks: into the batches of the group or, for null, at once.
    void Draw(QXRenderContext* renderContext, RQX3dEntity* entity, BatchPriorityGroup* group);
    /// Another one when groups, channels or lines that wait in a batch may have moved in memory since.
    std::int32_t GetPartsStamp() const { return partsStamp; }
    /// Not with callbacks of its own, nor with lines that have to be prepared for each drawing.
    bool CanBeBatched() const
    {
        return (callbacks == nullptr || callbacks->CountEntries() == 0) && AreLinesShort();
    }
    /// To be called before the rasterizer context ends.
    void ForgetRasterizerContext(const QXRasterizerContext* target)
    {
        if (lastTarget == target)
            lastTarget = nullptr;
    }
    /// Makes the faces anew from patches that have changed.
    virtual void TessellatePatches() {}

    // For batches too, which draw what the mesh has handed them

    void DrawMaterialGroup(QXRasterizerContext& target, QXMaterialGroup& group, const RQX3dEntity* entity);

protected:
    void EnterScene(QXScene* scene, bool withDependencies) override;
    void ExitScene(QXScene* scene, bool withDependencies) override;

    /// What has been done to the mesh as a whole since its last state.
    struct SinceState
    {
        JxMat4 frame; ///< it was moved into, as seen from that of the state
        bool isInsideOut = false;
        std::shared_ptr<QXChunk> source; ///< the state itself when it is that of the mesh copied from
    };

    struct TangentFrame
    {
        JxVec3 tangent;
        JxVec3 binormal;
    };

    /// Whether vertices and faces are made from patches; they are then neither saved nor loaded.
    virtual bool IsMadeOfPatches() const { return false; }

    /// Vertex buffers get their data again at the next draw.
    void RefillBuffers() { areVerticesStale = true; }
    /// With geomorphing the mesh draws blended copies of its vertices, which have to follow them.
    void BlendLevelsAgain()
    {
        if (progressive != nullptr && progressive->geomorph)
            RemoveObjectFlags(QXObjectFlags::UpToDate);
    }
    /// Vertices have left the places that a skin or shapes gave them.
    void ForgetPose()
    {
        ++positionStamp;
        blendedRest = 0;
    }
    /// What is worked out from the positions follows.
    void RefreshPositions();
    void ComputeBounds();
    void ForgetBounds();

    /// Faces and lines that name missing vertices name vertex 0 from now on. Whatever reads through the
    /// indexes calls it first, since the setters take any index. Does nothing while there are no vertices.
    void CheckIndices();

    // Groups

    /// The index of the material's group; -1 when there is none.
    int FindMaterialGroup(const QXMaterial* material) const;
    int FindOrAddGroup(QXMaterial* material);
    /// Leaves only group 0, without faces.
    void ResetGroups();
    void EnsureGroups();
    /// Takes the place of BuildMaterialGroups for faces that are known to hang together: what each group is
    /// drawn from, as numbers of the mesh's vertices.
    void TakeGroupIndices(std::vector<JxArray<std::uint16_t>> lists, QXPrimitiveType type);
    void MoveFaces(int fromGroup, int toGroup);
    /// Its faces lose their material.
    void RemoveGroup(int group);
    void RemoveEmptyGroups();
    /// Takes the new index of each group, for faces and channels; 0 for a group that is gone.
    void RenumberGroups(const JxArray<int>& newIndexes);

    // Channels

    /// Always a new one.
    int AppendChannel(QXMaterial* material, int dataType, bool copyBaseUVs = false);
    void RemoveAllChannels();
    /// Makes a channel without triangles of its own fit the present faces and materials.
    void DrawAllFaces(QXMeshChannel& channel, bool force);
    void UpdateChannelTriangles(QXMeshChannel& channel);

    // Tangents and blend shapes

    void BuildTangentFrames();
    void ShapesChanged();
    /// How far the shapes reach; the bounds take it in.
    void ComputeBlendShapeExtents();
    void FreeBlendShapeTangents();
    void ClearBlendShapeFactors();
    /// The present factors. Without a skin the mesh itself gets the shape.
    void ApplyBlendShapeFactors(QXSkin* skin, bool isSkinned, bool withTangents);
    void BuildBlendShapeTangents();
    /// Those for so many vertices, the present ones or those of a state, of all entities that have the mesh.
    JxArray<QXSkin*> ListSkins(int vertexCount) const;
    bool HasSkin() const { return !ListSkins(vertices.Count()).IsEmpty(); }
    void PutShapesAtRest();
    void TakeRestOfShapes();

    std::uint32_t meshFlags = QXMeshFlags::Visible;
    JxVec3 boxCenter;
    float radius = 0.0f;
    JxBox localBox{{}, {}};

    JxArray<QXMeshVertex> vertices;
    JxArray<QXVertexColorPair> colors; ///< one for each vertex
    JxCompactArray<float> weights;
    JxArray<JxVec3> tangents; ///< one for each vertex with QXMeshFlags::KeepsTangents, else none
    JxArray<JxVec3> binormals;
    JxArray<QXVertexBlendRecord> blendRecords;
    int influenceCount = 0;
    std::uint32_t blendedRest = 0;

    JxArray<QXMeshFace> faces;
    JxArray<std::uint32_t> faceIndices; ///< three for each face
    JxArray<std::uint32_t> lines;       ///< two for each line
    JxArray<std::unique_ptr<QXMaterialGroup>> groups;
    int lastGroup = 0;     ///< found last; materials are mostly set for many faces in a row
    JxArray<int> allFaces; ///< the list of a group that has them all; made when it is asked for

    JxArray<QXMeshChannel> channels;
    std::unique_ptr<ProgressiveMeshData> progressive;
    VertexHistory history;
    SinceState sinceState;

    QXBlendShapeData blendShapes;
    JxArray<float> blendShapeFactors; ///< how much of each target is in the present shape
    /// The vertices are without expression, and the shapes go along with whoever moves them.
    bool areShapesAtRest = false;
    float blendShapeReach = 0.0f;
    JxBox blendShapeBox{{}, {}};
    /// Made when a mesh with tangents changes its shape: the frames at rest, one for each base vertex, and by
    /// how much each target turns those of its vertices.
    JxArray<TangentFrame> baseTangents;
    JxArray<JxArray<TangentFrame>> tangentDeltas;

    // Towards drawing. Stamps are values of the engine context's change counter.

    std::shared_ptr<QXMeshDrawCallbacks> callbacks;
    // What has changed is marked for the next drawing. That gives the change a number, by which every
    // rasterizer context finds out what its buffers lack.
    bool areVerticesStale = true;
    std::uint32_t vertexChange = 0;
    std::uint32_t indexChange = 0;
    int fillCount = 0;
    int drawCount = 0;
    std::uint32_t positionStamp = 1;
    std::int32_t changeStamp = 0;
    std::int32_t setupStamp = -1; ///< -1: work out anew how the mesh is drawn
    std::int32_t partsStamp = 0;  ///< counts changes of what waits in batches

private:
    /// One drawing of the mesh.
    struct DrawJob
    {
        QXRenderContext& view;
        QXRasterizerContext& target;
        RQX3dEntity* entity;         ///< may be null
        BatchPriorityGroup* batches; ///< null to draw at once
        bool clips;                  ///< parts may lie outside the view
    };
    struct Override;

    template <class Call>
    void ForEachMaterial(Call call);
    QXMeshDrawCallbacks& NeedCallbacks();
    const JxVec2* FindUV(int index, int channel) const;

    // How the mesh is drawn

    void UpdateRenderSetup(QXRenderContext& view, QXRasterizerContext& target);
    void FindRenderSetup(QXRenderContext& view, QXRasterizerContext& target);
    bool IsRenderSetupCurrent(const QXRenderContext& view, const QXRasterizerContext& target) const;
    /// Opaque groups first. Marks those that are drawn from both sides.
    void SortGroups();
    void AssignChannels(QXRenderContext& view, QXRasterizerContext& target, bool mayUseStages);
    bool SuitsTextureStage(const QXMeshChannel& channel);
    void AppendStageChannel(int channel);
    QXVertexFormat FindVertexFormat() const;
    QXVertexFormat FindPassFormat(const QXMeshChannel& channel) const;
    bool HasTangentSets() const { return HasMeshFlag(QXMeshFlags::KeepsTangents); }

    // Buffers of the rasterizer

    /// The arrays that a vertex buffer gets its data from.
    QXDrawVertexDataEx FillDrawVertexData() const;
    void UpdateBuffers(QXRasterizerContext& target);
    bool NeedsVertices(QXRasterizerContext& target, int index, QXVertexFormat format, int vertexCount,
                       std::uint32_t change) const;
    bool UpdateChannelBuffers(QXRasterizerContext& target, QXMeshChannel& channel,
                              const QXDrawVertexDataEx& vertices) const;
    void UpdateIndexBuffer(QXRasterizerContext& target, const QX65KPrimitive& primitive) const;

    // Steps of a drawing

    void DrawFaces(const DrawJob& job);
    Override FindOverride(const DrawJob& job) const;
    void FileGroups(const DrawJob& job, const QXResolvedMaterial& with, std::uint32_t batchFlags, int pass);
    void DrawWithOverride(const DrawJob& job, const Override& override);
    void SetUpStages(const DrawJob& job) const;
    void DrawGroups(const DrawJob& job);
    ChannelSetKey FindChannelSetKey() const;
    void DrawWireframeLayer(const DrawJob& job);
    void DrawChannelPasses(const DrawJob& job);
    void DrawLines(const DrawJob& job);
    QXMaterial* FindDefaultMaterial(QXDefaultMaterial which) const;
    std::uint32_t BatchFlags() const;
    /// Whether 16 bits can name the vertices of all lines.
    bool AreLinesShort() const { return lines.IsEmpty() || vertices.Count() <= 0x10000; }

    JxArray<int> stageChannels;    ///< drawn together with the materials, one texture stage each
    bool hasChannelPasses = false; ///< other channels are drawn over the materials
    QXVertexFormat vertexFormat = 0;
    const QXRasterizerContext* lastTarget = nullptr; ///< for which setupStamp counts; only compared

    void ClearGroupLists();
    void ListFacesByGroup();
    void GroupListsChanged();
    void BuildPrimitives(QXMaterialGroup& group, VertexNumbering& numbering);
    void OptimizePrimitives();

    // Levels of detail

    void OrderByWorth();
    JxArray<int> SortFacesByLifetime() const;
    /// Takes the place of BuildMaterialGroups while there are levels.
    void RebuildProgressiveFaces();
    void CollectLevelFaces(JxArray<std::uint32_t>& indices, int level);
    void BlendLevels(JxArray<std::uint32_t>& indices);

    // Vertices with new numbers

    void RearrangeVertices(const QXVertexSplitMap& map, const JxArray<std::int32_t>& newIndexes);
    static void RearrangeShapes(QXBlendShapeData& shapes, const QXVertexSplitMap& map);
    void RearrangeCompanions(const QXVertexSplitMap& map) const;
    void ChangeChannelTriangles(const std::function<void(JxArray<std::uint32_t>&)>& change);
    void RenumberVertices(const JxArray<std::int32_t>& newIndexes, int newCount);
    JxBitSet FindUsedVertices() const;
    int NumberAlike(JxArray<std::int32_t>& numbers, bool withNormals);
    JxArray<QXObjectAnimation*> ListVertexAnimations(int vertexCount) const;

    template <class Condition>
    void RemoveChannelsIf(Condition condition);
    /// Those whose material is going to be deleted.
    void RemoveDyingChannels();

    void BuildCornerTangents();
    void WeldTangents();
    void BuildSummedTangents();

    // Saved state

    std::uint32_t ComputeVertexBlockFlags();
    bool CanRebuildNormals();
    void SaveGroups(QXChunk& chunk) const;
    void SaveFaces(QXChunk& chunk) const;
    void SaveLines(QXChunk& chunk) const;
    void SaveVertices(QXChunk& chunk);
    void SaveChannels(QXChunk& chunk) const;
    void SaveChannelData(QXChunk& chunk) const;
    void SaveWeights(QXChunk& chunk) const;
    void SaveProgressiveData(QXChunk& chunk) const;
    void SavePrimitives(QXChunk& chunk) const;
    void SaveBlendShapes(QXChunk& chunk) const;

    QXMaterial* FetchMaterial(QXChunk& chunk) const;
    void LoadGeometry(QXChunk& chunk);
    /// Answers the new index of each saved group.
    JxArray<int> LoadGroups(QXChunk& chunk);
    void LoadFaces(QXChunk& chunk, const JxArray<int>& groupTable);
    void LoadLines(QXChunk& chunk);
    /// Both answer the block's QXVertexBlockFlags.
    std::uint32_t LoadVertexSection(QXChunk& chunk);
    std::uint32_t LoadVertexBlock(QXChunk& chunk, const VertexBlockLayout& layout);
    void RestoreNormals(std::uint32_t blockFlags);
    void LoadPrimitives(QXChunk& chunk);
    bool IsSound(const QX65KPrimitive& primitive) const;
    void LoadChannels(QXChunk& chunk);
    void LoadWeights(QXChunk& chunk);
    void FindHistory(QXChunk& chunk);
    void EmptyWhatLacks(QXChunk& state);
    void TakeVertices(const RQXMesh& state, std::uint32_t blockFlags);
    QXResult LoadWholeShape(QXChunk& chunk);
    void FollowChanges(const SinceState& changes);
    void ResetShapes(QXBlendShapeData saved);
    static QXBlendShapeData FetchBlendShapes(QXChunk& chunk);
    void LoadFaceWords(QXChunk& chunk);
    void LoadProgressiveData(QXChunk& chunk);
    void LoadLegacyGeometry(QXChunk& chunk);
    std::uint32_t LoadLegacyVertices(QXChunk& chunk);
    void LoadLegacyFaces(QXChunk& chunk);
    void LoadLegacyLines(QXChunk& chunk);
};

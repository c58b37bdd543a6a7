#pragma once

#include "animation/QXSkin.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/math/JxBox.h"
#include "mathlib/math/JxMat4.h"

#include <array>
#include <memory>

class RQXMesh;
struct QXMeshVertex;

struct QXSkinInfluence
{
    int bone = 0;
    float weight = 0.0f;
};

/// A vertex as a bone sees it.
struct QXBoneVertex
{
    int vertex = 0;
    float weight = 0.0f;
};

class RQXSkinBoneData final : public QXSkinBoneData
{
public:
    void AttachBoneEntity(RQX3dEntity* newEntity) override { entity = newEntity; }
    RQX3dEntity* FetchBoneEntity() const override { return entity; }
    void StoreBindMatrix(const JxMat4& matrix) override { bindMatrix = matrix; }
    const JxMat4* FetchBindMatrix() const override { return &bindMatrix; }
    void StoreReservedWord(std::uint32_t word) override { reservedWord = word; }
    std::uint32_t FetchReservedWord() const override { return reservedWord; }

    /// In ascending order; valid while the skin's influences are limited.
    JxArray<QXBoneVertex> vertices;

private:
    RQX3dEntity* entity = nullptr;
    std::uint32_t reservedWord = 0;
    JxMat4 bindMatrix;
};

class RQXSkinVertexData final : public QXSkinVertexData
{
public:
    RQXSkinVertexData() = default;
    RQXSkinVertexData(const RQXSkinVertexData& other) : QXSkinVertexData(other) { *this = other; }
    RQXSkinVertexData& operator=(const RQXSkinVertexData& other);

    void ResizeInfluences(int newCount) override;
    int CountInfluences() const override { return count; }
    int FetchBone(int influence) const override { return begin()[influence].bone; }
    void StoreBone(int influence, int bone) override { begin()[influence].bone = bone; }
    float FetchWeight(int influence) const override { return begin()[influence].weight; }
    void StoreWeight(int influence, float weight) override { begin()[influence].weight = weight; }
    JxVec3* FetchInitialPosition() override { return &position; }
    void StoreInitialPosition(const JxVec3& newPosition) override { position = newPosition; }

    const JxVec3& Position() const { return position; }
    QXSkinInfluence* begin() { return many != nullptr ? many.get() : few.data(); }
    QXSkinInfluence* end() { return begin() + count; }
    const QXSkinInfluence* begin() const { return many != nullptr ? many.get() : few.data(); }
    const QXSkinInfluence* end() const { return begin() + count; }

private:
    // As many as a vertex has once its influences are limited for drawing.
    std::array<QXSkinInfluence, 4> few;
    std::unique_ptr<QXSkinInfluence[]> many; ///< holds them all when there are more
    JxVec3 position;
    int count = 0; ///< must follow the position, which is read in blocks of 16 bytes
};

/// The skin of the render engine. Rest positions, matrices and weights lie ready for the loops that run for
/// every drawn frame.
class RQXSkin final : public QXSkin
{
public:
    /// Influences of one vertex that the rasterizer can blend.
    static constexpr int MostBlendedBones = 4;

    RQXSkin();
    /// Copies start without limited influences and in object space.
    RQXSkin(const RQXSkin& other);
    std::unique_ptr<QXSkin> MakeCopy() const override;

    void StoreObjectBindMatrix(const JxMat4& matrix) override;
    void FetchObjectBindMatrix(JxMat4& matrix) const override { matrix = objectBindMatrix; }
    void ResizeBones(int count) override;
    void ResizeVertices(int count) override;
    int CountBones() const override { return bones.Count(); }
    int CountVertices() const override { return vertices.Count(); }
    QXSkinBoneData* FetchBoneRecord(int index) override { return &bones[index]; }
    QXSkinVertexData* FetchVertexRecord(int index) override
    {
        RestChanged(); // by whoever asks for it
        return &vertices[index];
    }
    JxVec4* ResizeNormals(int count) override;
    int CountNormals() const override { return HasNormals() ? normals.Count() : 0; }
    void StoreNormal(int index, const JxVec3& normal) override;
    JxVec4* FetchNormal(int index) override { return &normals[index]; }
    JxMat4* FetchBoneMatrices() override { return boneMatrices.begin(); }
    void SetMatrixMode(QXSkinMatrixMode mode) override { matrixMode = mode; }
    QXSkinMatrixMode QueryMatrixMode() const override { return matrixMode; }
    void ComputeBonesBox(JxBox& box, const RQX3dEntity* entity) const override;
    int MemorySize() const override;

    // Deforming

    bool BuildBoneMatrices(QXEngineContext* context) override;
    void BuildHardwareBoneMatrices(QXEngineContext* context) override;
    bool DeformPointsAndNormals(int count, void* points, int pointStride, void* normals,
                                int normalStride) override;
    bool DeformPoints(int count, void* points, int pointStride) override;
    bool DeformMesh(RQX3dEntity* entity, QXRenderContext* renderContext) override;
    bool IsPoseOutdated(const RQX3dEntity& entity) const override;
    bool IsPoseMirrored(const RQX3dEntity& entity) const override;
    bool CanSkinInHardware(const RQX3dEntity* entity, const QXRenderContext* renderContext) const override;
    void PrepareHardwareSkinning(QXRasterizerContext* rasterizer, RQX3dEntity* entity) override;
    void CaptureRestNormals(QXMesh* mesh) override;
    void DropMeshWeights(RQX3dEntity* entity) override;

    // Fast loops for the vertices of a mesh. The influences must be limited: to one for the first.

    void DeformSingleInfluenceSSE(int count, QXMeshVertex* out, bool withNormals) const;
    void DeformBlendedSSE(int count, QXMeshVertex* out, bool withNormals) const;

    // Influences

    int QueryInfluenceLimit() const override { return influenceLimit; }
    int LimitInfluences(int limit) override;
    void ReduceBoneCount(int matrixCount) override;
    void ReorderVertices(const std::int32_t* newIndexes, int count) override;
    void SplitVertices(const QXVertexSplitMap& map) override;

    // Saved state

    void Save(QXChunk& chunk) override;
    void Load(QXChunk& chunk, const QXEngineContext* context) override;
    void SaveNormals(QXChunk& chunk) const override;
    void LoadNormals(QXChunk& chunk) override;

private:
    /// Positions, normals or influences.
    void RestChanged()
    {
        restHash = 0;
        restBoxes.Clear();
    }
    std::uint32_t FindRestHash();
    const JxArray<JxBox>& FindRestBoxes() const;
    JxMat4 FindObjectToLocal(const RQX3dEntity& entity) const;
    /// From the pose at rest to where the bone's entity takes it.
    JxMat4 FindBoneMatrix(const RQXSkinBoneData& bone, const JxMat4& fromWorld) const;
    JxMat4 FindSoftwareMatrix(const RQXSkinBoneData& bone, const JxMat4& toLocal) const;
    bool HasNormals() const { return !normals.IsEmpty() && normals.Count() == vertices.Count(); }
    void ResetBoneMatrices();
    /// Of any number that a vertex may name; all that aren't bones stand for none.
    const JxMat4& MatrixOf(int bone) const
    {
        return boneMatrices[bone >= 0 && bone < bones.Count() ? bone : bones.Count()];
    }

    bool DeformActiveMesh(RQX3dEntity& entity, const QXRenderContext* renderContext);
    bool DeformInSoftware(RQX3dEntity& entity, RQXMesh& mesh);
    void DeformInHardware(RQX3dEntity& entity, RQXMesh& mesh);
    void BuildBlendRecords(RQXMesh& mesh) const;
    void WriteRestPositions(QXMesh& mesh) const;

    JxMat4 objectBindMatrix;
    JxMat4 objectToLocal; ///< of the last deformation
    JxArray<RQXSkinBoneData> bones;
    JxArray<JxMat4> boneMatrices; ///< one for each bone, and one for none
    JxArray<RQXSkinVertexData> vertices;
    JxArray<JxVec4> normals;
    int influenceLimit = 0;
    QXSkinMatrixMode matrixMode = QXSkinMatrixMode::Object;
    std::uint32_t restHash = 0; ///< 0 until it is asked for
    /// Around the vertices at rest that each bone moves, and those that none does; made when it is asked for.
    mutable JxArray<JxBox> restBoxes;
};

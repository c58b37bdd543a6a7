#pragma once

#include "mathlib/math/JxVector.h"
#include "mathlib/memory/JxPoolObject.h"

#include <cstdint>
#include <memory>

class QXChunk;
class QXEngineContext;
class QXMesh;
class QXRasterizerContext;
class QXRenderContext;
class QXVertexSplitMap;
class RQX3dEntity;
struct JxBox;
struct JxMat4;

/// The space into which the bone matrices for the rasterizer's vertex blending lead.
enum class QXSkinMatrixMode : std::uint32_t
{
    Object = 0,
    World = 1,
    View = 2,
};

/// One bone: an entity whose present place, compared with that at bind time, moves vertices.
class QXSkinBoneData
{
public:
    virtual void AttachBoneEntity(RQX3dEntity* entity) = 0;
    virtual RQX3dEntity* FetchBoneEntity() const = 0;

    /// The inverse of the bone's world matrix at bind time.
    virtual void StoreBindMatrix(const JxMat4& matrix) = 0;
    virtual const JxMat4* FetchBindMatrix() const = 0;

    /// A word that files carry along with the bone; nothing reads it.
    virtual void StoreReservedWord(std::uint32_t word) = 0;
    virtual std::uint32_t FetchReservedWord() const = 0;

protected:
    ~QXSkinBoneData() = default;
};

/// One vertex: its position at rest and the bones that move it. A bone index equal to the number of bones
/// stands for none: that influence keeps the vertex where the entity is.
class QXSkinVertexData
{
public:
    /// New influences are bone 0 with weight 0.
    virtual void ResizeInfluences(int count) = 0;
    virtual int CountInfluences() const = 0;
    virtual int FetchBone(int influence) const = 0;
    virtual void StoreBone(int influence, int bone) = 0;
    virtual float FetchWeight(int influence) const = 0;
    virtual void StoreWeight(int influence, float weight) = 0;

    /// May be written through.
    virtual JxVec3* FetchInitialPosition() = 0;
    virtual void StoreInitialPosition(const JxVec3& position) = 0;

protected:
    ~QXSkinVertexData() = default;
};

/// Deforms the active mesh of one 3D entity by bones. The entity owns it.
class QXSkin : public JxPoolObject
{
public:
    static std::unique_ptr<QXSkin> Make();
    virtual std::unique_ptr<QXSkin> MakeCopy() const = 0;

    /// The entity's world matrix at bind time.
    virtual void StoreObjectBindMatrix(const JxMat4& matrix) = 0;
    virtual void FetchObjectBindMatrix(JxMat4& matrix) const = 0;

    /// Bones that stay keep their content; vertices are all made anew.
    virtual void ResizeBones(int count) = 0;
    virtual void ResizeVertices(int count) = 0;
    virtual int CountBones() const = 0;
    virtual int CountVertices() const = 0;

    /// False without a main render context; the matrices stay as they are then.
    virtual bool BuildBoneMatrices(QXEngineContext* context) = 0;

    /// Write so many vertices, or all that the skin has, with strides in bytes. Normals may be null. False
    /// when there is nothing to write or to write to.
    virtual bool DeformPointsAndNormals(int count, void* points, int pointStride, void* normals,
                                        int normalStride) = 0;
    virtual bool DeformPoints(int count, void* points, int pointStride) = 0;

    /// The index must be in range.
    virtual QXSkinBoneData* FetchBoneRecord(int index) = 0;
    virtual QXSkinVertexData* FetchVertexRecord(int index) = 0;

    /// Follows a mesh that renumbers its vertices: the new index of each, negative for one that goes. Does
    /// nothing when the count isn't that of the skin.
    virtual void ReorderVertices(const std::int32_t* newIndexes, int count) = 0;

    /// Normals at rest: none, or one for each vertex. The fourth component is padding.
    virtual JxVec4* ResizeNormals(int count) = 0;
    virtual int CountNormals() const = 0;
    virtual void StoreNormal(int index, const JxVec3& normal) = 0;
    virtual JxVec4* FetchNormal(int index) = 0;

    /// One matrix for each bone and one more for influences without a bone.
    virtual JxMat4* FetchBoneMatrices() = 0;
    virtual void SetMatrixMode(QXSkinMatrixMode mode) = 0;
    virtual QXSkinMatrixMode QueryMatrixMode() const = 0;

    /// Makes the next drawing by the rasterizer's vertex blending work out the mesh's weights again.
    virtual void DropMeshWeights(RQX3dEntity* entity) = 0;

    /// Influences of each vertex; 0 until LimitInfluences has run since the last change of vertices.
    virtual int QueryInfluenceLimit() const = 0;
    virtual void BuildHardwareBoneMatrices(QXEngineContext* context) = 0;

    /// Cleans up weights and gives every vertex the same number of influences, at most the one given. Answers
    /// that number.
    virtual int LimitInfluences(int limit) = 0;

    /// Makes bones and the matrix for none fit that number of matrices.
    virtual void ReduceBoneCount(int matrixCount) = 0;

    /// Moves the vertices of the entity's active mesh to where the bones are now, or prepares the
    /// rasterizer's vertex blending. The render context may be null. False when there is nothing to deform.
    virtual bool DeformMesh(RQX3dEntity* entity, QXRenderContext* renderContext) = 0;
    /// Whether bones or the entity have moved since.
    virtual bool IsPoseOutdated(const RQX3dEntity& entity) const = 0;
    /// Whether the bones turn the faces inside out in the entity's frame.
    virtual bool IsPoseMirrored(const RQX3dEntity& entity) const = 0;

    /// Whether the rasterizer will blend the vertices of the entity's active mesh.
    virtual bool CanSkinInHardware(const RQX3dEntity* entity, const QXRenderContext* renderContext) const = 0;
    virtual void PrepareHardwareSkinning(QXRasterizerContext* rasterizer, RQX3dEntity* entity) = 0;

    /// Takes the normals that the mesh has in the pose at rest.
    virtual void CaptureRestNormals(QXMesh* mesh) = 0;

    /// Encloses the bones and what they move, in the entity's frame or, for null, in the world.
    virtual void ComputeBonesBox(JxBox& box, const RQX3dEntity* entity) const = 0;
    virtual int MemorySize() const = 0;

    /// Follows a mesh that numbers its vertices anew.
    virtual void SplitVertices(const QXVertexSplitMap& map) = 0;

    /// Bones and vertices, influences limited.
    virtual void Save(QXChunk& chunk) = 0;
    virtual void Load(QXChunk& chunk, const QXEngineContext* context) = 0;
    virtual void SaveNormals(QXChunk& chunk) const = 0;
    virtual void LoadNormals(QXChunk& chunk) = 0;
};

#pragma once

#include "entities/RQX3dEntity.h"

class QXMaterial;
struct BatchQuad;

/// How a 3D sprite turns towards the viewpoint before each drawing. Files hold the numbers.
struct QXSprite3DMode
{
    enum : int
    {
        Billboard = 0, ///< stands as the viewpoint does
        XRotate = 1,   ///< turns about the X axis of the world
        YRotate = 2,
        Orientable = 3, ///< stays as it is
    };
};

/// A rectangle in 3D space that shows a material. It lies in the entity's XY plane and is all of its shape:
/// meshes and forced boxes don't count.
class RQXSprite3D : public RQX3dEntity
{
public:
    explicit RQXSprite3D(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    bool WantsDrawing() const override;
    bool NeedsBlending() const override;
    bool TestFrustum(QXRenderContext* renderContext, std::uint32_t drawFlags) override;
    int IntersectRay(const JxVec3& origin, const JxVec3& end, QXRayHit* hit, const RQX3dEntity* reference,
                     std::uint32_t flags) override;
    void RecomputeBox(bool world) override;
    void ForceBox(const JxBox* box, bool local) override;
    JxBox GetRoomInAnyView() const override;

    virtual void SetSpriteMaterial(QXMaterial* newMaterial) { material = newMaterial; }
    virtual QXMaterial* GetSpriteMaterial() const { return material; }
    virtual void SetSpriteSize(const JxVec2& size);
    virtual void GetSpriteSize(JxVec2& out) const;
    /// Where the rectangle lies on the entity's origin: with its middle for 0, with an edge for 1 or -1.
    virtual void SetSpriteOffset(const JxVec2& newOffset);
    virtual void GetSpriteOffset(JxVec2& out) const { out = offset; }
    /// The texture coordinates at the edges.
    virtual void SetSpriteUVRect(const JxRect& rect) { uvRect = rect; }
    virtual void GetSpriteUVRect(JxRect& out) const { out = uvRect; }
    /// Takes a QXSprite3DMode.
    virtual void SetFacingMode(int mode) { facingMode = mode; }
    virtual int GetFacingMode() const { return facingMode; }

    /// Turns to who looks from the frame, as the facing mode says.
    void FaceViewpoint(const JxMat4& view);

protected:
    bool IsShapeShown() const override { return material != nullptr; }
    void DrawShape(QXRenderContext& renderContext, QXRasterizerContext& rasterizer) override;
    bool FindShapeBox(JxBox& box) override;
    void FileShape(QXRenderContext& renderContext, BatchPriorityGroup& group) override;
    bool CanBeBatched() const override;

private:
    bool TurnsToViewpoint() const
    {
        return facingMode >= QXSprite3DMode::Billboard && facingMode <= QXSprite3DMode::YRotate;
    }
    /// Where the rectangle stands in the world, and how it shows the material.
    BatchQuad DescribeQuad(const QXMaterial& shown) const;
    void PlaceBox(const JxVec2& size);

    QXMaterial* material = nullptr;
    int facingMode = QXSprite3DMode::Billboard;
    JxVec2 offset;
    JxRect uvRect{0, 0, 1, 1};
};

#pragma once

#include "Sources/objects/QXObjectArrays.h"
#include "entities/RQXRenderObject.h"
#include "mathlib/math/JxBox.h"
#include "mathlib/math/JxMat4.h"
#include "mathlib/math/JxRect.h"
#include "render/scene/RenderNode.h"

#include <functional>

enum class QXBoxVisibility : std::int32_t;
struct BatchPriorityGroup;
struct JxQuat;
struct QXRayHit;
class QXMesh;
class QXObjectAnimation;
class QXSkin;

/// Bits of a 3D entity's flag word, which is saved with it. Some belong to one class of entities.
struct QX3dEntityFlags
{
    enum : std::uint32_t
    {
        ReleasedAsTarget = 0x2, ///< was the target of a light or camera
        LightTarget = 0x100,    ///< is the target of a light
        CameraTarget = 0x200,   ///< is the target of a camera
        BlendHint = 0x400,      ///< keyed animations leave the entity alone
        KeepsPreviousTransform = 0x1000,
        KeepsViewRectangle = 0x2000, ///< cameras: the view becomes the whole window, whatever their aspect
        SkinUsesBindMatrix = 0x8000,
        HasOwningPlace = 0x10000, ///< in files
        HasParent = 0x20000,      ///< in files
        HasJointLimits = 0x40000, ///< in files of body parts
        HasUnitBox = 0x80000,     ///< helpers of an editor get a box of size 2 when they are loaded
        Portal = HasUnitBox,      ///< one sees from one place into another through it
        HasPriority = 0x100000,   ///< in files
        SkinsInHardware = 0x40000000,
        StepsItself = 0x80000000, ///< characters
    };
};

/// What a 3D entity knows about its drawing.
struct QX3dRenderFlags
{
    enum : std::uint32_t
    {
        Pickable = 0x1,
        Shown = 0x2, ///< follows the object's flag
        BoxCurrent = 0x4,
        BoxForced = 0x10,
        FrustumTested = 0x20, ///< is in view for the drawing that follows
        HasBox = 0x4000,
        BlendingForced = 0x10000,
        Moved = 0x20000,      ///< in the render manager's list of moved entities
        IsIdentity = 0x40000, ///< the world matrix is known to be the identity
        DepthWriteOff = 0x80000,
        DrawnFirst = 0x100000, ///< and never blended
        DepthTestAlways = 0x200000,
        InverseCurrent = 0x400000,
        IgnoresParent = 0x800000, ///< stays where it is when its parent moves
        Mirrored = 0x1000000,
        DepthOnly = 0x2000000,
        StencilOnly = 0x4000000,
        HiddenWithChildren = 0x10000000, ///< follows the object's flag
        CharacterSeen = 0x20000000,
        Settled = 0x40000000, ///< hasn't moved since the end of the last frame
    };
};

/// Second argument of RQX3dEntity::Draw and TestFrustum.
struct QX3dDrawFlags
{
    enum : std::uint32_t
    {
        ExtentsMask = 0xFF,  ///< any of these bits asks for the screen extents
        MatrixIsSet = 0x100, ///< the rasterizer has the entity's world matrix already
    };
};

/// Base of everything that has a place in 3D space: stands in a hierarchy, carries meshes of which one is
/// drawn, animations, a skin that deforms the mesh, and weights of its blend shapes.
///
/// The local matrix leads into the frame of the parent, the world matrix into the world; they agree after
/// every operation. Positions, vectors and rotations given with a reference entity are meant in its frame,
/// without one in the world. With keepChildren the children stay where they are, otherwise they move along.
class RQX3dEntity : public RQXRenderObject
{
public:
    explicit RQX3dEntity(QXEngineContext* context, const char* name = nullptr);
    ~RQX3dEntity() override;

    // QXObject

    void SetVisibility(std::uint32_t mode) override;
    bool IsHiddenByAncestor() const override;
    bool IsShown() const override;
    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void AfterLoad() override;
    void BeforeDestroy() override;
    void DropPendingDeletions() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    // RQXRenderObject

    bool WantsDrawing() const override;
    void SetDrawOrder(int order) override;
    int GetDrawOrder() const override;
    bool NeedsBlending() const override;

    // Hierarchy

    virtual int ChildCount() const;
    virtual RQX3dEntity* ChildAt(int index) const;
    /// Null makes the entity a root. False, and nothing changes, for the entity itself and all below it.
    virtual bool AttachToParent(RQX3dEntity* parent, bool keepWorld = true);
    virtual RQX3dEntity* GetParentEntity() const;
    virtual bool AttachChild(RQX3dEntity* child, bool keepWorld = true);
    /// Attaches the topmost 3D entities among the objects; what stands below one of them stays there.
    virtual bool AttachChildren(const JxArray<QXObject*>& objects, bool keepWorld = true);
    virtual bool DetachChild(RQX3dEntity* child);
    /// Compares numbers of children, level by level.
    virtual bool HasSameHierarchyShape(const RQX3dEntity* other, bool sameOrder) const;
    /// Walks everything below this entity, parents first: begin with null, go on with the last answer until
    /// that is null.
    virtual RQX3dEntity* NextInHierarchy(const RQX3dEntity* current) const;

    // Flags

    /// See QX3dEntityFlags.
    virtual std::uint32_t GetEntityFlags() const;
    virtual void SetEntityFlags(std::uint32_t flags);
    virtual void SetPickEnabled(bool on);
    virtual bool IsPickEnabled() const;

    /// Asks whether any part of the entity is in view. Takes QX3dDrawFlags.
    virtual bool TestFrustum(QXRenderContext* renderContext, std::uint32_t drawFlags);
    /// The same for the entity and all below it.
    virtual bool TestFrustumHierarchy(QXRenderContext* renderContext);

    virtual void SetBlendHint(bool on);
    virtual bool GetBlendHint() const;
    /// Answers of the last of these tests.
    virtual bool WasFullyInside() const;
    virtual bool WasFullyOutside() const;
    virtual void SetForcedBlending(bool on);
    /// See QX3dRenderFlags.
    virtual std::uint32_t GetRenderFlags() const;
    virtual void SetRenderFlags(std::uint32_t flags);
    /// Answers the new flags.
    virtual std::uint32_t ChangeRenderFlags(std::uint32_t set, std::uint32_t clear);

    // Meshes

    virtual QXMesh* GetActiveMesh() const;
    /// Makes the mesh (or none) the one that is drawn; answers the one before.
    virtual QXMesh* SelectMesh(QXMesh* mesh, bool addToList = true);
    virtual int MeshCount() const;
    virtual QXMesh* MeshAt(int index) const;
    virtual QXResult AttachMesh(QXMesh* mesh);
    /// -1 for a mesh that isn't listed. In place of the active mesh the first one left becomes active.
    virtual QXResult DetachMesh(QXMesh* mesh);

    // Transforms

    /// Turns the z axis towards the point and makes the x axis horizontal. The y axis goes to the side that
    /// is nearer to where it was, so it may come to point down; RQXCamera::RemoveRoll puts that right.
    virtual void AimAt(const JxVec3& point, const RQX3dEntity* reference = nullptr,
                       bool keepChildren = false);
    virtual void RotateAroundXYZ(float x, float y, float z, float angle,
                                 const RQX3dEntity* reference = nullptr, bool keepChildren = false);
    /// Turns about the entity's own position, by an angle in radians.
    virtual void RotateAround(const JxVec3& axis, float angle, const RQX3dEntity* reference = nullptr,
                              bool keepChildren = false);
    virtual void MoveByXYZ(float x, float y, float z, const RQX3dEntity* reference = nullptr,
                           bool keepChildren = false);
    virtual void MoveBy(const JxVec3& vector, const RQX3dEntity* reference = nullptr,
                        bool keepChildren = false);
    virtual void MultiplyScalingXYZ(float x, float y, float z, bool keepChildren = false, bool local = true);
    /// Scales along the entity's own axes. A factor of 0 becomes a tiny one, here and in SetScaling.
    virtual void MultiplyScaling(const JxVec3& scale, bool keepChildren = false, bool local = true);
    virtual void SetLocationXYZ(float x, float y, float z, const RQX3dEntity* reference = nullptr,
                                bool keepChildren = false);
    virtual void SetLocation(const JxVec3& position, const RQX3dEntity* reference = nullptr,
                             bool keepChildren = false);
    virtual void GetLocation(JxVec3& position, const RQX3dEntity* reference = nullptr) const;
    /// Gives the z, y and x axes new directions and keeps the scale. Without right it is up x direction.
    virtual void SetAxes(const JxVec3& direction, const JxVec3& up, const JxVec3* right = nullptr,
                         const RQX3dEntity* reference = nullptr, bool keepChildren = false);
    /// Directions of length 1. Each output may be null.
    virtual void GetAxes(JxVec3* direction, JxVec3* up, JxVec3* right = nullptr,
                         const RQX3dEntity* reference = nullptr) const;
    virtual void SetRotation(const JxQuat& rotation, const RQX3dEntity* reference = nullptr,
                             bool keepChildren = false, bool keepScaling = false);
    virtual void GetRotation(JxQuat& rotation, const RQX3dEntity* reference = nullptr) const;
    virtual void SetScalingXYZ(float x, float y, float z, bool keepChildren = false, bool local = true);
    virtual void SetScaling(const JxVec3& scale, bool keepChildren = false, bool local = true);
    /// Lengths of the axes.
    virtual void GetScaling(JxVec3& scale, bool local = true) const;
    virtual void BuildWorldTransform(const JxVec3& position, const JxVec3& scale, const JxQuat& rotation);
    /// The scale acts along the axes of scaleOrientation.
    virtual void BuildWorldTransformSheared(const JxVec3& position, const JxVec3& scale,
                                            const JxQuat& rotation, const JxQuat& scaleOrientation);
    virtual void BuildLocalTransform(const JxVec3& position, const JxVec3& scale, const JxQuat& rotation);
    virtual void BuildLocalTransformSheared(const JxVec3& position, const JxVec3& scale,
                                            const JxQuat& rotation, const JxQuat& scaleOrientation);

    /// Draws the entity with its skin, blend shapes and callbacks, unless it is out of view. Takes
    /// QX3dDrawFlags. False when there is nothing to draw or to draw on.
    virtual bool Draw(QXRenderContext* renderContext, std::uint32_t drawFlags);
    /// The number of faces that the line from origin to end hits; the hit record may be null.
    virtual int IntersectRay(const JxVec3& origin, const JxVec3& end, QXRayHit* hit,
                             const RQX3dEntity* reference = nullptr, std::uint32_t flags = 0);
    /// Where the entity was last drawn.
    virtual void GetScreenExtents(JxRect& out) const;

    /// The world matrix of the frame before, for entities that keep it; otherwise the present one.
    virtual const JxMat4& GetPreviousWorldTransform() const;
    virtual void SetLocalTransform(const JxMat4& matrix, bool keepChildren = false);
    virtual const JxMat4& GetLocalTransform() const;
    virtual void SetWorldTransform(const JxMat4& matrix, bool keepChildren = false);
    virtual const JxMat4& GetWorldTransform() const;
    virtual const JxMat4& GetWorldToLocal() const;
    /// From this entity's frame into that of the reference, and back.
    virtual void PointToFrame(JxVec3& out, const JxVec3& point, const RQX3dEntity* reference = nullptr) const;
    virtual void PointFromFrame(JxVec3& out, const JxVec3& point,
                                const RQX3dEntity* reference = nullptr) const;
    virtual void VectorToFrame(JxVec3& out, const JxVec3& vector,
                               const RQX3dEntity* reference = nullptr) const;
    virtual void VectorFromFrame(JxVec3& out, const JxVec3& vector,
                                 const RQX3dEntity* reference = nullptr) const;
    virtual void PointsToFrame(JxVec3* out, const JxVec3* points, int count,
                               const RQX3dEntity* reference = nullptr) const;
    virtual void PointsFromFrame(JxVec3* out, const JxVec3* points, int count,
                                 const RQX3dEntity* reference = nullptr) const;
    /// Takes over the reference's frame, or the world's, and moves the vertices of all meshes so that they
    /// stay where they are. Meshes that other entities have, too, are copied before.
    virtual void RebaseOnto(const RQX3dEntity* reference);

    /// The place that the entity belongs to, or null.
    virtual QXObject* GetOwningPlace() const;

    // Animations and skin

    virtual void AttachAnimation(QXObjectAnimation* animation);
    virtual void DetachAnimation(QXObjectAnimation* animation);
    virtual QXObjectAnimation* AnimationAt(int index) const;
    virtual int AnimationCount() const;

    /// A new empty skin in place of the present one. The entity owns it.
    virtual QXSkin* MakeSkin();
    /// False when there was none.
    virtual bool DropSkin();
    /// Moves the vertices of the active mesh to where the bones are now.
    virtual bool RefreshSkin();
    virtual QXSkin* GetSkinData() const;

    // Boxes

    virtual void RecomputeBox(bool world = true);
    virtual const JxBox& GetBox(bool local);
    /// Uses the box in place of that of the mesh; null ends that.
    virtual void ForceBox(const JxBox* box, bool local);
    /// Encloses the entity and everything below it.
    virtual const JxBox& GetSubtreeBox(bool local);
    /// The middle of the active mesh in the world; false, and the entity's position, without one.
    virtual bool GetCentre(JxVec3& out);
    virtual float GetBoundingRadius();

    // Blend shapes of the active mesh

    virtual void SetShapeWeight(int index, float weight);
    virtual void SetShapeWeightByName(const char* name, float weight);
    virtual float GetShapeWeight(int index) const;
    virtual float GetShapeWeightByName(const char* name) const;

    // For those who write a matrix themselves. The first two make the other matrix agree; with
    // invalidateAncestors the boxes of the entities above are renewed too.

    JxMat4& AccessLocalTransform() { return localMatrix; }
    JxMat4& AccessWorldTransform() { return worldMatrix; }
    void RecomputeWorldFromLocal(bool keepChildren = false, bool invalidateAncestors = true);
    void RecomputeLocalFromWorld(bool keepChildren = false, bool invalidateAncestors = true);
    /// After a change of the world position alone.
    void RecomputeLocalAfterMove(bool keepChildren = false, bool invalidateAncestors = true);

    /// Makes the entity and all below it members of the place and its scenes; 0 for no place.
    void SetOwningPlace(QXObjectId place);

    /// For the render manager, at the start of each frame.
    void RememberWorldTransform();
    /// -1 when this entity stands in front of the other as seen from the viewpoint, 1 when it stands behind,
    /// 0 when it does not matter.
    int CompareTransparentDepth(const RQX3dEntity& other, const JxVec3& viewpoint) const;

    RenderNode& GetNode() { return node; }
    const RenderNode& GetNode() const { return node; }
    const JxArray<float>& GetShapeWeights() const { return shapeWeights; }
    /// As the last RecomputeBox left them.
    const JxBox& GetOwnLocalBox() const { return localBox; }
    const JxBox& GetOwnWorldBox() const { return worldBox; }
    /// Holds that one whichever way the entity turns to its viewers.
    virtual JxBox GetRoomInAnyView() const { return worldBox; }
    /// Whether the box depends on others that may stand anywhere and move without a word: the bones of a
    /// skin.
    virtual bool FollowsOthers() const { return skin != nullptr; }
    /// Gives the active mesh this entity's present pose: it may have that of another entity, or the one in
    /// which this one was drawn.
    void RestorePose();
    /// Whether the faces of the active mesh are inside out, in the entity's frame or in the world.
    bool IsShapeMirrored(bool local) const;
    /// Runs callbacks right before the entity or its mesh is drawn. When they draw frames, these may turn the
    /// entity to another viewpoint and give its mesh the pose of another one: it gets its own back.
    void RunPreCallbacks(QXRenderContext& renderContext, const std::function<void()>& run);

protected:
    void EnterScene(QXScene* scene, bool withDependencies) override;
    void ExitScene(QXScene* scene, bool withDependencies) override;

    void ContextMaskChanged(bool propagate) override;

    /// To be called when the shape has changed.
    void InvalidateBox();

    /// Called when the entity has got another place seen from its parent.
    virtual void LocalMatrixChanged() {}

    // What the entity shows: its mesh, or the own shape of a derived class.

    virtual bool IsShapeShown() const;
    virtual void DrawShape(QXRenderContext& renderContext, QXRasterizerContext& rasterizer);
    /// Hands the shape to the render context's batches.
    virtual void FileShape(QXRenderContext& renderContext, BatchPriorityGroup& group);
    /// The box to look for in the view; false when there is nothing to see.
    virtual bool FindShapeBox(JxBox& box);
    virtual bool CanBeBatched() const;

    mutable std::uint32_t renderFlags =
        QX3dRenderFlags::Pickable | QX3dRenderFlags::Shown | QX3dRenderFlags::IsIdentity;

private:
    bool NoteVisibility(QXBoxVisibility visibility);
    void DrawIntoBatch(QXRenderContext& renderContext, BatchPriorityGroup& group);
    void DrawDirectly(QXRenderContext& renderContext);
    void DeformMesh(QXRenderContext* renderContext);
    void FitShapeWeights();
    void ListDraw(QXRenderContext& renderContext, const char* remark, float milliseconds) const;

    int FindInParent() const;
    static RQX3dEntity* NextBelow(const RQX3dEntity* top, const RQX3dEntity* current, bool descend);
    void WorldMatrixChanged(bool invalidateAncestors);
    void UpdateWorldMatrix();
    void FindMirroring();
    void UpdateLocalMatrix();
    void UpdateChildren(bool keepChildren);
    JxMat4 FrameIn(const RQX3dEntity* reference) const;
    JxMat4 FrameFrom(const RQX3dEntity* reference) const;

    void KeepPositionsOutOfFiles(bool on) const;
    void UnshareMeshes();
    bool SkinFitsMesh() const;
    void SaveShapeWeights(QXChunk& chunk) const;
    void SavePlacement(QXChunk& chunk);
    void SaveSkin(QXChunk& chunk, std::uint32_t flags) const;
    bool IsDepthOnly() const;
    void TakeRenderFlags(std::uint32_t flags);
    void LoadMeshes(QXChunk& chunk);
    void LoadPlacement(QXChunk& chunk);
    void LoadOldPlacement(QXChunk& chunk);
    void LoadSkin(QXChunk& chunk, const QXSceneFile* file);
    void DetachChildren(bool marked);

    // What a move touches in each entity below it stands together.
    mutable int indexInParent = 0; ///< at most; it falls when siblings leave
    RQX3dEntity* parent = nullptr;
    JxArray<RQX3dEntity*> children;
    JxMat4 localMatrix;
    JxMat4 worldMatrix;
    RenderNode node{this};

    mutable JxMat4 worldToLocal;
    std::uint32_t entityFlags = 0;
    QXObjectId owningPlace = 0;
    QXObjectPtrArray meshes;
    QXMesh* activeMesh = nullptr;
    QXObjectPtrArray animations;
    std::unique_ptr<QXSkin> skin;
    std::unique_ptr<JxMat4> previousWorldMatrix; ///< only with QX3dEntityFlags::KeepsPreviousTransform
    JxArray<float> shapeWeights;                 ///< one for each blend shape of the active mesh
    /// Of the active mesh when it got this entity's pose; 0 when it hasn't.
    std::uint32_t posedStamp = 0;

protected:
    // Derived classes that have a shape of their own keep it here.
    JxBox localBox;
    JxBox worldBox;
    JxBox subtreeBox;
    JxRect screenExtents;
};

/// A plain thing in 3D space.
class RQX3dObject : public RQX3dEntity
{
public:
    using RQX3dEntity::RQX3dEntity;

    QXClassId ClassId() const override;
};

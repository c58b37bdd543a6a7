/*
 * Saves, loads, copies and takes apart the state of an entity together with its references to
 * other objects. A chunk consists of sections that the save flags ask for, and LoadState reads
 * them in an order that matters: meshes, then placement, then the skin, which needs the active
 * mesh. PrepareSave names the objects for the file before SaveState writes, and AfterLoad moves
 * the skinned vertices. A copy begins in CopyFrom with the references of its source, which
 * RemapReferences then exchanges for copies. DropPendingDeletions lets go of whatever is marked
 * for deletion.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "animation/QXObjectAnimation.h"
#include "animation/QXSkin.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/RQXMesh.h"

#include <algorithm>

namespace {
using EntityFlags = QX3dEntityFlags;
using RenderFlags = QX3dRenderFlags;

/// Sections of the chunk. Save flags with the same bits ask for them.
struct Sections
{
    enum : std::uint32_t
    {
        SkinNormals = 0x1000,
        Animations = 0x2000,
        Meshes = 0x4000,
        Parent = 0x8000,
        OldFlags = 0x10000,
        OldMatrix = 0x20000,
        SkinMode = 0x20000, ///< only as a save flag
        Placement = 0x100000,
        Skin = 0x200000,
        // The bits of Skin and SkinMode together, 0x200000 and 0x20000. As a section of its own it
        // cannot be mistaken for the old matrix, which has the value of SkinMode.
        SkinModeWithSkin = 0x220000,
        // Names a section only. It is no set of bits to be tested in save flags.
        ShapeWeights = 0x4FAE17D7,
        // Covers bits 12 to 21, from SkinNormals at 0x1000 up to Skin at 0x200000. SaveState uses
        // it to see whether a state in memory wants more than the base class writes.
        Any = 0x3FF000,
    };
};

constexpr std::uint32_t SaveChildren = 0x40000;
constexpr std::uint32_t AllSaveFlags = ~0u;

constexpr std::uint32_t NotLoadedEntityFlags = EntityFlags::KeepsPreviousTransform | 0x20;

/// Flags that neither a load nor a copy takes over.
constexpr std::uint32_t MomentaryFlags = RenderFlags::BoxCurrent | RenderFlags::BoxForced |
                                         RenderFlags::HasBox | RenderFlags::InverseCurrent |
                                         RenderFlags::IgnoresParent;
constexpr std::uint32_t LoadedRenderFlags = ~(MomentaryFlags | RenderFlags::StencilOnly);
// Also leaves out bits 8 to 15 of flags that come from the old section.
constexpr std::uint32_t OldRenderFlags = ~(MomentaryFlags | 0xFF00);

/// Dependency options of the class.
struct Options
{
    enum : std::uint32_t
    {
        Meshes = 1,
        Children = 2,
        Animations = 4,
    };
};
} // namespace

// Saving

void RQX3dEntity::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    // Files hold children in their order, whichever of them a scene names first.
    if (parent != nullptr && parent->ComesWithScene(*file)) {
        // Goes back to the nearest sibling that the file already has and adds those between it and
        // this entity. With children A, B, C and D, where A was added and D is this one, the index
        // goes from 3 to 1, and then B and C are added.
        int i = FindInParent();
        while (i > 0 && !file->WasAdded(parent->children[i - 1]->GetId()))
            --i;
        for (; parent->children[i] != this; ++i)
            file->AddObject(parent->children[i], AllSaveFlags);
    }
    RQXRenderObject::PrepareSave(file, flags);
    if ((flags & Sections::Meshes) != 0 && ClassId() != QXClassIds::Curve)
        file->AddObjectArray(meshes.begin(), meshes.Count(), flags);
    if ((flags & Sections::Animations) != 0)
        file->AddObjectArray(animations.begin(), animations.Count(), flags);
    // The mesh may leave its positions out only when the skin is saved as well and knows each of
    // its vertices. Otherwise the flag is taken off, or the positions would be in neither of the
    // two.
    if (skin != nullptr)
        KeepPositionsOutOfFiles((flags & Sections::Skin) != 0 && SkinFitsMesh());
    if ((flags & SaveChildren) != 0) {
        for (int i = 0; i < children.Count(); ++i)
            file->AddObject(children[i], AllSaveFlags);
    }
}

std::unique_ptr<QXChunk> RQX3dEntity::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = RQXRenderObject::SaveState(file, flags);
    // A state in memory that asks for none of the sections is complete with the base part.
    if (file == nullptr && (flags & Sections::Any) == 0)
        return base;

    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::Entity3d, file);
    // In memory the section is written even without meshes, so that loading the state also empties
    // the list. A file does without an empty one.
    if ((flags & Sections::Meshes) != 0 && ClassId() != QXClassIds::Curve &&
        (file == nullptr || activeMesh != nullptr || !meshes.IsEmpty())) {
        chunk->BeginSection(Sections::Meshes);
        chunk->PutObject(activeMesh);
        meshes.Save(*chunk);
        if (activeMesh != nullptr && !shapeWeights.IsEmpty())
            SaveShapeWeights(*chunk);
    }
    if ((flags & Sections::Animations) != 0 && !animations.IsEmpty()) {
        chunk->BeginSection(Sections::Animations);
        animations.Save(*chunk);
    }
    if ((flags & Sections::Placement) != 0)
        SavePlacement(*chunk);
    if ((flags & Sections::Parent) != 0 && parent != nullptr) {
        chunk->BeginSection(Sections::Parent);
        chunk->PutObject(parent);
    }
    if (skin != nullptr) {
        // The skin writes only what the flags ask for, so a state may hold its matrix mode without
        // its vertices.
        SaveSkin(*chunk, flags);
        // The mesh stands before the entity, so its chunk is ready, and the next file may hold it alone.
        if (file != nullptr)
            KeepPositionsOutOfFiles(false);
    }
    SaveShapeWeights(*chunk);

    return QXEndState(std::move(chunk), ClassId() == QXClassIds::Entity3d);
}

void RQX3dEntity::SaveShapeWeights(QXChunk& chunk) const
{
    chunk.BeginSection(Sections::ShapeWeights);
    chunk.PutInt(shapeWeights.Count());
    for (const float weight : shapeWeights)
        chunk.PutFloat(weight);
}

void RQX3dEntity::SavePlacement(QXChunk& chunk)
{
    const QXObject* place = GetOwningPlace();
    const int priority = node.GetPriority();
    // These three flags tell LoadPlacement which of the optional values follow, so they are worked
    // out anew from the present state before they are written.
    entityFlags &= ~(EntityFlags::HasParent | EntityFlags::HasOwningPlace | EntityFlags::HasPriority);
    if (parent != nullptr)
        entityFlags |= EntityFlags::HasParent;
    if (place != nullptr)
        entityFlags |= EntityFlags::HasOwningPlace;
    // A load takes the highest one for what is drawn first.
    if (priority != 0 || (renderFlags & RenderFlags::DrawnFirst) != 0)
        entityFlags |= EntityFlags::HasPriority;

    chunk.BeginSection(Sections::Placement);
    chunk.PutDword(entityFlags);
    chunk.PutDword(renderFlags);
    // Three numbers for each row, twelve in all. LoadPlacement reads the values in exactly this
    // order.
    for (int row = 0; row < 4; ++row)
        chunk.PutVec3(worldMatrix.GetRow(row));
    if (place != nullptr)
        chunk.PutObject(place);
    if (parent != nullptr)
        chunk.PutObject(parent);
    // An entity that is drawn first with a priority of 0 has the flag too, so the 0 is written.
    // Without it the load would choose MaxPriority.
    if ((entityFlags & EntityFlags::HasPriority) != 0)
        chunk.PutInt(priority);
}

void RQX3dEntity::SaveSkin(QXChunk& chunk, std::uint32_t flags) const
{
    if ((flags & Sections::Skin) != 0) {
        chunk.BeginSection(Sections::Skin);
        skin->Save(chunk);
    }
    if ((flags & Sections::SkinNormals) != 0 && skin->CountNormals() > 0) {
        chunk.BeginSection(Sections::SkinNormals);
        skin->SaveNormals(chunk);
    }
    // Either flag is enough, so the mode goes along with the skin or stands alone.
    if ((flags & (Sections::Skin | Sections::SkinMode)) != 0) {
        chunk.BeginSection(Sections::SkinModeWithSkin);
        chunk.PutDword(static_cast<std::uint32_t>(skin->QueryMatrixMode()));
    }
}

// Loading

QXResult RQX3dEntity::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    RQXRenderObject::LoadState(chunk, file);
    // Asked before the flags are loaded, since the load replaces them. Only states in memory keep
    // this, and the flags are put back at the end.
    const bool keepsDepthOnly = file == nullptr && IsDepthOnly();

    // Without the section the present animations stay. With it they are replaced, and objects of
    // another class are passed over.
    if (chunk->FindSection(Sections::Animations)) {
        animations.Clear();
        for (QXObject* object : chunk->FetchObjectArray(GetContext())) {
            if (QXObjectDerivesFrom(object, QXClassIds::ObjectAnimation))
                animations.AddIfAbsent(object);
        }
    }
    if (chunk->FindSection(Sections::Meshes))
        LoadMeshes(*chunk);
    // Chunks without this section are read by way of the separate older ones.
    if (chunk->FindSection(Sections::Placement))
        LoadPlacement(*chunk);
    else
        LoadOldPlacement(*chunk);
    // Comes after the meshes, because the skin is matched with the active mesh.
    LoadSkin(*chunk, file);

    if ((entityFlags & EntityFlags::HasUnitBox) != 0 && HasObjectFlags(QXObjectFlags::WorkingObject)) {
        // A cube with sides of 2 around the origin, forced in the entity's own frame.
        const JxBox box{{1.0f, 1.0f, 1.0f}, {-1.0f, -1.0f, -1.0f}};
        ForceBox(&box, true);
    }
    if (keepsDepthOnly)
        ChangeRenderFlags(RenderFlags::DepthOnly | RenderFlags::DrawnFirst, 0);
    return chunk->LoadResult();
}

/// Whether the entity is drawn into the depth buffer only because an attribute says so.
bool RQX3dEntity::IsDepthOnly() const
{
    constexpr std::uint32_t flags = RenderFlags::DepthOnly | RenderFlags::DrawnFirst;
    // Both flags and the attribute are needed. An entity that merely has the flags takes those of
    // the loaded state.
    return (renderFlags & flags) == flags && GetContext() != nullptr &&
           HasAttribute(GetContext()->GetAttributeManager()->GetAttributeTypeByName("ZBuffer Only"));
}

void RQX3dEntity::LoadMeshes(QXChunk& chunk)
{
    // The active mesh stands before the list in the section, so it has to be fetched first.
    QXMesh* active = QXCastObject<QXMesh>(chunk.FetchObject(GetContext()), QXClassIds::Mesh);
    meshes.Clear();
    for (QXObject* object : chunk.FetchObjectArray(GetContext())) {
        if (QXObjectDerivesFrom(object, QXClassIds::Mesh))
            meshes.AddIfAbsent(object);
    }
    // Going by way of null empties the weights, so none are carried over from the former mesh. It
    // also keeps the next call from returning early when the same mesh was active, which would
    // leave it out of the list that was just cleared.
    SelectMesh(nullptr, true);
    SelectMesh(active, true);
    if (active == nullptr || !chunk.FindSection(Sections::ShapeWeights))
        return;
    // The saved count need not be that of the mesh's shapes. FitShapeWeights evens it out before
    // the mesh is deformed.
    shapeWeights.Resize(chunk.FetchCount());
    for (float& weight : shapeWeights)
        weight = chunk.FetchFloat();
}

/// Which of the moments' flags the entity has is its own matter, above all whether the render manager lists
/// it. Whether it is mirrored follows from its matrix.
void RQX3dEntity::TakeRenderFlags(std::uint32_t flags)
{
    constexpr std::uint32_t own = RenderFlags::Moved | RenderFlags::Settled | RenderFlags::Mirrored;
    // Takes the given flags except for the three own ones, whose present values stay.
    SetRenderFlags((flags & ~own) | (renderFlags & own));
}

void RQX3dEntity::LoadPlacement(QXChunk& chunk)
{
    // Kept as it was saved, because its bits decide below which values are read from the chunk.
    const std::uint32_t savedFlags = chunk.FetchDword();
    SetEntityFlags(savedFlags & ~NotLoadedEntityFlags);
    const std::uint32_t savedRenderFlags = chunk.FetchDword();
    JxMat4 matrix;
    for (int row = 0; row < 4; ++row) {
        JxVec3 vector;
        chunk.FetchVec3(vector);
        matrix.SetRow(row, vector);
    }

    // Whether the entity is shown comes from the object flags, which the base class has loaded by
    // now, and not from the saved render flags.
    std::uint32_t loaded =
        savedRenderFlags & LoadedRenderFlags & ~(RenderFlags::Shown | RenderFlags::HiddenWithChildren);
    if (HasObjectFlags(QXObjectFlags::Shown))
        loaded |= RenderFlags::Shown;
    if (HasObjectFlags(QXObjectFlags::HiddenWithChildren))
        loaded |= RenderFlags::HiddenWithChildren;
    // No state holds the box that callers force on what they draw themselves, so it stays.
    if ((savedRenderFlags & renderFlags & RenderFlags::BoxForced) != 0)
        loaded |= RenderFlags::BoxForced | RenderFlags::HasBox;
    TakeRenderFlags(loaded);

    // Read all the same, because the parent and the priority follow it in the chunk.
    if ((savedFlags & EntityFlags::HasOwningPlace) != 0)
        chunk.FetchObjectId(); // follows from the parent
    RQX3dEntity* newParent = nullptr;
    if ((savedFlags & EntityFlags::HasParent) != 0)
        newParent = QXCastObject<RQX3dEntity>(chunk.FetchObject(GetContext()), QXClassIds::Entity3d);
    // When the saved parent now stands below this entity, attaching fails, as it would close a
    // circle. If this is A with B as its child and the state puts A under B, B first becomes a
    // root and then takes A.
    if (!AttachToParent(newParent, true) && newParent != nullptr && newParent != this) {
        // It stands below this entity until its own state is loaded.
        newParent->AttachToParent(nullptr, true);
        AttachToParent(newParent, true);
    }
    const int usualPriority = (loaded & RenderFlags::DrawnFirst) != 0 ? RenderNode::MaxPriority : 0;
    // A saved priority counts even when it is 0. Otherwise DrawnFirst decides between MaxPriority
    // and 0.
    node.SetPriority((savedFlags & EntityFlags::HasPriority) != 0 ? chunk.FetchInt() : usualPriority);
    // The saved matrix is the one in the world, so it is set last, when the parent is settled.
    SetWorldTransform(matrix, true);
}

void RQX3dEntity::LoadOldPlacement(QXChunk& chunk)
{
    RQX3dEntity* newParent = nullptr;
    if (chunk.FindSection(Sections::Parent))
        newParent = QXCastObject<RQX3dEntity>(chunk.FetchObject(GetContext()), QXClassIds::Entity3d);
    // Without the section the entity becomes a root.
    AttachToParent(newParent, true);

    if (chunk.FindSection(Sections::OldFlags)) {
        SetEntityFlags(chunk.FetchDword());
        TakeRenderFlags(chunk.FetchDword() & OldRenderFlags);
    }
    if (chunk.FindSection(Sections::OldMatrix)) {
        // One word stands before the matrix and is not used.
        chunk.SkipWords(1);
        JxMat4 matrix;
        chunk.FetchMatrix(matrix);
        SetWorldTransform(matrix, true);
    }
}

void RQX3dEntity::LoadSkin(QXChunk& chunk, const QXSceneFile* file)
{
    std::unique_ptr<QXSkin> replaced;
    const bool isNew = chunk.FindSection(Sections::Skin);
    if (isNew) {
        // MakeSkin throws the present skin away, so a copy is kept for BringFromState, which gets
        // both the new skin and the one it replaces. A load from a file does not need it.
        if (file == nullptr && skin != nullptr)
            replaced = skin->MakeCopy();
        MakeSkin()->Load(chunk, GetContext());
        // Half a skin would tear the mesh apart.
        if (chunk.IsDamaged())
            DropSkin();
    }
    // A former skin would go on moving the vertices. Files may hold the placement of an entity alone, and
    // states in memory may be older than the skin.
    if (!isNew && file != nullptr && chunk.FindSection(Sections::Meshes))
        DropSkin();
    // There may be no skin in the chunk or on the entity, or a damaged one was just dropped. A
    // skin from before the load goes on, as the sections below may change it without replacing it.
    if (skin == nullptr)
        return;
    if (chunk.FindSection(Sections::SkinNormals))
        skin->LoadNormals(chunk);
    if (chunk.FindSection(Sections::SkinModeWithSkin))
        skin->SetMatrixMode(static_cast<QXSkinMatrixMode>(chunk.FetchDword()));
    if (isNew && file == nullptr && activeMesh != nullptr)
        static_cast<const RQXMesh*>(activeMesh)->BringFromState(*skin, replaced.get());
}

void RQX3dEntity::AfterLoad()
{
    RQXRenderObject::AfterLoad();
    for (QXObject* animation : animations)
        static_cast<QXObjectAnimation*>(animation)->FillMissingScaleKey(*this);
    // Here the skin can move the vertices of the mesh. Once it has done so the mesh has positions
    // of its own again, and they may go into files.
    if (RefreshSkin())
        KeepPositionsOutOfFiles(false);
}

// Other objects

QXResult RQX3dEntity::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = RQXRenderObject::CollectDependencies(walk, nested);
    if (result != QXResults::Ok)
        return result;

    const std::uint32_t options = walk.GetClassOptions(QXClassIds::Entity3d);
    if ((options & Options::Meshes) != 0)
        meshes.CollectDependencies(walk);
    if ((options & Options::Children) != 0) {
        for (RQX3dEntity* child : children)
            child->CollectDependencies(walk, true);
    }
    if ((options & Options::Animations) != 0)
        animations.CollectDependencies(walk);
    // A skinned mesh is of no use without what moves it, so the option for meshes brings in the
    // active mesh and the bones, too. Bones without an entity are passed over.
    if (skin != nullptr && (options & Options::Meshes) != 0) {
        if (activeMesh != nullptr)
            activeMesh->CollectDependencies(walk, true);
        for (int i = 0; i < skin->CountBones(); ++i) {
            if (RQX3dEntity* bone = skin->FetchBoneRecord(i)->FetchBoneEntity())
                bone->CollectDependencies(walk, true);
        }
    }
    return QXResults::Ok;
}

/// Attaches a copied entity to the copy of its parent, when there is one.
static void FollowParent(RQX3dEntity& entity, const QXDependencyContext& walk)
{
    RQX3dEntity* parent = entity.GetParentEntity();
    // An object that was not copied comes back as itself, so the entity then stays with the parent
    // it has.
    RQX3dEntity* copy = static_cast<RQX3dEntity*>(walk.GetCopy(parent));
    if (copy != parent)
        entity.AttachToParent(copy, true);
}

QXResult RQX3dEntity::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = RQXRenderObject::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;

    std::uint32_t options = walk.GetClassOptions(QXClassIds::Entity3d);
    // Body parts go to the copy of their parent whatever the options say.
    if (QXObjectDerivesFrom(this, QXClassIds::BodyPart))
        options |= Options::Children;
    // The copied skin belongs to the active mesh, so with a skin the meshes are exchanged even
    // when the option is off.
    if ((options & Options::Meshes) != 0 || skin != nullptr) {
        meshes.Remap(walk);
        // The list has the copy already, so it is not added again. SelectMesh carries the weights
        // over by the names of the shapes, so the expression survives.
        SelectMesh(static_cast<QXMesh*>(walk.GetCopy(activeMesh)), false);
    }
    if ((options & Options::Children) != 0)
        FollowParent(*this, walk);
    if ((options & Options::Animations) != 0)
        animations.Remap(walk);
    for (int i = 0; skin != nullptr && i < skin->CountBones(); ++i) {
        QXSkinBoneData* bone = skin->FetchBoneRecord(i);
        RQX3dEntity* entity = bone->FetchBoneEntity();
        RQX3dEntity* copy = static_cast<RQX3dEntity*>(walk.GetCopy(entity));
        // A bone that was not copied goes on moving both skins.
        if (copy == entity)
            continue;
        bone->AttachBoneEntity(copy);
        // The bones may have been copied without the option for children, so each is put under the
        // copy of its parent here. Otherwise the copied skeleton would still hang on the original
        // one.
        FollowParent(*copy, walk);
    }
    return QXResults::Ok;
}

QXResult RQX3dEntity::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const RQX3dEntity& source = static_cast<const RQX3dEntity&>(from);
    SetEntityFlags(source.entityFlags);
    const QXResult result = RQXRenderObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;

    // The flags of the forced box are not among those taken over, so an entity without a mesh gets
    // its box by ForceBox further down.
    TakeRenderFlags(source.renderFlags & ~MomentaryFlags);
    AttachToParent(source.parent, true);
    SetDrawOrder(source.GetDrawOrder());
    SetWorldTransform(source.worldMatrix, true);
    meshes = source.meshes;
    SelectMesh(source.activeMesh, true);
    if (activeMesh == nullptr && (source.renderFlags & RenderFlags::BoxForced) != 0)
        ForceBox(&source.localBox, true);
    // Has to follow SelectMesh, which writes new weights for the mesh it selects.
    shapeWeights = source.shapeWeights;
    if ((walk.GetClassOptions(QXClassIds::Entity3d) & Options::Animations) != 0) {
        for (int i = 0; i < source.AnimationCount(); ++i)
            AttachAnimation(source.AnimationAt(i));
    }
    // The copied skin still refers to the bones of the source until RemapReferences has run.
    if (source.skin != nullptr)
        skin = source.skin->MakeCopy();
    return QXResults::Ok;
}

void RQX3dEntity::EnterScene(QXScene* scene, bool withDependencies)
{
    RQXRenderObject::EnterScene(scene, withDependencies);
    if (!withDependencies)
        return;
    const auto join = [scene](QXObject* object) {
        static_cast<QXSceneObject*>(object)->JoinScene(scene, true);
    };
    QXForEachLiving(meshes, join);
    QXForEachLiving(animations, join);
    QXForEachLiving(children, [scene](RQX3dEntity* child) {
        // A child that is in the scene already is left alone, with all that hangs on it.
        if (!child->BelongsToScene(scene))
            child->JoinScene(scene, true);
    });
}

void RQX3dEntity::ExitScene(QXScene* scene, bool withDependencies)
{
    RQXRenderObject::ExitScene(scene, withDependencies);
    if (!withDependencies)
        return;
    const auto leave = [scene](QXObject* object) {
        static_cast<QXSceneObject*>(object)->LeaveScene(scene, true);
    };
    // Meshes and animations leave along with the entity. Its children stay in the scene, although
    // EnterScene brings them in.
    QXForEachLiving(meshes, leave);
    QXForEachLiving(animations, leave);
}

bool RQX3dEntity::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    QXObject* const wanted = const_cast<QXObject*>(object);
    if (classId == QXClassIds::ObjectAnimation && animations.Contains(wanted))
        return true;
    // Both kinds of meshes stand in the one list. Other classes are left to the base class.
    if ((classId == QXClassIds::Mesh || classId == QXClassIds::PatchMesh) && meshes.Contains(wanted))
        return true;
    return RQXRenderObject::ReferencesObject(object, classId);
}

void RQX3dEntity::BeforeDestroy()
{
    RQXRenderObject::BeforeDestroy();
    // Children that live on become roots. Those marked for deletion stay where they are, since
    // they go as well.
    DetachChildren(false);
    // A parent that is marked too need not be told, so the link to it stays.
    if (parent != nullptr && !parent->IsMarkedForDeletion())
        AttachToParent(nullptr, true);
    // The node of an entity without a parent may still hang under another node, which would keep a
    // pointer to it.
    if (parent == nullptr && node.GetParent() != nullptr)
        node.GetParent()->RemoveChild(node);
}

/// Makes all children roots that are marked for deletion, or all that are not.
void RQX3dEntity::DetachChildren(bool marked)
{
    // Runs backwards because a child that is detached leaves the list, and those behind it move
    // up.
    for (int i = children.Count() - 1; i >= 0; --i) {
        if (children[i]->IsMarkedForDeletion() == marked)
            children[i]->AttachToParent(nullptr, true);
    }
}

void RQX3dEntity::DropPendingDeletions()
{
    RQXRenderObject::DropPendingDeletions();
    meshes.DropDeleted();
    animations.DropDeleted();
    // SelectMesh still reads the names and flags of the old mesh, so this has to happen while the
    // marked mesh exists.
    if (activeMesh != nullptr && activeMesh->IsMarkedForDeletion())
        SelectMesh(nullptr, false);
    for (int i = 0; skin != nullptr && i < skin->CountBones(); ++i) {
        QXSkinBoneData* bone = skin->FetchBoneRecord(i);
        if (const RQX3dEntity* entity = bone->FetchBoneEntity();
            entity != nullptr && entity->IsMarkedForDeletion())
            bone->AttachBoneEntity(nullptr);
    }
    // A clear-all calls no BeforeDestroy, so an entity that survives it leaves the others by itself.
    if (GetContext()->IsClearingAll()) {
        // The reverse of BeforeDestroy: this entity lives on, so here it is the marked children
        // that are let go, and then a marked parent.
        DetachChildren(true);
        if (parent != nullptr && parent->IsMarkedForDeletion())
            AttachToParent(nullptr, true);
    }
}

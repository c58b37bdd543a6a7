/*
 * Gives cameras and lights a target to aim at. The target is kept as an object id and looked up at
 * each use, so an entity that is gone reads as no target instead of leaving a dangling pointer.
 * Rules<Base> supplies what differs between the two classes. The overrides for saving, loading,
 * copying and scene changes run Base's version first and then deal with the target.
 */
#include "entities/AimingEntity.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "entities/RQXCamera.h"
#include "entities/RQXLight.h"

namespace {
struct AimRules
{
    QXClassId classId;
    std::uint32_t targetFlag; ///< on the target, of QX3dEntityFlags
    std::uint32_t section;    ///< that holds the target, and the save flag that asks for it
    std::uint32_t saveFlags;  ///< that ask for a chunk of the class
};

// Has no value in general, so a Base without a specialization of its own doesn't compile.
template <class Base>
constexpr AimRules Rules;
// The section bit is also one of the saveFlags bits, 0x80000000 within 0xF0000000 here, so a
// request for the target is a request for the chunk too. The camera's values keep the same rule.
template <>
constexpr AimRules Rules<RQXLight> = {QXClassIds::TargetLight, QX3dEntityFlags::LightTarget, 0x80000000,
                                      0xF0000000};
template <>
constexpr AimRules Rules<RQXCamera> = {QXClassIds::TargetCamera, QX3dEntityFlags::CameraTarget, 0x10000000,
                                       0x70000000};

/// Dependency option of the classes.
constexpr std::uint32_t TargetOption = 1;
} // namespace

template <class Base>
AimingEntity<Base>::~AimingEntity()
{
    // The former target, if it still exists, is marked as released.
    AimingEntity::SetAimTarget(nullptr);
}

template <class Base>
QXClassId AimingEntity<Base>::ClassId() const
{
    return Rules<Base>.classId;
}

template <class Base>
RQX3dEntity* AimingEntity<Base>::GetAimTarget() const
{
    if (target == 0 || this->GetContext() == nullptr)
        return nullptr;
    // The cast gives null when the id leads to an object of another class.
    return QXCastObject<RQX3dEntity>(this->GetContext()->GetObject(target), QXClassIds::Entity3d);
}

template <class Base>
void AimingEntity<Base>::SetAimTarget(RQX3dEntity* entity)
{
    RQX3dEntity* const previous = GetAimTarget();
    // Setting the same target again leaves its flags alone. Null always goes on, even when the
    // previous target can't be found, so that a stale id is still reset to 0 below.
    if (entity == this || (entity != nullptr && entity == previous))
        return;
    constexpr std::uint32_t isTarget = Rules<Base>.targetFlag;
    constexpr std::uint32_t wasTarget = QX3dEntityFlags::ReleasedAsTarget;
    if (previous != nullptr)
        previous->SetEntityFlags((previous->GetEntityFlags() & ~isTarget) | wasTarget);
    if (entity != nullptr)
        entity->SetEntityFlags((entity->GetEntityFlags() & ~wasTarget) | isTarget);
    target = entity != nullptr ? entity->GetId() : 0;
}

template <class Base>
void AimingEntity<Base>::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    Base::PrepareSave(file, flags);
    file->AddObject(GetAimTarget(), flags);
}

template <class Base>
std::unique_ptr<QXChunk> AimingEntity<Base>::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = Base::SaveState(file, flags);
    // A save without a file that asks for nothing of this class gets Base's chunk unchanged. With
    // a file the chunk is always continued, but the target goes into it just when its section bit
    // is set.
    if (file == nullptr && (flags & Rules<Base>.saveFlags) == 0)
        return base;

    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), Rules<Base>.classId, file);
    if ((flags & Rules<Base>.section) != 0) {
        chunk->BeginSection(Rules<Base>.section);
        chunk->PutObject(GetAimTarget());
    }
    chunk->Finish();
    return chunk;
}

template <class Base>
QXResult AimingEntity<Base>::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    Base::LoadState(chunk, file);
    // Without the section the present target stays. The id is stored directly, so no entity's
    // flags change here, unlike in SetAimTarget.
    if (chunk->FindSection(Rules<Base>.section))
        target = chunk->FetchObjectId();
    return chunk->LoadResult();
}

template <class Base>
void AimingEntity<Base>::DropMissingReferences()
{
    Base::DropMissingReferences();
    if (GetAimTarget() == nullptr)
        target = 0;
}

template <class Base>
int AimingEntity<Base>::MemorySize() const
{
    return Base::MemorySize() + 4;
}

template <class Base>
bool AimingEntity<Base>::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    // The null check keeps a null object from matching a missing target.
    return (object != nullptr && object == GetAimTarget()) || Base::ReferencesObject(object, classId);
}

template <class Base>
QXResult AimingEntity<Base>::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    // The scope takes the nested argument, so Base gets false. The target starts a nested walk of
    // its own, and just when the options for this class ask for it.
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = Base::CollectDependencies(walk, false);
    if (result != QXResults::Ok)
        return result;
    RQX3dEntity* const entity = GetAimTarget();
    if (entity != nullptr && (walk.GetClassOptions(Rules<Base>.classId) & TargetOption) != 0)
        entity->CollectDependencies(walk, true);
    return QXResults::Ok;
}

template <class Base>
QXResult AimingEntity<Base>::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = Base::RemapReferences(walk);
    // CopyFrom takes over the source's target id as it is; here it can change to the id of the
    // target's own copy.
    if (result == QXResults::Ok)
        walk.RemapId(target);
    return result;
}

template <class Base>
QXResult AimingEntity<Base>::CopyFrom(const QXObject& source, QXDependencyContext& walk)
{
    const QXResult result = Base::CopyFrom(source, walk);
    if (result == QXResults::Ok)
        target = static_cast<const AimingEntity&>(source).target;
    return result;
}

// Two lights may aim at each other: each joins and leaves once.

template <class Base>
void AimingEntity<Base>::EnterScene(QXScene* scene, bool withDependencies)
{
    Base::EnterScene(scene, withDependencies);
    RQX3dEntity* const entity = GetAimTarget();
    // When A and B aim at each other, A brings in B, and B finds A in the scene already, which
    // ends the recursion. ExitScene mirrors this.
    if (withDependencies && entity != nullptr && !entity->BelongsToScene(scene))
        entity->JoinScene(scene, true);
}

template <class Base>
void AimingEntity<Base>::ExitScene(QXScene* scene, bool withDependencies)
{
    Base::ExitScene(scene, withDependencies);
    RQX3dEntity* const entity = GetAimTarget();
    if (withDependencies && entity != nullptr && entity->BelongsToScene(scene))
        entity->LeaveScene(scene, true);
}

// The members are defined in this source file, so each Base that others use has to be instantiated
// here.
template class AimingEntity<RQXCamera>;
template class AimingEntity<RQXLight>;

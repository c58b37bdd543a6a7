/*
 * Keeps the members of a scene in a table keyed by object id, with each member's flags and an
 * optional saved state, and carries activation through to the objects themselves. Membership is
 * recorded twice, as a table entry and as a mark on the object, and entry lookups need both to
 * agree. Additions go through AddEntry, which writes entry and mark, after which pending flags are
 * applied and an event is sent or collected for a batch. Activation changes the entry flag in
 * whichever scene it is asked for, but reaches the behaviour manager, the scripts and the saved
 * state just while the scene is the context's current one.
 */
#include "behavior/scenes/QXScene.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXBehaviorManager.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/QXBehavior.h"
#include "behavior/scenes/QXLevel.h"

namespace {
// Fixed figures for the estimate in MemorySize, not sizeof values, so they don't follow changes to
// the classes.
constexpr int BareSize = 112;
constexpr int ChunkSize = 24;
constexpr int EntrySize = 20;
constexpr int ScenePriority = 30000;
constexpr int TableBuckets = 16;
} // namespace

// A fresh entry starts with flags 0x01 | 0x40 = 0x41 and no saved state. With a null object the id
// is 0, which is how Reset empties an entry.
void QXSceneEntry::Init(const QXObject* object)
{
    objectId = object != nullptr ? object->GetId() : 0;
    initialState.reset();
    flags = QXSceneEntryFlags::Default;
}

void QXSceneEntry::Reset()
{
    Init(nullptr);
}

QXScene::QXScene(QXEngineContext* context, const char* name)
    : QXBeObject(context, name), entries(TableBuckets)
{
    SetPriority(ScenePriority);
    // Without a context there is no object manager to hand out an index, so the scene keeps index
    // 0 and the destructor releases nothing.
    if (context == nullptr)
        return;
    sceneIndex = context->GetObjectManager()->AllocateSceneIndex();
    // The scene carries its own mark without having an entry, so ContainsObject(this) holds while
    // the entry lookup still depends on the table.
    MarkInScene(this);
}

QXScene::~QXScene()
{
    if (GetContext() != nullptr)
        GetContext()->GetObjectManager()->ReleaseSceneIndex(sceneIndex);
}

QXClassId QXScene::ClassId() const
{
    return QXClassIds::Scene;
}

bool QXScene::IsCurrentScene() const
{
    return GetContext() != nullptr && GetContext()->GetCurrentScene() == this;
}

void QXScene::BeforeDestroy()
{
    QXBeObject::BeforeDestroy();
    // ContainsObject answers from the mark on the object alone, so the members are unmarked while
    // the table can still name them. Ids that no longer lead to a scene object are passed over.
    for (auto& entry : entries) {
        QXObject* member = GetContext()->GetObject(entry.key);
        if (QXObjectDerivesFrom(member, QXClassIds::SceneObject))
            static_cast<QXSceneObject*>(member)->UnmarkInScene(this);
    }
    entries.Clear();
    if (QXLevel* current = GetContext()->GetCurrentLevel())
        current->ForgetScene(this);
}

void QXScene::DropMissingReferences()
{
    DropMissingEntries();
    if (GetContext()->GetObject(backgroundTexture) == nullptr)
        backgroundTexture = 0;
    if (GetContext()->GetObject(startingCamera) == nullptr)
        startingCamera = 0;
}

// An object that was deleted silently may have left its id to another, which isn't a member.
void QXScene::DropMissingEntries()
{
    // The ids are gathered first because removing entries while iterating would disturb the table
    // being walked.
    JxArray<QXObjectId> missing;
    for (const auto& entry : entries) {
        if (!ContainsObject(GetContext()->GetObject(entry.key)))
            missing.PushBack(entry.key);
    }
    for (const QXObjectId id : missing)
        entries.Remove(id);
}

// An estimate on top of the base size. With a capacity of 16 and one saved state of 100 bytes it
// adds 112 + 16 * 20 + 100 + 24 = 556. Unused capacity counts too.
int QXScene::MemorySize() const
{
    int size = QXBeObject::MemorySize() + BareSize + entries.Capacity() * EntrySize;
    for (const auto& entry : entries) {
        if (entry.value.initialState != nullptr)
            size += entry.value.initialState->PayloadSize() + ChunkSize;
    }
    return size;
}

bool QXScene::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    return FindEntry(object) != nullptr || QXBeObject::ReferencesObject(object, classId);
}

QXResult QXScene::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = QXBeObject::CollectDependencies(walk, false);
    // Members are followed just when the walk is for saving; in other modes the scene stands for
    // itself and its base class data.
    if (result != QXResults::Ok || walk.GetMode() != QXDependencyMode::Save)
        return result;
    for (const auto& entry : entries) {
        QXObject* member = GetContext()->GetObject(entry.key);
        // Scenes and levels are left out, as are dynamic and interface objects, so being a member
        // doesn't by itself bring them into a save.
        if (QXObjectDerivesFrom(member, QXClassIds::BeObject) && !QXIsSceneOrLevel(member) &&
            !member->IsDynamic() && !member->HasObjectFlags(QXObjectFlags::InterfaceObject))
            member->CollectDependencies(walk, nested);
    }
    return QXResults::Ok;
}

QXResult QXScene::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = QXBeObject::RemapReferences(walk);
    walk.RemapId(level);
    // CopyFrom fills the table without touching the members, so a copied scene gets its marks
    // here. Until then FindEntry returns null for members that are already in the table. Member
    // scenes are not marked.
    for (const auto& entry : entries) {
        QXObject* member = GetContext()->GetObject(entry.key);
        if (QXObjectDerivesFrom(member, QXClassIds::SceneObject) &&
            !QXObjectDerivesFrom(member, QXClassIds::Scene))
            static_cast<QXSceneObject*>(member)->MarkInScene(this);
    }
    return result;
}

// Copies entries and environment, but neither the scene index, which belongs to this instance, nor
// the level. The ids in the entries stay those of the source's members, and the members are marked
// later, in RemapReferences.
QXResult QXScene::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXBeObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const QXScene&>(from);
    entries.Clear();
    for (const auto& entry : source.entries) {
        QXSceneEntry copy;
        copy.objectId = entry.value.objectId;
        copy.flags = entry.value.flags;
        if (entry.value.initialState != nullptr)
            copy.initialState = QXCopyChunk(*entry.value.initialState);
        entries.Insert(entry.key, std::move(copy));
    }
    sceneFlags = source.sceneFlags;
    backgroundColor = source.backgroundColor;
    backgroundTexture = source.backgroundTexture;
    startingCamera = source.startingCamera;
    ambientLightColor = source.ambientLightColor;
    fogMode = source.fogMode;
    fogStart = source.fogStart;
    fogEnd = source.fogEnd;
    fogColor = source.fogColor;
    fogDensity = source.fogDensity;
    return QXResults::Ok;
}

// Behavioural objects decide through JoinScene what else comes along; other scene objects get a
// lone entry.
void QXScene::InsertObject(QXSceneObject* object, bool withDependencies)
{
    if (QXObjectDerivesFrom(object, QXClassIds::BeObject))
        object->JoinScene(this, withDependencies);
    else
        InsertObjectEntry(object);
}

// Returns the existing entry with its flags unchanged if the object is already a member.
// Behaviours are admitted only as scripts with an owner. The returned pointer holds until the
// table next changes.
QXSceneEntry* QXScene::AddEntry(QXSceneObject* object)
{
    // A callback may have deleted either of them.
    if (object->IsMarkedForDeletion() || IsMarkedForDeletion())
        return nullptr;
    std::uint32_t flags = QXSceneEntryFlags::Default;
    if (object->ClassId() == QXClassIds::Behavior) {
        const auto* behavior = static_cast<const QXBehavior*>(object);
        const QXBeObject* owner = behavior->FindOwnerObject();
        if (behavior->GetType() != QXBehaviorType::Script || owner == nullptr)
            return nullptr;
        // Scripts of a level run on through its other scenes.
        const QXLevel* current = GetContext()->GetCurrentLevel();
        // In a scene other than the current level's own, a script owned by a level starts with
        // 0x41 & ~0x40 = 0x01.
        if (QXObjectDerivesFrom(owner, QXClassIds::Level) &&
            !(current != nullptr && current->GetLevelScene() == this))
            flags &= ~QXSceneEntryFlags::ResetOnActivation;
    }
    if (FindEntry(object) == nullptr) {
        QXSceneEntry entry;
        entry.Init(object);
        entry.flags = flags;
        entries.Insert(object->GetId(), std::move(entry));
    }
    // The mark must be set before the lookup below, since FindEntry returns null for an unmarked
    // object even when its entry is in the table.
    object->MarkInScene(this);
    return FindEntry(object);
}

// Does nothing for null, scenes, present members and objects AddEntry refuses, so no second event
// is sent for a member.
void QXScene::InsertObjectEntry(QXSceneObject* object)
{
    if (object == nullptr || object->ClassId() == QXClassIds::Scene || FindEntry(object) != nullptr ||
        AddEntry(object) == nullptr)
        return;

    const QXObjectHold hold(GetContext());
    const QXObjectId id = object->GetId();
    QXObjectManager* objects = GetContext()->GetObjectManager();
    std::uint32_t pending = 0;
    // Flags set aside for the object before it joined replace the defaults. They are forgotten at
    // once, so they apply to one insertion.
    if (objects->FindSceneEntryFlags(object, pending)) {
        objects->ForgetSceneEntryFlags(object);
        std::unique_ptr<QXChunk> state;
        if ((pending & QXSceneEntryFlags::CaptureStateNow) != 0)
            state = QXSaveObjectState(object, ~0u);
        // Looked up after the state was captured, because entry pointers don't survive changes to
        // the table.
        QXSceneEntry* entry = FindEntry(object);
        if (state != nullptr)
            entry->initialState = std::move(state);
        // Active is cleared so that the activation below counts as a change and has its full
        // effect. Pending 0xC9 is stored as 0x41, and activation then makes it 0x49.
        entry->flags = pending & ~(QXSceneEntryFlags::Active | QXSceneEntryFlags::CaptureStateNow);
        if ((pending & QXSceneEntryFlags::ActivateAtStart) != 0)
            ActivateObject(object, (pending & QXSceneEntryFlags::ResetOnActivation) != 0);
        else if ((pending & QXSceneEntryFlags::DeactivateAtStart) != 0)
            DeactivateObject(object);
        if (FindEntry(object) == nullptr)
            return; // a callback took it out again
    }

    // Inside a batch the id waits for the closing BatchAdditions call; otherwise the event goes
    // out now, after the flags are settled.
    if (additionBatchDepth > 0)
        addedIds.PushBack(id);
    else
        GetContext()->DispatchObjectsAddedToScene(this, &id, 1);
}

void QXScene::RemoveObjectEntry(QXSceneObject* object)
{
    if (FindEntry(object) == nullptr)
        return;
    // The id is taken first, and the event comes last, so handlers already find the object outside
    // the scene.
    const QXObjectId id = object->GetId();
    entries.Remove(id);
    object->UnmarkInScene(this);
    GetContext()->DispatchObjectsRemovedFromScene(this, &id, 1);
}

// Calls are counted: start, start, end, end gives depths 1, 2, 1, 0, and just the last end
// reports.
void QXScene::BatchAdditions(bool start)
{
    if (start) {
        if (additionBatchDepth++ == 0)
            addedIds.Clear();
        return;
    }
    if (--additionBatchDepth > 0)
        return;
    // An end without a start would leave the depth at -1; setting it to 0 keeps the next start an
    // outermost one.
    additionBatchDepth = 0;
    // Handlers may add objects, so the collected ids leave the scene first.
    JxArray<QXObjectId> ids;
    for (const QXObjectId id : addedIds) {
        // Objects that left again during the batch are not reported.
        if (entries.Contains(id))
            ids.PushBack(id);
    }
    addedIds.Clear();
    if (!ids.IsEmpty() && !IsMarkedForDeletion())
        GetContext()->DispatchObjectsAddedToScene(this, ids.begin(), ids.Count());
}

bool QXScene::ContainsObject(const QXObject* object) const
{
    return QXObjectDerivesFrom(object, QXClassIds::SceneObject) &&
           static_cast<const QXSceneObject*>(object)->BelongsToScene(this);
}

const QXSceneEntry* QXScene::FindEntry(const QXObject* object) const
{
    return ContainsObject(object) ? entries.FindValue(object->GetId()) : nullptr;
}

QXSceneEntry* QXScene::FindEntry(const QXObject* object)
{
    return ContainsObject(object) ? entries.FindValue(object->GetId()) : nullptr;
}

// Gives 0 for objects outside the scene, which can't be told from a member with no flags set.
std::uint32_t QXScene::GetEntryFlags(const QXObject* object) const
{
    const QXSceneEntry* entry = FindEntry(object);
    return entry != nullptr ? entry->flags : 0;
}

// Writes the bits and nothing more. Changing Active this way runs no scripts and tells no manager;
// ActivateObject and DeactivateObject do that.
void QXScene::SetEntryFlags(const QXObject* object, std::uint32_t flags)
{
    if (QXSceneEntry* entry = FindEntry(object))
        entry->flags = flags;
}

// The chunk stays owned by the entry, so the pointer must not outlive the entry's hold on it.
QXChunk* QXScene::GetInitialStateChunk(const QXObject* object) const
{
    const QXSceneEntry* entry = FindEntry(object);
    return entry != nullptr ? entry->initialState.get() : nullptr;
}

bool QXScene::IsEntryActive(const QXObject* object) const
{
    return object == this || (GetEntryFlags(object) & QXSceneEntryFlags::Active) != 0;
}

// Returns Ok even when nothing happens, as for objects without an entry here.
QXResult QXScene::ActivateObject(QXObject* object, bool reset)
{
    if (QXObjectDerivesFrom(object, QXClassIds::BeObject))
        ActivateBeObject(static_cast<QXBeObject*>(object), true, reset);
    else if (QXBehavior* behavior = QXCastToBehavior(object))
        ActivateBehavior(behavior, true, reset);
    return QXResults::Ok;
}

QXResult QXScene::DeactivateObject(QXObject* object)
{
    if (QXObjectDerivesFrom(object, QXClassIds::BeObject))
        ActivateBeObject(static_cast<QXBeObject*>(object), false, false);
    else if (QXBehavior* behavior = QXCastToBehavior(object))
        ActivateBehavior(behavior, false, false);
    return QXResults::Ok;
}

void QXScene::ActivateBeObject(QXBeObject* object, bool activate, bool reset)
{
    QXSceneEntry* entry = FindEntry(object);
    if (entry == nullptr)
        return;
    const bool wasActive = (entry->flags & QXSceneEntryFlags::Active) != 0;
    if (activate)
        entry->flags |= QXSceneEntryFlags::Active;
    else
        entry->flags &= ~QXSceneEntryFlags::Active;
    // In a scene that isn't current the flag is merely remembered. A repeated request ends here
    // too, so scripts get no second callback and the state isn't loaded again.
    if (!IsCurrentScene() || wasActive == activate)
        return;

    const QXObjectHold hold(GetContext());
    QXBehaviorManager* behaviors = GetContext()->GetBehaviorManager();
    if (object->GetScriptCount() > 0 || QXObjectDerivesFrom(object, QXClassIds::Character)) {
        if (activate)
            behaviors->AddActiveObject(object);
        else
            behaviors->RemoveActiveObject(object);
    }
    // The saved state is restored only if the caller asks for a reset and the entry allows it.
    if (activate && reset && (entry->flags & QXSceneEntryFlags::ResetOnActivation) != 0) {
        // The local shared pointer keeps the chunk alive during LoadState, even if the entry drops
        // or replaces it meanwhile.
        if (const std::shared_ptr<QXChunk> state = entry->initialState)
            object->LoadState(state.get(), nullptr);
    }
    object->ForEachScript([activate](QXBehavior* script) {
        script->SendCallback(activate ? QXBehaviorMessage::ActivateScript
                                      : QXBehaviorMessage::DeactivateScript);
    });
}

void QXScene::ActivateBehavior(QXBehavior* behavior, bool activate, bool reset)
{
    QXSceneEntry* entry = FindEntry(behavior);
    if (entry == nullptr || behavior->GetType() == QXBehaviorType::BuildingBlock)
        return;
    const bool wasActive = (entry->flags & QXSceneEntryFlags::Active) != 0;
    if (activate)
        entry->flags |= QXSceneEntryFlags::Active;
    else
        entry->flags &= ~QXSceneEntryFlags::Active;
    // Unlike for behavioural objects, a repeated activation goes on from here: it sets the
    // behaviour's flags again and can request another reset. Just the callback at the end depends
    // on a change.
    if (!IsCurrentScene())
        return;

    if (activate) {
        const QXBeObject* owner = behavior->FindOwnerObject();
        // The owner is put on the active list if it is itself active in this scene. A level counts
        // regardless of its entry.
        if (owner != nullptr && (IsEntryActive(owner) || QXObjectDerivesFrom(owner, QXClassIds::Level)))
            GetContext()->GetBehaviorManager()->AddActiveObject(owner);
        behavior->ModifyFlags(QXBehaviorFlags::Activated, QXBehaviorFlags::Deactivated);
        if (reset)
            behavior->ModifyFlags(QXBehaviorFlags::ResetRequested, 0);
    } else {
        // Deactivation also withdraws a reset that was requested but not yet carried out.
        behavior->ModifyFlags(QXBehaviorFlags::Deactivated,
                              QXBehaviorFlags::Activated | QXBehaviorFlags::ResetRequested);
    }
    if (wasActive != activate)
        behavior->SendCallback(activate ? QXBehaviorMessage::ActivateScript
                                        : QXBehaviorMessage::DeactivateScript);
}

void QXScene::SetLevel(const QXLevel* value)
{
    level = value != nullptr ? value->GetId() : 0;
}

QXObject* QXScene::GetBackgroundTexture() const
{
    return GetContext()->GetObject(backgroundTexture);
}

void QXScene::SetBackgroundTexture(const QXObject* texture)
{
    backgroundTexture = texture != nullptr ? texture->GetId() : 0;
}

QXObject* QXScene::GetStartingCamera() const
{
    return GetContext()->GetObject(startingCamera);
}

// Null clears the camera, while a camera from outside the scene leaves the previous choice in
// place. The background texture has no such membership test.
void QXScene::SetStartingCamera(const QXObject* camera)
{
    if (camera == nullptr)
        startingCamera = 0;
    else if (ContainsObject(camera))
        startingCamera = camera->GetId();
}

/*
 * Maps ids to objects, lists the ids by class and carries out every kind of deletion.
 * DeleteObjects marks its objects, takes them off the class lists, lets others react and then
 * passes each to End, which frees the id. While a hold is on, ended objects wait in a list, and
 * the outermost EndHold releases them. DeleteAllObjects does the same for the whole world and
 * raises clearCount, by which a deletion further out learns that its work is done. Requests for
 * later deletion wait in queues until EndFrame.
 */
#include "Sources/managers/QXObjectManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/objects/QXBeObject.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "behavior/QXBehavior.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXScene.h"

#include <algorithm>
#include <cstring>

namespace {
constexpr QXGuid ObjectManagerGuid = {0x7CBB3B91, 0};
constexpr int FirstCapacity = 2000;
constexpr int FirstIdsOfClass = 20;
constexpr int FreeIdsAfterClear = 10000;
constexpr int TableBuckets = 16;

constexpr std::uint32_t NotifyBefore = 1;
constexpr std::uint32_t NotifyAfter = 2;

bool IsMarked(const QXObject* object)
{
    return object != nullptr && object->IsMarkedForDeletion();
}

void Release(QXEngineContext* context, QXObject* object)
{
    QXGetClassRecord(object->ClassId()).callbacks.release(context, object);
}

template <typename Gone>
int RemoveFromEnd(QXObjectId* ids, int size, int most, Gone gone)
{
    // The last entry fills each gap, so the order is not kept. From {4, 7, 9, 8} with 7 gone, 8
    // moves to the second place and 3 is returned. The entry that moves has been looked at
    // already, because the scan comes from the end. It stops early once the expected number is
    // found.
    for (int i = size - 1; i >= 0 && most > 0; --i) {
        if (!gone(ids[i]))
            continue;
        ids[i] = ids[--size];
        --most;
    }
    return size;
}

int LowestFreeIndex(JxBitSet& used)
{
    // With 0, 1 and 3 in use this gives 2, so the indexes stay small and released ones are used
    // again.
    const int index = used.FindClearBit(0);
    used.SetBit(index);
    return index;
}
} // namespace

QXObjectManager::QXObjectManager(QXEngineContext* context)
    : QXBaseManager(context, ObjectManagerGuid, "Object Manager"), appData(TableBuckets),
      sceneEntryFlags(TableBuckets)
{
    objects.Resize(FirstCapacity);
    // An empty slot must read as null, as that is how a missing object is told. Slot 0 stays
    // empty, since ids start at 1.
    std::fill(objects.begin(), objects.end(), nullptr);
    const int classes = static_cast<int>(QXGetClassIdCount());
    idsByClass.Resize(classes);
    for (JxArray<QXObjectId>& ids : idsByClass)
        ids.Reserve(FirstIdsOfClass);
    context->RegisterManager(this);
}

QXObjectManager::~QXObjectManager() = default;

std::uint32_t QXObjectManager::EventMask() const
{
    return QXManagerEvent::EndFrame | QXManagerEvent::OnReset;
}

QXObjectId QXObjectManager::AllocateId(QXObject* object)
{
    QXObjectId id;
    if (freeIds.Count() > 0) {
        // The id freed last is handed out first.
        id = freeIds[freeIds.Count() - 1];
        freeIds.Resize(freeIds.Count() - 1);
    } else {
        id = ++highestId;
        const int capacity = objects.Count();
        // Slot 0 counts as well, so a capacity of 2000 holds the ids up to 1999. Id 2000 doubles
        // it to 4000, and the new slots 2000 to 3999 are set to null.
        if (static_cast<int>(id) >= capacity) {
            objects.Resize(2 * capacity);
            std::fill(objects.begin() + capacity, objects.end(), nullptr);
        }
    }
    objects[static_cast<int>(id)] = object;
    return id;
}

void QXObjectManager::ReleaseId(QXObjectId id)
{
    const QXObject* object = GetObject(id);
    if (object == nullptr)
        return;
    // An id without the flag is not handed out again. Under a hold it waits in a list of its own,
    // so that an id known to a running operation does not suddenly name a new object. A clear-all
    // needs neither list, because it lowers highestId.
    if (object->HasObjectFlags(QXObjectFlags::IdReusable) && !GetContext()->IsClearingAll())
        (holdCount > 0 ? endedIds : freeIds).PushBack(id);
    // Both tables go by id, so an entry left behind would pass to the next object of that id.
    if (object->HasObjectFlags(QXObjectFlags::HasAppData))
        appData.Remove(id);
    if (object->HasObjectFlags(QXObjectFlags::HasSceneEntryFlags))
        sceneEntryFlags.Remove(id);
    // The next object of the id is not meant by a deletion that waits.
    for (const auto& queue : deferred) {
        for (const std::unique_ptr<QXDeferredDeletion>& request : queue)
            request->ids.EraseValue(id);
    }
    objects[static_cast<int>(id)] = nullptr;
}

void QXObjectManager::End(QXObject* object)
{
    // Needs the id, so it comes before the id is reset. From here on a lookup finds nothing, while
    // those who still have the pointer can read its mark under a hold.
    ReleaseId(object->id);
    object->id = 0; // which belongs to another one soon
    if (holdCount > 0)
        ended.PushBack(object);
    else
        Release(GetContext(), object);
}

void QXObjectManager::EndHold()
{
    // Runs before the count drops, so an object deleted by a destructor joins the list instead of
    // being released in the middle of it. A hold taken by a destructor ends at a count of 2 and
    // does not start this again.
    if (holdCount == 1 && !ended.IsEmpty())
        ReleaseEnded();
    --holdCount;
    if (holdCount > 0)
        return;
    // Given back after the objects are released, so no destructor sees its old id in new hands.
    for (const QXObjectId id : endedIds)
        freeIds.PushBack(id);
    endedIds.Clear();
}

// Destructors may delete others, which then wait behind them.
void QXObjectManager::ReleaseEnded()
{
    const bool isClearing = GetContext()->IsClearingAll();
    // The count is read anew on each turn, as the list may grow behind i. With 5 entries and
    // endedByClearCount at 3, entries 0 to 2 are released as part of a clear-all and the rest
    // under the flag found on entry.
    for (int i = 0; i < ended.Count(); ++i) {
        // The ids that a destructor of the cleared world knows name strangers, which it must not delete.
        GetContext()->SetClearingAll(isClearing || i < endedByClearCount);
        Release(GetContext(), ended[i]);
    }
    GetContext()->SetClearingAll(isClearing);
    ended.Clear();
    endedByClearCount = 0;
}

void QXObjectManager::RegisterObject(QXObject* object)
{
    if (object->IsDynamic())
        dynamicIds.PushBack(object->GetId());
    const int classId = static_cast<int>(object->ClassId());
    // Classes may have been added since the constructor ran. With 50 lists, class 60 and 65 known
    // ids, the array grows to 65 at once.
    if (classId >= idsByClass.Count())
        idsByClass.Resize(std::max<int>(classId + 1, static_cast<int>(QXGetClassIdCount())));
    idsByClass[classId].PushBack(object->GetId());
}

int QXObjectManager::CountObjectsOfClass(QXClassId id) const
{
    return id < static_cast<QXClassId>(idsByClass.Count()) ? idsByClass[static_cast<int>(id)].Count() : 0;
}

const QXObjectId* QXObjectManager::GetObjectIdsOfClass(QXClassId id) const
{
    // Points into the list itself, so it holds only until an object of the class is registered or
    // deleted. CountObjectsOfClass gives the length.
    return id < static_cast<QXClassId>(idsByClass.Count()) ? idsByClass[static_cast<int>(id)].begin()
                                                           : nullptr;
}

void QXObjectManager::ListObjects(QXClassId id, JxArray<QXObject*>& out, bool includeDerived) const
{
    for (QXClassId classId = 0; classId < static_cast<QXClassId>(idsByClass.Count()); ++classId) {
        if (includeDerived ? !QXClassDerivesFrom(classId, id) : classId != id)
            continue;
        for (const QXObjectId objectId : idsByClass[static_cast<int>(classId)])
            out.PushBack(GetObject(objectId));
    }
}

QXObject* QXObjectManager::FindObjectByName(const char* name, QXClassId id, const QXObject* previous) const
{
    if (name == nullptr || id >= static_cast<QXClassId>(idsByClass.Count()))
        return nullptr;
    const JxArray<QXObjectId>& ids = idsByClass[static_cast<int>(id)];
    // Continues behind the previous find. An object that is not in this list gives -1 + 1 = 0, so
    // the search starts over. A deletion between two calls moves the last id forward, which can
    // change what the next call meets.
    const int start = previous != nullptr ? ids.IndexOf(previous->GetId()) + 1 : 0;
    for (int i = start; i < ids.Count(); ++i) {
        QXObject* object = GetObject(ids[i]);
        if (object->GetName() != nullptr && std::strcmp(object->GetName(), name) == 0)
            return object;
    }
    return nullptr;
}

QXObject* QXObjectManager::FindObjectByNameAndBaseClass(const char* name, QXClassId id,
                                                        const QXObject* previous) const
{
    // Resumes in the class of the previous find. The classes after it are searched from their
    // start.
    const QXClassId first = previous != nullptr ? previous->ClassId() : 0;
    for (QXClassId classId = first; classId < static_cast<QXClassId>(idsByClass.Count()); ++classId) {
        if (!QXClassDerivesFrom(classId, id))
            continue;
        if (QXObject* found = FindObjectByName(name, classId, classId == first ? previous : nullptr))
            return found;
    }
    return nullptr;
}

void QXObjectManager::CollectNotifiedClasses(const JxArray<int>& counts, JxBitSet& notified) const
{
    for (int deleted = 1; deleted < counts.Count(); ++deleted) {
        // A listener class is chosen as soon as its record names one class that loses an object
        // now. Classes with a count of 0 add nothing.
        for (int listener = 1; counts[deleted] > 0 && listener < QXGetClassCount(); ++listener) {
            if (QXGetClassRecord(static_cast<QXClassId>(listener)).notifications.TestBit(deleted))
                notified.SetBit(listener);
        }
    }
}

// Events and notifications run in the middle of a deletion and may make or delete other objects.
QXResult QXObjectManager::DeleteObjects(const QXObjectId* ids, int count, std::uint32_t flags)
{
    // All that a clear-all does not spare is going anyway, so deletions asked for by its callbacks
    // and destructors are ignored.
    if (GetContext()->IsClearingAll())
        return QXResults::Ok;
    if (count <= 0)
        return QXResults::InvalidParameter;

    // Keeps the collected pointers valid through all callbacks below, even if one of these deletes
    // more.
    const QXObjectHold hold(GetContext());
    // A callback may clear the whole world, and these objects with it. A changed count then ends
    // the loops.
    const int clears = clearCount;
    const bool silent = (flags & QXDeletionFlags::Silent) != 0;
    std::uint32_t mark = QXObjectFlags::MarkedForDeletion;
    if ((flags & QXDeletionFlags::ReuseIds) != 0)
        mark |= QXObjectFlags::IdReusable;

    // Without those that a deletion further out deletes.
    JxArray<QXObject*> deleted(count);
    int dynamicCount = 0;
    // The number of objects per class, used to choose the listeners and to stop the scans of the
    // class lists early.
    JxArray<int> counts;
    counts.Resize(idsByClass.Count());
    std::fill(counts.begin(), counts.end(), 0);
    for (int i = 0; i < count; ++i) {
        QXObject* object = GetObject(ids[i]);
        // Also catches an id that is given twice: for {5, 5} the second one finds the mark, so the
        // object is counted and ended once.
        if (object == nullptr || object->IsMarkedForDeletion())
            continue;
        dynamicCount += object->IsDynamic() ? 1 : 0;
        object->AddObjectFlags(mark);
        ++counts[static_cast<int>(object->ClassId())];
        deleted.PushBack(object);
    }

    JxBitSet notified;
    if (!silent)
        CollectNotifiedClasses(counts, notified);
    // Calls one method on every object of the chosen classes that asked for this kind of notice.
    // The deleted ones are off the class lists before the first use, so they are not called.
    const auto notify = [&](std::uint32_t kind, void (QXObject::*call)()) {
        for (int listener = 1; listener < idsByClass.Count(); ++listener) {
            if (!notified.TestBit(listener) ||
                (QXGetClassRecord(static_cast<QXClassId>(listener)).notificationKinds & kind) == 0)
                continue;
            // The last one takes the place of one that is deleted, so none is missed from the end on.
            for (int i = idsByClass[listener].Count() - 1; i >= 0; --i) {
                // A call may delete several objects and shrink the list below i, so the index is
                // checked again.
                if (i < idsByClass[listener].Count())
                    (GetObject(idsByClass[listener][i])->*call)();
            }
        }
    };

    // Done before the first event, so searches by class no longer meet the deleted objects. By id
    // they are still found until End.
    for (int classId = 1; classId < counts.Count(); ++classId) {
        JxArray<QXObjectId>& list = idsByClass[classId];
        if (counts[classId] == 0 || list.Count() == 0)
            continue;
        // A single id is found without a look at every object of the class.
        list.Resize(count > 1 ? RemoveMarkedIds(list.begin(), list.Count(), counts[classId])
                              : RemoveFromEnd(list.begin(), list.Count(), 1,
                                              [only = *ids](QXObjectId id) { return id == only; }));
    }
    if (!silent)
        GetContext()->DispatchObjectsToBeDeleted(ids, count);
    // Callbacks may store the object, so they come before all others drop it.
    for (int i = 0; i < deleted.Count() && clears == clearCount; ++i) {
        if (QXObjectDerivesFrom(deleted[i], QXClassIds::BeObject))
            static_cast<QXBeObject*>(deleted[i])->EndAttributes();
    }
    if (!silent)
        notify(NotifyBefore, &QXObject::DropPendingDeletions);
    // The objects are all still there and found by id, so one can look at another that goes with
    // it.
    for (int i = 0; i < deleted.Count() && clears == clearCount; ++i)
        deleted[i]->BeforeDestroy();
    if (clears != clearCount)
        return QXResults::Ok; // a clear-all has done the rest

    for (QXObject* object : deleted)
        End(object);
    // Has to follow End, which empties the slots that RemoveMissingIds looks for. The hold keeps
    // these ids from being handed out in between.
    if (dynamicCount > 0 && dynamicIds.Count() > 0)
        dynamicIds.Resize(RemoveMissingIds(dynamicIds.begin(), dynamicIds.Count(), dynamicCount));
    if (!silent) {
        // Now the ids lead to null, which is how a listener tells the references it has to drop.
        notify(NotifyAfter, &QXObject::DropMissingReferences);
        GetContext()->DispatchObjectsDeleted(ids, count);
    }
    return QXResults::Ok;
}

QXResult QXObjectManager::DeleteAllObjects()
{
    const QXObjectHold hold(GetContext());
    // While this is set, DeleteObjects returns at once and ReleaseId puts no id on a list.
    GetContext()->SetClearingAll(true);
    ++clearCount;
    ForgetDeferredRequests();
    for (QXObjectId id = highestId; id >= 1; --id) {
        QXObject* object = GetObject(id);
        if (object != nullptr && !object->HasObjectFlags(QXObjectFlags::SurvivesClearAll))
            object->AddObjectFlags(QXObjectFlags::MarkedForDeletion);
    }
    // Survivors let go of all others while those still exist.
    const auto dropInSurvivors = [this] {
        for (QXObjectId id = highestId; id >= 1; --id) {
            QXObject* object = GetObject(id);
            if (object != nullptr && !object->IsMarkedForDeletion())
                object->DropPendingDeletions();
        }
    };
    dropInSurvivors();
    const auto clearLists = [this] {
        for (JxArray<QXObjectId>& ids : idsByClass) {
            ids.Resize(0);
            ids.Reserve(FirstIdsOfClass);
        }
    };
    // Until the lists are rebuilt below, a search by class finds none of the old objects,
    // survivors included.
    clearLists();
    // An id kept here or among the ended ones could be handed out twice, because highestId is
    // lowered below: with 12 on the list and highestId back at 8, counting up would reach 12 as
    // well. Objects made by callbacks meanwhile get ids above all old ones.
    freeIds.Resize(0);
    freeIds.Reserve(FreeIdsAfterClear);
    endedIds.Clear();
    dynamicIds.Free();

    // Behaviours go first, while the objects that their callbacks look at still exist.
    for (QXObjectId id = highestId; id >= 1; --id) {
        QXObject* object = GetObject(id);
        if (IsMarked(object) && QXCastToBehavior(object) != nullptr)
            EndBehavior(object);
    }
    dropInSurvivors(); // once more, with what the callbacks have made and stored
    QXObjectId lastSurvivor = 0;
    for (QXObjectId id = 1; id <= highestId; ++id) {
        QXObject* object = GetObject(id);
        if (IsMarked(object))
            End(object);
        else if (object != nullptr)
            lastSurvivor = id;
    }
    // With 3 and 8 as survivors, the next new object gets id 9. The gaps below 8 are not put on
    // the free list.
    highestId = lastSurvivor;
    // All that has ended up to here forms the front of the list, which ReleaseEnded releases with
    // the clearing flag set.
    endedByClearCount = ended.Count();
    GetContext()->SetClearingAll(false);

    appData.Clear();
    sceneEntryFlags.Clear();
    clearLists(); // callbacks may have made objects, which are survivors like the others
    for (QXObjectId id = 1; id <= highestId; ++id) {
        if (const QXObject* object = GetObject(id))
            idsByClass[static_cast<int>(object->ClassId())].PushBack(id);
    }
    // Finds the survivors through the class lists, so these must be complete.
    CutOldTies();
    return QXResults::Ok;
}

void QXObjectManager::EndBehavior(QXObject* object)
{
    QXBehavior* behavior = QXCastToBehavior(object);
    if (behavior->FindOwnerObject() != nullptr)
        behavior->InvokeCallback(QXBehaviorMessage::Detach);
    behavior->InvokeCallback(QXBehaviorMessage::Delete);
    // The owner is looked up again, since the callbacks may have changed it. One that is marked
    // goes too and need not be told.
    if (QXBeObject* owner = behavior->FindOwnerObject(); owner != nullptr && !owner->IsMarkedForDeletion())
        owner->RemoveScript(behavior);
    End(object);
}

QXBehavior* QXCastToBehavior(QXObject* object)
{
    return QXCastObject<QXBehavior>(object, QXClassIds::Behavior);
}

/// After a clear-all: what its survivors know by id, scene index, group index or attribute names others soon.
void QXObjectManager::CutOldTies()
{
    GetContext()->GetAttributeManager()->ForgetObjects();
    JxArray<QXObject*> survivors;
    ListObjects(QXClassIds::Object, survivors, true);
    // These two hide the members of the same name. They hold the indexes of survivors alone, and
    // the members are not changed here.
    JxBitSet sceneIndexes;
    JxBitSet groupIndexes;
    for (const QXObject* object : survivors) {
        if (QXObjectDerivesFrom(object, QXClassIds::Scene))
            sceneIndexes.SetBit(static_cast<const QXScene*>(object)->GetSceneIndex());
        else if (QXObjectDerivesFrom(object, QXClassIds::Group))
            groupIndexes.SetBit(static_cast<const QXGroup*>(object)->GetGroupIndex());
    }
    for (QXObject* survivor : survivors) {
        // The tables behind both flags were emptied by the clear-all, so the flags would promise
        // entries that no longer exist.
        survivor->RemoveObjectFlags(QXObjectFlags::HasAppData | QXObjectFlags::HasSceneEntryFlags);
        if (QXObjectDerivesFrom(survivor, QXClassIds::SceneObject))
            static_cast<QXSceneObject*>(survivor)->KeepSceneBits(sceneIndexes);
        if (QXObjectDerivesFrom(survivor, QXClassIds::BeObject)) {
            auto* beObject = static_cast<QXBeObject*>(survivor);
            beObject->KeepGroupBits(groupIndexes);
            beObject->ForgetAttributes();
        }
        survivor->DropMissingReferences();
    }
}

QXResult QXObjectManager::ReleaseAllObjects()
{
    GetContext()->SetClearingAll(true);
    for (JxArray<QXObjectId>& ids : idsByClass)
        ids.Free();
    // Everything goes at once, even what survives a clear-all, without marks, events or a hold.
    // The slot is emptied after the release, so an object can still be found by id during its own
    // destructor.
    for (QXObjectId id = 1; id <= highestId; ++id) {
        if (QXObject* object = GetObject(id)) {
            Release(GetContext(), object);
            objects[static_cast<int>(id)] = nullptr;
        }
    }
    highestId = 0;
    freeIds.Free();
    dynamicIds.Free();
    appData.Clear();
    GetContext()->SetClearingAll(false);
    return QXResults::Ok;
}

QXResult QXObjectManager::EndFrame()
{
    // The index of a queue is the combination of flags its requests were made with, so each
    // combination is prepared and flushed on its own.
    for (std::uint32_t flags = 0; flags < std::size(deferred); ++flags) {
        // Requests made by those who hear of these deletions wait for the next frame.
        JxArray<std::unique_ptr<QXDeferredDeletion>> requests;
        requests.Swap(deferred[flags]);
        if (requests.IsEmpty())
            continue;
        const int clears = clearCount;
        // After a clear-all the remaining requests concern objects of the old world and are
        // dropped.
        for (int i = 0; i < requests.Count() && clears == clearCount; ++i)
            GetContext()->PrepareDeletion(requests[i]->ids.begin(), requests[i]->ids.Count(), flags,
                                          requests[i]->options.get());
        GetContext()->FlushDeletion(GetContext()->GetDeletionFlags()); // callbacks may have taken some away
    }
    return QXResults::Ok;
}

QXResult QXObjectManager::OnReset()
{
    JxArray<QXObjectId> ids;
    // Taken out first, because a deletion shrinks dynamicIds itself. Dynamic objects that
    // callbacks make are listed afresh and last until the next reset.
    ids.Swap(dynamicIds);
    if (ids.Count() > 0)
        GetContext()->DestroyObjects(ids.begin(), ids.Count());
    return QXResults::Ok;
}

QXDeferredDeletion* QXObjectManager::FindDeferredRequest(const QXDependencyOptions* options,
                                                         std::uint32_t flags) const
{
    for (const std::unique_ptr<QXDeferredDeletion>& request : deferred[flags]) {
        // Compares addresses, not contents, so equal options in another place make a separate
        // request. Null finds the request without options.
        if (request->options.get() == options)
            return request.get();
    }
    return nullptr;
}

void QXObjectManager::AddDeferredRequest(std::unique_ptr<QXDeferredDeletion> request)
{
    // The flags choose the queue and must therefore be below the number of queues.
    deferred[request->flags].PushBack(std::move(request));
}

void QXObjectManager::ForgetDeferredRequests()
{
    for (auto& queue : deferred)
        queue.Clear();
}

void* QXObjectManager::GetAppData(QXObjectId id) const
{
    // Null can mean that there is no entry or that null was stored.
    void* const* data = appData.FindValue(id);
    return data != nullptr ? *data : nullptr;
}

void QXObjectManager::SetAppData(QXObjectId id, void* data)
{
    // Changes the table alone. ReleaseId removes the entry only from an object with HasAppData,
    // and that flag is not set here.
    appData.Insert(id, data);
}

void QXObjectManager::StoreSceneEntryFlags(QXObject* object, std::uint32_t flags)
{
    object->AddObjectFlags(QXObjectFlags::HasSceneEntryFlags);
    // Makes ForgetSceneEntryFlags leave the entry alone. A later call does not take this flag
    // back.
    if (GetContext()->KeepsSceneEntryFlags())
        object->AddObjectFlags(QXObjectFlags::KeepsSceneEntryFlags);
    sceneEntryFlags.Insert(object->GetId(), flags);
}

bool QXObjectManager::FindSceneEntryFlags(const QXObject* object, std::uint32_t& flags) const
{
    // The flag on the object saves the lookup. The output is written only when the result is true.
    if (object == nullptr || !object->HasObjectFlags(QXObjectFlags::HasSceneEntryFlags))
        return false;
    const std::uint32_t* stored = sceneEntryFlags.FindValue(object->GetId());
    if (stored == nullptr)
        return false;
    flags = *stored;
    return true;
}

void QXObjectManager::ForgetSceneEntryFlags(QXObject* object)
{
    if (!object->HasObjectFlags(QXObjectFlags::HasSceneEntryFlags) ||
        object->HasObjectFlags(QXObjectFlags::KeepsSceneEntryFlags))
        return;
    // Entry and flag go together, or the flag would lead to a search for nothing.
    sceneEntryFlags.Remove(object->GetId());
    object->RemoveObjectFlags(QXObjectFlags::HasSceneEntryFlags);
}

int QXObjectManager::AllocateGroupIndex()
{
    return LowestFreeIndex(groupIndexes);
}

int QXObjectManager::AllocateSceneIndex()
{
    return LowestFreeIndex(sceneIndexes);
}

void QXObjectManager::ReleaseGroupIndex(int index)
{
    // The next group may get this index at once, so a bit that an object still keeps for it would
    // then mean the new group.
    groupIndexes.ClearBit(index);
}

void QXObjectManager::ReleaseSceneIndex(int index)
{
    sceneIndexes.ClearBit(index);
}

QXObjectId QXObjectManager::TranslateLoadedId(QXObjectId id) const
{
    // Without a table ids stay as they are. With one, an id beyond its end becomes 0, which names
    // no object.
    if (loadTranslation == nullptr)
        return id;
    return id < static_cast<QXObjectId>(loadTranslationSize) ? loadTranslation[id] : 0;
}

int QXObjectManager::RemoveMissingIds(QXObjectId* ids, int size, int most) const
{
    return RemoveFromEnd(ids, size, most, [this](QXObjectId id) { return GetObject(id) == nullptr; });
}

int QXObjectManager::RemoveMarkedIds(QXObjectId* ids, int size, int most) const
{
    return RemoveFromEnd(ids, size, most, [this](QXObjectId id) {
        const QXObject* object = GetObject(id);
        // Counts missing objects as well as marked ones, so it works before and after End.
        return object == nullptr || object->IsMarkedForDeletion();
    });
}

int QXObjectManager::KeepExistingIds(QXObjectId* ids, int count) const
{
    int kept = 0;
    for (int i = 0; i < count; ++i) {
        // Closes the gaps in place and, unlike the removals above, keeps the order: {4, 7, 9}
        // without object 7 becomes {4, 9}, and 2 is returned. Entries behind the returned count
        // are left over.
        if (GetObject(ids[i]) != nullptr)
            ids[kept++] = ids[i];
    }
    return kept;
}

#pragma once

#include "Sources/managers/QXBaseManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxBitSet.h"
#include "mathlib/containers/JxHashMap.h"

#include <memory>

/// Deletions asked for during a frame, run at its end.
struct QXDeferredDeletion
{
    JxArray<QXObjectId> ids;
    std::unique_ptr<QXDependencyOptions> options;
    std::uint32_t flags = 0;
};

/// Owns the object table of one engine context: ids, lists by class, deletions with their notifications.
///
/// The engine calls out in many places: managers hear events, behaviours get messages, what is drawn has
/// callbacks. All of these may create, change, copy and delete any objects, clear all, draw frames, and
/// throw; only the engine context itself must stay. A deletion or a clear-all is complete when it returns:
/// nobody finds the objects by id, name or class any more, and all have been told. What is made after a
/// clear-all stays, and may have their ids. Only the memory of deleted objects, and ids that may be used
/// again, wait until the outermost operation that calls out has ended (see QXObjectHold). So a callback may
/// still look at an object that it was called for; an object that is marked for deletion is drawn, called and
/// stored by nobody.
class QXObjectManager final : public QXBaseManager
{
public:
    explicit QXObjectManager(QXEngineContext* context);
    ~QXObjectManager() override;

    QXResult EndFrame() override;
    QXResult OnReset() override;
    std::uint32_t EventMask() const override;

    /// Ids for the constructor and destructor of QXObject.
    QXObjectId AllocateId(QXObject* object);
    void ReleaseId(QXObjectId id);

    /// Files a new object under its class.
    void RegisterObject(QXObject* object);

    QXObject* GetObject(QXObjectId id) const
    {
        return id <= highestId ? objects[static_cast<int>(id)] : nullptr;
    }
    QXObjectId GetHighestId() const { return highestId; }

    int CountObjectsOfClass(QXClassId id) const;
    const QXObjectId* GetObjectIdsOfClass(QXClassId id) const;
    void ListObjects(QXClassId id, JxArray<QXObject*>& out, bool includeDerived) const;
    QXObject* FindObjectByName(const char* name, QXClassId id, const QXObject* previous) const;
    QXObject* FindObjectByNameAndBaseClass(const char* name, QXClassId id, const QXObject* previous) const;

    QXResult DeleteObjects(const QXObjectId* ids, int count, std::uint32_t flags);

    /// Deletes all objects but those that survive a clear-all, without events.
    QXResult DeleteAllObjects();
    /// How often that was done. Ids from before name strangers.
    int GetClearCount() const { return clearCount; }

    /// For QXObjectHold.
    void BeginHold() { ++holdCount; }
    void EndHold();
    /// How many operations that call out are under way, one within the other.
    int GetHoldCount() const { return holdCount; }

    /// Releases everything without events; part of the context's end.
    QXResult ReleaseAllObjects();

    QXDeferredDeletion* FindDeferredRequest(const QXDependencyOptions* options, std::uint32_t flags) const;
    void AddDeferredRequest(std::unique_ptr<QXDeferredDeletion> request);

    void* GetAppData(QXObjectId id) const;
    void SetAppData(QXObjectId id, void* data);

    /// Flags read with an object, kept until it joins a scene.
    void StoreSceneEntryFlags(QXObject* object, std::uint32_t flags);
    bool FindSceneEntryFlags(const QXObject* object, std::uint32_t& flags) const;
    void ForgetSceneEntryFlags(QXObject* object);

    int AllocateGroupIndex();
    int AllocateSceneIndex();
    void ReleaseGroupIndex(int index);
    void ReleaseSceneIndex(int index);

    QXObjectId TranslateLoadedId(QXObjectId id) const;

    /// Take ids out of a run by moving the last one into each gap, from the end, at most that many; the new
    /// size.
    int RemoveMissingIds(QXObjectId* ids, int size, int most) const;
    int RemoveMarkedIds(QXObjectId* ids, int size, int most) const;

    /// Keeps the ids of existing objects, in their order; how many those are.
    int KeepExistingIds(QXObjectId* ids, int count) const;

private:
    void CollectNotifiedClasses(const JxArray<int>& counts, JxBitSet& notified) const;
    void ForgetDeferredRequests();
    void CutOldTies();
    /// Tells the behaviour of its end and ends it.
    void EndBehavior(QXObject* object);
    /// Takes the object out of the table. Its memory goes as soon as no operation holds it.
    void End(QXObject* object);
    void ReleaseEnded();

    QXObjectId highestId = 0;
    JxArray<QXObject*> objects; ///< by id; slot 0 stays empty
    JxArray<JxArray<QXObjectId>> idsByClass;
    const QXObjectId* loadTranslation = nullptr;
    int loadTranslationSize = 0;
    JxHashMap<QXObjectId, void*> appData;
    JxHashMap<QXObjectId, std::uint32_t> sceneEntryFlags;
    JxArray<QXObjectId> freeIds;
    JxArray<QXObjectId> endedIds; ///< free as soon as no operation knows them any more
    JxArray<std::unique_ptr<QXDeferredDeletion>> deferred[4]; ///< by deletion flags
    int holdCount = 0;
    JxArray<QXObject*> ended;  ///< that wait for their memory to be released, in the order of their end
    int endedByClearCount = 0; ///< of those, from the first on
    int clearCount = 0;
    JxArray<QXObjectId> dynamicIds;
    JxBitSet sceneIndexes;
    JxBitSet groupIndexes;
};

/// The object as a behaviour; null when it is none.
QXBehavior* QXCastToBehavior(QXObject* object);

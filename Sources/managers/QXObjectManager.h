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
    void ForgetClearedWorld(QXObject* survivor) const;
    /// Tells the behaviour of its end and releases it.
    void ReleaseBehavior(QXObject* object);

    QXObjectId highestId = 0;
    JxArray<QXObject*> objects; ///< by id; slot 0 stays empty
    mutable JxArray<JxArray<QXObjectId>> idsByClass;
    const QXObjectId* loadTranslation = nullptr;
    int loadTranslationSize = 0;
    JxHashMap<QXObjectId, void*> appData;
    JxHashMap<QXObjectId, std::uint32_t> sceneEntryFlags;
    JxArray<QXObjectId> freeIds;
    JxArray<QXDeferredDeletion*> deferred[4]; ///< by deletion flags; owned
    JxArray<QXObjectId> dynamicIds;
    JxBitSet sceneIndexes;
    JxBitSet groupIndexes;
};

/// The object as a behaviour; null when it is none.
QXBehavior* QXCastToBehavior(QXObject* object);

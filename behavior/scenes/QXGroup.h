#pragma once

#include "Sources/objects/QXBeObject.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxHashMap.h"

/// An ordered list of behavioural objects. Every member carries the group's bit. Groups may hold groups, but
/// never in a ring.
class QXGroup : public QXBeObject
{
public:
    explicit QXGroup(QXEngineContext* context, const char* name = nullptr);
    ~QXGroup() override;

    void SetVisibility(std::uint32_t mode) override;
    int GetHideSupport() const override;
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

    /// -1 for what can't be a member, -17 for what is one.
    QXResult AddObject(QXObject* object);
    void Clear();
    int GetObjectCount() const { return members.Count(); }
    QXBeObject* GetObject(int index) const;
    int GetGroupIndex() const { return groupIndex; }

    enum class GroupPlace
    {
        BeforeMembers,
        BehindMembers,
    };
    /// This group and all below it. Groups that several others share are walked and listed once.
    JxArray<QXBeObject*> ListAll(GroupPlace place);

private:
    void EnterScene(QXScene* scene, bool withDependencies) override;
    void ExitScene(QXScene* scene, bool withDependencies) override;

    void ListAll(JxArray<QXBeObject*>& list, JxHashMap<const QXGroup*, bool>& listed, GroupPlace place);
    /// Adds the loaded members that may be members.
    void CheckMembers();

    JxArray<QXBeObject*> members;       ///< never in a ring
    JxArray<QXBeObject*> loadedMembers; ///< as a chunk named them, until CheckMembers
    int groupIndex = 0;
};

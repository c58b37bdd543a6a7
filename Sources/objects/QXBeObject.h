#pragma once

#include "Sources/managers/QXObjectHold.h"
#include "Sources/objects/QXSceneObject.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxHashMap.h"

#include <memory>

class QXMessage;

/// Base of all scene content: carries scripts, attributes, group memberships, a priority and received
/// messages.
class QXBeObject : public QXSceneObject
{
public:
    explicit QXBeObject(QXEngineContext* context, const char* name = nullptr);
    ~QXBeObject() override;

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    /// Drops behaviours that are no scripts, as files of older layouts can hold them.
    virtual void DropNonScriptBehaviors();

    int GetScriptCount() const;
    QXBehavior* GetScript(int index) const;
    /// Calls `call(script)` for each. The calls may change the list; the caller holds the objects.
    template <class Call>
    void ForEachScript(Call call) const
    {
        if (scripts != nullptr)
            QXForEachLiving(*scripts, call);
    }
    bool HasScript(const QXObject* behavior) const;
    void AddScript(QXBehavior* script);
    /// Takes the behaviour out of the list and leaves it alive; false when it was not there.
    bool RemoveScript(QXBehavior* script);
    /// Empties the list; the behaviours stay alive.
    QXResult RemoveAllScripts();

    void JoinSameScenes(QXSceneObject* object) const;
    void LeaveSameScenes(QXSceneObject* object) const;

    bool IsInGroup(const QXGroup* group) const;
    /// For QXGroup alone, which keeps the members in order.
    void MarkInGroup(int groupIndex, bool member);
    /// Drops the bits of group indexes that are no longer in use.
    void KeepGroupBits(const JxBitSet& groupIndexes);

    int GetPriority() const { return priority; }
    void SetPriority(int value);

    bool IsWaitingForMessages() const { return waitCount != 0; }
    void ChangeWaitCount(int difference);
    QXResult AddLastFrameMessage(QXMessage* message);
    QXResult RemoveAllLastFrameMessages();
    int GetLastFrameMessageCount() const;
    QXMessage* GetLastFrameMessage(int index) const;

    /// Answers whether the attribute is new. Without a parameter id the attribute gets a parameter of its
    /// own.
    bool SetAttribute(int type, QXObjectId parameterId = 0);
    /// For a copy that has all its parts: their types hear only now of the attributes that came with them.
    void AnnounceAttributes();
    int RemoveAttribute(int type);
    void RemoveAllAttributes();
    /// For the object's deletion: their types hear of it.
    void EndAttributes();
    /// Forgets the table without events or deletions: what the attributes named is gone.
    void ForgetAttributes();
    bool HasAttribute(int type) const;
    int GetAttributeCount() const;
    int GetAttributeType(int index) const;
    QXObject* GetAttributeParameter(int type) const;
    /// Copies type and parameter id of every attribute, two words each.
    void GetAttributeList(std::uint32_t* out) const;

protected:
    void EnterScene(QXScene* scene, bool withDependencies) override;
    void ExitScene(QXScene* scene, bool withDependencies) override;

private:
    bool TakeAttribute(int type, QXObjectId parameterId);
    JxArray<int> ListAttributeTypes() const;
    void SaveAttributes(QXChunk& chunk, QXSceneFile* file, std::uint32_t flags);
    JxArray<QXBehavior*> FetchScripts(QXChunk& chunk);
    void LoadScripts(QXChunk& chunk);
    void ReplaceScripts(QXChunk& chunk);
    void LoadAttributes(QXChunk& chunk, QXSceneFile* file);
    void LoadOldAttributes(QXChunk& chunk, QXSceneFile* file);

    JxBitSet groups;
    std::unique_ptr<JxArray<QXBehavior*>> scripts;
    std::unique_ptr<JxArray<QXMessage*>> lastFrameMessages;
    std::uint16_t waitCount = 0;
    std::int16_t priority = 0;
    std::unique_ptr<JxHashMap<int, QXObjectId>>
        attributes; ///< attribute type to its parameter, 0 without value
};

/// Raised whenever a load had to drop or convert something.
extern int QXLoadWarningFlag;

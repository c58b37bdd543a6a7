#pragma once

#include "Sources/managers/QXBaseManager.h"
#include "Sources/objects/QXObjectArrays.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxBitSet.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/memory/JxBlockPool.h"

class QXBehaviorIO;

/// A message between behavioural objects. Counted: it returns to its pool with the last reference.
class QXMessage
{
public:
    enum SendMode
    {
        ToClass = 1,
        ToObject = 2,
        ToGroupMembers = 3,
    };

    int AddRef() { return ++references; }
    int Release();
    /// Destroys the parameters that belong to the message.
    void DestroyParameters();

    int type = -1;
    SendMode mode = ToObject;
    QXObjectId recipient = 0; ///< a class id with ToClass
    QXEngineContext* context = nullptr;
    std::unique_ptr<JxArray<QXObjectId>> parameters;

private:
    int references = 1;
};

/// Names the message types and delivers the messages of a frame at its end.
class QXMessageManager final : public QXBaseManager
{
public:
    explicit QXMessageManager(QXEngineContext* context);
    ~QXMessageManager() override;

    std::unique_ptr<QXChunk> SaveData(QXSceneFile* file) override;
    QXResult LoadSavedData(QXChunk* chunk, QXSceneFile* file) override;
    QXResult PreClearAll() override;
    QXResult EndFrame() override;
    QXResult OnReset() override;
    QXResult ObjectsToBeDeleted(const QXObjectId* ids, int count) override;
    std::uint32_t EventMask() const override;

    /// The index of a known or new type; -1 for an empty name and for "NULL" in any case.
    int RegisterMessageType(const char* name);
    int FindMessageType(const char* name) const;
    const char* GetMessageTypeName(int type) const;

    void DeliverMessage(QXObject* target, QXMessage* message, const QXScene* scene, bool recursive);

    /// A new message in the list of those sent during this frame; fill it in.
    QXMessage* SendMessage(int type, QXMessage::SendMode mode, QXObjectId recipient);
    /// The object's behaviour waits for messages of the type, to activate the output; both may be null.
    void AddWait(int type, QXBeObject* object, QXBehavior* behavior, QXBehaviorIO* output);

private:
    friend class QXMessage;

    struct QXMessageWait
    {
        QXBeObject* object = nullptr;
        QXBehavior* behavior = nullptr;
        QXBehaviorIO* output = nullptr;
    };

    void RecycleMessage(QXMessage* message);
    void Receive(QXBeObject* object, QXMessage* message);
    /// The members are the ids of all whom the message reaches through a group.
    bool IsWaitMet(const QXMessageWait& wait, const QXMessage* message, QXObject* target,
                   const JxBitSet& members) const;
    void WakeWaiting(QXMessage* message, QXObject* target);
    void RegisterStandardTypes();
    void ReleaseReceived();
    void ReleaseSent();

    JxArray<JxString> typeNames;
    JxArray<std::unique_ptr<JxArray<QXMessageWait>>> waits; ///< by type
    JxArray<QXMessage*> sent;
    JxArray<QXBeObject*> receivers;
    JxBlockPool pool;
};

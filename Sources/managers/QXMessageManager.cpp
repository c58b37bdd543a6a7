/*
 * Collects the messages of a frame in one list and hands them out when the frame ends. EndFrame
 * first takes back what the receivers got a frame ago, then passes each message to DeliverMessage
 * and to WakeWaiting, and at last gives up the list's own references. Names and waits are parallel
 * arrays with the message type as their index, so they have to grow and shrink together. Saving
 * writes the names in the order of that index, and loading registers them again and translates the
 * old numbers.
 */
#include "Sources/managers/QXMessageManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXBeObject.h"
#include "Sources/objects/QXCharacterPart.h"
#include "behavior/QXBehavior.h"
#include "behavior/QXBehaviorIO.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXScene.h"

#include <new>

namespace {
constexpr QXGuid MessageManagerGuid = {0x466A0FAC, 0};
constexpr QXClassId DataOwner = 83;
constexpr std::uint32_t DataSection = 83;
constexpr int FirstSlots = 120;
constexpr int FirstWaits = 10;
constexpr int PoolChunkBytes = 4096;

QXObject* CharacterOf(QXObject* object)
{
    const auto* part =
        QXObjectDerivesFrom(object, QXClassIds::BodyPart) ? dynamic_cast<QXCharacterPart*>(object) : nullptr;
    return part != nullptr ? part->GetOwningCharacter() : nullptr;
}
} // namespace

int QXMessage::Release()
{
    // A message starts with one reference, which belongs to the list of sent messages and is given
    // back by ReleaseSent. After a result of 0 the memory is back in the pool, so the pointer is
    // dead.
    if (--references > 0)
        return references;
    context->GetMessageManager()->RecycleMessage(this);
    return 0;
}

void QXMessage::DestroyParameters()
{
    if (parameters == nullptr)
        return;
    // Taken out of the message first, so a nested call finds no parameters and destroys nothing
    // twice.
    const std::unique_ptr<JxArray<QXObjectId>> owned = std::move(parameters);
    for (const QXObjectId id : *owned) {
        // Parameters are kept as ids, so one that has been deleted in the meantime is simply not
        // found.
        QXObject* parameter = context->GetObject(id);
        if (parameter != nullptr && parameter->HasObjectFlags(QXObjectFlags::OwnedByMessage))
            context->DestroyObject(parameter, QXDeletionFlags::ReuseIds | QXDeletionFlags::Silent);
    }
}

QXMessageManager::QXMessageManager(QXEngineContext* context)
    : QXBaseManager(context, MessageManagerGuid, "Message Manager"), typeNames(FirstSlots), sent(FirstSlots),
      receivers(FirstSlots), pool(sizeof(QXMessage), PoolChunkBytes)
{
    // OnClick becomes type 0 and OnDblClick type 1, since the list of names is still empty.
    RegisterStandardTypes();
    context->RegisterManager(this);
}

QXMessageManager::~QXMessageManager()
{
    // All objects are gone, and with them all references but those of the list.
    for (QXMessage* message : sent)
        RecycleMessage(message);
}

void QXMessageManager::RegisterStandardTypes()
{
    RegisterMessageType("OnClick");
    RegisterMessageType("OnDblClick");
}

std::uint32_t QXMessageManager::EventMask() const
{
    return QXManagerEvent::ObjectsToBeDeleted | QXManagerEvent::EndFrame | QXManagerEvent::PreClearAll |
           QXManagerEvent::OnReset;
}

int QXMessageManager::RegisterMessageType(const char* name)
{
    const JxStringRef text = name;
    if (text.IsEmpty() || text.CompareIgnoringCase("NULL") == 0)
        return -1;
    const int known = FindMessageType(name);
    if (known >= 0)
        return known;
    // Both arrays get their entry here, so that one index serves for both. The list of waits stays
    // null until AddWait needs it.
    typeNames.PushBack(name);
    waits.PushBack(nullptr);
    return typeNames.Count() - 1;
}

int QXMessageManager::FindMessageType(const char* name) const
{
    return typeNames.IndexOf(name);
}

const char* QXMessageManager::GetMessageTypeName(int type) const
{
    return type >= 0 && type < typeNames.Count() ? typeNames[type].CStr() : nullptr;
}

QXMessage* QXMessageManager::SendMessage(int type, QXMessage::SendMode mode, QXObjectId recipient)
{
    // The pool hands out raw memory, so the message is constructed in place, and RecycleMessage
    // calls the destructor by hand.
    auto* message = ::new (pool.Allocate()) QXMessage;
    message->type = type;
    message->mode = mode;
    message->recipient = recipient;
    message->context = GetContext();
    // The list takes over the first reference. A caller that keeps the pointer beyond the end of
    // the frame needs an AddRef of its own.
    sent.PushBack(message);
    return message;
}

void QXMessageManager::AddWait(int type, QXBeObject* object, QXBehavior* behavior, QXBehaviorIO* output)
{
    // An unknown type, such as the -1 of a refused name, is dropped without a word. The check for
    // null lets the other methods use the object of a wait unchecked.
    if (type < 0 || type >= waits.Count() || object == nullptr)
        return;
    if (waits[type] == nullptr)
        waits[type] = std::make_unique<JxArray<QXMessageWait>>(FirstWaits);
    waits[type]->PushBack({object, behavior, output});
}

void QXMessageManager::RecycleMessage(QXMessage* message)
{
    // Comes before the destructor, because it still reads the message's ids and context.
    message->DestroyParameters();
    message->~QXMessage();
    pool.Release(message);
}

void QXMessageManager::Receive(QXBeObject* object, QXMessage* message)
{
    object->AddLastFrameMessage(message);
    // An object that gets several messages in a frame is listed once, which is enough for
    // ReleaseReceived to empty it.
    receivers.AddIfAbsent(object);
}

void QXMessageManager::DeliverMessage(QXObject* target, QXMessage* message, const QXScene* scene,
                                      bool recursive)
{
    if (!QXObjectDerivesFrom(target, QXClassIds::BeObject))
        return;
    auto* object = static_cast<QXBeObject*>(target);
    const bool reachesMembers = recursive && message->mode == QXMessage::ToGroupMembers &&
                                QXObjectDerivesFrom(object, QXClassIds::Group);
    // A recipient takes the message itself unless it is a group addressed through its members.
    // Being active in the current scene is required too, so without a scene nobody receives
    // anything on this way.
    if (!reachesMembers) {
        if (object->IsWaitingForMessages() && scene != nullptr && scene->IsEntryActive(object))
            Receive(object, message);
        if (recursive)
            DeliverMessage(CharacterOf(object), message, scene, true);
        return;
    }
    // Members are visited without recursion: a group among them takes the message like any other
    // object and is not opened again. The character that a member belongs to is served by a call
    // of its own.
    for (QXBeObject* member : static_cast<QXGroup*>(object)->ListAll(QXGroup::GroupPlace::BeforeMembers)) {
        DeliverMessage(member, message, scene, false);
        DeliverMessage(CharacterOf(member), message, scene, true);
    }
}

void QXMessageManager::ReleaseReceived()
{
    for (QXBeObject* receiver : receivers)
        receiver->RemoveAllLastFrameMessages();
    receivers.Clear();
}

// The parameters that go with a message may have callbacks, and these may send messages.
void QXMessageManager::ReleaseSent()
{
    // After the swap the member list is empty, so a message sent by a callback waits there for the
    // next EndFrame and does not disturb the loop.
    JxArray<QXMessage*> released(FirstSlots);
    released.Swap(sent);
    for (QXMessage* message : released)
        message->Release();
}

QXResult QXMessageManager::EndFrame()
{
    // Has to come before the delivery, or it would remove the new messages as well. Receivers thus
    // keep a message from one EndFrame to the next.
    ReleaseReceived();
    const QXScene* scene = GetContext()->GetCurrentScene();
    for (int i = 0; i < sent.Count(); ++i) {
        QXMessage* message = sent[i];
        // Stays null for a message to a class, where IsWaitMet goes by the class of the waiting
        // object.
        QXObject* target = nullptr;
        if (message->mode == QXMessage::ToClass) {
            JxArray<QXObject*> objects;
            GetContext()->GetObjectManager()->ListObjects(message->recipient, objects, true);
            for (QXObject* object : objects)
                DeliverMessage(object, message, scene, false);
        } else {
            target = message->context->GetObject(message->recipient);
            DeliverMessage(target, message, scene, true);
        }
        WakeWaiting(message, target);
    }
    ReleaseSent();
    return QXResults::Ok;
}

bool QXMessageManager::IsWaitMet(const QXMessageWait& wait, const QXMessage* message, QXObject* target,
                                 const JxBitSet& members) const
{
    bool reached = wait.object == target || members.TestBit(wait.object->GetId());
    // Replaces the first result, as the recipient is a class id here and there is no target to
    // compare with.
    if (message->mode == QXMessage::ToClass)
        reached = QXObjectDerivesFrom(wait.object, message->recipient);
    else if (QXObject* character = CharacterOf(target))
        reached = reached || wait.object == character;
    if (!reached || wait.behavior == nullptr)
        return reached;
    constexpr std::uint32_t CanWake = QXBehaviorFlags::Script | QXBehaviorFlags::ActiveScript;
    // Both bits are needed. With Script alone the masked word is Script and differs from CanWake,
    // so the wait stays in the list for a later message.
    return (wait.behavior->GetTopMost()->GetFlagWord() & CanWake) == CanWake;
}

void QXMessageManager::WakeWaiting(QXMessage* message, QXObject* target)
{
    // SendMessage takes any number as type, so the range is checked here.
    if (message->type < 0 || message->type >= waits.Count() || waits[message->type] == nullptr)
        return;
    // Filled once for each message, so that every wait costs a bit test and no walk through the
    // group.
    JxBitSet members;
    if (message->mode == QXMessage::ToGroupMembers && QXObjectDerivesFrom(target, QXClassIds::Group)) {
        for (const QXBeObject* member :
             static_cast<QXGroup*>(target)->ListAll(QXGroup::GroupPlace::BeforeMembers))
            members.SetBit(member->GetId());
    }
    JxArray<QXMessageWait>& list = *waits[message->type];
    for (int i = 0; i < list.Count();) {
        // A copy, since the entry is removed below. Another wait then sits at i, so i moves on
        // only past those that stay: of three waits with the first one met, the next turn looks at
        // index 0 again, with two left.
        const QXMessageWait wait = list[i];
        if (!IsWaitMet(wait, message, target, members)) {
            ++i;
            continue;
        }
        Receive(wait.object, message);
        // The flag is cleared below, so of several waits of one behaviour the first that is met
        // activates its output. The others are removed when met, but activate nothing.
        if (wait.output != nullptr && wait.behavior != nullptr &&
            (wait.behavior->GetFlagWord() & QXBehaviorFlags::WaitsForMessage) != 0) {
            wait.output->SetActive(true);
            if (QXBehavior* parent = wait.behavior->GetParent())
                parent->ModifyFlags(QXBehaviorFlags::GraphToProcess, 0);
            wait.behavior->ModifyFlags(0, QXBehaviorFlags::WaitsForMessage);
        }
        list.RemoveAt(i);
    }
}

QXResult QXMessageManager::ObjectsToBeDeleted(const QXObjectId*, int)
{
    for (const std::unique_ptr<JxArray<QXMessageWait>>& list : waits) {
        for (int i = list != nullptr ? list->Count() - 1 : -1; i >= 0; --i) {
            const QXMessageWait& wait = (*list)[i];
            // Goes by the marks and not by the ids passed in, so the objects must be marked before
            // this event is sent. One marked part is enough to drop the wait, as all three
            // pointers are about to dangle.
            if (wait.object->IsMarkedForDeletion() ||
                (wait.behavior != nullptr && wait.behavior->IsMarkedForDeletion()) ||
                (wait.output != nullptr && wait.output->IsMarkedForDeletion()))
                list->RemoveAt(i);
        }
    }
    QXDropMarked(receivers);
    return QXResults::Ok;
}

QXResult QXMessageManager::OnReset()
{
    // Only the waits end. The types keep their names and numbers.
    for (const std::unique_ptr<JxArray<QXMessageWait>>& list : waits) {
        if (list != nullptr)
            *list = JxArray<QXMessageWait>(FirstWaits);
    }
    ReleaseSent();
    ReleaseReceived();
    return QXResults::Ok;
}

QXResult QXMessageManager::PreClearAll()
{
    // Freed together with the names, so that the indexes of both arrays agree again when the
    // standard types are registered below.
    waits.Free();
    typeNames.Clear();
    ReleaseSent();
    ReleaseReceived();
    RegisterStandardTypes();
    return QXResults::Ok;
}

std::unique_ptr<QXChunk> QXMessageManager::SaveData(QXSceneFile* file)
{
    // The chunks of the objects are complete by now: initial states and members of structures name types,
    // too.
    const JxBitSet used = file->FindManagerInts(MessageManagerGuid, typeNames.Count());
    if (used.IsEmpty())
        return nullptr;

    std::unique_ptr<QXChunk> chunk = QXNewChunk(DataOwner, file);
    chunk->BeginWriting();
    chunk->BeginSection(DataSection);
    chunk->PutInt(typeNames.Count());
    // An unused type still takes its place, so the position in the chunk equals the type. With
    // only type 2 of three in use, the chunk holds the count 3, two null texts and one name.
    for (int i = 0; i < typeNames.Count(); ++i)
        chunk->PutText(used.TestBit(static_cast<std::uint32_t>(i)) ? typeNames[i].CStr() : nullptr);
    chunk->Finish();
    return chunk;
}

QXResult QXMessageManager::LoadSavedData(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    chunk->BeginReading();
    if (!chunk->FindSection(DataSection))
        return QXResults::Ok;
    JxArray<std::int32_t> newTypes;
    // Entry i becomes the present number of the file's type i. If the file's third name is already
    // registered as 5, entry 2 is 5, and each 2 in the file's data has to turn into 5.
    for (int count = chunk->FetchCount(); count > 0; --count)
        newTypes.PushBack(RegisterMessageType(chunk->FetchTextValue().CStr()));
    if (file != nullptr)
        file->TranslateManagerInts(MessageManagerGuid, newTypes.begin(), newTypes.Count());
    return chunk->LoadResult();
}

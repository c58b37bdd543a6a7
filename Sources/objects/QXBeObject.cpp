/*
 * Manages an object's scripts, attributes, group bits, priority and last-frame messages, and takes
 * part in dependency walks and copying. The script, message and attribute containers are created
 * on first use, so a null pointer means the same as an empty one. A copy goes in stages over one
 * walk: CopyFrom takes the source's pointers and ids, RemapReferences exchanges them for those of
 * the copies, and AnnounceAttributes tells the attribute manager at the end. New attributes enter
 * the table through TakeAttribute, which SetAttribute follows at once with the registration.
 */
#include "Sources/objects/QXBeObject.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXBehaviorManager.h"
#include "Sources/managers/QXMessageManager.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXDependencyContext.h"
#include "behavior/QXBehavior.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXScene.h"

#include <algorithm>

int QXLoadWarningFlag = 0;

namespace {
constexpr int BareSize = 28;
constexpr int ListSize = 12;
// Lies inside the 16-bit range of the priority field, so the cast in SetPriority can't change the
// value.
constexpr int PriorityLimit = 32000;
constexpr int FirstAttributeBuckets = 4;

// Dependency options.
constexpr std::uint32_t Scripts = 1;
constexpr std::uint32_t Attributes = 2;
constexpr std::uint32_t Groups = 4;

// Accepts null, so list slots can be passed unchecked.
bool IsScript(const QXBehavior* behavior)
{
    return behavior != nullptr && (behavior->GetFlagWord() & QXBehaviorFlags::Script) != 0;
}

// Reads the flags without a null test, so callers must check first.
bool IsFromPrototype(const QXBehavior* behavior)
{
    return (behavior->GetFlagWord() & QXBehaviorFlags::FromPrototype) != 0;
}
} // namespace

QXBeObject::QXBeObject(QXEngineContext* context, const char* name) : QXSceneObject(context, name)
{}

QXBeObject::~QXBeObject()
{
    // Gives back the references that AddLastFrameMessage took. Scripts and attribute parameters
    // aren't destroyed here; only their containers go.
    RemoveAllLastFrameMessages();
}

QXClassId QXBeObject::ClassId() const
{
    return QXClassIds::BeObject;
}

int QXBeObject::MemorySize() const
{
    int size = QXSceneObject::MemorySize() + BareSize;
    // Counts the capacity, not the entries, at 12 bytes a slot: a capacity of 4 adds 48.
    if (attributes != nullptr)
        size += attributes->Capacity() * 3 * 4;
    if (scripts != nullptr)
        size += ListSize + 4 * scripts->Capacity();
    if (lastFrameMessages != nullptr)
        size += ListSize + 4 * lastFrameMessages->Capacity();
    return size;
}

bool QXBeObject::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    if (classId == QXClassIds::Behavior && HasScript(object))
        return true;
    return QXObject::ReferencesObject(object, classId);
}

QXResult QXBeObject::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    // Stays open until the function returns, so the scripts and parameters below are walked inside
    // it.
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = QXObject::CollectDependencies(walk, false);
    if (result != QXResults::Ok)
        return result;

    const std::uint32_t options = walk.GetClassOptions(QXClassIds::BeObject);
    const bool deleting = walk.GetMode() == QXDependencyMode::Delete;
    const bool copying = walk.GetMode() == QXDependencyMode::Copy;
    // A deletion takes the scripts whatever the options say; other modes need the bit. Options of
    // 2 in a copy walk the attributes alone.
    if (deleting || (options & Scripts) != 0) {
        for (int i = 0; i < GetScriptCount(); ++i) {
            QXBehavior* script = (*scripts)[i];
            // CopyFrom leaves prototype scripts out by the same test. The two must agree, or the
            // copy would list a script that the walk hasn't reached.
            if (script != nullptr && !(copying && IsFromPrototype(script)))
                script->CollectDependencies(walk, true);
        }
    }
    if (deleting || (options & Attributes) != 0) {
        const QXAttributeManager* manager =
            GetContext() != nullptr ? GetContext()->GetAttributeManager() : nullptr;
        for (int i = 0; i < GetAttributeCount(); ++i) {
            const int type = GetAttributeType(i);
            if ((manager->GetAttributeFlags(type) & QXAttributeFlags::NotCopied) != 0)
                continue;
            if (QXObject* parameter = GetAttributeParameter(type))
                parameter->CollectDependencies(walk, true);
        }
    }
    return QXResults::Ok;
}

QXResult QXBeObject::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = QXObject::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    const std::uint32_t options = walk.GetClassOptions(QXClassIds::BeObject);
    // Without the option CopyFrom hasn't taken the source's list, so there is nothing to exchange.
    if ((options & Scripts) != 0 && scripts != nullptr) {
        // What the original got while it was being copied is its own.
        for (QXBehavior*& script : *scripts)
            walk.RemapToCopy(script);
    }
    if ((options & Attributes) != 0 && attributes != nullptr) {
        // Changes the parameter ids in place. The keys are attribute types, which original and
        // copy share.
        for (auto& entry : *attributes)
            walk.RemapId(entry.value);
    }
    return QXResults::Ok;
}

QXResult QXBeObject::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    // The cast is unchecked: the caller must pass an object of this class or a derived one.
    const auto& source = static_cast<const QXBeObject&>(from);
    const std::uint32_t options = walk.GetClassOptions(QXClassIds::BeObject);
    if ((options & Scripts) != 0) {
        // Empties the list first, since AddScript appends without looking for duplicates.
        RemoveAllScripts();
        for (int i = 0; i < source.GetScriptCount(); ++i) {
            QXBehavior* script = (*source.scripts)[i];
            // Until RemapReferences runs, both objects list the same script.
            if (script != nullptr && !IsFromPrototype(script))
                AddScript(script);
        }
    }
    if ((options & Attributes) != 0) {
        const QXAttributeManager* manager = GetContext()->GetAttributeManager();
        for (int i = 0; i < source.GetAttributeCount(); ++i) {
            const int type = source.GetAttributeType(i);
            if ((manager->GetAttributeFlags(type) & QXAttributeFlags::NotCopied) != 0)
                continue;
            // A value that the original got while it was being copied is its own.
            const QXObjectId value = *source.attributes->FindValue(type);
            // An id the walk didn't reach becomes 0, so the copy gets a parameter of its own
            // instead of sharing the source's. The attribute manager isn't told yet; that is left
            // to AnnounceAttributes.
            TakeAttribute(type, walk.GetReached().Contains(value) ? value : 0);
        }
    }
    if ((options & Groups) != 0) {
        for (int i = 0; i < GetContext()->CountObjectsOfClass(QXClassIds::Group); ++i) {
            QXObject* object =
                GetContext()->GetObject(GetContext()->GetObjectIdsOfClass(QXClassIds::Group)[i]);
            auto* group = static_cast<QXGroup*>(object);
            // Goes through the group rather than copying the bits, because the group keeps a
            // member list that has to match them.
            if (source.IsInGroup(group))
                group->AddObject(this);
        }
    }
    // Is copied whatever the options are.
    SetPriority(source.priority);
    return QXResults::Ok;
}

void QXBeObject::EnterScene(QXScene* scene, bool withDependencies)
{
    // The object enters before its scripts; ExitScene takes the opposite order, so the scripts are
    // gone before the object leaves.
    QXSceneObject::EnterScene(scene, withDependencies);
    ForEachScript([scene](QXBehavior* script) {
        if (IsScript(script))
            scene->InsertObjectEntry(script);
    });
}

void QXBeObject::ExitScene(QXScene* scene, bool withDependencies)
{
    ForEachScript([scene](QXBehavior* script) {
        if (IsScript(script))
            scene->RemoveObjectEntry(script);
    });
    QXSceneObject::ExitScene(scene, withDependencies);
}

void QXBeObject::DropNonScriptBehaviors()
{
    // Runs backwards so that a removal doesn't shift entries still to be visited. Null slots stay.
    for (int i = GetScriptCount() - 1; i >= 0; --i) {
        const QXBehavior* script = (*scripts)[i];
        if (script == nullptr || IsScript(script))
            continue;
        scripts->RemoveAt(i);
        // Rises by one for each behaviour dropped, so it is a count and not just a switch.
        ++QXLoadWarningFlag;
    }
}

int QXBeObject::GetScriptCount() const
{
    return scripts != nullptr ? scripts->Count() : 0;
}

QXBehavior* QXBeObject::GetScript(int index) const
{
    return scripts != nullptr ? scripts->GetAt(index) : nullptr;
}

bool QXBeObject::HasScript(const QXObject* behavior) const
{
    // Compares addresses and never dereferences the argument.
    return scripts != nullptr &&
           std::any_of(scripts->begin(), scripts->end(),
                       [behavior](const QXBehavior* script) { return script == behavior; });
}

// Appends only: it neither looks for duplicates nor sets an owner nor enters scenes. Those are the
// caller's business.
void QXBeObject::AddScript(QXBehavior* script)
{
    if (scripts == nullptr)
        scripts = std::make_unique<JxArray<QXBehavior*>>();
    scripts->PushBack(script);
}

bool QXBeObject::RemoveScript(QXBehavior* script)
{
    return scripts != nullptr && scripts->EraseValue(script) != nullptr;
}

QXResult QXBeObject::RemoveAllScripts()
{
    for (int i = 0; i < GetScriptCount(); ++i) {
        // Scripts must leave the object's scenes while the list can still name them; after the
        // reset nothing here knows them.
        if (IsScript((*scripts)[i]))
            LeaveSameScenes((*scripts)[i]);
    }
    scripts.reset();
    return QXResults::Ok;
}

namespace {
/// In the order in which the context has them.
template <typename Call>
void ForEachSceneOf(const QXBeObject& object, Call call)
{
    if (object.GetContext() == nullptr)
        return;
    // Is taken before the scenes are listed and lasts until the loop ends, so it covers whatever
    // the calls do.
    const QXObjectHold hold(object.GetContext());
    QXForEachLiving(object.GetContext()->ListObjectsOfClass(QXClassIds::Scene, false), [&](QXObject* scene) {
        // Membership is tested right before each call, so a scene that the object left during an
        // earlier call is passed over.
        if (object.BelongsToScene(static_cast<QXScene*>(scene)))
            call(static_cast<QXScene*>(scene));
    });
}
} // namespace

void QXBeObject::JoinSameScenes(QXSceneObject* object) const
{
    ForEachSceneOf(*this, [object](QXScene* scene) { object->JoinScene(scene, true); });
}

void QXBeObject::LeaveSameScenes(QXSceneObject* object) const
{
    ForEachSceneOf(*this, [object](QXScene* scene) { object->LeaveScene(scene, true); });
}

bool QXBeObject::IsInGroup(const QXGroup* group) const
{
    // The group's index is the bit number, so a group with index 3 is answered by bit 3 without
    // searching its members.
    return group != nullptr && groups.TestBit(static_cast<std::uint32_t>(group->GetGroupIndex()));
}

void QXBeObject::MarkInGroup(int groupIndex, bool member)
{
    // Changes this side alone; the group's own list has to be kept in step by the group.
    if (member)
        groups.SetBit(static_cast<std::uint32_t>(groupIndex));
    else
        groups.ClearBit(static_cast<std::uint32_t>(groupIndex));
}

void QXBeObject::KeepGroupBits(const JxBitSet& groupIndexes)
{
    // With bits 1 and 4 set and indexes 1 and 2 in use, only bit 1 stays. A stale bit would make
    // the object a member of whichever group got that index later.
    for (std::uint32_t i = 0; i < groups.Size(); ++i) {
        if (!groupIndexes.TestBit(i))
            groups.ClearBit(i);
    }
}

void QXBeObject::SetPriority(int value)
{
    // Values beyond the limit are cut, not refused: 40000 becomes 32000.
    priority = static_cast<std::int16_t>(std::clamp(value, -PriorityLimit, PriorityLimit));
    // The order matters only for objects in the current scene, so others change their priority
    // without a sort.
    if (GetContext() != nullptr && BelongsToScene(GetContext()->GetCurrentScene()))
        GetContext()->GetBehaviorManager()->SortByPriority();
}

void QXBeObject::ChangeWaitCount(int difference)
{
    // The sum is an int, so 0 with a difference of -1 gives -1 and is held at 0 instead of
    // wrapping to 65535.
    waitCount = static_cast<std::uint16_t>(std::clamp(waitCount + difference, 0, 0xFFFF));
}

QXResult QXBeObject::AddLastFrameMessage(QXMessage* message)
{
    if (message == nullptr)
        return QXResults::InvalidParameter;
    if (lastFrameMessages == nullptr)
        lastFrameMessages = std::make_unique<JxArray<QXMessage*>>();
    // One reference goes with one list entry. A message added twice is stored and referenced once,
    // which matches the single Release in RemoveAllLastFrameMessages.
    if (lastFrameMessages->AddIfAbsent(message))
        message->AddRef();
    return QXResults::Ok;
}

QXResult QXBeObject::RemoveAllLastFrameMessages()
{
    if (lastFrameMessages == nullptr)
        return QXResults::Ok;
    for (QXMessage* message : *lastFrameMessages)
        message->Release();
    // The list object is kept for later messages.
    lastFrameMessages->Clear();
    return QXResults::Ok;
}

int QXBeObject::GetLastFrameMessageCount() const
{
    return lastFrameMessages != nullptr ? lastFrameMessages->Count() : 0;
}

QXMessage* QXBeObject::GetLastFrameMessage(int index) const
{
    return lastFrameMessages != nullptr ? lastFrameMessages->GetAt(index) : nullptr;
}

bool QXBeObject::SetAttribute(int type, QXObjectId parameterId)
{
    // The entry is in the table before the manager hears of it, so code the manager calls already
    // finds the attribute.
    if (!TakeAttribute(type, parameterId))
        return false;
    GetContext()->GetAttributeManager()->AddObjectToAttribute(type, this);
    return true;
}

/// Without the attribute manager's knowledge.
bool QXBeObject::TakeAttribute(int type, QXObjectId parameterId)
{
    // An attribute that is already there is refused and keeps its parameter; nothing is
    // overwritten.
    if (GetContext() == nullptr || type < 0 || HasAttribute(type) || IsMarkedForDeletion())
        return false;
    const QXAttributeManager* manager = GetContext()->GetAttributeManager();
    // The object's class must be the type's compatible class or derive from it.
    if (!manager->IsValidType(type) ||
        !QXClassDerivesFrom(ClassId(), static_cast<QXClassId>(manager->GetAttributeCompatibleClass(type))))
        return false;

    const QXGuid parameterType = manager->GetAttributeParameterGuid(type);
    // A type without a parameter type has no value, so an id passed in is dropped and 0 stored.
    if (parameterType == QXGuid{}) {
        parameterId = 0;
    } else if (GetContext()->GetObject(parameterId) == nullptr) {
        QXObject* made = GetContext()->CreateParameterOutByGuid(nullptr, parameterType, IsDynamic());
        if (made != nullptr) {
            auto* parameter = static_cast<QXParameter*>(made);
            if (const char* value = manager->GetAttributeDefaultValue(type))
                parameter->ParseValueText(value);
            parameter->AssignOwner(this);
        }
        // If no parameter could be made, the attribute is still set, with 0 for its value.
        parameterId = made != nullptr ? made->GetId() : 0;
    }
    if (attributes == nullptr)
        attributes = std::make_unique<JxHashMap<int, QXObjectId>>(FirstAttributeBuckets);
    attributes->Insert(type, parameterId);
    return true;
}

void QXBeObject::AnnounceAttributes()
{
    for (const int type : ListAttributeTypes()) {
        // Tested anew for each type, since telling the manager of an earlier one may have removed
        // this attribute or deleted the object.
        if (HasAttribute(type) && !IsMarkedForDeletion())
            GetContext()->GetAttributeManager()->AddObjectToAttribute(type, this);
    }
}

int QXBeObject::RemoveAttribute(int type)
{
    if (!HasAttribute(type))
        return 0;
    // Must precede the manager's call, because the object is still read after it.
    const QXObjectHold hold(GetContext());
    QXAttributeManager* manager = GetContext()->GetAttributeManager();
    manager->RemoveObjectFromAttribute(type, this);
    // The callback may have deleted the object, removed the attribute, or even set it anew.
    if (IsMarkedForDeletion() || !HasAttribute(type) || manager->IsObjectListed(type, this))
        return 1;
    // Taken out before the entry goes, as FindValue points into the table. The parameter is
    // destroyed last, when the table no longer names it.
    const QXObjectId parameter = *attributes->FindValue(type);
    attributes->Remove(type);
    GetContext()->DestroyObjectById(parameter);
    return 1;
}

void QXBeObject::RemoveAllAttributes()
{
    // Spans the whole loop, so the object outlasts the single removals. A type that is gone by its
    // turn is skipped by RemoveAttribute.
    const QXObjectHold hold(GetContext());
    for (const int type : ListAttributeTypes())
        RemoveAttribute(type);
}

void QXBeObject::EndAttributes()
{
    // Unlike RemoveAllAttributes this destroys no parameter; it tells the manager and drops the
    // table.
    for (const int type : ListAttributeTypes())
        GetContext()->GetAttributeManager()->RemoveObjectFromAttribute(type, this);
    ForgetAttributes();
}

// For loops whose callbacks may change the table.
JxArray<int> QXBeObject::ListAttributeTypes() const
{
    JxArray<int> types;
    for (int i = 0; i < GetAttributeCount(); ++i)
        types.PushBack(GetAttributeType(i));
    return types;
}

void QXBeObject::ForgetAttributes()
{
    attributes.reset();
}

bool QXBeObject::HasAttribute(int type) const
{
    return attributes != nullptr && attributes->Contains(type);
}

int QXBeObject::GetAttributeCount() const
{
    return attributes != nullptr ? attributes->Count() : 0;
}

int QXBeObject::GetAttributeType(int index) const
{
    // An index out of range gives -1, which can't be a stored type because TakeAttribute refuses
    // negatives. An index holds only while the table is unchanged.
    return index >= 0 && index < GetAttributeCount() ? attributes->begin()[index].key : -1;
}

QXObject* QXBeObject::GetAttributeParameter(int type) const
{
    const QXObjectId* id = attributes != nullptr ? attributes->FindValue(type) : nullptr;
    QXObject* parameter = id != nullptr ? GetContext()->GetObject(*id) : nullptr;
    // The id may by now name an object of another class; that counts as no parameter.
    return QXObjectDerivesFrom(parameter, QXClassIds::Parameter) ? parameter : nullptr;
}

void QXBeObject::GetAttributeList(std::uint32_t* out) const
{
    if (out == nullptr)
        return;
    // Needs room for twice the attribute count: 3 attributes fill 6 words, type before id in each
    // pair.
    for (int i = 0; i < GetAttributeCount(); ++i) {
        *out++ = static_cast<std::uint32_t>(attributes->begin()[i].key);
        *out++ = attributes->begin()[i].value;
    }
}

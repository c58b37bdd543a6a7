/*
 * Keeps an ordered list of objects in step with a mark that each member carries under the group's
 * index. AddObject asks the mark, not the list, whether an object is in already, so code that
 * changes one has to change the other. Work on nested groups goes over the flat list that ListAll
 * makes, and each entry is then treated on its own. Loaded members wait in a second list until
 * CheckMembers passes them to AddObject, which applies the usual checks.
 */
#include "behavior/scenes/QXGroup.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectArrays.h"
#include "Sources/objects/QXObjectState.h"

namespace {
constexpr int BareSize = 24;
constexpr std::uint32_t MembersSection = 0xFFFFF; // its bits are the save flags that ask for it
constexpr std::uint32_t GroupedSection = 0x100000;
constexpr std::uint32_t ObjectsOption = 1;

} // namespace

QXGroup::QXGroup(QXEngineContext* context, const char* name) : QXBeObject(context, name)
{
    // Without a context no index is taken, and the destructor gives none back under the same
    // condition.
    if (context != nullptr)
        groupIndex = context->GetObjectManager()->AllocateGroupIndex();
}

QXGroup::~QXGroup()
{
    if (GetContext() != nullptr)
        GetContext()->GetObjectManager()->ReleaseGroupIndex(groupIndex);
}

QXClassId QXGroup::ClassId() const
{
    return QXClassIds::Group;
}

// The group is noted before its members are walked, so a second way to it ends at once. If A holds
// B and C, and both hold an empty group D, BeforeMembers gives A, B, D, C and BehindMembers gives
// D, B, C, A.
void QXGroup::ListAll(JxArray<QXBeObject*>& list, JxHashMap<const QXGroup*, bool>& listed, GroupPlace place)
{
    if (listed.Contains(this))
        return;
    listed.Insert(this, true);
    if (place == GroupPlace::BeforeMembers)
        list.PushBack(this);
    for (QXBeObject* member : members) {
        // Only groups are listed once. A plain object that is in two of the groups appears twice.
        if (QXObjectDerivesFrom(member, QXClassIds::Group))
            static_cast<QXGroup*>(member)->ListAll(list, listed, place);
        else
            list.PushBack(member);
    }
    if (place == GroupPlace::BehindMembers)
        list.PushBack(this);
}

JxArray<QXBeObject*> QXGroup::ListAll(GroupPlace place)
{
    JxArray<QXBeObject*> list;
    JxHashMap<const QXGroup*, bool> listed;
    ListAll(list, listed, place);
    return list;
}

void QXGroup::SetVisibility(std::uint32_t mode)
{
    for (QXBeObject* object : ListAll(GroupPlace::BeforeMembers)) {
        // The qualified call changes the group alone, as its members are in the list themselves. A
        // virtual call would come back to this method and, for this group, never end.
        if (QXObjectDerivesFrom(object, QXClassIds::Group))
            object->QXObject::SetVisibility(mode);
        else
            object->SetVisibility(mode);
    }
}

int QXGroup::GetHideSupport() const
{
    return 1;
}

QXResult QXGroup::AddObject(QXObject* object)
{
    if (!QXObjectDerivesFrom(object, QXClassIds::BeObject))
        return QXResults::InvalidParameter;
    const bool isGroup = QXObjectDerivesFrom(object, QXClassIds::Group);
    // The list of a group contains the group itself, so this refuses both adding a group to itself
    // and closing a ring: if A holds B, B can't take A.
    if (isGroup && static_cast<QXGroup*>(object)->ListAll(GroupPlace::BeforeMembers).Contains(this))
        return QXResults::InvalidParameter;
    auto* member = static_cast<QXBeObject*>(object);
    if (member->IsInGroup(this))
        return QXResults::AlreadyPresent;
    member->MarkInGroup(groupIndex, true);
    members.PushBack(member);
    return QXResults::Ok;
}

void QXGroup::Clear()
{
    for (QXBeObject* member : members)
        member->MarkInGroup(groupIndex, false);
    members.Clear();
}

QXBeObject* QXGroup::GetObject(int index) const
{
    return members.GetAt(index);
}

void QXGroup::EnterScene(QXScene* scene, bool withDependencies)
{
    if (!withDependencies)
        return QXBeObject::EnterScene(scene, false);
    // Groups join with false because their members have entries of their own in the list. A group
    // comes before its members here and behind them in ExitScene.
    QXForEachLiving(ListAll(GroupPlace::BeforeMembers), [scene](QXBeObject* object) {
        object->JoinScene(scene, !QXObjectDerivesFrom(object, QXClassIds::Group));
    });
}

void QXGroup::ExitScene(QXScene* scene, bool withDependencies)
{
    if (!withDependencies)
        return QXBeObject::ExitScene(scene, false);
    QXForEachLiving(ListAll(GroupPlace::BehindMembers), [scene](QXBeObject* object) {
        object->LeaveScene(scene, !QXObjectDerivesFrom(object, QXClassIds::Group));
    });
}

void QXGroup::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    QXBeObject::PrepareSave(file, flags);
    for (int i = 0; i < members.Count(); ++i) {
        // A scene or level that is a member isn't drawn into the file by the group.
        if (!QXIsSceneOrLevel(members[i]))
            file->AddObject(members[i], flags);
    }
}

std::unique_ptr<QXChunk> QXGroup::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(QXBeObject::SaveState(file, flags), QXClassIds::Group, file);
    if ((flags & MembersSection) != 0 && !members.IsEmpty()) {
        chunk->BeginSection(MembersSection);
        // The run announces its length, so exactly one entry must follow for each member.
        chunk->BeginIdRun(members.Count());
        for (const QXBeObject* member : members)
            chunk->PutRunObject(member);
    }
    // The section has no content; its presence is the flag.
    if (HasObjectFlags(QXObjectFlags::Grouped))
        chunk->BeginSection(GroupedSection);
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::Group);
}

QXResult QXGroup::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXBeObject::LoadState(chunk, file);
    // Takes the marks off the old members too. A chunk without a members section therefore leaves
    // the group empty.
    Clear();
    if (chunk->FindSection(MembersSection)) {
        for (QXObject* object : chunk->FetchObjectArray(GetContext())) {
            if (QXObjectDerivesFrom(object, QXClassIds::BeObject))
                loadedMembers.PushBack(static_cast<QXBeObject*>(object));
        }
    }
    // With a file the members are complete only after the load of all objects.
    if (file == nullptr)
        CheckMembers();
    if (chunk->FindSection(GroupedSection))
        AddObjectFlags(QXObjectFlags::Grouped);
    return chunk->LoadResult();
}

void QXGroup::AfterLoad()
{
    CheckMembers();
}

void QXGroup::CheckMembers()
{
    // The results are ignored on purpose of the checks: a duplicate or a group that would close a
    // ring is just left out. Once the list is freed, another call adds nothing, as when AfterLoad
    // follows a load without a file.
    for (QXBeObject* member : loadedMembers)
        AddObject(member);
    loadedMembers.Free();
}

void QXGroup::BeforeDestroy()
{
    QXBeObject::BeforeDestroy();
    // The marks must go before the destructor releases the index. Otherwise a later group with the
    // same index would seem to hold these objects.
    for (QXBeObject* member : members) {
        if (!member->IsMarkedForDeletion())
            member->MarkInGroup(groupIndex, false);
    }
}

void QXGroup::DropPendingDeletions()
{
    QXDropMarked(members);
    // Objects can be deleted between the load and CheckMembers, so the waiting list must not keep
    // their addresses either.
    QXDropMarked(loadedMembers);
}

int QXGroup::MemorySize() const
{
    // Each slot counts as 4 bytes whatever the size of a pointer: 10 slots add 40 to the 24.
    return QXBeObject::MemorySize() + BareSize + 4 * members.Capacity();
}

bool QXGroup::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    // Answered from the object's mark, without a search through the list.
    if (QXClassDerivesFrom(classId, QXClassIds::BeObject) &&
        QXObjectDerivesFrom(object, QXClassIds::BeObject) &&
        static_cast<const QXBeObject*>(object)->IsInGroup(this))
        return true;
    return QXBeObject::ReferencesObject(object, classId);
}

QXResult QXGroup::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = QXBeObject::CollectDependencies(walk, false);
    // Members are followed only when the walk's options for groups ask for objects; otherwise the
    // walk ends with the group itself.
    if (result != QXResults::Ok || (walk.GetClassOptions(QXClassIds::Group) & ObjectsOption) == 0)
        return result;
    const bool deleting = walk.GetMode() == QXDependencyMode::Delete;
    for (int i = 0; i < members.Count(); ++i) {
        // Deleting a group with its members spares scenes and levels among them.
        if (!(deleting && QXIsSceneOrLevel(members[i])))
            members[i]->CollectDependencies(walk, true);
    }
    return QXResults::Ok;
}

QXResult QXGroup::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = QXBeObject::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    // The original may hold members and copies of them, which then are the same.
    JxArray<QXBeObject*> originals;
    // AddObject appends to members, so the old entries have to be walked in a list of their own.
    originals.Swap(members);
    for (QXBeObject* member : originals)
        member->MarkInGroup(groupIndex, false);
    // A second loop, because all marks must be gone first: a copy that stands later in the old
    // list would still be marked and be refused.
    for (QXBeObject* member : originals)
        AddObject(walk.GetCopy(member));
    return QXResults::Ok;
}

QXResult QXGroup::CopyFrom(const QXObject& source, QXDependencyContext& walk)
{
    const QXResult result = QXBeObject::CopyFrom(source, walk);
    // Takes over the source's list without marking anything. RemapReferences then replaces the
    // entries by their copies and marks those.
    if (result == QXResults::Ok)
        members = static_cast<const QXGroup&>(source).members;
    return result;
}

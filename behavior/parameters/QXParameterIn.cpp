/*
 * Resolves an input to the parameter that supplies its value, and carries that link through type
 * changes, saving, loading and copying. Owner and source are held as object ids and looked up
 * through the context at each use, so either lookup can give null. The SharesInput flag decides
 * how the source id is read: as another parameter-in when set, otherwise as a parameter. Reads go
 * through FindValueSource, which follows shared inputs to the last one and takes its source.
 * Copying leaves the original's ids in place until RemapReferences exchanges them.
 */
#include "behavior/parameters/QXParameterIn.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/QXBehavior.h"
#include "behavior/QXChain.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterOwner.h"
#include "behavior/parameters/QXParameterTypes.h"

#include <algorithm>
#include <cstring>

namespace {
constexpr std::uint32_t ReferenceFlags = 0x40;

// SharedSection and SourceSection have the same layout, so the section id alone carries
// SharesInput; MarkSection is empty and counts by being there.
constexpr std::uint32_t SharedSection = 0x800;
constexpr std::uint32_t SourceSection = 0x1000;
constexpr std::uint32_t MarkSection = 0x2000;

// Chunks of older objects.
constexpr int FirstVersionWithoutOwner = 5;
constexpr std::uint32_t OldOwnerSection = 0x80;
constexpr std::uint32_t OldSharedSection = 0x100;
constexpr std::uint32_t OldSourceSection = 0x200;
constexpr std::uint32_t OldTypeSection = 0x400;
} // namespace

QXParameterIn::QXParameterIn(QXEngineContext* context, const char* name) : QXObject(context, name)
{}

QXClassId QXParameterIn::ClassId() const
{
    return QXClassIds::ParameterIn;
}

QXObject* QXParameterIn::GetOwner() const
{
    return GetContext() != nullptr ? GetContext()->GetObject(owner) : nullptr;
}

void QXParameterIn::SetOwner(const QXObject* object)
{
    owner = object != nullptr ? object->GetId() : 0;
}

QXObject* QXParameterIn::GetSource() const
{
    return GetContext() != nullptr ? GetContext()->GetObject(source) : nullptr;
}

QXParameterIn* QXParameterIn::GetSharedInput() const
{
    QXObject* object = HasObjectFlags(QXParameterFlags::SharesInput) ? GetSource() : nullptr;
    return QXCastObject<QXParameterIn>(object, QXClassIds::ParameterIn);
}

int QXParameterIn::GetTypeIndex() const
{
    return type != nullptr ? type->index : -1;
}

QXGuid QXParameterIn::GetTypeGuid() const
{
    return type != nullptr ? type->guid : QXGuid{};
}

// With A sharing B, B sharing C and C fed by parameter P, last ends at C and the result is P. A
// chain that doesn't end gives null, so callers have to test.
QXParameter* QXParameterIn::FindValueSource() const
{
    const QXParameterIn* last = this;
    const bool ends = QXFollowChain(
        this, [](const QXParameterIn* input) { return input->GetSharedInput(); },
        [&last](const QXParameterIn* input) { last = input; });
    QXObject* object = ends ? last->GetSource() : nullptr;
    return QXCastObject<QXParameter>(object, QXClassIds::Parameter);
}

QXResult QXParameterIn::ReadValue(void* out) const
{
    QXParameter* parameter = FindValueSource();
    const void* value = parameter != nullptr ? parameter->ReadValueAddress(true) : nullptr;
    // Tested only after the read, so a call without a buffer still refreshes a source that is
    // computed on demand.
    if (out == nullptr)
        return QXResults::InvalidParameter;
    if (value == nullptr || parameter->GetDataSize() == 0)
        return QXResults::NotInitialized;
    // The caller's variable is as large as the type says; a related source may hold more.
    int count = parameter->GetDataSize();
    // A Float input of 4 bytes fed by a Float Slider of 12 copies 4. Boxed types vary in length,
    // so their default size is no limit and out must hold the whole value. A smaller source leaves
    // the end of out untouched.
    if (type != nullptr && type->defaultSize > 0 && (type->flags & QXParameterTypeFlags::Boxed) == 0)
        count = std::min(count, type->defaultSize);
    std::memcpy(out, value, static_cast<std::size_t>(count));
    return QXResults::Ok;
}

void* QXParameterIn::ReadValueAddress() const
{
    QXParameter* parameter = FindValueSource();
    return parameter != nullptr ? parameter->ReadValueAddress(true) : nullptr;
}

// Climbs from graph to parent graph, one shared input per round. An input that has the type
// already stops it before the renaming, so newName is then not applied.
void QXParameterIn::ChangeType(int typeIndex, bool updateSource, const char* newName)
{
    const QXParameterTypeRecord* next = GetContext()->GetParameterManager()->GetTypeRecord(typeIndex);
    // Inputs that have the type already end the walk, and so does a ring of them.
    for (QXParameterIn* input = this; input != nullptr && input->type != next;) {
        input->type = next;
        if (newName != nullptr)
            input->SetName(newName);
        // Without updateSource this is null, which makes graph null and ends the walk after the
        // first input. An owner that is no behaviour ends it the same way.
        const QXBehavior* behavior = updateSource ? QXCastToBehavior(input->GetOwner()) : nullptr;
        const QXBehavior* graph = behavior != nullptr ? behavior->GetParent() : nullptr;
        if (graph == nullptr)
            return;

        QXParameterIn* shared = input->GetSharedInput();
        QXObject* object = input->GetSource();
        if (shared == nullptr && QXObjectDerivesFrom(object, QXClassIds::ParameterLocal)) {
            auto* local = static_cast<QXParameter*>(object);
            if (local->GetOwner() != graph)
                return;
            local->ChangeType(typeIndex);
            if (newName != nullptr)
                local->SetName(newName);
        }
        input = shared != nullptr && shared->GetOwner() == graph ? shared : nullptr;
    }
}

void QXParameterIn::ChangeTypeByGuid(const QXGuid& guid, bool updateSource, const char* newName)
{
    ChangeType(GetContext()->GetParameterManager()->GetTypeIndex(guid), updateSource, newName);
}

void QXParameterIn::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    QXObject::PrepareSave(file, flags);
    // Registers the parameter at the end of the chain, while SaveState writes the direct source.
    if (QXParameter* parameter = FindValueSource())
        file->AddObjectReference(parameter, ReferenceFlags);
}

std::unique_ptr<QXChunk> QXParameterIn::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(QXObject::SaveState(file, flags), QXClassIds::ParameterIn, file);
    // LoadState reads type and source in this order. The owner isn't written.
    chunk->BeginSection(HasObjectFlags(QXParameterFlags::SharesInput) ? SharedSection : SourceSection);
    chunk->PutGuid(GetTypeGuid());
    chunk->PutObject(GetSource());
    if (HasObjectFlags(QXParameterFlags::InputMark))
        chunk->BeginSection(MarkSection);
    chunk->Finish();
    return chunk;
}

void QXParameterIn::LoadSource(QXObject* object, bool shared)
{
    const QXClassId wanted = shared ? +QXClassIds::ParameterIn : +QXClassIds::Parameter;
    source = QXObjectDerivesFrom(object, wanted) ? object->GetId() : 0;
    if (shared)
        AddObjectFlags(QXParameterFlags::SharesInput);
}

QXResult QXParameterIn::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    constexpr std::uint32_t KeptFlags = 0xF03FFFFF;

    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);
    // Clears the six bits of CopiedBits, 0x0FC00000, so that SharesInput and InputMark come from
    // the sections below alone; LoadSource can set the first but doesn't clear it.
    SetObjectFlags(GetObjectFlags() & KeptFlags);

    const auto loadType = [&] {
        const QXGuid guid = QXCurrentParameterType(chunk->FetchGuid());
        type = GetContext()->GetParameterManager()->GetTypeRecordByGuid(guid);
    };
    const auto fetch = [&] { return chunk->FetchObject(GetContext()); };
    // The source comes as a callable, so it is fetched only when there is no shared input.
    const auto loadSharedOr = [&](QXObject* shared, auto fetchSource) {
        if (shared != nullptr)
            LoadSource(shared, true);
        else
            LoadSource(fetchSource(), false);
    };
    // The oldest layout has one section per field, and a missing one leaves owner or type as it
    // was.
    if (chunk->ObjectVersion() <= 0) {
        if (chunk->FindSection(OldTypeSection))
            loadType();
        if (chunk->FindSection(OldOwnerSection))
            SetOwner(fetch());
        loadSharedOr(chunk->FindSection(OldSharedSection) ? fetch() : nullptr,
                     [&] { return chunk->FindSection(OldSourceSection) ? fetch() : nullptr; });
    } else if (const bool shared = chunk->FindSection(SharedSection);
               shared || chunk->FindSection(SourceSection)) {
        loadType();
        // Versions 1 to 4 put an owner id between type and source. It has to be read to reach the
        // source, and is dropped.
        if (chunk->ObjectVersion() < FirstVersionWithoutOwner)
            chunk->FetchObjectId();
        LoadSource(fetch(), shared);
    } else if (chunk->FindSection(OldTypeSection)) {
        // The fetches must keep the saved order: type, owner, shared input, source.
        loadType();
        SetOwner(fetch());
        loadSharedOr(fetch(), fetch);
    }
    if (chunk->FindSection(MarkSection))
        AddObjectFlags(QXParameterFlags::InputMark);
    return chunk->LoadResult();
}

void QXParameterIn::BeforeDestroy()
{
    QXLeaveParameterOwner(this, GetOwner());
}

void QXParameterIn::DropPendingDeletions()
{
    const QXObject* object = GetSource();
    if (object == nullptr || object->IsMarkedForDeletion())
        source = 0;
}

// Counts only the direct source, not the owner or the parameter at the end of a chain, and ignores
// the class id.
bool QXParameterIn::ReferencesObject(const QXObject* object, QXClassId) const
{
    return object != nullptr && object->GetId() == source;
}

QXResult QXParameterIn::RemapReferences(QXDependencyContext& walk)
{
    QXObject::RemapReferences(walk);
    walk.RemapId(owner);
    walk.RemapId(source);
    return QXResults::Ok;
}

QXResult QXParameterIn::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& original = static_cast<const QXParameterIn&>(from);
    type = original.type;
    owner = original.owner;
    source = original.source;
    // Cleared first, so a bit the original lacks, such as SharesInput, doesn't survive in the copy
    // and cause the new source id to be misread.
    RemoveObjectFlags(QXParameterFlags::CopiedBits);
    AddObjectFlags(original.GetObjectFlags() & QXParameterFlags::CopiedBits);
    return QXResults::Ok;
}

/*
 * Saves, loads and checks three small objects that hold shared data for behaviours. Each save
 * appends one data section to the chunk of the base class, and each load reads the base's part
 * first and then the same section in the order in which it was written. References to other
 * objects are kept as ids, not pointers, so they can outlive their objects until
 * DropMissingReferences clears them.
 */
#include "behavior/QXSynchroObjects.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXObjectState.h"

namespace {
constexpr std::uint32_t DataSection = 0x10;
constexpr int SynchroSize = 44;
constexpr int IdNodeSize = 12;
constexpr int WordSize = 4;

/// A chunk of the class that goes on behind the base's and stands in its data section.
std::unique_ptr<QXChunk> BeginData(QXClassId id, std::unique_ptr<QXChunk> base, QXSceneFile* file)
{
    // Takes ownership of the base's chunk, so callers go on with the one returned and have to call
    // Finish on it after their data.
    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), id, file);
    chunk->BeginSection(DataSection);
    return chunk;
}

bool IsBehavioral(QXClassId id)
{
    return QXClassDerivesFrom(id, QXClassIds::BeObject);
}
} // namespace

QXSynchroObject::QXSynchroObject(QXEngineContext* context, const char* name) : QXObject(context, name)
{}

QXClassId QXSynchroObject::ClassId() const
{
    return QXClassIds::SynchroObject;
}

std::unique_ptr<QXChunk> QXSynchroObject::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk = BeginData(ClassId(), QXObject::SaveState(file, flags), file);
    chunk->PutInt(count);
    chunk->PutObjectIdList(&firstList, GetContext());
    chunk->PutObjectIdList(&secondList, GetContext());
    chunk->Finish();
    return chunk;
}

QXResult QXSynchroObject::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);
    if (chunk->FindSection(DataSection)) {
        count = chunk->FetchInt();
        chunk->FetchObjectIdList(&firstList);
        chunk->FetchObjectIdList(&secondList);
        // Ids in the chunk may name objects that don't exist in this context, so both lists are
        // cleaned as soon as they are read.
        DropMissingReferences();
    }
    return chunk->LoadResult();
}

void QXSynchroObject::DropMissingReferences()
{
    firstList.RemoveMissing(GetContext());
    secondList.RemoveMissing(GetContext());
}

int QXSynchroObject::MemorySize() const
{
    // Each list entry counts as one node: two entries in the first list and one in the second add
    // 44 + 12 * 3 = 80 bytes to the base's size.
    return QXObject::MemorySize() + SynchroSize + IdNodeSize * (firstList.GetCount() + secondList.GetCount());
}

bool QXSynchroObject::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    // The lists are searched only when the given class derives from BeObject; for other classes
    // the base alone decides.
    return (IsBehavioral(classId) &&
            (firstList.FindObjectId(object) != 0 || secondList.FindObjectId(object) != 0)) ||
           QXObject::ReferencesObject(object, classId);
}

QXCriticalSectionObject::QXCriticalSectionObject(QXEngineContext* context, const char* name)
    : QXObject(context, name)
{}

QXClassId QXCriticalSectionObject::ClassId() const
{
    return QXClassIds::CriticalSectionObject;
}

std::unique_ptr<QXChunk> QXCriticalSectionObject::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk = BeginData(ClassId(), QXObject::SaveState(file, flags), file);
    chunk->PutObject(GetContext()->GetObject(holder));
    chunk->Finish();
    return chunk;
}

QXResult QXCriticalSectionObject::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);
    if (chunk->FindSection(DataSection))
        holder = chunk->FetchObjectId();
    return chunk->LoadResult();
}

void QXCriticalSectionObject::DropMissingReferences()
{
    // An id whose object is gone would keep the section taken, so the holder goes back to 0.
    if (GetContext()->GetObject(holder) == nullptr)
        holder = 0;
}

int QXCriticalSectionObject::MemorySize() const
{
    return QXObject::MemorySize() + WordSize;
}

bool QXCriticalSectionObject::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    // A null object is ruled out before its id is read, and the base is still asked when the
    // holder doesn't match.
    return (IsBehavioral(classId) && object != nullptr && object->GetId() == holder) ||
           QXObject::ReferencesObject(object, classId);
}

QXStateObject::QXStateObject(QXEngineContext* context, const char* name) : QXObject(context, name)
{}

QXClassId QXStateObject::ClassId() const
{
    return QXClassIds::StateObject;
}

std::unique_ptr<QXChunk> QXStateObject::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk = BeginData(ClassId(), QXObject::SaveState(file, flags), file);
    chunk->PutInt(state);
    chunk->Finish();
    return chunk;
}

QXResult QXStateObject::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);
    // Without the section the state stays as it was.
    if (chunk->FindSection(DataSection))
        state = chunk->FetchInt();
    return chunk->LoadResult();
}

int QXStateObject::MemorySize() const
{
    return QXObject::MemorySize() + WordSize;
}

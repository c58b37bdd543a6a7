/*
 * Keeps arrays of references to other objects in step with deletion, copying, saving and loading.
 * Id arrays look their objects up in the context, so they can be tidied after a deletion; pointer
 * arrays read the objects' flags and must be tidied while those still exist. Both save a run that
 * starts with its count, and both hand their objects to a dependency walk as nested ones.
 */
#include "Sources/objects/QXObjectArrays.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObject.h"

namespace {
/// Keeps the entries that pass, in their order; true when any was dropped.
template <class Array, typename Keep>
bool DropOthers(Array& array, Keep keep)
{
    // Compacts in place: kept never passes i, so only entries already read are overwritten. With
    // 5, 7, 9 and 7 failing, the array becomes 5, 9, 9 and is then cut to 5, 9.
    int kept = 0;
    for (int i = 0; i < array.Count(); ++i) {
        if (keep(array[i]))
            array[kept++] = array[i];
    }
    const bool dropped = kept < array.Count();
    if (dropped)
        array.Resize(kept);
    return dropped;
}

template <class Array>
bool DropMissingIds(Array& ids, const QXEngineContext* context)
{
    return DropOthers(ids, [context](QXObjectId id) { return context->GetObject(id) != nullptr; });
}
} // namespace

bool QXObjectIdArray::DropMissing(QXEngineContext* context)
{
    return DropMissingIds(*this, context);
}

void QXObjectIdArray::RemapIds(const QXDependencyContext& walk)
{
    // Taken by reference, so that the walk changes the id within the array.
    for (QXObjectId& id : *this)
        walk.RemapId(id);
}

void QXObjectIdArray::CollectDependencies(QXDependencyContext& walk) const
{
    for (const QXObjectId id : *this) {
        // Ids without an object are skipped. The result is not looked at, so an object that is
        // refused or already reached doesn't stop the rest.
        if (QXObject* object = walk.GetContext()->GetObject(id))
            object->CollectDependencies(walk, true);
    }
}

QXObjectId QXObjectIdArray::GetId(int index) const
{
    // An index out of range gives 0, so GetObject then asks the context for id 0.
    return index >= 0 && index < Count() ? (*this)[index] : 0;
}

QXObject* QXObjectIdArray::GetObject(QXEngineContext* context, int index) const
{
    return context->GetObject(GetId(index));
}

bool QXObjectIdArray::Contains(const QXObject* object) const
{
    // A null object is looked up as id 0. The base is named because this method hides its
    // Contains.
    return JxArray<QXObjectId>::Contains(object != nullptr ? object->GetId() : 0);
}

void QXObjectIdArray::Save(QXChunk& chunk, QXEngineContext* context) const
{
    // The count is announced first, so each id must put exactly one entry, even when its object is
    // gone.
    chunk.BeginIdRun(Count());
    for (const QXObjectId id : *this) {
        if (context != nullptr)
            chunk.PutRunObject(context->GetObject(id));
        else
            chunk.PutRunObjectId(id);
    }
}

void QXObjectIdArray::LoadIds(QXChunk& chunk)
{
    JxArray<QXObjectId>::operator=(chunk.FetchIdArray());
}

bool QXObjectIdCompactArray::DropMissing(QXEngineContext* context)
{
    return DropMissingIds(*this, context);
}

void QXObjectPtrArray::CollectDependencies(QXDependencyContext& walk) const
{
    for (QXObject* object : *this) {
        if (object != nullptr)
            object->CollectDependencies(walk, true);
    }
}

void QXObjectPtrArray::Remap(const QXDependencyContext& walk)
{
    // A reference to the pointer, so that the array entry itself is replaced.
    for (QXObject*& object : *this)
        object = walk.GetCopy(object);
}

bool QXObjectPtrArray::DropDeleted()
{
    // Null entries pass and keep their place.
    return DropOthers(
        *this, [](const QXObject* object) { return object == nullptr || !object->IsMarkedForDeletion(); });
}

void QXObjectPtrArray::Save(QXChunk& chunk) const
{
    chunk.BeginIdRun(Count());
    for (const QXObject* object : *this)
        chunk.PutRunObject(object);
}

void QXObjectPtrArray::LoadObjects(QXEngineContext* context, QXChunk& chunk)
{
    JxArray<QXObject*>::operator=(chunk.FetchObjectArray(context));
}

void QXObjectPtrList::Load(QXEngineContext* context, QXChunk& chunk)
{
    constexpr int ReferencesSinceFormat = 4;
    constexpr int RestOfOldMark = 4; // in front of a run stand five words, or a single 0

    const bool old = chunk.FormatVersion() < ReferencesSinceFormat;
    if (old) {
        // In the old form a 0 means that no run follows. Otherwise this word and the four skipped
        // next make up the mark, and the count comes after it.
        if (chunk.FetchInt() == 0)
            return;
        chunk.SkipWords(RestOfOldMark);
    }
    const int count = chunk.FetchCount();
    JxArray<QXObject*> found;
    for (int i = 0; i < count; ++i) {
        // Old chunks hold plain ids, newer ones references. What can't be resolved is left out, so
        // a count of 3 may give two entries.
        QXObject* object = old ? context->GetObject(chunk.FetchDword()) : chunk.FetchObject(context);
        if (object != nullptr)
            found.PushBack(object);
    }
    if (!found.IsEmpty())
        Swap(found);
}

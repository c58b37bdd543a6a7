#pragma once

#include "Sources/objects/QXObject.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxCompactArray.h"

#include <algorithm>

/// Ids of other objects that follow their owner through deletion, copy, save and load. All operations keep
/// the order.
class QXObjectIdArray : public JxArray<QXObjectId>
{
public:
    /// Drops the ids of objects that are gone; true when there were any.
    bool DropMissing(QXEngineContext* context);
    void RemapIds(const QXDependencyContext& walk);
    void CollectDependencies(QXDependencyContext& walk) const;
    QXObjectId GetId(int index) const;
    QXObject* GetObject(QXEngineContext* context, int index) const;
    bool Contains(const QXObject* object) const;
    /// As references to the context's objects, or as plain ids without a context.
    void Save(QXChunk& chunk, QXEngineContext* context) const;
    void LoadIds(QXChunk& chunk);
};

/// The same without spare capacity.
class QXObjectIdCompactArray : public JxCompactArray<QXObjectId>
{
public:
    bool DropMissing(QXEngineContext* context);
};

/// Pointers to other objects; entries may be null.
class QXObjectPtrArray : public JxArray<QXObject*>
{
public:
    void CollectDependencies(QXDependencyContext& walk) const;
    void Remap(const QXDependencyContext& walk);
    /// Drops objects marked for deletion; true when there were any.
    bool DropDeleted();
    void Save(QXChunk& chunk) const;
    void LoadObjects(QXEngineContext* context, QXChunk& chunk);
};

/// The same in another form of chunk.
class QXObjectPtrList : public QXObjectPtrArray
{
public:
    /// Leaves the list as it is when no object is found.
    void Load(QXEngineContext* context, QXChunk& chunk);
};

/// Takes objects marked for deletion out of an array of pointers, none of them null.
template <class Array>
void QXDropMarked(Array& objects)
{
    const auto isMarked = [](const QXObject* object) { return object->IsMarkedForDeletion(); };
    auto* const kept = std::remove_if(objects.begin(), objects.end(), isMarked);
    objects.Resize(static_cast<int>(kept - objects.begin()));
}

#pragma once

#include "Sources/QXTypes.h"

#include <memory>

/// Object ids in an order, with one built-in iterator. Ids may repeat.
class QXObjectIdList
{
public:
    QXObjectIdList() = default;
    /// Copies the ids that aren't 0. Leaves the source's iterator past its end; null gives an empty list.
    explicit QXObjectIdList(QXObjectIdList* source);
    ~QXObjectIdList();
    QXObjectIdList(const QXObjectIdList&) = delete;
    QXObjectIdList& operator=(const QXObjectIdList&) = delete;

    void Clear();
    bool IsEmpty() const { return count == 0; }
    int GetCount() const { return count; }

    void Rewind();
    bool AtEnd() const { return current == nullptr; }
    void Next();
    /// 0 past the end.
    QXObjectId CurrentId() const;
    QXObject* CurrentObject(const QXEngineContext* context) const;
    /// Position of the iterator, meaningful while it stands on an id.
    int CurrentIndex() const { return currentIndex; }

    /// The iterator stays on its id; in an empty list it moves to the new one.
    void Append(QXObjectId id);
    void AppendObject(const QXObject* object);
    void Prepend(QXObjectId id);
    void PrependObject(const QXObject* object);

    /// Moves the iterator to the first such id; false when there is none before the first 0.
    bool Find(QXObjectId id);
    bool ContainsObject(const QXObject* object);
    /// The object's id when it is in the list, else 0. The iterator stays.
    QXObjectId FindObjectId(const QXObject* object);

    /// Drops the ids of objects that are gone; true when there were any. Leaves the iterator past the end.
    bool RemoveMissing(const QXEngineContext* context);

private:
    struct Node;

    Node* current = nullptr;
    Node* head = nullptr;
    Node* tail = nullptr;
    int count = 0;
    int currentIndex = -1;
};

/*
 * Keeps object ids in a doubly linked list whose single iterator is part of the list. A null
 * current means past the end, and the searches move the iterator, so a loop over the list must not
 * call Find or ContainsObject; FindObjectId puts it back. Nodes belong to the list and are deleted
 * by it.
 */
#include "Sources/objects/QXObjectIdList.h"

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObject.h"
#include "mathlib/memory/JxPoolObject.h"

#include <utility>

struct QXObjectIdList::Node final : JxPoolObject
{
    explicit Node(QXObjectId id) : id(id) {}

    QXObjectId id;
    Node* previous = nullptr;
    Node* next = nullptr;
};

QXObjectIdList::QXObjectIdList(QXObjectIdList* source)
{
    if (source == nullptr)
        return;
    // Walks with the source's own iterator, which is why the source can't be const.
    for (source->Rewind(); !source->AtEnd(); source->Next())
        if (source->CurrentId() != 0)
            Append(source->CurrentId());
}

QXObjectIdList::~QXObjectIdList()
{
    Clear();
}

void QXObjectIdList::Clear()
{
    // The head moves on before its old node is deleted, so the next pointer is read in time.
    while (head != nullptr)
        delete std::exchange(head, head->next);
    current = nullptr;
    tail = nullptr;
    count = 0;
    currentIndex = -1;
}

void QXObjectIdList::Rewind()
{
    current = head;
    currentIndex = 0;
}

void QXObjectIdList::Next()
{
    if (current == nullptr)
        return;
    current = current->next;
    // Past the end the index is -1, and further calls change nothing.
    currentIndex = current == nullptr ? -1 : currentIndex + 1;
}

QXObjectId QXObjectIdList::CurrentId() const
{
    return current == nullptr ? 0 : current->id;
}

QXObject* QXObjectIdList::CurrentObject(const QXEngineContext* context) const
{
    return current == nullptr ? nullptr : context->GetObject(current->id);
}

void QXObjectIdList::Append(QXObjectId id)
{
    Node* const node = new Node(id);
    node->previous = tail;
    (tail != nullptr ? tail->next : head) = node;
    tail = node;
    // The old count is tested: only the first id pulls the iterator in. One that is past the end
    // of a filled list stays there.
    if (count++ == 0)
        Rewind();
}

void QXObjectIdList::AppendObject(const QXObject* object)
{
    if (object != nullptr)
        Append(object->GetId());
}

void QXObjectIdList::Prepend(QXObjectId id)
{
    Node* const node = new Node(id);
    node->next = head;
    (head != nullptr ? head->previous : tail) = node;
    head = node;
    // The ids move back by one place, so an iterator at index 2 is at index 3 afterwards, on the
    // same id.
    if (count++ == 0)
        Rewind();
    else
        ++currentIndex;
}

void QXObjectIdList::PrependObject(const QXObject* object)
{
    if (object != nullptr)
        Prepend(object->GetId());
}

bool QXObjectIdList::Find(QXObjectId id)
{
    // A stored 0 ends the search just as the end does: in 4, 0, 9 the 9 is not found, and looking
    // for 0 always fails.
    for (Rewind(); CurrentId() != 0; Next())
        if (current->id == id)
            return true;
    return false;
}

bool QXObjectIdList::ContainsObject(const QXObject* object)
{
    return Find(object == nullptr ? 0 : object->GetId());
}

QXObjectId QXObjectIdList::FindObjectId(const QXObject* object)
{
    Node* const oldCurrent = current;
    const int oldIndex = currentIndex;
    // A null object is never found, so it is not dereferenced here.
    const QXObjectId found = ContainsObject(object) ? object->GetId() : 0;
    current = oldCurrent;
    currentIndex = oldIndex;
    return found;
}

bool QXObjectIdList::RemoveMissing(const QXEngineContext* context)
{
    const int oldCount = count;
    for (Rewind(); current != nullptr;) {
        Node* const node = current;
        // The iterator steps on before the node may be deleted. Without 5, the list 3, 5, 7 links
        // 3 and 7 to each other; at either end, head or tail moves instead.
        current = node->next;
        if (context->GetObject(node->id) != nullptr)
            continue;
        (node->previous != nullptr ? node->previous->next : head) = node->next;
        (node->next != nullptr ? node->next->previous : tail) = node->previous;
        delete node;
        --count;
    }
    return count != oldCount;
}

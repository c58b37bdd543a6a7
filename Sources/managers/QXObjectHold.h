#pragma once

#include "mathlib/containers/JxArray.h"

#include <type_traits>

class QXEngineContext;
class QXObjectManager;

/// Held by an operation as long as it calls others with objects in its hands. Objects that are deleted
/// meanwhile are gone for everybody else, but stay in memory until the outermost operation has ended. So the
/// operation looks at IsMarkedForDeletion after each call, and lets go of those that are.
class QXObjectHold
{
public:
    /// Without a context there is nothing to hold.
    explicit QXObjectHold(const QXEngineContext* context);
    ~QXObjectHold();
    QXObjectHold(const QXObjectHold&) = delete;
    QXObjectHold& operator=(const QXObjectHold&) = delete;

private:
    QXObjectManager* const manager;
};

/// Calls `call(object)` for each object of a list of pointers, except for null and for those deleted by then.
/// The calls may change the list, and delete its owner. For an operation that holds the objects.
template <class List, class Call>
void QXForEachLiving(const List& list, Call call)
{
    using Pointer = std::remove_cvref_t<decltype(list[0])>;
    if (list.Count() == 0)
        return;
    JxArray<Pointer> objects(list.Count());
    for (const Pointer object : list)
        objects.PushBack(object);
    for (const Pointer object : objects) {
        if (object != nullptr && !object->IsMarkedForDeletion())
            call(object);
    }
}

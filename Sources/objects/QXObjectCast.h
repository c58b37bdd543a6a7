#pragma once

#include "Sources/objects/QXClassRegistry.h"

/// The object as T, which stands for the class id; null for null and for objects of other classes. Whatever
/// comes out of a file or is looked up by id goes through this.
template <class T>
T* QXCastObject(QXObject* object, QXClassId id)
{
    return QXObjectDerivesFrom(object, id) ? static_cast<T*>(object) : nullptr;
}

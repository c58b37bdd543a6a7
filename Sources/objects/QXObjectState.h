#pragma once

#include "Sources/QXTypes.h"
#include "Sources/files/QXChunk.h"

#include <memory>

class QXObjectIdList;

/// One object's state outside a scene file, as scenes keep it and copies take it; null for a null object.
std::unique_ptr<QXChunk> QXSaveObjectState(QXObject* object, std::uint32_t flags);

/// -1 for a null object.
QXResult QXLoadObjectState(QXObject* object, QXChunk* chunk);

/// Null for an id without an object.
QXObject* QXGetObject(const QXEngineContext* context, QXObjectId id);
/// Ends the object in its own context; nothing happens to null.
void QXDestroyObject(const QXObject* object, std::uint32_t options = 0);

/// A plug-in that was built with another run-time library makes and ends its lists with these.
QXObjectIdList* QXNewObjectIdList();
void QXDeleteObjectIdList(QXObjectIdList* list);

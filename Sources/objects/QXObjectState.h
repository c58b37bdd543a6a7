#pragma once

#include "Sources/QXTypes.h"
#include "Sources/files/QXChunk.h"

#include <memory>

class QXObjectIdList;

/// One object's state outside a scene file, as scenes keep it and copies take it; null for a null object.
std::unique_ptr<QXChunk> QXSaveObjectState(QXObject* object, std::uint32_t flags);

/// -1 for a null object.
QXResult QXLoadObjectState(QXObject* object, QXChunk* chunk);

/// Begins what a class saves of its own, behind the state that its base class has saved. Its sections need
/// tags that none of its bases uses: a base that has no such section now would read this one.
std::unique_ptr<QXChunk> QXContinueState(std::unique_ptr<QXChunk> base, QXClassId classId, QXSceneFile* file);
/// Ends the state if it is whole. Otherwise a derived class goes on with it.
std::unique_ptr<QXChunk> QXEndState(std::unique_ptr<QXChunk> chunk, bool isWhole);

/// Null for an id without an object.
QXObject* QXGetObject(const QXEngineContext* context, QXObjectId id);
/// Ends the object in its own context; nothing happens to null.
void QXDestroyObject(const QXObject* object, std::uint32_t options = 0);

/// A plug-in that was built with another run-time library makes and ends its lists with these.
QXObjectIdList* QXNewObjectIdList();
void QXDeleteObjectIdList(QXObjectIdList* list);

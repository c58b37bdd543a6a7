/*
 * Saves and loads single objects without a scene file, and helps classes to chain their state onto
 * that of their base. A class continues its base's chunk, writes its own sections, then ends the
 * state as whole or leaves it open for a derived class.
 */
#include "Sources/objects/QXObjectState.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/objects/QXObject.h"
#include "Sources/objects/QXObjectIdList.h"

std::unique_ptr<QXChunk> QXSaveObjectState(QXObject* object, std::uint32_t flags)
{
    if (object == nullptr)
        return nullptr;
    std::unique_ptr<QXChunk> chunk = object->SaveState(nullptr, flags);
    if (chunk != nullptr)
        chunk->Finish();
    return chunk;
}

QXResult QXLoadObjectState(QXObject* object, QXChunk* chunk)
{
    if (object == nullptr)
        return QXResults::InvalidParameter;
    // The hold lasts until LoadState has returned.
    const QXObjectHold hold(object->GetContext()); // behaviours are told of their new state
    return object->LoadState(chunk, nullptr);
}

std::unique_ptr<QXChunk> QXContinueState(std::unique_ptr<QXChunk> base, QXClassId classId, QXSceneFile* file)
{
    std::unique_ptr<QXChunk> chunk = QXNewChunk(classId, file);
    chunk->BeginWriting();
    // Writing must have begun before the base's chunk is taken in; its ownership passes to the new
    // chunk.
    chunk->AbsorbChunk(std::move(base));
    return chunk;
}

std::unique_ptr<QXChunk> QXEndState(std::unique_ptr<QXChunk> chunk, bool isWhole)
{
    if (isWhole)
        chunk->Finish();
    else
        chunk->SyncSize();
    return chunk;
}

QXObject* QXGetObject(const QXEngineContext* context, QXObjectId id)
{
    return context->GetObject(id);
}

void QXDestroyObject(const QXObject* object, std::uint32_t options)
{
    // The object needs a context, since that is what destroys it.
    if (object != nullptr)
        object->GetContext()->DestroyObjectById(object->GetId(), options);
}

QXObjectIdList* QXNewObjectIdList()
{
    return new QXObjectIdList;
}

void QXDeleteObjectIdList(QXObjectIdList* list)
{
    delete list;
}

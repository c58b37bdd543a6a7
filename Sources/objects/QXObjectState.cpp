#include "Sources/objects/QXObjectState.h"

#include "Sources/QXResult.h"
#include "Sources/objects/QXObject.h"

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
    return object != nullptr ? object->LoadState(chunk, nullptr) : +QXResults::InvalidParameter;
}

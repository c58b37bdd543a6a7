/*
 * Stores a list of nested chunks and a guid as two sections of an object's state and reads them
 * back in the same layout. The contents of the chunks are passed through without being looked at.
 */
#include "behavior/scenes/QXInterfaceObjectManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectState.h"

namespace {
constexpr std::uint32_t ChunksSection = 0x01234567;
constexpr std::uint32_t GuidSection = 0x87654321;
} // namespace

QXInterfaceObjectManager::QXInterfaceObjectManager(QXEngineContext* context, const char* name)
    : QXObject(context, name)
{}

QXInterfaceObjectManager::~QXInterfaceObjectManager() = default;

QXClassId QXInterfaceObjectManager::ClassId() const
{
    return QXClassIds::InterfaceObjectManager;
}

std::unique_ptr<QXChunk> QXInterfaceObjectManager::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(QXObject::SaveState(file, flags), QXClassIds::InterfaceObjectManager, file);
    chunk->BeginSection(ChunksSection);
    chunk->PutInt(chunks.Count());
    // Null entries are passed on as well, so that the entries agree with the count before them, by
    // which LoadState reads.
    for (const std::unique_ptr<QXChunk>& held : chunks)
        chunk->PutNestedChunk(held.get());
    chunk->BeginSection(GuidSection);
    chunk->PutGuid(guid);
    chunk->Finish();
    return chunk;
}

QXResult QXInterfaceObjectManager::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    // Refused before anything is changed, so the object keeps its contents.
    if (chunk == nullptr || GetContext()->GetInterfaceMode() == 0)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);
    if (chunk->FindSection(ChunksSection)) {
        const int count = chunk->FetchCount();
        // The old chunks go only when the section exists, whereas the guid is reset when its
        // section is missing.
        chunks.Free();
        for (int i = 0; i < count; ++i)
            chunks.PushBack(chunk->FetchNestedChunk());
    }
    guid = chunk->FindSection(GuidSection) ? chunk->FetchGuid() : QXGuid{};
    return chunk->LoadResult();
}

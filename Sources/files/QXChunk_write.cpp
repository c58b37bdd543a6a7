/*
 * Writes values into a chunk as 32-bit words and notes beside them where object ids, manager
 * numbers and nested chunks stand. Later visits find such words through these position lists, so
 * ids and manager numbers must go through the methods made for them and not through PutDword. A
 * run is opened by a Begin method with its count, and the caller then has to put exactly that many
 * elements. The first write starts the writer through MakeRoom.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXChunkFormat.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXObject.h"
#include "Sources/objects/QXObjectIdList.h"
#include "mathlib/containers/QXGuid.h"
#include "mathlib/math/JxMat4.h"

#include <algorithm>
#include <bit>
#include <cstring>

/// Room for that many words; starts writing when the chunk isn't being written.
void QXChunk::MakeRoom(int count)
{
    if (writer == nullptr)
        BeginWriting();
    writer->MakeRoom(count);
}

void QXChunk::PutFloat(float value)
{
    PutDword(std::bit_cast<std::uint32_t>(value));
}

void QXChunk::PutGuid(const QXGuid& guid)
{
    PutDword(guid.first);
    PutDword(guid.second);
}

void QXChunk::PutVec3(const JxVec3& vector)
{
    PutFloat(vector.x);
    PutFloat(vector.y);
    PutFloat(vector.z);
}

void QXChunk::PutMatrix(const JxMat4& matrix)
{
    for (const auto& row : matrix.m)
        for (const float value : row)
            PutFloat(value);
}

void QXChunk::PutBlock(int size, const void* bytes)
{
    PutInt(bytes == nullptr ? 0 : std::max(size, 0));
    PutRawBytes(size, bytes);
}

void QXChunk::PutRawBytes(int size, const void* bytes)
{
    if (bytes == nullptr || size <= 0)
        return;
    // Rounds up to whole words: 5 bytes take (5 - 1) / 4 + 1 = 2 words, 4 bytes take 1.
    const int count = (size - 1) / 4 + 1;
    MakeRoom(count);
    // Has to come before the copy, since the last word also receives the final bytes. Of 5 bytes
    // one lands there, and the other three stay zero.
    writer->next[count - 1] = 0; // the padding
    std::memcpy(writer->next, bytes, static_cast<std::size_t>(size));
    writer->next += count;
}

void QXChunk::PutText(const char* text)
{
    // The terminating zero is counted, so a text of two letters has size 3 and an empty one size
    // 1, while null gives 0.
    PutBlock(text == nullptr ? 0 : static_cast<int>(std::strlen(text)) + 1, text);
}

std::uint32_t* QXChunk::ReserveWords(int count)
{
    MakeRoom(count);
    return writer->Reserve(count);
}

void QXChunk::SyncSize()
{
    if (writer != nullptr)
        writer->SyncSize();
}

bool QXChunk::ShouldReference(const QXObject* object) const
{
    if (ownerClass == -1)
        return true;
    return object != nullptr &&
           ((options & QXChunkOptions::KeepsUnsavedReferences) != 0 || !object->IsDynamic());
}

QXObjectId QXChunk::IdToWrite(const QXObject* object) const
{
    // Null is asked for separately because ShouldReference says yes to it when ownerClass is -1.
    return object != nullptr && ShouldReference(object) ? object->GetId() : 0;
}

/// What stands for the object in the data: its index in the file, -1 when it isn't there, or without a file
/// its id.
std::uint32_t QXChunk::ReferenceWord(QXObjectId id) const
{
    if (!IsBound())
        return id;
    return static_cast<std::uint32_t>(file == nullptr ? -1 : file->FindFileIndex(id));
}

void QXChunk::PutObject(const QXObject* object)
{
    PutObjectId(IdToWrite(object));
}

void QXChunk::PutObjectId(QXObjectId id)
{
    // Needed before the line below, as the writer may not exist until now.
    MakeRoom(1);
    // A bound chunk holds file indices instead of ids, and 0 names no object, so neither is listed
    // for translation.
    if (id != 0 && !IsBound())
        writer->references.PushBack(static_cast<std::uint32_t>(writer->Position()));
    PutDword(ReferenceWord(id));
}

/// Notes that a run starts at the write position.
void QXChunk::PutRunMark(JxArray<std::uint32_t> ChunkWriter::*list)
{
    MakeRoom(1);
    (writer.get()->*list).PushBack(QXPositionList::RunMark);
    (writer.get()->*list).PushBack(static_cast<std::uint32_t>(writer->Position()));
}

void QXChunk::BeginIdRun(int count)
{
    // Marked before the count is put, so the position is that of the count, where VisitListedIds
    // looks for it. An empty run needs no mark.
    if (count != 0 && !IsBound())
        PutRunMark(&ChunkWriter::references);
    PutInt(count);
}

void QXChunk::PutRunObject(const QXObject* object)
{
    PutRunObjectId(IdToWrite(object));
}

void QXChunk::PutRunObjectId(QXObjectId id)
{
    PutDword(ReferenceWord(id));
}

void QXChunk::PutObjectIdList(QXObjectIdList* list, QXEngineContext* context)
{
    BeginIdRun(list == nullptr ? 0 : list->GetCount());
    if (list == nullptr)
        return;
    for (list->Rewind(); !list->AtEnd(); list->Next()) {
        // An object that is no longer found still puts one word, so the number of words agrees
        // with the count in front.
        if (context != nullptr)
            PutRunObject(list->CurrentObject(context));
        else
            PutRunObjectId(list->CurrentId());
    }
}

void QXChunk::PutManagerInt(const QXGuid& manager, std::int32_t value)
{
    MakeRoom(3);
    writer->managerValues.PushBack(static_cast<std::uint32_t>(writer->Position()));
    PutGuid(manager);
    PutInt(value);
}

void QXChunk::BeginManagerIntRun(const QXGuid& manager, int count)
{
    // Count, GUID, values: VisitManagerInts relies on this order.
    PutRunMark(&ChunkWriter::managerValues);
    PutInt(count);
    PutGuid(manager);
}

void QXChunk::PutNestedChunk(QXChunk* chunk)
{
    MakeRoom(1);
    if (chunk != nullptr)
        writer->nestedChunks.PushBack(static_cast<std::uint32_t>(writer->Position()));
    PutRunNestedChunk(chunk);
}

void QXChunk::BeginNestedChunkRun(int count)
{
    PutRunMark(&ChunkWriter::nestedChunks);
    PutInt(count);
}

void QXChunk::PutRunNestedChunk(QXChunk* chunk)
{
    if (chunk == nullptr)
        return PutInt(0);
    chunk->BeginReading();
    const QXChunkLayout content = chunk->Layout();
    const QXPositionList* const lists[] = {&content.references, &content.nestedChunks,
                                           &content.managerValues};
    // The size leaves out its own word, hence the - 1 here and the + 1 for the room. With 10 words
    // of data and 3 list entries it is HeaderSize + 12.
    int size = QXNestedChunk::HeaderSize - 1 + content.dataSize;
    for (const QXPositionList* list : lists)
        size += list->count;

    MakeRoom(size + 1);
    PutInt(size);
    PutInt(chunk->ownerClass);
    // The object version takes the low 16 bits and must fit there; versions 3 and 7 give
    // 0x00070003.
    PutInt(chunk->objectVersion | chunk->formatVersion << 16);
    PutInt(content.dataSize);
    PutInt(chunk->IsBound() ? 1 : 0);
    for (const QXPositionList* list : lists)
        PutInt(list->count);
    writer->next = std::copy_n(content.data, content.dataSize, writer->next);
    // The lists follow in the order of their counts. Their positions count from the start of the
    // nested data, so they are copied unchanged.
    for (const QXPositionList* list : lists)
        writer->next = std::copy_n(list->entries, list->count, writer->next);
}

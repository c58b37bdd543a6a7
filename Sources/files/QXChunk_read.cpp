/*
 * Reads values from a chunk one after another, from single words up to texts, object references
 * and nested chunks. Reading starts by itself with the first access. Sizes and counts are checked
 * against the words left before they are used; what doesn't fit sets the damaged flag and yields 0
 * or nothing, so callers can read on and look at the flag later. Object ids pass through
 * ResolveReference, which turns stored words into ids of loaded objects.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/QXStrings.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXChunkFormat.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXObjectIdList.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"
#include "mathlib/math/JxMat4.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <new>

/// The next word of a chunk that isn't being read yet, or has none left.
std::uint32_t QXChunk::FetchAtEnd()
{
    if (reader.data == nullptr)
        BeginReading();
    if (reader.next != reader.end)
        return *reader.next++;
    damaged = true;
    return 0;
}

int QXChunk::WordsLeft() const
{
    // Before reading has begun, the whole payload is still left.
    return reader.data == nullptr ? PayloadSize() / 4 : static_cast<int>(reader.end - reader.next);
}

void QXChunk::SkipWords(int count)
{
    if (writer != nullptr)
        return writer->Skip(count);
    if (reader.data == nullptr)
        BeginReading();
    // A negative count steps back, at most to the start. With 4 words left, a skip of 6 moves by 4
    // and marks the chunk as damaged.
    const int sound = std::clamp(count, -Position(), WordsLeft());
    damaged = damaged || sound != count;
    reader.next += sound;
}

const std::uint32_t* QXChunk::ReadAddress()
{
    // The address points into the chunk and the position doesn't move; callers skip what they
    // used.
    if (reader.data == nullptr)
        BeginReading();
    return reader.next;
}

float QXChunk::FetchFloat()
{
    return std::bit_cast<float>(FetchDword());
}

QXGuid QXChunk::FetchGuid()
{
    const std::uint32_t first = FetchDword();
    return {first, FetchDword()};
}

void QXChunk::FetchVec3(JxVec3& out)
{
    out.x = FetchFloat();
    out.y = FetchFloat();
    out.z = FetchFloat();
}

void QXChunk::FetchMatrix(JxMat4& out)
{
    for (auto& row : out.m)
        for (float& value : row)
            value = FetchFloat();
}

int QXChunk::CheckCount(int count, int wordsPerItem)
{
    // Multiplied in 64 bits: 0x40000000 items of 4 words would wrap to 0 in 32 bits and pass.
    // Unlike FetchSize, a wrong count leaves the position where it is.
    if (count >= 0 && std::int64_t{count} * wordsPerItem <= WordsLeft())
        return count;
    damaged = true;
    return 0;
}

int QXChunk::FetchCount(int wordsPerItem)
{
    return CheckCount(FetchInt(), wordsPerItem);
}

/// The size in front of a block or text. One that can't be right ends the reading.
int QXChunk::FetchSize()
{
    const int size = FetchInt();
    // Sizes are in bytes, without padding: with 3 words left, 12 is accepted and 13 isn't.
    if (size >= 0 && size <= std::int64_t{4} * WordsLeft())
        return size;
    damaged = true;
    reader.next = reader.end;
    return 0;
}

void QXChunk::FetchRawBytes(int size, void* destination)
{
    if (size <= 0)
        return;
    const auto* const source = reinterpret_cast<const std::uint8_t*>(ReadAddress());
    if (destination != nullptr) {
        // Bytes that the chunk no longer has are set to 0, so the destination is filled
        // completely.
        const int available = std::min(size, 4 * WordsLeft());
        auto* const missing = std::copy_n(source, available, static_cast<std::uint8_t*>(destination));
        std::fill_n(missing, size - available, 0);
    }
    // Rounds up to whole words, 5 bytes to 2, without the overflow that adding 3 to a huge size
    // could cause.
    SkipWords((size - 1) / 4 + 1);
}

int QXChunk::FetchBlock(std::unique_ptr<std::uint8_t[]>& out)
{
    const int size = FetchSize();
    // If the allocation fails, out is null and the result 0, but the block is still passed.
    out.reset(size > 0 ? new (std::nothrow) std::uint8_t[size] : nullptr);
    FetchRawBytes(size, out.get());
    return out != nullptr ? size : 0;
}

int QXChunk::FetchBlockInto(void* destination, int room)
{
    const int size = FetchSize();
    const std::uint32_t* const source = ReadAddress();
    // Copies no more than fits. The result is the stored size, so a caller can tell from a value
    // above its room that the block was cut.
    if (destination != nullptr && size > 0)
        std::memcpy(destination, source, std::clamp(room, 0, size));
    FetchRawBytes(size, nullptr);
    return size;
}

int QXChunk::FetchTextCopy(char*& out)
{
    const int size = FetchSize();
    // An empty text gives null. FetchSize has already started the reading, so reader.next can be
    // used directly.
    out = size > 0 ? QXDuplicateStringN(reinterpret_cast<const char*>(reader.next), size) : nullptr;
    FetchRawBytes(size, nullptr);
    return size;
}

JxString QXChunk::FetchTextValue()
{
    JxString text;
    FetchTextInto(text);
    return text;
}

int QXChunk::FetchTextInto(JxString& out)
{
    const int size = FetchSize();
    const char* const text = reinterpret_cast<const char*>(reader.next);
    // The text ends at its first zero or, without one, at the stored size; the returned size may
    // therefore be larger than the text's length.
    out.AssignText(text, size > 0 ? static_cast<int>(strnlen(text, size)) : 0);
    FetchRawBytes(size, nullptr);
    return size;
}

/// The id of the object that a reference word stands for.
QXObjectId QXChunk::ResolveReference(std::uint32_t word) const
{
    // In an unbound chunk the word is the id itself. In a bound one it names an entry of the file,
    // by saved id or by index, and without file or entry the result is 0.
    if (!IsBound())
        return word;
    if (file == nullptr)
        return 0;
    const QXSceneFileObject* const entry =
        referencesAreSavedIds ? file->FindSavedEntry(word) : file->GetEntry(static_cast<int>(word));
    if (entry == nullptr)
        return 0;
    // The id the object got on loading comes before the one in the entry.
    return entry->loadedId != 0 ? entry->loadedId : entry->id;
}

QXObjectId QXChunk::FetchObjectId()
{
    // Old formats have three marker words in front of the id, which are passed without comparing
    // them. A first word of 0 is a missing reference, with nothing behind it.
    if (formatVersion <= QXChunkFormats::LastWithMarkers) {
        if (FetchDword() == 0)
            return 0;
        SkipWords(QXIdMarkers::ItemSize - 1);
    }
    return ResolveReference(FetchDword());
}

QXObject* QXChunk::FetchObject(QXEngineContext* context)
{
    const QXObjectId id = FetchObjectId();
    return context == nullptr ? nullptr : context->GetObject(id);
}

/// The count of a run of ids.
int QXChunk::FetchRunCount()
{
    if (formatVersion <= QXChunkFormats::LastWithMarkers) {
        if (FetchDword() == 0)
            return 0;
        SkipWords(QXIdMarkers::RunSize - 1);
    }
    return FetchCount();
}

void QXChunk::FetchObjectIdList(QXObjectIdList* list)
{
    const int count = FetchRunCount();
    // The ids must be passed even if nobody wants them, or the next value would be read from the
    // middle of the run.
    if (list == nullptr)
        return SkipWords(count);
    list->Clear();
    for (int i = 0; i < count; ++i)
        list->Append(ResolveReference(FetchDword()));
}

const JxArray<QXObjectId>& QXChunk::FetchIdArray()
{
    // The array is shared by all chunks of a thread: the next call overwrites it, so callers must
    // copy what they keep.
    thread_local JxArray<QXObjectId> ids;
    ids.Resize(FetchRunCount());
    for (QXObjectId& id : ids)
        id = ResolveReference(FetchDword());
    return ids;
}

const JxArray<QXObject*>& QXChunk::FetchObjectArray(QXEngineContext* context)
{
    thread_local JxArray<QXObject*> objects;
    objects.Clear();
    // Ids without an object are left out, so indices needn't match those of the stored run. This
    // result, too, lasts only until the next call on the thread.
    for (const QXObjectId id : FetchIdArray())
        if (QXObject* const object = context == nullptr ? nullptr : context->GetObject(id))
            objects.PushBack(object);
    return objects;
}

int QXChunk::OpenManagerIntRun(QXGuid* manager)
{
    const int count = FetchInt();
    const QXGuid guid = FetchGuid();
    if (manager != nullptr)
        *manager = guid;
    // Checked only after the guid, when the words left are those of the run. The caller reads the
    // integers itself.
    return CheckCount(count, 1);
}

std::unique_ptr<QXChunk> QXChunk::FetchNestedChunk(bool skip)
{
    if (reader.data == nullptr)
        BeginReading();
    const QXNestedChunk nested = QXReadNestedChunk(Layout(), Position());
    // Moves on by the whole extent in every case, so skipped and damaged chunks don't disturb what
    // follows.
    reader.next += nested.extent;
    damaged = damaged || nested.kind == QXNestedChunk::Damaged;
    if (skip || nested.kind == QXNestedChunk::Null || nested.kind == QXNestedChunk::Damaged)
        return nullptr;

    std::unique_ptr<QXChunk> chunk = QXNewChunk(nested.ownerClass, nested.boundToFile ? file : nullptr);
    if (nested.boundToFile)
        chunk->options |= QXChunkOptions::BoundToFile;
    chunk->objectVersion = static_cast<std::uint8_t>(nested.objectVersion);
    // The nested chunk keeps its own format version, which decides whether its ids are read with
    // markers.
    chunk->formatVersion = static_cast<std::uint8_t>(nested.layout.formatVersion);
    chunk->SetContent(nested.layout);
    return chunk;
}

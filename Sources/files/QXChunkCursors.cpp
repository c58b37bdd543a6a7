/*
 * Keeps the growing memory of a chunk that is being written, together with the lists of positions
 * that belong to it. The first word of the block is left free for the data size, so Pack can add
 * the lists behind the data and give the block away without moving the data to a new layout.
 * Growing may move the block, which is why next and limit are recomputed from a position each
 * time.
 */
#include "Sources/files/QXChunkCursors.h"

#include "Sources/files/QXChunkFormat.h"

#include <algorithm>
#include <bit>
#include <new>
#include <stdexcept>
#include <utility>

namespace {
constexpr int FirstCapacity = 64;

void CopyList(JxArray<std::uint32_t>& copy, const QXPositionList& list)
{
    copy.Resize(list.count);
    std::copy_n(list.entries, list.count, copy.begin());
}

// Points into the array, so it holds only until the array changes.
QXPositionList ListOf(const JxArray<std::uint32_t>& entries)
{
    return {entries.begin(), entries.Count()};
}
} // namespace

void QXWordBlock::Resize(int count)
{
    void* const moved = std::realloc(words.get(), sizeof(std::uint32_t) * count);
    if (moved == nullptr)
        throw std::bad_alloc();
    // realloc has already disposed of the old block, so it must be released, not freed again. On
    // failure the old block is still owned.
    static_cast<void>(words.release());
    words.reset(static_cast<std::uint32_t*>(moved));
}

// Finding the last section lets the next BeginSection link to it.
ChunkWriter::ChunkWriter(const QXChunkLayout& content)
    : lastSection(QXFindLastSection(content.data, content.dataSize))
{
    MakeRoom(content.dataSize);
    next = std::copy_n(content.data, content.dataSize, next);
    CopyList(references, content.references);
    CopyList(nestedChunks, content.nestedChunks);
    CopyList(managerValues, content.managerValues);
}

int ChunkWriter::Size() const
{
    // After a step back the position lies below the size: with size 20 and position 8 the data
    // still have 20 words.
    return std::max(size, Position());
}

QXChunkLayout ChunkWriter::Layout()
{
    QXChunkLayout layout;
    layout.data = data;
    layout.dataSize = Size();
    layout.references = ListOf(references);
    layout.nestedChunks = ListOf(nestedChunks);
    layout.managerValues = ListOf(managerValues);
    return layout;
}

QXWordBlock ChunkWriter::Pack()
{
    const int dataSize = Size();
    // One word for the data size, then for each list that isn't empty its count and entries. 10
    // data words and 2 references make 1 + 10 + 1 + 2 = 14.
    int count = 1 + dataSize;
    const JxArray<std::uint32_t>* const lists[] = {&references, &nestedChunks, &managerValues};
    for (const JxArray<std::uint32_t>* list : lists)
        count += list->IsEmpty() ? 0 : 1 + list->Count();

    words.Resize(count);
    *words.begin() = static_cast<std::uint32_t>(dataSize);
    // Computed after Resize, which may have moved the block.
    std::uint32_t* out = words.begin() + 1 + dataSize;
    for (const JxArray<std::uint32_t>* list : lists) {
        if (list->IsEmpty())
            continue;
        *out++ = static_cast<std::uint32_t>(list->Count());
        out = std::copy(list->begin(), list->end(), out);
    }
    return std::move(words);
}

void ChunkWriter::MoveTo(int position)
{
    next = data + position;
    limit = data + capacity;
}

void ChunkWriter::Grow(int count)
{
    const int position = Position();
    const std::int64_t needed = std::int64_t{position} + count;
    if (needed > QXMaxChunkWords)
        throw std::length_error("a state chunk is limited to 2 GB");
    // Capacities are powers of two from 64 up: 65 needed words give 128.
    const int newCapacity =
        std::max(FirstCapacity, static_cast<int>(std::bit_ceil(static_cast<std::uint32_t>(needed))));
    words.Resize(1 + newCapacity);
    data = words.begin() + 1;
    capacity = newCapacity;
    MoveTo(position);
}

std::uint32_t* ChunkWriter::Reserve(int count)
{
    MakeRoom(count);
    std::fill_n(next, count, 0);
    reserved = std::max(reserved, Position() + count);
    return next;
}

void ChunkWriter::Skip(int count)
{
    // Records the highest position before a step back would lose it.
    SyncSize();
    const int target = std::max(Position() + count, 0);
    // Words that were neither written nor reserved hold old memory, which must not reach a file.
    const int known = std::max(size, reserved);
    if (target > known) {
        // With 12 known words and target 20, the words 12 to 19 are cleared first.
        MoveTo(known);
        Reserve(target - known);
    }
    MoveTo(target);
}

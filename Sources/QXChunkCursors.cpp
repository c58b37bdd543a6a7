/*
 * Builds the content of a chunk in a growing array of words, with next as the write cursor and
 * limit as the end of the allocated words. Callers make room before they write and advance next
 * themselves; Layout then lends out the words and the three lists. Growing can move the words, so
 * a position, not a pointer, is carried across it.
 */
#include "Sources/QXChunkCursors.h"

#include "Sources/QXChunkFormat.h"

#include <algorithm>
#include <bit>
#include <stdexcept>

namespace {
constexpr int FirstCapacity = 64;

void CopyList(JxArray<std::uint32_t>& copy, const QXPositionList& list)
{
    copy.Resize(list.count);
    std::copy_n(list.entries, list.count, copy.begin());
}

QXPositionList ListOf(const JxArray<std::uint32_t>& entries)
{
    return {entries.begin(), entries.Count()};
}
} // namespace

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
    // After a backward Skip the cursor stands before the end, so the remembered size counts too.
    return std::max(size, Position());
}

QXChunkLayout ChunkWriter::Layout()
{
    QXChunkLayout layout;
    layout.data = words.begin();
    layout.dataSize = Size();
    layout.references = ListOf(references);
    layout.nestedChunks = ListOf(nestedChunks);
    layout.managerValues = ListOf(managerValues);
    return layout;
}

void ChunkWriter::MoveTo(int position)
{
    next = words.begin() + position;
    limit = words.end();
}

void ChunkWriter::Grow(int count)
{
    const int position = Position();
    const std::int64_t needed = std::int64_t{position} + count;
    if (needed > QXMaxChunkWords)
        throw std::length_error("a state chunk is limited to 2 GB");
    // Capacities are powers of two from 64 up: position 60 with 10 more words needs 70 and gets
    // 128.
    words.Resize(
        std::max(FirstCapacity, static_cast<int>(std::bit_ceil(static_cast<std::uint32_t>(needed)))));
    MoveTo(position);
}

std::uint32_t* ChunkWriter::Reserve(int count)
{
    MakeRoom(count);
    std::fill_n(next, count, 0);
    // The cursor stays where it is; this mark lets a later Skip pass the cleared words without
    // clearing them again.
    reserved = std::max(reserved, Position() + count);
    return next;
}

void ChunkWriter::Skip(int count)
{
    // A backward move would lose the highest position if it weren't stored first.
    SyncSize();
    const int target = std::max(Position() + count, 0);
    // Words that were neither written nor reserved hold old memory, which must not reach a file.
    const int known = std::max(size, reserved);
    // With size 10, nothing reserved and the cursor at 4, Skip(10) clears words 10 to 13 and ends
    // at 14.
    if (target > known) {
        MoveTo(known);
        Reserve(target - known);
    }
    MoveTo(target);
}

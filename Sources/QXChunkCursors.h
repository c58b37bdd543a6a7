#pragma once

#include "mathlib/JxArray.h"
#include "mathlib/JxPoolObject.h"

#include <cstdint>

struct QXChunkLayout;

/// Where a chunk is being read; all null while it isn't.
struct ChunkReader
{
    const std::uint32_t* data = nullptr;
    const std::uint32_t* next = nullptr;
    const std::uint32_t* end = nullptr;
    int lastSection = 0; ///< position of the section found last
};

/// The content of a chunk that is being written. Positions are in words from the start of the data.
class ChunkWriter : public JxPoolObject
{
public:
    ChunkWriter() = default;
    /// Goes on behind a copy of that content.
    explicit ChunkWriter(const QXChunkLayout& content);
    ChunkWriter(const ChunkWriter&) = delete;
    ChunkWriter& operator=(const ChunkWriter&) = delete;

    int Position() const { return static_cast<int>(next - words.begin()); }
    /// Data size: the highest position reached.
    int Size() const;
    void SyncSize() { size = Size(); }
    std::uint32_t* Data() { return words.begin(); }
    /// What was written so far; valid until the next change.
    QXChunkLayout Layout();

    void MakeRoom(int count)
    {
        if (limit - next < count)
            Grow(count);
    }
    /// Clears the next words for direct writing.
    std::uint32_t* Reserve(int count);
    void Skip(int count);

    std::uint32_t* next = nullptr;
    std::uint32_t* limit = nullptr;
    int lastSection = -1; ///< position of the section begun last, -1 for none
    JxArray<std::uint32_t> references;
    JxArray<std::uint32_t> nestedChunks;
    JxArray<std::uint32_t> managerValues;

private:
    void Grow(int count);
    void MoveTo(int position);

    JxArray<std::uint32_t> words;
    int size = 0;
    int reserved = 0; ///< end of the words cleared by Reserve
};

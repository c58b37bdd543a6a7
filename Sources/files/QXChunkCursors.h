#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/memory/JxPoolObject.h"

#include <cstdint>
#include <cstdlib>
#include <memory>

struct QXChunkLayout;

/// Memory for words. Large blocks grow and shrink without a copy, since the system moves their pages.
class QXWordBlock
{
public:
    std::uint32_t* begin() const { return words.get(); }
    /// New words hold anything.
    void Resize(int count);
    void Free() { words.reset(); }

private:
    struct FreeWords
    {
        void operator()(std::uint32_t* block) const { std::free(block); }
    };

    std::unique_ptr<std::uint32_t, FreeWords> words;
};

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

    int Position() const { return static_cast<int>(next - data); }
    /// Data size: the highest position reached.
    int Size() const;
    void SyncSize() { size = Size(); }
    std::uint32_t* Data() { return data; }
    /// What was written so far; valid until the next change.
    QXChunkLayout Layout();
    /// Ends the writing and hands over the packed words, without a copy of the data.
    QXWordBlock Pack();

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

    QXWordBlock words;             ///< as in a packed chunk: the data follow the word for their size
    std::uint32_t* data = nullptr; ///< null without words
    int capacity = 0;              ///< of the data
    int size = 0;
    int reserved = 0; ///< end of the words cleared by Reserve
};

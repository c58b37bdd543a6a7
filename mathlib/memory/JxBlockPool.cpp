/*
 * Serves blocks of one size from chunks whose free blocks form a linked list, each link stored in
 * the free block itself. Allocate takes the head of the current chunk's list. Release finds the
 * chunk by address through the sorted places and puts the block back at the head. Chunks and
 * places refer to each other by index, so a chunk that moves needs its place and its bit in
 * fullChunks changed with it.
 */
#include "mathlib/memory/JxBlockPool.h"

#include <cstring>
#include <sanitizer/asan_interface.h>

static std::uintptr_t Address(const void* block)
{
    return reinterpret_cast<std::uintptr_t>(block);
}

// A free block must have room for its 4-byte link, so smaller sizes are raised to 4.
JxBlockPool::JxBlockPool(std::size_t blockSize, std::size_t chunkBytes)
    : blockSize(std::max(blockSize, sizeof(std::uint32_t))), blocksPerChunk(chunkBytes / this->blockSize)
{
    if (blocksPerChunk == 0)
        blocksPerChunk = this->blockSize * 8;
}

void* JxBlockPool::Allocate()
{
    if (current < 0 || chunks[current].freeCount == 0)
        current = ChunkWithFreeBlock();
    Chunk& chunk = chunks[current];
    std::byte* const block = chunk.storage.get() + chunk.firstFree * blockSize;
    // Comes before the copy, since the link lies in the poisoned block.
    ASAN_UNPOISON_MEMORY_REGION(block, blockSize);
    std::memcpy(&chunk.firstFree, block, sizeof chunk.firstFree);
    if (--chunk.freeCount == 0)
        fullChunks.SetBit(current);
    // Wipes the link and whatever the last user left.
    std::memset(block, 0, blockSize);
    return block;
}

void JxBlockPool::Release(void* block)
{
    __builtin_prefetch(block, 1); // it comes from memory while its chunk is searched
    const int place = PlaceOf(block);
    const std::size_t offset = place < 0 ? SIZE_MAX : Address(block) - places[place].start;
    assert(offset < blocksPerChunk * blockSize);
    if (offset >= blocksPerChunk * blockSize)
        return;
    const int index = places[place].chunk;
    Chunk& chunk = chunks[index];
    // The link has to be written before the block is poisoned.
    std::memcpy(block, &chunk.firstFree, sizeof chunk.firstFree);
    chunk.firstFree = static_cast<std::uint32_t>(offset / blockSize);
    ASAN_POISON_MEMORY_REGION(block, blockSize);
    if (chunk.freeCount++ == 0)
        fullChunks.ClearBit(index);
    if (chunk.freeCount == blocksPerChunk)
        KeepLast(index);
}

void JxBlockPool::Clear()
{
    chunks.Clear();
    places.Clear();
    fullChunks.ClearAll();
    current = -1;
}

int JxBlockPool::ChunkWithFreeBlock()
{
    const int found = static_cast<int>(fullChunks.FindClearBit(0));
    if (found < chunks.Count())
        return found;

    Chunk chunk;
    chunk.storage = std::make_unique_for_overwrite<std::byte[]>(blocksPerChunk * blockSize);
    chunk.freeCount = static_cast<std::uint32_t>(blocksPerChunk);
    for (std::uint32_t i = 0; i < chunk.freeCount; ++i) {
        // The last link is one past the end; freeCount reaches 0 before it is followed.
        const std::uint32_t next = i + 1;
        std::memcpy(chunk.storage.get() + i * blockSize, &next, sizeof next);
    }
    ASAN_POISON_MEMORY_REGION(chunk.storage.get(), blocksPerChunk * blockSize);
    const void* const start = chunk.storage.get();
    places.Insert(PlaceOf(start) + 1, {Address(start), chunks.Count()});
    chunks.PushBack(std::move(chunk));
    return chunks.Count() - 1;
}

/// Index of the last place that starts at or before the block, -1 when there is none.
int JxBlockPool::PlaceOf(const void* block) const
{
    // Each step is a choice between two numbers, not a branch that can't be foretold.
    const Place* place = places.begin();
    // The answer stays within the rest places from place on. With 5 places, rest goes 5, 3, 2, 1.
    for (int rest = places.Count(); rest > 1;) {
        const int half = rest / 2;
        place += place[half].start <= Address(block) ? half : 0;
        rest -= half;
    }
    // The search never tests the first place, so a block below it shows up here.
    const bool none = places.IsEmpty() || Address(block) < place->start;
    return none ? -1 : static_cast<int>(place - places.begin());
}

// One chunk without a block in use is kept, at the end, so that a chunk doesn't come and go with each block.
void JxBlockPool::KeepLast(int emptied)
{
    int last = chunks.Count() - 1;
    if (emptied == last)
        return;
    if (chunks[last].freeCount == blocksPerChunk) {
        places.RemoveAt(PlaceOf(chunks[last].storage.get()));
        chunks.RemoveAt(last--);
    }
    std::swap(chunks[emptied], chunks[last]);
    places[PlaceOf(chunks[emptied].storage.get())].chunk = emptied;
    places[PlaceOf(chunks[last].storage.get())].chunk = last;
    if (chunks[emptied].freeCount == 0) {
        fullChunks.SetBit(emptied);
        fullChunks.ClearBit(last);
    }
    // The old index may now name another chunk or none; Allocate looks further if chunk 0 is full.
    current = 0;
}

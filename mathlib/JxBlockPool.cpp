/*
 * Hands out zeroed blocks of one size from larger chunks and takes them back. The free blocks of a
 * chunk form a list inside themselves: the first four bytes of each hold the index of the next.
 * Allocate stays with the current chunk until it is full, while Release finds a block's chunk by
 * address. Clear drops the chunks together with blocks still in use.
 */
#include "mathlib/JxBlockPool.h"

#include <cstring>
#include <sanitizer/asan_interface.h>

// A free block has to hold an index, hence the minimum size. The division uses the raised size:
// 1024 bytes give 42 blocks of 24.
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
    // Has to come before the link in the block is read.
    ASAN_UNPOISON_MEMORY_REGION(block, blockSize);
    std::memcpy(&chunk.firstFree, block, sizeof chunk.firstFree);
    --chunk.freeCount;
    std::memset(block, 0, blockSize);
    return block;
}

void JxBlockPool::Release(void* block)
{
    const int index = ChunkHolding(static_cast<std::byte*>(block));
    assert(index >= 0);
    if (index < 0)
        return;
    lastTouched = index;
    Chunk& chunk = chunks[index];
    std::memcpy(block, &chunk.firstFree, sizeof chunk.firstFree);
    chunk.firstFree =
        static_cast<std::uint32_t>((static_cast<std::byte*>(block) - chunk.storage.get()) / blockSize);
    ASAN_POISON_MEMORY_REGION(block, blockSize);
    if (++chunk.freeCount == blocksPerChunk)
        KeepLast(index);
}

void JxBlockPool::Clear()
{
    chunks.Clear();
    current = lastTouched = -1;
}

int JxBlockPool::ChunkWithFreeBlock()
{
    for (int i = 0; i < chunks.Count(); ++i)
        if (chunks[i].freeCount > 0)
            return i;

    Chunk chunk;
    chunk.storage = std::make_unique_for_overwrite<std::byte[]>(blocksPerChunk * blockSize);
    chunk.freeCount = static_cast<std::uint32_t>(blocksPerChunk);
    // Block 0 links to 1, 1 to 2 and so on. The last link lies past the chunk but isn't followed,
    // since freeCount is 0 by then.
    for (std::uint32_t i = 0; i < chunk.freeCount; ++i) {
        const std::uint32_t next = i + 1;
        std::memcpy(chunk.storage.get() + i * blockSize, &next, sizeof next);
    }
    ASAN_POISON_MEMORY_REGION(chunk.storage.get(), blocksPerChunk * blockSize);
    chunks.PushBack(std::move(chunk));
    return lastTouched = chunks.Count() - 1;
}

int JxBlockPool::ChunkHolding(const std::byte* block) const
{
    const auto holds = [&](int index) {
        const std::byte* const storage = chunks[index].storage.get();
        // std::less orders pointers into different arrays, which plain < doesn't promise.
        return !std::less<>()(block, storage) && std::less<>()(block, storage + blocksPerChunk * blockSize);
    };
    // Blocks made together are mostly released together, so the search spreads from the last chunk touched.
    for (int before = lastTouched, after = lastTouched + 1; before >= 0 || after < chunks.Count();
         --before, ++after) {
        // From chunk 3 of 6, the order is 3, 4, 2, 5, 1, 0.
        if (before >= 0 && holds(before))
            return before;
        if (after < chunks.Count() && holds(after))
            return after;
    }
    return -1;
}

// One chunk without a block in use is kept, at the end, so that a chunk doesn't come and go with each block.
void JxBlockPool::KeepLast(int emptied)
{
    if (emptied != chunks.Count() - 1) {
        if (chunks.Back().freeCount == blocksPerChunk)
            chunks.GrowBy(-1);
        std::swap(chunks[emptied], chunks.Back());
        // Chunks have moved, so current may name another one now. Allocate looks at chunk 0 and
        // searches on if it is full.
        current = 0;
    }
    lastTouched = chunks.Count() - 1;
}

#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxBitSet.h"

#include <cstddef>
#include <cstdint>
#include <memory>

/// Hands out blocks of one size from larger chunks. It takes no lock.
class JxBlockPool
{
public:
    JxBlockPool(std::size_t blockSize, std::size_t chunkBytes);
    JxBlockPool(const JxBlockPool&) = delete;
    JxBlockPool& operator=(const JxBlockPool&) = delete;

    /// A block filled with zeros.
    void* Allocate();
    /// Takes back a block of this pool.
    void Release(void* block);
    /// Gives back all memory; blocks still in use become invalid.
    void Clear();

    int ChunkCount() const { return chunks.Count(); }

private:
    struct Chunk
    {
        std::unique_ptr<std::byte[]> storage;
        std::uint32_t firstFree = 0; // each free block starts with the index of the next one
        std::uint32_t freeCount = 0;
    };
    struct Place
    {
        std::uintptr_t start;
        int chunk;
    };

    int ChunkWithFreeBlock();
    int PlaceOf(const void* block) const;
    void KeepLast(int emptied);

    std::size_t blockSize;
    std::size_t blocksPerChunk;
    JxArray<Chunk> chunks;
    JxBitSet fullChunks;
    JxArray<Place> places; // of all chunks, by address
    int current = -1;      // serves the next block
};

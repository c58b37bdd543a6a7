/*
 * Checks the pool allocators, first under a random load from four threads and then promise by
 * promise. The load runs on the one shared JxMemoryPools instance, and its helper returns a bool
 * that the test reads once all threads have ended. The other tests cover deletion through a base
 * class, the giving up of spare chunks, and alignment.
 */
#include "mathlib/memory/JxMemoryPools.h"

#include "mathlib/memory/JxAlignedAlloc.h"
#include "mathlib/memory/JxPoolObject.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <span>
#include <thread>
#include <vector>

/// Makes and frees objects of several sizes in random order and looks after each byte of them.
static bool KeepsBlocksApart(unsigned seed)
{
    struct Object
    {
        std::span<unsigned char> bytes;
        unsigned char pattern;
    };
    const auto isFilledWith = [](std::span<unsigned char> bytes, unsigned char value) {
        return std::all_of(bytes.begin(), bytes.end(), [&](unsigned char byte) { return byte == value; });
    };
    JxMemoryPools& pools = JxMemoryPools::Instance();
    std::mt19937 random(seed);
    std::vector<Object> objects;
    bool sound = true;
    // The first 20000 turns allocate with a chance of 3 in 5 and otherwise free, so the list grows
    // by about one object in five turns, to some 4000. Later turns only free, until nothing is
    // left.
    for (int i = 0; i < 20000 || !objects.empty(); ++i) {
        if (i < 20000 && random() % 5 < 3) {
            const std::size_t sizes[] = {1, 4, 5, 28, 64, 500, 1020, 1021, 5000};
            const std::size_t size = sizes[random() % std::size(sizes)];
            const std::span bytes(static_cast<unsigned char*>(pools.AllocateObject(size)), size);
            // A block has to arrive zeroed even if it still held the pattern of an earlier object.
            sound &= isFilledWith(bytes, 0);
            objects.push_back({bytes, static_cast<unsigned char>(random())});
            std::fill(bytes.begin(), bytes.end(), objects.back().pattern);
        } else if (!objects.empty()) {
            // Swapping the chosen object to the end lets pop_back remove it without shifting the
            // others.
            std::swap(objects[random() % objects.size()], objects.back());
            sound &= isFilledWith(objects.back().bytes, objects.back().pattern);
            pools.FreeObject(objects.back().bytes.size(), objects.back().bytes.data());
            objects.pop_back();
        }
    }
    return sound;
}

TEST(JxMemoryPools, KeepObjectsApartInAllThreads)
{
    bool sound[4] = {};
    std::vector<std::jthread> threads;
    for (unsigned i = 0; i < 4; ++i)
        threads.emplace_back([&sound, i] { sound[i] = KeepsBlocksApart(i); });
    // Destroying a jthread joins it, so all four results are written before they are read.
    threads.clear();
    EXPECT_TRUE(std::all_of(std::begin(sound), std::end(sound), [](bool one) { return one; }));
}

TEST(JxPoolObject, GoesBackToThePoolOfItsOwnSize)
{
    struct Small : JxPoolObject
    {
        char bytes[300];
    };
    std::unique_ptr<JxPoolObject> object = std::make_unique<Small>();
    const void* const place = object.get();
    // The static type here is the base, yet the block must return under the size of Small, or the
    // next Small would not get the same place.
    object.reset();
    EXPECT_EQ(std::make_unique<Small>().get(), place);
}

TEST(JxBlockPool, KeepsOneEmptyChunk)
{
    JxBlockPool pool(28, 4096);
    std::vector<void*> chunks[3];
    for (std::vector<void*>& blocks : chunks)
        for (int i = 0; i < 4096 / 28; ++i)
            blocks.push_back(pool.Allocate());
    const auto release = [&](int chunk) {
        for (void* block : chunks[chunk])
            pool.Release(block);
    };
    // A chunk holds 4096 / 28 = 146 blocks, so 438 allocations fill three.
    EXPECT_EQ(pool.ChunkCount(), 3);
    release(1);
    EXPECT_EQ(pool.ChunkCount(), 3);
    release(0);
    // Chunk 1 already stays as the empty spare, so a second empty chunk is given up.
    EXPECT_EQ(pool.ChunkCount(), 2);
    // This block uses up the spare. Chunk 2 can then become the new one, and only the last release
    // drops a chunk.
    chunks[0].assign(1, pool.Allocate());
    EXPECT_EQ(pool.ChunkCount(), 2);
    release(2);
    release(0);
    EXPECT_EQ(pool.ChunkCount(), 1);
    pool.Clear();
    EXPECT_EQ(pool.ChunkCount(), 0);
    pool.Release(pool.Allocate());
    EXPECT_EQ(pool.ChunkCount(), 1);
}

TEST(JxAlignedAlloc, AlignsAndRefusesImpossibleSizes)
{
    for (std::size_t alignment = 1; alignment <= 4096; alignment *= 2) {
        const JxAlignedPtr<char> block(static_cast<char*>(JxAlignedAlloc(10, alignment)));
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(block.get()) % alignment, 0u);
        std::fill_n(block.get(), 10, 'x');
    }
    // The cast gives a size just below the maximum; adding 16 to it would wrap round to 11.
    EXPECT_THROW(JxAlignedAlloc(static_cast<std::size_t>(-5), 16), std::bad_alloc);
}

/*
 * Routes small objects to a JxBlockPool per size class, and lends scratch buffers and strings from
 * lists of free ones. A single lock guards the pools and the lists, while the plain text functions
 * go straight to the heap without it. Scratch buffers move between the lists of used and free
 * ones, whereas a lent string belongs to its borrower until it is returned. JxScratchBuffer and
 * JxPooledString wrap each loan in an object, so the return happens in a destructor.
 */
#include "mathlib/memory/JxMemoryPools.h"

#include "mathlib/containers/JxString.h"
#include "mathlib/memory/JxAlignedAlloc.h"

#include <cstdlib>
#include <cstring>
#include <mutex>

// Falls into slot (1020 + 3) / 4 = 255, the last one of blockPools.
static constexpr std::size_t LargestPooledObject = 1020;
static constexpr std::size_t ChunkBytes = 4096;

JxScratchBlock::JxScratchBlock(std::size_t size)
    : data(static_cast<std::byte*>(JxAlignedAlloc(size, 16))), size(size)
{}

JxScratchBlock::~JxScratchBlock()
{
    JxAlignedFree(data);
}

JxMemoryPools::JxMemoryPools() : freeStrings(4)
{}

JxMemoryPools& JxMemoryPools::Instance()
{
    // Never destroyed, only emptied: what ends late may still give something back.
    alignas(JxMemoryPools) static std::byte place[sizeof(JxMemoryPools)];
    // The static is a mere pointer, so no destructor is run for the pools at exit.
    static JxMemoryPools* const pools = new (place) JxMemoryPools;
    return *pools;
}

namespace {
// Its constructor makes sure the pools exist early; its destructor empties them at exit.
struct PoolsLifetime
{
    PoolsLifetime() { JxMemoryPools::Instance(); }
    ~PoolsLifetime() { JxMemoryPools::Instance().ReleaseAll(); }
};
} // namespace

// Begins before all other static objects of the module and so ends after them.
[[gnu::init_priority(101)]] static const PoolsLifetime poolsLifetime;

void* JxMemoryPools::Allocate(std::size_t size)
{
    return std::malloc(size);
}

void JxMemoryPools::Free(void* block)
{
    std::free(block);
}

char* JxMemoryPools::DuplicateText(const char* text)
{
    if (!text)
        return nullptr;
    const std::size_t size = std::strlen(text) + 1;
    void* const copy = Allocate(size);
    return copy ? static_cast<char*>(std::memcpy(copy, text, size)) : nullptr;
}

void* JxMemoryPools::AllocateObject(std::size_t size)
{
    if (size > LargestPooledObject)
        return std::calloc(1, size);
    // Rounds up to units of 4 bytes: a size of 13 gets slot 4, with blocks of 16 bytes. FreeObject
    // must compute the same slot, so it needs the same size.
    const std::size_t slot = (size + 3) / 4;
    const std::lock_guard hold(lock);
    try {
        if (!blockPools[slot])
            blockPools[slot] = std::make_unique<JxBlockPool>(4 * slot, ChunkBytes);
        return blockPools[slot]->Allocate();
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

bool JxMemoryPools::FreeObject(std::size_t size, void* block)
{
    if (!block)
        return false;
    if (size > LargestPooledObject) {
        Free(block);
        return true;
    }
    const std::lock_guard hold(lock);
    // After ReleaseAll the slot may be empty; the block's memory went with its pool.
    if (JxBlockPool* const pool = blockPools[(size + 3) / 4].get())
        pool->Release(block);
    return true;
}

JxScratchBlock* JxMemoryPools::AcquireScratchBuffer(std::size_t size)
{
    if (size == 0)
        return nullptr;
    const std::lock_guard hold(lock);
    // The free list ascends in size, so the first fit is also the tightest. With 64, 256 and 1024
    // free, a request for 200 takes the 256.
    const auto fits = [&](const auto& block) { return block->size >= size; };
    const int index =
        static_cast<int>(std::find_if(scratchFree.begin(), scratchFree.end(), fits) - scratchFree.begin());
    try {
        std::unique_ptr<JxScratchBlock> block;
        if (index < scratchFree.Count()) {
            block = std::move(scratchFree[index]);
            scratchFree.RemoveAt(index);
        } else {
            // The largest free buffer makes way, so that buffers grow in place of becoming more.
            scratchFree.RemoveAt(scratchFree.Count() - 1);
            block = std::make_unique<JxScratchBlock>(size);
        }
        scratchInUse.PushBack(std::move(block));
        return scratchInUse.Back().get();
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

bool JxMemoryPools::ReleaseScratchBuffer(const void* data)
{
    const std::lock_guard hold(lock);
    for (std::unique_ptr<JxScratchBlock>& used : scratchInUse) {
        if (used->data != data)
            continue;
        // Takes over the buffer before its slot goes, or the removal would destroy it. The loop
        // variable is dead after that, which is fine because the function returns from here.
        std::unique_ptr<JxScratchBlock> block = std::move(used);
        scratchInUse.RemoveAt(&used);
        const auto fits = [&](const auto& other) { return other->size >= block->size; };
        const auto* const position = std::find_if(scratchFree.begin(), scratchFree.end(), fits);
        scratchFree.Insert(position, std::move(block));
        return true;
    }
    // Null comes from a JxScratchBuffer of size 0, which borrowed nothing.
    assert(!data);
    return false;
}

JxString* JxMemoryPools::AcquireString()
{
    const std::lock_guard hold(lock);
    if (freeStrings.IsEmpty())
        return new JxString;
    JxString* const string = freeStrings.Back().release();
    // The slot's owner is empty after release, so dropping it deletes no string.
    freeStrings.GrowBy(-1);
    return string;
}

void JxMemoryPools::ReleaseString(JxString* string)
{
    const std::lock_guard hold(lock);
    freeStrings.PushBack(std::unique_ptr<JxString>(string));
}

void JxMemoryPools::ReleaseAll()
{
    const std::lock_guard hold(lock);
    scratchInUse.Free();
    scratchFree.Free();
    freeStrings.Free();
    blockPools = {};
}

JxScratchBuffer::JxScratchBuffer(std::size_t size)
    : block(JxMemoryPools::Instance().AcquireScratchBuffer(size))
{
    // For a size of 0 null is the normal answer, not a failure.
    if (!block && size > 0)
        throw std::bad_alloc();
}

JxScratchBuffer::~JxScratchBuffer()
{
    JxMemoryPools::Instance().ReleaseScratchBuffer(Data());
}

JxPooledString::JxPooledString(const char* text) : string(JxMemoryPools::Instance().AcquireString())
{
    // Needed even for an empty text, since the borrowed string may still hold an earlier one.
    string->AssignCString(text);
}

JxPooledString::~JxPooledString()
{
    JxMemoryPools::Instance().ReleaseString(string);
}

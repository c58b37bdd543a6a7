#pragma once

#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <malloc.h>
#include <new>

// Counts what the program allocates. Replaces its new and delete, so only one source of a program can include
// this.

static std::atomic<std::int64_t> allocationCount = 0;
static std::atomic<std::int64_t> usedBytes = 0;
static std::atomic<std::int64_t> mostBytes = 0; ///< since it was last set

// Not inlined: the compiler would take malloc and delete for a mismatch.
[[gnu::noinline]] void* operator new(std::size_t size)
{
    void* const block = std::malloc(size);
    if (block == nullptr)
        throw std::bad_alloc();
    ++allocationCount;
    const std::int64_t used = usedBytes += static_cast<std::int64_t>(malloc_usable_size(block));
    if (used > mostBytes)
        mostBytes = used;
    return block;
}
[[gnu::noinline]] void operator delete(void* block) noexcept
{
    usedBytes -= static_cast<std::int64_t>(malloc_usable_size(block));
    std::free(block);
}
[[gnu::noinline]] void operator delete(void* block, std::size_t) noexcept
{
    operator delete(block);
}

template <class Work>
std::int64_t CountAllocations(const Work& work)
{
    const std::int64_t before = allocationCount;
    work();
    return allocationCount - before;
}

/// The most memory that a piece of work takes on top of what there is.
template <class Work>
double PeakMegabytes(const Work& work)
{
    const std::int64_t before = mostBytes = usedBytes.load();
    work();
    return static_cast<double>(mostBytes - before) / 1e6;
}

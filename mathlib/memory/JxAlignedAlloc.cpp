/*
 * Gets aligned blocks from the C library and gives them back to it; a size of 0 still yields one
 * whole alignment unit.
 */
#include "mathlib/memory/JxAlignedAlloc.h"

#include <algorithm>
#include <cstdint>
#include <cstdlib>
#include <new>

void* JxAlignedAlloc(std::size_t size, std::size_t alignment)
{
    // Keeps the rounding below from wrapping around to a small size.
    if (size > SIZE_MAX - alignment)
        throw std::bad_alloc();
    // The C library takes whole multiples of the alignment only.
    const std::size_t whole = (std::max<std::size_t>(size, 1) + alignment - 1) / alignment * alignment;
    if (void* const block = std::aligned_alloc(alignment, whole))
        return block;
    throw std::bad_alloc();
}

void JxAlignedFree(void* block)
{
    std::free(block);
}

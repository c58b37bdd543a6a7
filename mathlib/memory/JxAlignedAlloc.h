#pragma once

#include <cstddef>
#include <memory>

/// A block at a multiple of the alignment, which is a power of two. Its content is not set. Throws
/// std::bad_alloc when the memory can't be had. Pixel blocks that change hands all come from here.
void* JxAlignedAlloc(std::size_t size, std::size_t alignment);

/// Gives back a block of JxAlignedAlloc; null is ignored.
void JxAlignedFree(void* block);

struct JxAlignedDeleter
{
    void operator()(void* block) const { JxAlignedFree(block); }
};

/// Owns a block of JxAlignedAlloc that holds plain values.
template <class T>
using JxAlignedPtr = std::unique_ptr<T[], JxAlignedDeleter>;

#pragma once

#include "mathlib/JxLock.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/memory/JxBlockPool.h"

#include <array>
#include <cstddef>
#include <memory>

class JxString;

/// A buffer lent by JxMemoryPools; it may be larger than asked for.
struct JxScratchBlock
{
    explicit JxScratchBlock(std::size_t size);
    ~JxScratchBlock();
    JxScratchBlock(const JxScratchBlock&) = delete;
    JxScratchBlock& operator=(const JxScratchBlock&) = delete;

    std::byte* const data; // at a multiple of 16
    const std::size_t size;
};

/// The process-wide allocator of small objects, text buffers and reusable scratch buffers. What can't be had
/// is answered with null. It serves static objects too, before main and after it.
class JxMemoryPools
{
public:
    static JxMemoryPools& Instance();

    /// A plain block of the heap, for texts.
    static void* Allocate(std::size_t size);
    static void Free(void* block);
    /// A copy of the text, to be given back with Free; null for null.
    static char* DuplicateText(const char* text);

    /// A block for an object of this size, filled with zeros. Sizes above 1020 bytes go to the heap.
    void* AllocateObject(std::size_t size);
    /// Takes back a block of AllocateObject with the size it was asked for; false for null.
    bool FreeObject(std::size_t size, void* block);

    /// Lends a buffer of at least this size with any content; null for a size of 0.
    JxScratchBlock* AcquireScratchBuffer(std::size_t size);
    /// Takes back a buffer by its data; false for null.
    bool ReleaseScratchBuffer(const void* data);

    /// Lends a string that may still hold an earlier text. Throws when there is no memory for a new one.
    JxString* AcquireString();
    void ReleaseString(JxString* string);

    /// Gives back everything; objects, buffers and strings still in use become invalid. Runs when the process
    /// ends.
    void ReleaseAll();

private:
    JxMemoryPools();
    ~JxMemoryPools() = delete;

    JxLock lock;
    JxArray<std::unique_ptr<JxScratchBlock>> scratchInUse;
    JxArray<std::unique_ptr<JxScratchBlock>> scratchFree; // smallest first
    JxArray<std::unique_ptr<JxString>> freeStrings;
    std::array<std::unique_ptr<JxBlockPool>, 256> blockPools; // by size / 4
};

/// Borrows a scratch buffer while it lives.
class JxScratchBuffer
{
public:
    /// Throws std::bad_alloc when the memory can't be had.
    explicit JxScratchBuffer(std::size_t size);
    ~JxScratchBuffer();
    JxScratchBuffer(const JxScratchBuffer&) = delete;
    JxScratchBuffer& operator=(const JxScratchBuffer&) = delete;

    /// At a multiple of 16; null for a size of 0.
    void* Data() const { return block ? block->data : nullptr; }

private:
    JxScratchBlock* block;
};

/// Borrows a string object while it lives, to save the allocation of its buffer.
class JxPooledString
{
public:
    explicit JxPooledString(const char* text = "");
    ~JxPooledString();
    JxPooledString(const JxPooledString&) = delete;
    JxPooledString& operator=(const JxPooledString&) = delete;

    JxString& operator*() const { return *string; }
    JxString* operator->() const { return string; }

private:
    JxString* string;
};

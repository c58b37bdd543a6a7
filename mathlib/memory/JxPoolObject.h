#pragma once

#include "mathlib/memory/JxMemoryPools.h"

#include <cstddef>
#include <new>

/// Base of small classes whose objects, made with `new`, live in the memory pools.
class JxPoolObject
{
public:
    JxPoolObject() = default;
    JxPoolObject(const JxPoolObject&) = default;
    JxPoolObject& operator=(const JxPoolObject&) = default;
    virtual ~JxPoolObject() = default;

    static void* operator new(std::size_t size)
    {
        if (void* const block = JxMemoryPools::Instance().AllocateObject(size))
            return block;
        throw std::bad_alloc();
    }
    // The size is that of the deleted object's own class, thanks to the virtual destructor.
    static void operator delete(void* block, std::size_t size)
    {
        JxMemoryPools::Instance().FreeObject(size, block);
    }
};

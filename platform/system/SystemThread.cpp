/*
 * Gives two identities of the calling thread: its pthread handle as a pointer, and the kernel's
 * number.
 */
#include "platform/system/SystemThread.h"

#include <bit>

#include <pthread.h>
#include <unistd.h>

void* SystemCurrentThread()
{
    return std::bit_cast<void*>(pthread_self());
}

std::uint32_t SystemCurrentThreadId()
{
    return static_cast<std::uint32_t>(gettid());
}

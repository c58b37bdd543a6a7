#pragma once

#include <mutex>

/// A lock that the thread which holds it may take again. Works with std::lock_guard.
class JxLock
{
public:
    void Acquire() { mutex.lock(); }
    void Release() { mutex.unlock(); }

    void lock() { Acquire(); }
    void unlock() { Release(); }

private:
    std::recursive_mutex mutex;
};

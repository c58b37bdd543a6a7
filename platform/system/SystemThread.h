#pragma once

#include <cstdint>

/// Handle of the calling thread, unique among the running threads of the process.
void* SystemCurrentThread();

/// The number under which the system lists the calling thread.
std::uint32_t SystemCurrentThreadId();

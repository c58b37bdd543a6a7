#include "platform/system/SystemClock.h"

#include <chrono>
#include <thread>

#if defined(__x86_64__) || defined(__i386__)
#include <x86intrin.h>
#endif

static SystemTime ReadCalendar()
{
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto seconds = std::chrono::floor<std::chrono::seconds>(now);

    SystemTime time;
    time.secondsSince1970 = seconds.count();
    time.milliseconds =
        static_cast<int>(std::chrono::duration_cast<std::chrono::milliseconds>(now - seconds).count());
    const std::time_t clock = static_cast<std::time_t>(seconds.count());
    localtime_r(&clock, &time.local);
    return time;
}

static SystemTime (*calendar)() = ReadCalendar;

std::int64_t SystemClockCount()
{
    return std::chrono::duration_cast<std::chrono::nanoseconds>(
               std::chrono::steady_clock::now().time_since_epoch())
        .count();
}

std::uint64_t SystemCycleCount()
{
#if defined(__x86_64__) || defined(__i386__)
    return __rdtsc();
#else
    return static_cast<std::uint64_t>(SystemClockCount());
#endif
}

void SystemSleep(int milliseconds)
{
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
}

SystemTime SystemNow()
{
    return calendar();
}

void SystemSetCalendar(SystemTime (*now)())
{
    calendar = now ? now : ReadCalendar;
}

#pragma once

#include <cstdint>
#include <ctime>

/// Counts of SystemClockCount in a second.
constexpr std::int64_t SystemClockFrequency = 1'000'000'000;

/// A clock that only moves forward; its zero has no meaning.
std::int64_t SystemClockCount();

/// The processor's cycle counter, or the clock's count on a processor without one.
std::uint64_t SystemCycleCount();

void SystemSleep(int milliseconds);

/// A moment of the local calendar.
struct SystemTime
{
    std::tm local = {};
    int milliseconds = 0;
    std::int64_t secondsSince1970 = 0;
};

SystemTime SystemNow();

/// Puts another calendar in the place of the system's, for tests; null brings the system's back.
void SystemSetCalendar(SystemTime (*now)());

#pragma once

#include <cstdint>

/// Stopwatch over the system's clock.
class JxTimer
{
public:
    void Start();

    /// Milliseconds since Start, which stays where it is.
    float ElapsedMilliseconds();

private:
    std::int64_t start = 0;
    std::int64_t current = 0;
};

/// Stopwatch over the processor's cycle counter: cheap, but only as exact as the speed that was measured when
/// the library started. Before that it answers 0.
class JxCycleTimer
{
public:
    void Start();

    /// Milliseconds since Start, which stays where it is.
    float ElapsedMilliseconds();

    /// Cycles counted by the last ElapsedMilliseconds.
    std::uint64_t ElapsedCycles() const { return elapsed; }

private:
    std::uint64_t start = 0;
    std::uint64_t elapsed = 0;
};

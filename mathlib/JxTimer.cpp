/*
 * Both stopwatches scale the counts since Start to milliseconds, one by the fixed clock frequency,
 * the other by the factor that JxDetectProcessor measured.
 */
#include "mathlib/JxTimer.h"

#include "mathlib/JxProcessor.h"
#include "platform/system/SystemClock.h"

void JxTimer::Start()
{
    start = SystemClockCount();
}

float JxTimer::ElapsedMilliseconds()
{
    constexpr float millisecondsPerCount = 1000.0f / static_cast<float>(SystemClockFrequency);
    current = SystemClockCount();
    // Subtracting as integers first keeps small differences exact; large counts would be rounded
    // as floats.
    return static_cast<float>(current - start) * millisecondsPerCount;
}

void JxCycleTimer::Start()
{
    start = JxReadCycleCounter();
}

float JxCycleTimer::ElapsedMilliseconds()
{
    elapsed = JxReadCycleCounter() - start;
    return static_cast<float>(static_cast<std::int64_t>(elapsed)) * JxMillisecondsPerCycle();
}

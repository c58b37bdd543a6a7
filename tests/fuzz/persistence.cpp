#include "tests/support/PersistenceFuzz.h"

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <ctime>

/// Arguments: how many seconds to run (60), and the first seed (1).
int main(int argumentCount, char** arguments)
{
    using Clock = std::chrono::steady_clock;
    const int seconds = argumentCount > 1 ? std::atoi(arguments[1]) : 60;
    const auto firstSeed = static_cast<std::uint32_t>(argumentCount > 2 ? std::atoi(arguments[2]) : 1);

    const Clock::time_point end = Clock::now() + std::chrono::seconds(seconds);
    std::uint32_t seed = firstSeed;
    for (; Clock::now() < end; ++seed) {
        const std::clock_t start = std::clock(); // on a busy machine the processor's time is what counts
        FuzzDamagedChunk(seed);
        FuzzDamagedBuffer(seed);
        if (std::clock() - start > CLOCKS_PER_SEC) {
            std::fprintf(stderr, "seed %u takes too long\n", seed);
            return 1;
        }
    }
    std::printf("%u rounds without a fault\n", seed - firstSeed);
    return 0;
}

#include "tests/support/PersistenceFuzz.h"

#include <gtest/gtest.h>

// The same rounds without an end: the program fuzz_persistence.

TEST(PersistenceFuzz, DamagedChunksStayHarmless)
{
    for (std::uint32_t seed = 0; seed < 3000; ++seed)
        FuzzDamagedChunk(seed);
}

TEST(PersistenceFuzz, DamagedBuffersStayHarmless)
{
    for (std::uint32_t seed = 0; seed < 500; ++seed)
        FuzzDamagedBuffer(seed);
}

/*
 * Checks that the memory pools still work while static objects are destroyed, and which scratch
 * buffer they lend. The first test expects nothing itself: its string and 1000 objects are freed
 * only as the process ends.
 */
#include "mathlib/containers/JxString.h"
#include "mathlib/memory/JxMemoryPools.h"
#include "mathlib/memory/JxPoolObject.h"

#include <gtest/gtest.h>

#include <vector>

// The sanitizer looks after these when the process ends.
static JxString textOfTheProcess;
static std::vector<std::unique_ptr<JxPoolObject>> objectsOfTheProcess;

TEST(JxMemoryPools, OutliveStaticObjects)
{
    struct Named : JxPoolObject
    {
        JxString name = "a name";
    };
    textOfTheProcess = "a text";
    for (int i = 0; i < 1000; ++i)
        objectsOfTheProcess.push_back(std::make_unique<Named>());
}

TEST(JxMemoryPools, LendTheSmallestScratchBufferThatFits)
{
    JxMemoryPools& pools = JxMemoryPools::Instance();
    const auto acquire = [&](std::size_t size) { return pools.AcquireScratchBuffer(size)->data; };
    std::byte* const firstOf64 = acquire(64);
    std::byte* const of32 = acquire(32);
    std::byte* const secondOf64 = acquire(64);
    for (const std::byte* data : {firstOf64, of32, secondOf64})
        EXPECT_TRUE(pools.ReleaseScratchBuffer(data));

    // Both buffers of 64 fit and the one of 32 is too small.
    EXPECT_EQ(acquire(33), secondOf64) << "of equal ones the last released";
    EXPECT_EQ(acquire(10), of32);
    pools.ReleaseScratchBuffer(of32);
    // Free are now 64 and 32, and neither fits. The 64 is given up, so the 32 is still there for
    // the next request.
    JxScratchBlock* const grown = pools.AcquireScratchBuffer(100);
    EXPECT_EQ(grown->size, 100u) << "the largest free one makes way";
    EXPECT_EQ(acquire(20), of32);
    EXPECT_EQ(pools.AcquireScratchBuffer(20)->size, 20u) << "none is free";
    EXPECT_EQ(pools.AcquireScratchBuffer(0), nullptr);
    EXPECT_FALSE(pools.ReleaseScratchBuffer(nullptr));
}

/*
 * Runs the comparison for a hundred seeds; an empty text means no difference.
 */
#include "tests/maxplugin/ExportComparison.h"

TEST_F(ExportComparison, RandomScenesStandAndMoveAsInTheHost)
{
    for (std::uint32_t seed = 1; seed <= 100; ++seed) {
        SceneKinds kinds;
        EXPECT_EQ(Compare(seed, kinds), "") << "seed " << seed;
    }
}

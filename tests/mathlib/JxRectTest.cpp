/*
 * Checks that a rectangle turned into fractions of another comes back unchanged, and that clipping
 * keeps the common part or leaves the rectangle alone.
 */
#include "mathlib/math/JxRect.h"

#include <gtest/gtest.h>

TEST(JxRect, FractionsOfAnotherRectangle)
{
    const JxRect reference{0, 0, 100, 200};
    const JxRect rect{25, 50, 75, 100};
    EXPECT_EQ(rect.ToFractionsOf(reference), (JxRect{0.25f, 0.25f, 0.75f, 0.5f}));
    EXPECT_EQ(rect.ToFractionsOf(reference).FromFractionsOf(reference), rect);
    EXPECT_EQ(reference.PointAtFractions({0.5f, 0.25f}), (JxVec2{50, 50}));
    // Without a window there is nothing to relate to.
    EXPECT_EQ(rect.ToFractionsOf({}), JxRect());
}

TEST(JxRect, ClipsToTheCommonPart)
{
    const JxRect start{0, 0, 10, 10};
    // Sharing just an edge is no overlap: the third case ends at x = 0, where start begins, so
    // start stays as it was.
    const struct
    {
        JxRect other;
        bool overlaps;
        JxRect result;
    } cases[] = {
        {{5, -5, 20, 5}, true, {5, 0, 10, 5}},
        {{2, 3, 4, 5}, true, {2, 3, 4, 5}},
        {{-5, 0, 0, 10}, false, start},
        {{0, 11, 10, 20}, false, start},
    };
    for (const auto& [other, overlaps, result] : cases) {
        JxRect rect = start;
        EXPECT_EQ(rect.ClipTo(other), overlaps);
        EXPECT_EQ(rect, result);
    }
}

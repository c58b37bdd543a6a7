/*
 * Checks axis-aligned boxes: classification, growth, order of visibility, transformation and
 * projection. The last two compare the result with one worked out from the eight corners, which
 * Corner lists, over random boxes. A box is written with its maximum first and its minimum second.
 */
#include "tests/mathlib/RandomMath.h"

#include "mathlib/math/JxBox.h"
#include "mathlib/math/JxRect.h"
#include "mathlib/math/JxScalar.h"
#include "mathlib/math/JxTransform.h"

namespace {

JxBox CubeAt(const JxVec3& center, float halfSize)
{
    const JxVec3 half{halfSize, halfSize, halfSize};
    return {center + half, center - half};
}

// Bits 0, 1 and 2 of the index choose the maximum in x, y and z; index 5 is (max.x, min.y, max.z).
JxVec3 Corner(const JxBox& box, int index)
{
    return {index & 1 ? box.max.x : box.min.x, index & 2 ? box.max.y : box.min.y,
            index & 4 ? box.max.z : box.min.z};
}

} // namespace

TEST(JxBox, ClassifiesByAxis)
{
    const JxBox box{{1, 2, 3}, {-1, -2, -3}};
    // Flags by side: 0x10 below and 0x20 above in x, 0x80 below and 0x40 above in y, 0x200 below
    // and 0x100 above in z. A point on the surface has none.
    EXPECT_EQ(box.ClassifyPoint({-2, 3, -4}), 0x10u | 0x40u | 0x200u);
    EXPECT_EQ(box.ClassifyPoint({2, -3, 4}), 0x20u | 0x80u | 0x100u);
    EXPECT_EQ(box.ClassifyPoint({1, 2, -3}), 0u);
    // The boxes touch at x = 1, and that is no separation. The next one starts at x = 2 and leaves
    // a gap, hence 0x20.
    EXPECT_EQ(box.ClassifyBox({{2, 2, 2}, {1, 1, 1}}), 0u);
    EXPECT_EQ(box.ClassifyBox({{3, 2, 2}, {2, 1, 1}}), 0x20u);
}

TEST(JxBox, GrowsFromEmpty)
{
    JxBox box;
    // A new box is invalid until it has taken in a point; the first point then becomes both its
    // minimum and its maximum.
    EXPECT_FALSE(box.IsValid());
    box.GrowToPoint({5, 6, 7});
    EXPECT_EQ(box, CubeAt({5, 6, 7}, 0));
    box.GrowToBox(CubeAt({5, 6, 9}, 1));
    EXPECT_EQ(box, (JxBox{{6, 7, 10}, {4, 5, 7}}));
    // The NaN leaves x as it was, while y and z still pull the minimum down to 0.
    box.GrowToPoint({std::nanf(""), 0, 0});
    EXPECT_EQ(box, (JxBox{{6, 7, 10}, {4, 0, 0}}));
    EXPECT_TRUE(box.ContainsPoint({6, 7, 10}));
    // Sticks out in x only: 3.9 to 6.1 against 4 to 6.
    EXPECT_FALSE(box.ContainsBox(CubeAt({5, 3, 3}, 1.1f)));

    JxBox far;
    // The bounds of the empty box must not show through, even for coordinates in the millions.
    far.GrowToPoint({2e6f, 5, -3e6f});
    EXPECT_EQ(far, (JxBox{{2e6f, 5, -3e6f}, {2e6f, 5, -3e6f}}));
}

TEST(JxBox, KnowsWhichBoxStandsInFront)
{
    const JxVec3 outside{0, 0, -10};
    const JxVec3 center;
    // In "other on the box" the other cube reaches down to y = -0.01, a little below the slab's
    // top at 0, and still counts as lying on the viewer's side: 1. In "overlapping" the cubes
    // share a whole unit in x and no order is given: 0. Seen from outside, a box that encloses the
    // other gives -1 and an enclosed one gives 1.
    const struct
    {
        const char* name;
        JxBox box;
        JxBox other;
        JxVec3 viewpoint;
        int order;
    } cases[] = {
        {"viewer inside, boxes apart", CubeAt(center, 1), CubeAt({5, 0, 0}, 1), center, -1},
        {"viewer inside, box in the other", CubeAt(center, 1), CubeAt(center, 2), center, 1},
        {"viewer inside, other in the box", CubeAt(center, 2), CubeAt({1, 0, 0}, 0.5f), center, 0},
        {"viewer inside, other on the wall", CubeAt(center, 2), {{2, 1, 1}, {1.99f, -1, -1}}, center, 0},
        {"viewer outside, boxes apart", CubeAt(center, 1), CubeAt({5, 0, 0}, 1), outside, -1},
        {"viewer between them", CubeAt({-5, 0, 0}, 1), CubeAt({5, 0, 0}, 1), outside, 0},
        {"other on the box", {{9, 0, 9}, {-9, -1, -9}}, CubeAt({0, 0.99f, 0}, 1), {0, 9, 5}, 1},
        {"viewer outside, overlapping", CubeAt(center, 1), CubeAt({1, 0, 0}, 1), outside, 0},
        {"viewer outside, other in the box", CubeAt(center, 2), CubeAt(center, 1), outside, -1},
        {"viewer outside, box in the other", CubeAt(center, 1), CubeAt(center, 2), outside, 1},
        {"viewer in the other around the box", CubeAt(center, 1), CubeAt(center, 20), outside, -1},
    };
    for (const auto& test : cases)
        EXPECT_EQ(test.box.CompareSeenFrom(test.other, test.viewpoint), test.order) << test.name;
}

TEST(JxBox, TransformedBoxEnclosesTheCorners)
{
    RandomMath random;
    for (int i = 0; i < 100; ++i) {
        JxBox box;
        box.GrowToPoint(random.Vec3(5));
        box.GrowToPoint(random.Vec3(5));
        const JxMat4 matrix = JxMat4::Compose(random.Vec3(5), random.Vec3(3), random.Rotation());
        JxBox expected;
        for (int corner = 0; corner < 8; ++corner) {
            JxVec3 point;
            expected.GrowToPoint(JxTransformPoint(point, matrix, Corner(box, corner)));
        }
        // Source and target are the same box, so the expected corners are collected first, and
        // SetTransformed must not read bounds it has already overwritten.
        box.SetTransformed(box, matrix);
        ExpectNear(box.max, expected.max, 1e-4f);
        ExpectNear(box.min, expected.min, 1e-4f);
    }
}

TEST(JxBox, ProjectsToTheRectangleOfItsCorners)
{
    const JxMat4 projection = JxMat4::MakeProjection(1.2f, 1.5f, 1.0f, 50.0f);
    const JxRect viewport{10, 20, 310, 220};
    RandomMath random;
    int visible = 0;
    for (int i = 0; i < 500; ++i) {
        const JxBox box = CubeAt(random.Vec3(20), random.Float(0.1f, 3.0f));
        std::uint32_t anyExpected = 0;
        // Starts with all six side flags and keeps those that every corner has. One that is left
        // means the whole box lies beyond that side and can't be seen.
        std::uint32_t allExpected = 0x3F0;
        JxRect expected{1e6f, 1e6f, -1e6f, -1e6f};
        float nearestExpected = 1e10f, farthestExpected = -1e10f;
        for (int corner = 0; corner < 8; ++corner) {
            JxVec4 p;
            JxTransformPointToVec4(p, projection, Corner(box, corner));
            std::uint32_t flags = 0;
            flags |= p.x < -p.w ? 0x10 : 0;
            flags |= p.x > p.w ? 0x20 : 0;
            flags |= p.y > p.w ? 0x40 : 0;
            flags |= p.y < -p.w ? 0x80 : 0;
            flags |= p.z < 0 ? 0x100 : 0;
            flags |= p.z > p.w ? 0x200 : 0;
            anyExpected |= flags;
            allExpected &= flags;
            // The viewport has its centre at (160, 120) and half sizes of 150 and 100. Screen y
            // runs downwards, hence the minus: p.y = p.w lands on the top edge, 20.
            const float x = 160 + 150 * p.x / p.w;
            const float y = 120 - 100 * p.y / p.w;
            expected = {JxMin(expected.left, x), JxMin(expected.top, y), JxMax(expected.right, x),
                        JxMax(expected.bottom, y)};
            // A corner behind the eye counts with depth 0, because dividing by a negative w would
            // turn its depth round.
            nearestExpected = JxMin(nearestExpected, p.w < 0 ? 0 : p.z / p.w);
            farthestExpected = JxMax(farthestExpected, p.w < 0 ? 0 : p.z / p.w);
        }
        std::uint32_t any, all;
        JxRect screen{1, 2, 3, 4};
        EXPECT_EQ(JxProjectBoxToScreen(projection, box, &viewport, &screen, any, all), allExpected == 0);
        EXPECT_EQ(any, anyExpected);
        EXPECT_EQ(all, allExpected);
        // A box out of view must leave the rectangle as it was passed in.
        if (allExpected != 0)
            EXPECT_EQ(screen, (JxRect{1, 2, 3, 4}));
        else if (!(anyExpected & 0x100)) {
            ++visible;
            EXPECT_NEAR(screen.left, expected.left, 1e-2f);
            EXPECT_NEAR(screen.top, expected.top, 1e-2f);
            EXPECT_NEAR(screen.right, expected.right, 1e-2f);
            EXPECT_NEAR(screen.bottom, expected.bottom, 1e-2f);
        }
        float nearest, farthest;
        JxBoxDepthRange(projection, box, nearest, farthest);
        // The tolerance shrinks with the depth; an expected 0 has to be met exactly.
        EXPECT_NEAR(nearest, nearestExpected, 1e-4f * JxAbs(nearestExpected));
        EXPECT_NEAR(farthest, farthestExpected, 1e-4f * JxAbs(farthestExpected));
    }
    // Makes sure the rectangle comparison above wasn't skipped for nearly all boxes.
    EXPECT_GT(visible, 20);

    // Reaching past the eye and out of the view on the left, bottom and top.
    std::uint32_t any, all;
    JxRect screen;
    const JxBox passing{{0, 5, 20}, {-5, -5, -1}};
    EXPECT_TRUE(JxProjectBoxToScreen(projection, passing, &viewport, &screen, any, all));
    EXPECT_EQ(screen.left, viewport.left);
    EXPECT_EQ(screen.top, viewport.top);
    EXPECT_EQ(screen.bottom, viewport.bottom);
}

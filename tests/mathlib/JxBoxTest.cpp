#include "tests/mathlib/RandomMath.h"

#include "mathlib/JxBox.h"
#include "mathlib/JxFrustum.h"
#include "mathlib/JxRect.h"
#include "mathlib/JxScalar.h"
#include "mathlib/JxTransform.h"

namespace {

JxBox CubeAt(const JxVec3& center, float halfSize)
{
    const JxVec3 half{halfSize, halfSize, halfSize};
    return {center + half, center - half};
}

JxVec3 Corner(const JxBox& box, int index)
{
    return {index & 1 ? box.max.x : box.min.x, index & 2 ? box.max.y : box.min.y,
            index & 4 ? box.max.z : box.min.z};
}

} // namespace

TEST(JxBox, ClassifiesByAxis)
{
    const JxBox box{{1, 2, 3}, {-1, -2, -3}};
    EXPECT_EQ(box.ClassifyPoint({-2, 3, -4}), 0x10u | 0x40u | 0x200u);
    EXPECT_EQ(box.ClassifyPoint({2, -3, 4}), 0x20u | 0x80u | 0x100u);
    EXPECT_EQ(box.ClassifyPoint({1, 2, -3}), 0u);
    EXPECT_EQ(box.ClassifyBox({{2, 2, 2}, {1, 1, 1}}), 0u);
    EXPECT_EQ(box.ClassifyBox({{3, 2, 2}, {2, 1, 1}}), 0x20u);
}

TEST(JxBox, GrowsFromEmpty)
{
    JxBox box;
    EXPECT_FALSE(box.IsValid());
    box.GrowToPoint({5, 6, 7});
    EXPECT_EQ(box, CubeAt({5, 6, 7}, 0));
    box.GrowToBox(CubeAt({5, 6, 9}, 1));
    EXPECT_EQ(box, (JxBox{{6, 7, 10}, {4, 5, 7}}));
    box.GrowToPoint({std::nanf(""), 0, 0});
    EXPECT_EQ(box, (JxBox{{6, 7, 10}, {4, 0, 0}}));
    EXPECT_TRUE(box.ContainsPoint({6, 7, 10}));
    EXPECT_FALSE(box.ContainsBox(CubeAt({5, 3, 3}, 1.1f)));
}

TEST(JxBox, KnowsWhichBoxStandsInFront)
{
    const JxVec3 outside{0, 0, -10};
    const JxVec3 center;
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
        {"viewer outside, boxes apart", CubeAt(center, 1), CubeAt({5, 0, 0}, 1), outside, 0},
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
            const float x = 160 + 150 * p.x / p.w;
            const float y = 120 - 100 * p.y / p.w;
            expected = {JxMin(expected.left, x), JxMin(expected.top, y), JxMax(expected.right, x),
                        JxMax(expected.bottom, y)};
            nearestExpected = JxMin(nearestExpected, p.w < 0 ? 0 : p.z / p.w);
            farthestExpected = JxMax(farthestExpected, p.w < 0 ? 0 : p.z / p.w);
        }
        std::uint32_t any, all;
        JxRect screen{1, 2, 3, 4};
        EXPECT_EQ(JxProjectBoxToScreen(projection, box, &viewport, &screen, any, all), allExpected == 0);
        EXPECT_EQ(any, anyExpected);
        EXPECT_EQ(all, allExpected);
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
        EXPECT_NEAR(nearest, nearestExpected, 1e-4f * JxAbs(nearestExpected));
        EXPECT_NEAR(farthest, farthestExpected, 1e-4f * JxAbs(farthestExpected));
    }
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

TEST(JxPlane, MeasuresTheNearestCornerOfABox)
{
    const JxPlane plane = JxPlane::FromNormalAndPoint({0, -1, 0}, {7, 2, 7});
    EXPECT_EQ(plane.DistanceToBox(CubeAt({0, 0, 0}, 1)), 1.0f);
    EXPECT_EQ(plane.DistanceToBox(CubeAt({0, 5, 0}, 1)), -2.0f);
    EXPECT_EQ(plane.DistanceToBox(CubeAt({0, 2, 0}, 1)), 0.0f);
}

TEST(JxFrustum, PlanesMeetInTheCorners)
{
    JxFrustum frustum;
    frustum.origin = {1, 2, 3};
    frustum.rightExtent = 2;
    frustum.farDistance = 10;
    frustum.UpdatePlanes();
    ExpectNear(frustum.planes[JxFrustum::Near].normal, {0, 0, -1}, 0);
    ExpectNear(frustum.planes[JxFrustum::Left].normal, {-0.4472f, 0, -0.8944f}, 1e-4f);

    JxVec3 corners[8];
    frustum.GetCorners(corners);
    ExpectNear(corners[0], {-1, 1, 4}, 1e-5f);
    ExpectNear(corners[5], {-19, 12, 13}, 1e-5f);

    using Side = JxFrustum::Side;
    const Side sides[4][2] = {{Side::Left, Side::Bottom},
                              {Side::Left, Side::Top},
                              {Side::Right, Side::Top},
                              {Side::Right, Side::Bottom}};
    for (int i = 0; i < 8; ++i) {
        for (int side = 0; side < JxFrustum::SideCount; ++side) {
            const float distance = frustum.planes[side].DistanceTo(corners[i]);
            const bool meets = side == sides[i % 4][0] || side == sides[i % 4][1] ||
                               side == (i < 4 ? Side::Near : Side::Far);
            if (meets)
                EXPECT_NEAR(distance, 0, 1e-4f) << "corner " << i << " side " << side;
            else
                EXPECT_LT(distance, -0.5f) << "corner " << i << " side " << side;
        }
    }
}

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

/*
 * Covers hits of rays and segments on planes, faces and boxes, and distances to segments, rays and
 * cones. A hit is the origin plus t times the direction, which need not have unit length; a ray
 * has no upper limit for t, a segment ends at 1. The Front variants refuse an origin behind the
 * surface. Several tests compare functions with each other on random input.
 */
#include "tests/mathlib/RandomMath.h"

#include "mathlib/math/JxIntersect.h"
#include "mathlib/math/JxScalar.h"

namespace {

const JxBox Cube{{1, 1, 1}, {-1, -1, -1}};

} // namespace

TEST(JxIntersect, RaysAndSegmentsCrossPlanes)
{
    // The planes pass through the origin. From z = -5 a step of 1 needs t = 5, too far for a
    // segment, while a step of 5 gives t = 1, which still counts. An origin 1e-8 past the plane is
    // forgiven; a ray that lies in the plane hits nothing.
    const struct
    {
        const char* name;
        JxRay ray;
        JxVec3 normal;
        bool hits[4]; ///< ray, ray from the front, segment, segment from the front
    } cases[] = {
        {"from behind", {{0, 0, -5}, {0, 0, 1}}, JxAxisZ, {true, false, false, false}},
        {"from the front", {{0, 0, -5}, {0, 0, 1}}, -JxAxisZ, {true, true, false, false}},
        {"long enough", {{0, 0, -5}, {0, 0, 5}}, -JxAxisZ, {true, true, true, true}},
        {"parallel", {{0, 0, 0}, {1, 0, 0}}, JxAxisZ, {}},
        {"behind the origin", {{0, 0, 1}, {0, 0, 1}}, JxAxisZ, {}},
        {"barely behind the origin", {{0, 0, 1e-8f}, {0, 0, 1}}, -JxAxisZ, {true, true, true, true}},
        {"not a number", {{0, 0, std::nanf("")}, {0, 0, 1}}, -JxAxisZ, {}},
    };
    for (const auto& [name, ray, normal, hits] : cases) {
        const JxPlane plane{normal, 0};
        JxVec3 hit;
        float t;
        EXPECT_EQ(JxIntersectRayPlane(ray, plane, hit, t), hits[0]) << name;
        EXPECT_EQ(JxIntersectRayPlaneFront(ray, plane, hit, t), hits[1]) << name;
        EXPECT_EQ(JxIntersectSegmentPlane(ray, plane, hit, t), hits[2]) << name;
        EXPECT_EQ(JxIntersectSegmentPlaneFront(ray, plane, hit, t), hits[3]) << name;
    }
}

TEST(JxIntersect, FaceHitsHaveBarycentricWeights)
{
    RandomMath random;
    for (int i = 0; i < 300; ++i) {
        const JxVec3 a = random.Vec3(5), c = random.Vec3(5);
        JxVec3 b = random.Vec3(5);
        if (i % 2 != 0)
            b.x = std::nextafter(a.x, b.x); // stands upright but for rounding
        const JxVec3 normal = JxCrossVec3(b - a, c - a);
        if (JxLengthVec3(normal) < 1.0f)
            continue;
        // Some of these points lie beyond the edge between b and c.
        const float weightB = random.Float(0.05f, 0.9f), weightC = random.Float(0.05f, 0.9f);
        const bool inside = weightB + weightC < 1.0f;
        const JxVec3 target = a * (1 - weightB - weightC) + b * weightB + c * weightC;
        // Starts one normal away from the target and covers two, so a hit has t = 0.5.
        const JxRay ray{target + normal, normal * -2.0f};

        JxVec3 hit;
        float t;
        int u, v;
        // This close to the edge between b and c, rounding may decide either way.
        if (JxAbs(weightB + weightC - 1.0f) < 1e-3f)
            continue;
        ASSERT_EQ(JxIntersectSegmentFaceFront(ray, a, b, c, normal, hit, t, u, v) != 0, inside);
        // With the normal reversed the ray starts behind the face, which only the Front variant
        // minds.
        EXPECT_EQ(JxIntersectRayFaceFront(ray, a, b, c, -normal, hit, t, u, v), 0);
        ASSERT_EQ(JxIntersectRayFace(ray, a, b, c, -normal, hit, t, u, v) != 0, inside);
        if (!inside)
            continue;
        EXPECT_NEAR(t, 0.5f, 1e-4f);
        ExpectNear(hit, target, 1e-3f);
        JxVec3 weights;
        // u and v are filled in by the hit test and handed on, so this call is valid only after a
        // hit.
        JxBarycentricCoordinates(hit, a, b, c, u, v, weights.x, weights.y, weights.z);
        ExpectNear(a * weights.x + b * weights.y + c * weights.z, target, 1e-2f);
    }
}

TEST(JxIntersect, NoRayPassesBetweenTwoFaces)
{
    RandomMath random;
    int passed = 0;
    for (int i = 0; i < 10000; ++i) {
        const JxVec3 a = random.Vec3(50), b = random.Vec3(50);
        const JxVec3 middle = (a + b) * 0.5f, toSide = random.Vec3(50);
        const JxVec3 normal = JxNormalizeVec3(JxCrossVec3(b - a, toSide));
        const JxVec3 target = a + (b - a) * random.Float(0.1f, 0.9f);
        const JxRay ray{target + normal * 10.0f, -normal};
        JxVec3 hit;
        float t;
        int u, v;
        // The target lies on the edge that both faces share, so at least one of them should report
        // a hit. The faces list the edge in opposite order.
        passed += JxIntersectRayFace(ray, a, b, middle + toSide, normal, hit, t, u, v) == 0 &&
                  JxIntersectRayFace(ray, b, a, middle - toSide, normal, hit, t, u, v) == 0;
    }
    EXPECT_LE(passed, 2);

    // A post 20 km away, and a ray 20 cm above it
    const JxVec3 a{2e6f, 0, 0}, b{2e6f + 5, 0, 0}, c{2e6f, 300, 0};
    JxVec3 hit;
    float t;
    int u, v;
    // Floats near 2e6 are 0.125 apart. Whatever slack closes the gaps between faces must not grow
    // so much out here that a ray 20 units above the tip at y = 300 counts as a hit.
    EXPECT_NE(JxIntersectRayFace({{2e6f, 290, 9}, -JxAxisZ}, a, b, c, JxAxisZ, hit, t, u, v), 0);
    EXPECT_EQ(JxIntersectRayFace({{2e6f, 320, 9}, -JxAxisZ}, a, b, c, JxAxisZ, hit, t, u, v), 0);
}

TEST(JxIntersect, BoxEntryAndExit)
{
    JxVec3 entry, exit, entryNormal, exitNormal;
    // The result is 1 for a ray that enters from outside, -1 for one that starts inside and 0 for
    // a miss. Both normals point against the ray, so the one at the exit faces into the box.
    EXPECT_EQ(JxIntersectRayBox({{-5, 0, 0}, {1, 0, 0}}, Cube, entry, &exit, &entryNormal, &exitNormal), 1);
    EXPECT_EQ(entry, (JxVec3{-1, 0, 0}));
    EXPECT_EQ(exit, (JxVec3{1, 0, 0}));
    EXPECT_EQ(entryNormal, (JxVec3{-1, 0, 0}));
    EXPECT_EQ(exitNormal, (JxVec3{-1, 0, 0}));

    EXPECT_EQ(JxIntersectRayBox({{0, 0, 0}, {0, 2, 0}}, Cube, entry), -1);
    EXPECT_EQ(JxIntersectRayBox({{5, 0, 0}, {1, 0, 0}}, Cube, entry), 0);
    // A segment that stays inside crosses no side and gives 0.
    EXPECT_EQ(JxIntersectSegmentBox({{0, 0, 0}, {0.5f, 0, 0}}, Cube, entry), 0);
    EXPECT_EQ(JxIntersectSegmentBox({{-5, 0, 0}, {5, 0, 0}}, Cube, entry), 1);
    // Ends at x = -2, short of the box.
    EXPECT_EQ(JxIntersectSegmentBox({{-5, 0, 0}, {3, 0, 0}}, Cube, entry), 0);

    // A ray that goes nowhere crosses no side.
    for (const float step : {0.0f, std::nanf("")}) {
        JxIntersectRayBox({{0, 0, 0}, {step, step, step}}, Cube, entry, &exit, &entryNormal, &exitNormal);
        EXPECT_EQ(entryNormal, JxZeroVec3);
        EXPECT_EQ(exitNormal, JxZeroVec3);
    }
}

TEST(JxIntersect, BoxTestsAgree)
{
    RandomMath random;
    int hits = 0;
    for (int i = 0; i < 2000; ++i) {
        const JxRay ray{random.Vec3(3), random.Vec3(3)};
        JxVec3 entry;
        const bool rayHits = JxIntersectRayBox(ray, Cube, entry) != 0;
        EXPECT_EQ(JxRayHitsBox(ray, Cube), rayHits);
        const bool inside = Cube.ContainsPoint(ray.origin) && Cube.ContainsPoint(ray.PointAt(1));
        // JxIntersectSegmentBox gives 0 for a segment wholly inside, so that case is added here.
        // The box is convex, so it is enough that both ends are inside.
        EXPECT_EQ(JxSegmentHitsBox(ray, Cube), inside || JxIntersectSegmentBox(ray, Cube, entry) != 0);
        hits += rayHits;
    }
    EXPECT_GT(hits, 200);
    EXPECT_TRUE(JxBoxesIntersect(Cube, {{3, 1, 1}, {1, -1, -1}}));
    EXPECT_FALSE(JxBoxesIntersect(Cube, {{3, 1, 1}, {1.5f, -1, -1}}));
    EXPECT_TRUE(JxSphereIntersectsBox({{3, 0, 0}, 2}, Cube));
    // The nearest point of the box is (1, 1, 0), which is sqrt(8) = 2.83 away, though each axis
    // alone is only 2 off.
    EXPECT_FALSE(JxSphereIntersectsBox({{3, 3, 0}, 2.5f}, Cube));
}

TEST(JxIntersect, Distances)
{
    float t;
    EXPECT_EQ(JxSquaredDistanceToSegment({2, 1, 0}, {{0, 0, 0}, {1, 0, 0}}, &t), 2.0f);
    EXPECT_EQ(t, 1.0f);
    EXPECT_EQ(JxSquaredDistanceToRay({2, 1, 0}, {{0, 0, 0}, {4, 0, 0}}, &t), 1.0f);
    EXPECT_EQ(t, 0.5f);
    EXPECT_EQ(JxSquaredDistanceToRay({-2, 1, 0}, {{0, 0, 0}, {1, 0, 0}}, &t), 5.0f);
    EXPECT_EQ(t, 0.0f);

    const JxCone cone{{0, 0, 1}, JxAxisZ, 0.8f, 0.6f};
    // Behind the tip the distance to the tip counts: (0, 3, -4) has length 5. The other two are
    // 0.8 times the distance from the axis less 0.6 times the height above the tip: 0 - 0.6 * 5 =
    // -3 and 0.8 * 5 - 0 = 4.
    EXPECT_FLOAT_EQ(cone.DistanceTo({0, 3, -3}), 5.0f);
    EXPECT_FLOAT_EQ(cone.DistanceTo({0, 0, 6}), -3.0f);
    EXPECT_FLOAT_EQ(cone.DistanceTo({5, 0, 1}), 4.0f);
}

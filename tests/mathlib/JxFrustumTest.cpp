/*
 * Checks the sign rules of planes and of the frustum built from them. Distances are positive on
 * the side the normal points to, and frustum normals point outwards, so a point inside is negative
 * to every side. UpdatePlanes must run after the fields are set and before the planes are read.
 */
#include "tests/mathlib/RandomMath.h"

#include "mathlib/math/JxFrustum.h"

TEST(JxPlane, MeasuresTheNearestCornerOfABox)
{
    // The distance here is 2 - y: y from -1 to 1 gives 1, 4 to 6 gives -2, and a box that
    // straddles the plane gives 0.
    const JxPlane plane = JxPlane::FromNormalAndPoint({0, -1, 0}, {7, 2, 7});
    EXPECT_EQ(plane.DistanceToBox({{1, 1, 1}, {-1, -1, -1}}), 1.0f);
    EXPECT_EQ(plane.DistanceToBox({{1, 6, 1}, {-1, 4, -1}}), -2.0f);
    EXPECT_EQ(plane.DistanceToBox({{1, 3, 1}, {-1, 1, -1}}), 0.0f);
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
    // At depth 1 the offsets are 2 and 1, so this is (1 - 2, 2 - 1, 3 + 1); at depth 10 they are
    // tenfold.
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

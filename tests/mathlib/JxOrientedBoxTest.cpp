/*
 * Tests oriented boxes against results found by other means. The overlap test compares the yes or
 * no of JxBoxIntersectsOrientedBox with a distance found by repeated projection. The fitting test
 * rebuilds a known box from its corners and then feeds in input that has to be refused.
 */
#include "tests/mathlib/RandomMath.h"

#include "mathlib/math/JxOrientedBox.h"
#include "mathlib/math/JxScalar.h"
#include "mathlib/math/JxTransform.h"

#include <vector>

TEST(JxOrientedBox, OverlapsWhenNoPlaneSeparates)
{
    const JxBox cube{{1, 1, 1}, {-1, -1, -1}};
    RandomMath random;
    int overlaps = 0;
    for (int i = 0; i < 500; ++i) {
        JxOrientedBox oriented;
        oriented.center = random.Vec3(3.5f);
        JxMat4 frame;
        random.Rotation().ToMatrix(frame);
        for (int axis = 0; axis < 3; ++axis) {
            oriented.axes[axis] = frame.GetRow(axis);
            oriented.halfExtents[axis] = random.Float(0.2f, 2.0f);
        }
        // Walk to the point that both have in common: by turns to the nearest point of the one and of the
        // other.
        JxVec3 point = oriented.center;
        // The distance between the two latest points shrinks towards the distance of the boxes,
        // and towards 0 if they overlap.
        float gap = 0;
        for (int step = 0; step < 2000; ++step) {
            JxVec3 inCube = point;
            for (int axis = 0; axis < 3; ++axis)
                JxClamp(inCube[axis], -1.0f, 1.0f);
            point = oriented.center;
            for (int axis = 0; axis < 3; ++axis) {
                // The axes are rows of a rotation, so they are perpendicular unit vectors and each
                // coordinate can be clamped on its own.
                float along = JxDotVec3(inCube - oriented.center, oriented.axes[axis]);
                JxClamp(along, -oriented.halfExtents[axis], oriented.halfExtents[axis]);
                point += oriented.axes[axis] * along;
            }
            gap = JxLengthVec3(point - inCube);
        }
        // Nearly touching boxes converge slowly, so a gap in this range decides nothing.
        if (gap > 1e-5f && gap < 1e-2f)
            continue;
        EXPECT_EQ(JxBoxIntersectsOrientedBox(cube, oriented), gap <= 1e-5f) << i;
        overlaps += gap <= 1e-5f;
    }
    // Makes sure that the random boxes really reach the overlapping case.
    EXPECT_GT(overlaps, 50);
}

TEST(JxOrientedBox, FitsTheCornersOfATurnedBox)
{
    RandomMath random;
    const JxMat4 turned = JxMat4::Compose({500, -200, 90}, {1, 2, 3}, random.Rotation());
    std::vector<JxVec3> points;
    for (int i = 0; i < 8; ++i) {
        // The bits of i choose the signs: 5 is binary 101 and gives (1, -1, 1).
        const JxVec3 corner{i & 1 ? 1.0f : -1.0f, i & 2 ? 1.0f : -1.0f, i & 4 ? 1.0f : -1.0f};
        JxVec3 point;
        points.push_back(JxTransformPoint(point, turned, corner));
        points.push_back({1e9f, 1e9f, 1e9f}); // skipped by the stride
    }
    JxMat4 fitted;
    ASSERT_TRUE(JxFitOrientedBox(points.data(), 2 * sizeof(JxVec3), 8, fitted, 0.5f));
    ExpectNear(fitted.GetRow(3), turned.GetRow(3), 1e-3f);
    // The axes come in any order and direction.
    for (int i = 0; i < 3; ++i) {
        const JxVec3 axis = JxNormalizeVec3(turned.GetRow(i));
        float along = 0;
        // The row that lies along this axis gives the largest product, its half extent. For i = 0
        // that is the scale 1 plus the margin 0.5, so 1.5.
        for (int row = 0; row < 3; ++row)
            along = JxMax(along, JxAbs(JxDotVec3(axis, fitted.GetRow(row))));
        EXPECT_NEAR(along, static_cast<float>(i) + 1.5f, 1e-3f);
    }

    // A refused fit must leave the output matrix as it was.
    const JxMat4 before = fitted;
    EXPECT_FALSE(JxFitOrientedBox(points.data(), sizeof(JxVec3), 0, fitted, 0));
    EXPECT_EQ(fitted, before);
    // With the tight stride the far filler points count as well, and the fit is refused.
    EXPECT_FALSE(JxFitOrientedBox(points.data(), sizeof(JxVec3), 16, fitted, 0));
    points[2].x = std::nanf("");
    EXPECT_FALSE(JxFitOrientedBox(points.data(), 2 * sizeof(JxVec3), 8, fitted, 0));
}

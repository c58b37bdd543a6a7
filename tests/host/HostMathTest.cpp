/*
 * Checks rotations, matrix composition, inversion and the splitting of a matrix into its parts.
 * Points are row vectors multiplied from the left, so in a product the left factor acts first. The
 * decomposition tests call decomp_affine and either multiply the parts together again through
 * Rebuild or compare them with the values the matrix was made from.
 */
#include "platform/host/HostMath.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

static void ExpectNear(const Point3& a, const Point3& b, float tolerance)
{
    EXPECT_NEAR(a.x, b.x, tolerance);
    EXPECT_NEAR(a.y, b.y, tolerance);
    EXPECT_NEAR(a.z, b.z, tolerance);
}

static void ExpectNear(const Matrix3& a, const Matrix3& b, float tolerance = 1e-5f)
{
    for (std::size_t i = 0; i < 4; i++) {
        SCOPED_TRACE("row " + std::to_string(i));
        ExpectNear(a.rows[i], b.rows[i], tolerance);
    }
}

// Puts the parts together in the order they act on a row vector: scale along the stretch axes,
// rotation, translation. The sign goes into the scale, because a rotation can't mirror.
static Matrix3 Rebuild(const AffineParts& parts)
{
    Matrix3 matrix = Matrix3::Scaling({parts.scale * parts.sign, parts.stretchRotation}) *
                     Matrix3::Rotation(parts.rotation);
    matrix.rows[3] = parts.translation;
    return matrix;
}

TEST(HostMath, RotationsTurnRowVectorsAndTheLeftOneGoesFirst)
{
    // The axis has length 2 on purpose: only its direction may count. Row 0 is the image of the x
    // axis, which turns towards negative y.
    Quat aboutZ = Quat::FromAngleAxis(0.5f, {0, 0, 2});
    ExpectNear(Matrix3::Rotation(aboutZ).rows[0], {std::cos(0.5f), -std::sin(0.5f), 0}, 1e-6f);

    Quat aboutX = Quat::FromAngleAxis(1.1f, {1, 0, 0});
    ExpectNear(Matrix3::Rotation(aboutZ * aboutX), Matrix3::Rotation(aboutZ) * Matrix3::Rotation(aboutX));
    EXPECT_TRUE((aboutX * aboutX.Inverse()).IsIdentity());
    EXPECT_FALSE(aboutX.IsIdentity());
}

TEST(HostMath, PreOperationsActBeforeTheMatrix)
{
    Matrix3 matrix;
    // Each call puts its operation in front of the earlier ones, so the scaling, called last, acts
    // on the point first.
    matrix.PreTranslate({10, 0, 0});
    matrix.PreRotateMatrix(Quat::FromAngleAxis(static_cast<float>(M_PI_2), {0, 0, 1}));
    matrix.ApplyScaling({{2, 3, 4}, {}});
    // Scaled to (2, 0, 0), turned to (0, -2, 0), moved.
    ExpectNear(Point3{1, 0, 0} * matrix, {10, -2, 0}, 1e-5f);
    ExpectNear(matrix * matrix.Inverse(), {});
}

TEST(HostMath, MatrixWithoutInverseGivesTheIdentity)
{
    Matrix3 flat;
    // A scale of 0 along y makes the determinant 0. The answer is then the whole identity, so the
    // translation in row 3 is not kept either.
    flat.ApplyScaling({{1, 0, 1}, {}});
    flat.rows[3] = {1, 2, 3};
    EXPECT_EQ(flat.Inverse(), Matrix3());
}

TEST(HostMath, PartsOfAMatrixBuildItAgain)
{
    std::mt19937 random(7);
    std::uniform_real_distribution<float> any(-2, 2);
    for (int i = 0; i < 500; i++) {
        Matrix3 matrix;
        for (Point3& row : matrix.rows)
            row = {any(random), any(random), any(random)};
        // Every tenth matrix gets two parallel rows. Its determinant is 0 up to rounding, so its
        // sign says nothing, and the sign check below leaves these matrices out.
        if (i % 10 == 0)
            matrix.rows[1] = matrix.rows[0] * any(random); // flat
        AffineParts parts;
        decomp_affine(matrix, parts);
        SCOPED_TRACE("matrix " + std::to_string(i));
        ExpectNear(Rebuild(parts), matrix, 2e-5f);
        // The scale is never negative; a mirroring shows in the sign alone.
        EXPECT_TRUE(parts.scale.x >= 0 && parts.scale.y >= 0 && parts.scale.z >= 0);
        if (i % 10 != 0) {
            EXPECT_EQ(parts.sign < 0, matrix.Determinant() < 0);
        }
    }
}

TEST(HostMath, PartsOfANodeMatrixAreTheOnesItWasBuiltFrom)
{
    Quat turn = Quat::FromAngleAxis(2.5f, {1, -2, 0.5f});
    // Equal scales leave the stretch axes open, yet they are expected to come out unturned, and 3,
    // 1, 2 is expected back in this order, unsorted.
    struct Case
    {
        const char* name;
        Point3 scale;
        Quat orientation;
    } cases[] = {{"even", {2, 2, 2}, {}},
                 {"uneven", {3, 1, 2}, {}},
                 {"two equal", {1, 1, 5}, {}},
                 {"nothing", {0, 0, 0}, {}},
                 {"along turned axes", {1, 2, 4}, Quat::FromAngleAxis(0.4f, {0, 1, 1})}};
    for (const Case& one : cases) {
        SCOPED_TRACE(one.name);
        Matrix3 matrix = Matrix3::Scaling({one.scale, one.orientation}) * Matrix3::Rotation(turn);
        AffineParts parts;
        decomp_affine(matrix, parts);
        ExpectNear(parts.scale, one.scale, 1e-5f);
        EXPECT_TRUE((parts.stretchRotation * one.orientation.Inverse()).IsIdentity(1e-4f));
        // A scale of 0 wipes out the rotation, so there is none to find again.
        if (!(one.scale == Point3{})) {
            EXPECT_TRUE((parts.rotation * turn.Inverse()).IsIdentity(1e-4f));
        }
        EXPECT_EQ(parts.sign, 1);
    }
}

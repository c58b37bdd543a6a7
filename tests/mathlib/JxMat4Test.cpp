/*
 * Checks matrices mostly by undoing what they do: inverse times matrix, angles in and out,
 * projection and back. Points are row vectors, so the translation sits in row 3 and an affine
 * matrix has 0, 0, 0, 1 in its last column.
 */
#include "tests/mathlib/RandomMath.h"

#include "mathlib/math/JxTransform.h"

#include <numbers>

TEST(JxMat4, InverseUndoesTheMatrix)
{
    RandomMath random;
    for (int i = 0; i < 300; ++i) {
        const JxMat4 matrix = random.Matrix(2.0f);
        JxMat4 affine = matrix;
        for (int row = 0; row < 4; ++row)
            affine[row][3] = JxIdentityMatrix[row][3];
        // Nearly singular ones lose all their digits.
        if (JxAbs(JxMatrixDeterminant3x3(matrix)) < 0.5f)
            continue;

        JxMat4 inverse;
        ASSERT_TRUE(JxInvertAffineMatrix(inverse, affine));
        // The output is also the first factor, so the product must not spoil a factor it still
        // reads. The projection below does the same with the second factor.
        ExpectNear(JxMultiplyMatrices(inverse, inverse, affine), JxIdentityMatrix, 1e-4f);
        JxInvertMatrix(inverse, affine);
        ExpectNear(JxMultiplyMatrices(inverse, inverse, affine), JxIdentityMatrix, 1e-4f);
    }
    const JxMat4 projection = JxMat4::MakeProjectionFromRect(-1.0f, 2.0f, 1.5f, -1.0f, 1.0f, 50.0f);
    JxMat4 inverse;
    JxInvertMatrix(inverse, projection);
    ExpectNear(JxMultiplyMatrices(inverse, projection, inverse), JxIdentityMatrix, 1e-5f);
}

TEST(JxMat4, AffineInverseLeavesTheOutputOfASingularMatrix)
{
    // Row 1 is three times row 0, so no inverse exists. The 7 put into the output makes it differ
    // from a plain matrix, so a write by the failed call would show.
    const JxMat4 singular{{{1, 2, 3, 0}, {3, 6, 9, 0}, {0, 1, 0, 0}, {5, 5, 5, 1}}};
    JxMat4 out;
    out[2][1] = 7.0f;
    const JxMat4 before = out;
    EXPECT_FALSE(JxInvertAffineMatrix(out, singular));
    EXPECT_EQ(out, before);
}

TEST(JxMat4, EulerAnglesComeBack)
{
    JxMat4 matrix;
    float x, y, z;
    JxMatrixToEulerAngles(JxMatrixFromEulerAngles(matrix, 0.3f, -0.4f, 1.1f), x, y, z);
    ExpectNear(JxVec3{x, y, z}, {0.3f, -0.4f, 1.1f}, 1e-6f);

    // Looking straight up, X takes over what Z did.
    for (const float quarter : {0.5f, -0.5f}) {
        // X and Z now turn about the same line and cannot be told apart, so the rebuilt matrix is
        // compared and not the angles.
        JxMatrixFromEulerAngles(matrix, 0.25f, quarter * std::numbers::pi_v<float>, 0.75f);
        JxMatrixToEulerAngles(matrix, x, y, z);
        EXPECT_EQ(z, 0.0f);
        JxMat4 again;
        ExpectNear(JxMatrixFromEulerAngles(again, x, y, z), matrix, 1e-6f);
    }
    // The sine of 5e-9 is not 0 in a float, yet so small a turn has to compare equal to the
    // identity.
    EXPECT_EQ(JxMatrixFromEulerAngles(matrix, 5e-9f, -5e-9f, 5e-9f), JxIdentityMatrix);
}

TEST(JxMat4, AxisAndEulerAnglesTurnOppositeWays)
{
    const float c = std::cos(0.5f), s = std::sin(0.5f);
    JxMat4 matrix;
    // An axis of length 2 must give the same turn as a unit axis.
    ExpectNear(JxMatrixFromAxisAngle(matrix, {0, 0, 2}, 0.5f).GetRow(0), {c, -s, 0}, 1e-6f);
    ExpectNear(JxQuat::FromAxisAngle(JxAxisZ, 0.5f).ToMatrix(matrix).GetRow(0), {c, -s, 0}, 1e-6f);
    ExpectNear(JxMatrixFromEulerAngles(matrix, 0, 0, 0.5f).GetRow(0), {c, s, 0}, 1e-6f);
}

TEST(JxMat4, ComposesScaleAlongTurnedAxes)
{
    // Scale 3 along the diagonal of X and Y, then a quarter turn that leads X to -Y.
    const float quarter = std::numbers::pi_v<float> / 2.0f;
    const JxQuat rotation = JxQuat::FromAxisAngle(JxAxisZ, quarter);
    const JxQuat diagonal = JxQuat::FromAxisAngle(JxAxisZ, -quarter / 2.0f);
    const JxMat4 matrix = JxMat4::ComposeWithScaleAxis({10, 20, 30}, {1, 3, 1}, rotation, diagonal);
    JxVec3 point;
    // (1, 1, 1) is stretched to (3, 3, 1), turned to (3, -3, 1) and moved to (13, 17, 31). (1, -1,
    // 0) is at right angles to the diagonal, so it is not stretched, only turned to (-1, -1, 0)
    // and moved.
    ExpectNear(JxTransformPoint(point, matrix, {1, 1, 1}), {13, 17, 31}, 1e-5f);
    ExpectNear(JxTransformPoint(point, matrix, {1, -1, 0}), {9, 19, 30}, 1e-5f);
}

TEST(JxMat4, UnprojectionUndoesTheProjection)
{
    const float aspect = 4.0f / 3.0f;
    const JxMat4 projection = JxMat4::MakeProjection(0.9f, aspect, 1.0f, 100.0f);
    const JxVec3 point{3.0f, -2.0f, 20.0f};
    JxVec4 clip;
    JxTransformPointToVec4(clip, projection, point);
    JxVec3 back;
    // The function takes y in the scale of x, hence the division by the aspect.
    JxUnprojectAtDepth(projection, {clip.x / clip.w, clip.y / clip.w / aspect}, point.z, back);
    ExpectNear(back, point, 1e-5f);
    // Depth is 0 at the near plane and 1 at the far one; z = 20 already gives 0.9596.
    EXPECT_NEAR(clip.z / clip.w, 100.0f / 99.0f * (1.0f - 1.0f / 20.0f), 1e-6f);
}

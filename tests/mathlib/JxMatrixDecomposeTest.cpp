/*
 * Takes matrices apart into rotation, position, scale and scale axes, and checks the parts by
 * putting the matrix together again. JxDecomposeMatrix reports mirroring through the sign it
 * returns, while JxDecomposeMatrixByRows puts it into the scale. The spectral step for symmetric
 * matrices is tested by itself at the end.
 */
#include "tests/mathlib/RandomMath.h"

#include "mathlib/math/JxMatrixDecompose.h"
#include "mathlib/math/JxTransform.h"

namespace {

/// Decomposes the matrix, puts it together again and expects the same.
void ExpectRebuilt(const JxMat4& matrix)
{
    JxQuat rotation, scaleOrientation;
    JxVec3 position, scale;
    const float sign = JxDecomposeMatrix(matrix, &rotation, &position, &scale, &scaleOrientation);
    ASSERT_TRUE(sign == 1.0f || sign == -1.0f);
    const JxQuat unit[] = {rotation, scaleOrientation};
    for (const JxQuat& q : unit)
        EXPECT_NEAR(q.x * q.x + q.y * q.y + q.z * q.z + q.w * q.w, 1.0f, 1e-5f);

    // Of all orders of the axes the one nearest to no turn at all is taken: never further than 63 degrees.
    EXPECT_GT(JxAbs(scaleOrientation.w), 0.85f);

    // ComposeWithScaleAxis expects the scale axes with the rotation already applied, so the two
    // turns are joined first.
    JxQuatMultiply(scaleOrientation, rotation, scaleOrientation);
    JxMat4 rebuilt = JxMat4::ComposeWithScaleAxis(position, scale, rotation, scaleOrientation);
    // The sign belongs to the three axis rows. Row 3 holds the position and must stay as it is.
    for (int row = 0; row < 3; ++row)
        rebuilt.SetRow(row, rebuilt.GetRow(row) * sign);
    ExpectNear(rebuilt, matrix, 1e-4f);
}

} // namespace

TEST(JxMatrixDecompose, RebuildsEveryKindOfMatrix)
{
    RandomMath random;
    // Equal factors leave the choice of axes open, zeros flatten the matrix, and an odd number of
    // negative factors mirrors it.
    const JxVec3 scales[] = {{2, 3, 4},  {4, 3, 2},   {2, 2, 5},    {2, 5, 2}, {5, 2, 2}, {3, 3, 3},
                             {-2, 3, 4}, {-1, -1, 1}, {-2, -2, -2}, {0, 3, 4}, {2, 0, 4}, {2, 3, 0},
                             {-2, 3, 0}, {2, 0, 0},   {0, -3, 0},   {0, 0, 4}, {0, 0, 0}, {1e-3f, 1, 1}};
    for (int i = 0; i < 200; ++i) {
        for (const JxVec3& scale : scales) {
            SCOPED_TRACE(testing::Message() << "scale " << scale.x << " " << scale.y << " " << scale.z);
            ExpectRebuilt(JxMat4::Compose(random.Vec3(5), scale, random.Rotation()));
            ExpectRebuilt(JxMat4::ComposeWithScaleAxis({}, scale, random.Rotation(), random.Rotation()));
            ExpectRebuilt(JxMat4::Compose({}, scale, JxQuat()));
            // A failed ASSERT leaves only the helper, so the loop has to stop itself or one fault
            // would repeat through 200 rounds.
            if (testing::Test::HasFailure())
                return;
        }
        // Random entries bring shear, so here the scale axes do not simply follow from a chosen
        // rotation.
        JxMat4 sheared = random.Matrix(2.0f);
        for (int row = 0; row < 4; ++row)
            sheared[row][3] = JxIdentityMatrix[row][3];
        ExpectRebuilt(sheared);
        if (testing::Test::HasFailure())
            return;
    }
}

TEST(JxMatrixDecompose, FindsTheGivenPartsAgain)
{
    const JxQuat rotation = JxQuat::FromAxisAngle(JxNormalizeVec3({1, -2, 1}), 0.3f);
    JxMat4 matrix = JxMat4::Compose({1, 2, 3}, {2, 3, 4}, rotation);
    JxQuat foundRotation;
    JxVec3 position, scale;
    EXPECT_EQ(JxDecomposeMatrix(matrix, &foundRotation, &position, &scale, nullptr), 1.0f);
    ExpectNear(foundRotation, rotation, 1e-5f);
    // No tolerance: the position is read from row 3 without any arithmetic.
    ExpectNear(position, {1, 2, 3}, 0);
    ExpectNear(scale, {2, 3, 4}, 1e-4f);

    JxDecomposeMatrixByRows(matrix, foundRotation, position, scale);
    ExpectNear(foundRotation, rotation, 1e-6f);
    ExpectNear(scale, {2, 3, 4}, 1e-5f);

    // One negated row mirrors the matrix. JxDecomposeMatrix answers with the sign -1; the version
    // by rows finds the same rotation and turns the third factor from 4 into -4.
    matrix.SetRow(2, -matrix.GetRow(2));
    EXPECT_EQ(JxDecomposeMatrix(matrix, &foundRotation, nullptr, nullptr, nullptr), -1.0f);
    JxDecomposeMatrixByRows(matrix, foundRotation, position, scale);
    ExpectNear(foundRotation, rotation, 1e-6f);
    ExpectNear(scale, {2, 3, -4}, 1e-5f);

    // Asked for the position alone, the function returns 1 even for this mirrored matrix, so the
    // sign says nothing in such a call.
    EXPECT_EQ(JxDecomposeMatrix(matrix, nullptr, &position, nullptr, nullptr), 1.0f);
}

TEST(JxMatrixDecompose, GivesTheFactorsOfASymmetricShearInOneOrder)
{
    for (const float shear : {0.5f, -0.5f}) {
        const JxMat4 stretch{{{2, shear, 0, 0}, {shear, 2, 0, 0}, {0, 0, 1, 0}, {0, 0, 0, 1}}};
        JxVec3 scale;
        JxMat4 axes;
        JxSpectralDecompose(scale, stretch, axes);
        // The first factor belongs to the direction (1, -1) and the second to (1, 1). A shear of
        // 0.5 gives 1.5 and 2.5, one of -0.5 gives 2.5 and 1.5, so the order follows the axes and
        // not the size.
        ExpectNear(scale, {2 - shear, 2 + shear, 1}, 1e-6f);
    }
}

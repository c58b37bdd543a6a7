/*
 * Tests quaternions against matrices and known angles. Random rotations check that both forms
 * multiply and convert alike, and scaled or flattened matrices check what FromMatrix can still
 * recover. The last tests cover logarithm, exponential and interpolation, where calls often write
 * into the same quaternion they read.
 */
#include "tests/mathlib/RandomMath.h"

#include "mathlib/math/JxTransform.h"

TEST(JxQuat, ProductsAndConversionsAgreeWithMatrices)
{
    RandomMath random;
    for (int i = 0; i < 200; ++i) {
        const JxQuat a = random.Rotation();
        const JxQuat b = random.Rotation();
        JxMat4 matrixA, matrixB, matrixOfProduct, product;
        a.ToMatrix(matrixA);
        b.ToMatrix(matrixB);
        JxQuat ab = a;
        ab.MultiplyBy(b);
        // The matrices stand in the opposite order: a.MultiplyBy(b) matches matrix B times matrix
        // A.
        ExpectNear(ab.ToMatrix(matrixOfProduct), JxMultiplyMatrices(product, matrixB, matrixA), 1e-6f);

        const JxQuat back = JxQuat::FromMatrix(matrixA, true);
        // A quaternion and its negative are the same rotation, so the sign is matched by the dot
        // product before comparing.
        const float sign = back.w * a.w + back.x * a.x + back.y * a.y + back.z * a.z < 0.0f ? -1.0f : 1.0f;
        ExpectNear(back, JxQuat{a.x * sign, a.y * sign, a.z * sign, a.w * sign}, 1e-5f);
    }
    // For half turns w is 0, so the axis cannot be found by dividing by w.
    for (const JxQuat& halfTurn : {JxQuat{1, 0, 0, 0}, JxQuat{0, 1, 0, 0}, JxQuat{0, 0, 1, 0}}) {
        JxMat4 matrix;
        EXPECT_EQ(JxQuat::FromMatrix(halfTurn.ToMatrix(matrix), true), halfTurn);
    }
}

TEST(JxQuat, ZeroStandsForNoRotation)
{
    JxQuat zero{0, 0, 0, 0};
    JxMat4 matrix;
    EXPECT_EQ(zero.ToMatrix(matrix), JxIdentityMatrix);
    zero.Normalize();
    EXPECT_EQ(zero, JxQuat());
}

TEST(JxQuat, IgnoresTheScaleOfAMatrix)
{
    RandomMath random;
    const JxQuat rotation = JxQuat::FromAxisAngle(random.UnitVec3(), 1.2f);
    // Flattened along any axis the others still say where the frame points.
    for (const JxVec3& scale : {JxVec3{2, 3, 4}, JxVec3{0, 3, 4}, JxVec3{2, 0, 4}, JxVec3{2, 3, 0}}) {
        JxMat4 matrix = JxMat4::Compose({}, scale, rotation);
        const JxMat4 before = matrix;
        ExpectNear(JxQuat::FromMatrix(matrix, false, true), rotation, 1e-6f);
        EXPECT_EQ(matrix, before);
    }
    // With one direction left, the turn around it is open. Only the remaining row is compared in
    // effect, as the scale makes the others 0 on both sides.
    for (const JxVec3& scale : {JxVec3{2, 0, 0}, JxVec3{0, 3, 0}, JxVec3{0, 0, 4}}) {
        const JxMat4 line = JxMat4::Compose({}, scale, rotation);
        JxMat4 frame;
        JxQuat::FromMatrix(line).ToMatrix(frame);
        for (int row = 0; row < 3; ++row)
            ExpectNear(frame.GetRow(row) * scale[row], line.GetRow(row), 1e-6f);
    }
    // With no direction left the result is no rotation.
    EXPECT_EQ(JxQuat::FromMatrix(JxMat4::Compose({}, {}, rotation)), JxQuat());
}

TEST(JxQuat, LogarithmAndExponentialAreInverse)
{
    const JxQuat p = JxQuat::FromAxisAngle(JxAxisX, 0.4f);
    const JxQuat q = JxQuat::FromAxisAngle(JxNormalizeVec3({1, 2, 3}), 2.0f);
    JxQuat out;
    // The output is also the input of the outer call, which must read it before writing.
    ExpectNear(JxQuatExp(out, JxQuatLn(out, q)), q, 1e-6f);
    // The difference is the turn that leads from p to q, so multiplying p by its exponential gives
    // q again.
    JxQuatExp(out, JxQuatLnDif(out, p, q));
    ExpectNear(JxQuatMultiply(out, p, out), q, 1e-6f);
    EXPECT_EQ(JxQuatLn(out, JxQuat()), (JxQuat{0, 0, 0, 0}));
    // The exponential ignores w, so 5 changes nothing.
    EXPECT_EQ(JxQuatExp(out, {0, 0, 0, 5}), JxQuat());
}

TEST(JxQuat, InterpolatesTheShortWay)
{
    const auto aboutZ = [](float angle) { return JxQuat::FromAxisAngle(JxAxisZ, angle); };
    const JxQuat quarter = aboutZ(1.5f);
    // The same rotation with all signs turned. Without a sign check the path would go the long way
    // round instead of to 0.25 * 1.5 = 0.375.
    const JxQuat opposite{-quarter.x, -quarter.y, -quarter.z, -quarter.w};
    JxQuat out;
    ExpectNear(JxQuatSlerp(out, 0.25f, JxQuat(), quarter), aboutZ(0.375f), 1e-6f);
    ExpectNear(JxQuatSlerp(out, 0.25f, JxQuat(), opposite), aboutZ(0.375f), 1e-6f);

    // Close ones are blended linearly and lose some length.
    const JxQuat near = aboutZ(0.2f);
    // The quaternions are 0.1 apart in angle, so the blended one has a length of cos(0.05), about
    // 0.99875, and is not normalized.
    ExpectNear(JxQuatSlerp(out, 0.5f, JxQuat(), near), {0, 0, near.z / 2, (1 + near.w) / 2}, 1e-7f);

    // At t = 1/2 the path goes half the way from between the keys to between the controls.
    JxQuatSquad(out, 0.5f, aboutZ(0.0f), aboutZ(1.0f), aboutZ(2.0f), aboutZ(1.0f));
    // The keys 0 and 1 meet at 0.5 and the controls 1 and 2 at 1.5; half the way between is 1.
    ExpectNear(out, aboutZ(1.0f), 1e-6f);
    JxQuatSquad(out, 0.0f, aboutZ(0.5f), aboutZ(1.0f), aboutZ(2.0f), aboutZ(1.0f));
    // At t = 0 the controls have no weight, and the first key comes out.
    ExpectNear(out, aboutZ(0.5f), 1e-6f);
}

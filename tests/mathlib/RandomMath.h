/*
 * Supplies the math tests with random vectors, rotations and matrices, and with comparisons that
 * allow a tolerance per component. All values come from one engine with a fixed seed, so adding or
 * moving a call changes the values after it.
 */
#pragma once

#include "mathlib/math/JxMat4.h"
#include "mathlib/math/JxQuat.h"
#include "mathlib/math/JxScalar.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

/// Random values of the math types, the same in every run.
class RandomMath
{
public:
    float Float(float low, float high) { return std::uniform_real_distribution<float>(low, high)(engine_); }
    int Int(int low, int high) { return std::uniform_int_distribution<int>(low, high)(engine_); }
    // Braces evaluate from left to right, so x, y and z are drawn in this order.
    JxVec3 Vec3(float reach) { return {Float(-reach, reach), Float(-reach, reach), Float(-reach, reach)}; }

    JxVec3 UnitVec3()
    {
        JxVec3 v;
        // Draws outside the unit ball are repeated, which favors no direction; very short ones are
        // dropped before the division by their length.
        do
            v = Vec3(1.0f);
        while (JxLengthVec3(v) < 0.1f || JxLengthVec3(v) > 1.0f);
        return JxNormalizeVec3(v);
    }

    JxQuat Rotation() { return JxQuat::FromAxisAngle(UnitVec3(), Float(-3.0f, 3.0f)); }

    // All 16 elements are random, so the matrix is generally not affine.
    JxMat4 Matrix(float reach)
    {
        JxMat4 matrix;
        for (auto& row : matrix.m) {
            for (float& element : row)
                element = Float(-reach, reach);
        }
        return matrix;
    }

private:
    std::mt19937 engine_{20};
};

inline void ExpectNear(const JxVec3& actual, const JxVec3& expected, float tolerance)
{
    for (int axis = 0; axis < 3; ++axis)
        EXPECT_NEAR(actual[axis], expected[axis], tolerance) << "axis " << axis;
}

inline void ExpectNear(const JxQuat& actual, const JxQuat& expected, float tolerance)
{
    ExpectNear(JxVec3{actual.x, actual.y, actual.z}, JxVec3{expected.x, expected.y, expected.z}, tolerance);
    // A quaternion and its negative count as different here.
    EXPECT_NEAR(actual.w, expected.w, tolerance) << "w";
}

inline void ExpectNear(const JxMat4& actual, const JxMat4& expected, float tolerance)
{
    for (int row = 0; row < 4; ++row) {
        for (int column = 0; column < 4; ++column)
            EXPECT_NEAR(actual[row][column], expected[row][column], tolerance) << "element " << row << column;
    }
}

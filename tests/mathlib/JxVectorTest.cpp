/*
 * Normalizing must work for lengths whose squares, about 1e-59 or 1e62, no float can hold; zero
 * stays zero.
 */
#include "tests/mathlib/RandomMath.h"

TEST(JxVec3, NormalizesEveryLength)
{
    for (const float length : {1e-30f, 1.0f, 3e30f}) {
        JxVec3 v{2.0f * length, -1.0f * length, 2.0f * length};
        v.Normalize();
        ExpectNear(v, {2.0f / 3.0f, -1.0f / 3.0f, 2.0f / 3.0f}, 1e-6f);
    }
    JxVec3 zero;
    zero.Normalize();
    EXPECT_EQ(zero, JxZeroVec3);
}

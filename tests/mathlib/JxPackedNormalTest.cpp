/*
 * Tests the packing of unit vectors into two angles. Fixed codes pin down the layout in both
 * directions, and random vectors then bound the error of a round trip.
 */
#include "tests/mathlib/RandomMath.h"

#include "mathlib/math/JxPackedNormal.h"
#include "mathlib/math/JxScalar.h"

TEST(JxPackedNormal, KnownCodes)
{
    const struct
    {
        JxVec3 vector;
        JxPackedNormal packed;
        JxVec3 decoded;
    } cases[] = {
        {{0, 0, 1}, {0, 0}, {0, 0, 1}},
        {{0, 0, -1}, {0, 8192}, {0, 0, -1}},
        {{0, 1, 0}, {16384 - 4095, 0}, {0, 1, 0.0004f}},
        {{1, 0, 0}, {0, 4055}, {0.9999f, 0, 0.0157f}},
        {{0.48f, 0.6f, -0.64f}, {16384 - 1678, 6515}, {0.4798f, 0.6f, -0.6402f}},
        {{0.48f, 0.6f, 0.64f}, {16384 - 1678, 1677}, {0.4798f, 0.6f, 0.6402f}},
    };
    for (const auto& [vector, packed, decoded] : cases) {
        EXPECT_EQ(JxPackedNormal::Encode(vector), packed);
        ExpectNear(JxVec3::FromPackedNormal(packed), decoded, 1e-4f);
        // Only the low 14 bits carry the angle; the two above must not matter.
        const JxPackedNormal withTopBits{static_cast<std::uint16_t>(packed.elevation | 0xC000),
                                         static_cast<std::uint16_t>(packed.azimuth | 0xC000)};
        EXPECT_EQ(JxVec3::FromPackedNormal(withTopBits), JxVec3::FromPackedNormal(packed));
    }
}

TEST(JxPackedNormal, ComesBackWithinItsPrecision)
{
    RandomMath random;
    for (int i = 0; i < 20000; ++i) {
        const JxVec3 v = random.UnitVec3();
        // Near the y and x axes the codes are coarser. The root is the length of the part across
        // y; a y rounded beyond 1 is settled by the first test, before the root counts.
        const bool nearAxis = JxAbs(v.y) > 0.95f || JxAbs(v.x) > 0.95f * std::sqrt(1 - v.y * v.y);
        ExpectNear(JxVec3::FromPackedNormal(JxPackedNormal::Encode(v)), v, nearAxis ? 0.018f : 0.0011f);
    }
    ExpectNear(JxVec3::FromPackedNormal(JxPackedNormal::Encode({0, -1, 0})), {0, -1, 0}, 0.018f);
}

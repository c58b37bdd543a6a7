/*
 * Compares FindWidestTurn with a plain search over all pairs of random rotations. The results must
 * be equal to the last bit, so a faster search may skip pairs but not compute the value
 * differently.
 */
#include "animation/controllers/WidestTurn.h"
#include "tests/mathlib/RandomMath.h"

#include <algorithm>
#include <vector>

TEST(WidestTurn, IsThatOfAllPairs)
{
    RandomMath random;
    for (int round = 0; round < 300; ++round) {
        // A way in small and large steps, of rotations that a file may not have stored with length 1.
        std::vector<JxQuat> rotations;
        const float stride = random.Float(0, 0.2f), length = round % 3 == 0 ? random.Float(0.5f, 1) : 1;
        JxQuat rotation = random.Rotation();
        for (int i = random.Int(0, 70); i > 0; --i) {
            rotation.MultiplyBy(JxQuat::FromAxisAngle(random.UnitVec3(), stride));
            const float scale = random.Int(0, 1) == 0 ? length : -length;
            rotations.push_back(
                {rotation.x * scale, rotation.y * scale, rotation.z * scale, rotation.w * scale});
        }
        // Stays 0 for fewer than two rotations. The absolute value makes q and -q the same
        // rotation. Shorter quaternions count as they are: two equal ones of length 0.5 give 1 -
        // 0.25 = 0.75.
        float widest = 0;
        for (const JxQuat& a : rotations) {
            for (const JxQuat* b = &a + 1; b != rotations.data() + rotations.size(); ++b)
                widest = std::max(widest, 1 - std::abs(a.x * b->x + a.y * b->y + a.z * b->z + a.w * b->w));
        }
        EXPECT_EQ(FindWidestTurn(rotations.data(), static_cast<int>(rotations.size())), widest) << round;
    }
}

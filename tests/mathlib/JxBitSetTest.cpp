/*
 * Compares the bit set with a vector of bools under random changes, then checks how its size
 * grows.
 */
#include "mathlib/containers/JxBitSet.h"

#include <gtest/gtest.h>

#include <new>
#include <random>
#include <vector>

TEST(JxBitSet, AgreesWithAListOfBools)
{
    std::mt19937 random(1);
    for (int round = 0; round < 50; ++round) {
        const std::uint32_t range = 1u << (round % 10 + 1);
        JxBitSet bits;
        std::vector<bool> expected(range);
        for (int i = 0; i < 200; ++i) {
            const std::uint32_t index = random() % range;
            expected[index] = random() % 3 != 0;
            if (expected[index])
                bits.SetBit(index);
            else
                bits.ClearBit(index);
        }
        const JxBitSet copy = bits;
        // Starts from a different small number in each of four rounds, so that assignment meets
        // different targets.
        JxBitSet assigned(round % 4);
        assigned = copy;
        bits.ClearAll();
        std::uint32_t clearBits = 0;
        for (std::uint32_t i = 0; i < range; ++i) {
            ASSERT_EQ(copy.TestBit(i), expected[i]) << i;
            ASSERT_EQ(assigned.TestBit(i), expected[i]) << i;
            ASSERT_FALSE(bits.TestBit(i)) << i;
            // FindClearBit(n) gives the n-th clear bit, counted from 0. Indices past Size() have
            // no stored bit and are left out.
            if (!expected[i] && i < assigned.Size()) {
                ASSERT_EQ(assigned.FindClearBit(clearBits++), i);
            }
        }
    }
}

TEST(JxBitSet, GrowsByDoubling)
{
    JxBitSet bits;
    for (std::uint32_t i = 0; i < 32; ++i)
        bits.SetBit(i);
    // All 32 bits are set, so the search grows the set to 64. Bit 200 then needs 256, two
    // doublings more.
    EXPECT_EQ(bits.FindClearBit(0), 32u);
    EXPECT_EQ(bits.Size(), 64u);
    bits.SetBit(200);
    EXPECT_EQ(bits.Size(), 256u);
    EXPECT_FALSE(bits.TestBit(1000));
    EXPECT_THROW(bits.SetBit(static_cast<std::uint32_t>(-1)), std::bad_array_new_length);
    EXPECT_EQ(bits.Size(), 256u);
}

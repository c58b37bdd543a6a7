/*
 * Copies, fills and gathers elements between two byte arrays whose records are larger than the
 * elements. The fixture prepares both arrays, and ExpectElements compares the whole target, gaps
 * included. One target serves three calls in a row, so each call has to overwrite all five
 * elements of the one before.
 */
#include "mathlib/math/JxStrided.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

namespace {

constexpr int Count = 5;
// Odd strides put most elements at unaligned addresses, and two different ones reveal a mix-up of
// source and target.
constexpr std::uint32_t SourceStride = 31;
constexpr std::uint32_t TargetStride = 33;
constexpr unsigned char Untouched = 0xEE;

/// Two arrays of records of unusual size; only the elements at their start may be written.
class JxStrided : public testing::TestWithParam<std::uint32_t>
{
protected:
    JxStrided() : source_(Count * SourceStride), target_(Count * TargetStride, Untouched)
    {
        // Multiples of 7 repeat only after 256 bytes, so all 5 * 31 = 155 source bytes differ and
        // a wrong place shows.
        for (std::size_t i = 0; i < source_.size(); ++i)
            source_[i] = static_cast<unsigned char>(i * 7);
    }

    /// Expects the elements at these places of the source, and nothing between them.
    void ExpectElements(const std::vector<std::uint32_t>& places)
    {
        std::vector<unsigned char> expected(target_.size(), Untouched);
        for (std::size_t i = 0; i < places.size(); ++i)
            std::memcpy(&expected[i * TargetStride], &source_[places[i] * SourceStride], GetParam());
        EXPECT_EQ(target_, expected);
    }

    std::vector<unsigned char> source_;
    std::vector<unsigned char> target_;
};

} // namespace

TEST_P(JxStrided, WritesElementsAndNothingBetween)
{
    const std::uint32_t size = GetParam();
    EXPECT_TRUE(JxCopyStrided(Count, target_.data(), TargetStride, size, source_.data(), SourceStride));
    ExpectElements({0, 1, 2, 3, 4});
    EXPECT_TRUE(JxFillStrided(Count, target_.data(), TargetStride, size, &source_[2 * SourceStride]));
    ExpectElements({2, 2, 2, 2, 2});
    // Place 4 comes twice and place 2 not at all, so indices need be neither unique nor sorted.
    const std::uint32_t indices[] = {4, 0, 4, 1, 3};
    EXPECT_TRUE(JxGatherStrided({target_.data(), TargetStride}, {source_.data(), SourceStride}, size, indices,
                                Count));
    ExpectElements({4, 0, 4, 1, 3});
}

INSTANTIATE_TEST_SUITE_P(Sizes, JxStrided, testing::Values(4, 8, 12, 16, 20, 24, 28));

TEST(JxStridedErrors, RefuseWhatIsNullZeroOrNoWholeWord)
{
    const float value[4] = {1, 2, 3, 4};
    float target[4] = {};
    EXPECT_FALSE(JxFillStrided(1, target, 16, 6, value));
    EXPECT_FALSE(JxFillStrided(1, target, 0, 4, value));
    EXPECT_FALSE(JxFillStrided(0, target, 16, 4, value));
    EXPECT_FALSE(JxFillStrided(1, target, 16, 4, nullptr));
    EXPECT_FALSE(JxCopyStrided(1, target, 16, 4, value, 0));
    EXPECT_FALSE(JxCopyStrided(1, target, 16, 4, nullptr, 16));
    const std::uint32_t index = 0;
    EXPECT_FALSE(JxGatherStrided({target, 16}, {value, 16}, 6, &index, 1));
    // A count below one is a success that writes nothing, even without indices.
    EXPECT_TRUE(JxGatherStrided({target, 16}, {value, 16}, 4, nullptr, -1));
    EXPECT_EQ(target[0], 0.0f);
}

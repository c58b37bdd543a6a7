/*
 * Tests the decoder of coded picture planes with data made here. PlaneWriter packs a header and
 * coefficients into bits, QXDctCodec::Decode turns them into pixels, and ExpectedPixel computes
 * the same pixels straight from the coefficients. Both sides share the order given by CodePlace,
 * so a block is a list of 64 numbers in code order, not in rows. The tests cover planes that end
 * inside a block, the effect of the quality, and sizes that the data can't fill.
 */
#include "Sources/pictures/QXDctCodec.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <numbers>
#include <vector>

namespace {

/// Writes a coded plane.
class PlaneWriter
{
public:
    PlaneWriter(int quality, std::uint32_t width, std::uint32_t height)
    {
        // The header takes 72 bits, which is nine bytes. Its numbers go lowest bit first, unlike
        // the codes after it.
        PutLowestFirst(quality, 8);
        PutLowestFirst(width, 32);
        PutLowestFirst(height, 32);
    }

    /// Coefficients in the order of the code; runs of zeros go on from one call to the next.
    void Put(const std::vector<int>& coefficients)
    {
        for (const int value : coefficients)
            if (value == 0)
                ++zeros;
            else {
                EndZeros();
                PutValue(value);
            }
    }

    std::vector<std::uint8_t> Finish()
    {
        EndZeros();
        return bytes;
    }

private:
    void PutValue(int value)
    {
        // The size is the number of bits of the magnitude, from 1 to 10 in this code, so values
        // must stay within -1023 and 1023. Sizes 1 and 2 take a prefix of two bits and one bit
        // more; the larger ones take two bits more.
        const int size = std::bit_width(static_cast<unsigned>(std::abs(value)));
        if (size < 3) {
            PutHighestFirst(1, 2);
            PutHighestFirst(size - 1, 1);
        } else {
            PutHighestFirst(size < 7 ? 2 : 3, 2);
            PutHighestFirst(size < 7 ? size - 3 : size - 7, 2);
        }
        // The highest bit tells the sign. With size 3, 5 is written as 101, and -5 becomes -5 + 8
        // - 1 = 2, written as 010.
        PutHighestFirst(value > 0 ? value : value + (1 << size) - 1, size);
    }

    void EndZeros()
    {
        // One code holds at most 16 zeros, stored as the length less one: 40 zeros become runs of
        // 16, 16 and 8.
        for (; zeros > 0; zeros -= std::min(zeros, 16)) {
            PutHighestFirst(0, 2);
            PutHighestFirst(std::min(zeros, 16) - 1, 4);
        }
    }

    void PutHighestFirst(std::uint32_t value, int count)
    {
        while (count-- > 0)
            PutBit(value >> count & 1);
    }

    void PutLowestFirst(std::uint32_t value, int count)
    {
        for (int i = 0; i < count; ++i)
            PutBit(value >> i & 1);
    }

    void PutBit(int bit)
    {
        if (bitCount % 8 == 0)
            bytes.push_back(0);
        // Bytes fill from their lowest bit upward, whichever end of a number comes first.
        bytes.back() |= static_cast<std::uint8_t>(bit << bitCount++ % 8);
    }

    std::vector<std::uint8_t> bytes;
    int bitCount = 0;
    int zeros = 0;
};

/// The place in the code of a coefficient: diagonals in turns upward and downward.
int CodePlace(int row, int column)
{
    int place = 0;
    for (int diagonal = 0; diagonal < 15; ++diagonal)
        for (int i = 0; i <= diagonal; ++i) {
            // Even diagonals start at the bottom and odd ones at the top. Places 0 to 5 are (0,0),
            // (0,1), (1,0), (2,0), (1,1) and (0,2) as row and column.
            const int y = diagonal % 2 == 0 ? diagonal - i : i;
            const int x = diagonal - y;
            if (x > 7 || y > 7)
                continue;
            if (y == row && x == column)
                return place;
            ++place;
        }
    return -1;
}

/// The inverse transform by its textbook formula.
double ExpectedPixel(const std::vector<int>& coefficients, int quantisation, int x, int y)
{
    double sum = 0;
    for (int v = 0; v < 8; ++v)
        for (int u = 0; u < 8; ++u)
            sum += (u == 0 ? std::numbers::sqrt2 / 2 : 1) * (v == 0 ? std::numbers::sqrt2 / 2 : 1) *
                   coefficients[CodePlace(v, u)] * quantisation *
                   std::cos((2 * x + 1) * u * std::numbers::pi / 16) *
                   std::cos((2 * y + 1) * v * std::numbers::pi / 16);
    // A block with only its first coefficient is flat: 1023 with quantisation 1 gives 1023 / 8 +
    // 128 = 255.9, which is cut to 255.
    return std::clamp(sum / 4 + 128, 0.0, 255.0);
}

std::vector<int> Block(std::initializer_list<std::pair<int, int>> valuesAtPlaces)
{
    std::vector<int> coefficients(64);
    for (const auto& [place, value] : valuesAtPlaces)
        coefficients[place] = value;
    return coefficients;
}

} // namespace

TEST(QXDctCodec, DecodesBlocksThatReachBeyondThePlane)
{
    // Sizes of all kinds, a run of zeros from the second block into the third, and pixels below 0 and above
    // 255.
    const std::vector<int> blocks[] = {
        Block({{0, 73}, {1, -2}, {2, 1}, {9, 100}, {35, -37}, {63, 12}}),
        Block({{0, -300}, {3, 700}, {20, -1023}}),
        Block({{40, 513}, {41, -5}}),
        Block({{0, 1023}}),
    };
    // Ten pixels a side need two blocks a side, of which the right and lower ones are used in
    // part. The 43 zeros that end the second block and the 40 that open the third make one run of
    // 83.
    PlaneWriter writer(100, 10, 10);
    for (const auto& block : blocks)
        writer.Put(block);
    const std::vector<std::uint8_t> coded = writer.Finish();

    std::unique_ptr<std::uint8_t[]> plane;
    ASSERT_EQ(QXDctCodec::Decode(coded.data(), static_cast<int>(coded.size()), plane), 100);
    for (int y = 0; y < 10; ++y)
        for (int x = 0; x < 10; ++x)
            ASSERT_NEAR(plane[y * 10 + x], ExpectedPixel(blocks[y / 8 * 2 + x / 8], 1, x % 8, y % 8), 0.501)
                << x << ", " << y;
}

TEST(QXDctCodec, QualityScalesTheQuantisation)
{
    // At row 0, column 0 the steps lie on a line: 32 at quality 0, 16 at 50 and -32 at 200. At row
    // 7, column 5 they follow 200 - 2 * quality, but quality 100 gives 1 instead of 0.
    const struct
    {
        int quality;
        int row;
        int column;
        int quantisation;
    } cases[] = {
        {50, 0, 0, 16},  {0, 0, 0, 32},  {100, 7, 5, 1},   {50, 7, 0, 72},
        {21, 7, 5, 158}, {79, 7, 5, 42}, {200, 0, 0, -32},
    };
    for (const auto& [quality, row, column, quantisation] : cases) {
        SCOPED_TRACE(testing::Message() << "quality " << quality << ", row " << row << ", column " << column);
        const std::vector<int> block = Block({{CodePlace(row, column), 5}});
        PlaneWriter writer(quality, 8, 8);
        writer.Put(block);
        const std::vector<std::uint8_t> coded = writer.Finish();
        std::unique_ptr<std::uint8_t[]> plane;
        ASSERT_EQ(QXDctCodec::Decode(coded.data(), static_cast<int>(coded.size()), plane), 64);
        // The tolerance leaves room for rounding to whole pixels and a little for the arithmetic.
        for (int i = 0; i < 64; ++i)
            ASSERT_NEAR(plane[i], ExpectedPixel(block, quantisation, i % 8, i / 8), 0.501);
    }
}

TEST(QXDctCodec, RefusesPlanesThatTheBytesCannotHold)
{
    // Products and rounding that overflow are among the sizes: 0x10000 squared is 0 in 32 bits,
    // and 0x7fffffff rounded up to whole blocks no longer fits a signed int.
    const struct
    {
        std::uint32_t width;
        std::uint32_t height;
        int codeBytes;
        int size;
    } cases[] = {
        {8, 8, 3, 64}, // four runs of 16 zeros in 24 bits
        {8, 8, 2, 0},
        {0, 8, 3, 0},
        {8, 0, 3, 0},
        {0xffffffff, 0xffffffff, 100, 0},
        {0x10000, 0x10000, 100, 0},
        {1, 0x7fffffff, 100, 0},
    };
    for (const auto& [width, height, codeBytes, size] : cases) {
        std::vector<std::uint8_t> coded = PlaneWriter(50, width, height).Finish();
        coded.resize(coded.size() + codeBytes);
        std::unique_ptr<std::uint8_t[]> plane;
        EXPECT_EQ(QXDctCodec::Decode(coded.data(), static_cast<int>(coded.size()), plane), size)
            << width << " x " << height;
        EXPECT_EQ(plane != nullptr, size != 0);
        // Eight bytes are one short of the header.
        EXPECT_EQ(QXDctCodec::Decode(coded.data(), 8, plane), 0);
    }
}

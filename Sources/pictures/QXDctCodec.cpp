/*
 * Turns a coded bit string back into a plane of 8-bit pixels. Decode checks the header, then
 * decodes blocks of 8 by 8 from left to right and top to bottom: coefficients are read in zigzag
 * order, scaled by the quantisation table and transformed back. The bit position and the run of
 * zeros live in the codec and go on from block to block, so no block can be skipped or decoded out
 * of turn.
 */
#include "Sources/pictures/QXDctCodec.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>

namespace {

// The header: quality, width and height.
constexpr int WidthPosition = 8;
constexpr int HeightPosition = 40;
// Positions count bits: quality takes 8, width and height 32 each, so the coefficients start at
// bit 72, behind 9 bytes.
constexpr int CoefficientPosition = 72;
constexpr int HeaderSize = CoefficientPosition / 8;

// The shortest code for the most coefficients is that of a run of zeros.
constexpr int ZeroRunBits = 6;
// The code has two bits of kind and four of count; a count of 15 adds 15 zeros to the one that is
// returned at once.
constexpr int LongestZeroRun = 16;

/// ITU-T T.81, table K.1.
constexpr int LuminanceQuantisation[64] = {
    16, 11, 10, 16, 24,  40,  51,  61,  //
    12, 12, 14, 19, 26,  58,  60,  55,  //
    14, 13, 16, 24, 40,  57,  69,  56,  //
    14, 17, 22, 29, 51,  87,  80,  62,  //
    18, 22, 37, 56, 68,  109, 103, 77,  //
    24, 35, 55, 64, 81,  104, 113, 92,  //
    49, 64, 78, 87, 103, 121, 120, 101, //
    72, 92, 95, 98, 112, 100, 103, 99,
};

/// Where the coefficients stand in their block, in the order of the code (ITU-T T.81, figure A.6).
constexpr int ZigZag[64] = {
    0,  1,  8,  16, 9,  2,  3,  10, 17, 24, 32, 25, 18, 11, 4,  5,  //
    12, 19, 26, 33, 40, 48, 41, 34, 27, 20, 13, 6,  7,  14, 21, 28, //
    35, 42, 49, 56, 57, 50, 43, 36, 29, 22, 15, 23, 30, 37, 44, 51, //
    58, 59, 52, 45, 38, 31, 39, 46, 53, 60, 61, 54, 47, 55, 62, 63,
};

using Matrix = std::array<std::array<double, 8>, 8>;

/// The cosine transform's basis: one frequency a row.
const Matrix& Basis()
{
    // Made once, at the first call. With these factors the rows are orthonormal, so the transposed
    // matrix undoes the transform.
    static const Matrix basis = [] {
        const double pi = 4 * std::atan(1.0);
        Matrix made;
        for (int k = 0; k < 8; ++k) {
            made[0][k] = 1 / std::sqrt(8.0);
            for (int j = 1; j < 8; ++j)
                made[j][k] = std::sqrt(0.25) * std::cos(j * (2 * k + 1) * pi / 16);
        }
        return made;
    }();
    return basis;
}

std::uint8_t ToPixel(double value)
{
    // The transform works on values around 0, hence the 128. Adding 0.5 after the clamp rounds and
    // still fits a byte: 255.5 is cut to 255.
    return static_cast<std::uint8_t>(std::clamp(value + 128, 0.0, 255.0) + 0.5);
}

/// Whether that many code bits are enough for the coefficients of all blocks.
bool CanHold(std::int64_t bits, std::int64_t width, std::int64_t height)
{
    // Counts whole blocks, as those at the edges are coded in full. A plane of 8 by 8 needs 64
    // coefficients, or four runs of 16, so 19 bits are the least: the last run may be cut short,
    // because bits past the end read as 0.
    const std::int64_t coefficients = (width + 7) / 8 * ((height + 7) / 8) * 64;
    return coefficients <= (bits + ZeroRunBits - 1) / ZeroRunBits * LongestZeroRun;
}

} // namespace

std::uint32_t QXBitReader::ReadBit(std::int64_t bit) const
{
    return bit / 8 < byteCount ? bytes[bit / 8] >> bit % 8 & 1 : 0;
}

std::uint32_t QXBitReader::ReadLowestFirst(std::int64_t bit, int count) const
{
    std::uint32_t value = 0;
    for (int i = 0; i < count; ++i)
        value |= ReadBit(bit + i) << i;
    return value;
}

std::uint8_t QXBitReader::ReadByteAt(std::int64_t bit) const
{
    return static_cast<std::uint8_t>(ReadLowestFirst(bit, 8));
}

std::uint32_t QXBitReader::ReadUint32At(std::int64_t bit) const
{
    return ReadLowestFirst(bit, 32);
}

std::uint32_t QXBitReader::ReadBits(std::int64_t& position, int count) const
{
    std::uint32_t value = 0;
    // The bits 1, 1, 0 give 6 here, but 3 in ReadLowestFirst.
    for (int i = 0; i < count; ++i)
        value = value << 1 | ReadBit(position++);
    return value;
}

int QXDctCodec::Decode(const void* coded, int byteCount, std::unique_ptr<std::uint8_t[]>& plane)
{
    plane.reset();
    if (coded == nullptr || byteCount < HeaderSize)
        return 0;
    const QXBitReader reader(static_cast<const std::uint8_t*>(coded), byteCount);
    const std::uint64_t width = reader.ReadUint32At(WidthPosition);
    const std::uint64_t height = reader.ReadUint32At(HeightPosition);
    const std::uint64_t size = width * height;
    // The product of two 32-bit numbers fits into 64 bits, so the true size is tested. This comes
    // before the allocation, so that a few bytes can't ask for a huge plane, and the limit lets
    // the size be returned as an int.
    if (size == 0 || size > std::numeric_limits<std::int32_t>::max() ||
        !CanHold(std::int64_t{byteCount} * 8 - CoefficientPosition, width, height))
        return 0;

    plane = std::make_unique_for_overwrite<std::uint8_t[]>(size);
    QXDctCodec codec(reader, CoefficientPosition, reader.ReadByteAt(0));
    for (std::uint64_t top = 0; top < height; top += BlockSize)
        for (std::uint64_t left = 0; left < width; left += BlockSize) {
            double pixels[BlockSize][BlockSize];
            codec.DecodeBlock(pixels);
            // A plane 10 pixels wide has a second block of which only 2 columns are kept.
            const int rows = static_cast<int>(std::min<std::uint64_t>(height - top, BlockSize));
            const int columns = static_cast<int>(std::min<std::uint64_t>(width - left, BlockSize));
            for (int y = 0; y < rows; ++y)
                std::transform(pixels[y], pixels[y] + columns, &plane[(top + y) * width + left], ToPixel);
        }
    return static_cast<int>(size);
}

QXDctCodec::QXDctCodec(const QXBitReader& codedReader, std::int64_t start, int quality)
    : reader(codedReader), position(start)
{
    std::transform(std::begin(LuminanceQuantisation), std::end(LuminanceQuantisation), quantisation,
                   [quality](int base) {
                       // Quality 50 leaves the table as it is, 0 doubles it, and 75 turns 16 into
                       // 16 - 8 = 8. At 100 the steps come out as 0, which would wipe out every
                       // coefficient, so 1 is used.
                       const int scaled = base + (50 - quality) * base / 50;
                       return scaled == 0 ? 1 : scaled;
                   });
}

void QXDctCodec::DecodeBlock(double (&pixels)[BlockSize][BlockSize])
{
    double frequencies[BlockSize][BlockSize];
    // The first coefficient is taken as it stands, not as a difference from the block before as in
    // JPEG.
    for (const int place : ZigZag)
        frequencies[place / BlockSize][place % BlockSize] = DecodeCoefficient() * quantisation[place];

    // Two passes, one for each direction, take 1024 multiplications in place of 4096. A lone first
    // coefficient of 4 at a step of 16 gives 64, and so 64 / 8 = 8 in every pixel.
    const Matrix& basis = Basis();
    double rows[BlockSize][BlockSize] = {};
    for (int i = 0; i < BlockSize; ++i)
        for (int j = 0; j < BlockSize; ++j)
            for (int k = 0; k < BlockSize; ++k)
                rows[i][k] += frequencies[i][j] * basis[j][k];
    std::fill(&pixels[0][0], &pixels[0][0] + BlockSize * BlockSize, 0.0);
    for (int i = 0; i < BlockSize; ++i)
        for (int j = 0; j < BlockSize; ++j)
            for (int k = 0; k < BlockSize; ++k)
                pixels[i][k] += basis[j][i] * rows[j][k];
}

int QXDctCodec::DecodeCoefficient()
{
    if (zeroRun > 0) {
        --zeroRun;
        return 0;
    }
    const int kind = reader.ReadBits(position, 2);
    if (kind == 0) {
        zeroRun = reader.ReadBits(position, 4);
        return 0;
    }
    // Kind 1 gives sizes 1 and 2, kind 2 sizes 3 to 6, and kind 3 sizes 7 to 10.
    const int size =
        kind == 1 ? 1 + reader.ReadBits(position, 1) : 4 * kind - 5 + reader.ReadBits(position, 2);
    const int bits = reader.ReadBits(position, size);
    // The highest bit tells the sign, as in JPEG: with size 3, 101 is 5, while 010 is 2 - 8 + 1 =
    // -5. Small values need no code here, since they have shorter sizes.
    const bool positive = bits >> (size - 1) != 0;
    return positive ? bits : bits - (1 << size) + 1;
}

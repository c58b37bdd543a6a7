/*
 * Resizes a picture of four-byte pixels, giving one new line for each call of MakeLine. Each axis
 * is treated by itself in 16.16 fixed point: a shrunk axis averages the old pixels under each new
 * one, a grown axis blends two neighbours, and an unchanged axis is copied. When both change, the
 * lines are first combined into the scratch line at the old width, which is then resampled across.
 */
#include "mathlib/JxImageResize.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int FixedShift = 16;
constexpr std::uint32_t FixedOne = 1u << FixedShift;
constexpr std::uint32_t FractionMask = FixedOne - 1;
constexpr int PixelSize = 4;

/// The old pixels under one pixel of a shrunk axis: a part of the first, some whole ones, a part of the last.
struct Cover
{
    Cover(const JxResizeAxis& axis, std::int64_t index)
    {
        // From 10 pixels to 4 the step is 2.5. New pixel 1 goes from 2.5 to 5.0: half of pixel 2,
        // then 3 and 4 whole, and nothing of pixel 5.
        const std::int64_t begin = index * axis.step;
        const std::int64_t end = begin + axis.step;
        first = begin >> FixedShift;
        last = end >> FixedShift;
        firstWeight = FixedOne - (begin & FractionMask);
        // A cover that ends at the picture's edge has its last index one past the pixels, so its
        // weight must be 0.
        lastWeight = last < axis.oldLength ? end & FractionMask : 0;
    }

    std::int64_t first;
    std::int64_t last; ///< not to be read when its weight is 0
    std::uint32_t firstWeight;
    std::uint32_t lastWeight;
};

/// Sums of pixels, channel by channel.
template <int ByteCount>
struct Sums
{
    void AddWhole(const std::uint8_t* bytes)
    {
        for (int i = 0; i < ByteCount; ++i)
            whole[i] += bytes[i];
    }

    void AddPart(const std::uint8_t* bytes, std::uint32_t weight)
    {
        for (int i = 0; i < ByteCount; ++i)
            part[i] += bytes[i] * weight;
    }

    void WriteAverage(std::uint64_t inverseStep, std::uint8_t* to) const
    {
        for (int i = 0; i < ByteCount; ++i) {
            // From 8 pixels to 4, the values 10 and 20 sum to 30 in fixed point; times the inverse
            // step of 0.5 that is 15. Step and inverse step are both rounded down, so an average
            // can't exceed 255.
            const std::uint64_t sum = (std::uint64_t{whole[i]} << FixedShift) + part[i];
            to[i] = static_cast<std::uint8_t>(sum * inverseStep >> (2 * FixedShift));
        }
    }

    std::uint32_t whole[ByteCount] = {};
    std::uint32_t part[ByteCount] = {};
};

void Interpolate(const std::uint8_t* a, const std::uint8_t* b, std::uint32_t fraction, std::int64_t byteCount,
                 std::uint8_t* to)
{
    // The two weights add up to FixedOne, so the sum fits in 32 bits. A quarter of the way from 10
    // to 20 gives 12.5, cut to 12.
    for (std::int64_t i = 0; i < byteCount; ++i)
        to[i] = static_cast<std::uint8_t>((a[i] * (FixedOne - fraction) + b[i] * fraction) >> FixedShift);
}

} // namespace

// Both lengths are divisors here, so neither may be 0.
JxResizeAxis::JxResizeAxis(int from, int to)
    : oldLength(from), newLength(to), step((oldLength << FixedShift) / newLength),
      inverseStep((newLength << FixedShift) / oldLength)
{}

// The scratch line is used only when both axes change, and then needs four bytes for each pixel of
// the old width.
JxImageResampler::JxImageResampler(const JxImageDesc& picture, int width, int height, std::uint8_t* scratch)
    : source(picture), across(picture.width, width), down(picture.height, height), scratchLine(scratch)
{}

// Calls give the lines from the first on and move lineNumber, so there may be no more of them than
// the new height.
void JxImageResampler::MakeLine(std::uint8_t* line)
{
    if (!down.Shrinks() && !down.Grows())
        ResampleAcross(SourceLine(lineNumber), line);
    else if (!across.Shrinks() && !across.Grows())
        ResampleDown(line);
    else {
        ResampleDown(scratchLine);
        ResampleAcross(scratchLine, line);
    }
    ++lineNumber;
}

const std::uint8_t* JxImageResampler::SourceLine(std::int64_t y) const
{
    return source.image + y * source.bytesPerLine;
}

void JxImageResampler::ResampleDown(std::uint8_t* line)
{
    const std::int64_t lineSize = std::int64_t{source.width} * PixelSize;
    if (down.Grows()) {
        const std::int64_t position = lineNumber * down.step;
        const std::int64_t y = position >> FixedShift;
        if (y >= down.oldLength - 1)
            std::memcpy(line, SourceLine(down.oldLength - 1), lineSize);
        else
            Interpolate(SourceLine(y), SourceLine(y + 1), position & FractionMask, lineSize, line);
        return;
    }

    // In blocks of one cache line, so that a tall cover reads each of its lines from memory once.
    constexpr int BlockSize = 64;
    const Cover cover(down, lineNumber);
    const auto average = [&]<int Size>(std::int64_t at, Sums<Size> sums) {
        sums.AddPart(SourceLine(cover.first) + at, cover.firstWeight);
        for (std::int64_t y = cover.first + 1; y < cover.last; ++y)
            sums.AddWhole(SourceLine(y) + at);
        if (cover.lastWeight != 0)
            sums.AddPart(SourceLine(cover.last) + at, cover.lastWeight);
        sums.WriteAverage(down.inverseStep, line + at);
    };
    std::int64_t at = 0;
    // A line of 18 pixels has 72 bytes: one block of 64, then two single pixels.
    for (; at + BlockSize <= lineSize; at += BlockSize)
        average(at, Sums<BlockSize>());
    for (; at < lineSize; at += PixelSize)
        average(at, Sums<PixelSize>());
}

void JxImageResampler::ResampleAcross(const std::uint8_t* from, std::uint8_t* line) const
{
    if (across.Shrinks()) {
        for (std::int64_t x = 0; x < across.newLength; ++x) {
            const Cover cover(across, x);
            Sums<PixelSize> sums;
            sums.AddPart(from + cover.first * PixelSize, cover.firstWeight);
            for (std::int64_t i = cover.first + 1; i < cover.last; ++i)
                sums.AddWhole(from + i * PixelSize);
            // With weight 0 the last pixel may lie past the line, so it isn't touched.
            if (cover.lastWeight != 0)
                sums.AddPart(from + cover.last * PixelSize, cover.lastWeight);
            sums.WriteAverage(across.inverseStep, line + x * PixelSize);
        }
    } else if (across.Grows()) {
        for (std::int64_t x = 0; x < across.newLength; ++x) {
            const std::int64_t position = x * across.step;
            const std::int64_t i = std::min(position >> FixedShift, across.oldLength - 1);
            const std::uint8_t* const pixel = from + i * PixelSize;
            // The last pixel has no right neighbour, so it is copied instead of blended.
            if (i == across.oldLength - 1)
                std::memcpy(line + x * PixelSize, pixel, PixelSize);
            else
                Interpolate(pixel, pixel + PixelSize, position & FractionMask, PixelSize,
                            line + x * PixelSize);
        }
    } else
        std::memcpy(line, from, across.newLength * PixelSize);
}

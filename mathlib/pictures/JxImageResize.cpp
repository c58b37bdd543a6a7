/*
 * Scales 32-bit pictures line by line in integer arithmetic. For each new line, MakeLine resamples
 * down the columns first and then across the row, passing through the scratch line when both
 * directions change. Each direction picks its method from its JxResizeAxis: pairs for exact
 * halving, weighted averages through Cover for other reductions, interpolation between neighbours
 * for enlargement. The line counter is the one member that changes between calls, so lines come
 * out strictly from first to last.
 */
#include "mathlib/pictures/JxImageResize.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr int FixedShift = 16;
constexpr std::uint32_t FixedOne = 1u << FixedShift;
constexpr std::uint32_t FractionMask = FixedOne - 1;
constexpr int PixelSize = 4;

/// Sums of so many pixels fit in 32 bits.
constexpr std::int64_t LongestShortStep = std::int64_t{256} << FixedShift;

/// The old pixels under one pixel of a shrunk axis: perhaps a part of one, then whole ones, perhaps a part of
/// one.
struct Cover
{
    Cover(const JxResizeAxis& axis, std::int64_t index)
    {
        // Example for 5 pixels shrunk to 2: the step is 2.5 (163840). Index 0 covers pixels 0 and
        // 1 whole and half of 2 (lastWeight 32768); index 1 covers the other half of 2
        // (firstWeight 32768), then 3 and 4 whole. As the step is rounded down, no cover ends past
        // oldLength.
        const std::int64_t begin = index * axis.step;
        const std::int64_t end = begin + axis.step;
        const std::uint32_t fraction = begin & FractionMask;
        // A cover that starts on a pixel boundary has no first part. Its weight would be 65536,
        // which 16 bits can't hold.
        firstWeight = fraction == 0 ? 0 : FixedOne - fraction;
        firstWhole = (begin + FractionMask) >> FixedShift;
        endWhole = end >> FixedShift;
        lastWeight = endWhole < axis.oldLength ? end & FractionMask : 0;
    }

    std::int64_t firstWhole; ///< the first part lies before it
    std::int64_t endWhole;   ///< the last part begins here
    std::uint16_t firstWeight;
    std::uint16_t lastWeight;
};

/// Sums the bytes under a cover, side by side; `at` gives their address for each old pixel.
template <class Sum, int ByteCount, class At>
void Average(const Cover& cover, std::uint64_t inverseStep, const At& at, std::uint8_t* to)
{
    Sum sums[ByteCount] = {};
    const auto addPart = [&](const std::uint8_t* bytes, std::uint16_t weight) {
        for (int i = 0; i < ByteCount; ++i)
            sums[i] += std::uint32_t{bytes[i]} * weight;
    };
    if (cover.firstWeight != 0)
        addPart(at(cover.firstWhole - 1), cover.firstWeight);
    for (std::int64_t pixel = cover.firstWhole; pixel < cover.endWhole; ++pixel) {
        const std::uint8_t* const bytes = at(pixel);
        for (int i = 0; i < ByteCount; ++i)
            sums[i] += Sum{bytes[i]} << FixedShift;
    }
    if (cover.lastWeight != 0)
        addPart(at(cover.endWhole), cover.lastWeight);
    // The weights add up to at most one step, and step times inverseStep is at most 1.0 in 32
    // fraction bits, because both are rounded down. So the result can't exceed 255.
    for (int i = 0; i < ByteCount; ++i)
        to[i] = static_cast<std::uint8_t>(sums[i] * inverseStep >> (2 * FixedShift));
}

void Interpolate(const std::uint8_t* a, const std::uint8_t* b, std::uint32_t fraction, std::int64_t byteCount,
                 std::uint8_t* to)
{
    // The two weights add up to 65536, so the sum fits in 32 bits. With bytes 100 and 200 and a
    // fraction of 16384, a quarter, the result is 125.
    for (std::int64_t i = 0; i < byteCount; ++i)
        to[i] = static_cast<std::uint8_t>((a[i] * (FixedOne - fraction) + b[i] * fraction) >> FixedShift);
}

/// The average of each pair of pixels, whose second ones stand in a line of their own or `step` pixels apart
/// from the first ones in the same. What halving a picture comes to, for all four bytes at once.
void AveragePairs(const std::uint8_t* first, const std::uint8_t* second, int step, std::int64_t count,
                  std::uint8_t* to)
{
    for (std::int64_t i = 0; i < count; ++i) {
        std::uint32_t a;
        std::uint32_t b;
        std::memcpy(&a, first + i * step * PixelSize, PixelSize);
        std::memcpy(&b, second + i * step * PixelSize, PixelSize);
        // Common bits plus half of the differing ones, rounded down: 5 and 8 give 0 + (13 >> 1) =
        // 6. The mask removes the bit that the shift brings in from the next higher byte.
        const std::uint32_t average = (a & b) + ((a ^ b) >> 1 & 0x7f7f7f7f);
        std::memcpy(to + i * PixelSize, &average, PixelSize);
    }
}

template <class Sum>
void ShrinkAcross(const JxResizeAxis& axis, const std::uint8_t* from, std::uint8_t* to)
{
    const auto at = [&](std::int64_t x) { return from + x * PixelSize; };
    for (std::int64_t x = 0; x < axis.newLength; ++x)
        Average<Sum, PixelSize>(Cover(axis, x), axis.inverseStep, at, to + x * PixelSize);
}

void GrowAcross(const JxResizeAxis& axis, const std::uint8_t* from, std::uint8_t* to)
{
    // Growing 2 pixels to 4 has a step of 0.5: the new pixels are the first, the middle of both,
    // and the second twice.
    for (std::int64_t x = 0; x < axis.newLength; ++x, to += PixelSize) {
        const std::int64_t position = x * axis.step;
        const std::int64_t i = std::min(position >> FixedShift, axis.oldLength - 1);
        const std::uint8_t* const pixel = from + i * PixelSize;
        // The last pixel has no right neighbour; interpolating there would read past the line.
        if (i == axis.oldLength - 1)
            std::memcpy(to, pixel, PixelSize);
        else
            Interpolate(pixel, pixel + PixelSize, position & FractionMask, PixelSize, to);
    }
}

void ResampleAcross(const JxResizeAxis& axis, const std::uint8_t* from, std::uint8_t* to)
{
    // Halving also counts as shrinking, so it must be tested first. Up to a step of 256 pixels, a
    // 32-bit sum reaches at most 256 * 65536 * 255 = 4278190080, just below 2^32; longer steps
    // need 64 bits.
    if (axis.Halves())
        AveragePairs(from, from + PixelSize, 2, axis.newLength, to);
    else if (axis.Shrinks() && axis.step <= LongestShortStep)
        ShrinkAcross<std::uint32_t>(axis, from, to);
    else if (axis.Shrinks())
        ShrinkAcross<std::uint64_t>(axis, from, to);
    else if (axis.Grows())
        GrowAcross(axis, from, to);
    else
        std::memcpy(to, from, axis.newLength * PixelSize);
}

} // namespace

// Both lengths must be above 0, as each is a divisor. The steps use the 64-bit members, which are
// declared and so initialised before them.
JxResizeAxis::JxResizeAxis(int from, int to)
    : oldLength(from), newLength(to), step((oldLength << FixedShift) / newLength),
      inverseStep((newLength << FixedShift) / oldLength)
{}

// Copies the description but not the pixels, which must outlive the resampler, as must the scratch
// line.
JxImageResampler::JxImageResampler(const JxImageDesc& picture, int width, int height, std::uint8_t* scratch)
    : source(picture), across(picture.width, width), down(picture.height, height), scratchLine(scratch)
{}

void JxImageResampler::MakeLine(std::uint8_t* line)
{
    if (!down.Shrinks() && !down.Grows())
        ResampleAcross(across, SourceLine(lineNumber), line);
    else if (!across.Shrinks() && !across.Grows())
        ResampleDown(line);
    else {
        // Down comes first, so the scratch line is as wide as the source, whatever the new width.
        ResampleDown(scratchLine);
        ResampleAcross(across, scratchLine, line);
    }
    // Advances last, because both the direct read and ResampleDown take their position from it.
    ++lineNumber;
}

const std::uint8_t* JxImageResampler::SourceLine(std::int64_t y) const
{
    return source.image + y * source.bytesPerLine;
}

void JxImageResampler::ResampleDown(std::uint8_t* line) const
{
    if (down.Halves()) {
        AveragePairs(SourceLine(2 * lineNumber), SourceLine(2 * lineNumber + 1), 1, source.width, line);
        return;
    }
    if (down.Shrinks()) {
        if (down.step <= LongestShortStep)
            ShrinkDown<std::uint32_t>(line);
        else
            ShrinkDown<std::uint64_t>(line);
        return;
    }
    const std::int64_t lineSize = std::int64_t{source.width} * PixelSize;
    const std::int64_t position = lineNumber * down.step;
    const std::int64_t y = position >> FixedShift;
    // From the last source line on there is no line below to blend with, so it is repeated.
    if (y >= down.oldLength - 1)
        std::memcpy(line, SourceLine(down.oldLength - 1), lineSize);
    else
        Interpolate(SourceLine(y), SourceLine(y + 1), position & FractionMask, lineSize, line);
}

template <class Sum>
void JxImageResampler::ShrinkDown(std::uint8_t* line) const
{
    // In blocks of one cache line, so that a tall cover reads each of its lines from memory once.
    constexpr int BlockSize = 64;
    const std::int64_t lineSize = std::int64_t{source.width} * PixelSize;
    const Cover cover(down, lineNumber);
    std::int64_t offset = 0;
    // Captures the offset by reference, so the same function follows both loops along the line.
    const auto at = [&](std::int64_t y) { return SourceLine(y) + offset; };
    for (; offset + BlockSize <= lineSize; offset += BlockSize)
        Average<Sum, BlockSize>(cover, down.inverseStep, at, line + offset);
    // The rest of fewer than 16 pixels; it divides evenly, as lineSize is a multiple of 4.
    for (; offset < lineSize; offset += PixelSize)
        Average<Sum, PixelSize>(cover, down.inverseStep, at, line + offset);
}

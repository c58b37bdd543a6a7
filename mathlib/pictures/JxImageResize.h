#pragma once

#include "mathlib/pictures/JxImageDesc.h"

#include <cstdint>

/// How the pixels of one direction, across or down, map from the old length to the new one. Positions and
/// steps are 16.16 fixed-point numbers.
struct JxResizeAxis
{
    JxResizeAxis(int oldLength, int newLength);

    bool Halves() const { return 2 * newLength == oldLength; }
    bool Shrinks() const { return newLength < oldLength; }
    bool Grows() const { return newLength > oldLength; }

    std::int64_t oldLength;
    std::int64_t newLength;
    std::int64_t step;
    std::uint64_t inverseStep;
};

/// Resamples a 32-bit picture, one line after the other. A smaller picture averages the pixels that each new
/// one covers, a larger one is interpolated; the four bytes of a pixel are treated alike.
class JxImageResampler
{
public:
    /// The scratch line has room for one line of the source.
    JxImageResampler(const JxImageDesc& source, int width, int height, std::uint8_t* scratchLine);

    /// Writes the next line of the new picture; call it once for each.
    void MakeLine(std::uint8_t* line);

private:
    const std::uint8_t* SourceLine(std::int64_t y) const;
    void ResampleDown(std::uint8_t* line) const;
    template <class Sum>
    void ShrinkDown(std::uint8_t* line) const;

    const JxImageDesc source;
    const JxResizeAxis across;
    const JxResizeAxis down;
    std::uint8_t* const scratchLine;
    std::int64_t lineNumber = 0;
};

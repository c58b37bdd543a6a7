/*
 * Converts pictures with 4 bytes per pixel to and from the DXT formats, in blocks of 4 by 4
 * pixels, row by row. To compress, a block is split into channels, two end colours are placed
 * along the main axis of its colours, and a least-squares step then tries to better them. Each fit
 * is measured against the same mixed colours and alpha values that decompression computes, so its
 * error is the one a reader of this code will see. Alpha is coded apart from colour, except in
 * DXT1, where a pixel is opaque or absent.
 */
#include "mathlib/pictures/BlockCompression.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {

constexpr int BlockWidth = 4; // and height
constexpr int BlockPixels = BlockWidth * BlockWidth;

/// The pixels of a block by channel, which lets the compiler work on many of them at once.
struct Block
{
    // The values are also the byte offsets within a picture's pixel: ReadBlock and the
    // decompressors copy channel n from or to byte n.
    enum Channel
    {
        Blue,
        Green,
        Red,
        Alpha,
        ColorChannels = Alpha,
    };
    // Holds 0 to 255; the signed type leaves room for differences.
    std::int16_t channels[4][BlockPixels];
};

/// A colour in the 16 bits of a block: 5 for red and blue, 6 for green.
std::uint16_t PackColor(const float (&color)[Block::ColorChannels])
{
    // Scales 0 to 255 down to 0 to most, rounded to the nearest: 128 with most 31 gives 15.56 and
    // so 16. The clamp matters because computed ends can lie outside the range, and an overflowing
    // field would spill into its neighbour.
    const auto pack = [](float value, int most) {
        return static_cast<int>(std::clamp(value, 0.0f, 255.0f) * static_cast<float>(most) / 255.0f + 0.5f);
    };
    return static_cast<std::uint16_t>(pack(color[Block::Red], 31) << 11 | pack(color[Block::Green], 63) << 5 |
                                      pack(color[Block::Blue], 31));
}

void UnpackColor(std::uint16_t packed, std::int16_t (&color)[Block::ColorChannels])
{
    const int red = packed >> 11;
    const int green = packed >> 5 & 63;
    const int blue = packed & 31;
    // The top bits are repeated at the bottom so that the full range is reached: 31 becomes 248 |
    // 7 = 255, and 16 becomes 128 | 4 = 132.
    color[Block::Red] = static_cast<std::int16_t>(red << 3 | red >> 2);
    color[Block::Green] = static_cast<std::int16_t>(green << 2 | green >> 4);
    color[Block::Blue] = static_cast<std::int16_t>(blue << 3 | blue >> 2);
}

/// How much of the first end is in each colour between the ends; the rest is of the second end.
struct Mixture
{
    int colorCount;
    // By the index stored for a pixel: 0 is the first end, 1 the second, and the mixed colours
    // follow.
    int weights[4];
    int whole; ///< the weight of an end itself
};
// Index 2 is two thirds of the first end and one third of the second, index 3 the reverse.
constexpr Mixture FourColors = {4, {3, 0, 2, 1}, 3};
constexpr Mixture ThreeColors = {3, {2, 0, 1, 0}, 2}; // the fourth index means transparent
constexpr int TransparentIndex = 3;

using ColorTable = std::int16_t[4][Block::ColorChannels];

// Fills as many entries as the mixture has colours. With ThreeColors the fourth stays as it was,
// so a caller that reads it must set it beforehand.
void MixColors(std::uint16_t first, std::uint16_t second, const Mixture& mixture, ColorTable& colors)
{
    std::int16_t ends[2][Block::ColorChannels];
    UnpackColor(first, ends[0]);
    UnpackColor(second, ends[1]);
    for (int i = 0; i < mixture.colorCount; ++i)
        for (int channel = 0; channel < Block::ColorChannels; ++channel) {
            const int sum = mixture.weights[i] * ends[0][channel] +
                            (mixture.whole - mixture.weights[i]) * ends[1][channel];
            // Rounds thirds to the nearest and halves up, and leaves the ends exact. For ends 255
            // and 0 with weight 2 of 3, the sum is 510 and the result 511 / 3 = 170.
            const int mixed = mixture.whole == 3 ? (sum + 1) / 3 : (sum + 1) / 2;
            colors[i][channel] = static_cast<std::int16_t>(mixed);
        }
}

int SquaredDistance(std::int16_t value, std::int16_t other)
{
    const auto distance = static_cast<std::int16_t>(value - other); // short factors are multiplied faster
    return distance * distance;
}

/// The two ends of a block's colours, and what its pixels take of them.
struct ColorFit
{
    // The order of the two carries meaning: a larger first end stands for four colours in DXT1,
    // otherwise there are three and transparency.
    std::uint16_t first = 0;
    std::uint16_t second = 0;
    std::int32_t indexes[BlockPixels] = {};
    std::int32_t error = 0; ///< sum of the squared differences
};

/// Gives each pixel the nearest colour. The order of the ends tells a reader which mixture it has before it.
ColorFit AssignColors(const Block& block, std::uint16_t end, std::uint16_t otherEnd, const Mixture& mixture)
{
    ColorFit fit;
    const bool isLargerFirst = mixture.colorCount == 4;
    fit.first = isLargerFirst ? std::max(end, otherEnd) : std::min(end, otherEnd);
    fit.second = isLargerFirst ? std::min(end, otherEnd) : std::max(end, otherEnd);
    ColorTable colors;
    MixColors(fit.first, fit.second, mixture, colors);

    // Error and index in one number: the smallest one is that of the nearest colour.
    std::int32_t nearest[BlockPixels];
    std::fill_n(nearest, BlockPixels, INT32_MAX);
    // Equal ends can't be put in descending order, so a DXT1 reader takes them for the mixture of
    // three colours, where index 3 is transparent. Offering index 0 alone avoids that.
    const int colorCount = end == otherEnd ? 1 : mixture.colorCount;
    for (int i = 0; i < colorCount; ++i)
        for (int pixel = 0; pixel < BlockPixels; ++pixel) {
            const int blue = SquaredDistance(block.channels[Block::Blue][pixel], colors[i][Block::Blue]);
            const int green = SquaredDistance(block.channels[Block::Green][pixel], colors[i][Block::Green]);
            const int red = SquaredDistance(block.channels[Block::Red][pixel], colors[i][Block::Red]);
            // The index sits in the two low bits, so a tie goes to the lower index. A distance of
            // 50 at index 2 gives 202, from which 202 & 3 = 2 and 202 >> 2 = 50 are read back
            // below. The largest value is 195075 * 4 + 3, far within 32 bits.
            nearest[pixel] = std::min(nearest[pixel], (blue + green + red) * 4 + i);
        }
    for (int pixel = 0; pixel < BlockPixels; ++pixel) {
        fit.indexes[pixel] = nearest[pixel] & 3;
        fit.error += nearest[pixel] >> 2;
    }
    return fit;
}

/// The direction in which the colours differ most, as the main axis of their covariance.
void FindMainAxis(const Block& block, const float (&mean)[Block::ColorChannels],
                  float (&axis)[Block::ColorChannels])
{
    float covariance[Block::ColorChannels][Block::ColorChannels];
    for (int i = 0; i < Block::ColorChannels; ++i)
        for (int k = i; k < Block::ColorChannels; ++k) {
            std::int32_t sum = 0;
            for (int pixel = 0; pixel < BlockPixels; ++pixel)
                sum += block.channels[i][pixel] * block.channels[k][pixel];
            // This is the covariance times the 16 pixels. The factor is left in because only the
            // direction of the axis counts.
            covariance[i][k] = covariance[k][i] = static_cast<float>(sum) - BlockPixels * mean[i] * mean[k];
        }

    // Repeated multiplication turns any vector towards the axis. The largest column is near it already.
    int largest = 0;
    for (int i = 1; i < Block::ColorChannels; ++i)
        if (covariance[i][i] > covariance[largest][largest])
            largest = i;
    std::copy_n(covariance[largest], Block::ColorChannels, axis);
    constexpr int Rounds = 4;
    for (int round = 0; round < Rounds; ++round) {
        float next[Block::ColorChannels] = {};
        float length = 0.0f;
        for (int i = 0; i < Block::ColorChannels; ++i) {
            for (int k = 0; k < Block::ColorChannels; ++k)
                next[i] += covariance[i][k] * axis[k];
            // Scales by the largest component to keep the numbers in range. The axis thus doesn't
            // have unit length, which FitToAxis allows for.
            length = std::max(length, std::abs(next[i]));
        }
        // A block of one colour has a covariance of zero. The axis then stays zero, and the
        // division by length is avoided.
        if (length == 0.0f)
            return;
        for (int i = 0; i < Block::ColorChannels; ++i)
            axis[i] = next[i] / length;
    }
}

/// Places the ends on the main axis of the colours, as far apart as the colours reach.
ColorFit FitToAxis(const Block& block, const Mixture& mixture)
{
    float mean[Block::ColorChannels];
    for (int channel = 0; channel < Block::ColorChannels; ++channel) {
        std::int32_t sum = 0;
        for (const std::int16_t value : block.channels[channel])
            sum += value;
        mean[channel] = static_cast<float>(sum) / BlockPixels;
    }
    float axis[Block::ColorChannels];
    FindMainAxis(block, mean, axis);

    float squaredLength = 0.0f;
    float center = 0.0f;
    for (int channel = 0; channel < Block::ColorChannels; ++channel) {
        squaredLength += axis[channel] * axis[channel];
        center += axis[channel] * mean[channel];
    }
    if (squaredLength == 0.0f)
        squaredLength = 1.0f; // all colours are the same
    // Positions are dot products with the axis. The centre is that of the mean, which lies between
    // the extremes, so it can serve as the start for both.
    float lowest = center;
    float highest = center;
    for (int pixel = 0; pixel < BlockPixels; ++pixel) {
        const float position = axis[Block::Blue] * block.channels[Block::Blue][pixel] +
                               axis[Block::Green] * block.channels[Block::Green][pixel] +
                               axis[Block::Red] * block.channels[Block::Red][pixel];
        lowest = std::min(lowest, position);
        highest = std::max(highest, position);
    }
    float ends[2][Block::ColorChannels];
    for (int channel = 0; channel < Block::ColorChannels; ++channel) {
        // A step of t along the axis changes the position by t times the squared length, hence the
        // division. With axis (1, 1, 0), a pixel 10 above the mean in both channels lies 20 above
        // the centre, and 20 / 2 = 10 is added to each.
        ends[0][channel] = mean[channel] + axis[channel] * (highest - center) / squaredLength;
        ends[1][channel] = mean[channel] + axis[channel] * (lowest - center) / squaredLength;
    }
    return AssignColors(block, PackColor(ends[0]), PackColor(ends[1]), mixture);
}

/// Moves the ends to where the pixels, with the indexes that they have, differ least from their colours: a
/// problem of least squares.
ColorFit RefineEnds(const Block& block, const ColorFit& fit, const Mixture& mixture)
{
    std::int32_t weights[BlockPixels];
    std::int32_t firstFirst = 0;
    std::int32_t firstSecond = 0;
    std::int32_t secondSecond = 0;
    for (int pixel = 0; pixel < BlockPixels; ++pixel) {
        // A pixel is modelled as (first * end 0 + second * end 1) / whole. The three sums of
        // products are the matrix of the normal equations for the two ends.
        const int first = weights[pixel] = mixture.weights[fit.indexes[pixel]];
        const int second = mixture.whole - first;
        firstFirst += first * first;
        firstSecond += first * second;
        secondSecond += second * second;
    }
    const int determinant = firstFirst * secondSecond - firstSecond * firstSecond;
    if (determinant == 0)
        return fit; // all pixels have the same index

    float ends[2][Block::ColorChannels];
    // Solves the two equations by Cramer's rule; whole comes in because the weights are not
    // divided by it. If 8 pixels of 200 have index 0 and 8 of 100 have index 1, the sums are 72, 0
    // and 72, firstSum is 4800, and end 0 becomes 72 * 4800 * 3 / 5184 = 200.
    const float scale = static_cast<float>(mixture.whole) / static_cast<float>(determinant);
    for (int channel = 0; channel < Block::ColorChannels; ++channel) {
        std::int32_t firstSum = 0;
        std::int32_t wholeSum = 0;
        for (int pixel = 0; pixel < BlockPixels; ++pixel) {
            firstSum += weights[pixel] * block.channels[channel][pixel];
            wholeSum += mixture.whole * block.channels[channel][pixel];
        }
        const std::int32_t secondSum = wholeSum - firstSum;
        ends[0][channel] = static_cast<float>(secondSecond * firstSum - firstSecond * secondSum) * scale;
        ends[1][channel] = static_cast<float>(firstFirst * secondSum - firstSecond * firstSum) * scale;
    }
    const ColorFit refined = AssignColors(block, PackColor(ends[0]), PackColor(ends[1]), mixture);
    // The solution is best before it is rounded to 16 bits and the pixels choose anew; after that
    // it can be worse, so the better fit wins.
    return refined.error < fit.error ? refined : fit;
}

// Writes 8 bytes: the two ends, then 2 bits per pixel with pixel 0 lowest. The numbers are copied
// as they lie in memory, which gives the DXT layout on a little-endian machine.
void WriteColors(const ColorFit& fit, std::uint8_t* to)
{
    std::uint32_t indexes = 0;
    for (int pixel = 0; pixel < BlockPixels; ++pixel)
        indexes |= static_cast<std::uint32_t>(fit.indexes[pixel]) << 2 * pixel;
    std::memcpy(to, &fit.first, 2);
    std::memcpy(to + 2, &fit.second, 2);
    std::memcpy(to + 4, &indexes, 4);
}

void CompressColors(const Block& block, const Mixture& mixture, std::uint8_t* to)
{
    WriteColors(RefineEnds(block, FitToAxis(block, mixture), mixture), to);
}

/// Blocks without alpha of their own: their pixels are opaque or not there at all.
void CompressMaskedColors(const Block& block, std::uint8_t* to)
{
    constexpr int Opaque = 128;
    const std::int16_t* const alpha = block.channels[Block::Alpha];
    // Equals BlockPixels when no pixel is opaque.
    const auto firstOpaque =
        std::find_if(alpha, alpha + BlockPixels, [](int value) { return value >= Opaque; }) - alpha;
    // Without transparent pixels the finer mixture of four colours can be used.
    if (std::all_of(alpha, alpha + BlockPixels, [](int value) { return value >= Opaque; })) {
        CompressColors(block, FourColors, to);
        return;
    }
    // If nothing is opaque, this stays as it is: both ends 0, which is not descending, so the
    // index 3 set below reads as transparent.
    ColorFit fit;
    if (firstOpaque < BlockPixels) {
        // What is transparent takes no part in the choice of colours.
        Block opaque = block;
        // The gaps take the colour of the first opaque pixel, so they bring no colour of their own
        // into the block.
        for (int channel = 0; channel < Block::ColorChannels; ++channel)
            for (int pixel = 0; pixel < BlockPixels; ++pixel)
                if (alpha[pixel] < Opaque)
                    opaque.channels[channel][pixel] = block.channels[channel][firstOpaque];
        fit = RefineEnds(opaque, FitToAxis(opaque, ThreeColors), ThreeColors);
    }
    // Has to follow the fit, which gives these pixels an ordinary index. AssignColors put the ends
    // in ascending order, so index 3 means transparent to the reader.
    for (int pixel = 0; pixel < BlockPixels; ++pixel)
        if (alpha[pixel] < Opaque)
            fit.indexes[pixel] = TransparentIndex;
    WriteColors(fit, to);
}

/// Alpha of DXT2 and DXT3: 4 bits for each pixel.
void CompressPlainAlpha(const std::int16_t (&alpha)[BlockPixels], std::uint8_t* to)
{
    for (int i = 0; i < BlockPixels; i += 2) {
        // Rounds to the nearest of 16 levels: 128 gives (1920 + 127) / 255 = 8, which is read back
        // as 8 * 17 = 136. The pixel with the even number goes into the low half of the byte.
        const int low = (alpha[i] * 15 + 127) / 255;
        const int high = (alpha[i + 1] * 15 + 127) / 255;
        to[i / 2] = static_cast<std::uint8_t>(low | high << 4);
    }
}

/// The alpha values between two ends. When the first end isn't the larger one, there are two fewer between
/// them and the last two are 0 and 255.
void MixAlpha(int first, int second, std::int16_t (&values)[8])
{
    const int steps = first > second ? 7 : 5;
    values[0] = static_cast<std::int16_t>(first);
    values[1] = static_cast<std::int16_t>(second);
    // Fills the entries from 2 up to steps, with steps / 2 added to round to the nearest. For ends
    // 50 and 100 there are 5 steps, and entry 2 is (4 * 50 + 100 + 2) / 5 = 60.
    for (int i = 1; i < steps; ++i)
        values[i + 1] = static_cast<std::int16_t>(((steps - i) * first + i * second + steps / 2) / steps);
    if (steps == 5) {
        values[6] = 0;
        values[7] = 255;
    }
}

struct AlphaFit
{
    int first = 0;
    int second = 0;
    std::int32_t indexes[BlockPixels] = {};
    std::int32_t error = 0;
};

// Unlike AssignColors, this keeps the ends in the order given, because the caller chooses the
// mixture by it. Error and index share a number in the same way, here with 3 bits for the index.
AlphaFit AssignAlpha(const std::int16_t (&alpha)[BlockPixels], int first, int second)
{
    AlphaFit fit;
    fit.first = first;
    fit.second = second;
    std::int16_t values[8];
    MixAlpha(first, second, values);
    std::int32_t nearest[BlockPixels];
    std::fill_n(nearest, BlockPixels, INT32_MAX);
    for (int i = 0; i < 8; ++i)
        for (int pixel = 0; pixel < BlockPixels; ++pixel)
            nearest[pixel] = std::min(nearest[pixel], SquaredDistance(alpha[pixel], values[i]) * 8 + i);
    for (int pixel = 0; pixel < BlockPixels; ++pixel) {
        fit.indexes[pixel] = nearest[pixel] & 7;
        fit.error += nearest[pixel] >> 3;
    }
    return fit;
}

/// Alpha of DXT4 and DXT5: two ends and 3 bits for each pixel.
void CompressMixedAlpha(const std::int16_t (&alpha)[BlockPixels], std::uint8_t* to)
{
    // 0 and 255 need no end of their own when the ends are in ascending order.
    int lowest = 255;
    int highest = 0;
    int lowestInside = 255;
    int highestInside = 0;
    for (const int value : alpha) {
        lowest = std::min(lowest, value);
        highest = std::max(highest, value);
        if (value != 0 && value != 255) {
            lowestInside = std::min(lowestInside, value);
            highestInside = std::max(highestInside, value);
        }
    }
    // The larger end first gives eight values spread over the whole range. If all pixels are
    // equal, the first end matches them exactly and the error is 0.
    AlphaFit fit = AssignAlpha(alpha, highest, lowest);
    if (fit.error > 0 && (lowest == 0 || highest == 255)) {
        // Spends the ends on the values in between and leaves 0 and 255 to the fixed entries. For
        // alphas 0, 100, 110 and 255, the first try offers 109 as the nearest to both middle
        // values, with an error of 82; the ends 100 and 110 bring it to 0.
        const AlphaFit inside = AssignAlpha(alpha, std::min(lowestInside, highestInside), highestInside);
        if (inside.error < fit.error)
            fit = inside;
    }
    // The ends fill the low 16 bits and the indexes the other 48, so pixel 15 starts at bit 61.
    std::uint64_t packed = static_cast<std::uint64_t>(fit.first | fit.second << 8);
    for (int pixel = 0; pixel < BlockPixels; ++pixel)
        packed |= static_cast<std::uint64_t>(fit.indexes[pixel]) << (16 + 3 * pixel);
    std::memcpy(to, &packed, sizeof(packed));
}

/// A block of a picture, with its last pixels repeated where it ends inside.
void ReadBlock(const JxImageDesc& argb, int left, int top, Block& block)
{
    for (int pixel = 0; pixel < BlockPixels; ++pixel) {
        // In a picture 6 wide, the block at left 4 reads the columns 4, 5, 5, 5. The 64-bit type
        // keeps the offset below from overflowing in a big picture.
        const std::int64_t x = std::min(left + pixel % BlockWidth, argb.width - 1);
        const std::int64_t y = std::min(top + pixel / BlockWidth, argb.height - 1);
        const std::uint8_t* const from = argb.image + y * argb.bytesPerLine + x * 4;
        for (int channel = 0; channel < 4; ++channel)
            block.channels[channel][pixel] = from[channel];
    }
}

using PixelBlock = std::uint8_t[BlockPixels][4];

void DecompressColors(const std::uint8_t* from, bool isMasked, PixelBlock& pixels)
{
    std::uint16_t ends[2];
    std::uint32_t indexes;
    std::memcpy(ends, from, 4);
    std::memcpy(&indexes, from + 4, 4);
    // Only DXT1 gives a meaning to the order of the ends; the other formats have four colours
    // whatever it is.
    const bool hasTransparent = isMasked && ends[0] <= ends[1];
    // The zeros are needed for index 3 of ThreeColors, which MixColors doesn't fill: transparent
    // pixels come out black.
    ColorTable colors = {};
    MixColors(ends[0], ends[1], hasTransparent ? ThreeColors : FourColors, colors);
    for (int pixel = 0; pixel < BlockPixels; ++pixel, indexes >>= 2) {
        const std::uint32_t index = indexes & 3;
        for (int channel = 0; channel < Block::ColorChannels; ++channel)
            pixels[pixel][channel] = static_cast<std::uint8_t>(colors[index][channel]);
        // For the formats with their own alpha this 255 is provisional and gets overwritten by the
        // alpha decoders.
        pixels[pixel][Block::Alpha] = hasTransparent && index == TransparentIndex ? 0 : 255;
    }
}

void DecompressPlainAlpha(const std::uint8_t* from, PixelBlock& pixels)
{
    for (int pixel = 0; pixel < BlockPixels; ++pixel)
        pixels[pixel][Block::Alpha] =
            static_cast<std::uint8_t>((from[pixel / 2] >> 4 * (pixel % 2) & 15) * 17);
}

void DecompressMixedAlpha(const std::uint8_t* from, PixelBlock& pixels)
{
    std::int16_t values[8];
    MixAlpha(from[0], from[1], values);
    std::uint64_t packed;
    std::memcpy(&packed, from, sizeof(packed));
    // The same layout as in CompressMixedAlpha: 3 bits per pixel above the 16 bits of the ends.
    for (int pixel = 0; pixel < BlockPixels; ++pixel)
        pixels[pixel][Block::Alpha] = static_cast<std::uint8_t>(values[packed >> (16 + 3 * pixel) & 7]);
}

// DXT1 has 8 bytes of colours; the other formats put 8 bytes of alpha before them.
int BlockSize(JxPixelFormat format)
{
    return format == JxPixelFormats::Dxt1 ? 8 : 16;
}

bool HasPlainAlpha(JxPixelFormat format)
{
    return format == JxPixelFormats::Dxt2 || format == JxPixelFormats::Dxt3;
}

} // namespace

bool IsBlockCompressed(JxPixelFormat format)
{
    // Counts on the values of the DXT formats lying side by side from Dxt1 to Dxt5.
    return format >= JxPixelFormats::Dxt1 && format <= JxPixelFormats::Dxt5;
}

std::int64_t CompressedSize(JxPixelFormat format, std::int64_t width, std::int64_t height)
{
    // Blocks begun at the edges count in full: 5 by 5 pixels in DXT1 take 2 * 2 * 8 = 32 bytes.
    return (width + BlockWidth - 1) / BlockWidth * ((height + BlockWidth - 1) / BlockWidth) *
           BlockSize(format);
}

// The output needs room for CompressedSize bytes. The pointer moves on in the loop header, so the
// early continue for DXT1 advances it too.
void CompressPicture(const JxImageDesc& argb, JxPixelFormat format, std::uint8_t* blocks)
{
    Block block;
    for (int top = 0; top < argb.height; top += BlockWidth)
        for (int left = 0; left < argb.width; left += BlockWidth, blocks += BlockSize(format)) {
            ReadBlock(argb, left, top, block);
            if (format == JxPixelFormats::Dxt1) {
                CompressMaskedColors(block, blocks);
                continue;
            }
            if (HasPlainAlpha(format))
                CompressPlainAlpha(block.channels[Block::Alpha], blocks);
            else
                CompressMixedAlpha(block.channels[Block::Alpha], blocks);
            CompressColors(block, FourColors, blocks + 8);
        }
}

void DecompressPicture(const std::uint8_t* blocks, JxPixelFormat format, const JxImageDesc& argb)
{
    PixelBlock pixels;
    for (int top = 0; top < argb.height; top += BlockWidth)
        for (int left = 0; left < argb.width; left += BlockWidth, blocks += BlockSize(format)) {
            const bool isMasked = format == JxPixelFormats::Dxt1;
            // Colours come first because they set every pixel's alpha to 255; the alpha decoders
            // then replace it.
            DecompressColors(isMasked ? blocks : blocks + 8, isMasked, pixels);
            if (HasPlainAlpha(format))
                DecompressPlainAlpha(blocks, pixels);
            else if (!isMasked)
                DecompressMixedAlpha(blocks, pixels);

            // Cuts off the pixels that lie beyond the picture's edge, the ones ReadBlock made up
            // by repetition, so nothing is written past a line or below the last one.
            const int width = std::min(BlockWidth, argb.width - left);
            const int height = std::min(BlockWidth, argb.height - top);
            for (int y = 0; y < height; ++y)
                std::memcpy(argb.image + std::int64_t{top + y} * argb.bytesPerLine + std::int64_t{left} * 4,
                            pixels[y * BlockWidth], static_cast<std::size_t>(width) * 4);
        }
}

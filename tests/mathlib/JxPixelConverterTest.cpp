/*
 * Tests conversion, flipping, resizing, alpha writing and palette building on small pictures made
 * in memory. The Picture helper owns the bytes and exposes a JxImageDesc that points to them; the
 * tests alter that description or copy it to build special cases. Expected pixels are worked out
 * separately from the channel masks or written down as numbers. Where colors are approximated, as
 * in palettes and some reductions, the tests bound the error instead.
 */
#include "mathlib/pictures/JxPixelConverter.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <memory>
#include <random>
#include <vector>

namespace {

/// A picture with memory of its own: exactly its lines, so that the sanitizer sees every byte beyond them.
class Picture
{
public:
    Picture(JxPixelFormat format, int width, int height)
    {
        // The format sets bitsPerPixel, which SetSize needs for the line length, so this has to
        // come first.
        JxImageDescForPixelFormat(format, desc);
        SetSize(width, height);
    }

    // Makes a picture of palette indices. The palette starts zeroed, and each mask is 0xff until a
    // test sets its own.
    Picture(int paletteBits, int entrySize, int entryCount, int width, int height)
        : palette(new std::uint8_t[entrySize * entryCount]())
    {
        desc.bitsPerPixel = paletteBits;
        desc.redMask = desc.greenMask = desc.blueMask = desc.alphaMask = 0xff;
        desc.bytesPerPaletteEntry = static_cast<std::uint16_t>(entrySize);
        desc.paletteEntryCount = static_cast<std::uint16_t>(entryCount);
        desc.palette = palette.get();
        SetSize(width, height);
    }

    // Reads whole bytes only: a pixel of 24 bits leaves the top byte 0, one of 8 bits gives the
    // palette index, and one of fewer bits copies nothing. The first byte in memory ends up
    // lowest, as on a little-endian machine.
    std::uint32_t Pixel(int x, int y) const
    {
        std::uint32_t pixel = 0;
        std::memcpy(&pixel, At(x, y), desc.bitsPerPixel / 8);
        return pixel;
    }

    void SetPixel(int x, int y, std::uint32_t pixel) { std::memcpy(At(x, y), &pixel, desc.bitsPerPixel / 8); }

    void Fill(std::uint32_t pixel)
    {
        for (int y = 0; y < desc.height; ++y)
            for (int x = 0; x < desc.width; ++x)
                SetPixel(x, y, pixel);
    }

    void FillRandomly()
    {
        // The generator keeps its default seed, so each run sees the same bytes.
        std::mt19937 random;
        std::generate_n(desc.image, desc.bytesPerLine * desc.height,
                        [&] { return static_cast<std::uint8_t>(random()); });
    }

    // Holds bare pointers into the two arrays below, so a copy of it is good only as long as its
    // Picture lives.
    JxImageDesc desc;

private:
    std::uint8_t* At(int x, int y) const
    {
        return desc.image + y * desc.bytesPerLine + x * (desc.bitsPerPixel / 8);
    }

    void SetSize(int width, int height)
    {
        desc.width = width;
        desc.height = height;
        // Rounds up to whole bytes without further padding: 37 pixels of 24 bits make 888 bits, so
        // 111 bytes.
        desc.bytesPerLine = static_cast<std::int32_t>((width * desc.bitsPerPixel + 7) / 8);
        // The zeroed memory matters to tests that set single bits with OR or expect untouched
        // pixels to be 0.
        pixels.reset(new std::uint8_t[desc.bytesPerLine * height]());
        desc.image = pixels.get();
    }

    std::unique_ptr<std::uint8_t[]> pixels;
    std::unique_ptr<std::uint8_t[]> palette;
};

/// A channel's value in as many bits as the other layout gives it.
std::uint32_t ExpectedChannel(std::uint32_t pixel, std::uint32_t from, std::uint32_t to)
{
    // The mask must not be 0, or the shift would be by 32 bits, which is undefined for this type.
    const std::uint32_t value = (pixel & from) >> std::countr_zero(from);
    // Gained bits are filled with zeros, not with copies of the high bits: 31 in five bits becomes
    // 31 << 3 = 248 in eight. The other way, 255 becomes 255 >> 3 = 31.
    const int gained = std::popcount(to) - std::popcount(from);
    return gained > 0 ? value << gained : value >> -gained;
}

// Compares each channel by its masks, so the two layouts may order them differently. The ASSERT
// macros only leave this function; the caller has to check for a fatal failure to stop as well.
void ExpectSamePixel(const JxImageDesc& from, std::uint32_t source, const JxImageDesc& to,
                     std::uint32_t result)
{
    const std::pair<std::uint32_t, std::uint32_t> colors[] = {
        {from.redMask, to.redMask}, {from.greenMask, to.greenMask}, {from.blueMask, to.blueMask}};
    for (const auto& [fromMask, toMask] : colors)
        ASSERT_EQ((result & toMask) >> std::countr_zero(toMask), ExpectedChannel(source, fromMask, toMask));
    if (to.alphaMask == 0)
        return;
    const std::uint32_t alpha = (result & to.alphaMask) >> std::countr_zero(to.alphaMask);
    const std::uint32_t opaque = to.alphaMask >> std::countr_zero(to.alphaMask);
    // A source without alpha becomes opaque from 24 bits upwards, but gets alpha 0 below that.
    if (from.alphaMask != 0)
        ASSERT_EQ(alpha, ExpectedChannel(source, from.alphaMask, to.alphaMask));
    else
        ASSERT_EQ(alpha, from.bitsPerPixel >= 24 ? opaque : 0);
}

// Takes red from bits 16 to 23 of the pixel but from the first byte of the palette entry, then
// green and blue.
int LargestDifference(std::uint32_t rgb, const std::uint8_t* entry)
{
    return std::max({std::abs(static_cast<int>(rgb >> 16 & 0xff) - entry[0]),
                     std::abs(static_cast<int>(rgb >> 8 & 0xff) - entry[1]),
                     std::abs(static_cast<int>(rgb & 0xff) - entry[2])});
}

} // namespace

TEST(JxPixelConverter, KeepsTheHighestBitsBetweenAllPlainFormats)
{
    for (JxPixelFormat from = 1; from <= JxPixelFormats::LastPlain; ++from)
        for (JxPixelFormat to = 1; to <= JxPixelFormats::LastPlain; ++to) {
            SCOPED_TRACE(testing::Message() << "format " << from << " to " << to);
            Picture source(from, 37, 3);
            Picture result(to, 37, 3);
            source.FillRandomly();
            ASSERT_TRUE(JxConvertImage(source.desc, result.desc));
            for (int y = 0; y < 3; ++y)
                for (int x = 0; x < 37; ++x)
                    ASSERT_NO_FATAL_FAILURE(
                        ExpectSamePixel(source.desc, source.Pixel(x, y), result.desc, result.Pixel(x, y)));
        }
}

TEST(JxPixelConverter, TakesFifteenBitsForTwoBytes)
{
    Picture source(JxPixelFormats::Rgb555, 1, 1);
    source.SetPixel(0, 0, 0x7fff);
    // Changed only after SetPixel, which would copy 15 / 8 = 1 byte instead of two.
    source.desc.bitsPerPixel = 15;
    Picture result(JxPixelFormats::Argb8888, 1, 1);
    ASSERT_TRUE(JxConvertImage(source.desc, result.desc));
    // Each channel is 31 and becomes 31 << 3 = 0xf8. Alpha stays 0 because the source has fewer
    // than 24 bits.
    EXPECT_EQ(result.Pixel(0, 0), 0x00f8f8f8u);
}

TEST(JxPixelConverter, RefusesWhatItCannotConvert)
{
    const Picture argb(JxPixelFormats::Argb8888, 4, 4);
    const Picture rgb(JxPixelFormats::Rgb888, 4, 4);
    const Picture otherSize(JxPixelFormats::Argb8888, 2, 2);
    const Picture palette(8, 4, 256, 4, 4);
    const Picture smallPalette(8, 4, 16, 4, 4);
    // Changes a copy of the description, so argb itself stays valid for the other cases.
    const auto argbWith = [&](auto change) {
        JxImageDesc desc = argb.desc;
        change(desc);
        return desc;
    };
    // Each row is meant to break one condition. A line of four pixels with four bytes each needs
    // 16 bytes, so 15 is just too short.
    const struct
    {
        const char* what;
        JxImageDesc from;
        JxImageDesc to;
    } cases[] = {
        {"another size from 24 bits", rgb.desc, otherSize.desc},
        {"a palette of 16", argb.desc, smallPalette.desc},
        {"one palette from another", palette.desc, palette.desc},
        {"a compressed source", argbWith([](auto& desc) { JxImageDescForPixelFormat(19, desc); }), argb.desc},
        {"64 bits", argbWith([](auto& desc) { JxImageDescForPixelFormat(30, desc); }), argb.desc},
        {"4 bits without a palette", argbWith([](auto& desc) { desc.bitsPerPixel = 4; }), argb.desc},
        {"no masks", argbWith([](auto& desc) { JxImageDescForPixelFormat(38, desc); }), argb.desc},
        {"no pixels", argbWith([](auto& desc) { desc.image = nullptr; }), argb.desc},
        {"no width", argbWith([](auto& desc) { desc.width = 0; }), argb.desc},
        {"no height", argb.desc, argbWith([](auto& desc) { desc.height = 0; })},
        {"lines too short", argb.desc, argbWith([](auto& desc) { desc.bytesPerLine = 15; })},
    };
    for (const auto& [what, from, to] : cases) {
        EXPECT_FALSE(JxConvertImage(from, to)) << what;
        // The flipping variant has to refuse the same input.
        EXPECT_FALSE(JxConvertImageFlipped(from, to)) << what;
    }
}

TEST(JxPixelConverter, FlipsLinesInPicturesOfAnySize)
{
    Picture source(JxPixelFormats::Argb8888, 2, 3);
    for (int y = 0; y < 3; ++y)
        for (int x = 0; x < 2; ++x)
            source.SetPixel(x, y, 0x01010101u * (y + 1));
    for (const int width : {1, 2, 4}) {
        Picture result(JxPixelFormats::Rgb888, width, 3);
        ASSERT_TRUE(JxConvertImageFlipped(source.desc, result.desc));
        for (int y = 0; y < 3; ++y)
            EXPECT_EQ(result.Pixel(width - 1, y), 0x010101u * (3 - y));
    }
}

TEST(JxPixelConverter, ExpandsPalettesOfAllDepths)
{
    for (const int entrySize : {3, 4})
        for (const int bits : {1, 2, 3, 4, 5, 8}) {
            SCOPED_TRACE(testing::Message() << bits << " bits, entries of " << entrySize);
            const int entryCount = (1 << bits) - 1; // the last index has no entry
            // Pixel x holds index x, so the width of entryCount + 1 uses each possible index once.
            Picture source(bits, entrySize, entryCount, entryCount + 1, 1);
            source.desc.redMask = 0xff0000;
            source.desc.greenMask = 0xff00;
            source.desc.alphaMask = entrySize == 4 ? 0xff000000 : 0;
            // Entries of three bytes take the low three bytes of the color and lose the 0x01 on
            // top; their pixels are expected to be opaque.
            for (int i = 0; i < entryCount; ++i) {
                const std::uint32_t color = 0x01020304 + i;
                std::memcpy(source.desc.palette + i * entrySize, &color, entrySize);
            }
            // Writes the indices bit by bit, highest bit first. With 3 bits, place 5 is the last
            // bit of pixel 1: 1 >> 0 & 1 = 1, set as 1 << 2 in byte 0. Pixel 2 takes places 6 to 8
            // and so crosses into the next byte.
            for (int place = 0; place < (entryCount + 1) * bits; ++place) {
                const int value = place / bits >> (bits - 1 - place % bits) & 1;
                source.desc.image[place / 8] |= static_cast<std::uint8_t>(value << (7 - place % 8));
            }

            Picture result(JxPixelFormats::Argb8888, entryCount + 1, 1);
            ASSERT_TRUE(JxConvertImage(source.desc, result.desc));
            for (int x = 0; x < entryCount; ++x)
                EXPECT_EQ(result.Pixel(x, 0), (entrySize == 4 ? 0x01020304u : 0xff020304u) + x);
            // An index beyond the palette gives a pixel of 0, even where entries without alpha
            // come out opaque.
            EXPECT_EQ(result.Pixel(entryCount, 0), 0u);
        }
}

TEST(JxPixelConverter, ResizingKeepsFlatPictures)
{
    // Four different channel values, so that mixed up channels would show.
    const std::uint32_t color = 0xff804020;
    for (int from = 1; from <= 40; ++from)
        for (int to = 1; to <= 40; ++to) {
            Picture source(JxPixelFormats::Argb8888, from, from);
            Picture result(JxPixelFormats::Argb8888, to, to);
            source.Fill(color);
            ASSERT_TRUE(JxResizeImage(source.desc, result.desc));
            // Enlarging and exact halving must keep the color to the bit. Other reductions weigh
            // pixels with rounded factors and may lose up to 2.
            const int tolerance = to >= from || to * 2 == from ? 0 : 2;
            for (int y = 0; y < to; ++y)
                for (int x = 0; x < to; ++x)
                    for (int shift = 0; shift < 32; shift += 8)
                        ASSERT_NEAR(static_cast<int>(result.Pixel(x, y) >> shift & 0xff),
                                    static_cast<int>(color >> shift & 0xff), tolerance)
                            << from << " to " << to;
        }
}

TEST(JxPixelConverter, ResamplesAcrossAndDownAlike)
{
    // Enlarged pixel i sits at i * 2 / 4 in the source: 0, 0.5, 1 and 1.5, the last held at the
    // edge. Halving averages pairs: (100 + 200) / 2 = 150. From 3 to 2, the exact (90 + 60 / 2) *
    // 2 / 3 = 80 comes out as 79.
    const struct
    {
        std::vector<std::uint32_t> from;
        std::vector<std::uint32_t> to;
    } cases[] = {
        {{100, 200}, {100, 150, 200, 200}},
        {{100, 200, 50, 150}, {150, 100}},
        {{90, 60, 30}, {79, 39}}, // the factor 2/3 is cut off
    };
    for (const auto& [from, to] : cases)
        for (const bool across : {true, false}) {
            const int oldLength = static_cast<int>(from.size());
            const int newLength = static_cast<int>(to.size());
            // Lays the same values out once as a row and once as a column; both must give the same
            // numbers.
            Picture source(JxPixelFormats::Argb8888, across ? oldLength : 1, across ? 1 : oldLength);
            Picture result(JxPixelFormats::Argb8888, across ? newLength : 1, across ? 1 : newLength);
            for (int i = 0; i < oldLength; ++i)
                source.SetPixel(across ? i : 0, across ? 0 : i, from[i]);
            ASSERT_TRUE(JxConvertImage(source.desc, result.desc));
            for (int i = 0; i < newLength; ++i)
                EXPECT_EQ(result.Pixel(across ? i : 0, across ? 0 : i), to[i]) << "pixel " << i;
        }
}

TEST(JxPixelConverter, AlphaTakesTheLowestBitsOfTheValue)
{
    // Unlike color conversion, this keeps the low bits: 0x5b is binary 01011011, so four bits hold
    // 0xb, two hold 3 and one holds 1. A format without alpha stays untouched.
    const struct
    {
        JxPixelFormat format;
        std::uint32_t expected;
    } cases[] = {
        {JxPixelFormats::Argb8888, 0x5b000000}, {JxPixelFormats::Rgba8888, 0x0000005b},
        {JxPixelFormats::Argb4444, 0xb000},     {JxPixelFormats::Argb1555, 0x8000},
        {JxPixelFormats::Argb2222, 0xc0},       {JxPixelFormats::Rgb888, 0},
    };
    // One byte per pixel, line by line: entry i belongs to column i % 3 of line i / 3.
    const std::uint8_t values[] = {0x5b, 0, 0x5b, 0, 0, 0x5b};
    for (const auto& [format, expected] : cases) {
        SCOPED_TRACE(format);
        Picture filled(format, 3, 2);
        JxFillImageAlpha(filled.desc, 0x5b);
        Picture copied(format, 3, 2);
        JxCopyAlphaIntoImage(copied.desc, values);
        for (int i = 0; i < 6; ++i) {
            EXPECT_EQ(filled.Pixel(i % 3, i / 3), expected);
            EXPECT_EQ(copied.Pixel(i % 3, i / 3), values[i] != 0 ? expected : 0);
        }
    }
}

TEST(JxPixelConverter, PalettesHoldTheStrongColorsOfSmallPictures)
{
    constexpr std::uint32_t Colors[] = {0xffff0000, 0xff00ff00, 0xff0000ff, 0xffffffff};
    for (const int pixelCount : {1, 4, 9, 300, 2000})
        for (const JxPixelFormat format : {JxPixelFormats::Argb8888, JxPixelFormats::Rgb888})
            for (const int entrySize : {3, 4}) {
                SCOPED_TRACE(testing::Message() << pixelCount << " pixels of format " << format);
                Picture source(format, pixelCount, 1);
                for (int x = 0; x < pixelCount; ++x)
                    source.SetPixel(x, 0, Colors[x * 4 / pixelCount]);
                Picture result(8, entrySize, 256, pixelCount, 1);
                ASSERT_TRUE(JxConvertImage(source.desc, result.desc));
                // The pixel is an index, so the color is looked up in the palette that the
                // conversion wrote, and each channel may be off by 8.
                for (int x = 0; x < pixelCount; ++x)
                    ASSERT_LE(LargestDifference(source.Pixel(x, 0),
                                                result.desc.palette + result.Pixel(x, 0) * entrySize),
                              8)
                        << "pixel " << x;
            }
}

TEST(JxPixelConverter, PalettesFollowSmoothPictures)
{
    Picture source(JxPixelFormats::Abgr8888, 256, 256);
    for (int y = 0; y < 256; ++y)
        for (int x = 0; x < 256; ++x)
            source.SetPixel(x, y, 0xff000000 | (x + y) / 2 << 16 | y << 8 | x);
    Picture result(8, 4, 256, 256, 256);
    ASSERT_TRUE(JxConvertImage(source.desc, result.desc));

    double sum = 0;
    for (int y = 0; y < 256; ++y)
        for (int x = 0; x < 256; ++x) {
            const std::uint8_t* const entry = result.desc.palette + result.Pixel(x, y) * 4;
            sum += std::abs(x - entry[0]) + std::abs(y - entry[1]) + std::abs((x + y) / 2 - entry[2]);
        }
    // The limit is the mean error of one channel; single pixels may be further off.
    EXPECT_LT(sum / (256 * 256 * 3), 6);
}

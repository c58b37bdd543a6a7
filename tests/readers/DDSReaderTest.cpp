/*
 * Tests the DDS reader in both directions: blocks written by hand must unpack to known pixels, and
 * pictures that the reader saves must have the right header and come back close to the original.
 * BlockFile wraps one 4 x 4 block in a header, while SaveAs saves a TestPicture in a chosen
 * format. WordAt then looks at single header words, and SignalToNoise measures how far a loaded
 * picture is from its source. A loaded picture belongs to its reader, so each test keeps the
 * reader alive while it looks at pixels.
 */
#include "readers/dds/DDSReader.h"

#include "tests/readers/Pictures.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>

namespace {

/// A file of one block.
std::string BlockFile(const std::string& name, const std::vector<std::uint8_t>& block)
{
    std::string file = "DDS ";
    const auto add = [&file](std::uint32_t word) { file.append(reinterpret_cast<const char*>(&word), 4); };
    for (const std::uint32_t word : {124u, 0x81007u, 4u, 4u, static_cast<std::uint32_t>(block.size())})
        add(word);
    // Thirteen unused words bring the file from 24 to 76 bytes, where the pixel format starts;
    // after its size and flags the name lands at offset 84.
    file.append(13 * 4, '\0');
    add(32);
    add(4);
    file += name;
    // The four letters and the header of 124 bytes end here, and the block must start at 128.
    file.append(128 - file.size(), '\0');
    file.append(block.begin(), block.end());
    return file;
}

std::string SaveAs(std::int32_t format, TestPicture& picture)
{
    // These changes stay in the picture, so the next call with it only has to replace the format.
    picture.settings.size = QXDdsSettings::Size;
    picture.settings.SetOption(QXDdsSettings::Format, format);
    return Save(*MakeReader("dds"), picture.settings);
}

std::uint32_t WordAt(const std::string& file, int offset)
{
    std::uint32_t word = 0;
    std::memcpy(&word, file.data() + offset, 4);
    return word;
}

/// Of all channels, in decibels.
double SignalToNoise(TestPicture& picture, const QXBitmapSettings& loaded)
{
    // Sums the squared differences of the four channels. A mean square of 10 gives 10 *
    // log10(65025 / 10), about 38.1 decibels; equal pictures give infinity, which passes any lower
    // limit.
    double error = 0.0;
    for (int y = 0; y < loaded.desc.height; ++y)
        for (int x = 0; x < loaded.desc.width; ++x)
            for (int shift = 0; shift < 32; shift += 8) {
                const int wanted = picture(x, y) >> shift & 255;
                const int found = PixelAt(loaded, x, y) >> shift & 255;
                error += (wanted - found) * (wanted - found);
            }
    return 10.0 * std::log10(255.0 * 255.0 * 4.0 * static_cast<double>(picture.pixels.size()) / error);
}

} // namespace

TEST(DDSReader, UnpacksBlocks)
{
    // Red and blue ends; the first line has all four indexes in order, the others the first.
    const std::vector<std::uint8_t> redFirst = {0x00, 0xf8, 0x1f, 0x00, 0xe4, 0, 0, 0};
    // Blue is 0x001f and red 0xf800. With the smaller end first, DXT1 has only three colours:
    // index 2 is the even mix 0x800080 and index 3 is transparent black.
    const std::vector<std::uint8_t> blueFirst = {0x1f, 0x00, 0x00, 0xf8, 0xe4, 0, 0, 0};
    // DXT3 and DXT5 put eight bytes of alpha in front of the colours.
    const auto with = [&redFirst](std::vector<std::uint8_t> alpha) {
        alpha.insert(alpha.end(), redFirst.begin(), redFirst.end());
        return alpha;
    };
    struct Case
    {
        const char* name;
        std::vector<std::uint8_t> block;
        std::uint32_t firstLine[4];
    };
    // With red first, index 2 is two thirds red and one third blue, 0xaa0055. DXT3 alpha has four
    // bits per pixel, low half first: 0x10, 0xf8 gives 0, 1, 8, 15, each times 17. In DXT5 index 2
    // is 6/7 of 255, or 0xdb, when the larger end comes first; otherwise it is 1/5 of 100, or
    // 0x14, and index 7 is 255.
    const Case cases[] = {
        {"DXT1", redFirst, {0xffff0000, 0xff0000ff, 0xffaa0055, 0xff5500aa}},
        {"DXT1", blueFirst, {0xff0000ff, 0xffff0000, 0xff800080, 0x00000000}},
        {"DXT3", with({0x10, 0xf8, 0, 0, 0, 0, 0, 0}), {0x00ff0000, 0x110000ff, 0x88aa0055, 0xff5500aa}},
        // Indexes 0, 1, 2 and 7 of eight values, then of six values between 0 and 255.
        {"DXT5",
         with({0xff, 0x00, 0x88, 0x0e, 0, 0, 0, 0}),
         {0xffff0000, 0x000000ff, 0xdbaa0055, 0x245500aa}},
        {"DXT5",
         with({0x00, 0x64, 0x88, 0x0e, 0, 0, 0, 0}),
         {0x00ff0000, 0x640000ff, 0x14aa0055, 0xff5500aa}},
    };
    for (const Case& test : cases) {
        const ReaderPtr reader = MakeReader("dds");
        const QXBitmapSettings* loaded = Load(*reader, BlockFile(test.name, test.block));
        ASSERT_NE(loaded, nullptr);
        for (int x = 0; x < 4; ++x)
            EXPECT_EQ(PixelAt(*loaded, x, 0), test.firstLine[x]) << test.name << ", pixel " << x;
    }
}

TEST(DDSReader, CompressionKeepsPicturesClose)
{
    // Red and blue run against each other, and the last blocks are cut off on both sides.
    TestPicture picture(70, 66);
    // No channel leaves its byte: at x = 69 red is 43 and blue 227, and at y = 65 green is 195.
    for (int y = 0; y < 66; ++y)
        for (int x = 0; x < 70; ++x)
            picture(x, y) = 0xff000000 | (250 - x * 3) << 16 | (y * 3) << 8 | (x * 3 + 20);
    // A failed load counts as 0 decibels and so misses the limits below. The picture is captured
    // by reference, so later calls see the changed alpha.
    const auto quality = [&picture](std::int32_t format) {
        const ReaderPtr reader = MakeReader("dds");
        const QXBitmapSettings* loaded = Load(*reader, SaveAs(format, picture));
        return loaded != nullptr ? SignalToNoise(picture, *loaded) : 0.0;
    };
    EXPECT_GT(quality(DDSFormats::Dxt1), 38.0);
    // Alpha now follows blue. This waits until DXT1 has been measured, as that format can only
    // store opaque or transparent. DXT3 gets a lower limit because its alpha has just 16 steps.
    for (std::uint32_t& pixel : picture.pixels)
        pixel = (pixel & 0xffffff) | (pixel & 0xff) << 24;
    EXPECT_GT(quality(DDSFormats::Dxt3), 30.0);
    EXPECT_GT(quality(DDSFormats::Dxt5), 38.0);
}

TEST(DDSReader, Dxt1KeepsWhatIsTransparent)
{
    TestPicture picture("RRWWKR\nRRWKKR\n");
    // Alpha 0x7f is 127, just below the 128 from which a pixel counts as opaque.
    picture(1, 0) = 0x7f123456;
    picture(3, 1) = 0;
    const ReaderPtr reader = MakeReader("dds");
    const QXBitmapSettings* loaded = Load(*reader, SaveAs(DDSFormats::Dxt1, picture));
    ASSERT_NE(loaded, nullptr);
    for (int y = 0; y < 2; ++y)
        for (int x = 0; x < 6; ++x)
            EXPECT_EQ(PixelAt(*loaded, x, y) >> 24, picture(x, y) >> 24 >= 128 ? 255u : 0u) << x << ", " << y;
}

TEST(DDSReader, WritesTheHeaderOfEachFormat)
{
    struct Case
    {
        std::int32_t format;
        std::size_t size;
        std::uint32_t flags, pitch, pixelFlags, fourCC, bits, masks[4];
    };
    // Sizes are 128 bytes of header plus the data: one block of 8 for DXT1, otherwise 16 pixels of
    // 4, 3 or 1 bytes. The pitch is the size of all blocks for DXT1 and that of one line for the
    // others.
    const Case cases[] = {
        {DDSFormats::Dxt1, 136, 0x81007, 8, 4, 0x31545844, 0, {0, 0, 0, 0}},
        {DDSFormats::A8R8G8B8, 192, 0x100f, 16, 0x41, 0, 32, {0xff0000, 0xff00, 0xff, 0xff000000}},
        {DDSFormats::R8G8B8, 176, 0x100f, 12, 0x40, 0, 24, {0xff0000, 0xff00, 0xff, 0}},
        {DDSFormats::R3G3B2, 144, 0x100f, 4, 0x40, 0, 8, {0xe0, 0x1c, 3, 0}},
    };
    TestPicture picture(4, 4);
    for (const Case& test : cases) {
        SCOPED_TRACE(test.format);
        const std::string file = SaveAs(test.format, picture);
        ASSERT_EQ(file.size(), test.size);
        // Offsets count from the start of the file and so include the four letters before the
        // header.
        EXPECT_EQ(WordAt(file, 8), test.flags);
        EXPECT_EQ(WordAt(file, 20), test.pitch);
        EXPECT_EQ(WordAt(file, 80), test.pixelFlags);
        EXPECT_EQ(WordAt(file, 84), test.fourCC);
        EXPECT_EQ(WordAt(file, 88), test.bits);
        for (int i = 0; i < 4; ++i)
            EXPECT_EQ(WordAt(file, 92 + i * 4), test.masks[i]);
    }
}

TEST(DDSReader, LoadsInTheWantedFormat)
{
    TestPicture picture("RGBWK\nYYYYC\nMMKWR\n");
    const std::string plain = SaveAs(DDSFormats::A8R8G8B8, picture);
    const std::string compressed = SaveAs(DDSFormats::Dxt5, picture);
    struct Case
    {
        JxPixelFormat wanted;
        JxPixelFormat loaded;
    };
    // The wish is not met to the letter: 24-bit RGB comes in 32 bits, 3-3-2 as 4-4-4-4, and
    // swapped red and blue in the usual order.
    const Case cases[] = {
        {JxPixelFormats::Rgb888, JxPixelFormats::Rgb888In32},
        {JxPixelFormats::Rgb565, JxPixelFormats::Rgb565},
        {JxPixelFormats::Rgb332, JxPixelFormats::Argb4444},
        {JxPixelFormats::Dxt5, JxPixelFormats::Dxt5},
        {JxPixelFormats::Abgr8888, JxPixelFormats::Argb8888},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.wanted);
        const ReaderPtr reader = MakeReader("dds");
        QXBitmapSettings wish;
        JxImageDescForPixelFormat(test.wanted, wish.desc);
        reader->SetDefaultSettings(&wish);
        const QXBitmapSettings* loaded =
            Load(*reader, test.wanted == JxPixelFormats::Dxt5 ? compressed : plain);
        ASSERT_NE(loaded, nullptr);
        EXPECT_EQ(JxPixelFormatOfImage(loaded->desc), test.loaded);
        if (test.wanted != JxPixelFormats::Dxt5) {
            EXPECT_EQ(Letters(*loaded), "RGBWK\nYYYYC\nMMKWR\n");
            continue;
        }
        // Blocks have no lines of pixels, so Letters can't read them; the data must equal the file
        // behind its 128 bytes of header.
        EXPECT_EQ(loaded->desc.bytesPerLine, 0);
        EXPECT_EQ(std::memcmp(loaded->data, compressed.data() + 128, compressed.size() - 128), 0);
    }
}

/*
 * Saves small pictures as PNG and loads them back with the same reader. One test runs through
 * combinations of depth and flags and checks the saved header as well as the pixels that return.
 * The other sends a grey ramp with alpha through and compares it pixel by pixel.
 */
#include "readers/png/PngReader.h"

#include "tests/readers/Pictures.h"

#include <gtest/gtest.h>

namespace {
constexpr char Colors[] = "RGBWK\nYYYYC\n.MKWR\n";
constexpr char Opaque[] = "RGBWK\nYYYYC\nKMKWR\n";
constexpr char Black[] = "KKKWK\nKKKKK\nKKKWK\n"; ///< what is left with one bit of grey
} // namespace

TEST(PngReader, WritesTheLayoutThatTheSettingsAskFor)
{
    struct Case
    {
        int depth;
        int flags;
        int fileDepth;
        int colorType;
        const char* picture; ///< null for a refusal
    };
    constexpr int Grey = QXPngSettings::Grayscale;
    constexpr int Alpha = QXPngSettings::AlphaChannel;
    // A refusal shows as an empty file. Depth 2 still gives 8 bits with a palette and drops alpha.
    const Case cases[] = {
        {24, Alpha, 8, 6, Colors}, {32, 0, 8, 2, Opaque},  {8, 0, 8, 3, Opaque},
        {2, Alpha, 8, 3, Opaque},  {1, Grey, 1, 0, Black}, {4, Grey | Alpha, 0, 0, nullptr},
        {16, 0, 0, 0, nullptr},
    };
    TestPicture picture(Opaque);
    // Black with zero alpha: it returns as a dot where alpha is kept, else as K.
    picture(0, 2) = 0;
    picture.settings.size = QXPngSettings::Size;
    picture.settings.SetOption(QXPngSettings::CompressionLevel, 6);
    for (const Case& test : cases) {
        SCOPED_TRACE(test.depth);
        picture.settings.SetOption(QXPngSettings::BitDepth, test.depth);
        picture.settings.SetOption(QXPngSettings::Flags, test.flags);
        const ReaderPtr reader = MakeReader("png");
        const std::string file = Save(*reader, picture.settings);
        ASSERT_EQ(file.empty(), test.picture == nullptr);
        if (file.empty())
            continue;
        // Signature, chunk length, chunk type, width and height take 8 + 4 + 4 + 4 + 4 bytes, so
        // the bit depth is byte 24 and the colour type follows.
        EXPECT_EQ(file[24], test.fileDepth);
        EXPECT_EQ(file[25], test.colorType);
        const QXBitmapSettings* loaded = Load(*reader, file);
        ASSERT_NE(loaded, nullptr);
        EXPECT_EQ(Letters(*loaded), test.picture);
    }
}

TEST(PngReader, GreyFilesKeepAlphaAndAllTheirShades)
{
    TestPicture picture(256, 1);
    // Alpha falls while the shade rises: 1 gives 0xFE010101 and 255 gives 0x00FFFFFF, so white
    // must survive even where nothing of it is visible.
    for (std::uint32_t i = 0; i < 256; ++i)
        picture(static_cast<int>(i), 0) = (255 - i) << 24 | i * 0x010101;
    picture.settings.size = QXPngSettings::Size;
    picture.settings.SetOption(QXPngSettings::BitDepth, 8);
    picture.settings.SetOption(QXPngSettings::Flags, QXPngSettings::Grayscale | QXPngSettings::AlphaChannel);
    const ReaderPtr reader = MakeReader("png");
    const QXBitmapSettings* loaded = Load(*reader, Save(*reader, picture.settings));
    ASSERT_NE(loaded, nullptr);
    for (int i = 0; i < 256; ++i)
        ASSERT_EQ(PixelAt(*loaded, i, 0), picture(i, 0));
}

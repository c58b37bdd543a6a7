/*
 * Checks the way from a format number to an image description and back. The way back looks for
 * matching bits and masks first and falls back on the format word, which is accepted for some
 * numbers only.
 */
#include "mathlib/pictures/JxImageDesc.h"

#include <gtest/gtest.h>

namespace {

JxImageDesc Describe(std::uint32_t bits, std::uint32_t red, std::uint32_t green, std::uint32_t blue,
                     std::uint32_t alpha, JxPixelFormat format)
{
    JxImageDesc image;
    image.bitsPerPixel = bits;
    image.redMask = red;
    image.greenMask = green;
    image.blueMask = blue;
    image.alphaMask = alpha;
    image.format = format;
    return image;
}

} // namespace

TEST(JxImageDesc, EachFormatIsFoundAgain)
{
    for (JxPixelFormat format = 1; format < JxPixelFormats::Count; ++format) {
        JxImageDesc image;
        JxImageDescForPixelFormat(format, image);
        // Two rows have the masks of an earlier one.
        const JxPixelFormat expected = format == JxPixelFormats::BumpL8V8U8  ? JxPixelFormats::Bgr888In32
                                       : format == JxPixelFormats::FloatRg16 ? JxPixelFormats::BumpV16U16
                                                                             : format;
        EXPECT_EQ(JxPixelFormatOfImage(image), expected);
        EXPECT_EQ(image.bitsPerPixel, JxGetPixelFormatRecord(format).bitsPerPixel);
    }
}

TEST(JxImageDesc, MasksCountBeforeTheFormatWord)
{
    // The third case has a stray alpha mask and is found all the same. Masks 1, 2, 3, 4 match no
    // format, so the word decides: Dxt2 and 43 are taken as they stand, while 44 and Rgb565 give
    // Unknown. Rgb565 has to be recognized by its masks.
    const struct
    {
        JxImageDesc image;
        JxPixelFormat format;
    } cases[] = {
        {Describe(32, 0xff0000, 0xff00, 0xff, 0, 0), JxPixelFormats::Rgb888In32},
        {Describe(32, 0xff0000, 0xff00, 0xff, 0, JxPixelFormats::Dxt3), JxPixelFormats::Rgb888In32},
        {Describe(16, 0xff, 0xff00, 0, 0x1234, 0), JxPixelFormats::BumpV8U8},
        {Describe(32, 1, 2, 3, 4, JxPixelFormats::Dxt2), JxPixelFormats::Dxt2},
        {Describe(32, 1, 2, 3, 4, 43), 43},
        {Describe(32, 1, 2, 3, 4, 44), JxPixelFormats::Unknown},
        {Describe(32, 1, 2, 3, 4, JxPixelFormats::Rgb565), JxPixelFormats::Unknown},
    };
    for (const auto& [image, format] : cases)
        EXPECT_EQ(JxPixelFormatOfImage(image), format)
            << image.bitsPerPixel << " bits, word " << image.format;
}

TEST(JxImageDesc, NumbersWithoutARecordChangeNothing)
{
    // The largest 32-bit number is among them, so a lookup by index has to check the range first.
    for (const JxPixelFormat format : {0u, 40u, 43u, 0xffffffffu}) {
        JxImageDesc image = Describe(16, 1, 2, 3, 4, 5);
        JxImageDescForPixelFormat(format, image);
        EXPECT_FALSE(image != Describe(16, 1, 2, 3, 4, 5));
        EXPECT_EQ(image.format, 5u);
        EXPECT_STREQ(JxGetPixelFormatRecord(format).text, "Unknown");
    }
}

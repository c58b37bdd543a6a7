/*
 * Sends a smooth picture through the JPEG reader and back, then gives the reader files that are
 * cut short, damaged or of a kind it has to refuse. JPEG loses detail, so the comparison allows an
 * error per channel instead of asking for equal pixels. SmoothPicture supplies soft gradients,
 * which suffer little, and SetFlags chooses the options with a high quality.
 */
#include "readers/jpg/JpgReader.h"

#include "tests/readers/Pictures.h"
#include "tests/readers/SampleFiles.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

#include <cmath>

namespace {

TestPicture SmoothPicture()
{
    // 33 and 17 are one more than a multiple of 16, so the blocks at the right and bottom edges
    // are only partly filled.
    TestPicture picture(33, 17);
    for (int y = 0; y < 17; ++y)
        for (int x = 0; x < 33; ++x)
            picture(x, y) = 0xff000000 | (x * 7) << 16 | (y * 14) << 8 | (255 - x * 6);
    return picture;
}

void SetFlags(QXBitmapSettings& settings, std::int32_t flags)
{
    settings.size = QXJpgSettings::Size;
    settings.SetFloatOption(QXJpgSettings::Quality, 0.95f);
    settings.SetOption(QXJpgSettings::Flags, flags);
}

} // namespace

TEST(JpgReader, KeepsColorAndGreyPicturesClose)
{
    for (const std::int32_t flags : {5, 0, 2, 7}) {
        SCOPED_TRACE(flags);
        TestPicture picture = SmoothPicture();
        SetFlags(picture.settings, flags);
        const ReaderPtr reader = MakeReader("jpg");
        const QXBitmapSettings* loaded = Load(*reader, Save(*reader, picture.settings));
        ASSERT_NE(loaded, nullptr);
        const bool isGrey = (flags & QXJpgSettings::Grayscale) != 0;
        // The loaded settings have to tell whether the file was grey, not just repeat the colours.
        EXPECT_EQ(loaded->GetOption(QXJpgSettings::Flags) & QXJpgSettings::Grayscale,
                  isGrey ? +QXJpgSettings::Grayscale : 0);
        int largestError = 0;
        for (int y = 0; y < 17; ++y)
            for (int x = 0; x < 33; ++x) {
                const std::uint32_t pixel = picture(x, y);
                const int red = pixel >> 16 & 255;
                const int green = pixel >> 8 & 255;
                const int blue = pixel & 255;
                // The usual luminance weights in thousandths: the pixel at 0, 0 is pure blue, 255,
                // and becomes 114 * 255 / 1000 = 29. A grey picture must have this value in all
                // three channels.
                const int grey = (299 * red + 587 * green + 114 * blue) / 1000;
                const std::uint32_t found = PixelAt(*loaded, x, y); // red in the lowest byte
                // The saved picture has red in its third byte and the loaded one in its first, so
                // the channels are matched by colour and not by position.
                largestError = std::max({largestError, std::abs((isGrey ? grey : red) - int(found & 255)),
                                         std::abs((isGrey ? grey : green) - int(found >> 8 & 255)),
                                         std::abs((isGrey ? grey : blue) - int(found >> 16 & 255))});
            }
        EXPECT_LE(largestError, 12);
    }
}

TEST(JpgReader, ReadsFilesWithoutTheirEnd)
{
    const TempFolder folder;
    const TestPicture picture = SmoothPicture();
    const ReaderPtr reader = MakeReader("jpg");
    std::string file = Save(*reader, picture.settings);
    // Cuts off the two bytes of the end marker; what is left still holds the whole picture, which
    // must load from memory and from a file alike.
    file.resize(file.size() - 2);
    EXPECT_NE(Load(*reader, file), nullptr);
    QXBitmapSettings* loaded = nullptr;
    EXPECT_EQ(reader->LoadFromFile(folder.Write("cut.jpg", file).c_str(), &loaded), 0);
}

TEST(JpgReader, RefusesWhatItCannotShow)
{
    const std::string fourInks = FromHex(
        "ffd8ffee000e41646f626500640000000000ffdb004300010101010101010101010101010101010101010101010101010101"
        "01010101010101010101010101010101010101010101010101010101010101010101010101ffc00014080002000204431100"
        "4d11005911004b1100ffc4001400010000000000000000000000000000000affc40023100000040407010000000000000000"
        "000000040609083978b7020734367476b3b5ffda000e0443004d0059004b00003f0008a47444f8a5fc700314e8d333714aeb"
        "8b9bff009820e839c4c99c26b862c6fd2f811743ecb487574ffc9283ffd9");
    const ReaderPtr reader = MakeReader("jpg");
    EXPECT_EQ(Load(*reader, fourInks), nullptr);
    EXPECT_EQ(Load(*reader, "no picture at all"), nullptr);
    std::string tooLarge = Save(*reader, SmoothPicture().settings);
    // The marker takes two bytes, the length two and the depth one, hence 5.
    const std::size_t size = tooLarge.find("\xff\xc0") + 5; // height and width, behind length and depth
    // Height and width become 0x5001, or 20481 each, about 419 million pixels, while the file
    // keeps its few bytes.
    tooLarge.replace(size, 4, "\x50\x01\x50\x01");
    EXPECT_EQ(Load(*reader, tooLarge), nullptr) << "so few bytes can't hold it";
    EXPECT_EQ(Load(*reader, ""), nullptr);
}

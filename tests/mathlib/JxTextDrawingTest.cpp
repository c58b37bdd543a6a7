/*
 * Draws text into bitmaps and judges the result by its pixels. New bitmaps are black and the
 * text's background is not, so Drawn finds the filled cell without knowing any glyph. Positions
 * are compared with the cell of a plain drawing, and encodings with the pixels of the same text
 * drawn from UTF-16. The last test takes an image through a bitmap and back.
 */
#include "mathlib/pictures/JxTextDrawing.h"
#include "mathlib/pictures/JxImageDesc.h"
#include "platform/system/SystemBitmap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>

namespace {

constexpr std::uint32_t background = 0xff0000ff; // a bitmap's own pixels are black
constexpr std::uint32_t textColor = 0xffffffff;

bool HasColor(const SystemBitmap& bitmap, int x, int y, std::uint32_t color)
{
    // A pixel has three bytes, beginning with the lowest byte of the color; the highest byte is
    // not compared.
    const std::uint8_t* pixel = bitmap.Row(y) + 3 * x;
    return pixel[0] == (color & 0xff) && pixel[1] == (color >> 8 & 0xff) && pixel[2] == (color >> 16 & 0xff);
}

/// The rectangle around all pixels that aren't black.
JxIntRect Drawn(const SystemBitmap& bitmap)
{
    // The rectangle starts inside out, so the first pixel found sets all four sides. Right and
    // bottom lie one past the last pixel.
    JxIntRect drawn = {bitmap.width, bitmap.height, 0, 0};
    for (int y = 0; y < bitmap.height; ++y) {
        for (int x = 0; x < bitmap.width; ++x) {
            if (HasColor(bitmap, x, y, 0))
                continue;
            drawn = {std::min(drawn.left, x), std::min(drawn.top, y), std::max(drawn.right, x + 1),
                     std::max(drawn.bottom, y + 1)};
        }
    }
    return drawn;
}

} // namespace

TEST(JxTextDrawing, PlacesTheTextInItsRectangle)
{
    const auto font = JxCreateFont("Arial", 12, 400, false, false);
    // At 96 dots per inch, 12 points are 12 * 96 / 72 = 16 pixels; the font keeps them as a
    // negative height.
    EXPECT_EQ(font->height, -16);
    const JxIntRect rect = {10, 10, 110, 60};

    SystemBitmap plain(120, 70);
    ASSERT_TRUE(JxDrawTextOnBitmap(&plain, font.get(), "Hi", rect, 0, background, textColor));
    const JxIntRect cell = Drawn(plain);
    EXPECT_EQ(cell.left, 10);
    EXPECT_EQ(cell.top, 10);
    const int width = cell.right - cell.left;
    const int height = cell.bottom - cell.top;
    // The corner shows that the whole cell is filled, not just the glyphs.
    EXPECT_TRUE(HasColor(plain, cell.right - 1, cell.top, background));

    struct Case
    {
        std::uint32_t options;
        int left, top;
    };
    // The rectangle is 100 by 50 from 10, 10, so centering adds half of what the cell leaves free.
    // Centering wins over Right when both are given.
    for (const auto& [options, left, top] : {
             Case{JxTextOptions::Right, 110 - width, 10},
             Case{JxTextOptions::CenterHorizontally, 10 + (100 - width) / 2, 10},
             Case{JxTextOptions::Center | JxTextOptions::Right, 10 + (100 - width) / 2, 10},
             Case{JxTextOptions::Bottom, 10, 60 - height},
             Case{JxTextOptions::CenterVertically, 10, 10 + (50 - height) / 2},
         }) {
        SystemBitmap bitmap(120, 70);
        JxDrawWideTextOnBitmap(&bitmap, font.get(), u"Hi", rect, options, background, textColor);
        EXPECT_EQ(Drawn(bitmap), JxIntRect::FromSize(left, top, width, height)) << options;
    }
}

TEST(JxTextDrawing, ReadsUtf8AndSingleBytes)
{
    const auto font = JxCreateFont("Arial", 12, 400, false, false);
    const JxIntRect rect = {0, 0, 200, 30};
    const auto draw = [&](auto drawText, auto text) {
        SystemBitmap bitmap(200, 30);
        EXPECT_TRUE(drawText(&bitmap, font.get(), text, rect, 0, background, textColor));
        return bitmap.pixels;
    };
    EXPECT_EQ(draw(JxDrawTextOnBitmap, "Gr\u00f6\u00dfe 5 \u20ac"),
              draw(JxDrawWideTextOnBitmap, u"Gr\u00f6\u00dfe 5 \u20ac"));
    EXPECT_EQ(draw(JxDrawTextOnBitmap, "Gr\xf6\xdf"
                                       "e"),
              draw(JxDrawWideTextOnBitmap, u"Gr\u00f6\u00dfe"));
}

TEST(JxTextDrawing, StaysWithinRectangleAndBitmap)
{
    JxFontInfo font;
    font.height = 200;
    font.weight = 700;
    font.italic = 1;
    font.underline = 1;
    SystemBitmap bitmap(50, 40);
    // The rectangle sticks out on the left and below, so what is drawn must end at the bitmap's
    // edges 0 and 40 and at the rectangle's own 5 and 45.
    JxDrawTextOnBitmap(&bitmap, &font, "\xc4 long\ntext\r\n\xff", {-30, 5, 45, 1000}, 0, background,
                       textColor);
    EXPECT_EQ(Drawn(bitmap), (JxIntRect{0, 5, 45, 40}));
}

TEST(JxTextDrawing, CarriesAnImageThereAndBack)
{
    // The channels run from 9 to 24 * 9 = 216 without wrapping, so all differ and a swap shows.
    std::uint8_t pixels[2][3][4];
    std::uint8_t value = 0;
    for (auto& row : pixels)
        for (auto& pixel : row)
            for (std::uint8_t& channel : pixel)
                channel = value += 9;
    JxImageDesc image;
    image.width = 3;
    image.height = 2;
    image.bytesPerLine = 12;
    image.bitsPerPixel = 32;
    // The masks depend on the depth, which has to be set before.
    JxDefaultMasksForDepth(image);
    image.image = pixels[0][0];

    const auto bitmap = JxImageToBitmap(image);
    ASSERT_NE(bitmap, nullptr);
    // Only three bytes are compared, as the bitmap has no fourth channel.
    EXPECT_EQ(std::memcmp(bitmap->Row(1) + 3, pixels[1][1], 3), 0);

    std::uint8_t back[2][3][4] = {};
    image.image = back[0][0];
    ASSERT_TRUE(JxBitmapToImage(*bitmap, image));
    for (int y = 0; y < 2; ++y)
        for (int x = 0; x < 3; ++x)
            EXPECT_EQ(std::memcmp(back[y][x], pixels[y][x], 3), 0);
}

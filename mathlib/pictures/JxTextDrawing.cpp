/*
 * Draws texts onto bitmaps through SystemDrawText and converts pictures to and from the bitmaps
 * that it draws on. Byte texts are widened to UTF-16 and then take the same way as wide ones, with
 * font, options and colours gathered into one SystemTextStyle. To put text on an image, a caller
 * makes a bitmap with JxImageToBitmap, draws, and brings the result back with JxBitmapToImage.
 * Both conversions reverse the lines, so the two together keep the picture upright.
 */
#include "mathlib/pictures/JxTextDrawing.h"

#include "mathlib/pictures/JxPixelConverter.h"
#include "platform/system/SystemBitmap.h"

#include <cmath>
#include <locale>
#include <string>

std::unique_ptr<JxFontInfo> JxCreateFont(const char* faceName, int points, int weight, bool italic,
                                         bool underline)
{
    constexpr double dotsPerInch = 96.0;
    constexpr double pointsPerInch = 72.0;
    auto font = std::make_unique<JxFontInfo>();
    font->faceName = faceName;
    // The minus sign marks the height as that of the characters. 10 points give 10 * 96 / 72 =
    // 13.33, stored as -13.
    font->height = -static_cast<int>(std::lround(points * dotsPerInch / pointsPerInch));
    font->weight = weight;
    font->italic = italic;
    font->underline = underline;
    return font;
}

void JxDescribeFont(const JxFontInfo& font, JxFontInfo& out)
{
    out = font;
}

static SystemTextStyle StyleOf(const JxFontInfo& font, std::uint32_t options, std::uint32_t backgroundColor,
                               std::uint32_t textColor)
{
    SystemTextStyle style;
    style.font = {font.height, font.weight, font.italic != 0, font.underline != 0};
    style.backgroundColor = backgroundColor;
    style.textColor = textColor;

    // Centring wins over Right when both bits are set. Center works on the horizontal alone, so
    // the vertical place still depends on the bits tested below.
    if (options & (JxTextOptions::CenterHorizontally | JxTextOptions::Center))
        style.horizontal = SystemTextAlign::Center;
    else if (options & JxTextOptions::Right)
        style.horizontal = SystemTextAlign::End;
    if (options & JxTextOptions::Bottom)
        style.vertical = SystemTextAlign::End;
    else if (options & JxTextOptions::CenterVertically)
        style.vertical = SystemTextAlign::Center;
    // Bottom and vertical centring both force a single line; only text that begins at the top may
    // take several.
    style.singleLine = style.vertical != SystemTextAlign::Begin;
    return style;
}

bool JxDrawWideTextOnBitmap(SystemBitmap* bitmap, const JxFontInfo* font, const char16_t* text,
                            const JxIntRect& rect, std::uint32_t options, std::uint32_t backgroundColor,
                            std::uint32_t textColor)
{
    if (!bitmap || !font || !text)
        return false;
    SystemDrawText(*bitmap, text, rect.left, rect.top, rect.right, rect.bottom,
                   StyleOf(*font, options, backgroundColor, textColor));
    return true;
}

/// Texts are UTF-8. What isn't, as texts in files from elsewhere, has one byte for each letter.
static std::u16string Widen(std::string_view text)
{
    using Utf8 = std::codecvt<char16_t, char8_t, std::mbstate_t>;
    const std::u8string bytes(text.begin(), text.end());
    const char8_t* const end = bytes.data() + bytes.size();
    // One unit for each byte is always enough: UTF-8 sequences of one to three bytes become one
    // unit, those of four bytes become two.
    std::u16string wide(bytes.size(), u'\0');
    std::mbstate_t state{};
    const char8_t* read = nullptr;
    char16_t* written = nullptr;
    const auto result =
        std::use_facet<Utf8>(std::locale::classic())
            .in(state, bytes.data(), end, read, wide.data(), wide.data() + wide.size(), written);
    // A sequence cut off at the end counts as a failure too. The whole text is then taken byte by
    // byte, so that 0xE9 becomes U+00E9; char8_t is unsigned, which keeps such bytes from turning
    // negative.
    if (result != Utf8::ok)
        return {bytes.begin(), bytes.end()};
    wide.resize(static_cast<std::size_t>(written - wide.data()));
    return wide;
}

bool JxDrawTextOnBitmap(SystemBitmap* bitmap, const JxFontInfo* font, const char* text, const JxIntRect& rect,
                        std::uint32_t options, std::uint32_t backgroundColor, std::uint32_t textColor)
{
    // This has to come before Widen, whose string_view can't be made from a null pointer.
    if (!text)
        return false;
    return JxDrawWideTextOnBitmap(bitmap, font, Widen(text).c_str(), rect, options, backgroundColor,
                                  textColor);
}

void JxDrawTextOver(SystemBitmap& bitmap, const char* text, const JxIntRect& rect, std::uint32_t textColor)
{
    // The text must not be null here. The height of -12 is what JxCreateFont gives for 9 points.
    SystemTextStyle style;
    style.font.height = -12;
    style.opaque = false;
    style.textColor = textColor;
    SystemDrawText(bitmap, Widen(text).c_str(), rect.left, rect.top, rect.right, rect.bottom, style);
}

// The converter writes nothing through a source, so a bitmap that is only read may be described too.
static JxImageDesc Describe(const SystemBitmap& bitmap, std::uint32_t alphaMask)
{
    JxImageDesc image;
    image.width = bitmap.width;
    image.height = bitmap.height;
    image.bytesPerLine = bitmap.bytesPerLine;
    image.bitsPerPixel = 24;
    JxDefaultMasksForDepth(image);
    // Set after the defaults, so that the caller's mask is the one that stays. The description
    // borrows the bitmap's pixels and must not outlive them.
    image.alphaMask = alphaMask;
    image.image = const_cast<std::uint8_t*>(bitmap.pixels.data());
    return image;
}

std::unique_ptr<SystemBitmap> JxImageToBitmap(const JxImageDesc& image)
{
    constexpr std::int64_t mostPixels = 1 << 28; // far more than any picture to draw texts on
    // The product is taken in 64 bits, since 70000 * 70000 would overflow an int. 16384 * 16384 is
    // exactly the limit and still passes.
    if (image.width <= 0 || image.height <= 0 || !image.image ||
        std::int64_t{image.width} * image.height > mostPixels)
        return nullptr;
    auto bitmap = std::make_unique<SystemBitmap>(image.width, image.height);
    return JxConvertImageFlipped(image, Describe(*bitmap, 0xff000000)) ? std::move(bitmap) : nullptr;
}

bool JxBitmapToImage(const SystemBitmap& bitmap, JxImageDesc& image)
{
    // Without an alpha mask the bitmap counts as a source without alpha. The image must already
    // have its size, layout and memory.
    return !bitmap.pixels.empty() && JxConvertImageFlipped(Describe(bitmap, 0), image);
}

#pragma once

#include "mathlib/containers/JxString.h"
#include "mathlib/math/JxRect.h"

#include <cstdint>
#include <memory>

struct JxImageDesc;
struct SystemBitmap;

/// What a font looks like. A negative height is that of the characters, a positive one that of the line.
struct JxFontInfo
{
    JxString faceName;
    std::int32_t height = 0;
    std::int32_t weight = 400;  ///< 400 is normal, 700 bold
    std::int32_t italic = 0;    ///< 0 or 1
    std::int32_t underline = 0; ///< 0 or 1
};

/// Option bits of the drawing operations. Texts begin at the top left where no bit says otherwise.
struct JxTextOptions
{
    enum : std::uint32_t
    {
        CenterHorizontally = 0x01,
        Left = 0x02,
        Right = 0x04,
        Top = 0x08,
        Bottom = 0x10,           ///< in a single line
        CenterVertically = 0x20, ///< in a single line
        Center = 0x40,
    };
};

/// A font of that size in points, on a screen of 96 dots per inch.
std::unique_ptr<JxFontInfo> JxCreateFont(const char* faceName, int points, int weight, bool italic,
                                         bool underline);

void JxDescribeFont(const JxFontInfo& font, JxFontInfo& out);

/// Draws a text into a rectangle, each character in a cell of the background colour. Colours are 0xAARRGGBB,
/// without regard to alpha. False when bitmap, font or text is null.
bool JxDrawTextOnBitmap(SystemBitmap* bitmap, const JxFontInfo* font, const char* text, const JxIntRect& rect,
                        std::uint32_t options, std::uint32_t backgroundColor, std::uint32_t textColor);
bool JxDrawWideTextOnBitmap(SystemBitmap* bitmap, const JxFontInfo* font, const char16_t* text,
                            const JxIntRect& rect, std::uint32_t options, std::uint32_t backgroundColor,
                            std::uint32_t textColor);

/// Draws a text in the usual font over the picture, which shows between the characters.
void JxDrawTextOver(SystemBitmap& bitmap, const char* text, const JxIntRect& rect, std::uint32_t textColor);

/// A picture of 24 bits per pixel to draw on, with a copy of the image; null when it can't be converted.
std::unique_ptr<SystemBitmap> JxImageToBitmap(const JxImageDesc& image);

/// Converts the bitmap into the image's own format and size; false when that can't be done.
bool JxBitmapToImage(const SystemBitmap& bitmap, JxImageDesc& image);

#pragma once

#include <cstdint>
#include <vector>

/// A picture of 24 bits per pixel that texts are drawn on. Bytes stand in the order blue, green, red; the
/// bottom row comes first, and each begins at a multiple of 4 bytes.
struct SystemBitmap
{
    SystemBitmap(int width, int height);

    std::uint8_t* Row(int y) { return pixels.data() + RowOffset(y); }
    const std::uint8_t* Row(int y) const { return pixels.data() + RowOffset(y); }

    int width;
    int height;
    int bytesPerLine;
    std::vector<std::uint8_t> pixels;

private:
    /// Rows are counted from the top.
    std::size_t RowOffset(int y) const
    {
        return static_cast<std::size_t>(height - 1 - y) * static_cast<std::size_t>(bytesPerLine);
    }
};

struct SystemFont
{
    int height = 0;   ///< in pixels; negative for the height of the characters, positive for that of the line
    int weight = 400; ///< 400 is normal, 700 bold
    bool italic = false;
    bool underline = false;
};

enum class SystemTextAlign
{
    Begin,
    Center,
    End,
};

struct SystemTextStyle
{
    SystemFont font;
    SystemTextAlign horizontal = SystemTextAlign::Begin;
    SystemTextAlign vertical = SystemTextAlign::Begin;
    bool singleLine = false;     ///< line feeds are drawn as blanks
    bool opaque = true;          ///< fills the cell behind each character
    std::uint32_t textColor = 0; ///< 0xRRGGBB
    std::uint32_t backgroundColor = 0;
};

/// Draws a text into the rectangle and cuts off what lies outside of it or of the bitmap.
void SystemDrawText(SystemBitmap& bitmap, const char16_t* text, int left, int top, int right, int bottom,
                    const SystemTextStyle& style);

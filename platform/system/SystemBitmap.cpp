/*
 * Draws text into a bitmap of three bytes a pixel, from glyphs that consist of line segments.
 * SystemDrawText cuts the rectangle to the bitmap, measures the font once and then handles one
 * line of text after the other: width, alignment, background, glyphs, underline. FillArea and
 * DrawGlyph stay inside the clip area and change pixels through Blend, which checks nothing, so
 * the area must lie within the bitmap. Text positions have 64 bits, because long lines and far
 * rectangles can go beyond an int.
 */
#include "platform/system/SystemBitmap.h"

#include "platform/system/SystemGlyphs.h"

#include <algorithm>
#include <cmath>
#include <string_view>

namespace {

constexpr int bytesPerPixel = 3;

struct Area
{
    int left, top, right, bottom; ///< right and bottom are outside
};

/// A font's measures in pixels.
struct FontMetrics
{
    float scale;         ///< pixels per unit of the face
    float verticalScale; ///< as scale, with capitals of whole pixels so that their edges are sharp
    float penRadius;
    float slant;
    int lineHeight;
    int ascent;
};

float Limit(float value, float low, float high)
{
    return std::min(std::max(value, low), high);
}

FontMetrics MeasureFont(const SystemFont& font)
{
    constexpr int defaultHeight = 16;
    constexpr int largestHeight = 4096;
    constexpr float normalPen = 2.2f; // in units of the face
    constexpr float penPerWeight = 0.0053f;

    // Height 0 stands for the default; a positive one is the height of a line, a negative one that
    // of the characters. Limiting it first also keeps std::abs below from the smallest int, which
    // has no positive counterpart.
    const int height =
        std::clamp(font.height == 0 ? defaultHeight : font.height, -largestHeight, largestHeight);
    const int units = height < 0 ? SystemFace::CharacterHeight : SystemFace::LineHeight;

    FontMetrics metrics;
    metrics.scale = static_cast<float>(std::abs(height)) / static_cast<float>(units);
    // If capitals would be 9.4 pixels high, the scale is chosen to make them 9, and never less
    // than 1.
    metrics.verticalScale =
        std::max(1.0f, std::round(metrics.scale * SystemFace::CapitalHeight)) / SystemFace::CapitalHeight;
    const float weight = static_cast<float>(std::clamp(font.weight, 100, 900));
    // Weight 400 gives a pen of 2.2 units, 700 about 3.8 and 100 about 0.6, so the width stays
    // positive. The radius below is at least half a pixel, which keeps thin strokes visible.
    const float pen = normalPen + (weight - 400.0f) * penPerWeight;
    metrics.penRadius = std::max(0.5f, pen * metrics.scale / 2.0f);
    metrics.slant = font.italic ? 0.2f : 0.0f;
    metrics.lineHeight = std::max(1, static_cast<int>(std::lround(metrics.scale * SystemFace::LineHeight)));
    metrics.ascent = static_cast<int>(std::lround(metrics.scale * SystemFace::Ascent));
    return metrics;
}

// Measuring and drawing both use this rounded step, so the width found for a line is where its
// last character ends.
int AdvanceInPixels(const SystemGlyph& glyph, const FontMetrics& metrics)
{
    return std::max(1, static_cast<int>(std::lround(glyph.advance * metrics.scale)));
}

/// Lays a colour over a pixel; cover 1 hides what was there.
void Blend(std::uint8_t* pixel, std::uint32_t color, float cover)
{
    // The lowest byte of the colour goes to the first byte of the pixel.
    for (int channel = 0; channel < bytesPerPixel; ++channel, color >>= 8) {
        const float from = pixel[channel];
        const float to = static_cast<float>(color & 0xff);
        pixel[channel] = static_cast<std::uint8_t>(std::lround(from + (to - from) * cover));
    }
}

void FillArea(SystemBitmap& bitmap, const Area& clip, std::int64_t left, std::int64_t top, std::int64_t right,
              std::int64_t bottom, std::uint32_t color)
{
    // The limits are compared in 64 bits, and only coordinates inside the clip area are narrowed
    // to int.
    for (std::int64_t y = std::max<std::int64_t>(top, clip.top);
         y < std::min<std::int64_t>(bottom, clip.bottom); ++y)
        for (std::int64_t x = std::max<std::int64_t>(left, clip.left);
             x < std::min<std::int64_t>(right, clip.right); ++x)
            Blend(bitmap.Row(static_cast<int>(y)) + x * bytesPerPixel, color, 1.0f);
}

/// Distance from the middle of a line. A dot is drawn with a somewhat broader pen.
float DistanceTo(const SystemGlyphLine& line, float x, float y, float penRadius)
{
    const float dx = line.x1 - line.x0;
    const float dy = line.y1 - line.y0;
    // This is the square of the length. The nearest point is kept between the ends, which makes
    // them round: for a line from (0, 0) to (10, 0) and the point (13, 4), t is 1.3, limited to 1,
    // and the distance is 5.
    const float length = dx * dx + dy * dy;
    if (length == 0.0f)
        return std::hypot(line.x0 - x, line.y0 - y) - 0.3f * penRadius;
    const float t = Limit(((x - line.x0) * dx + (y - line.y0) * dy) / length, 0.0f, 1.0f);
    return std::hypot(line.x0 + t * dx - x, line.y0 + t * dy - y);
}

/// Draws the lines of a glyph with a round pen. Pixels that it covers in part take a part of its colour.
void DrawGlyph(SystemBitmap& bitmap, const Area& clip, SystemGlyph glyph, std::int64_t x,
               std::int64_t baseline, const FontMetrics& metrics, std::uint32_t color)
{
    // Glyph lines have y upwards from the baseline, the bitmap has it downwards. lineX is set
    // first because the slant needs lineY before it is changed.
    const auto place = [&](float& lineX, float& lineY) {
        lineX = static_cast<float>(x) + (lineX + lineY * metrics.slant) * metrics.scale;
        lineY = static_cast<float>(baseline) - 0.5f - lineY * metrics.verticalScale;
    };
    // The bounds start inside out, so that the first line sets them. Since they begin at the clip
    // area, the limits below also stay in the range of int.
    float left = static_cast<float>(clip.right);
    float right = static_cast<float>(clip.left);
    float top = static_cast<float>(clip.bottom);
    float bottom = static_cast<float>(clip.top);
    for (SystemGlyphLine& line : glyph.lines) {
        place(line.x0, line.y0);
        place(line.x1, line.y1);
        left = std::min({left, line.x0, line.x1});
        right = std::max({right, line.x0, line.x1});
        top = std::min({top, line.y0, line.y1});
        bottom = std::max({bottom, line.y0, line.y1});
    }

    const float reach = metrics.penRadius + 1.0f;
    const int firstX = static_cast<int>(std::max(left - reach, static_cast<float>(clip.left)));
    const int firstY = static_cast<int>(std::max(top - reach, static_cast<float>(clip.top)));
    const int lastX = static_cast<int>(std::min(right + reach, static_cast<float>(clip.right)));
    const int lastY = static_cast<int>(std::min(bottom + reach, static_cast<float>(clip.bottom)));
    for (int pixelY = firstY; pixelY < lastY; ++pixelY) {
        for (int pixelX = firstX; pixelX < lastX; ++pixelX) {
            // Starts so far away that a pixel with no line near it gets cover 0.
            float distance = reach;
            for (const SystemGlyphLine& line : glyph.lines)
                distance =
                    std::min(distance, DistanceTo(line, static_cast<float>(pixelX) + 0.5f,
                                                  static_cast<float>(pixelY) + 0.5f, metrics.penRadius));
            // With a pen radius of 1 the cover is 1 up to distance 0.5, then 0.5 at 1 and 0 from
            // 1.5 on. It comes from the nearest line alone, so crossing lines are not blended
            // twice.
            const float cover = Limit(metrics.penRadius + 0.5f - distance, 0.0f, 1.0f);
            if (cover > 0.0f)
                Blend(bitmap.Row(pixelY) + pixelX * bytesPerPixel, color, cover);
        }
    }
}

/// Where an extent begins within a range.
std::int64_t Align(SystemTextAlign align, int begin, int end, std::int64_t extent)
{
    switch (align) {
    case SystemTextAlign::Begin:
        break;
    case SystemTextAlign::Center:
        // An extent of 40 in the range 10 to 110 begins at 40. One that is larger than the range
        // begins before it.
        return begin + (static_cast<std::int64_t>(end) - begin - extent) / 2;
    case SystemTextAlign::End:
        return end - extent;
    }
    return begin;
}

void DrawLine(SystemBitmap& bitmap, const Area& clip, std::u16string_view line, std::int64_t x,
              std::int64_t top, const FontMetrics& metrics, const SystemTextStyle& style)
{
    const std::int64_t baseline = top + metrics.ascent;
    for (const char16_t character : line) {
        // Advances are at least 1, so nothing further can come back into view. Characters left of
        // the clip area are still walked through to keep x right.
        if (x >= clip.right)
            break;
        SystemGlyph glyph = SystemFindGlyph(character);
        const int advance = AdvanceInPixels(glyph, metrics);
        // The glyph is moved away here, so its advance has to be measured before. DrawGlyph takes
        // it by value because it overwrites the lines with pixel positions.
        DrawGlyph(bitmap, clip, std::move(glyph), x, baseline, metrics, style.textColor);
        x += advance;
    }
}

} // namespace

// Negative sizes become 0. Rows are padded to a multiple of 4 bytes: 5 pixels need 15 and take 16.
SystemBitmap::SystemBitmap(int newWidth, int newHeight)
    : width(std::max(newWidth, 0)), height(std::max(newHeight, 0)),
      bytesPerLine((width * bytesPerPixel + 3) & ~3),
      pixels(static_cast<std::size_t>(bytesPerLine) * static_cast<std::size_t>(height))
{}

void SystemDrawText(SystemBitmap& bitmap, const char16_t* text, int left, int top, int right, int bottom,
                    const SystemTextStyle& style)
{
    const Area clip = {std::max(left, 0), std::max(top, 0), std::min(right, bitmap.width),
                       std::min(bottom, bitmap.height)};
    if (clip.left >= clip.right || clip.top >= clip.bottom)
        return;

    const FontMetrics metrics = MeasureFont(style.font);
    // Aligned in the caller's rectangle, not in the clipped one, so text keeps its place when part
    // of it is cut off. Only one line's height counts; further lines follow below.
    std::int64_t y = Align(style.vertical, top, bottom, metrics.lineHeight);
    std::u16string_view rest = text;
    while (!rest.empty() && y < clip.bottom) {
        // Without a line break find gives the largest number, which the minimum turns into the
        // rest's length. For "ab\ncd" end is 2 and "cd" remains.
        const std::size_t end = style.singleLine ? rest.size() : std::min(rest.find(u'\n'), rest.size());
        std::u16string_view line = rest.substr(0, end);
        rest.remove_prefix(std::min(end + 1, rest.size()));
        if (line.ends_with(u'\r'))
            line.remove_suffix(1);

        std::int64_t width = 0;
        for (const char16_t character : line)
            width += AdvanceInPixels(SystemFindGlyph(character), metrics);
        const std::int64_t x = Align(style.horizontal, left, right, width);

        // The background has to come before the glyphs, and covers the width of the text only.
        if (style.opaque)
            FillArea(bitmap, clip, x, y, x + width, y + metrics.lineHeight, style.backgroundColor);
        DrawLine(bitmap, clip, line, x, y, metrics, style);
        if (style.font.underline) {
            const std::int64_t underline = y + metrics.ascent + std::lround(2.0f * metrics.scale);
            const std::int64_t thickness = std::max(1L, std::lround(2.0f * metrics.penRadius));
            FillArea(bitmap, clip, x, underline, x + width, underline + thickness, style.textColor);
        }
        y += metrics.lineHeight;
    }
}

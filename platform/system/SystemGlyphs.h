#pragma once

#include <vector>

/// The built-in face is drawn with a round pen along lines. Its units count up from the baseline: capitals
/// are 20 high.
struct SystemFace
{
    static constexpr int CapitalHeight = 20;
    static constexpr int Ascent = 26; ///< of a line above its baseline
    static constexpr int Descent = 6; ///< of a line below its baseline
    static constexpr int LineHeight = Ascent + Descent;
    static constexpr int CharacterHeight = 28; ///< of a font that is given by the height of its characters
};

struct SystemGlyphLine
{
    float x0, y0, x1, y1; ///< both ends are the same for a dot
};

struct SystemGlyph
{
    std::vector<SystemGlyphLine> lines;
    float advance = 0.0f; ///< to the next character
};

/// The lines of a character: letters with and without accents, digits and signs. Others give an empty box.
SystemGlyph SystemFindGlyph(char16_t character);

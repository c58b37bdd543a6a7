#include "platform/system/SystemGlyphs.h"

#include <algorithm>
#include <iterator>

namespace {

// A path is a list of points "x,y" that lines connect. A point in brackets bends the line between its
// neighbours towards itself; ";" lifts the pen. A path of one point is a dot.
struct GlyphPath
{
    char16_t character;
    int advance;
    const char* path;
};

struct Point
{
    float x = 0.0f;
    float y = 0.0f;
};

enum class Accent
{
    Grave,
    Acute,
    Circumflex,
    Tilde,
    Diaeresis,
    Ring,
    Cedilla,
};

struct AccentedLetter
{
    char16_t character;
    char16_t letter;
    Accent accent;
};

constexpr char16_t dotlessI = 0x131;

// In the order of the characters.
constexpr GlyphPath glyphPaths[] = {
    {u' ', 8, ""},
    {u'!', 8, "4,20 4,7;4,0"},
    {u'"', 10, "3,20 3,14;7,20 7,14"},
    {u'#', 16, "6,20 4,0;12,20 10,0;2,13 14,13;2,7 14,7"},
    {u'$', 16, "13,16 (11,19) 8,19 (3,19) 3,14 (3,11) 8,10 (13,9) 13,5 (13,1) 8,1 (4,1) 2,4;8,22 8,-2"},
    {u'%', 20,
     "5,20 (2,20) 2,16 (2,12) 5,12 (8,12) 8,16 (8,20) 5,20;15,8 (12,8) 12,4 (12,0) 15,0 (18,0) 18,4 (18,8) "
     "15,8;"
     "15,20 5,0"},
    {u'&', 18, "16,0 5,14 (3,17) 5,19 (8,21) 10,18 (11,15) 8,12 (2,9) 2,5 (2,0) 7,0 (13,0) 15,8"},
    {u'\'', 6, "3,20 3,14"},
    {u'(', 9, "7,22 (3,17) 3,9 (3,1) 7,-4"},
    {u')', 9, "2,22 (6,17) 6,9 (6,1) 2,-4"},
    {u'*', 12, "6,20 6,12;2,18 10,14;10,18 2,14"},
    {u'+', 18, "9,15 9,3;3,9 15,9"},
    {u',', 7, "4,1 4,0 2,-4"},
    {u'-', 10, "2,8 8,8"},
    {u'.', 7, "3,0"},
    {u'/', 11, "2,-2 9,21"},
    {u'0', 16, "8,20 (3,20) 3,10 (3,0) 8,0 (13,0) 13,10 (13,20) 8,20"},
    {u'1', 16, "4,16 9,20 9,0"},
    {u'2', 16, "3,15 (3,20) 8,20 (13,20) 13,15 (13,12) 10,9 3,0 13,0"},
    {u'3', 16, "3,17 (5,20) 8,20 (13,20) 13,15 (13,11) 7,11;7,11 (13,11) 13,5 (13,0) 8,0 (4,0) 2,3"},
    {u'4', 16, "11,0 11,20 2,6 14,6"},
    {u'5', 16, "12,20 4,20 3,11 (5,13) 8,13 (13,13) 13,7 (13,0) 8,0 (4,0) 2,3"},
    {u'6', 16, "12,18 (10,20) 8,20 (3,20) 3,8 (3,0) 8,0 (13,0) 13,6 (13,12) 8,12 (4,12) 3,7"},
    {u'7', 16, "3,20 13,20 (7,11) 6,0"},
    {u'8', 16,
     "8,11 (3,11) 3,16 (3,20) 8,20 (13,20) 13,16 (13,11) 8,11 (2,11) 2,5 (2,0) 8,0 (14,0) 14,5 (14,11) 8,11"},
    {u'9', 16, "4,2 (6,0) 8,0 (13,0) 13,12 (13,20) 8,20 (3,20) 3,14 (3,8) 8,8 (12,8) 13,13"},
    {u':', 7, "3,12;3,0"},
    {u';', 7, "4,12;4,1 4,0 2,-4"},
    {u'<', 18, "15,15 3,9 15,3"},
    {u'=', 18, "3,12 15,12;3,6 15,6"},
    {u'>', 18, "3,15 15,9 3,3"},
    {u'?', 14, "2,16 (3,20) 7,20 (12,20) 12,15 (12,12) 9,10 (7,8) 7,5;7,0"},
    {u'@', 24,
     "19,0 (16,-3) 11,-3 (2,-3) 2,8 (2,20) 12,20 (21,20) 21,11 (21,4) 17,4 (15,4) 15,7 16,14;"
     "15,10 (14,14) 11,14 (7,14) 7,8 (7,4) 10,4 (14,4) 15,8"},
    {u'A', 18, "2,0 9,20 16,0;4,6 14,6"},
    {u'B', 17, "3,11 9,11 (14,11) 14,16 (14,20) 9,20 3,20 3,0 10,0 (15,0) 15,5 (15,11) 9,11"},
    {u'C', 18, "16,15 (14,20) 9,20 (2,20) 2,10 (2,0) 9,0 (14,0) 16,5"},
    {u'D', 18, "3,0 3,20 8,20 (16,20) 16,10 (16,0) 8,0 3,0"},
    {u'E', 16, "14,20 3,20 3,0 14,0;3,11 13,11"},
    {u'F', 15, "14,20 3,20 3,0;3,11 12,11"},
    {u'G', 19, "16,15 (14,20) 9,20 (2,20) 2,10 (2,0) 9,0 (13,0) 16,3 16,9 10,9"},
    {u'H', 18, "3,20 3,0;15,20 15,0;3,11 15,11"},
    {u'I', 8, "4,20 4,0"},
    {u'J', 13, "10,20 10,6 (10,0) 6,0 (2,0) 2,6"},
    {u'K', 17, "3,20 3,0;15,20 3,8;7,12 15,0"},
    {u'L', 14, "3,20 3,0 13,0"},
    {u'M', 20, "3,0 3,20 10,4 17,20 17,0"},
    {u'N', 18, "3,0 3,20 15,0 15,20"},
    {u'O', 20, "10,20 (2,20) 2,10 (2,0) 10,0 (18,0) 18,10 (18,20) 10,20"},
    {u'P', 17, "3,0 3,20 9,20 (15,20) 15,14 (15,9) 9,9 3,9"},
    {u'Q', 20, "10,20 (2,20) 2,10 (2,0) 10,0 (18,0) 18,10 (18,20) 10,20;12,5 18,-1"},
    {u'R', 18, "3,0 3,20 10,20 (15,20) 15,15 (15,10) 10,10 3,10;10,10 16,0"},
    {u'S', 16, "13,17 (11,20) 8,20 (3,20) 3,15 (3,11) 8,10 (14,9) 14,5 (14,0) 8,0 (4,0) 2,3"},
    {u'T', 16, "2,20 14,20;8,20 8,0"},
    {u'U', 18, "3,20 3,7 (3,0) 9,0 (15,0) 15,7 15,20"},
    {u'V', 18, "2,20 9,0 16,20"},
    {u'W', 24, "2,20 7,0 12,19 17,0 22,20"},
    {u'X', 17, "2,20 15,0;15,20 2,0"},
    {u'Y', 18, "2,20 9,10 16,20;9,10 9,0"},
    {u'Z', 17, "3,20 14,20 2,0 15,0"},
    {u'[', 9, "7,22 3,22 3,-4 7,-4"},
    {u'\\', 11, "2,21 9,-2"},
    {u']', 9, "2,22 6,22 6,-4 2,-4"},
    {u'^', 16, "3,12 8,20 13,12"},
    {u'_', 16, "0,-4 16,-4"},
    {u'`', 9, "3,20 6,16"},
    {u'a', 15, "3,11 (4,14) 8,14 (12,14) 12,10 12,0;12,8 7,8 (2,8) 2,4 (2,0) 6,0 (10,0) 12,4"},
    {u'b', 16, "3,20 3,0;3,9 (5,14) 8,14 (13,14) 13,7 (13,0) 8,0 (5,0) 3,5"},
    {u'c', 14, "12,11 (11,14) 8,14 (2,14) 2,7 (2,0) 8,0 (11,0) 12,3"},
    {u'd', 16, "13,20 13,0;13,9 (11,14) 8,14 (3,14) 3,7 (3,0) 8,0 (11,0) 13,5"},
    {u'e', 15, "2,7 13,7 (13,14) 8,14 (2,14) 2,7 (2,0) 8,0 (11,0) 13,3"},
    {u'f', 9, "9,20 (4,21) 4,16 4,0;1,14 8,14"},
    {u'g', 16, "13,14 13,-1 (13,-6) 8,-6 (5,-6) 3,-4;13,9 (11,14) 8,14 (3,14) 3,7 (3,0) 8,0 (11,0) 13,5"},
    {u'h', 15, "3,20 3,0;3,9 (4,14) 8,14 (12,14) 12,9 12,0"},
    {u'i', 6, "3,14 3,0;3,19"},
    {u'j', 7, "4,14 4,-2 (4,-6) 1,-6;4,19"},
    {u'k', 14, "3,20 3,0;11,14 3,6;6,9 12,0"},
    {u'l', 6, "3,20 3,0"},
    {u'm', 22, "3,14 3,0;3,9 (4,14) 7,14 (11,14) 11,9 11,0;11,9 (12,14) 15,14 (19,14) 19,9 19,0"},
    {u'n', 15, "3,14 3,0;3,9 (4,14) 8,14 (12,14) 12,9 12,0"},
    {u'o', 16, "8,14 (2,14) 2,7 (2,0) 8,0 (14,0) 14,7 (14,14) 8,14"},
    {u'p', 16, "3,14 3,-6;3,9 (5,14) 8,14 (13,14) 13,7 (13,0) 8,0 (5,0) 3,5"},
    {u'q', 16, "13,14 13,-6;13,9 (11,14) 8,14 (3,14) 3,7 (3,0) 8,0 (11,0) 13,5"},
    {u'r', 10, "3,14 3,0;3,8 (4,14) 9,14"},
    {u's', 14, "11,12 (10,14) 7,14 (2,14) 2,11 (2,8) 7,7 (12,6) 12,3 (12,0) 7,0 (3,0) 2,2"},
    {u't', 9, "4,19 4,4 (4,0) 8,0;1,14 8,14"},
    {u'u', 15, "3,14 3,5 (3,0) 7,0 (11,0) 12,5;12,14 12,0"},
    {u'v', 14, "2,14 7,0 12,14"},
    {u'w', 20, "2,14 6,0 10,13 14,0 18,14"},
    {u'x', 14, "2,14 12,0;12,14 2,0"},
    {u'y', 14, "2,14 7,0;12,14 6,-3 (5,-6) 2,-6"},
    {u'z', 14, "2,14 12,14 2,0 12,0"},
    {u'{', 10, "8,22 (5,22) 5,18 5,13 (5,9) 2,9 (5,9) 5,5 5,0 (5,-4) 8,-4"},
    {u'|', 8, "4,22 4,-6"},
    {u'}', 10, "2,22 (5,22) 5,18 5,13 (5,9) 8,9 (5,9) 5,5 5,0 (5,-4) 2,-4"},
    {u'~', 18, "3,8 (5,12) 9,9 (13,6) 15,10"},
    {u'\u00a0', 8, ""},
    {u'\u00a1', 8, "4,14;4,7 4,-6"},
    {u'\u00a3', 16, "13,17 (11,20) 9,20 (5,20) 5,15 (5,6) 2,0 14,0;2,10 11,10"},
    {u'\u00a9', 22,
     "11,20 (2,20) 2,10 (2,0) 11,0 (20,0) 20,10 (20,20) 11,20;15,13 (14,15) 11,15 (7,15) 7,10 (7,5) 11,5 "
     "(14,5) "
     "15,7"},
    {u'\u00ab', 14, "7,12 2,7 7,2;12,12 7,7 12,2"},
    {u'\u00b0', 11, "5,20 (2,20) 2,17 (2,14) 5,14 (8,14) 8,17 (8,20) 5,20"},
    {u'\u00b1', 18, "9,17 9,5;3,11 15,11;3,1 15,1"},
    {u'\u00b5', 15, "3,14 3,-6;3,5 (3,0) 7,0 (11,0) 12,5;12,14 12,0"},
    {u'\u00b7', 7, "3,8"},
    {u'\u00bb', 14, "2,12 7,7 2,2;7,12 12,7 7,2"},
    {u'\u00bf', 14, "7,14;7,9 (7,6) 5,4 (2,2) 2,-1 (2,-6) 7,-6 (11,-6) 12,-2"},
    {u'\u00c6', 24, "2,0 11,20 22,20;12,20 12,0 22,0;5,6 12,6;12,11 21,11"},
    {u'\u00d0', 18, "3,0 3,20 8,20 (16,20) 16,10 (16,0) 8,0 3,0;0,10 8,10"},
    {u'\u00d7', 18, "4,14 14,4;14,14 4,4"},
    {u'\u00d8', 20, "10,20 (2,20) 2,10 (2,0) 10,0 (18,0) 18,10 (18,20) 10,20;3,-1 17,21"},
    {u'\u00de', 17, "3,20 3,0;3,16 9,16 (15,16) 15,10 (15,5) 9,5 3,5"},
    {u'\u00df', 16, "3,0 3,15 (3,20) 8,20 (12,20) 12,16 (12,12) 8,11 (14,10) 14,5 (14,0) 8,0"},
    {u'\u00e6', 24,
     "3,11 (4,14) 8,14 (12,14) 12,10 12,4 (12,0) 17,0 (20,0) 22,3;12,8 7,8 (2,8) 2,4 (2,0) 6,0 (11,0) 12,4;"
     "12,7 22,7 (22,14) 17,14 (13,14) 12,10"},
    {u'\u00f0', 16, "4,20 (13,18) 13,7 (13,0) 8,0 (2,0) 2,6 (2,12) 8,12 (12,12) 13,8;3,16 11,20"},
    {u'\u00f7', 18, "3,9 15,9;9,14;9,4"},
    {u'\u00f8', 16, "8,14 (2,14) 2,7 (2,0) 8,0 (14,0) 14,7 (14,14) 8,14;2,-1 14,15"},
    {u'\u00fe', 16, "3,20 3,-6;3,9 (5,14) 8,14 (13,14) 13,7 (13,0) 8,0 (5,0) 3,5"},
    {dotlessI, 6, "3,14 3,0"},
};

constexpr GlyphPath unknownCharacter = {0, 15, "3,18 12,18 12,0 3,0 3,18"};

constexpr AccentedLetter accentedLetters[] = {
    {u'\u00c0', u'A', Accent::Grave},         {u'\u00c1', u'A', Accent::Acute},
    {u'\u00c2', u'A', Accent::Circumflex},    {u'\u00c3', u'A', Accent::Tilde},
    {u'\u00c4', u'A', Accent::Diaeresis},     {u'\u00c5', u'A', Accent::Ring},
    {u'\u00c7', u'C', Accent::Cedilla},       {u'\u00c8', u'E', Accent::Grave},
    {u'\u00c9', u'E', Accent::Acute},         {u'\u00ca', u'E', Accent::Circumflex},
    {u'\u00cb', u'E', Accent::Diaeresis},     {u'\u00cc', u'I', Accent::Grave},
    {u'\u00cd', u'I', Accent::Acute},         {u'\u00ce', u'I', Accent::Circumflex},
    {u'\u00cf', u'I', Accent::Diaeresis},     {u'\u00d1', u'N', Accent::Tilde},
    {u'\u00d2', u'O', Accent::Grave},         {u'\u00d3', u'O', Accent::Acute},
    {u'\u00d4', u'O', Accent::Circumflex},    {u'\u00d5', u'O', Accent::Tilde},
    {u'\u00d6', u'O', Accent::Diaeresis},     {u'\u00d9', u'U', Accent::Grave},
    {u'\u00da', u'U', Accent::Acute},         {u'\u00db', u'U', Accent::Circumflex},
    {u'\u00dc', u'U', Accent::Diaeresis},     {u'\u00dd', u'Y', Accent::Acute},
    {u'\u00e0', u'a', Accent::Grave},         {u'\u00e1', u'a', Accent::Acute},
    {u'\u00e2', u'a', Accent::Circumflex},    {u'\u00e3', u'a', Accent::Tilde},
    {u'\u00e4', u'a', Accent::Diaeresis},     {u'\u00e5', u'a', Accent::Ring},
    {u'\u00e7', u'c', Accent::Cedilla},       {u'\u00e8', u'e', Accent::Grave},
    {u'\u00e9', u'e', Accent::Acute},         {u'\u00ea', u'e', Accent::Circumflex},
    {u'\u00eb', u'e', Accent::Diaeresis},     {u'\u00ec', dotlessI, Accent::Grave},
    {u'\u00ed', dotlessI, Accent::Acute},     {u'\u00ee', dotlessI, Accent::Circumflex},
    {u'\u00ef', dotlessI, Accent::Diaeresis}, {u'\u00f1', u'n', Accent::Tilde},
    {u'\u00f2', u'o', Accent::Grave},         {u'\u00f3', u'o', Accent::Acute},
    {u'\u00f4', u'o', Accent::Circumflex},    {u'\u00f5', u'o', Accent::Tilde},
    {u'\u00f6', u'o', Accent::Diaeresis},     {u'\u00f9', u'u', Accent::Grave},
    {u'\u00fa', u'u', Accent::Acute},         {u'\u00fb', u'u', Accent::Circumflex},
    {u'\u00fc', u'u', Accent::Diaeresis},     {u'\u00fd', u'y', Accent::Acute},
    {u'\u00ff', u'y', Accent::Diaeresis},
};

// Paths of the accents around the middle of the letter: above its top edge, the cedilla below the baseline.
const char* AccentPath(Accent accent)
{
    switch (accent) {
    case Accent::Grave:
        return "-3,6 1,3";
    case Accent::Acute:
        return "3,6 -1,3";
    case Accent::Circumflex:
        return "-4,3 0,6 4,3";
    case Accent::Tilde:
        return "-4,3 (-2,7) 0,4 (2,2) 4,5";
    case Accent::Diaeresis:
        return "-3,5;3,5";
    case Accent::Ring:
        return "0,7 (-2,7) -2,5 (-2,3) 0,3 (2,3) 2,5 (2,7) 0,7";
    case Accent::Cedilla:
        return "0,0 (3,-4) -1,-5";
    }
    return "";
}

int ReadNumber(const char*& text)
{
    const bool isNegative = *text == '-';
    if (isNegative)
        ++text;
    int value = 0;
    for (; *text >= '0' && *text <= '9'; ++text)
        value = value * 10 + (*text - '0');
    return isNegative ? -value : value;
}

Point ReadPoint(const char*& text)
{
    const int x = ReadNumber(text);
    ++text; // ","
    const int y = ReadNumber(text);
    return {static_cast<float>(x), static_cast<float>(y)};
}

void AppendCurve(std::vector<SystemGlyphLine>& lines, Point from, Point towards, Point to)
{
    constexpr int pieces = 6;
    Point last = from;
    for (int piece = 1; piece <= pieces; ++piece) {
        const float t = static_cast<float>(piece) / pieces;
        const float a = (1.0f - t) * (1.0f - t);
        const float b = 2.0f * t * (1.0f - t);
        const float c = t * t;
        const Point next = {a * from.x + b * towards.x + c * to.x, a * from.y + b * towards.y + c * to.y};
        lines.push_back({last.x, last.y, next.x, next.y});
        last = next;
    }
}

void AppendPath(std::vector<SystemGlyphLine>& lines, const char* path, Point offset)
{
    const std::size_t first = lines.size();
    while (*path) {
        Point last = ReadPoint(path);
        if (*path == ';' || !*path)
            lines.push_back({last.x, last.y, last.x, last.y});
        while (*path == ' ') {
            ++path;
            if (*path == '(') {
                ++path;
                const Point towards = ReadPoint(path);
                path += 2; // ") "
                const Point to = ReadPoint(path);
                AppendCurve(lines, last, towards, to);
                last = to;
            } else {
                const Point to = ReadPoint(path);
                lines.push_back({last.x, last.y, to.x, to.y});
                last = to;
            }
        }
        if (*path == ';')
            ++path;
    }
    for (std::size_t i = first; i < lines.size(); ++i) {
        SystemGlyphLine& line = lines[i];
        line = {line.x0 + offset.x, line.y0 + offset.y, line.x1 + offset.x, line.y1 + offset.y};
    }
}

template <class Row, std::size_t count>
const Row* FindRow(const Row (&rows)[count], char16_t character)
{
    const Row* row =
        std::lower_bound(std::begin(rows), std::end(rows), character,
                         [](const Row& each, char16_t wanted) { return each.character < wanted; });
    return row != std::end(rows) && row->character == character ? row : nullptr;
}

} // namespace

SystemGlyph SystemFindGlyph(char16_t character)
{
    const AccentedLetter* accented = FindRow(accentedLetters, character);
    const GlyphPath* found = FindRow(glyphPaths, accented ? accented->letter : character);
    const GlyphPath& letter = found ? *found : unknownCharacter;

    SystemGlyph glyph;
    glyph.advance = static_cast<float>(letter.advance);
    AppendPath(glyph.lines, letter.path, {});
    if (accented) {
        const bool isCapital = accented->letter <= u'Z';
        const int top = isCapital ? SystemFace::CapitalHeight : 14;
        const int base = accented->accent == Accent::Cedilla ? 0 : top;
        AppendPath(glyph.lines, AccentPath(accented->accent),
                   {glyph.advance / 2.0f, static_cast<float>(base)});
    }
    return glyph;
}

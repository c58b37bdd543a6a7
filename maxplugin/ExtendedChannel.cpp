/*
 * Decides which parts of a three-part map value fill the components of an exported channel. The
 * selection comes either from a text, through ParseExtendedChannel, or from the mesh itself,
 * through FindVaryingComponents. Value then applies it to one corner's value, and Letter names a
 * component's choice.
 */
#include "maxplugin/ExtendedChannel.h"

#include "mathlib/containers/JxString.h"
#include "maxplugin/MeshCorners.h"

#include <algorithm>

float ExtendedChannel::Value(int component, const Point3& value) const
{
    switch (components[static_cast<std::size_t>(component)]) {
    case First:
        return value.x;
    case Second:
        return value.y;
    case Third:
        return value.z;
    case Mean:
        return (value.x + value.y + value.z) / 3.0f;
    case One:
        return 1.0f;
    case Zero:
        break;
    }
    return 0.0f;
}

char ExtendedChannel::Letter(int component) const
{
    // The enumerators serve as positions in this string, so their order must match its letters.
    return "RGBM01"[components[static_cast<std::size_t>(component)]];
}

ExtendedChannel ParseExtendedChannel(const std::string& text, int& badComponent)
{
    constexpr const char* Keyword = "float";
    constexpr std::size_t KeywordLength = 5;
    constexpr std::size_t MostCharacters = 5;
    constexpr const char* Letters = "xrygzbm01";
    // Goes with Letters place by place: x and r both mean First, and so on. A change to one needs
    // the same change in the other.
    constexpr ExtendedChannel::Component Meaning[] = {
        ExtendedChannel::First,  ExtendedChannel::First, ExtendedChannel::Second,
        ExtendedChannel::Second, ExtendedChannel::Third, ExtendedChannel::Third,
        ExtendedChannel::Mean,   ExtendedChannel::Zero,  ExtendedChannel::One};

    badComponent = -1;
    std::string lower = text;
    std::ranges::transform(lower, lower.begin(), JxLowerCase);
    ExtendedChannel format;
    const std::size_t keyword = lower.find(Keyword);
    if (keyword == std::string::npos)
        return format;
    // Five characters leave room for a space and four letters: "float xyz1" gives " xyz1", then
    // First, Second, Third and One.
    std::string names = lower.substr(keyword + KeywordLength, MostCharacters);
    if (!names.empty() && names.front() == ' ')
        names.erase(0, 1);
    for (const char c : names) {
        if (c == ' ' || format.dimension == static_cast<int>(format.components.size()))
            break;
        const std::size_t letter = std::string(Letters).find(c);
        if (letter == std::string::npos) {
            // The components read before the bad one remain. "float xq" ends with dimension 1,
            // badComponent 1 and the unknown character q, in lower case.
            badComponent = format.dimension;
            format.unknownCharacter = c;
            break;
        }
        format.components[static_cast<std::size_t>(format.dimension++)] = Meaning[letter];
    }
    return format;
}

ExtendedChannel FindVaryingComponents(const MapChannel& channel, int faceCount)
{
    ExtendedChannel format;
    format.components = {ExtendedChannel::First, ExtendedChannel::Second, ExtendedChannel::Third,
                         ExtendedChannel::Zero};
    // Corner 0 of face 0 is read even when faceCount is 0. The other corners are compared with it
    // exactly, without a tolerance.
    const Point3 first = CornerValue(channel, 0, 0);
    // The dimension only grows, up to the last component that varies. If z alone varies it becomes
    // 3, and the constant x and y are kept, since components can't be skipped.
    const auto include = [&format](int dimension, bool varies) {
        if (varies && dimension > format.dimension)
            format.dimension = dimension;
    };
    for (int face = 0; face < faceCount; ++face) {
        for (int corner = 0; corner < 3; ++corner) {
            const Point3 value = CornerValue(channel, face, corner);
            include(1, value.x != first.x);
            include(2, value.y != first.y);
            include(3, value.z != first.z);
        }
    }
    return format;
}

/*
 * Turns float colours into packed 32-bit words and back. The JxColor packers clamp through ToByte,
 * which cuts off the fraction; JxComponentsToArgb doesn't clamp and cuts red and green by masking.
 */
#include "mathlib/pictures/JxColor.h"

#include <cmath>

namespace {

std::uint32_t ToByte(float component)
{
    // The later cast truncates: 0.5 gives 127.5 and so 127.
    const float scaled = component * 255.0f;
    if (!(scaled > 0.0f)) // also when it is not a number
        return 0;
    return scaled < 255.0f ? static_cast<std::uint32_t>(scaled) : 255;
}

std::uint32_t RoundToWord(float value)
{
    // The bound keeps lrint within a 32-bit long; larger values and NaN give 0.
    return std::abs(value) < 0x1p31f ? static_cast<std::uint32_t>(std::lrint(value)) : 0;
}

} // namespace

JxColor JxColor::FromARGB(std::uint32_t packed)
{
    const auto component = [packed](int shift) {
        return static_cast<float>(packed >> shift & 0xFF) / 255.0f;
    };
    return {component(16), component(8), component(0), component(24)};
}

std::uint32_t JxColorToArgb(const JxColor& color)
{
    return ToByte(color.a) << 24 | ToByte(color.r) << 16 | ToByte(color.g) << 8 | ToByte(color.b);
}

std::uint32_t JxColorToAbgr(const JxColor& color)
{
    return ToByte(color.a) << 24 | ToByte(color.b) << 16 | ToByte(color.g) << 8 | ToByte(color.r);
}

std::uint32_t JxComponentsToArgb(float r, float g, float b, float a)
{
    // Each component is scaled right into its place in the word.
    return RoundToWord(a * 255.0f) << 24 | (RoundToWord(r * 0xFF0000) & 0xFF0000) |
           (RoundToWord(g * 0xFF00) & 0xFF00) | (RoundToWord(b * 255.0f) & 0xFF);
}

#pragma once

#include <cstdint>

/// Red, green, blue and alpha, each nominally in 0..1.
struct JxColor
{
    float r = 0.0f;
    float g = 0.0f;
    float b = 0.0f;
    float a = 0.0f;

    /// From an A8R8G8B8 word.
    static JxColor FromARGB(std::uint32_t packed);

    friend constexpr bool operator==(const JxColor&, const JxColor&) = default;
};

/// A8R8G8B8. Components are clamped to 0..1.
std::uint32_t JxColorToArgb(const JxColor& color);

/// A8B8G8R8: red in the low byte. Components are clamped to 0..1.
std::uint32_t JxColorToAbgr(const JxColor& color);

/// A8R8G8B8 for components known to lie in 0..1: others wrap around in their byte. Red and green lose their
/// fraction, blue and alpha are rounded.
std::uint32_t JxComponentsToArgb(float r, float g, float b, float a);

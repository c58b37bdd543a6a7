#pragma once

#include "mathlib/math/JxVector.h"

#include <cstdint>

/// Rectangle on the screen: y grows downward.
struct JxRect
{
    float left = 0.0f;
    float top = 0.0f;
    float right = 0.0f;
    float bottom = 0.0f;

    constexpr float Width() const { return right - left; }
    constexpr float Height() const { return bottom - top; }
    constexpr float MidX() const { return (left + right) * 0.5f; }
    constexpr float MidY() const { return (top + bottom) * 0.5f; }
    constexpr bool IsAllZero() const { return *this == JxRect{}; }

    /// Points on the border are inside.
    constexpr bool ContainsPoint(const JxVec2& point) const
    {
        return left <= point.x && point.x <= right && top <= point.y && point.y <= bottom;
    }

    /// Shrinks to the part inside the other rectangle. False, and nothing changes, when they don't overlap.
    constexpr bool ClipTo(const JxRect& other);

    /// The point at a fraction of the width (x) and of the height (y).
    constexpr JxVec2 PointAtFractions(const JxVec2& fractions) const
    {
        return {left + Width() * fractions.x, top + Height() * fractions.y};
    }

    /// This rectangle in fractions of the reference; 0 along a side on which the reference has no extent.
    [[nodiscard]] constexpr JxRect ToFractionsOf(const JxRect& reference) const;

    /// The inverse of ToFractionsOf.
    [[nodiscard]] constexpr JxRect FromFractionsOf(const JxRect& reference) const;

    friend constexpr bool operator==(const JxRect&, const JxRect&) = default;
};

struct JxIntRect
{
    std::int32_t left = 0;
    std::int32_t top = 0;
    std::int32_t right = 0;
    std::int32_t bottom = 0;

    static constexpr JxIntRect FromSize(std::int32_t x, std::int32_t y, std::int32_t width,
                                        std::int32_t height)
    {
        return {x, y, x + width, y + height};
    }

    /// Points on the border are inside.
    constexpr bool Contains(std::int32_t x, std::int32_t y) const
    {
        return left <= x && x <= right && top <= y && y <= bottom;
    }

    friend constexpr bool operator==(const JxIntRect&, const JxIntRect&) = default;
};

constexpr bool JxRect::ClipTo(const JxRect& other)
{
    if (other.right <= left || other.left > right || other.bottom <= top || other.top > bottom)
        return false;
    left = left < other.left ? other.left : left;
    top = top < other.top ? other.top : top;
    right = right > other.right ? other.right : right;
    bottom = bottom > other.bottom ? other.bottom : bottom;
    return true;
}

constexpr JxRect JxRect::ToFractionsOf(const JxRect& reference) const
{
    const auto fraction = [](float part, float whole) { return whole != 0.0f ? part / whole : 0.0f; };
    JxRect result;
    result.left = fraction(left - reference.left, reference.Width());
    result.top = fraction(top - reference.top, reference.Height());
    result.right = result.left + fraction(Width(), reference.Width());
    result.bottom = result.top + fraction(Height(), reference.Height());
    return result;
}

constexpr JxRect JxRect::FromFractionsOf(const JxRect& reference) const
{
    JxRect result;
    result.left = left * reference.Width() + reference.left;
    result.top = top * reference.Height() + reference.top;
    result.right = result.left + Width() * reference.Width();
    result.bottom = result.top + Height() * reference.Height();
    return result;
}

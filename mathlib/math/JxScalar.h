#pragma once

#include <bit>
#include <cstdint>
#include <type_traits>

/// Tolerance of the geometric tests: 2^-23.
inline constexpr float JxEpsilon = 1.1920929e-7f;

constexpr float JxAbs(float value)
{
    return value < 0.0f ? -value : value;
}

/// The smaller of two values; the second when they are equal.
template <class T>
constexpr const T& JxMin(const T& a, const T& b)
{
    return a < b ? a : b;
}

/// The larger of two values; the second when they are equal.
template <class T>
constexpr const T& JxMax(const T& a, const T& b)
{
    return b < a ? a : b;
}

/// Brings the value into low..high, in place.
template <class T>
constexpr void JxClamp(T& value, std::type_identity_t<T> low, std::type_identity_t<T> high)
{
    if (value < low)
        value = low;
    else if (high < value)
        value = high;
}

template <class T>
constexpr void JxSwap(T& a, T& b)
{
    T kept = static_cast<T&&>(a);
    a = static_cast<T&&>(b);
    b = static_cast<T&&>(kept);
}

/// The smallest power of two that is not below the value; 0 for 0 and when it doesn't fit in 32 bits.
constexpr std::uint32_t JxNextPowerOfTwo(std::uint32_t value)
{
    return value == 0 || value > 0x80000000u ? 0 : std::bit_ceil(value);
}

/*
 * Provides float vectors of two, three and four components with arithmetic, dot and cross
 * products, length and normalisation. The compound operators hold the component arithmetic, and
 * the binary ones apply them to a copy of their vector operand. Functions that take a square root
 * are inline rather than constexpr. The named functions at the end wrap the same operations for
 * callers that want the output as first argument.
 */
#pragma once

#include <cmath>

struct JxPackedNormal;

struct JxVec2
{
    float x = 0.0f;
    float y = 0.0f;

    /// Component by axis, 0 or 1.
    constexpr float& operator[](int axis) { return axis == 0 ? x : y; }
    // Any axis but 0 gives y: the index isn't checked.
    constexpr float operator[](int axis) const { return axis == 0 ? x : y; }

    // The braces build a complete vector before the assignment, so other may be this same vector.
    constexpr JxVec2& operator+=(const JxVec2& other) { return *this = {x + other.x, y + other.y}; }
    constexpr JxVec2& operator-=(const JxVec2& other) { return *this = {x - other.x, y - other.y}; }
    // The factor is a copy, so v *= v.x scales y by the old x too.
    constexpr JxVec2& operator*=(float factor) { return *this = {x * factor, y * factor}; }
    // A divisor of 0 isn't caught: the components become infinite or NaN.
    constexpr JxVec2& operator/=(float divisor) { return *this = {x / divisor, y / divisor}; }

    friend constexpr bool operator==(const JxVec2&, const JxVec2&) = default;
};

constexpr JxVec2 operator+(JxVec2 a, const JxVec2& b)
{
    return a += b;
}
constexpr JxVec2 operator-(JxVec2 a, const JxVec2& b)
{
    return a -= b;
}
constexpr JxVec2 operator-(const JxVec2& v)
{
    return {-v.x, -v.y};
}
constexpr JxVec2 operator*(JxVec2 v, float factor)
{
    return v *= factor;
}
constexpr JxVec2 operator*(float factor, JxVec2 v)
{
    return v *= factor;
}
constexpr JxVec2 operator/(JxVec2 v, float divisor)
{
    return v /= divisor;
}

// The strided transforms read x, y and z at bytes 0, 4 and 8 of an element, so the order of these
// members matters.
struct JxVec3
{
    float x = 0.0f;
    float y = 0.0f;
    float z = 0.0f;

    /// Component by axis, 0 to 2.
    constexpr float& operator[](int axis) { return axis == 0 ? x : axis == 1 ? y : z; }
    constexpr float operator[](int axis) const { return axis == 0 ? x : axis == 1 ? y : z; }

    constexpr JxVec3& operator+=(const JxVec3& other)
    {
        return *this = {x + other.x, y + other.y, z + other.z};
    }
    constexpr JxVec3& operator-=(const JxVec3& other)
    {
        return *this = {x - other.x, y - other.y, z - other.z};
    }
    constexpr JxVec3& operator*=(float factor) { return *this = {x * factor, y * factor, z * factor}; }
    constexpr JxVec3& operator/=(float divisor) { return *this = {x / divisor, y / divisor, z / divisor}; }

    /// Scales to unit length. The zero vector stays zero.
    void Normalize();

    static JxVec3 FromPackedNormal(const JxPackedNormal& packed);

    /// Exact: no tolerance.
    friend constexpr bool operator==(const JxVec3&, const JxVec3&) = default;
};

constexpr JxVec3 operator+(JxVec3 a, const JxVec3& b)
{
    return a += b;
}
constexpr JxVec3 operator-(JxVec3 a, const JxVec3& b)
{
    return a -= b;
}
constexpr JxVec3 operator-(const JxVec3& v)
{
    return {-v.x, -v.y, -v.z};
}
constexpr JxVec3 operator*(JxVec3 v, float factor)
{
    return v *= factor;
}
constexpr JxVec3 operator*(float factor, JxVec3 v)
{
    return v *= factor;
}
constexpr JxVec3 operator/(JxVec3 v, float divisor)
{
    return v /= divisor;
}

struct JxVec4
{
    float x = 0.0f;
    float y = 0.0f;
    float z = 0.0f;
    float w = 0.0f;

    /// Component by axis, 0 to 3.
    constexpr float& operator[](int axis) { return axis == 0 ? x : axis == 1 ? y : axis == 2 ? z : w; }
    // Any axis outside 0 to 2 gives w.
    constexpr float operator[](int axis) const { return axis == 0 ? x : axis == 1 ? y : axis == 2 ? z : w; }

    constexpr JxVec4& operator+=(const JxVec4& other)
    {
        return *this = {x + other.x, y + other.y, z + other.z, w + other.w};
    }
    constexpr JxVec4& operator-=(const JxVec4& other)
    {
        return *this = {x - other.x, y - other.y, z - other.z, w - other.w};
    }
    constexpr JxVec4& operator*=(float factor)
    {
        return *this = {x * factor, y * factor, z * factor, w * factor};
    }
    constexpr JxVec4& operator/=(float divisor)
    {
        return *this = {x / divisor, y / divisor, z / divisor, w / divisor};
    }

    // Exact, as for JxVec3: 0 equals -0, and a NaN equals nothing, itself included.
    friend constexpr bool operator==(const JxVec4&, const JxVec4&) = default;
};

constexpr JxVec4 operator+(JxVec4 a, const JxVec4& b)
{
    return a += b;
}
constexpr JxVec4 operator-(JxVec4 a, const JxVec4& b)
{
    return a -= b;
}
constexpr JxVec4 operator-(const JxVec4& v)
{
    return {-v.x, -v.y, -v.z, -v.w};
}
constexpr JxVec4 operator*(JxVec4 v, float factor)
{
    return v *= factor;
}
constexpr JxVec4 operator*(float factor, JxVec4 v)
{
    return v *= factor;
}
constexpr JxVec4 operator/(JxVec4 v, float divisor)
{
    return v /= divisor;
}

// Also stands for "no direction": JxNormalizeVec3 answers a vector equal to it for zero input, and
// the quaternion code tests for that exactly.
inline constexpr JxVec3 JxZeroVec3{0.0f, 0.0f, 0.0f};
inline constexpr JxVec3 JxAxisX{1.0f, 0.0f, 0.0f};
inline constexpr JxVec3 JxAxisY{0.0f, 1.0f, 0.0f};
inline constexpr JxVec3 JxAxisZ{0.0f, 0.0f, 1.0f};

// Zero for perpendicular vectors; for unit vectors it is the cosine of the angle between them.
constexpr float JxDotVec3(const JxVec3& a, const JxVec3& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z;
}

// X × Y gives Z, and swapping the inputs flips the sign. Parallel inputs give zero, apart from
// rounding.
constexpr JxVec3 JxCrossVec3(const JxVec3& a, const JxVec3& b)
{
    return {a.y * b.z - a.z * b.y, a.z * b.x - a.x * b.z, a.x * b.y - a.y * b.x};
}

inline float JxLengthVec3(const JxVec3& v)
{
    // In double precision, so that no finite vector is too long or too short to be measured.
    const double x = v.x, y = v.y, z = v.z;
    return static_cast<float>(std::sqrt(x * x + y * y + z * z));
}

/// A copy of unit length; zero for the zero vector.
inline JxVec3 JxNormalizeVec3(const JxVec3& v)
{
    const double x = v.x, y = v.y, z = v.z;
    // In float, the square of 1e-30 would round to 0 and a valid direction would be lost. In
    // double it is 1e-60, so the test below holds only for the zero vector.
    const double squaredLength = x * x + y * y + z * z;
    if (squaredLength == 0.0)
        return v;
    // For (3, 0, 4) the squared length is 25, the inverse 0.2 and the result (0.6, 0, 0.8).
    const double inverse = 1.0 / std::sqrt(squaredLength);
    return {static_cast<float>(x * inverse), static_cast<float>(y * inverse),
            static_cast<float>(z * inverse)};
}

inline void JxVec3::Normalize()
{
    *this = JxNormalizeVec3(*this);
}

// The same operations with the output first, which may be one of the inputs. They answer the output.
constexpr JxVec3& JxAddVec3(JxVec3& out, const JxVec3& a, const JxVec3& b)
{
    return out = a + b;
}
constexpr JxVec3& JxSubtractVec3(JxVec3& out, const JxVec3& a, const JxVec3& b)
{
    return out = a - b;
}
constexpr JxVec3& JxScaleVec3(JxVec3& out, const JxVec3& v, float factor)
{
    return out = v * factor;
}
constexpr JxVec3& JxDivideVec3(JxVec3& out, const JxVec3& v, float divisor)
{
    return out = v / divisor;
}
constexpr JxVec3& JxCrossVec3(JxVec3& out, const JxVec3& a, const JxVec3& b)
{
    // The cross product is complete before out changes. Writing it component by component would
    // spoil it when out is a or b, since y needs the old x.
    return out = JxCrossVec3(a, b);
}
inline JxVec3& JxNormalizeVec3(JxVec3& out, const JxVec3& v)
{
    return out = JxNormalizeVec3(v);
}

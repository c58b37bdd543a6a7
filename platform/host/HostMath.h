#pragma once

#include "platform/host/HostApi.h"

#include <array>
#include <limits>

// Z is up and the axes are right-handed. Vectors are rows: a point is transformed by what stands next to it
// first, so "a * b" turns by a and then by b, for matrices and for quaternions.

/// Ticks, 4800 a second.
using TimeValue = int;
inline constexpr TimeValue TicksPerSecond = 4800;

/// A span of time with both its ends.
struct HOST_API Interval
{
    TimeValue start = 0;
    TimeValue end = 0;

    static constexpr Interval Forever()
    {
        return {std::numeric_limits<TimeValue>::min(), std::numeric_limits<TimeValue>::max()};
    }
    static constexpr Interval Instant(TimeValue t) { return {t, t}; }

    bool IsEmpty() const { return start > end; }
    bool Contains(TimeValue t) const { return start <= t && t <= end; }
    bool Covers(const Interval& other) const { return start <= other.start && other.end <= end; }
    /// What both have in common; empty when that is nothing.
    Interval Intersect(const Interval& other) const;

    friend bool operator==(const Interval&, const Interval&) = default;
};

/// Components from 0 to 1.
struct Color
{
    float r = 0;
    float g = 0;
    float b = 0;
    friend bool operator==(const Color&, const Color&) = default;
};

struct HOST_API Point3
{
    float x = 0;
    float y = 0;
    float z = 0;

    float Length() const;
    /// The same direction with length 1; the zero vector stays as it is.
    Point3 Normalized() const;

    Point3 operator-() const { return {-x, -y, -z}; }
    Point3& operator+=(const Point3& other);
    friend Point3 operator+(const Point3& a, const Point3& b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
    friend Point3 operator-(const Point3& a, const Point3& b) { return {a.x - b.x, a.y - b.y, a.z - b.z}; }
    friend Point3 operator*(const Point3& a, float factor)
    {
        return {a.x * factor, a.y * factor, a.z * factor};
    }
    friend bool operator==(const Point3&, const Point3&) = default;
};

HOST_API float DotProduct(const Point3& a, const Point3& b);
HOST_API Point3 CrossProduct(const Point3& a, const Point3& b);

/// A turn by an angle in radians about an axis of length 1.
struct AngleAxis
{
    float angle = 0;
    Point3 axis{0, 0, 1};
    friend bool operator==(const AngleAxis&, const AngleAxis&) = default;
};

/// A rotation: (axis * sin(angle / 2), cos(angle / 2)).
struct HOST_API Quat
{
    float x = 0;
    float y = 0;
    float z = 0;
    float w = 1;

    /// The axis is normalised first.
    static Quat FromAngleAxis(float angle, const Point3& axis);

    Quat Inverse() const;
    Quat Normalized() const;
    /// Whether it turns nothing by more than about the tolerance in radians. Both signs of w count.
    bool IsIdentity(float tolerance = 1e-5f) const;

    friend bool operator==(const Quat&, const Quat&) = default;
};

/// Turns by a first, then by b.
HOST_API Quat operator*(const Quat& a, const Quat& b);
/// From a (u = 0) to b (u = 1) the short way round.
HOST_API Quat Slerp(const Quat& a, const Quat& b, float u);

/// Factors along the three axes of an orientation.
struct ScaleValue
{
    Point3 factors{1, 1, 1};
    Quat orientation{};
    friend bool operator==(const ScaleValue&, const ScaleValue&) = default;
};

/// Three axis rows and a translation row.
struct HOST_API Matrix3
{
    std::array<Point3, 4> rows{Point3{1, 0, 0}, Point3{0, 1, 0}, Point3{0, 0, 1}, Point3{0, 0, 0}};

    static Matrix3 Rotation(const Quat& rotation);
    static Matrix3 Translation(const Point3& offset);
    static Matrix3 Scaling(const ScaleValue& scale);

    // These three act before what the matrix already does.
    void PreTranslate(const Point3& offset);
    void PreRotateMatrix(const Quat& rotation);
    void ApplyScaling(const ScaleValue& scale);

    /// The identity for a matrix without inverse, as below a parent that is scaled to nothing.
    Matrix3 Inverse() const;
    float Determinant() const;
    /// Without the translation.
    Point3 TransformVector(const Point3& vector) const;

    friend bool operator==(const Matrix3&, const Matrix3&) = default;
};

HOST_API Matrix3 operator*(const Matrix3& a, const Matrix3& b);
HOST_API Point3 operator*(const Point3& point, const Matrix3& matrix);

/// The parts of an affine matrix: sign * (U * K * transposed U) * R, then the translation, where U and R are
/// the matrices of the stretch rotation and the rotation and K holds the scale factors.
struct AffineParts
{
    Point3 translation;
    Quat rotation;
    Quat stretchRotation;
    Point3 scale{1, 1, 1};
    float sign = 1; ///< -1 for a matrix that mirrors
};

HOST_API void decomp_affine(const Matrix3& matrix, AffineParts& parts);

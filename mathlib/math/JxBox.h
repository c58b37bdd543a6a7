#pragma once

#include "mathlib/math/JxVector.h"

#include <cstdint>

struct JxMat4;
struct JxRect;

/// On which side of a box something lies; 0 for inside or overlapping.
struct JxBoxSides
{
    enum : std::uint32_t
    {
        BelowX = 0x10,
        AboveX = 0x20,
        AboveY = 0x40,
        BelowY = 0x80,
        AboveZ = 0x100,
        BelowZ = 0x200,
    };
};

/// Axis-aligned box, maximum corner first. A new one is empty: growing it by a point gives that point.
struct JxBox
{
    JxVec3 max{-1e6f, -1e6f, -1e6f};
    JxVec3 min{1e6f, 1e6f, 1e6f};

    /// False for an empty box.
    constexpr bool IsValid() const { return min.x <= max.x && min.y <= max.y && min.z <= max.z; }
    constexpr JxVec3 Center() const { return (max + min) * 0.5f; }
    constexpr JxVec3 HalfSize() const { return (max - min) * 0.5f; }

    void GrowToPoint(const JxVec3& point);
    void GrowToBox(const JxBox& other);
    /// Moves every side outward.
    void Inflate(float amount);

    /// What lies on the boundary is inside.
    bool ContainsPoint(const JxVec3& point) const;
    bool ContainsBox(const JxBox& other) const;

    /// JxBoxSides of a point; 0 on the boundary.
    std::uint32_t ClassifyPoint(const JxVec3& point) const;
    /// JxBoxSides of a box; 0 along an axis on which the two touch.
    std::uint32_t ClassifyBox(const JxBox& other) const;

    /// -1 when this box stands in front of the other as seen from the viewpoint, 1 when the other stands in
    /// front, 0 when neither hides the other for certain.
    int CompareSeenFrom(const JxBox& other, const JxVec3& viewpoint) const;

    /// Becomes the box around the transformed source, which may be this box.
    void SetTransformed(const JxBox& source, const JxMat4& matrix);

    friend constexpr bool operator==(const JxBox&, const JxBox&) = default;
};

/// The planes of the view that a point in clip space lies beyond. Mind that the bits along z are the reverse
/// of those in JxBoxSides.
struct JxClipFlags
{
    enum : std::uint32_t
    {
        Left = 0x10,
        Right = 0x20,
        Top = 0x40,
        Bottom = 0x80,
        Near = 0x100,
        Far = 0x200,
        All = 0x3F0,
    };
};

std::uint32_t JxGetClipFlags(const JxVec4& point);

/// Projects a box with a matrix that leads to clip space. False when all corners lie beyond one plane.
///
/// anyCorner and allCorners receive the JxClipFlags that at least one corner and that every corner has. When
/// the box may be visible, the rectangle around it is written to screen; where it reaches behind the near
/// plane, the rectangle reaches to the viewport's edge. The viewport may be null when screen is.
bool JxProjectBoxToScreen(const JxMat4& matrix, const JxBox& box, const JxRect* viewport, JxRect* screen,
                          std::uint32_t& anyCorner, std::uint32_t& allCorners);

/// Smallest and largest depth (z / w, 0 behind the eye) of the corners of a box in clip space.
void JxBoxDepthRange(const JxMat4& matrix, const JxBox& box, float& nearest, float& farthest);

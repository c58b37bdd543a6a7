#pragma once

#include "mathlib/math/JxBox.h"
#include "mathlib/math/JxVector.h"

/// The points p with normal · p + d = 0. The front side is the one that the normal points to.
struct JxPlane
{
    JxVec3 normal;
    float d = 0.0f;

    static constexpr JxPlane FromNormalAndPoint(const JxVec3& normal, const JxVec3& point)
    {
        return {normal, -JxDotVec3(normal, point)};
    }

    /// Positive on the front side; in units of the normal's length.
    constexpr float DistanceTo(const JxVec3& point) const { return JxDotVec3(normal, point) + d; }

    /// Distance of the box's nearest corner, negative for a box behind the plane; 0 when the box straddles
    /// it.
    constexpr float DistanceToBox(const JxBox& box) const;

    friend constexpr bool operator==(const JxPlane&, const JxPlane&) = default;
};

constexpr float JxPlane::DistanceToBox(const JxBox& box) const
{
    const JxVec3 hindmost{normal.x < 0.0f ? box.max.x : box.min.x, normal.y < 0.0f ? box.max.y : box.min.y,
                          normal.z < 0.0f ? box.max.z : box.min.z};
    if (const float distance = DistanceTo(hindmost); distance > 0.0f)
        return distance;
    const JxVec3 foremost{normal.x < 0.0f ? box.min.x : box.max.x, normal.y < 0.0f ? box.min.y : box.max.y,
                          normal.z < 0.0f ? box.min.z : box.max.z};
    const float distance = DistanceTo(foremost);
    return distance < 0.0f ? distance : 0.0f;
}

/*
 * Derives the planes and corner points of a view from its eye, axes and extents. Both methods
 * start from the same four vectors from the eye to the near corners, and stretch them by
 * farOverNear to reach the far side. UpdatePlanes stores that ratio, so GetCorners needs it to
 * have run since the distances last changed.
 */
#include "mathlib/math/JxFrustum.h"

#include <array>

namespace {

/// From the eye to the corners of the near rectangle: left bottom, left top, right top, right bottom.
std::array<JxVec3, 4> CornerDirections(const JxFrustum& frustum)
{
    const JxVec3 side = frustum.right * frustum.rightExtent;
    const JxVec3 rise = frustum.up * frustum.upExtent;
    const JxVec3 ahead = frustum.direction * frustum.nearDistance;
    return {ahead - side - rise, ahead - side + rise, ahead + side + rise, ahead + side - rise};
}

} // namespace

void JxFrustum::UpdatePlanes()
{
    farOverNear = farDistance / nearDistance;
    farWidth = -2.0f * rightExtent * farDistance;
    farHeight = -2.0f * upExtent * farDistance;

    const auto [leftBottom, leftTop, rightTop, rightBottom] = CornerDirections(*this);
    // Two neighbouring edges from the eye span a side plane. Their order turns the normal outward
    // as long as right × up points along direction.
    const auto sidePlane = [this](const JxVec3& edge, const JxVec3& nextEdge) {
        return JxPlane::FromNormalAndPoint(JxNormalizeVec3(JxCrossVec3(edge, nextEdge)), origin + edge);
    };
    planes[Left] = sidePlane(leftBottom, leftTop);
    planes[Right] = sidePlane(rightTop, rightBottom);
    planes[Top] = sidePlane(leftTop, rightTop);
    planes[Bottom] = sidePlane(rightBottom, leftBottom);
    planes[Near] = JxPlane::FromNormalAndPoint(-direction, origin + leftBottom);
    planes[Far] = JxPlane::FromNormalAndPoint(direction, origin + rightTop * farOverNear);
}

JxVec3* JxFrustum::GetCorners(JxVec3 corners[8]) const
{
    const std::array<JxVec3, 4> directions = CornerDirections(*this);
    for (int i = 0; i < 4; ++i) {
        corners[i] = origin + directions[i];
        corners[i + 4] = origin + directions[i] * farOverNear;
    }
    return corners;
}

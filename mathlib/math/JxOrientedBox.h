#pragma once

#include "mathlib/math/JxBox.h"
#include "mathlib/math/JxMat4.h"

struct JxOrientedBox
{
    JxVec3 center;
    JxVec3 axes[3] = {JxAxisX, JxAxisY, JxAxisZ}; ///< unit length, at right angles to each other
    float halfExtents[3] = {};                    ///< in the order of the axes
};

/// True also when they touch.
bool JxBoxIntersectsOrientedBox(const JxBox& box, const JxOrientedBox& oriented);

/// Fits a box along the principal axes of points that stand stride bytes apart. Rows 0 to 2 of the result are
/// its axes, as long as half the extent plus the margin; row 3 is its centre.
///
/// False without points, which leaves the matrix as it was, and for a box that is not finite or reaches
/// beyond 1e6.
bool JxFitOrientedBox(const JxVec3* points, std::uint32_t stride, int count, JxMat4& result, float margin);

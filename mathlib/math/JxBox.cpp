/*
 * Grows, compares and transforms axis-aligned boxes and projects them to the screen. The point
 * versions of the box operations pass a box of zero size, so both follow the same rules at the
 * edges. The projections share ProjectCorners, which leaves the corners undivided, as w is needed
 * to tell what lies in front of the eye. JxProjectBoxToScreen first tries to reject the box by its
 * clip flags and only then divides by w to find a rectangle.
 */
#include "mathlib/math/JxBox.h"

#include "mathlib/math/JxMat4.h"
#include "mathlib/math/JxRect.h"
#include "mathlib/math/JxScalar.h"
#include "mathlib/math/JxTransform.h"

#include <array>

namespace {

using Corners = std::array<JxVec4, 8>;

Corners ProjectCorners(const JxMat4& matrix, const JxBox& box)
{
    Corners corners;
    for (int i = 0; i < 8; ++i) {
        // The bits of i choose the sides: 5 is binary 101 and gives max x, min y and max z.
        const JxVec3 corner{i & 1 ? box.max.x : box.min.x, i & 2 ? box.max.y : box.min.y,
                            i & 4 ? box.max.z : box.min.z};
        JxTransformPointToVec4(corners[i], matrix, corner);
    }
    return corners;
}

/// The rectangle around the corners in front of the eye.
JxRect ScreenRectOf(const Corners& corners, const JxRect& viewport)
{
    const float halfWidth = viewport.Width() * 0.5f;
    const float halfHeight = viewport.Height() * 0.5f;
    // Begins inside out, so that a single corner can set all four sides. It stays inside out when
    // no corner is in front.
    JxRect rect{1e6f, 1e6f, -1e6f, -1e6f};
    for (const JxVec4& corner : corners) {
        // Written this way round, the test also skips a w that is not a number.
        if (!(corner.w > 0.0f))
            continue;
        const float x = viewport.left + halfWidth + halfWidth * corner.x / corner.w;
        // Screen y grows downwards, hence the minus. In a viewport of 800 by 600 at 0, 0 a corner
        // with x = 1, y = 1 and w = 2 lands at 600, 150.
        const float y = viewport.top + halfHeight - halfHeight * corner.y / corner.w;
        rect = {JxMin(rect.left, x), JxMin(rect.top, y), JxMax(rect.right, x), JxMax(rect.bottom, y)};
    }
    return rect;
}

/// Whether the other box and the viewer are both beyond the same side of a box, which then can't hide it.
bool IsClearOf(const JxBox& box, const JxBox& other, const JxVec3& viewpoint)
{
    constexpr float Sunk = 0.01f; // part of its size by which the other may reach in
    for (int axis = 0; axis < 3; ++axis) {
        // With box.max at 10, another box from 9.95 to 19.95 has a margin of 0.1 and still counts
        // as beyond, since 10.05 is at least 10.
        const float margin = Sunk * (other.max[axis] - other.min[axis]);
        if ((viewpoint[axis] > box.max[axis] && other.min[axis] + margin >= box.max[axis]) ||
            (viewpoint[axis] < box.min[axis] && other.max[axis] - margin <= box.min[axis]))
            return true;
    }
    return false;
}

} // namespace

void JxBox::GrowToPoint(const JxVec3& point)
{
    GrowToBox({point, point});
}

void JxBox::GrowToBox(const JxBox& other)
{
    if (!IsValid() && other.IsValid())
        *this = other; // an empty box has corners, too
    // In this order of arguments a component that is not a number changes nothing.
    max = {JxMax(other.max.x, max.x), JxMax(other.max.y, max.y), JxMax(other.max.z, max.z)};
    min = {JxMin(other.min.x, min.x), JxMin(other.min.y, min.y), JxMin(other.min.z, min.z)};
}

void JxBox::Inflate(float amount)
{
    max += {amount, amount, amount};
    min -= {amount, amount, amount};
}

bool JxBox::ContainsPoint(const JxVec3& point) const
{
    return ContainsBox({point, point});
}

// Equal sides count as contained, so a box contains itself.
bool JxBox::ContainsBox(const JxBox& other) const
{
    return min.x <= other.min.x && min.y <= other.min.y && min.z <= other.min.z && other.max.x <= max.x &&
           other.max.y <= max.y && other.max.z <= max.z;
}

std::uint32_t JxBox::ClassifyPoint(const JxVec3& point) const
{
    return ClassifyBox({point, point});
}

// Touching sides set no bit, so 0 means that the boxes meet on all three axes. Against a box from
// 0 to 10, another at 12 to 15 in x and 3 to 4 in y and z gives AboveX alone.
std::uint32_t JxBox::ClassifyBox(const JxBox& other) const
{
    std::uint32_t sides = 0;
    const auto classify = [&](int axis, std::uint32_t below, std::uint32_t above) {
        if (other.max[axis] < min[axis])
            sides |= below;
        else if (other.min[axis] > max[axis])
            sides |= above;
    };
    classify(0, JxBoxSides::BelowX, JxBoxSides::AboveX);
    classify(1, JxBoxSides::BelowY, JxBoxSides::AboveY);
    classify(2, JxBoxSides::BelowZ, JxBoxSides::AboveZ);
    return sides;
}

int JxBox::CompareSeenFrom(const JxBox& other, const JxVec3& viewpoint) const
{
    const bool isInside = ContainsPoint(viewpoint);
    // Seen from outside both, the outer of two nested boxes gives -1 and the inner one 1. Equal
    // boxes contain each other and are settled by this first test.
    if (ContainsBox(other))
        return isInside ? 0 : -1;
    if (other.ContainsBox(*this))
        return isInside || !other.ContainsPoint(viewpoint) ? 1 : -1;
    // 1 when only this box is ruled out as hiding the other, -1 when only the other is, and 0 when
    // both or neither are.
    return IsClearOf(*this, other, viewpoint) - IsClearOf(other, *this, viewpoint);
}

void JxBox::SetTransformed(const JxBox& source, const JxMat4& matrix)
{
    JxVec3 center;
    JxTransformPoint(center, matrix, source.Center());
    const JxVec3 half = source.HalfSize();
    JxVec3 reach;
    for (int axis = 0; axis < 3; ++axis) {
        // Absolute values add up how far the three half axes reach, which spares transforming
        // eight corners. A turn of 45 degrees about z with half sizes of 1 gives 0.707 + 0.707 =
        // 1.414 in x. The fourth column is not read, so the matrix must hold no perspective.
        reach[axis] = JxAbs(matrix[0][axis]) * half.x + JxAbs(matrix[1][axis]) * half.y +
                      JxAbs(matrix[2][axis]) * half.z;
    }
    // Written last, so source may be this same box.
    max = center + reach;
    min = center - reach;
}

// A point on a plane counts as inside. With a negative w opposite flags can meet: x = 0 and w = -1
// set both Left and Right.
std::uint32_t JxGetClipFlags(const JxVec4& point)
{
    const auto& [x, y, z, w] = point;
    return (x < -w ? JxClipFlags::Left : 0u) | (x > w ? JxClipFlags::Right : 0u) |
           (y > w ? JxClipFlags::Top : 0u) | (y < -w ? JxClipFlags::Bottom : 0u) |
           (z < 0.0f ? JxClipFlags::Near : 0u) | (z > w ? JxClipFlags::Far : 0u);
}

bool JxProjectBoxToScreen(const JxMat4& matrix, const JxBox& box, const JxRect* viewport, JxRect* screen,
                          std::uint32_t& anyCorner, std::uint32_t& allCorners)
{
    const Corners corners = ProjectCorners(matrix, box);
    anyCorner = 0;
    allCorners = JxClipFlags::All;
    for (const JxVec4& corner : corners) {
        const std::uint32_t flags = JxGetClipFlags(corner);
        anyCorner |= flags;
        allCorners &= flags;
    }
    // A common flag means that all corners are beyond one plane; screen is left untouched then. No
    // common flag doesn't prove that the box is visible, as it may pass the view diagonally.
    if (allCorners != 0)
        return false;
    if (!screen || !viewport)
        return true;

    *screen = ScreenRectOf(corners, *viewport);
    if (anyCorner & JxClipFlags::Near) {
        // Nothing bounds what reaches past the eye on the sides where it leaves the view.
        if (anyCorner & JxClipFlags::Left)
            screen->left = viewport->left;
        if (anyCorner & JxClipFlags::Right)
            screen->right = viewport->right;
        if (anyCorner & JxClipFlags::Top)
            screen->top = viewport->top;
        if (anyCorner & JxClipFlags::Bottom)
            screen->bottom = viewport->bottom;
    }
    return true;
}

void JxBoxDepthRange(const JxMat4& matrix, const JxBox& box, float& nearest, float& farthest)
{
    nearest = 1e10f;
    farthest = -1e10f;
    for (const JxVec4& corner : ProjectCorners(matrix, box)) {
        // A corner that isn't in front counts as depth 0, so a box that reaches past the eye gets
        // a nearest depth of 0 or less.
        const float depth = corner.w > 0.0f ? corner.z / corner.w : 0.0f;
        nearest = JxMin(nearest, depth);
        farthest = JxMax(farthest, depth);
    }
}

/*
 * Tests rays and segments against planes, triangles and boxes, and measures distances to cones,
 * rays and segments. The plane and triangle functions share their helpers and differ in the last t
 * allowed and in whether the back side counts. A triangle test first finds the hit on its plane,
 * then checks that point in two dimensions. Box tests come in two kinds: cutting the line at the
 * sides yields entry and exit, while the plain yes-or-no tests look for a direction that separates
 * the two. Nothing is kept between calls.
 */
#include "mathlib/math/JxIntersect.h"

#include "mathlib/math/JxScalar.h"

#include <cmath>
#include <limits>

namespace {

constexpr float RayEnd = std::numeric_limits<float>::infinity();
// Lets a segment that ends on a plane still hit when rounding puts t slightly above 1.
constexpr float SegmentEnd = 1.0f + JxEpsilon;

enum class Sides
{
    Both,
    Front
};

/// Crosses the plane anywhere from the origin to lastT.
bool CrossPlane(const JxRay& ray, float lastT, const JxPlane& plane, Sides sides, JxVec3& hit, float& t)
{
    // Negative when the direction runs against the normal, that is, when coming from the front. A
    // parallel line is refused before t is written.
    const float approach = JxDotVec3(plane.normal, ray.direction);
    if (sides == Sides::Front ? approach > -JxEpsilon : JxAbs(approach) < JxEpsilon)
        return false;
    // Both values scale with the normal, so its length cancels out: a distance of 4 and an
    // approach of -2 give t = 2.
    t = -plane.DistanceTo(ray.origin) / approach;
    // The range is tested in negated form so that a NaN is refused too.
    if (!(t >= -JxEpsilon && t <= lastT))
        return false;
    hit = ray.PointAt(t);
    return true;
}

// Holds references to the caller's vectors, so it must not outlive the call it is built for.
struct Triangle
{
    const JxVec3& a;
    const JxVec3& b;
    const JxVec3& c;
    const JxVec3& normal;
};

int CrossFace(const JxRay& ray, float lastT, const Triangle& face, Sides sides, JxVec3& hit, float& t,
              int& axis1, int& axis2)
{
    const JxPlane plane = JxPlane::FromNormalAndPoint(face.normal, face.a);
    // A miss of the plane leaves both axes unwritten. A plane hit outside the triangle also ends
    // in 0, but with hit, t and the axes set.
    if (!CrossPlane(ray, lastT, plane, sides, hit, t))
        return 0;
    return JxPointInTriangle(hit, face.a, face.b, face.c, face.normal, axis1, axis2);
}

/// One end of the part of a line that lies inside a box.
struct BoxCrossing
{
    float t;
    int axis = -1; ///< of the side that is crossed; -1 when the line moves along no axis
    float sign = 0.0f;

    JxVec3 Normal() const
    {
        JxVec3 normal;
        if (axis >= 0)
            normal[axis] = sign;
        return normal;
    }
};

/// Cuts the line at the planes of the box's sides. False when nothing in front of the origin is left.
bool CrossSlabs(const JxRay& ray, const JxBox& box, BoxCrossing& near, BoxCrossing& far)
{
    for (int axis = 0; axis < 3; ++axis) {
        const float origin = ray.origin[axis];
        const float step = ray.direction[axis];
        // Parallel to these two sides, the line lies between them either everywhere or nowhere.
        // Dividing by such a small step must be avoided.
        if (JxAbs(step) < JxEpsilon) {
            if (origin < box.min[axis] || origin > box.max[axis])
                return false;
            continue;
        }
        float t1 = (box.min[axis] - origin) / step;
        float t2 = (box.max[axis] - origin) / step;
        // A negative step reaches the max side first. From 0 with a step of 2, sides at 4 and 6
        // give t1 = 2 and t2 = 3.
        if (t1 > t2)
            JxSwap(t1, t2);
        // Opposes the movement, so the normal points out of the box at the entry and into it at
        // the exit.
        const float sign = step < 0.0f ? 1.0f : -1.0f;
        // The latest entry and the earliest exit over the axes bound the part inside. On a tie, as
        // at an edge of the box, the earlier axis keeps the normal.
        if (t1 > near.t)
            near = {t1, axis, sign};
        if (t2 < far.t)
            far = {t2, axis, sign};
        if (far.t < near.t || far.t < JxEpsilon)
            return false;
    }
    return true;
}

int CrossBox(const JxRay& ray, const JxBox& box, bool segment, JxVec3& entry, JxVec3* exit,
             JxVec3* entryNormal, JxVec3* exitNormal)
{
    BoxCrossing near{-1e30f};
    BoxCrossing far{1e30f};
    if (!CrossSlabs(ray, box, near, far))
        return 0;
    // A segment misses when it ends before the entry or, having begun inside, before the exit.
    // Crossings at -0.5 and 2 are a miss; -0.5 and 0.5 give -1.
    if (segment && (near.t > SegmentEnd || (near.t < JxEpsilon && far.t > SegmentEnd)))
        return 0;
    // When the origin lies inside, near.t is negative and this point lies behind the origin.
    entry = ray.PointAt(near.t);
    if (exit)
        *exit = ray.PointAt(far.t);
    if (entryNormal)
        *entryNormal = near.Normal();
    if (exitNormal)
        *exitNormal = far.Normal();
    return near.t > JxEpsilon ? 1 : -1;
}

/// True when the two are separated along a direction at right angles to the line and to an axis of the box.
/// offset leads from the box's centre to any point of the line.
bool LinePassesBox(const JxVec3& offset, const JxVec3& direction, const JxVec3& halfSize)
{
    for (int axis = 0; axis < 3; ++axis) {
        const int p = (axis + 1) % 3;
        const int q = (axis + 2) % 3;
        // Half the box's extent along the cross product of axis and direction, compared with the
        // line's distance in the same scale, so the direction's length does not matter. For half
        // sizes of 1, a line along x at offset y = 2 has reach 1 against 2 on the z axis:
        // separated.
        const float reach = halfSize[p] * JxAbs(direction[q]) + halfSize[q] * JxAbs(direction[p]);
        if (reach < JxAbs(offset[p] * direction[q] - offset[q] * direction[p]))
            return true;
    }
    return false;
}

} // namespace

float JxCone::DistanceTo(const JxVec3& point) const
{
    const JxVec3 offset = point - apex;
    const float along = JxDotVec3(axis, offset);
    if (along < 0.0f)
        return JxLengthVec3(offset);
    // The cross product with the unit axis is the distance from the axis. With cosine 0.8 and sine
    // 0.6, a point 1 along and 2 aside gives 2 · 0.8 - 1 · 0.6 = 1.
    return JxLengthVec3(JxCrossVec3(offset, axis)) * cosine - along * sine;
}

bool JxIntersectRayPlane(const JxRay& ray, const JxPlane& plane, JxVec3& hit, float& t)
{
    return CrossPlane(ray, RayEnd, plane, Sides::Both, hit, t);
}

bool JxIntersectRayPlaneFront(const JxRay& ray, const JxPlane& plane, JxVec3& hit, float& t)
{
    return CrossPlane(ray, RayEnd, plane, Sides::Front, hit, t);
}

bool JxIntersectSegmentPlane(const JxRay& segment, const JxPlane& plane, JxVec3& hit, float& t)
{
    return CrossPlane(segment, SegmentEnd, plane, Sides::Both, hit, t);
}

bool JxIntersectSegmentPlaneFront(const JxRay& segment, const JxPlane& plane, JxVec3& hit, float& t)
{
    return CrossPlane(segment, SegmentEnd, plane, Sides::Front, hit, t);
}

int JxPointInTriangle(const JxVec3& point, const JxVec3& a, const JxVec3& b, const JxVec3& c,
                      const JxVec3& normal, int& axis1, int& axis2)
{
    const float x = JxAbs(normal.x);
    const float y = JxAbs(normal.y);
    const float z = JxAbs(normal.z);
    // Dropping the longest axis of the normal keeps the projected triangle as wide as possible; a
    // normal along z leaves x and y. On a tie between z and another axis, z is kept.
    if (z > JxMax(x, y))
        axis1 = 0, axis2 = 1;
    else if (y > x)
        axis1 = 0, axis2 = 2;
    else
        axis1 = 1, axis2 = 2;

    const int u = axis1;
    const int v = axis2;
    const auto low = [&](int axis) { return JxMin(a[axis], JxMin(b[axis], c[axis])); };
    const auto high = [&](int axis) { return JxMax(a[axis], JxMax(b[axis], c[axis])); };
    const float size = JxMax(high(u) - low(u), high(v) - low(v));
    // Beside small triangles, all of the tolerance would be a wide border. Those that are a point keep it.
    const float tolerance = size > 0.0f ? JxMin(0.001f * size * size, JxEpsilon) : JxEpsilon;
    // Far from the origin the point itself is rounded. Beyond the tip of a narrow triangle, where its edges
    // almost meet, this would reach far.
    const float rounding = 3 * JxEpsilon * JxMax(size, JxMax(JxAbs(point[u]), JxAbs(point[v])));
    const auto isBeside = [&](int axis) {
        return point[axis] >= low(axis) - rounding && point[axis] <= high(axis) + rounding;
    };
    const float border = isBeside(u) && isBeside(v) ? rounding : 0.0f;
    // On which side of an edge the point lies: 1 or 2, or 3 for both when it lies on the edge.
    const auto side = [&](const JxVec3& from, const JxVec3& to) {
        const float du = to[u] - from[u];
        const float dv = to[v] - from[v];
        const float area = dv * (point[u] - from[u]) - du * (point[v] - from[v]);
        // The border is a distance; times the length of the edge it becomes an area, like the
        // tolerance and the value it is compared with.
        const float margin = tolerance + border * (JxAbs(du) + JxAbs(dv));
        return area < -margin ? 1 : area < margin ? 3 : 2;
    };
    // One bit survives when the point is on the same side of all three edges. An edge it lies on
    // contributes 3 and so leaves the decision to the others: 3 & 1 & 1 is 1, while 1 & 2 is 0.
    return side(a, b) & side(b, c) & side(c, a);
}

int JxIntersectRayFace(const JxRay& ray, const JxVec3& a, const JxVec3& b, const JxVec3& c,
                       const JxVec3& normal, JxVec3& hit, float& t, int& axis1, int& axis2)
{
    return CrossFace(ray, RayEnd, {a, b, c, normal}, Sides::Both, hit, t, axis1, axis2);
}

int JxIntersectRayFaceFront(const JxRay& ray, const JxVec3& a, const JxVec3& b, const JxVec3& c,
                            const JxVec3& normal, JxVec3& hit, float& t, int& axis1, int& axis2)
{
    return CrossFace(ray, RayEnd, {a, b, c, normal}, Sides::Front, hit, t, axis1, axis2);
}

int JxIntersectSegmentFace(const JxRay& segment, const JxVec3& a, const JxVec3& b, const JxVec3& c,
                           const JxVec3& normal, JxVec3& hit, float& t, int& axis1, int& axis2)
{
    return CrossFace(segment, SegmentEnd, {a, b, c, normal}, Sides::Both, hit, t, axis1, axis2);
}

int JxIntersectSegmentFaceFront(const JxRay& segment, const JxVec3& a, const JxVec3& b, const JxVec3& c,
                                const JxVec3& normal, JxVec3& hit, float& t, int& axis1, int& axis2)
{
    return CrossFace(segment, SegmentEnd, {a, b, c, normal}, Sides::Front, hit, t, axis1, axis2);
}

void JxBarycentricCoordinates(const JxVec3& point, const JxVec3& a, const JxVec3& b, const JxVec3& c,
                              int axis1, int axis2, float& weightA, float& weightB, float& weightC)
{
    const float bu = b[axis1] - a[axis1];
    const float bv = b[axis2] - a[axis2];
    const float cu = c[axis1] - a[axis1];
    const float cv = c[axis2] - a[axis2];
    const float pu = point[axis1] - a[axis1];
    const float pv = point[axis2] - a[axis2];
    // Twice the signed area in the projection, by which both weights are divided, so it must not
    // be zero. With a at (0, 0), b at (1, 0) and c at (0, 1), the point (0.25, 0.5) gets the
    // weights 0.25, 0.25 and 0.5.
    const float area = bu * cv - cu * bv;
    weightB = (pu * cv - cu * pv) / area;
    weightC = (bu * pv - pu * bv) / area;
    weightA = 1.0f - (weightB + weightC);
}

int JxIntersectRayBox(const JxRay& ray, const JxBox& box, JxVec3& entry, JxVec3* exit, JxVec3* entryNormal,
                      JxVec3* exitNormal)
{
    return CrossBox(ray, box, false, entry, exit, entryNormal, exitNormal);
}

int JxIntersectSegmentBox(const JxRay& segment, const JxBox& box, JxVec3& entry, JxVec3* exit,
                          JxVec3* entryNormal, JxVec3* exitNormal)
{
    return CrossBox(segment, box, true, entry, exit, entryNormal, exitNormal);
}

bool JxRayHitsBox(const JxRay& ray, const JxBox& box)
{
    const JxVec3 halfSize = box.HalfSize();
    const JxVec3 offset = ray.origin - box.Center();
    for (int axis = 0; axis < 3; ++axis) {
        // An origin beyond a side can reach the box only by moving back toward it. Standing still
        // along that axis counts as moving away.
        const bool movesAway = offset[axis] * ray.direction[axis] >= 0.0f;
        if (halfSize[axis] < JxAbs(offset[axis]) && movesAway)
            return false;
    }
    return !LinePassesBox(offset, ray.direction, halfSize);
}

bool JxSegmentHitsBox(const JxRay& segment, const JxBox& box)
{
    const JxVec3 halfSize = box.HalfSize();
    const JxVec3 halfway = segment.direction * 0.5f;
    // Seen from its middle, the segment reaches equally far both ways, so it can be compared with
    // the box like a second box with half size |halfway|.
    const JxVec3 offset = segment.origin + halfway - box.Center();
    for (int axis = 0; axis < 3; ++axis) {
        if (JxAbs(halfway[axis]) + halfSize[axis] < JxAbs(offset[axis]))
            return false;
    }
    return !LinePassesBox(offset, halfway, halfSize);
}

bool JxBoxesIntersect(const JxBox& box, const JxBox& other)
{
    return box.ClassifyBox(other) == 0;
}

bool JxSphereIntersectsBox(const JxSphere& sphere, const JxBox& box)
{
    // Components between the two sides are not written below, so the sum relies on a new vector
    // being zero. A gap of (3, 4, 0) touches a sphere of radius 5.
    JxVec3 gap;
    for (int axis = 0; axis < 3; ++axis) {
        if (sphere.center[axis] < box.min[axis])
            gap[axis] = box.min[axis] - sphere.center[axis];
        else if (sphere.center[axis] > box.max[axis])
            gap[axis] = sphere.center[axis] - box.max[axis];
    }
    return sphere.radius * sphere.radius >= JxDotVec3(gap, gap);
}

float JxSquaredDistanceToRay(const JxVec3& point, const JxRay& ray, float* t)
{
    const JxVec3 offset = point - ray.origin;
    const float along = JxDotVec3(ray.direction, offset);
    // Dividing by the squared length gives t in units of the direction: direction (2, 0, 0) and
    // offset (3, 1, 0) give 6 / 4 = 1.5. A zero direction takes the other branch and avoids the
    // division.
    const float nearest = along > 0.0f ? along / JxDotVec3(ray.direction, ray.direction) : 0.0f;
    if (t)
        *t = nearest;
    const JxVec3 gap = offset - ray.direction * nearest;
    return JxDotVec3(gap, gap);
}

float JxSquaredDistanceToSegment(const JxVec3& point, const JxRay& segment, float* t)
{
    float nearest;
    // The unclamped t is needed to tell whether the nearest point lies past the end. If so, the
    // distance is measured anew from the end point: for t = 1.5 in the example above, 2 instead of
    // 1.
    const float squaredDistance = JxSquaredDistanceToRay(point, segment, &nearest);
    if (t)
        *t = JxMin(nearest, 1.0f);
    if (nearest <= 1.0f)
        return squaredDistance;
    const JxVec3 gap = point - segment.PointAt(1.0f);
    return JxDotVec3(gap, gap);
}

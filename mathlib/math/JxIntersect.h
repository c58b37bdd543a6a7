#pragma once

#include "mathlib/math/JxBox.h"
#include "mathlib/math/JxPlane.h"
#include "mathlib/math/JxVector.h"

/// A ray covers t >= 0; as a segment the same record covers t from 0 to 1. The direction may have any length.
struct JxRay
{
    JxVec3 origin;
    JxVec3 direction;

    constexpr JxVec3 PointAt(float t) const { return origin + direction * t; }
};

struct JxSphere
{
    JxVec3 center;
    float radius = 0.0f;
};

struct JxCone
{
    JxVec3 apex;
    JxVec3 axis;         ///< unit length
    float cosine = 1.0f; ///< of half the opening angle
    float sine = 0.0f;

    /// Distance from the surface, negative inside the cone. Behind the apex: the distance from the apex.
    float DistanceTo(const JxVec3& point) const;
};

// Where a ray or segment crosses a plane. The forms named Front hit only when coming from the front side. t
// is also written for a crossing that lies outside of the ray or segment; hit only for a hit.

bool JxIntersectRayPlane(const JxRay& ray, const JxPlane& plane, JxVec3& hit, float& t);
bool JxIntersectRayPlaneFront(const JxRay& ray, const JxPlane& plane, JxVec3& hit, float& t);
bool JxIntersectSegmentPlane(const JxRay& segment, const JxPlane& plane, JxVec3& hit, float& t);
bool JxIntersectSegmentPlaneFront(const JxRay& segment, const JxPlane& plane, JxVec3& hit, float& t);

/// Whether a point of the triangle's plane lies in the triangle: 0 outside, 1 or 2 inside, by the winding,
/// 3 when rounding hides it. The test drops the axis along which the normal is longest; axis1 and axis2
/// receive the two that are left (0 to 2).
int JxPointInTriangle(const JxVec3& point, const JxVec3& a, const JxVec3& b, const JxVec3& c,
                      const JxVec3& normal, int& axis1, int& axis2);

// Where a ray or segment crosses a triangle with a face normal of any length: 0 for a miss, else the answer
// of JxPointInTriangle.

int JxIntersectRayFace(const JxRay& ray, const JxVec3& a, const JxVec3& b, const JxVec3& c,
                       const JxVec3& normal, JxVec3& hit, float& t, int& axis1, int& axis2);
int JxIntersectRayFaceFront(const JxRay& ray, const JxVec3& a, const JxVec3& b, const JxVec3& c,
                            const JxVec3& normal, JxVec3& hit, float& t, int& axis1, int& axis2);
int JxIntersectSegmentFace(const JxRay& segment, const JxVec3& a, const JxVec3& b, const JxVec3& c,
                           const JxVec3& normal, JxVec3& hit, float& t, int& axis1, int& axis2);
int JxIntersectSegmentFaceFront(const JxRay& segment, const JxVec3& a, const JxVec3& b, const JxVec3& c,
                                const JxVec3& normal, JxVec3& hit, float& t, int& axis1, int& axis2);

/// Weights with which a, b and c add up to the point, measured along the two axes from JxPointInTriangle.
void JxBarycentricCoordinates(const JxVec3& point, const JxVec3& a, const JxVec3& b, const JxVec3& c,
                              int axis1, int axis2, float& weightA, float& weightB, float& weightC);

// Where a ray or segment enters and leaves a box: 1 for an entry in front of the origin, -1 when the origin
// lies inside, 0 for a miss. A segment wholly inside misses. All but the entry may be null. Both normals
// point against the direction.

int JxIntersectRayBox(const JxRay& ray, const JxBox& box, JxVec3& entry, JxVec3* exit = nullptr,
                      JxVec3* entryNormal = nullptr, JxVec3* exitNormal = nullptr);
int JxIntersectSegmentBox(const JxRay& segment, const JxBox& box, JxVec3& entry, JxVec3* exit = nullptr,
                          JxVec3* entryNormal = nullptr, JxVec3* exitNormal = nullptr);

// Touching counts as a hit in all tests below.

bool JxRayHitsBox(const JxRay& ray, const JxBox& box);
bool JxSegmentHitsBox(const JxRay& segment, const JxBox& box);
bool JxBoxesIntersect(const JxBox& box, const JxBox& other);
bool JxSphereIntersectsBox(const JxSphere& sphere, const JxBox& box);

/// t, when asked for, receives the place of the nearest point on the ray or segment.
float JxSquaredDistanceToRay(const JxVec3& point, const JxRay& ray, float* t = nullptr);
float JxSquaredDistanceToSegment(const JxVec3& point, const JxRay& segment, float* t = nullptr);

#pragma once

#include "mathlib/math/JxVector.h"

/// The way from one point of a curve to the next: a cubic Hermite curve or a straight line. u runs from 0
/// to 1.
struct CurveSegment
{
    JxVec3 PositionAt(float u) const;
    /// Of any length.
    JxVec3 DirectionAt(float u) const;
    float Measure() const;

    JxVec3 start;
    JxVec3 end;
    JxVec3 startTangent;
    JxVec3 endTangent;
    bool isLinear = false;
    float startDistance = 0.0f; ///< along the whole curve
    float endDistance = 0.0f;
};

#pragma once

#include "mathlib/math/JxPlane.h"

/// The pyramid that a view shows. Call UpdatePlanes after a change of the fields above the derived ones.
struct JxFrustum
{
    enum Side
    {
        Left,
        Right,
        Top,
        Bottom,
        Near,
        Far,
        SideCount
    };

    JxVec3 origin; ///< the eye
    JxVec3 right = JxAxisX;
    JxVec3 up = JxAxisY;
    JxVec3 direction = JxAxisZ;
    float rightExtent = 1.0f; ///< half the width of the near rectangle
    float upExtent = 1.0f;    ///< half its height
    float nearDistance = 1.0f;
    float farDistance = 2.0f;

    float farOverNear = 0.0f;
    float farWidth = 0.0f;  ///< -2 · rightExtent · farDistance
    float farHeight = 0.0f; ///< -2 · upExtent · farDistance
    /// By Side. Normals point out of the frustum.
    JxPlane planes[SideCount];

    JxFrustum() { UpdatePlanes(); }

    void UpdatePlanes();

    /// Near rectangle, then far rectangle, each from left bottom over left top and right top to right bottom.
    JxVec3* GetCorners(JxVec3 corners[8]) const;
};

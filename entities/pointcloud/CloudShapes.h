#pragma once

#include "entities/pointcloud/CloudTree.h"
#include "mathlib/math/JxIntersect.h"
#include "mathlib/math/JxOrientedBox.h"

// What points of a cloud can be looked for in. Each shape says where a cell of the tree lies and whether it
// contains a point, and equals another one of the same values.

enum class CloudCellPlace
{
    Outside,
    Partly,
    Inside,
};

struct CloudBoxShape
{
    CloudCellPlace FindPlace(const CloudCell& cell) const;
    bool Contains(const JxVec3& point) const { return box.ContainsPoint(point); }
    friend bool operator==(const CloudBoxShape&, const CloudBoxShape&) = default;

    JxBox box;
};

struct CloudSphereShape
{
    CloudCellPlace FindPlace(const CloudCell& cell) const;
    bool Contains(const JxVec3& point) const;
    friend bool operator==(const CloudSphereShape& a, const CloudSphereShape& b)
    {
        return a.sphere.center == b.sphere.center && a.sphere.radius == b.sphere.radius;
    }

    JxSphere sphere;
};

struct CloudOrientedBoxShape
{
    CloudCellPlace FindPlace(const CloudCell& cell) const;
    bool Contains(const JxVec3& point) const;
    friend bool operator==(const CloudOrientedBoxShape& a, const CloudOrientedBoxShape& b);

    JxOrientedBox box;
};

struct CloudConeShape
{
    CloudCellPlace FindPlace(const CloudCell& cell) const;
    bool Contains(const JxVec3& point) const;
    friend bool operator==(const CloudConeShape& a, const CloudConeShape& b)
    {
        return a.cone.apex == b.cone.apex && a.cone.axis == b.cone.axis && a.cone.cosine == b.cone.cosine;
    }

    JxCone cone;
};

#pragma once

#include "mathlib/math/JxQuat.h"
#include "mathlib/math/JxVector.h"
#include "platform/host/HostMath.h"

/// The host's Z axis points up, the engine's Y axis.
inline JxVec3 SwapAxes(const Point3& vector)
{
    return {vector.x, vector.z, vector.y};
}

/// The other axes also turn the other way round.
inline JxQuat SwapAxes(const Quat& rotation)
{
    return {-rotation.x, -rotation.z, -rotation.y, rotation.w};
}

#pragma once

#include "mathlib/JxVector.h"
#include "platform/host/HostMath.h"

/// The host's Z axis points up, the engine's Y axis.
inline JxVec3 SwapAxes(const Point3& vector)
{
    return {vector.x, vector.z, vector.y};
}

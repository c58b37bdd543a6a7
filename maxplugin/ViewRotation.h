#pragma once

#include "Sources/objects/QXClassRegistry.h"
#include "entities/RQX3dEntity.h"
#include "platform/host/HostMath.h"

#include <numbers>

/// The host's cameras and lights look down their negative Z axis, the engine's along it.
inline bool IsView(const RQX3dEntity* entity)
{
    return QXObjectDerivesFrom(entity, QXClassIds::Camera) || QXObjectDerivesFrom(entity, QXClassIds::Light);
}

/// What comes before every rotation of the entity's node.
inline Quat ViewRotationOf(const RQX3dEntity* entity)
{
    return IsView(entity) ? Quat::FromAngleAxis(std::numbers::pi_v<float> / 2.0f, {1.0f, 0.0f, 0.0f})
                          : Quat();
}

#pragma once

#include "Sources/objects/QXClassRegistry.h"
#include "entities/RQX3dEntity.h"
#include "mathlib/math/JxVector.h"
#include "platform/host/HostMath.h"

#include <numbers>

/// The host's cameras and lights look down their negative Z axis, the engine's along it.
inline bool IsView(const RQX3dEntity* entity)
{
    return QXObjectDerivesFrom(entity, QXClassIds::Camera) || QXObjectDerivesFrom(entity, QXClassIds::Light);
}

/// Where a camera or light stands that belongs to a node with the given matrix. Its axes have length 1.
inline Matrix3 ToViewMatrix(const Matrix3& matrix)
{
    const auto normalized = [](const Point3& axis) {
        const JxVec3 exact = JxNormalizeVec3({axis.x, axis.y, axis.z});
        return Point3{exact.x, exact.y, exact.z};
    };
    return {{normalized(matrix.rows[0]), -normalized(matrix.rows[2]), normalized(matrix.rows[1]),
             matrix.rows[3]}};
}

/// The way back, but for the lengths of the axes.
inline Matrix3 FromViewMatrix(const Matrix3& matrix)
{
    return {{matrix.rows[0], matrix.rows[2], -matrix.rows[1], matrix.rows[3]}};
}

/// What comes before every rotation of the entity's node.
inline Quat ViewRotationOf(const RQX3dEntity* entity)
{
    return IsView(entity) ? Quat::FromAngleAxis(std::numbers::pi_v<float> / 2.0f, {1.0f, 0.0f, 0.0f})
                          : Quat();
}

#include "maxplugin/PlaceInFile.h"

#include "entities/RQX3dEntity.h"
#include "maxplugin/HostAxes.h"
#include "maxplugin/ViewRotation.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostScene.h"

#include <algorithm>
#include <cmath>

bool HasVanished(const Matrix3& matrix)
{
    constexpr float Thinnest = 1e-4f;
    const float sides = std::max({CrossProduct(matrix.rows[0], matrix.rows[1]).Length(),
                                  CrossProduct(matrix.rows[1], matrix.rows[2]).Length(),
                                  CrossProduct(matrix.rows[2], matrix.rows[0]).Length()});
    return !(std::abs(matrix.Determinant()) > Thinnest * sides);
}

bool HasOwnTransform(const Node& node)
{
    return node.transform != nullptr && node.transform->Class() == PositionRotationScaleClass;
}

static bool IsPlace(const RQX3dEntity* entity)
{
    return entity != nullptr && entity->ClassId() == QXClassIds::Place;
}

static bool IsNear(const Matrix3& a, const Matrix3& b)
{
    return std::equal(
        a.rows.begin(), a.rows.end(), b.rows.begin(),
        [](const Point3& first, const Point3& second) { return (first - second).Length() < 1e-5f; });
}

/// Whether the entity stands elsewhere than the node, or in another way.
bool PlaceInFile::HasOwnAxes() const
{
    return entity == nullptr || IsPlace(entity) || IsView(entity);
}

Matrix3 PlaceInFile::WorldAt(TimeValue t) const
{
    if (entity == nullptr)
        return {};
    const Matrix3 matrix = node.NodeMatrix(t);
    if (IsPlace(entity))
        return node.NodeMatrix(0).Inverse() * matrix;
    return IsView(entity) ? ToViewMatrix(matrix) : matrix;
}

PlaceInFile PlaceInFile::Above() const
{
    return {*node.Parent(), entity->GetParentEntity()};
}

Matrix3 PlaceInFile::LocalAt(TimeValue t) const
{
    const Matrix3 above = Above().WorldAt(t);
    if (HasVanished(above))
        return node.transform != nullptr ? node.transform->TransformAt(t, {}) : Matrix3();
    const Matrix3 local = WorldAt(t) * above.Inverse();
    return IsView(entity) ? FromViewMatrix(local) : local;
}

bool PlaceInFile::KnowsTurnAt(TimeValue t) const
{
    // Other controllers than the host's standard one may answer a place in the world.
    return HasOwnTransform(node) || !IsLostAt(t) || IsNear(LocalAt(t) * Above().WorldAt(t), WorldAt(t));
}

Interval PlaceInFile::FirstRest() const
{
    // What has other axes than its node, or hangs on such a thing, also moves with the scale of all above it.
    const bool isAsInHost = !HasOwnAxes() && (node.Parent()->IsRoot() || !Above().HasOwnAxes());
    return isAsInHost && HasOwnTransform(node) ? node.transform->ValidityAt(0) : node.MatrixValidityAt(0);
}

bool PlaceInFile::IsLocalAsInHost(const std::vector<TimeValue>& times) const
{
    return Above().IsAsInHost({}, times) && IsAsInHost(ViewRotationOf(entity), times);
}

/// Whether the entity stands where the node does, but for the turn that comes first.
bool PlaceInFile::IsAsInHost(const Quat& turn, const std::vector<TimeValue>& times) const
{
    if (node.IsRoot() || !HasOwnAxes())
        return true;
    return std::all_of(times.begin(), times.end(), [&](TimeValue t) {
        const Matrix3 inFile = WorldAt(t);
        const Matrix3 inHost = Matrix3::Rotation(turn) * node.NodeMatrix(t);
        return IsNear(inFile, inHost);
    });
}

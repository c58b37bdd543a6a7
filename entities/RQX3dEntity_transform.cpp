/*
 * Places, turns and scales an entity, and converts points and vectors between its frame, the world
 * and the frames of other entities. Rows 0 to 2 of a matrix are the right, up and direction axes,
 * and row 3 is the position. Setters that take a reference first bring their input into the world
 * frame. A setter writes the world or the local matrix and then has a Recompute method bring the
 * other in line. The inverse of the world matrix is computed on demand and kept under a flag.
 * RebaseOnto instead changes the frame and rewrites the vertices to match, so the shape stays in
 * place.
 */
#include "Sources/managers/QXObjectHold.h"
#include "animation/QXSkin.h"
#include "behavior/scenes/QXLevel.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/math/JxQuat.h"
#include "mathlib/math/JxTransform.h"

#include <cmath>

namespace {
using RenderFlags = QX3dRenderFlags;

constexpr float Tiny = 1.1920929e-7f;

/// Stands for a scale of 0, which would make a matrix without inverse.
constexpr float SmallestScale = 1e-7f;

constexpr float ShortAxis = 0.01f;

/// Upright directions shorter than this, squared, say nothing.
constexpr float ShortUp = 0.1f;

/// Scenes from files that are older rely on entities that never aim straight up or down.
bool AimsUpAndDown()
{
    constexpr std::uint32_t since = 0x20080307;
    const std::uint32_t version = QXGetLoadedFileVersion(); // day, month and year
    // Puts the year first so that a plain comparison follows time: 0x07032008 becomes 0x20080307,
    // which equals since and passes. A version of 0 would fail that comparison, hence its own
    // test.
    const std::uint32_t date = version << 16 | (version >> 8 & 0xFF00) | version >> 24;
    return version == 0 || date >= since;
}

JxVec3 WithoutZeros(const JxVec3& scale)
{
    // Only exact zeros are replaced, so negative factors keep their sign and still mirror.
    const auto replace = [](float factor) { return factor == 0.0f ? SmallestScale : factor; };
    return {replace(scale.x), replace(scale.y), replace(scale.z)};
}

JxMat4 ScaleMatrix(const JxVec3& scale)
{
    JxMat4 matrix;
    for (int axis = 0; axis < 3; ++axis)
        matrix[axis][axis] = scale[axis];
    return matrix;
}

JxVec3 ScaleOf(const JxMat4& matrix)
{
    // Lengths carry no sign, so a mirrored matrix gives the same scale as an unmirrored one.
    // Callers that must keep the mirroring have to check the matrix itself, as SetRotation does.
    return {JxLengthVec3(matrix.GetRow(0)), JxLengthVec3(matrix.GetRow(1)), JxLengthVec3(matrix.GetRow(2))};
}

/// Gives the axes new lengths. An axis without length gets its direction from the world.
void SetScaleOf(JxMat4& matrix, const JxVec3& scale)
{
    constexpr JxVec3 worldAxes[] = {JxAxisX, JxAxisY, JxAxisZ};
    for (int axis = 0; axis < 3; ++axis) {
        // An axis that mirroring has already reversed stays reversed, and a negative factor flips
        // it. Row 3 isn't touched, so the position stays.
        const JxVec3 direction = JxNormalizeVec3(matrix.GetRow(axis));
        matrix.SetRow(axis, (direction == JxZeroVec3 ? worldAxes[axis] : direction) * scale[axis]);
    }
}

/// The pose at rest goes into the new frame, and from there to the same places in the world.
void TransformSkin(QXSkin& skin, const JxMat4& matrix)
{
    for (int i = 0; i < skin.CountVertices(); ++i) {
        JxVec3& position = *skin.FetchVertexRecord(i)->FetchInitialPosition();
        JxTransformPoint(position, matrix, position);
    }
    for (int i = 0; i < skin.CountNormals(); ++i) {
        const JxVec4& normal = *skin.FetchNormal(i);
        JxVec3 turned;
        JxRotateVector(turned, matrix, {normal.x, normal.y, normal.z});
        skin.StoreNormal(i, JxNormalizeVec3(turned));
    }
    JxMat4 toWorld;
    JxMat4 back;
    skin.FetchObjectBindMatrix(toWorld);
    // The right operand of the product acts first: the inverse takes a vertex back to the old
    // frame, and the old bind matrix then takes it to where it was.
    JxInvertAffineMatrix(back, matrix);
    JxMultiplyAffineMatrices(toWorld, toWorld, back);
    skin.StoreObjectBindMatrix(toWorld);
}
} // namespace

void RQX3dEntity::AimAt(const JxVec3& point, const RQX3dEntity* reference, bool keepChildren)
{
    JxVec3 target = point;
    if (reference != nullptr)
        reference->PointToFrame(target, point);
    const JxVec3 way = target - worldMatrix.GetRow(3);
    const JxVec3 present = worldMatrix.GetRow(2);
    // A zero cross product means parallel, and the dot product tells the same way from the
    // opposite one. An entity that faces exactly away still has to turn.
    const bool isThere = JxCrossVec3(way, present) == JxZeroVec3 && JxDotVec3(way, present) > 0.0f;
    if (JxLengthVec3(way) < Tiny || isThere)
        return;

    const JxVec3 direction = JxNormalizeVec3(way);
    JxVec3 right = JxCrossVec3(JxAxisY, direction);
    // For a unit direction d, up.y is d.x² + d.z², which drops to 0 as the aim becomes vertical.
    // For (0.6, 0.8, 0), right is (0, 0, -0.6) and up is (-0.48, 0.36, 0); SetAxes gives them
    // their lengths.
    JxVec3 up = JxCrossVec3(direction, right);
    if (up.y != 0.0f) {
        // SetAxes replaces zeros by small numbers, which would bend short axes.
        if (JxLengthVec3(right) < ShortAxis) {
            right.Normalize();
            up.Normalize();
        }
        // An entity that was upside down stays so. Changing both signs is a half turn about the
        // direction and doesn't mirror.
        if (JxDotVec3(up, worldMatrix.GetRow(1)) < 0.0f) {
            right = -right;
            up = -up;
        }
    } else if (!AimsUpAndDown()) {
        return;
    } else {
        // Straight up or down: the y axis stays as close as possible to where it was.
        JxVec3 hint;
        GetAxes(nullptr, &hint);
        right = JxCrossVec3(hint, direction);
        up = JxCrossVec3(direction, right);
        // The squared length of up is the squared sine of the angle between the old y axis and the
        // direction. Within about 18 degrees it falls below 0.1, and the world's z axis, square to
        // a vertical direction, takes over.
        if (JxDotVec3(up, up) < ShortUp) {
            right = JxCrossVec3(JxAxisZ, direction);
            up = JxCrossVec3(direction, right);
        }
    }
    SetAxes(direction, up, &right, nullptr, keepChildren);
}

void RQX3dEntity::RotateAroundXYZ(float x, float y, float z, float angle, const RQX3dEntity* reference,
                                  bool keepChildren)
{
    if (angle != 0.0f)
        RotateAround({x, y, z}, angle, reference, keepChildren);
}

void RQX3dEntity::RotateAround(const JxVec3& axis, float angle, const RQX3dEntity* reference,
                               bool keepChildren)
{
    if (std::abs(angle) < Tiny)
        return;
    JxVec3 worldAxis = axis;
    if (reference != nullptr)
        JxRotateVector(worldAxis, reference->GetWorldTransform(), axis);
    worldAxis.Normalize();
    // Only what changes is added, and only the sum is rounded: the errors of a rotation matrix would add up
    // in what turns by the same angle in each frame.
    const double sine = std::sin(double{angle});
    // In float, 1 - cos(0.0001) would be 0, since the cosine rounds to 1. In double about 5e-9 is
    // left.
    const double versine = 1.0 - std::cos(double{angle});
    JxMat4 turned = worldMatrix;
    for (int row = 0; row < 3; ++row) {
        // The part of a row along the axis adds nothing to either vector and so stays. For row (1,
        // 0, 0) and axis (0, 1, 0), back is (-1, 0, 0); a half turn has sine 0 and versine 2,
        // which gives (-1, 0, 0). Row 3 is left out, so the entity turns in place.
        const JxVec3 across = JxCrossVec3(worldMatrix.GetRow(row), worldAxis);
        const JxVec3 back = JxCrossVec3(across, worldAxis);
        for (int i = 0; i < 3; ++i)
            turned[row][i] = static_cast<float>(turned[row][i] + across[i] * sine + back[i] * versine);
    }
    SetWorldTransform(turned, keepChildren);
}

void RQX3dEntity::MoveByXYZ(float x, float y, float z, const RQX3dEntity* reference, bool keepChildren)
{
    MoveBy({x, y, z}, reference, keepChildren);
}

void RQX3dEntity::MoveBy(const JxVec3& vector, const RQX3dEntity* reference, bool keepChildren)
{
    // This is a way and not a place, so it is converted with VectorToFrame, where SetLocation uses
    // PointToFrame.
    JxVec3 way = vector;
    if (reference != nullptr)
        reference->VectorToFrame(way, vector);
    worldMatrix.SetRow(3, worldMatrix.GetRow(3) + way);
    RecomputeLocalAfterMove(keepChildren, true);
}

void RQX3dEntity::MultiplyScalingXYZ(float x, float y, float z, bool keepChildren, bool local)
{
    MultiplyScaling({x, y, z}, keepChildren, local);
}

void RQX3dEntity::MultiplyScaling(const JxVec3& scale, bool keepChildren, bool local)
{
    JxMat4 scaled = ScaleMatrix(WithoutZeros(scale));
    // The scale acts first, along the entity's own axes, so the position stays. An axis of length
    // 2 with factor 3 gets length 6, where SetScaling would make it 3.
    JxMultiplyAffineMatrices(scaled, local ? localMatrix : worldMatrix, scaled);
    if (local)
        SetLocalTransform(scaled, keepChildren);
    else
        SetWorldTransform(scaled, keepChildren);
}

void RQX3dEntity::SetLocationXYZ(float x, float y, float z, const RQX3dEntity* reference, bool keepChildren)
{
    SetLocation({x, y, z}, reference, keepChildren);
}

void RQX3dEntity::SetLocation(const JxVec3& position, const RQX3dEntity* reference, bool keepChildren)
{
    JxVec3 worldPosition = position;
    if (reference != nullptr)
        reference->PointToFrame(worldPosition, position);
    worldMatrix.SetRow(3, worldPosition);
    RecomputeLocalAfterMove(keepChildren, true);
}

void RQX3dEntity::GetLocation(JxVec3& position, const RQX3dEntity* reference) const
{
    // The local matrix already holds the position relative to the parent, which saves inverting
    // the parent's matrix.
    if (reference == nullptr)
        position = worldMatrix.GetRow(3);
    else if (reference == parent)
        position = localMatrix.GetRow(3);
    else
        reference->PointFromFrame(position, worldMatrix.GetRow(3));
}

void RQX3dEntity::SetAxes(const JxVec3& direction, const JxVec3& up, const JxVec3* right,
                          const RQX3dEntity* reference, bool keepChildren)
{
    // Read before the rows are overwritten. These lengths have no sign, so the given axes alone
    // decide whether the result mirrors.
    JxVec3 scale;
    GetScaling(scale, false);
    scale = WithoutZeros(scale);

    JxVec3 axes[] = {right != nullptr ? *right : JxZeroVec3, up, direction};
    if (reference != nullptr) {
        for (JxVec3& axis : axes)
            JxRotateVector(axis, reference->GetWorldTransform(), axis);
    }
    // Computed after the turn into the world frame, so that it fits the final axes. Up (0, 1, 0)
    // and direction (0, 0, 1) give (1, 0, 0). Up isn't made square to the direction here; callers
    // have to pass it that way.
    if (right == nullptr)
        axes[0] = JxCrossVec3(axes[1], axes[2]);
    for (int row = 0; row < 3; ++row)
        worldMatrix.SetRow(row, JxNormalizeVec3(WithoutZeros(axes[row])) * scale[row]);
    RecomputeLocalFromWorld(keepChildren, true);
}

void RQX3dEntity::GetAxes(JxVec3* direction, JxVec3* up, JxVec3* right, const RQX3dEntity* reference) const
{
    JxVec3* const outputs[] = {right, up, direction};
    const JxMat4 frame = FrameIn(reference);
    for (int row = 0; row < 3; ++row) {
        if (outputs[row] != nullptr)
            *outputs[row] = JxNormalizeVec3(frame.GetRow(row));
    }
}

void RQX3dEntity::SetRotation(const JxQuat& rotation, const RQX3dEntity* reference, bool keepChildren,
                              bool keepScaling)
{
    // Read before SetWorldTransform changes the local matrix. SetScaling puts these lengths back
    // at the end, in place of any scaling that came in with the reference's matrix.
    JxVec3 scale;
    GetScaling(scale, true);
    JxMat4 turned;
    rotation.ToMatrix(turned);
    if (reference != nullptr)
        JxMultiplyAffineMatrices(turned, reference->GetWorldTransform(), turned);
    // The sign belongs to the scaling.
    if (keepScaling && JxMatrixMirrors(turned) != JxMatrixMirrors(worldMatrix))
        JxTurnMatrixAxes(turned);
    // The product with the reference would otherwise leave the entity at the reference's position.
    turned.SetRow(3, worldMatrix.GetRow(3));
    SetWorldTransform(turned, keepChildren);
    if (keepScaling)
        SetScaling(scale, keepChildren, true);
}

void RQX3dEntity::GetRotation(JxQuat& rotation, const RQX3dEntity* reference) const
{
    // A quaternion can't express mirroring, so a mirrored frame has its axes turned before the
    // conversion.
    JxMat4 frame = FrameIn(reference);
    if (JxMatrixMirrors(frame))
        JxTurnMatrixAxes(frame);
    rotation = JxQuat::FromMatrix(frame);
}

void RQX3dEntity::SetScalingXYZ(float x, float y, float z, bool keepChildren, bool local)
{
    SetScaling({x, y, z}, keepChildren, local);
}

void RQX3dEntity::SetScaling(const JxVec3& scale, bool keepChildren, bool local)
{
    SetScaleOf(local ? localMatrix : worldMatrix, WithoutZeros(scale));
    if (local)
        RecomputeWorldFromLocal(keepChildren, true);
    else
        RecomputeLocalFromWorld(keepChildren, true);
}

void RQX3dEntity::GetScaling(JxVec3& scale, bool local) const
{
    scale = ScaleOf(local ? localMatrix : worldMatrix);
}

void RQX3dEntity::BuildWorldTransform(const JxVec3& position, const JxVec3& scale, const JxQuat& rotation)
{
    worldMatrix = JxMat4::Compose(position, scale, rotation);
    RecomputeLocalFromWorld(false, true);
}

void RQX3dEntity::BuildWorldTransformSheared(const JxVec3& position, const JxVec3& scale,
                                             const JxQuat& rotation, const JxQuat& scaleOrientation)
{
    worldMatrix = JxMat4::ComposeWithScaleAxis(position, scale, rotation, scaleOrientation);
    RecomputeLocalFromWorld(false, true);
}

void RQX3dEntity::BuildLocalTransform(const JxVec3& position, const JxVec3& scale, const JxQuat& rotation)
{
    localMatrix = JxMat4::Compose(position, scale, rotation);
    RecomputeWorldFromLocal(false, true);
}

void RQX3dEntity::BuildLocalTransformSheared(const JxVec3& position, const JxVec3& scale,
                                             const JxQuat& rotation, const JxQuat& scaleOrientation)
{
    localMatrix = JxMat4::ComposeWithScaleAxis(position, scale, rotation, scaleOrientation);
    RecomputeWorldFromLocal(false, true);
}

const JxMat4& RQX3dEntity::GetPreviousWorldTransform() const
{
    // Until RememberWorldTransform is first called, this is the live world matrix, so the entity
    // seems not to have moved and the returned reference follows later changes.
    return previousWorldMatrix != nullptr ? *previousWorldMatrix : worldMatrix;
}

void RQX3dEntity::RememberWorldTransform()
{
    if (previousWorldMatrix == nullptr)
        previousWorldMatrix = std::make_unique<JxMat4>();
    *previousWorldMatrix = worldMatrix;
}

void RQX3dEntity::SetLocalTransform(const JxMat4& matrix, bool keepChildren)
{
    localMatrix = matrix;
    RecomputeWorldFromLocal(keepChildren, true);
}

const JxMat4& RQX3dEntity::GetLocalTransform() const
{
    return localMatrix;
}

void RQX3dEntity::SetWorldTransform(const JxMat4& matrix, bool keepChildren)
{
    worldMatrix = matrix;
    RecomputeLocalFromWorld(keepChildren, true);
}

const JxMat4& RQX3dEntity::GetWorldTransform() const
{
    return worldMatrix;
}

const JxMat4& RQX3dEntity::GetWorldToLocal() const
{
    // Whatever changes worldMatrix has to clear this flag, or FrameIn and FrameFrom would work
    // with an outdated inverse.
    if ((renderFlags & RenderFlags::InverseCurrent) == 0) {
        JxInvertAffineMatrix(worldToLocal, worldMatrix);
        renderFlags |= RenderFlags::InverseCurrent;
    }
    return worldToLocal;
}

/// The matrix from this entity's frame into that of the reference, or into the world.
JxMat4 RQX3dEntity::FrameIn(const RQX3dEntity* reference) const
{
    // The right operand acts first: from the entity to the world, then from the world to the
    // reference. FrameFrom runs the same chain backwards.
    JxMat4 matrix = worldMatrix;
    if (reference != nullptr)
        JxMultiplyAffineMatrices(matrix, reference->GetWorldToLocal(), worldMatrix);
    return matrix;
}

/// The way back.
JxMat4 RQX3dEntity::FrameFrom(const RQX3dEntity* reference) const
{
    JxMat4 matrix = GetWorldToLocal();
    if (reference != nullptr)
        JxMultiplyAffineMatrices(matrix, matrix, reference->GetWorldTransform());
    return matrix;
}

void RQX3dEntity::PointToFrame(JxVec3& out, const JxVec3& point, const RQX3dEntity* reference) const
{
    JxTransformPoint(out, FrameIn(reference), point);
}

void RQX3dEntity::PointFromFrame(JxVec3& out, const JxVec3& point, const RQX3dEntity* reference) const
{
    JxTransformPoint(out, FrameFrom(reference), point);
}

void RQX3dEntity::VectorToFrame(JxVec3& out, const JxVec3& vector, const RQX3dEntity* reference) const
{
    JxRotateVector(out, FrameIn(reference), vector);
}

void RQX3dEntity::VectorFromFrame(JxVec3& out, const JxVec3& vector, const RQX3dEntity* reference) const
{
    JxRotateVector(out, FrameFrom(reference), vector);
}

void RQX3dEntity::PointsToFrame(JxVec3* out, const JxVec3* points, int count,
                                const RQX3dEntity* reference) const
{
    JxTransformPointArray(out, FrameIn(reference), points, count, sizeof(JxVec3));
}

void RQX3dEntity::PointsFromFrame(JxVec3* out, const JxVec3* points, int count,
                                  const RQX3dEntity* reference) const
{
    JxTransformPointArray(out, FrameFrom(reference), points, count, sizeof(JxVec3));
}

void RQX3dEntity::RebaseOnto(const RQX3dEntity* reference)
{
    if ((renderFlags & RenderFlags::IsIdentity) != 0 && reference == nullptr)
        return;
    const QXObjectHold hold(GetContext());
    AttachMesh(activeMesh); // it may be shown without being listed
    // The vertices are about to be rewritten, which would also reshape other entities that show
    // the same mesh.
    UnshareMeshes();
    if (IsMarkedForDeletion() || (reference != nullptr && reference->IsMarkedForDeletion()))
        return;
    // Must be taken while worldMatrix still describes the old frame. For an unturned, unscaled
    // entity at (5, 0, 0) and no reference, vertex (1, 0, 0) becomes (6, 0, 0), and under the
    // identity matrix that is the same place in the world.
    const JxMat4 change = FrameIn(reference);
    const std::uint32_t wasMirrored = renderFlags & RenderFlags::Mirrored;
    if (reference != nullptr) {
        SetWorldTransform(reference->GetWorldTransform(), true);
        renderFlags &= ~RenderFlags::IsIdentity;
    } else {
        SetWorldTransform(JxIdentityMatrix, true);
        renderFlags |= RenderFlags::IsIdentity;
    }

    // Vertices may be mirrored by the way into the new frame.
    const bool turnsFaces = (renderFlags & RenderFlags::Mirrored) != wasMirrored;
    // Mirroring vertices reverses the winding of their faces. An entity scaled by (-1, 1, 1) and
    // rebased onto the world loses its mirrored matrix, so the vertices take over the mirroring
    // and the faces have to be turned.
    for (int i = 0; i < MeshCount(); ++i) {
        auto& mesh = static_cast<RQXMesh&>(*MeshAt(i));
        if (turnsFaces)
            mesh.TurnFaces();
        mesh.ChangeFrame(change, skin != nullptr);
    }
    if (skin != nullptr)
        TransformSkin(*skin, change);
}

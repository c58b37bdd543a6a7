// Deformations along one axis of the mesh. Each vertex is taken into a frame whose z axis is that axis, moved
// by how far along the mesh's box it lies, and taken back.

#include "Sources/objects/QXClassRegistry.h"
#include "behavior/QXBehaviorContext.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxBox.h"
#include "mathlib/math/JxTransform.h"
#include "meshmod/BehaviorAccess.h"
#include "meshmod/MeshBehaviors.h"
#include "meshmod/ResetMesh.h"

#include <algorithm>
#include <cmath>

namespace {
using Results = QXBehaviorResult;

constexpr float Pi = 3.1415927410125732f;
constexpr float QuarterTurn = 1.5707963705062866f;
constexpr int BoxLocal = 1;

/// The first axis that the vector points along; z for none.
int AxisOf(const JxVec3& vector)
{
    return vector.x != 0.0f ? 0 : vector.y != 0.0f ? 1 : 2;
}

/// Leads the mesh's vertices into the frame of the deformation and back.
struct AxisFrame
{
    /// The y axis is turned into place about the given axis by the given angle.
    AxisFrame(int axis, const JxVec3& aboutForY, float angleForY)
    {
        if (axis == 0)
            JxMatrixFromAxisAngle(matrix, {0.0f, 1.0f, 0.0f}, -QuarterTurn);
        else if (axis == 1)
            JxMatrixFromAxisAngle(matrix, aboutForY, angleForY);
        JxInvertAffineMatrix(inverse, matrix);
    }
    /// Turns the frame about its own z axis.
    void Turn(float angle)
    {
        JxMat4 turn;
        JxMatrixFromAxisAngle(turn, {0.0f, 0.0f, 1.0f}, angle);
        JxMultiplyAffineMatrices(matrix, turn, matrix);
        JxInvertAffineMatrix(inverse, matrix);
    }

    /// Calls deform(vertex) for every vertex in the frame.
    template <class Deform>
    void ForEachVertex(QXMesh& mesh, Deform deform) const
    {
        const QXVertexArray<JxVec3> positions = mesh.GetDeformPositions();
        const int count = positions ? mesh.GetDeformVertexCount() : 0;
        for (int i = 0; i < count; ++i) {
            JxVec3 vertex;
            JxTransformPoint(vertex, matrix, positions[i]);
            deform(vertex, i);
            JxTransformPoint(positions[i], inverse, vertex);
        }
    }

    JxMat4 matrix;
    JxMat4 inverse;
};

/// Of the mesh as it was when the behaviour was attached or reset it last.
JxBox ReadBox(const QXBehavior& behavior, QXMesh& mesh)
{
    const JxBox noted = ReadLocal(behavior, BoxLocal, JxBox{});
    // A behaviour that acts on others was attached to its owner, which may have another mesh or none.
    const bool isOwn = behavior.FindOwnerObject() == FindTargetEntity(behavior);
    return isOwn && noted.IsValid() && noted.max != noted.min ? noted : MeasureMesh(mesh);
}

float ExtentAlong(const JxBox& box, int axis)
{
    return box.max[axis] - box.min[axis];
}

/// Of all but the bend: without an entity there is nothing to do.
int ResultWithoutMesh(const QXBehavior& behavior)
{
    return FindTargetEntity(behavior) == nullptr ? Results::Done : Results::NoTarget;
}
} // namespace

int RunTwist(QXBehaviorContext& context)
{
    QXBehavior& behavior = *context.behavior;
    QXMesh* mesh = FindActiveMesh(behavior);
    if (mesh == nullptr)
        return ResultWithoutMesh(behavior);
    const float angle = ReadInput(behavior, 0, 0.0f);
    const float bias = ReadInput(behavior, 1, 0.0f);
    const int axis = AxisOf(ReadInput(behavior, 2, JxVec3{}));
    if (ReadInputFlag(behavior, 3, true))
        ResetMesh(context, *mesh);

    // A bias gathers the twist at one end.
    constexpr float Least = 0.00001f;
    constexpr float Most = 0.99999f;
    const float middle = std::clamp(1.0f - (bias + 100.0f) / 200.0f, Least, Most);
    const float power = std::log(middle) / std::log(0.5f);
    const float extent = ExtentAlong(ReadBox(behavior, *mesh), axis);
    const auto angleAt = [&](float z) {
        if (extent == 0.0f)
            return 0.0f;
        const float part = z / extent;
        return bias == 0.0f ? part * angle : std::copysign(std::pow(std::fabs(part), power), part) * angle;
    };
    AxisFrame(axis, {1.0f, 0.0f, 0.0f}, QuarterTurn).ForEachVertex(*mesh, [&](JxVec3& vertex, int) {
        const float turn = angleAt(vertex.z);
        const float sine = std::sin(turn);
        const float cosine = std::cos(turn);
        vertex = {vertex.x * cosine + vertex.y * sine, vertex.y * cosine - vertex.x * sine, vertex.z};
    });
    mesh->DeformPositionsDone(ReadInputFlag(behavior, 4, true), true);
    SignalDone(behavior);
    return Results::Done;
}

int RunTaper(QXBehaviorContext& context)
{
    QXBehavior& behavior = *context.behavior;
    QXMesh* mesh = FindActiveMesh(behavior);
    if (mesh == nullptr)
        return ResultWithoutMesh(behavior);
    const float amount = ReadInput(behavior, 0, 0.0f);
    const float curve = ReadInput(behavior, 1, 0.0f);
    const int axis = AxisOf(ReadInput(behavior, 2, JxVec3{}));
    const bool symmetric = ReadInputFlag(behavior, 3, false);
    const bool scalesX = ReadInputFlag(behavior, 4, true);
    const bool scalesY = ReadInputFlag(behavior, 5, true);
    if (ReadInputFlag(behavior, 6, true))
        ResetMesh(context, *mesh);

    const float extent = ExtentAlong(ReadBox(behavior, *mesh), axis);
    if (extent == 0.0f)
        return Results::Done;
    AxisFrame(axis, {1.0f, 0.0f, 0.0f}, -QuarterTurn).ForEachVertex(*mesh, [&](JxVec3& vertex, int) {
        const float signedPart = vertex.z / -extent;
        const float part = symmetric ? std::fabs(signedPart) : signedPart;
        const float scale = part * (1.0f - part) * curve + part * amount + 1.0f;
        vertex.x *= scalesX ? scale : 1.0f;
        vertex.y *= scalesY ? scale : 1.0f;
    });
    mesh->DeformPositionsDone(ReadInputFlag(behavior, 7, true), true);
    SignalDone(behavior);
    return Results::Done;
}

int RunStretch(QXBehaviorContext& context)
{
    QXBehavior& behavior = *context.behavior;
    QXMesh* mesh = FindActiveMesh(behavior);
    if (mesh == nullptr)
        return ResultWithoutMesh(behavior);
    const float stretch = ReadInput(behavior, 0, 0.0f);
    const float amplify = ReadInput(behavior, 1, 0.0f);
    const int axis = AxisOf(ReadInput(behavior, 2, JxVec3{}));
    if (ReadInputFlag(behavior, 3, true))
        ResetMesh(context, *mesh);

    const JxBox box = ReadBox(behavior, *mesh);
    const float extent = ExtentAlong(box, axis);
    const float strength = amplify >= 0.0f ? amplify + 1.0f : 1.0f / (1.0f - amplify);
    const float length = stretch >= 0.0f ? stretch + 1.0f : 1.0f / (1.0f - stretch);
    const float waist = stretch >= 0.0f ? 1.0f / (stretch * strength + 1.0f) : 1.0f - stretch * strength;
    AxisFrame(axis, {1.0f, 0.0f, 0.0f}, -QuarterTurn).ForEachVertex(*mesh, [&](JxVec3& vertex, int) {
        // The ends keep their width, the middle gets that of the waist. The frame's z axis runs against x.
        const float place = axis == 0 ? -vertex.z : vertex.z;
        const float part = extent != 0.0f ? (place - box.min[axis]) / extent : 0.0f;
        const float width = 1.0f - 4.0f * (1.0f - waist) * part * (1.0f - part);
        vertex = {vertex.x * width, vertex.y * width, vertex.z * length};
    });
    mesh->DeformPositionsDone(true, true);
    SignalDone(behavior);
    return Results::Done;
}

int RunBend(QXBehaviorContext& context)
{
    constexpr float LeastAngle = 0.0001f;

    QXBehavior& behavior = *context.behavior;
    QXMesh* mesh = FindActiveMesh(behavior);
    if (mesh == nullptr)
        return Results::NoTarget;
    const float half = ReadInput(behavior, 0, 0.0f) * 0.5f;
    const float direction = ReadInput(behavior, 1, 0.0f);
    const int axis = AxisOf(ReadInput(behavior, 2, JxVec3{}));
    if (ReadInputFlag(behavior, 3, true))
        ResetMesh(context, *mesh);

    AxisFrame frame(axis, {0.0f, 0.0f, 1.0f}, -QuarterTurn);
    if (direction != 0.0f)
        frame.Turn(direction);
    const float radius = ExtentAlong(ReadBox(behavior, *mesh), axis) / half;
    // A mesh without extent has nothing to bend.
    if (std::fabs(half) >= LeastAngle && radius != 0.0f) {
        const bool isPatchMesh = QXObjectDerivesFrom(mesh, QXClassIds::PatchMesh);
        const bool withNormals = ReadInputFlag(behavior, 4, true) && !isPatchMesh;
        const QXVertexArray<JxVec3> normals = withNormals ? mesh->GetNormalArray() : QXVertexArray<JxVec3>();
        frame.ForEachVertex(*mesh, [&](JxVec3& vertex, int index) {
            const float turn = Pi - vertex.y / radius;
            const float arm = radius - vertex.x;
            const float sine = std::sin(turn);
            const float cosine = std::cos(turn);
            if (normals) {
                JxVec3 normal;
                JxRotateVector(normal, frame.matrix, normals[index]);
                const float along = normal.y * arm / radius; // the bend stretches what lies outside
                JxRotateVector(
                    normals[index], frame.inverse,
                    {sine * along - cosine * normal.x, -cosine * along - sine * normal.x, normal.z});
            }
            vertex = {radius + cosine * arm, sine * arm, vertex.z};
        });
        if (normals)
            mesh->NormalsChanged();
        mesh->DeformPositionsDone(isPatchMesh, true);
    }
    SignalDone(behavior);
    return Results::Done;
}

/*
 * Moves the vertices of a mesh, either by gradient noise or by a cosine wave that advances with
 * time. Both deformations take the same path: input 3 decides whether the mesh first gets its
 * first shape back, then the deform positions are changed in place, announced to the mesh, and the
 * output is signalled. Without that reset each run adds to the result of the one before. The wave
 * also keeps its time in a local parameter between runs, which the callback sets to 0.
 */
#include "Sources/objects/QXObject.h"
#include "behavior/QXBehaviorContext.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "geometry/mesh/QXMesh.h"
#include "meshmod/BehaviorAccess.h"
#include "meshmod/GradientNoise.h"
#include "meshmod/MeshBehaviors.h"
#include "meshmod/ResetMesh.h"

#include <cmath>

namespace {
using Results = QXBehaviorResult;

// Local parameters of "Sine Deform"
constexpr int TimeLocal = 0;
constexpr int PositionsLocal = 1;

/// Older files have whole numbers as seeds.
float ReadSeed(const QXBehavior& behavior)
{
    constexpr float Preset = 0.1f;
    const QXParameterIn* input = behavior.FetchInputParam(0);
    // The type has to be asked first, since the bits of a whole number read as a float would give
    // a quite different seed.
    if (input != nullptr && input->GetTypeGuid() == QXParameterTypes::Integer)
        return static_cast<float>(ReadInput<std::int32_t>(behavior, 0, 0));
    return ReadInput(behavior, 0, Preset);
}

void ResetForWave(const QXBehaviorContext& context, QXMesh& mesh)
{
    // Differs from ResetMesh in the index of the positions and in that no box is noted.
    if (HoldsPositions(*context.behavior))
        RestorePositions(*context.behavior, mesh, PositionsLocal);
    else
        LoadFirstState(context, mesh);
}
} // namespace

int RunNoise(QXBehaviorContext& context)
{
    QXBehavior& behavior = *context.behavior;
    if (FindTargetEntity(behavior) == nullptr)
        return Results::Done;
    QXMesh* mesh = FindActiveMesh(behavior);
    if (mesh == nullptr)
        return Results::NoTarget;
    const float seed = ReadSeed(behavior) * 0.01f;
    const float scale = ReadInput(behavior, 1, 0.0f);
    const JxVec3 strength = ReadInput(behavior, 2, JxVec3{});
    if (ReadInputFlag(behavior, 3, true))
        ResetMesh(context, *mesh);

    // Fetched after the reset, which may have loaded other vertices.
    const QXVertexArray<JxVec3> positions = mesh->GetDeformPositions();
    const int count = positions ? mesh->GetDeformVertexCount() : 0;
    // Each axis is moved by noise taken from the other two coordinates, so vertices that differ
    // only in x move equally far along x. A strength of 0 spares the noise.
    const auto displace = [seed](float along, float a, float b) {
        return along != 0.0f ? along * GradientNoise(a, b, seed) : 0.0f;
    };
    for (int i = 0; i < count; ++i) {
        JxVec3& position = positions[i];
        // All three are computed before the position changes, so no axis sees the displacement of
        // another. With a scale of 0.1, a coordinate of 20 gives 2.5.
        const float x = position.x * scale + 0.5f;
        const float y = position.y * scale + 0.5f;
        const float z = position.z * scale + 0.5f;
        position += {displace(strength.x, y, z), displace(strength.y, x, z), displace(strength.z, x, y)};
    }
    mesh->DeformPositionsDone(true, true);
    SignalDone(behavior);
    return Results::Done;
}

int RunSineDeform(QXBehaviorContext& context)
{
    constexpr float Turn = 6.2831854820251465f;

    QXBehavior& behavior = *context.behavior;
    QXMesh* mesh = FindActiveMesh(behavior);
    if (mesh == nullptr)
        return Results::NoTarget;
    float time = ReadLocal(behavior, TimeLocal, 0.0f);
    const JxVec3 axis = ReadInput(behavior, 0, JxVec3{});
    const float magnitude = ReadInput(behavior, 1, 0.0f);
    const float pace = ReadInput(behavior, 2, 0.0f); // radians each second
    if (ReadInputFlag(behavior, 3, true))
        ResetForWave(context, *mesh);

    const QXVertexArray<JxVec3> positions = mesh->GetDeformPositions();
    const int count = positions ? mesh->GetDeformVertexCount() : 0;
    for (int i = 0; i < count; ++i) {
        for (int c = 0; c < 3; ++c) {
            float& coordinate = positions[i][c];
            // The shift grows with the coordinate itself, so 0 stays in place. At time 0, with an
            // axis of 1 and a magnitude of 0.1, a coordinate of 2 moves by cos(2) * 2 * 0.1, about
            // -0.083.
            coordinate += std::cos(pace * time + coordinate) * coordinate * axis[c] * magnitude;
        }
    }
    time += context.elapsedMilliseconds * 0.001f;
    // Takes off one full turn, which leaves the cosine unchanged and keeps the time small enough
    // to stay precise. At a pace of 2 a turn lasts about 3.142 seconds, so 3.2 becomes 0.058. A
    // pace of 0 never gets to the division.
    if (std::abs(pace) * time > Turn)
        time -= Turn / std::abs(pace);
    WriteValue(behavior.FetchLocalParam(TimeLocal), time);
    mesh->DeformPositionsDone(true, true);
    SignalDone(behavior);
    return Results::Done;
}

int SineDeformCallback(QXBehaviorContext& context)
{
    const QXBehavior& behavior = *context.behavior;
    QXMesh* mesh = FindActiveMesh(behavior);
    switch (static_cast<QXBehaviorMessage>(context.message)) {
    case QXBehaviorMessage::Delete:
        if (mesh != nullptr && HoldsPositions(behavior) && RestorePositions(behavior, *mesh, PositionsLocal))
            mesh->DeformPositionsDone(true, true);
        break;
    case QXBehaviorMessage::Attach:
    case QXBehaviorMessage::Reset:
    case QXBehaviorMessage::Load:
        WriteValue(behavior.FetchLocalParam(TimeLocal), 0.0f);
        break;
    default:
        break;
    }
    return 0;
}

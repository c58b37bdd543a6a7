#include "behavior/QXBehaviorContext.h"
#include "behavior/parameters/QXCurve2D.h"
#include "behavior/parameters/QXParameterValues.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxTransform.h"
#include "meshmod/BehaviorAccess.h"
#include "meshmod/MeshBehaviors.h"
#include "meshmod/MeshStandIn.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

namespace {
using Results = QXBehaviorResult;

constexpr int LoopIn = 1;
constexpr int LoopOut = 1;

// Local parameters
constexpr int TimeLocal = 0;  ///< since the start, in milliseconds
constexpr int ReachLocal = 1; ///< how far the faces have flown
constexpr int RestLocal = 2;  ///< of the time, less than a millisecond
// The box centre is stored before any face moves, so all frames push away from the same point even
// as the box grows.
constexpr int CentreLocal = 3;
constexpr int OriginalLocal = 5;
constexpr int CopyLocal = 6;

// Built anew wherever it is needed. What must last between runs is held in the two locals passed
// here, so separate objects work on the same pair of meshes.
MeshStandIn StandInOf(const QXBehavior& behavior)
{
    return {behavior, FindTargetEntity(behavior), OriginalLocal, CopyLocal};
}

/// What moves the faces in one frame.
struct Blast
{
    JxVec3 centre;
    JxVec3 spread;  ///< pushes all faces one way, those far from the centre more
    float strength; ///< the farthest that a face flies from the centre
    float turn;     ///< radians, about the way to the face
    bool rotates;
    bool deforms; ///< corners fly by themselves
};

// The corners are changed in place. With a strength of 10, a share of 0.5 moves a corner 5 units
// outwards; a face 4 units from the centre is also pushed by 0.4 times the spread.
void MoveFace(const Blast& blast, JxVec3& a, JxVec3& b, JxVec3& c)
{
    constexpr float SpreadShare = 0.1f;
    constexpr float Third = 0.3333333432674408f;

    // Measured from the first corner before it moves and used for all three, so that equal shares
    // keep the face's shape.
    const JxVec3 way = a - blast.centre;
    const JxVec3 direction = JxNormalizeVec3(way);
    const JxVec3 push = blast.spread * (JxLengthVec3(way) * SpreadShare);
    // Gives steps of 0.01 from 0 to 0.99, drawn afresh each frame, so faces advance unevenly.
    const auto drawShare = [] { return static_cast<float>(std::rand() % 100) * 0.01f; };
    float share = drawShare();
    a += direction * (share * blast.strength) + push;
    for (JxVec3* corner : {&b, &c}) {
        if (blast.deforms)
            share = drawShare();
        *corner += direction * (share * blast.strength) + push;
    }
    if (!blast.rotates)
        return;
    JxMat4 rotation;
    // The axis runs from the mesh's origin through the middle of the face, so the face spins
    // around its own middle instead of circling the mesh.
    JxMatrixFromAxisAngle(rotation, (a + b + c) * Third, blast.turn);
    for (JxVec3* corner : {&a, &b, &c})
        JxTransformPoint(*corner, rotation, *corner);
}

void MoveFaces(const Blast& blast, QXMesh& mesh)
{
    const QXVertexArray<JxVec3> positions = GetDrawnPositions(mesh);
    const std::uint32_t* corner = mesh.GetFaceIndexArray();
    const auto vertexCount = static_cast<std::uint32_t>(mesh.GetVertexCount());
    for (int face = 0; face < mesh.GetFaceCount(); ++face, corner += 3) {
        // Skips a face with an index outside the vertices. The loop header still advances the
        // corner pointer, so the next face is read correctly.
        if (std::max({corner[0], corner[1], corner[2]}) < vertexCount)
            MoveFace(blast, positions[static_cast<int>(corner[0])], positions[static_cast<int>(corner[1])],
                     positions[static_cast<int>(corner[2])]);
    }
    DrawnPositionsDone(mesh, false);
}

/// Shows a copy of the target's mesh whose faces can part.
void ShowPieces(const QXBehavior& behavior, const RQX3dEntity& entity, float reach)
{
    MeshStandIn standIn = StandInOf(behavior);
    standIn.End();
    QXMesh* mesh = entity.GetActiveMesh();
    QXMesh* copy = mesh != nullptr ? standIn.MakeCopy(*mesh, "Explode") : nullptr;
    if (copy == nullptr)
        return;
    EnsureVertices(*copy);
    // Neighbouring faces must not share vertices, or MoveFace would move a shared corner once for
    // each face.
    copy->SplitVertices();
    standIn.Show(true);
    WriteValue(behavior.FetchLocalParam(CentreLocal), copy->GetBoxCenter());
    // The starting reach is stored so that the next step measures its change from the curve's
    // beginning.
    WriteValue(behavior.FetchLocalParam(ReachLocal), reach);
}
} // namespace

int RunExplode(QXBehaviorContext& context)
{
    constexpr float TurnPace = 10.0f;

    QXBehavior& behavior = *context.behavior;
    RQX3dEntity* entity = FindTargetEntity(behavior);
    if (entity == nullptr)
        return Results::NoTarget;
    const int duration = ReadInput(behavior, 0, 0);
    const QXParameterIn* input = behavior.FetchInputParam(1);
    const QXCurve2D* curve = QXGetCurve2D(input != nullptr ? input->FindValueSource() : nullptr);
    if (curve == nullptr)
        return Results::Done;
    const float factor = ReadInput(behavior, 2, 0.0f);
    const bool starts = behavior.IsInputSignalled(0);
    // Clears only the signal being handled; a start wins when both are set.
    behavior.SignalInput(starts ? 0 : LoopIn, false);
    MeshStandIn standIn = StandInOf(behavior);
    // Files hold the target whole. It then flies apart at once as far as it was.
    if (starts || standIn.GetCopy() == nullptr)
        ShowPieces(behavior, *entity, curve->Evaluate(0.0f) * factor);
    QXMesh* mesh = standIn.GetCopy();
    if (mesh == nullptr)
        return Results::Failed;

    const int timeBefore = starts ? 0 : ReadLocal(behavior, TimeLocal, 0);
    // The fraction is carried over so that short frames lose no time: 16.7 ms counts as 16 and
    // leaves 0.7, and the next 16.7 ms then counts as 17.
    const float restBefore = starts ? 0.0f : ReadLocal(behavior, RestLocal, 0.0f);
    // A damaged file may say anything.
    const bool isRest = restBefore > 0.0f && restBefore < 1.0f;
    const float elapsed = context.elapsedMilliseconds + (isRest ? restBefore : 0.0f);
    const int time = timeBefore + static_cast<int>(elapsed);
    WriteValue(behavior.FetchLocalParam(TimeLocal), time);
    WriteValue(behavior.FetchLocalParam(RestLocal), elapsed - std::trunc(elapsed));
    // Tested before the division below, so a duration of zero ends the run at once instead of
    // dividing by zero.
    if (time >= duration) {
        standIn.End();
        entity->SetVisibility(0);
        behavior.SignalOutput(0, true);
        return Results::Done;
    }
    const float reach = curve->Evaluate(static_cast<float>(time) / static_cast<float>(duration)) * factor;
    // The vertices already hold the earlier movement, so only the difference is applied. Going
    // from a reach of 0.2 to 0.5 gives 0.3 and a turn of 3 radians. With a positive factor, a
    // falling curve makes this negative and draws the faces back in.
    const float way = reach - ReadLocal(behavior, ReachLocal, 0.0f);
    WriteValue(behavior.FetchLocalParam(ReachLocal), reach);
    MoveFaces({.centre = ReadLocal(behavior, CentreLocal, JxVec3{}),
               .spread = ReadInput(behavior, 3, JxVec3{}),
               .strength = mesh->GetRadius() * factor * way,
               .turn = way * TurnPace,
               .rotates = ReadInputFlag(behavior, 4, false),
               .deforms = ReadInputFlag(behavior, 5, false)},
              *mesh);
    behavior.SignalOutput(LoopOut, true);
    return Results::Done;
}

int ExplodeCallback(QXBehaviorContext& context)
{
    StandInOf(*context.behavior).Follow(static_cast<QXBehaviorMessage>(context.message));
    return 0;
}

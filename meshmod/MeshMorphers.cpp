/*
 * Building blocks that mix the shapes of meshes. The multi mesh morpher collects pairs of mesh and
 * share through ReadMix and writes their weighted sum into the active mesh of the entity; its
 * callback fits the input pairs to the settings. The mesh morpher blends a starting and an ending
 * mesh into a copy, which MeshStandIn creates and shows in place of the entity's own mesh; its
 * callback passes the engine's messages on. What has to last between calls is kept in the
 * behaviour's local parameters, under the indices defined here.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXClassRegistry.h"
#include "animation/QXSkin.h"
#include "behavior/QXBehaviorContext.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/QXMesh.h"
#include "meshmod/BehaviorAccess.h"
#include "meshmod/MeshBehaviors.h"
#include "meshmod/MeshStandIn.h"

#include <algorithm>

namespace {
using Results = QXBehaviorResult;

// "Multi Mesh Morpher"

// Settings
constexpr int MeshCountSetting = 0;
constexpr int NormalsSetting = 1;
// When set, the first mesh is a neutral shape and the shares weigh the differences from it;
// otherwise the shares are divided by their total.
constexpr int RelativeSetting = 2;

/// A mesh that takes part in a mix, and how much.
struct MixedMesh
{
    // These are the vertices of the mesh itself, not a copy, so writing to that mesh changes them.
    QXVertexArray<JxVec3> positions;
    float share = 0.0f;
};

/// The inputs are pairs of a mesh and its share; the first mesh is the base. Meshes without a share are left
/// out, and the vertices that all others have are counted.
JxArray<MixedMesh> ReadMix(const QXBehavior& behavior, bool relative, int& vertexCount)
{
    JxArray<MixedMesh> mix;
    float total = 0.0f;
    float share = 1.0f; // a share that can't be read is that of the mesh before
    for (int i = 0; i < behavior.CountInputParams(); i += 2) {
        const bool isBase = i == 0;
        if (!isBase || !relative)
            share = ReadInput(behavior, i + 1, share);
        total += share;
        QXMesh* mesh = ReadInputMesh(behavior, i);
        // The base stays in even with a share of 0, because RunMultiMeshMorpher takes mix[0] for
        // it.
        if (mesh == nullptr || (share == 0.0f && !isBase))
            continue;
        // The caller passes in the vertex count of the target, so the result fits the target and
        // each mesh of the mix.
        vertexCount = std::min(vertexCount, mesh->GetDeformVertexCount());
        mix.PushBack({mesh->GetDeformPositions(), share});
    }
    // Shares of 1 and 3 become 0.25 and 0.75. Relative shares stay as they are, and so do those
    // with a total of 0, which can't be divided by.
    for (MixedMesh& mesh : mix)
        mesh.share *= relative || total == 0.0f ? 1.0f : 1.0f / total;
    return mix;
}

/// A deformation by bones starts from the mixed shape.
void MoveRestPositions(QXSkin& skin, const QXVertexArray<JxVec3>& positions, int count)
{
    for (int i = 0; i < std::min(count, skin.CountVertices()); ++i)
        skin.FetchVertexRecord(i)->StoreInitialPosition(positions[i]);
}

// "Mesh Morpher"

constexpr int InitialMeshLocal = 0;
constexpr int CreatedMeshLocal = 1;

int Refuse(const QXBehaviorContext& context, const char* reason)
{
    context.context->OutputToConsole(reason, true);
    return Results::BadInput;
}

/// Into `to`, between two sets of vectors.
void Blend(const QXVertexArray<JxVec3>& to, const QXVertexArray<JxVec3>& start,
           const QXVertexArray<JxVec3>& end, int count, float share)
{
    // The share isn't limited to 0..1: between 2 and 6, 0.25 gives 3 and 1.5 gives 8, beyond the
    // end.
    for (int i = 0; i < count; ++i)
        to[i] = start[i] + (end[i] - start[i]) * share;
}
} // namespace

int RunMultiMeshMorpher(QXBehaviorContext& context)
{
    QXBehavior& behavior = *context.behavior;
    SignalDone(behavior);
    RQX3dEntity* entity = FindTargetEntity(behavior);
    if (entity == nullptr)
        return Results::NoTarget;
    QXMesh* target = entity->GetActiveMesh();
    // This has to precede ReadMix: only with a first mesh is mix[0] there and the base.
    if (target == nullptr || ReadInputMesh(behavior, 0) == nullptr)
        return Results::BadInput;

    const bool relative = ReadLocal<std::int32_t>(behavior, RelativeSetting, 0) != 0;
    int count = target->GetDeformVertexCount();
    const JxArray<MixedMesh> mix = ReadMix(behavior, relative, count);
    const QXVertexArray<JxVec3> positions = target->GetDeformPositions();
    const MixedMesh& base = mix[0];
    for (int i = 0; i < count; ++i) {
        // With a base at 1 and a second mesh at 3, a relative share of 0.5 gives 1 + (3 - 1) * 0.5
        // = 2. If not relative, shares of 1 and 1 count half each and give 2 as well.
        const JxVec3 neutral = relative ? base.positions[i] : JxVec3{};
        // Written at the end, since the target may be one of the mixed meshes.
        JxVec3 mixed = relative ? neutral : base.positions[i] * base.share;
        for (int k = 1; k < mix.Count(); ++k)
            mixed += (mix[k].positions[i] - neutral) * mix[k].share;
        positions[i] = mixed;
    }
    const bool withNormals = ReadLocal<std::int32_t>(behavior, NormalsSetting, 1) != 0;
    if (QXSkin* skin = entity->GetSkinData()) {
        MoveRestPositions(*skin, positions, count);
        if (withNormals)
            skin->ResizeNormals(0); // the next drawing takes those of the mixed shape
    }
    target->DeformPositionsDone(withNormals, true);
    return Results::Done;
}

int MultiMeshMorpherCallback(QXBehaviorContext& context)
{
    constexpr int LeastMeshes = 2;
    constexpr int MostMeshes = 1000;

    if (static_cast<QXBehaviorMessage>(context.message) != QXBehaviorMessage::SettingsEdition)
        return 0;
    QXBehavior& behavior = *context.behavior;
    const QXGuid meshType = QXGetClassParameterGuid(QXClassIds::Mesh);
    const int wanted =
        std::clamp(ReadLocal(behavior, MeshCountSetting, LeastMeshes), LeastMeshes, MostMeshes);
    // The limited number is written back, so that the setting shows what is in effect.
    WriteValue(behavior.FetchLocalParam(MeshCountSetting), wanted);
    for (int pair = behavior.CountInputParams() / 2; pair < wanted; ++pair) {
        JxString name;
        name.PrintFormatted("Mesh %d", pair + 1);
        behavior.CreateInputParameterByGuid(name.CStr(), meshType);
        name.PrintFormatted("Coef %d", pair + 1);
        behavior.CreateInputParameterByGuid(name.CStr(), QXParameterTypes::Float);
    }
    // Going from 5 pairs to 3 removes 4 inputs from the end, so the first pairs remain. After
    // pairs were added the surplus is 0 and the loop doesn't run. A removed parameter still has to
    // be destroyed.
    for (int surplus = 2 * (behavior.CountInputParams() / 2 - wanted); surplus > 0; --surplus)
        context.context->DestroyObject(behavior.RemoveInputParameter(behavior.CountInputParams() - 1));

    // The mesh that the others are compared with has no share of its own.
    QXParameterIn* base = behavior.FetchInputParam(0);
    QXParameterIn* share = behavior.FetchInputParam(1);
    if (share == nullptr)
        return 0;
    const bool relative = ReadLocal<std::int32_t>(behavior, RelativeSetting, 0) != 0;
    // The mark goes with the mode in which ReadMix doesn't read this input.
    if (relative)
        share->AddObjectFlags(QXParameterFlags::InputMark);
    else
        share->RemoveObjectFlags(QXParameterFlags::InputMark);
    base->ChangeTypeByGuid(meshType);
    base->SetName(relative ? "Neutral" : "Mesh 1");
    return 0;
}

int RunMeshMorpher(QXBehaviorContext& context)
{
    QXBehavior& behavior = *context.behavior;
    RQX3dEntity* entity = FindTargetEntity(behavior);
    if (entity == nullptr)
        return Results::NoTarget;
    QXMesh* start = ReadInputMesh(behavior, 0);
    if (start == nullptr)
        return Refuse(context, "You must provide a starting mesh");
    QXMesh* end = ReadInputMesh(behavior, 1);
    if (end == nullptr)
        return Refuse(context, "You must provide an ending mesh");
    // The blend goes into a copy of the starting mesh, so both must be of one class and, as
    // checked next, have equally many vertices; otherwise Blend would run past the end of an
    // array.
    if (start->ClassId() != end->ClassId())
        return Refuse(context, "Starting mesh and Ending Mesh must have the same type");
    const int count = start->GetDeformVertexCount();
    if (count != end->GetDeformVertexCount())
        return Refuse(context, "Starting mesh and Ending Mesh must have the same vertices number");

    MeshStandIn standIn(behavior, entity, InitialMeshLocal, CreatedMeshLocal);
    QXMesh* created = standIn.GetCopy();
    // The copy of an earlier run is used again while its class and vertex count fit. Otherwise
    // MakeCopy ends the old one before it makes another.
    if (created == nullptr || created->ClassId() != start->ClassId() ||
        created->GetDeformVertexCount() != count)
        created = standIn.MakeCopy(*start, "_Morpher");
    if (created == nullptr)
        return Results::Failed;
    // Does nothing if the copy is shown already; otherwise it first notes the active mesh, which
    // is shown again at the end.
    standIn.Show(false);

    const float share = ReadInput(behavior, 2, 0.0f);
    const bool isPatchMesh = QXObjectDerivesFrom(created, QXClassIds::PatchMesh);
    Blend(created->GetDeformPositions(), start->GetDeformPositions(), end->GetDeformPositions(), count,
          share);
    if (!isPatchMesh && ReadInputFlag(behavior, 3, false)) {
        const QXVertexArray<JxVec3> normals = created->GetNormalArray();
        Blend(normals, start->GetNormalArray(), end->GetNormalArray(), count, share);
        // Blended unit vectors get shorter: halfway between two perpendicular ones the length is
        // about 0.71.
        for (int i = 0; i < count; ++i)
            normals[i].Normalize();
        created->NormalsChanged();
    }
    // Patch meshes, which skip the blending of normals, ask for new ones here. Other meshes keep
    // those of the copy, blended or not.
    created->DeformPositionsDone(isPatchMesh, ReadInputFlag(behavior, 4, false));
    SignalDone(behavior);
    return Results::Done;
}

int MeshMorpherCallback(QXBehaviorContext& context)
{
    MeshStandIn standIn(*context.behavior, FindTargetEntity(*context.behavior), InitialMeshLocal,
                        CreatedMeshLocal);
    const auto message = static_cast<QXBehaviorMessage>(context.message);
    // Follow ignores this message. Reset notes the active mesh of the target and forgets a copy
    // without destroying it.
    if (message == QXBehaviorMessage::Attach)
        standIn.Reset();
    else
        standIn.Follow(message);
    return 0;
}

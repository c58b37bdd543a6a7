#include "meshmod/ResetMesh.h"

#include "behavior/QXBehaviorContext.h"
#include "behavior/scenes/QXScene.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxBox.h"
#include "meshmod/BehaviorAccess.h"

#include <algorithm>

namespace {
constexpr int PositionsLocal = 0;
constexpr int BoxLocal = 1;

void NoteBox(const QXBehavior& behavior, QXMesh& mesh)
{
    WriteValue(behavior.FetchLocalParam(BoxLocal), mesh.GetLocalBox());
}
} // namespace

bool HoldsPositions(const QXBehavior& behavior)
{
    // From this version on, scenes keep the first shapes.
    constexpr std::uint32_t FirstWithoutPositions = 0x20000;
    return behavior.GetBlockVersion() < FirstWithoutPositions;
}

bool RestorePositions(const QXBehavior& behavior, QXMesh& mesh, int local)
{
    QXParameterLocal* saved = behavior.FetchLocalParam(local);
    const void* value = saved != nullptr ? saved->ReadValueAddress(true) : nullptr;
    const QXVertexArray<JxVec3> positions = mesh.GetDeformPositions();
    if (value == nullptr || !positions)
        return false;
    const int count =
        std::min(mesh.GetDeformVertexCount(), saved->GetDataSize() / static_cast<int>(sizeof(JxVec3)));
    for (int i = 0; i < count; ++i)
        std::memcpy(&positions[i], static_cast<const JxVec3*>(value) + i, sizeof(JxVec3));
    mesh.PositionsChanged();
    return true;
}

void ResetMesh(const QXBehaviorContext& context, QXMesh& mesh, ResetBox box)
{
    if (HoldsPositions(*context.behavior)) {
        RestorePositions(*context.behavior, mesh, PositionsLocal);
        return;
    }
    QXChunk* state =
        context.currentScene != nullptr ? context.currentScene->GetInitialStateChunk(&mesh) : nullptr;
    if (state != nullptr)
        mesh.LoadVertices(state);
    if (box == ResetBox::Renew)
        NoteBox(*context.behavior, mesh);
}

int QXResetMeshCallback(QXBehaviorContext& context)
{
    QXBehavior& behavior = *context.behavior;
    const auto message = static_cast<QXBehaviorMessage>(context.message);
    if (message != QXBehaviorMessage::Attach && message != QXBehaviorMessage::Delete)
        return 0;
    QXMesh* mesh = FindActiveMesh(behavior);
    if (mesh == nullptr)
        return 0;
    if (message == QXBehaviorMessage::Attach)
        NoteBox(behavior, *mesh);
    else if (HoldsPositions(behavior) && RestorePositions(behavior, *mesh, PositionsLocal))
        mesh->DeformPositionsDone(true, true);
    return 0;
}

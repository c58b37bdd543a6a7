/*
 * Brings a mesh back to its first shape, so that a deformation can start from it again. ResetMesh
 * goes one of two ways: a behaviour of an older file has the positions in a local parameter, from
 * which RestorePositions copies them, and for others LoadFirstState loads the state in the current
 * scene's entry. When the entry has none, the first call saves one, so it must come before the
 * mesh is deformed, or the deformed shape is what gets kept. The second way also notes the box of
 * the shape in a local parameter, as the callback does on attaching.
 */
#include "meshmod/ResetMesh.h"

#include "Sources/objects/QXObjectState.h"
#include "behavior/QXBehaviorContext.h"
#include "behavior/scenes/QXScene.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/math/JxBox.h"
#include "meshmod/BehaviorAccess.h"

#include <algorithm>

namespace {
// Holds for behaviours that use ResetMesh and this callback. The sine deformation has its time in
// local 0 and its positions in local 1, so it passes its own index to RestorePositions.
constexpr int PositionsLocal = 0;
constexpr int BoxLocal = 1;

void NoteBox(const QXBehavior& behavior, QXMesh& mesh)
{
    WriteValue(behavior.FetchLocalParam(BoxLocal), MeasureMesh(mesh));
}

/// The colours that a prelit mesh has, which are no part of its shape.
class KeptLight
{
public:
    // Has to be made before the vertices are loaded. For a mesh that isn't prelit the list stays
    // empty, and Restore then does nothing.
    explicit KeptLight(QXMesh& mesh) : mesh(mesh)
    {
        if (mesh.GetLitMode() != QXLitMode::Prelit)
            return;
        const QXVertexArray<std::uint32_t> diffuse = mesh.GetColorArray();
        const QXVertexArray<std::uint32_t> specular = mesh.GetSpecularArray();
        for (int i = 0; i < mesh.GetVertexCount(); ++i)
            colors.PushBack({diffuse[i], specular[i]});
    }
    void Restore() const
    {
        // The loaded state may have another number of vertices; the old colours would then land on
        // the wrong ones, so they are dropped.
        if (colors.IsEmpty() || colors.Count() != mesh.GetVertexCount())
            return;
        mesh.SetLitMode(QXLitMode::Prelit);
        const QXVertexArray<std::uint32_t> diffuse = mesh.GetColorArray();
        const QXVertexArray<std::uint32_t> specular = mesh.GetSpecularArray();
        for (int i = 0; i < colors.Count(); ++i) {
            diffuse[i] = colors[i].diffuse;
            specular[i] = colors[i].specular;
        }
        mesh.ColorsChanged();
    }

private:
    struct Colors
    {
        std::uint32_t diffuse;
        std::uint32_t specular;
    };
    QXMesh& mesh;
    JxArray<Colors> colors;
};
} // namespace

JxBox MeasureMesh(QXMesh& mesh)
{
    EnsureVertices(mesh);
    // Called for its effect on the mesh, not for its result, and therefore before the positions
    // are read.
    mesh.GetDeformPositions(); // without expression
    const QXVertexArray<JxVec3> positions = mesh.GetPositionArray();
    JxBox box;
    for (int i = 0; i < mesh.GetVertexCount(); ++i)
        box.GrowToPoint(positions[i]);
    return box;
}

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
    // The shorter of the two counts. When the parameter holds 10 positions and the mesh has 12
    // vertices, the last 2 stay as they are.
    const int count =
        std::min(mesh.GetDeformVertexCount(), saved->GetDataSize() / static_cast<int>(sizeof(JxVec3)));
    for (int i = 0; i < count; ++i)
        std::memcpy(&positions[i], static_cast<const JxVec3*>(value) + i, sizeof(JxVec3));
    mesh.PositionsChanged();
    return true;
}

bool LoadFirstState(const QXBehaviorContext& context, QXMesh& mesh)
{
    QXSceneEntry* entry = context.currentScene != nullptr ? context.currentScene->FindEntry(&mesh) : nullptr;
    // Who shows a working mesh gives it its shape.
    if (entry == nullptr || mesh.HasObjectFlags(QXObjectFlags::WorkingObject))
        return false;
    // The copy of what is being deformed begins as its source did.
    const bool isFirst = entry->initialState == nullptr;
    // May be null for a mesh without a source state. Nothing is loaded then, and the present shape
    // is saved below as the first one.
    const std::shared_ptr<QXChunk> state =
        isFirst ? static_cast<RQXMesh&>(mesh).GetSourceState() : entry->initialState;
    if (state != nullptr) {
        const KeptLight light(mesh);
        mesh.LoadVertices(state.get());
        light.Restore();
    }
    if (isFirst) {
        mesh.GetDeformPositions(); // the first shape is without expression
        // Saved after loading, so that later calls load the same shape and no longer ask for the
        // source state.
        entry->initialState = QXSaveObjectState(&mesh, ~0u);
    }
    return true;
}

void ResetMesh(const QXBehaviorContext& context, QXMesh& mesh)
{
    if (HoldsPositions(*context.behavior)) {
        RestorePositions(*context.behavior, mesh, PositionsLocal);
        return;
    }
    LoadFirstState(context, mesh);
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

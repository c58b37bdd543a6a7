/*
 * Fetches what the run functions work on and turns anything missing or of the wrong class into a
 * fallback, an empty text or null, so that callers test the result and not the parameter. Objects
 * pass through a checked cast on the way. For moving vertices, GetDrawnPositions and
 * DrawnPositionsDone form a pair around the change.
 */
#include "meshmod/BehaviorAccess.h"

#include "Sources/objects/QXObjectCast.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/containers/JxString.h"

bool ReadInputFlag(const QXBehavior& behavior, int index, bool fallback)
{
    // Read as a 32-bit number: a source of fewer than four bytes gives the fallback, and a value
    // such as 2 counts as true.
    return ReadInput<std::int32_t>(behavior, index, fallback ? 1 : 0) != 0;
}

JxString ReadInputText(const QXBehavior& behavior, int index)
{
    JxString text;
    const QXParameterIn* input = behavior.FetchInputParam(index);
    QXParameter* source = input != nullptr ? input->FindValueSource() : nullptr;
    const auto* value =
        source != nullptr ? static_cast<const char*>(source->ReadValueAddress(true)) : nullptr;
    // Bounded by the data size, so text without a closing zero is not read past its end.
    if (value != nullptr)
        text.AssignText(value,
                        static_cast<int>(strnlen(value, static_cast<std::size_t>(source->GetDataSize()))));
    return text;
}

QXMesh* ReadInputMesh(const QXBehavior& behavior, int index)
{
    return QXCastObject<QXMesh>(behavior.ReadInputParamObject(index), QXClassIds::Mesh);
}

QXMesh* ReadLocalMesh(const QXBehavior& behavior, int index)
{
    return QXCastObject<QXMesh>(behavior.ReadLocalParamObject(index), QXClassIds::Mesh);
}

RQX3dEntity* ReadInputEntity(const QXBehavior& behavior, int index)
{
    return QXCastObject<RQX3dEntity>(behavior.ReadInputParamObject(index), QXClassIds::Entity3d);
}

void WriteObject(QXParameter* parameter, const QXObject* object)
{
    // None is written as id 0. WriteValue skips a parameter whose size is not that of an id.
    WriteValue(parameter, object != nullptr ? object->GetId() : QXObjectId{0});
}

RQX3dEntity* FindTargetEntity(const QXBehavior& behavior)
{
    return QXCastObject<RQX3dEntity>(behavior.ResolveTarget(), QXClassIds::Entity3d);
}

QXMesh* FindTargetMesh(const QXBehavior& behavior)
{
    return QXCastObject<QXMesh>(behavior.ResolveTarget(), QXClassIds::Mesh);
}

QXMesh* FindActiveMesh(const QXBehavior& behavior)
{
    const RQX3dEntity* entity = FindTargetEntity(behavior);
    return entity != nullptr ? entity->GetActiveMesh() : nullptr;
}

bool ShowsWorkingMesh(const RQX3dEntity& entity)
{
    const QXMesh* mesh = entity.GetActiveMesh();
    return mesh != nullptr && mesh->HasObjectFlags(QXObjectFlags::WorkingObject);
}

void EnsureVertices(QXMesh& mesh)
{
    // The cast is unchecked and relies on the mesh being an RQXMesh.
    static_cast<RQXMesh&>(mesh).TessellatePatches();
}

QXVertexArray<JxVec3> GetDrawnPositions(QXMesh& mesh)
{
    EnsureVertices(mesh);
    return QXObjectDerivesFrom(&mesh, QXClassIds::PatchMesh) ? mesh.GetPositionArray()
                                                             : mesh.GetDeformPositions();
}

void DrawnPositionsDone(QXMesh& mesh, bool rebuildNormals)
{
    // The same test as in GetDrawnPositions, so that the change is reported for the array that was
    // handed out.
    if (!QXObjectDerivesFrom(&mesh, QXClassIds::PatchMesh))
        return mesh.DeformPositionsDone(rebuildNormals, true);
    if (rebuildNormals)
        mesh.BuildNormals();
    else
        mesh.BuildFaceNormals();
    mesh.PositionsChanged();
}

void SignalDone(QXBehavior& behavior)
{
    // Fixed to index 0; a block with a second input or output has to signal that one itself.
    behavior.SignalInput(0, false);
    behavior.SignalOutput(0, true);
}

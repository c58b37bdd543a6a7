/*
 * Building blocks that set sizes and single properties of a mesh from their inputs. Four of them
 * pass a lambda to ActOnMesh, which starts the output, finds the target mesh and calls the lambda
 * only if there is one. The block for patch meshes finds its mesh itself, because its target may
 * also be an entity. Where a vertex or face property has no readable input, the mesh keeps what it
 * has.
 */
#include "Sources/objects/QXObjectCast.h"
#include "behavior/QXBehaviorContext.h"
#include "entities/RQX3dEntity.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "mathlib/pictures/JxColor.h"
#include "meshmod/BehaviorAccess.h"
#include "meshmod/MeshBehaviors.h"

namespace {
using Results = QXBehaviorResult;

/// The output starts whether there is a target or not.
template <class Act>
int ActOnMesh(const QXBehaviorContext& context, Act act)
{
    SignalDone(*context.behavior);
    QXMesh* mesh = FindTargetMesh(*context.behavior);
    if (mesh == nullptr)
        return Results::NoTarget;
    act(*mesh, *context.behavior);
    return Results::Done;
}

/// Without its fraction; -1 for what is no index.
int ToIndex(float value)
{
    // This is 2 to the power of 31, the first float too large for an int; converting it would be
    // undefined.
    constexpr float Limit = 2147483648.0f;
    // Truncation goes towards zero, so -0.5 gives 0 and 2.9 gives 2. NaN fails both comparisons
    // and gives -1.
    return value > -1.0f && value < Limit ? static_cast<int>(value) : -1;
}
} // namespace

int RunSetFaceCount(QXBehaviorContext& context)
{
    return ActOnMesh(context, [](QXMesh& mesh, const QXBehavior& behavior) {
        mesh.SetFaceCount(ReadInput(behavior, 0, 100));
    });
}

int RunSetVertexCount(QXBehaviorContext& context)
{
    return ActOnMesh(context, [](QXMesh& mesh, const QXBehavior& behavior) {
        mesh.SetVertexCount(ReadInput(behavior, 0, 100));
    });
}

int RunSetFaceProperties(QXBehaviorContext& context)
{
    return ActOnMesh(context, [](QXMesh& mesh, const QXBehavior& behavior) {
        const int face = ReadInput(behavior, 0, 0);
        if (ReadInput<QXObjectId>(behavior, 1))
            mesh.SetFaceMaterial(
                face, QXCastObject<QXMaterial>(behavior.ReadInputParamObject(1), QXClassIds::Material));
        // The three corners arrive as the floats of one vector, hence ToIndex, which hands on -1
        // for a corner that is no index.
        if (const auto corners = ReadInput<JxVec3>(behavior, 2)) {
            mesh.SetFaceVertexIndices(face, ToIndex(corners->x), ToIndex(corners->y), ToIndex(corners->z));
            mesh.DeformPositionsDone(false, true);
        }
    });
}

int RunSetVertexProperties(QXBehaviorContext& context)
{
    return ActOnMesh(context, [](QXMesh& mesh, const QXBehavior& behavior) {
        const int vertex = ReadInput(behavior, 0, 0);
        if (const auto position = ReadInput<JxVec3>(behavior, 1)) {
            // The returned array isn't used here; the call precedes the write just as
            // DrawnPositionsDone follows it.
            GetDrawnPositions(mesh);
            mesh.SetVertexPosition(vertex, *position);
            DrawnPositionsDone(mesh, false);
        }
        // A prelit mesh takes the two colours and ignores the normal; any other mesh takes the
        // normal and ignores the colours.
        if (mesh.GetLitMode() == QXLitMode::Prelit) {
            if (const auto color = ReadInput<JxColor>(behavior, 3))
                mesh.SetVertexColor(vertex, JxColorToArgb(*color));
            if (const auto color = ReadInput<JxColor>(behavior, 4))
                mesh.SetVertexSpecularColor(vertex, JxColorToArgb(*color));
        } else if (const auto normal = ReadInput<JxVec3>(behavior, 2)) {
            mesh.SetVertexNormal(vertex, *normal);
        }
        if (const auto uv = ReadInput<JxVec2>(behavior, 5))
            mesh.SetVertexUV(vertex, uv->x, uv->y, ReadInput(behavior, 6, QXMesh::BaseChannel));
    });
}

int RunSetPatchMeshSteps(QXBehaviorContext& context)
{
    QXBehavior& behavior = *context.behavior;
    SignalDone(behavior);
    // Older files have blocks that act on the object with the patch mesh.
    QXMesh* mesh =
        FindTargetEntity(behavior) != nullptr ? FindActiveMesh(behavior) : FindTargetMesh(behavior);
    // A mesh of another class is left alone, and the answer is still Done, unlike the NoTarget of
    // ActOnMesh.
    if (auto* patchMesh = QXCastObject<RQXPatchMesh>(mesh, QXClassIds::PatchMesh))
        patchMesh->SetIterationCount(ReadInput(behavior, 0, 1));
    return Results::Done;
}

#pragma once

struct QXBehaviorContext;
class QXBehavior;
class QXMesh;

/// Whether a behaviour notes the mesh's box after a reset.
enum class ResetBox
{
    Keep,
    Renew,
};

/// Gives the mesh its first shape back, for deformations that start from it each time. Behaviours of older
/// files hold that shape themselves, all others find it in the current scene.
void ResetMesh(const QXBehaviorContext& context, QXMesh& mesh, ResetBox box);

/// Whether the behaviour comes from an older file and holds the mesh's first positions itself.
bool HoldsPositions(const QXBehavior& behavior);

/// Gives the mesh the positions in that local parameter; false when there are none.
bool RestorePositions(const QXBehavior& behavior, QXMesh& mesh, int local);

/// Callback of the deformations: notes the mesh's box when they are attached, and gives the mesh its shape
/// back when one of an older file is deleted.
int QXResetMeshCallback(QXBehaviorContext& context);

#pragma once

struct QXBehaviorContext;
class QXBehavior;
class QXMesh;
struct JxBox;

/// Gives the mesh its first shape back, for deformations that start from it each time, and notes its box.
/// Behaviours of older files hold that shape themselves, all others find it in the current scene.
void ResetMesh(const QXBehaviorContext& context, QXMesh& mesh);

/// The vertices of the state that the current scene has of the mesh; the scene keeps the present one when it
/// has none yet. Light that was computed in advance stays. False when the scene can't keep a state.
bool LoadFirstState(const QXBehaviorContext& context, QXMesh& mesh);

/// The box of the present shape. That of the mesh itself has room for all expressions.
JxBox MeasureMesh(QXMesh& mesh);

/// Whether the behaviour comes from an older file and holds the mesh's first positions itself.
bool HoldsPositions(const QXBehavior& behavior);

/// Gives the mesh the positions in that local parameter; false when there are none.
bool RestorePositions(const QXBehavior& behavior, QXMesh& mesh, int local);

/// Callback of the deformations: notes the mesh's box when they are attached, and gives the mesh its shape
/// back when one of an older file is deleted.
int QXResetMeshCallback(QXBehaviorContext& context);

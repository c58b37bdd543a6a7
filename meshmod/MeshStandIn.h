#pragma once

#include "mathlib/containers/JxArray.h"

enum class QXBehaviorMessage;

class QXBehavior;
class QXMesh;
class RQX3dEntity;

/// A copy of a mesh that a behaviour deforms and shows in place of its target's own mesh. No file keeps the
/// copy. Two local parameters of the behaviour name the target's mesh and the copy.
class MeshStandIn
{
public:
    /// The target may be null; then nothing is shown.
    MeshStandIn(const QXBehavior& behavior, RQX3dEntity* target, int originalLocal, int copyLocal);

    QXMesh* GetCopy() const;
    /// In place of an earlier copy. The text is appended to the mesh's name. Null when it can't be copied.
    QXMesh* MakeCopy(QXMesh& mesh, const char* appendedText);
    /// Shows the copy and notes the mesh before. Listed, the copy also joins the target's meshes.
    void Show(bool listed);
    /// Gives all who show the copy the target's own mesh back, and destroys the copy.
    void End();
    /// Takes what is shown now for the target's own mesh. A copy that there was belongs to somebody else.
    void Reset();

    /// Files get the target with its own mesh, and so does whoever outlives the behaviour.
    void Follow(QXBehaviorMessage message);

private:
    void BeforeSave();
    void AfterSave();
    void AfterCopy();
    bool IsTargetOfSource() const;
    bool IsShown() const;
    void ShowOriginals();
    /// What the entity showed before, which may be the copy of another behaviour.
    QXMesh* FindOriginal(const RQX3dEntity& entity) const;
    /// The same, but nobody's copy if the entity lists another mesh.
    QXMesh* FindOwnMesh(const RQX3dEntity& entity) const;
    JxArray<RQX3dEntity*> ListShowing() const;

    const QXBehavior& behavior;
    RQX3dEntity* target;
    int originalLocal;
    int copyLocal;
};

#pragma once

#include "Sources/objects/QXObject.h"
#include "mathlib/containers/JxBitSet.h"

/// An object that can be a member of scenes. The scenes own the membership; the object keeps one bit for
/// each.
class QXSceneObject : public QXObject
{
public:
    explicit QXSceneObject(QXEngineContext* context, const char* name = nullptr);
    ~QXSceneObject() override;

    QXClassId ClassId() const override;
    int MemorySize() const override;

    virtual void JoinScene(QXScene* scene, bool withDependencies);
    virtual void LeaveScene(QXScene* scene, bool withDependencies);

    bool BelongsToScene(const QXScene* scene) const;
    bool IsActiveInCurrentScene() const;
    int GetSceneCount() const;
    QXScene* GetScene(int index) const;
    void RemoveFromAllScenes();

    /// For QXScene alone, which keeps the entries. UnmarkInScene answers whether the bit was set.
    void MarkInScene(QXScene* scene);
    bool UnmarkInScene(QXScene* scene);

    /// Drops the bits of scene indexes that are no longer in use.
    void KeepSceneBits(const JxBitSet& sceneIndexes);

private:
    JxBitSet scenes;
};

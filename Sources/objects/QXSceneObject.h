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

    /// Scripts go along with their owner; with dependencies, so does what the object can't do without. Does
    /// nothing for null, and for objects and scenes that are deleted.
    void JoinScene(QXScene* scene, bool withDependencies);
    void LeaveScene(QXScene* scene, bool withDependencies);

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

protected:
    // What joining and leaving does. Events tell of each object, and their handlers may delete any others.
    virtual void EnterScene(QXScene* scene, bool withDependencies);
    virtual void ExitScene(QXScene* scene, bool withDependencies);

    /// An object file carries the object's place in the current scene along, or the one that it is to get in
    /// the scene that it joins.
    void SaveSceneFlags(QXChunk& chunk, const QXSceneFile& file, std::uint32_t section) const;

private:
    JxBitSet scenes;
};

#pragma once

#include "Sources/objects/QXBeObject.h"
#include "mathlib/containers/JxArray.h"

/// The top object of a composition: owns a level scene, lists further scenes and the render contexts that
/// show it.
class QXLevel : public QXBeObject
{
public:
    explicit QXLevel(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void BeforeDestroy() override;
    void DropPendingDeletions() override;
    void DropMissingReferences() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;

    /// Gives every script of the level its entries and destroys behaviours that belong to nobody.
    void DropNonScriptBehaviors() override { CheckScripts(); }
    void CheckScripts();

    /// Makes the level's own scene when it is missing.
    void CreateLevelScene();
    QXScene* GetCurrentScene() const;
    QXScene* GetLevelScene() const;
    int GetSceneCount() const { return scenes.Count(); }
    QXScene* GetScene(int index) const;
    int GetRenderContextCount() const { return renderContexts.Count(); }
    QXRenderContext* GetRenderContext(int index) const;
    void AddRenderContext(QXRenderContext* renderContext);

    /// The object joins the level scene; -1 for levels and for what is no scene object.
    QXResult AddObject(QXObject* object);
    QXResult AddScene(QXScene* scene);
    void RemoveRenderContext(QXRenderContext* renderContext);

    /// Drops the scene wherever the level names it as current, own or third one.
    void ForgetScene(const QXScene* scene);

private:
    void TakeLevelScene(QXScene& scene);
    void SaveManagers(QXChunk& chunk, std::uint32_t flags) const;
    void LoadManagers(QXChunk& chunk);

    JxArray<QXScene*> scenes;
    JxArray<QXRenderContext*> renderContexts;
    QXObjectId currentScene = 0;
    QXObjectId levelScene = 0;
    QXObjectId thirdScene = 0;
};

/// Version word of the scene file being loaded; 0 as long as nothing has loaded one.
std::uint32_t QXGetLoadedFileVersion();
void QXSetLoadedFileVersion(std::uint32_t version);

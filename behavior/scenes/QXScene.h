#pragma once

#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXBeObject.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxHashMap.h"

#include <memory>

/// Flags of an object's entry in a scene.
struct QXSceneEntryFlags
{
    enum : std::uint32_t
    {
        ActivateAtStart = 0x01,
        Active = 0x08,
        DeactivateAtStart = 0x10,
        ResetOnActivation = 0x40,
        CaptureStateNow = 0x80, ///< only as a request in pending flags
        Default = ActivateAtStart | ResetOnActivation,
    };
};

enum class QXFogMode : std::uint32_t
{
    None = 0,
    Exponential = 1,
    ExponentialSquared = 2,
    Linear = 3,
};

/// A member of a scene with its flags there and, if asked for, the state it returns to on activation.
struct QXSceneEntry
{
    void Init(const QXObject* object);
    void Reset();
    /// Reads the entry form of chunks older than object version 1.
    void ReadFromChunk(QXChunk& chunk);

    QXObjectId objectId = 0;
    std::shared_ptr<QXChunk> initialState; ///< null for none; copies of the object may share it
    std::uint32_t flags = QXSceneEntryFlags::Default;
};

/// A set of scene objects with an entry for each, and the environment in which a level is seen.
class QXScene : public QXBeObject
{
public:
    explicit QXScene(QXEngineContext* context, const char* name = nullptr);
    ~QXScene() override;

    QXClassId ClassId() const override;
    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    void BeforeDestroy() override;
    void DropMissingReferences() override;
    int MemorySize() const override;
    bool ReferencesObject(const QXObject* object, QXClassId classId) const override;
    QXResult CollectDependencies(QXDependencyContext& walk, bool nested) override;
    QXResult RemapReferences(QXDependencyContext& walk) override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    /// Behavioural objects join with their scripts, groups also with their members when asked.
    void InsertObject(QXSceneObject* object, bool withDependencies);
    /// An entry for this object alone, and the event.
    void InsertObjectEntry(QXSceneObject* object);
    /// An entry without an event; null when the object can have none. Entries move in the table when others
    /// come or go.
    QXSceneEntry* AddEntry(QXSceneObject* object);
    void RemoveObjectEntry(QXSceneObject* object);

    bool ContainsObject(const QXObject* object) const;
    QXSceneEntry* FindEntry(const QXObject* object);
    const QXSceneEntry* FindEntry(const QXObject* object) const;
    std::uint32_t GetEntryFlags(const QXObject* object) const;
    void SetEntryFlags(const QXObject* object, std::uint32_t flags);
    QXChunk* GetInitialStateChunk(const QXObject* object) const;
    bool IsEntryActive(const QXObject* object) const;
    const JxHashMap<QXObjectId, QXSceneEntry>& GetEntries() const { return entries; }

    QXResult ActivateObject(QXObject* object, bool reset);
    QXResult DeactivateObject(QXObject* object);

    /// Between a start and its end, additions are collected and reported in one event. Can be nested.
    void BatchAdditions(bool start);

    int GetSceneIndex() const { return sceneIndex; }
    QXObjectId GetLevelId() const { return level; }
    void SetLevel(const QXLevel* value);

    std::uint32_t GetBackgroundColor() const { return backgroundColor; }
    void SetBackgroundColor(std::uint32_t argb) { backgroundColor = argb; }
    std::uint32_t GetAmbientLightColor() const { return ambientLightColor; }
    void SetAmbientLightColor(std::uint32_t argb) { ambientLightColor = argb; }
    QXFogMode GetFogMode() const { return fogMode; }
    void SetFogMode(QXFogMode mode) { fogMode = mode; }
    std::uint32_t GetFogColor() const { return fogColor; }
    void SetFogColor(std::uint32_t argb) { fogColor = argb; }
    float GetFogStart() const { return fogStart; }
    void SetFogStart(float distance) { fogStart = distance; }
    float GetFogEnd() const { return fogEnd; }
    void SetFogEnd(float distance) { fogEnd = distance; }
    float GetFogDensity() const { return fogDensity; }
    void SetFogDensity(float density) { fogDensity = density; }
    QXObject* GetBackgroundTexture() const;
    void SetBackgroundTexture(const QXObject* texture);
    QXObject* GetStartingCamera() const;
    /// Objects outside the scene are ignored.
    void SetStartingCamera(const QXObject* camera);

private:
    void ActivateBeObject(QXBeObject* object, bool activate, bool reset);
    void ActivateBehavior(QXBehavior* behavior, bool activate, bool reset);
    void LoadEntries(QXChunk& chunk);
    void LoadOldEntries(QXChunk& chunk);
    void LoadEnvironment(QXChunk& chunk, QXSceneFile* file);
    void FileEntry(QXSceneEntry&& entry);
    void DropMissingEntries();
    bool IsCurrentScene() const;

    int sceneIndex = 0;
    JxHashMap<QXObjectId, QXSceneEntry> entries; ///< in order of insertion
    std::uint32_t sceneFlags = 2;
    QXObjectId level = 0;
    std::uint32_t backgroundColor = 0;
    QXObjectId backgroundTexture = 0;
    QXObjectId startingCamera = 0;
    std::uint32_t ambientLightColor = 0x0F0F0F;
    std::uint32_t fogColor = 0;
    QXFogMode fogMode = QXFogMode::None;
    float fogStart = 1.0f;
    float fogEnd = 100.0f;
    float fogDensity = 1.0f;
    int additionBatchDepth = 0;
    JxArray<QXObjectId> addedIds;
};

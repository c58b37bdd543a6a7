#pragma once

#include "Sources/QXTypes.h"
#include "mathlib/JxTimer.h"
#include "mathlib/containers/QXGuid.h"

#include <memory>

/// Engine events as bits of a manager's event mask.
struct QXManagerEvent
{
    enum : std::uint32_t
    {
        ObjectsToBeDeleted = 1u << 0,
        ObjectsDeleted = 1u << 1,
        BeginFrame = 1u << 2,
        EndFrame = 1u << 3,
        PreClearAll = 1u << 4,
        PostClearAll = 1u << 5,
        QXInit = 1u << 6,
        QXEnd = 1u << 7,
        OnResume = 1u << 8,
        OnPause = 1u << 9,
        PreSave = 1u << 11,
        OnReset = 1u << 14,
        EventBit15 = 1u << 15,
        PostSave = 1u << 16,
        EventBit17 = 1u << 17,
        ObjectsAddedToScene = 1u << 18,
        ObjectsRemovedFromScene = 1u << 19,
        PreCopy = 1u << 20,
        PostCopy = 1u << 21,
        PreRender = 1u << 22,
        PostRender = 1u << 23,
        PostSpriteRender = 1u << 24,
        PreBackToFront = 1u << 25,
        PostBackToFront = 1u << 26,
        PreFullscreen = 1u << 27,
        PostFullscreen = 1u << 28,
        OnRasterizerEvent = 1u << 29,
        PreSpriteRender = 1u << 30,
    };
};

/// A service of one engine context, known by its GUID. The constructor of the most derived class registers
/// the manager with QXEngineContext::RegisterManager as its last step, so that the context can already call
/// it.
class QXBaseManager
{
public:
    QXBaseManager(QXEngineContext* context, const QXGuid& guid, const char* name);
    QXBaseManager(const QXBaseManager&) = delete;
    QXBaseManager& operator=(const QXBaseManager&) = delete;

    /// Leaves the context's tables.
    virtual ~QXBaseManager();

    /// The manager's part of a scene file; null when there is nothing to save.
    virtual std::unique_ptr<QXChunk> SaveData(QXSceneFile* file);
    virtual QXResult LoadSavedData(QXChunk*, QXSceneFile*) { return 0; }
    virtual QXResult PreClearAll() { return 0; }
    virtual QXResult PostClearAll() { return 0; }
    virtual QXResult BeginFrame() { return 0; }
    virtual QXResult EndFrame() { return 0; }
    virtual QXResult ObjectsAddedToScene(QXScene*, const QXObjectId* /*ids*/, int /*count*/) { return 0; }
    virtual QXResult ObjectsRemovedFromScene(QXScene*, const QXObjectId* /*ids*/, int /*count*/) { return 0; }
    virtual QXResult ExtraHandler9(std::intptr_t /*first*/, std::intptr_t /*second*/) { return 0; }
    virtual QXResult ExtraHandler10(std::intptr_t /*first*/, std::intptr_t /*second*/) { return 0; }
    virtual QXResult QXInit() { return 0; }
    virtual QXResult QXEnd() { return 0; }
    virtual QXResult OnReset() { return 0; }
    virtual QXResult OnEventBit17() { return 0; }
    virtual QXResult OnPause() { return 0; }
    virtual QXResult OnResume() { return 0; }
    virtual QXResult ObjectsToBeDeleted(const QXObjectId* /*ids*/, int /*count*/) { return 0; }
    virtual QXResult ObjectsDeleted(const QXObjectId* /*ids*/, int /*count*/) { return 0; }
    virtual QXResult ExtraHandler19() { return 0; }
    virtual QXResult OnEventBit15() { return 0; }
    virtual QXResult PreSave() { return 0; }
    virtual QXResult PostSave() { return 0; }
    virtual QXResult PreCopy(QXDependencyContext&) { return 0; }
    virtual QXResult PostCopy(QXDependencyContext&) { return 0; }
    virtual QXResult PreRender(QXRenderContext*) { return 0; }
    virtual QXResult PostRender(QXRenderContext*) { return 0; }
    virtual QXResult PreSpriteRender(QXRenderContext*) { return 0; }
    virtual QXResult PostSpriteRender(QXRenderContext*) { return 0; }

    /// Managers with a higher answer hear the event first. Takes one bit of QXManagerEvent.
    virtual int EventPriority(std::uint32_t /*event*/) const { return 0; }

    /// The events that the manager wants, bits of QXManagerEvent.
    virtual std::uint32_t EventMask() const { return 0; }
    virtual QXResult PreBackToFront(QXRenderContext*) { return 0; }
    virtual QXResult PostBackToFront(QXRenderContext*) { return 0; }
    virtual QXResult PreFullscreen(int /*value*/, QXRenderContext*) { return 0; }
    virtual QXResult PostFullscreen(int /*value*/, QXRenderContext*) { return 0; }
    virtual QXResult OnRasterizerEvent(int /*event*/, void* /*data*/) { return 0; }

    const QXGuid& GetGuid() const { return guid; }
    const char* GetName() const { return name; }
    QXEngineContext* GetContext() const { return context; }

    QXResult DestroyObject(QXObject* object, std::uint32_t options = 0,
                           const QXDependencyOptions* dependencies = nullptr);

    /// Milliseconds spent in render events.
    float GetProfileTime() const { return profileTime; }
    void AddProfileTime(float milliseconds) { profileTime += milliseconds; }
    void ResetProfileTime() { profileTime = 0.0f; }

private:
    QXGuid guid;
    const char* name;
    QXEngineContext* context;
    float profileTime = 0.0f;
    JxCycleTimer timer;
};

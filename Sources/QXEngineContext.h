#pragma once

#include "Sources/QXTypes.h"
#include "Sources/objects/QXDependencyContext.h"
#include "mathlib/JxLock.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxHashMap.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

#include <memory>

class JxMemoryPools;
class QXAttributeManager;
class QXBehaviorManager;
class QXFileStreamWriter;
class QXMessageManager;
class QXObjectManager;
class QXParameterManager;
class QXPathManager;
class QXStreamWriter;
class QXTimeManager;
class QXVariableManager;
enum class QXBehaviorMessage;
enum class QXBitmapSaveMode : std::int32_t;
struct QXBehaviorContext;
struct QXBitmapSettings;

/// What the engine tells or asks the application.
struct QXInterfaceMessage
{
    enum Command : std::int32_t
    {
        ConsoleText = 3, ///< value 1: the text, value 2: 1 when it wants attention
        SceneAdded = 12, ///< value 1: the scene's id
    };

    std::int32_t command = 0;
    std::intptr_t value1 = 0;
    std::intptr_t value2 = 0;
    std::intptr_t value3 = 0;
};

using QXInterfaceCallback = int (*)(const QXInterfaceMessage& message, std::intptr_t data);

/// Where an operation stood in the file that is being saved; -1 for nothing.
struct QXSaveMarkers
{
    std::int32_t values[4] = {-1, -1, -1, -1};
};

/// Milliseconds spent in the parts of a frame.
struct QXProfileStats
{
    static constexpr int Count = 22;
    float values[Count] = {};
};

/// The world in which engine objects live: owns the managers and, through the object manager, every object.
class QXEngineContext
{
public:
    static constexpr int FrameCounterCount = 8;

    /// For QXNewContext alone. The window and the settings file name may be null.
    QXEngineContext(void* mainWindow, const char* settingsFile);
    ~QXEngineContext();
    QXEngineContext(const QXEngineContext&) = delete;
    QXEngineContext& operator=(const QXEngineContext&) = delete;

    JxMemoryPools* GetMemoryPools() const { return memoryPools; }

    // Objects

    /// Makes an object of the class; the options say what happens when the name is taken. Null when the class
    /// can't make objects.
    QXObject* CreateObject(QXClassId id, const char* name = nullptr, std::uint32_t options = 0,
                           QXCreationResult* result = nullptr);
    QXObject* CreateParameterIn(const char* name, int typeIndex, bool dynamic);
    QXObject* CreateParameterOut(const char* name, int typeIndex, bool dynamic);
    QXObject* CreateParameterOutByGuid(const char* name, const QXGuid& type, bool dynamic);

    /// Destroy the objects with all that depends on them. The dependency options are only read during the
    /// call.
    QXResult DestroyObject(QXObject* object, std::uint32_t options = 0,
                           const QXDependencyOptions* dependencies = nullptr);
    QXResult DestroyObjectById(QXObjectId id, std::uint32_t options = 0,
                               const QXDependencyOptions* dependencies = nullptr);
    QXResult DestroyObjects(const QXObjectId* ids, int count, std::uint32_t options = 0,
                            const QXDependencyOptions* dependencies = nullptr);
    QXResult PrepareDeletion(const QXObjectId* ids, int count, std::uint32_t flags,
                             const QXDependencyOptions* dependencies);
    void FlushDeletion(std::uint32_t flags);
    std::uint32_t GetDeletionFlags() const { return deletionFlags; }
    /// Whether the object goes with the deletion that is being collected.
    bool IsCollectedForDeletion(const QXObject* object) const;

    /// While set, destroy operations wait for the end of the frame. Until then everybody finds the objects.
    void SetDeferredDeletion(bool deferred) { deferredDeletion = deferred; }

    /// Base000, Base001, ... after the highest number in use.
    JxString BuildUniqueName(const char* base, QXClassId id) const;
    /// The base itself while it is free; otherwise with the next number in place of the one it ends with.
    JxString MakeUniqueName(const char* base, QXClassId id) const;

    /// The copy; null when the object can't be copied.
    QXObject* CopyObject(QXObject* object, const QXDependencyOptions* dependencies = nullptr,
                         std::uint32_t creationOptions = 0, const char* appendedText = nullptr);

    /// Deletes all objects but those that survive it.
    QXResult ClearAll();

    QXObject* GetObject(QXObjectId id) const;
    QXObject* FindObjectByName(const char* name, QXClassId id, const QXObject* previous = nullptr) const;
    QXObject* FindObjectByNameAndBaseClass(const char* name, QXClassId id,
                                           const QXObject* previous = nullptr) const;
    int CountObjectsOfClass(QXClassId id) const;
    const QXObjectId* GetObjectIdsOfClass(QXClassId id) const;
    /// One array for all callers: the next call overwrites it, so copy it before a loop that creates,
    /// destroys or calls others.
    const JxArray<QXObject*>& ListObjectsOfClass(QXClassId id, bool includeDerived);

    QXLevel* GetCurrentLevel() const;
    QXScene* GetCurrentScene() const;
    void SetCurrentLevel(QXLevel* level);

    QXRenderContext* GetMainRenderContext() const { return mainRenderContext; }
    void SetMainRenderContext(QXRenderContext* renderContext) { mainRenderContext = renderContext; }

    // Managers

    /// Registers the manager of a constructor that is about to end. With a taken GUID it waits among the
    /// inactive ones and the answer is -17.
    QXResult RegisterManager(QXBaseManager* manager);
    /// For the manager's destructor.
    void ForgetManager(QXBaseManager* manager);
    void ActivateManager(QXBaseManager* manager, bool activate);
    QXBaseManager* GetManagerByGuid(const QXGuid& guid) const;
    int GetManagerCount() const { return managers.Count(); }
    QXBaseManager* GetManagerByIndex(int index) const;
    QXBaseManager* GetManagerByName(const char* name) const;
    int GetInactiveManagerCount() const { return inactiveManagers.Count(); }
    QXBaseManager* GetInactiveManager(int index) const;
    bool IsGuidOfInactiveManager(const QXGuid& guid) const;

    /// Null while no render engine is registered.
    QXBaseManager* GetRenderManager() const;
    QXObjectManager* GetObjectManager() const { return objectManager; }
    QXParameterManager* GetParameterManager() const { return parameterManager; }
    QXMessageManager* GetMessageManager() const { return messageManager; }
    QXTimeManager* GetTimeManager() const { return timeManager; }
    QXVariableManager* GetVariableManager() const { return variableManager; }
    QXAttributeManager* GetAttributeManager() const { return attributeManager; }
    QXBehaviorManager* GetBehaviorManager() const { return behaviorManager; }
    QXPathManager* GetPathManager() const { return pathManager; }
    /// The manager whose event handler runs at this moment; null outside events.
    QXBaseManager* GetManagerBeingCalled() const { return managerBeingCalled; }

    // Engine events

    void DispatchObjectsToBeDeleted(const QXObjectId* ids, int count);
    void DispatchObjectsDeleted(const QXObjectId* ids, int count);
    void DispatchPreClearAll();
    void DispatchPostClearAll();
    void DispatchQXInit();
    void DispatchQXEnd();
    void DispatchPreSave();
    void DispatchPostSave();
    void DispatchObjectsAddedToScene(QXScene* scene, const QXObjectId* ids, int count);
    void DispatchObjectsRemovedFromScene(QXScene* scene, const QXObjectId* ids, int count);
    void DispatchPreCopy(QXDependencyContext& walk);
    void DispatchPostCopy(QXDependencyContext& walk);
    void DispatchPreRender(QXRenderContext* renderContext);
    void DispatchPostRender(QXRenderContext* renderContext);
    void DispatchPreSpriteRender(QXRenderContext* renderContext);
    void DispatchPostSpriteRender(QXRenderContext* renderContext);
    void DispatchPreBackToFront(QXRenderContext* renderContext);
    void DispatchPostBackToFront(QXRenderContext* renderContext);
    void DispatchPreFullscreen(int value, QXRenderContext* renderContext);
    void DispatchPostFullscreen(int value, QXRenderContext* renderContext);
    void DispatchRasterizerEvent(int event, void* data);

    /// Sends a callback message to every behaviour that has an owner.
    void NotifyAllBehaviors(QXBehaviorMessage message);

    // The application

    void* GetMainWindow() const { return mainWindow; }
    void SetInterfaceMode(int mode, QXInterfaceCallback callback, std::intptr_t data);
    int GetInterfaceMode() const { return interfaceMode; }
    QXInterfaceCallback GetInterfaceCallback() const { return interfaceCallback; }
    int SendInterfaceMessage(int command, std::intptr_t value1 = 0, std::intptr_t value2 = 0,
                             std::intptr_t value3 = 0);
    int OutputToConsole(const char* text, bool attention = false);
    int ConsolePrintf(const char* format, ...) __attribute__((format(printf, 2, 3)));
    int ConsoleAlertf(const char* format, ...) __attribute__((format(printf, 2, 3)));

    // Files

    std::unique_ptr<QXSceneFile> CreateSceneFile();
    QXStreamWriter* GetStreamWriter() const;
    bool IsSaving() const { return saving != nullptr; }
    /// The scene file being saved; null when none is.
    QXSceneFile* GetSavingFile() const { return saving; }
    void SetSavingFile(QXSceneFile* file) { saving = file; }
    const char* GetLastLoadedFile() const;
    const char* GetLastSavedFile() const;
    void SetLastSavedFile(const char* name);
    void SetSaveMarkers(const QXSaveMarkers& markers) { saveMarkers = markers; }
    const QXSaveMarkers& GetSaveMarkers() const { return saveMarkers; }
    QXBitmapSettings* GetDefaultBitmapSettings() const { return defaultBitmapSettings.get(); }

    // Settings, published as named variables

    int GetCompressionLevel() const;
    void SetCompressionLevel(int level);
    QXBitmapSaveMode GetBitmapSaveOptions() const;
    void SetBitmapSaveOptions(QXBitmapSaveMode mode);
    int GetSoundSaveOptions() const { return settings.soundSaveOptions; }
    int GetFileWriteMode() const { return settings.fileWriteMode; }
    void SetFileWriteMode(int value) { settings.fileWriteMode = value; }
    bool UpdatesBitmapPropertiesOnLoad() const { return settings.updateBitmapProperties != 0; }
    bool KeepsSceneEntryFlags() const { return settings.keepSceneEntryFlags != 0; }
    bool SavesThumbnail() const { return settings.saveThumbnail != 0; }
    int GetStartingFlags() const { return settings.startingFlags; }
    bool IsProfilingEnabled() const { return settings.profiling != 0; }

    // State

    bool IsPlaying() const { return playing; }
    bool IsInResetState() const { return resetState; }
    bool IsClearingAll() const { return clearing; }
    void SetClearingAll(bool value) { clearing = value; }
    bool IsEnding() const { return destroying; }
    bool IsCreatingDynamicObject() const { return creatingDynamic; }
    /// The name given to CreateObject while the class's create callback runs; null outside one.
    const char* GetNameBeingCreated() const { return nameBeingCreated; }
    bool SkipsTextureMipmapCopies() const { return skipMipmapCopies; }
    std::uint32_t GetClearAllStamp() const { return clearStamp; }
    std::uint32_t GetProductVersion() const { return productVersion; }
    std::uint32_t GetProductBuild() const { return productBuild; }
    int GetRenderEngineIndex() const { return renderEngineIndex; }

    /// Raised by each render operation; what was built for an older value is out of date.
    std::int32_t ChangeCounter = 0;

    void AddProfileTime(int counter, float milliseconds) { profile.values[counter] += milliseconds; }
    void GetProfileStats(QXProfileStats& out) const { out = lastFrameProfile; }
    /// Keeps the running counters as those of the last frame and starts new ones.
    void EndProfileFrame();
    std::int32_t* GetFrameCounters() { return frameCounters; }

    /// The record handed to callbacks of behaviours.
    QXBehaviorContext& GetBehaviorContext() { return *behaviorContext; }

    /// Random, and in use by no declaration, parameter type, parameter operation or manager.
    QXGuid GenerateGuid() const;

private:
    friend QXResult QXNewContext(QXEngineContext*& context, void* mainWindow, const char* settingsFile);
    friend QXResult QXDeleteContext(QXEngineContext* context);

    /// Storage of the named variables, with their defaults.
    struct Settings
    {
        int profiling = 0;
        int bitmapSaveOptions = 0;
        int soundSaveOptions = 0;
        int fileWriteMode = 8;
        int compressionLevel = 4;
        int updateBitmapProperties = 1;
        int keepSceneEntryFlags = 0;
        int startingFlags = 0;
        int focusLostBehavior = 0;
        int saveThumbnail = 1;
        JxString lastLoadedFile;
        JxString lastLoadedFolder;
    };

    QXObject* MakeObject(QXClassId id, const char* name, std::uint32_t options);
    void BindVariables(bool bind);
    void EndContext();
    void RebuildEventLists();
    void QueueDeletion(const QXObjectId* ids, int count, const QXDependencyOptions* dependencies,
                       std::uint32_t flags);

    /// One event on its way, with the managers that are to hear it. Null for those who have left since.
    struct EventWalk
    {
        JxArray<QXBaseManager*> managers;
        EventWalk* outer;
    };
    template <typename Call>
    void Dispatch(std::uint32_t event, const char* eventName, Call call, bool timed = false);
    template <typename Call>
    void DispatchTimed(std::uint32_t event, const char* eventName, Call call);
    void LeaveEventWalks(const QXBaseManager* manager);

    JxMemoryPools* memoryPools;
    JxArray<QXBaseManager*> managers; ///< one per GUID, in order of registration
    JxArray<QXBaseManager*> inactiveManagers;
    JxArray<QXBaseManager*> eventLists[32];

    QXVariableManager* variableManager = nullptr;
    QXObjectManager* objectManager = nullptr;
    QXParameterManager* parameterManager = nullptr;
    QXAttributeManager* attributeManager = nullptr;
    QXTimeManager* timeManager = nullptr;
    QXMessageManager* messageManager = nullptr;
    QXBehaviorManager* behaviorManager = nullptr;
    QXPathManager* pathManager = nullptr;
    mutable QXBaseManager* renderManager = nullptr; ///< kept once found
    QXBaseManager* managerBeingCalled = nullptr;
    EventWalk* eventWalks = nullptr; ///< the innermost one

    QXObjectId currentLevel = 0;
    QXRenderContext* mainRenderContext = nullptr;
    JxArray<QXObject*> listedObjects;

    Settings settings;
    QXProfileStats profile;
    QXProfileStats lastFrameProfile;
    std::int32_t frameCounters[FrameCounterCount] = {};

    std::unique_ptr<QXBitmapSettings> defaultBitmapSettings;
    std::unique_ptr<QXFileStreamWriter> ownStreamWriter;
    std::unique_ptr<QXBehaviorContext> behaviorContext;
    JxString lastSavedFile;

    void* mainWindow;
    int interfaceMode = 0;
    QXInterfaceCallback interfaceCallback = nullptr;
    std::intptr_t interfaceData = 0;

    std::uint32_t productVersion = 0;
    std::uint32_t productBuild = 0x04001000;
    std::uint32_t clearStamp = 0;
    int renderEngineIndex = 0;
    QXSaveMarkers saveMarkers;
    QXSceneFile* saving = nullptr;

    bool playing = false;
    bool resetState = true;
    bool deferredDeletion = false;
    bool skipMipmapCopies = false;
    bool destroying = false;
    bool initialised = false;
    bool clearing = false;
    bool creatingDynamic = false;
    const char* nameBeingCreated = nullptr;

    std::shared_ptr<QXDependencyContext> deletionWalk; ///< null before the first deletion
    std::uint32_t deletionFlags = 0;
    JxLock lock;
};

/// Makes a context and starts the registered plug-ins in it; -6 and null when there is no memory for it.
QXResult QXNewContext(QXEngineContext*& context, void* mainWindow, const char* settingsFile);

/// Ends the context with all its objects. Every context ends before QXStopEngine.
QXResult QXDeleteContext(QXEngineContext* context);

/// All live contexts.
JxArray<QXEngineContext*>& QXContextList();

#pragma once

#include "Sources/plugins/QXPluginEntry.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxBitSet.h"

#include <memory>

class QXBitmapReader;
class QXDataReader;
class QXMovieReader;
class QXSoundReader;
struct QXObjectDeclaration;
struct QXRasterizerInfo;

/// Makes the reader of that number in its plug-in file.
using QXReaderFactory = QXDataReader* (*)(int indexInFile);

/// Fills the array with what a plug-in declares. Building blocks belong to the plug-in manager from then on,
/// anything else stays the plug-in's.
using QXDeclarationFunction = void (*)(JxArray<QXObjectDeclaration*>& declarations);

/// Fills the description of a rasterizer plug-in.
using QXRasterizerDescriber = void (*)(QXRasterizerInfo* info);

struct QXReaderPluginInfo
{
    QXGuid optionsType{}; ///< structure parameter type made from the reader's options
    std::int32_t optionCount = 0;
    std::int32_t capabilities = 0;
    QXReaderFactory factory = nullptr;
};

/// One registered plug-in.
struct QXPluginRecord
{
    std::int32_t fileIndex = 0;
    std::int32_t indexInFile = 0;
    QXPluginEntry entry;
    std::unique_ptr<QXReaderPluginInfo> reader;    ///< readers only
    std::unique_ptr<JxArray<QXGuid>> declarations; ///< building blocks only
    bool active = false;
    std::int32_t indexInCategory = 0;
    bool needed = false; ///< by the scene file being saved
};

/// The process-wide registry of plug-ins, which keeps them by category and starts them in each engine
/// context.
class QXPluginManager
{
public:
    QXPluginManager();
    ~QXPluginManager();
    QXPluginManager(const QXPluginManager&) = delete;
    QXPluginManager& operator=(const QXPluginManager&) = delete;

    int AddCategory(const char* name);
    int GetCategoryIndex(const char* name) const;
    int GetCategoryCount() const;

    void RegisterPlugin(int indexInFile, const QXPluginEntry* entry, QXDeclarationFunction declare,
                        QXReaderFactory readerFactory);
    /// Names the file of the plug-ins registered since the last call.
    void AddPluginFile(const char* name, int pluginCount);
    int AddPluginRecord(int category, std::unique_ptr<QXPluginRecord> record);
    QXPluginRecord* GetPluginRecord(int category, int index) const;
    int GetPluginCount(int category) const;

    /// A negative category searches all.
    QXPluginRecord* FindPlugin(const QXGuid& guid, int category) const;
    QXPluginRecord* MarkPluginUsed(const QXGuid& guid, int category);
    /// Finds readers of "jpg" and "tif" by "jpeg" and "tiff", too.
    QXPluginRecord* FindReaderRecord(const char* extension, int category) const;

    /// New readers belong to the caller, who ends them with Dispose.
    QXDataReader* CreateReaderByGuid(const QXGuid& guid, int category) const;
    QXDataReader* CreateReaderByExtension(const char* extension, int category) const;
    QXBitmapReader* FindBitmapReader(const char* extension, const QXGuid* guid = nullptr) const;
    QXSoundReader* FindSoundReader(const char* extension, const QXGuid* guid = nullptr) const;
    QXMovieReader* FindMovieReader(const char* extension, const QXGuid* guid = nullptr) const;

    void InitContext(QXEngineContext* context);
    void ExitContext(QXEngineContext* context);

    /// Marks the plug-ins that the file needs and lists them in it.
    void CollectFileDependencies(QXSceneFile* file);

    /// The render engine asks the describers once, when it is described itself for the first time.
    void AddRasterizer(QXRasterizerDescriber describe) { rasterizers.PushBack(describe); }
    const JxArray<QXRasterizerDescriber>& GetRasterizers() const { return rasterizers; }

    void UnloadAll();

    /// The plug-in that is being started in a context; null otherwise. Types declared meanwhile belong to it.
    QXPluginRecord* GetCurrentPlugin() const { return currentPlugin; }

private:
    struct QXPluginCategory;
    struct QXPluginFile;

    void RegisterDeclarations(QXDeclarationFunction declare, QXPluginRecord& record);
    void InitPluginForContext(QXPluginRecord& record, QXEngineContext* context);
    void ExitPluginForContext(QXPluginRecord& record, QXEngineContext* context);
    void RegisterReaderOptions(QXPluginRecord& record, QXEngineContext* context);
    void UnregisterReaderOptions(QXPluginRecord& record, QXEngineContext* context);
    /// Null for plug-ins that are built in.
    void* FindFunction(const QXPluginRecord& record, const char* name) const;
    template <typename Matches>
    QXPluginRecord* FindRecord(int category, Matches matches) const;
    QXDataReader* FindReader(const char* extension, const QXGuid* guid, int category) const;
    void MarkMediaReaders(QXSceneFile& file);
    void Clear();

    JxArray<std::unique_ptr<QXPluginCategory>> categories;
    JxArray<std::unique_ptr<QXPluginFile>> files;
    JxArray<QXRasterizerDescriber> rasterizers;
    QXPluginRecord* currentPlugin = nullptr;
};

/// Lives from before the engine's start until after its stop.
QXPluginManager* QXGetPluginManager();

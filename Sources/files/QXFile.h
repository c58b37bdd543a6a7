#pragma once

#include "Sources/files/QXChunk.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxBitSet.h"
#include "mathlib/containers/JxHashMap.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

/// One entry of a scene file's object table. Its place in the table is the object's file index.
struct QXSceneFileObject
{
    QXObjectId id = 0;
    QXObjectId loadedId = 0; ///< given to the object when it is loaded; 0 while saving
    QXClassId classId = 0;
    JxString name;
    std::unique_ptr<QXChunk> chunk;
    std::uint32_t saveFlags = 0;
    bool isReference = false; ///< added as such; its state is saved like any other
};

/// The plug-ins of one category that a scene file needs.
struct QXPluginDependency
{
    std::int32_t category = 0;
    JxArray<QXGuid> guids;
    JxBitSet flags;
};

/// The data of one manager in a scene file.
struct QXSceneFileManager
{
    QXGuid manager;
    std::unique_ptr<QXChunk> chunk;
};

/// The numbers at the head of a scene file, in the order in which they stand there. Sizes are in bytes.
struct QXSceneFileHeader
{
    static constexpr int Size = 64;
    static constexpr std::uint32_t FormatConstant = 0x07032008;
    static constexpr std::uint32_t FileVersion = 8;

    std::uint32_t checksum = 0; ///< of the data buffer as stored
    std::uint32_t writeMode = 0;
    std::uint32_t headerStoredSize = 0;
    std::uint32_t dataStoredSize = 0;
    std::uint32_t dataSize = 0;
    std::uint32_t managerCount = 0;
    std::uint32_t objectCount = 0;
    std::uint32_t highestId = 0;
    std::uint32_t productVersion = 0;
    std::uint32_t productBuild = 0;
    std::uint32_t headerSize = 0;

    void Write(std::uint8_t (&bytes)[Size]) const;
    /// Up to the included files.
    std::uint32_t GetFileSize() const { return Size + headerStoredSize + dataStoredSize; }
};

/// Writes one scene file: gathers objects with all that they depend on, asks each for its state and writes
/// the whole in one go. Can be used for one file after the other.
class QXSceneFile
{
public:
    explicit QXSceneFile(QXEngineContext* context);
    ~QXSceneFile();
    QXSceneFile(const QXSceneFile&) = delete;
    QXSceneFile& operator=(const QXSceneFile&) = delete;

    /// Starts gathering. -22 for a name that no scene file may have, -50 when the file can't be written.
    QXResult BeginSave(const char* fileName, std::uint32_t saveFlags);

    /// Adds the object once, behind what it needs, which its PrepareSave adds. Null is ignored.
    void AddObject(QXObject* object, std::uint32_t saveFlags);
    /// Adds the object marked as a reference. Its state is saved too; a parameter leaves out its value.
    void AddObjectReference(QXObject* object, std::uint32_t saveFlags);
    /// Always 0.
    QXResult AddObjects(QXObjectIdList& list, std::uint32_t saveFlags);
    void AddObjectArray(QXObject* const* objects, int count, std::uint32_t saveFlags);
    void AddObjectArray(const QXObjectId* ids, int count, std::uint32_t saveFlags);

    /// Appends a file to the scene file. With a path category the name is looked up there first and replaced
    /// by what was found; -1 for none. False when there is no such file, when it is too long, and when one of
    /// that name is already there.
    bool AddIncludedFile(JxString& fileName, int pathCategory);
    /// For what only its file holds, as sounds and movies: includes the file if its object wants that, or if
    /// it would end with this engine context. Names on the console what can't come along.
    void AddMediaFile(const JxString& fileName, int pathCategory, bool isWanted);
    /// Whether the file's name is enough to find its picture again: the file stays, and no other picture of
    /// this scene file comes from one of the same name.
    bool CanReferToPicture(const JxString& fileName);

    /// Writes the file. When a callback clears all meanwhile, there is none, and the answer is -59.
    QXResult CompleteSave();
    void Reset();
    /// What the file written last says of itself.
    const QXSceneFileHeader& GetLastHeader() const { return lastHeader; }

    QXEngineContext* GetContext() const { return context; }
    std::uint32_t GetSaveFlags() const { return saveFlags; }
    /// Build of the engine that wrote the file; a loader sets it, and objects convert what older ones saved.
    std::uint32_t GetProductBuild() const { return productBuild; }
    void SetProductBuild(std::uint32_t build) { productBuild = build; }

    /// Place in the object table, -1 for an object that isn't there.
    int FindFileIndex(QXObjectId id) const;
    /// Null outside the table.
    const QXSceneFileObject* GetEntry(int fileIndex) const;
    const QXSceneFileObject* FindSavedEntry(QXObjectId savedId) const;
    int GetEntryCount() const;
    /// File indices of the entries of exactly that class.
    const JxArray<int>& GetIndicesOfClass(QXClassId id) const;

    /// QXChunk::TranslateManagerInts on every chunk of the table.
    int TranslateManagerInts(const QXGuid& manager, const std::int32_t* table, int tableSize);
    /// The numbers of a manager, below the end, that the chunks of the table name. For managers while they
    /// save.
    JxBitSet FindManagerInts(const QXGuid& manager, int end) const;
    /// Whether a chunk of the table, or one nested in it, names the GUID.
    bool HoldsGuid(const QXGuid& guid) const;

    /// Others stay out of files, whoever adds them.
    static bool MayBeSaved(const QXObject& object);
    bool HoldsSceneOrLevel() const { return holdsSceneOrLevel; }
    /// Also while its PrepareSave still adds what it needs.
    bool WasAdded(QXObjectId id) const { return saved.TestBit(id); }

    const JxArray<JxString>& GetIncludedFiles() const { return includedFiles; }
    /// The managers whose data the file holds.
    int GetManagerDataCount() const { return managerData.Count(); }
    const QXGuid& GetManagerDataGuid(int index) const { return managerData[index].manager; }
    /// Filled by the plug-in manager.
    JxArray<QXPluginDependency>& GetPluginDependencies() { return pluginDependencies; }

protected:
    /// Loaders list the file's objects with it, too. The answer is valid until the next one.
    QXSceneFileObject& AppendEntry(QXObject* object, std::uint32_t flags, bool isReference);

private:
    void NoteObject(QXObject* object);
    void GiveUpSave();
    void EndSave();
    void TellOfScripts();
    void ListPictureFiles();
    bool CollectStates();
    void SaveObjects();
    void SaveManagers();
    QXResult WriteFile();

    QXEngineContext* context;
    QXObjectId highestId = 0;
    std::vector<QXSceneFileObject> entries;
    JxArray<QXSceneFileManager> managerData;
    JxArray<QXPluginDependency> pluginDependencies;
    JxArray<JxArray<int>> indicesByClass;
    JxArray<JxString> includedFiles;
    /// The objects' picture files by their names without folders, once somebody has asked; empty where two
    /// files share one.
    std::optional<std::map<std::string, JxString>> pictureFiles;
    QXSceneFileHeader lastHeader;
    std::uint32_t saveFlags = 0;
    std::uint32_t productBuild = 0x04001000;
    JxString fileName;
    JxHashMap<QXObjectId, int> indexById;
    bool holdsSceneOrLevel = false;
    JxBitSet saved;      ///< by id: added to be saved, also when refused
    JxBitSet referenced; ///< by id: added as a reference only
};

#pragma once

#include "Sources/managers/QXBaseManager.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxBitSet.h"
#include "mathlib/containers/JxString.h"

struct QXPluginRecord;

struct QXAttributeFlags
{
    enum : std::uint32_t
    {
        LoadedBits = 0x13, ///< on what a loaded file brought along
        NotCopied = 0x40,
        NotSaved = 0x08,
        SavedWhenUnused = 0x10,
        Permanent = 0x20, ///< a clear-all keeps the type
        AlwaysSaved = 0x80,
    };
};

/// Runs when an attribute is set on an object (set = 1) or removed from it (0).
using QXAttributeCallback = void (*)(int type, int set, QXBeObject* object, void* userData);

/// Registry of the attributes that behavioural objects can carry, with the objects that do.
class QXAttributeManager final : public QXBaseManager
{
public:
    explicit QXAttributeManager(QXEngineContext* context);
    ~QXAttributeManager() override;

    std::unique_ptr<QXChunk> SaveData(QXSceneFile* file) override;
    QXResult LoadSavedData(QXChunk* chunk, QXSceneFile* file) override;
    QXResult PreClearAll() override;
    QXResult OnEventBit15() override;
    std::uint32_t EventMask() const override;

    // Types are known by index; -1 stands for none.

    int RegisterAttributeType(const char* name, const QXGuid& parameterType, QXClassId compatibleClass,
                              std::uint32_t flags);
    int GetAttributeTypeByName(const char* name);
    bool IsValidType(int type) const;
    int GetAttributeTypeCount() const;
    const char* GetAttributeName(int type) const;
    QXGuid GetAttributeParameterGuid(int type) const;
    int GetAttributeParameterType(int type) const;
    int GetAttributeCompatibleClass(int type) const;
    std::uint32_t GetAttributeFlags(int type) const;
    std::uint32_t ChangeAttributeFlags(int type, std::uint32_t set, std::uint32_t clear);
    int GetAttributeCategory(int type) const;
    const char* GetAttributeDefaultValue(int type) const;
    QXPluginRecord* GetAttributePlugin(int type) const;
    /// Those in the current scene; an empty list for a type that doesn't exist.
    JxArray<QXBeObject*> GetObjectsWithAttribute(int type) const;
    /// Those in any scene and in none.
    JxArray<QXBeObject*> GetAllWithAttribute(int type) const;
    void SetAttributeCallback(int type, QXAttributeCallback callback, void* userData);
    /// Whether the last SaveData wrote the type.
    bool WasSaved(int type) const;

    int AddCategory(const char* name, std::uint32_t flags);
    int GetCategoryIndex(const char* name) const;
    void SetAttributeCategory(int type, const char* category);
    int RemoveCategory(const char* name);

    /// For QXBeObject, which keeps the attributes of each object.
    void AddObjectToAttribute(int type, QXBeObject* object);
    void RemoveObjectFromAttribute(int type, QXBeObject* object);
    bool IsObjectListed(int type, const QXBeObject* object) const;
    /// Without callbacks, for a clear-all.
    void ForgetObjects();

private:
    struct QXAttributeType;
    struct QXAttributeCategory;

    QXAttributeType* FindType(int type) const;
    void RunCallback(int type, bool set, QXBeObject* object);
    void RemoveUnusedCategories(std::uint32_t keptFlags);

    JxArray<std::unique_ptr<QXAttributeType>> types; ///< slots of deleted types are empty
    JxArray<std::unique_ptr<QXAttributeCategory>> categories;
    JxBitSet savedTypes;
    bool saveOnlyUsed = false;
    JxArray<int> recentTypes; ///< found by name lately, the latest first
};

#pragma once

#include "Sources/managers/QXBaseManager.h"
#include "Sources/managers/QXVariable.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxHashMap.h"
#include "mathlib/containers/JxString.h"

/// Holds the named variables of one engine context ("File Options/Compression"), reads them from the
/// context's settings file and saves those that belong to a level. Owners register their variables and
/// unregister them before they go away.
class QXVariableManager final : public QXBaseManager
{
public:
    using Variable = QXVariable;

    /// Told before each read and after each write of one variable. Belongs to whoever binds it.
    class Watcher
    {
    public:
        virtual ~Watcher() = default;
        virtual void BeforeRead(const char* name);
        virtual void AfterWrite(const char* name);
    };

    explicit QXVariableManager(QXEngineContext* context);
    ~QXVariableManager() override;

    std::unique_ptr<QXChunk> SaveData(QXSceneFile* file) override;
    QXResult LoadSavedData(QXChunk* chunk, QXSceneFile* file) override;
    QXResult PostClearAll() override;
    std::uint32_t EventMask() const override;

    /// Descriptions and representations are borrowed for the variable's life. Registering a taken name keeps
    /// the earlier variable.
    void RegisterIntVariable(const char* name, std::int32_t* storage, std::int32_t defaultValue,
                             std::uint32_t flags, const char* description);
    void RegisterIntVariableRep(const char* name, std::int32_t* storage, std::int32_t defaultValue,
                                std::uint32_t flags, const char* representation, const char* description);
    void RegisterFloatVariable(const char* name, float* storage, float defaultValue, std::uint32_t flags,
                               const char* description);
    void RegisterStringVariable(const char* name, JxString* storage, const JxString& defaultValue,
                                std::uint32_t flags, const char* description);
    void UnregisterVariable(const char* name);

    Variable* GetVariable(const char* name) const;
    int GetVariableCount() const { return variables.Count(); }
    const char* GetVariableName(int index) const;

    /// 1 when the value was read or written; 0 for unknown names, read-only variables and other value types.
    int GetIntValue(const char* name, std::int32_t& out);
    int SetIntValue(const char* name, std::int32_t value);
    int SetFloatValue(const char* name, float value);
    int SetStringValue(const char* name, const char* value);
    /// A text for a name that is not registered yet waits for its registration.
    int SetValueFromText(const char* name, const char* text);

    int StoreInt(const char* name, Variable* variable, std::int32_t value);
    int StoreFloat(const char* name, Variable* variable, float value);
    int StoreString(const char* name, Variable* variable, const char* value);
    int ReadInt(const char* name, const Variable* variable, std::int32_t& out);
    int ReadFloat(const char* name, const Variable* variable, float& out);
    int ReadString(const char* name, const Variable* variable, JxString& out);

    /// The name is borrowed while the watcher is bound; a name that has a watcher keeps it.
    void AddWatcher(const char* name, Watcher* watcher);
    Watcher* RemoveWatcher(const char* name);
    void NotifyReadWatcher(const char* name);
    void NotifyWriteWatcher(const char* name);

    /// Reads the settings file now and again after every clear-all; an empty name forgets it.
    QXResult SetIniFileName(const char* name);
    const char* GetIniFileName() const;
    QXResult ApplyIniFile(bool write, const JxArray<JxString>* names);
    int LoadFromIni(const char* file, const JxArray<JxString>* names);
    int SaveToIni(const char* file, const JxArray<JxString>* names, bool merge);

    enum class DefaultsOf
    {
        All = 1,
        SavedWithLevel = 2,
        SavedWhenModified = 3,
    };
    void RestoreDefaults(DefaultsOf which);
    int MarkSavedWithLevel(const char* name, bool on);

    /// The parameter type through which the variable can be edited; made on first request.
    QXGuid GetVariableParameterType(const char* name);
    void RegisterRepresentationType(const char* representation, const QXGuid& type);

private:
    template <class Value>
    struct SavedValue
    {
        JxString name;
        Value value;
    };

    /// For walks that call watchers, who may change the table.
    JxArray<JxString> VariableNames() const;
    template <class Value, class Read>
    void CollectSaved(QXVariableType type, JxArray<SavedValue<Value>>& saved, Read read);
    void RegisterVariable(const char* name, std::unique_ptr<Variable> variable, std::uint32_t flags,
                          const char* description);

    JxHashMap<JxString, Variable*> variables; ///< owned
    JxHashMap<JxString, Watcher*> watchers;
    JxHashMap<JxString, JxString> pendingTexts;
    JxHashMap<JxString, QXGuid> representationTypes;
    JxString settingsFile;
};

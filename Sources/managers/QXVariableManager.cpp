/*
 * Keeps a table of variables by name and moves their values between the owners' memory, a settings
 * file and the chunk saved with a scene. Typed calls look the variable up, check its type and
 * flags, touch the storage and tell the watcher bound to the name. Texts from the settings file
 * take the same way through SetValueFromText, and wait in pendingTexts while the name is
 * unregistered, so the file may be read before the owners register. Watchers can change the table
 * while they run, so walks that call them go over a copy of the names. SaveData and LoadSavedData
 * have to agree on the order of four lists. Parameter types made for representations are
 * remembered until the next clear-all.
 */
#include "Sources/managers/QXVariableManager.h"

#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXHideContentManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "mathlib/files/JxSettingsTree.h"
#include "mathlib/logs/JxLogger.h"

#include <algorithm>
#include <cstring>

namespace {
constexpr QXGuid VariableManagerGuid = {0x98CC3CC9, 0};
// Marks the section that SaveData writes and LoadSavedData looks for; with another value, chunks
// saved before would load as if they held no variables.
constexpr std::uint32_t DataSection = 0x98CC3CC9;
constexpr int IndentationStep = 4;
constexpr const char* NoCategory = "No Category"; // section of the names without one

// Parameter types through which variables are edited.
constexpr QXGuid FloatType = {0x47884C3F, 0x432C2C20};
constexpr QXGuid StringType = {0x6BD010E2, 0x115617EA};
constexpr QXGuid IntegerType = {0x5A5716FD, 0x44E276D7};
constexpr QXGuid BooleanType = {0x1AD52A8E, 0x5E741920};

// Gates the variable values in both directions: without a level none are collected on saving and
// none are reset on loading.
bool HoldsLevel(const QXSceneFile* file)
{
    return file != nullptr && file->GetIndicesOfClass(QXClassIds::Level).Count() > 0;
}

JxLogger& Warning(int line)
{
    return JxLogger::Instance().SetContext(QXLogSource, JxLogLevel::Warning, line, "QXVariableManager");
}

/// "Section/Key" taken apart at its last slash.
void SplitName(const JxString& name, JxString& section, JxString& key)
{
    // "A/B/C" becomes section "A/B" and key "C", while a plain "C" goes under NoCategory.
    // LoadFromIni joins the parts again by the reverse rule, so the two must change together.
    const int slash = name.FindLastCharBefore('/');
    if (slash < 0) {
        section = NoCategory;
        key = name;
        return;
    }
    section.AssignText(name.CStr(), slash);
    key = name.CStr() + slash + 1;
}

/// The items of an "enum" or "flag" representation as "name=value,..." for a parameter type.
JxString TypeDefinition(const char* list)
{
    JxString definition;
    // Copies a piece of the list by its bounds, as the pieces are not null-terminated.
    const auto append = [&definition](const char* begin, const char* end) {
        for (; begin != end; ++begin)
            definition.AppendChar(*begin);
    };
    // Each pass handles one item and swaps its sides: "0=Off;1=On" becomes "Off=0,On=1". An item
    // without a name, such as "5", gives "=5", and empty items between semicolons add nothing.
    while (*list != 0) {
        const char* end = list + std::strcspn(list, ";");
        const char* equals = std::find(list, end, '=');
        if (end != list) {
            if (!definition.IsEmpty())
                definition.AppendChar(',');
            if (equals != end)
                append(equals + 1, end);
            definition.AppendChar('=');
            append(list, equals);
        }
        // Steps over the semicolon but stays on the terminator, which ends the loop.
        list = *end == 0 ? end : end + 1;
    }
    return definition;
}
} // namespace

// Both defaults do nothing, so a watcher may override just the side it cares about.
void QXVariableManager::Watcher::BeforeRead(const char*)
{}

void QXVariableManager::Watcher::AfterWrite(const char*)
{}

QXVariableManager::QXVariableManager(QXEngineContext* context)
    : QXBaseManager(context, VariableManagerGuid, "Variable Manager")
{
    context->RegisterManager(this);
}

// Variables still present are reported and deleted, since the table owns them. Watchers are
// reported but left alone, because they belong to whoever bound them.
QXVariableManager::~QXVariableManager()
{
    for (const auto& entry : variables) {
        Warning(__LINE__).Report("Variable '%s' was not unbound", entry.key.CStr());
        delete entry.value;
    }
    for (const auto& entry : watchers)
        Warning(__LINE__).Report("Watcher for the variable '%s' unremoved", entry.key.CStr());
}

// Asks for the event that PostClearAll handles.
std::uint32_t QXVariableManager::EventMask() const
{
    return QXManagerEvent::PostClearAll;
}

void QXVariableManager::RegisterIntVariable(const char* name, std::int32_t* storage,
                                            std::int32_t defaultValue, std::uint32_t flags,
                                            const char* description)
{
    RegisterVariable(name, std::make_unique<VariableInt>(storage, defaultValue), flags, description);
}

void QXVariableManager::RegisterIntVariableRep(const char* name, std::int32_t* storage,
                                               std::int32_t defaultValue, std::uint32_t flags,
                                               const char* representation, const char* description)
{
    RegisterVariable(name, std::make_unique<VariableIntRep>(storage, defaultValue, representation), flags,
                     description);
}

void QXVariableManager::RegisterFloatVariable(const char* name, float* storage, float defaultValue,
                                              std::uint32_t flags, const char* description)
{
    RegisterVariable(name, std::make_unique<VariableFloat>(storage, defaultValue), flags, description);
}

void QXVariableManager::RegisterStringVariable(const char* name, JxString* storage,
                                               const JxString& defaultValue, std::uint32_t flags,
                                               const char* description)
{
    RegisterVariable(name, std::make_unique<VariableString>(storage, defaultValue), flags, description);
}

// Common end of the four typed registrations. When the name is taken, the new object dies with the
// unique_ptr on return, along with its storage pointer, flags and description; the rest of the
// method then works on the earlier variable.
void QXVariableManager::RegisterVariable(const char* name, std::unique_ptr<QXVariable> variable,
                                         std::uint32_t flags, const char* description)
{
    variable->description = description;
    variable->ChangeFlags(flags, 0);
    QXVariable* current = GetVariable(name);
    const bool isNew = current == nullptr;
    if (isNew) {
        // From here the table owns the object.
        current = variable.release();
        variables.Insert(name, current);
    }

    // A text that arrived before the registration takes the place of the default. It is applied
    // directly, ahead of the test for ReadOnly, so a read-only variable receives it too.
    if (const JxString* pending = pendingTexts.FindValue(name)) {
        current->SetFromText(pending->CStr());
        // Removed after use, because pending points at the text inside the table.
        pendingTexts.Remove(name);
        NotifyWriteWatcher(name);
    } else if ((flags & QXVariableFlags::ReadOnly) == 0) {
        // The default is written to the owner's storage on first registration. A second
        // registration leaves the current value alone and just tells the watcher; a read-only
        // variable keeps what its owner put there.
        if (isNew)
            current->RestoreDefault();
        NotifyWriteWatcher(name);
    }
}

// Deletes the wrapper while the table can still find it, then drops the entry. The owner's storage
// keeps its last value, and a watcher bound to the name stays bound.
void QXVariableManager::UnregisterVariable(const char* name)
{
    delete GetVariable(name);
    variables.Remove(name);
}

QXVariable* QXVariableManager::GetVariable(const char* name) const
{
    // The table yields a pointer to its stored pointer, or null for an unknown name; callers get
    // the inner one and need a single null test.
    QXVariable* const* variable = variables.FindValue(name);
    return variable != nullptr ? *variable : nullptr;
}

const char* QXVariableManager::GetVariableName(int index) const
{
    // An index outside 0 to Count() - 1 gives null. The text belongs to the table's key, so copy
    // it before changing the table.
    return index >= 0 && index < variables.Count() ? variables.begin()[index].key.CStr() : nullptr;
}

int QXVariableManager::GetIntValue(const char* name, std::int32_t& out)
{
    return ReadInt(name, GetVariable(name), out);
}

int QXVariableManager::SetIntValue(const char* name, std::int32_t value)
{
    return StoreInt(name, GetVariable(name), value);
}

int QXVariableManager::SetFloatValue(const char* name, float value)
{
    return StoreFloat(name, GetVariable(name), value);
}

int QXVariableManager::SetStringValue(const char* name, const char* value)
{
    return StoreString(name, GetVariable(name), value);
}

// Returns 1 when the text was written now, and 0 when it was put aside or refused for a read-only
// variable.
int QXVariableManager::SetValueFromText(const char* name, const char* text)
{
    QXVariable* variable = GetVariable(name);
    if (variable == nullptr) {
        // The first waiting text stays: if "A" and then "B" come for an unregistered name, its
        // registration applies "A".
        if (!pendingTexts.Contains(name))
            pendingTexts.Insert(name, text);
        return 0;
    }
    if ((variable->Flags() & QXVariableFlags::ReadOnly) != 0)
        return 0;
    variable->SetFromText(text);
    NotifyWriteWatcher(name);
    return 1;
}

namespace {
// The type test must come before the cast, which checks nothing itself. The watcher is called last
// so that it finds the new value in the storage.
template <class Variable, class Value>
int StoreWatched(QXVariableManager& manager, const char* name, QXVariable* variable, QXVariableType type,
                 Value value)
{
    if (variable == nullptr || variable->ValueType() != type ||
        (variable->Flags() & QXVariableFlags::ReadOnly) != 0)
        return 0;
    static_cast<Variable*>(variable)->SetValue(value);
    manager.NotifyWriteWatcher(name);
    return 1;
}

// Reading a read-only variable is allowed, so the flags are not tested. On a return of 0, out
// keeps what the caller had in it.
template <class Variable, class Value>
int ReadWatched(QXVariableManager& manager, const char* name, const QXVariable* variable, QXVariableType type,
                Value& out)
{
    if (variable == nullptr || variable->ValueType() != type)
        return 0;
    // Told before the value is fetched, which lets the watcher bring the storage up to date first.
    manager.NotifyReadWatcher(name);
    // The watcher may have taken it away.
    if (manager.GetVariable(name) != variable)
        return 0;
    out = static_cast<const Variable*>(variable)->Value();
    return 1;
}
} // namespace

// Takes the name for the watcher and the variable for the value, so both must belong together; a
// null variable gives 0.
int QXVariableManager::StoreInt(const char* name, QXVariable* variable, std::int32_t value)
{
    return StoreWatched<VariableInt>(*this, name, variable, QXVariableType::Int, value);
}

int QXVariableManager::StoreFloat(const char* name, QXVariable* variable, float value)
{
    return StoreWatched<VariableFloat>(*this, name, variable, QXVariableType::Float, value);
}

int QXVariableManager::StoreString(const char* name, QXVariable* variable, const char* value)
{
    return StoreWatched<VariableString>(*this, name, variable, QXVariableType::String, value);
}

// This and the next two readers have the signature CollectSaved calls through a member pointer.
int QXVariableManager::ReadInt(const char* name, const QXVariable* variable, std::int32_t& out)
{
    return ReadWatched<VariableInt>(*this, name, variable, QXVariableType::Int, out);
}

int QXVariableManager::ReadFloat(const char* name, const QXVariable* variable, float& out)
{
    return ReadWatched<VariableFloat>(*this, name, variable, QXVariableType::Float, out);
}

int QXVariableManager::ReadString(const char* name, const QXVariable* variable, JxString& out)
{
    return ReadWatched<VariableString>(*this, name, variable, QXVariableType::String, out);
}

void QXVariableManager::AddWatcher(const char* name, Watcher* watcher)
{
    // The name need not be registered: a watcher bound early is told when the variable gets its
    // first value.
    if (!watchers.Contains(name))
        watchers.Insert(name, watcher);
}

QXVariableManager::Watcher* QXVariableManager::RemoveWatcher(const char* name)
{
    Watcher** bound = watchers.FindValue(name);
    if (bound == nullptr)
        return nullptr;
    // Taken out before the removal, since bound points into the table. The caller gets the watcher
    // back and decides whether to delete it; null means none was bound.
    Watcher* watcher = *bound;
    watchers.Remove(name);
    return watcher;
}

void QXVariableManager::NotifyReadWatcher(const char* name)
{
    if (Watcher* const* watcher = watchers.FindValue(name))
        (*watcher)->BeforeRead(name);
}

void QXVariableManager::NotifyWriteWatcher(const char* name)
{
    if (Watcher* const* watcher = watchers.FindValue(name))
        (*watcher)->AfterWrite(name);
}

QXResult QXVariableManager::SetIniFileName(const char* name)
{
    settingsFile = name;
    // Variables registered already change at once and the others get waiting texts. An unreadable
    // file does not show in the result, which is Ok either way.
    if (!settingsFile.IsEmpty())
        ApplyIniFile(false, nullptr);
    return QXResults::Ok;
}

const char* QXVariableManager::GetIniFileName() const
{
    return settingsFile.CStr();
}

// Without a settings file there is nothing to do, and that counts as success.
QXResult QXVariableManager::ApplyIniFile(bool write, const JxArray<JxString>* names)
{
    if (settingsFile.IsEmpty())
        return QXResults::Ok;
    if (!write)
        LoadFromIni(settingsFile.CStr(), names);
    else if (SaveToIni(settingsFile.CStr(), names, true) == 0) // no file that can be read
        SaveToIni(settingsFile.CStr(), names, false);
    return QXResults::Ok;
}

// A null list means all entries, while an empty one means none and returns 1 without opening the
// file. An unreadable file, or one without sections, gives 0.
int QXVariableManager::LoadFromIni(const char* file, const JxArray<JxString>* names)
{
    if (names != nullptr && names->IsEmpty())
        return 1;
    JxSettingsTree tree(IndentationStep);
    int lineCount = 0;
    JxString message;
    if (!tree.ReadFile(file, lineCount, message) || tree.Root().CountChildren() == 0)
        return 0;
    for (int i = 0; i < tree.Root().CountChildren(); ++i) {
        const JxSettingsSection* section = tree.Root().ChildAt(i);
        for (int k = 0; k < section->CountEntries(); ++k) {
            JxString name;
            // Section "File Options" with key "Compression" gives "File Options/Compression";
            // under NoCategory the key alone is the name.
            if (JxStringRef(section->Name()) != NoCategory) {
                name = section->Name();
                name.AppendChar('/');
            }
            name.AppendText(section->EntryAt(k)->Key());
            // The result is ignored on purpose of the design: 0 may just mean that the text now
            // waits for its variable.
            if (names == nullptr || names->Contains(name))
                SetValueFromText(name.CStr(), section->EntryAt(k)->Value());
        }
    }
    return 1;
}

// A null file stands for the current settings file. Returns 0 when merging cannot read the file or
// when writing fails.
int QXVariableManager::SaveToIni(const char* file, const JxArray<JxString>* names, bool merge)
{
    if (file == nullptr)
        file = settingsFile.CStr();
    JxSettingsTree tree(IndentationStep);
    // Stores the text form, so an enum is written by its item's name, which SetFromText
    // understands on the way back. Names with the same section gather under one child.
    const auto add = [&tree](const JxString& name, const QXVariable& variable) {
        JxString section;
        JxString key;
        JxString value;
        SplitName(name, section, key);
        variable.GetAsText(value);
        tree.Root().FindOrCreateChild(section.CStr())->SetEntry(key.CStr(), value.CStr());
    };

    if (names != nullptr) {
        int lineCount = 0;
        JxString message;
        // Reading the old file into the tree first keeps its other entries, as the whole file is
        // written again below.
        if (merge && !tree.ReadFile(file, lineCount, message))
            return 0;
        for (const JxString& name : *names) {
            // Names that are not registered are skipped; the flags are not consulted for names
            // asked for explicitly.
            if (const QXVariable* variable = GetVariable(name.CStr()))
                add(name, *variable);
        }
    } else {
        // Here the tree starts empty and merge plays no part, so the file ends up with just what
        // this loop adds.
        for (const auto& entry : variables) {
            // The password is written only for who asks for it by name.
            if ((entry.value->Flags() & QXVariableFlags::ReadOnly) == 0 &&
                entry.key != QXContentPasswordVariable)
                add(entry.key, *entry.value);
        }
    }
    return tree.WriteFile(file) ? 1 : 0;
}

JxArray<JxString> QXVariableManager::VariableNames() const
{
    JxArray<JxString> names;
    for (const auto& entry : variables)
        names.PushBack(entry.key);
    return names;
}

void QXVariableManager::RestoreDefaults(DefaultsOf which)
{
    for (const JxString& name : VariableNames()) {
        // Looked up anew for each name, since the watcher of an earlier one may have unregistered
        // it.
        QXVariable* const variable = GetVariable(name.CStr());
        if (variable == nullptr)
            continue;
        const std::uint32_t flags = variable->Flags();
        const bool wanted =
            which == DefaultsOf::All ||
            (which == DefaultsOf::SavedWithLevel && (flags & QXVariableFlags::SavedWithLevel) != 0) ||
            (which == DefaultsOf::SavedWhenModified && (flags & QXVariableFlags::SavedWhenModified) != 0);
        // Read-only variables keep their value even when all defaults are wanted.
        if (!wanted || (flags & QXVariableFlags::ReadOnly) != 0)
            continue;
        variable->RestoreDefault();
        NotifyWriteWatcher(name.CStr());
    }
}

// Returns 0 for an unknown name and for a variable saved when modified, whose SavedWithLevel flag
// stays as it was registered.
int QXVariableManager::MarkSavedWithLevel(const char* name, bool on)
{
    QXVariable* variable = GetVariable(name);
    if (variable == nullptr || (variable->Flags() & QXVariableFlags::SavedWhenModified) != 0)
        return 0;
    if (on)
        variable->ChangeFlags(QXVariableFlags::SavedWithLevel, 0);
    else
        variable->ChangeFlags(0, QXVariableFlags::SavedWithLevel);
    return 1;
}

// Gathers the values of one type that belong in a level. With flags 4 | 8 = 12 a variable is taken
// if it differs from its default; with 4 alone it is taken regardless.
template <class Value, class Read>
void QXVariableManager::CollectSaved(QXVariableType type, JxArray<SavedValue<Value>>& saved, Read read)
{
    for (const JxString& name : VariableNames()) {
        const QXVariable* const variable = GetVariable(name.CStr());
        // A missing variable gets flags 0 and fails the first test below, so the later tests never
        // dereference null.
        const std::uint32_t flags = variable != nullptr ? variable->Flags() : 0;
        if ((flags & QXVariableFlags::SavedWithLevel) == 0 || (flags & QXVariableFlags::ReadOnly) != 0 ||
            variable->ValueType() != type ||
            ((flags & QXVariableFlags::SavedWhenModified) != 0 && !variable->IsModified()))
            continue;
        SavedValue<Value> entry{name, {}};
        // The reader calls the watcher and returns 0 if that removed the variable; the entry is
        // then dropped, so the count written later matches the entries.
        if ((this->*read)(name.CStr(), variable, entry.value) != 0)
            saved.PushBack(std::move(entry));
    }
}

std::unique_ptr<QXChunk> QXVariableManager::SaveData(QXSceneFile* file)
{
    // Watchers of what is read may change, add and remove variables, so all is read before their number is
    // written.
    JxArray<SavedValue<std::int32_t>> integers;
    JxArray<SavedValue<float>> floats;
    JxArray<SavedValue<JxString>> texts;
    if (HoldsLevel(file)) {
        CollectSaved(QXVariableType::Int, integers, &QXVariableManager::ReadInt);
        CollectSaved(QXVariableType::Float, floats, &QXVariableManager::ReadFloat);
        CollectSaved(QXVariableType::String, texts, &QXVariableManager::ReadString);
    }
    // Representation types alone are reason enough for a chunk, even when no level is present.
    // Null means there is nothing to save.
    if (integers.IsEmpty() && floats.IsEmpty() && texts.IsEmpty() && representationTypes.IsEmpty())
        return nullptr;

    std::unique_ptr<QXChunk> chunk = QXNewChunk(0, file);
    chunk->BeginWriting();
    chunk->BeginSection(DataSection);
    // Writes a list as its count followed by name and value pairs. Integers, floats, texts and
    // then representation types is the order LoadSavedData reads, so a change here needs the same
    // change there.
    const auto putAll = [&chunk](const auto& values, auto putValue) {
        chunk->PutInt(values.Count());
        for (const auto& entry : values) {
            chunk->PutText(entry.name.CStr());
            putValue(entry.value);
        }
    };
    putAll(integers, [&](std::int32_t value) { chunk->PutInt(value); });
    putAll(floats, [&](float value) { chunk->PutFloat(value); });
    putAll(texts, [&](const JxString& value) { chunk->PutText(value.CStr()); });
    chunk->PutInt(representationTypes.Count());
    // The GUIDs are saved with their representations, so that after loading
    // GetVariableParameterType finds the same type for the same text.
    for (const auto& entry : representationTypes) {
        chunk->PutText(entry.key.CStr());
        chunk->PutGuid(entry.value);
    }
    chunk->Finish();
    return chunk;
}

QXResult QXVariableManager::LoadSavedData(QXChunk* chunk, QXSceneFile* file)
{
    // Passed to FetchCount as the smallest size of one entry. A representation type needs one word
    // more, because its GUID takes two: 1 + 2 = 3.
    constexpr int LeastWords = 2; // of an entry: the name's size and the value

    // Such variables are saved just when they differ from their defaults, so one absent from the
    // file must go back to its default. This runs before the chunk is tested, so a level without a
    // chunk resets them too.
    if (HoldsLevel(file))
        RestoreDefaults(DefaultsOf::SavedWhenModified);
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    chunk->BeginReading();
    // A chunk without the section holds no variables, which is not an error.
    if (!chunk->FindSection(DataSection))
        return QXResults::Ok;

    for (int count = chunk->FetchCount(LeastWords); count > 0; --count) {
        const JxString name = chunk->FetchTextValue();
        // The value is fetched even if the name is unknown or refused, which keeps the reading
        // position in step. Unlike texts from the settings file, a value for an unknown name is
        // dropped.
        SetIntValue(name.CStr(), chunk->FetchInt());
        // Marked so that the next save writes the variable again.
        MarkSavedWithLevel(name.CStr(), true);
    }
    for (int count = chunk->FetchCount(LeastWords); count > 0; --count) {
        const JxString name = chunk->FetchTextValue();
        SetFloatValue(name.CStr(), chunk->FetchFloat());
        MarkSavedWithLevel(name.CStr(), true);
    }
    for (int count = chunk->FetchCount(LeastWords); count > 0; --count) {
        const JxString name = chunk->FetchTextValue();
        SetStringValue(name.CStr(), chunk->FetchTextValue().CStr());
        MarkSavedWithLevel(name.CStr(), true);
    }
    for (int count = chunk->FetchCount(LeastWords + 1); count > 0; --count) {
        const JxString representation = chunk->FetchTextValue();
        const QXGuid type = chunk->FetchGuid();
        // A representation known already keeps its present GUID, as variables may be in use
        // through that type.
        if (!representationTypes.Contains(representation))
            RegisterRepresentationType(representation.CStr(), type);
    }
    return chunk->LoadResult();
}

QXResult QXVariableManager::PostClearAll()
{
    // A context that is being deleted has left the list.
    if (!QXContextList().Contains(GetContext()))
        return QXResults::Ok;
    // Changes flags without calling watchers, so the table itself can be walked here.
    for (const auto& entry : variables) {
        if ((entry.value->Flags() & QXVariableFlags::SavedWhenModified) == 0)
            entry.value->ChangeFlags(0, QXVariableFlags::SavedWithLevel);
    }
    // Values are not reset to their defaults first; the file writes over the ones it names.
    if (!settingsFile.IsEmpty())
        LoadFromIni(settingsFile.CStr(), nullptr);
    // The types are taken from the parameter manager while their GUIDs are still known, then
    // forgotten; the next request for an enum or flag makes a new type.
    for (const auto& entry : representationTypes)
        GetContext()->GetParameterManager()->UnregisterType(entry.value);
    representationTypes.Clear();
    return QXResults::Ok;
}

void QXVariableManager::RegisterRepresentationType(const char* representation, const QXGuid& type)
{
    const char* colon = std::strchr(representation, ':');
    if (colon == nullptr)
        return;
    QXParameterManager& parameters = *GetContext()->GetParameterManager();
    // Four characters tell the kinds apart, so "rang" stands for "range:".
    const auto isKind = [representation](const char* kind) {
        return std::strncmp(representation, kind, 4) == 0;
    };
    // A GUID out of a file may be that of another type, which must not go with the next clear-all.
    if (isKind("rang") || parameters.GetTypeIndex(type) >= 0)
        return;
    // The definition is a temporary that lasts until the end of the call.
    if (isKind("enum"))
        parameters.RegisterEnumType(type, "Enum", TypeDefinition(colon + 1).CStr());
    else if (isKind("flag"))
        parameters.RegisterFlagsType(type, "Flag", TypeDefinition(colon + 1).CStr());
    // Null if no type came into being under this GUID.
    if (QXParameterTypeRecord* made = parameters.GetTypeRecordByGuid(type))
        made->flags |= QXParameterTypeFlags::Hidden;
    // Keyed by the whole representation, so variables with the same text share one type.
    representationTypes.Insert(representation, type);
}

// Floats, strings, plain integers and booleans use fixed types; an unknown name gives the empty
// GUID.
QXGuid QXVariableManager::GetVariableParameterType(const char* name)
{
    const QXVariable* variable = GetVariable(name);
    if (variable == nullptr)
        return QXGuid{};
    if (variable->ValueType() == QXVariableType::Float)
        return FloatType;
    if (variable->ValueType() == QXVariableType::String)
        return StringType;
    const char* representation = variable->Representation();
    if (representation == nullptr)
        return IntegerType;
    if (std::strncmp(representation, "bool", 4) == 0)
        return BooleanType;
    if (const QXGuid* known = representationTypes.FindValue(representation))
        return *known;
    // For an enum or flag the new GUID is recorded under the representation, and the lookup above
    // returns it from then on.
    const QXGuid type = GetContext()->GenerateGuid();
    RegisterRepresentationType(representation, type);
    return type;
}

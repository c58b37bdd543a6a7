#include "Sources/managers/QXParameterManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXVariableManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/plugins/QXPluginManager.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterIn.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/parameters/QXParameterValues.h"

#include <cstring>

namespace {
constexpr QXGuid ParameterManagerGuid = {0x9CE57AB6, 0};
constexpr char DuplicatesVariable[] = "File Options/On Load Duplicate User Flags & Enums";

// Saved data: a kind before each user type, 0 after the last one.
constexpr std::uint32_t UserTypesSection = 0x0C0C0C0C;
constexpr std::uint32_t EnumerationKind = 0x0B0B0B0B;
constexpr std::uint32_t FlagSetKind = 0x0A0A0A0A;

/// The record's description, when it is of that kind and has one.
template <class Description>
const Description* DescriptionOf(const QXParameterTypeRecord* type, std::uint32_t kind,
                                 const JxArray<Description>& table)
{
    return type != nullptr && (type->flags & kind) != 0 ? table.GetAt(type->tableIndex) : nullptr;
}

bool HasType(const QXObject& parameter, const QXParameterTypeRecord* type)
{
    return parameter.ClassId() == QXClassIds::ParameterIn
               ? static_cast<const QXParameterIn&>(parameter).GetType() == type
               : static_cast<const QXParameter&>(parameter).GetType() == type;
}

bool IsPlainWord(const QXParameterTypeRecord* type)
{
    return QXParameter::IsInPlaceType(type) && !type->holdsPointer && type->destroy == nullptr;
}

/// Gives all parameters of one type another, or none for null. Numbers stay what they are. True when there
/// were any.
bool ChangeParameterTypes(QXEngineContext& context, const QXParameterTypeRecord* type,
                          const QXParameterTypeRecord* next)
{
    const int newIndex = next != nullptr ? next->index : -1;
    const bool keepsValues = IsPlainWord(type) && IsPlainWord(next);
    const auto change = [=](QXParameter& parameter) {
        std::uint32_t value = 0;
        const bool kept = keepsValues && parameter.CopyValueOut(&value, false) == QXResults::Ok;
        parameter.ChangeType(newIndex);
        if (kept)
            parameter.StoreValue(&value, sizeof(value));
    };

    bool any = false;
    for (const QXClassId classId : {QXClassIds::ParameterIn, QXClassIds::Parameter, QXClassIds::ParameterOut,
                                    QXClassIds::ParameterLocal, QXClassIds::ParameterVariable}) {
        // A value that goes may take parameters of its own along.
        JxArray<QXObjectId> ids;
        for (int i = 0; i < context.CountObjectsOfClass(classId); ++i)
            ids.PushBack(context.GetObjectIdsOfClass(classId)[i]);
        for (const QXObjectId id : ids) {
            QXObject* parameter = context.GetObject(id);
            if (parameter == nullptr || !HasType(*parameter, type))
                continue;
            any = true;
            if (classId == QXClassIds::ParameterIn)
                static_cast<QXParameterIn*>(parameter)->ChangeType(newIndex);
            else
                change(static_cast<QXParameter&>(*parameter));
        }
    }
    return any;
}
} // namespace

QXParameterManager::QXParameterManager(QXEngineContext* context)
    : QXBaseManager(context, ParameterManagerGuid, "Parameter Manager")
{
    context->RegisterManager(this);
    RegisterDefaultTypes();
    context->GetVariableManager()->RegisterIntVariableRep(
        DuplicatesVariable, &replaceDuplicates, 0, 0, "enum:0=Ignore;1=Replace",
        "When a file with User Flags or Enums is loading, duplicates can be ignored or replaced.");
}

QXParameterManager::~QXParameterManager()
{
    GetContext()->GetVariableManager()->UnregisterVariable(DuplicatesVariable);
}

QXParameterTypeRecord* QXParameterManager::GetTypeRecord(int index) const
{
    return index >= 0 && index < types.Count() ? types[index].get() : nullptr;
}

int QXParameterManager::GetTypeIndex(const QXGuid& guid) const
{
    const int* index = typeIndexes.FindValue(guid);
    return index != nullptr ? *index : -1;
}

QXParameterTypeRecord* QXParameterManager::GetTypeRecordByGuid(const QXGuid& guid) const
{
    return GetTypeRecord(GetTypeIndex(guid));
}

QXGuid QXParameterManager::GetTypeGuid(int index) const
{
    const QXParameterTypeRecord* type = GetTypeRecord(index);
    return type != nullptr ? type->guid : QXGuid{};
}

QXClassId QXParameterManager::GetTypeClassId(int index) const
{
    const QXParameterTypeRecord* type = GetTypeRecord(index);
    return type != nullptr ? type->classId : 0;
}

QXClassId QXParameterManager::GetTypeClassIdByGuid(const QXGuid& guid) const
{
    return GetTypeClassId(GetTypeIndex(guid));
}

int QXParameterManager::FindTypeByName(const char* name) const
{
    for (int i = 0; name != nullptr && i < types.Count(); ++i) {
        if (types[i] != nullptr && std::strcmp(types[i]->name.CStr(), name) == 0)
            return i;
    }
    return -1;
}

QXGuid QXParameterManager::GetTypeGuidByName(const char* name) const
{
    return GetTypeGuid(FindTypeByName(name));
}

QXGuid QXParameterManager::GetClassTypeGuid(QXClassId classId) const
{
    return QXGetClassParameterGuid(classId);
}

int QXParameterManager::GetClassTypeIndex(QXClassId classId) const
{
    return GetTypeIndex(QXGetClassParameterGuid(classId));
}

bool QXParameterManager::GetParentGuid(const QXGuid& guid, QXGuid& parent) const
{
    const QXParameterTypeRecord* type = GetTypeRecordByGuid(guid);
    if (type == nullptr)
        return false;
    parent = type->parent;
    return parent != QXGuid{};
}

int QXParameterManager::ParentIndex(int index) const
{
    const QXGuid parent = types[index]->parent;
    return parent == QXGuid{} || parent == QXParameterTypes::None ? -1 : GetTypeIndex(parent);
}

bool QXParameterManager::IsDerivedFrom(int derived, int base) const
{
    if (derived == base)
        return true;
    // No chain of parents is longer than the table, unless it leads back into itself.
    for (int steps = 0; steps < types.Count() && IsValidTypeIndex(derived); ++steps) {
        derived = ParentIndex(derived);
        if (derived >= 0 && derived == base)
            return true;
    }
    return false;
}

void QXParameterManager::BuildRelatedTypes()
{
    for (int i = 0; i < types.Count(); ++i) {
        if (types[i] == nullptr)
            continue;
        JxBitSet& related = types[i]->relatedTypes;
        related.ClearAll();
        for (int ancestor = i; ancestor >= 0 && !related.TestBit(ancestor); ancestor = ParentIndex(ancestor))
            related.SetBit(ancestor);
    }
    relatedTypesBuilt = true;
}

bool QXParameterManager::IsCompatible(int first, int second)
{
    if (first == second)
        return true;
    if (!IsValidTypeIndex(first) || !IsValidTypeIndex(second))
        return false;
    if (!relatedTypesBuilt)
        BuildRelatedTypes();
    return types[first]->relatedTypes.TestBit(second) || types[second]->relatedTypes.TestBit(first);
}

const QXValueList* QXParameterManager::GetEnumDescription(int index) const
{
    return DescriptionOf(GetTypeRecord(index), QXParameterTypeFlags::Enumeration, enumerations);
}

const QXValueList* QXParameterManager::GetFlagsDescription(int index) const
{
    return DescriptionOf(GetTypeRecord(index), QXParameterTypeFlags::FlagSet, flagSets);
}

const QXStructDescription* QXParameterManager::GetStructDescription(int index) const
{
    return DescriptionOf(GetTypeRecord(index), QXParameterTypeFlags::Structure, structures);
}

void QXParameterManager::TypesChanged()
{
    relatedTypesBuilt = false;
    registeredListUpToDate = false;
    ++operationsStamp;
}

/// The plug-in that is being started, or whose manager hears an event at this moment.
QXPluginRecord* QXParameterManager::FindDeclaringPlugin() const
{
    const QXPluginManager* plugins = QXGetPluginManager();
    if (QXPluginRecord* starting = plugins->GetCurrentPlugin())
        return starting;
    const QXBaseManager* called = GetContext()->GetManagerBeingCalled();
    if (called == nullptr || called == this)
        return nullptr;
    return plugins->FindPlugin(called->GetGuid(), plugins->GetCategoryIndex("Managers"));
}

QXResult QXParameterManager::RegisterType(QXParameterTypeRecord& record)
{
    if (GetTypeIndex(record.guid) >= 0)
        return QXResults::InvalidParameterType;
    int slot = 0;
    while (slot < types.Count() && types[slot] != nullptr)
        ++slot;
    if (slot == types.Count())
        types.PushBack(nullptr);

    record.index = slot;
    auto type = std::make_unique<QXParameterTypeRecord>(record);
    type->valid = true;
    type->plugin = FindDeclaringPlugin();
    if (type->copy == nullptr) {
        if (type->saveLoad != nullptr)
            type->copy = QXCopyThroughChunk;
        else
            type->copy = QXParameter::IsInPlaceType(type.get()) ? QXCopyBytes : QXCopySized;
    }
    types[slot] = std::move(type);
    typeIndexes.Insert(record.guid, slot);
    TypesChanged();
    return QXResults::Ok;
}

QXResult QXParameterManager::UnregisterType(const QXGuid& guid)
{
    const QXGuid removed = guid; // the argument may lie in the record
    const int index = GetTypeIndex(removed);
    if (index < 0)
        return QXResults::InvalidParameter;

    // Values still need their type to be let go.
    if (ChangeParameterTypes(*GetContext(), types[index].get(), nullptr))
        GetContext()->OutputToConsole("Warning : Some parameters are not valid any more.", true);
    for (const std::unique_ptr<QXOperationRecord>& operation : operations) {
        for (int i = operation != nullptr ? operation->functions.Count() - 1 : -1; i >= 0; --i) {
            const std::array<QXGuid, 3>& used = operation->functions[i].types;
            if (used[1] == removed || used[2] == removed)
                operation->functions.RemoveAt(i);
        }
    }
    typeIndexes.Remove(removed);
    types[index].reset();
    TypesChanged();

    for (int i = 0; i < types.Count(); ++i) {
        if (types[i] != nullptr && types[i]->parent == removed)
            UnregisterType(types[i]->guid);
    }
    return QXResults::Ok;
}

QXResult QXParameterManager::RetypeParameters(const QXGuid& oldGuid, const QXGuid& newGuid)
{
    const QXParameterTypeRecord* type = GetTypeRecordByGuid(oldGuid);
    const QXParameterTypeRecord* next = GetTypeRecordByGuid(newGuid);
    if (type == nullptr || next == nullptr)
        return QXResults::InvalidGUID;
    ChangeParameterTypes(*GetContext(), type, next);
    return QXResults::Ok;
}

std::unique_ptr<QXChunk> QXParameterManager::SaveData(QXSceneFile* file)
{
    std::unique_ptr<QXChunk> chunk;
    for (int i = 0; i < types.Count(); ++i) {
        if (types[i] == nullptr || (types[i]->flags & QXParameterTypeFlags::SavedWithFile) == 0)
            continue;
        const bool isEnum = (types[i]->flags & QXParameterTypeFlags::Enumeration) != 0;
        if (!isEnum && (types[i]->flags & QXParameterTypeFlags::FlagSet) == 0)
            continue;
        if (chunk == nullptr) {
            chunk = QXNewChunk(QXClassIds::Object, file);
            chunk->BeginWriting();
            chunk->BeginSection(UserTypesSection);
        }
        JxString entries;
        isEnum ? FormatEnumText(i, entries) : FormatFlagsText(i, entries);
        chunk->PutDword(isEnum ? EnumerationKind : FlagSetKind);
        chunk->PutGuid(types[i]->guid);
        chunk->PutText(types[i]->name.CStr());
        chunk->PutText(entries.CStr());
    }
    if (chunk != nullptr) {
        chunk->PutDword(0);
        chunk->Finish();
    }
    return chunk;
}

QXResult QXParameterManager::LoadSavedData(QXChunk* chunk, QXSceneFile*)
{
    if (chunk == nullptr)
        return QXResults::Ok;
    chunk->BeginReading();
    if (!chunk->FindSection(UserTypesSection))
        return QXResults::Ok;
    for (;;) {
        const std::uint32_t kind = chunk->FetchDword();
        if (kind != EnumerationKind && kind != FlagSetKind)
            break;
        LoadUserType(*chunk, kind);
    }
    return chunk->LoadResult();
}

void QXParameterManager::LoadUserType(QXChunk& chunk, std::uint32_t kind)
{
    const QXGuid guid = chunk.FetchGuid();
    const JxString name = chunk.FetchTextValue();
    const JxString entries = chunk.FetchTextValue();
    const bool isEnum = kind == EnumerationKind;
    const std::uint32_t kindFlag =
        isEnum ? +QXParameterTypeFlags::Enumeration : +QXParameterTypeFlags::FlagSet;
    if (chunk.IsDamaged() || guid == QXGuid{})
        return;

    // A loaded type takes the place of others of its kind only.
    const auto isReplaced = [&](const QXParameterTypeRecord* type) {
        return replaceDuplicates == 1 && (type->flags & kindFlag) != 0;
    };
    const auto report = [&](const char* clash, bool replaced) {
        GetContext()->ConsolePrintf("Warning: Loading User Enum/Flag: %s 's %s already exists, %s",
                                    name.CStr(), clash, replaced ? "replaced" : "ignored");
    };

    if (QXParameterTypeRecord* known = GetTypeRecordByGuid(guid)) {
        if (!isReplaced(known)) {
            report("GUID", false);
            return;
        }
        if (known->name != name) {
            known->name = name;
            TypesChanged();
        }
        JxString current;
        isEnum ? FormatEnumText(known->index, current) : FormatFlagsText(known->index, current);
        if (current == entries)
            return;
        isEnum ? SetEnumText(guid, entries.CStr()) : SetFlagsText(guid, entries.CStr());
        report("GUID", true);
        return;
    }

    const QXParameterTypeRecord* namesake = GetTypeRecord(FindTypeByName(name.CStr()));
    if (namesake != nullptr && !isReplaced(namesake)) {
        report("name", false);
        return;
    }
    isEnum ? RegisterEnumType(guid, name.CStr(), entries.CStr())
           : RegisterFlagsType(guid, name.CStr(), entries.CStr());
    GetTypeRecordByGuid(guid)->flags |= QXParameterTypeFlags::LoadedFromFile;
    if (namesake == nullptr)
        return;
    const QXGuid replaced = namesake->guid;
    RetypeParameters(replaced, guid);
    UnregisterType(replaced);
    report("name", true);
}

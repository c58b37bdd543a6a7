/*
 * Writes scripts, priority, attributes and scene flags as sections of a chunk and reads them back,
 * both for files and for states kept in memory, where the file is null. For a file, PrepareSave
 * first adds the scripts and parameters to it, and SaveState then writes references to them. A
 * state in memory carries the parameters' own states as nested chunks instead. LoadState looks
 * sections up by number, but inside a section the reads must follow the order of the writes. Older
 * layouts have their own paths in LoadScripts and LoadOldAttributes.
 */
#include "Sources/objects/QXBeObject.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/QXBehavior.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/scenes/QXScene.h"

#include <cstring>
#include <vector>

namespace {
// Labels the run of attribute types; LoadAttributes refuses a run with another label.
constexpr QXGuid AttributeManagerGuid = {0x3D242466, 0};

// Sections of the chunk; the bits of the first three are also save flags.
constexpr std::uint32_t AttributesSection = 0x11;
constexpr std::uint32_t OldAttributesSection = 0x10;
constexpr std::uint32_t PrioritySection = 0x40;
constexpr std::uint32_t OldScriptsSection = 0x100;
constexpr std::uint32_t SceneFlagsSection = 0x400;
constexpr std::uint32_t ScriptsSection = 0x800;

constexpr std::uint32_t SavesAttributes = 0x10;
constexpr std::uint32_t SavesScripts = 0x800;
constexpr std::uint32_t AnyContent = 0xFF0;      // save flags without which a capture holds only the object
constexpr std::uint32_t ReplacesScripts = 0x200; // flag of a file being loaded

// Written ahead of the priority to say that a value comes next.
constexpr std::uint32_t PriorityFollows = 0x10000000;
constexpr int CurrentObjectVersion = 5;

bool SameName(const QXObject* a, const QXObject* b)
{
    // Two objects without a name count as equal, one with and one without as different. This also
    // keeps null away from strcmp.
    if (a->GetName() == nullptr || b->GetName() == nullptr)
        return a->GetName() == b->GetName();
    return std::strcmp(a->GetName(), b->GetName()) == 0;
}
} // namespace

void QXBeObject::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    QXObject::PrepareSave(file, flags);
    if ((flags & SavesScripts) != 0) {
        // Scripts are added with all flags set, whereas the parameters below get the caller's
        // flags.
        for (int i = 0; i < GetScriptCount(); ++i)
            file->AddObject((*scripts)[i], ~0u);
    }
    if ((flags & SavesAttributes) != 0) {
        const QXAttributeManager* manager = GetContext()->GetAttributeManager();
        for (int i = 0; i < GetAttributeCount(); ++i) {
            const int type = GetAttributeType(i);
            // The same test as in SaveAttributes, so the parameters added here are those it refers
            // to.
            if ((manager->GetAttributeFlags(type) & QXAttributeFlags::NotSaved) == 0)
                file->AddObject(GetAttributeParameter(type), flags);
        }
    }
}

std::unique_ptr<QXChunk> QXBeObject::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> base = QXObject::SaveState(file, flags);
    // Flags of 0x00F without a file end here with the base state; 0x010 goes on.
    if (file == nullptr && (flags & AnyContent) == 0)
        return base;

    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::BeObject, file);
    // A level saves its own scene without a file.
    if ((file != nullptr || ClassId() == QXClassIds::Scene) && scripts != nullptr) {
        chunk->BeginSection(ScriptsSection);
        chunk->BeginIdRun(scripts->Count());
        // Null slots are written too, as the run was opened for the full count.
        for (const QXBehavior* script : *scripts)
            chunk->PutRunObject(script);
    }
    // 0 goes without saying only where objects begin with it.
    const bool hasPriority =
        priority != 0 || QXIsSceneOrLevel(this) || QXObjectDerivesFrom(this, QXClassIds::Place);
    // An ordinary object with priority 0 writes no section, while a scene, level or place writes
    // its 0. States in memory leave the priority out.
    if (file != nullptr && hasPriority) {
        chunk->BeginSection(PrioritySection);
        chunk->PutDword(PriorityFollows);
        chunk->PutInt(priority);
    }
    SaveAttributes(*chunk, file, flags);

    if (file != nullptr)
        SaveSceneFlags(*chunk, *file, SceneFlagsSection);
    // The second argument is true only for an object of exactly this class; the state of a derived
    // one isn't complete yet.
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::BeObject);
}

void QXBeObject::SaveAttributes(QXChunk& chunk, QXSceneFile* file, std::uint32_t flags)
{
    // Collected once so that all the runs below have the same length and order. LoadAttributes
    // pairs them by index alone.
    JxArray<int> types;
    for (int i = 0; i < GetAttributeCount(); ++i) {
        const int type = GetAttributeType(i);
        if ((GetContext()->GetAttributeManager()->GetAttributeFlags(type) & QXAttributeFlags::NotSaved) == 0)
            types.PushBack(type);
    }
    // Writes no section at all, so LoadState doesn't touch the attributes.
    if (types.IsEmpty())
        return;
    chunk.BeginSection(AttributesSection);
    chunk.BeginIdRun(types.Count());
    for (const int type : types)
        chunk.PutRunObject(GetAttributeParameter(type));
    // Parameters in a file are saved as objects of their own; only a state in memory has to bring
    // their values along.
    if (file == nullptr) {
        chunk.BeginNestedChunkRun(types.Count());
        for (const int type : types)
            chunk.PutRunNestedChunk(QXSaveObjectState(GetAttributeParameter(type), flags).get());
    }
    chunk.BeginManagerIntRun(AttributeManagerGuid, types.Count());
    for (const int type : types)
        chunk.PutInt(type);
}

QXResult QXBeObject::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);
    // An object that replaces loaded ones takes just the scripts from the file. Its priority,
    // attributes and scene flags aren't read.
    if (file != nullptr && HasObjectFlags(QXObjectFlags::ReplacesLoaded) &&
        (file->GetSaveFlags() & ReplacesScripts) != 0) {
        ReplaceScripts(*chunk);
        return chunk->LoadResult();
    }
    // A state without a file brings scripts only to who has none.
    if (file != nullptr || (GetScriptCount() == 0 && chunk->FindSection(ScriptsSection)))
        LoadScripts(*chunk);
    if (chunk->FindSection(PrioritySection) && file != nullptr) {
        const std::uint32_t what = chunk->FetchDword();
        const bool old = chunk->ObjectVersion() < CurrentObjectVersion;
        // The older layout has three more words before the priority and always holds one.
        if (old)
            chunk->SkipWords(3);
        // With the bit set, the next word is the value, so 0x10000000 followed by -5 sets -5.
        // Without it no further word is read and the priority becomes 0.
        SetPriority(old || (what & PriorityFollows) != 0 ? chunk->FetchInt() : 0);
        // The count isn't saved, so a loaded object starts out waiting for nothing.
        waitCount = 0;
    }
    // The current section wins; the old one is read only when it is absent.
    if (chunk->FindSection(AttributesSection))
        LoadAttributes(*chunk, file);
    else if (chunk->FindSection(OldAttributesSection))
        LoadOldAttributes(*chunk, file);
    if (chunk->FindSection(SceneFlagsSection)) {
        const std::uint32_t flags = chunk->FetchDword();
        // The flags go to the object manager, not into this object, and 0 needs no entry there.
        if (flags != 0 && GetContext() != nullptr)
            GetContext()->GetObjectManager()->StoreSceneEntryFlags(this, flags);
    }
    return chunk->LoadResult();
}

/// The behaviours of a run of references, which act for this object from here on. What isn't there, stands in
/// a graph or belongs to another object is left out.
JxArray<QXBehavior*> QXBeObject::FetchScripts(QXChunk& chunk)
{
    JxArray<QXBehavior*> fetched;
    for (QXObject* object : chunk.FetchObjectArray(GetContext())) {
        QXBehavior* script = QXCastToBehavior(object);
        const QXBeObject* other = script != nullptr ? script->FindOwnerObject() : nullptr;
        // An owner blocks the script only if it still lists it. A behaviour whose owner has
        // dropped it is taken over.
        if (script == nullptr || script->GetParent() != nullptr ||
            (other != nullptr && other != this && other->HasScript(script)))
            continue;
        script->SetOwner(this);
        // A script referred to twice is listed once.
        fetched.AddIfAbsent(script);
    }
    return fetched;
}

void QXBeObject::LoadScripts(QXChunk& chunk)
{
    // The old list goes even if neither section is found, which leaves the object without scripts.
    scripts.reset();
    // Builds the list from the section just found, so FindSection has to come directly before it.
    // If an old chunk has both sections, the second call replaces the first list.
    const auto load = [&] { scripts = std::make_unique<JxArray<QXBehavior*>>(FetchScripts(chunk)); };
    if (chunk.ObjectVersion() < CurrentObjectVersion && chunk.FindSection(OldScriptsSection))
        load();
    if (chunk.FindSection(ScriptsSection))
        load();
}

// A file loaded over existing objects brings new versions of their scripts: those of the same name make room.
void QXBeObject::ReplaceScripts(QXChunk& chunk)
{
    // Without the section the present scripts stay as they are.
    if (!chunk.FindSection(ScriptsSection))
        return;
    const JxArray<QXBehavior*> loaded = FetchScripts(chunk);
    JxArray<QXObjectId> replaced;
    for (const QXBehavior* script : loaded) {
        // Backwards, because matches are removed on the way and several scripts may share the
        // name. With A and B present and a new B and C loaded, the old B goes and A, B and C
        // remain.
        for (int i = GetScriptCount() - 1; i >= 0; --i) {
            const QXBehavior* present = (*scripts)[i];
            if (present == nullptr || present == script || !SameName(present, script))
                continue;
            // Only the id is noted here. Destruction waits until the list is complete, so nothing
            // it sets off meets a half-changed list.
            replaced.PushBack(present->GetId());
            scripts->RemoveAt(i);
        }
    }
    for (QXBehavior* script : loaded)
        AddScript(script);
    GetContext()->DestroyObjects(replaced.begin(), replaced.Count());
}

void QXBeObject::LoadAttributes(QXChunk& chunk, QXSceneFile* file)
{
    constexpr std::uint32_t FixedValue = 0x04 | QXAttributeFlags::Permanent; // the type keeps its own value

    if (GetContext() == nullptr)
        return;
    // A file replaces the whole set. A state in memory adds to it: attributes that exist stay and
    // have their values loaded below.
    if (file != nullptr)
        RemoveAllAttributes();
    // Ids, nested states and types must be read in this order, as SaveAttributes wrote them.
    const JxArray<QXObjectId> parameters = chunk.FetchIdArray();
    std::vector<std::unique_ptr<QXChunk>> states;
    if (file == nullptr) {
        for (int count = chunk.FetchCount(); count > 0; --count)
            states.push_back(chunk.FetchNestedChunk());
    }
    QXGuid manager;
    const int count = chunk.OpenManagerIntRun(&manager);
    // Checked before any type is read, since ids and types belong together by position and unequal
    // lengths would pair them wrongly.
    if (count != parameters.Count() || manager != AttributeManagerGuid) {
        GetContext()->ConsolePrintf("Load:%s :Invalid Attribute Data", GetName() != nullptr ? GetName() : "");
        return;
    }

    const QXAttributeManager* attributeManager = GetContext()->GetAttributeManager();
    for (int i = 0; i < count; ++i) {
        const int type = chunk.FetchInt();
        // An id that a state has kept may be somebody else's by now: what is missing gets a parameter of its
        // own.
        QXObject* stored = file != nullptr ? GetContext()->GetObject(parameters[i]) : nullptr;
        // Does nothing if the attribute is already there, so its parameter is kept and receives
        // the state below.
        SetAttribute(type, QXObjectDerivesFrom(stored, QXClassIds::Parameter) ? stored->GetId() : 0);
        // Parameters from a file load their own states. In memory, a type with both bits of
        // FixedValue set is passed over.
        if (file != nullptr || (attributeManager->GetAttributeFlags(type) & FixedValue) == FixedValue)
            continue;
        auto* parameter = static_cast<QXParameter*>(GetAttributeParameter(type));
        // There may be fewer states than types; the attribute then keeps the value it has.
        if (parameter == nullptr || static_cast<std::size_t>(i) >= states.size())
            continue;
        QXLoadObjectState(parameter, states[static_cast<std::size_t>(i)].get());
        // The stored state can bring another parameter type along. The attribute type decides, so
        // the parameter is changed back to what it prescribes.
        if (parameter->GetTypeGuid() != attributeManager->GetAttributeParameterGuid(type))
            parameter->ChangeType(attributeManager->GetAttributeParameterType(type));
    }
}

void QXBeObject::LoadOldAttributes(QXChunk& chunk, QXSceneFile* file)
{
    // The layout without class ids is told by words that can't be a class id and a short name's length.
    constexpr std::uint32_t LastClassId = 53;
    constexpr std::uint32_t LongestName = 65;

    if (GetContext() == nullptr)
        return;
    const int count = chunk.FetchInt();
    if (count <= 0)
        return;
    // These two words are read only to tell the layouts apart. First 12 and second 5 pass for a
    // class id and a name length; a first word of 54 or more means there are no class ids.
    const std::uint32_t first = chunk.FetchDword();
    const std::uint32_t second = chunk.FetchDword();
    const bool hasClassIds = first <= LastClassId && second >= 1 && second <= LongestName;
    if (!hasClassIds)
        ++QXLoadWarningFlag;
    // Goes back to the start of the section after the look ahead, and the next read passes the
    // count again.
    chunk.FindSection(OldAttributesSection);
    chunk.FetchInt();
    if (file != nullptr)
        RemoveAllAttributes();

    QXAttributeManager* manager = GetContext()->GetAttributeManager();
    int loaded = 0;
    // The count comes from the chunk, so damage ends the loop even if the count promises more.
    for (; loaded < count && !chunk.IsDamaged(); ++loaded) {
        // Without class ids the attribute is registered for this class, which admits the derived
        // ones too.
        const QXClassId classId = hasClassIds ? chunk.FetchDword() : +QXClassIds::BeObject;
        // Tested before the type is registered, so a class number out of range never reaches the
        // manager.
        if (classId >= static_cast<QXClassId>(QXGetClassCount()))
            break;
        const JxString name = chunk.FetchTextValue();
        if (name.IsEmpty())
            break;
        const JxString category = chunk.FetchTextValue();
        const QXGuid parameterType = chunk.FetchGuid();
        const int type = manager->RegisterAttributeType(name.CStr(), parameterType, classId, 0);
        if (!category.IsEmpty())
            manager->SetAttributeCategory(type, category.CStr());
        // Gives a new attribute a parameter of its own; one that is already there stays unchanged.
        SetAttribute(type);

        // Has to be read even when it isn't used, or the next entry would start at the wrong word.
        QXObject* stored = chunk.FetchObject(GetContext());
        QXObject* own = GetAttributeParameter(type);
        if (QXObjectDerivesFrom(stored, QXClassIds::Parameter) && stored != own && HasAttribute(type)) {
            // Written straight into the table, because SetAttribute refuses an attribute that
            // exists. The table names the stored parameter before the other one is destroyed.
            attributes->Insert(type, stored->GetId());
            GetContext()->DestroyObject(own);
        }
        if (file == nullptr) {
            const std::unique_ptr<QXChunk> state = chunk.FetchNestedChunk();
            QXLoadObjectState(GetAttributeParameter(type), state.get());
        }
    }
    // A break leaves the number below the count. Attributes read up to that point are kept.
    if (loaded < count)
        GetContext()->ConsolePrintf("Load:%s :Invalid Attribute Data", GetName() != nullptr ? GetName() : "");
}

/*
 * Keeps one table of attribute types and one of categories, both addressed by index, and with a
 * type the objects that carry it. A deleted type leaves an empty slot for a later registration, so
 * the other type indexes hold; category indexes move down when a category goes, and the types are
 * corrected at once. An object joins or leaves a type's list first, and the callback runs only if
 * the list changed. Saving writes both tables by position with a marker for entries left out;
 * loading registers the entries by name and gives the file a map from saved to present type
 * indexes.
 */
#include "Sources/managers/QXAttributeManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXBeObject.h"
#include "Sources/plugins/QXPluginManager.h"
#include "behavior/scenes/QXScene.h"

#include <cstring>

namespace {
constexpr QXGuid AttributeManagerGuid = {0x3D242466, 0};
constexpr QXClassId DataOwner = 82;
constexpr std::uint32_t DataSection = 82;
constexpr int RecentLookups = 10;
constexpr std::uint32_t KeptCategory = 0x10; // category flag

// Without Permanent, a loaded type goes at the next PreClearAll. Saved flags 0x28 become 0x08 and
// then 0x1B. The added bits include 0x10, which is SavedWhenUnused on a type and KeptCategory on a
// category.
std::uint32_t LoadedFlags(std::uint32_t saved)
{
    return (saved & ~QXAttributeFlags::Permanent) | QXAttributeFlags::LoadedBits;
}

/// The objects that have an attribute, in the order in which they got it. To add or to remove one takes the
/// same time however many there are.
class AttributeObjects
{
public:
    bool IsEmpty() const { return places.IsEmpty(); }
    bool Contains(const QXBeObject* object) const { return places.Contains(object); }

    /// False when it is there already.
    bool Add(QXBeObject* object)
    {
        if (Contains(object))
            return false;
        places.Insert(object, slots.Count());
        slots.PushBack(object);
        return true;
    }

    /// False when it isn't there.
    bool Remove(const QXBeObject* object)
    {
        const int* const place = places.FindValue(object);
        if (place == nullptr)
            return false;
        // The slot is emptied, not erased, so that the places of the other objects stay right and
        // their order is kept. The map entry goes afterwards, because place points into it.
        slots[*place] = nullptr;
        places.Remove(object);
        // Gaps may fill up to half the slots: with 2 objects left, 4 slots stay as they are and 5
        // are closed up. The full pass is thus paid for by the many removals before it.
        if (slots.Count() > 2 * places.Count())
            CloseGaps();
        return true;
    }

    template <class Condition>
    JxArray<QXBeObject*> Select(Condition condition) const
    {
        // The result is a copy, so a caller can run code that adds or removes objects while it
        // walks the list.
        JxArray<QXBeObject*> selected;
        for (QXBeObject* object : slots) {
            if (object != nullptr && condition(*object))
                selected.PushBack(object);
        }
        return selected;
    }

private:
    void CloseGaps()
    {
        // Moves the objects together in their old order and renumbers them. From A, null, null, B,
        // null the slots become A, B, and the place of B changes from 3 to 1.
        slots = Select([](const QXBeObject&) { return true; });
        for (int i = 0; i < slots.Count(); ++i)
            places.Insert(slots[i], i);
    }

    JxArray<QXBeObject*> slots; ///< null where an object has left
    // Index of an object in slots. Both must change together, since Remove empties whatever slot
    // is named here.
    JxHashMap<const QXBeObject*, int> places;
};
} // namespace

struct QXAttributeManager::QXAttributeType
{
    JxString name;
    // Kept as a GUID; GetAttributeParameterType asks the parameter manager for the index at each
    // call.
    QXGuid parameterType{};
    AttributeObjects objects;
    // Index into categories, -1 for none. RemoveCategory renumbers it.
    int category = -1;
    QXClassId compatibleClass = 0;
    QXAttributeCallback callback = nullptr;
    void* userData = nullptr;
    JxString defaultValue; // empty for none
    std::uint32_t flags = 0;
    QXPluginRecord* plugin = nullptr;
};

struct QXAttributeManager::QXAttributeCategory
{
    JxString name;
    std::uint32_t flags = 0;
};

QXAttributeManager::QXAttributeManager(QXEngineContext* context)
    : QXBaseManager(context, AttributeManagerGuid, "Attribute Manager")
{
    context->RegisterManager(this);
}

// Defined here because the unique_ptr members need the complete type and category structs to
// delete them.
QXAttributeManager::~QXAttributeManager() = default;

std::uint32_t QXAttributeManager::EventMask() const
{
    return QXManagerEvent::PreClearAll | QXManagerEvent::EventBit15 | QXManagerEvent::ObjectsAddedToScene |
           QXManagerEvent::ObjectsRemovedFromScene;
}

// Null for -1, for an index past the end and for an empty slot, so callers need no check of their
// own before it. The types are separate heap objects: the pointer survives growth of the table,
// but not the PreClearAll that deletes the type.
QXAttributeManager::QXAttributeType* QXAttributeManager::FindType(int type) const
{
    return type >= 0 && type < types.Count() ? types[type].get() : nullptr;
}

// A name that is registered already gives its present index, and the other arguments are then
// ignored. A null name gives -1.
int QXAttributeManager::RegisterAttributeType(const char* name, const QXGuid& parameterType,
                                              QXClassId compatibleClass, std::uint32_t flags)
{
    if (name == nullptr)
        return -1;
    int slot = -1;
    // The search goes on past an empty slot, as the name may still follow. The last empty slot is
    // the one reused: in A, empty, B, empty a new type C gets index 3 and the next one index 1.
    for (int i = 0; i < types.Count(); ++i) {
        if (types[i] == nullptr)
            slot = i;
        else if (types[i]->name == name)
            return i;
    }
    if (slot < 0) {
        slot = types.Count();
        types.PushBack(nullptr);
    }

    auto type = std::make_unique<QXAttributeType>();
    type->name = name;
    type->parameterType = parameterType;
    type->compatibleClass = compatibleClass;
    type->flags = flags;
    // A type that asks for neither flag counts as saved when unused: 0 becomes 0x10 and 0x08
    // becomes 0x18, while 0x20 stays.
    if ((flags & (QXAttributeFlags::SavedWhenUnused | QXAttributeFlags::Permanent)) == 0)
        type->flags |= QXAttributeFlags::SavedWhenUnused;
    type->plugin = QXGetPluginManager()->GetCurrentPlugin();
    // With no current plugin, the type is credited to the plugin of the manager that the context
    // is calling. This manager is left out, since it registers types for others when it loads a
    // file. The plugin stays null if neither way finds one.
    const QXBaseManager* declaring = GetContext()->GetManagerBeingCalled();
    if (type->plugin == nullptr && declaring != nullptr && declaring != this)
        type->plugin = QXGetPluginManager()->FindPlugin(declaring->GetGuid(), QXManagers);
    types[slot] = std::move(type);
    return slot;
}

// Tries the types found lately before it searches the whole table, and puts the one it finds at
// the front.
int QXAttributeManager::GetAttributeTypeByName(const char* name)
{
    if (name == nullptr)
        return -1;
    // The name is compared for recent types too, so an index whose slot was emptied or given to
    // another type can't produce a wrong answer.
    const auto isNamed = [&](int type) { return FindType(type) != nullptr && types[type]->name == name; };
    const auto moveToFront = [this](int type) {
        // Erasing first keeps a type from standing in the list twice. A known type leaves room by
        // that; for a new one with 10 entries present, the last is dropped to make 9 before the
        // insertion.
        recentTypes.EraseValue(type);
        if (recentTypes.Count() == RecentLookups)
            recentTypes.Resize(RecentLookups - 1);
        recentTypes.Insert(0, type);
        return type;
    };
    // The list changes inside this loop, which is sound only because the function returns straight
    // afterwards.
    for (const int type : recentTypes) {
        if (isNamed(type))
            return moveToFront(type);
    }
    for (int type = 0; type < types.Count(); ++type) {
        if (isNamed(type))
            return moveToFront(type);
    }
    return -1;
}

bool QXAttributeManager::IsValidType(int type) const
{
    return FindType(type) != nullptr;
}

// Counts empty slots as well: it is the bound for a loop over indexes, not the number of existing
// types.
int QXAttributeManager::GetAttributeTypeCount() const
{
    return types.Count();
}

const char* QXAttributeManager::GetAttributeName(int type) const
{
    const QXAttributeType* found = FindType(type);
    return found != nullptr ? found->name.CStr() : nullptr;
}

QXGuid QXAttributeManager::GetAttributeParameterGuid(int type) const
{
    const QXAttributeType* found = FindType(type);
    return found != nullptr ? found->parameterType : QXGuid{};
}

int QXAttributeManager::GetAttributeParameterType(int type) const
{
    const QXAttributeType* found = FindType(type);
    return found != nullptr ? GetContext()->GetParameterManager()->GetTypeIndex(found->parameterType) : -1;
}

int QXAttributeManager::GetAttributeCompatibleClass(int type) const
{
    const QXAttributeType* found = FindType(type);
    return found != nullptr ? static_cast<int>(found->compatibleClass) : -1;
}

std::uint32_t QXAttributeManager::GetAttributeFlags(int type) const
{
    const QXAttributeType* found = FindType(type);
    return found != nullptr ? found->flags : 0;
}

// Clears before it sets, so a bit given in both ends up set: flags 0x30 with set 0x20 and clear
// 0x30 give 0x20. Returns the new flags, or 0 when there is no such type.
std::uint32_t QXAttributeManager::ChangeAttributeFlags(int type, std::uint32_t set, std::uint32_t clear)
{
    QXAttributeType* found = FindType(type);
    return found != nullptr ? found->flags = set | (found->flags & ~clear) : 0;
}

int QXAttributeManager::GetAttributeCategory(int type) const
{
    const QXAttributeType* found = FindType(type);
    return found != nullptr ? found->category : 0;
}

const char* QXAttributeManager::GetAttributeDefaultValue(int type) const
{
    const QXAttributeType* found = FindType(type);
    return found != nullptr && !found->defaultValue.IsEmpty() ? found->defaultValue.CStr() : nullptr;
}

QXPluginRecord* QXAttributeManager::GetAttributePlugin(int type) const
{
    const QXAttributeType* found = FindType(type);
    return found != nullptr ? found->plugin : nullptr;
}

JxArray<QXBeObject*> QXAttributeManager::GetObjectsWithAttribute(int type) const
{
    const QXAttributeType* found = FindType(type);
    if (found == nullptr)
        return {};
    // Interface objects are listed whatever the current scene is.
    return found->objects.Select([scene = GetContext()->GetCurrentScene()](const QXBeObject& object) {
        return object.HasObjectFlags(QXObjectFlags::InterfaceObject) || object.BelongsToScene(scene);
    });
}

JxArray<QXBeObject*> QXAttributeManager::GetAllWithAttribute(int type) const
{
    const QXAttributeType* found = FindType(type);
    if (found == nullptr)
        return {};
    return found->objects.Select([](const QXBeObject&) { return true; });
}

void QXAttributeManager::SetAttributeCallback(int type, QXAttributeCallback callback, void* userData)
{
    if (QXAttributeType* found = FindType(type)) {
        found->callback = callback;
        found->userData = userData;
    }
}

// Refers to the indexes as they were at the last SaveData; a clear-all doesn't reset the answer.
bool QXAttributeManager::WasSaved(int type) const
{
    return savedTypes.TestBit(static_cast<std::uint32_t>(type));
}

// A known name keeps its index and its flags; the flags given here count for a new category only.
// Names are therefore unique, which RemoveCategory relies on.
int QXAttributeManager::AddCategory(const char* name, std::uint32_t flags)
{
    if (name == nullptr)
        return -1;
    const int known = GetCategoryIndex(name);
    if (known >= 0)
        return known;
    auto category = std::make_unique<QXAttributeCategory>();
    category->name = name;
    category->flags = flags;
    categories.PushBack(std::move(category));
    return categories.Count() - 1;
}

int QXAttributeManager::GetCategoryIndex(const char* name) const
{
    for (int i = 0; name != nullptr && i < categories.Count(); ++i) {
        if (categories[i]->name == name)
            return i;
    }
    return -1;
}

// Creates the category if need be, without flags, so the next cleanup takes it once no type uses
// it. A null name leaves the type with no category, since AddCategory then returns -1.
void QXAttributeManager::SetAttributeCategory(int type, const char* category)
{
    if (QXAttributeType* found = FindType(type))
        found->category = AddCategory(category, 0);
}

int QXAttributeManager::RemoveCategory(const char* name)
{
    const int removed = GetCategoryIndex(name);
    if (removed < 0)
        return removed;
    // Types must follow the shift that the removal causes. When category 1 goes, types in 1 get
    // -1, those in 2 and 3 get 1 and 2, and those in 0 stay.
    for (const std::unique_ptr<QXAttributeType>& type : types) {
        if (type == nullptr)
            continue;
        if (type->category == removed)
            type->category = -1;
        else if (type->category > removed)
            --type->category;
    }
    // The name may be the text of this very category, as when RemoveUnusedCategories calls, so it
    // must not be read from here on.
    categories.RemoveAt(removed);
    return QXResults::Ok;
}

void QXAttributeManager::RemoveUnusedCategories(std::uint32_t keptFlags)
{
    // Runs backwards because a removal moves later categories down: those still to be looked at
    // keep their index.
    for (int i = categories.Count() - 1; i >= 0; --i) {
        bool used = (categories[i]->flags & keptFlags) != 0;
        for (const std::unique_ptr<QXAttributeType>& type : types)
            used = used || (type != nullptr && type->category == i);
        if (!used)
            RemoveCategory(categories[i]->name.CStr());
    }
}

// Spares unused categories that have flag 0x10, which includes those newly created from a file;
// PreClearAll spares none for their flags.
QXResult QXAttributeManager::OnEventBit15()
{
    RemoveUnusedCategories(KeptCategory);
    return QXResults::Ok;
}

// An exception from a callback ends here with a console message, so the caller's change to the
// list stands and PreClearAll goes on to the next object.
void QXAttributeManager::RunCallback(int type, bool set, QXBeObject* object)
{
    const QXAttributeType* found = FindType(type);
    if (found == nullptr || found->callback == nullptr)
        return;
    const QXObjectHold hold(GetContext());
    try {
        found->callback(type, set ? 1 : 0, object, found->userData);
    } catch (...) {
        const char* name = object->GetName() != nullptr ? object->GetName() : "Unnamed";
        GetContext()->ConsolePrintf(
            set ? "Error Add Attribute Cbk on %s" : "Error Remove Attribute Cbk on %s", name);
    }
}

// Setting an attribute that the object has already does nothing, callback included. When the
// callback runs, IsObjectListed already answers true.
void QXAttributeManager::AddObjectToAttribute(int type, QXBeObject* object)
{
    QXAttributeType* found = FindType(type);
    if (found != nullptr && object != nullptr && found->objects.Add(object))
        RunCallback(type, true, object);
}

// The object has left the list by the time the callback runs. Null needs no check, as it is never
// added and so never found.
void QXAttributeManager::RemoveObjectFromAttribute(int type, QXBeObject* object)
{
    QXAttributeType* found = FindType(type);
    if (found != nullptr && found->objects.Remove(object))
        RunCallback(type, false, object);
}

bool QXAttributeManager::IsObjectListed(int type, const QXBeObject* object) const
{
    const QXAttributeType* found = FindType(type);
    return found != nullptr && found->objects.Contains(object);
}

void QXAttributeManager::ForgetObjects()
{
    for (const std::unique_ptr<QXAttributeType>& type : types) {
        if (type != nullptr)
            type->objects = {};
    }
}

QXResult QXAttributeManager::PreClearAll()
{
    recentTypes.Clear();
    // Callbacks may ask for the lists, set other attributes and register types.
    for (int i = 0; i < types.Count(); ++i) {
        // Walks a copy of the list, and the lists are emptied only after all callbacks. An object
        // is therefore still listed during this callback, unlike in RemoveObjectFromAttribute.
        for (QXBeObject* object : GetAllWithAttribute(i))
            RunCallback(i, false, object);
    }
    ForgetObjects();
    // The slots stay so that permanent types keep their index. If types 0 and 2 are permanent and
    // 1 isn't, 1 becomes the free slot for the next registration.
    for (std::unique_ptr<QXAttributeType>& type : types) {
        if (type != nullptr && (type->flags & QXAttributeFlags::Permanent) == 0)
            type.reset();
    }
    // Has to follow the deletion of types, since a category counts as used while a type still
    // refers to it.
    RemoveUnusedCategories(0);
    return QXResults::Ok;
}

// Chooses the types first and marks their categories on the way, because the categories are
// written ahead of the types.
std::unique_ptr<QXChunk> QXAttributeManager::SaveData(QXSceneFile* file)
{
    savedTypes.ClearAll();
    JxBitSet savedCategories;
    // Attributes that no object has now may stand in an initial state.
    const JxBitSet named =
        file != nullptr ? file->FindManagerInts(AttributeManagerGuid, types.Count()) : JxBitSet();
    for (int i = 0; i < types.Count(); ++i) {
        const QXAttributeType* type = types[i].get();
        if (type == nullptr || (type->flags & QXAttributeFlags::NotSaved) != 0)
            continue;
        // One reason is enough: the type is always saved, has objects, is named in the file's
        // data, or may be saved unused. NotSaved outweighs them all, so flags 0x88 never get this
        // far.
        const bool wanted = (type->flags & QXAttributeFlags::AlwaysSaved) != 0 || !type->objects.IsEmpty() ||
                            named.TestBit(static_cast<std::uint32_t>(i)) ||
                            (!saveOnlyUsed && (type->flags & QXAttributeFlags::SavedWhenUnused) != 0);
        if (!wanted)
            continue;
        savedTypes.SetBit(static_cast<std::uint32_t>(i));
        if (type->category >= 0)
            savedCategories.SetBit(static_cast<std::uint32_t>(type->category));
    }

    std::unique_ptr<QXChunk> chunk = QXNewChunk(DataOwner, file);
    chunk->BeginWriting();
    chunk->BeginSection(DataSection);
    // Both counts include entries that aren't written, which take up just a 0. The position in the
    // chunk is thus the index: types A, empty, C give 3, then 1 with A's data, 0, and 1 with C's
    // data.
    chunk->PutInt(categories.Count());
    chunk->PutInt(types.Count());
    for (int i = 0; i < categories.Count(); ++i) {
        const QXAttributeCategory& category = *categories[i];
        const bool saved = savedCategories.TestBit(static_cast<std::uint32_t>(i)) &&
                           (category.flags & QXAttributeFlags::NotSaved) == 0;
        chunk->PutInt(saved ? 1 : 0);
        if (!saved)
            continue;
        chunk->PutText(category.name.CStr());
        chunk->PutDword(category.flags);
    }
    for (int i = 0; i < types.Count(); ++i) {
        chunk->PutInt(WasSaved(i) ? 1 : 0);
        if (!WasSaved(i))
            continue;
        const QXAttributeType& type = *types[i];
        chunk->PutText(type.name.CStr());
        chunk->PutGuid(type.parameterType);
        // May name a category that was left out for its NotSaved flag; the loader then finds -1 at
        // that position.
        chunk->PutInt(type.category);
        chunk->PutDword(type.compatibleClass);
        chunk->PutDword(type.flags);
    }
    chunk->Finish();
    return chunk;
}

// Reads in exactly the order in which SaveData writes. Without the section there is nothing to
// register and the call still succeeds.
QXResult QXAttributeManager::LoadSavedData(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    chunk->BeginReading();
    if (!chunk->FindSection(DataSection))
        return QXResults::Ok;

    const int categoryCount = chunk->FetchCount();
    const int typeCount = chunk->FetchCount();
    JxArray<int> newCategories;
    for (int i = 0; i < categoryCount; ++i) {
        // Entered before the marker is read, so that an entry left out still takes its position
        // and maps to -1.
        newCategories.PushBack(-1);
        if (chunk->FetchInt() == 0)
            continue;
        const JxString name = chunk->FetchTextValue();
        newCategories[i] = AddCategory(name.CStr(), LoadedFlags(chunk->FetchDword()));
    }

    JxArray<std::int32_t> newTypes;
    for (int i = 0; i < typeCount; ++i) {
        newTypes.PushBack(-1);
        if (chunk->FetchInt() == 0)
            continue;
        const JxString name = chunk->FetchTextValue();
        const QXGuid parameterType = chunk->FetchGuid();
        const int category = chunk->FetchInt();
        const QXClassId compatibleClass = chunk->FetchDword();
        const std::uint32_t flags = LoadedFlags(chunk->FetchDword());
        // If the name is registered already, the present type keeps its GUID, class and flags, and
        // the saved ones are dropped.
        newTypes[i] = RegisterAttributeType(name.CStr(), parameterType, compatibleClass, flags);
        QXAttributeType* type = FindType(newTypes[i]);
        // LoadedFlags strips Permanent, so a type that has it here was registered before the load,
        // and its category is left alone. The saved category is an index of the file and must be
        // range-checked and mapped first.
        if (type != nullptr && (type->flags & QXAttributeFlags::Permanent) == 0)
            type->category = category >= 0 && category < newCategories.Count() ? newCategories[category] : -1;
    }
    // Needs the finished map. If A lands at 0 and C at 5, the saved indexes 0, 1, 2 map to 0, -1,
    // 5.
    if (file != nullptr)
        file->TranslateManagerInts(AttributeManagerGuid, newTypes.begin(), newTypes.Count());
    return chunk->LoadResult();
}

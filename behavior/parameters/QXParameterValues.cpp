/*
 * Creates, destroys, checks, copies, saves and loads the values of the engine's parameter types.
 * Values that own something hold a raw pointer in the parameter's bytes: create allocates the
 * object, copy assigns contents between two existing objects, and destroy frees it and clears the
 * bytes. A structure holds ids of member parameters instead, which are created and destroyed along
 * with it. Saving puts a new chunk into the slot, and loading reads the same section back; a
 * missing chunk or section leaves the current value as it was.
 */
#include "behavior/parameters/QXParameterValues.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXObjectArrays.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/parameters/QXCurve2D.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/parameters/QXStructParameterView.h"
#include "mathlib/math/JxMat4.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace {
constexpr std::uint32_t WholeState = 0xFFFFFFFF;

constexpr QXClassId CollectionOwner = 0x50;
constexpr std::uint32_t CollectionSection = 0x50;

constexpr QXClassId CurveOwner = 14;
constexpr std::uint32_t CurveSection = 14;

// One of these three sections is written for each set of options, and the section's id alone tells
// the loader which case it has. The first two carry no data.
constexpr std::uint32_t NoOptionsSection = 0x12248766;
constexpr std::uint32_t AllOptionsSection = 0x12248767;
constexpr std::uint32_t OptionsSection = 0x12248768;

constexpr std::uint32_t MembersSection = 0x12348765;

constexpr int RegisteredParameterDefault = 23;

// Values of pointer types

template <class T>
T* GetOwned(QXParameter* parameter)
{
    // The pointer is copied out bytewise because the parameter hands out untyped storage. It stays
    // null when there is no value to read.
    T* owned = nullptr;
    if (const void* value = parameter->ReadValueAddress(false))
        std::memcpy(&owned, value, sizeof(owned));
    return owned;
}

// Takes ownership of the object in every case: it is deleted here when the parameter has no
// storage for it, so callers have nothing to clean up. A null object, as from a failed nothrow
// new, is reported the same way. A pointer already in the value is overwritten, not freed.
template <class T>
QXResult SetOwned(QXParameter* parameter, T* owned)
{
    void* value = parameter->WriteValueAddress();
    if (owned == nullptr || value == nullptr) {
        delete owned;
        return QXResults::OutOfMemory;
    }
    std::memcpy(value, &owned, sizeof(owned));
    return QXResults::Ok;
}

// Takes the object out first, then clears the pointer, and frees the object on return. With the
// pointer cleared, a second call finds null and does nothing.
template <class T>
QXResult DestroyOwned(QXParameter* parameter)
{
    const std::unique_ptr<T> owned(GetOwned<T>(parameter));
    if (void* value = parameter->WriteValueAddress())
        std::memset(value, 0, sizeof(T*));
    return QXResults::Ok;
}

// Assigns contents, not pointers, so both parameters keep objects of their own and each can
// destroy its own. If either side has none, the destination stays as it is and the answer is still
// Ok.
template <class T>
QXResult CopyOwned(QXParameter* destination, QXParameter* source)
{
    T* to = GetOwned<T>(destination);
    const T* from = GetOwned<T>(source);
    if (to != nullptr && from != nullptr)
        *to = *from;
    return QXResults::Ok;
}

// The section is left open: the caller writes its data and must then call Finish.
std::unique_ptr<QXChunk> BeginChunk(QXClassId owner, std::uint32_t section)
{
    std::unique_ptr<QXChunk> chunk = QXNewChunk(owner);
    chunk->BeginWriting();
    chunk->BeginSection(section);
    return chunk;
}

/// Opens the chunk to be loaded; false when it lacks the section.
bool OpenSection(QXChunk* chunk, std::uint32_t section)
{
    if (chunk == nullptr)
        return false;
    // Reading has to begin before a section can be looked for. On success the chunk stands at the
    // section's data, ready for the caller to fetch.
    chunk->BeginReading();
    return chunk->FindSection(section);
}
} // namespace

QXResult QXCopyBytes(QXParameter* destination, QXParameter* source)
{
    const void* from = source->ReadValueAddress(false);
    void* to = destination->WriteValueAddress();
    // The smaller size limits the copy. From 12 bytes into 16, the first 12 are replaced and the
    // last 4 keep their old contents; from 16 into 12, the last 4 are dropped.
    const int size = std::min(destination->GetDataSize(), source->GetDataSize());
    if (from == nullptr || to == nullptr)
        return QXResults::NotInitialized;
    // Unlike memcpy, this allows both addresses to overlap, as when a parameter is copied onto
    // itself.
    std::memmove(to, from, static_cast<std::size_t>(size));
    return QXResults::Ok;
}

// Goes through StoreValue, which is told the source's size, and so suits values of varying length
// where QXCopyBytes would cut them to the destination's.
QXResult QXCopySized(QXParameter* destination, QXParameter* source)
{
    const void* value = source->ReadValueAddress(false);
    return destination->StoreValue(value, source->GetDataSize());
}

// Lets the source's type write and the destination's type read, so the two types need to agree on
// the section they use. A save callback may leave the chunk null, so a load callback has to accept
// that. Ok means that both callbacks exist, not that something was loaded.
QXResult QXCopyThroughChunk(QXParameter* destination, QXParameter* source)
{
    const auto save = source->GetType()->saveLoad;
    const auto load = destination->GetType()->saveLoad;
    if (save == nullptr || load == nullptr)
        return QXResults::InvalidParameterType;
    std::unique_ptr<QXChunk> chunk;
    save(source, chunk, false);
    load(destination, chunk, true);
    return QXResults::Ok;
}

QXResult QXCreateIdentityMatrix(QXParameter* parameter)
{
    const JxMat4 identity;
    return parameter->StoreValue(&identity, sizeof(identity));
}

QXResult QXCreateRegisteredParameter(QXParameter* parameter)
{
    parameter->GetContext()->GetParameterManager()->RefreshRegisteredParameterEnum();
    const std::int32_t index = RegisteredParameterDefault;
    return parameter->StoreValue(&index, sizeof(index));
}

// The value holds an id, which is looked up again here. When no object answers to it, the id
// becomes 0, so that it can't be taken for some other object later.
QXResult QXCheckObject(QXParameter* parameter)
{
    // Parameters that can't be written follow the deletion too.
    void* value = parameter->ReadValueAddress(false);
    if (value != nullptr && parameter->ReadObjectValue(false) == nullptr)
        std::memset(value, 0, sizeof(QXObjectId));
    return QXResults::Ok;
}

// Collections

QXObjectIdArray* QXGetCollection(QXParameter* parameter)
{
    // Without the type check, GetOwned would take the bytes of an unrelated value for a pointer.
    const bool isCollection =
        parameter != nullptr && parameter->GetTypeGuid() == QXParameterTypes::Collection;
    return isCollection ? GetOwned<QXObjectIdArray>(parameter) : nullptr;
}

QXResult QXCreateCollection(QXParameter* parameter)
{
    return SetOwned(parameter, new (std::nothrow) QXObjectIdArray);
}

QXResult QXDestroyCollection(QXParameter* parameter)
{
    return DestroyOwned<QXObjectIdArray>(parameter);
}

QXResult QXCopyCollection(QXParameter* destination, QXParameter* source)
{
    return CopyOwned<QXObjectIdArray>(destination, source);
}

QXResult QXCheckCollection(QXParameter* parameter)
{
    if (QXObjectIdArray* ids = QXGetCollection(parameter)) {
        for (QXObjectId& id : *ids) {
            // Lost ids are set to 0 in place rather than removed, so the others keep their
            // positions: 5, 9, 12 becomes 5, 0, 12 when object 9 is gone.
            if (parameter->GetContext()->GetObject(id) == nullptr)
                id = 0;
        }
    }
    return QXResults::Ok;
}

void QXSaveLoadCollection(QXParameter* parameter, std::unique_ptr<QXChunk>& slot, bool load)
{
    QXObjectIdArray* ids = QXGetCollection(parameter);
    if (ids == nullptr)
        return;
    if (load) {
        if (OpenSection(slot.get(), CollectionSection))
            ids->LoadIds(*slot);
        return;
    }
    slot = QXNewChunk(CollectionOwner);
    // BeginChunk isn't used here because this setting goes onto the new chunk before writing
    // begins.
    slot->SetKeepUnsavedReferences(true);
    slot->BeginWriting();
    slot->BeginSection(CollectionSection);
    ids->Save(*slot, parameter->GetContext());
    slot->Finish();
}

// State chunks

QXResult QXCreateStateChunk(QXParameter* parameter)
{
    // The new chunk's ownership passes to SetOwned, which stores it as a raw pointer.
    return SetOwned(parameter, QXNewChunk(0).release());
}

QXResult QXDestroyStateChunk(QXParameter* parameter)
{
    return DestroyOwned<QXChunk>(parameter);
}

QXResult QXCopyStateChunk(QXParameter* destination, QXParameter* source)
{
    QXChunk* to = GetOwned<QXChunk>(destination);
    const QXChunk* from = GetOwned<QXChunk>(source);
    if (to != nullptr && from != nullptr)
        to->CopyFrom(*from);
    return QXResults::Ok;
}

// The value is a chunk already, so it needs no section around it. The slot receives a copy, and
// loading copies out of the slot, so the parameter and the caller each keep a chunk of their own.
void QXSaveLoadStateChunk(QXParameter* parameter, std::unique_ptr<QXChunk>& slot, bool load)
{
    QXChunk* chunk = GetOwned<QXChunk>(parameter);
    if (chunk == nullptr)
        return;
    if (!load)
        slot = QXCopyChunk(*chunk);
    else if (slot != nullptr)
        chunk->CopyFrom(*slot);
}

// Dependency options

static QXDependencyMode DependencyModeOf(const QXParameter* parameter)
{
    const QXGuid type = parameter->GetTypeGuid();
    if (type == QXParameterTypes::DeleteDependencies)
        return QXDependencyMode::Delete;
    if (type == QXParameterTypes::ReplaceDependencies)
        return QXDependencyMode::Replace;
    // Types other than the three named ones count as Copy.
    return type == QXParameterTypes::SaveDependencies ? QXDependencyMode::Save : QXDependencyMode::Copy;
}

QXResult QXCreateDependencies(QXParameter* parameter)
{
    // Each parameter starts with its own copy of the defaults for its mode, so changing its
    // options leaves the defaults alone.
    return SetOwned(parameter, new (std::nothrow)
                                   QXDependencyOptions(QXCopyDependencyOptions(DependencyModeOf(parameter))));
}

QXResult QXDestroyDependencies(QXParameter* parameter)
{
    return DestroyOwned<QXDependencyOptions>(parameter);
}

QXResult QXCopyDependencies(QXParameter* destination, QXParameter* source)
{
    return CopyOwned<QXDependencyOptions>(destination, source);
}

/// Only options that differ from the defaults are saved.
static std::unique_ptr<QXChunk> SaveDependencies(const QXDependencyOptions& options, QXDependencyMode mode)
{
    std::unique_ptr<QXChunk> chunk;
    if (options.modeWord == QXDependencyOptions::NoOptions) {
        chunk = BeginChunk(0, NoOptionsSection);
    } else if (options.modeWord == QXDependencyOptions::AllOptions) {
        chunk = BeginChunk(0, AllOptionsSection);
    } else {
        chunk = BeginChunk(0, OptionsSection);
        const JxArray<std::uint32_t>& defaults = QXGetDependencyOptions(mode)->masks;
        // Writes pairs of index and mask, leaving out index 0 and indices beyond the shorter
        // array. With masks 0, 1, 3, 7 against defaults 0, 1, 1, 7, the single pair (2, 3) is
        // written, 8 bytes in all.
        for (int id = 1; id < std::min(options.masks.Count(), defaults.Count()); ++id) {
            if (options.masks[id] == defaults[id])
                continue;
            chunk->PutInt(id);
            chunk->PutDword(options.masks[id]);
        }
    }
    chunk->Finish();
    return chunk;
}

// Counterpart of SaveDependencies. The mode has to be the one used for saving, because the pairs
// are differences from that mode's defaults. The two sections without data change modeWord alone
// and leave the masks as they are.
static void LoadDependencies(QXDependencyOptions& options, QXChunk& chunk, QXDependencyMode mode)
{
    // Two 32-bit words: the index, then its mask.
    constexpr int PairSize = 8;

    chunk.BeginReading();
    if (chunk.FindSection(NoOptionsSection)) {
        options.modeWord = QXDependencyOptions::NoOptions;
    } else if (chunk.FindSection(AllOptionsSection)) {
        options.modeWord = QXDependencyOptions::AllOptions;
    } else if (const int size = chunk.FindSectionWithSize(OptionsSection); size >= 0) {
        // Masks missing from the file were equal to the defaults when saved, so the defaults are
        // laid down first and the pairs applied on top.
        options = QXCopyDependencyOptions(mode);
        // Has to follow the assignment above, which replaces modeWord together with the masks.
        options.modeWord = QXDependencyOptions::UseMasks;
        // Stops when less than a whole pair is left: 20 bytes give two pairs, and the last 4 bytes
        // are ignored.
        for (int left = size; left >= PairSize; left -= PairSize) {
            const int id = chunk.FetchInt();
            const std::uint32_t mask = chunk.FetchDword();
            // The index comes from the file and may not exist here. The mask has been fetched by
            // then, so skipping the pair keeps the reading in step with the next one.
            if (id >= 0 && id < options.masks.Count())
                options.masks[id] = mask;
        }
    }
}

void QXSaveLoadDependencies(QXParameter* parameter, std::unique_ptr<QXChunk>& slot, bool load)
{
    auto* options = GetOwned<QXDependencyOptions>(parameter);
    if (options == nullptr)
        return;
    if (!load)
        slot = SaveDependencies(*options, DependencyModeOf(parameter));
    else if (slot != nullptr)
        LoadDependencies(*options, *slot, DependencyModeOf(parameter));
}

// Curves

QXCurve2D* QXGetCurve2D(QXParameter* parameter)
{
    // The same guard as in QXGetCollection: the bytes are a curve pointer for this type alone.
    const bool isCurve = parameter != nullptr && parameter->GetTypeGuid() == QXParameterTypes::Curve2D;
    return isCurve ? GetOwned<QXCurve2D>(parameter) : nullptr;
}

QXResult QXCreateCurve2D(QXParameter* parameter)
{
    return SetOwned(parameter, new (std::nothrow) QXCurve2D);
}

QXResult QXDestroyCurve2D(QXParameter* parameter)
{
    return DestroyOwned<QXCurve2D>(parameter);
}

QXResult QXCopyCurve2D(QXParameter* destination, QXParameter* source)
{
    return CopyOwned<QXCurve2D>(destination, source);
}

void QXSaveLoadCurve2D(QXParameter* parameter, std::unique_ptr<QXChunk>& slot, bool load)
{
    QXCurve2D* curve = GetOwned<QXCurve2D>(parameter);
    if (curve == nullptr)
        return;
    if (load) {
        if (OpenSection(slot.get(), CurveSection))
            curve->Load(slot->FetchNestedChunk().get());
        return;
    }
    slot = BeginChunk(CurveOwner, CurveSection);
    // The curve writes a chunk of its own, which is nested in the section; loading unwraps it
    // again before the curve reads it.
    slot->PutNestedChunk(curve->Save().get());
    slot->Finish();
}

// Structures

static const QXStructDescription* StructOf(const QXParameter* parameter)
{
    return parameter->GetContext()->GetParameterManager()->GetStructDescription(parameter->GetTypeIndex());
}

// The value is an array of object ids, one for each declared member and in the order of the
// description. The other structure callbacks reach the members by that position.
QXResult QXCreateStruct(QXParameter* parameter)
{
    const QXStructDescription* members = StructOf(parameter);
    auto* value = static_cast<std::uint8_t*>(parameter->WriteValueAddress());
    // Both are checked before the first member is made, so a failure leaves no member parameters
    // behind.
    if (members == nullptr || value == nullptr)
        return QXResults::InvalidParameter;
    for (int i = 0; i < members->names.Count(); ++i) {
        // Members are dynamic when the structure's own parameter is.
        QXObject* const member = parameter->GetContext()->CreateParameterOutByGuid(
            members->names[i].CStr(), members->types[i], parameter->IsDynamic());
        if (member != nullptr)
            member->AddObjectFlags(QXObjectFlags::NeverSaved); // but within the value
        // A member that couldn't be created still takes up its place, with id 0, so that the
        // members after it stay at their positions.
        const QXObjectId id = member != nullptr ? member->GetId() : 0;
        std::memcpy(value + sizeof(id) * i, &id, sizeof(id));
    }
    return QXResults::Ok;
}

QXResult QXDestroyStruct(QXParameter* parameter)
{
    // While the whole context is being cleared, the members are left alone and not destroyed one
    // by one from here.
    if (parameter->GetContext()->IsClearingAll())
        return QXResults::Ok;
    const QXStructParameterView view(parameter, false);
    // The ids are gathered first because clearing the value below erases what the view reads them
    // from.
    JxArray<QXObjectId> ids;
    for (int i = 0; i < view.GetMemberCount(); ++i) {
        if (const QXParameter* member = view.GetMember(i))
            ids.PushBack(member->GetId());
    }
    // Cleared before the members go, so that nothing finds the id of a half-destroyed member
    // through the structure.
    if (void* value = parameter->WriteValueAddress())
        std::memset(value, 0, static_cast<std::size_t>(parameter->GetDataSize()));
    // Works with ids instead of pointers, since destroying one member may have effects on others;
    // an id is looked up afresh for each call.
    for (const QXObjectId id : ids)
        parameter->GetContext()->DestroyObjectById(id, QXDeletionFlags::Silent);
    return QXResults::Ok;
}

// Members are matched by position, and values pass between them. The destination keeps its own
// member parameters, so their ids stay the same.
QXResult QXCopyStruct(QXParameter* destination, QXParameter* source)
{
    const QXStructParameterView to(destination, false);
    const QXStructParameterView from(source, false);
    for (int i = 0; i < to.GetMemberCount(); ++i) {
        if (QXParameter* member = to.GetMember(i))
            member->TakeValueFrom(from.GetMember(i));
    }
    return QXResults::Ok;
}

void QXSaveLoadStruct(QXParameter* parameter, std::unique_ptr<QXChunk>& slot, bool load)
{
    const QXStructDescription* members = StructOf(parameter);
    if (members == nullptr)
        return;
    const QXStructParameterView view(parameter, false);
    const int count = view.GetMemberCount();
    if (!load) {
        slot = BeginChunk(0, MembersSection);
        // The count comes first, so that loading can tell whether the structure still has the same
        // number of members.
        slot->PutInt(count);
        for (int i = 0; i < count; ++i)
            slot->PutNestedChunk(QXSaveObjectState(view.GetMember(i), WholeState).get());
        slot->Finish();
        return;
    }
    // The count can be fetched only once the section is found, which the order of the two tests
    // ensures. If 3 members were saved and the structure now has 4, nothing is loaded and the
    // members keep their values.
    if (!OpenSection(slot.get(), MembersSection) || slot->FetchInt() != count)
        return;
    for (int i = 0; i < count; ++i) {
        // Fetched for each member before the type is looked at: a state that is then skipped has
        // still been read past, so the next member gets its own.
        const std::unique_ptr<QXChunk> state = slot->FetchNestedChunk();
        // Users of the structure rely on the types that it declares. A state of another type could also hold
        // a structure within a structure without end.
        if (state != nullptr && QXParameter::TypeOfState(*state) == members->types[i])
            QXLoadObjectState(view.GetMember(i), state.get());
    }
}

// Pointers

QXResult QXKeepPointer(QXParameter*, QXParameter*)
{
    // Success without copying: the destination keeps the address that it has.
    return QXResults::Ok;
}

// Does nothing but exists, so QXCopyThroughChunk finds a callback and answers Ok instead of
// refusing the type. On saving, the slot keeps what it had.
void QXSaveLoadPointer(QXParameter*, std::unique_ptr<QXChunk>&, bool)
{}

/*
 * Saves and loads the type and value of a parameter in one section of its chunk. SaveState writes
 * the type's GUID, and SaveValue adds a word that tells the form of the value, then the value
 * itself. LoadState goes the same way back: it sets the type first, because LoadValue, LoadBlock
 * and TakeLoadedBytes choose by it how to read, and the value ends in StoreValue or the type's
 * saveLoad. The saved GUID is passed along beside the current type, since values of some older
 * types are encoded differently.
 */
#include "behavior/parameters/QXParameter.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXMessageManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/parameters/QXParameterTypes.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {
constexpr std::uint32_t TypeSection = 0x40;
// A section no longer than this holds a type and no value.
constexpr int GuidSize = 8;

// What follows the type; any other word is the first half of a manager's GUID.
constexpr std::uint32_t NestedValue = 0;
constexpr std::uint32_t BlockValue = 1;
constexpr std::uint32_t ObjectValue = 2;
constexpr std::uint32_t NoValue = 3;

// Types of older files. These three named their value by text or as an integer.
constexpr QXGuid OldMessage{0x213661CC, 0x7D1A2D54};
constexpr QXGuid OldAttribute{0x13B97E4C, 0x982E8B4F};
constexpr QXGuid OldTime{0x4A4D4867, 0x3C28773F};
// Only the type is replaced; the value is read like a current one.
constexpr QXGuid OldObject{0x71653557, 0x2D1B2E97};

/// Types of objects that other objects wait for, and that a parameter's file has to bring along.
bool IsSynchroType(const QXGuid& guid)
{
    return guid == QXGetClassParameterGuid(QXClassIds::StateObject) ||
           guid == QXGetClassParameterGuid(QXClassIds::SynchroObject) ||
           guid == QXGetClassParameterGuid(QXClassIds::CriticalSectionObject);
}
} // namespace

QXGuid QXCurrentParameterType(const QXGuid& saved)
{
    if (saved == OldMessage)
        return QXParameterTypes::Message;
    if (saved == OldAttribute)
        return QXParameterTypes::Attribute;
    if (saved == OldTime)
        return QXParameterTypes::Time;
    // A GUID without a successor comes back as it is, so current ones can be passed too.
    return saved == OldObject ? QXGetClassParameterGuid(QXClassIds::Object) : saved;
}

void QXParameter::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    QXObject::PrepareSave(file, flags);
    if (IsSynchroType(GetTypeGuid()))
        file->AddObject(ReadObjectValue(), flags);
}

std::unique_ptr<QXChunk> QXParameter::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk = QXContinueState(QXObject::SaveState(file, flags), ClassId(), file);
    chunk->BeginSection(TypeSection);
    chunk->PutGuid(GetTypeGuid());
    // The type is written even when the value isn't, so loading can still set it.
    if (!HasObjectFlags(QXParameterFlags::ValueNotSaved))
        SaveValue(*chunk);
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::Parameter);
}

void QXParameter::SaveValue(QXChunk& chunk)
{
    // The first match decides the form, so the order of the cases counts: an object type with
    // saveLoad is saved as a nested chunk, not by its object.
    if (type == nullptr || HasObjectFlags(QXParameterFlags::ComputedOnDemand)) {
        chunk.PutDword(NoValue);
    } else if (type->owningManager != QXGuid{}) {
        // Saved as -1 if ReadWord leaves it untouched.
        std::uint32_t value = ~0u;
        ReadWord(value, true);
        // No form word is written here: the first half of the GUID stands in its place.
        chunk.PutManagerInt(type->owningManager, static_cast<std::int32_t>(value));
    } else if (type->saveLoad != nullptr) {
        std::unique_ptr<QXChunk> nested;
        type->saveLoad(this, nested, false);
        chunk.PutDword(NestedValue);
        chunk.PutNestedChunk(nested.get());
    } else if (QXClassDerivesFrom(type->classId, QXClassIds::Object)) {
        chunk.PutDword(ObjectValue);
        chunk.PutObject(ReadObjectValue());
    } else if (type->guid == QXParameterTypes::RegisteredParameter) {
        // Saved as a GUID and looked up again at loading, so the numbering of types may differ by
        // then.
        std::uint32_t index = ~0u;
        ReadWord(index, true);
        chunk.PutDword(BlockValue);
        chunk.PutGuid(GetContext()->GetParameterManager()->GetTypeGuid(static_cast<int>(index)));
    } else {
        // Read ahead of size, which an override may bring up to date, as QXParameterVariable's
        // does.
        const void* value = ReadValueAddress();
        chunk.PutDword(BlockValue);
        chunk.PutBlock(size, value);
    }
}

QXGuid QXParameter::TypeOfState(QXChunk& state)
{
    return state.FindSection(TypeSection) ? QXCurrentParameterType(state.FetchGuid()) : QXGuid{};
}

QXResult QXParameter::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    // Clears bits 22 and 24 to 27 of the flags.
    constexpr std::uint32_t KeptFlags = 0xF0BFFFFF;

    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXObject::LoadState(chunk, file);
    SetObjectFlags(GetObjectFlags() & KeptFlags);
    const int sectionSize = chunk->FindSectionWithSize(TypeSection);
    // Without the section, type and value stay as they were.
    if (sectionSize < 0)
        return chunk->LoadResult();

    const QXGuid savedType = chunk->FetchGuid();
    const QXGuid guid = QXCurrentParameterType(savedType);
    const QXParameterManager* manager = GetContext()->GetParameterManager();
    const QXParameterTypeRecord* record = manager->GetTypeRecordByGuid(guid);
    // A parameter that already has the type at its default size skips the change and keeps its
    // value until new bytes arrive.
    if (record == nullptr || type != record || size != record->defaultSize)
        ChangeType(manager->GetTypeIndex(guid));
    if (type == nullptr) {
        GetContext()->ConsoleAlertf(
            "%s : Unknown Parameter Type (Dll declaring this parameter is maybe absent)",
            GetName() != nullptr ? GetName() : "");
        return QXResults::InvalidParameterType;
    }
    if (sectionSize > GuidSize)
        LoadValue(*chunk, savedType);
    return chunk->LoadResult();
}

void QXParameter::LoadValue(QXChunk& chunk, const QXGuid& savedType)
{
    const std::uint32_t kind = chunk.FetchDword();
    if (kind == NoValue)
        return;
    if (kind == NestedValue && type->saveLoad != nullptr) {
        std::unique_ptr<QXChunk> nested = chunk.FetchNestedChunk();
        type->saveLoad(this, nested, true);
    } else if (kind == BlockValue) {
        LoadBlock(chunk, savedType);
    } else if (kind == ObjectValue) {
        const QXObjectId id = chunk.FetchObjectId();
        TakeLoadedBytes(&id, sizeof(id));
    } else {
        // For a manager {A, B} and the value 7, A was read as the form, B is skipped here and 7
        // comes next.
        chunk.SkipWords(1); // the rest of the manager's GUID
        const std::uint32_t value = chunk.FetchDword();
        TakeLoadedBytes(&value, sizeof(value));
    }
}

void QXParameter::LoadBlock(QXChunk& chunk, const QXGuid& savedType)
{
    // This form has a bare GUID after the form word and no block, so it must be caught before
    // FetchBlock.
    if (type->guid == QXParameterTypes::RegisteredParameter) {
        const std::int32_t index = GetContext()->GetParameterManager()->GetTypeIndex(chunk.FetchGuid());
        TakeLoadedBytes(&index, sizeof(index));
        return;
    }
    std::unique_ptr<std::uint8_t[]> bytes;
    const int count = chunk.FetchBlock(bytes);
    if (savedType == OldMessage || savedType == OldAttribute) {
        const char* text = reinterpret_cast<const char*>(bytes.get());
        JxString name;
        // The count limits the search for the end, because the bytes may lack a terminator.
        name.AssignText(text,
                        count > 0 ? static_cast<int>(strnlen(text, static_cast<std::size_t>(count))) : 0);
        const std::int32_t index =
            savedType == OldMessage
                ? GetContext()->GetMessageManager()->RegisterMessageType(name.CStr())
                : GetContext()->GetAttributeManager()->GetAttributeTypeByName(name.CStr());
        TakeLoadedBytes(&index, sizeof(index));
    } else if (savedType == OldTime) {
        std::int32_t milliseconds = 0;
        if (count >= static_cast<int>(sizeof(milliseconds)))
            std::memcpy(&milliseconds, bytes.get(), sizeof(milliseconds));
        // Converted, not copied bit for bit: 1500 becomes 1500.0f. Fewer than four bytes give 0.
        const float time = static_cast<float>(milliseconds);
        TakeLoadedBytes(&time, sizeof(time));
    } else {
        TakeLoadedBytes(bytes.get(), count);
    }
}

/// Values of a fixed size keep it, whatever the file says: everybody reads them whole. Those that own
/// something are never made of bytes.
void QXParameter::TakeLoadedBytes(const void* bytes, int count)
{
    // An empty block leaves the value as it is.
    if (type->saveLoad != nullptr || count <= 0)
        return;
    // These take whatever length was saved.
    if (type->defaultSize == 0 || (type->flags & QXParameterTypeFlags::Boxed) != 0) {
        StoreValue(bytes, count);
        return;
    }
    // The vector starts as zeros: with a default size of 12, 8 loaded bytes leave the last 4 zero,
    // and 16 are cut to 12.
    std::vector<std::uint8_t> value(static_cast<std::size_t>(type->defaultSize));
    std::memcpy(value.data(), bytes, std::min(value.size(), static_cast<std::size_t>(count)));
    StoreValue(value.data(), type->defaultSize);
}

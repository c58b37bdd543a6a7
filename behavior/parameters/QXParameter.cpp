/*
 * Holds one typed value and passes work that depends on the type to the hooks of its type record:
 * create, destroy, copy, text and check. ChangeType prepares the storage, in the parameter itself
 * for small values or in a heap block for others, and LoseType releases it again. CopyValueOut and
 * ReadWord go through the virtual ReadValueAddress, so a derived class can compute its value
 * before bytes are taken. Owners and object values are ids that the context resolves on each
 * request. Copying sets the type first and the value after it.
 */
#include "behavior/parameters/QXParameter.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectArrays.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/parameters/QXParameterValues.h"
#include "behavior/parameters/QXStructParameterView.h"

#include <algorithm>
#include <cstring>
#include <vector>

namespace {
constexpr int BareSize = 16;

// The array starts zeroed, and the extra byte keeps a zero behind a text that fills the whole
// size.
std::unique_ptr<std::uint8_t[]> NewBlock(int size)
{
    return std::make_unique<std::uint8_t[]>(static_cast<std::size_t>(size) + 1);
}

/// Most values are one word, which then is a single instruction.
void MoveValue(void* destination, const void* source, int size)
{
    if (size == 4)
        std::memmove(destination, source, 4);
    else
        std::memmove(destination, source, static_cast<std::size_t>(size));
}

/// Whether a value can stay as it is when its type changes to a related one.
bool IsStoredAlike(const QXParameterTypeRecord& type, const QXParameterTypeRecord& next)
{
    // Object types compare by class, others by size. Both must also sit in the same place, since a
    // switch between word and block needs the value moved.
    const bool alike = type.classId != 0 ? QXClassDerivesFrom(type.classId, next.classId)
                                         : type.defaultSize == next.defaultSize;
    return alike && QXParameter::IsInPlaceType(&type) == QXParameter::IsInPlaceType(&next);
}
} // namespace

QXParameter::QXParameter(QXEngineContext* context, const char* name) : QXObject(context, name)
{}

QXParameter::~QXParameter()
{
    LoseType();
}

QXClassId QXParameter::ClassId() const
{
    return QXClassIds::Parameter;
}

bool QXParameter::IsInPlaceType(const QXParameterTypeRecord* type)
{
    return type != nullptr && type->valid && (type->flags & QXParameterTypeFlags::Boxed) == 0 &&
           (type->defaultSize == 4 || type->holdsPointer);
}

void QXParameter::LoseType()
{
    // The hook runs while type, size and storage are still there, because it gets the parameter
    // itself.
    if (type != nullptr && type->valid && type->destroy != nullptr)
        type->destroy(this);
    type = nullptr;
    size = 0;
    inPlace = false;
    block.reset();
}

QXResult QXParameter::ChangeType(int typeIndex)
{
    QXParameterManager* manager = GetContext() != nullptr ? GetContext()->GetParameterManager() : nullptr;
    const QXParameterTypeRecord* next = manager != nullptr ? manager->GetTypeRecord(typeIndex) : nullptr;
    // An index without a record isn't an error: the parameter ends up without a type.
    if (next == nullptr) {
        LoseType();
        return QXResults::Ok;
    }
    // Bytes are carried over only where neither hook is involved; what a create or destroy hook
    // manages can't be moved by plain copying.
    const bool related = type != nullptr && next->create == nullptr && type->destroy == nullptr &&
                         manager->IsCompatible(type->index, typeIndex);
    if (related && IsStoredAlike(*type, *next)) {
        type = next;
        return QXResults::Ok;
    }

    std::vector<std::uint8_t> kept;
    // LoseType frees the block, so the bytes are set aside first. Going from 12 to 4 bytes keeps
    // the first 4; going from 4 to 12 keeps 4 and leaves 8 zeros.
    if (related) {
        const auto* const value = static_cast<const std::uint8_t*>(ValueAddress());
        kept.assign(value, value + std::min(size, next->defaultSize));
    }
    LoseType();
    const bool nextInPlace = IsInPlaceType(next);
    if (!nextInPlace && next->defaultSize > 0)
        block = NewBlock(next->defaultSize);
    type = next;
    size = next->defaultSize;
    inPlace = nextInPlace;
    std::memset(word, 0, sizeof(word));
    std::copy(kept.begin(), kept.end(), static_cast<std::uint8_t*>(ValueAddress()));
    // The create hook comes last because it gets the parameter and finds the new type, size and
    // zeroed storage in place.
    return type->create != nullptr ? type->create(this) : +QXResults::Ok;
}

QXResult QXParameter::ChangeTypeByGuid(const QXGuid& guid)
{
    const int index = GetContext() != nullptr ? GetContext()->GetParameterManager()->GetTypeIndex(guid) : -1;
    // An unknown guid is refused and the old type stays, unlike an index without a record in
    // ChangeType, which drops it.
    return index >= 0 ? ChangeType(index) : +QXResults::InvalidParameter;
}

int QXParameter::GetTypeIndex() const
{
    return type != nullptr ? type->index : -1;
}

QXGuid QXParameter::GetTypeGuid() const
{
    return type != nullptr ? type->guid : QXGuid{};
}

QXClassId QXParameter::GetTypeClassId() const
{
    return type != nullptr ? type->classId : 0;
}

bool QXParameter::IsCompatibleWith(const QXParameter* other) const
{
    return GetContext() != nullptr && other != nullptr &&
           GetContext()->GetParameterManager()->IsCompatible(other->GetTypeIndex(), GetTypeIndex());
}

void* QXParameter::ReadValueAddress(bool)
{
    return ValueAddress();
}

void* QXParameter::WriteValueAddress()
{
    return ValueAddress();
}

QXResult QXParameter::CopyValueOut(void* destination, bool refresh)
{
    if (destination == nullptr)
        return QXResults::InvalidParameter;
    const void* value = ReadValueAddress(refresh);
    if (value == nullptr || size == 0)
        return QXResults::NotInitialized;
    MoveValue(destination, value, size);
    return QXResults::Ok;
}

QXResult QXParameter::StoreValue(const void* source, int newSize)
{
    // Only a block can change its size, and a null source leaves the new one zeroed. An in-place
    // value ignores newSize and takes its own size from the source, so the source must be at least
    // that long.
    if (!inPlace && newSize > 0 && newSize != size) {
        // The source may lie in the old block.
        std::unique_ptr<std::uint8_t[]> fresh = NewBlock(newSize);
        if (source != nullptr)
            std::memcpy(fresh.get(), source, static_cast<std::size_t>(newSize));
        block = std::move(fresh);
        size = newSize;
        return QXResults::Ok;
    }
    if (ValueAddress() == nullptr || size == 0)
        return QXResults::NotInitialized;
    if (source != nullptr)
        MoveValue(ValueAddress(), source, size);
    return QXResults::Ok;
}

QXResult QXParameter::TakeValueFrom(QXParameter* other, bool refresh)
{
    if (other == nullptr)
        return QXResults::InvalidParameter;
    if (!IsCompatibleWith(other))
        return QXResults::InvalidParameterType;
    // The copy hook gets the other parameter and no word about refreshing, so a value computed on
    // demand is brought up to date first.
    if (refresh && other->HasObjectFlags(QXParameterFlags::ComputedOnDemand))
        other->ReadValueAddress(true);
    if (type != nullptr && type->copy != nullptr)
        type->copy(this, other);
    return QXResults::Ok;
}

QXResult QXParameter::ParseValueText(const char* text)
{
    if (type == nullptr || !type->valid || type->text == nullptr)
        return QXResults::InvalidParameter;
    // One hook serves both directions: true reads the text into the value, false in
    // FormatValueText writes it out. The cast is needed for the shared signature.
    return type->text(this, const_cast<char*>(text), true);
}

int QXParameter::FormatValueText(char* buffer, bool)
{
    if (type != nullptr && type->valid && type->text != nullptr)
        return type->text(this, buffer, false);
    if (buffer != nullptr)
        *buffer = 0;
    return 0;
}

bool QXParameter::ReadWord(std::uint32_t& value, bool refresh)
{
    const void* address = ReadValueAddress(refresh);
    // Only the first 4 bytes are read, so a larger value passes and a smaller one fails with the
    // result untouched.
    if (address == nullptr || size < static_cast<int>(sizeof(value)))
        return false;
    std::memcpy(&value, address, sizeof(value));
    return true;
}

QXObject* QXParameter::ReadObjectValue(bool refresh)
{
    QXObjectId id = 0;
    return GetContext() != nullptr && ReadWord(id, refresh) ? GetContext()->GetObject(id) : nullptr;
}

QXObject* QXParameter::GetOwner() const
{
    return GetContext() != nullptr ? GetContext()->GetObject(owner) : nullptr;
}

void QXParameter::AssignOwner(QXObject* object)
{
    owner = object != nullptr ? object->GetId() : 0;
}

void QXParameter::DropMissingReferences()
{
    if (type != nullptr && type->check != nullptr)
        type->check(this);
}

int QXParameter::MemorySize() const
{
    const int valueSize = type != nullptr && type->holdsPointer ? 4 : size;
    return QXObject::MemorySize() + valueSize + BareSize;
}

QXResult QXParameter::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = QXObject::CollectDependencies(walk, false);
    if (result != QXResults::Ok || type == nullptr)
        return result;
    // Runs the destroy hook during the walk; the destructor then finds no type and doesn't run it
    // twice.
    if (walk.GetMode() == QXDependencyMode::Delete && type->valid && type->destroy != nullptr) {
        LoseType();
    } else if (walk.GetMode() == QXDependencyMode::CopyDefaults) {
        if (const QXObjectIdArray* collection = QXGetCollection(this))
            collection->CollectDependencies(walk);
        else if (QXObject* object = type->classId != 0 ? ReadObjectValue(false) : nullptr)
            object->CollectDependencies(walk, true);
    }
    return QXResults::Ok;
}

QXResult QXParameter::RemapReferences(QXDependencyContext& walk)
{
    QXObject::RemapReferences(walk);
    walk.RemapId(owner);
    if (QXObjectIdArray* collection = QXGetCollection(this)) {
        collection->RemapIds(walk);
    } else if (QXObjectId id = 0; GetTypeClassId() != 0 && ReadWord(id, false)) {
        walk.RemapId(id);
        // RemapId changed only the local copy, so the new id goes back into the value.
        std::memcpy(ReadValueAddress(false), &id, sizeof(id));
    }
    // The members of a structure were made with this parameter, so the walk doesn't reach them.
    const QXStructParameterView members(this, false);
    for (int i = 0; i < members.GetMemberCount(); ++i) {
        if (QXParameter* member = members.GetMember(i))
            member->RemapReferences(walk);
    }
    return QXResults::Ok;
}

QXResult QXParameter::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXObject::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    // Reading a value may compute it.
    auto& source = const_cast<QXParameter&>(static_cast<const QXParameter&>(from));
    // Cleared first, so that bits the source lacks go off here too.
    RemoveObjectFlags(QXParameterFlags::CopiedBits);
    AddObjectFlags(source.GetObjectFlags() & QXParameterFlags::CopiedBits);
    // This is still the source's owner; RemapReferences hands the id to the walk for exchange.
    owner = source.owner;
    // The type must be set before the value: TakeValueFrom checks compatibility with it and uses
    // its copy hook.
    ChangeType(source.GetTypeIndex());
    TakeValueFrom(&source, false);
    return QXResults::Ok;
}

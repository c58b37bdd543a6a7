/*
 * Keeps a myself parameter, a local flagged to hold the id of the object its behaviour acts for,
 * in step with its owner and closed to writing. While the flag is set, the write operations here
 * refuse; otherwise they go to QXParameter. Reading isn't restricted. The id is worked out in
 * SetMyselfParameter, which loading, copying and a change of owner each run again.
 */
#include "behavior/parameters/QXParameterLocal.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXBeObject.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/QXBehavior.h"
#include "behavior/parameters/QXParameterOwner.h"

#include <cstring>

namespace {
constexpr std::uint32_t MyselfSection = 0x200;
constexpr std::uint32_t MarkSection = 0x400;
} // namespace

QXParameterLocal::QXParameterLocal(QXEngineContext* context, const char* name) : QXParameter(context, name)
{}

QXClassId QXParameterLocal::ClassId() const
{
    return QXClassIds::ParameterLocal;
}

std::unique_ptr<QXChunk> QXParameterLocal::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    // For a myself parameter the type and value are left out, since LoadState works them out again
    // from the owner.
    std::unique_ptr<QXChunk> base =
        IsMyselfParameter() ? QXObject::SaveState(file, flags) : QXParameter::SaveState(file, flags);
    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::ParameterLocal, file);
    if (IsMyselfParameter())
        chunk->BeginSection(MyselfSection);
    if (HasObjectFlags(QXParameterFlags::LocalMark))
        chunk->BeginSection(MarkSection);
    chunk->Finish();
    return chunk;
}

QXResult QXParameterLocal::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    const QXResult result = QXParameter::LoadState(chunk, file);
    if (chunk == nullptr)
        return result;
    // With no owner known yet the value becomes id 0; AssignOwner computes it again later.
    if (chunk->FindSection(MyselfSection))
        SetMyselfParameter(true);
    if (chunk->FindSection(MarkSection))
        AddObjectFlags(QXParameterFlags::LocalMark);
    return result;
}

void QXParameterLocal::BeforeDestroy()
{
    QXLeaveParameterOwner(this, GetOwner());
}

QXResult QXParameterLocal::CopyFrom(const QXObject& source, QXDependencyContext& walk)
{
    const QXResult result = QXParameter::CopyFrom(source, walk);
    if (result == QXResults::Ok && IsMyselfParameter())
        SetMyselfParameter(true);
    return result;
}

QXResult QXParameterLocal::StoreValue(const void* source, int newSize)
{
    return IsMyselfParameter() ? +QXResults::InvalidParameter : QXParameter::StoreValue(source, newSize);
}

QXResult QXParameterLocal::TakeValueFrom(QXParameter* other, bool refresh)
{
    return IsMyselfParameter() ? +QXResults::InvalidParameter : QXParameter::TakeValueFrom(other, refresh);
}

void* QXParameterLocal::WriteValueAddress()
{
    return IsMyselfParameter() ? nullptr : QXParameter::WriteValueAddress();
}

QXResult QXParameterLocal::ParseValueText(const char* text)
{
    return IsMyselfParameter() ? +QXResults::InvalidParameter : QXParameter::ParseValueText(text);
}

void QXParameterLocal::AssignOwner(QXObject* object)
{
    // The base goes first, because SetMyselfParameter reads the new owner.
    QXParameter::AssignOwner(object);
    if (IsMyselfParameter())
        SetMyselfParameter(true);
}

bool QXParameterLocal::IsMyselfParameter() const
{
    return HasObjectFlags(QXParameterFlags::Myself);
}

void QXParameterLocal::SetMyselfParameter(bool on)
{
    // Switching off clears only the flag: type and last id stay, and the value can be written
    // again.
    if (!on) {
        RemoveObjectFlags(QXParameterFlags::Myself);
        return;
    }
    QXObject* object = GetOwner();
    if (const QXBehavior* behavior = QXCastToBehavior(object))
        object = behavior->FindOwnerObject();

    const QXParameterManager* manager = GetContext()->GetParameterManager();
    int typeIndex = object != nullptr ? manager->GetClassTypeIndex(object->ClassId()) : 0;
    // None is registered first and has index 0, so 0 and below both mean no usable type, and
    // BeObject stands in.
    if (typeIndex <= 0)
        typeIndex = manager->GetClassTypeIndex(QXClassIds::BeObject);
    ChangeType(typeIndex);
    const QXObjectId id = object != nullptr ? object->GetId() : 0;
    // Written through the read address, because WriteValueAddress gives null once the flag is set,
    // as on a repeated call. ChangeType comes before, so the id lands in storage of the new type.
    if (void* value = ReadValueAddress())
        std::memcpy(value, &id, sizeof(id));
    AddObjectFlags(QXParameterFlags::Myself);
}

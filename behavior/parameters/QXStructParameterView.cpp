/*
 * Reads the value of a structure parameter as a row of object IDs, one per member, and turns an ID
 * into its member parameter on request.
 */
#include "behavior/parameters/QXStructParameterView.h"

#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXObjectCast.h"
#include "behavior/parameters/QXParameter.h"

#include <cstring>

QXStructParameterView::QXStructParameterView(QXParameter* structure, bool refresh)
{
    if (structure == nullptr || structure->GetContext() == nullptr)
        return;
    context = structure->GetContext();
    description = context->GetParameterManager()->GetStructDescription(structure->GetTypeIndex());
    if (description == nullptr)
        return;
    const void* value = structure->ReadValueAddress(refresh);
    // With four-byte IDs, three members need exactly 12 bytes. Another size leaves memberIds null,
    // so GetMember gives null while count and names still work.
    if (structure->GetDataSize() == static_cast<int>(sizeof(QXObjectId)) * GetMemberCount())
        memberIds = value;
}

int QXStructParameterView::GetMemberCount() const
{
    return description != nullptr ? description->names.Count() : 0;
}

const char* QXStructParameterView::GetMemberName(int index) const
{
    return index >= 0 && index < GetMemberCount() ? description->names[index].CStr() : nullptr;
}

QXParameter* QXStructParameterView::GetMember(int index) const
{
    if (memberIds == nullptr || index < 0 || index >= GetMemberCount())
        return nullptr;
    QXObjectId id = 0;
    // Index 2 starts at byte 8. The value is untyped bytes, so the ID is copied out and not read
    // through a cast pointer.
    std::memcpy(&id, static_cast<const std::uint8_t*>(memberIds) + sizeof(id) * index, sizeof(id));
    return QXCastObject<QXParameter>(context->GetObject(id), QXClassIds::Parameter);
}

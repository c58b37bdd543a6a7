/*
 * Turns texts such as "name,name=value" into the lists behind enumeration and flag types, and
 * back, and registers structure types from a text of member names. A type record holds only
 * tableIndex; the list itself stands in enumerations, flagSets or structures. SetEnumText and
 * SetFlagsText replace a list in its place, so the record stays as it is.
 * RefreshRegisteredParameterEnum goes the same way to offer the known types as an enumeration.
 */
#include "Sources/managers/QXParameterManager.h"

#include "Sources/QXResult.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/parameters/QXParameterValues.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>

namespace {
/// How entries without a number of their own are numbered.
enum class Numbering
{
    Count,        ///< 0, 1, 2
    Bits,         ///< 1, 2, 4
    CountOrRepeat ///< like Count, but an entry with an unreadable number repeats the one before
};

JxString Piece(const char* begin, const char* end)
{
    JxString piece;
    piece.AssignText(begin, static_cast<int>(end - begin));
    return piece;
}

/// Takes the text apart at its commas.
template <class Take>
void ForEachEntry(const char* text, Take take)
{
    // Empty pieces count: "a,,b" gives three, and an empty text gives one. A null text has to be
    // caught by the caller.
    for (;;) {
        const char* end = text + std::strcspn(text, ",");
        take(text, end);
        if (*end == 0)
            return;
        text = end + 1;
    }
}

/// "name,name=value": blanks around names belong to them. Values are 32 bits wide, with or without a sign.
QXValueList ParseEntries(const char* text, Numbering numbering)
{
    QXValueList list;
    const std::uint32_t first = numbering == Numbering::Bits ? 1 : 0;
    // Unsigned numbers wrap around instead of overflowing, so when counting, the entry after
    // 2147483647 gets -2147483648.
    std::uint32_t next = first;
    std::uint32_t previous = 0;
    ForEachEntry(text, [&](const char* begin, const char* end) {
        const char* equals = std::find(begin, end, '=');
        std::uint32_t value = next;
        if (equals != end) {
            char* digitsEnd = nullptr;
            // The number ends at the first character that doesn't fit, so the comma stops it and
            // the piece needs no copy. 4294967295 and -1 are both stored as -1. Without digits the
            // result is 0, which stands unless the numbering repeats.
            const long long number = std::strtoll(equals + 1, &digitsEnd, 10);
            const bool unreadable = digitsEnd == equals + 1;
            value = unreadable && numbering == Numbering::CountOrRepeat ? previous
                                                                        : static_cast<std::uint32_t>(number);
        }
        list.names.PushBack(Piece(begin, equals));
        list.values.PushBack(static_cast<std::int32_t>(value));
        previous = value;
        // With Bits, "a,b,c=16,d" gives 1, 2, 16, 32. With CountOrRepeat, "a=5,b=x,c" gives 5, 5,
        // 6.
        next = numbering == Numbering::Bits ? 2 * value : value + 1;
    });
    return list;
}

QXResult FormatEntries(const QXValueList* list, JxString& text)
{
    text = "";
    // A null list gives an empty text and still Ok. Each value is written out, so ParseEntries
    // reads the same numbers back under any numbering.
    for (int i = 0; list != nullptr && i < list->values.Count(); ++i) {
        if (i > 0)
            text.AppendChar(',');
        text.AppendString(list->names[i]);
        text.AppendChar('=');
        text.AppendInt(list->values[i]);
    }
    return QXResults::Ok;
}
} // namespace

QXResult QXParameterManager::FormatEnumText(int index, JxString& text) const
{
    return FormatEntries(GetEnumDescription(index), text);
}

QXResult QXParameterManager::FormatFlagsText(int index, JxString& text) const
{
    return FormatEntries(GetFlagsDescription(index), text);
}

QXResult QXParameterManager::RegisterListType(const QXGuid& guid, const char* name, std::uint32_t kind,
                                              JxArray<QXValueList>& table, QXValueList list)
{
    if (GetTypeIndex(guid) >= 0)
        return QXResults::InvalidGUID;
    QXParameterTypeRecord type;
    type.guid = guid;
    type.parent = QXParameterTypes::Integer;
    type.name = name;
    type.defaultSize = 4;
    type.flags = kind;
    // The count before the PushBack below is the index the new list gets. The table has to be the
    // one that belongs to kind, as tableIndex alone doesn't name it.
    type.tableIndex = table.Count();
    type.copy = QXCopyBytes;
    type.text = kind == QXParameterTypeFlags::Enumeration ? QXEnumText : QXFlagsText;
    table.PushBack(std::move(list));
    return RegisterType(type);
}

QXResult QXParameterManager::RegisterEnumType(const QXGuid& guid, const char* name, const char* text)
{
    if (name == nullptr || text == nullptr)
        return QXResults::InvalidParameter;
    return RegisterListType(guid, name, QXParameterTypeFlags::Enumeration, enumerations,
                            ParseEntries(text, Numbering::Count));
}

QXResult QXParameterManager::RegisterFlagsType(const QXGuid& guid, const char* name, const char* text)
{
    if (name == nullptr || text == nullptr)
        return QXResults::InvalidParameter;
    return RegisterListType(guid, name, QXParameterTypeFlags::FlagSet, flagSets,
                            ParseEntries(text, Numbering::Bits));
}

QXResult QXParameterManager::RegisterStructType(const QXGuid& guid, const char* name, const char* memberNames,
                                                const JxArray<QXGuid>& memberTypes)
{
    if (name == nullptr || memberNames == nullptr || *memberNames == 0)
        return QXResults::InvalidParameter;
    if (GetTypeIndex(guid) >= 0)
        return QXResults::InvalidGUID;
    QXStructDescription members;
    ForEachEntry(memberNames,
                 [&](const char* begin, const char* end) { members.names.PushBack(Piece(begin, end)); });
    // Too few types are refused and surplus ones cut off: "x,y" with three types keeps two, with
    // one it fails.
    if (memberTypes.Count() < members.names.Count())
        return QXResults::InvalidParameter;
    members.types = memberTypes;
    members.types.Resize(members.names.Count());

    QXParameterTypeRecord type;
    type.guid = guid;
    type.name = name;
    // A value has room for one object id per member, whatever the members' types are.
    type.defaultSize = static_cast<int>(sizeof(QXObjectId)) * members.names.Count();
    type.flags = QXParameterTypeFlags::Structure;
    type.tableIndex = structures.Count();
    type.create = QXCreateStruct;
    type.destroy = QXDestroyStruct;
    type.saveLoad = QXSaveLoadStruct;
    type.copy = QXCopyStruct;
    type.text = QXStructText;
    structures.PushBack(std::move(members));
    return RegisterType(type);
}

QXResult QXParameterManager::SetEnumText(const QXGuid& guid, const char* text)
{
    if (enumerations.IsEmpty() || text == nullptr)
        return QXResults::InvalidParameter;
    const int index = GetTypeIndex(guid);
    // The type at index 0 is refused as well, like an unknown guid.
    if (index <= 0 || GetEnumDescription(index) == nullptr)
        return QXResults::InvalidGUID;
    enumerations[types[index]->tableIndex] = ParseEntries(text, Numbering::CountOrRepeat);
    return QXResults::Ok;
}

QXResult QXParameterManager::SetFlagsText(const QXGuid& guid, const char* text)
{
    if (flagSets.IsEmpty() || text == nullptr)
        return QXResults::InvalidParameter;
    const int index = GetTypeIndex(guid);
    if (index <= 0 || GetFlagsDescription(index) == nullptr)
        return QXResults::InvalidGUID;
    // Entries without a number count 0, 1, 2 here, not 1, 2, 4 as in RegisterFlagsType.
    flagSets[types[index]->tableIndex] = ParseEntries(text, Numbering::CountOrRepeat);
    return QXResults::Ok;
}

JxString QXParameterManager::JoinEntries(JxArray<JxString>& entries)
{
    // Sorts the caller's array itself, by character codes: "Zoom=4" comes before "angle=7".
    entries.SortChildren(
        [](const JxString& a, const JxString& b) { return std::strcmp(a.CStr(), b.CStr()); });
    JxString text;
    for (const JxString& entry : entries) {
        if (!text.IsEmpty())
            text.AppendChar(',');
        text.AppendString(entry);
    }
    return text;
}

void QXParameterManager::RefreshRegisteredParameterEnum()
{
    // While the flag is set the old list stays, so a change to types shows up only after the flag
    // is cleared.
    if (registeredListUpToDate)
        return;
    JxArray<JxString> entries;
    for (const std::unique_ptr<QXParameterTypeRecord>& type : types) {
        if (type == nullptr || !type->valid || type->name.IsEmpty() ||
            (type->flags & QXParameterTypeFlags::Hidden) != 0)
            continue;
        JxString entry;
        // The index has to be written out because sorting loses its order: Float at 3 and Angle at
        // 5 become "Angle=5,Float=3". ParseEntries would take a comma or equals sign in a type's
        // name for a separator.
        entry.PrintFormatted("%s=%d", type->name.CStr(), type->index);
        entries.PushBack(std::move(entry));
    }
    SetEnumText(QXParameterTypes::RegisteredParameter, JoinEntries(entries).CStr());
    registeredListUpToDate = true;
}

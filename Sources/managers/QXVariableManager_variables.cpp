/*
 * Converts variables to and from the text used in settings files. Plain numbers go through two
 * tolerant readers that turn unreadable text into 0 and hold large numbers at the type's limits.
 * Integers with a representation are handled by walking its list with RepresentationReader:
 * GetAsText looks for the items that fit the value, and SetFromText for the items that fit the
 * text. What one writes for a listed value is meant to be read by the other, so their formats must
 * change together.
 */
#include "Sources/managers/QXVariable.h"

#include "Sources/QXEngine.h"
#include "mathlib/logs/JxLogger.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <string_view>

namespace {
/// The integer a text begins with, as the C library reads one; numbers that are too large stay at the limits.
std::int32_t ReadInteger(const char* text)
{
    // "3000000000" gives 2147483647, "12px" gives 12, and a text without a leading number gives 0.
    const long long value = std::strtoll(text, nullptr, 10);
    return static_cast<std::int32_t>(std::clamp<long long>(value, std::numeric_limits<std::int32_t>::min(),
                                                           std::numeric_limits<std::int32_t>::max()));
}

/// The same for a float, with a decimal point in every locale.
float ReadFloat(const char* text)
{
    // strchr also finds the terminator, so without the second test an empty text would be read
    // past its end.
    while (std::strchr(" \t\n\v\f\r", *text) != nullptr && *text != 0)
        ++text;
    // from_chars does not accept a leading plus sign.
    if (*text == '+')
        ++text;
    double value = 0.0;
    const auto [end, error] = std::from_chars(text, text + std::strlen(text), value);
    constexpr double Limit = std::numeric_limits<float>::max();
    // from_chars leaves value untouched in this case, so the direction is taken from the exponent:
    // "1e-400" becomes 0 and "-1e400" becomes -Limit.
    if (error == std::errc::result_out_of_range) {
        const std::string_view number(text, static_cast<std::size_t>(end - text));
        const bool isTiny = number.find("e-") != number.npos || number.find("E-") != number.npos;
        value = isTiny ? 0.0 : *text == '-' ? -Limit : Limit;
    }
    // Clamped before the cast, because converting a double beyond the float range is undefined.
    // "1e39" fits a double and ends at Limit.
    return static_cast<float>(std::clamp(value, -Limit, Limit));
}

/// One "value=name" of a representation's list. Without a name the value's text stands for it.
struct Item
{
    std::int32_t value;
    JxString valueText;
    JxString name;
};

/// A representation taken apart: its kind is the four characters at its start.
class RepresentationReader
{
public:
    // Borrows the representation and copies nothing. Without a colon list stays null, which makes
    // IsValid false and Next return false at once.
    explicit RepresentationReader(const char* representation)
        : kind(representation), list(std::strchr(representation, ':'))
    {
        if (list != nullptr)
            ++list;
    }

    bool IsValid() const { return list != nullptr; }
    bool IsKind(const char* name) const { return std::strncmp(kind, name, 4) == 0; }

    // Moves forward through the list once; a second walk needs a new reader. For "0=Off;1=On" the
    // calls give 0 with "Off", 1 with "On", then false. Empty items are skipped.
    bool Next(Item& item)
    {
        while (list != nullptr && *list == ';')
            ++list;
        if (list == nullptr || *list == 0)
            return false;
        const char* end = list + std::strcspn(list, ";");
        const char* equals = std::find(list, end, '=');
        item.valueText.AssignText(list, static_cast<int>(equals - list));
        item.name = "";
        if (equals != end)
            item.name.AssignText(equals + 1, static_cast<int>(end - equals - 1));
        item.value = ReadInteger(item.valueText.CStr());
        // Left on the semicolon, which the next call skips.
        list = end;
        return true;
    }

private:
    const char* kind;
    const char* list;
};
} // namespace

void VariableInt::SetFromText(const char* text)
{
    SetValue(ReadInteger(text));
}

void VariableInt::GetAsText(JxString& out) const
{
    // Emptied first, because AppendInt adds to what is there.
    out = "";
    out.AppendInt(Value());
}

void VariableFloat::SetFromText(const char* text)
{
    SetValue(ReadFloat(text));
}

void VariableFloat::GetAsText(JxString& out) const
{
    out = "";
    out.AppendFloat(Value());
}

bool VariableString::IsModified() const
{
    return defaultValue.Compare(*storage) != 0;
}

void VariableString::SetFromText(const char* text)
{
    SetValue(text);
}

void VariableIntRep::GetAsText(JxString& out) const
{
    RepresentationReader reader(representation);
    if (!reader.IsValid()) {
        out = "Invalid Representation";
        return;
    }
    Item item;
    if (reader.IsKind("enum")) {
        // The first item with the value wins if several share it.
        while (reader.Next(item)) {
            if (item.value == Value()) {
                out = item.name.IsEmpty() ? item.valueText : item.name;
                return;
            }
        }
        out = "Invalid Value";
    } else if (reader.IsKind("flag")) {
        out = "";
        while (reader.Next(item)) {
            // One common bit is enough, so an item of value 3 is listed for 1. For
            // "flag:1=Red;2=Green;4=Blue" the value 5 gives "Red,Blue". An item of value 0 is
            // never listed.
            if ((item.value & Value()) == 0)
                continue;
            if (!out.IsEmpty())
                out.AppendChar(',');
            out.AppendString(item.name.IsEmpty() ? item.valueText : item.name);
        }
        if (out.IsEmpty())
            out = "NA";
    } else if (reader.IsKind("bool")) {
        out = Value() != 0 ? "TRUE" : "FALSE";
    } else if (reader.IsKind("rang")) {
        VariableInt::GetAsText(out);
    } else {
        out = "Unknown Type";
    }
}

void VariableIntRep::SetFromText(const char* text)
{
    RepresentationReader reader(representation);
    std::int32_t value = 0;
    Item item;
    if (reader.IsKind("bool")) {
        // The match is exact: "true" in small letters gives 0.
        value = std::strcmp(text, "TRUE") == 0 || std::strcmp(text, "1") == 0 ? 1 : 0;
    } else if (reader.IsKind("rang")) {
        value = ReadInteger(text);
    } else if (reader.IsValid() && reader.IsKind("enum")) {
        bool found = false;
        // Accepts the name or the value's text, so "On" and "1" both select the item "1=On".
        while (!found && reader.Next(item))
            found = std::strcmp(item.name.CStr(), text) == 0 || std::strcmp(item.valueText.CStr(), text) == 0;
        if (found)
            value = item.value;
        else
            JxLogger::Instance()
                .SetContext(QXLogSource, JxLogLevel::Warning, __LINE__, "QXVariableManager_variables")
                .Report("'%s' .ini file value was not found in the corresponding variable.", text);
    } else if (reader.IsValid() && reader.IsKind("flag")) {
        // By occurrence anywhere in the text, so an item without a name always counts.
        while (reader.Next(item)) {
            // With the items 1=Red, 2=Green and 4=Blue, "Red,Blue" gives 1 | 4 = 5, and so does
            // "1,4".
            if (std::strstr(text, item.name.CStr()) != nullptr ||
                std::strstr(text, item.valueText.CStr()) != nullptr)
                value |= item.value;
        }
    }
    // Reached from every branch, so a text that matches nothing stores 0 in place of the old
    // value.
    SetValue(value);
}

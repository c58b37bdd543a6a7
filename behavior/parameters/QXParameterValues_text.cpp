/*
 * Converts parameter values to text and back. Plain values share TextOfValue, which reads the
 * bytes, lets a pair of small functions print or parse them, and stores the result; values that
 * name a message type, an attribute or an object share TextOfNamed. Writing is meant to be done in
 * two steps: a call without a buffer answers the size, and a second call fills a buffer of that
 * size. Structures format and parse their members through the members' own types, so one text can
 * nest several conversions.
 */
#include "behavior/parameters/QXParameterValues.h"

#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXMessageManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/objects/QXObjectArrays.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/parameters/QXStructParameterView.h"
#include "mathlib/math/JxBox.h"
#include "mathlib/math/JxRect.h"
#include "mathlib/math/JxVector.h"
#include "mathlib/pictures/JxColor.h"
#include "platform/system/SystemLocale.h"

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <limits>

namespace {
constexpr float Pi = 3.1415927f;
// Matrix elements closer to zero than this are shown as 0.
constexpr float VisibleMatrixElement = 0.00001f;

// The answer counts the terminator, so "TRUE" gives 5 with or without a buffer. The buffer must
// have room for that many bytes, as its size isn't known here.
int WriteText(const JxString& text, char* buffer)
{
    if (buffer != nullptr)
        std::memcpy(buffer, text.CStr(), static_cast<std::size_t>(text.Length()) + 1);
    return text.Length() + 1;
}

/// Nothing to show.
int WriteNothing(char* buffer)
{
    if (buffer != nullptr)
        *buffer = 0;
    return 0;
}

// Copies no more bytes than both the parameter and T have. What the parameter doesn't supply keeps
// T's defaults, and without a value the result is T's defaults altogether.
template <class T>
T ReadValue(QXParameter* parameter)
{
    T value{};
    const void* bytes = parameter->ReadValueAddress(false);
    if (bytes != nullptr)
        std::memcpy(&value, bytes,
                    std::min(sizeof(value), static_cast<std::size_t>(parameter->GetDataSize())));
    return value;
}

/// Both directions of a value with a text of its own: `write(value, text)` prints it, `read(text, value)`
/// changes what it finds in the text and leaves the rest as it is given here.
template <class T, class Write, class Read>
int TextOfValue(QXParameter* parameter, char* buffer, bool parse, Write write, Read read, T value = {})
{
    // Parsing starts from the value argument, not from what the parameter holds now. Parts missing
    // from the text are therefore reset and not kept.
    if (parameter == nullptr)
        return 0;
    if (!parse) {
        JxString text;
        write(ReadValue<T>(parameter), text);
        return WriteText(text, buffer);
    }
    if (buffer == nullptr)
        return 0;
    {
        // The scanf functions take the decimal separator from the current locale, so plain numbers
        // have to be in force while the text is read. The block ends this before the value is
        // stored.
        const SystemPlainNumbers plain;
        read(buffer, value);
    }
    parameter->StoreValue(&value, sizeof(value));
    return 0;
}

// Converting a float that doesn't fit into an int is undefined in C++, so such values are clamped:
// 3e9 becomes 2147483647.
int ToInteger(float value)
{
    // This is 2 to the power of 31, which a float holds exactly; the largest int, one less, would
    // be rounded.
    constexpr float Limit = 2147483648.0f;
    // Written as a negation so that NaN, for which comparisons are false, ends up here as well.
    if (!(value > -Limit))
        return std::numeric_limits<int>::min();
    return value < Limit ? static_cast<int>(value) : std::numeric_limits<int>::max();
}

/// An angle as whole turns and the degrees that are left.
struct Turns
{
    // The conversion cuts towards zero, so turns and remaining degrees have the same sign: 450
    // degrees give 1 and 90, and -450 give -1 and -90.
    explicit Turns(float radians)
    {
        const float all = radians * 180.0f / Pi;
        whole = ToInteger(all / 360.0f);
        degrees = all - 360.0f * static_cast<float>(whole);
    }

    int whole;
    float degrees;
};

// Inverse of Turns: 1 turn and 90 degrees make 450 degrees, about 7.854 radians.
float ToRadians(int turns, float degrees)
{
    return (360.0f * static_cast<float>(turns) + degrees) * Pi / 180.0f;
}

/// The text between two separators.
JxString Piece(const char* text, std::size_t length)
{
    // Makes a terminated copy, as the separator in the original text can't be overwritten.
    JxString piece;
    piece.AssignText(text, static_cast<int>(length));
    return piece;
}

/// A member of a structure; its value is computed first when it has to be.
JxString MemberText(QXParameter& member)
{
    // The first call measures and brings the value up to date. The second passes false, so the
    // value isn't computed again and still fits the measured size.
    const int size = member.FormatValueText(nullptr, true);
    if (size == 0)
        return "NULL";
    JxString text(size);
    member.FormatValueText(text.Data(), false);
    // Built anew from the characters, so that the length ends at the terminator and doesn't count
    // it; otherwise text appended after it would be cut off.
    return JxString(text.CStr());
}
} // namespace

int QXIntegerText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfValue<std::int32_t>(
        parameter, buffer, parse,
        [](std::int32_t value, JxString& text) { text.PrintFormatted("%d", value); },
        [](const char* text, std::int32_t& value) { std::sscanf(text, "%d", &value); });
}

int QXFloatText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfValue<float>(
        parameter, buffer, parse, [](float value, JxString& text) { text.PrintFormatted("%g", value); },
        [](const char* text, float& value) { std::sscanf(text, "%f", &value); });
}

// The value is a fraction and the text is in hundredths: 0.25 is shown as "25%", and "25%" is read
// as 25 and divided back to 0.25.
int QXPercentageText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfValue<float>(
        parameter, buffer, parse,
        [](float value, JxString& text) { text.PrintFormatted("%g%%", value * 100.0f); },
        [](const char* text, float& value) {
            // The percent sign is optional, since the number is converted before the sign is
            // compared.
            std::sscanf(text, "%f%%", &value);
            value /= 100.0f;
        });
}

// The text shows the value alone, but parsing also takes bounds, as in "0.5:0:2".
int QXSliderText(QXParameter* parameter, char* buffer, bool parse)
{
    struct Slider
    {
        // These defaults apply where the text or the stored bytes stop early: "0.5" stores the
        // bounds 0 and 1 with it.
        float value = 0.0f;
        float least = 0.0f;
        float most = 1.0f;
    };
    return TextOfValue<Slider>(
        parameter, buffer, parse,
        [](const Slider& slider, JxString& text) { text.PrintFormatted("%g", slider.value); },
        [](const char* text, Slider& slider) {
            std::sscanf(text, "%f:%f:%f", &slider.value, &slider.least, &slider.most);
        });
}

// Stored in radians and shown as turns and degrees, so a quarter turn reads "0:90".
int QXAngleText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfValue<float>(
        parameter, buffer, parse,
        [](float value, JxString& text) {
            const Turns angle(value);
            text.PrintFormatted("%d:%g", angle.whole, angle.degrees);
        },
        [](const char* text, float& value) {
            int turns = 0;
            float degrees = 0.0f;
            // A number without a colon counts as turns: "2" means 720 degrees.
            std::sscanf(text, "%d:%f", &turns, &degrees);
            value = ToRadians(turns, degrees);
        });
}

int QXEulerAnglesText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfValue<JxVec3>(
        parameter, buffer, parse,
        [](const JxVec3& angles, JxString& text) {
            const Turns x(angles.x), y(angles.y), z(angles.z);
            text.PrintFormatted("%d:%g,%d:%g,%d:%g", x.whole, x.degrees, y.whole, y.degrees, z.whole,
                                z.degrees);
        },
        [](const char* text, JxVec3& angles) {
            // Turns and degrees start at 0, so axes that the text leaves out become 0.
            int turns[3] = {};
            JxVec3 degrees;
            std::sscanf(text, "%d:%f,%d:%f,%d:%f", &turns[0], &degrees.x, &turns[1], &degrees.y, &turns[2],
                        &degrees.z);
            for (int axis = 0; axis < 3; ++axis)
                angles[axis] = ToRadians(turns[axis], degrees[axis]);
        });
}

int QXTimeText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfValue<float>(
        parameter, buffer, parse,
        [](float value, JxString& text) {
            // Fractions of a millisecond are cut off. For 83456 the minutes are 1 and the rest is
            // 23456, which gives "01m 23s 456ms".
            const int milliseconds = ToInteger(value);
            const int rest = milliseconds % 60000;
            text.PrintFormatted("%.2dm %.2ds %.3dms", milliseconds / 60000, rest / 1000, rest % 1000);
        },
        [](const char* text, float& value) {
            float minutes = 0.0f;
            float seconds = 0.0f;
            float milliseconds = 0.0f;
            // Parts are read as floats and may exceed their usual range: "1.5m" gives 90000
            // milliseconds, and "0m 90s" gives the same.
            std::sscanf(text, "%fm %fs %fms", &minutes, &seconds, &milliseconds);
            value = (60.0f * minutes + seconds) * 1000.0f + milliseconds;
        });
}

int QXBooleanText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfValue<std::int32_t>(
        parameter, buffer, parse,
        [](std::int32_t value, JxString& text) { text = value != 0 ? "TRUE" : "FALSE"; },
        [](const char* text, std::int32_t& value) {
            // The whole text has to match apart from case. Other texts, "1" among them, store 0.
            value = JxStringRef(text).CompareIgnoringCase("TRUE") == 0 ? 1 : 0;
        });
}

int QXVectorText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfValue<JxVec3>(
        parameter, buffer, parse,
        [](const JxVec3& v, JxString& text) { text.PrintFormatted("%g,%g,%g", v.x, v.y, v.z); },
        [](const char* text, JxVec3& v) { std::sscanf(text, "%f,%f,%f", &v.x, &v.y, &v.z); });
}

int QXVector2DText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfValue<JxVec2>(
        parameter, buffer, parse,
        [](const JxVec2& v, JxString& text) { text.PrintFormatted("%g,%g", v.x, v.y); },
        [](const char* text, JxVec2& v) { std::sscanf(text, "%f,%f", &v.x, &v.y); });
}

// For parsing, the fourth component starts at 1 and the others at 0, so "1,2,3" is stored as 1, 2,
// 3, 1.
int QXFourFloatsText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfValue<JxVec4>(
        parameter, buffer, parse,
        [](const JxVec4& v, JxString& text) { text.PrintFormatted("%g,%g,%g,%g", v.x, v.y, v.z, v.w); },
        [](const char* text, JxVec4& v) { std::sscanf(text, "%f,%f,%f,%f", &v.x, &v.y, &v.z, &v.w); },
        {0.0f, 0.0f, 0.0f, 1.0f});
}

int QXRectangleText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfValue<JxRect>(
        parameter, buffer, parse,
        [](const JxRect& r, JxString& text) {
            text.PrintFormatted("(%g,%g),(%g,%g)", r.left, r.top, r.right, r.bottom);
        },
        [](const char* text, JxRect& r) {
            // The parentheses must stand where the format has them: scanning stops at the first
            // difference, and the sides not yet read keep their starting values.
            std::sscanf(text, "(%f,%f),(%f,%f)", &r.left, &r.top, &r.right, &r.bottom);
        });
}

int QXBoxText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfValue<JxBox>(
        parameter, buffer, parse,
        [](const JxBox& box, JxString& text) {
            text.PrintFormatted("(%g,%g,%g),(%g,%g,%g)", box.min.x, box.min.y, box.min.z, box.max.x,
                                box.max.y, box.max.z);
        },
        [](const char* text, JxBox& box) {
            std::sscanf(text, "(%f,%f,%f),(%f,%f,%f)", &box.min.x, &box.min.y, &box.min.z, &box.max.x,
                        &box.max.y, &box.max.z);
        });
}

int QXColorText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfValue<JxColor>(
        parameter, buffer, parse,
        [](const JxColor& color, JxString& text) {
            // Components are cut to whole steps, not rounded: 0.5 becomes 127.5 and is shown as
            // 127. Values above 1 are shown as more than 255.
            text.PrintFormatted("%d,%d,%d,%d", ToInteger(color.r * 255.0f), ToInteger(color.g * 255.0f),
                                ToInteger(color.b * 255.0f), ToInteger(color.a * 255.0f));
        },
        [](const char* text, JxColor& color) {
            // Missing parts count as 0, alpha included: "255,0,0" is stored as red with alpha 0.
            int parts[4] = {};
            std::sscanf(text, "%d,%d,%d,%d", &parts[0], &parts[1], &parts[2], &parts[3]);
            const auto toUnit = [](int part) { return static_cast<float>(part) / 255.0f; };
            color = {toUnit(parts[0]), toUnit(parts[1]), toUnit(parts[2]), toUnit(parts[3])};
        });
}

int QXMatrixText(QXParameter* parameter, char* buffer, bool parse)
{
    struct Matrix
    {
        float m[4][4] = {};
    };
    return TextOfValue<Matrix>(
        parameter, buffer, parse,
        [](const Matrix& matrix, JxString& text) {
            // Keeps rounding noise such as -4.4e-08 out of the text. The stored matrix isn't
            // changed.
            const auto shown = [](float element) {
                return std::fabs(element) < VisibleMatrixElement ? 0.0f : element;
            };
            // One bracketed group for each row, with nothing between the groups; the format used
            // for parsing expects the same.
            for (const auto& row : matrix.m) {
                JxString part;
                part.PrintFormatted("[%g,%g,%g,%g]", shown(row[0]), shown(row[1]), shown(row[2]),
                                    shown(row[3]));
                text.AppendString(part);
            }
        },
        [](const char* text, Matrix& matrix) {
            auto& m = matrix.m;
            // Elements are filled row by row up to the first mismatch, and those after it stay 0.
            std::sscanf(text, "[%f,%f,%f,%f][%f,%f,%f,%f][%f,%f,%f,%f][%f,%f,%f,%f]", &m[0][0], &m[0][1],
                        &m[0][2], &m[0][3], &m[1][0], &m[1][1], &m[1][2], &m[1][3], &m[2][0], &m[2][1],
                        &m[2][2], &m[2][3], &m[3][0], &m[3][1], &m[3][2], &m[3][3]);
        });
}

// Handled without TextOfValue because the size of a string varies, while that helper works on a
// type of fixed size.
int QXStringText(QXParameter* parameter, char* buffer, bool parse)
{
    if (parameter == nullptr)
        return 0;
    if (parse) {
        // The terminator is stored as part of the value: "abc" takes 4 bytes.
        if (buffer != nullptr)
            parameter->StoreValue(buffer, static_cast<int>(std::strlen(buffer)) + 1);
        return 0;
    }
    const auto* value = static_cast<const char*>(parameter->ReadValueAddress(false));
    const int size = parameter->GetDataSize();
    // An empty value has to be sorted out before its last byte is looked at below.
    if (value == nullptr || size == 0)
        return WriteNothing(buffer);
    // Values from elsewhere may lack the terminator, which then stands behind them.
    const int length = value[size - 1] == 0 ? size : size + 1;
    if (buffer != nullptr)
        std::memcpy(buffer, value, static_cast<std::size_t>(length));
    return length;
}

int QXEnumText(QXParameter* parameter, char* buffer, bool parse)
{
    QXParameterManager* const manager =
        parameter != nullptr ? parameter->GetContext()->GetParameterManager() : nullptr;
    // Must come before the description is fetched, so that types registered since the last refresh
    // have their names.
    if (manager != nullptr && parameter->GetTypeGuid() == QXParameterTypes::RegisteredParameter)
        manager->RefreshRegisteredParameterEnum();
    const QXValueList* entries =
        manager != nullptr ? manager->GetEnumDescription(parameter->GetTypeIndex()) : nullptr;
    // Types without a list of entries are shown and parsed as plain numbers; a null parameter also
    // takes this way and is answered with 0 there.
    if (entries == nullptr)
        return QXIntegerText(parameter, buffer, parse);
    // Values and texts without an entry stay numbers.
    return TextOfValue<std::int32_t>(
        parameter, buffer, parse,
        [entries](std::int32_t value, JxString& text) {
            // Names and values are parallel lists, so a position in one serves for the other.
            const int entry = entries->values.IndexOf(value);
            if (entry >= 0)
                text = entries->names[entry];
            else
                text.PrintFormatted("%d", value);
        },
        [entries](const char* text, std::int32_t& value) {
            // Compares the whole text, with case, in contrast to the names of flags.
            const auto isNamed = [text](const JxString& name) { return std::strcmp(name.CStr(), text) == 0; };
            const JxString* name = std::find_if(entries->names.begin(), entries->names.end(), isNamed);
            if (name != entries->names.end())
                value = entries->values[static_cast<int>(name - entries->names.begin())];
            else
                std::sscanf(text, "%d", &value);
        });
}

// Shows the names of the flags that are set, separated by commas, and parses such a list by
// combining the values of its names. Parsing starts from 0, so flags that aren't named in the text
// are cleared.
int QXFlagsText(QXParameter* parameter, char* buffer, bool parse)
{
    const QXValueList* entries =
        parameter != nullptr
            ? parameter->GetContext()->GetParameterManager()->GetFlagsDescription(parameter->GetTypeIndex())
            : nullptr;
    if (entries == nullptr)
        return QXIntegerText(parameter, buffer, parse);
    return TextOfValue<std::int32_t>(
        parameter, buffer, parse,
        [entries](std::int32_t value, JxString& text) {
            for (int i = 0; i < entries->names.Count(); ++i) {
                // A name may stand for several flags.
                const std::int32_t bits = entries->values[i];
                // An entry of 0 would match every value and is left out. A combined entry appears
                // once all its bits are set: with A = 1, B = 2 and Both = 3, the value 3 reads
                // "A,B,Both", which parses back to 3.
                if (bits == 0 || (bits & value) != bits)
                    continue;
                if (!text.IsEmpty())
                    text.AppendChar(',');
                text.AppendString(entries->names[i]);
            }
        },
        // An empty piece ends the list.
        [entries](const char* text, std::int32_t& value) {
            // Takes one piece up to the next comma in each round. In "A,,B" the second piece is
            // empty, so B isn't read.
            for (std::size_t length; (length = std::strcspn(text, ",")) > 0;) {
                const JxString name = Piece(text, length);
                // Case doesn't matter, and a name that no entry has adds nothing.
                for (int i = 0; i < entries->names.Count(); ++i) {
                    if (entries->names[i].CompareIgnoringCase(name) == 0)
                        value |= entries->values[i];
                }
                text += length;
                // Steps over a comma but stays on the terminator, where the next piece has length
                // 0 and the loop ends.
                if (*text == ',')
                    ++text;
            }
        });
}

int QXStructText(QXParameter* parameter, char* buffer, bool parse)
{
    constexpr int NoDescription = -1;

    if (parameter == nullptr)
        return 0;
    const QXStructParameterView view(parameter, false);
    // Callers can tell this answer, -1, from the 0 that means nothing to show. It is given for
    // parsing too.
    if (view.GetMemberCount() == 0)
        return NoDescription;
    if (!parse) {
        JxString text;
        // An empty text can't serve as the sign of the first member, because that member's own
        // text may be empty and still needs a separator after it.
        bool first = true;
        for (int i = 0; i < view.GetMemberCount(); ++i) {
            QXParameter* member = view.GetMember(i);
            if (member == nullptr)
                continue;
            if (!first)
                text.AppendChar(';');
            first = false;
            text.AppendString(MemberText(*member));
        }
        return WriteText(text, buffer);
    }
    const char* text = buffer;
    // Pieces are handed out by position. In "1;;3" the second member keeps its value, and a text
    // that ends early leaves the remaining members unchanged, as does a null buffer.
    for (int i = 0; text != nullptr && i < view.GetMemberCount(); ++i) {
        const std::size_t length = std::strcspn(text, ";");
        QXParameter* member = view.GetMember(i);
        if (member != nullptr && length > 0)
            member->ParseValueText(Piece(text, length).CStr());
        // Null marks the end of the text. Otherwise the next piece begins one character behind the
        // separator.
        text = text[length] == 0 ? nullptr : text + length + 1;
    }
    return 0;
}

/// Values that are numbers or ids of something with a name: `nameOf(value)` may be null.
template <class NameOf, class Find>
static int TextOfNamed(QXParameter* parameter, char* buffer, bool parse, NameOf nameOf, Find find)
{
    if (parameter == nullptr)
        return 0;
    if (!parse) {
        // Without a name the buffer becomes an empty string and the answer is 0, not 1, so that it
        // differs from a name that is empty.
        const char* name = nameOf(ReadValue<std::int32_t>(parameter));
        return name != nullptr ? WriteText(name, buffer) : WriteNothing(buffer);
    }
    if (buffer != nullptr) {
        // Whatever the search answers is stored, so its value for an unknown name replaces the old
        // one.
        const std::int32_t value = find(buffer);
        parameter->StoreValue(&value, sizeof(value));
    }
    return 0;
}

int QXMessageText(QXParameter* parameter, char* buffer, bool parse)
{
    // A function instead of a plain variable, because the parameter may be null; TextOfNamed
    // checks that before it calls either of the functions that use the manager.
    const auto manager = [parameter] { return parameter->GetContext()->GetMessageManager(); };
    return TextOfNamed(
        parameter, buffer, parse, [&](int type) { return manager()->GetMessageTypeName(type); },
        [&](const char* name) { return manager()->RegisterMessageType(name); });
}

int QXAttributeText(QXParameter* parameter, char* buffer, bool parse)
{
    // Deferred for the same reason as in QXMessageText: the parameter is checked first.
    const auto manager = [parameter] { return parameter->GetContext()->GetAttributeManager(); };
    return TextOfNamed(
        parameter, buffer, parse, [&](int type) { return manager()->GetAttributeName(type); },
        [&](const char* name) { return manager()->GetAttributeTypeByName(name); });
}

int QXObjectText(QXParameter* parameter, char* buffer, bool parse)
{
    return TextOfNamed(
        parameter, buffer, parse,
        [&](int id) {
            const QXObject* object = parameter->GetContext()->GetObject(static_cast<QXObjectId>(id));
            // An id whose object no longer exists has no name, so it is shown as nothing.
            return object != nullptr ? object->GetName() : nullptr;
        },
        [&](const char* name) {
            // The search is limited to the class that the parameter's type names, so an object of
            // an unrelated class with the same name isn't taken. Without a match, 0 is stored.
            const QXObject* object =
                parameter->GetContext()->FindObjectByNameAndBaseClass(name, parameter->GetTypeClassId());
            return static_cast<std::int32_t>(object != nullptr ? object->GetId() : 0);
        });
}

int QXCollectionText(QXParameter* parameter, char* buffer, bool parse)
{
    // May come before the null check because QXGetCollection accepts null itself.
    const QXObjectIdArray* ids = QXGetCollection(parameter);
    // A collection can't be set from text; parsing leaves it as it is.
    if (parameter == nullptr || parse)
        return 0;
    JxString text;
    // Gives the number of ids, those set to 0 by QXCheckCollection included, as in "3 Elements".
    text.PrintFormatted("%d Elements", ids != nullptr ? ids->Count() : 0);
    return WriteText(text, buffer);
}

/*
 * Compares, searches and edits zero-terminated texts that carry their length. Edits that may need
 * a larger buffer go through MakeRoom, which swaps one in and hands back the old one; SetLength
 * then writes the final zero byte. Searches go by the stored length and can pass zero bytes, while
 * comparison and hashing stop at the first one.
 */
#include "mathlib/containers/JxString.h"

#include "mathlib/memory/JxMemoryPools.h"
#include "platform/system/SystemLocale.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <string_view>

// Takes 64 bits so that callers can add lengths without overflow. The negative count of a failed
// print is refused too.
static bool Fits(std::int64_t length)
{
    return length >= 0 && length <= JxString::MaxLength;
}

static std::string_view View(const JxStringRef& text)
{
    return {text.begin(), static_cast<std::size_t>(text.Length())};
}

static int PositionOrNone(std::size_t found)
{
    return found == std::string_view::npos ? -1 : static_cast<int>(found);
}

JxStringRef::JxStringRef(const char* text)
    : text(text), length(text ? static_cast<int>(std::min<std::size_t>(std::strlen(text), INT32_MAX)) : 0)
{}

int JxStringRef::Compare(JxStringRef other) const
{
    if (length == 0)
        return -other.length;
    if (other.length == 0)
        return length;
    const char* a = text;
    const char* b = other.text;
    // Equal words are skipped whole. One with a zero byte in it may end the text, so it is left to the loop
    // below.
    for (int words = std::min(length, other.length) / 4; words > 0; --words, a += 4, b += 4) {
        std::uint32_t wordA, wordB;
        std::memcpy(&wordA, a, 4);
        std::memcpy(&wordB, b, 4);
        // Subtracting 1 from each byte sets the top bit of a zero byte: 0x41004242 gives
        // 0x3FFF4141, and the two masks leave 0x00800000.
        const bool hasZeroByte = ((wordA - 0x01010101u) & ~wordA & 0x80808080u) != 0;
        if (wordA != wordB || hasZeroByte)
            break;
    }
    for (; *a == *b && *a != 0; ++a, ++b) {
    }
    // A prefix comes first: "ab" against "abc" ends at the final zero byte and gives 0 - 99 = -99.
    return static_cast<signed char>(*a) - static_cast<signed char>(*b);
}

int JxStringRef::CompareIgnoringCase(JxStringRef other) const
{
    if (length == 0)
        return -other.length;
    if (other.length == 0)
        return length;
    const auto lower = [](char c) { return static_cast<signed char>(JxLowerCase(c)); };
    const char* a = text;
    const char* b = other.text;
    for (; lower(*a) == lower(*b) && *a != 0; ++a, ++b) {
    }
    return lower(*a) - lower(*b);
}

int JxStringRef::FindCharFrom(char c, int start) const
{
    return PositionOrNone(View(*this).find(c, start));
}

int JxStringRef::FindTextFrom(JxStringRef other, int start) const
{
    return other.IsEmpty() ? -1 : PositionOrNone(View(*this).find(View(other), start));
}

int JxStringRef::FindLastCharBefore(char c, int end) const
{
    // An end of -1 becomes the largest size_t, which substr cuts to the text's length.
    return PositionOrNone(View(*this).substr(0, end).rfind(c));
}

std::uint32_t JxHashString(const char* text)
{
    std::uint32_t hash = 0;
    // The value wraps at 32 bits; "ab" gives 97 * 5 + 98 = 583. The cast gives bytes above 127 the
    // same hash whether char is signed or not.
    for (; text && *text; ++text)
        hash = hash * 5 + static_cast<signed char>(*text);
    return hash;
}

JxString::JxString(JxStringRef other)
{
    AssignString(other);
}

JxString::JxString(const char* text, int count)
{
    if (text && *text)
        AssignText(text, count == 0 ? JxStringRef(text).Length() : count);
}

JxString::JxString(int size)
{
    if (size > 0)
        AssignBytes(nullptr, size - 1);
}

JxString::~JxString()
{
    JxMemoryPools::Free(Data());
}

// The old buffer is answered when a new one took its place, so that a text which lies in it can still be
// copied.
JxString JxString::MakeRoom(int count)
{
    JxString other;
    if (allocated > count)
        return other;
    other.text = static_cast<char*>(JxMemoryPools::Allocate(count + 1));
    if (!other.text)
        throw std::bad_alloc();
    other.allocated = count + 1;
    other.length = length;
    // The old text fits, as this point is reached only when count is at least the old allocation.
    // Without a buffer, CStr gives the empty text and just its zero byte is copied.
    std::memcpy(other.Data(), CStr(), length + 1);
    Swap(other);
    return other;
}

void JxString::SetLength(int newLength)
{
    length = newLength;
    Data()[length] = 0;
}

void JxString::EnsureCapacity(int count)
{
    if (Fits(count))
        MakeRoom(count);
}

void JxString::AssignText(const char* newText, int count)
{
    // A zero or unfit count empties the string but keeps its buffer; a string without one stays
    // without.
    if (count != 0 && Fits(count))
        AssignBytes(newText, count);
    else if (text)
        SetLength(0);
}

void JxString::AssignBytes(const void* bytes, int count)
{
    if (!Fits(count))
        return;
    // Must live until the bytes are copied, though nothing reads it by name: the source may lie in
    // the buffer it now owns. When the buffer stayed, source and target may overlap, hence
    // memmove.
    const JxString replaced = MakeRoom(count);
    if (bytes)
        std::memmove(Data(), bytes, count);
    else
        std::memset(Data(), 0, count);
    SetLength(count);
}

void JxString::AssignTailOf(JxStringRef other, int start)
{
    assert(start >= 0 && start <= other.Length());
    AssignText(other.CStr() + start, other.Length() - start);
}

JxString JxString::ExtractRange(int position, int count) const
{
    assert(position >= 0);
    const int rest = length - position;
    JxString range;
    range.AssignText(CStr() + position, count == 0 ? rest : std::min(count, rest));
    return range;
}

void JxString::KeepRange(int start, int count)
{
    assert(start >= 0);
    // Unlike in ExtractRange, a count of 0 empties the string.
    AssignText(CStr() + start, std::min(count, length - start));
}

void JxString::RemoveRange(int position, int count)
{
    assert(position >= 0 && count >= 0 && count <= length - position);
    if (count == 0)
        return; // there may be no buffer
    std::memmove(Data() + position, text + position + count, length - position - count);
    SetLength(length - count);
}

void JxString::Append(const char* added, int count)
{
    if (count == 0 || !Fits(std::int64_t{length} + count))
        return;
    const JxString replaced = MakeRoom(length + count);
    // Here memcpy will do: a part of this string ends before the place written to, or lies in the
    // replaced buffer.
    std::memcpy(Data() + length, added, count);
    SetLength(length + count);
}

void JxString::AppendString(JxStringRef added)
{
    Append(added.CStr(), added.Length());
}

void JxString::AppendChar(char c)
{
    Append(&c, 1);
}

void JxString::AppendInt(int value)
{
    char digits[16];
    Append(digits, static_cast<int>(std::to_chars(digits, std::end(digits), value).ptr - digits));
}

void JxString::AppendFloat(float value)
{
    // Enough for the largest float: sign, 39 digits, point and 6 decimals make 47.
    char digits[64];
    const auto result = std::to_chars(digits, std::end(digits), value, std::chars_format::fixed, 6);
    Append(digits, static_cast<int>(result.ptr - digits));
}

void JxString::PrintFormatted(const char* format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    PrintFormattedList(format, arguments);
    va_end(arguments);
}

void JxString::PrintFormattedList(const char* format, std::va_list arguments)
{
    const SystemPlainNumbers plainNumbers;
    for (int size = std::max(allocated, 512);;) {
        const JxScratchBuffer scratch(size);
        std::va_list again;
        // vsnprintf uses up its argument list, and a second round may need it.
        va_copy(again, arguments);
        const int count = std::vsnprintf(static_cast<char*>(scratch.Data()), size, format, again);
        va_end(again);
        if (!Fits(count))
            return;
        // An output of 600 characters doesn't fit 512 bytes, so the next round runs with 601.
        // Printing to scratch lets arguments point into this string.
        if (count < size)
            return AssignText(static_cast<char*>(scratch.Data()), count);
        size = count + 1;
    }
}

void JxString::MakeUppercase()
{
    std::transform(begin(), end(), Data(), JxUpperCase);
}

void JxString::MakeLowercase()
{
    std::transform(begin(), end(), Data(), JxLowerCase);
}

int JxString::ReplaceEvery(JxStringRef pattern, JxStringRef replacement)
{
    int count = 0;
    // An empty pattern is never found, so it can't loop here. Going on behind each match makes
    // "aaa" hold "aa" once.
    for (int at = FindTextFrom(pattern); at >= 0; at = FindTextFrom(pattern, at + pattern.Length()))
        ++count;
    const std::int64_t newLength = length + std::int64_t{count} * (replacement.Length() - pattern.Length());
    if (count == 0 || !Fits(newLength))
        return 0;

    JxString replaced;
    replaced.EnsureCapacity(static_cast<int>(newLength));
    int copied = 0;
    for (int at = FindTextFrom(pattern); at >= 0; at = FindTextFrom(pattern, copied)) {
        replaced.Append(text + copied, at - copied);
        replaced.AppendString(replacement);
        copied = at + pattern.Length();
    }
    replaced.Append(text + copied, length - copied);
    // Until here the own text is untouched, so pattern and replacement may be parts of it.
    Swap(replaced);
    return count;
}

void JxString::BlankInvalidPathChars()
{
    const auto isLetter = [](char c) { return (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z'); };
    // In "C:\a?b" the colon stays and the question mark turns blank; in "C:ab" no slash follows,
    // so the colon goes too.
    const bool hasDrive = length > 3 && isLetter(text[0]) && (text[2] == '\\' || text[2] == '/');
    for (int i = 0; i < length; ++i) {
        const bool isDriveColon = hasDrive && i == 1 && text[i] == ':';
        if (!isDriveColon && std::string_view("\"*<>?|:").find(text[i]) != std::string_view::npos)
            Data()[i] = ' ';
    }
}

#pragma once

#include "mathlib/containers/JxArray.h"

#include <cassert>
#include <compare>
#include <cstdarg>
#include <cstdint>
#include <iosfwd>

// The letters a to z alone, in every locale: names and keywords are the same for all users.
constexpr char JxLowerCase(char c)
{
    return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}
constexpr char JxUpperCase(char c)
{
    return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
}

/// A borrowed text that ends with a zero byte, and its length. Every JxString is one. Its comparison is the
/// order and the equality of all texts in the system.
class JxStringRef
{
public:
    JxStringRef() = default;
    /// Null counts as the empty text.
    JxStringRef(const char* text);

    /// Never null.
    const char* CStr() const { return text ? text : ""; }
    int Length() const { return length; }
    bool IsEmpty() const { return length == 0; }

    const char* begin() const { return text; }
    const char* end() const { return text + length; }
    char operator[](int index) const
    {
        assert(index >= 0 && index < length);
        return text[index];
    }

    /// Negative, 0 or positive. Bytes above 127 count as negative; the empty text comes before all others.
    int Compare(JxStringRef other) const;
    /// The same after both texts were made lowercase.
    int CompareIgnoringCase(JxStringRef other) const;

    friend bool operator==(JxStringRef a, JxStringRef b) { return a.Compare(b) == 0; }
    friend std::weak_ordering operator<=>(JxStringRef a, JxStringRef b) { return a.Compare(b) <=> 0; }

    template <class Traits>
    friend std::basic_ostream<char, Traits>& operator<<(std::basic_ostream<char, Traits>& stream,
                                                        const JxStringRef& text)
    {
        return stream.write(text.CStr(), text.Length());
    }

    /// Position of the first such character at or after `start`, -1 when there is none.
    int FindCharFrom(char c, int start = 0) const;
    /// Position of the other text's first occurrence at or after `start`; -1 when there is none or a text is
    /// empty.
    int FindTextFrom(JxStringRef other, int start = 0) const;
    /// Position of the last such character before `end`, -1 when there is none. An `end` of -1 means the
    /// whole text.
    int FindLastCharBefore(char c, int end = -1) const;

protected:
    const char* text = nullptr;
    int length = 0;
};

/// Hash of a text up to its first zero byte; 0 for null.
std::uint32_t JxHashString(const char* text);

/// A text that owns its buffer. Buffers grow to just what is needed: whoever builds a long text piece by
/// piece reserves with EnsureCapacity first. A change that would make the text longer than MaxLength does
/// nothing. Any text given to an operation may be a part of the string itself.
class JxString : public JxStringRef
{
public:
    static constexpr int MaxLength = 0xFFFFFFE;

    JxString() = default;
    JxString(JxStringRef other);
    /// The first `count` characters, or all up to the zero byte when `count` is 0.
    JxString(const char* text, int count = 0);
    /// `size` - 1 zero bytes to be filled through Data. Cut the string to its text afterwards with KeepRange.
    explicit JxString(int size);
    JxString(const JxString& other) : JxString(static_cast<const JxStringRef&>(other)) {}
    JxString(JxString&& other) noexcept { Swap(other); }
    ~JxString();

    JxString& operator=(const JxString& other) { return *this = static_cast<const JxStringRef&>(other); }
    JxString& operator=(JxString&& other) noexcept
    {
        Swap(other);
        return *this;
    }
    JxString& operator=(JxStringRef other)
    {
        AssignString(other);
        return *this;
    }
    JxString& operator=(const char* other) { return *this = JxStringRef(other); }

    /// The buffer, null while there is none.
    char* Data() { return const_cast<char*>(text); }
    using JxStringRef::operator[];
    char& operator[](int index)
    {
        assert(index >= 0 && index < length);
        return Data()[index];
    }

    /// Makes room for so many characters.
    void EnsureCapacity(int count);

    /// Takes the first `count` characters; none when they are too many.
    void AssignText(const char* newText, int count);
    void AssignCString(const char* newText) { AssignString(newText); }
    void AssignString(JxStringRef other) { AssignText(other.CStr(), other.Length()); }
    /// Takes `count` bytes, zero bytes among them; all zero when `bytes` is null.
    void AssignBytes(const void* bytes, int count);
    /// Takes the other's characters from `start` to its end.
    void AssignTailOf(JxStringRef other, int start);

    /// A copy of `count` characters from `position`, or of all up to the end when `count` is 0.
    JxString ExtractRange(int position, int count = 0) const;
    /// Cuts the string to `count` characters from `start`.
    void KeepRange(int start, int count);
    void RemoveRange(int position, int count);

    void AppendText(const char* added) { AppendString(added); }
    void AppendString(JxStringRef added);
    void AppendChar(char c);
    void AppendInt(int value);
    /// With six decimals.
    void AppendFloat(float value);

    /// Sets the string as printf prints, with a decimal point in every locale.
    [[gnu::format(printf, 2, 3)]] void PrintFormatted(const char* format, ...);
    [[gnu::format(printf, 2, 0)]] void PrintFormattedList(const char* format, std::va_list arguments);

    void MakeUppercase();
    void MakeLowercase();
    /// Replaces every occurrence from left to right and answers their number.
    int ReplaceEvery(JxStringRef pattern, JxStringRef replacement);
    /// Blanks what can't stand in a file name, except the colon behind a drive letter.
    void BlankInvalidPathChars();

    void Swap(JxString& other) noexcept
    {
        std::swap(text, other.text);
        std::swap(length, other.length);
        std::swap(allocated, other.allocated);
    }

private:
    JxString MakeRoom(int count);
    void SetLength(int newLength);
    void Append(const char* added, int count);

    int allocated = 0; // bytes of the buffer, final zero included
};

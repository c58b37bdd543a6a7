/*
 * Checks the string class through tables of inputs and results: comparing, replacing, cutting,
 * searching, formatting and cleaning paths, and then the tokenizer. Null texts count as empty ones
 * throughout. Two rules recur: an argument may point into the string that is being changed, and a
 * change that would grow too long leaves the string as it was.
 */
#include "mathlib/containers/JxString.h"

#include "mathlib/containers/JxStringTokenizer.h"

#include <gtest/gtest.h>

#include <vector>

static int Sign(int value)
{
    return (value > 0) - (value < 0);
}

TEST(JxString, ComparesBytesAsSigned)
{
    // If one side is empty, the result is the difference of the lengths, 0 - 3 = -3. Otherwise it
    // is the difference of the first unequal bytes, where the end counts as 0. Bytes are signed:
    // 0xE9 is 233 - 256 = -23, so a text that goes on with it sorts before the shorter one.
    const struct
    {
        const char* left;
        const char* right;
        int exact;
        int ignoringCase;
    } cases[] = {
        {"", "", 0, 0},
        {nullptr, "abc", -3, -3},
        {"abc", "", 3, 3},
        {"b", "a", 1, 1},
        {"ab", "abc", -'c', -'c'},
        {"ABC", "abc", 'A' - 'a', 0},
        {"name of a thing", "name of a thinG", 'g' - 'G', 0},
        {"name of a thing", "name of a\xE9thing", ' ' - (0xE9 - 256), ' ' - (0xE9 - 256)},
        {"z\xE9", "z", 0xE9 - 256, 0xE9 - 256},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << "'" << JxStringRef(c.left).CStr() << "' and '" << c.right << "'");
        const JxString left = c.left;
        const JxString right = c.right;
        EXPECT_EQ(left.Compare(right), c.exact);
        // The other way round only the sign is compared.
        EXPECT_EQ(Sign(right.Compare(left)), -Sign(c.exact));
        EXPECT_EQ(left.CompareIgnoringCase(right), c.ignoringCase);
        EXPECT_EQ(left < right, c.exact < 0);
        EXPECT_EQ(left == right, c.exact == 0);
    }
}

TEST(JxString, EndsAtItsFirstZeroByteWhenCompared)
{
    JxString filled(64); // as after a call that writes a text into a buffer
    std::copy_n("some text", 9, filled.Data());
    // The 64 bytes include the closing zero, which leaves 63. Length goes by this number, while
    // comparing and hashing stop after the 9 characters of the text.
    EXPECT_EQ(filled.Length(), 63);
    EXPECT_EQ(filled, "some text");
    EXPECT_EQ(JxHashString(filled.CStr()), JxHashString("some text"));
}

TEST(JxString, TakesPartsOfItselfAsInput)
{
    JxString text = "0123456789";
    // The source lies in the buffer that grows, so it must survive a reallocation. The length goes
    // from 10 to 15, 25 and 45.
    for (int i = 0; i < 3; ++i)
        text.AppendText(text.CStr() + 5);
    EXPECT_EQ(text, "012345678956789567895678956789567895678956789");
    text.AppendString(text);
    EXPECT_EQ(text.Length(), 90);
    text = text.CStr() + 87;
    EXPECT_EQ(text, "789");
    text.PrintFormatted("%s-%s", text.CStr(), text.CStr());
    EXPECT_EQ(text, "789-789");
    // The string is searched and is also its own replacement: both 789 become 789-789, with the
    // old hyphen between them.
    EXPECT_EQ(text.ReplaceEvery(text.ExtractRange(0, 3), text), 2);
    EXPECT_EQ(text, "789-789-789-789");
}

TEST(JxString, ReplacesFromLeftToRight)
{
    // Matches don't overlap: aa is found in aaaaa at 0 and 2, and the last a remains. An empty
    // pattern matches nothing.
    const struct
    {
        const char* text;
        const char* pattern;
        const char* replacement;
        int count;
        const char* result;
    } cases[] = {
        {"aaaaa", "aa", "b", 2, "bba"}, {"axbx", "x", "yz", 2, "ayzbyz"}, {"xaxbx", "x", "y", 3, "yayby"},
        {"xxx", "x", "", 3, ""},        {"abc", "x", "yz", 0, "abc"},     {"abc", "", "x", 0, "abc"},
        {"", "a", "b", 0, ""},
    };
    for (const auto& c : cases) {
        JxString text = c.text;
        EXPECT_EQ(text.ReplaceEvery(c.pattern, c.replacement), c.count) << c.text;
        EXPECT_EQ(text, c.result);
    }
}

TEST(JxString, StaysAsItIsWhenAChangeWouldBeTooLong)
{
    // 2^20 replacements by 4097 characters: the new length passes 32 bits.
    JxString text;
    text.AssignBytes(std::vector<char>(1 << 20, 'x').data(), 1 << 20);
    JxString replacement(4098);
    // The new length is 2^20 * 4097 = 2^32 + 2^20. Cut to 32 bits it would be 2^20 and look valid,
    // so it has to be checked before it is cut.
    EXPECT_EQ(text.ReplaceEvery("x", replacement), 0);
    // The length must be refused before any byte is read, as the source has just two.
    text.AssignBytes("y", JxString::MaxLength + 1);
    text.EnsureCapacity(JxString::MaxLength + 1);
    EXPECT_EQ(text.Length(), 1 << 20);
    EXPECT_EQ(text[0], 'x');
    EXPECT_TRUE(JxString("y", JxString::MaxLength + 1).IsEmpty());
}

TEST(JxString, CutsRangesToWhatIsThere)
{
    // The last case would overflow if start and count were added as int: 1 + 0x7fffffff.
    const struct
    {
        int start;
        int count;
        const char* kept;
    } cases[] = {{2, 10, "cdef"}, {0, 2, "ab"}, {6, 1, ""}, {9, 1, ""}, {1, 0x7fffffff, "bcdef"}};
    for (const auto& c : cases) {
        JxString text = "abcdef";
        EXPECT_EQ(text.ExtractRange(c.start, c.count), c.kept);
        text.KeepRange(c.start, c.count);
        EXPECT_EQ(text, c.kept);
    }
    JxString text = "abcdef";
    text.RemoveRange(1, 3);
    EXPECT_EQ(text, "aef");
    text.AssignTailOf(text, 1);
    EXPECT_EQ(text, "ef");
}

TEST(JxString, FindsCharactersAndTexts)
{
    const JxString path = "a/b/c";
    EXPECT_EQ(path.FindLastCharBefore('/'), 3);
    // The limit itself is left out: there is a slash at 3, but a search before 3 finds the one at
    // 1.
    EXPECT_EQ(path.FindLastCharBefore('/', 3), 1);
    EXPECT_EQ(path.FindLastCharBefore('/', 1), -1);
    EXPECT_EQ(path.FindCharFrom('/', 2), 3);
    EXPECT_EQ(path.FindTextFrom("/c", 1), 3);
    EXPECT_EQ(path.FindTextFrom(""), -1);
    EXPECT_EQ(JxString().FindCharFrom('a'), -1);
}

TEST(JxString, PrintsTextsOfAnyLength)
{
    JxString text;
    text.PrintFormatted("%d %.2f %2000s|", -5, 1.5, "right");
    // The numbers and their spaces take 8 characters, the padded word 2000 and the bar 1.
    EXPECT_EQ(text.Length(), 2009);
    EXPECT_EQ(text.ExtractRange(0, 8), "-5 1.50 ");
    EXPECT_EQ(text.ExtractRange(2003), "right|");
    text = "x";
    text.AppendInt(-5);
    text.AppendChar(' ');
    text.AppendFloat(0.1f);
    text.AppendText(nullptr);
    EXPECT_EQ(text, "x-5 0.100000");
}

TEST(JxString, BlanksWhatCannotStandInAPath)
{
    // A colon stays only after a single letter at the start, with a slash and something more
    // behind it. Blanks replace characters one for one, so the length is kept.
    const struct
    {
        const char* path;
        const char* result;
    } cases[] = {
        {"C:\\data\\a?.txt", "C:\\data\\a .txt"},
        {"d:/a:b", "d:/a b"},
        {"C:\\", "C \\"},
        {"1:\\x", "1 \\x"},
        {"C:name", "C name"},
        {"\"a\"*<b>|c", " a   b  c"},
    };
    for (const auto& c : cases) {
        JxString path = c.path;
        path.BlankInvalidPathChars();
        EXPECT_EQ(path, c.result) << c.path;
    }
}

TEST(JxStringTokenizer, SkipsEmptyTokens)
{
    const struct
    {
        const char* text;
        const char* delimiters;
        std::vector<JxString> tokens;
    } cases[] = {
        {"a;;b;", ";", {"a", "b"}},
        {";, one,two;", " ,;", {"one", "two"}},
        {";;", ";", {}},
        {"a;b", "", {"a;b"}},
        {nullptr, ";", {}},
    };
    for (const auto& c : cases) {
        JxString text = c.text;
        JxStringTokenizer tokenizer(text, c.delimiters);
        std::vector<JxString> tokens;
        // Null asks for the first token; after that, the last token tells where to go on.
        for (const char* token = tokenizer.NextToken(nullptr); token; token = tokenizer.NextToken(token))
            tokens.emplace_back(token);
        EXPECT_EQ(tokens, c.tokens);
    }
}

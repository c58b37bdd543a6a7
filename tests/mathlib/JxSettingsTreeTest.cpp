/*
 * Writes settings trees to files in a temporary folder, reads them back and compares the results.
 * Describe flattens a tree into one line of text, so that names, values and order are compared at
 * once. FillAtRandom builds the trees for the round trip, while the other tests pin down the
 * file's text and the reader's errors.
 */
#include "mathlib/files/JxSettingsTree.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

namespace {

/// Everything in a section, in its order.
std::string Describe(const JxSettingsSection& section)
{
    // The text nests as the tree does, entries before children: a root with x=1 and an empty child
    // s gives root{x=1;s{}}.
    std::string text = std::string(section.Name()) + "{";
    for (int i = 0; i < section.CountEntries(); ++i)
        text += std::string(section.EntryAt(i)->Key()) + "=" + section.EntryAt(i)->Value() + ";";
    for (int i = 0; i < section.CountChildren(); ++i)
        text += Describe(*section.ChildAt(i));
    return text + "}";
}

// Adds up to five entries and, while depth is left, up to three children. With 50 keys and 9
// section names to draw from, a name can come up twice in one parent.
void FillAtRandom(JxSettingsSection& section, std::mt19937& random, int depth)
{
    for (int i = static_cast<int>(random() % 6); i > 0; --i) {
        // About one value in three has up to 4999 characters; the others have at most 4, and 0
        // makes an empty value.
        const std::string value(random() % 3 == 0 ? random() % 5000 : random() % 5, 'v');
        section.SetEntry(("key " + std::to_string(random() % 50)).c_str(), value.c_str());
    }
    for (int i = static_cast<int>(random() % 4); i > 0 && depth > 0; --i)
        FillAtRandom(*section.FindOrCreateChild(("Section " + std::to_string(random() % 9)).c_str()), random,
                     depth - 1);
}

} // namespace

TEST(JxSettingsTree, ReadsBackWhatItWrote)
{
    const TempFolder folder;
    const std::string file = folder.File("settings");
    for (unsigned seed = 0; seed < 20; ++seed) {
        std::mt19937 random(seed);
        JxSettingsTree written(static_cast<std::uint16_t>(seed % 5));
        FillAtRandom(written.Root(), random, 4);
        ASSERT_TRUE(written.WriteFile(file.c_str()));

        // The reader gets 0 whatever the writer had, so reading must not depend on that number.
        JxSettingsTree read(0);
        int lines = 0;
        JxString message;
        ASSERT_TRUE(read.ReadFile(file.c_str(), lines, message)) << message.CStr();
        EXPECT_EQ(Describe(read.Root()), Describe(written.Root()));
    }
}

TEST(JxSettingsTree, WritesSectionsMovedIn)
{
    const TempFolder folder;
    JxSettingsTree tree(4);
    JxSettingsEntry* previous = nullptr;
    EXPECT_TRUE(tree.SetValue("a.b", "y", "1", &previous));
    EXPECT_EQ(previous, nullptr);
    // Setting a key again hands out its entry, still at place 0. An entry takes one line of the
    // file, so the line break is written as a space.
    EXPECT_TRUE(tree.SetValue("a.b", "y", "two\nlines", &previous));
    EXPECT_EQ(previous, JxSettingsTree::FindSection(tree.Root(), "a.b", true)->EntryAt(0));
    EXPECT_EQ(JxSettingsTree::FindSection(tree.Root(), "a.b", false), nullptr);
    tree.SetValue("a", "x", "1");
    tree.SetValue(nullptr, "k", "v");

    const std::string file = folder.File("settings");
    ASSERT_TRUE(tree.WriteFile(file.c_str()));
    EXPECT_EQ(TempFolder::Read(file), "k = v\n"
                                      "<a>\n"
                                      "    x = 1\n"
                                      "    <b>\n"
                                      "        y = two lines\n"
                                      "    </b>\n"
                                      "</a>\n");
    // On Linux, writing to this device fails for lack of space.
    EXPECT_FALSE(tree.WriteFile("/dev/full"));
}

TEST(JxSettingsTree, ReadsFilesAsPeopleWriteThem)
{
    const TempFolder folder;
    struct Case
    {
        std::string content;
        bool isRead;
        int lines;
        const char* message;
        const char* tree;
    };
    // On failure the count is that of the lines before the bad one, 3 for an error in the fourth,
    // and what they held stays in the tree. A second section s continues the first, so its x goes
    // from 1 to 2.
    for (const auto& [content, isRead, lines, message, expected] : {
             Case{"a = b = c", true, 1, "OK", "root{a=b = c;}"},
             Case{"# note\r\n\r\n<s>\r\n\tx = 1 \r\n</s>\r\n<s>\r\nx=2\r\n", true, 7, "OK", "root{s{x=2;}}"},
             Case{std::string("a = 1\0\nb = 2\n", 13), true, 2, "OK", "root{a=1;b=2;}"},
             Case{"</root>\nx=1\n", true, 2, "OK", "root{x=1;}"},
             Case{"<a> b>\n</a> b>\n<>\n", true, 3, "OK", "root{a> b{}{}}"},
             Case{"x=1\n\n<s>\n</t>\ny=1\n", false, 3, "closing bad section : t != s", "root{x=1;s{}}"},
             Case{"#\n<s\n", false, 1, "can't find end of section tag", "root{}"},
             Case{"x\n", false, 0, "can't find equal ('=') separator", "root{}"},
         }) {
        JxSettingsTree tree(4);
        int count = -1;
        JxString text;
        EXPECT_EQ(tree.ReadFile(folder.Write("settings", content).c_str(), count, text), isRead);
        EXPECT_EQ(count, lines) << content;
        EXPECT_STREQ(text.CStr(), message);
        EXPECT_EQ(Describe(tree.Root()), expected);
    }
}

TEST(JxSettingsTree, RefusesSectionsWithoutEnd)
{
    const TempFolder folder;
    std::string deep;
    for (int i = 0; i < 100000; ++i)
        deep += "<s>\n";
    JxSettingsTree tree(4);
    int lines = 0;
    JxString message;
    // Unclosed sections nest, so the reader must give up at some depth and name the new section
    // and its parent.
    EXPECT_FALSE(tree.ReadFile(folder.Write("settings", deep).c_str(), lines, message));
    EXPECT_STREQ(message.CStr(), "can't create subsection s in s");

    EXPECT_FALSE(tree.ReadFile(folder.File("missing").c_str(), lines, message));
    EXPECT_EQ(message.CStr(), "can't open file : " + folder.File("missing"));
}

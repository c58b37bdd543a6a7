/*
 * Tests the splitting and joining of paths, their conversion to URLs, and the folder functions
 * that touch the disk. The string tests are mostly tables of input and expected output, with the
 * length limits checked at their exact edge. The disk tests work inside a TempFolder. Two tests
 * change state of the whole process, the working folder and PATH, and put it back themselves.
 */
#include "mathlib/containers/JxString.h"
#include "mathlib/files/JxDirectories.h"
#include "mathlib/files/JxUrl.h"
#include "mathlib/files/QXPathSplitter.h"
#include "platform/system/SystemEnvironment.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

#include <string>

TEST(QXPathSplitter, FindsThePartsOfAPath)
{
    struct Case
    {
        const char *path, *drive, *directory, *name, *extension;
    };
    for (const auto& [path, drive, directory, name, extension] : {
             // Either slash ends the directory, and the extension starts at the last dot behind
             // it, so the dot in v1.2 does not count. Only a letter makes a drive: "1:x" is all
             // name.
             Case{"C:\\maps\\a.b.bmp", "C:", "\\maps\\", "a.b", ".bmp"},
             Case{"/usr/v1.2/file", "", "/usr/v1.2/", "file", ""},
             Case{"d:file.", "d:", "", "file", "."},
             Case{"1:x", "", "", "1:x", ""},
             Case{"folder\\", "", "folder\\", "", ""},
             Case{nullptr, "", "", "", ""},
         }) {
        const QXPathSplitter parts(path);
        EXPECT_STREQ(parts.DrivePart(), drive);
        EXPECT_STREQ(parts.DirectoryPart(), directory);
        EXPECT_STREQ(parts.NamePart(), name);
        EXPECT_STREQ(parts.ExtensionPart(), extension);
    }

    // This path has 1 + (JxMaxPath - 4) + 2 = JxMaxPath - 1 characters, which still fits. One more
    // and the name comes back empty.
    const std::string longest = "/" + std::string(JxMaxPath - 4, 'f') + "/n";
    EXPECT_EQ(QXPathSplitter(longest.c_str()).DirectoryPart(), longest.substr(0, JxMaxPath - 2));
    EXPECT_STREQ(QXPathSplitter((longest + "n").c_str()).NamePart(), "");
}

TEST(PathMaker, AddsTheSeparatorsThatAreMissing)
{
    // The drive gets its colon but no slash behind it, so the result stays relative to that
    // drive's folder.
    EXPECT_STREQ(PathMaker("C", "maps", "a", "bmp"), "C:maps\\a.bmp");
    EXPECT_STREQ(PathMaker("C:", "/maps/", "a", ".bmp"), "C:/maps/a.bmp");
    EXPECT_STREQ(PathMaker(nullptr, nullptr, "a.bmp", nullptr), "a.bmp");

    const std::string most(JxMaxPath - 3, 'd');
    // The result has 2 + (JxMaxPath - 3) + 3 = JxMaxPath + 2 characters, the most that is
    // accepted. The name "n" makes it one longer, and the whole path comes back empty rather than
    // cut.
    EXPECT_EQ(std::string(PathMaker("C", most.c_str(), "", "e")), "C:" + most + "\\.e");
    EXPECT_STREQ(PathMaker("C", most.c_str(), "n", "e"), "");
}

TEST(JxUrl, EscapesAndUnescapesPaths)
{
    // Only a path with a drive gets the scheme and forward slashes. A file URL, in capitals too,
    // passes unchanged, and in other URLs escaping stops at the question mark.
    for (const auto& [path, url] : {
             std::pair{"C:\\My Files\\a+b.png", "file://C:/My%20Files/a%2bb.png"},
             {"C:\\data\\a.png", "file://C:/data/a.png"},
             {"data/a.png", "data/a.png"},
             {"FILE://a b", "FILE://a b"},
             {"ftp://host/a b?c d\\e", "ftp://host/a%20b?c d\\e"},
         }) {
        JxString out;
        EXPECT_EQ(JxPathToUrl(path, out), 0);
        EXPECT_STREQ(out.CStr(), url);
    }
    JxString out("old");
    // A failure must also clear what the output string held before.
    EXPECT_EQ(JxPathToUrl(nullptr, out), -1);
    EXPECT_TRUE(out.IsEmpty());

    // A plus sign stays a plus, and a percent sign without two hex digits behind it is kept as
    // text.
    for (const auto& [url, text] : {std::pair{"%41%2f%2F+", "A//+"},
                                    {"100%", "100%"},
                                    {"%4", "%4"},
                                    {"%4g%zz", "%4g%zz"},
                                    {"%20", " "}}) {
        JxString plain(url);
        JxUnescapeUrl(plain);
        EXPECT_STREQ(plain.CStr(), text);
    }
}

TEST(JxDirectories, JoinsFolderAndFile)
{
    for (const auto& [folder, joined] :
         {std::pair{"C:/data", "C:/data\\f"}, {"data/", "data/f"}, {"data\\", "data\\f"}, {"", "f"}}) {
        JxString path(folder);
        // The folder argument points into the output string itself, so it has to be read before
        // the output is overwritten.
        JxJoinDirectoryAndFile(path, path.CStr(), "f");
        EXPECT_STREQ(path.CStr(), joined);
    }
}

TEST(JxDirectories, MakesTheFoldersOfAFile)
{
    const TempFolder temp;
    // The last part counts as the file and is not created; the backslash separates folders just as
    // the slash does.
    EXPECT_TRUE(JxCreatePathDirectories((temp.path / "a\\b/c.txt").c_str()));
    EXPECT_TRUE(std::filesystem::is_directory(temp.path / "a/b"));
    EXPECT_FALSE(std::filesystem::exists(temp.path / "a/b/c.txt"));

    temp.Write("file", "");
    // A plain file stands where a folder is needed, so the call has to fail.
    EXPECT_FALSE(JxCreatePathDirectories((temp.path / "file/b/c.txt").c_str()));

    const std::filesystem::path before = std::filesystem::current_path();
    // A relative path is resolved against the working folder, which the whole process shares. The
    // check in between is an EXPECT, so a failure does not skip the way back.
    std::filesystem::current_path(temp.path);
    EXPECT_TRUE(JxCreatePathDirectories("r/f"));
    std::filesystem::current_path(before);
    EXPECT_TRUE(std::filesystem::is_directory(temp.path / "r"));
}

TEST(JxDirectories, DeletesATreeButNotWhatLinksLeadTo)
{
    const TempFolder temp;
    std::filesystem::create_directories(temp.path / "outside");
    std::filesystem::create_directories(temp.path / "tree/deep");
    temp.Write("outside/kept", "");
    temp.Write("tree/deep/gone", "");
    // One link lies inside the tree, the other is itself the folder to delete. In both cases the
    // contents of "outside" must survive.
    std::filesystem::create_directory_symlink(temp.path / "outside", temp.path / "tree/link");
    std::filesystem::create_directory_symlink(temp.path / "outside", temp.path / "link");

    EXPECT_TRUE(JxDeleteDirectoryTree(temp.File("tree").c_str()));
    EXPECT_TRUE(JxDeleteDirectoryTree((temp.File("link") + "\\").c_str()));
    EXPECT_FALSE(std::filesystem::exists(temp.path / "tree"));
    EXPECT_TRUE(std::filesystem::exists(temp.path / "outside/kept"));

    for (const char* refused : {"", ".", "..", "missing"})
        EXPECT_FALSE(JxDeleteDirectoryTree(refused)) << refused;
}

TEST(JxDirectories, PutsAFolderInFrontOfThePath)
{
    const std::string before = SystemGetVariable("PATH");
    const std::string longPath(5000, 'p');
    SystemSetVariable("PATH", longPath.c_str());
    JxPrependToPath("/first\\");
    // The first call already turned the backslash into a slash, so this one finds its folder in
    // front and adds nothing. The 5000 characters behind it must come through uncut.
    JxPrependToPath("/first/");
    EXPECT_EQ(SystemGetVariable("PATH"), "/first/:" + longPath);
    SystemSetVariable("PATH", "");
    // An empty PATH gets no colon, since an empty entry would stand for the working folder.
    JxPrependToPath("/only");
    EXPECT_EQ(SystemGetVariable("PATH"), "/only");
    SystemSetVariable("PATH", before.c_str());
}

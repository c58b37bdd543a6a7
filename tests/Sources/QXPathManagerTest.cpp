/*
 * Checks how a file name is turned into one that can be opened. The search goes through the
 * working folder, the temporary folder, the added paths in their order, and the added packages.
 * The tests put files into a temporary folder of their own and look at the name that comes back
 * together with the result code. The last test covers the life of the temporary folder that
 * belongs to the context.
 */
#include "Sources/managers/QXPathManager.h"

#include "Sources/QXEngine.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/files/JxDirectories.h"
#include "mathlib/files/JxFilePackage.h"
#include "tests/support/EngineTest.h"
#include "tests/support/TempFolder.h"

#include <algorithm>

namespace {
class QXPathManagerTest : public EngineTest
{
protected:
    QXPathManager& Paths() { return *context->GetPathManager(); }
    // Gives back the name, changed or not, and leaves the code in result until the next call
    // overwrites it.
    std::string Resolve(const std::string& name, int start = QXPathManager::FullSearch)
    {
        JxString resolved = name.c_str();
        result = Paths().ResolveFileName(resolved, QXPathManager::BitmapPaths, start);
        return resolved.CStr();
    }

    TempFolder folder;
    QXResult result = 0;
};

TEST_F(QXPathManagerTest, LooksInOnePlaceAfterTheOther)
{
    // The working folder belongs to the whole process, so it is remembered here and restored at
    // the end.
    const std::filesystem::path working = std::filesystem::current_path();
    std::filesystem::current_path(folder.path);
    JxString temporary;
    Paths().GetTemporaryFolder(temporary);
    std::filesystem::create_directories(folder.path / "maps");
    std::filesystem::create_directories(folder.path / "file maps");
    const std::string name = "core_path_test.bmp";
    // The folder does not exist; the search keeps just the file name and joins it to each place.
    const std::string original = "/no/such/folder/" + name;

    Paths().AddPath(QXPathManager::BitmapPaths, "maps"); // relative, so never used
    Paths().AddPath(QXPathManager::BitmapPaths, folder.File("maps").c_str());
    // A path may be given as a file address, where %20 stands for a space.
    Paths().AddPath(QXPathManager::BitmapPaths, ("file://" + folder.File("file%20maps")).c_str());
    const std::string places[] = {folder.File(name), std::string(temporary.CStr()) + '/' + name,
                                  folder.File("maps/" + name), folder.File("file maps/" + name)};
    for (const std::string& place : places)
        std::ofstream(place) << "picture";
    // Each round must find the first place that still has the file. Removing it there makes the
    // next place answer, which proves the order.
    for (const std::string& place : places) {
        std::string found = Resolve(original);
        std::ranges::replace(found, '\\', '/'); // joined names carry either
        EXPECT_EQ(result, 0);
        EXPECT_TRUE(std::filesystem::equivalent(found, place)) << found << " for " << place;
        std::filesystem::remove(place);
    }
    // With no copy left, the name stays as it was and the code reports the failure.
    EXPECT_EQ(Resolve(original), original);
    EXPECT_EQ(result, -11);
    Paths().AddPath(QXPathManager::BitmapPaths, "http://host/my maps");
    // A web path supplies the answer once the folders have failed, with its space encoded.
    EXPECT_EQ(Resolve(original), "http://host/my%20maps/" + name);
    std::filesystem::current_path(working);
}

TEST_F(QXPathManagerTest, KnowsNamesThatNeedNoSearch)
{
    const std::string file = folder.Write("a.bmp", "picture");
    EXPECT_EQ(Resolve(file), file);
    EXPECT_EQ(Resolve("http://host/a b.bmp"), "http://host/a%20b.bmp");
    EXPECT_EQ(Resolve("file://anything"), "file://anything");
    Resolve("");
    EXPECT_EQ(result, -22);
    // A folder exists but does not count as a file.
    Resolve(folder.path.string());
    EXPECT_EQ(result, -11);
    JxString name = file.c_str();
    // Even an existing file fails when the category does not exist.
    EXPECT_EQ(Paths().ResolveFileName(name, 99), -11);

    EXPECT_EQ(Paths().AddPath(99, "x"), -1);
    EXPECT_EQ(Paths().AddPath(QXPathManager::DataPaths, "c:\\maps"), 0);
    // Paths with a drive letter match regardless of case, so this one is a duplicate. The two
    // below differ in case and count as two.
    EXPECT_EQ(Paths().AddPath(QXPathManager::DataPaths, "C:\\Maps"), -1);
    EXPECT_EQ(Paths().AddPath(QXPathManager::DataPaths, "/maps"), 1);
    EXPECT_EQ(Paths().AddPath(QXPathManager::DataPaths, "/Maps"), 2);
    EXPECT_EQ(Paths().AddCategory("Sound Paths"), -1);
    // A new category gets the next index after the three present ones.
    EXPECT_EQ(Paths().AddCategory("More Paths"), 3);
    // Names too short to hold an address or a package number must be turned down without reading
    // past their end.
    for (const char* odd : {"", "file:", "%", "%1"}) {
        EXPECT_FALSE(Paths().FileUrlExists(odd));
        EXPECT_FALSE(Paths().OpenPackagedFile(odd, nullptr));
    }
}

TEST_F(QXPathManagerTest, AsksThePackageThatAnsweredLastAndThenItsNeighbours)
{
    const std::string file = folder.Write("all.pack", "0123456789");
    // Five packages, numbered from 0, each with one entry; "b" is in 1 and 3.
    for (const char* content : {"a", "b", "c", "b", "e"}) {
        auto package = std::make_unique<JxFilePackage>();
        ASSERT_TRUE(package->Open(file.c_str(), ""));
        package->AddEntry(content, 0, 5);
        Paths().AddFilePackage(std::move(package));
    }
    // A found name reads %index%entry. From package 2, "b" is found in neighbour 1 before 3; after
    // "e" has been found in 4, the nearer 3 answers.
    EXPECT_EQ(Resolve("c"), "%2%c");
    EXPECT_EQ(Resolve("b"), "%1%b");
    EXPECT_EQ(Resolve("e"), "%4%e");
    EXPECT_EQ(Resolve("b"), "%3%b");
    EXPECT_TRUE(Paths().OpenPackagedFile("%3%b", nullptr));
    // The number is binding: package 2 does not hold "b", and no other package is tried. An
    // unknown number fails too.
    EXPECT_FALSE(Paths().OpenPackagedFile("%2%b", nullptr));
    EXPECT_FALSE(Paths().OpenPackagedFile("%77%b", nullptr));
}

TEST_F(QXPathManagerTest, OwnsATemporaryFolderUntilItsContextEnds)
{
    JxString path;
    Paths().GetTemporaryFolder(path);
    JxString again;
    Paths().GetTemporaryFolder(again);
    EXPECT_STREQ(path.CStr(), again.CStr());
    // Full access for the owner and none for anyone else.
    EXPECT_EQ(std::filesystem::status(path.CStr()).permissions(), std::filesystem::perms::owner_all);
    const std::string outside = folder.Write("kept.txt", "kept");
    const std::string link = std::string(path.CStr()) + "/link";
    // The link leads out of the folder. Cleaning up must remove the link itself and not follow it
    // to the files behind it.
    std::filesystem::create_directory_symlink(folder.path, link);
    // Replaces the context, which ends the old one and its temporary folder.
    MakeContext();
    EXPECT_FALSE(std::filesystem::is_symlink(link)); // another program may have the folder's name by now
    EXPECT_TRUE(std::filesystem::exists(outside));
}
} // namespace

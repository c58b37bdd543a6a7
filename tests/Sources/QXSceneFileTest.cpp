#include "Sources/QXFile.h"

#include "Sources/QXBeObject.h"
#include "Sources/QXObjectIdList.h"
#include "Sources/QXStreamWriter.h"
#include "Sources/QXVariableManager.h"
#include "behavior/QXGroup.h"
#include "behavior/QXLevel.h"
#include "behavior/QXScene.h"
#include "tests/support/EngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <cstring>
#include <fstream>

namespace {
constexpr std::uint32_t Everything = ~0u;

class QXSceneFileTest : public EngineTest
{
protected:
    std::string PathOf(const std::string& name) const { return folder.File(name); }

    QXResult Save(const std::string& path, const std::vector<QXObject*>& objects, int writeMode = 0)
    {
        context->SetFileWriteMode(writeMode);
        const auto file = context->CreateSceneFile();
        const QXResult begun = file->BeginSave(path.c_str(), Everything);
        if (begun != 0)
            return begun;
        for (QXObject* object : objects)
            file->AddObject(object, Everything);
        return file->CompleteSave();
    }

    static std::string Content(const std::string& path) { return TempFolder::Read(path); }

    TempFolder folder;
};

TEST_F(QXSceneFileTest, WritesEachByteAsLaidDown)
{
    QXObject* cube = Create(QXClassIds::Object, "Cube1");
    cube->SetVisibility(0);
    const std::string path = PathOf("one.zko");
    ASSERT_EQ(Save(path, {cube}), 0);

    const std::uint32_t words[] = {
        0x6B6C655A,
        0x00694620, // "Zelk Fi"
        0xE587079F, // checksum of the data
        0x07032008,
        8,
        0,
        0,  // written without packing
        36, // bytes of the list as stored
        // second part: data stored and whole, two managers, one object, highest id, product, list
        76,
        76,
        2,
        1,
        1,
        0,
        0x04001000,
        36,
        // the object: id, class, offset of its chunk, name filled up with zeros
        1,
        1,
        64 + 36 + 56,
        8,
        0x65627543,
        0x00000031,
        0, // no plug-in categories
        4,
        0, // no included files
        // content-password manager: an empty chunk of class 1001
        0xD6B354D7,
        0x9B751CA5,
        8,
        0x1807E900,
        0,
        // attribute manager: no categories, no types
        0x3D242466,
        0,
        24,
        0x18075200,
        4,
        82,
        0,
        0,
        0,
        // the object: hidden
        16,
        0x1807010A,
        2,
        4,
        0,
    };
    std::string expected(sizeof(words), 0);
    std::memcpy(expected.data(), words, sizeof(words));
    const std::string content = Content(path);
    ASSERT_EQ(content.size(), expected.size());
    for (std::size_t i = 0; i < std::size(words); ++i) {
        std::uint32_t word = 0;
        std::memcpy(&word, content.data() + 4 * i, 4);
        EXPECT_EQ(word, words[i]) << "word " << i;
    }
}

TEST_F(QXSceneFileTest, SavesALevelTheSameWayEveryTime)
{
    auto* level = Create<QXLevel>(QXClassIds::Level, "Level");
    context->SetCurrentLevel(level);
    auto* group = Create<QXGroup>(QXClassIds::Group, "Group");
    for (int i = 0; i < 50; ++i) {
        auto* member = Create<QXBeObject>(QXClassIds::BeObject, ("Member" + std::to_string(i)).c_str());
        group->AddObject(member);
        level->AddObject(member);
    }
    level->AddObject(group);
    ASSERT_EQ(Save(PathOf("plain.zkc"), {level}), 0);
    ASSERT_EQ(Save(PathOf("again.zkc"), {level}), 0);
    EXPECT_EQ(Content(PathOf("plain.zkc")), Content(PathOf("again.zkc")));
    EXPECT_FALSE(context->IsSaving());

    ASSERT_EQ(Save(PathOf("packed.zkc"), {level}, 8), 0);
    const SceneFileReader plain(PathOf("plain.zkc"));
    const SceneFileReader packed(PathOf("packed.zkc"));
    EXPECT_TRUE(packed.isHeaderPacked && packed.isDataPacked);
    ASSERT_EQ(packed.objects.size(), plain.objects.size());
    for (std::size_t i = 0; i < plain.objects.size(); ++i)
        EXPECT_EQ(packed.objects[i].state, plain.objects[i].state);
    // A level stands before what it holds.
    EXPECT_EQ(plain.objects[0].name, "Level");
    EXPECT_EQ(plain.Count(QXClassIds::BeObject), 50);

    MakeContext();
    const std::vector<QXObject*> loaded = plain.LoadInto(*context);
    auto* loadedLevel = static_cast<QXLevel*>(loaded[0]);
    auto* loadedGroup = static_cast<QXGroup*>(context->FindObjectByName("Group", QXClassIds::Group));
    ASSERT_EQ(loadedGroup->GetObjectCount(), 50);
    EXPECT_STREQ(loadedGroup->GetObject(7)->GetName(), "Member7");
    ASSERT_NE(loadedLevel->GetCurrentScene(), nullptr);
    EXPECT_TRUE(loadedLevel->GetCurrentScene()->ContainsObject(loadedGroup));
    EXPECT_TRUE(loadedLevel->GetCurrentScene()->ContainsObject(loadedGroup->GetObject(49)));
}

TEST_F(QXSceneFileTest, AReferenceBecomesAnObjectAndLeavesNoMark)
{
    QXObject* first = Create(QXClassIds::BeObject, "First");
    QXObject* second = Create(QXClassIds::BeObject, "Second");
    context->SetFileWriteMode(0);
    const auto file = context->CreateSceneFile();
    ASSERT_EQ(file->BeginSave(PathOf("references.zko").c_str(), Everything), 0);
    file->AddObjectReference(first, Everything);
    file->AddObjectReference(second, Everything);
    file->AddObject(first, Everything);
    file->AddObject(first, Everything);
    ASSERT_EQ(file->CompleteSave(), 0);

    const SceneFileReader read(PathOf("references.zko"));
    ASSERT_EQ(read.objects.size(), 2u);
    EXPECT_FALSE(read.objects[0].isReference);
    EXPECT_TRUE(read.objects[1].isReference);
    EXPECT_FALSE(second->HasObjectFlags(QXObjectFlags::SavedAsReference));
}

TEST_F(QXSceneFileTest, SaysWhatWentWrongAndSavesAgain)
{
    QXObject* object = Create(QXClassIds::BeObject, "Object");
    EXPECT_EQ(Save(PathOf("program.EXE"), {object}), -22);
    EXPECT_EQ(Save(PathOf("missing/folder.zko"), {object}), -50);
    EXPECT_EQ(Save("/dev/full", {object}), -49);
    EXPECT_FALSE(context->IsSaving());
    EXPECT_EQ(Save(PathOf("good.zko"), {object}), 0);
    EXPECT_EQ(SceneFileReader(PathOf("good.zko")).objects.size(), 1u);
}

TEST_F(QXSceneFileTest, CarriesFilesAlongByTheirNames)
{
    for (const char* name : {"a.txt", "b.txt"})
        std::ofstream(PathOf(name)) << name;
    const auto file = context->CreateSceneFile();
    ASSERT_EQ(file->BeginSave(PathOf("included.zko").c_str(), Everything), 0);
    JxString name = PathOf("a.txt").c_str();
    EXPECT_TRUE(file->AddIncludedFile(name, -1));
    name = "elsewhere/A.TXT";
    EXPECT_FALSE(file->AddIncludedFile(name, -1));
    name = PathOf("b.txt").c_str();
    EXPECT_TRUE(file->AddIncludedFile(name, -1));
    name = PathOf("gone.txt").c_str();
    EXPECT_TRUE(file->AddIncludedFile(name, -1));
    ASSERT_EQ(file->CompleteSave(), 0);

    const SceneFileReader read(PathOf("included.zko"));
    ASSERT_EQ(read.includedFiles.size(), 3u);
    EXPECT_EQ(read.includedFiles[0].name, "a.txt");
    EXPECT_EQ(read.includedFiles[1].content, (std::vector<std::uint8_t>{'b', '.', 't', 'x', 't'}));
    EXPECT_TRUE(read.includedFiles[2].content.empty());
}
} // namespace

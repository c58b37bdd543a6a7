/*
 * Saves objects through a scene file and checks the result on disk, either byte by byte or by
 * reading it back. A save runs from BeginSave through the added objects, references and included
 * files to CompleteSave, with the write mode taken from the context. Tests of loading then make a
 * fresh context and load the file into that. The rest cover saves that go wrong: objects that
 * throw, paths that cannot be written, a save dropped halfway and a disk that runs full, after
 * which the engine has to be ready to save again and older files have to be whole.
 */
#include "Sources/files/QXFile.h"

#include "Sources/files/QXStreamWriter.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXBaseManager.h"
#include "Sources/managers/QXMessageManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/managers/QXVariableManager.h"
#include "Sources/objects/QXBeObject.h"
#include "Sources/objects/QXClassDefinition.h"
#include "Sources/objects/QXObjectIdList.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/parameters/QXStructParameterView.h"
#include "behavior/scenes/QXGroup.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "tests/support/EngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <csignal>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace {
// All flag bits set, so that no part of an object's state is held back.
constexpr std::uint32_t Everything = ~0u;

/// Can't do without another object, or can't be saved.
class TroublesomeObject : public QXBeObject
{
public:
    using QXBeObject::QXBeObject;

    void PrepareSave(QXSceneFile* file, std::uint32_t flags) override
    {
        QXBeObject::PrepareSave(file, flags);
        // Runs while this object is itself being added, so two objects that need each other call
        // back and forth until AddObject meets one it already has. needed may be null, which adds
        // nothing.
        file->AddObject(needed, flags);
    }
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override
    {
        // Throws before any state exists, so the save has to go on with no chunk for this object.
        if (fails)
            throw std::runtime_error("no state");
        return QXBeObject::SaveState(file, flags);
    }

    QXObject* needed = nullptr;
    bool fails = false;
};

/// Counts saves that have begun and not ended.
class SaveListener : public QXBaseManager
{
public:
    // The listener registers itself with the context, and the test that makes one with new does
    // not delete it.
    explicit SaveListener(QXEngineContext* context) : QXBaseManager(context, {0xAA, 0xBB}, "Save Listener")
    {
        context->RegisterManager(this);
    }
    std::uint32_t EventMask() const override { return QXManagerEvent::PreSave | QXManagerEvent::PostSave; }
    // The comma changes the count first and then yields 0 as the result. A balanced save brings
    // the count back to 0.
    QXResult PreSave() override { return ++openSaves, 0; }
    QXResult PostSave() override { return --openSaves, 0; }

    int openSaves = 0;
};

class QXSceneFileTest : public EngineTest
{
protected:
    std::string PathOf(const std::string& name) const { return folder.File(name); }

    // Returns the error of BeginSave at once, without completing. The file object then goes out of
    // scope, and its end has to close whatever was begun.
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

    // Swaps the callbacks in the class record, so each BeObject created afterwards in the test is
    // a TroublesomeObject. Both callbacks have to change together, or an object would be released
    // as a different type from the one created.
    TroublesomeObject* CreateTroublesome(const char* name)
    {
        QXClassCallbacks& callbacks = QXGetClassRecord(QXClassIds::BeObject).callbacks;
        callbacks.create = &QXCreateObjectOf<TroublesomeObject>;
        callbacks.release = &QXReleaseObjectOf<TroublesomeObject>;
        return Create<TroublesomeObject>(QXClassIds::BeObject, name);
    }

    static std::string Content(const std::string& path) { return TempFolder::Read(path); }

    TempFolder folder;
};

TEST_F(QXSceneFileTest, WritesEachByteAsLaidDown)
{
    QXObject* cube = Create(QXClassIds::Object, "Cube1");
    // Hiding the cube gives its chunk extra words: 16 bytes of content against 8 for the visible
    // object.
    cube->SetVisibility(0);
    JxString included = folder.Write("a.txt", "abc").c_str();
    context->SetFileWriteMode(0);
    const auto file = context->CreateSceneFile();
    ASSERT_EQ(file->BeginSave(PathOf("small.zko").c_str(), Everything), 0);
    file->AddObject(cube, Everything);
    file->AddObjectReference(Create(QXClassIds::Object, "Ab"), Everything);
    EXPECT_TRUE(file->AddIncludedFile(included, -1));
    ASSERT_EQ(file->CompleteSave(), 0);

    std::string expected;
    // Appends the words in the byte order of the machine, then the text without a terminator.
    const auto add = [&](std::initializer_list<std::uint32_t> words, const std::string& text = "") {
        for (const std::uint32_t word : words)
            expected.append(reinterpret_cast<const char*>(&word), sizeof(word));
        expected += text;
    };
    // The list is 21 bytes for "Cube1" (four words and 5 letters), 19 for "Ab" and 12 for the
    // three closing words, which makes 52.
    constexpr std::uint32_t ListSize = 52;
    // The managers take 20 + 36 = 56 bytes and the object chunks 20 + 12, which makes 88. The
    // included file follows the data and is not counted in it.
    constexpr std::uint32_t DataSize = 88;
    // The explicit length keeps the closing zero byte, which the constructor would otherwise take
    // for the end of the text.
    expected = std::string("Zelk Fi\0", 8);
    add({0x426307D1, 0x07032008, 8, 0, 0, ListSize}); // checksum of the data, not packed
    // Data as stored and whole, two managers, two objects, highest id, product, list
    add({DataSize, DataSize, 2, 2, 2, 0, 0x04001000, ListSize});
    // Id, class, place of the chunk, name; the last name is filled up
    add({1, 1, 64 + ListSize + 56, 5}, "Cube1");
    // The top bit marks the entry with id 2 as a reference. Its chunk starts 20 bytes after the
    // first, which is a size word and 16 bytes of content. The name length 3 includes the zero
    // that fills it up.
    add({0x80000002, 1, 64 + ListSize + 56 + 20, 3}, std::string("Ab\0", 3));
    add({0, 4, 1}); // no plug-ins, one included file
    // Content-password manager: an empty chunk
    add({0xD6B354D7, 0x9B751CA5, 8, 0x1807E900, 0});
    // Attribute manager: no categories, no types
    add({0x3D242466, 0, 24, 0x18075200, 4, 82, 0, 0, 0});
    // The hidden object, the other one
    add({16, 0x1807010A, 2, 4, 0});
    // The leading size leaves itself out: 8 covers the two words after it.
    add({8, 0x1807010A, 0});
    add({5}, "a.txt");
    add({3}, "abc");

    const std::string content = Content(PathOf("small.zko"));
    // Stops here if the lengths differ, as the loop below indexes both texts by the same position.
    ASSERT_EQ(content.size(), expected.size());
    for (std::size_t i = 0; i < content.size(); ++i)
        EXPECT_EQ(content[i], expected[i]) << "byte " << i;
}

TEST_F(QXSceneFileTest, SavesALevelTheSameWayEveryTime)
{
    auto* level = Create<QXLevel>(QXClassIds::Level, "Level");
    context->SetCurrentLevel(level);
    auto* group = Create<QXGroup>(QXClassIds::Group, "Group");
    // Each member is reached twice, through the group and through the level. The count of 50 below
    // shows that it is written once all the same.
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

    // Mode 8 packs both the header and the data. The states compared below are unpacked again and
    // have to match the plain file one by one.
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

    // Replaces the context, so that whatever is found below can only come from the file. The
    // objects made above are not used again.
    MakeContext();
    const std::vector<QXObject*> loaded = plain.LoadInto(*context);
    // The cast relies on the level being the first object in the file, as checked above.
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
    // Both start as references. Adding the first in full turns its entry into an object at the
    // same place, and adding it again changes nothing, so two entries remain.
    file->AddObjectReference(first, Everything);
    file->AddObjectReference(second, Everything);
    file->AddObject(first, Everything);
    file->AddObject(first, Everything);
    ASSERT_EQ(file->CompleteSave(), 0);

    const SceneFileReader read(PathOf("references.zko"));
    ASSERT_EQ(read.objects.size(), 2u);
    EXPECT_FALSE(read.objects[0].isReference);
    EXPECT_TRUE(read.objects[1].isReference);
    // The mark is set on the object itself during a save and has to be gone afterwards, or it
    // would affect the next one.
    EXPECT_FALSE(second->HasObjectFlags(QXObjectFlags::SavedAsReference));
}

TEST_F(QXSceneFileTest, NumbersComeWithTheNamesThatTheyStandFor)
{
    constexpr QXGuid moods = {1, 2};
    constexpr QXGuid habit = {3, 4};
    const auto registerHabit = [&] {
        JxArray<QXGuid> members;
        for (const QXGuid& type : {QXParameterTypes::Message, QXParameterTypes::Attribute, moods})
            members.PushBack(type);
        context->GetParameterManager()->RegisterStructType(habit, "Habit", "answers,needs,mood", members);
    };
    context->GetParameterManager()->RegisterEnumType(moods, "Moods", "Calm=1,Wild=2");
    // Marks the enumeration so that the file carries it. The second context does not register it,
    // so "Wild" can only be known there from the file.
    context->GetParameterManager()->GetTypeRecordByGuid(moods)->flags |= QXParameterTypeFlags::LoadedFromFile;
    registerHabit();
    QXAttributeManager* attributes = context->GetAttributeManager();
    const auto registerAttribute = [&](const char* name, const QXGuid& type) {
        return attributes->RegisterAttributeType(name, type, QXClassIds::BeObject,
                                                 QXAttributeFlags::Permanent);
    };
    const int food = registerAttribute("Food", {});
    const int habits = registerAttribute("Habits", habit);
    // One number for each member of the structure: a message type, an attribute type, and 2 for
    // "Wild". The first two depend on the order of registration in this context.
    const int values[] = {context->GetMessageManager()->RegisterMessageType("Whistle"), food, 2};

    // Only the initial state of the cat still has all this.
    auto* level = Create<QXLevel>(QXClassIds::Level, "Home");
    context->SetCurrentLevel(level);
    auto* cat = Create<QXBeObject>(QXClassIds::BeObject, "Cat");
    level->AddObject(cat);
    cat->SetAttribute(habits);
    // Looks the attribute type up by name on each call, through a variable that is set anew for
    // the second context. The lambda therefore works on both sides of the load, even if the number
    // of "Habits" has changed.
    const auto habitsOf = [&](QXBeObject* object) {
        return QXStructParameterView(static_cast<QXParameter*>(
            object->GetAttributeParameter(attributes->GetAttributeTypeByName("Habits"))));
    };
    for (int i = 0; i < 3; ++i)
        habitsOf(cat).GetMember(i)->StoreValue(&values[i]);
    // The state has to be taken before the attribute is removed. After that the numbers exist only
    // inside the stored chunk, where the save must still find them to write down their names.
    level->GetLevelScene()->FindEntry(cat)->initialState = QXSaveObjectState(cat, Everything);
    cat->RemoveAttribute(habits);
    ASSERT_EQ(SaveObjects(PathOf("cat.zko"), {level}), 0);

    MakeContext();
    attributes = context->GetAttributeManager();
    registerHabit();
    // "Shout" and "Weight" take up numbers before the load, so that the saved numbers would point
    // to the wrong types if they were used unchanged.
    context->GetMessageManager()->RegisterMessageType("Shout");
    registerAttribute("Weight", {});
    SceneFileReader(PathOf("cat.zko")).LoadInto(*context);
    cat = static_cast<QXBeObject*>(context->FindObjectByName("Cat", QXClassIds::BeObject));
    level = static_cast<QXLevel*>(context->FindObjectByName("Home", QXClassIds::Level));
    ASSERT_TRUE(cat != nullptr && level != nullptr);
    // The cat is loaded without the attribute. Only applying its initial state brings the
    // attribute back, with the numbers fitted to this context.
    QXLoadObjectState(cat, level->GetLevelScene()->GetInitialStateChunk(cat));
    const QXStructParameterView members = habitsOf(cat);
    ASSERT_EQ(members.GetMemberCount(), 3);
    for (const auto& [member, expected] :
         {std::pair(0, "Whistle"), std::pair(1, "Food"), std::pair(2, "Wild")}) {
        char text[100] = "";
        members.GetMember(member)->FormatValueText(text, false);
        EXPECT_STREQ(text, expected);
    }
}

TEST_F(QXSceneFileTest, ObjectsThatNeedEachOtherAreSavedOnce)
{
    TroublesomeObject* first = CreateTroublesome("First");
    TroublesomeObject* second = CreateTroublesome("Second");
    first->needed = second;
    second->needed = first;
    const auto file = context->CreateSceneFile();
    ASSERT_EQ(file->BeginSave(PathOf("circle.zko").c_str(), Everything), 0);
    // Adding a mere reference is enough to start the circle: the first object has the second added
    // in full, and that one has the first added in full, so neither remains a reference.
    file->AddObjectReference(first, Everything);
    ASSERT_EQ(file->CompleteSave(), 0);

    const SceneFileReader read(PathOf("circle.zko"));
    ASSERT_EQ(read.objects.size(), 2u);
    EXPECT_FALSE(read.objects[0].isReference || read.objects[1].isReference);
    // The size worked out from the header has to agree with the bytes on disk.
    EXPECT_EQ(file->GetLastHeader().GetFileSize(), Content(PathOf("circle.zko")).size());
}

TEST_F(QXSceneFileTest, AnObjectThatFailsIsReportedAndTheOthersAreSaved)
{
    TroublesomeObject* broken = CreateTroublesome("Broken");
    broken->fails = true;
    // One failing object does not fail the save: the result is 0, and the object keeps its entry
    // in the list with an empty state.
    ASSERT_EQ(Save(PathOf("broken.zko"), {broken, CreateTroublesome("Sound")}), 0);
    EXPECT_EQ(console, "Save Error:Broken\n");

    const SceneFileReader read(PathOf("broken.zko"));
    ASSERT_EQ(read.objects.size(), 2u);
    EXPECT_TRUE(read.objects[0].state.empty());
    EXPECT_FALSE(read.objects[1].state.empty());
}

TEST_F(QXSceneFileTest, SaysWhatWentWrongAndSavesAgain)
{
    QXObject* object = Create(QXClassIds::BeObject, "Object");
    const SaveListener& listener = *new SaveListener(context);
    // Three stages of failure: an extension that is refused in capitals too, a folder that does
    // not exist, and a device that can be opened but reports no space on writing.
    EXPECT_EQ(Save(PathOf("program.EXE"), {object}), -22);
    EXPECT_EQ(Save(PathOf("missing/folder.zko"), {object}), -50);
    EXPECT_EQ(Save("/dev/full", {object}), -49);
    EXPECT_FALSE(context->IsSaving());
    EXPECT_EQ(listener.openSaves, 0);
    {
        const auto file = context->CreateSceneFile();
        // The second BeginSave comes while the first save is still open. The count stays at 1, so
        // the earlier save is ended before the new one begins. The last one is ended when the file
        // object goes.
        for (const char* name : {"left.zko", "left too.zko"}) {
            EXPECT_EQ(file->BeginSave(PathOf(name).c_str(), Everything), 0);
            EXPECT_EQ(listener.openSaves, 1);
        }
    }
    EXPECT_EQ(listener.openSaves, 0);
    EXPECT_FALSE(context->IsSaving());
    EXPECT_EQ(Save(PathOf("good.zko"), {object}), 0);
    EXPECT_EQ(SceneFileReader(PathOf("good.zko")).objects.size(), 1u);
}

TEST_F(QXSceneFileTest, AFullDiskLeavesWhatStoodThere)
{
    QXObject* object = Create(QXClassIds::BeObject, "Object");
    ASSERT_EQ(Save(PathOf("old.zko"), {object}), 0);
    const std::string old = Content(PathOf("old.zko"));
    // A leftover under this name must neither stop a save nor be mistaken for its result.
    std::ofstream(PathOf("old.zko.part")) << "left by a program that was ended";
    std::filesystem::create_symlink("old.zko", PathOf("link.zko"));

    // Going over the size limit raises this signal, which ends the process by default. When it is
    // ignored, the write fails with an error instead, much as on a full disk.
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit usual{};
    getrlimit(RLIMIT_FSIZE, &usual);
    // Only the soft limit is lowered, to half the size of the old file. The hard limit stays, so
    // the usual value can be set again afterwards.
    const rlimit full{old.size() / 2, usual.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const QXResult overOld = Save(PathOf("old.zko"), {object, object});
    const QXResult throughLink = Save(PathOf("link.zko"), {object, object});
    const QXResult asNew = Save(PathOf("new.zko"), {object});
    // Lifted before the checks, so that nothing else runs under the limit.
    setrlimit(RLIMIT_FSIZE, &usual);

    EXPECT_EQ(overOld, -49);
    EXPECT_EQ(throughLink, -49);
    EXPECT_EQ(asNew, -49);
    EXPECT_EQ(Content(PathOf("old.zko")), old);
    // Three is the number of entries made above: the old file, the leftover and the link. The
    // failed saves have added none, not even for the new name.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path), {}), 3);
}

TEST_F(QXSceneFileTest, AReplacedFileKeepsItsGroupRightsAndLinks)
{
    constexpr gid_t OtherGroup = 1;
    constexpr auto OwnerAlone = std::filesystem::perms::owner_read | std::filesystem::perms::owner_write;
    QXObject* object = Create(QXClassIds::BeObject, "Object");
    std::ofstream(PathOf("old.zko")) << "old";
    // Where the group cannot be changed, the check of the group at the end is skipped and the rest
    // still counts.
    const bool hasOtherGroup = chown(PathOf("old.zko").c_str(), geteuid(), OtherGroup) == 0; // as root only
    std::filesystem::permissions(PathOf("old.zko"), OwnerAlone);
    std::filesystem::create_symlink("old.zko", PathOf("link.zko"));
    // The second round saves through the link. The link has to remain a link, and the file behind
    // it has to keep its rights.
    for (const char* name : {"old.zko", "link.zko"}) {
        ASSERT_EQ(Save(PathOf(name), {object}), 0);
        EXPECT_TRUE(std::filesystem::is_symlink(PathOf("link.zko")));
        EXPECT_EQ(SceneFileReader(PathOf("old.zko")).objects.size(), 1u);
        EXPECT_EQ(std::filesystem::status(PathOf("old.zko")).permissions(), OwnerAlone);
        struct stat saved = {};
        EXPECT_EQ(stat(PathOf("old.zko").c_str(), &saved), 0);
        EXPECT_TRUE(saved.st_gid == OtherGroup || !hasOtherGroup);
    }
}

TEST_F(QXSceneFileTest, CarriesFilesAlongByTheirNames)
{
    for (const char* name : {"a.txt", "b.txt"})
        std::ofstream(PathOf(name)) << name;
    const auto file = context->CreateSceneFile();
    ASSERT_EQ(file->BeginSave(PathOf("included.zko").c_str(), Everything), 0);
    JxString name = PathOf("a.txt").c_str();
    EXPECT_TRUE(file->AddIncludedFile(name, -1));
    // Files are told apart by name alone, without regard to folder or case, so this counts as
    // a.txt again and is refused. A folder name of 300 letters does not get a third one in either.
    name = "elsewhere/A.TXT";
    EXPECT_FALSE(file->AddIncludedFile(name, -1));
    name = (std::string(300, 'd') + "/a.txt").c_str();
    EXPECT_FALSE(file->AddIncludedFile(name, -1));
    name = PathOf("b.txt").c_str();
    EXPECT_TRUE(file->AddIncludedFile(name, -1));
    // A file that does not exist is still accepted and does not fail the save. It gets its entry
    // with empty content.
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

/*
 * Exercises the plug-in manager from registration through to saving. Each test registers its own
 * entries: readers are looked up by extension and guid, building blocks are filed by declaration,
 * and start and end callbacks run as contexts come and go. The dependency test registers
 * everything first and then makes its context, because the callbacks add the types that a saved
 * file may depend on. Captureless callbacks report back through variables of the namespace, which
 * the tests reset before they count. Two short tests at the end cover the cutting of extensions
 * and the texts for result codes.
 */
#include "Sources/plugins/QXPluginManager.h"

#include "Sources/QXResult.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/managers/QXVariableManager.h"
#include "Sources/objects/QXBeObject.h"
#include "Sources/objects/QXClassDefinition.h"
#include "Sources/objects/QXMediaObject.h"
#include "Sources/pictures/QXBitmapSettings.h"
#include "Sources/plugins/QXDeclarations.h"
#include "behavior/QXBehavior.h"
#include "behavior/QXBehaviorPrototype.h"
#include "behavior/QXObjectDeclaration.h"
#include "tests/support/EngineTest.h"
#include "tests/support/FakeImageReader.h"
#include "tests/support/TempFolder.h"

namespace {
// Declare gives this guid to each declaration whatever its name, so several registrations compete
// for one filed block.
constexpr QXGuid BlockGuid = {7, 7};
constexpr QXGuid DeclaredType = {20, 1};

class QXPlugins : public EngineTest
{
protected:
    // The entry is taken by value, so type and extension are filled in on a copy and callers set
    // only the guid.
    void Register(QXPluginEntry entry, const char* extension, int type, int indexInFile = 0)
    {
        entry.type = type;
        entry.extension = QXFileExtension(extension);
        plugins.RegisterPlugin(indexInFile, &entry, nullptr, nullptr);
    }
    QXPluginManager& plugins = *QXGetPluginManager();
};

TEST_F(QXPlugins, AreFoundByExtensionAndGuid)
{
    // The position of a name in the list is its category number, so "Sound Readers" must give 1
    // and "Extensions" 7. The dependency test relies on the same numbers.
    for (int i = 0; i < 8; ++i) {
        constexpr const char* Names[] = {"Bitmap Readers", "Sound Readers",  "Model Readers", "Managers",
                                         "BuildingBlocks", "Render Engines", "Movie Readers", "Extensions"};
        EXPECT_EQ(plugins.GetCategoryIndex(Names[i]), i);
    }
    QXPluginEntry dds;
    dds.guid = {1, 0};
    // The leading dot and the mixed case are deliberate: the lookup for "DDS" below must still
    // find this entry.
    Register(dds, ".Dds", QXBitmapReaders);
    QXPluginEntry any;
    any.guid = {2, 0};
    Register(any, "*", QXBitmapReaders, 1);
    QXPluginEntry sound;
    sound.guid = {3, 0};
    Register(sound, "wav", QXSoundReaders);
    // Reduces a record to the first half of its guid. 0 stands for no record, which is why the
    // guids here start at 1.
    const auto found = [&](const char* extension, int category) {
        const QXPluginRecord* record = plugins.FindReaderRecord(extension, category);
        return record != nullptr ? static_cast<int>(record->entry.guid.first) : 0;
    };
    EXPECT_EQ(found("DDS", QXBitmapReaders), 1);
    // No bitmap reader is registered for "wav", so the "*" entry answers within its category. With
    // category -1 the exact match, 3, wins, and "txt" finds nothing, so "*" does not count in a
    // search over all categories.
    EXPECT_EQ(found("wav", QXBitmapReaders), 2);
    EXPECT_EQ(found("wav", -1), 3);
    EXPECT_EQ(found("txt", -1), 0);
    // The index counts within the category: the "*" reader came second there, after the DDS one. A
    // guid looked up in the wrong category gives null.
    EXPECT_EQ(plugins.FindPlugin({2, 0}, -1)->indexInCategory, 1);
    EXPECT_EQ(plugins.FindPlugin({2, 0}, QXSoundReaders), nullptr);

    FakeImageReader::Register();
    // The caller owns the reader that comes back and gives it up with Dispose.
    QXBitmapReader* reader = plugins.FindBitmapReader("FAKE", &FakeImageReader::Guid);
    ASSERT_NE(reader, nullptr);
    reader->Dispose();
}

int factoryCalls = 0;

QXObjectDeclaration* Declare(const char* name, std::uint32_t version, int category = QXBuildingBlocks)
{
    auto* declaration = QXNewObjectDeclaration(name);
    declaration->SetDeclarationGuid(BlockGuid);
    declaration->SetVersionNumber(version);
    declaration->SetPluginCategory(category);
    // The prototype is set even on the first call, which returns -1, so the caller has to go by
    // the result and not by the pointer.
    declaration->SetPrototypeFactory([](QXBehaviorPrototype*& prototype) {
        prototype = QXNewBehaviorPrototype("Block");
        return ++factoryCalls == 1 ? -1 : 0;
    });
    return declaration;
}

TEST_F(QXPlugins, DeclareBuildingBlocksOnce)
{
    QXPluginEntry entry;
    entry.type = QXBuildingBlocks;
    plugins.RegisterPlugin(
        0, &entry, [](JxArray<QXObjectDeclaration*>& declared) { declared.PushBack(Declare("Block", 2)); },
        nullptr);
    QXObjectDeclaration* filed = QXFindObjectDeclaration(BlockGuid);
    ASSERT_NE(filed, nullptr);
    // Neither declaration may replace the filed one: "Block" has the lower version 1, and
    // "Another" has the same guid under a different name, so its version 9 does not help. The
    // version stays 2.
    plugins.RegisterPlugin(
        1, &entry,
        [](JxArray<QXObjectDeclaration*>& declared) {
            declared.PushBack(Declare("Block", 1));
            declared.PushBack(Declare("Another", 9));
        },
        nullptr);
    EXPECT_EQ(filed->GetVersionNumber(), 2u);
    plugins.RegisterPlugin(
        2, &entry, [](JxArray<QXObjectDeclaration*>& declared) { declared.PushBack(Declare("Block", 3)); },
        nullptr);
    // A newer version updates the filed declaration in place. The pointer fetched before the
    // update stays the valid one and now reports version 3.
    EXPECT_EQ(QXFindObjectDeclaration(BlockGuid), filed);
    EXPECT_EQ(filed->GetVersionNumber(), 3u);
    // The entry has no guid of its own here. The plug-in is found through the guid of its
    // declaration, and index 2 shows that it is the one that brought version 3.
    EXPECT_EQ(plugins.FindPlugin(BlockGuid, QXBuildingBlocks)->indexInFile, 2);

    // A factory that fails is asked again, one that succeeds is not.
    factoryCalls = 0;
    EXPECT_EQ(QXGetPrototype(BlockGuid), nullptr);
    const QXBehaviorPrototype* prototype = QXGetPrototype(BlockGuid);
    EXPECT_NE(prototype, nullptr);
    EXPECT_EQ(QXGetPrototype(BlockGuid), prototype);
    // One failed call and one successful call make 2. The third request is answered with the
    // prototype already made.
    EXPECT_EQ(factoryCalls, 2);
}

class OptionsReader final : public QXDataReader
{
public:
    const QXPluginEntry* GetPluginEntry() const override { return nullptr; }
    int GetCapabilities() const override { return QXReaderCapabilities::LoadsFiles; }
    int CountOptions() const override { return 3; }
    const char* DescribeOption(int index) const override
    {
        // An option reads as type, name and, for flags, values, parted by colons. "nothing" has no
        // colon and yields no member, so three options become a structure of two.
        constexpr const char* Options[] = {"Percentage:Smoothing", "nothing", "Flags:Options:Grey=1,Alpha=2"};
        return Options[index];
    }
};

std::string startLog;

TEST_F(QXPlugins, StartAndEndWithEachContext)
{
    startLog.clear();
    const auto init = [](QXEngineContext*) -> QXResult {
        startLog += '+';
        return 0;
    };
    const auto exit = [](QXEngineContext*) -> QXResult {
        startLog += '-';
        return 0;
    };
    const QXGuid inputManager = {0xF787C904, 0};
    // The order matters for the two render engines: {2, 0} comes first and is the one that starts,
    // while {3, 0} stays inactive.
    for (const auto& [guid, type] :
         {std::pair{QXGuid{1, 0}, QXExtensions}, std::pair{inputManager, QXManagers},
          std::pair{QXGuid{2, 0}, QXRenderEngines}, std::pair{QXGuid{3, 0}, QXRenderEngines}}) {
        const QXPluginEntry entry(guid, QXFileExtension(), "", "", "", 1, init, exit, type);
        plugins.RegisterPlugin(0, &entry, nullptr, nullptr);
    }
    QXPluginEntry reader;
    reader.description = "Some Reader";
    reader.extension = QXFileExtension("some");
    plugins.RegisterPlugin(0, &reader, nullptr, [](int) -> QXDataReader* { return new OptionsReader; });

    // Only the chosen render engine starts; all end.
    QXEngineContext* first = nullptr;
    QXEngineContext* second = nullptr;
    QXNewContext(first, nullptr, nullptr);
    // Three starts: the extension, the input manager and one render engine.
    EXPECT_EQ(startLog, "+++");
    EXPECT_FALSE(plugins.FindPlugin(inputManager, QXManagers)->active); // it made no manager
    EXPECT_TRUE(plugins.FindPlugin({2, 0}, -1)->active);
    EXPECT_FALSE(plugins.FindPlugin({3, 0}, -1)->active);

    const QXParameterManager& parameters = *first->GetParameterManager();
    // The type is named after the description of the reader, and it is there as soon as the
    // context has been made.
    const int options = parameters.FindTypeByName("Some Reader Options Parameter");
    ASSERT_GE(options, 0);
    const QXStructDescription* members = parameters.GetStructDescription(options);
    ASSERT_EQ(members->names.Count(), 2);
    EXPECT_STREQ(members->names[1].CStr(), "Options");
    EXPECT_NE(parameters.GetFlagsDescription(parameters.GetTypeIndex(members->types[1])), nullptr);

    // Two contexts overlap in each round. The first round deletes the older one and keeps the
    // newer, the second does the reverse, so exactly one context is left and either order of
    // deletion is covered.
    for (const bool inOrder : {true, false}) {
        QXNewContext(second, nullptr, nullptr);
        QXDeleteContext(inOrder ? first : second);
        if (inOrder)
            first = second;
    }
    startLog.clear();
    QXDeleteContext(first);
    // Four ends against three starts, because the render engine that was not chosen is ended too.
    EXPECT_EQ(startLog, "----");
}

/// A picture that is saved in its own format, in that of the context, or as it came.
class Picture : public QXBeObject, public QXMediaObject
{
public:
    using QXBeObject::QXBeObject;
    QXClassId ClassId() const override { return QXClassIds::Texture; }
    const QXDataReader* GetMediaReader() const override { return nullptr; }
    QXBitmapSaveMode GetPictureSaveOption() const override { return saveOption; }
    // Names plug-in 11, which is expected in the list only while the picture is saved in its own
    // format.
    QXGuid GetPictureReaderGuid() const override { return {11, 0}; }

    QXBitmapSaveMode saveOption = QXBitmapSaveMode::RawData;
};

TEST_F(QXPlugins, AreListedInTheFilesThatNeedThem)
{
    QXClassCallbacks callbacks;
    callbacks.create = QXCreateObjectOf<Picture>;
    callbacks.release = QXReleaseObjectOf<Picture>;
    QXRegisterClass("Picture", QXClassIds::Texture, QXClassIds::BeObject, callbacks);
    QXBuildClassHierarchy();

    // The key becomes the first half of the guid, so the numbers in the expected lists can be read
    // straight back to these calls.
    const auto registerPlugin = [this](std::uint32_t key, int type, const char* extension = "",
                                       QXPluginEntry::ContextCallback init = nullptr,
                                       QXDeclarationFunction declare = nullptr) {
        const QXPluginEntry entry({key, 0}, QXFileExtension(extension), "", "", "", 1, init, nullptr, type);
        plugins.RegisterPlugin(0, &entry, declare, nullptr);
    };
    registerPlugin(10, QXBitmapReaders, "one");
    registerPlugin(11, QXBitmapReaders, "two");
    registerPlugin(12, QXBitmapReaders, "three");
    registerPlugin(13, QXSoundReaders, "wav");
    registerPlugin(14, QXManagers);
    registerPlugin(15, QXManagers);
    // The block asks for manager 14 only. Manager 15 is registered beside it to show that managers
    // nobody needs stay out of the list.
    registerPlugin(16, QXBuildingBlocks, "", nullptr, [](JxArray<QXObjectDeclaration*>& declared) {
        declared.PushBack(Declare("Block", 1));
        declared[0]->neededManagers.PushBack({14, 0});
    });
    // Registering types does not make a file depend on the plug-in. 17 is listed only once a
    // parameter of DeclaredType has been added.
    registerPlugin(17, QXExtensions, "", [](QXEngineContext* started) {
        started->GetParameterManager()->RegisterEnumType(DeclaredType, "Declared", "One");
        return started->GetAttributeManager()->RegisterAttributeType("Used", {}, QXClassIds::BeObject, 0);
    });
    registerPlugin(18, QXExtensions, "", [](QXEngineContext* started) {
        return started->GetAttributeManager()->RegisterAttributeType("Never", {}, QXClassIds::BeObject,
                                                                     QXAttributeFlags::NotSaved);
    });
    // Has to follow the registrations, since the start callbacks that add DeclaredType and the
    // attribute types run while the context is made.
    MakeContext();

    const TempFolder folder;
    const auto file = context->CreateSceneFile();
    // Each row holds the category followed by the guids. Collecting starts afresh on every call,
    // so a row vanishes again when the picture changes its option.
    const auto needed = [&] {
        plugins.CollectFileDependencies(file.get());
        std::vector<std::vector<std::uint32_t>> listed;
        for (const QXPluginDependency& dependency : file->GetPluginDependencies()) {
            listed.push_back({static_cast<std::uint32_t>(dependency.category)});
            for (const QXGuid& guid : dependency.guids)
                listed.back().push_back(guid.first);
        }
        return listed;
    };
    using Listed = std::vector<std::vector<std::uint32_t>>;
    file->BeginSave(folder.File("a.zko").c_str(), ~0u);
    EXPECT_EQ(needed(), Listed{});

    auto* picture = Create<Picture>(QXClassIds::Texture);
    file->AddObject(picture, ~0u);
    EXPECT_EQ(needed(), Listed{});
    picture->saveOption = QXBitmapSaveMode::Encoded;
    EXPECT_EQ(needed(), (Listed{{0, 11}}));
    picture->saveOption = QXBitmapSaveMode::UseGlobal;
    // Setting the default reader is not enough. Plug-in 12 is listed only after the save option of
    // the context becomes Encoded as well.
    context->GetDefaultBitmapSettings()->reader = {12, 0};
    EXPECT_EQ(needed(), Listed{});
    context->SetBitmapSaveOptions(QXBitmapSaveMode::Encoded);
    EXPECT_EQ(needed(), (Listed{{0, 12}}));

    JxString included = folder.Write("a.WAV", "sound").c_str();
    file->AddIncludedFile(included, -1);
    file->AddObject(context->CreateParameterOutByGuid(nullptr, DeclaredType, false), ~0u);
    EXPECT_EQ(needed(), (Listed{{0, 12}, {1, 13}, {7, 17}}));

    auto* block = Create<QXBehavior>(QXClassIds::Behavior);
    block->GetFunction()->prototype = BlockGuid;
    file->AddObject(block, ~0u);
    // The block adds two rows: manager 14, which its declaration needs, and its own plug-in 16
    // followed by the guid of the declaration. Rows stand in the order of their categories.
    EXPECT_EQ(needed(), (Listed{{0, 12}, {1, 13}, {3, 14}, {4, 16, BlockGuid.first}, {7, 17}}));
}

TEST(QXPluginEntryTest, CutsExtensions)
{
    const std::string longText(80, 'x');
    // Only one leading dot is dropped, so "..x" keeps its second. The full form holds at most 67
    // characters and the short form 3, and null counts as empty.
    const std::tuple<const char*, std::string, std::string> cases[] = {
        {nullptr, "", ""},
        {".tga", "tga", "tga"},
        {".jpeg", "jpeg", "jpe"},
        {"..x", ".x", ".x"},
        {longText.c_str(), longText.substr(0, 67), "xxx"}};
    for (const auto& [text, full, cut] : cases) {
        EXPECT_EQ(QXFileExtension(text).text, full);
        EXPECT_EQ(QXShortExtension(text).text, cut);
    }
}

TEST(QXResultTest, HasTextsForKnownCodesOnly)
{
    // Gaps between the known codes, a positive number and a code beyond them all fall back to the
    // same text.
    for (const int code : {-8, -26, -60, -120, 1, -124})
        EXPECT_STREQ(QXErrorMessage(code), "Unknown Error");
    EXPECT_STREQ(QXErrorMessage(-7), "The function  is not yet implemented");
    for (const int code : {-30, -35, -59})
        EXPECT_EQ(std::string(QXErrorMessage(code)).back(), ' ') << code;
}
} // namespace

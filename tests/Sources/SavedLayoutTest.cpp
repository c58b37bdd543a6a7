#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXMessageManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/managers/QXVariableManager.h"
#include "Sources/objects/QXBeObject.h"
#include "Sources/objects/QXObjectState.h"
#include "behavior/QXBehavior.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/scenes/QXLevel.h"
#include "behavior/scenes/QXScene.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/EngineTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <random>

namespace {
using Words = std::vector<std::uint32_t>;

void Append(Words& words, const char* text)
{
    const std::size_t size = std::strlen(text) + 1;
    words.push_back(static_cast<std::uint32_t>(size));
    words.resize(words.size() + (size + 3) / 4);
    std::memcpy(&words.back() + 1 - (size + 3) / 4, text, size);
}
void Append(Words& words, const QXGuid& guid)
{
    words.insert(words.end(), {guid.first, guid.second});
}
void Append(Words& words, float number)
{
    words.push_back(std::bit_cast<std::uint32_t>(number));
}
void Append(Words& words, std::int64_t number)
{
    words.push_back(static_cast<std::uint32_t>(number));
}
void Append(Words& words, int number)
{
    Append(words, std::int64_t{number});
}

/// What stands in a chunk for these items in a row: a text is its size and its filled up bytes.
template <typename... Items>
Words Stored(const Items&... items)
{
    Words words;
    (Append(words, items), ...);
    return words;
}

/// Data size, data and position lists.
Words AllWordsOf(const QXChunk& chunk, int listWords)
{
    return {chunk.Words(), chunk.Words() + 1 + chunk.PayloadSize() / 4 + listWords};
}

/// Files outlive the versions of the engine, so each word has its place.
class SavedLayout : public EngineTest
{
protected:
    SavedLayout() { EXPECT_EQ(file->BeginSave(folder.File("saved.zko").c_str(), ~0u), 0); }

    TempFolder folder;
    std::unique_ptr<QXSceneFile> file = context->CreateSceneFile();
};

TEST_F(SavedLayout, OfBehaviouralObjects)
{
    constexpr QXGuid attributeManager = {0x3D242466, 0};
    QXAttributeManager* attributes = context->GetAttributeManager();
    for (const char* name : {"Unused", "Tag"})
        attributes->RegisterAttributeType(name, QXGuid{}, QXClassIds::BeObject, 0);
    const int weight =
        attributes->RegisterAttributeType("Weight", QXParameterTypes::Integer, QXClassIds::BeObject, 0);
    auto* level = Create<QXLevel>(QXClassIds::Level);
    context->SetCurrentLevel(level);
    auto* object = Create<QXBeObject>(QXClassIds::BeObject, "Box");
    level->AddObject(object);
    object->SetVisibility(2);
    object->SetPriority(-3);
    object->SetAttribute(weight);
    object->SetAttribute(1);
    auto* script = Create<QXBehavior>(QXClassIds::Behavior);
    script->SetOwner(object);
    object->AddScript(script);

    // In a file references are places in its table, and the object's place in the current scene goes along.
    file->AddObject(object, ~0u);
    const int scriptPlace = file->FindFileIndex(script->GetId());
    const int valuePlace = file->FindFileIndex(object->GetAttributeParameter(weight)->GetId());
    ASSERT_GE(std::min(scriptPlace, valuePlace), 0);
    const std::unique_ptr<QXChunk> saved = object->SaveState(file.get(), ~0u);
    saved->Finish();
    EXPECT_EQ(saved->OwnerClass(), 19);
    EXPECT_EQ(saved->ObjectVersion(), 10);
    const Words inFile = Stored(24, 2,                          // hidden with its children
                                0x800, 6, 1, scriptPlace,       // scripts
                                0x40, 10, 0x10000000, -3,       // priority
                                0x11, 20, 2, valuePlace, -1,    // values of the attributes
                                2, attributeManager, weight, 1, // their types
                                0x400, 0, 0x41);                // flags of the scene's entry
    Words expected = Stored(static_cast<int>(inFile.size()));
    expected.insert(expected.end(), inFile.begin(), inFile.end());
    expected.insert(expected.end(), {2, 0xFFFFFFFF, 15}); // where types of attributes stand
    EXPECT_EQ(AllWordsOf(*saved, 3), expected);

    // A capture refers to objects by id and holds the states of the values.
    const std::unique_ptr<QXChunk> capture = QXSaveObjectState(object, ~0u);
    const Words attributesPart = SectionOf(*capture, 0x11);
    const int value = static_cast<int>(object->GetAttributeParameter(weight)->GetId());
    ASSERT_GT(attributesPart.size(), 10u);
    EXPECT_EQ(Words(attributesPart.begin(), attributesPart.begin() + 4), Stored(2, value, 0, 2));
    EXPECT_EQ(Words(attributesPart.end() - 6, attributesPart.end()),
              Stored(0, 2, attributeManager, weight, 1));
    for (const std::uint32_t section : {0x800u, 0x40u, 0x400u})
        EXPECT_EQ(capture->FindSectionWithSize(section), -1) << section;
}

TEST_F(SavedLayout, OfAttributeTypes)
{
    QXAttributeManager* attributes = context->GetAttributeManager();
    const int weight = attributes->RegisterAttributeType("Weight", QXParameterTypes::Integer, 19, 0x4);
    attributes->RegisterAttributeType("Never", QXGuid{}, 19, QXAttributeFlags::NotSaved);
    attributes->RegisterAttributeType("Unused", QXGuid{}, 19, QXAttributeFlags::Permanent);
    attributes->AddCategory("Free", 0);
    attributes->SetAttributeCategory(weight, "Physics");
    const std::unique_ptr<QXChunk> data = attributes->SaveData(file.get());
    EXPECT_EQ(data->OwnerClass(), 82);
    EXPECT_EQ(SectionOf(*data, 82),
              Stored(2, 3, 0, 1, "Physics", 0, 1, "Weight", QXParameterTypes::Integer, 1, 19, 0x14, 0, 0));
}

TEST_F(SavedLayout, OfVariables)
{
    QXVariableManager* variables = context->GetVariableManager();
    float number = 0.0f;
    JxString text;
    variables->RegisterFloatVariable("Test/Number", &number, 1.5f, QXVariableFlags::SavedWithLevel, "");
    variables->RegisterStringVariable("Test/Text", &text, "abc", QXVariableFlags::SavedWithLevel, "");
    context->SetFileWriteMode(0);
    const QXGuid type = variables->GetVariableParameterType("File Options/Compression");
    file->AddObject(Create(QXClassIds::Level), ~0u);
    const std::unique_ptr<QXChunk> data = variables->SaveData(file.get());
    EXPECT_EQ(data->OwnerClass(), 0);
    EXPECT_EQ(SectionOf(*data, 0x98CC3CC9),
              Stored(1, "File Options/Compression", 0, 1, "Test/Number", 1.5f, 1, "Test/Text", "abc", 1,
                     "enum:0=Uncompressed;8=Compressed", type));
    for (const char* name : {"Test/Number", "Test/Text"})
        variables->UnregisterVariable(name);
}

TEST_F(SavedLayout, OfMessageAndParameterTypes)
{
    QXMessageManager* messages = context->GetMessageManager();
    const std::int32_t type = messages->RegisterMessageType("Hit");
    auto* parameter = static_cast<QXParameter*>(
        context->CreateParameterOutByGuid(nullptr, QXParameterTypes::Message, false));
    parameter->StoreValue(&type);
    ASSERT_EQ(SaveObjects(folder.File("names.zko"), {parameter}), 0);
    const SceneFileReader written(folder.File("names.zko"));
    const auto found = std::find_if(written.managers.begin(), written.managers.end(),
                                    [&](const auto& data) { return data.manager == messages->GetGuid(); });
    ASSERT_NE(found, written.managers.end());
    const std::unique_ptr<QXChunk> names = SceneFileReader::ReadChunk(found->state);
    EXPECT_EQ(names->OwnerClass(), 83);
    EXPECT_EQ(SectionOf(*names, 83), Stored(3, 0, 0, "Hit"));

    QXParameterManager* parameters = context->GetParameterManager();
    constexpr QXGuid colors = {1, 2};
    constexpr QXGuid sizes = {3, 4};
    parameters->RegisterEnumType(colors, "Colors", "Red,Blue=7");
    parameters->RegisterFlagsType(sizes, "Sizes", "Big,Small");
    for (const QXGuid& user : {colors, sizes})
        parameters->GetTypeRecordByGuid(user)->flags |= QXParameterTypeFlags::SavedWithFile;
    const std::unique_ptr<QXChunk> types = parameters->SaveData(file.get());
    EXPECT_EQ(types->OwnerClass(), 1);
    EXPECT_EQ(SectionOf(*types, 0x0C0C0C0C), Stored(0x0B0B0B0B, colors, "Colors", "Red=0,Blue=7", 0x0A0A0A0A,
                                                    sizes, "Sizes", "Big=1,Small=2", 0));
}

TEST_F(SavedLayout, DamagedDataTakeNothingFromTheManagers)
{
    QXAttributeManager* attributes = context->GetAttributeManager();
    attributes->RegisterAttributeType("Weight", QXParameterTypes::Integer, 19, 0);
    attributes->SetAttributeCategory(0, "Physics");
    QXParameterManager* parameters = context->GetParameterManager();
    constexpr QXGuid colors = {1, 2};
    parameters->RegisterEnumType(colors, "Colors", "Red,Blue=7");
    parameters->GetTypeRecordByGuid(colors)->flags |= QXParameterTypeFlags::SavedWithFile;
    const std::int32_t type = context->GetMessageManager()->RegisterMessageType("Hit");
    auto* parameter = static_cast<QXParameter*>(
        context->CreateParameterOutByGuid(nullptr, QXParameterTypes::Message, false));
    parameter->StoreValue(&type);
    file->AddObject(parameter, ~0u);
    file->AddObject(Create(QXClassIds::Level), ~0u);
    context->SetFileWriteMode(0);
    context->GetVariableManager()->GetVariableParameterType("File Options/Compression");

    ASSERT_EQ(file->CompleteSave(), 0);
    const std::vector<SceneFileReader::ManagerData> saved =
        SceneFileReader(folder.File("saved.zko")).managers;
    ASSERT_EQ(saved.size(), 6u);

    std::mt19937 random(1);
    constexpr std::uint32_t edges[] = {0, 1, 3, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
    for (int round = 0; round < 2000; ++round) {
        auto [manager, state] = saved[random() % saved.size()];
        for (unsigned damages = 1 + random() % 3; damages > 0 && state.size() > 8; --damages) {
            const std::size_t word = 2 + random() % (state.size() / 4 - 2);
            std::memcpy(state.data() + 4 * word, &edges[random() % std::size(edges)], 4);
        }
        const std::unique_ptr<QXChunk> chunk = QXNewChunk(0, file.get());
        chunk->LoadSerialized(state.data(), state.size());
        context->GetManagerByGuid(manager)->LoadSavedData(chunk.get(), file.get());
    }
    EXPECT_EQ(attributes->GetAttributeTypeByName("Weight"), 0);
    EXPECT_EQ(context->GetMessageManager()->FindMessageType("Hit"), type);
    EXPECT_EQ(parameters->FindTypeByName("Float"), 6);
    EXPECT_EQ(parameters->GetTypeRecordByGuid(colors)->name, "Colors");
    context->ClearAll();
}
} // namespace

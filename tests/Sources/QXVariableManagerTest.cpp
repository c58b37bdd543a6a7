#include "Sources/managers/QXVariableManager.h"

#include "Sources/QXEngine.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXHideContentManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/pictures/QXBitmapSettings.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/EngineTest.h"
#include "tests/support/TempFolder.h"

#include <algorithm>
#include <limits>

namespace {
class QXVariables : public EngineTest
{
protected:
    QXVariableManager& Variables() { return *context->GetVariableManager(); }
    std::string TextOf(const char* name)
    {
        JxString text;
        Variables().GetVariable(name)->GetAsText(text);
        return text.CStr();
    }
    /// A file that is being filled, with or without a level in it.
    std::unique_ptr<QXSceneFile> StartFile(bool withLevel)
    {
        std::unique_ptr<QXSceneFile> file = context->CreateSceneFile();
        EXPECT_EQ(file->BeginSave(folder.File("saved.zkc").c_str(), ~0u), 0);
        if (withLevel)
            file->AddObject(Create(QXClassIds::Level), ~0u);
        return file;
    }

    TempFolder folder;
};

TEST_F(QXVariables, TranslateBetweenValuesAndTexts)
{
    constexpr const char* Enum = "enum:0=Uncompressed;8=Compressed;9";
    constexpr const char* Flags = "flag:1=Disable Sound;2=Disable Input;4=Do Warn";
    struct Case
    {
        const char* representation;
        const char* text;
        int value;
        const char* readBack;
    };
    const Case cases[] = {
        {Enum, "Compressed", 8, "Compressed"},
        {Enum, "8", 8, "Compressed"},
        {Enum, "9", 9, "9"},
        {Enum, "compressed", 0, "Uncompressed"},
        {Flags, "Disable Sound,Disable Input", 3, "Disable Sound,Disable Input"},
        {Flags, "4", 4, "Do Warn"},
        {Flags, "none", 0, "NA"},
        {"flag:1=AABB;2=HAABB", "HAABB", 3, "AABB,HAABB"},
        {"bool:", "TRUE", 1, "TRUE"},
        {"bool:", "true", 0, "FALSE"},
        {"range:0;9", "-12", -12, "-12"},
        {"range:", "99999999999", std::numeric_limits<int>::max(), "2147483647"},
        {"enum", "1", 0, "Invalid Representation"},
        {"other:1=One", "1", 0, "Unknown Type"},
        {"enum:1=One", "Two", 0, "Invalid Value"},
    };
    for (const Case& c : cases) {
        std::int32_t value = 5;
        Variables().RegisterIntVariableRep("Test/Value", &value, 5, 0, c.representation, "");
        Variables().SetValueFromText("Test/Value", c.text);
        EXPECT_EQ(value, c.value) << c.representation << ' ' << c.text;
        EXPECT_EQ(TextOf("Test/Value"), c.readBack) << c.representation << ' ' << c.text;
        Variables().UnregisterVariable("Test/Value");
    }

    float number = 0.0f;
    Variables().RegisterFloatVariable("Test/Number", &number, 1.0f, 0, "");
    const std::pair<const char*, float> numbers[] = {{" +2.5x", 2.5f},
                                                     {"-3", -3.0f},
                                                     {"1e-999", 0.0f},
                                                     {"-1e999", std::numeric_limits<float>::lowest()},
                                                     {"1e300", std::numeric_limits<float>::max()},
                                                     {"x", 0.0f}};
    for (const auto& [text, expected] : numbers) {
        Variables().SetValueFromText("Test/Number", text);
        EXPECT_EQ(number, expected) << text;
    }
    Variables().UnregisterVariable("Test/Number");
}

class RecordingWatcher : public QXVariableManager::Watcher
{
public:
    explicit RecordingWatcher(const std::int32_t& value) : value(value) {}
    void BeforeRead(const char*) override { calls += "read "; }
    void AfterWrite(const char*) override { calls += "wrote " + std::to_string(value) + ' '; }

    const std::int32_t& value;
    std::string calls;
};

TEST_F(QXVariables, AreToldApartByOwnerKindAndFlags)
{
    std::int32_t value = 0;
    std::int32_t other = 0;
    RecordingWatcher watcher(value);
    RecordingWatcher second(value);
    Variables().AddWatcher("Test/Value", &watcher);
    Variables().AddWatcher("Test/Value", &second);

    // The first text that comes before the variable wins over the default.
    EXPECT_EQ(Variables().SetValueFromText("Test/Value", "3"), 0);
    EXPECT_EQ(Variables().SetValueFromText("Test/Value", "4"), 0);
    Variables().RegisterIntVariable("Test/Value", &value, 1, 0, "");
    Variables().RegisterIntVariable("Test/Value", &other, 2, 0, "");
    EXPECT_EQ(Variables().SetFloatValue("Test/Value", 1.5f), 0);
    EXPECT_EQ(Variables().SetStringValue("Test/Value", "text"), 0);
    EXPECT_EQ(Variables().SetIntValue("Test/Value", 7), 1);
    EXPECT_EQ(Variables().GetIntValue("Test/Value", other), 1);
    EXPECT_EQ(other, 7);
    EXPECT_EQ(watcher.calls, "wrote 3 wrote 3 wrote 7 read ");
    EXPECT_EQ(second.calls, "");
    EXPECT_EQ(Variables().RemoveWatcher("Test/Value"), &watcher);
    Variables().UnregisterVariable("Test/Value");

    JxString path = "here";
    Variables().RegisterStringVariable("Test/Path", &path, "default", QXVariableFlags::ReadOnly, "");
    EXPECT_EQ(Variables().SetValueFromText("Test/Path", "there"), 0);
    EXPECT_EQ(Variables().SetStringValue("Test/Path", "there"), 0);
    Variables().RestoreDefaults(QXVariableManager::DefaultsOf::All);
    EXPECT_STREQ(path.CStr(), "here");
    EXPECT_STRNE(QXGetStartPath(), "");
    Variables().UnregisterVariable("Test/Path");
}

/// Adds variables when one is written, and takes away the one that is going to be read.
class RestlessWatcher : public QXVariableManager::Watcher
{
public:
    explicit RestlessWatcher(QXVariableManager& variables) : variables(variables) {}
    void BeforeRead(const char* name) override { variables.UnregisterVariable(name); }
    void AfterWrite(const char* name) override
    {
        for (int i = 0; i < 20; ++i) {
            const std::string added = std::string(name) + std::to_string(i);
            variables.RegisterIntVariable(added.c_str(), &value, 0, QXVariableFlags::SavedWithLevel, "");
        }
    }

    QXVariableManager& variables;
    std::int32_t value = 0;
};

TEST_F(QXVariables, MayComeAndGoWhileTheyAreWalked)
{
    RestlessWatcher watcher(Variables());
    Variables().AddWatcher("Test/Value", &watcher);
    Variables().RegisterIntVariable("Test/Value", &watcher.value, 0, QXVariableFlags::SavedWithLevel, "");
    Variables().RestoreDefaults(QXVariableManager::DefaultsOf::All);
    const std::unique_ptr<QXChunk> data = Variables().SaveData(StartFile(true).get());
    constexpr std::uint32_t Values = 0x98CC3CC9;
    ASSERT_TRUE(data->FindSection(Values));
    std::vector<std::string> saved;
    for (int count = data->FetchInt(); count > 0; --count, data->FetchInt())
        saved.push_back(data->FetchTextValue().CStr());
    EXPECT_EQ(std::ranges::count(saved, "Test/Value"), 0);
    EXPECT_EQ(std::ranges::count(saved, "Test/Value19"), 1);

    Variables().RemoveWatcher("Test/Value");
    for (int i = 0; i < 20; ++i)
        Variables().UnregisterVariable(("Test/Value" + std::to_string(i)).c_str());
}

TEST_F(QXVariables, OfAFreshContextHaveTheirDefaults)
{
    const std::pair<const char*, std::string> defaults[] = {
        {"Profiling/ProfileEnabled", "FALSE"},
        {"File Options/Textures,Sprites", "Raw Data"},
        {"File Options/Sounds", "References Original Files"},
        {"File Options/Compression", "Compressed"},
        {"File Options/Compression Level", "4"},
        {"File Options/Update Texture Bitmap Properties On Load", "TRUE"},
        {"Compatibility/KeepSAS", "0"},
        {"Globals/StartingPath", QXGetStartPath()},
        {"Globals/LastZkcLoaded", ""},
        {"Globals/LastZkcLoadedPath", ""},
        {"Globals/PluginPath", QXGetPluginPath()},
        {"Globals/StartingFlags", "NA"},
        {"Player/Focus Lost Behavior", "None"},
        {"File Options/Save Thumbnail", "TRUE"},
        {"BehaviorManager/MaxIteration", "8000"},
    };
    for (const auto& [name, text] : defaults)
        EXPECT_EQ(TextOf(name), text) << name;

    for (const int refused : {0, 10})
        context->SetCompressionLevel(refused);
    EXPECT_EQ(context->GetCompressionLevel(), 4);
    // Textures would lose their pixels with a global setting that refers to itself.
    for (const int odd : {3, 77}) {
        Variables().SetIntValue("File Options/Textures,Sprites", odd);
        EXPECT_EQ(context->GetBitmapSaveOptions(), QXBitmapSaveMode::RawData);
    }
    context->SetBitmapSaveOptions(QXBitmapSaveMode::IncludeFiles);
    context->SetBitmapSaveOptions(QXBitmapSaveMode::UseGlobal);
    EXPECT_EQ(context->GetBitmapSaveOptions(), QXBitmapSaveMode::IncludeFiles);
}

TEST_F(QXVariables, ComeFromTheSettingsFileAtTheStartAndAfterEachClear)
{
    const std::string file = folder.File("settings.ini");
    Variables().SetValueFromText("Globals/StartingFlags", "Do Warn");
    Variables().SetIntValue("BehaviorManager/MaxIteration", 12);
    Variables().SetStringValue(QXContentPasswordVariable, "secret");
    ASSERT_NE(Variables().SaveToIni(file.c_str(), nullptr, false), 0);
    EXPECT_EQ(TempFolder::Read(file).find("secret"), std::string::npos);

    QXEngineContext* other = nullptr;
    ASSERT_EQ(QXNewContext(other, nullptr, file.c_str()), 0);
    EXPECT_EQ(other->GetStartingFlags(), 4);
    QXVariableManager& variables = *other->GetVariableManager();
    std::int32_t iterations = 0;
    variables.GetIntValue("BehaviorManager/MaxIteration", iterations);
    EXPECT_EQ(iterations, 12);

    variables.SetIntValue("Globals/StartingFlags", 1);
    other->ClearAll();
    EXPECT_EQ(other->GetStartingFlags(), 4);

    // Values that are listed are merged into a file; a file that can't be read changes nothing.
    JxArray<JxString> names;
    for (const char* name : {"File Options/Compression", QXContentPasswordVariable, "No/Such"})
        names.PushBack(name);
    variables.SetStringValue(QXContentPasswordVariable, "secret");
    EXPECT_NE(variables.SaveToIni(file.c_str(), &names, true), 0);
    EXPECT_NE(TempFolder::Read(file).find("MaxIteration"), std::string::npos);
    EXPECT_NE(TempFolder::Read(file).find("secret"), std::string::npos);
    EXPECT_EQ(variables.LoadFromIni(folder.File("missing.ini").c_str(), nullptr), 0);
    EXPECT_EQ(variables.LoadFromIni(folder.Write("damaged.ini", "<a>\n</b>\n").c_str(), nullptr), 0);
    EXPECT_EQ(other->GetStartingFlags(), 4);

    // So are those that the program stores, also where there is no file yet.
    std::int32_t volume = 0;
    variables.RegisterIntVariable("Volume", &volume, 100, 0, "");
    names.Clear();
    names.PushBack("Volume");
    for (const std::string& name : {file, folder.File("new.ini")}) {
        SCOPED_TRACE(name);
        variables.SetIniFileName(name.c_str());
        variables.SetIntValue("Volume", 50);
        variables.ApplyIniFile(true, &names);
        variables.SetIntValue("Volume", 70);
        variables.ApplyIniFile(false, &names);
        EXPECT_EQ(volume, 50);
    }
    EXPECT_NE(TempFolder::Read(file).find("MaxIteration"), std::string::npos);
    variables.UnregisterVariable("Volume");
    QXDeleteContext(other);
}

TEST_F(QXVariables, GoWithALevelWhenMarkedOrModified)
{
    EXPECT_EQ(Variables().SaveData(StartFile(false).get()), nullptr);

    context->SetFileWriteMode(0);
    Variables().SetIntValue("Globals/StartingFlags", 2);
    EXPECT_EQ(Variables().MarkSavedWithLevel("Globals/StartingFlags", true), 1);
    EXPECT_EQ(Variables().MarkSavedWithLevel("File Options/Compression", false), 0);
    const QXGuid type = Variables().GetVariableParameterType("File Options/Compression");
    EXPECT_EQ(Variables().GetVariableParameterType("File Options/Compression"), type);
    const auto file = StartFile(true);
    const std::unique_ptr<QXChunk> data = Variables().SaveData(file.get());
    ASSERT_NE(data, nullptr);

    QXEngineContext* other = nullptr;
    QXNewContext(other, nullptr, nullptr);
    QXVariableManager& variables = *other->GetVariableManager();
    variables.SetIntValue("File Options/Compression Level", 9);
    EXPECT_EQ(variables.LoadSavedData(data.get(), file.get()), 0);
    EXPECT_EQ(other->GetFileWriteMode(), 0);
    EXPECT_EQ(other->GetStartingFlags(), 2);
    EXPECT_EQ(other->GetCompressionLevel(), 4); // back at its default, as the level has it
    const QXParameterManager& parameters = *other->GetParameterManager();
    JxString entries;
    parameters.FormatEnumText(parameters.GetTypeIndex(type), entries);
    EXPECT_STREQ(entries.CStr(), "Uncompressed=0,Compressed=8");

    const auto flagsOf = [&](const char* name) { return variables.GetVariable(name)->Flags(); };
    EXPECT_EQ(flagsOf("Globals/StartingFlags"), +QXVariableFlags::SavedWithLevel);
    other->ClearAll();
    EXPECT_EQ(flagsOf("Globals/StartingFlags"), 0u);
    EXPECT_EQ(parameters.GetTypeIndex(type), -1);

    // A representation stored under the GUID of another type leaves that type alone.
    variables.RegisterRepresentationType("enum:1=One", QXParameterTypes::Float);
    other->ClearAll();
    EXPECT_GE(parameters.GetTypeIndex(QXParameterTypes::Float), 0);

    const std::unique_ptr<QXChunk> damaged = MakeChunk(10, [](QXChunk& chunk) {
        chunk.BeginSection(0x98CC3CC9);
        chunk.PutInt(1000000); // values follow, but none does
    });
    EXPECT_EQ(variables.LoadSavedData(damaged.get(), nullptr), -22);
    QXDeleteContext(other);
}
} // namespace

// The plug-in as the host meets it: a module file that is loaded, used, unloaded and loaded again.

#include "platform/host/HostInterface.h"
#include "platform/host/HostPlugin.h"
#include "platform/host/HostScript.h"
#include "platform/host/samples/SampleScene.h"
#include "platform/system/SystemModules.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

#include <cfenv>

// Loads the plug-in with Plugin::Load, as a host does, and checks its class, its exported symbols,
// its effect on the floating-point state and its exports by menu and by script. The fixture sets
// the configuration folder and opens a sample scene before a test loads the module, and closes the
// scene again at the end. The unique_ptr that Load returns keeps the module loaded; resetting it
// or leaving its scope unloads the code, so objects that come from the plug-in have to go first.
class PluginModule : public testing::Test
{
protected:
    PluginModule()
    {
        GetCOREInterface()->SetFolder(Interface::PluginConfigFolder, folder.path.string());
        GetCOREInterface()->OpenScene(MakeSampleScene("basic", folder.File("maps")));
    }
    // Runs before the member folder is destroyed, so the scene is closed while its maps folder is
    // still there.
    ~PluginModule() override { GetCOREInterface()->OpenScene(nullptr); }

    // Returns a value, so it can't use ASSERT; a failed load is reported here and callers that go
    // on to use the pointer assert it themselves.
    std::unique_ptr<Plugin> Load()
    {
        std::string error;
        std::unique_ptr<Plugin> plugin = Plugin::Load(PLUGIN_FILE, error);
        EXPECT_TRUE(plugin) << error;
        return plugin;
    }

    TempFolder folder;
};

TEST_F(PluginModule, OffersOneExporter)
{
    const std::unique_ptr<Plugin> plugin = Load();
    ASSERT_TRUE(plugin);
    EXPECT_EQ(plugin->Description(), "Quillmar file exporter");
    ASSERT_EQ(plugin->Classes().size(), 1u);
    ClassDesc& description = *plugin->Classes()[0];
    EXPECT_EQ(description.SuperClass(), SceneExportSuperClass);
    EXPECT_EQ(description.Class(), (ClassId{0x2DEE0760, 0x75462793}));

    // Declared after plugin and therefore destroyed before it, while the module with the
    // exporter's code is still loaded.
    const std::unique_ptr<SceneExport> exporter(description.Create());
    ASSERT_EQ(exporter->ExtensionCount(), 3);
    const char* extensions[] = {"Zko", "Zkw", "Zkc", ""};
    for (int i = 0; i < 4; i++)
        EXPECT_STREQ(exporter->Extension(i), extensions[i]);
    EXPECT_STREQ(exporter->Extension(-1), "");
    EXPECT_TRUE(exporter->SupportsOption(0, ExportOption::SelectedOnly));
    EXPECT_FALSE(exporter->SupportsOption(0, 0));
    EXPECT_EQ(exporter->AboutBox(nullptr), 1);
}

TEST_F(PluginModule, OffersItsPickModeToOtherModules)
{
    const std::unique_ptr<Plugin> plugin = Load();
    void* module = SystemFindModule(PLUGIN_FILE);
    ASSERT_NE(module, nullptr);
    // The names are mangled, so a change to a method's parameters changes its symbol and the
    // lookup fails.
    EXPECT_NE(SystemFindSymbol(module, "_ZN12GetMorphNode9GetFilterEv"), nullptr);
    EXPECT_NE(SystemFindSymbol(module, "_ZN12GetMorphNode10RightClickEP9InterfacePv"), nullptr);
}

TEST_F(PluginModule, LeavesTheHostItsWayOfComputing)
{
    std::unique_ptr<Plugin> plugin = Load();
    // In single precision the sum 16777218 still fits, but taking 1 away would round to 16777216.
    // volatile keeps the compiler from working it out beforehand.
    const volatile long double odd = 16777217; // has 25 bits
    EXPECT_EQ(odd + 1 - 1, 16777217);

    plugin.reset();
    std::fesetround(FE_UPWARD);
    feenableexcept(FE_DIVBYZERO);
    plugin = Load();
    // Both values are read before fesetenv resets them; the reset comes before the checks so that
    // they and later tests run in the default state.
    const int rounding = std::fegetround();
    const int trapped = fegetexcept();
    std::fesetenv(FE_DFL_ENV);
    EXPECT_EQ(rounding, FE_UPWARD);
    EXPECT_EQ(trapped, 0) << "exports divide by zero";
}

TEST_F(PluginModule, WorksAgainAfterItWasUnloaded)
{
    std::string first;
    // Round 0 exports and keeps the content, round 1 only loads and unloads, and round 2 must give
    // the same bytes as round 0.
    for (int round = 0; round < 3; round++) {
        SCOPED_TRACE(round);
        std::unique_ptr<Plugin> plugin = Load();
        ASSERT_TRUE(plugin);
        if (round == 1)
            continue; // unloaded without an export

        const std::string menuFile = folder.File("menu" + std::to_string(round) + ".zko");
        EXPECT_EQ(plugin->ExportScene(menuFile, true, false), 1);
        const std::string content = TempFolder::Read(menuFile);
        EXPECT_GT(content.size(), 1000u);
        if (round == 0)
            first = content;
        EXPECT_TRUE(content == first);

        const std::string scriptFile = folder.File("script" + std::to_string(round) + ".zko");
        EXPECT_EQ(RunScript("export2zko \"" + scriptFile + "\" false 1"), &ok);
        EXPECT_TRUE(std::filesystem::exists(scriptFile));

        plugin.reset();
        // The script command has to vanish with the module, or it would call code that is no
        // longer loaded.
        EXPECT_THROW(RunScript("export2zko \"" + scriptFile + "\" false 1"), ScriptError);
    }
}

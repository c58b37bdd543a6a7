#pragma once

#include "maxplugin/Max2Zko.h"
#include "platform/host/HostDialogs.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

#include <functional>

/// The host with the loaded plug-in, an empty scene, a folder for settings and a user who presses OK, or does
/// what a test decides.
class ExporterTest : public testing::Test, public DialogDriver
{
protected:
    ExporterTest()
    {
        plugin = Plugin::Attach({PluginLoad, PluginUnload, LibDescription, LibNumberClasses, LibClassDesc,
                                 LibVersion, CanAutoDefer},
                                error);
        GetCOREInterface()->SetFolder(Interface::PluginConfigFolder, folder.path.string());
        SetDialogDriver(this);
    }
    ~ExporterTest() override
    {
        plugin.reset();
        SetDialogDriver(nullptr);
        GetCOREInterface()->OpenScene(nullptr);
        GetCOREInterface()->SetFolder(Interface::PluginConfigFolder, {});
        EXPECT_EQ(OpenSpinners(), 0);
    }

    void Use(Dialog& dialog) override
    {
        if (use)
            use(dialog);
    }
    void Read(const std::string& text, const std::string& caption) override
    {
        messages += text;
        EXPECT_EQ(caption, "Max2Zko");
    }
    std::string Choose(bool) override { return chosenFile; }

    std::string ReadOptionsFile() const { return TempFolder::Read(folder.File("Max2ZkoV.CFG")); }

    std::string error;
    std::unique_ptr<Plugin> plugin;
    TempFolder folder;
    std::function<void(Dialog&)> use;
    std::string chosenFile;
    std::string messages; ///< of all message boxes
};

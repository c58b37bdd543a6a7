#pragma once

#include "maxplugin/Max2Zko.h"
#include "platform/host/HostDialogs.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

#include <functional>

/// The host with an empty scene, a folder for settings and a user who presses OK, or what a test decides.
class ExporterTest : public testing::Test, public DialogDriver
{
protected:
    ExporterTest()
    {
        GetCOREInterface()->SetFolder(Interface::PluginConfigFolder, folder.path.string());
        SetDialogDriver(this);
        ForgetMessages();
    }
    ~ExporterTest() override
    {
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
    std::string Choose(bool) override { return chosenFile; }

    std::string ReadOptionsFile() const { return TempFolder::Read(folder.File("Max2ZkoV.CFG")); }

    TempFolder folder;
    std::function<void(Dialog&)> use;
    std::string chosenFile;
};

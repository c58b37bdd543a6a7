/*
 * Calls the export2zko script command as a script would and checks what it returns, prints,
 * reports and writes. Run puts the test's folder before the file name and hands the text to
 * RunScript; the answer is ok after an export and empty after a refused one. Options are checked
 * by reading back what the export saved, so SavedOptions makes sense only after a successful Run.
 */
#include "tests/maxplugin/ExporterTest.h"

#include "platform/host/HostScript.h"

#include <algorithm>

class ScriptCommand : public ExporterTest
{
protected:
    // The listener belongs to the script thread and is only referred to here, so what it already
    // holds must be cleared before a test compares its text.
    ScriptCommand() : listener(GetScriptThread(thread_locals_index).listener) { listener.Clear(); }

    /// Runs the command with a file in the test's folder and further arguments.
    Value* Run(const std::string& file, const std::string& arguments)
    {
        return RunScript("export2zko \"" + folder.File(file) + "\" " + arguments);
    }
    /// The export saved them.
    static ExportOptions SavedOptions()
    {
        // A fresh exporter knows nothing of the run, so what it loads must come from the saved
        // options.
        Max2Zko exporter;
        EXPECT_TRUE(exporter.LoadOptions());
        return exporter.options;
    }

    ScriptListener& listener;
};

TEST_F(ScriptCommand, FileAndModeAreMadeToFit)
{
    const std::string toObjects =
        "Cannot export As Level in ZKO !\nSwitching automatically to Export As Objects.";
    const std::string toLevel =
        "Can only export As Level in ZKC or ZKW !\nSwitching automatically to Export As Level.";
    // The file extension, in capitals or not, decides over the mode. With .zko, mode 4 changes to
    // Objects with a message, while 0 and 7 change to it silently. With .zkc and .zkw, modes 2 and
    // 7 become Level with a message.
    const struct
    {
        const char* file;
        int mode;
        ExportMode usedMode;
        std::string message;
    } cases[] = {
        {"a.zko", 1, ExportMode::Objects, ""},        {"a.ZKO", 3, ExportMode::AnimationOnly, ""},
        {"a.zko", 4, ExportMode::Objects, toObjects}, {"a.zko", 0, ExportMode::Objects, ""},
        {"a.zko", 7, ExportMode::Objects, ""},        {"a.ZKC", 4, ExportMode::Level, ""},
        {"a.zkw", 2, ExportMode::Level, toLevel},     {"a.zkc", 7, ExportMode::Level, toLevel},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(std::string(one.file) + " " + std::to_string(one.mode));
        messages.clear();
        EXPECT_EQ(Run(one.file, "false " + std::to_string(one.mode)), &ok);
        EXPECT_TRUE(std::filesystem::exists(folder.File(one.file)));
        // Two arguments after the file are enough; the options not given are expected at their
        // defaults.
        ExportOptions expected;
        expected.SetMode(one.usedMode);
        EXPECT_TRUE(SavedOptions() == expected);
        EXPECT_EQ(messages, one.message);
    }
}

TEST_F(ScriptCommand, WrongCallsExportNothing)
{
    // Run would put the folder before the name, but here the extension has to be the whole file
    // name.
    EXPECT_EQ(RunScript("export2zko \".zko\" false 1"), &empty);
    EXPECT_EQ(Run("a.txt", "false 1"), &empty);
    const std::string invalid = "export2Zko: Invalid File Extension Type! (Waiting for .zko, .zkc or .zkw)";
    // The listener adds one text to the next, hence the same message twice.
    EXPECT_EQ(listener.Text(), invalid + invalid);

    listener.Clear();
    EXPECT_EQ(Run("a.zko", "false"), &empty);
    const std::string& text = listener.Text();
    EXPECT_TRUE(text.starts_with("export2Zko: Invalid Argument Count. Wanted 46 and got only 2.\n"
                                 "usage: export2Zko\n"
                                 "[string filename]\n"
                                 "[BOOL\tonlySelected]\n"
                                 "[int\texportAs]\n"
                                 "[BOOL\tconvertToSkin]\n"));
    EXPECT_TRUE(text.ends_with("[int\tsamplingStepForBlendShapes]\n"));
    // One line for the error, one for the usage heading and 46 for the arguments.
    EXPECT_EQ(std::count(text.begin(), text.end(), '\n'), 48);

    EXPECT_EQ(Run("no such folder/a.zko", "false 1"), &empty);
    // The fourth argument, counted with the file, is a BOOL, so a string there throws instead of
    // returning empty.
    EXPECT_THROW(Run("a.zko", "false 1 \"yes\""), ScriptError);
    EXPECT_FALSE(std::filesystem::exists(folder.File("a.zko")));
}

TEST_F(ScriptCommand, EachArgumentSetsItsOption)
{
    const std::string log = folder.File("log.txt");
    // With the file these are 47 arguments, one more than the command takes, and the last is
    // ignored. The two neighbouring steps 4 and 5 differ, so swapping them would show.
    EXPECT_EQ(Run("a.zko",
                  "true 2 false true true 2 4 5 \"Hero\" \"Walk\" true true 6 true true true false false 7.5 "
                  "true true true true true true true 1 true true true true true true \"Eye\" true true "
                  "\"channels.txt\" true \"" +
                      log + "\" true true false false 0.25 8 \"one too many\""),
              &ok);
    ExportOptions expected;
    expected.SetMode(ExportMode::Character);
    expected.convertToSkin = false;
    expected.storeOnlyTextureFileName = expected.unitIsMeter = true;
    expected.reportLevel = 2;
    expected.samplingStepForDeformables = 4;
    expected.samplingStepForKeyFrames = 5;
    expected.characterName = "Hero";
    expected.animationName = "Walk";
    expected.groupToPlace = expected.saveBipedGeom = true;
    expected.compressionLevel = 6;
    expected.alignAnimOnZ = expected.reduceRedondantKeys = expected.shellMaterialExportBoth = true;
    expected.ignore1KeyAnimation = expected.exportAnimation = false;
    expected.reduceKeysThreshold = 7.5f;
    expected.forceAllUVs = expected.splitMesh = expected.LOD = expected.splinesAsDummies = true;
    expected.exportAlphaMap = expected.usePower2 = expected.force1x1Ratio = true;
    expected.resizeMethod = 1;
    expected.deactivateMeshChannels = expected.hideHelpers = true;
    expected.DASIAnimation = expected.DASIMesh = expected.DASIMaterial = expected.DASITexture = true;
    expected.startingCameraName = "Eye";
    expected.SelectionAsGroup = expected.ReadChannels = true;
    expected.ReadChannelsFilename = "channels.txt";
    expected.ExportBlendShapes = expected.ExportBlendShapeAnims = true;
    expected.IncludeBlendShapesInMorphController = expected.reduceRedondantBlendShapesKeys = false;
    expected.reduceBlendShapesKeysThreshold = 0.25f;
    expected.samplingStepForBlendShapes = 8;
    EXPECT_TRUE(SavedOptions() == expected);
    EXPECT_TRUE(std::filesystem::exists(log)); // the file doesn't keep these two options
}

/*
 * Checks how the exporter's options travel between memory and a text file. Load writes a given
 * text to the options file, lets an exporter that starts with chosen options read it, and hands
 * back the result for comparison with options built up by hand. The text starts with a format
 * number that decides how many of the values behind it count, so the table of formats lists what
 * each text sets. Other tests save first, then compare the file or read it back.
 */
#include "tests/maxplugin/ExporterTest.h"

class OptionsFile : public ExporterTest
{
protected:
    /// The options that an exporter with other options than the defaults has after it read the text.
    ExportOptions Load(const std::string& text, const ExportOptions& before = {})
    {
        folder.Write("Max2ZkoV.CFG", text);
        Max2Zko exporter;
        exporter.options = before;
        EXPECT_TRUE(exporter.LoadOptions());
        return exporter.options;
    }
};

TEST_F(OptionsFile, HoldsTheOptionsInTheirOrder)
{
    Max2Zko exporter;
    EXPECT_FALSE(exporter.LoadOptions());
    exporter.SaveOptions();
    // The first line opens with format number 9, the four names follow on lines of their own, and
    // the last three lines are those that formats 7, 8 and 9 each added.
    EXPECT_EQ(ReadOptionsFile(),
              "9 1 0 0 1 0 0 0 3 3 0 0 0 0 0 0 1 1 0 1.000000 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0\n"
              "Character\n"
              "Animation\n"
              "Camera01\n"
              "MyChannels.txt\n"
              "1 1 \n"
              "0 \n"
              "0 0 1 1 0.100000 3\n");
}

TEST_F(OptionsFile, OlderFormatsSetWhatTheyHold)
{
    // All older files begin with these values.
    const auto oldest = [](ExportOptions& options) {
        options.SetMode(ExportMode::Character);
        options.convertToSkin = false;
        options.storeOnlyTextureFileName = true;
        options.unitIsMeter = true;
        options.reportLevel = 2;
        options.samplingStepForDeformables = 500; // not checked
        options.samplingStepForKeyFrames = 6;
        options.characterName = "Hero";
        options.animationName = "Walk";
        options.groupToPlace = true;
        options.saveBipedGeom = true;
    };
    const auto upTo5 = [&](ExportOptions& options) {
        oldest(options);
        options.compressionLevel = 7;
        options.alignAnimOnZ = true;
        options.reduceRedondantKeys = true;
        options.shellMaterialExportBoth = true;
        options.ignore1KeyAnimation = false;
    };
    const auto upTo6 = [&](ExportOptions& options) {
        upTo5(options);
        options.SetMode(ExportMode::Level);
        options.exportAnimation = false;
        options.reduceKeysThreshold = 2.5f;
        options.splitMesh = true;
        options.splinesAsDummies = true;
        options.usePower2 = true;
        options.resizeMethod = 2;
        options.hideHelpers = true;
        options.DASIMesh = true;
        options.DASITexture = true;
        options.ReadChannels = true;
        options.characterName = "My Hero";
        options.animationName = "";
        options.startingCameraName = "  Eye";
        options.ReadChannelsFilename = std::string(600, 'c').c_str();
    };
    // Names on lines of their own may hold spaces or be empty: the carriage return is dropped, the
    // empty line gives an empty animation name, the blanks before Eye stay, and 600 characters
    // come through uncut.
    const std::string names = "My Hero\r\n\n  Eye\n" + std::string(600, 'c');
    const std::string line6 =
        " 0 0 0 0 1 1 2 500 6 1 1 7 1 1 1 0 0 1 2.5 0 1 0 1 0 1 0 2 0 1 0 1 0 1 0 1\n" + names;
    const struct
    {
        const char* name;
        std::string text;
        std::function<void(ExportOptions&)> set;
    } cases[] = {
        {"format 1", "1 0 1 0 0 1 1 2 500 6 Hero Walk 1 1\n",
         [&](ExportOptions& options) {
             oldest(options);
             // The text holds no such value, yet the 3 from before must not stay: this format sets
             // it to 0.
             options.compressionLevel = 0;
         }},
        {"format 0", "0 0 1 0 0 1 1 2 500 6 Hero Walk 1 1 7 1",
         [&](ExportOptions& options) {
             oldest(options);
             // The 7 and 1 at the end of the text are not read in this format, so neither the
             // compression nor alignAnimOnZ takes them.
             options.compressionLevel = 0;
         }},
        {"format 3", "3 0 1 0 0 1 1 2 500 6 Hero Walk 1 1 7 1 1\n",
         [&](ExportOptions& options) {
             upTo5(options);
             options.shellMaterialExportBoth = false;
             options.ignore1KeyAnimation = true;
         }},
        {"format 5", "5 0 1 0 0 1 1 2 500 6 Hero Walk 1 1 7 1 1 1 0\n", upTo5},
        {"format 6", "6" + line6 + "\n", upTo6},
        {"format 7", "7" + line6 + "\n0 200 \n",
         [&](ExportOptions& options) {
             upTo6(options);
             options.alphaRefEnabled = false;
             options.alphaRef = 200;
         }},
        {"format 8", "8" + line6 + "\n0 200 \n1 \n9 9 9 9 9 9",
         [&](ExportOptions& options) {
             upTo6(options);
             options.alphaRefEnabled = false;
             options.alphaRef = 200;
             options.forceSkinToMorph = true;
         }},
        {"format 9 that ends early", "9" + line6 + "\n0 200 \n1 \n1 1 0",
         [&](ExportOptions& options) {
             // The last line gives three of its six values, so the other three keep what they had
             // before.
             upTo6(options);
             options.alphaRefEnabled = false;
             options.alphaRef = 200;
             options.forceSkinToMorph = true;
             options.ExportBlendShapes = true;
             options.ExportBlendShapeAnims = true;
             options.IncludeBlendShapesInMorphController = false;
         }},
        {"no format", "What is this?\n1 2 3", [](ExportOptions&) {}},
        {"empty", "", [](ExportOptions&) {}},
    };
    ExportOptions before;
    // A value other than the 0 that the oldest formats set, so that a text that changes nothing
    // can be told from one that resets it.
    before.compressionLevel = 3;
    before.LOD = false;
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        ExportOptions expected = before;
        one.set(expected);
        EXPECT_TRUE(Load(one.text, before) == expected);
    }
}

TEST_F(OptionsFile, DamagedFirstLineMovesNothingBehindIt)
{
    // Reading of the first line ends at oops, so the two numbers behind it are lost, while the
    // names and the last line are still found by their position.
    const ExportOptions options = Load("9 0 1 oops 1 1\nHero\nWalk\nEye\nMine\n0 5 \n");
    ExportOptions expected;
    expected.SetMode(ExportMode::Character);
    expected.characterName = "Hero";
    expected.animationName = "Walk";
    expected.startingCameraName = "Eye";
    expected.ReadChannelsFilename = "Mine";
    expected.alphaRefEnabled = false;
    expected.alphaRef = 5;
    EXPECT_TRUE(options == expected);
}

TEST_F(OptionsFile, SavedOptionsComeBack)
{
    Max2Zko exporter;
    ExportOptions& options = exporter.options;
    options.SetMode(ExportMode::AnimationOnly);
    options.characterName = std::string(400, 'n').c_str();
    options.animationName = "";
    // A name has one line in the file, so what follows its first line break has to be left out, or
    // it would be read as the next name.
    options.startingCameraName = "Eye\r\nand more\n1 2 3";
    // The file holds six decimals: 12.345678 reads back as the same float, and 0.015625, a 64th,
    // needs just these six.
    options.reduceKeysThreshold = 12.345678f;
    options.reduceBlendShapesKeysThreshold = 0.015625f;
    options.samplingStepForBlendShapes = 77;
    options.SelectionAsGroup = true;
    exporter.SaveOptions();

    Max2Zko reader;
    ASSERT_TRUE(reader.LoadOptions());
    options.startingCameraName = "Eye";
    EXPECT_TRUE(reader.options == options);

    // Another host reads the file while it is saved.
    const std::string before = ReadOptionsFile();
    std::ifstream other(folder.File("Max2ZkoV.CFG"));
    // The stream was opened before this save and is read after it, so saving must not overwrite
    // the content of the open file in place.
    Max2Zko().SaveOptions();
    EXPECT_EQ(std::string(std::istreambuf_iterator<char>(other), {}), before);
}

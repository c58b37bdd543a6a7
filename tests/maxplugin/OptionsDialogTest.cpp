/*
 * Drives the options dialog as a user would and checks the controls and the stored settings. Show
 * takes the name of the export file and a callback that clicks, types and spins. The dialog starts
 * from exporter.options and writes them back when it ends with OK, which is also how it ends if
 * the callback presses no button; Cancel leaves them alone. As the exporter lives through the
 * whole test, a dialog starts from what the one before it stored.
 */
#include "maxplugin/ExportDialogs.h"
#include "maxplugin/options/OptionsDialogTemplate.h"
#include "tests/maxplugin/ExporterTest.h"

using Id = OptionsControl;

class OptionsDialog : public ExporterTest
{
protected:
    /// Shows the dialog for an export to the file and lets the test use it.
    bool Show(const char* file, std::function<void(Dialog&)> user)
    {
        // Must be set before the dialog opens, because the ending of the file decides which modes
        // it offers.
        exporter.fileName = file;
        use = std::move(user);
        return ShowOptionsDialog(exporter);
    }

    Max2Zko exporter;
};

TEST_F(OptionsDialog, ControlsFollowTheSettings)
{
    // The file's ending beats the saved mode: with a.ZKC, in capitals, a saved character becomes a
    // level, and with a.zko a saved level becomes objects.
    const struct
    {
        const char* name;
        const char* file;
        ExportMode savedMode;
        // Done in this order before the checks, since a click can enable or lock other controls.
        // For animation only, the first click turns Animation off; AnimationOnly then brings it
        // back checked and disabled.
        std::vector<int> clicks;
        // Controls missing from the four lists go unchecked by the test. A disabled control can
        // keep its mark: with texture file names, ResizeTextures stays checked while AlphaMap
        // loses its mark.
        std::vector<int> enabled;
        std::vector<int> disabled;
        std::vector<int> checked;
        std::vector<int> unchecked;
    } cases[] = {
        {"objects",
         "a.zko",
         ExportMode::Objects,
         {},
         {Id::AsObjects, Id::AsCharacter, Id::AnimationOnly, Id::PhysiqueToSkin, Id::SkinToMorph,
          Id::AnimationName, Id::AlphaMap, Id::ResizeTextures, Id::AlphaReference},
         {Id::AsLevel, Id::CharacterName, Id::StartingCamera, Id::SquareTextures, Id::ResizeMethod,
          Id::DeactivateChannels, Id::ChannelsFile, Id::ReportFile},
         {Id::AsObjects, Id::PhysiqueToSkin, Id::Animation},
         {Id::AsCharacter, Id::PhysiqueToMorph}},
        {"a level file",
         "a.ZKC",
         ExportMode::Character,
         {},
         {Id::AsLevel, Id::StartingCamera},
         {Id::AsObjects, Id::AsCharacter, Id::AnimationOnly, Id::CharacterName},
         {Id::AsLevel},
         {Id::AsCharacter}},
        {"a saved level for an object file",
         "a.zko",
         ExportMode::Level,
         {},
         {Id::AsObjects},
         {Id::AsLevel},
         {Id::AsObjects},
         {Id::AsLevel}},
        {"animation only",
         "a.zko",
         ExportMode::Character,
         {Id::Animation, Id::AnimationOnly},
         {Id::ShareAnimations, Id::ReduceKeys, Id::BlendShapes},
         {Id::Animation, Id::ShareMeshes, Id::ShareMaterials, Id::ShareTextures, Id::AlphaMap,
          Id::BipedGeometry, Id::ReadChannels, Id::AlphaReferenceSpinner, Id::CharacterName},
         {Id::Animation, Id::AnimationOnly},
         {Id::AsCharacter}},
        {"no animation",
         "a.zko",
         ExportMode::Character,
         {Id::Animation},
         {Id::CharacterName, Id::ShareMeshes},
         {Id::ReduceKeys, Id::KeyThreshold, Id::AnimationName, Id::PhysiqueToSkin, Id::BlendShapesInMorph},
         {},
         {Id::Animation}},
        {"texture file names",
         "a.zko",
         ExportMode::Objects,
         {Id::AlphaMap, Id::ResizeTextures, Id::TextureFileNames},
         {},
         {Id::AlphaMap, Id::ResizeTextures, Id::SquareTextures, Id::ResizeMethod},
         {Id::ResizeTextures},
         {Id::AlphaMap}},
        {"blend shapes and files",
         "a.zko",
         ExportMode::Objects,
         {Id::BlendShapes, Id::ResizeTextures, Id::ReadChannels, Id::ReportToFile},
         {Id::SquareTextures, Id::ResizeMethod, Id::ChannelsFile, Id::ChooseChannelsFile, Id::ReportFile,
          Id::ChooseReportFile},
         {Id::PhysiqueFrame, Id::PhysiqueToSkin, Id::PhysiqueToMorph, Id::SkinToMorph,
          Id::BlendShapesInMorph},
         {},
         {}},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        // Show ends with OK and stores the clicks, so without the reset a case would start from
        // the previous one. The mode is set afterwards, as the reset would overwrite it.
        exporter.SetDefaultOptions();
        exporter.options.SetMode(one.savedMode);
        EXPECT_TRUE(Show(one.file, [&](Dialog& dialog) {
            for (int id : one.clicks)
                EXPECT_TRUE(dialog.Click(id)) << id;
            for (int id : one.enabled)
                EXPECT_TRUE(dialog.IsEnabled(id)) << id;
            for (int id : one.disabled)
                EXPECT_FALSE(dialog.IsEnabled(id)) << id;
            for (int id : one.checked)
                EXPECT_TRUE(dialog.IsChecked(id)) << id;
            for (int id : one.unchecked)
                EXPECT_FALSE(dialog.IsChecked(id)) << id;
        }));
    }
}

TEST_F(OptionsDialog, OkStoresWhatTheUserSet)
{
    // Starts from the defaults; what isn't set here must come out of the dialog unchanged.
    ExportOptions expected;
    expected.SetMode(ExportMode::Character);
    expected.characterName = "Hero";
    expected.animationName = "Walk";
    expected.unitIsMeter = expected.hideHelpers = expected.groupToPlace = true;
    expected.DASIAnimation = expected.DASIMesh = expected.DASIMaterial = expected.DASITexture = true;
    expected.splitMesh = expected.saveBipedGeom = expected.LOD = expected.splinesAsDummies = true;
    expected.shellMaterialExportBoth = expected.exportAlphaMap = true;
    expected.usePower2 = expected.force1x1Ratio = true;
    expected.resizeMethod = 1;
    expected.ReadChannels = true;
    expected.ReadChannelsFilename = "channels.txt";
    expected.alphaRef = 128;
    expected.alignAnimOnZ = expected.reduceRedondantKeys = true;
    // A click flips a check box, so options expected as false, like these two, start out on.
    expected.ignore1KeyAnimation = expected.reduceRedondantBlendShapesKeys = false;
    expected.reduceKeysThreshold = 0.25f;
    expected.reduceBlendShapesKeysThreshold = 0.5f;
    expected.convertToSkin = false;
    expected.forceSkinToMorph = true;
    expected.IncludeBlendShapesInMorphController = false;
    expected.samplingStepForDeformables = 4;
    expected.samplingStepForKeyFrames = 5;
    expected.samplingStepForBlendShapes = 6;
    expected.compressionLevel = 9; // the highest one
    expected.reportLevel = 3;
    expected.ReportToFile = true;
    expected.ReportFilename = "log.txt";
    expected.ExportBlendShapes = expected.ExportBlendShapeAnims = true;

    EXPECT_TRUE(Show("a.zko", [&](Dialog& dialog) {
        // The order matters: ResizeTextures enables SquareTextures, and BlendShapes comes after
        // the Physique and morph controls because it disables them.
        for (int id :
             {Id::AsCharacter,          Id::RescaleUnit,      Id::HideHelpers,         Id::GroupsAsPlaces,
              Id::ShareAnimations,      Id::ShareMeshes,      Id::ShareMaterials,      Id::ShareTextures,
              Id::SplitMeshes,          Id::BipedGeometry,    Id::LevelOfDetail,       Id::SplinesAsDummies,
              Id::BothShellMaterials,   Id::AlphaMap,         Id::ResizeTextures,      Id::SquareTextures,
              Id::ReadChannels,         Id::ResetOrientation, Id::ReduceKeys,          Id::IgnoreSingleKeys,
              Id::ReduceBlendShapeKeys, Id::PhysiqueToMorph,  Id::SkinToMorph,         Id::BlendShapesInMorph,
              Id::ReportToFile,         Id::BlendShapes,      Id::BlendShapeAnimations})
            EXPECT_TRUE(dialog.Click(id)) << id;
        // The field accepts text because AsCharacter was clicked above; in objects mode it is
        // disabled.
        EXPECT_TRUE(dialog.Type(Id::CharacterName, "Hero"));
        EXPECT_TRUE(dialog.Type(Id::AnimationName, "Walk"));
        EXPECT_TRUE(dialog.Select(Id::ResizeMethod, 1));
        EXPECT_TRUE(dialog.Select(Id::ReportLevel, 3));
        // Stands for the user's choice in the file dialog, so it must be set before the click that
        // asks for it.
        chosenFile = "channels.txt";
        EXPECT_TRUE(dialog.Click(Id::ChooseChannelsFile));
        chosenFile = "log.txt";
        EXPECT_TRUE(dialog.Click(Id::ChooseReportFile));
        chosenFile = "";
        EXPECT_TRUE(dialog.Click(Id::ChooseReportFile));
        // The spinners take floats, also for whole numbers. 200 for the compression lies above its
        // limit of 9 and must be stored as 9.
        const std::pair<int, float> numbers[] = {
            {Id::AlphaReferenceSpinner, 128},       {Id::KeyThresholdSpinner, 0.25f},
            {Id::BlendShapeThresholdSpinner, 0.5f}, {Id::DeformationStepSpinner, 4},
            {Id::TransformStepSpinner, 5},          {Id::BlendShapeStepSpinner, 6},
            {Id::CompressionSpinner, 200}};
        for (auto [id, value] : numbers)
            EXPECT_TRUE(dialog.Spin(id, value)) << id;
    }));
    EXPECT_TRUE(exporter.options == expected);
}

TEST_F(OptionsDialog, SpinnersKeepTheirLimits)
{
    const struct
    {
        // The spinner and its edit field share one value, so a limit has to hold whichever of the
        // two the user changes.
        int spinner;
        int edit;
        float lowest;
        float highest;
    } cases[] = {
        {Id::TransformStepSpinner, Id::TransformStep, 1, 100},
        {Id::DeformationStepSpinner, Id::DeformationStep, 1, 100},
        {Id::BlendShapeStepSpinner, Id::BlendShapeStep, 1, 100},
        {Id::CompressionSpinner, Id::Compression, 0, 9},
        {Id::AlphaReferenceSpinner, Id::AlphaReference, 0, 255},
        {Id::KeyThresholdSpinner, Id::KeyThreshold, 0, 100},
        {Id::BlendShapeThresholdSpinner, Id::BlendShapeThreshold, 0, 1},
    };
    Show("a.zko", [&](Dialog& dialog) {
        for (const auto& one : cases) {
            SCOPED_TRACE(one.spinner);
            // This number and the 1000 below lie outside all the ranges above, whose highest end
            // is 255. One goes in through the spinner, the other through the edit field.
            dialog.Spin(one.spinner, -1000);
            // Comparing numbers instead of text leaves the count of decimals open.
            EXPECT_EQ(std::stof(dialog.Text(one.edit)), one.lowest);
            dialog.Type(one.edit, "1000");
            EXPECT_EQ(std::stof(dialog.Text(one.edit)), one.highest);
        }
    });
}

TEST_F(OptionsDialog, DefaultResetsAndCancelKeeps)
{
    ExportOptions saved;
    saved.SetMode(ExportMode::Character);
    saved.characterName = "Hero";
    // Disables the alpha reference field, so that the second dialog can show Default enabling it
    // again.
    saved.alphaRefEnabled = false;
    saved.compressionLevel = 4;
    exporter.options = saved;
    EXPECT_FALSE(Show("a.zko", [](Dialog& dialog) {
        EXPECT_FALSE(dialog.IsEnabled(Id::AlphaReference));
        // These changes reach the controls but must not reach exporter.options.
        dialog.Click(Id::AsObjects);
        dialog.Spin(Id::CompressionSpinner, 1);
        dialog.Click(DialogButton::Cancel);
    }));
    EXPECT_TRUE(exporter.options == saved);

    // Cancel kept the saved settings, so this dialog opens with them and Default has something to
    // undo. The defaults reach exporter.options with the OK that follows.
    EXPECT_TRUE(Show("a.zko", [](Dialog& dialog) {
        dialog.Click(Id::Default);
        EXPECT_TRUE(dialog.IsEnabled(Id::AlphaReference));
        EXPECT_EQ(dialog.Text(Id::CharacterName), "Character");
    }));
    EXPECT_TRUE(exporter.options == ExportOptions());
}

/*
 * Shows the export options in a dialog and carries them between Max2Zko's options and the
 * controls. Tables pair a control with a member of ExportOptions, and the same rows serve to fill
 * the dialog and to read it back. OptionsDialogProc receives the events: Init fills the controls,
 * OK reads them, and a click on a control that others depend on runs UpdateOptionsDialog again.
 * Until OK most edits live in the controls alone, while Default and the file buttons write to the
 * options at once.
 */
#include "maxplugin/ExportDialogs.h"
#include "maxplugin/Max2Zko.h"
#include "maxplugin/options/OptionsDialogTemplate.h"

#include <algorithm>

using Id = OptionsControl;
using Options = ExportOptions;

namespace {

/// Longest text that is taken from an edit box.
constexpr int MaxTextLength = 511;

// A member without a row, such as alphaRefEnabled, has no check box and keeps its value when the
// dialog is read.
struct CheckedOption
{
    int control;
    bool Options::*option;
};

/// Check boxes, and radio buttons that stand for an option of their own.
constexpr CheckedOption CheckedOptions[] = {
    {Id::AsObjects, &Options::exportAsObjects},
    {Id::AsCharacter, &Options::exportAsCharacter},
    {Id::AnimationOnly, &Options::exportAnimationOnly},
    {Id::AsLevel, &Options::exportAsLevel},
    {Id::PhysiqueToSkin, &Options::convertToSkin},
    {Id::GroupsAsPlaces, &Options::groupToPlace},
    {Id::RescaleUnit, &Options::unitIsMeter},
    {Id::HideHelpers, &Options::hideHelpers},
    {Id::ShareAnimations, &Options::DASIAnimation},
    {Id::ShareMeshes, &Options::DASIMesh},
    {Id::ShareMaterials, &Options::DASIMaterial},
    {Id::ShareTextures, &Options::DASITexture},
    {Id::DeactivateChannels, &Options::deactivateMeshChannels},
    {Id::SplitMeshes, &Options::splitMesh},
    {Id::BipedGeometry, &Options::saveBipedGeom},
    {Id::LevelOfDetail, &Options::LOD},
    {Id::SplinesAsDummies, &Options::splinesAsDummies},
    {Id::BlendShapes, &Options::ExportBlendShapes},
    {Id::AllCoordinates, &Options::forceAllUVs},
    {Id::BothShellMaterials, &Options::shellMaterialExportBoth},
    {Id::AlphaMap, &Options::exportAlphaMap},
    {Id::TextureFileNames, &Options::storeOnlyTextureFileName},
    {Id::ResizeTextures, &Options::usePower2},
    {Id::SquareTextures, &Options::force1x1Ratio},
    {Id::ReadChannels, &Options::ReadChannels},
    {Id::Animation, &Options::exportAnimation},
    {Id::ResetOrientation, &Options::alignAnimOnZ},
    {Id::IgnoreSingleKeys, &Options::ignore1KeyAnimation},
    {Id::ReduceKeys, &Options::reduceRedondantKeys},
    {Id::ReduceBlendShapeKeys, &Options::reduceRedondantBlendShapesKeys},
    {Id::BlendShapeAnimations, &Options::ExportBlendShapeAnims},
    {Id::BlendShapesInMorph, &Options::IncludeBlendShapesInMorphController},
    {Id::SkinToMorph, &Options::forceSkinToMorph},
    {Id::ReportToFile, &Options::ReportToFile},
};

// Pairs an edit box with a string; what is read back is limited to MaxTextLength.
struct TextOption
{
    int control;
    JxString Options::*option;
};

constexpr TextOption TextOptions[] = {
    {Id::CharacterName, &Options::characterName},       {Id::AnimationName, &Options::animationName},
    {Id::StartingCamera, &Options::startingCameraName}, {Id::ChannelsFile, &Options::ReadChannelsFilename},
    {Id::ReportFile, &Options::ReportFilename},
};

// The option holds the index of the chosen item, so the order of the items in the dialog template
// gives the numbers their meaning.
struct SelectedOption
{
    int control;
    int Options::*option;
};

constexpr SelectedOption SelectedOptions[] = {
    {Id::ResizeMethod, &Options::resizeMethod},
    {Id::ReportLevel, &Options::reportLevel},
};

// A number has two controls: the spinner, through which the value is set and read, and the edit
// box linked to it. The limits are floats for integer options too, because SetLimits is given them
// unconverted.
template <typename Number>
struct SpinnerOption
{
    int control;
    int edit;
    Number Options::*option;
    float lowest;
    float highest;
};

// These limits repeat the ranges noted at the fields of ExportOptions, so a change to one belongs
// in both places.
constexpr SpinnerOption<int> IntegerSpinners[] = {
    {Id::TransformStepSpinner, Id::TransformStep, &Options::samplingStepForKeyFrames, 1, 100},
    {Id::CompressionSpinner, Id::Compression, &Options::compressionLevel, 0, 9},
    {Id::AlphaReferenceSpinner, Id::AlphaReference, &Options::alphaRef, 0, 255},
    {Id::DeformationStepSpinner, Id::DeformationStep, &Options::samplingStepForDeformables, 1, 100},
    {Id::BlendShapeStepSpinner, Id::BlendShapeStep, &Options::samplingStepForBlendShapes, 1, 100},
};

constexpr SpinnerOption<float> FloatSpinners[] = {
    {Id::KeyThresholdSpinner, Id::KeyThreshold, &Options::reduceKeysThreshold, 0, 100},
    {Id::BlendShapeThresholdSpinner, Id::BlendShapeThreshold, &Options::reduceBlendShapesKeysThreshold, 0, 1},
};

/// A spinner of the dialog, while it is used.
class Spinner
{
public:
    // Each GetISpinner is paired with one ReleaseISpinner. A temporary Spinner therefore holds the
    // control just until the end of its statement.
    Spinner(Dialog& dialog, int control) : spinner(GetISpinner(dialog, control)) {}
    ~Spinner() { ReleaseISpinner(spinner); }
    // A copy would release the same control a second time.
    Spinner(const Spinner&) = delete;
    Spinner& operator=(const Spinner&) = delete;

    ISpinnerControl* operator->() const { return spinner; }

private:
    ISpinnerControl* spinner;
};

// Sets the state both ways, so a later call for the same control replaces what an earlier one
// decided.
void SetEnabled(Dialog& dialog, std::initializer_list<int> controls, bool enabled)
{
    for (int control : controls)
        dialog.SetEnabled(control, enabled);
}

// Can only take permission away. When allowed is true it does nothing, which leaves the result of
// earlier rules standing; that is why these calls come after those of SetEnabled.
void DisableUnless(bool allowed, Dialog& dialog, std::initializer_list<int> controls)
{
    if (!allowed)
        SetEnabled(dialog, controls, false);
}

/// Enables what has an effect with the present settings. A control is enabled when every rule that names it
/// allows it.
void UpdateOptionsDialog(const Max2Zko& exporter, Dialog& dialog)
{
    const bool animationOnly = dialog.IsChecked(Id::AnimationOnly);
    // Exporting nothing but animation needs the animation, so its box is checked here and disabled
    // below. This has to happen before the box is read for the animation controls.
    if (animationOnly)
        dialog.SetChecked(Id::Animation, true);
    SetEnabled(dialog,
               {Id::Animation, Id::GroupsAsPlaces, Id::AllCoordinates, Id::SplitMeshes,
                Id::BothShellMaterials, Id::AlphaMap, Id::TextureFileNames, Id::ResizeTextures,
                Id::SquareTextures, Id::ResizeMethod, Id::DeactivateChannels, Id::ReadChannels,
                Id::ChannelsFile, Id::ChooseChannelsFile, Id::HideHelpers, Id::ShareMeshes,
                Id::ShareMaterials, Id::ShareTextures, Id::BipedGeometry},
               !animationOnly);
    // alphaRefEnabled has no control of its own, so this rule asks the options instead of the
    // dialog.
    SetEnabled(dialog, {Id::AlphaReference, Id::AlphaReferenceSpinner},
               !animationOnly && exporter.options.alphaRefEnabled);

    const bool animation = dialog.IsChecked(Id::Animation);
    SetEnabled(dialog,
               {Id::ResetOrientation,
                Id::IgnoreSingleKeys,
                Id::ReduceKeys,
                Id::KeyThreshold,
                Id::KeyThresholdSpinner,
                Id::DeformationStep,
                Id::DeformationStepSpinner,
                Id::TransformStep,
                Id::TransformStepSpinner,
                Id::AnimationName,
                Id::SamplingFrame,
                Id::KeyThresholdLabel,
                Id::DeformationStepLabel,
                Id::TransformStepLabel,
                Id::BlendShapeAnimations,
                Id::BlendShapeThreshold,
                Id::BlendShapeThresholdSpinner,
                Id::BlendShapeThresholdLabel,
                Id::BlendShapeThresholdRange,
                Id::BlendShapeStepLabel,
                Id::BlendShapeStep,
                Id::BlendShapeStepSpinner,
                Id::ReduceBlendShapeKeys},
               animation);
    // With either kind of blend shapes, MakesSkinOfSkin and MakesSkinOfPhysique are true whatever
    // the other settings say. The choices between skin and morph have no effect then and are
    // disabled.
    const bool blendShapes = dialog.IsChecked(Id::BlendShapes) || dialog.IsChecked(Id::BlendShapeAnimations);
    SetEnabled(
        dialog,
        {Id::BlendShapesInMorph, Id::SkinToMorph, Id::PhysiqueFrame, Id::PhysiqueToSkin, Id::PhysiqueToMorph},
        animation && !blendShapes);

    dialog.SetEnabled(Id::CharacterName, dialog.IsChecked(Id::AsCharacter));
    dialog.SetEnabled(Id::StartingCamera, dialog.IsChecked(Id::AsLevel));
    SetEnabled(dialog, {Id::ReportFile, Id::ChooseReportFile}, dialog.IsChecked(Id::ReportToFile));

    const bool textures = !dialog.IsChecked(Id::TextureFileNames);
    // This clears the setting itself: unchecking TextureFileNames later enables AlphaMap again but
    // doesn't bring its check back. The resizing boxes are merely disabled and keep theirs.
    if (!textures)
        dialog.SetChecked(Id::AlphaMap, false);
    DisableUnless(textures, dialog, {Id::AlphaMap, Id::ResizeTextures, Id::SquareTextures, Id::ResizeMethod});
    // If TextureFileNames and ResizeTextures are both checked, this call does nothing and
    // SquareTextures stays disabled by the call before it.
    DisableUnless(dialog.IsChecked(Id::ResizeTextures), dialog, {Id::SquareTextures, Id::ResizeMethod});
    DisableUnless(dialog.IsChecked(Id::AllCoordinates), dialog, {Id::DeactivateChannels});
    DisableUnless(dialog.IsChecked(Id::ReadChannels), dialog, {Id::ChannelsFile, Id::ChooseChannelsFile});
}

/// Lets the user choose the file that an option names.
void ChooseOptionFile(Dialog& dialog, int edit, JxString& option)
{
    const std::string file = ChooseFile(false);
    // An empty result leaves both the option and the edit box as they were.
    if (file.empty())
        return;
    option = file.c_str();
    // OK copies the edit box into the option, so without this line the former name would come
    // back.
    dialog.SetText(edit, file);
}

// The parameter is the exporter that ShowOptionsDialog hands to RunDialog. The result tells
// whether the event was dealt with here.
bool OptionsDialogProc(Dialog& dialog, DialogEvent event, int control, void* parameter)
{
    Max2Zko& exporter = *static_cast<Max2Zko*>(parameter);
    if (event == DialogEvent::Init) {
        CenterWindow(dialog);
        exporter.InitOptionsDialog(dialog);
        return true;
    }
    // Values are fetched from the controls at OK, so a change in between needs no work.
    if (event == DialogEvent::Change)
        return true;

    switch (control) {
    case DialogButton::Ok:
        // The controls are read before the dialog ends. Results 1 and 0 are what ShowOptionsDialog
        // tells apart.
        exporter.ReadOptionsDialog(dialog);
        dialog.End(1);
        return true;
    case DialogButton::Cancel:
        dialog.End(0);
        return true;
    case Id::Default:
        // Whatever mode the defaults bring, InitOptionsDialog fits it to the file name again
        // before it refills the controls.
        exporter.SetDefaultOptions();
        exporter.InitOptionsDialog(dialog);
        return true;
    case Id::ChooseReportFile:
        ChooseOptionFile(dialog, Id::ReportFile, exporter.options.ReportFilename);
        return true;
    case Id::ChooseChannelsFile:
        ChooseOptionFile(dialog, Id::ChannelsFile, exporter.options.ReadChannelsFilename);
        return true;
    // All controls whose checks UpdateOptionsDialog reads are among these cases. A new rule that
    // depends on another box needs that box here too, or the dialog shows outdated states until
    // the next listed click.
    case Id::AsObjects:
    case Id::AsCharacter:
    case Id::AnimationOnly:
    case Id::AsLevel:
    case Id::TextureFileNames:
    case Id::AllCoordinates:
    case Id::ResizeTextures:
    case Id::Animation:
    case Id::ReportToFile:
    case Id::ReadChannels:
    case Id::BlendShapes:
    case Id::BlendShapeAnimations:
    case Id::SkinToMorph:
        UpdateOptionsDialog(exporter, dialog);
        return true;
    default:
        return false;
    }
}

} // namespace

void Max2Zko::InitOptionsDialog(Dialog& dialog)
{
    // Comes first because the radio buttons below show the mode. For a ".zko" file the user may
    // switch between three modes; for others only the level button is enabled.
    options.FitModeToFile(fileName);
    SetEnabled(dialog, {Id::AsObjects, Id::AsCharacter, Id::AnimationOnly}, !options.exportAsLevel);
    dialog.SetEnabled(Id::AsLevel, options.exportAsLevel);

    // Radio buttons without a checked one of their group; the options below may check another.
    dialog.SetChecked(Id::AsObjects, true);
    // This button has no row in CheckedOptions; it stands for convertToSkin being false.
    dialog.SetChecked(Id::PhysiqueToMorph, true);
    // Unchecking a radio button could leave its group empty, so a false option is skipped for that
    // kind: with convertToSkin false, PhysiqueToMorph stays checked. The result of Find is used
    // directly, which requires every control in the table to exist in the template.
    for (const CheckedOption& checked : CheckedOptions)
        if (options.*checked.option || dialog.Find(checked.control)->kind != ControlKind::Radio)
            dialog.SetChecked(checked.control, options.*checked.option);
    for (const SelectedOption& selected : SelectedOptions)
        dialog.SetSelection(selected.control, options.*selected.option);
    for (const TextOption& text : TextOptions)
        dialog.SetText(text.control, (options.*text.option).CStr());

    for (const SpinnerOption<int>& number : IntegerSpinners) {
        const Spinner spinner(dialog, number.control);
        spinner->SetLimits(number.lowest, number.highest);
        spinner->SetStep(1);
        spinner->LinkToEdit(number.edit, SpinnerType::Integer);
        spinner->SetValue(static_cast<float>(options.*number.option));
    }
    // Has to follow the loop, which has just set the spinner to alphaRef.
    if (!options.alphaRefEnabled)
        Spinner(dialog, Id::AlphaReferenceSpinner)->SetValue(1);
    for (const SpinnerOption<float>& number : FloatSpinners) {
        const Spinner spinner(dialog, number.control);
        spinner->SetLimits(number.lowest, number.highest);
        spinner->SetStep(0.0001f);
        spinner->LinkToEdit(number.edit, SpinnerType::Float);
        spinner->SetValue(options.*number.option);
    }
    // The rules read the checks, so all of them must be set by now.
    UpdateOptionsDialog(*this, dialog);
}

void Max2Zko::ReadOptionsDialog(Dialog& dialog)
{
    // Disabled controls are read like the others and so keep their settings. Since ModeGroup
    // leaves one button checked, one of the four mode flags becomes true.
    for (const CheckedOption& checked : CheckedOptions)
        options.*checked.option = dialog.IsChecked(checked.control);
    // A negative selection, which means that no item is chosen, becomes 0, the first item.
    for (const SelectedOption& selected : SelectedOptions)
        options.*selected.option = std::max(dialog.Selection(selected.control), 0);
    for (const TextOption& text : TextOptions) {
        // Of a text with 600 characters, 511 are kept.
        options.*text.option = dialog.Text(text.control).c_str();
        (options.*text.option).KeepRange(0, MaxTextLength);
    }
    for (const SpinnerOption<int>& number : IntegerSpinners)
        options.*number.option = Spinner(dialog, number.control)->IntValue();
    for (const SpinnerOption<float>& number : FloatSpinners)
        options.*number.option = Spinner(dialog, number.control)->FloatValue();
}

// True after OK, when the exporter's options hold what the controls showed.
bool ShowOptionsDialog(Max2Zko& exporter)
{
    return RunDialog(OptionsDialogTemplate(), OptionsDialogProc, &exporter) != 0;
}

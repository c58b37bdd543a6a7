/*
 * Describes the options dialog as data: its caption, size, font and one list of controls, held in
 * a single constant template. Small helpers build the entries, one for each kind of control, and
 * fill in just what that kind uses. Ids tie an entry to the code that fills, reads and enables the
 * controls; captions and tool tips serve the user alone. Values, number limits and the links
 * between spinners and edit boxes are not part of the template and are set when the dialog opens.
 */
#include "maxplugin/options/OptionsDialogTemplate.h"

#include <utility>

using Id = OptionsControl;

namespace {

/// Radio buttons of one group leave only one of them checked.
enum Group : int
{
    // Holds the four export modes. Their buttons must share one group, because reading the dialog
    // copies each button into a flag of its own and exactly one flag may be set.
    ModeGroup = 1,
    // Holds two buttons for one option: PhysiqueToSkin carries convertToSkin, and PhysiqueToMorph
    // is the checked one when that is false.
    PhysiqueGroup = 2,
};

// An id is needed where code has to reach the frame, as with Id::SamplingFrame, which is disabled
// together with the animation. The frames without one share the 0, so they can't be told apart by
// id.
DialogControl Frame(const char* text, int id = 0)
{
    // Designated initializers have to follow the order in which DialogControl declares its
    // members, here and in the other helpers. Members that are left out keep their defaults.
    return {.id = id, .kind = ControlKind::Frame, .text = text};
}

// Labels that are enabled and disabled along with their field need an id. The text can't replace
// it: "Threshold" appears twice, once as Id::KeyThresholdLabel and once as
// Id::BlendShapeThresholdLabel.
DialogControl Label(const char* text, int id = 0)
{
    return {.id = id, .kind = ControlKind::Label, .text = text};
}

// The id is required, since it is what OptionsDialogProc switches on when the button is pressed.
// Both file buttons read "..." and differ in nothing else.
DialogControl Button(int id, const char* text)
{
    return {.id = id, .kind = ControlKind::Button, .text = text};
}

// The group is a parameter without a default, so that no radio button is left outside the groups
// by oversight. Checking one button unchecks the others with the same number.
DialogControl Radio(int id, Group group, const char* text, const char* toolTip)
{
    return {.id = id, .kind = ControlKind::Radio, .text = text, .group = group, .toolTip = toolTip};
}

// Sets no group, so each box is checked independently of its neighbours. Rules between boxes, such
// as SquareTextures needing ResizeTextures, are kept by UpdateOptionsDialog.
DialogControl Check(int id, const char* text, const char* toolTip = "")
{
    return {.id = id, .kind = ControlKind::Check, .text = text, .toolTip = toolTip};
}

// Takes no text, because the contents come from the options when the dialog is filled. A box for a
// number has an id separate from its spinner's, such as Id::Compression beside
// Id::CompressionSpinner.
DialogControl Edit(int id, const char* toolTip = "")
{
    return {.id = id, .kind = ControlKind::Edit, .toolTip = toolTip};
}

// Nothing in the entry names the edit box that belongs to the spinner. The two are joined by the
// rows of IntegerSpinners and FloatSpinners, from which InitOptionsDialog links them and sets
// limits and step.
DialogControl Spinner(int id, const char* toolTip = "")
{
    return {.id = id, .kind = ControlKind::Spinner, .toolTip = toolTip};
}

// The position of an item is the number that the option stores: choosing "Lower Power of 2" gives
// a resizeMethod of 1. Items may be reworded freely, but moving one or inserting one before others
// changes what saved options mean.
DialogControl List(int id, std::vector<std::string> items, const char* toolTip)
{
    // The vector is taken by value and moved on, so a list written in place isn't copied again
    // here.
    return {.id = id, .kind = ControlKind::List, .items = std::move(items), .toolTip = toolTip};
}

/// Kept for its state: every export from the host's menu sets the option behind it.
DialogControl HiddenCheck(int id, const char* text, const char* toolTip)
{
    DialogControl control = Check(id, text, toolTip);
    // This is just the state at the start: UpdateOptionsDialog enables AllCoordinates in every
    // mode but AnimationOnly.
    control.enabled = false;
    // Being invisible is what keeps the box from the user. Its check still counts, as
    // DeactivateChannels is enabled only while AllCoordinates is checked, and OK copies it into
    // forceAllUVs.
    control.visible = false;
    return control;
}

// The three tips are constants because an edit box and its spinner show the same one; a change
// then reaches both.
constexpr const char* AlphaReferenceTip = "Alpha ref value for materials.";
// Belongs to samplingStepForDeformables, a distance in frames: a higher number gives fewer
// samples.
constexpr const char* DeformationStepTip = "Change the sampling rate use for morph animations.";
// Belongs to samplingStepForKeyFrames, which is used for transforms without keys.
constexpr const char* TransformStepTip = "Change the sampling rate of unsupported controllers.";

} // namespace

// Hands out a constant reference to one shared description. What the user changes lives in the
// running Dialog, so the next dialog starts from the same template. A new option needs an id in
// OptionsControl, an entry here and a row in one of the dialog's tables, and where it depends on
// others, a rule in UpdateOptionsDialog.
const DialogTemplate& OptionsDialogTemplate()
{
    // Built at the first call and kept until the program ends, so the returned reference stays
    // valid while a dialog runs. Every control that the dialog's tables name has to be in this
    // list, even one that the user isn't meant to see. Labels stand before their fields and a
    // spinner directly after its edit box; new entries should keep to that.
    static const DialogTemplate dialog{
        .id = 103,
        .caption = "Quillmar Export...",
        .width = 273,
        .height = 410,
        .font = "MS Sans Serif",
        .fontSize = 8,
        .controls = {
            Radio(Id::AsObjects, ModeGroup, "Export as Objects", "Export scene to objects"),
            Radio(Id::AsCharacter, ModeGroup, "Export as a Character",
                  "Export scene as a character. Be sure there is only one root in the scene."),
            Radio(Id::AnimationOnly, ModeGroup, "Export Animation Only", "Export scene as animation only."),
            Radio(Id::AsLevel, ModeGroup, "Export Level (produce .zkc)",
                  "Export scene as a level. It produce a ZKC and save ambient lighting and fog settings."),
            Label(" Character Name :"),
            Edit(Id::CharacterName),
            Label(" Animation Name :", Id::AnimationNameLabel),
            Edit(Id::AnimationName, "Enter the animation name."),
            Label("Starting Camera :", Id::StartingCameraLabel),
            Edit(Id::StartingCamera,
                 "The level starting camera name. You need a valid camera to export fog settings correctly "
                 "since the Effect near and far camera planes influence how the fog is calculated by the "
                 "3DSMax renderer."),

            Frame("General Options"),
            Check(Id::GroupsAsPlaces, "Export selection groups as places",
                  "Groups will be converted to places."),
            Check(Id::RescaleUnit, "Rescale scene's unit",
                  "Enabling this will apply a scaling where 1 MAX unit = 1 Quillmar (NOT SURE)"),
            Check(Id::HideHelpers, "Hide Helper Objects",
                  "Only meshes will be visible. This is usefull for a character skin export when you don't "
                  "want to see bones or curves."),
            Label("File Compression Level : "),
            Edit(Id::Compression),
            Spinner(Id::CompressionSpinner),

            Frame("Detect and Share Identical"),
            Check(Id::ShareAnimations, "Animation", "PostProcess: Detect and Share Identical Animations."),
            Check(Id::ShareMeshes, "Mesh", "PostProcess: Detect and Share Identical Meshes."),
            Check(Id::ShareMaterials, "Material", "PostProcess: Detect and Share Identical Materials."),
            Check(Id::ShareTextures, "Texture", "PostProcess: Detect and Share Identical Textures."),

            Frame("Geometry Options"),
            Check(Id::DeactivateChannels, "Deactivate Mesh Channels",
                  "Deactive all the mesh channels. Usefull when using shaders because you don't want to use "
                  "the fixed multipass pipeline."),
            Check(Id::SplitMeshes, "Split Mesh by Channel",
                  "This options will split a mesh if more than one multilayer material(shell, blend, "
                  "composite) is used by a MultiSubObject Material."),
            Check(Id::BipedGeometry, "Export biped and bones geometry",
                  "Checking this will export the Biped geometry"),
            Check(Id::LevelOfDetail, "Export Level of Detail",
                  "Meshes having the LOD1,LOD2,...LOD9 suffixes will be considered Level of Detail Meshes. A "
                  "LOD object attribute is added to LOD 3DEntities and unwanted 3DEntities are removed."),
            Check(Id::SplinesAsDummies, "Export Splines as Dummies",
                  "Consider Spline as Dummies usefull when you have a character rig with spline controlling "
                  "the bones. Only the transformation matrix of the spline is used and a 3DFrame is "
                  "created."),
            Check(Id::BlendShapes, "Export Blend Shapes"),
            HiddenCheck(Id::AllCoordinates, "Export All Texture Coordinates",
                        "By default UVs are extracted every time a MAX material or a sub material (Std, "
                        "MultiSubObject, Blend, Shell, Composite) has a bitmap map in its diffuse slot. "
                        "Check this to force the export of all mapping channels even if there is no map "
                        "applied."),

            Frame("Material and Texture Options", Id::MaterialFrame),
            Check(Id::BothShellMaterials, "Export Both Materials of Shell Mtl",
                  "A shell material has 2 submaterials, a render one and a viewport one. By default only the "
                  "viewport one is exported. Check this if you want both."),
            Check(Id::AlphaMap, "Export Alpha Map (Opacity)",
                  "Export opacity map. If the alpha map is not the same as the opacity map, a copy of the "
                  "texture is created."),
            Check(Id::TextureFileNames, "Store only texture filenames",
                  "Enabling this will save only the texture name. Otherwise textures are included in the "
                  "file. If you see blank texture in Quillmar check your ressources paths for a _marker or "
                  "the Path Manager."),
            Check(Id::ResizeTextures, "Resize Textures",
                  "Force the texture size to a power of 2. (2, 4, 8, 16, 32, 64, 128, 256, 512, 1024 or "
                  "2048)"),
            Check(Id::SquareTextures, "Square", "Force textures to have the same weight and height."),
            List(Id::ResizeMethod, {"Nearest Power of 2", "Lower Power of 2", "Higher Power of 2"},
                 "Select the method used when converting the size of textures."),
            Check(Id::ReadChannels, "Read Channels Settings from file"),
            Edit(Id::ChannelsFile),
            Button(Id::ChooseChannelsFile, "..."),
            Label("Alpha Ref Value"),
            Edit(Id::AlphaReference, AlphaReferenceTip),
            Spinner(Id::AlphaReferenceSpinner, AlphaReferenceTip),

            Frame("Animation Options"),
            Check(Id::Animation, "Export Animation", "Enable or Disable the Animation Export."),
            Check(Id::ResetOrientation, "Reset character animation's initial orientation",
                  "Align the character animation on the Z."),
            Check(Id::IgnoreSingleKeys, "Ignore Single Key Animations",
                  "Check this to ignore animation on object with only one keyframe. It is usfull if you want "
                  "to make secondary animations"),
            Check(Id::ReduceKeys, "Reduce Redundant Keys",
                  "When successive animation keys are equal, keys will be deleted to optimize the size of "
                  "the animation."),
            Label("Threshold", Id::KeyThresholdLabel),
            Edit(Id::KeyThreshold),
            Spinner(Id::KeyThresholdSpinner),
            Check(Id::ReduceBlendShapeKeys, "Reduce Blend Shapes Redundant Keys"),
            Label("Threshold", Id::BlendShapeThresholdLabel),
            Edit(Id::BlendShapeThreshold),
            Spinner(Id::BlendShapeThresholdSpinner),
            Label("in [0, 1] ", Id::BlendShapeThresholdRange),
            Check(Id::BlendShapeAnimations, "Export Blend Shape Animations"),
            Check(Id::BlendShapesInMorph, "Include blend shapes in morph controller"),

            Frame("Physique conversion", Id::PhysiqueFrame),
            Radio(Id::PhysiqueToSkin, PhysiqueGroup, "Convert to Skin",
                  "Physique Deformation will be converted to a Quillmar Skin and the bones' animations will "
                  "be exported."),
            Radio(Id::PhysiqueToMorph, PhysiqueGroup, "Convert to Morph Animation",
                  "Physique Deformation will be converted to Morph Animation. The bones won't be link to the "
                  "mesh."),
            Check(Id::SkinToMorph, "Force Skin to Morph Animation",
                  "Force skin animations to be exported as mesh animations."),

            Frame("Sampling Rate for Unsupported", Id::SamplingFrame),
            Label("Mesh Deformation:", Id::DeformationStepLabel),
            Edit(Id::DeformationStep, DeformationStepTip),
            Spinner(Id::DeformationStepSpinner, DeformationStepTip),
            Label("3D Transfomation:", Id::TransformStepLabel),
            Edit(Id::TransformStep, TransformStepTip),
            Spinner(Id::TransformStepSpinner, TransformStepTip),
            Label("Blend shape weights anim sampling rate :", Id::BlendShapeStepLabel),
            Edit(Id::BlendShapeStep),
            Spinner(Id::BlendShapeStepSpinner),

            Frame("Report Options"),
            Check(Id::ReportToFile, "Save to File"),
            List(Id::ReportLevel, {"None", "Steps", "Detailed steps", "Verbose"}, "Set the report level."),
            Edit(Id::ReportFile),
            Button(Id::ChooseReportFile, "..."),

            Button(DialogButton::Ok, "OK"),
            Button(DialogButton::Cancel, "Cancel"),
            Button(Id::Default, "Default"),
        }};
    return dialog;
}

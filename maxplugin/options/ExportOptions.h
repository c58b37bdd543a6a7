#pragma once

#include "mathlib/containers/JxString.h"

#include <variant>

/// What an export makes of the scene.
enum class ExportMode
{
    Objects = 1,
    Character = 2,
    AnimationOnly = 3,
    Level = 4,
};

/// What the user decides about an export. The options dialog, the script command and the configuration file
/// set all of it, but for what is said at the fields; numbers that come from a file or a script may lie
/// outside of the limits named here.
struct ExportOptions
{
    // What the scene becomes: exactly one of the four is set.
    bool exportAsObjects = true;
    bool exportAsCharacter = false;
    bool exportAnimationOnly = false;
    bool exportAsLevel = false;

    void SetMode(ExportMode mode);
    /// Object files hold anything but levels, all others hold levels alone. True when the mode had to change
    /// for that.
    bool FitModeToFile(JxStringRef fileName);

    // Names.
    JxString characterName = "Character";
    JxString animationName = "Animation";
    JxString startingCameraName = "Camera01"; ///< levels: the camera whose environment range is the fog's

    // The scene as a whole.
    bool unitIsMeter = false; ///< rescale so that one unit is one metre
    bool groupToPlace = false;
    bool SelectionAsGroup = false; ///< named selection sets become groups; not in the dialog
    bool hideHelpers = false;      ///< only meshes are visible, and the lights of a level
    int compressionLevel = 0;      ///< 0: not compressed, 1 to 9

    // Geometry.
    bool saveBipedGeom = false; ///< of biped and bone objects
    bool splinesAsDummies = false;
    bool splitMesh = false; ///< one mesh for each multilayer material
    bool LOD = false;       ///< levels of detail by the ends of names
    bool deactivateMeshChannels = false;
    bool forceAllUVs = false; ///< every mapping channel, whether a material uses it or not
    bool ExportBlendShapes = false;

    // Materials and textures.
    bool shellMaterialExportBoth = false; ///< both sub-materials of shell materials
    bool exportAlphaMap = false;          ///< alpha from the opacity map
    bool storeOnlyTextureFileName = false;
    bool usePower2 = false;      ///< resize textures to powers of two
    bool force1x1Ratio = false;  ///< resized textures are square
    int resizeMethod = 0;        ///< 0: nearest, 1: lower, 2: higher power of two
    bool alphaRefEnabled = true; ///< materials with alpha get a reference value; not in scripts
    int alphaRef = 1;            ///< 0 to 255; not in scripts
    bool ReadChannels = false;
    JxString ReadChannelsFilename = "MyChannels.txt";

    // Animation.
    bool exportAnimation = true;
    bool alignAnimOnZ = false;     ///< reset the initial orientation of a character's animation
    bool convertToSkin = true;     ///< Physique becomes a skin, otherwise a morph animation
    bool forceSkinToMorph = false; ///< skins become morph animations too; not in scripts
    bool ignore1KeyAnimation = true;
    bool reduceRedondantKeys = false;
    float reduceKeysThreshold = 1.0f;   ///< 0 to 100
    int samplingStepForDeformables = 3; ///< frames, 1 to 100
    int samplingStepForKeyFrames = 3;   ///< frames, 1 to 100; for transforms without keys
    bool ExportBlendShapeAnims = false;
    bool IncludeBlendShapesInMorphController = true;
    bool reduceRedondantBlendShapesKeys = true;
    float reduceBlendShapesKeysThreshold = 0.1f; ///< 0 to 1
    int samplingStepForBlendShapes = 3;          ///< frames, 1 to 100

    // What follows from several of them.

    // Whether the animation is one of several that a character plays in turn.
    bool PlaysInTurn() const { return exportAsCharacter || exportAnimationOnly; }
    // Other coordinates make other vertices, and all animations of a character must find the same ones.
    bool TakesAllUVs() const { return forceAllUVs || PlaysInTurn(); }
    bool HasBlendShapes() const { return ExportBlendShapes || ExportBlendShapeAnims; }
    // Whether the bones of the two modifiers go into the file. Blend shapes need that.
    bool MakesSkinOfSkin() const { return HasBlendShapes() || !forceSkinToMorph; }
    bool MakesSkinOfPhysique() const { return HasBlendShapes() || convertToSkin; }

    // Which identical things are found and shared.
    bool DASIAnimation = false;
    bool DASIMesh = false;
    bool DASIMaterial = false;
    bool DASITexture = false;

    // The report.
    int reportLevel = 0; ///< the highest ReportLevel of the messages that are kept
    // The configuration file doesn't keep these two.
    bool ReportToFile = false;
    JxString ReportFilename = "Report.txt";

    friend bool operator==(const ExportOptions&, const ExportOptions&) = default;
};

/// An option of any type, for tables that tie options to values from elsewhere.
using OptionMember = std::variant<bool ExportOptions::*, int ExportOptions::*, float ExportOptions::*,
                                  JxString ExportOptions::*>;

/// The last four characters of a longer name, as in ".zko"; empty for all others.
JxString SceneFileExtension(JxStringRef fileName);

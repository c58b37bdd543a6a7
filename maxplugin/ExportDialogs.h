#pragma once

#include "platform/host/HostDialogs.h"

class Max2Zko;

/// The controls of the options dialog. Names that end in Spinner belong to the edit box named before them.
struct OptionsControl
{
    enum : int
    {
        AsObjects = 1021,
        AsCharacter = 1022,
        AnimationOnly = 1023,
        AsLevel = 1024,
        AnimationName = 1025,
        AnimationNameLabel = 1026,
        CharacterName = 1027,
        PhysiqueToSkin = 1028,
        PhysiqueToMorph = 1029,
        StartingCameraLabel = 1030,
        RescaleUnit = 1031,
        TextureFileNames = 1032,
        GroupsAsPlaces = 1033,
        BipedGeometry = 1034,
        ResetOrientation = 1035,
        ReduceKeys = 1036,
        MaterialFrame = 1037,
        BothShellMaterials = 1038,
        AllCoordinates = 1039,
        IgnoreSingleKeys = 1040,
        ResizeMethod = 1041,
        DeactivateChannels = 1042,
        AlphaMap = 1043,
        ResizeTextures = 1044,
        SquareTextures = 1045,
        LevelOfDetail = 1046,
        SplinesAsDummies = 1047,
        StartingCamera = 1048,
        Animation = 1049,
        HideHelpers = 1050,
        ShareAnimations = 1051,
        ShareMeshes = 1052,
        ShareMaterials = 1053,
        ShareTextures = 1054,
        SplitMeshes = 1055,
        ReportToFile = 1056,
        ReportFile = 1057,
        ChooseReportFile = 1058,
        PhysiqueFrame = 1059,
        SamplingFrame = 1060,
        KeyThresholdLabel = 1061,
        DeformationStepLabel = 1062,
        TransformStepLabel = 1063,
        ReadChannels = 1064,
        ChannelsFile = 1065,
        ReportLevel = 1066,
        BlendShapes = 1067,
        BlendShapeAnimations = 1068,
        BlendShapesInMorph = 1069,
        ReduceBlendShapeKeys = 1070,
        BlendShapeThresholdLabel = 1071,
        BlendShapeThresholdRange = 1072,
        ChooseChannelsFile = 1073,
        BlendShapeStepLabel = 1074,
        Default = 1077,
        SkinToMorph = 1078,
        TransformStep = 1155,
        TransformStepSpinner = 1156,
        DeformationStep = 1157,
        DeformationStepSpinner = 1158,
        AlphaReference = 1159,
        AlphaReferenceSpinner = 1160,
        Compression = 1161,
        CompressionSpinner = 1162,
        KeyThreshold = 1163,
        KeyThresholdSpinner = 1164,
        BlendShapeThreshold = 1165,
        BlendShapeThresholdSpinner = 1166,
        BlendShapeStep = 1167,
        BlendShapeStepSpinner = 1168,
    };
};

/// The edit box of the report dialog.
inline constexpr int ReportTextControl = 1527;

/// Lets the user change the exporter's options; false when the user cancels the export.
bool ShowOptionsDialog(Max2Zko& exporter);
/// Shows what the exporter has reported so far.
void ShowReportDialog(Max2Zko& exporter);
/// Answers 1.
int ShowAboutDialog();

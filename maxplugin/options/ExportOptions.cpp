/*
 * Keeps the four mode flags exclusive and fits them to the extension of the file.
 */
#include "maxplugin/options/ExportOptions.h"

void ExportOptions::SetMode(ExportMode mode)
{
    exportAsObjects = mode == ExportMode::Objects;
    exportAsCharacter = mode == ExportMode::Character;
    exportAnimationOnly = mode == ExportMode::AnimationOnly;
    exportAsLevel = mode == ExportMode::Level;
}

bool ExportOptions::FitModeToFile(JxStringRef fileName)
{
    const bool wasLevel = exportAsLevel;
    const bool isLevel = SceneFileExtension(fileName).CompareIgnoringCase(".zko") != 0;
    // For an object file only a level changes mode, so Character and AnimationOnly survive.
    if (isLevel || wasLevel)
        SetMode(isLevel ? ExportMode::Level : ExportMode::Objects);
    return isLevel != wasLevel;
}

JxString SceneFileExtension(JxStringRef fileName)
{
    constexpr int Length = 4;
    // ".zko" alone has four characters and gives an empty string.
    return fileName.Length() > Length ? JxString(fileName.end() - Length) : JxString();
}

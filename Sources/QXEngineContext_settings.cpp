#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXVariableManager.h"
#include "Sources/pictures/QXBitmapSettings.h"

namespace {
constexpr std::uint32_t WithLevelWhenModified =
    QXVariableFlags::SavedWithLevel | QXVariableFlags::SavedWhenModified;

constexpr const char* BoundVariables[] = {
    "Profiling/ProfileEnabled",
    "File Options/Textures,Sprites",
    "File Options/Sounds",
    "File Options/Compression",
    "File Options/Compression Level",
    "File Options/Update Texture Bitmap Properties On Load",
    "Globals/StartingPath",
    "Globals/LastZkcLoaded",
    "Globals/LastZkcLoadedPath",
    "Globals/PluginPath",
    "Globals/StartingFlags",
    "Compatibility/KeepSAS",
    "Player/Focus Lost Behavior",
    "File Options/Save Thumbnail",
};
} // namespace

void QXEngineContext::BindVariables(bool bind)
{
    QXVariableManager& variables = *variableManager;
    if (!bind) {
        for (const char* name : BoundVariables)
            variables.UnregisterVariable(name);
        return;
    }
    variables.RegisterIntVariableRep("Profiling/ProfileEnabled", &settings.profiling, 0, 0,
                                     "bool:", "Enables the profiling of the Behavioral Engine's processing");
    variables.RegisterIntVariableRep(
        "File Options/Textures,Sprites", &settings.bitmapSaveOptions, 0, WithLevelWhenModified,
        "enum:0=Raw Data;2=Global Format;1=References Original Files;4=Includes Original Files",
        "Saving options of bitmaps used in Textures and Sprites. Image files (used for Textures and Sprites) "
        "use the "
        "default save settings selected here, unless you choose a specific save setting in an individual "
        "Texture or "
        "Sprite Setup.");
    variables.RegisterIntVariableRep("File Options/Sounds", &settings.soundSaveOptions, 0,
                                     WithLevelWhenModified,
                                     "enum:0=References Original Files;1=Includes Original Files",
                                     "Sound saving options used. Sound files use the default save settings "
                                     "selected here, unless you choose a "
                                     "specific save setting in an individual Sound Setup.");
    variables.RegisterIntVariableRep(
        "File Options/Compression", &settings.fileWriteMode, 8, WithLevelWhenModified,
        "enum:0=Uncompressed;8=Compressed",
        "This compresses files (ZKC/ZKW composition, ZKO object, and ZKS script files) when saving, using "
        "the "
        "loss-less zlib compression algorithm. The higher the compression level, the smaller the resulting "
        "file size. "
        "Note that compressed files take longer to save and load then uncompressed files.");
    variables.RegisterIntVariable("File Options/Compression Level", &settings.compressionLevel, 4,
                                  WithLevelWhenModified,
                                  "This is the compresssion level of the whole file. Ranges from 1(Min) to "
                                  "9(Max). The higher the compression "
                                  "level, the smaller the resulting file size. Note that compressed files "
                                  "take longer to save and load then "
                                  "uncompressed files.");
    variables.RegisterIntVariableRep("File Options/Update Texture Bitmap Properties On Load",
                                     &settings.updateBitmapProperties, 1, WithLevelWhenModified, "bool:",
                                     "If set, when a Texture slot is reloaded, the File Format used while "
                                     "saving the ZKC will be updated with the "
                                     "loaded File Format.");
    variables.RegisterIntVariable(
        "Compatibility/KeepSAS", &settings.keepSceneEntryFlags, 0, 2,
        "Keep Starting Activity Status of objects loaded from a .zko even after they are "
        "added to a scene\n");
    variables.RegisterStringVariable("Globals/StartingPath", &QXStartPathText(), JxString(),
                                     QXVariableFlags::ReadOnly, "Absolute path of the main executable");
    variables.RegisterStringVariable("Globals/LastZkcLoaded", &settings.lastLoadedFile, JxString(),
                                     QXVariableFlags::ReadOnly,
                                     "Absolute path of the last composition loaded");
    variables.RegisterStringVariable("Globals/LastZkcLoadedPath", &settings.lastLoadedFolder, JxString(),
                                     QXVariableFlags::ReadOnly,
                                     "Absolute folder path of the last composition loaded");
    variables.RegisterStringVariable("Globals/PluginPath", &QXPluginPathText(), JxString(),
                                     QXVariableFlags::ReadOnly, "Absolute path of the plugins directory");
    variables.RegisterIntVariableRep(
        "Globals/StartingFlags", &settings.startingFlags, 0, 0,
        "flag:1=Disable Sound;2=Disable Input;4=Do Warn",
        "Starting options of QX2. With these, you can disable the SoundManager, the "
        "InputManager and choose if you want dialog box to pop on errors.");
    variables.RegisterIntVariableRep(
        "Player/Focus Lost Behavior", &settings.focusLostBehavior, 0, WithLevelWhenModified,
        "enum:0=None;1=Pause Input Manager (Main Window);2=Pause Input Manager (Player Window);3=Pause "
        "Composition;4=Pause Input Manager when cursor is out of 3D View",
        "Web/ZR Player's behavior when it loses focus");
    variables.RegisterIntVariableRep("File Options/Save Thumbnail", &settings.saveThumbnail, 1, 0,
                                     "bool:", "Allow to save an Explorer thumbnail in the Quillmar File");
}

void QXEngineContext::SetCompressionLevel(int level)
{
    if (level >= 1 && level <= 9)
        settings.compressionLevel = level;
}

QXBitmapSaveMode QXEngineContext::GetBitmapSaveOptions() const
{
    const auto mode = static_cast<QXBitmapSaveMode>(settings.bitmapSaveOptions);
    switch (mode) {
    case QXBitmapSaveMode::ReferenceFiles:
    case QXBitmapSaveMode::Encoded:
    case QXBitmapSaveMode::IncludeFiles:
        return mode;
    default:
        return QXBitmapSaveMode::RawData; // the variable takes any number; textures must keep their pixels
    }
}

/// The global setting can't follow itself.
void QXEngineContext::SetBitmapSaveOptions(QXBitmapSaveMode mode)
{
    if (mode != QXBitmapSaveMode::UseGlobal)
        settings.bitmapSaveOptions = static_cast<int>(mode);
}

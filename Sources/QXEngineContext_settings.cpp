/*
 * Ties the context's settings to named variables of the variable manager and gives checked access
 * to two of them. BindVariables hands over the addresses of the settings themselves, so a change
 * to a variable takes effect without passing through a setter. That is why the getters for the
 * compression level and the bitmap save mode check the stored number again and fall back to a
 * usable value. One table serves both binding and unbinding.
 */
#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXVariableManager.h"
#include "Sources/pictures/QXBitmapSettings.h"

#include <variant>

// Registers all variables of the table, or removes them again by name. While they are bound, the
// settings object must stay at its address, because the variables read and write it directly.
void QXEngineContext::BindVariables(bool bind)
{
    constexpr std::uint32_t Saved = QXVariableFlags::SavedWithLevel | QXVariableFlags::SavedWhenModified;
    constexpr std::uint32_t Result = QXVariableFlags::ReadOnly;
    constexpr const char* Bool = "bool:";

    // One row per variable. The type held by storage decides whether it is registered as a number
    // or as a text.
    struct SettingVariable
    {
        const char* name;
        // Pointers to members instead of addresses, so that the same row can be applied both to
        // the live settings and to a default-made Settings object.
        std::variant<int Settings::*, JxString Settings::*, JxString*> storage; ///< the last: of the process
        std::uint32_t flags;
        const char* representation; ///< null for plain numbers and texts
        const char* description;
    };
    // Their order shows in the manager data of saved files.
    const SettingVariable table[] = {
        {"Profiling/ProfileEnabled", &Settings::profiling, 0, Bool,
         "Enables the profiling of the Behavioral Engine's processing"},
        {"File Options/Textures,Sprites", &Settings::bitmapSaveOptions, Saved,
         "enum:0=Raw Data;2=Global Format;1=References Original Files;4=Includes Original Files",
         "Saving options of bitmaps used in Textures and Sprites. Image files (used for Textures and "
         "Sprites) use the default save settings selected here, unless you choose a specific save setting "
         "in an individual Texture or Sprite Setup."},
        {"File Options/Sounds", &Settings::soundSaveOptions, Saved,
         "enum:0=References Original Files;1=Includes Original Files",
         "Sound saving options used. Sound files use the default save settings selected here, unless you "
         "choose a specific save setting in an individual Sound Setup."},
        {"File Options/Compression", &Settings::fileWriteMode, Saved, "enum:0=Uncompressed;8=Compressed",
         "This compresses files (ZKC/ZKW composition, ZKO object, and ZKS script files) when saving, using "
         "the loss-less zlib compression algorithm. The higher the compression level, the smaller the "
         "resulting file size. Note that compressed files take longer to save and load then uncompressed "
         "files."},
        {"File Options/Compression Level", &Settings::compressionLevel, Saved, nullptr,
         "This is the compresssion level of the whole file. Ranges from 1(Min) to 9(Max). The higher the "
         "compression level, the smaller the resulting file size. Note that compressed files take longer to "
         "save and load then uncompressed files."},
        {"File Options/Update Texture Bitmap Properties On Load", &Settings::updateBitmapProperties, Saved,
         Bool,
         "If set, when a Texture slot is reloaded, the File Format used while saving the ZKC will be updated "
         "with the loaded File Format."},
        {"Compatibility/KeepSAS", &Settings::keepSceneEntryFlags, 2, nullptr,
         "Keep Starting Activity Status of objects loaded from a .zko even after they are added to a "
         "scene\n"},
        {"Globals/StartingPath", &QXStartPathText(), Result, nullptr, "Absolute path of the main executable"},
        {"Globals/LastZkcLoaded", &Settings::lastLoadedFile, Result, nullptr,
         "Absolute path of the last composition loaded"},
        {"Globals/LastZkcLoadedPath", &Settings::lastLoadedFolder, Result, nullptr,
         "Absolute folder path of the last composition loaded"},
        {"Globals/PluginPath", &QXPluginPathText(), Result, nullptr,
         "Absolute path of the plugins directory"},
        {"Globals/StartingFlags", &Settings::startingFlags, 0,
         "flag:1=Disable Sound;2=Disable Input;4=Do Warn",
         "Starting options of QX2. With these, you can disable the SoundManager, the InputManager and choose "
         "if you want dialog box to pop on errors."},
        {"Player/Focus Lost Behavior", &Settings::focusLostBehavior, Saved,
         "enum:0=None;1=Pause Input Manager (Main Window);2=Pause Input Manager (Player Window);3=Pause "
         "Composition;4=Pause Input Manager when cursor is out of 3D View",
         "Web/ZR Player's behavior when it loses focus"},
        {"File Options/Save Thumbnail", &Settings::saveThumbnail, 0, Bool,
         "Allow to save an Explorer thumbnail in the Quillmar File"},
    };

    // Supplies the default for each number. What gets registered as default is thus the built-in
    // value, even if the setting has already been changed.
    const Settings defaults;
    for (const SettingVariable& variable : table) {
        // Only the name matters for removal, so this comes before any look at the storage.
        if (!bind) {
            variableManager->UnregisterVariable(variable.name);
        } else if (const auto* number = std::get_if<int Settings::*>(&variable.storage)) {
            // The inner star yields the pointer to member, and the dot-star applies it to
            // settings. For "File Options/Compression Level" this is settings.compressionLevel. It
            // must be a reference, since its address is registered.
            int& value = settings.**number;
            // Numbers with a fixed set of choices, flags or a yes/no meaning bring a
            // representation text. The compression level, for one, has none and is registered as a
            // plain number.
            if (variable.representation != nullptr)
                variableManager->RegisterIntVariableRep(variable.name, &value, defaults.**number,
                                                        variable.flags, variable.representation,
                                                        variable.description);
            else
                variableManager->RegisterIntVariable(variable.name, &value, defaults.**number, variable.flags,
                                                     variable.description);
        } else {
            // Null if the row holds a direct pointer instead, as for the start path and plugin
            // path, which aren't part of Settings. Numbers were handled above, so std::get can't
            // throw here.
            const auto* text = std::get_if<JxString Settings::*>(&variable.storage);
            // The representation isn't passed on; the text rows of the table have none.
            variableManager->RegisterStringVariable(
                variable.name, text != nullptr ? &(settings.**text) : std::get<JxString*>(variable.storage),
                JxString(), variable.flags, variable.description);
        }
    }
}

int QXEngineContext::GetCompressionLevel() const
{
    // The variable takes any number, but there is no packing at others.
    const bool isLevel = settings.compressionLevel >= 1 && settings.compressionLevel <= 9;
    // A stored 0 or 12, for example, gives the default level instead. The stored number itself
    // isn't corrected, so the variable still shows it.
    return isLevel ? settings.compressionLevel : Settings().compressionLevel;
}

// Levels outside 1 to 9 are ignored without notice, and the previous one stays.
void QXEngineContext::SetCompressionLevel(int level)
{
    if (level >= 1 && level <= 9)
        settings.compressionLevel = level;
}

// Never returns UseGlobal: like any number without a case of its own, it comes out as RawData.
// Callers can therefore use the result without resolving it further.
QXBitmapSaveMode QXEngineContext::GetBitmapSaveOptions() const
{
    // The cast itself checks nothing and may give a value that no enumerator has; the switch sorts
    // those out.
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
    // Asking for UseGlobal leaves the earlier mode in force. Other modes are stored as they are,
    // and GetBitmapSaveOptions decides on reading whether they are usable.
    if (mode != QXBitmapSaveMode::UseGlobal)
        settings.bitmapSaveOptions = static_cast<int>(mode);
}

#pragma once

/// What the host and its user read about the plug-in.
struct PluginTexts
{
    static constexpr const char* ClassName = "Max2Zko";
    static constexpr const char* Category = "Standard";
    static constexpr const char* LongDescription = "3D Studio MAX To Quillmar Exporter";
    static constexpr const char* ShortDescription = "Quillmar Export";
    static constexpr const char* Author = "Quillmar";
    static constexpr const char* Notice = "Exports scenes to Quillmar files.";
    static constexpr const char* Exporting = "Exporting file...";
    static constexpr const char* LibraryDescription = "Quillmar file exporter";

    /// Title of all message boxes.
    static constexpr const char* MessageCaption = "Max2Zko";
};

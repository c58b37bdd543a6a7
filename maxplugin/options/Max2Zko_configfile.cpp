// The file that keeps the options of the last export: numbers and names as text, in a fixed order.

#include "maxplugin/Max2Zko.h"

#include "Sources/files/QXStreamWriter.h"
#include "mathlib/files/JxDirectories.h"
#include "mathlib/files/JxFile.h"

#include <algorithm>
#include <charconv>
#include <span>
#include <string_view>
#include <type_traits>

namespace {

using Options = ExportOptions;

constexpr int CurrentFormat = 9;

/// Behind the format number, on the first line.
constexpr OptionMember FirstLine[] = {
    &Options::exportAsObjects,
    &Options::exportAsCharacter,
    &Options::exportAnimationOnly,
    &Options::convertToSkin,
    &Options::storeOnlyTextureFileName,
    &Options::unitIsMeter,
    &Options::reportLevel,
    &Options::samplingStepForDeformables,
    &Options::samplingStepForKeyFrames,
    &Options::groupToPlace,
    &Options::saveBipedGeom,
    &Options::compressionLevel,
    &Options::alignAnimOnZ,
    &Options::reduceRedondantKeys,
    &Options::shellMaterialExportBoth,
    &Options::ignore1KeyAnimation,
    &Options::exportAnimation,
    &Options::exportAsLevel,
    &Options::reduceKeysThreshold,
    &Options::forceAllUVs,
    &Options::splitMesh,
    &Options::LOD,
    &Options::splinesAsDummies,
    &Options::exportAlphaMap,
    &Options::usePower2,
    &Options::force1x1Ratio,
    &Options::resizeMethod,
    &Options::deactivateMeshChannels,
    &Options::hideHelpers,
    &Options::DASIAnimation,
    &Options::DASIMesh,
    &Options::DASIMaterial,
    &Options::DASITexture,
    &Options::SelectionAsGroup,
    &Options::ReadChannels,
};

/// Then a line for each of these.
constexpr JxString Options::*Names[] = {&Options::characterName, &Options::animationName,
                                        &Options::startingCameraName, &Options::ReadChannelsFilename};

// Then a line for each of these groups, which came with the formats 7, 8 and 9.
constexpr OptionMember AlphaLine[] = {&Options::alphaRefEnabled, &Options::alphaRef};
constexpr OptionMember SkinLine[] = {&Options::forceSkinToMorph};
constexpr OptionMember BlendShapeLine[] = {
    &Options::ExportBlendShapes,
    &Options::ExportBlendShapeAnims,
    &Options::IncludeBlendShapesInMorphController,
    &Options::reduceRedondantBlendShapesKeys,
    &Options::reduceBlendShapesKeysThreshold,
    &Options::samplingStepForBlendShapes,
};

/// The formats up to 5 have nothing but one line, with names of one word each among the numbers.
constexpr OptionMember OldLine[] = {
    &Options::exportAsObjects,
    &Options::exportAsCharacter,
    &Options::exportAnimationOnly,
    &Options::convertToSkin,
    &Options::storeOnlyTextureFileName,
    &Options::unitIsMeter,
    &Options::reportLevel,
    &Options::samplingStepForDeformables,
    &Options::samplingStepForKeyFrames,
    &Options::characterName,
    &Options::animationName,
    &Options::groupToPlace,
    &Options::saveBipedGeom,
    &Options::compressionLevel,
    &Options::alignAnimOnZ,
    &Options::reduceRedondantKeys,
    &Options::shellMaterialExportBoth,
    &Options::ignore1KeyAnimation,
};
constexpr int LastOldFormat = 5;
/// How much of it each format has, from 1 on.
constexpr std::size_t OldLineLengths[LastOldFormat] = {13, 15, 16, 17, 18};

/// Takes a text apart. A value that isn't there, or is of another type, stays as it was, and so do all that
/// would follow it.
class ValueReader
{
public:
    explicit ValueReader(std::string_view text) : rest(text) {}

    template <typename Number>
    bool Read(Number& value)
    {
        SkipBlanks();
        auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), value);
        if (error != std::errc())
            return false;
        rest.remove_prefix(static_cast<std::size_t>(end - rest.data()));
        return true;
    }

    bool Read(bool& value)
    {
        int number = value;
        const bool found = Read(number);
        value = number != 0;
        return found;
    }

    bool Read(JxString& word)
    {
        SkipBlanks();
        const std::size_t length = std::min(rest.find_first_of(Blanks), rest.size());
        if (length == 0)
            return false;
        word.AssignText(rest.data(), static_cast<int>(length));
        rest.remove_prefix(length);
        return true;
    }

    void Read(std::span<const OptionMember> members, Options& options)
    {
        for (const OptionMember& member : members)
            if (!std::visit([&](auto option) { return Read(options.*option); }, member))
                return;
    }

    /// All up to the next line end, which is dropped; empty at the end of the text.
    std::string_view Line()
    {
        const std::size_t length = std::min(rest.find('\n'), rest.size());
        const std::string_view line = rest.substr(0, length);
        rest.remove_prefix(std::min(length + 1, rest.size()));
        return line;
    }

private:
    static constexpr const char* Blanks = " \t\r\n\v\f";

    void SkipBlanks() { rest.remove_prefix(std::min(rest.find_first_not_of(Blanks), rest.size())); }

    std::string_view rest;
};

void AppendValues(JxString& text, std::span<const OptionMember> members, const Options& options)
{
    const auto append = [&](const auto& value) {
        using Value = std::remove_cvref_t<decltype(value)>;
        if constexpr (std::is_same_v<Value, JxString>)
            text.AppendString(value);
        else if constexpr (std::is_same_v<Value, float>)
            text.AppendFloat(value);
        else
            text.AppendInt(value);
    };
    for (const OptionMember& member : members) {
        if (&member != members.data())
            text.AppendChar(' ');
        std::visit([&](auto option) { append(options.*option); }, member);
    }
}

/// A name of more than one line would move all that follows it in the file.
JxString FirstLineOf(const JxString& name)
{
    const std::string_view text = name.CStr();
    return JxString(std::string(text.substr(0, text.find_first_of("\r\n"))).c_str());
}

void ReadOptions(std::string_view text, Options& options)
{
    ValueReader reader(text);
    int format = 0;
    if (!reader.Read(format))
        return;
    if (format <= LastOldFormat) {
        if (format <= 1)
            options.compressionLevel = 0;
        const std::size_t length = OldLineLengths[std::max(format, 1) - 1];
        reader.Read(std::span(OldLine).first(length), options);
        return;
    }

    ValueReader(reader.Line()).Read(FirstLine, options);
    for (JxString Options::*name : Names) {
        const std::string_view line = reader.Line();
        (options.*name).AssignText(line.data(), static_cast<int>(line.size()));
    }
    if (format >= 7)
        reader.Read(AlphaLine, options);
    if (format >= 8)
        reader.Read(SkinLine, options);
    if (format >= 9)
        reader.Read(BlendShapeLine, options);
}

} // namespace

JxString Max2Zko::GetConfigFileName()
{
    JxString name;
    JxJoinDirectoryAndFile(name, GetCOREInterface()->Folder(Interface::PluginConfigFolder).c_str(),
                           "Max2ZkoV.CFG");
    return name;
}

bool Max2Zko::LoadOptions()
{
    JxFile file;
    if (!file.Open(GetConfigFileName().CStr(), JxFileMode::ReadText))
        return false;
    std::string text;
    char part[1024];
    while (file.GetString(part, sizeof(part)))
        text += part;
    ReadOptions(text, options);
    return true;
}

void Max2Zko::SaveOptions() const
{
    JxString text;
    text.AppendInt(CurrentFormat);
    text.AppendChar(' ');
    AppendValues(text, FirstLine, options);
    text.AppendChar('\n');
    for (JxString Options::*name : Names) {
        text.AppendString(FirstLineOf(options.*name));
        text.AppendChar('\n');
    }
    AppendValues(text, AlphaLine, options);
    text.AppendText(" \n");
    AppendValues(text, SkinLine, options);
    text.AppendText(" \n");
    AppendValues(text, BlendShapeLine, options);
    text.AppendChar('\n');

    // Another host that reads the file meanwhile finds all of the old options or all of the new ones.
    QXFileStreamWriter file;
    if (file.Open(GetConfigFileName().CStr()) != 0)
        file.Close(file.Write(text.CStr(), text.Length()) != 0);
}

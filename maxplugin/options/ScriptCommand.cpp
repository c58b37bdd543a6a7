// The command "export2zko" of the host's script language: an export without the options dialog.

#include "maxplugin/Max2Zko.h"
#include "maxplugin/PluginTexts.h"
#include "platform/host/HostDialogs.h"
#include "platform/host/HostScript.h"

#include <algorithm>
#include <iterator>

using Options = ExportOptions;

namespace {

// The first arguments say what is exported, and where to.
enum Argument : int
{
    FileArgument = 0,
    OnlySelectedArgument = 1,
    ModeArgument = 2,
    // Both the number of arguments a call has to give and the place of the first optional one.
    // Argument 3 therefore belongs to row 0 of OptionTable.
    OptionArguments = 3,
};

constexpr const char* UsageStart = "usage: export2Zko\n"
                                   "[string filename]\n"
                                   "[BOOL\tonlySelected]\n"
                                   "[int\texportAs]\n";

struct OptionArgument
{
    // Ends with its own line break, because PrintUsage joins the rows without adding anything
    // between them.
    const char* usage;
    // A pointer to a member of Options, whose type std::visit recovers when the value arrives.
    // Each type it can hold needs a SetOption overload, or Export2ZkoCommand does not compile.
    OptionMember option;
};

// Row order is the order of a script's arguments: row i takes argument i + 3, so resizeMethod in
// row 24 is argument 27. Inserting or moving a row changes what existing script calls mean; a new
// option belongs at the end.
constexpr OptionArgument OptionTable[] = {
    {"[BOOL\tconvertToSkin]\n", &Options::convertToSkin},
    {"[BOOL\tstoreOnlyTextureFileName]\n", &Options::storeOnlyTextureFileName},
    {"[BOOL\tunitIsMeter]\n", &Options::unitIsMeter},
    {"[int\treportLevel]\n", &Options::reportLevel},
    {"[int\tsamplingStepForDeformables]\n", &Options::samplingStepForDeformables},
    {"[int\tsamplingStepForKeyFrames]\n", &Options::samplingStepForKeyFrames},
    {"[string characterName]\n", &Options::characterName},
    {"[string animationName]\n", &Options::animationName},
    {"[BOOL\tgroupToPlace]\n", &Options::groupToPlace},
    {"[BOOL\tsaveBipedGeom]\n", &Options::saveBipedGeom},
    {"[int\tcompressionLevel]\n", &Options::compressionLevel},
    {"[BOOL\talignAnimOnZ]\n", &Options::alignAnimOnZ},
    {"[BOOL\treduceRedondantKeys]\n", &Options::reduceRedondantKeys},
    {"[BOOL\tshellMaterialExportBoth]\n", &Options::shellMaterialExportBoth},
    {"[BOOL\tignore1KeyAnimation]\n", &Options::ignore1KeyAnimation},
    {"[BOOL\texportAnimation]\n", &Options::exportAnimation},
    {"[float\treduceKeysThreshold]\n", &Options::reduceKeysThreshold},
    {"[BOOL\tforceAllUVs]\n", &Options::forceAllUVs},
    {"[BOOL\tsplitMesh]\n", &Options::splitMesh},
    {"[BOOL\tLOD]\n", &Options::LOD},
    {"[BOOL\tsplinesAsDummies]\n", &Options::splinesAsDummies},
    {"[BOOL\texportAlphaMap]\n", &Options::exportAlphaMap},
    {"[BOOL\tusePower2]\n", &Options::usePower2},
    {"[BOOL\tforce1x1Ratio]\n", &Options::force1x1Ratio},
    {"[int\tresizeMethod (NearestPowerOfTwo=0, LowerPowerOfTwo=1, HigherPowerOfTwo=2)]\n",
     &Options::resizeMethod},
    {"[BOOL\tdeactivateMeshChannels]\n", &Options::deactivateMeshChannels},
    {"[BOOL\thideHelpers]\n", &Options::hideHelpers},
    {"[BOOL\tDASIAnimation]\n", &Options::DASIAnimation},
    {"[BOOL\tDASIMesh]\n", &Options::DASIMesh},
    {"[BOOL\tDASIMaterial]\n", &Options::DASIMaterial},
    {"[BOOL\tDASITexture]\n", &Options::DASITexture},
    {"[string startingCameraName]\n", &Options::startingCameraName},
    {"[BOOL\tSelectionAsGroup]\n", &Options::SelectionAsGroup},
    {"[BOOL\tReadChannels]\n", &Options::ReadChannels},
    {"[string ReadChannelsFilename]\n", &Options::ReadChannelsFilename},
    {"[BOOL\tReportToFile]\n", &Options::ReportToFile},
    {"[string ReportFilename]\n", &Options::ReportFilename},
    {"[BOOL ExportBlendShapes]\n", &Options::ExportBlendShapes},
    {"[BOOL ExportBlendShapeAnims]\n", &Options::ExportBlendShapeAnims},
    {"[BOOL IncludeBlendShapesInMorphController]\n", &Options::IncludeBlendShapesInMorphController},
    {"[BOOL\treduceRedondantBlendShapesKeys]\n", &Options::reduceRedondantBlendShapesKeys},
    {"[float reduceBlendShapesKeysThreshold]\n", &Options::reduceBlendShapesKeysThreshold},
    {"[int\tsamplingStepForBlendShapes]\n", &Options::samplingStepForBlendShapes},
};

// With 43 rows this is 46. It limits what is read, while OptionArguments is the least that a call
// needs.
constexpr int ArgumentCount = OptionArguments + static_cast<int>(std::size(OptionTable));

void Print(const std::string& text)
{
    GetScriptThread(thread_locals_index).listener.Print(text);
}

void PrintUsage(int count)
{
    Print("export2Zko: Invalid Argument Count. Wanted " + std::to_string(ArgumentCount) + " and got only " +
          std::to_string(count) + ".\n");
    std::string usage = UsageStart;
    for (const OptionArgument& argument : OptionTable)
        usage += argument.usage;
    Print(usage);
}

// The overloads take the member by reference, so its exact type picks the conversion: a bool
// option cannot slip into the int version.
void SetOption(bool& option, const Value& value)
{
    option = value.ToBool();
}

void SetOption(int& option, const Value& value)
{
    option = value.ToInt();
}

void SetOption(float& option, const Value& value)
{
    option = value.ToFloat();
}

void SetOption(JxString& option, const Value& value)
{
    option = value.ToText().c_str();
}

void SetMode(Options& options, int mode, JxStringRef fileName)
{
    // Tested as a plain number before the cast, so one outside the range from Objects to Level
    // never becomes an ExportMode. It falls back to Objects without a message of its own.
    const bool known =
        mode >= static_cast<int>(ExportMode::Objects) && mode <= static_cast<int>(ExportMode::Level);
    options.SetMode(known ? static_cast<ExportMode>(mode) : ExportMode::Objects);
    // Runs after SetMode, since it may correct the mode just set. The text is chosen by
    // exportAsLevel as it stands after the call, and so names the mode switched to.
    if (options.FitModeToFile(fileName))
        ShowMessage(options.exportAsLevel ? "Can only export As Level in ZKC or ZKW !\n"
                                            "Switching automatically to Export As Level."
                                          : "Cannot export As Level in ZKO !\n"
                                            "Switching automatically to Export As Objects.",
                    PluginTexts::MessageCaption);
}

/// A value of the wrong type throws, and its message reaches the script.
Value* Export2ZkoCommand(Value** arguments, int count)
{
    // Comes before the first access to the arguments, as the three leading ones are then read
    // without another test.
    if (count < OptionArguments) {
        PrintUsage(count);
        return &empty;
    }
    const JxString fileName = arguments[FileArgument]->ToText().c_str();
    const JxString extension = SceneFileExtension(fileName);
    constexpr const char* Extensions[] = {".zko", ".zkc", ".zkw"};
    // Case does not matter, so .ZKO passes like .zko. Another ending stops the command before an
    // exporter exists.
    if (std::none_of(std::begin(Extensions), std::end(Extensions),
                     [&](const char* known) { return extension.CompareIgnoringCase(known) == 0; })) {
        Print("export2Zko: Invalid File Extension Type! (Waiting for .zko, .zkc or .zkw)");
        return &empty;
    }

    // Options that the script leaves out keep the values this object starts with.
    Max2Zko exporter;
    const bool onlySelected = arguments[OnlySelectedArgument]->ToBool();
    SetMode(exporter.options, arguments[ModeArgument]->ToInt(), fileName);
    // With 5 arguments, i runs over 3 and 4 and sets convertToSkin and storeOnlyTextureFileName.
    // Arguments beyond the table are ignored.
    for (int i = OptionArguments; i < std::min(count, ArgumentCount); i++)
        std::visit([&](auto option) { SetOption(exporter.options.*option, *arguments[i]); },
                   OptionTable[i - OptionArguments].option);
    // The argument conversions are all done by now, so a value that throws ends the command before
    // the export starts.
    exporter.ExportScene(fileName.CStr(), MAXScript_interface, onlySelected);
    Print(exporter.UntoldFailures());
    // Whether the file was saved decides the result, not whether failures were printed: a saved
    // export with failures still gives ok.
    return exporter.running.isSaved ? &ok : &empty;
}

const Primitive export2zko("export2zko", Export2ZkoCommand);

} // namespace

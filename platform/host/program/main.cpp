// The host application as a program for the terminal: it opens a sample scene, loads the export plug-in, and
// exports the scene through its menu or by a script command.

#include "platform/host/HostInterface.h"
#include "platform/host/HostPlugin.h"
#include "platform/host/HostScript.h"
#include "platform/host/program/TerminalDialogs.h"
#include "platform/host/samples/SampleScene.h"
#include "platform/system/SystemFiles.h"
#include "platform/system/SystemModules.h"

#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <optional>
#include <string_view>

#include <unistd.h>

namespace {

constexpr const char* Usage = R"(host_app [options] export SCENE FILE      exports as the host's menu does
host_app [options] script SCENE COMMAND   runs one command, as in: 'export2zko "out/a.zko" false 1'
host_app scenes                           lists the sample scenes

  --selected       export the selected objects only
  --no-prompts     export without dialogs
  --set ID=VALUE   fill in a control of the dialogs: a text, a number, an item, on or off
  --plugin FILE    the plug-in to load, in place of Max2Zko.dle beside the program
  --data FOLDER    where settings and maps are kept, in place of the program's folder
)";

// The words are the command and, for export and script, the scene and then the file or command. An
// empty plugin or data means that the option was not given; main fills in both before Export runs.
struct CommandLine
{
    std::vector<std::string> words;
    std::vector<TerminalDialogs::Setting> settings;
    std::filesystem::path plugin;
    std::filesystem::path data;
    bool selectedOnly = false;
    bool suppressPrompts = false;
};

/// False unless the text is a number, "=" and a value.
bool ReadSetting(std::string_view text, TerminalDialogs::Setting& setting)
{
    const char* end = text.data() + text.size();
    auto [stop, error] = std::from_chars(text.data(), end, setting.control);
    // The end is tested before the character is read, since nothing may be read past the view.
    // "12=on" sets control 12 to "on" and "12=" gives it an empty text, while "12" and "=on" are
    // refused.
    if (error != std::errc() || stop == end || *stop != '=')
        return false;
    setting.value.assign(stop + 1, end);
    return true;
}

/// No value when the line can't be read.
std::optional<CommandLine> ReadCommandLine(int count, char** arguments)
{
    CommandLine line;
    for (int i = 1; i < count; i++) {
        std::string word = arguments[i];
        const char* next = i + 1 < count ? arguments[i + 1] : nullptr;
        if (word == "--selected")
            line.selectedOnly = true;
        else if (word == "--no-prompts")
            line.suppressPrompts = true;
        else if (!word.starts_with("--"))
            line.words.push_back(word);
        else if (!next)
            return {};
        else {
            // Steps over the option's value, so that it isn't read as a word or an option of its
            // own. An unknown option ends in the last branch and makes the whole line unreadable,
            // as does a setting that can't be read; the entry already added for it is dropped with
            // the line.
            i++;
            if (word == "--plugin")
                line.plugin = next;
            else if (word == "--data")
                line.data = next;
            else if (word != "--set" || !ReadSetting(next, line.settings.emplace_back()))
                return {};
        }
    }
    // Options may stand anywhere between the words, but the number of words must fit exactly. The
    // later code relies on this when it takes words 1 and 2 without a check.
    bool listsScenes = line.words.size() == 1 && line.words[0] == "scenes";
    bool runsScene = line.words.size() == 3 && (line.words[0] == "export" || line.words[0] == "script");
    return listsScenes || runsScene ? std::optional(line) : std::nullopt;
}

/// Prints the progress in steps of ten percent.
void ShowProgress(const Progress& progress)
{
    // Both values last from call to call, as the progress arrives piece by piece. The title is
    // printed when the progress starts to run, and a percentage when its tens change: after 12, a
    // 17 prints nothing and a 57 prints one line.
    static int shown = 0;
    static bool wasRunning = false;
    if (progress.running && !wasRunning)
        std::printf("%s\n", progress.title.c_str());
    wasRunning = progress.running;
    if (progress.percent / 10 != shown)
        std::printf("%d %%\n", progress.percent);
    shown = progress.percent / 10;
}

/// Tells whether a file was written since.
class FileWatch
{
public:
    // The file must be declared before the time, since members are initialized in that order and
    // Time() reads the file member.
    explicit FileWatch(std::filesystem::path file) : file(std::move(file)), before(Time()) {}

    bool WasWritten() const
    {
        auto now = Time();
        // A missing file has no time. One that appears after the start differs from that and
        // counts as written; one that is missing now does not.
        return now && now != before;
    }

    // Throws when there is no such file, so ask WasWritten first.
    std::uintmax_t Size() const { return std::filesystem::file_size(file); }

private:
    std::optional<std::filesystem::file_time_type> Time() const
    {
        std::error_code error;
        // The form with an error code makes a missing file an ordinary answer instead of an
        // exception.
        auto time = std::filesystem::last_write_time(file, error);
        return error ? std::nullopt : std::optional(time);
    }

    std::filesystem::path file;
    std::optional<std::filesystem::file_time_type> before;
};

/// Exports the open scene and answers the program's status.
int Export(const CommandLine& line)
{
    std::string error;
    // The plug-in is released when this function ends, also by an exception, while the scene is
    // still open and the dialog driver still set.
    std::unique_ptr<Plugin> plugin = Plugin::Load(line.plugin.string(), error);
    if (!plugin) {
        std::fprintf(stderr, "%s can't be used: %s\n", line.plugin.c_str(), error.c_str());
        return EXIT_FAILURE;
    }
    std::printf("Loaded %s.\n", plugin->Description().c_str());

    std::string fileName = line.words[2];
    std::optional<ScriptCall> call;
    if (line.words[0] == "script") {
        // For a script, the file to watch is the first argument when that is a text: export2zko
        // "out/a.zko" false 1 watches out/a.zko. A line that can't be read throws, and main
        // reports it.
        call = ReadScript(line.words[2]);
        if (!call->arguments.empty() && call->arguments[0].IsText())
            fileName = call->arguments[0].ToText();
    }
    // Must come before the export, because it notes the file's old time to compare with.
    FileWatch target(SystemPath(fileName.c_str()));
    if (call) {
        std::string result = RunScript(*call)->Print();
        const std::string& said = GetScriptThread(thread_locals_index).listener.Text();
        // The listener has already shown its text on the terminal, so a line break is added only
        // when the last message left its line open.
        bool inLine = !said.empty() && said.back() != '\n';
        std::printf("%s%s\n", inLine ? "\n" : "", result.c_str());
    } else if (!plugin->ExportScene(fileName, line.suppressPrompts, line.selectedOnly))
        std::fprintf(stderr, "The plug-in writes no files of that kind.\n");

    // The file decides about success, whatever the command or the plug-in answered.
    if (!target.WasWritten()) {
        std::fprintf(stderr, "No file was written.\n");
        return EXIT_FAILURE;
    }
    std::printf("%s: %ju bytes\n", fileName.c_str(), target.Size());
    return EXIT_SUCCESS;
}

} // namespace

int main(int count, char** arguments)
{
    std::optional<CommandLine> line = ReadCommandLine(count, arguments);
    if (!line) {
        std::fputs(Usage, stderr);
        // Status 2 tells a command line that can't be read from an export that failed.
        return 2;
    }
    if (line->words[0] == "scenes") {
        for (const std::string& name : SampleSceneNames())
            std::printf("%s\n", name.c_str());
        return EXIT_SUCCESS;
    }

    std::filesystem::path programFolder =
        std::filesystem::path(SystemModuleFileName(SystemFindModule(nullptr))).parent_path();
    if (line->plugin.empty())
        line->plugin = programFolder / "Max2Zko.dle";
    if (line->data.empty())
        line->data = programFolder;

    Interface* host = GetCOREInterface();
    std::filesystem::path settings = std::filesystem::absolute(line->data / "settings");
    std::error_code ignored;
    // A failure needs no handling here, since the access check that follows also fails for a
    // folder that doesn't exist.
    std::filesystem::create_directories(settings, ignored);
    if (access(settings.c_str(), W_OK) != 0 || access(line->data.c_str(), W_OK) != 0) {
        std::fprintf(stderr, "%s can't keep settings and maps. Name another folder with --data.\n",
                     line->data.c_str());
        return EXIT_FAILURE;
    }
    // The folder, the progress display and the listener are set up before Export loads the
    // plug-in, so they are in place from its first call.
    host->SetFolder(Interface::PluginConfigFolder, settings.string());
    host->WatchProgress(ShowProgress);
    GetScriptThread(thread_locals_index).listener.ShowOnTerminal(true);

    // Comes after the folder check, because making a scene can write its images below the data
    // folder.
    std::unique_ptr<Scene> scene =
        MakeSampleScene(line->words[1], std::filesystem::absolute(line->data / "maps").string());
    if (!scene) {
        std::fprintf(stderr, "There is no scene \"%s\".\n", line->words[1].c_str());
        return EXIT_FAILURE;
    }
    host->OpenScene(std::move(scene));

    int status = EXIT_FAILURE;
    try {
        // The driver has to stand before the export opens its first dialog, and it goes when this
        // block ends. A ScriptError skips the list of unused settings and leaves the status at
        // failure.
        TerminalDialogs dialogs(line->settings);
        status = Export(*line);
        dialogs.ListUnusedSettings();
    } catch (const ScriptError& error) {
        std::fprintf(stderr, "%s\n", error.what());
    }
    // Reached after a ScriptError too, so the scene is closed either way.
    host->OpenScene(nullptr);
    return status;
}

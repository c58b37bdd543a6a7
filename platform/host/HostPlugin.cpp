/*
 * Loads plug-in modules, or takes ones built into the program, and exports the open scene through
 * them. Load looks up the entry points and Attach is given them; both go on in Start, which starts
 * the plug-in and gathers its class descriptions. Script commands that register themselves
 * meanwhile are tagged with the module's handle, so that they can be switched on and off with it.
 * ExportScene then picks an exporter by the file's extension.
 */
#include "platform/host/HostPlugin.h"

#include "platform/host/HostInterface.h"
#include "platform/host/HostScriptCommands.h"
#include "platform/system/SystemModules.h"

#include <algorithm>
#include <bit>
#include <cctype>

#include <dlfcn.h>

ClassDesc::~ClassDesc() = default;
SceneExport::~SceneExport() = default;

// Keeps the error of the first function that is missing, so Load can look up all seven and test
// the error once.
template <typename Function>
static void FindEntry(void* module, const char* name, Function& function, std::string& error)
{
    function = std::bit_cast<Function>(SystemFindSymbol(module, name));
    if (!function && error.empty())
        error = std::string("it has no function ") + name;
}

std::unique_ptr<Plugin> Plugin::Load(const std::string& fileName, std::string& error)
{
    error.clear();
    // Gives commands that are still untagged to the host itself, so that the ones left untagged
    // after loading are the module's own.
    TagNewScriptCommands(nullptr);
    void* module = SystemLoadLibrary(fileName.c_str());
    if (!module) {
        const char* reason = dlerror();
        error = reason ? reason : "it can't be loaded";
        return nullptr;
    }
    TagNewScriptCommands(module);
    PluginEntryPoints entry;
    FindEntry(module, "PluginLoad", entry.load, error);
    FindEntry(module, "PluginUnload", entry.unload, error);
    FindEntry(module, "LibDescription", entry.description, error);
    FindEntry(module, "LibNumberClasses", entry.classCount, error);
    FindEntry(module, "LibClassDesc", entry.classDesc, error);
    FindEntry(module, "LibVersion", entry.version, error);
    FindEntry(module, "CanAutoDefer", entry.canAutoDefer, error);
    std::unique_ptr<Plugin> plugin = error.empty() ? Start(entry, module, error) : nullptr;
    if (!plugin) {
        // Comes before the unload, so that no command of the module can be found by name once its
        // code is gone.
        AllowScriptCommands(module, false);
        SystemUnloadLibrary(module);
    }
    return plugin;
}

std::unique_ptr<Plugin> Plugin::Attach(const PluginEntryPoints& entryPoints, std::string& error)
{
    error.clear();
    TagNewScriptCommands(nullptr);
    return Start(entryPoints, nullptr, error);
}

std::unique_ptr<Plugin> Plugin::Start(const PluginEntryPoints& entry, void* module, std::string& error)
{
    if (!entry.load(module)) {
        error = "it refuses to start";
        return nullptr;
    }
    AllowScriptCommands(module, true);
    std::unique_ptr<Plugin> plugin(new Plugin(entry, module));
    for (int i = 0; i < entry.classCount(); i++)
        if (ClassDesc* description = entry.classDesc(i))
            plugin->classes.push_back(description);
    return plugin;
}

Plugin::~Plugin()
{
    // The plug-in's commands go first, and its own unload function has to run while its code is
    // still in memory.
    AllowScriptCommands(module, false);
    entry.unload();
    if (module)
        SystemUnloadLibrary(module);
}

/// Index of the file's extension among the exporter's, -1 when it writes no such files.
static int FindExtension(SceneExport& exporter, const std::string& fileName)
{
    // Slashes are searched for too, so a dot in a folder's name doesn't count: "out.v2/scene"
    // stops at the slash and has no extension.
    std::size_t dot = fileName.find_last_of("./\\");
    if (dot == std::string::npos || fileName[dot] != '.')
        return -1;
    std::string wanted = fileName.substr(dot + 1);
    for (int i = 0; i < exporter.ExtensionCount(); i++) {
        std::string extension = exporter.Extension(i);
        if (std::equal(wanted.begin(), wanted.end(), extension.begin(), extension.end(),
                       [](unsigned char a, unsigned char b) { return std::tolower(a) == std::tolower(b); }))
            return i;
    }
    return -1;
}

int Plugin::ExportScene(const std::string& fileName, bool suppressPrompts, bool selectedOnly)
{
    for (ClassDesc* description : classes) {
        if (description->SuperClass() != SceneExportSuperClass)
            continue;
        std::unique_ptr<SceneExport> exporter(description->Create());
        int extension = exporter ? FindExtension(*exporter, fileName) : -1;
        if (extension < 0)
            continue;
        std::uint32_t options = 0;
        // An exporter that doesn't support the option still runs, with options 0.
        if (selectedOnly && exporter->SupportsOption(extension, ExportOption::SelectedOnly))
            options |= ExportOption::SelectedOnly;
        ExportInterface exportInterface{extension};
        return exporter->HostExport(fileName.c_str(), &exportInterface, GetCOREInterface(), suppressPrompts,
                                    options);
    }
    return 0;
}

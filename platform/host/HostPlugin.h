#pragma once

#include "platform/host/HostBase.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class Interface;
class SceneExport;

/// Describes a class of a plug-in, and makes its objects.
class HOST_API ClassDesc
{
public:
    virtual ~ClassDesc();
    /// Whether users see the class.
    virtual int IsPublic() = 0;
    /// A new exporter, which the caller deletes; null when it can't be made.
    virtual SceneExport* Create() = 0;
    // Around the making of an object by mouse.
    virtual int BeginCreate(Interface*) { return 0; }
    virtual int EndCreate(Interface*) { return 0; }
    virtual const char* ClassName() = 0;
    virtual std::uint32_t SuperClass() = 0;
    virtual ClassId Class() = 0;
    virtual const char* Category() = 0;
    virtual int OkToCreate(Interface*) { return 1; }
};

/// What the host tells an exporter about the export beside its own interface.
struct ExportInterface
{
    int extension = 0; ///< index of the target's extension among the exporter's
};

/// Bits of an export's options, and the numbers under which SupportsOption is asked for them.
struct ExportOption
{
    enum : std::uint32_t
    {
        SelectedOnly = 1,
    };
};

/// Writes scenes to files.
class HOST_API SceneExport
{
public:
    virtual ~SceneExport();
    virtual int ExtensionCount() = 0;
    /// Without its dot.
    virtual const char* Extension(int index) = 0;
    virtual const char* LongDescription() = 0;
    virtual const char* ShortDescription() = 0;
    virtual const char* AuthorText() = 0;
    virtual const char* NoticeText() = 0;
    virtual const char* OtherMessage1() = 0;
    virtual const char* OtherMessage2() = 0;
    /// Times 100.
    virtual unsigned ExporterVersion() = 0;
    virtual int AboutBox(void* parentWindow) = 0;
    /// Not 0 when the export ran, 0 when it failed.
    virtual int HostExport(const char* fileName, ExportInterface* exportInterface, Interface* host,
                           bool suppressPrompts, std::uint32_t options) = 0;
    /// Whether files with the extension of that index can be written with the option.
    virtual bool SupportsOption(int extension, std::uint32_t option) = 0;
};

// What a plug-in module defines, under these names.

/// Called after the module was loaded, with its handle: whether it can be used.
HOST_PLUGIN_EXPORT int PluginLoad(void* module);
/// Called before the module is unloaded.
HOST_PLUGIN_EXPORT void PluginUnload();
HOST_PLUGIN_EXPORT const char* LibDescription();
HOST_PLUGIN_EXPORT int LibNumberClasses();
/// Null when there is no class of that index.
HOST_PLUGIN_EXPORT ClassDesc* LibClassDesc(int index);
/// The version of the host that the module was built for.
HOST_PLUGIN_EXPORT std::uint32_t LibVersion();
/// Whether the host may wait with loading until a class is needed.
HOST_PLUGIN_EXPORT int CanAutoDefer();

/// The functions of one module.
struct PluginEntryPoints
{
    int (*load)(void* module) = nullptr;
    void (*unload)() = nullptr;
    const char* (*description)() = nullptr;
    int (*classCount)() = nullptr;
    ClassDesc* (*classDesc)(int index) = nullptr;
    std::uint32_t (*version)() = nullptr;
    int (*canAutoDefer)() = nullptr;
};

/// A plug-in that the host has loaded; it is unloaded with the object.
class HOST_API Plugin
{
public:
    /// Loads a module file. Null, with the reason in the error, when it is no plug-in or refuses.
    static std::unique_ptr<Plugin> Load(const std::string& fileName, std::string& error);
    /// Takes a plug-in that is part of the program.
    static std::unique_ptr<Plugin> Attach(const PluginEntryPoints& entryPoints, std::string& error);
    ~Plugin();
    Plugin(const Plugin&) = delete;
    Plugin& operator=(const Plugin&) = delete;

    std::string Description() const { return entry.description(); }
    const std::vector<ClassDesc*>& Classes() const { return classes; }

    /// Exports the open scene with the first exporter that writes files of the target's extension, as the
    /// host's menu does. Answers what the exporter does, and 0 when there is none.
    int ExportScene(const std::string& fileName, bool suppressPrompts, bool selectedOnly);

private:
    Plugin(const PluginEntryPoints& entry, void* module) : entry(entry), module(module) {}
    static std::unique_ptr<Plugin> Start(const PluginEntryPoints& entry, void* module, std::string& error);

    PluginEntryPoints entry;
    void* module;
    std::vector<ClassDesc*> classes;
};

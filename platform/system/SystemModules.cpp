/*
 * Wraps the dynamic loader: dlopen supplies the handles, which then serve to find symbols, to
 * unload and to ask for file names.
 */
#include "platform/system/SystemModules.h"

#include "platform/system/SystemFiles.h"

#include <filesystem>
#include <system_error>

#include <dlfcn.h>
#include <link.h>

void* SystemLoadLibrary(const char* name)
{
    // RTLD_NOW resolves the symbols here, so a library that lacks one fails now and not at a later
    // call.
    return name && *name ? dlopen(SystemPath(name).c_str(), RTLD_NOW | RTLD_LOCAL) : nullptr;
}

bool SystemUnloadLibrary(void* library)
{
    return library && dlclose(library) == 0;
}

void* SystemFindSymbol(void* library, const char* name)
{
    return library && name ? dlsym(library, name) : nullptr;
}

void* SystemFindModule(const char* name)
{
    // RTLD_NOLOAD loads nothing but still counts a reference, which the dlclose below gives back.
    void* module =
        name ? dlopen(SystemPath(name).c_str(), RTLD_LAZY | RTLD_NOLOAD) : dlopen(nullptr, RTLD_LAZY);
    if (module)
        dlclose(module); // the module stays: someone else loaded it
    return module;
}

std::string SystemModuleFileName(void* module)
{
    link_map* loaded = nullptr;
    if (!module || dlinfo(module, RTLD_DI_LINKMAP, &loaded) != 0)
        return {};

    std::error_code error;
    // The main program has an empty name in its link map, so its path comes from /proc.
    const bool isProgram = loaded->l_name[0] == '\0';
    const std::filesystem::path file = isProgram ? std::filesystem::read_symlink("/proc/self/exe", error)
                                                 : std::filesystem::absolute(loaded->l_name, error);
    return file.string();
}

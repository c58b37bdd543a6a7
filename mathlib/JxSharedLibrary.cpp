/*
 * Wraps the system's calls for loading modules and finding symbols; JxSharedLibrary holds at most
 * one handle at a time.
 */
#include "mathlib/JxSharedLibrary.h"

#include "platform/system/SystemModules.h"
#include "platform/system/SystemProcessor.h"

#include <cstring>
#include <string>
#include <utility>

void* JxSharedLibrary::Load(const char* fileName)
{
    // The old library goes first, so after a failed load none is held.
    Unload();
    const SystemFloatingPointGuard guard;
    library = SystemLoadLibrary(fileName);
    return library;
}

bool JxSharedLibrary::Unload()
{
    // Clears the handle along with the call, so a second Unload passes null.
    return SystemUnloadLibrary(std::exchange(library, nullptr));
}

void* JxSharedLibrary::FindFunction(const char* name) const
{
    return SystemFindSymbol(library, name);
}

void* JxModuleHandle(const char* name)
{
    return SystemFindModule(name);
}

int JxModuleFileName(void* module, char* buffer, int size)
{
    const std::string name = SystemModuleFileName(module);
    if (size <= 0)
        return 0;
    // Strictly less, to leave room for the terminator: 7 characters need a size of 8.
    const bool fits = name.size() < static_cast<std::size_t>(size);
    const std::size_t length = fits ? name.size() : 0;
    std::memcpy(buffer, name.data(), length);
    buffer[length] = '\0';
    return static_cast<int>(length);
}

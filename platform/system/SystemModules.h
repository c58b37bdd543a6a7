#pragma once

#include <string>

/// Loads a library, or finds it when it is loaded already; null on failure. A name without a folder is looked
/// up in the system's folders.
void* SystemLoadLibrary(const char* name);

/// Gives back one SystemLoadLibrary.
bool SystemUnloadLibrary(void* library);

/// Address of an exported function or variable, null when there is none of that name.
void* SystemFindSymbol(void* library, const char* name);

/// Handle of a library that is loaded already, null when it isn't. It needs no unloading. A null name gives
/// the program itself.
void* SystemFindModule(const char* name);

/// Full file name of a loaded library or of the program; empty for an unknown handle.
std::string SystemModuleFileName(void* module);

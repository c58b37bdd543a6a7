#pragma once

class Primitive;

// The script language's commands, and the modules that they came with. For the host's own use.

/// Null for an unknown name and for a command that isn't allowed.
const Primitive* FindScriptCommand(const char* name);

/// The commands that were added since the last call came with this module; null stands for the program
/// itself.
void TagNewScriptCommands(void* module);

/// Whether the module's commands can be called. A module may stay in memory when it is unloaded, and its
/// commands with it.
void AllowScriptCommands(void* module, bool allow);

#pragma once

#include <cstdint>
#include <cstdio>
#include <string>

/// Names may carry both separators, "\" and "/". This gives the form that the system takes, for libraries
/// that open files themselves; the operations of this header do it on their own.
std::string SystemPath(const char* name);

/// Opens a file as the C library does. Null for a folder, which the C library would open for reading.
std::FILE* SystemOpenFile(const char* name, const char* mode);

/// Mode bits of an existing file or folder, 0 when there is none of that name.
std::uint32_t SystemFileMode(const char* name);

/// Whether there is anything of that name, be it a link that leads nowhere.
bool SystemNameIsTaken(const char* name);

/// The name of what links lead to; the given one where there is nothing.
std::string SystemFollowLinks(const char* name);

/// Whether a file can take the place of what has the name without a loss: nothing stands there, or a plain
/// file of this user alone that isn't protected.
bool SystemCanReplaceFile(const char* name);

/// Makes an empty file to take the place of another later, and answers its name, which nobody else gets.
/// Empty when the folder takes none.
std::string SystemMakePartFile(const char* name);

/// Puts a file in the place of another, whose group and rights it gets. At no time is there neither of them.
bool SystemReplaceFile(const char* file, const char* replaced);

/// Makes one folder; its parent must exist. A private one is open to this user alone.
bool SystemMakeFolder(const char* name, bool isPrivate = false);

/// Leaves folders alone.
bool SystemDeleteFile(const char* name);

/// Deletes a file or a folder with all it holds. Links are deleted, not followed. The root and the empty name
/// are refused.
bool SystemDeleteTree(const char* name);

/// The working folder; empty when it is gone.
std::string SystemCurrentFolder();

/// The folder for temporary files, with a separator at its end.
std::string SystemTempFolder();

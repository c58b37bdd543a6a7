#pragma once

class JxString;

/// Writes the working folder into a buffer of JxMaxPath bytes and returns it; null when it doesn't fit.
char* JxCurrentDirectory(char* buffer);

/// Puts a separator between the two unless the folder is empty or ends with one.
void JxJoinDirectoryAndFile(JxString& destination, const char* directory, const char* fileName);

/// True when the folder was made; its parent must exist. A private one is open to this user alone.
bool JxMakeDirectory(const char* path, bool isPrivate = false);

/// Makes every missing folder in front of the path's last separator. What follows is taken as a file's name.
bool JxCreatePathDirectories(const char* path);

/// Deletes a folder with all it holds, or a file. Links are deleted, not followed. False when nothing was
/// there.
bool JxDeleteDirectoryTree(const char* path);

/// The folder for temporary files, with a separator at its end.
void JxTempDirectory(JxString& out);

/// Makes a folder the first in which the system looks for programs, unless it is.
void JxPrependToPath(const char* directory);

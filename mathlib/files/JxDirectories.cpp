/*
 * Works on folders and paths for the rest of the library: text is cut and joined here, while the
 * system functions do what touches the disk or the environment. Creating the folders of a path
 * goes from the root inwards, since a folder can be made only inside one that exists.
 */
#include "mathlib/files/JxDirectories.h"

#include "mathlib/containers/JxString.h"
#include "mathlib/files/QXPathSplitter.h"
#include "platform/system/SystemEnvironment.h"
#include "platform/system/SystemFiles.h"

#include <cstring>
#include <string>

char* JxCurrentDirectory(char* buffer)
{
    const std::string folder = SystemCurrentFolder();
    // A length equal to JxMaxPath is refused too, because the terminating zero needs a byte of the
    // buffer.
    if (folder.empty() || folder.size() >= JxMaxPath)
        return nullptr;
    std::memcpy(buffer, folder.c_str(), folder.size() + 1);
    return buffer;
}

void JxJoinDirectoryAndFile(JxString& destination, const char* directory, const char* fileName)
{
    // Built apart and swapped in last, so both arguments may point into the destination's own
    // text.
    JxString joined(directory);
    if (!joined.IsEmpty() && !JxIsPathSeparator(joined[joined.Length() - 1]))
        joined.AppendChar('\\');
    joined.AppendText(fileName);
    destination.Swap(joined);
}

bool JxMakeDirectory(const char* path, bool isPrivate)
{
    return path && SystemMakeFolder(path, isPrivate);
}

// Where the names of folders begin: behind "X:" and the separators that stand for the root.
static int RootLength(const JxString& path)
{
    // For "C:\a\b.txt" this gives 3, so the loop that makes folders never tries to create "C:"
    // itself.
    int length = path.Length() >= 2 && path[1] == ':' ? 2 : 0;
    while (length < path.Length() && JxIsPathSeparator(path[length]))
        ++length;
    return length;
}

bool JxCreatePathDirectories(const char* path)
{
    const JxString whole(path);
    for (int i = RootLength(whole); i < whole.Length(); ++i) {
        if (!JxIsPathSeparator(whole[i]))
            continue;
        // The text up to this separator, without it: "C:\a\b\c.txt" gives "C:\a" and then
        // "C:\a\b".
        const JxString folder(whole.CStr(), i);
        if (SystemFileMode(folder.CStr()) == 0 && !SystemMakeFolder(folder.CStr()))
            return false;
    }
    return true;
}

bool JxDeleteDirectoryTree(const char* path)
{
    return path && SystemDeleteTree(path);
}

void JxTempDirectory(JxString& out)
{
    out = SystemTempFolder().c_str();
}

void JxPrependToPath(const char* directory)
{
    const std::string first = SystemPath(directory);
    const std::string old = SystemGetVariable("PATH");
    // The separator is added to both sides so that only a whole entry matches: "/bin" is not taken
    // for the start of "/bin2", and a sole entry is still found.
    const bool isFirstAlready = (old + SystemPathListSeparator).starts_with(first + SystemPathListSeparator);
    if (first.empty() || isFirstAlready)
        return;

    // An empty entry, as a separator at the end would make one, stands for the working folder.
    const std::string whole = old.empty() ? first : first + SystemPathListSeparator + old;
    SystemSetVariable("PATH", whole.c_str());
}

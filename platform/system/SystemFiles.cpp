#include "platform/system/SystemFiles.h"

#include "platform/system/SystemEnvironment.h"

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <system_error>

#include <sys/stat.h>
#include <unistd.h>

std::string SystemPath(const char* name)
{
    std::string path = name ? name : "";
    std::replace(path.begin(), path.end(), '\\', '/');
    return path;
}

std::FILE* SystemOpenFile(const char* name, const char* mode)
{
    std::FILE* file = std::fopen(SystemPath(name).c_str(), mode);
    if (!file)
        return nullptr;

    struct stat status = {};
    if (fstat(fileno(file), &status) == 0 && !S_ISDIR(status.st_mode))
        return file;
    std::fclose(file);
    return nullptr;
}

std::uint32_t SystemFileMode(const char* name)
{
    struct stat status = {};
    return stat(SystemPath(name).c_str(), &status) == 0 ? status.st_mode : 0;
}

bool SystemNameIsTaken(const char* name)
{
    struct stat status = {};
    return lstat(SystemPath(name).c_str(), &status) == 0;
}

std::string SystemFollowLinks(const char* name)
{
    std::error_code error;
    const std::string found = std::filesystem::canonical(SystemPath(name), error).string();
    // A "\" in the name of a folder would be taken for a separator.
    return error || found.find('\\') != std::string::npos ? SystemPath(name) : found;
}

bool SystemCanReplaceFile(const char* name)
{
    struct stat status = {};
    if (lstat(SystemPath(name).c_str(), &status) != 0)
        return true;
    // Without any name left, another program is replacing it just now.
    return S_ISREG(status.st_mode) && status.st_nlink <= 1 && status.st_uid == geteuid() &&
           access(SystemPath(name).c_str(), W_OK) == 0;
}

std::string SystemMakePartFile(const char* name)
{
    const std::string firstPart = SystemPath(name) + ".part";
    std::string part = firstPart;
    // Another program may be saving the same file, or have been ended while it did.
    for (int i = 1;; ++i) {
        if (std::FILE* file = std::fopen(part.c_str(), "wx")) {
            std::fclose(file);
            return part;
        }
        if (errno != EEXIST)
            return {};
        part = firstPart + std::to_string(i);
    }
}

bool SystemReplaceFile(const char* file, const char* replaced)
{
    constexpr mode_t Rights = 07777;
    constexpr auto SameOwner = static_cast<uid_t>(-1);
    const std::string path = SystemPath(file);
    struct stat old = {};
    if (stat(SystemPath(replaced).c_str(), &old) == 0) {
        // The group comes first, since a new one takes some rights away. Not every user may give it.
        [[maybe_unused]] const int refused = chown(path.c_str(), SameOwner, old.st_gid);
        chmod(path.c_str(), old.st_mode & Rights);
    }
    return std::rename(path.c_str(), SystemPath(replaced).c_str()) == 0;
}

bool SystemMakeFolder(const char* name, bool isPrivate)
{
    constexpr mode_t everyAccess = 0777; // narrowed by the user's mask
    constexpr mode_t ownAccess = 0700;
    return mkdir(SystemPath(name).c_str(), isPrivate ? ownAccess : everyAccess) == 0;
}

bool SystemDeleteFile(const char* name)
{
    return unlink(SystemPath(name).c_str()) == 0;
}

bool SystemDeleteTree(const char* name)
{
    std::filesystem::path path = SystemPath(name);
    if (!path.has_filename())
        path = path.parent_path(); // "folder/" would name what a link leads to
    if (!path.has_filename() || path.filename() == "." || path.filename() == "..")
        return false; // the root, or a name that may stand for it

    std::error_code error;
    const std::uintmax_t removed = std::filesystem::remove_all(path, error);
    return !error && removed > 0;
}

std::string SystemCurrentFolder()
{
    std::error_code error;
    return std::filesystem::current_path(error).string();
}

std::string SystemTempFolder()
{
    std::string folder = SystemGetVariable("TMPDIR");
    if (folder.empty())
        folder = "/tmp";
    if (folder.back() != '/')
        folder += '/';
    return folder;
}

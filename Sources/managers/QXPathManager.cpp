/*
 * Finds the file that a stored name stands for and rewrites the name so that it can be opened. A
 * full search in ResolveFileName tries the packages, the name as it stands, the folders nearby and
 * last the search paths of the category; the first find wins. The Find methods change the name
 * only on success. A find in a package also moves currentPackage, so later searches begin there.
 * The temporary folder is made on first need and deleted by the destructor.
 */
#include "Sources/managers/QXPathManager.h"

#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/QXStrings.h"
#include "mathlib/files/JxDirectories.h"
#include "mathlib/files/JxFile.h"
#include "mathlib/files/JxFilePackage.h"
#include "mathlib/files/JxSubFile.h"
#include "mathlib/files/JxUrl.h"
#include "mathlib/files/QXPathSplitter.h"
#include "platform/system/SystemFiles.h"

#include <cstdlib>
#include <cstring>

namespace {
constexpr QXGuid PathManagerGuid = {0x15FD54B9, 0};
constexpr int FileUrlStart = 7; // behind "file://"

bool StartsWith(const char* text, const char* start)
{
    return std::strncmp(text, start, std::strlen(start)) == 0;
}

/// Windows paths are the same in any case, all others only to the letter.
bool SamePath(const JxString& a, const JxString& b)
{
    // Only a path with exactly one leading slash is compared to the letter; "C:\Maps",
    // "//server/maps" and also URLs ignore case.
    const bool isPosix = a.FindCharFrom('/') == 0 && a.FindTextFrom("//") != 0;
    return isPosix ? a == b : a.CompareIgnoringCase(b) == 0;
}
} // namespace

QXPathManager::QXPathManager(QXEngineContext* context)
    : QXBaseManager(context, PathManagerGuid, "Path Manager")
{
    // The order has to match the enum Category, as each name's position becomes its index.
    for (const char* category : {"Bitmap Paths", "Data Paths", "Sound Paths"})
        AddCategory(category);
    context->RegisterManager(this);
}

QXPathManager::~QXPathManager()
{
    if (!temporaryFolder.IsEmpty())
        JxDeleteDirectoryTree(temporaryFolder.CStr());
}

int QXPathManager::AddCategory(const char* name)
{
    if (GetCategoryIndex(name) >= 0)
        return -1;
    SearchPaths category;
    category.name = name;
    categories.PushBack(std::move(category));
    return categories.Count() - 1;
}

int QXPathManager::GetCategoryIndex(const char* name) const
{
    for (int i = 0; i < categories.Count(); ++i) {
        if (categories[i].name == name)
            return i;
    }
    return -1;
}

int QXPathManager::AddPath(int category, const char* path)
{
    if (category < 0 || category >= categories.Count() || GetPathIndex(category, path) >= 0)
        return -1;
    categories[category].paths.PushBack(path);
    return categories[category].paths.Count() - 1;
}

int QXPathManager::GetPathIndex(int category, const char* path) const
{
    if (category < 0 || category >= categories.Count())
        return -1;
    const JxArray<JxString>& paths = categories[category].paths;
    for (int i = 0; i < paths.Count(); ++i) {
        if (SamePath(paths[i], path))
            return i;
    }
    return -1;
}

void QXPathManager::GetTemporaryFolder(JxString& out)
{
    // A number that is taken belongs to another context or to someone else: only a folder made here is used.
    constexpr int MostTries = 1000;
    JxString parent;
    JxTempDirectory(parent);
    // std::rand gives the same numbers in each process that doesn't seed it, so taken names are to
    // be expected. If no folder can be made, out is empty and the next call tries again.
    for (int i = 0; temporaryFolder.IsEmpty() && i < MostTries; ++i) {
        JxString name;
        name.PrintFormatted("QTmp%d", std::rand());
        JxString folder;
        JxJoinDirectoryAndFile(folder, parent.CStr(), name.CStr());
        if (JxMakeDirectory(folder.CStr(), true))
            temporaryFolder = folder;
        else if (!SystemNameIsTaken(folder.CStr()))
            break; // no folder can be made there
    }
    out = temporaryFolder;
}

bool QXPathManager::IsTemporary(const char* name) const
{
    // Without the first test an empty folder name would count as the start of every name.
    return !temporaryFolder.IsEmpty() &&
           SystemPath(name).starts_with(SystemPath(temporaryFolder.CStr())); // whatever their separators
}

void QXPathManager::AddFilePackage(std::unique_ptr<JxFilePackage> package)
{
    packages.PushBack(std::move(package));
}

QXResult QXPathManager::ResolveFileName(JxString& name, int category, int startIndex)
{
    if (name.IsEmpty())
        return QXResults::InvalidFile;
    if (category < 0 || category >= categories.Count())
        return QXResults::NotFound;
    // With a start index the name is looked up in the category's paths alone; even an absolute
    // name that exists isn't taken as it stands.
    if (startIndex != FullSearch)
        return FindInCategory(name, category, startIndex);
    if (FindInPackages(name))
        return QXResults::Ok;
    // A missing absolute file isn't the end: "C:\art\wood.jpg" can still be found as wood.jpg by
    // the steps below.
    if ((IsDriveAbsolute(name.CStr()) || IsUncPath(name.CStr())) && FileExists(name.CStr()))
        return QXResults::Ok;
    if (IsUrl(name.CStr())) {
        EncodeUrl(name);
        return QXResults::Ok;
    }
    // File URLs, like the URLs above, are accepted without a look at whether the target exists.
    if (IsFileUrl(name.CStr()) || FindNearby(name))
        return QXResults::Ok;
    return FindInCategory(name, category, 0);
}

// The package that answered last comes first, then its neighbours on both sides.
bool QXPathManager::FindInPackages(JxString& name)
{
    for (int distance = 0; distance < packages.Count(); ++distance) {
        // With five packages and currentPackage 3 the order is 3, 2, 4, 1, 0; the range test drops
        // indexes beyond either end. If two packages hold the same file, the nearer one answers.
        for (const int index : {currentPackage - distance, currentPackage + distance}) {
            if (index < 0 || index >= packages.Count() || !packages[index]->FindEntry(name.CStr(), nullptr))
                continue;
            JxString packaged;
            packaged.PrintFormatted("%%%d%%%s", index, name.CStr());
            name = packaged;
            currentPackage = index;
            return true;
        }
    }
    return false;
}

bool QXPathManager::FindNearby(JxString& name)
{
    JxString file = name;
    QXStripPath(file);
    const auto accept = [&](const char* candidate) {
        if (*candidate == 0 || !FileExists(candidate))
            return false;
        name = candidate;
        return true;
    };
    const auto acceptIn = [&](const char* folder) {
        JxString candidate;
        JxJoinDirectoryAndFile(candidate, folder, file.CStr());
        return accept(candidate.CStr());
    };

    // No separator is added here, so the start path has to end in one. The name keeps its folders
    // here, while the working and temporary folders below are searched for the bare file name
    // only.
    JxString besideEngine = QXGetStartPath();
    besideEngine.AppendString(name);
    if (accept(besideEngine.CStr()))
        return true;
    const QXPathSplitter composition(GetContext()->GetLastLoadedFile());
    if (accept(PathMaker(composition.DrivePart(), composition.DirectoryPart(), name.CStr(), nullptr)) ||
        accept(PathMaker(composition.DrivePart(), composition.DirectoryPart(), file.CStr(), nullptr)))
        return true;
    char working[JxMaxPath];
    if (JxCurrentDirectory(working) != nullptr && acceptIn(working))
        return true;
    JxString temporary;
    // This makes the temporary folder if there is none yet, so even a search that finds nothing
    // can leave one until the destructor runs.
    GetTemporaryFolder(temporary);
    return acceptIn(temporary.CStr());
}

QXResult QXPathManager::FindInCategory(JxString& name, int category, int startIndex)
{
    JxString file = name;
    QXStripPath(file);
    const JxArray<JxString>& paths = categories[category].paths;
    for (int i = startIndex < 0 ? 0 : startIndex; i < paths.Count(); ++i) {
        const char* path = paths[i].CStr();
        JxString candidate;
        JxJoinDirectoryAndFile(candidate, path, file.CStr());
        // A URL path answers at once and unchecked, so the paths behind it aren't reached.
        if (IsUrl(path)) {
            EncodeUrl(candidate);
            name = candidate;
            return QXResults::Ok;
        }
        const bool isFileUrl = IsFileUrl(path);
        if (!isFileUrl && !IsDriveAbsolute(path) && !IsUncPath(path))
            continue;
        JxUnescapeUrl(candidate);
        const JxString found = isFileUrl ? candidate.ExtractRange(FileUrlStart) : candidate;
        if (FileExists(found.CStr())) {
            name = found;
            return QXResults::Ok;
        }
    }
    return QXResults::NotFound;
}

bool QXPathManager::IsPackagedName(const char* name) const
{
    return *name == '%';
}

bool QXPathManager::OpenPackagedFile(const char* name, JxSubFile* file) const
{
    const char* second = IsPackagedName(name) ? std::strchr(name + 1, '%') : nullptr;
    if (second == nullptr)
        return false;
    // atoi stops at the second percent sign. Without digits it gives 0, so "%%wood.jpg" asks
    // package 0.
    const int index = std::atoi(name + 1);
    return index >= 0 && index < packages.Count() && packages[index]->FindEntry(second + 1, file);
}

bool QXPathManager::IsDriveAbsolute(const char* name) const
{
    if (name[0] == '/' && name[1] != '/')
        return true;
    // The order of the tests keeps short names from being read past their end: "C" fails at
    // name[1], "C:" at name[2]. "C:wood.jpg" isn't absolute either.
    return name[0] != 0 && name[1] == ':' && JxIsPathSeparator(name[2]);
}

bool QXPathManager::IsUncPath(const char* name) const
{
    return StartsWith(name, "\\\\") || StartsWith(name, "//");
}

bool QXPathManager::IsUrl(const char* name) const
{
    return StartsWith(name, "http:") || StartsWith(name, "ftp:") || StartsWith(name, "javascript:");
}

bool QXPathManager::IsFileUrl(const char* name) const
{
    return StartsWith(name, "file:");
}

bool QXPathManager::FileExists(const char* name) const
{
    JxFile file;
    // Opening is the test, so a file that exists but can't be read counts as missing.
    return file.Open(name, JxFileMode::Read);
}

bool QXPathManager::FileUrlExists(const char* name) const
{
    // The length comes first, as a shorter name would be read past its end. The skipped characters
    // themselves aren't checked.
    return std::strlen(name) > FileUrlStart && FileExists(name + FileUrlStart);
}

void QXPathManager::EncodeUrl(JxString& name) const
{
    JxString url;
    if (JxPathToUrl(name.CStr(), url) == 0)
        name = url;
}

void QXPathManager::DecodeUrl(JxString& name) const
{
    JxUnescapeUrl(name);
}

int QXPathManager::CheckUrl(const char*) const
{
    return 1;
}

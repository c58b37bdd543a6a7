#pragma once

#include "Sources/managers/QXBaseManager.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"

class JxFilePackage;
class JxSubFile;

/// Turns the file names stored in objects into files that exist: unchanged, in packages, beside the engine,
/// the last composition or the current folder, and in the search paths of a category.
class QXPathManager final : public QXBaseManager
{
public:
    /// Categories that every context has.
    enum Category
    {
        BitmapPaths = 0,
        DataPaths = 1,
        SoundPaths = 2,
    };
    static constexpr int FullSearch = -1;

    explicit QXPathManager(QXEngineContext* context);
    ~QXPathManager() override;

    /// All four answer -1 for what exists already or is missing.
    int AddCategory(const char* name);
    int GetCategoryIndex(const char* name) const;
    int AddPath(int category, const char* path);
    int GetPathIndex(int category, const char* path) const;

    /// Made on the first call, for this context alone, and deleted with it.
    void GetTemporaryFolder(JxString& out);
    /// Whether the file goes with the temporary folder.
    bool IsTemporary(const char* name) const;

    /// Replaces the name by one that can be opened. -22 for an empty name, -11 when nothing is found. A start
    /// index searches only the category's paths from that one on.
    QXResult ResolveFileName(JxString& name, int category, int startIndex = FullSearch);

    /// Packaged names are "%2%wood.jpg": the package's index and a file in it.
    bool IsPackagedName(const char* name) const;
    bool OpenPackagedFile(const char* name, JxSubFile* file) const;
    void AddFilePackage(std::unique_ptr<JxFilePackage> package);

    bool IsDriveAbsolute(const char* name) const;
    bool IsUncPath(const char* name) const;
    bool IsUrl(const char* name) const;
    bool IsFileUrl(const char* name) const;
    bool FileExists(const char* name) const;
    bool FileUrlExists(const char* name) const;
    void EncodeUrl(JxString& name) const;
    void DecodeUrl(JxString& name) const;
    int CheckUrl(const char* url) const;

private:
    struct SearchPaths
    {
        JxString name;
        JxArray<JxString> paths;
    };

    bool FindInPackages(JxString& name);
    bool FindNearby(JxString& name);
    QXResult FindInCategory(JxString& name, int category, int startIndex);

    JxArray<SearchPaths> categories;
    JxArray<std::unique_ptr<JxFilePackage>> packages;
    int currentPackage = 0;
    JxString temporaryFolder; ///< empty until it is made
};

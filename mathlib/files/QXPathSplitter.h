#pragma once

/// Bytes that a path may take, its terminator included.
constexpr int JxMaxPath = 4096;

/// Both separators are known everywhere: files travel between systems.
inline bool JxIsPathSeparator(char c)
{
    return c == '/' || c == '\\';
}

/// Drive, folder, name and extension of a path. A path that is too long has four empty parts and is reported.
class QXPathSplitter
{
public:
    explicit QXPathSplitter(const char* path);

    /// A letter and ":", or empty.
    const char* DrivePart() const { return drive; }

    /// Up to and with the last separator.
    const char* DirectoryPart() const { return directory; }

    /// The file's name without its extension.
    const char* NamePart() const { return name; }

    /// With its dot.
    const char* ExtensionPart() const { return extension; }

private:
    char drive[3] = {};
    char directory[JxMaxPath] = {};
    char name[JxMaxPath] = {};
    char extension[JxMaxPath] = {};
};

/// Puts the parts of a path together and adds the separators that are missing between them. Parts that are
/// too long together give an empty path and are reported. Any part may be null.
class PathMaker
{
public:
    PathMaker(const char* drive, const char* directory, const char* name, const char* extension);

    operator const char*() const { return path; }

private:
    static constexpr int addedSeparators = 3;
    char path[JxMaxPath + addedSeparators] = {};
};

#pragma once

#include "mathlib/containers/JxHashMap.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/files/JxCachedFile.h"

#include <cstdint>

class JxSubFile;

/// Many files stored in one, found by file name without folder and without regard to case.
class JxFilePackage
{
public:
    /// Opens the file that holds the others. The prefix is put in front of every name that is looked up.
    bool Open(const char* fileName, const char* prefix);
    void AddEntry(const char* name, std::int64_t start, std::int64_t size);

    /// Whether the package holds the file. A sub-file given is opened on it.
    bool FindEntry(const char* name, JxSubFile* subFile);

    /// Forgets all entries, the prefix and the file.
    void Close();

private:
    struct Entry
    {
        std::int64_t start = 0;
        std::int64_t size = 0;
    };

    JxString prefix;
    JxHashMap<JxString, Entry> index;
    JxCachedFile package;
};

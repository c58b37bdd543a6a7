/*
 * Keeps an index from file names to ranges within one big file and opens sub-files on those
 * ranges. Names pass through the same key function when added and when looked up, which is what
 * makes them match. Open comes first, since it clears the index that AddEntry then fills.
 */
#include "mathlib/files/JxFilePackage.h"

#include "mathlib/files/JxSubFile.h"
#include "mathlib/files/QXPathSplitter.h"

// Files are known by name and extension, whatever folder they are looked for in.
static JxString KeyOf(JxString name)
{
    name.MakeLowercase();
    const QXPathSplitter parts(name.CStr());
    JxString key(parts.NamePart());
    key.AppendText(parts.ExtensionPart());
    return key;
}

bool JxFilePackage::Open(const char* fileName, const char* newPrefix)
{
    Close();
    prefix = newPrefix;
    return package.Open(fileName, JxFileMode::Read);
}

void JxFilePackage::AddEntry(const char* name, std::int64_t start, std::int64_t size)
{
    index.Insert(KeyOf(name), {start, size});
}

bool JxFilePackage::FindEntry(const char* name, JxSubFile* subFile)
{
    JxString whole(prefix);
    whole.AppendText(name);
    // The prefix joins before the folder is cut off, so "data\" and "A.TXT" give the key "a.txt".
    const JxString key = KeyOf(whole);
    const Entry* entry = key.IsEmpty() ? nullptr : index.FindValue(key);
    // The sub-file is handed this package's own file, not a second one.
    if (entry && subFile)
        subFile->Open(&package, entry->start, entry->size);
    return entry != nullptr;
}

void JxFilePackage::Close()
{
    index.Clear();
    package.Close();
    prefix = "";
}

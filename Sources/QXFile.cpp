/*
 * Looks up the object entries of a scene file by index, by object id or by saved id. A lookup that
 * finds nothing answers -1 or null.
 */
#include "Sources/QXFile.h"

#include <algorithm>

QXSceneFile::QXSceneFile(QXEngineContext* context) : context(context)
{}

QXSceneFile::~QXSceneFile() = default;

int QXSceneFile::GetEntryCount() const
{
    return static_cast<int>(entries.size());
}

int QXSceneFile::FindFileIndex(QXObjectId id) const
{
    const int* const index = indexById.FindValue(id);
    return index == nullptr ? -1 : *index;
}

const QXSceneFileObject* QXSceneFile::GetEntry(int fileIndex) const
{
    // The range check turns the -1 of FindFileIndex into null.
    return fileIndex >= 0 && fileIndex < GetEntryCount() ? &entries[fileIndex] : nullptr;
}

const QXSceneFileObject* QXSceneFile::FindSavedEntry(QXObjectId savedId) const
{
    // A linear search: among entries with equal ids the first one wins.
    const auto entry = std::ranges::find(entries, savedId, &QXSceneFileObject::id);
    return entry == entries.end() ? nullptr : &*entry;
}

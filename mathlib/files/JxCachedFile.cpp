/*
 * Serves reads by copying out of one buffered page and loads another page only when the position
 * leaves it. The position that callers see is a plain number kept here, so the underlying file is
 * moved only when a page is loaded or data is written. Writes go straight to the file and discard
 * the page. The base class methods are called by their qualified names, as the overrides would
 * lead back into the cache.
 */
#include "mathlib/files/JxCachedFile.h"

#include "mathlib/logs/JxLogger.h"

#include <algorithm>
#include <cstring>

// The number tells the three reports apart in a log; it is no line of this file.
static void WarnNotCached(const char* operation, int number)
{
    JxLogger::Instance()
        .SetContext(JxLogSource, JxLogLevel::Warning, number, "Sources\\JxCachedFile")
        .Report("%s : Not Cached", operation);
}

JxCachedFile::JxCachedFile(int newPageSize)
    : pageSize(newPageSize > 0 ? newPageSize : DefaultPageSize),
      page(static_cast<std::byte*>(JxAlignedAlloc(static_cast<std::size_t>(pageSize), 16)))
{}

bool JxCachedFile::Open(const char* name, std::uint32_t mode)
{
    // The buffer still holds bytes of the file opened before, so it must not count as cached for
    // the new one.
    pageOffset = noPage;
    position = 0;
    const bool isOpen = JxFile::Open(name, mode);
    fileSize = isOpen ? JxFile::Size() : 0;
    return isOpen;
}

bool JxCachedFile::Seek(std::int64_t offset, JxSeekOrigin origin)
{
    switch (origin) {
    case JxSeekOrigin::Start:
        // Nothing is checked or moved here; a position outside the file shows only when Read
        // returns 0.
        position = offset;
        break;
    case JxSeekOrigin::End:
        position = fileSize + offset;
        break;
    case JxSeekOrigin::Current:
        position += offset;
        break;
    }
    return true;
}

bool JxCachedFile::LoadPage()
{
    const std::int64_t offset = position - position % pageSize;
    // JxFile::Read gives 0 for a short read, so the last page has to ask for exactly what is left.
    const int length = static_cast<int>(std::min<std::int64_t>(pageSize, fileSize - offset));
    const bool isRead = JxFile::Seek(offset) && JxFile::Read(page.get(), length) == length;
    pageOffset = isRead ? offset : noPage;
    return isRead;
}

int JxCachedFile::Read(void* buffer, int count)
{
    if (position < 0 || position >= fileSize)
        return 0;
    const int wanted = static_cast<int>(std::min<std::int64_t>(count, fileSize - position));

    std::byte* const out = static_cast<std::byte*>(buffer);
    int copied = 0;
    while (copied < wanted) {
        const bool isCached =
            pageOffset != noPage && position >= pageOffset && position < pageOffset + pageSize;
        if (!isCached && !LoadPage())
            break;
        // With pages of 32768 bytes, position 70000 lies in the page at 65536, so the lead is 4464
        // and at most 28304 bytes come from this page.
        const std::int64_t lead = position - pageOffset;
        const int step = static_cast<int>(std::min<std::int64_t>(wanted - copied, pageSize - lead));
        std::memcpy(out + copied, page.get() + lead, static_cast<std::size_t>(step));
        copied += step;
        position += step;
    }
    return copied;
}

int JxCachedFile::Write(const void* buffer, int count)
{
    if (!JxFile::Seek(position))
        return 0;
    const int written = JxFile::Write(buffer, count);
    position += written;
    // The page may hold the bytes just overwritten, and the file may have grown, so both are taken
    // anew.
    pageOffset = noPage;
    fileSize = JxFile::Size();
    return written;
}

bool JxCachedFile::GetString(char* buffer, int size)
{
    WarnNotCached("GetString", 201);
    return JxFile::GetString(buffer, size);
}

int JxCachedFile::Flush()
{
    WarnNotCached("Flush", 208);
    return JxFile::Flush();
}

int JxCachedFile::ReadItems(void* buffer, int itemSize, int count)
{
    WarnNotCached("ReadItems", 215);
    return JxFile::ReadItems(buffer, itemSize, count);
}

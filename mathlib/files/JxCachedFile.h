#pragma once

#include "mathlib/files/JxFile.h"
#include "mathlib/memory/JxAlignedAlloc.h"

#include <cstddef>

/// A file that is read a page at a time, for many small reads. GetString, Flush and ReadItems work on the
/// file itself and leave the position that callers see where it is.
class JxCachedFile final : public JxFile
{
public:
    static constexpr int DefaultPageSize = 32768;

    /// A page size below 1 gives the default.
    explicit JxCachedFile(int pageSize = DefaultPageSize);

    bool Open(const char* name, std::uint32_t mode) override;

    std::int64_t Position() const override { return position; }
    bool Seek(std::int64_t offset, JxSeekOrigin origin = JxSeekOrigin::Start) override;

    /// Fewer bytes than asked only at the end of the file.
    int Read(void* buffer, int count) override;
    int Write(const void* buffer, int count) override;

    bool GetString(char* buffer, int size) override;
    int Flush() override;
    int ReadItems(void* buffer, int itemSize, int count) override;

private:
    static constexpr std::int64_t noPage = -1;

    /// Makes the page that holds the position the cached one.
    bool LoadPage();

    int pageSize;
    JxAlignedPtr<std::byte> page;
    std::int64_t pageOffset = noPage;
    std::int64_t position = 0;
    std::int64_t fileSize = 0;
};

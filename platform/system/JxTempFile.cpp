#include "platform/system/JxTempWindowFile.h"

#include "platform/system/SystemFiles.h"

#include <cerrno>
#include <cstdlib>
#include <string>

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

// A file with holes would end the program at the first write to a full disk, so all blocks are taken now.
static bool ReserveBlocks(int file, std::int64_t bytes)
{
    int error = 0;
    do
        error = posix_fallocate(file, 0, bytes);
    while (error == EINTR);
    return error == 0;
}

JxTempWindowFile::JxTempWindowFile(const char* prefix, std::int64_t bytes)
{
    if (bytes <= 0)
        return;

    std::string name = SystemTempFolder() + prefix + "XXXXXX";
    file = mkostemp(name.data(), O_CLOEXEC);
    if (file < 0)
        return;
    unlink(name.c_str()); // the open file lives on without its name

    if (ReserveBlocks(file, bytes)) {
        size = bytes;
        return;
    }
    close(file);
    file = -1;
}

JxTempWindowFile::~JxTempWindowFile()
{
    Unmap();
    if (file >= 0)
        close(file);
}

std::byte* JxTempWindowFile::Map(std::int64_t offset, std::int64_t length)
{
    Unmap();
    if (!IsValid() || offset < 0 || length <= 0 || offset > size || length > size - offset)
        return nullptr;

    // A view begins at a page.
    const std::int64_t lead = offset % sysconf(_SC_PAGESIZE);
    const std::size_t bytes = static_cast<std::size_t>(lead + length);
    void* address = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, file, offset - lead);
    if (address == MAP_FAILED)
        return nullptr;

    view = address;
    viewSize = bytes;
    return static_cast<std::byte*>(view) + lead;
}

void JxTempWindowFile::Unmap()
{
    if (view)
        munmap(view, viewSize);
    view = nullptr;
}

#include "platform/system/JxTempFile.h"

#include "platform/system/SystemFiles.h"

#include <cerrno>
#include <cstdlib>
#include <string>

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

/// Keeps a size gone wrong from using up the memory.
constexpr std::int64_t MostInMemory = std::int64_t{1} << 31;

/// Takes all blocks of a file now, so that a full disk shows before anything is written. Where there is no
/// room the file is closed, and the answer is -1.
static int ReserveBlocks(int file, std::int64_t bytes)
{
    if (file < 0)
        return -1;
    int error = 0;
    do
        error = posix_fallocate(file, 0, bytes);
    while (error == EINTR);
    if (error == 0)
        return file;
    close(file);
    return -1;
}

/// Repeats an operation of the system until all bytes are through: each call may take fewer.
template <class Operation, class Byte>
static bool TransferAll(Operation operation, int file, Byte* bytes, std::int64_t count, std::int64_t offset)
{
    while (count > 0) {
        const ssize_t done = operation(file, bytes, static_cast<std::size_t>(count), offset);
        if (done < 0 && errno == EINTR)
            continue;
        if (done <= 0)
            return false;
        bytes += done;
        offset += done;
        count -= done;
    }
    return true;
}

JxTempFile::JxTempFile(const char* prefix, std::int64_t bytes)
{
    if (bytes <= 0)
        return;

    std::string name = SystemTempFolder() + prefix + "XXXXXX";
    file = mkostemp(name.data(), O_CLOEXEC);
    if (file >= 0)
        unlink(name.c_str()); // the open file lives on without its name
    file = ReserveBlocks(file, bytes);
    if (file < 0 && bytes <= MostInMemory)
        file = ReserveBlocks(memfd_create(prefix, MFD_CLOEXEC), bytes);
    size = bytes;
}

JxTempFile::~JxTempFile()
{
    if (file >= 0)
        close(file);
}

bool JxTempFile::Holds(std::int64_t offset, std::int64_t count) const
{
    return IsValid() && offset >= 0 && count >= 0 && offset <= size && count <= size - offset;
}

bool JxTempFile::Write(std::int64_t offset, const void* bytes, std::int64_t count)
{
    return Holds(offset, count) && TransferAll(pwrite, file, static_cast<const char*>(bytes), count, offset);
}

bool JxTempFile::Read(std::int64_t offset, void* bytes, std::int64_t count) const
{
    return Holds(offset, count) && TransferAll(pread, file, static_cast<char*>(bytes), count, offset);
}

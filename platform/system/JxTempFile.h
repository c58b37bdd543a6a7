#pragma once

#include <cstddef>
#include <cstdint>

/// A temporary file of fixed size that is read and written through one movable window of memory. It never
/// shows up under a name that others could open, and it is gone when the object is.
class JxTempWindowFile
{
public:
    /// The prefix begins the file's name in the folder for temporary files. All its bytes are 0 at first, and
    /// the disk has room for all of them, or the file is not valid.
    JxTempWindowFile(const char* prefix, std::int64_t bytes);
    ~JxTempWindowFile();
    JxTempWindowFile(const JxTempWindowFile&) = delete;
    JxTempWindowFile& operator=(const JxTempWindowFile&) = delete;

    bool IsValid() const { return file >= 0; }
    std::int64_t Size() const { return size; }

    /// Moves the window: the address of the byte at the offset, with length bytes behind it to read and
    /// write. The window before it is gone, also when this one can't be had and the answer is null.
    std::byte* Map(std::int64_t offset, std::int64_t length);
    void Unmap();

private:
    int file = -1;
    std::int64_t size = 0;
    void* view = nullptr;
    std::size_t viewSize = 0;
};

#pragma once

#include <cstdint>

/// A temporary file of fixed size. It never shows up under a name that others could open, and it is gone when
/// the object is.
class JxTempFile
{
public:
    /// The prefix begins the file's name in the folder for temporary files; one that finds no room there is
    /// kept in memory. All its bytes are 0 at first, and there is room for all of them, or the file is not
    /// valid.
    JxTempFile(const char* prefix, std::int64_t bytes);
    ~JxTempFile();
    JxTempFile(const JxTempFile&) = delete;
    JxTempFile& operator=(const JxTempFile&) = delete;

    bool IsValid() const { return file >= 0; }

    // False unless all of the bytes lie in the file and were written or read.
    bool Write(std::int64_t offset, const void* bytes, std::int64_t count);
    bool Read(std::int64_t offset, void* bytes, std::int64_t count) const;

private:
    bool Holds(std::int64_t offset, std::int64_t count) const;

    int file = -1;
    std::int64_t size = 0;
};

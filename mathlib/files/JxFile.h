#pragma once

#include "mathlib/files/JxStream.h"

#include <cstddef>
#include <cstdio>

/// Modes of JxFile::Open. Text files come from any system: lines end with a line feed alone when read.
struct JxFileMode
{
    enum : std::uint32_t
    {
        Read = 1,
        Write = 2,  ///< begins an empty file
        Update = 3, ///< reads and writes a file that exists
        Append = 4,
        AppendAndRead = 5,
        ReadText = 9,
        WriteText = 10,
        UpdateText = 11,
        AppendText = 12,
        AppendAndReadText = 13,
    };
};

/// A file of the disk. Closed until Open succeeds; until then only Open, Close and IsValid may be called.
class JxFile : public JxStream
{
public:
    JxFile() = default;
    ~JxFile() override;
    JxFile(const JxFile&) = delete;
    JxFile& operator=(const JxFile&) = delete;

    /// For files that must exist, characters that other systems forbid count as blanks where the name itself
    /// can't be opened. A mode that JxFileMode doesn't name reads.
    virtual bool Open(const char* name, std::uint32_t mode);

    /// False when what was written didn't all arrive on the disk.
    virtual bool Close();

    std::int64_t Position() const override;
    std::int64_t Size() const override;

    /// Open, and nothing failed so far.
    bool IsValid() const override;

    bool Seek(std::int64_t offset, JxSeekOrigin origin = JxSeekOrigin::Start) override;

    /// All or nothing: 0 when fewer bytes than asked could be moved.
    int Read(void* buffer, int count) override;
    int Write(const void* buffer, int count) override;

    /// Reads a line of at most size - 1 characters, its line feed included. False at the end.
    virtual bool GetString(char* buffer, int size);

    /// Print and scan as the C library does, with a point in numbers whatever the locale says.
    [[gnu::format(printf, 2, 3)]] virtual int WriteFormatted(const char* format, ...);
    [[gnu::format(scanf, 2, 3)]] virtual int ReadFormatted(const char* format, ...);

    /// 0 on success.
    virtual int Flush();

    virtual bool AtEnd() const;

    /// How many whole items were read.
    virtual int ReadItems(void* buffer, int itemSize, int count);

private:
    std::FILE* file = nullptr;
    bool isText = false;
};

/// Mode bits of an existing file or folder; 0 for an empty name and where there is nothing.
std::uint32_t JxFileStatMode(const char* name);

#pragma once

#include "readers/BuiltInBitmapReader.h"

class FileBytes;

struct QXJpgSettings
{
    static constexpr int Size = 152;
    enum Option : int
    {
        Quality = 0,   ///< a number from 0 to 1
        Smoothing = 1, ///< a number from 0 to 1
        Flags = 2,
    };
    enum Flag : std::int32_t
    {
        Optimize = 1, ///< smaller files that take longer to save
        Grayscale = 2,
        BaseLine = 4, ///< files that every program can read, at lowest quality too
    };
};

/// Reads and writes JPEG files. A load sets or clears the Grayscale flag as it finds the file.
class JpgReader : public BuiltInBitmapReader
{
public:
    JpgReader();

    /// 0, or for a failure -1 from a file and 1 from memory.
    int LoadFromFile(const char* fileName, QXBitmapSettings** loaded) override;
    int LoadFromMemory(const void* bytes, int size, QXBitmapSettings** loaded) override;

    /// 1, or 0 for a failure.
    int SaveToFile(const char* fileName, const QXBitmapSettings* settings) override;

protected:
    bool Encode(const QXBitmapSettings& settings, OutputBlock& file) const override;

private:
    bool Decode(const FileBytes& file);
};

/// Null for any number but 0.
QXDataReader* QXGetJpgReader(int index);
const QXPluginEntry* QXDescribeJpgReader();

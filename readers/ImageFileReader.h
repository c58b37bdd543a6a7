#pragma once

#include "readers/BuiltInBitmapReader.h"

class FileBytes;

/// What loads answer, and saves to a file that can't be written. Successful saves answer the file's size.
struct ImageFileResults
{
    enum : int
    {
        Ok = 0,
        NoArgument = 1,
        UnreadableFile = 2,
        NotSupported = 3, ///< not this format, or a kind of it that the reader doesn't know
        TooShort = 4,     ///< the data ends before the picture does
        UnwritableFile = 5,
    };
};

/// The common side of the formats that are read and written without a library.
class ImageFileReader : public BuiltInBitmapReader
{
public:
    int LoadFromFile(const char* fileName, QXBitmapSettings** loaded) override;
    int LoadFromMemory(const void* bytes, int size, QXBitmapSettings** loaded) override;
    int SaveToFile(const char* fileName, const QXBitmapSettings* settings) override;

protected:
    using BuiltInBitmapReader::BuiltInBitmapReader;

    /// Leaves the picture in the reader's record. May release the bytes as soon as it is done with them.
    virtual int Decode(FileBytes& file) = 0;
};

/// Turns indexes of one byte into the pixels of 32 bits that they stand for.
void ExpandIndexes(const std::uint8_t* indexes, std::int64_t count, const std::uint32_t (&colors)[256],
                   std::uint8_t* pixels);

#pragma once

#include "readers/BuiltInBitmapReader.h"

class FileBytes;
class OutputBlock;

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
    int SaveToMemory(std::uint8_t** block, const QXBitmapSettings* settings) override;

protected:
    using BuiltInBitmapReader::BuiltInBitmapReader;

    /// Leaves the picture in the reader's record. May release the bytes as soon as it is done with them.
    virtual int Decode(FileBytes& file) = 0;

    /// Writes the picture as a whole file; false when it can't be saved that way.
    virtual bool Encode(const QXBitmapSettings& settings, OutputBlock& file) const = 0;
};

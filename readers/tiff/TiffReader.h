#pragma once

#include "readers/BuiltInBitmapReader.h"

struct tiff; // an open file of the library's

struct QXTiffSettings
{
    static constexpr int Size = 144;
    enum Option : int
    {
        Compression = 0, ///< as TIFF files number it: 1 for none, 32773 for run-length encoding
    };
};

/// Reads TIFF files and writes them with 8 bits for each of red, green, blue and alpha.
///
/// Loaded pictures start with their top line only when the file is stored that way; all others come with the
/// bottom line first.
class TiffReader : public BuiltInBitmapReader
{
public:
    TiffReader();

    /// 0, or for a failure -1 from a file and 1 from memory.
    int LoadFromFile(const char* fileName, QXBitmapSettings** loaded) override;
    int LoadFromMemory(const void* bytes, int size, QXBitmapSettings** loaded) override;

    /// 0, or 1 for a failure.
    int SaveToFile(const char* fileName, const QXBitmapSettings* settings) override;

protected:
    bool Encode(const QXBitmapSettings& settings, OutputBlock& file) const override;

private:
    bool Decode(tiff* file);
};

/// Null for any number but 0.
QXDataReader* QXGetTiffReader(int index);
const QXPluginEntry* QXDescribeTiffReader();

#pragma once

#include "readers/BuiltInBitmapReader.h"

class FileBytes;

/// Numbers of the surface formats that a file can be written in. Compressed ones are the four characters of
/// their name.
struct DDSFormats
{
    enum : std::int32_t
    {
        R8G8B8 = 20,
        A8R8G8B8 = 21,
        X8R8G8B8 = 22,
        R5G6B5 = 23,
        X1R5G5B5 = 24,
        A1R5G5B5 = 25,
        A4R4G4B4 = 26,
        R3G3B2 = 27,
        V8U8 = 60,
        L6V5U5 = 61,
        X8L8V8U8 = 62,
        V16U16 = 64,
        Dxt1 = 0x31545844,
        Dxt2 = 0x32545844,
        Dxt3 = 0x33545844,
        Dxt4 = 0x34545844,
        Dxt5 = 0x35545844,
    };
};

struct QXDdsSettings
{
    static constexpr int Size = 144;
    enum Option : int
    {
        Format = 0, ///< of DDSFormats
    };
};

/// Reads and writes DirectDraw surfaces, block-compressed ones too.
///
/// Pictures are loaded in the pixel format that the reader's settings describe, or in the next one that
/// surfaces can have: 32-bit ARGB unless SetDefaultSettings asked for another one. Compressed pictures have
/// no bytes per line; their blocks follow each other.
class DDSReader : public BuiltInBitmapReader
{
public:
    DDSReader();

    bool SavesAlpha(const QXBitmapSettings* settings) const override;

    /// Loads answer 1 for a missing argument and 2 for every other failure, saves the file's size or 0.
    int LoadFromFile(const char* fileName, QXBitmapSettings** loaded) override;
    int LoadFromMemory(const void* bytes, int size, QXBitmapSettings** loaded) override;
    int SaveToFile(const char* fileName, const QXBitmapSettings* settings) override;

protected:
    bool Encode(const QXBitmapSettings& settings, OutputBlock& file) const override;

private:
    bool Decode(FileBytes&& file);
};

/// Null for any number but 0.
QXDataReader* QXGetDdsReader(int index);
const QXPluginEntry* QXDescribeDdsReader();

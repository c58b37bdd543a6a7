#pragma once

#include "readers/BuiltInBitmapReader.h"

class FileBytes;

struct QXPngSettings
{
    static constexpr int Size = 160;
    enum Option : int
    {
        CompressionLevel = 0, ///< 0 to 9
        Filters = 1,          ///< sum of 1 (sub), 2 (up), 4 (average) and 8 (Paeth)
        BitDepth = 2,         ///< 1, 2, 4 or 8 for grey and palettes, 24 for colours
        Flags = 3,
        Interlace = 4, ///< 1 for Adam7
    };
    enum Flag : std::int32_t
    {
        Grayscale = 1,
        AlphaChannel = 2,
    };
};

/// Reads all PNG files as 32-bit ARGB, and writes them in colour or grey or with a palette. A load notes in
/// the reader's settings how the file is stored.
class PngReader : public BuiltInBitmapReader
{
public:
    PngReader();

    /// Leaves out the last option, the interlace mode.
    int CountOptions() const override;
    bool SavesAlpha(const QXBitmapSettings* settings) const override;

    /// 0, or -1 for a failure.
    int LoadFromFile(const char* fileName, QXBitmapSettings** loaded) override;
    int LoadFromMemory(const void* bytes, int size, QXBitmapSettings** loaded) override;

    /// 1, or 0 for a failure.
    int SaveToFile(const char* fileName, const QXBitmapSettings* settings) override;

protected:
    /// Without options of this reader, the picture's own depth counts.
    QXBitmapSettings SettingsForSave(const QXBitmapSettings& given) const override;
    bool Encode(const QXBitmapSettings& settings, OutputBlock& file) const override;

private:
    bool Decode(const FileBytes& file);
    void NoteFileLayout(int colorType, int interlaceType);
};

/// Null for any number but 0.
QXDataReader* QXGetPngReader(int index);
const QXPluginEntry* QXDescribePngReader();

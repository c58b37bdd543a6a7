#pragma once

#include "readers/ImageFileReader.h"

struct QXPcxSettings
{
    static constexpr int Size = 148;
    enum Option : int
    {
        BitDepth = 0,
        RunLength = 1,
    };
};

/// Reads PCX files. Palette pictures keep their indexes; their palette belongs to the reader and is gone with
/// it, also when the pixels are taken.
class PcxReader : public ImageFileReader
{
public:
    PcxReader();

    int GetCapabilities() const override;
    bool SavesAlpha(const QXBitmapSettings* settings) const override;

protected:
    int Decode(FileBytes& file) override;
    /// Always false: no files are written.
    bool Encode(const QXBitmapSettings& settings, OutputBlock& file) const override;

private:
    /// Whether the file has a palette of 256 colours at its end. If not, that of the header counts.
    bool ReadPalette(const FileBytes& file, int version, int bitsPerPixel);

    static constexpr int PaletteSize = 256 * 3;
    std::uint8_t palette[PaletteSize] = {}; ///< red, green and blue of each colour
};

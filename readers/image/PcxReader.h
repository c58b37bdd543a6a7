#pragma once

#include "readers/image/ImageFileReader.h"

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

    /// Both write nothing and answer 0.
    int SaveToFile(const char* fileName, const QXBitmapSettings* settings) override;
    int SaveToMemory(std::uint8_t** block, const QXBitmapSettings* settings) override;

protected:
    int Decode(FileBytes& file) override;
    bool Encode(const QXBitmapSettings& settings, OutputBlock& file) const override;

private:
    static constexpr int PaletteSize = 256 * 3;
    std::uint8_t palette[PaletteSize] = {}; ///< red, green and blue of each colour
};

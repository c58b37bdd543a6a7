#pragma once

#include "readers/ImageFileReader.h"

struct QXTgaSettings
{
    static constexpr int Size = 148;
    enum Option : int
    {
        BitDepth = 0,  ///< 16, 24, 32 or 64 for greyscale
        RunLength = 1, ///< 1 for run-length encoding
    };
};

/// Reads colour-mapped, true-colour and greyscale TGA files and writes the last two.
class TgaReader : public ImageFileReader
{
public:
    TgaReader();

    bool SavesAlpha(const QXBitmapSettings* settings) const override;

    /// Settings with options of this reader are saved in the picture's own depth, not in the one they name.
    int SaveToFile(const char* fileName, const QXBitmapSettings* settings) override;

protected:
    int Decode(FileBytes& file) override;
    bool Encode(const QXBitmapSettings& settings, OutputBlock& file) const override;
};

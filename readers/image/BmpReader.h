#pragma once

#include "readers/ImageFileReader.h"

struct QXBmpSettings
{
    static constexpr int Size = 144;
    enum Option : int
    {
        BitDepth = 0, ///< 8, 9 (8 bits, run-length encoded), 16, 24 or 32
    };
};

/// Reads bitmap files with 1 to 32 bits per pixel and writes them with 8 to 32.
class BmpReader : public ImageFileReader
{
public:
    BmpReader();

    /// Only with 32 bits per pixel.
    bool SavesAlpha(const QXBitmapSettings* settings) const override;

protected:
    int Decode(FileBytes& file) override;
    bool Encode(const QXBitmapSettings& settings, OutputBlock& file) const override;
};

#pragma once

#include "mathlib/memory/JxAlignedAlloc.h"

#include <cstdint>

class FileBytes;

/// A picture with the bytes red, green and blue for each pixel, in packed lines from the top.
struct DecodedJpeg
{
    int width = 0;
    int height = 0;
    bool isGrey = false; ///< the file has one colour component
    JxAlignedPtr<std::uint8_t> pixels;
};

/// False for what isn't a JPEG picture in colour or grey, and for one of another size than the picture has
/// beforehand, if it has one. Damaged pictures are read as far as they go.
bool DecodeJpeg(const FileBytes& file, DecodedJpeg& picture);

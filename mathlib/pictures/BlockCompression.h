#pragma once

#include "mathlib/pictures/JxImageDesc.h"

// Block compression: 4 x 4 pixels become 8 bytes (DXT1) or 16 (DXT2 to DXT5). Pictures that end inside a
// block fill it with copies of their last pixels.

bool IsBlockCompressed(JxPixelFormat format);

/// Bytes of a picture's blocks.
std::int64_t CompressedSize(JxPixelFormat format, std::int64_t width, std::int64_t height);

/// Compresses a 32-bit ARGB picture. DXT1 keeps of the alpha whether it is below 128.
void CompressPicture(const JxImageDesc& argb, JxPixelFormat format, std::uint8_t* blocks);

/// Unpacks blocks into a 32-bit ARGB picture.
void DecompressPicture(const std::uint8_t* blocks, JxPixelFormat format, const JxImageDesc& argb);

#pragma once

#include "mathlib/pictures/JxImageDesc.h"

class JxLock;

/// Held by each operation below while it runs: they share their working memory.
JxLock& JxLibraryLock();

/// Converts a picture into the layout and the memory of another description, resizing 32-bit pictures
/// where the sizes differ. A destination with a 256-colour palette gets its palette filled as well.
/// False, with the destination untouched, when there is no way from one layout to the other.
/// Channels keep their highest bits. Where the source has no alpha, 24-bit, 32-bit and palette pictures
/// come out opaque and smaller pixels get alpha 0.
bool JxConvertImage(const JxImageDesc& source, const JxImageDesc& destination);

/// The same with the lines in reverse order.
bool JxConvertImageFlipped(const JxImageDesc& source, const JxImageDesc& destination);

/// Resamples a 32-bit picture into a 32-bit picture of another size; false when either isn't one.
bool JxResizeImage(const JxImageDesc& source, const JxImageDesc& destination);

/// Gives every pixel the same alpha. Masks narrower than 8 bits take the lowest bits of the value.
void JxFillImageAlpha(const JxImageDesc& image, std::uint32_t alpha);

/// Sets the alpha of every pixel from an array of width * height bytes.
void JxCopyAlphaIntoImage(const JxImageDesc& image, const std::uint8_t* alpha);

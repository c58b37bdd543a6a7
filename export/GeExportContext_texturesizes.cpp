// Gives the textures of a finished scene sizes that every graphics card takes.

#include "export/GeExportContext.h"

#include "Sources/objects/QXObjectCast.h"
#include "geometry/material/QXTexture.h"

#include <algorithm>
#include <bit>

namespace {
/// See GeExportContext::ResizeTexturesToPowerOfTwo for the modes; other modes keep the size.
int RoundToPowerOfTwo(int size, int mode)
{
    // Smallest power of two not below the size, but at least 2 so that half of it is still 1 or
    // more. A size of 100 gives 128 and 64. The size must be positive.
    const int higher = std::max(2, static_cast<int>(std::bit_ceil(static_cast<unsigned>(size))));
    const int lower = higher / 2;
    // A power of two stays in every mode. Without this, mode 1 would halve 64 to 32.
    if (std::has_single_bit(static_cast<unsigned>(size)))
        return size;
    switch (mode) {
    case 0:
        // A tie goes up: 96 is 32 away from both 64 and 128 and becomes 128, while 95 becomes 64.
        return size - lower < higher - size ? lower : higher;
    case 1:
        return lower;
    case 2:
        return higher;
    default:
        return size;
    }
}
} // namespace

int GeExportContext::ResizeTexturesToPowerOfTwo(int mode, bool square)
{
    int count = 0;
    for (QXObject* object : saveList) {
        auto* texture = QXCastObject<QXTexture>(object, QXClassIds::Texture);
        if (!texture || texture->ImageWidth() <= 0 || texture->ImageHeight() <= 0)
            continue;
        int width = texture->ImageWidth();
        int height = texture->ImageHeight();
        if (square)
            width = height = std::max(width, height);
        width = RoundToPowerOfTwo(width, mode);
        height = RoundToPowerOfTwo(height, mode);
        // Textures that already fit aren't touched, and a failed resize isn't counted.
        if ((width != texture->ImageWidth() || height != texture->ImageHeight()) &&
            texture->Resize(width, height))
            ++count;
    }
    return count;
}

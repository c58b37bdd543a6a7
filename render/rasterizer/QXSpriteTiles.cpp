/*
 * Cuts one side of a sprite into spans, each with a texture size. One slightly larger texture is
 * preferred if it wastes little; otherwise the largest fitting powers of two are laid end to end,
 * and a last span takes the rest.
 */
#include "render/rasterizer/QXSpriteTiles.h"

#include <algorithm>
#include <bit>

namespace {

constexpr int MaxWholeTiles = 15;
/// Pixels that one larger texture may waste before smaller ones are taken instead.
constexpr int MaxWaste = 32;

int Log2(int value)
{
    return std::bit_width(static_cast<unsigned>(std::max(value, 1))) - 1;
}

int NextPowerOfTwo(int value)
{
    return static_cast<int>(std::bit_ceil(static_cast<unsigned>(value)));
}

} // namespace

JxArray<QXSpriteTileSpan> QXSplitSpriteSide(int size, int minimum, int maximum)
{
    JxArray<QXSpriteTileSpan> spans;
    if (size <= 0)
        return spans;
    if (size < minimum) {
        spans.PushBack({0, size, minimum});
        return spans;
    }

    const int largest = Log2(maximum);
    const int textureSize = NextPowerOfTwo(size);
    if (Log2(textureSize) <= largest && textureSize - size <= MaxWaste) {
        spans.PushBack({0, size, textureSize});
        return spans;
    }

    int start = 0;
    // Size 300 with minimum 16 and maximum 256 gives spans of 256 and 32; the remaining 12 are
    // below the minimum, so they end the loop and get a texture of 16.
    do {
        const int tile = 1 << std::min(Log2(size - start), largest);
        spans.PushBack({start, tile, tile});
        start += tile;
    } while (start < size && size - start >= minimum && spans.Count() < MaxWholeTiles);

    if (const int rest = size - start; rest > 0)
        spans.PushBack({start, rest, rest <= minimum ? minimum : NextPowerOfTwo(rest)});
    return spans;
}

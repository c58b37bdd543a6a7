#pragma once

#include "mathlib/containers/JxArray.h"

/// A part of one side of a sprite, in pixels.
struct QXSpriteTileSpan
{
    int start;
    int size;
    int textureSize; ///< of the texture that shows it, at least `size`
};

/// Cuts one side of a sprite into spans for textures whose sizes are powers of two. A `minimum` of 0 sets no
/// lower limit, a `maximum` of 0 allows textures of one pixel. Empty for a size of 0 or less.
JxArray<QXSpriteTileSpan> QXSplitSpriteSide(int size, int minimum, int maximum);

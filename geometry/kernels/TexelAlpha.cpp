/*
 * Decides whether a point of a textured surface is solid: the material's address mode brings u and
 * v into the range from 0 to 1, they are scaled to one texel, and its alpha must reach the
 * texture's pick threshold.
 */
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "render/rasterizer/QXRenderStates.h"

#include <algorithm>
#include <cmath>

/// Brings a texture coordinate into the range from 0 to 1. False when it can't be.
static bool ResolveAddress(float& coordinate, std::uint32_t addressMode)
{
    // NaN would survive the clamp, and its later cast to int is undefined.
    if (!std::isfinite(coordinate))
        return false;
    const float whole = std::trunc(coordinate);
    switch (addressMode) {
    case QXAddressMode::Wrap:
    case QXAddressMode::Mirror:
        coordinate -= whole;
        if (coordinate < 0.0f)
            coordinate += 1.0f;
        // Odd tiles run backward: 1.25 has the whole part 1 and the rest 0.25, which becomes 0.75.
        if (addressMode == QXAddressMode::Mirror && std::fmod(whole, 2.0f) != 0.0f)
            coordinate = 1.0f - coordinate;
        return true;
    case QXAddressMode::Clamp:
    case QXAddressMode::Border:
        coordinate = std::clamp(coordinate, 0.0f, 1.0f);
        return true;
    default:
        return coordinate >= 0.0f && coordinate <= 1.0f;
    }
}

bool QXTestMaterialTexelAlpha(const QXMaterial& material, float u, float v)
{
    const QXTexture* const texture = material.GetTexture();
    if (texture == nullptr || texture->PickThreshold() == 0)
        return true;
    const std::uint32_t addressMode = material.GetTextureAddressMode();
    if (!ResolveAddress(u, addressMode) || !ResolveAddress(v, addressMode))
        return false;
    // Size less one keeps 1.0 on the last texel: with a width of 256, 0.5 gives 127 and 1.0 gives
    // 255.
    const int column = static_cast<int>(static_cast<float>(texture->ImageWidth() - 1) * u);
    const int row = static_cast<int>(static_cast<float>(texture->ImageHeight() - 1) * v);
    return texture->ShownAlphaAt(column, row, texture->CurrentSlot()) >= texture->PickThreshold();
}

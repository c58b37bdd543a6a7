/*
 * Holds plain values whose defaults leave an image as it is: no offset, tiling of 1, no rotation,
 * and a crop that covers it fully but is off.
 */
#pragma once

/// How an image lies on the texture coordinates.
struct TextureTransform
{
    bool wrapU = false;
    bool wrapV = false;
    bool mirrorU = false;
    bool mirrorV = false;
    float uOffset = 0;
    float vOffset = 0;
    float uTiling = 1;
    float vTiling = 1;
    float angle = 0; ///< radians

    bool cropOn = false;
    float cropU = 0;
    float cropV = 0;
    float cropWidth = 1;
    float cropHeight = 1;
};

// Equality compares the floats exactly, without a tolerance.
struct TextureCoordinates
{
    float u = 0;
    float v = 0;

    friend bool operator==(const TextureCoordinates&, const TextureCoordinates&) = default;
};

#pragma once

#include <cstdint>

/// How fog is handled when something is blended over a surface that has its fog already.
enum class QXFogBlending
{
    WithoutFog = 0,
    UsualColor = 1,
    Black = 2, ///< far away, nothing is added
    White = 3, ///< far away, nothing is darkened
};

/// Takes two QXBlendFactors.
QXFogBlending QXClassifyBlendForFog(std::uint32_t sourceBlend, std::uint32_t destBlend);

#pragma once

#include "render/rasterizer/ScopedStates.h"

#include <cstdint>
#include <optional>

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

/// Gives the fog the colour that goes with a blending, until the scope ends.
class ScopedBlendFog
{
public:
    ScopedBlendFog(QXRasterizerContext& target, std::uint32_t sourceBlend, std::uint32_t destBlend);
    /// For the blending that the states ask for, if any. Shaders may have states of their own.
    explicit ScopedBlendFog(QXRasterizerContext& target);

private:
    void Adapt(QXRasterizerContext& target, std::uint32_t sourceBlend, std::uint32_t destBlend);

    std::optional<ScopedRenderState> changed;
};

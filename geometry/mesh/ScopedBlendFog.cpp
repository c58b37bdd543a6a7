#include "geometry/mesh/ScopedBlendFog.h"

#include "render/rasterizer/QXRenderStates.h"

QXFogBlending QXClassifyBlendForFog(std::uint32_t sourceBlend, std::uint32_t destBlend)
{
    using Factor = QXBlendFactor;
    struct Rule
    {
        std::uint32_t source;
        std::uint32_t dest;
        QXFogBlending answer;
    };
    static constexpr Rule Rules[] = {
        {Factor::Zero, Factor::SourceColor, QXFogBlending::White},
        {Factor::Zero, Factor::InverseSourceColor, QXFogBlending::Black},
        {Factor::One, Factor::Zero, QXFogBlending::UsualColor},
        {Factor::One, Factor::One, QXFogBlending::Black},
        {Factor::One, Factor::InverseSourceColor, QXFogBlending::Black},
        {Factor::SourceAlpha, Factor::InverseSourceAlpha, QXFogBlending::UsualColor},
        {Factor::InverseSourceAlpha, Factor::SourceAlpha, QXFogBlending::UsualColor},
        {Factor::DestAlpha, Factor::InverseDestAlpha, QXFogBlending::UsualColor},
        {Factor::InverseDestAlpha, Factor::DestAlpha, QXFogBlending::UsualColor},
        {Factor::InverseDestColor, Factor::One, QXFogBlending::Black},
    };
    // These two stand for both factors, whatever the other one is.
    const bool isBoth =
        sourceBlend == Factor::BothSourceAlpha || sourceBlend == Factor::BothInverseSourceAlpha;
    if (isBoth && destBlend >= Factor::Zero && destBlend <= Factor::BothInverseSourceAlpha)
        return QXFogBlending::UsualColor;
    for (const Rule& rule : Rules)
        if (rule.source == sourceBlend && rule.dest == destBlend)
            return rule.answer;
    return QXFogBlending::WithoutFog;
}

ScopedBlendFog::ScopedBlendFog(QXRasterizerContext& target, std::uint32_t sourceBlend,
                               std::uint32_t destBlend)
    : fog(target, QXRenderStateId::Fog), color(target, QXRenderStateId::FogColor)
{
    switch (QXClassifyBlendForFog(sourceBlend, destBlend)) {
    case QXFogBlending::WithoutFog:
        fog.Set(0);
        break;
    case QXFogBlending::UsualColor:
        break;
    case QXFogBlending::Black:
        color.Set(0);
        break;
    case QXFogBlending::White:
        color.Set(0xFFFFFFFF);
        break;
    }
}

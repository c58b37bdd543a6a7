/*
 * Chooses the fog for a surface drawn over one that is fogged already, so that with distance the
 * drawn one fades out instead of fogging the lower one twice. QXClassifyBlendForFog turns a pair
 * of blend factors into one of four answers, and Adapt turns that answer into at most one changed
 * render state, held in `changed`. The constructor without factors first reads them from the
 * target and brings them into a form that the rules know.
 */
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
    // Black and white are the colours that leave the lower surface as it is: Zero with SourceColor
    // gives lower * source, unchanged for white, and One with One gives lower + source, unchanged
    // for black. Where two alpha weights add up to one, the usual fog colour fits.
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
    // A destination factor out of this range goes on to the table, matches no row and ends without
    // fog.
    if (isBoth && destBlend >= Factor::Zero && destBlend <= Factor::BothInverseSourceAlpha)
        return QXFogBlending::UsualColor;
    for (const Rule& rule : Rules)
        if (rule.source == sourceBlend && rule.dest == destBlend)
            return rule.answer;
    return QXFogBlending::WithoutFog;
}

ScopedBlendFog::ScopedBlendFog(QXRasterizerContext& target, std::uint32_t sourceBlend,
                               std::uint32_t destBlend)
{
    Adapt(target, sourceBlend, destBlend);
}

ScopedBlendFog::ScopedBlendFog(QXRasterizerContext& target)
{
    using Factor = QXBlendFactor;
    std::uint32_t isBlended = 0;
    std::uint32_t source = 0;
    std::uint32_t dest = 0;
    target.ReadRenderState(QXRenderStateId::AlphaBlend, isBlended);
    target.ReadRenderState(QXRenderStateId::SourceBlend, source);
    target.ReadRenderState(QXRenderStateId::DestBlend, dest);
    // What takes the place of the surface below needs fog as a solid one does.
    const bool isSolid =
        dest == Factor::Zero && source != Factor::DestColor && source != Factor::InverseDestColor;
    // However it is weighted, what is added to all of the surface below fades to nothing. The two factors
    // that stand for both don't add.
    if (dest == Factor::One && source < Factor::BothSourceAlpha)
        source = Factor::One;
    // SourceAlpha with One arrives here as One with One and gets black fog; left as it was, it
    // would match no row and lose its fog.
    if (isBlended != 0 && !isSolid)
        Adapt(target, source, dest);
}

void ScopedBlendFog::Adapt(QXRasterizerContext& target, std::uint32_t sourceBlend, std::uint32_t destBlend)
{
    switch (QXClassifyBlendForFog(sourceBlend, destBlend)) {
    case QXFogBlending::WithoutFog:
        changed.emplace(target, QXRenderStateId::Fog).Set(0);
        break;
    case QXFogBlending::UsualColor:
        break;
    case QXFogBlending::Black:
        changed.emplace(target, QXRenderStateId::FogColor).Set(0);
        break;
    case QXFogBlending::White:
        changed.emplace(target, QXRenderStateId::FogColor).Set(0xFFFFFFFF);
        break;
    }
}

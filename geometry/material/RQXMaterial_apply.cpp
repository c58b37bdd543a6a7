/*
 * Writes a material's fixed settings for one texture stage into the rasterizer, unless a shader
 * draws the material. ApplyToContext sets colours and render states and hands the texture work to
 * ApplyTextures, which first lets an effect claim the textures, the coordinates or neither, and
 * then fills in what is left. The answer of ApplyTextures says whether the texture has brought its
 * own alpha test, so the textures have to be applied before the alpha test is settled.
 */
#include "geometry/material/RQXMaterial.h"

#include "Sources/objects/QXRenderContext.h"
#include "geometry/material/QXShaderData.h"
#include "geometry/material/QXTexture.h"
#include "render/QXMaterialEffect.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"

// The answer is true on every path. Without a rasterizer, or when a shader technique (0 or higher)
// takes over, nothing is written.
bool RQXMaterial::ApplyToContext(QXRenderContext* renderContext, bool lighting, int stageNumber)
{
    QXRasterizerContext* const target =
        renderContext != nullptr ? renderContext->RasterizerContext() : nullptr;
    const bool isDrawnByShader = shaderData != nullptr && shaderData->technique >= 0;
    if (target == nullptr || isDrawnByShader)
        return true;

    if (lighting) {
        target->ApplyMaterial(&colors);
        target->WriteRenderState(QXRenderStateId::Specular, Shines());
    } else if (stageNumber == 0) {
        // The vertices may bring their highlights along.
        target->WriteRenderState(QXRenderStateId::Specular, 1);
    }
    target->WriteRenderState(QXRenderStateId::CullMode,
                             IsTwoSided() ? QXCullMode::None : QXCullMode::CounterClockwise);
    const bool hasOwnAlphaTest = ApplyTextures(*renderContext, *target, stageNumber);
    // One-sided materials leave this state as they find it.
    if (IsTwoSided())
        target->WriteRenderState(QXRenderStateId::TwoSidedLighting,
                                 HasTwoSidedLighting() ||
                                     QXGetRenderSettings(GetContext()).forceTwoSidedLighting != 0);
    target->WriteRenderState(QXRenderStateId::ShadeMode, stage.shadeMode);
    target->WriteRenderState(QXRenderStateId::FillMode, stage.fillMode);
    target->WriteRenderState(QXRenderStateId::DepthWrite, IsDepthWriteOn());
    target->WriteRenderState(QXRenderStateId::DepthFunction, depthFunction);

    if (!hasOwnAlphaTest)
        ApplyAlphaTest(*target);
    target->WriteRenderState(QXRenderStateId::AlphaBlend, IsAlphaBlendOn());
    // The switch is written for each stage, but the factors only with stage 0 and only while
    // blending is on.
    if (IsAlphaBlendOn() && stageNumber == 0) {
        target->WriteRenderState(QXRenderStateId::SourceBlend, stage.sourceBlend);
        target->WriteRenderState(QXRenderStateId::DestBlend, stage.destBlend);
    }
    return true;
}

/// Sets up the stage; true when a texture has set up the alpha test.
bool RQXMaterial::ApplyTextures(QXRenderContext& renderContext, QXRasterizerContext& target, int stageNumber)
{
    using State = QXTextureStageState;
    // Without a usable texture, stage 0 goes back to plain modulation with coordinate set 0, and
    // binding 0 takes the place of a texture bound earlier.
    if (textures[0] == nullptr || !renderContext.IsTexturingOn()) {
        if (stageNumber == 0) {
            target.WriteTextureStageState(0, State::TransformFlags, 0);
            target.WriteTextureStageState(0, State::TextureBlend, QXTextureBlendMode::Modulate);
            target.WriteTextureStageState(0, State::CoordinateIndex, 0);
        }
        target.BindTexture(0, stageNumber);
        return false;
    }

    const std::uint32_t done = ApplyEffect(renderContext, stageNumber);
    // The effect has filled the stages itself. The answer is false, so ApplyToContext still writes
    // the alpha test from the material's own settings.
    if ((done & QXMaterialEffectResult::Textures) != 0)
        return false;
    const QXTextureBinding binding =
        textures[0]->ApplyToStage(&renderContext, stage.addressMode == QXAddressMode::Clamp, stageNumber);
    if (stageNumber == 0)
        target.WriteTextureStageState(0, State::TextureBlend, stage.blendMode);
    // An effect may have made the coordinates and left the texture to us; plain coordinates would
    // overwrite its work.
    if ((done & QXMaterialEffectResult::Coordinates) == 0)
        UsePlainCoordinates(target, stageNumber, stageNumber);
    target.WriteTextureStageState(stageNumber, State::BorderColor, stage.borderColor);
    ApplyFiltersAndAddressing(target, stageNumber);
    target.WriteRenderState(QXRenderStateId::TexturePerspective, IsPerspectiveCorrectOn());
    return binding == QXTextureBinding::BoundWithAlphaTest;
}

/// The stage takes a set of texture coordinates as it is.
void RQXMaterial::UsePlainCoordinates(QXRasterizerContext& target, int stageNumber, int set)
{
    // All three are reset together, because a stage may still hold the flags, matrix or coordinate
    // source of an earlier texture generation.
    target.WriteTextureStageState(stageNumber, QXTextureStageState::TransformFlags, 0);
    target.SetTransform(QXTransformKind::Texture + stageNumber, JxMat4());
    target.WriteTextureStageState(stageNumber, QXTextureStageState::CoordinateIndex, set);
}

void RQXMaterial::ApplyFiltersAndAddressing(QXRasterizerContext& target, int stageNumber) const
{
    using State = QXTextureStageState;
    target.WriteTextureStageState(stageNumber, State::MagFilter, stage.magFilter);
    target.WriteTextureStageState(stageNumber, State::MinFilter, stage.minFilter);
    // The third direction, W, isn't written here; the environment bump effect adds it for its own
    // stages.
    for (const std::uint32_t address : {State::AddressMode, State::AddressU, State::AddressV})
        target.WriteTextureStageState(stageNumber, address, stage.addressMode);
}

void RQXMaterial::ApplyAlphaTest(QXRasterizerContext& target) const
{
    target.WriteRenderState(QXRenderStateId::AlphaTest, IsAlphaTestOn());
    // With the test off, function and reference keep their former values in the rasterizer.
    if (IsAlphaTestOn()) {
        target.WriteRenderState(QXRenderStateId::AlphaFunction, alphaFunction);
        target.WriteRenderState(QXRenderStateId::AlphaReference, alphaReference);
    }
}

/*
 * Chooses a material's effect and carries it out on the texture stages. SetEffect stores the
 * number and keeps a parameter object, found through its id, whose type follows the effect.
 * ApplyEffect later reads the settings from that object and either runs a built-in method or calls
 * the callback registered for the effect. The answer is a set of flags that tells the caller
 * whether textures or coordinates are done. The methods that set up textures rely on textures[0]
 * being set, which ApplyTextures checks before it calls ApplyEffect.
 */
#include "geometry/material/RQXMaterial.h"

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXRenderContext.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXStructParameterView.h"
#include "entities/RQX3dEntity.h"
#include "geometry/material/QXTexture.h"
#include "render/QXMaterialEffect.h"
#include "render/QXRenderManager.h"
#include "render/rasterizer/QXRasterizerDriver.h"

#include <bit>
#include <cstring>

using State = QXTextureStageState;

namespace {

constexpr float BaseBumpScale = 2.0f;
constexpr std::uint32_t AddSigned = 8;

// Tests only the upper end of the range; the mask in SetEffect keeps the number from being
// negative. Null means that there is no manager or no such effect.
const QXMaterialEffectInfo* FindEffect(const QXEngineContext* context, int effect)
{
    const QXRenderManager* const manager = QXGetRenderManager(context);
    return manager != nullptr && effect < manager->EffectCount() ? manager->EffectInfo(effect) : nullptr;
}

/// A number, as its bits; 0 when there is none.
template <class Value>
Value ReadValue(QXParameter* parameter)
{
    // The value starts as zero and stays so when the parameter is missing, has no address or holds
    // fewer bytes than the type needs. Bytes beyond that size are ignored.
    Value value{};
    if (parameter != nullptr)
        if (const void* const address = parameter->ReadValueAddress();
            address != nullptr && parameter->GetDataSize() >= static_cast<int>(sizeof(value)))
            std::memcpy(&value, address, sizeof(value));
    return value;
}

// An object that isn't a 3D entity counts as none. ApplyTexGen takes a null referential to mean
// the viewpoint, so a wrong setting falls back to that.
RQX3dEntity* ReadEntity(QXParameter* parameter)
{
    QXObject* const object = parameter != nullptr ? parameter->ReadObjectValue() : nullptr;
    return QXObjectDerivesFrom(object, QXClassIds::Entity3d) ? static_cast<RQX3dEntity*>(object) : nullptr;
}

} // namespace

void RQXMaterial::SetEffect(int number)
{
    // Numbers out of range are cut down to the low bits by the mask and not refused.
    Set(effect, number & (QXMaterialEffect::Limit - 1));
    if (effect == QXMaterialEffect::None) {
        // Its id stays taken: states that were captured before still name it.
        if (QXParameter* const parameter = GetEffectParameter())
            GetContext()->DestroyObject(parameter, QXDeletionFlags::Silent);
        effectParameter = 0;
        return;
    }
    const QXMaterialEffectInfo* const info = FindEffect(GetContext(), effect);
    // An effect without settings of its own ends here, and a parameter left by an earlier effect
    // stays as it is.
    if (info == nullptr || info->parameterType == QXGuid())
        return;
    QXParameter* parameter = GetEffectParameter();
    if (parameter == nullptr) {
        parameter = static_cast<QXParameter*>(GetContext()->CreateObject(
            QXClassIds::Parameter, nullptr, IsDynamic() ? +QXCreationOptions::Dynamic : 0));
        // Only the id is kept, so the object is looked up again at each use.
        effectParameter = parameter != nullptr ? parameter->GetId() : 0;
        if (parameter == nullptr)
            return;
    }
    parameter->SetName(info->parameterDescription.CStr());
    // The default is written only when the type changes. Setting an effect whose type the
    // parameter already has therefore keeps the values entered so far, and LoadEffect depends on
    // this for parameters that come from a file.
    if (parameter->GetTypeGuid() != info->parameterType) {
        parameter->ChangeTypeByGuid(info->parameterType);
        if (!info->parameterDefault.IsEmpty())
            parameter->ParseValueText(info->parameterDefault.CStr());
    }
}

// Null is a normal answer, for an id of 0 as well as for an id that no longer leads to a
// parameter, so callers have to test for it or pass it to something that does.
QXParameter* RQXMaterial::GetEffectParameter() const
{
    QXObject* const object = effectParameter != 0 ? GetContext()->GetObject(effectParameter) : nullptr;
    return QXCastObject<QXParameter>(object, QXClassIds::Parameter);
}

/// Answers QXMaterialEffectResult, as all that apply a single effect.
std::uint32_t RQXMaterial::ApplyEffect(QXRenderContext& renderContext, int stageNumber)
{
    switch (effect) {
    case QXMaterialEffect::None:
        return QXMaterialEffectResult::Nothing;
    case QXMaterialEffect::TexGen:
        // The parameter is the mode itself here, without a struct around it; a missing one reads
        // as mode 0.
        return ApplyTexGen(renderContext, ReadValue<int>(GetEffectParameter()), nullptr, stageNumber);
    case QXMaterialEffect::TexGenWithReferential: {
        const QXStructParameterView settings(GetEffectParameter());
        return ApplyTexGen(renderContext, ReadValue<int>(settings.GetMember(0)),
                           ReadEntity(settings.GetMember(1)), stageNumber);
    }
    case QXMaterialEffect::EnvironmentBumpMap:
        return ApplyEnvironmentBump(renderContext);
    case QXMaterialEffect::FloorDotProduct3Lighting:
        return ApplyFloorDot3Lighting(renderContext, stageNumber);
    case QXMaterialEffect::Combine2Textures:
    case QXMaterialEffect::Combine3Textures:
        return ApplyCombineTextures(renderContext, stageNumber);
    default:
        break;
    }
    // Numbers without a case above belong to registered effects. Their callback answers with the
    // same flags, which ApplyTextures reads; without a callback the material is drawn as if it had
    // no effect.
    const QXMaterialEffectInfo* const info = FindEffect(GetContext(), effect);
    if (info == nullptr || info->callback == nullptr)
        return QXMaterialEffectResult::Nothing;
    return info->callback(&renderContext, this, stageNumber, info->callbackArgument);
}

/// The material's own texture with all its settings, as the first of several.
void RQXMaterial::ApplyBaseTexture(QXRenderContext& renderContext, int stageNumber)
{
    QXRasterizerContext& target = *renderContext.RasterizerContext();
    textures[0]->ApplyToStage(&renderContext, stage.addressMode == QXAddressMode::Clamp, stageNumber);
    // As in ApplyTextures, the blend mode belongs to stage 0; later stages get their operations
    // from the effect.
    if (stageNumber == 0)
        target.WriteTextureStageState(0, State::TextureBlend, stage.blendMode);
    UsePlainCoordinates(target, stageNumber, stageNumber);
    target.WriteTextureStageState(stageNumber, State::BorderColor, stage.borderColor);
    ApplyFiltersAndAddressing(target, stageNumber);
}

std::uint32_t RQXMaterial::ApplyEnvironmentBump(QXRenderContext& renderContext)
{
    QXRasterizerContext& target = *renderContext.RasterizerContext();
    // Nothing has been written yet, so ApplyTextures can go on with the plain texture.
    if (target.GetDriver()->GetDescription().kind == QXRasterizerDriverKind::OpenGL)
        return QXMaterialEffectResult::Nothing;

    float scale = BaseBumpScale;
    std::uint32_t operation = AddSigned;
    int mode = QXTexGenMode::Reflect;
    RQX3dEntity* referential = nullptr;
    const QXStructParameterView settings(GetEffectParameter());
    // The settings count only as a full set of four; with fewer, the defaults above stand.
    if (settings.GetMemberCount() >= 4) {
        // The setting is added to the base: 0 leaves the scale at 2, and 0.5 gives 2.5.
        scale += ReadValue<float>(settings.GetMember(0));
        operation = ReadValue<std::uint32_t>(settings.GetMember(1));
        mode = ReadValue<int>(settings.GetMember(2));
        referential = ReadEntity(settings.GetMember(3));
    }

    ApplyBaseTexture(renderContext, 0);
    // Unlike ApplyFiltersAndAddressing, this covers W too, which a map with three coordinates
    // needs.
    const auto setAddressing = [&](int stageNumber) {
        for (const std::uint32_t address :
             {State::AddressMode, State::AddressU, State::AddressV, State::AddressW})
            target.WriteTextureStageState(stageNumber, address, stage.addressMode);
    };
    // The environment comes right after the last stage in use: stage 1 without a bump map, stage 2
    // with one. A bump stage shifts the coordinates of the stage that follows it, so the two have
    // to be neighbours.
    int environmentStage = 1;
    if (textures[1] != nullptr) {
        textures[1]->ApplyToStage(&renderContext, stage.addressMode == QXAddressMode::Clamp, 1);
        // The bump map shares coordinate set 0 with the base texture, so both lie on the surface
        // alike.
        UsePlainCoordinates(target, 1, 0);
        // Stage states are whole words, so floats are passed by their bits: 1.0f goes in as
        // 0x3F800000, not as 1.
        const auto bits = [](float value) { return std::bit_cast<std::uint32_t>(value); };
        const std::pair<std::uint32_t, std::uint32_t> states[] = {
            {State::MagFilter, QXFilterMode::Linear},
            {State::MinFilter, QXFilterMode::Linear},
            {State::ColorOperation, QXTextureCombineOp::BumpEnvironment},
            {State::ColorArgument1, QXTextureArgument::Texture},
            {State::ColorArgument2, QXTextureArgument::Current},
            {State::BumpMatrix00, bits(scale)},
            {State::BumpMatrix01, bits(0.0f)},
            {State::BumpMatrix10, bits(0.0f)},
            {State::BumpMatrix11, bits(scale)},
            {State::BumpLuminanceScale, bits(1.0f)},
            {State::BumpLuminanceOffset, bits(1.0f)},
        };
        for (const auto& [state, value] : states)
            target.WriteTextureStageState(1, state, value);
        setAddressing(1);
        environmentStage = 2;
    }
    // Without an environment map the chain ends at this stage, so that operations left there by
    // another material don't take part.
    if (textures[2] == nullptr) {
        target.WriteTextureStageState(environmentStage, State::ColorOperation, QXTextureCombineOp::Disable);
        return QXMaterialEffectResult::Textures;
    }
    textures[2]->ApplyToStage(&renderContext, false, environmentStage);
    target.WriteTextureStageState(environmentStage, State::BorderColor, stage.borderColor);
    ApplyFiltersAndAddressing(target, environmentStage);
    setAddressing(environmentStage);
    ApplyTexGen(renderContext, mode, referential, environmentStage);
    target.WriteTextureStageState(environmentStage, State::ColorOperation, operation);
    target.WriteTextureStageState(environmentStage, State::ColorArgument1, QXTextureArgument::Texture);
    target.WriteTextureStageState(environmentStage, State::ColorArgument2, QXTextureArgument::Current);
    return QXMaterialEffectResult::Textures;
}

std::uint32_t RQXMaterial::ApplyCombineTextures(QXRenderContext& renderContext, int stageNumber)
{
    QXRasterizerContext& target = *renderContext.RasterizerContext();
    const QXRasterizerDriver& driver = *target.GetDriver();
    if (driver.GetDescription().kind == QXRasterizerDriverKind::OpenGL &&
        !driver.HasCapability(QXRasterizerCapabilityFlags::CombineTextures))
        return QXMaterialEffectResult::Nothing;

    // Both effects that combine textures come through here. How many textures take part depends on
    // textures[1], textures[2] and the size of the settings struct, not on the effect number.
    ApplyBaseTexture(renderContext, stageNumber);
    const QXStructParameterView settings(GetEffectParameter());
    for (int i = 1; i <= 2; ++i) {
        const int used = stageNumber + i;
        const int member = 3 * (i - 1); // the operation, the mode and the referential of each texture
        // For the second texture member is 3, so with fewer than 5 members its stage is switched
        // off, even if textures[2] is set.
        if (textures[i] == nullptr || settings.GetMemberCount() < member + 2) {
            target.WriteTextureStageState(used, State::ColorOperation, QXTextureCombineOp::Disable);
            continue;
        }
        textures[i]->ApplyToStage(&renderContext, stage.addressMode == QXAddressMode::Clamp, used);
        ApplyTexGen(renderContext, ReadValue<int>(settings.GetMember(member + 1)),
                    ReadEntity(settings.GetMember(member + 2)), used);
        ApplyFiltersAndAddressing(target, used);
        const auto operation = ReadValue<std::uint32_t>(settings.GetMember(member));
        // Colour and alpha get the same operation and arguments: the stage's texture combined with
        // the result of the stage before.
        for (const std::uint32_t state : {State::ColorOperation, State::AlphaOperation})
            target.WriteTextureStageState(used, state, operation);
        for (const std::uint32_t state : {State::ColorArgument1, State::AlphaArgument1})
            target.WriteTextureStageState(used, state, QXTextureArgument::Texture);
        for (const std::uint32_t state : {State::ColorArgument2, State::AlphaArgument2})
            target.WriteTextureStageState(used, state, QXTextureArgument::Current);
    }
    return QXMaterialEffectResult::Textures;
}

/*
 * Reads what a standard material's active Lightmap effect shows. ReadLightmapShader goes from the
 * material to its shader interfaces, the active effect and that effect's parameter block, and
 * answers with nothing as soon as one of them is missing or of another class. Only then does it
 * fill the struct from the block.
 */
#include "maxplugin/LightmapShaderParams.h"

#include "platform/host/HostClassIds.h"
#include "platform/host/HostInterface.h"
#include "platform/host/HostMaterials.h"

namespace {
// These ids are positions in the effect's parameter block, so their values must match it.
enum Parameter
{
    LightmapFile = 0,
    DiffuseFile = 1,
    LightmapOn = 5,
    DiffuseOn = 6,
    LightmapChannel = 7,
};

std::string FileAt(const ParameterBlock& block, int id)
{
    BitmapInfo file;
    // A parameter that can't be read gives the same empty name as one without a file.
    return block.Get(id, file) ? file.name : std::string();
}

bool IsOn(const ParameterBlock& block, int id)
{
    int value = 0;
    return block.Get(id, value) && value != 0;
}
} // namespace

std::optional<LightmapShaderParams> ReadLightmapShader(Material& material)
{
    if (material.Class() != StandardMaterialClass ||
        InterfaceOf<ViewportShaders>(GetCOREInterface()) == nullptr)
        return {};
    const auto* shaders = InterfaceOf<ViewportShaderManager>(&material);
    const auto* enabled = InterfaceOf<ViewportShaderSwitch>(&material);
    if (shaders == nullptr || enabled == nullptr || !enabled->IsStandardMaterialEnabled())
        return {};
    ViewportEffect* effect = shaders->ActiveEffect();
    if (effect == nullptr || effect->Class() != LightmapEffectClass)
        return {};
    const auto* parameters = InterfaceOf<EffectParameters>(effect);
    const ParameterBlock* block = parameters != nullptr ? parameters->Block(0) : nullptr;
    if (block == nullptr)
        return {};

    LightmapShaderParams shader;
    shader.lightmapFile = FileAt(*block, LightmapFile);
    shader.diffuseFile = FileAt(*block, DiffuseFile);
    shader.lightmapOn = IsOn(*block, LightmapOn);
    shader.diffuseOn = IsOn(*block, DiffuseOn);
    // The struct's default, channel 3, goes in as the starting value.
    block->Get(LightmapChannel, shader.lightmapChannel);
    return shader;
}

#include "maxplugin/Max2Zko.h"

#include "maxplugin/LightmapShaderParams.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostMaterials.h"

namespace {
/// How deep materials may hold others; a ring of them ends there.
constexpr int MostLevels = 64;

bool ShowsChannel(const TextureMap* map, int channel)
{
    return map != nullptr && map->explicitCoordinates && map->mapChannel == channel;
}

/// The part of a blend or composite that is drawn with the channel.
Material* PartForChannel(const Material& material, int channel)
{
    if (channel == 0)
        return material.SubMaterial(0);
    for (int i = 0; i < material.SubMaterialCount(); ++i) {
        Material* part = material.SubMaterial(i);
        if (part != nullptr && part->Class() == StandardMaterialClass &&
            ShowsChannel(part->Map(StandardMap::Diffuse), channel))
            return part;
    }
    return nullptr;
}
} // namespace

Material* ShownByShell(const Material& shell)
{
    int shown = 0;
    if (const ParameterBlock* block = shell.Block(0))
        block->Get(0, shown);
    return shell.SubMaterial(shown);
}

ResolvedMaterial Max2Zko::ResolveMaterial(Material* material, int faceMaterialId, int channel) const
{
    for (int level = 0; material != nullptr && level < MostLevels; ++level) {
        if (material->Class() == StandardMaterialClass)
            return ResolveStandardMaterial(static_cast<StandardMaterial&>(*material), channel);
        if (material->Class() == ShellMaterialClass) {
            material = options.shellMaterialExportBoth ? material->SubMaterial(1) : ShownByShell(*material);
        } else if (material->Class() == MultiMaterialClass) {
            const int count = material->SubMaterialCount();
            material = count > 0 ? material->SubMaterial(static_cast<int>(
                                       static_cast<unsigned>(faceMaterialId) % static_cast<unsigned>(count)))
                                 : nullptr;
        } else if (material->Class() == BlendMaterialClass || material->Class() == CompositeMaterialClass) {
            material = PartForChannel(*material, channel);
        } else {
            return {};
        }
    }
    return {};
}

// The complement of a material's key stands for the lightmap that was made of it.
ResolvedMaterial Max2Zko::ResolveStandardMaterial(StandardMaterial& material, int channel) const
{
    const std::uintptr_t key = GeKeyOf(&material);
    const std::optional<LightmapShaderParams> shader = ReadLightmapShader(material);
    if (!shader) {
        if (channel == 0 || ShowsChannel(material.Map(StandardMap::Diffuse), channel))
            return {&material, key};
        if (ShowsChannel(material.Map(StandardMap::SelfIllumination), channel))
            return {&material, ~key};
        return {};
    }
    if (channel > 0)
        return shader->lightmapOn && shader->lightmapChannel == channel ? ResolvedMaterial{&material, ~key}
                                                                        : ResolvedMaterial{};
    // Materials that show the same image share what was made of the first one.
    Material* const* first =
        shader->diffuseOn ? textureNameMap.FindValue(shader->diffuseFile.c_str()) : nullptr;
    return first != nullptr ? ResolvedMaterial{*first, GeKeyOf(*first)} : ResolvedMaterial{};
}

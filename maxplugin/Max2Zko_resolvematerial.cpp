/*
 * Finds which standard material, image and map channel a face shows, starting from a material that
 * may be nested. Channel 0 asks for what lies on the face itself, a higher one for what is drawn
 * over it with those coordinates. ResolveMaterial goes down part by part with PartForFace until it
 * meets a standard material, whose slots or shader then decide; an empty result means that nothing
 * is drawn. Channels and layers of whole meshes are resolved on top of that, and the report of
 * lost layers asks the same methods, so it follows what is really drawn.
 */
#include "maxplugin/Max2Zko.h"

#include "maxplugin/LightmapShaderParams.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostGeometry.h"
#include "platform/host/HostMaterials.h"

#include <algorithm>
#include <set>

namespace {
bool ShowsChannel(const TextureMap* map, int channel)
{
    return map != nullptr && map->explicitCoordinates && map->mapChannel == channel;
}

/// The first part above the lowest that is drawn with the channel.
Material* LayerOnChannel(const Material& material, int channel)
{
    // Part 0 is left out because the face itself shows it. Of several parts on the same channel
    // the lowest one is taken.
    for (int i = 1; i < material.SubMaterialCount(); ++i) {
        Material* part = material.SubMaterial(i);
        if (part != nullptr && part->Class() == StandardMaterialClass &&
            ShowsChannel(part->Map(StandardMap::Diffuse), channel))
            return part;
    }
    return nullptr;
}

/// What a material shows through one of its slots.
ResolvedMaterial ShownBySlot(StandardMaterial& material, GeSourceKey key, int slot)
{
    const TextureMap* const map = material.Map(slot);
    return {&material, key, map != nullptr ? map->mapChannel : +MapChannelNumber::DefaultCoordinates,
            ImageMap(material, slot), slot == StandardMap::SelfIllumination};
}
} // namespace

Material* ShownByShell(const Material& shell)
{
    // Stays 0, the first part, if the shell has no parameter block.
    int shown = 0;
    if (const ParameterBlock* block = shell.Block(0))
        block->Get(0, shown);
    return shell.SubMaterial(shown);
}

// Diffuse goes before self-illumination. A material with a plain colour and an opacity image
// answers Opacity; with a diffuse image as well, it answers Diffuse.
int Max2Zko::ShownSlot(const Material& material) const
{
    const int slot = material.IsMapOn(StandardMap::Diffuse)            ? +StandardMap::Diffuse
                     : material.IsMapOn(StandardMap::SelfIllumination) ? +StandardMap::SelfIllumination
                                                                       : NoSlot;
    // Holes are the alpha of an image, so a plain colour takes that of the mask.
    const bool isMasked = options.exportAlphaMap && material.IsMapOn(StandardMap::Opacity) &&
                          ImageMap(material, StandardMap::Opacity) != nullptr;
    return isMasked && ImageMap(material, slot) == nullptr ? +StandardMap::Opacity : slot;
}

// Goes one step down. Null ends the walk of the callers, which is also the answer for a standard
// material.
Material* Max2Zko::PartForFace(const Material& material, int faceMaterialId, int channel) const
{
    if (material.Class() == ShellMaterialClass) {
        if (!options.shellMaterialExportBoth)
            return ShownByShell(material);
        // The rendered part lies on the faces, the baked one over it.
        Material* const rendered = material.SubMaterial(0);
        // If there is no rendered part, the baked one lies on the faces too.
        return channel == 0 && rendered != nullptr ? rendered : material.SubMaterial(1);
    }
    if (material.Class() == MultiMaterialClass) {
        const int count = material.SubMaterialCount();
        // Ids wrap round: id 7 with five parts takes part 2. The unsigned division keeps a
        // negative id from giving a negative index.
        return count > 0 ? material.SubMaterial(static_cast<int>(static_cast<unsigned>(faceMaterialId) %
                                                                 static_cast<unsigned>(count)))
                         : nullptr;
    }
    if (material.Class() != BlendMaterialClass && material.Class() != CompositeMaterialClass)
        return nullptr;
    return channel == 0 ? material.SubMaterial(0) : LayerOnChannel(material, channel);
}

ResolvedMaterial Max2Zko::ResolveMaterial(Material* material, int faceMaterialId, int channel) const
{
    ResolvedMaterial found;
    for (Material* part = material; part != nullptr; part = PartForFace(*part, faceMaterialId, channel)) {
        if (part->Class() == StandardMaterialClass) {
            found = ResolveStandardMaterial(static_cast<StandardMaterial&>(*part), channel);
            break;
        }
        // Composites are drawn by their layers where meshes are cut for them.
        if (channel > 0 && options.splitMesh && part->Class() == CompositeMaterialClass)
            break;
    }
    // What the face itself shows needn't be drawn over it.
    const bool isShownAlready = channel > 0 && found.key == ResolveMaterial(material, faceMaterialId, 0).key;
    // A diffuse image on channel 2 has the same key here as for channel 0, so asking for channel 2
    // gives nothing. Its lightmap has the complement of that key and passes. The inner call can't
    // go deeper, as it asks for channel 0.
    return isShownAlready ? ResolvedMaterial{} : found;
}

// The list must not be empty: its first id speaks for the whole mesh, unless that face shows its
// light on this very channel.
ResolvedMaterial Max2Zko::ResolveChannel(Material* material, const std::vector<int>& materialIds,
                                         int channel) const
{
    const ResolvedMaterial own = ResolveMaterial(material, materialIds.front(), 0);
    const ResolvedMaterial drawn = ResolveMaterial(material, materialIds.front(), channel);
    if (drawn.material != nullptr || !own.isLight || own.mapChannel != channel)
        return drawn;
    // The first face shows nothing but its light, which others may have over their images.
    for (const int id : materialIds) {
        if (const ResolvedMaterial light = ResolveMaterial(material, id, channel); light.isLight)
            return light;
    }
    return {};
}

// Answers the layers from the lowest up; empty unless meshes are split.
std::vector<ResolvedMaterial> Max2Zko::ResolveLayers(Material* material, int faceMaterialId) const
{
    std::vector<ResolvedMaterial> layers;
    while (options.splitMesh && material != nullptr) {
        const int count = material->Class() == CompositeMaterialClass ? material->SubMaterialCount() : 0;
        // Runs from the top down and inserts at the front. Parts A B C give B C; if A is itself a
        // composite of D and E, the next round puts E before them: E B C.
        for (int i = count - 1; i > 0; --i) {
            ResolvedMaterial layer = ResolveMaterial(material->SubMaterial(i), faceMaterialId, 0);
            layer.isLight = false; // it covers what is below, also where it shows nothing but its light
            // Layers that have no engine material are passed over, so the materials must have been
            // converted before.
            if (exportContext->FindMaterial(layer.key) != nullptr)
                layers.insert(layers.begin(), layer);
        }
        material = PartForFace(*material, faceMaterialId, 0);
    }
    return layers;
}

// The bound grows during the loop: a multi-material with four parts, met with id 0, makes it go on
// to id 3. Each part is examined once, with the first id that leads to it.
void Max2Zko::ReportLostLayers(Material& whole)
{
    std::set<const Material*> known;
    int idCount = 1;
    for (int id = 0; id < idCount; ++id) {
        for (Material* part = &whole; part != nullptr; part = PartForFace(*part, id, 0)) {
            if (known.insert(part).second)
                ReportLostLayers(whole, *part, id);
            if (part->Class() == MultiMaterialClass)
                idCount = std::max(idCount, part->SubMaterialCount());
        }
    }
}

void Max2Zko::ReportLostLayers(Material& whole, Material& part, int faceMaterialId)
{
    // Resolves the channel from the outermost material, as is done for drawing. A map counts as
    // drawn if the key that comes back is its own.
    const auto isDrawn = [&](const TextureMap* map, GeSourceKey key) {
        return map != nullptr && map->mapChannel > MapChannelNumber::DefaultCoordinates &&
               ResolveMaterial(&whole, faceMaterialId, map->mapChannel).key == key;
    };
    // With split meshes the layers of composites are drawn by ResolveLayers instead, so they
    // aren't lost.
    const bool hasLayers =
        part.Class() == BlendMaterialClass || (part.Class() == CompositeMaterialClass && !options.splitMesh);
    for (int i = 1; hasLayers && i < part.SubMaterialCount(); ++i) {
        const Material* const layer = part.SubMaterial(i);
        if (layer != nullptr && !isDrawn(layer->Map(StandardMap::Diffuse), GeKeyOf(layer)))
            ReportLeftOut(("layer " + layer->name + " of").c_str(), part.name);
    }
    const BitmapTexture* const light = ImageMap(part, StandardMap::SelfIllumination);
    // Without a diffuse map the light is what the face itself shows, so nothing is lost. Otherwise
    // it goes by the complement of the key, as in ResolveStandardMaterial.
    if (part.IsMapOn(StandardMap::Diffuse) && part.IsMapOn(StandardMap::SelfIllumination) &&
        light != nullptr && !ReadLightmapShader(part) && !isDrawn(light, ~GeKeyOf(&part)))
        ReportLeftOut("lightmap of", part.name);
}

// The complement of a material's key stands for the lightmap that was made of it. One that shows nothing but
// its light has none.
ResolvedMaterial Max2Zko::ResolveStandardMaterial(StandardMaterial& material, int channel) const
{
    const GeSourceKey key = GeKeyOf(&material);
    const std::optional<LightmapShaderParams> shader = ReadLightmapShader(material);
    if (!shader) {
        if (channel == 0)
            return ShownBySlot(material, key, ShownSlot(material));
        if (ShowsChannel(material.Map(StandardMap::Diffuse), channel))
            return ShownBySlot(material, key, StandardMap::Diffuse);
        // Light over a diffuse map gets the complement, so that it isn't taken for the image below
        // it. Light alone keeps the plain key.
        if (ShowsChannel(material.Map(StandardMap::SelfIllumination), channel))
            return ShownBySlot(material, material.IsMapOn(StandardMap::Diffuse) ? ~key : key,
                               StandardMap::SelfIllumination);
        return {};
    }
    // The files of the shader lie as the coordinates say.
    if (channel > 0)
        return shader->lightmapOn && shader->lightmapChannel == channel
                   ? ResolvedMaterial{&material, ~key, channel, nullptr, true}
                   : ResolvedMaterial{};
    // Materials that show the same image share what was made of the first one.
    Material* const* first =
        shader->diffuseOn ? running.textureNameMap.FindValue(shader->diffuseFile.c_str()) : nullptr;
    // The file has to be in textureNameMap already; until then the material resolves to nothing.
    if (first == nullptr)
        return {};
    // Material and key are those of the first one with the file, but the channel is this
    // material's own, as its faces may use other coordinates.
    const TextureMap* const map = material.Map(StandardMap::Diffuse);
    return {*first, GeKeyOf(*first),
            map != nullptr ? map->mapChannel : +MapChannelNumber::DefaultCoordinates};
}

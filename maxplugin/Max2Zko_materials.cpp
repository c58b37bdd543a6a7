// The host's materials, their maps and images become engine materials and textures.

#include "maxplugin/Max2Zko.h"

#include "Sources/objects/QXClassRegistry.h"
#include "export/GeMaterialDesc.h"
#include "export/GeMeshDesc.h"
#include "export/GeTextureLayers.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "mathlib/files/QXPathSplitter.h"
#include "maxplugin/LightmapShaderParams.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostMaterials.h"

namespace {
constexpr JxColor White{1.0f, 1.0f, 1.0f, 1.0f};

// The factor dims the three colours but not alpha, which is stored as given.
JxColor ToColor(const Color& color, float factor, float alpha)
{
    return {color.r * factor, color.g * factor, color.b * factor, alpha};
}

/// Materials of other classes have nothing that could be shown.
bool IsKnownClass(const Material& material)
{
    for (const ClassId& known : {StandardMaterialClass, MultiMaterialClass, ShellMaterialClass,
                                 BlendMaterialClass, CompositeMaterialClass}) {
        if (material.Class() == known)
            return true;
    }
    return false;
}

/// Whether the material has no look of its own but the light that falls on others.
bool IsLightmapAlone(const Material& material)
{
    return material.Class() == StandardMaterialClass && !material.IsMapOn(StandardMap::Diffuse) &&
           material.IsMapOn(StandardMap::SelfIllumination);
}

/// Whether both show the same of themselves wherever they are.
bool LieAlike(const BitmapTexture& image, const BitmapTexture& other)
{
    // The corner is taken by value, so the caller's stays as it was. ApplyTextureTransform only
    // stretches and shifts each axis by itself, so two images whose corners (0, 0) and (1, 1) land
    // alike agree everywhere between. A tiling of 2 without offset or cropping, for example, sends
    // u from 0 and 1 to -0.5 and 1.5. The angle has no part in this and must be compared by the
    // caller.
    const auto placeOf = [](const BitmapTexture& map, TextureCoordinates corner) {
        Max2Zko::ApplyTextureTransform(corner, Max2Zko::ReadTextureTransform(&map));
        return corner;
    };
    return image.mapChannel == other.mapChannel && placeOf(image, {0, 0}) == placeOf(other, {0, 0}) &&
           placeOf(image, {1, 1}) == placeOf(other, {1, 1});
}

// What is drawn counts by its alpha and what lies behind by the rest: at an alpha of 0.25, a
// quarter of the new colour and three quarters of the old.
void BlendByAlpha(GeMaterialDesc& description)
{
    description.alphaBlend = true;
    description.sourceBlend = QXBlendFactor::SourceAlpha;
    description.destBlend = QXBlendFactor::InverseSourceAlpha;
}

/// What the material itself says, without its maps.
void DescribeSurface(const StandardMaterial& material, GeMaterialDesc& description)
{
    // The host stores how much light passes, the engine how much is covered: a transparency of 0.3
    // gives an alpha of 0.7.
    const float alpha = 1.0f - material.transparency;
    description.diffuse = ToColor(material.diffuse, 1.0f, alpha);
    description.specular = ToColor(material.specular, material.specularLevel, 1.0f);
    description.ambient = ToColor(material.ambient, 1.0f, 1.0f);
    // A self-illumination colour of the shader is taken as it is, with an alpha of 1. Otherwise
    // the glow is the diffuse colour dimmed by the self-illumination, and shares the alpha of the
    // surface.
    description.emissive = material.shader && material.shader->selfIlluminationColorOn
                               ? ToColor(material.shader->selfIlluminationColor, 1.0f, 1.0f)
                               : ToColor(material.diffuse, material.selfIllumination, alpha);
    // Brings the host's share to the engine's scale: a glossiness of 0.25 becomes a power of 25.
    description.power = material.glossiness * 100.0f;
    description.twoSided = material.twoSided;
    description.fillMode = material.wireframe ? QXFillMode::Wireframe : QXFillMode::Solid;
    description.shadeMode = material.shading == Shading::Constant ? QXShadeMode::Flat : QXShadeMode::Gouraud;
    // Any transparency other than exactly zero switches blending on and depth writing off.
    // ConvertMaterial turns depth writing on again for masked materials that use the alpha test.
    if (material.transparency != 0.0f) {
        BlendByAlpha(description);
        description.depthWrite = false;
    }
}
} // namespace

// Converts the materials gathered in running.sceneMaterials. Meshes look up their materials by
// key, so this has to run before the meshes are described.
void Max2Zko::ConvertSceneMaterials()
{
    if (options.forceAllUVs) {
        const GeMaterialDesc plain;
        for (int channel = 1; channel <= GeMeshDesc::MaxChannels; channel++) {
            JxString name;
            name.PrintFormatted("Default Channel %d", channel);
            // These plain materials have the bare channel number as their key, in the same key
            // space as those from GeKeyOf.
            exportContext->CreateMaterial(&plain, name.CStr(), static_cast<GeSourceKey>(channel));
        }
    }
    for (Material* material : running.sceneMaterials) {
        ConvertMaterial(*material);
        // Comes after the conversion of the same material, and so after that of its parts.
        ReportLostLayers(*material);
    }
    // Stands after the loop because a texture may serve several materials. By now none of the
    // scene's materials is still to be converted.
    DropReplacedTextures();
}

// Returns the engine material for a host material, and makes it on the first call. Null means a
// multi or composite material, which has no engine material of its own; its parts have been
// converted all the same. Any other class gets a material, though without a standard surface it
// keeps the defaults of the description.
QXMaterial* Max2Zko::ConvertMaterial(Material& material)
{
    const char* name = material.name.c_str();
    Report(ReportLevel::Steps, "%s...", name);
    // Materials are shared between nodes and parents, and the key makes sure that each is created
    // once.
    if (QXMaterial* known = exportContext->FindMaterial(GeKeyOf(&material)))
        return known;

    GeMaterialDesc description;
    bool hasMask = false;
    if (material.Class() == StandardMaterialClass) {
        auto& standard = static_cast<StandardMaterial&>(material);
        DescribeSurface(standard, description);
        // A lightmap shader replaces the reading of the usual maps. hasMask then stays false, so
        // such a material never gets the alpha test below.
        if (const std::optional<LightmapShaderParams> shader = ReadLightmapShader(standard))
            DescribeLightmapShader(standard, *shader, description);
        else
            hasMask = DescribeMaps(standard, description);
    }

    // Must come before the return below, or the parts of multi and composite materials would never
    // be converted.
    ConvertSubMaterials(material);
    if (material.Class() == MultiMaterialClass || material.Class() == CompositeMaterialClass)
        return nullptr;

    QXMaterial* converted = exportContext->CreateMaterial(&description, name, GeKeyOf(&material));
    converted->SetTextureMinFilter(QXFilterMode::LinearMipLinear);
    // A material without an image has no texture to set mipmaps on.
    if (QXTexture* texture = converted->GetTexture())
        texture->SetMipmapped(true);
    // Works on the image in the slot that is shown. Without an image there is no transform, and
    // the whole block is skipped.
    if (const auto transform = ReadTextureTransform(ImageMap(material, ShownSlot(material)))) {
        // One address mode is set for the texture as a whole, so it becomes Mirror only if both
        // directions mirror. With one direction alone the mode stays as it was.
        if (transform->mirrorU && transform->mirrorV)
            converted->SetTextureAddressMode(QXAddressMode::Mirror);
        if (transform->cropOn && (transform->uOffset != 0.0f || transform->uTiling != 1.0f ||
                                  transform->vOffset != 0.0f || transform->vTiling != 1.0f))
            Report(ReportLevel::Steps,
                   "\r\nCropping and (tiling or mirroring) are used on this texture\r\n and may generate "
                   "incorrect results in Quillmar\r\n");
    }
    // The test needs an opacity map that really ended up in the image, not just one that is
    // switched on. alphaRef is narrowed to a byte, so it should lie between 0 and 255.
    if (hasMask && options.alphaRefEnabled) {
        converted->SetAlphaTest(true);
        converted->SetAlphaRef(static_cast<std::uint8_t>(options.alphaRef));
        converted->SetAlphaFunc(QXCompareFunction::GreaterEqual);
        // With the test it's drawn among the solid things, also when the material is transparent.
        converted->SetDepthWrite(true);
    }
    if (IsKnownClass(material))
        Report(ReportLevel::Steps, "Done\r\n");
    else
        ReportPartNotConverted("material", material.name);
    return converted;
}

void Max2Zko::ConvertSubMaterials(const Material& material)
{
    if (material.Class() == ShellMaterialClass && material.SubMaterialCount() > 1) {
        Material* baked = material.SubMaterial(1);
        const bool showsBaked = options.shellMaterialExportBoth || ShownByShell(material) == baked;
        if (baked && showsBaked && !IsLightmapAlone(*baked))
            ConvertMaterial(*baked);
    }
    for (int i = 0; i < material.SubMaterialCount(); i++) {
        // ConvertMaterial calls this method again for the part, so nested materials are reached at
        // any depth. Parts already known are found by their key and end the descent there.
        if (Material* part = material.SubMaterial(i))
            ConvertMaterial(*part);
    }
}

// Maps

bool Max2Zko::DescribeMaps(StandardMaterial& material, GeMaterialDesc& description)
{
    // MapTexture writes the strength of the map it has just read here. Each use must therefore
    // come before the next call, which overwrites it.
    float amount = 0;
    const bool hasDiffuse = material.IsMapOn(StandardMap::Diffuse);
    const bool hasLight = material.IsMapOn(StandardMap::SelfIllumination);
    // With both maps on, the lightmap becomes a second material. The description holds the
    // lightmap as its image just long enough to create that material, before masks, bumps and
    // reflections are added, so the second material has none of them. Afterwards the shown image
    // takes its place.
    if (hasDiffuse && hasLight && ImageMap(material, StandardMap::SelfIllumination)) {
        description.mainTexture = MapTexture(material, StandardMap::SelfIllumination, amount);
        AddLightmapMaterial(material, description, (material.name + "_Lightmap").c_str());
    }
    const int shown = ShownSlot(material);
    if (shown != NoSlot)
        description.mainTexture = MapTexture(material, shown, amount);
    // White leaves the material's colour as it is.
    if (shown == StandardMap::Diffuse && description.mainTexture)
        description.mainTexture = DimTexture(*description.mainTexture, amount, WhitePixel, true);

    const bool isMasked = options.exportAlphaMap && material.IsMapOn(StandardMap::Opacity);
    if (isMasked && description.mainTexture)
        description.mainTexture = MaskTexture(material, *description.mainTexture);
    // Tested again after MaskTexture, whose result may be null. The caller bases the alpha test on
    // this value.
    const bool hasMask = isMasked && description.mainTexture;
    if (hasMask) {
        // The image now carries the mask in its alpha, so the material's own transparency is taken
        // out of the diffuse colour and doesn't thin it a second time.
        description.diffuse.a = 1.0f;
        BlendByAlpha(description);
    }

    if (material.IsMapOn(StandardMap::Bump)) {
        GeExportContext& scene = *exportContext;
        description.effect.effectName = "Environment Bump Map";
        const QXTexture* bumps = MapTexture(material, StandardMap::Bump, amount);
        const auto set = [&](const char* name, QXParameter* value) {
            description.SetEffectParameter(name, value);
        };
        set("Bump Texture", scene.CreateObjectParameter(bumps, QXClassIds::Texture));
        set("Amplitude", scene.CreateFloatParameter(amount));
        set("EnvMap Combine", scene.CreateStringParameter("Add"));
        set("EnvMap TexGen", scene.CreateStringParameter("Chrome"));
    }
    // Comes after the bumps because both write the one effect name. With both maps on, the
    // reflection replaces the bump effect, unless it finds no image at all and returns early.
    if (material.IsMapOn(StandardMap::Reflection))
        DescribeReflection(material, description);
    // Needs the final image, as bumps without one are reported as left out.
    ReportLostMaps(material, description.mainTexture != nullptr);
    return hasMask;
}

// Changes nothing in the material, but names what the conversion couldn't carry over: maps that
// aren't images, turned images, the strength of missing images, a mask that lies differently from
// its image, and bumps that lose their effect.
void Max2Zko::ReportLostMaps(const StandardMaterial& material, bool hasImage)
{
    struct Slot
    {
        int index;
        const char* turn;  ///< null: the image has no coordinates of its own
        const char* other; ///< for maps that are worked out
    };
    constexpr Slot Slots[] = {
        {StandardMap::Diffuse, "turn of the image of", "diffuse map, which is no image, of"},
        {StandardMap::SelfIllumination, "turn of the lightmap of", "lightmap, which is no image, of"},
        {StandardMap::Opacity, nullptr, "opacity map, which is no image, of"},
        {StandardMap::Bump, nullptr, "bump map, which is no image, of"},
        {StandardMap::Reflection, nullptr, "reflection map, which is no image, of"},
    };
    for (const auto& [index, turn, other] : Slots) {
        // An opacity map that the options leave out on purpose is not a loss to report.
        if (!material.IsMapOn(index) || (index == StandardMap::Opacity && !options.exportAlphaMap))
            continue;
        const BitmapTexture* const image = ImageMap(material, index);
        if (image == nullptr)
            ReportLeftOut(other, material.name);
        else if (turn != nullptr && image->angle != 0.0f)
            ReportLeftOut(turn, material.name);
        // The application may find the image, and shows all of it.
        const bool isDimmed = index == StandardMap::Diffuse || index == StandardMap::Reflection;
        // A diffuse map at strength 0.5 without a loaded bitmap is reported; at 1.0 there is
        // nothing to dim and so nothing to tell.
        if (isDimmed && image != nullptr && image->bitmap == nullptr && material.MapAmount(index) < 1.0f)
            ReportLeftOut("strength of the missing image of", material.name);
    }
    // The mask becomes the alpha of the image.
    const BitmapTexture* const image = ImageMap(material, ShownSlot(material));
    // Mask and image end up in one texture with one set of coordinates. The mask's angle is tested
    // apart because LieAlike doesn't look at angles.
    const BitmapTexture* const mask = ImageMap(material, StandardMap::Opacity);
    if (options.exportAlphaMap && material.IsMapOn(StandardMap::Opacity) && image != nullptr &&
        mask != nullptr && (mask->angle != 0.0f || !LieAlike(*image, *mask)))
        ReportLeftOut("coordinates of the opacity map of", material.name);
    // A material has one effect, and only with an image.
    if (ImageMap(material, StandardMap::Bump) != nullptr && material.IsMapOn(StandardMap::Bump) &&
        (material.IsMapOn(StandardMap::Reflection) || !hasImage))
        ReportLeftOut("bumps of", material.name);
}

// Sets up the reflection in one of two ways. Over an image it is the second texture of a combining
// effect; without one it becomes the material's image itself and is added to the plain colour.
void Max2Zko::DescribeReflection(StandardMaterial& material, GeMaterialDesc& description)
{
    float amount = 0;
    QXTexture* reflection = MapTexture(material, StandardMap::Reflection, amount);
    if (!reflection && !description.mainTexture)
        return;
    // The engine adds all of one image to the other, also its alpha.
    const bool keepsAlpha = !description.mainTexture || !description.alphaBlend;
    // The images are added up, and black adds nothing, so a weaker reflection is mixed with black
    // where the diffuse map uses white.
    if (reflection)
        reflection = DimTexture(*reflection, amount, BlackPixel, keepsAlpha);
    const auto set = [&](const char* name, QXParameter* value) {
        description.SetEffectParameter(name, value);
    };
    GeExportContext& scene = *exportContext;
    if (description.mainTexture) {
        description.effect.effectName = "Combine 2 Textures";
        set("Texture 1", scene.CreateObjectParameter(reflection, QXClassIds::Texture));
        set("Combine", scene.CreateStringParameter("Add"));
    } else {
        // Only images have effects, so the reflection becomes the image of a plain colour.
        description.effect.effectName = "TexGen with referential";
        description.mainTexture = reflection;
        description.textureBlendMode = QXTextureBlendMode::Add;
    }
    set("TexGen", scene.CreateStringParameter("Chrome"));
}

// Creates the material that goes with another one as its lightmap, and returns it so that the
// caller can set more on it. The image comes from description.mainTexture, which callers must have
// set to the lightmap beforehand.
QXMaterial* Max2Zko::AddLightmapMaterial(const StandardMaterial& material, const GeMaterialDesc& description,
                                         const char* name)
{
    // The complement of a material's key stands for its lightmap.
    QXMaterial* lightmap = exportContext->CreateMaterial(&description, name, ~GeKeyOf(&material));
    lightmap->SetTextureMinFilter(QXFilterMode::LinearMipLinear);
    if (description.mainTexture)
        description.mainTexture->SetMipmapped(true);
    return lightmap;
}

// Fills the description from the shader's own files instead of the material's maps. The diffuse
// image goes into the material itself, the lightmap into a second one created here.
void Max2Zko::DescribeLightmapShader(StandardMaterial& material, const LightmapShaderParams& shader,
                                     GeMaterialDesc& description)
{
    if (shader.diffuseOn) {
        description.mainTexture = FileTexture(shader.diffuseFile, 0);
        description.emissive = White;
        // The first material that shows a file keeps its entry; later ones with the same file
        // don't replace it.
        if (!running.textureNameMap.Contains(shader.diffuseFile.c_str()))
            running.textureNameMap.Insert(shader.diffuseFile.c_str(), &material);
    }
    if (!shader.lightmapOn)
        return;
    description.power = 0.0f;
    // Starts from a fresh description and takes over just the sides, fill mode and shade mode.
    // Transparency and blending of the material thus don't reach its lightmap.
    GeMaterialDesc light;
    light.diffuse = light.ambient = light.emissive = White;
    light.twoSided = description.twoSided;
    light.fillMode = description.fillMode;
    light.shadeMode = description.shadeMode;
    // Must be set before the call below, which creates the material from this description at once.
    light.mainTexture = FileTexture(shader.lightmapFile, 0);
    // Clamping keeps the edges of the lightmap from taking in colour from the opposite side.
    AddLightmapMaterial(material, light, QXPathSplitter(shader.lightmapFile.c_str()).NamePart())
        ->SetTextureAddressMode(QXAddressMode::Clamp);
}

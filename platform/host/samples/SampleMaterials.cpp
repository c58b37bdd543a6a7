/*
 * Builds the materials of a sample scene over a few small images that are painted by formula. A
 * maker object lives for a single call: its constructor paints the shared images into the map
 * folder, and the materials are then put together on top of them. Standard materials come first
 * and are grouped under multi, blend, composite and shell materials. Images and some materials are
 * shared between groups, so a change to one shows in several places. The result is a set of plain
 * pointers to objects made through the scene, which must outlast their use.
 */
#include "platform/host/samples/SampleMaterials.h"

#include <cmath>

namespace {

Color Planks(float u, float v)
{
    // Four planks side by side along u, the first tenth of each a dark gap. Elsewhere the shade
    // swings between 0.5 and 0.9, so it stays within the 0 to 1 that Paint can store.
    float shade = std::fmod(u * 4, 1.0f) < 0.1f ? 0.3f : 0.7f + 0.2f * std::sin(v * 30);
    return {shade, shade * 0.7f, shade * 0.4f};
}

Color Checkers(float u, float v)
{
    // Eight by eight fields, told apart by the sum of column and row: u 0.2 and v 0.05 give 1 + 0,
    // which is odd and so dark.
    float shade = (static_cast<int>(u * 8) + static_cast<int>(v * 8)) % 2 == 0 ? 1.0f : 0.2f;
    return {shade, shade, shade};
}

Color Spot(float u, float v)
{
    float distance = std::sqrt((u - 0.5f) * (u - 0.5f) + (v - 0.5f) * (v - 0.5f));
    // Falls from 1 in the middle to 0 at a distance of 0.5. The corners lie about 0.71 away and
    // would come out near -0.41, hence the lower limit.
    float shade = std::max(0.0f, 1 - 2 * distance);
    return {shade, shade, shade};
}

Color Sky(float, float v)
{
    return {v, v, 1};
}

class MaterialMaker
{
public:
    // Paints through images, which must therefore be declared before the maps; the order of the
    // members decides, not the order written here.
    MaterialMaker(Scene& scene, const std::string& mapFolder)
        : scene(scene), images(scene, mapFolder), planks(images.Paint("planks.bmp", 64, 64, Planks)),
          light(images.Paint("light.bmp", 64, 64, Spot)), mask(images.Paint("mask.bmp", 32, 16, Checkers)),
          bumps(images.Paint("bumps.bmp", 32, 32, Checkers)), sky(images.Paint("sky.bmp", 32, 32, Sky))
    {
        // Set on the shared map itself, so it holds both for the planks in light and for the baked
        // material.
        light->mapChannel = 2;
    }

    SampleMaterials MakeAll()
    {
        SampleMaterials all;
        Material* lightMapped = Standard("Planks in light", {{StandardMap::Diffuse, planks}});
        lightMapped->SetMap(StandardMap::SelfIllumination, light);
        all.box = Group(MultiMaterialClass, "Box sides",
                        {lightMapped, Plain("Red", {1, 0, 0}), Plain("Blue", {0, 0, 1})});

        all.faceMapped = Standard("On each face", {{StandardMap::Diffuse, planks}});
        all.faceMapped->ownRequirements = MaterialRequirements::FaceMap;

        all.swatches = MakeSwatches();
        all.lit = Group(MultiMaterialClass, "Lit",
                        {WithLightmapEffect("Lit left"), WithLightmapEffect("Lit right")});

        Material* baked = Standard("Baked", {{StandardMap::SelfIllumination, light}});
        all.shell = scene.Keep(
            MakeShellMaterial("Shell", Standard("Rendered", {{StandardMap::Diffuse, planks}}), baked, 1));

        // One object that the blend, the layers and both halves of the two-layered material share.
        Material* second = OnChannel("Second layer", 2);
        all.blend = Group(BlendMaterialClass, "Blend",
                          {Standard("First layer", {{StandardMap::Diffuse, planks}}), second});
        all.layers = Group(CompositeMaterialClass, "Layers",
                           {OnChannel("Ground", 1), second, OnChannel("Third layer", 3)});
        all.twoLayered =
            Group(MultiMaterialClass, "Two layered",
                  {Group(CompositeMaterialClass, "Left", {OnChannel("Left ground", 1), second}),
                   Group(CompositeMaterialClass, "Right", {OnChannel("Right ground", 1), second})});
        all.unknown = scene.Make<Material>(ClassId{0x7777, 1}, "Strange");
        return all;
    }

private:
    struct Slot
    {
        // One of the StandardMap numbers.
        int index;
        TextureMap* map;
    };

    StandardMaterial* Standard(const std::string& name, const std::vector<Slot>& slots)
    {
        auto material = scene.Make<StandardMaterial>(name);
        for (const Slot& slot : slots)
            material->SetMap(slot.index, slot.map);
        return material;
    }

    StandardMaterial* Plain(const std::string& name, Color color)
    {
        auto material = Standard(name, {});
        material->diffuse = material->ambient = color;
        return material;
    }

    // The position in the list is the slot number, and a null entry is kept as an empty slot.
    Material* Group(ClassId classId, const std::string& name, std::vector<Material*> subMaterials)
    {
        auto group = scene.Make<Material>(classId, name);
        group->subMaterials = std::move(subMaterials);
        return group;
    }

    Material* OnChannel(const std::string& name, int channel)
    {
        // Painted anew on each call, so that every material has a map of its own to set the
        // channel on. Calls with the same channel write the same file with the same pixels: the
        // three grounds share layer1.bmp.
        BitmapTexture* map = images.Paint("layer" + std::to_string(channel) + ".bmp", 32, 32, Sky);
        map->mapChannel = channel;
        return Standard(name, {{StandardMap::Diffuse, map}});
    }

    Material* WithLightmapEffect(const std::string& name)
    {
        StandardMaterial* material = Plain(name, {1, 1, 1});
        // The effect refers to the images by file and not by map, so it can be set only after they
        // were painted.
        material->SetLightmapEffect({{{0, light->file}, {1, planks->file}, {5, 1}, {6, 1}, {7, 3}}});
        return material;
    }

    Material* MakeSwatches()
    {
        BitmapTexture* tiled = images.Paint("tiles.bmp", 64, 32, Checkers);
        tiled->tiling = TilingFlags::MirrorU | TilingFlags::MirrorV;
        tiled->uTiling = 2;
        tiled->vTiling = 3;
        tiled->uOffset = 0.25f;
        tiled->blocks[1] = {{{6, 1}, {0, 0.1f}, {1, 0.2f}, {2, 0.5f}, {3, 0.6f}}};
        // Found through the map folders alone.
        tiled->file.name = tiled->file.NamePart();

        // Made without Paint, so it has a file name but neither pixels nor a file written for it.
        auto missing = scene.Make<BitmapTexture>();
        missing->name = "missing";
        missing->file.name = "missing.bmp";
        // Neither 48 nor 20 is a power of two, unlike the sides of the other images here.
        BitmapTexture* odd = images.Paint("odd.bmp", 48, 20, Planks);

        Material* halfMasked = Standard("Half masked", {{StandardMap::Diffuse, planks}});
        // Set apart from the list because a Slot has no room for the third argument.
        halfMasked->SetMap(StandardMap::Opacity, mask, 0.5f);
        StandardMaterial* glass = Plain("Glass", {0.6f, 0.8f, 1});
        glass->transparency = 0.7f;
        glass->specularLevel = 0.9f;
        glass->twoSided = true;
        StandardMaterial* wire = Plain("Wire", {0, 1, 0});
        wire->wireframe = true;
        wire->shading = Shading::Constant;
        StandardMaterial* glow = Plain("Glow", {1, 0.5f, 0});
        glow->shader = MaterialShader{true, {1, 0.9f, 0.1f}};

        // Slots count from 0 in this order: Tiles is 0, the empty one 7 and Nested 13. A new one
        // belongs at the end, or the numbers after it shift.
        return Group(
            MultiMaterialClass, "Swatches",
            {Standard("Tiles", {{StandardMap::Diffuse, tiled}}),
             Standard("Planks", {{StandardMap::Diffuse, planks}}),
             Standard("Masked", {{StandardMap::Diffuse, planks}, {StandardMap::Opacity, mask}}), halfMasked,
             Standard("Bumps", {{StandardMap::Diffuse, planks}, {StandardMap::Bump, bumps}}),
             Standard("Mirror", {{StandardMap::Diffuse, planks}, {StandardMap::Reflection, sky}}),
             Standard("Water", {{StandardMap::Bump, bumps}, {StandardMap::Reflection, sky}}), nullptr,
             Standard("Missing", {{StandardMap::Diffuse, missing}}),
             Standard("Odd size", {{StandardMap::Diffuse, odd}}), wire, glass, glow,
             Group(MultiMaterialClass, "Nested", {Plain("Grey", {0.5f, 0.5f, 0.5f}), Plain("Black", {})})});
    }

    Scene& scene;
    SampleImages images;
    BitmapTexture* planks;
    BitmapTexture* light;
    BitmapTexture* mask;
    BitmapTexture* bumps;
    BitmapTexture* sky;
};

} // namespace

SampleMaterials MakeSampleMaterials(Scene& scene, const std::string& mapFolder)
{
    // The maker is gone after this statement; the result holds no reference to it.
    return MaterialMaker(scene, mapFolder).MakeAll();
}

/*
 * Turns dice rolls into the materials, images and map channels of a random scene. MakeMaterial
 * picks a form and builds it from standard materials, which MakeStandard fits with images and
 * MakeGroup or a shell puts together. The Paint methods then give faces their material ids and the
 * channels on which such images lie. Images are numbered through the life of the object, and their
 * names tie them to the files of PaintImages, whose colours ColorOf can tell again from the name
 * alone. May rolls first and asks the kinds afterwards, so a kind that is left out still uses up
 * its roll.
 */
#include "tests/maxplugin/RandomSurfaces.h"

#include "platform/host/HostClassIds.h"
#include "platform/host/samples/SampleParts.h"

namespace {
constexpr int PaintedImages = 12;

std::string ImageName(int number)
{
    return "Image " + std::to_string(number) + ".bmp";
}
} // namespace

void RandomSurfaces::PaintImages(Scene& scene, const std::string& folder)
{
    for (int number = 1; number <= PaintedImages; ++number) {
        BitmapTexture image;
        image.file.name = ImageName(number);
        // The colour comes from ColorOf, so the files and what a test expects of them can't drift
        // apart. The result can be dereferenced because the numbers here are the same 1 to 12 that
        // ColorOf searches.
        SampleImages(scene, folder).Paint(image.file.name, 1, 1, [&](float, float) {
            return *ColorOf(image);
        });
    }
}

std::optional<Color> RandomSurfaces::ColorOf(const BitmapTexture& image)
{
    for (int number = 1; number <= PaintedImages; ++number) {
        // Red rises and green falls with the number, so no two images look alike: the third has
        // shade 0.25 and the colour {0.25, 0.75, 0.125}.
        const auto shade = static_cast<float>(number) / PaintedImages;
        if (image.file.name == ImageName(number))
            return Color{shade, 1 - shade, 0.5f * shade};
    }
    return {};
}

Material* RandomSurfaces::MakeMaterial(Dice from)
{
    // One roll chooses the form, and a form that is left out hands it on to the tests below: 0.2
    // without materials of several parts makes a layered one, and with all three forms left out a
    // standard one. A kind counts as met only if the roll gets as far as asking for it.
    const float kind = from.Between(0, 1);
    Dice parts = from.Fork();
    if (kind < 0.3f && kinds.Allow("materials of several parts")) {
        Material* group = MakeGroup(MultiMaterialClass, parts.Fork());
        if (May(parts, "light on several parts", 0.4f))
            Light(*group, parts.Fork());
        return group;
    }
    if (kind < 0.4f && kinds.Allow("layered materials"))
        return MakeGroup(CompositeMaterialClass, parts.Fork());
    if (kind < 0.6f && kinds.Allow("shell materials")) {
        const bool isNested = May(parts, "shells around several parts", 0.5f);
        // The rendered side has no light of its own, be it a group or a standard material. If the
        // shell has light, it comes from the baked side.
        Material* rendered =
            isNested ? MakeGroup(MultiMaterialClass, parts.Fork()) : MakeStandard(parts.Fork(), false);
        StandardMaterial* baked = May(parts, "baked light", 0.5f) ? MakeBakedLight(parts.Fork())
                                                                  : MakeStandard(parts.Fork(), false);
        return scene.Keep(MakeShellMaterial("Shell", rendered, baked, parts.Number(0, 1)));
    }
    return MakeStandard(parts.Fork(), true);
}

Material* RandomSurfaces::MakeGroup(ClassId classId, Dice from)
{
    auto* group = scene.Make<Material>(classId, "Group");
    for (int count = from.Number(2, 3); count > 0; --count)
        group->subMaterials.push_back(MakeStandard(from.Fork(), false));
    return group;
}

Material* RandomSurfaces::LayeredMaterial()
{
    // Made at the first call and kept, so later nodes get the same pointer and forLayers isn't
    // drawn from again.
    if (layeredMaterial)
        return layeredMaterial;
    const auto join = [this](ClassId kind, std::vector<Material*> parts) {
        auto* whole = scene.Make<Material>(kind, "Whole");
        whole->subMaterials = std::move(parts);
        return whole;
    };
    const auto make = [this] { return MakeStandard(forLayers.Fork(), false); };
    StandardMaterial* ground = make();
    Material* wet = join(CompositeMaterialClass, {ground, make()});
    Material* cold = join(CompositeMaterialClass, {ground, make()});
    // Ground is one object in three places: the first layer of wet, the first layer of cold, and
    // the third part by itself.
    layeredMaterial = join(MultiMaterialClass, {wet, cold, ground});
    // The shell takes the place of the bare group in the kept pointer, so later calls return the
    // shell as well.
    if (May(forLayers, "baked light on layers", 0.5f))
        layeredMaterial =
            scene.Keep(MakeShellMaterial("Shell", layeredMaterial, MakeBakedLight(forLayers.Fork()), 0));
    return layeredMaterial;
}

StandardMaterial* RandomSurfaces::MakeBakedLight(Dice from)
{
    // Whatever else was rolled for the standard material stays, such as glass. The light goes on
    // channel 2 or 3 and leaves channel 1 to images.
    StandardMaterial* baked = MakeStandard(from.Fork(), false);
    baked->SetMap(StandardMap::Diffuse, nullptr);
    baked->SetMap(StandardMap::SelfIllumination, MakeImage(from.Fork(), from.Number(2, ImageChannels)));
    return baked;
}

void RandomSurfaces::Light(const Material& group, Dice from)
{
    BitmapTexture* light = MakeImage(from.Fork(), from.Number(2, ImageChannels));
    for (Material* part : group.subMaterials) {
        TextureMap* const image = part->Map(StandardMap::Diffuse);
        // Image and light need different channels. With the light on 2, an image on 2 moves to 1
        // and an image on 3 stays. The light is never on 1, so moving there always parts them.
        if (image != nullptr && image->mapChannel == light->mapChannel)
            image->mapChannel = 1;
        part->SetMap(StandardMap::SelfIllumination, light);
    }
}

/// Only what has one material for all its faces can have light of its own on them: files have no place for
/// more.
StandardMaterial* RandomSurfaces::MakeStandard(Dice from, bool mayHaveLight)
{
    auto* material = scene.Make<StandardMaterial>("Material " + std::to_string(++materialCount));
    const int further = from.Number(1, ImageChannels);
    // The channel is rolled before this, so leaving the kind out puts the image on channel 1
    // without shifting the rolls that follow.
    const int channel = kinds.Allow("images on further channels") ? further : 1;
    if (May(from, "images", 0.8f))
        material->SetMap(StandardMap::Diffuse, MakeImage(from.Fork(), channel));
    const float strength = from.Between(0.1f, 1); // else two may look the same, and be shared
    if (May(from, "weak images", 0.3f))
        material->SetMap(StandardMap::Diffuse, material->Map(StandardMap::Diffuse), strength);
    // Keeps the light off the channel of the image: beside an image on 1 or 3 it lies on 2, beside
    // one on 2 it lies on 3.
    if (mayHaveLight && May(from, "lightmaps", 0.3f))
        material->SetMap(StandardMap::SelfIllumination, MakeImage(from.Fork(), channel == 2 ? 3 : 2));
    const float transparency = from.Between(0.1f, 0.9f);
    if (May(from, "glass", 0.3f))
        material->transparency = transparency;
    return material;
}

BitmapTexture* RandomSurfaces::MakeImage(Dice from, int mapChannel)
{
    auto* image = scene.Make<BitmapTexture>();
    // Counts from 1, as the painted files do. From the thirteenth image on, no painted file has
    // the name and ColorOf returns nothing.
    image->file.name = ImageName(++imageCount);
    image->mapChannel = mapChannel;
    if (May(from, "tiled images", 0.5f)) {
        image->uTiling = from.Between(1, 4);
        image->vTiling = from.Between(1, 4);
        image->uOffset = from.Between(-1, 1);
        image->vOffset = from.Between(-1, 1);
    }
    if (May(from, "cropped images", 0.2f))
        image->blocks[1] = {{{0, from.Between(0, 0.5f)},
                             {1, from.Between(0, 0.5f)},
                             {2, from.Between(0.1f, 0.5f)},
                             {3, from.Between(0.1f, 0.5f)},
                             {6, 1}}};
    return image;
}

namespace {
/// Some vertices, of which each face has any.
MapChannel MakeMap(const Mesh& mesh, Dice from)
{
    MapChannel map;
    const int count = from.Number(3, 12);
    for (int i = 0; i < count; ++i)
        map.vertices.push_back({from.Between(0, 1), from.Between(0, 1), from.Between(0, 1)});
    // Mesh and map faces belong together by index, so there must be as many of one as of the
    // other. Corners are rolled singly: a face may use a vertex twice, but its indices stay below
    // count.
    for (int face = 0; face < mesh.FaceCount(); ++face) {
        FaceCorners& corners = map.faces.emplace_back();
        for (std::uint32_t& corner : corners)
            corner = static_cast<std::uint32_t>(from.Number(0, count - 1));
    }
    return map;
}
} // namespace

void RandomSurfaces::Paint(Mesh& mesh, Node& node, Dice from)
{
    // Ids up to 5 reach past the two or three parts of a group, so there are also faces whose id
    // has no part of its own.
    for (Face& face : mesh.faces)
        face.materialId = from.Number(0, 5);
    for (int channel = 1; channel <= ImageChannels; ++channel) {
        Dice map = from.Fork();
        // A channel without coordinates is still made here, but empty. The patches below skip
        // theirs instead.
        mesh.MakeMap(channel) = May(map, "missing coordinates", 0.2f) ? MapChannel() : MakeMap(mesh, map);
    }
    Dice colors = from.Fork();
    if (May(colors, "vertex colours", 0.2f)) {
        mesh.MakeMap(MapChannelNumber::VertexColor) = MakeMap(mesh, colors.Fork());
        if (May(colors, "vertex alpha", 0.5f))
            mesh.MakeMap(MapChannelNumber::VertexAlpha) = MakeMap(mesh, colors.Fork());
    }
    if (May(colors, "numbers for each corner", 0.2f)) {
        // The numbers take channel 4, the first after those of the images. The property must name
        // the same channel, here with the key MapChannel:4.
        mesh.MakeMap(ImageChannels + 1) = MakeMap(mesh, colors.Fork());
        node.userProperties["MapChannel:" + std::to_string(ImageChannels + 1)] = "Wind float xyz";
    }
}

void RandomSurfaces::Paint(PatchMesh& patches, Dice from)
{
    for (Patch& patch : patches.patches)
        patch.materialId = from.Number(0, 2);
    for (int channel = 1; channel <= ImageChannels; ++channel) {
        Dice map = from.Fork();
        if (May(map, "missing coordinates", 0.2f))
            continue;
        PatchMapChannel& made = patches.MakeMap(channel);
        // Six vertices, to match the corners that are rolled from 0 to 5 below.
        for (int i = 0; i < 6; ++i)
            made.vertices.push_back({map.Between(0, 1), map.Between(0, 1), 0});
        for (std::size_t i = 0; i < patches.patches.size(); ++i)
            made.patches.push_back({map.Number(0, 5), map.Number(0, 5), map.Number(0, 5), map.Number(0, 5)});
    }
}

/*
 * Checks that an exported mesh shows the same as its node in the host. For each face or patch
 * CompareSurfaces builds two lists of layers: the host's from the material tree and the map
 * channels, the engine's from the channels of the exported mesh. ImagesOf first reduces a material
 * to its images, then FaceInHost or PatchInHost adds the values at the corners. Layers are
 * compared by position, so both sides must list them in the same order: the face's own image,
 * those above it, then for triangle meshes plain numbers and last the vertex colours.
 */
#include "tests/maxplugin/SurfaceComparison.h"

#include "Sources/objects/QXClassRegistry.h"
#include "entities/RQX3dEntity.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "maxplugin/Max2Zko.h"
#include "maxplugin/MeshCorners.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostScene.h"
#include "render/rasterizer/QXRenderStates.h"
#include "tests/maxplugin/RandomSurfaces.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <optional>
#include <set>
#include <vector>

namespace {

using Numbers = std::array<float, 4>;

/// An image, or what has none, and what the corners of a face have for it.
struct Layer
{
    // The file name without extension, or Data or Colors; empty for an engine channel that shows
    // no image.
    std::string image;
    // Two coordinates, up to four plain numbers, or red, green, blue and alpha; places not used
    // stay zero on both sides.
    std::vector<Numbers> corners;
    bool isLight = false; ///< darkens what is below, where others lie over it
    Numbers color{};      ///< of the image's first pixel; nothing without its file
};

/// The lowest layer first; numbers without image and colours stand at the end.
using Surface = std::vector<Layer>;

const std::string Data = "numbers";
const std::string Colors = "colours";

/// What a face with that material id shows; of layered materials the lowest.
const Material* PartOf(const Material* material, int id, const ExportOptions& options)
{
    // Ends at a material without parts, or at null where a part is missing. A multi material wraps
    // the id around: id 5 of 3 parts gives part 2.
    while (material != nullptr && material->SubMaterialCount() > 0) {
        if (material->Class() == ShellMaterialClass)
            material = options.shellMaterialExportBoth ? material->SubMaterial(0) : ShownByShell(*material);
        else
            material = material->SubMaterial(
                material->Class() == MultiMaterialClass ? id % material->SubMaterialCount() : 0);
    }
    return material;
}

struct ShownImage
{
    const BitmapTexture* map = nullptr;
    bool isLight = false;
    // How far the image counts against white, from 0 for plain white to 1 for the image as it is.
    float strength = 1;
};

struct ShownImages
{
    ShownImage own{};
    std::vector<ShownImage> layers{};  ///< where meshes are cut for them; those without image have none here
    // Each channel holds one image. As they are added with emplace, the first one on a channel
    // stays and later ones are dropped.
    std::map<int, ShownImage> above{}; ///< by their map channels
};

ShownImages ImagesOf(const Material* material, int id, const ExportOptions& options)
{
    ShownImages images;
    const int parts = material != nullptr ? material->SubMaterialCount() : 0;
    if (parts == 0) {
        for (const int slot : {StandardMap::Diffuse, StandardMap::SelfIllumination}) {
            // Without a material both slots are skipped, which leaves a result without images.
            if (material == nullptr || !material->IsMapOn(slot))
                continue;
            const bool isLight = slot == StandardMap::SelfIllumination;
            const ShownImage image{ImageMap(*material, slot), isLight,
                                   isLight ? 1 : material->MapAmount(slot)};
            // The first map that is on becomes the own image, even when it is the
            // self-illumination. With both on, the diffuse map is the own image and the light goes
            // above it under its map channel.
            if (images.own.map == nullptr)
                images.own = image;
            else
                images.above.emplace(image.map->mapChannel, image);
        }
        return images;
    }
    if (material->Class() == MultiMaterialClass)
        return ImagesOf(material->SubMaterial(id % parts), id, options);
    const bool isShell = material->Class() == ShellMaterialClass;
    if (isShell && !options.shellMaterialExportBoth)
        return ImagesOf(ShownByShell(*material), id, options);

    // The others lie over the first.
    images = ImagesOf(material->SubMaterial(0), id, options);
    // Of each further part only the own image counts; what lies above it there is left out.
    for (int i = 1; i < parts; ++i) {
        ShownImage layer = ImagesOf(material->SubMaterial(i), id, options).own;
        // Light is kept only in the upper part of a shell; in other layered materials it becomes
        // an ordinary image.
        layer.isLight &= isShell;
        // Layers for cut meshes keep their position, so one without an image is added too.
        // Otherwise the map channel is the key, and a layer without an image has none.
        if (!isShell && options.splitMesh)
            images.layers.push_back(layer);
        else if (layer.map != nullptr)
            images.above.emplace(layer.map->mapChannel, layer);
    }
    return images;
}

/// The light of each face lies on the whole mesh.
ShownImages ImagesOf(const Node& node, int id, const std::set<int>& allIds, const ExportOptions& options)
{
    ShownImages images = ImagesOf(node.material, id, options);
    images.own.isLight = false; // there is nothing below
    // A face with id 0 also gets the light that material 1 has on channel 3. An image the face
    // already has on that channel stays, and among the others the lowest id wins, because the set
    // is sorted.
    for (const int other : allIds) {
        for (const auto& [channel, image] : ImagesOf(node.material, other, options).above) {
            if (image.isLight)
                images.above.emplace(channel, image);
        }
    }
    return images;
}

Numbers PlaceIn(const BitmapTexture& image, const Point3& value)
{
    // The exporter's own functions turn the host's value into a texture place, so both sides
    // follow the same transform. The third coordinate is dropped.
    TextureCoordinates place{value.x, value.y};
    Max2Zko::ApplyTextureTransform(place, Max2Zko::ReadTextureTransform(&image));
    return {place.u, place.v};
}

/// Without corners.
Layer LayerOf(const ShownImage& image)
{
    // Only the last extension goes: "wall.old.tga" becomes "wall.old". A name without a dot stays
    // whole, since rfind then gives npos.
    const std::string& file = image.map->file.name;
    Layer layer{file.substr(0, file.rfind('.')), {}, image.isLight};
    if (const std::optional<Color> color = RandomSurfaces::ColorOf(*image.map)) {
        // Fades towards white by the strength: a part of 0.2 at strength 0.5 gives 1 - 0.8 * 0.5 =
        // 0.6.
        const auto onWhite = [&](float part) { return 1 + (part - 1) * image.strength; };
        layer.color = {onWhite(color->r), onWhite(color->g), onWhite(color->b), 1};
    }
    return layer;
}

Surface FaceInHost(const Node& node, const Mesh& mesh, int face, const std::set<int>& allIds,
                   const ExportOptions& options)
{
    const int id = mesh.faces[static_cast<std::size_t>(face)].materialId;
    // Corners are expected in turned order, 0, 2, 1. An object offset that mirrors turns them once
    // more, which gives 0, 1, 2 again.
    const bool isMirrored = Max2Zko::ObjectOffsetMatrix(node).Determinant() < 0;
    const std::array<int, 3> order = isMirrored ? std::array{0, 1, 2} : std::array{0, 2, 1};
    Surface surface;
    const auto add = [&](const Layer& shown, auto valueOf) {
        // The reference holds because the surface doesn't grow again until the corners of this
        // layer are in.
        Layer& layer = surface.emplace_back(shown);
        for (const int corner : order)
            layer.corners.push_back(valueOf(corner));
    };
    const auto addImage = [&](const ShownImage& image) {
        const MapChannel& map = *mesh.Map(image.map->mapChannel);
        add(LayerOf(image), [&](int corner) { return PlaceIn(*image.map, CornerValue(map, face, corner)); });
    };
    const ShownImages images = ImagesOf(node, id, allIds, options);
    if (images.own.map != nullptr)
        addImage(images.own);
    for (const ShownImage& layer : images.layers) {
        if (layer.map != nullptr)
            addImage(layer);
    }
    for (const auto& [channel, image] : images.above) {
        // An image above counts only on a channel from 2 up that has vertices; one on channel 1
        // isn't expected in the engine.
        if (channel > 1 && !mesh.Map(channel)->vertices.empty())
            addImage(image);
    }
    // Plain numbers come only from channels the node names, such as "MapChannel:3", and not at all
    // when the options take all UVs. FaceInEngine leaves them out under the same option.
    for (int channel = 2; channel < mesh.ChannelCount() && !options.TakesAllUVs(); ++channel) {
        if (node.UserProperty("MapChannel:" + std::to_string(channel)) != nullptr)
            add({Data, {}}, [&](int corner) {
                const auto [x, y, z] = CornerValue(*mesh.Map(channel), face, corner);
                // The second number is flipped, so 0.25 becomes 0.75.
                return Numbers{x, 1 - y, z};
            });
    }
    if (const MapChannel* colors = mesh.Map(MapChannelNumber::VertexColor)) {
        const MapChannel* alphas = mesh.Map(MapChannelNumber::VertexAlpha);
        const auto* const material = static_cast<const StandardMaterial*>(PartOf(node.material, id, options));
        // The alpha is the material's opacity times the vertex alpha: transparency 0.25 and alpha
        // 0.5 give 0.375. A missing material or alpha channel counts as 1.
        const float opacity = material != nullptr ? 1 - material->transparency : 1;
        add({Colors, {}}, [&](int corner) {
            const auto [r, g, b] = CornerValue(*colors, face, corner);
            return Numbers{r, g, b, opacity * (alphas != nullptr ? CornerValue(*alphas, face, corner).x : 1)};
        });
    }
    return surface;
}

/// Patch meshes aren't cut, so they have layers only where these are the same for all patches that have any.
std::vector<ShownImage> LayersOfAll(const Node& node, const std::set<int>& allIds,
                                    const ExportOptions& options)
{
    std::vector<ShownImage> layers;
    for (const int id : allIds) {
        const std::vector<ShownImage> found = ImagesOf(node.material, id, options).layers;
        // Ids without layers don't matter. Two ids that have some must agree in number, order and
        // maps; one difference leaves the whole mesh without layers.
        if (!layers.empty() && !found.empty() &&
            !std::ranges::equal(layers, found, {}, &ShownImage::map, &ShownImage::map))
            return {};
        if (!found.empty())
            layers = found;
    }
    return layers;
}

Surface PatchInHost(const Node& node, const PatchMesh& patches, std::size_t index,
                    const std::set<int>& allIds, const ExportOptions& options)
{
    const PatchMapChannel* first = nullptr;
    // Counting down leaves the lowest channel that exists in first, or null when the patches have
    // no map at all.
    for (int channel = MapChannelNumber::Highest; channel > 0; --channel)
        first = patches.Map(channel) ? patches.Map(channel) : first;
    const bool isMirrored = Max2Zko::ObjectOffsetMatrix(node).Determinant() < 0;
    Surface surface;
    const auto add = [&](const ShownImage& image, const PatchMapChannel& map) {
        // A copy, so swapping leaves the host's patches alone. Exchanging corners 1 and 3 turns
        // the way round to 0, 3, 2, 1 and keeps the starting corner.
        TexturePatch corners = map.patches[index];
        if (isMirrored)
            std::swap(corners[1], corners[3]);
        Layer& layer = surface.emplace_back(LayerOf(image));
        for (const int corner : corners)
            layer.corners.push_back(PlaceIn(*image.map, map.vertices[static_cast<std::size_t>(corner)]));
    };
    const auto imagesOf = [&](const Patch& patch) {
        return ImagesOf(node, patch.materialId, allIds, options);
    };
    // The own image falls back to the lowest channel when its own is missing; without an image
    // channel 1 is asked for.
    const auto ownMap = [&](const ShownImages& images) {
        const int channel = images.own.map != nullptr ? images.own.map->mapChannel : 1;
        return patches.Map(channel) != nullptr ? patches.Map(channel) : first;
    };
    const ShownImages images = imagesOf(patches.patches[index]);
    if (images.own.map != nullptr && first != nullptr)
        add(images.own, *ownMap(images));
    for (const ShownImage& layer : LayersOfAll(node, allIds, options)) {
        // Layers fall back to the lowest channel as the own image does, whereas the images above
        // need their own channel.
        const PatchMapChannel* const map =
            layer.map != nullptr ? patches.Map(layer.map->mapChannel) : nullptr;
        if (layer.map != nullptr && first != nullptr)
            add(layer, map != nullptr ? *map : *first);
    }
    for (const auto& [channel, image] : images.above) {
        const PatchMapChannel* const map = patches.Map(channel);
        // An image on channel 1 that isn't light is left out if it would use the same map as the
        // own image. The first patch decides this for the whole mesh.
        if (map != nullptr && (image.isLight || channel > 1 || map != ownMap(imagesOf(patches.patches[0]))))
            add(image, *map);
    }
    return surface;
}

/// Zero takes the colours of the material away, so what is below gives all of the light.
bool IsLight(const QXMesh& mesh, int channel)
{
    // The result is what is below times the image: 0.8 under a light of 0.5 gives 0.4. The base
    // channel has nothing below it and is never light.
    return channel != QXMesh::BaseChannel && mesh.GetChannelSourceBlend(channel) == QXBlendFactor::Zero &&
           mesh.GetChannelDestBlend(channel) == QXBlendFactor::SourceColor;
}

Numbers ToNumbers(std::uint32_t argb)
{
    Numbers color{};
    // Moves alpha from the front to the end to match the order on the host's side: 0xFF800000
    // becomes about 0.502, 0, 0, 1.
    for (std::size_t i = 0; i < 4; ++i)
        color[(i + 3) % 4] = static_cast<float>(argb >> (24 - 8 * i) & 0xFF) / 255;
    return color;
}

/// What the channel shows, without corners; without a name when that is no image.
Layer LayerOf(const QXMesh& mesh, int channel, const QXMaterial* material)
{
    const QXTexture* const image = material != nullptr ? material->GetTexture() : nullptr;
    if (image == nullptr)
        return {};
    return {image->GetName(), {}, IsLight(mesh, channel), ToNumbers(image->PixelAt(0, 0, 0))};
}

Surface FaceInEngine(const QXMesh& mesh, int face, const ExportOptions& options)
{
    std::array<int, 3> vertices{};
    mesh.GetFaceVertexIndices(face, vertices[0], vertices[1], vertices[2]);
    Surface surface;
    // Kept apart because number channels may stand between image channels, while the host's side
    // lists them after the images.
    Surface numbers;
    for (int channel = QXMesh::BaseChannel; channel < mesh.GetChannelCount(); ++channel) {
        const bool isBase = channel == QXMesh::BaseChannel;
        const bool isData = !isBase && mesh.GetChannelDataType(channel) != QXChannelDataType::UV;
        const Layer shown =
            isData ? Layer{Data, {}}
                   : LayerOf(mesh, channel,
                             isBase ? mesh.GetFaceMaterial(face) : mesh.GetChannelMaterial(channel));
        if (shown.image.empty() || (isData && options.TakesAllUVs()))
            continue;
        Layer& layer = (isData ? numbers : surface).emplace_back(shown);
        for (const int vertex : vertices) {
            Numbers& corner = layer.corners.emplace_back();
            // Each corner has room for four numbers, and what the channel doesn't write stays zero
            // as on the host's side.
            if (isData)
                mesh.GetChannelVertexData(vertex, channel, corner.data());
            else
                mesh.GetVertexUV(vertex, corner[0], corner[1], channel);
        }
    }
    surface.insert(surface.end(), numbers.begin(), numbers.end());
    // Vertex colours count only when the mesh is prelit, and they come last as in FaceInHost.
    if (mesh.GetLitMode() == QXLitMode::Prelit) {
        Layer& layer = surface.emplace_back(Colors);
        for (const int vertex : vertices)
            layer.corners.push_back(ToNumbers(mesh.GetVertexColor(vertex)));
    }
    return surface;
}

Surface PatchInEngine(const RQXPatchMesh& mesh, int patch)
{
    Surface surface;
    for (int channel = QXMesh::BaseChannel; channel < mesh.GetChannelCount(); ++channel) {
        const Layer shown = LayerOf(mesh, channel,
                                    channel == QXMesh::BaseChannel ? mesh.GetPatchMaterial(patch)
                                                                   : mesh.GetChannelMaterial(channel));
        // A channel without texture patches has no corners to read, so it is passed over even if
        // it has an image.
        if (shown.image.empty() || mesh.GetTexturePatchCount(channel) == 0)
            continue;
        QXTexturePatch corners;
        mesh.GetTexturePatch(patch, corners, channel);
        Layer& layer = surface.emplace_back(shown);
        for (const std::uint16_t vertex : corners.vertices) {
            Numbers& corner = layer.corners.emplace_back();
            mesh.GetTextureVertex(vertex, corner[0], corner[1], channel);
        }
    }
    return surface;
}

bool IsNear(const Numbers& a, const Numbers& b, float tolerance)
{
    // The tolerance is absolute near zero and grows with the first value: 1e-4 allows a difference
    // of 1e-3 at 9. The host's value comes first.
    return std::equal(a.begin(), a.end(), b.begin(),
                      [&](float x, float y) { return std::abs(x - y) <= tolerance * (1 + std::abs(x)); });
}

bool IsSame(const Layer& host, const Layer& engine)
{
    // A little more than one step of an 8-bit colour, so that rounding doesn't count as a
    // difference. IsNear widens it to about two steps at white.
    constexpr float ColorStep = 1.01f / 255;
    const float tolerance = host.image == Colors ? ColorStep : 1e-4f;
    // The equal with four iterators also fails when the numbers of corners differ.
    return host.image == engine.image && host.isLight == engine.isLight &&
           IsNear(host.color, engine.color, ColorStep) &&
           std::equal(host.corners.begin(), host.corners.end(), engine.corners.begin(), engine.corners.end(),
                      [&](const Numbers& a, const Numbers& b) { return IsNear(a, b, tolerance); });
}

std::string ToText(const Surface& surface)
{
    std::string text;
    for (const Layer& layer : surface) {
        text += (layer.isLight ? " light " : " ") + (layer.image.empty() ? "nothing" : layer.image) +
                " of colour";
        for (const float part : layer.color)
            text += " " + std::to_string(std::lround(255 * part));
        text += " (";
        for (const Numbers& corner : layer.corners)
            text += std::to_string(corner[0]) + " " + std::to_string(corner[1]) + ", ";
        text += ")";
    }
    return text;
}
} // namespace

std::string CompareSurfaces(const Node& node, const ExportOptions& options,
                            const std::vector<RQX3dEntity*>& pieces)
{
    // There must be at least one piece. For patches this first mesh is the only one compared.
    const QXMesh* const mesh = pieces.front()->GetActiveMesh();
    if (mesh == nullptr)
        return {};
    const Evaluated<PatchObject> patches = Max2Zko::EvalPatchObject(node, 0);
    const Evaluated<TriObject> triangles = patches ? nullptr : Max2Zko::EvalTriObject(node, 0);
    const int count =
        patches ? static_cast<int>(patches->patchMesh.patches.size()) : triangles->mesh.FaceCount();
    // All ids are needed before the first face is built, because light from any of them lies on
    // every face and patch layers depend on them all.
    std::set<int> ids;
    for (int i = 0; i < count; ++i) {
        const auto index = static_cast<std::size_t>(i);
        ids.insert(patches ? patches->patchMesh.patches[index].materialId
                           : triangles->mesh.faces[index].materialId);
    }
    std::vector<Surface> faces;
    // Faces are numbered on through the pieces: after a first piece with 3 faces, host face 4 is
    // face 1 of the second. The pieces must therefore keep the host's order and together have a
    // face for each of its faces.
    for (const RQX3dEntity* piece : pieces) {
        for (int i = 0; !patches && i < piece->GetActiveMesh()->GetFaceCount(); ++i)
            faces.push_back(FaceInEngine(*piece->GetActiveMesh(), i, options));
    }
    for (int i = 0; i < count; ++i) {
        const Surface host =
            patches ? PatchInHost(node, patches->patchMesh, static_cast<std::size_t>(i), ids, options)
                    : FaceInHost(node, triangles->mesh, i, ids, options);
        // A node that evaluates to patches must have been exported as a RQXPatchMesh, or this cast
        // is invalid.
        const Surface engine = patches ? PatchInEngine(static_cast<const RQXPatchMesh&>(*mesh), i)
                                       : faces[static_cast<std::size_t>(i)];
        // Only the first difference is told, with the engine's surface before the one expected
        // from the host; an empty text means none was found.
        if (!std::equal(host.begin(), host.end(), engine.begin(), engine.end(), IsSame))
            return node.name + ", face " + std::to_string(i) + " shows" + ToText(engine) + " in place of" +
                   ToText(host) + "\n";
    }
    return {};
}

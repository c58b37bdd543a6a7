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

#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <set>
#include <vector>

namespace {

using Numbers = std::array<float, 4>;

/// An image, or what has none, and what the corners of a face have for it.
struct Layer
{
    std::string image;
    std::vector<Numbers> corners;
    bool isLight = false; ///< darkens what is below, where others lie over it
};

/// The lowest layer first; numbers without image and colours stand at the end.
using Surface = std::vector<Layer>;

const std::string Data = "numbers";
const std::string Colors = "colours";

/// What a face with that material id shows; of layered materials the lowest.
const Material* PartOf(const Material* material, int id, const ExportOptions& options)
{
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
};

struct ShownImages
{
    ShownImage own{};
    std::vector<ShownImage> layers{};  ///< where meshes are cut for them; those without image have none here
    std::map<int, ShownImage> above{}; ///< by their map channels
};

ShownImages ImagesOf(const Material* material, int id, const ExportOptions& options)
{
    ShownImages images;
    const int parts = material != nullptr ? material->SubMaterialCount() : 0;
    if (parts == 0) {
        for (const int slot : {StandardMap::Diffuse, StandardMap::SelfIllumination}) {
            if (material == nullptr || !material->IsMapOn(slot))
                continue;
            const ShownImage image{ImageMap(*material, slot), slot == StandardMap::SelfIllumination};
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
    for (int i = 1; i < parts; ++i) {
        const ShownImage layer = ImagesOf(material->SubMaterial(i), id, options).own;
        if (!isShell && options.splitMesh)
            images.layers.push_back(layer);
        else if (layer.map != nullptr && layer.map->mapChannel > 1)
            images.above.emplace(layer.map->mapChannel, layer);
    }
    return images;
}

/// The light of each face lies on the whole mesh.
ShownImages ImagesOf(const Node& node, int id, const std::set<int>& allIds, const ExportOptions& options)
{
    ShownImages images = ImagesOf(node.material, id, options);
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
    TextureCoordinates place{value.x, value.y};
    Max2Zko::ApplyTextureTransform(place, Max2Zko::ReadTextureTransform(&image));
    return {place.u, place.v};
}

std::string NameOf(const BitmapTexture& image)
{
    return image.file.name.substr(0, image.file.name.rfind('.'));
}

Surface FaceInHost(const Node& node, const Mesh& mesh, int face, const std::set<int>& allIds,
                   const ExportOptions& options)
{
    const int id = mesh.faces[static_cast<std::size_t>(face)].materialId;
    const bool isMirrored = Max2Zko::ObjectOffsetMatrix(node).Determinant() < 0;
    const std::array<int, 3> order = isMirrored ? std::array{0, 1, 2} : std::array{0, 2, 1};
    Surface surface;
    const auto add = [&](const std::string& name, auto valueOf) {
        Layer& layer = surface.emplace_back(name);
        for (const int corner : order)
            layer.corners.push_back(valueOf(corner));
    };
    const auto addImage = [&](const BitmapTexture& image) {
        const MapChannel& map = *mesh.Map(image.mapChannel);
        add(NameOf(image), [&](int corner) { return PlaceIn(image, CornerValue(map, face, corner)); });
    };
    const ShownImages images = ImagesOf(node, id, allIds, options);
    if (images.own.map != nullptr)
        addImage(*images.own.map);
    for (const ShownImage& layer : images.layers) {
        if (layer.map != nullptr)
            addImage(*layer.map);
    }
    for (const auto& [channel, image] : images.above) {
        if (mesh.Map(channel)->vertices.empty())
            continue;
        addImage(*image.map);
        surface.back().isLight = image.isLight;
    }
    for (int channel = 2; channel < mesh.ChannelCount() && !options.forceAllUVs; ++channel) {
        if (node.UserProperty("MapChannel:" + std::to_string(channel)) != nullptr)
            add(Data, [&](int corner) {
                const auto [x, y, z] = CornerValue(*mesh.Map(channel), face, corner);
                return Numbers{x, 1 - y, z};
            });
    }
    if (const MapChannel* colors = mesh.Map(MapChannelNumber::VertexColor)) {
        const MapChannel* alphas = mesh.Map(MapChannelNumber::VertexAlpha);
        const auto* const material = static_cast<const StandardMaterial*>(PartOf(node.material, id, options));
        const float opacity = material != nullptr ? 1 - material->transparency : 1;
        add(Colors, [&](int corner) {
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
    for (int channel = MapChannelNumber::Highest; channel > 0; --channel)
        first = patches.Map(channel) ? patches.Map(channel) : first;
    const bool isMirrored = Max2Zko::ObjectOffsetMatrix(node).Determinant() < 0;
    Surface surface;
    const auto add = [&](const BitmapTexture& image, const PatchMapChannel& map) {
        TexturePatch corners = map.patches[index];
        if (isMirrored)
            std::swap(corners[1], corners[3]);
        Layer& layer = surface.emplace_back(NameOf(image));
        for (const int corner : corners)
            layer.corners.push_back(PlaceIn(image, map.vertices[static_cast<std::size_t>(corner)]));
    };
    const ShownImages images = ImagesOf(node, patches.patches[index].materialId, allIds, options);
    const PatchMapChannel* own = patches.Map(images.own.map != nullptr ? images.own.map->mapChannel : 1);
    own = own != nullptr ? own : first;
    if (images.own.map != nullptr && own != nullptr)
        add(*images.own.map, *own);
    for (const ShownImage& layer : LayersOfAll(node, allIds, options)) {
        const PatchMapChannel* const map =
            layer.map != nullptr ? patches.Map(layer.map->mapChannel) : nullptr;
        if (layer.map != nullptr && first != nullptr)
            add(*layer.map, map != nullptr ? *map : *first);
    }
    for (const auto& [channel, image] : images.above) {
        const PatchMapChannel* const map = patches.Map(channel);
        if (map == nullptr || (map == own && !image.isLight))
            continue;
        add(*image.map, *map);
        surface.back().isLight = image.isLight;
    }
    return surface;
}

/// Zero takes the colours of the material away, so what is below gives all of the light.
bool IsLight(const QXMesh& mesh, int channel)
{
    return channel != QXMesh::BaseChannel && mesh.GetChannelSourceBlend(channel) == QXBlendFactor::Zero &&
           mesh.GetChannelDestBlend(channel) == QXBlendFactor::SourceColor;
}

std::string NameOf(const QXMaterial* material)
{
    const QXTexture* const image = material != nullptr ? material->GetTexture() : nullptr;
    return image != nullptr ? image->GetName() : "";
}

Surface FaceInEngine(const QXMesh& mesh, int face, const ExportOptions& options)
{
    std::array<int, 3> vertices{};
    mesh.GetFaceVertexIndices(face, vertices[0], vertices[1], vertices[2]);
    Surface surface;
    Surface numbers;
    for (int channel = QXMesh::BaseChannel; channel < mesh.GetChannelCount(); ++channel) {
        const bool isBase = channel == QXMesh::BaseChannel;
        const bool isData = !isBase && mesh.GetChannelDataType(channel) != QXChannelDataType::UV;
        const std::string image =
            isData ? Data : NameOf(isBase ? mesh.GetFaceMaterial(face) : mesh.GetChannelMaterial(channel));
        if (image.empty() || (isData && options.forceAllUVs))
            continue;
        Layer& layer = (isData ? numbers : surface).emplace_back(image);
        layer.isLight = !isData && IsLight(mesh, channel);
        for (const int vertex : vertices) {
            Numbers& corner = layer.corners.emplace_back();
            if (isData)
                mesh.GetChannelVertexData(vertex, channel, corner.data());
            else
                mesh.GetVertexUV(vertex, corner[0], corner[1], channel);
        }
    }
    surface.insert(surface.end(), numbers.begin(), numbers.end());
    if (mesh.GetLitMode() == QXLitMode::Prelit) {
        Layer& layer = surface.emplace_back(Colors);
        for (const int vertex : vertices) {
            const std::uint32_t color = mesh.GetVertexColor(vertex);
            Numbers& corner = layer.corners.emplace_back();
            for (std::size_t i = 0; i < 4; ++i)
                corner[(i + 3) % 4] = static_cast<float>(color >> (24 - 8 * i) & 0xFF) / 255;
        }
    }
    return surface;
}

Surface PatchInEngine(const RQXPatchMesh& mesh, int patch)
{
    Surface surface;
    for (int channel = QXMesh::BaseChannel; channel < mesh.GetChannelCount(); ++channel) {
        const std::string image = NameOf(channel == QXMesh::BaseChannel ? mesh.GetPatchMaterial(patch)
                                                                        : mesh.GetChannelMaterial(channel));
        if (image.empty() || mesh.GetTexturePatchCount(channel) == 0)
            continue;
        QXTexturePatch corners;
        mesh.GetTexturePatch(patch, corners, channel);
        Layer& layer = surface.emplace_back(image);
        layer.isLight = IsLight(mesh, channel);
        for (const std::uint16_t vertex : corners.vertices) {
            Numbers& corner = layer.corners.emplace_back();
            mesh.GetTextureVertex(vertex, corner[0], corner[1], channel);
        }
    }
    return surface;
}

bool IsSame(const Layer& host, const Layer& engine)
{
    const float tolerance = host.image == Colors ? 1.01f / 255 : 1e-4f;
    const auto isNear = [&](const Numbers& a, const Numbers& b) {
        return std::equal(a.begin(), a.end(), b.begin(),
                          [&](float x, float y) { return std::abs(x - y) <= tolerance * (1 + std::abs(x)); });
    };
    return host.image == engine.image && host.isLight == engine.isLight &&
           std::equal(host.corners.begin(), host.corners.end(), engine.corners.begin(), engine.corners.end(),
                      isNear);
}

std::string ToText(const Surface& surface)
{
    std::string text;
    for (const Layer& layer : surface) {
        text += (layer.isLight ? " light " : " ") + (layer.image.empty() ? "nothing" : layer.image) + " (";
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
    const QXMesh* const mesh = pieces.front()->GetActiveMesh();
    if (mesh == nullptr)
        return {};
    const Evaluated<PatchObject> patches = Max2Zko::EvalPatchObject(node, 0);
    if (patches && !options.splitMesh && node.material != nullptr &&
        (node.material->Class() == CompositeMaterialClass ||
         (node.material->Class() == ShellMaterialClass && options.shellMaterialExportBoth)))
        return {}; // patches show other layers
    const Evaluated<TriObject> triangles = patches ? nullptr : Max2Zko::EvalTriObject(node, 0);
    const int count =
        patches ? static_cast<int>(patches->patchMesh.patches.size()) : triangles->mesh.FaceCount();
    std::set<int> ids;
    for (int i = 0; i < count; ++i) {
        const auto index = static_cast<std::size_t>(i);
        ids.insert(patches ? patches->patchMesh.patches[index].materialId
                           : triangles->mesh.faces[index].materialId);
    }
    std::vector<Surface> faces;
    for (const RQX3dEntity* piece : pieces) {
        for (int i = 0; !patches && i < piece->GetActiveMesh()->GetFaceCount(); ++i)
            faces.push_back(FaceInEngine(*piece->GetActiveMesh(), i, options));
    }
    for (int i = 0; i < count; ++i) {
        const Surface host =
            patches ? PatchInHost(node, patches->patchMesh, static_cast<std::size_t>(i), ids, options)
                    : FaceInHost(node, triangles->mesh, i, ids, options);
        const Surface engine = patches ? PatchInEngine(static_cast<const RQXPatchMesh&>(*mesh), i)
                                       : faces[static_cast<std::size_t>(i)];
        if (!std::equal(host.begin(), host.end(), engine.begin(), engine.end(), IsSame))
            return node.name + ", face " + std::to_string(i) + " shows" + ToText(engine) + " in place of" +
                   ToText(host) + "\n";
    }
    return {};
}

/*
 * Turns the patch object of a host node into an engine patch mesh, or selects the mesh that an
 * instance of the same object already has. The writer reads all texture coordinates in its
 * constructor, before an engine mesh exists, because splitting texture vertices can raise their
 * number past what the engine can index. Once the counts are known to fit, the mesh is filled with
 * control points, then edges and patches, then coordinates, and tessellated last. What lies over
 * the first image, such as layers and lightmaps, becomes further channels of the mesh. Mirrored
 * nodes get their patches and texture corners turned round alike.
 */
#include "maxplugin/Max2Zko.h"

#include "entities/RQX3dEntity.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "maxplugin/HostAxes.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostGeometry.h"
#include "platform/host/HostMaterials.h"
#include "platform/host/HostScene.h"
#include "render/rasterizer/QXRenderStates.h"

#include <algorithm>
#include <map>
#include <utility>

namespace {
// The scans start at 1 because the resolving methods take channel 0 to mean what the face itself
// shows.
constexpr int FirstMapChannel = 1;
constexpr int LastMapChannel = 99;

// The cast doesn't check the range: 70000 would come out as 4464. Callers rely on FitsEngine
// having been asked before.
template <std::size_t Count>
std::array<std::uint16_t, Count> Narrow(const std::array<int, Count>& indexes)
{
    std::array<std::uint16_t, Count> result;
    std::transform(indexes.begin(), indexes.end(), result.begin(),
                   [](int index) { return static_cast<std::uint16_t>(index); });
    return result;
}

// An edge at the border has one patch and gets NoPatch for the other. Patches after the second
// aren't passed on.
QXPatchEdge ToEngineEdge(const PatchEdge& edge)
{
    const auto patch = [&edge](std::size_t i) {
        return i < edge.patches.size() ? static_cast<std::uint16_t>(edge.patches[i]) : QXPatchEdge::NoPatch;
    };
    const auto [firstVertex, firstVector, secondVector, secondVertex] =
        Narrow(std::array{edge.firstVertex, edge.firstVector, edge.secondVector, edge.secondVertex});
    return {firstVertex, firstVector, secondVector, secondVertex, patch(0), patch(1)};
}

// The enumerators serve as the number of sides, and whatever isn't a triangle counts as a quad.
int SideCount(const Patch& patch)
{
    return patch.type == QXPatch::Triangle ? QXPatch::Triangle : QXPatch::Quad;
}

/// Has the corners follow each other the other way round, from the same one on.
void TurnRound(Patch& patch)
{
    const int sides = SideCount(patch);
    // The corners 0 1 2 3 become 0 3 2 1. For a triangle the fourth entry stays where it is.
    std::reverse(patch.vertices.begin() + 1, patch.vertices.begin() + sides);
    // There are two vectors to a side, so all of them swap ends. Side 0 now runs from corner 0 to
    // the former corner 3 and takes the former vectors 7 and 6, which belonged to side 3 in the
    // other direction.
    std::reverse(patch.vectors.begin(), patch.vectors.begin() + 2 * sides);
    // Interiors go with the corners, so the first one stays, as it does for the vertices.
    std::reverse(patch.interiors.begin() + 1, patch.interiors.begin() + sides);
    // Edges go with the sides, not the corners, so the first one moves too: 0 1 2 3 become 3 2 1
    // 0.
    std::reverse(patch.edges.begin(), patch.edges.begin() + sides);
}

/// The texture vertices of one channel, and which of them each patch uses.
class PatchCoordinates
{
public:
    // Indexes below this count are the host's own vertices; those that Place adds follow after
    // them.
    explicit PatchCoordinates(std::size_t vertexCount) : vertices(vertexCount), isPlaced(vertexCount) {}

    /// Answers the vertex that lies there: the host's, or one more where other patches have it elsewhere.
    int Place(int vertex, const TextureCoordinates& place)
    {
        const auto index = static_cast<std::size_t>(vertex);
        // The first patch to use a vertex settles its place. Say vertex 5 of 10 is placed at (0.2,
        // 0): a patch that has it at (0.7, 0) gets the new index 10, and the next one with (0.7,
        // 0) finds that index again.
        if (index < isPlaced.size() && !isPlaced[index]) {
            isPlaced[index] = true;
            vertices[index] = place;
        }
        if (index < isPlaced.size() && vertices[index] == place)
            return vertex;
        const auto [first, last] = added.equal_range(vertex);
        const auto known = std::find_if(first, last, [&](const auto& entry) {
            return vertices[static_cast<std::size_t>(entry.second)] == place;
        });
        if (known != last)
            return known->second;
        vertices.push_back(place);
        return added.emplace(vertex, static_cast<int>(vertices.size()) - 1)->second;
    }

    std::vector<TextureCoordinates> vertices;
    std::vector<TexturePatch> patches;

private:
    std::vector<bool> isPlaced;
    std::multimap<int, int> added; ///< by the host's vertex
};
} // namespace

/// Builds one patch mesh.
class Max2Zko::PatchWriter
{
public:
    // Reads everything that FitsEngine and FillMesh need. The exporter, node and source are held
    // by reference and must outlive the writer.
    PatchWriter(Max2Zko& exporter, const Node& node, const PatchMesh& source);

    /// Whether the engine's patch mesh can number all parts of the host's.
    bool FitsEngine() const;
    // Needs FitsEngine to have answered true, since the indexes are narrowed on the way.
    void FillMesh(RQXPatchMesh& mesh) const;

private:
    /// What all patches of a material id show.
    struct Surface
    {
        // Points into the source mesh; null if no channel there has vertices.
        const PatchMapChannel* coordinates = nullptr;
        std::optional<TextureTransform> transform;
    };
    struct Channel
    {
        // May be null: the channel then carries coordinates without a material.
        QXMaterial* material = nullptr;
        bool isLight = false;
        PatchCoordinates coordinates;
    };

    const PatchMapChannel* FindMapChannel(int hostChannel) const;
    Surface ReadSurface(const ResolvedMaterial& material, int hostChannel) const;
    /// The function gives the surface of each material id.
    template <class SurfaceOf>
    PatchCoordinates ReadCoordinates(SurfaceOf surfaceOf) const;
    void AddChannel(const ResolvedMaterial& shown, int hostChannel);
    void ReadMapChannels();
    void ReadLayers();
    void AddControlPoints(RQXPatchMesh& mesh) const;
    void AddPatches(RQXPatchMesh& mesh) const;
    static void AddCoordinates(RQXPatchMesh& mesh, const PatchCoordinates& coordinates, int channel);

    Max2Zko& exporter;
    const Node& node;
    const PatchMesh& source;
    // Must stay declared before isMirrored, which is computed from it; members are initialised in
    // the order of their declaration.
    const Matrix3 offset;
    const bool isMirrored;                     ///< the patches have to be turned round
    const PatchMapChannel* firstMap = nullptr; ///< null: there are no coordinates
    std::optional<PatchCoordinates> ownCoordinates;
    // In the order in which the mesh gets them, layers before the map channels.
    std::vector<Channel> channels;
};

Max2Zko::PatchWriter::PatchWriter(Max2Zko& exporter, const Node& node, const PatchMesh& source)
    : exporter(exporter), node(node), source(source), offset(ObjectOffsetMatrix(node)),
      isMirrored(offset.Determinant() < 0.0f)
{
    // Counts down so that the lowest channel with vertices is the last to be stored: with 2 and 5,
    // firstMap ends up as 2. Both readers below depend on it.
    for (int channel = LastMapChannel; channel >= FirstMapChannel; --channel) {
        if (const PatchMapChannel* const map = FindMapChannel(channel))
            firstMap = map;
    }
    // Light lies over all layers.
    ReadLayers();
    ReadMapChannels();
}

// One limit holds for all the lists because Narrow puts each kind of index into 16 bits. The
// coordinate lists are measured after reading, as Place may have made them longer than the host's.
bool Max2Zko::PatchWriter::FitsEngine() const
{
    std::size_t largest =
        std::max({source.vertices.size(), source.vectors.size(), source.patches.size(), source.edges.size()});
    if (ownCoordinates)
        largest = std::max(largest, ownCoordinates->vertices.size());
    for (const Channel& channel : channels)
        largest = std::max(largest, channel.coordinates.vertices.size());
    return largest <= RQXPatchMesh::MaxIndexedCount;
}

// The patches must come before the coordinates, because AddCoordinates takes its patch count from
// the mesh.
void Max2Zko::PatchWriter::FillMesh(RQXPatchMesh& mesh) const
{
    AddControlPoints(mesh);
    AddPatches(mesh);
    if (ownCoordinates)
        AddCoordinates(mesh, *ownCoordinates, QXMesh::BaseChannel);
    for (const auto& [material, isLight, coordinates] : channels) {
        const int channel = mesh.AddChannel(material, false);
        // Layers are blended by their alpha: at 0.25 a quarter of the layer shows over three
        // quarters of what is below. Light channels keep the blending that AddChannel gave them.
        if (material != nullptr && !isLight) {
            mesh.SetChannelSourceBlend(channel, QXBlendFactor::SourceAlpha);
            mesh.SetChannelDestBlend(channel, QXBlendFactor::InverseSourceAlpha);
        }
        AddCoordinates(mesh, coordinates, channel);
    }
}

void Max2Zko::PatchWriter::AddControlPoints(RQXPatchMesh& mesh) const
{
    mesh.SetPointCounts(static_cast<int>(source.vertices.size()), static_cast<int>(source.vectors.size()));
    for (int i = 0; i < mesh.GetVertexPointCount(); ++i)
        mesh.SetVertexPoint(i, SwapAxes(source.vertices[static_cast<std::size_t>(i)] * offset));
    // Vectors are treated as positions like the vertices, not as directions, so they get the same
    // matrix and the same swap of axes.
    for (int i = 0; i < mesh.GetVectorCount(); ++i)
        mesh.SetVector(i, SwapAxes(source.vectors[static_cast<std::size_t>(i)] * offset));
}

void Max2Zko::PatchWriter::AddPatches(RQXPatchMesh& mesh) const
{
    mesh.SetEdgeCount(static_cast<int>(source.edges.size()));
    for (int i = 0; i < mesh.GetEdgeCount(); ++i)
        mesh.SetEdge(i, ToEngineEdge(source.edges[static_cast<std::size_t>(i)]));

    mesh.SetPatchCount(static_cast<int>(source.patches.size()));
    const QXMaterial* material = nullptr;
    for (int i = 0; i < mesh.GetPatchCount(); ++i) {
        // A copy, because TurnRound changes the patch and the source is const.
        Patch patch = source.patches[static_cast<std::size_t>(i)];
        // The material is looked up again where the id differs from that of the patch before: ids
        // 1 1 2 1 take three lookups.
        if (i == 0 || patch.materialId != source.patches[static_cast<std::size_t>(i - 1)].materialId)
            material = exporter.exportContext->FindMaterial(
                exporter.ResolveMaterial(node.material, patch.materialId, 0).key);
        if (isMirrored)
            TurnRound(patch);
        mesh.SetPatch(i, {SideCount(patch), patch.smoothingGroups, Narrow(patch.vertices),
                          Narrow(patch.vectors), Narrow(patch.interiors), Narrow(patch.edges),
                          material != nullptr ? material->GetId() : 0});
    }
}

/// Null unless the channel has vertices.
const PatchMapChannel* Max2Zko::PatchWriter::FindMapChannel(int hostChannel) const
{
    const PatchMapChannel* const map = source.Map(hostChannel);
    return map != nullptr && !map->vertices.empty() ? map : nullptr;
}

/// Without the channel that it names, a material takes the first one.
Max2Zko::PatchWriter::Surface Max2Zko::PatchWriter::ReadSurface(const ResolvedMaterial& material,
                                                                int hostChannel) const
{
    const PatchMapChannel* const map = FindMapChannel(hostChannel);
    return {map != nullptr ? map : firstMap, ReadTextureTransform(material.image)};
}

// Needs at least one patch and a firstMap; ConvertPatchMesh and the callers see to that. The
// function is asked once for each run of patches with the same id.
template <class SurfaceOf>
PatchCoordinates Max2Zko::PatchWriter::ReadCoordinates(SurfaceOf surfaceOf) const
{
    Surface surface = surfaceOf(source.patches.front().materialId);
    // Sized for the map of the first patch. Where another material reads a different map, Place
    // adds a vertex if the number is out of range or already lies elsewhere.
    PatchCoordinates read(surface.coordinates->vertices.size());
    for (std::size_t i = 0; i < source.patches.size(); ++i) {
        const Patch& patch = source.patches[i];
        if (i > 0 && patch.materialId != source.patches[i - 1].materialId)
            surface = surfaceOf(patch.materialId);
        // Each patch gets an entry, even if none of its corners has coordinates, so that the
        // entries stay in step with the patches of the mesh.
        TexturePatch& corners = read.patches.emplace_back();
        for (std::size_t corner = 0; corner < static_cast<std::size_t>(SideCount(patch)); ++corner) {
            const PatchMapChannel& map = *surface.coordinates;
            const int vertex = i < map.patches.size() ? map.patches[i][corner] : -1;
            if (vertex < 0 || static_cast<std::size_t>(vertex) >= map.vertices.size())
                continue;
            const Point3& value = map.vertices[static_cast<std::size_t>(vertex)];
            TextureCoordinates place{value.x, value.y};
            // Comes before Place, which compares final places: materials that shift the same host
            // vertex differently need separate vertices.
            ApplyTextureTransform(place, surface.transform);
            corners[corner] = read.Place(vertex, place);
        }
        // The same turn that TurnRound gives the vertices, so each corner keeps its coordinates.
        if (isMirrored)
            std::reverse(corners.begin() + 1, corners.begin() + SideCount(patch));
    }
    return read;
}

// The surface is the same for all patches, whatever their material id, since a channel of the mesh
// has one material.
void Max2Zko::PatchWriter::AddChannel(const ResolvedMaterial& shown, int hostChannel)
{
    const Surface surface = ReadSurface(shown, hostChannel);
    if (firstMap != nullptr)
        channels.push_back({exporter.exportContext->FindMaterial(shown.key), shown.isLight,
                            ReadCoordinates([&](int) { return surface; })});
}

/// The channel of the first patch's image goes to the vertices themselves, the others to channels of the
/// mesh.
void Max2Zko::PatchWriter::ReadMapChannels()
{
    if (firstMap == nullptr)
        return;
    // Set by ownSurface as a side effect, so it can be read once ReadCoordinates has gone through
    // the patches.
    bool isFaceMapped = false;
    const auto ownSurface = [&](int materialId) {
        const ResolvedMaterial shown = exporter.ResolveMaterial(node.material, materialId, 0);
        isFaceMapped |=
            shown.image != nullptr && (shown.material->Requirements() & MaterialRequirements::FaceMap) != 0;
        return ReadSurface(shown, shown.mapChannel);
    };
    ownCoordinates = ReadCoordinates(ownSurface);
    if (isFaceMapped)
        exporter.ReportLeftOut("images on each patch of", node.name);

    // Each id once, in order of appearance. ResolveChannel takes the front one for the face whose
    // own image counts.
    std::vector<int> materialIds;
    for (const Patch& patch : source.patches) {
        if (std::ranges::find(materialIds, patch.materialId) == materialIds.end())
            materialIds.push_back(patch.materialId);
    }
    const PatchMapChannel* const ownMap = ownSurface(materialIds.front()).coordinates;
    for (int channel = FirstMapChannel; channel <= LastMapChannel; ++channel) {
        const PatchMapChannel* const map = FindMapChannel(channel);
        if (map == nullptr)
            continue;
        const ResolvedMaterial drawn = exporter.ResolveChannel(node.material, materialIds, channel);
        // All images lie on the first channel unless someone chose another one.
        const bool liesOver = drawn.isLight || (drawn.material != nullptr && channel > FirstMapChannel);
        // With the first patch's image on channel 1 and further coordinates on channel 3, channel
        // 3 is added even if nothing is drawn with it, while channel 1 is added if light lies on
        // it.
        if (map != ownMap || liesOver)
            AddChannel(drawn, channel);
    }
}

/// The engine makes the faces of a patch mesh from its patches, so it can't be cut: one set of layers lies
/// over all of them.
void Max2Zko::PatchWriter::ReadLayers()
{
    std::vector<ResolvedMaterial> layers;
    for (std::size_t i = 0; i < source.patches.size(); ++i) {
        const int materialId = source.patches[i].materialId;
        if (i > 0 && materialId == source.patches[i - 1].materialId)
            continue;
        std::vector<ResolvedMaterial> found = exporter.ResolveLayers(node.material, materialId);
        // Patches without layers don't count as different. If ids 1 and 3 have layers A and B and
        // id 2 has none, A and B lie over the whole mesh; if id 3 has B alone, the mesh gets no
        // layers at all.
        if (!layers.empty() && !found.empty() &&
            !std::ranges::equal(found, layers, {}, &ResolvedMaterial::key, &ResolvedMaterial::key)) {
            exporter.Report(ReportLevel::Steps, "\r\nNot split: patch mesh %s\r\n", node.name.c_str());
            return;
        }
        if (!found.empty())
            layers = std::move(found);
    }
    for (const ResolvedMaterial& layer : layers)
        AddChannel(layer, layer.mapChannel);
}

void Max2Zko::PatchWriter::AddCoordinates(RQXPatchMesh& mesh, const PatchCoordinates& coordinates,
                                          int channel)
{
    mesh.SetTexturePatchCount(mesh.GetPatchCount(), channel);
    mesh.SetTextureVertexCount(static_cast<int>(coordinates.vertices.size()), channel);
    int index = 0;
    for (const auto& [u, v] : coordinates.vertices)
        mesh.SetTextureVertex(index++, u, v, channel);
    index = 0;
    for (const TexturePatch& corners : coordinates.patches)
        mesh.SetTexturePatch(index++, {Narrow(corners)}, channel);
}

void Max2Zko::ConvertPatchMesh(Node& node, RQX3dEntity& entity)
{
    const HostObject* const object = node.Evaluate(0).object;
    // Has to live until the mesh is filled, because patches and the writer refer to what it holds.
    const Evaluated<PatchObject> source = EvalPatchObject(node, 0);
    if (source == nullptr)
        return;
    const char* const name = node.name.c_str();
    if (QXMesh* const shared = FindInstanceMesh(node, object)) {
        entity.SelectMesh(shared, true);
        Report(ReportLevel::Steps, "%sPatch Mesh Instance: %s.....", Indentation().CStr(), name);
        return;
    }
    Report(ReportLevel::Steps, "%sPatch Mesh : %s.....", Indentation().CStr(), name);
    const PatchMesh& patches = source->patchMesh;
    // Besides sparing empty meshes, this guards the writer, which reads the first patch without
    // asking.
    if (patches.vertices.empty() || patches.vectors.empty() || patches.patches.empty())
        return;
    const PatchWriter writer(*this, node, patches);
    // A mesh that is too large isn't created at all, and so is reported below like one that the
    // engine refused.
    RQXPatchMesh* const mesh =
        writer.FitsEngine() ? exportContext->CreatePatchMesh((node.name + "_Mesh").c_str(), GeKeyOf(&node))
                            : nullptr;
    if (mesh == nullptr)
        return ReportPartNotConverted("patch mesh", node.name);
    Report(ReportLevel::Verbose, "%sPatch Mesh: %d Control Points, %d Patches, %d Vectors",
           Indentation().CStr(), static_cast<int>(patches.vertices.size()),
           static_cast<int>(patches.patches.size()), static_cast<int>(patches.vectors.size()));

    mesh->SetIterationCount(patches.tessellationSteps);
    writer.FillMesh(*mesh);
    // Comes after the step count and all the data, from which the faces are made.
    mesh->TessellatePatches();
    entity.SelectMesh(mesh, true);
    AddInstanceRecord(node, object, mesh);
}

#include "maxplugin/Max2Zko.h"

#include "entities/RQX3dEntity.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "maxplugin/HostAxes.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostGeometry.h"
#include "platform/host/HostScene.h"

#include <algorithm>

namespace {
constexpr int FirstMapChannel = 1;
constexpr int LastMapChannel = 99;

template <std::size_t Count>
std::array<std::uint16_t, Count> Narrow(const std::array<int, Count>& indexes)
{
    std::array<std::uint16_t, Count> result;
    std::transform(indexes.begin(), indexes.end(), result.begin(),
                   [](int index) { return static_cast<std::uint16_t>(index); });
    return result;
}

QXPatchEdge ToEngineEdge(const PatchEdge& edge)
{
    const auto patch = [&edge](std::size_t i) {
        return i < edge.patches.size() ? static_cast<std::uint16_t>(edge.patches[i]) : QXPatchEdge::NoPatch;
    };
    const auto [firstVertex, firstVector, secondVector, secondVertex] =
        Narrow(std::array{edge.firstVertex, edge.firstVector, edge.secondVector, edge.secondVertex});
    return {firstVertex, firstVector, secondVector, secondVertex, patch(0), patch(1)};
}

/// Whether the engine's patch mesh can number all parts of the host's.
bool FitsEngine(const PatchMesh& patches)
{
    std::size_t largest = std::max(
        {patches.vertices.size(), patches.vectors.size(), patches.patches.size(), patches.edges.size()});
    for (int channel = FirstMapChannel; channel <= LastMapChannel; ++channel) {
        if (const PatchMapChannel* const map = patches.Map(channel))
            largest = std::max(largest, map->vertices.size());
    }
    return largest <= RQXPatchMesh::MaxIndexedCount;
}
} // namespace

/// Builds one patch mesh.
class Max2Zko::PatchWriter
{
public:
    PatchWriter(const Max2Zko& exporter, const Node& node, const PatchMesh& source, RQXPatchMesh& mesh)
        : exporter(exporter), node(node), source(source), mesh(mesh)
    {}

    void AddControlPoints();
    void AddPatches();
    /// The first of the host's channels goes to the vertices themselves, the others to channels of the mesh.
    void AddMapChannels();

private:
    void FillMapChannel(const PatchMapChannel& map, int hostChannel, int channel);

    const Max2Zko& exporter;
    const Node& node;
    const PatchMesh& source;
    RQXPatchMesh& mesh;
};

void Max2Zko::PatchWriter::AddControlPoints()
{
    const Matrix3 offset = ObjectOffsetMatrix(node);
    mesh.SetPointCounts(static_cast<int>(source.vertices.size()), static_cast<int>(source.vectors.size()));
    for (int i = 0; i < mesh.GetVertexPointCount(); ++i)
        mesh.SetVertexPoint(i, SwapAxes(source.vertices[static_cast<std::size_t>(i)] * offset));
    for (int i = 0; i < mesh.GetVectorCount(); ++i)
        mesh.SetVector(i, SwapAxes(source.vectors[static_cast<std::size_t>(i)] * offset));
}

void Max2Zko::PatchWriter::AddPatches()
{
    mesh.SetEdgeCount(static_cast<int>(source.edges.size()));
    for (int i = 0; i < mesh.GetEdgeCount(); ++i)
        mesh.SetEdge(i, ToEngineEdge(source.edges[static_cast<std::size_t>(i)]));

    mesh.SetPatchCount(static_cast<int>(source.patches.size()));
    const QXMaterial* material = nullptr;
    for (int i = 0; i < mesh.GetPatchCount(); ++i) {
        const Patch& patch = source.patches[static_cast<std::size_t>(i)];
        if (i == 0 || patch.materialId != source.patches[static_cast<std::size_t>(i - 1)].materialId)
            material = exporter.exportContext->FindMaterial(
                exporter.ResolveMaterial(node.material, patch.materialId, 0).key);
        mesh.SetPatch(i, {patch.type == QXPatch::Triangle ? QXPatch::Triangle : QXPatch::Quad,
                          patch.smoothingGroups, Narrow(patch.vertices), Narrow(patch.vectors),
                          Narrow(patch.interiors), Narrow(patch.edges),
                          material != nullptr ? material->GetId() : 0});
    }
}

void Max2Zko::PatchWriter::AddMapChannels()
{
    bool isFirst = true;
    for (int hostChannel = FirstMapChannel; hostChannel <= LastMapChannel; ++hostChannel) {
        const PatchMapChannel* const map = source.Map(hostChannel);
        if (map == nullptr || map->vertices.empty())
            continue;
        int channel = QXMesh::BaseChannel;
        if (!isFirst) {
            const ResolvedMaterial material =
                exporter.ResolveMaterial(node.material, source.patches.front().materialId, hostChannel);
            channel = mesh.AddChannel(exporter.exportContext->FindMaterial(material.key), false);
        }
        isFirst = false;
        FillMapChannel(*map, hostChannel, channel);
    }
}

void Max2Zko::PatchWriter::FillMapChannel(const PatchMapChannel& map, int hostChannel, int channel)
{
    mesh.SetTexturePatchCount(mesh.GetPatchCount(), channel);
    mesh.SetTextureVertexCount(static_cast<int>(map.vertices.size()), channel);
    TextureTransform transform;
    bool hasTransform = false;
    for (std::size_t i = 0; i < std::min(source.patches.size(), map.patches.size()); ++i) {
        const Patch& patch = source.patches[i];
        if (i == 0 || patch.materialId != source.patches[i - 1].materialId)
            hasTransform = ReadTextureTransform(
                exporter.ResolveMaterial(node.material, patch.materialId, hostChannel).material, transform);
        const int corners = patch.type == QXPatch::Triangle ? 3 : 4;
        TexturePatch vertices{};
        for (std::size_t corner = 0; corner < static_cast<std::size_t>(corners); ++corner) {
            const int vertex = map.patches[i][corner];
            if (vertex < 0 || static_cast<std::size_t>(vertex) >= map.vertices.size())
                continue;
            const Point3& value = map.vertices[static_cast<std::size_t>(vertex)];
            TextureCoordinates coordinates{value.x, value.y};
            ApplyTextureTransform(coordinates, transform, hasTransform);
            mesh.SetTextureVertex(vertex, coordinates.u, coordinates.v, channel);
            vertices[corner] = vertex;
        }
        mesh.SetTexturePatch(static_cast<int>(i), {Narrow(vertices)}, channel);
    }
}

void Max2Zko::ConvertPatchMesh(Node& node, RQX3dEntity& entity)
{
    const HostObject* const object = node.Evaluate(0).object;
    const Evaluated<PatchObject> source = EvalPatchObject(node, 0);
    if (source == nullptr)
        return;
    const char* const name = node.name.c_str();
    if (QXMesh* const shared = FindInstanceMesh(object, node.material)) {
        entity.SelectMesh(shared, true);
        Report(ReportLevel::Steps, "%sPatch Mesh Instance: %s.....", Indentation().CStr(), name);
        return;
    }
    Report(ReportLevel::Steps, "%sPatch Mesh : %s.....", Indentation().CStr(), name);
    const PatchMesh& patches = source->patchMesh;
    if (patches.vertices.empty() || patches.vectors.empty() || patches.patches.empty())
        return;
    RQXPatchMesh* const mesh =
        FitsEngine(patches) ? exportContext->CreatePatchMesh((node.name + "_Mesh").c_str(), GeKeyOf(&node))
                            : nullptr;
    if (mesh == nullptr)
        return ReportPartNotConverted("patch mesh", node.name);
    Report(ReportLevel::Verbose, "%sPatch Mesh: %d Control Points, %d Patches, %d Vectors",
           Indentation().CStr(), static_cast<int>(patches.vertices.size()),
           static_cast<int>(patches.patches.size()), static_cast<int>(patches.vectors.size()));

    mesh->SetIterationCount(patches.tessellationSteps);
    PatchWriter writer(*this, node, patches, *mesh);
    writer.AddControlPoints();
    writer.AddPatches();
    writer.AddMapChannels();
    mesh->TessellatePatches();
    entity.SelectMesh(mesh, true);
    AddInstanceRecord(object, node.material, mesh);
}

/*
 * Keeps the points that queries have found in a cloud and draws them as points, sprites or meshes.
 * A query starts with BeginQuery, which may answer that the points are right already; otherwise
 * the found points are added one by one. Vertices are written only when needed: what affects them
 * raises a counter, and a buffer is filled again when the counter noted in it differs. Material
 * and mesh are plain pointers, so DropPendingDeletions has to run before objects marked for
 * deletion are gone.
 */
#include "entities/pointcloud/CloudSelection.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXRenderContext.h"
#include "entities/pointcloud/RQX3dPointCloud.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxTransform.h"
#include "mathlib/pictures/JxColor.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXRenderStates.h"

#include <algorithm>
#include <cstring>

namespace {
/// Bits of a selection's flag word.
struct Flags
{
    enum : std::uint32_t
    {
        ModeMask = 0x7, ///< CloudSelectionMode
        Lit = 0x10,
        BuffersCurrent = 0x20, ///< in files of others
        Shown = 0x40,
        MaterialColor = 0x80,
    };
};

constexpr int MaxMeshes = 10000;
} // namespace

CloudSelection::CloudSelection(RQX3dPointCloud& cloud, const char* name, int capacity)
    : cloud(cloud), name(name), capacity(capacity), flags(Flags::Shown)
{}

void CloudSelection::ChangeFlags(std::uint32_t bits, bool on)
{
    flags = on ? flags | bits : flags & ~bits;
}

void CloudSelection::SetMaterial(QXMaterial* newMaterial)
{
    // The vertices hold the material's colour only while it is used for all points; otherwise
    // another material leaves the buffers as they are.
    if (material != newMaterial && UsesMaterialColor())
        VerticesChanged();
    material = newMaterial;
}

void CloudSelection::SetUseMaterialColor(bool on)
{
    if (UsesMaterialColor() != on)
        VerticesChanged();
    ChangeFlags(Flags::MaterialColor, on);
}

bool CloudSelection::UsesMaterialColor() const
{
    return (flags & Flags::MaterialColor) != 0;
}

bool CloudSelection::IsShown() const
{
    return (flags & Flags::Shown) != 0;
}

void CloudSelection::Show(bool on)
{
    ChangeFlags(Flags::Shown, on);
}

bool CloudSelection::IsLightingEnabled() const
{
    return (flags & Flags::Lit) != 0;
}

void CloudSelection::EnableLighting(bool on)
{
    ChangeFlags(Flags::Lit, on);
}

CloudSelectionMode CloudSelection::GetDisplayMode() const
{
    return static_cast<CloudSelectionMode>(flags & Flags::ModeMask);
}

void CloudSelection::SetDisplayMode(CloudSelectionMode mode)
{
    flags = (flags & ~Flags::ModeMask) | (static_cast<std::uint32_t>(mode) & Flags::ModeMask);
}

// Points

int CloudSelection::GetPointIndex(int index) const
{
    const CloudSelectedPoint* const point = GetPoint(index);
    return point != nullptr ? point->index : -1;
}

void CloudSelection::SetCapacity(int newCapacity)
{
    capacity = newCapacity;
    // The same query may find more or fewer points with the new capacity, so it must not count as
    // answered.
    lastQuery = {};
}

void CloudSelection::Empty()
{
    points.Clear();
    // Otherwise the last query, asked again, would count as answered by no points at all.
    lastQuery = {};
    VerticesChanged();
}

void CloudSelection::MovePoints(const JxVec3& offset)
{
    for (CloudSelectedPoint& point : points)
        point.position += offset;
    // The remembered shape is still in the old frame and no longer describes these points.
    lastQuery = {};
    VerticesChanged();
}

// When this returns false, the caller must add nothing. After a search for sphere A, asking for A
// anew gives false. Adding box B to the points of A forgets the query, so A would then run again;
// had A found nothing, B would be remembered, as its points stand alone.
bool CloudSelection::BeginQuery(const Query& query, bool replaces)
{
    if (replaces && query.index() != 0 && query == lastQuery)
        return false;
    if (replaces)
        points.Clear();
    // What is added to other points isn't the answer to the query alone.
    lastQuery = points.IsEmpty() ? query : Query{};
    // Add doesn't raise the counter itself, so this has to cover the points that the query adds
    // before the next drawing.
    VerticesChanged();
    return true;
}

void CloudSelection::DropPendingDeletions()
{
    // Goes through SetMaterial because the vertices may hold the material's colour. They hold
    // nothing of the mesh.
    if (material != nullptr && material->IsMarkedForDeletion())
        SetMaterial(nullptr);
    if (mesh != nullptr && mesh->IsMarkedForDeletion())
        mesh = nullptr;
}

// Saving and loading

void CloudSelection::Save(QXChunk& chunk) const
{
    // Load skips this word and reads the others in the same order, so both must change together.
    chunk.PutInt(0);
    chunk.PutInt(capacity);
    chunk.PutDword(flags);
    chunk.PutText(name.CStr());
    chunk.PutObject(material);
    chunk.PutObject(mesh);
}

std::unique_ptr<CloudSelection> CloudSelection::Load(QXChunk& chunk, RQX3dPointCloud& cloud)
{
    chunk.SkipWords(1);
    auto selection = std::make_unique<CloudSelection>(cloud, "", chunk.FetchInt());
    selection->flags = chunk.FetchDword() & ~Flags::BuffersCurrent;
    selection->name = chunk.FetchTextValue();
    QXEngineContext* const context = cloud.GetContext();
    selection->material = QXCastObject<QXMaterial>(chunk.FetchObject(context), QXClassIds::Material);
    selection->mesh = QXCastObject<QXMesh>(chunk.FetchObject(context), QXClassIds::Mesh);
    return selection;
}

// Drawing

void CloudSelection::Draw(QXRenderContext& renderContext)
{
    if (!IsShown() || points.IsEmpty())
        return;
    QXRasterizerContext& rasterizer = *renderContext.RasterizerContext();
    // A little in front of the cloud's own points.
    constexpr float nearer = 1.0025f;
    const JxMat4 projection = rasterizer.GetProjectionMatrix();
    JxMat4 shifted = projection;
    // In a perspective projection this element is divided by the distance. With near plane 1, far
    // plane 1001 and depths from 0 to 1 it is -1.001, and at distance 100 the depth goes from
    // 0.99099 to 0.990965, while x and y on the screen stay the same.
    shifted[3][2] *= nearer;
    rasterizer.SetTransform(QXTransformKind::Projection, shifted);

    cloud.SetPointStates(rasterizer, IsLightingEnabled());
    if (GetDisplayMode() == CloudSelectionMode::Meshes && mesh != nullptr)
        DrawMeshes(renderContext);
    else
        DrawPoints(renderContext);
    if (IsLightingEnabled())
        rasterizer.WriteRenderState(QXRenderStateId::ColorVertex, 0);
    rasterizer.SetTransform(QXTransformKind::Projection, projection);
}

void CloudSelection::DrawMeshes(QXRenderContext& renderContext)
{
    QXRasterizerContext& rasterizer = *renderContext.RasterizerContext();
    if (points.Count() > MaxMeshes)
        cloud.GetContext()->OutputToConsole(
            "Warning : trying to render more than 10000 primitive in selection, clamping to 10000", true);
    for (int i = 0; i < std::min(points.Count(), MaxMeshes); ++i) {
        JxVec3 place;
        cloud.PointToFrame(place, points[i].position);
        JxMat4 world;
        world.SetRow(3, place);
        rasterizer.SetTransform(QXTransformKind::World, world);
        mesh->Draw(&renderContext, &cloud);
    }
    // The loop leaves the transform of the last mesh behind.
    rasterizer.SetTransform(QXTransformKind::World, cloud.GetWorldTransform());
}

void CloudSelection::DrawPoints(QXRenderContext& renderContext)
{
    QXRasterizerContext& rasterizer = *renderContext.RasterizerContext();
    if (UsesMaterialColor() && material != nullptr) {
        const std::uint32_t color = JxColorToArgb(material->GetDiffuse());
        // The material can change its colour without the selection being told, so the colour is
        // compared at each drawing.
        if (std::exchange(materialColor, color) != color)
            VerticesChanged();
    }
    std::span<const CloudSelectedPoint> all(points.begin(), points.end());
    const int largestBuffer = rasterizer.GetDriver()->GetCapabilities().maxVerticesPerBuffer;
    const std::size_t perBuffer = largestBuffer > 0 ? static_cast<std::size_t>(largestBuffer) : all.size();
    std::vector<std::pair<int, int>> filled; // buffers with their vertices
    // 150 points with at most 65 per buffer make parts of 65, 65 and 20. Buffers are used again
    // from one drawing to the next, and one is added only when there are more parts than buffers.
    for (; !all.empty(); all = all.subspan(std::min(perBuffer, all.size()))) {
        if (filled.size() == buffers.size())
            buffers.emplace_back(cloud.GetContext(), QXRasterizerObjectKind::VertexBuffer);
        const int buffer = buffers[filled.size()];
        const auto part = all.first(std::min(perBuffer, all.size()));
        FillBuffer(rasterizer, buffer, part);
        filled.emplace_back(buffer, static_cast<int>(part.size()));
    }
    const bool asSprites = GetDisplayMode() == CloudSelectionMode::Sprites;
    cloud.DrawWithMaterial(renderContext, material, asSprites, {}, [&] {
        for (const auto& [buffer, count] : filled)
            rasterizer.DrawVertexBuffer(QXPrimitiveType::PointList, buffer, 0, count, nullptr, 0);
    });
}

void CloudSelection::FillBuffer(QXRasterizerContext& rasterizer, int buffer,
                                std::span<const CloudSelectedPoint> part)
{
    const int count = static_cast<int>(part.size());
    const CloudVertexLayout layout(cloud.GetAttributes(), cloud.IsLightingEnabled(),
                                   cloud.UsesMaterialColor() || UsesMaterialColor());
    layout.PrepareBuffer(rasterizer, buffer, count, true);
    QXVertexBufferDesc* const desc = rasterizer.VertexBufferDescAt(buffer);
    // The first counter stands for the points and their common colour, the second for the cloud's
    // streams. When both match, the buffer is drawn as it is.
    if (desc == nullptr ||
        (desc->positionsChange == change && desc->streamsChange == cloud.GetStreamsChange()))
        return;
    auto* const vertices = static_cast<std::byte*>(rasterizer.LockVertexBuffer(buffer, 0, count, 0));
    if (vertices == nullptr)
        return;
    std::vector<int> indexes;
    indexes.reserve(part.size());
    for (const CloudSelectedPoint& point : part) {
        // The position comes first in each vertex. The number of indexes collected so far is also
        // the number of this vertex.
        std::memcpy(vertices + indexes.size() * layout.GetSize(), &point.position, sizeof(JxVec3));
        indexes.push_back(point.index);
    }
    layout.WriteStreams(vertices, indexes, cloud.GetAttributes(), UsesMaterialColor() ? material : nullptr,
                        rasterizer);
    rasterizer.UnlockVertexBuffer(buffer);
    // Noted only after writing, so that a failed lock leads to another try at the next drawing.
    desc->positionsChange = change;
    desc->streamsChange = cloud.GetStreamsChange();
}

// Makes vertices, faces and normals from patches.

#include "Sources/QXEngineContext.h"
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/mesh/ResizeFilled.h"
#include "geometry/patch/PatchLattice.h"
#include "geometry/patch/RQXPatchMesh.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

using Flags = QXPatchFlags;

namespace {

// More than these are made only by patches whose sides aren't cut.
constexpr int VertexLimit = 65000;
constexpr int FaceLimit = 30000;

// The numbers 0 to 65535 fit in 16 bits, so a mesh of exactly this many vertices can still be
// indexed.
constexpr int IndexableVertices = 0x10000;

/// Whether some vertices belong to no patch. Told once, since every mesh of such a scene has them.
void WarnOfUnusedPoints(const RQXPatchMesh& mesh, const PatchTopology& topology)
{
    static bool isTold = false;
    // Copies stand behind the mesh's own points, so a larger count shows that there are some.
    const bool hasCopies = topology.vertices.Count() > mesh.GetVertexPointCount();
    // A patch has at most four corners, so more vertices than four per patch can't all be in use:
    // with two patches, a ninth one is spare.
    if (isTold || !hasCopies || topology.vertices.Count() <= 4 * mesh.GetPatchCount() ||
        mesh.GetContext() == nullptr)
        return;
    // Set only when there is a context to tell, so a mesh without one doesn't use up the warning.
    isTold = true;
    mesh.GetContext()->ConsoleAlertf("Patch Mesh %s is invalid (some control points are not used at all). "
                                     "Check the model in the DCC tool",
                                     mesh.GetName() != nullptr ? mesh.GetName() : "");
}

} // namespace

/// One run of TessellatePatches. Vertices stand in this order: those at corners, those between the ends of
/// each edge, those inside each patch.
class RQXPatchMesh::Tessellation
{
public:
    // Takes the segments and run starts from the mesh as it is now, so the topology has to be
    // built and the iteration count fitted before. PlaceVertices comes next, since BuildNormals
    // and TakeGroupIndices use what it leaves.
    explicit Tessellation(RQXPatchMesh& mesh);

    void PlaceVertices(bool buildFaces);
    void BuildNormals();
    /// What the faces of each of the mesh's groups are drawn from. Empty when no faces were made, and when 16
    /// bits can't number the vertices.
    std::vector<JxArray<std::uint16_t>> TakeGroupIndices();

private:
    const PatchLattice& LatticeOf(const QXPatch& patch) const
    {
        // A lattice exists only if the topology counted a patch of its type.
        return patch.type == QXPatch::Quad ? *quads : *triangles;
    }
    /// The first vertex of one of the edge's runs.
    int FirstOf(int edge, int run) const
    {
        // With 4 segments a run has 3 vertices: if run 0 starts at 20, run 1 starts at 23. An edge
        // with one run gives run 0 for both, which is how two patches come to share its vertices.
        return runStarts[edge] + (run < topology.edges[edge].RunCount() ? run * (segments - 1) : 0);
    }
    int VertexOnSide(int patch, int side, int step) const;
    void PlacePatch(int patch);
    void AddFaces(int patch);
    void AddIndices(const JxArray<int>& places, std::size_t group);

    RQXPatchMesh& mesh;
    const PatchModel& model;
    const PatchTopology& topology;
    const int segments;
    std::optional<PatchLattice> triangles;
    std::optional<PatchLattice> quads;
    JxArray<int> triangleIndices;
    JxArray<int> quadIndices;
    std::vector<JxArray<std::uint16_t>> groupIndices;
    JxArray<int> runStarts;
    // Moves past the runs of the edges in the constructor, then past the inside of each patch in
    // PlacePatch.
    int nextInterior;
    int nextFace = 0;
    JxArray<int> vertexAt; ///< for the places of the present patch
};

// Members are initialised in the order of their declaration, so topology is ready when
// nextInterior reads it. Four corner vertices and four edges of one run each, at 3 segments, give
// the run starts 4, 6, 8 and 10, and insides from 12 on.
RQXPatchMesh::Tessellation::Tessellation(RQXPatchMesh& mesh)
    : mesh(mesh), model(mesh.model), topology(mesh.topology), segments(mesh.iterationCount + 1),
      nextInterior(topology.vertices.Count())
{
    if (topology.triangleCount != 0) {
        triangles.emplace(QXPatch::Triangle, segments);
        triangleIndices = triangles->MakeIndices();
    }
    if (topology.quadCount != 0) {
        quads.emplace(QXPatch::Quad, segments);
        quadIndices = quads->MakeIndices();
    }
    runStarts.Reserve(topology.edges.Count());
    for (const PatchTopology::Edge& edge : topology.edges) {
        runStarts.PushBack(nextInterior);
        nextInterior += edge.RunCount() * (segments - 1);
    }
}

// The step counts from the patch's corner and goes from 1 to segments - 1; corners aren't in a
// run, hence the - 1. With 4 segments, step 1 is the run's first vertex, or its third if the patch
// follows the edge backwards.
int RQXPatchMesh::Tessellation::VertexOnSide(int patch, int side, int step) const
{
    const int index = model.patches[patch].edges[static_cast<std::size_t>(side)];
    const int run = topology.edges[index].runs[1].IsOf(patch, side) ? 1 : 0;
    const bool isReversed = QXIsSideReversed(model.patches[patch], side, model.edges[index]);
    return FirstOf(index, run) + (isReversed ? segments - step : step) - 1;
}

void RQXPatchMesh::Tessellation::PlaceVertices(bool buildFaces)
{
    // A copy names the same point as its original, so both get the same position.
    for (int i = 0; i < topology.vertices.Count(); ++i)
        mesh.vertices[i].position = model.points[topology.vertices[i].point];
    for (int patch = 0; patch < model.patches.Count(); ++patch) {
        if (!topology.IsDrawn(patch))
            continue;
        PlacePatch(patch);
        // Has to come before the next PlacePatch, which overwrites the vertexAt that the faces are
        // made from.
        if (buildFaces)
            AddFaces(patch);
    }
}

// First finds the vertex for each place of the lattice, then computes positions and UVs for the
// places that this patch has to fill.
void RQXPatchMesh::Tessellation::PlacePatch(int index)
{
    const QXPatch& patch = model.patches[index];
    const PatchLattice& lattice = LatticeOf(patch);
    const PatchLattice::Net net = PatchLattice::MakeNet(model, patch);

    // Other patches may have placed the vertices on the sides already; they lie there for this one as well.
    JxArray<int> ownPlaces;
    vertexAt.Resize(lattice.PlaceCount());
    for (int side = 0; side < patch.SideCount(); ++side) {
        const int corner = lattice.PlaceOnSide(side, 0);
        vertexAt[corner] = topology.corners[index][static_cast<std::size_t>(side)];
        const PatchTopology::Edge& edge = topology.edges[patch.edges[static_cast<std::size_t>(side)]];
        // Each run is filled by one patch: on a shared edge by the one in runs[0], on an unshared
        // edge by the patch on each run's own side.
        const bool isOwn =
            edge.runs[0].IsOf(index, side) || (!edge.isShared && edge.runs[1].IsOf(index, side));
        for (int step = 1; step < segments; ++step) {
            const int place = lattice.PlaceOnSide(side, step);
            vertexAt[place] = VertexOnSide(index, side, step);
            if (isOwn)
                ownPlaces.PushBack(place);
        }
    }
    lattice.ForEachInterior([&](int place) {
        // Numbers are given out patch by patch, so the same topology and segments give the same
        // numbers again. Faces that are kept rely on this.
        vertexAt[place] = nextInterior++;
        ownPlaces.PushBack(place);
    });

    for (int place : ownPlaces)
        mesh.vertices[vertexAt[place]].position = lattice.PositionAt(place, net);
    // Corners join only after the positions are computed. They need UVs, but PlaceVertices has
    // already put them exactly on their control points.
    for (int side = 0; side < patch.SideCount(); ++side)
        ownPlaces.PushBack(lattice.PlaceOnSide(side, 0));
    for (int i = 0; i < model.channels.Count(); ++i) {
        const QXPatchChannel& layer = model.channels[i];
        if (layer.patches.IsEmpty() || layer.vertices.IsEmpty())
            continue;
        PatchLattice::CornerUVs corners;
        for (int corner = 0; corner < patch.SideCount(); ++corner)
            if (const int vertex = layer.VertexAt(index, corner); vertex != QXPatchChannel::NoVertex)
                corners[static_cast<std::size_t>(corner)] = layer.vertices[vertex];
        for (int place : ownPlaces) {
            const int vertex = vertexAt[place];
            // The first layer goes into the vertices themselves, so layer i belongs to the mesh's
            // channel i - 1.
            JxVec2* const uv = i == 0 ? &mesh.vertices[vertex].uv : mesh.channels[i - 1].UVAt(vertex);
            if (uv != nullptr)
                *uv = lattice.UVAt(place, corners);
        }
    }
}

// Writes at nextFace, so SetFaceCount must have made room for the faces of all drawn patches.
void RQXPatchMesh::Tessellation::AddFaces(int index)
{
    const QXPatch& patch = model.patches[index];
    const auto group = static_cast<std::uint16_t>(mesh.FindOrAddGroup(mesh.FindMaterial(patch.material)));
    LatticeOf(patch).ForEachTriangle([&](int a, int b, int c) {
        mesh.faces[nextFace].group = group;
        std::uint32_t* const corners = mesh.faceIndices.begin() + std::ptrdiff_t{3} * nextFace;
        corners[0] = static_cast<std::uint32_t>(vertexAt[a]);
        corners[1] = static_cast<std::uint32_t>(vertexAt[b]);
        corners[2] = static_cast<std::uint32_t>(vertexAt[c]);
        ++nextFace;
    });
    if (mesh.vertices.Count() <= IndexableVertices)
        AddIndices(patch.type == QXPatch::Quad ? quadIndices : triangleIndices, group);
}

void RQXPatchMesh::Tessellation::AddIndices(const JxArray<int>& places, std::size_t group)
{
    if (groupIndices.size() <= group)
        groupIndices.resize(group + 1);
    JxArray<std::uint16_t>& indices = groupIndices[group];
    const auto vertex = [&](int place) { return static_cast<std::uint16_t>(vertexAt[place]); };
    // Strips are joined by repeating the last index and the next strip's first: 5 6 7 8 and 20 21
    // 22 23 become 5 6 7 8 8 20 20 21 22 23. The triangles in between have no area, and two extra
    // indices leave even positions even, which keeps the winding.
    if (segments > 1 && !indices.IsEmpty()) {
        // The braces make a copy, so the number doesn't depend on the array's storage while that
        // grows.
        indices.PushBack(std::uint16_t{indices.Back()});
        indices.PushBack(vertex(places[0]));
    }
    for (const int place : places)
        indices.PushBack(vertex(place));
}

std::vector<JxArray<std::uint16_t>> RQXPatchMesh::Tessellation::TakeGroupIndices()
{
    // Groups without faces get an empty list, so that lists and groups match one for one. If there
    // are no lists it stays so, and the caller then leaves the mesh's indices alone.
    if (!groupIndices.empty())
        groupIndices.resize(static_cast<std::size_t>(mesh.groups.Count()));
    return std::move(groupIndices);
}

void RQXPatchMesh::Tessellation::BuildNormals()
{
    mesh.BuildFaceNormals();
    JxArray<QXMeshVertex>& vertices = mesh.vertices;
    // The normals stay plain sums until all joins are done; normalising earlier would change how
    // much each side of a seam counts.
    for (QXMeshVertex& vertex : vertices)
        vertex.normal = JxZeroVec3;
    // Three indices make a face, so index 7 belongs to face 2.
    for (int i = 0; i < mesh.faceIndices.Count(); ++i)
        vertices[static_cast<int>(mesh.faceIndices[i])].normal += mesh.faces[i / 3].normal;

    // Where only the texture breaks, both sides get the light of one surface.
    for (int i = 0; i < topology.edges.Count(); ++i) {
        // A shared edge has one set of vertices and nothing to join; an edge that isn't smooth
        // keeps its break.
        if (topology.edges[i].isShared || !topology.edges[i].isSmooth)
            continue;
        for (int step = 0; step < segments - 1; ++step) {
            JxVec3& first = vertices[FirstOf(i, 0) + step].normal;
            JxVec3& second = vertices[FirstOf(i, 1) + step].normal;
            first = second = first + second;
        }
    }
    // Two passes are needed: with copies 20 and 21 of vertex 7, giving the sum back in the first
    // pass would leave 20 without the part of 21.
    for (int i = model.vertexCount; i < topology.vertices.Count(); ++i)
        if (topology.vertices[i].joinsNormals)
            vertices[topology.vertices[i].point].normal += vertices[i].normal;
    for (int i = model.vertexCount; i < topology.vertices.Count(); ++i)
        if (topology.vertices[i].joinsNormals)
            vertices[i].normal = vertices[topology.vertices[i].point].normal;

    QXNormalizeVertexNormals(vertices.begin(), vertices.Count());
    if (mesh.HasMeshFlag(QXMeshFlags::KeepsTangents))
        mesh.BuildTangentFrames();
}

// Does nothing while Tessellated is set, so code that changes what the vertices are made from has
// to clear that flag first.
void RQXPatchMesh::TessellatePatches()
{
    if ((patchFlags & Flags::Tessellated) != 0 || !HasSurface())
        return;
    drawCount = 0;
    Touch();
    // A new topology may number the vertices differently, so the faces can't be kept. It is built
    // before FitIterationCount, which counts with it.
    if (topologyChanged) {
        topologyChanged = false;
        topology.Build(model);
        patchFlags &= ~Flags::FacesCurrent;
        WarnOfUnusedPoints(*this, topology);
    }
    FitIterationCount();

    // The control points have to be final before PlacePatch takes its net from the model.
    if ((patchFlags & Flags::PlacesEdgeVectors) != 0)
        model.PlaceEdgeVectors();
    for (int i = 0; i < model.patches.Count(); ++i)
        if (topology.IsDrawn(i))
            model.ComputePatchInterior(model.patches[i]);

    const auto vertexCount = static_cast<int>(topology.CountVertices(iterationCount + 1));
    const auto faceCount = static_cast<int>(topology.CountFaces(iterationCount + 1));
    // SetIterationCount leaves FacesCurrent set; the comparison of the counts is what gets the
    // faces made again after it.
    const bool buildFaces = (patchFlags & Flags::FacesCurrent) == 0 || vertices.Count() != vertexCount ||
                            faces.Count() != faceCount;
    SetVertexCount(vertexCount);
    if (buildFaces)
        SetFaceCount(faceCount);
    // Comes before the tessellation, which writes UVs into these channels.
    MatchChannels();

    Tessellation tessellation(*this);
    tessellation.PlaceVertices(buildFaces);
    meshFlags &= ~QXMeshFlags::FaceNormalsValid;
    if (buildFaces || (patchFlags & Flags::BuildsNormals) != 0)
        tessellation.BuildNormals();
    // The choice follows AddIndices: one segment gives separate triangles, more give strips.
    if (std::vector<JxArray<std::uint16_t>> indices = tessellation.TakeGroupIndices(); !indices.empty())
        TakeGroupIndices(std::move(indices),
                         iterationCount > 0 ? QXPrimitiveType::TriangleStrip : QXPrimitiveType::TriangleList);
    patchFlags |= Flags::Tessellated | Flags::FacesCurrent;
    RefreshPositions();
    if (!blendShapes.baseVertices.IsEmpty()) {
        areShapesAtRest = !HasSkin();
        TakeRestOfShapes();
    }
}

// Only marks the work for the next TessellatePatches, where FitIterationCount may still lower the
// number stored here.
void RQXPatchMesh::SetIterationCount(int count)
{
    if (count == iterationCount)
        return;
    iterationCount = std::max(count, 0);
    patchFlags = (patchFlags & ~Flags::Tessellated) | Flags::BuildsNormals;
}

void RQXPatchMesh::FitIterationCount()
{
    // Bounds the loop and keeps iterationCount + 1 from overflowing. The loop goes down to the
    // first count below both limits, or to 0 whatever the counts are there.
    iterationCount = std::min(iterationCount, VertexLimit);
    while (iterationCount > 0 && (topology.CountVertices(iterationCount + 1) >= VertexLimit ||
                                  topology.CountFaces(iterationCount + 1) >= FaceLimit))
        --iterationCount;
}

/// Gives the mesh the channels of the patches.
void RQXPatchMesh::MatchChannels()
{
    // Channels go from the end, so those that stay keep their numbers. Naming RQXMesh calls its
    // version even if this class overrides it.
    while (channels.Count() > GetChannelCount())
        RQXMesh::RemoveChannel(channels.Count() - 1);
    while (channels.Count() < GetChannelCount())
        AppendChannel(nullptr, QXChannelDataType::UV);
    for (int i = 0; i < channels.Count(); ++i) {
        const QXPatchChannel& layer = *LayerAt(i);
        channels[i].material = FindMaterial(layer.material);
        channels[i].sourceBlend = layer.sourceBlend;
        channels[i].destBlend = layer.destBlend;
        // Triangles of its own would be those of former faces.
        RQXMesh::SetChannelFlags(i, layer.flags & ~(QXChannelFlags::OwnFaces | QXChannelFlags::ListedGroups));
    }
}

// With topologyChanged set, the next patches get a topology of their own instead of the one left
// from the former patches.
void RQXPatchMesh::ClearRenderMesh()
{
    SetVertexCount(0);
    SetFaceCount(0);
    InvalidateRenderData();
    patchFlags &= ~(Flags::Tessellated | Flags::FacesCurrent);
    topologyChanged = true;
}

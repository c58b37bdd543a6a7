/*
 * Works out which corners and sides of a patch mesh can use the same vertices, from indexes and
 * smoothing groups alone, without looking at positions. Build lets the sound patches claim runs at
 * their edges through JoinSides and collects their corners, which FindCornerVertex then turns into
 * vertices or copies. The totals gathered on the way give the size of a tessellation in advance,
 * so the counting methods need a Build first.
 */
#include "geometry/patch/PatchTopology.h"

#include "geometry/mesh/ResizeFilled.h"

#include <algorithm>

namespace {

// A patch is smooth with itself even without a smoothing group. Otherwise one common bit is
// enough: groups 5 and 4 are smooth, 5 and 2 aren't.
bool AreSmooth(const PatchModel& model, int patch1, int patch2)
{
    return patch1 == patch2 ||
           (model.patches[patch1].smoothingGroups & model.patches[patch2].smoothingGroups) != 0;
}

// Compares indexes of texture vertices, not coordinates. Where neither corner has one, both sides
// are NoVertex and the channel doesn't part them.
bool HaveSameUVs(const PatchModel& model, int patch1, int corner1, int patch2, int corner2)
{
    return std::all_of(model.channels.begin(), model.channels.end(), [&](const QXPatchChannel& channel) {
        return channel.VertexAt(patch1, corner1) == channel.VertexAt(patch2, corner2);
    });
}

} // namespace

bool QXIsSideReversed(const QXPatch& patch, int side, const QXPatchEdge& edge)
{
    const auto corner = static_cast<std::size_t>(side);
    // An edge that ends where it begins has a direction by its handles.
    if (edge.firstVertex == edge.secondVertex)
        return patch.vectors[2 * corner] != edge.firstVector;
    return patch.vertices[corner] != edge.firstVertex;
}

void PatchTopology::Build(const PatchModel& model)
{
    *this = PatchTopology();
    ResizeFilled(edges, model.edges.Count(), Edge());
    ResizeFilled(vertices, model.vertexCount, CornerVertex());
    for (int i = 0; i < vertices.Count(); ++i)
        vertices[i].point = i;
    struct Corner
    {
        int point;
        int patch;
        int corner;
    };
    JxArray<Corner> inOrder;
    corners.Resize(model.patches.Count());
    for (int patch = 0; patch < corners.Count(); ++patch) {
        corners[patch].fill(-1);
        if (!model.IsSound(model.patches[patch]))
            continue;
        const int sides = model.patches[patch].SideCount();
        ++(sides == QXPatch::Quad ? quadCount : triangleCount);
        for (int corner = 0; corner < sides; ++corner)
            inOrder.PushBack(
                {model.patches[patch].vertices[static_cast<std::size_t>(corner)], patch, corner});
        JoinSides(model, patch);
    }
    // Copies are numbered in the order of what they copy.
    std::stable_sort(inOrder.begin(), inOrder.end(),
                     [](const Corner& a, const Corner& b) { return a.point < b.point; });
    for (const auto& [point, patch, corner] : inOrder)
        corners[patch][static_cast<std::size_t>(corner)] = FindCornerVertex(model, patch, corner);
    // JoinSides fills the runs in patch order. Where patches 2 and 5 meet and the edge names 5 as
    // its first, the runs are swapped here.
    for (int i = 0; i < edges.Count(); ++i) {
        auto& [first, second] = edges[i].runs;
        const int firstPatch = model.edges[i].firstPatch;
        if (first.patch != firstPatch && second.patch == firstPatch)
            std::swap(first, second);
        runCount += edges[i].RunCount();
    }
}

/// The patch takes a free run of each of its edges. A third one at an edge uses the first run.
void PatchTopology::JoinSides(const PatchModel& model, int patch)
{
    const QXPatch& sides = model.patches[patch];
    for (int side = 0; side < sides.SideCount(); ++side) {
        const int index = sides.edges[static_cast<std::size_t>(side)];
        Edge& edge = edges[index];
        const Run run{patch, side, QXIsSideReversed(sides, side, model.edges[index])};
        if (edge.runs[0].patch < 0) {
            edge.runs[0] = run;
            continue;
        }
        if (edge.runs[1].patch >= 0)
            continue;
        edge.runs[1] = run;
        const Run& first = edge.runs[0];
        // A side that runs with the edge starts at the edge's first vertex, a reversed one ends
        // there.
        const auto cornerOf = [&](const Run& of, bool atEnd) {
            return of.isReversed == atEnd ? of.side : model.patches[of.patch].NextCorner(of.side);
        };
        edge.isSmooth = AreSmooth(model, first.patch, patch);
        edge.isShared = edge.isSmooth;
        for (const bool atEnd : {false, true})
            edge.isShared = edge.isShared && HaveSameUVs(model, first.patch, cornerOf(first, atEnd), patch,
                                                         cornerOf(run, atEnd));
    }
}

int PatchTopology::FindCornerVertex(const PatchModel& model, int patch, int corner)
{
    const int point = model.patches[patch].vertices[static_cast<std::size_t>(corner)];
    if (vertices[point].patch < 0) {
        vertices[point].patch = patch;
        vertices[point].corner = corner;
        return point;
    }
    // Each vertex in the chain is judged by the first patch that took it. The last one visited is
    // kept so that a copy can be linked behind it.
    int last = point;
    for (int i = point; i >= 0; i = vertices[i].next) {
        const CornerVertex& vertex = vertices[i];
        if (AreSmooth(model, vertex.patch, patch) &&
            HaveSameUVs(model, vertex.patch, vertex.corner, patch, corner))
            return i;
        last = i;
    }
    const int added = vertices.Count();
    vertices[last].next = added;
    // If the patch is smooth with the first one at this point, only their texture coordinates kept
    // them apart.
    vertices.PushBack({point, patch, corner, -1, AreSmooth(model, vertices[point].patch, patch)});
    return added;
}

// Adds the inner vertices of runs and patches to the corners. With 4 segments a lone triangle has
// 3 + 3 * 3 + 3 = 15 vertices, a lone quad 4 + 4 * 3 + 9 = 25.
std::int64_t PatchTopology::CountVertices(int segments) const
{
    const std::int64_t inner = segments - 1;
    return vertices.Count() + std::int64_t{runCount} * inner + triangleCount * (inner * (inner - 1) / 2) +
           quadCount * inner * inner;
}

// With 4 segments a triangle gives 16 faces and a quad 32, two for each of its 16 cells.
std::int64_t PatchTopology::CountFaces(int segments) const
{
    return std::int64_t{segments} * segments * (triangleCount + 2 * std::int64_t{quadCount});
}

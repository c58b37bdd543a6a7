/*
 * Checks the indexes of patches and edges and derives control points from the corners and edge
 * vectors. The order of a patch's arrays ties the methods together: side i leads from corner i to
 * the next one, vector 2i belongs to its start and 2i + 1 to its end, and interior i to corner i.
 * Placing the edge vectors leaves the interiors alone, so these have to be computed afterwards to
 * match.
 */
#include "geometry/patch/PatchModel.h"

#include "geometry/mesh/ResizeFilled.h"

#include <algorithm>

bool PatchModel::IsSound(const QXPatchEdge& edge) const
{
    return std::max(edge.firstVertex, edge.secondVertex) < vertexCount &&
           std::max(edge.firstVector, edge.secondVector) < VectorCount();
}

bool PatchModel::IsSound(const QXPatch& patch) const
{
    const auto sides = static_cast<std::size_t>(patch.SideCount());
    for (std::size_t i = 0; i < sides; ++i) {
        const QXPatchEdge* const edge = edges.GetAt(patch.edges[i]);
        if (patch.vertices[i] >= vertexCount || edge == nullptr ||
            std::max({patch.vectors[2 * i], patch.vectors[2 * i + 1], patch.interiors[i]}) >= VectorCount())
            return false;
        const std::uint16_t from = patch.vertices[i];
        const std::uint16_t to = patch.vertices[(i + 1) % sides];
        // The edge may name its vertices in either order, since two patches can run along it in
        // opposite directions: a side from 5 to 2 matches an edge from 2 to 5. A patch without
        // sides fails at the end.
        if (std::minmax(from, to) != std::minmax(edge->firstVertex, edge->secondVertex))
            return false;
    }
    return sides != 0;
}

// Raises each cubic side to degree four without changing its curve. Where a coordinate of the four
// cubic points is 0, 4, 8, 12, the three new inner ones get 3, 6, 9. Only the first three sides
// are read, so it suits triangles alone.
std::array<JxVec3, 9> PatchModel::ComputePatchAux(const QXPatch& patch) const
{
    std::array<JxVec3, 9> result;
    for (std::size_t side = 0; side < 3; ++side) {
        const JxVec3& from = points[patch.vertices[side]];
        const JxVec3& to = points[patch.vertices[(side + 1) % 3]];
        const JxVec3& handle1 = VectorAt(patch.vectors[2 * side]);
        const JxVec3& handle2 = VectorAt(patch.vectors[2 * side + 1]);
        result[3 * side] = from + 0.75f * (handle1 - from);
        result[3 * side + 1] = 0.5f * (handle1 + handle2);
        result[3 * side + 2] = handle2 + 0.25f * (to - handle2);
    }
    return result;
}

void PatchModel::ComputePatchInterior(const QXPatch& patch)
{
    const auto sides = static_cast<std::size_t>(patch.SideCount());
    for (std::size_t corner = 0; corner < sides; ++corner) {
        const JxVec3& leaving = VectorAt(patch.vectors[2 * corner]);
        const JxVec3& arriving = VectorAt(patch.vectors[2 * ((corner + sides - 1) % sides) + 1]);
        // Completes the parallelogram of the corner and its two neighbouring vectors: corner (1,
        // 1), leaving (3, 1) and arriving (1, 4) give (3, 4). At corner 0 the arriving vector is
        // the last one of the last side.
        VectorAt(patch.interiors[corner]) = arriving + (leaving - points[patch.vertices[corner]]);
    }
}

// Reverses the direction around each patch while corner 0 stays first: corners 0 1 2 3 become 0 3
// 2 1. Vectors and edges are reversed whole, because the new first side is the old last one, run
// backwards. Texture corners have to turn along, or they would no longer match the vertices.
void PatchModel::TurnPatches()
{
    for (int i = 0; i < patches.Count(); ++i) {
        QXPatch& patch = patches[i];
        const int sides = patch.SideCount();
        const auto turnCorners = [sides](std::array<std::uint16_t, 4>& corners) {
            // Without sides the range would end before it begins.
            if (sides != 0)
                std::reverse(corners.begin() + 1, corners.begin() + sides);
        };
        turnCorners(patch.vertices);
        turnCorners(patch.interiors);
        std::reverse(patch.vectors.begin(), patch.vectors.begin() + 2 * sides);
        std::reverse(patch.edges.begin(), patch.edges.begin() + sides);
        for (QXPatchChannel& channel : channels)
            if (QXTexturePatch* const texture = channel.patches.GetAt(i))
                turnCorners(texture->vertices);
    }
}

void PatchModel::PlaceEdgeVectors()
{
    JxArray<JxVec3> normals;
    ResizeFilled(normals, vertexCount, JxZeroVec3);
    for (const QXPatch& patch : patches) {
        if (!IsSound(patch))
            continue;
        const JxVec3& corner = points[patch.vertices[0]];
        // Left at its full length, which grows with the area of the triangle, so larger patches
        // count for more at a shared vertex. A quad's fourth corner gets this normal too but
        // doesn't influence it.
        const JxVec3 normal =
            JxCrossVec3(points[patch.vertices[2]] - corner, points[patch.vertices[1]] - corner);
        for (int i = 0; i < patch.SideCount(); ++i)
            normals[patch.vertices[static_cast<std::size_t>(i)]] += normal;
    }
    // Removes the part along the vertex normal, so the vector lies in the tangent plane: (2, 0, 1)
    // with normal (0, 0, 1) becomes (2, 0, 0). All patches must have added their normals before
    // this is used.
    const auto layFlat = [&](const JxVec3& vector, int vertex) {
        const JxVec3 normal = JxNormalizeVec3(normals[vertex]);
        return vector - normal * JxDotVec3(normal, vector);
    };
    for (const QXPatchEdge& edge : edges) {
        if (!IsSound(edge))
            continue;
        const JxVec3& from = points[edge.firstVertex];
        const JxVec3& to = points[edge.secondVertex];
        const JxVec3 third = 0.333f * (to - from);
        VectorAt(edge.firstVector) = from + layFlat(third, edge.firstVertex);
        VectorAt(edge.secondVector) = to - layFlat(third, edge.secondVertex);
    }
}

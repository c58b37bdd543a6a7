#pragma once

#include "mathlib/containers/JxArray.h"

#include <array>
#include <cstdint>

/// Which triangles of a list touch each other along an edge.
class TriangleAdjacency
{
public:
    struct Edge
    {
        int low; ///< the smaller vertex number
        int high;
        int first;       ///< triangle
        int second = -1; ///< none for an edge on the border
    };

    TriangleAdjacency() = default;
    /// Takes three indexes for each triangle. An edge of three triangles ends the search: the edges that
    /// follow it, ordered by their higher vertex and then by the lower one, join nothing.
    explicit TriangleAdjacency(const JxArray<std::uint16_t>& indices);

    int TriangleCount() const { return corners.Count(); }
    const std::array<int, 3>& CornersOf(int triangle) const { return corners[triangle]; }
    /// The triangles on the other side of the edges between corners 0 and 1, 0 and 2, 1 and 2; -1 for none.
    /// They turn the same way as this one.
    const std::array<int, 3>& NeighboursOf(int triangle) const { return neighbours[triangle]; }
    /// The neighbour at the edge between two of the triangle's vertices.
    int NeighbourAcross(int triangle, int x, int y) const;

    /// Each once.
    const JxArray<Edge>& GetEdges() const { return edges; }

private:
    int FindEdge(int triangle, int x, int y) const;
    void Join(int triangle, int other, int x, int y);

    JxArray<std::array<int, 3>> corners;
    JxArray<std::array<int, 3>> neighbours;
    JxArray<Edge> edges;
};

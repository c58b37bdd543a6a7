#pragma once

#include "geometry/optimize/TriangleAdjacency.h"

#include <span>

/// Turns a list of triangles into one strip, in which each triangle adds a single vertex. Short strips, made
/// for the graphics card's cache of transformed vertices, are joined by triangles without area.
///
/// Greedy: from several places strips are laid out on trial, each next to the one before; the best trial
/// stays, until no triangle is left.
class TriangleStripBuilder
{
public:
    static constexpr int MaxIndices = 48000;

    /// Empty for a list beyond the limit.
    JxArray<std::uint16_t> Build(const JxArray<std::uint16_t>& indices);

private:
    /// Strips one after another.
    struct StripList
    {
        int Count() const { return ends.Count(); }
        std::span<const int> operator[](int strip) const
        {
            const int first = strip > 0 ? ends[strip - 1] : 0;
            return {triangles.begin() + first, static_cast<std::size_t>(ends[strip] - first)};
        }
        void Clear()
        {
            triangles.Clear();
            ends.Clear();
        }

        JxArray<int> triangles;
        JxArray<int> ends; ///< of each strip in the list of triangles
    };

    /// Where a strip begins, and along which edge.
    struct Start
    {
        int triangle = -1;
        int edge = -1;
        bool upward = false; ///< from the edge's lower vertex to the higher one
    };

    struct VertexEdge
    {
        int edge;
        int next; ///< of the same vertex; -1 for none
    };

    void Prepare(const JxArray<std::uint16_t>& indices);
    int FindEdge(int x, int y) const;

    StripList FindStrips();
    int FindFreeTriangle();
    int SkipDone(int triangle);
    int FindCorner() const;
    void LayStrips(Start start, StripList& trial);
    void LayStrip(const Start& start, StripList& trial);
    void Walk(int triangle, int x, int y, JxArray<int>& passed);
    void Take(int triangle);
    bool IsTaken(int triangle) const;
    bool IsInStrip(int triangle) const;
    Start FindNextStart(const Start& start) const;

    StripList CutIntoPieces(const StripList& strips) const;
    JxArray<int> OrderPieces(const StripList& pieces) const;
    JxArray<std::uint16_t> JoinPieces(const StripList& pieces, const JxArray<int>& order) const;

    TriangleAdjacency mesh;
    int vertexEnd = 0;
    JxArray<int> firstEdgeOf;        ///< by vertex: its last edge in vertexEdges
    JxArray<VertexEdge> vertexEdges; ///< two for each edge

    bool isFirstSearch = true;
    float searchPosition = 0.0f; ///< as a fraction of the triangles

    // By triangle
    JxArray<int> nextFree; ///< itself; for one that is done a later one, with none in between that is free
    JxArray<int> trialOf;  ///< that took the triangle last
    JxArray<int> stripOf;
    int trial = 0;
    int strip = 0;
    JxArray<int> coveredBy; ///< by vertex: the last strip that used it

    JxArray<int> forward;
    JxArray<int> backward;
};

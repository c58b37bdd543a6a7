#pragma once

#include "mathlib/containers/JxArray.h"

#include <cstdint>
#include <span>

/// Orders triangles so that consecutive ones share vertices that the graphics card still has transformed. It
/// keeps the last ones in the order in which they came; a vertex used again doesn't get younger.
///
/// Greedy: of the triangles that touch the cache, the next one is that which needs the fewest new vertices,
/// less the number of triangles that these would complete.
///
/// An object keeps its memory from one run to the next.
class VertexCacheOptimizer
{
public:
    static constexpr int MaxVertices = 8000;
    static constexpr int MaxIndices = 48000;

    /// Reorders a list of triangles whose indexes are below the vertex count. Lists beyond the limits stay as
    /// they are.
    void Optimize(int vertexCount, JxArray<std::uint16_t>& indices, int cacheSize);

private:
    struct Candidate
    {
        int triangle;
        int oldestCorner; ///< its place in the cache
    };

    void Prepare(int vertexCount, const JxArray<std::uint16_t>& indices);
    std::span<const std::uint16_t, 3> CornersOf(int triangle) const
    {
        return std::span<const std::uint16_t, 3>(corners + 3 * triangle, 3);
    }
    void Emit(int triangle);
    void EnterCache(int vertex);
    void FindCandidates();
    void EmitCompleteCandidates();
    int FindBestCandidate();

    const std::uint16_t* corners = nullptr; ///< three for each triangle
    int cacheSize = 0;
    JxArray<std::uint16_t> output;

    // The triangles at each vertex that wait to be emitted.
    JxArray<int> firstOfVertex;
    JxArray<int> countOfVertex;
    JxArray<int> triangles;

    JxArray<bool> emitted; ///< by triangle
    JxArray<int> cache;    ///< vertices, oldest first
    JxArray<bool> inCache; ///< by vertex
    JxArray<Candidate> candidates;
    JxArray<int> cachedCorners; ///< by triangle that waits, 0 when it is no candidate

    /// By vertex: triangles that lack only this one, when one or two more vertices have entered the cache.
    JxArray<int> completedByOne;
    JxArray<int> completedByTwo;
};

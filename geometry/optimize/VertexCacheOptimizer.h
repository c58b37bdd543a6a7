#pragma once

#include "mathlib/containers/JxArray.h"

#include <cstdint>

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
        int cachedCorners;
        int oldestCorner; ///< its place in the cache
    };

    void Prepare(int vertexCount, const JxArray<std::uint16_t>& indices);
    void Emit(int triangle, bool updateCache);
    void EnterCache(int vertex);
    /// Answers the highest number of cached corners.
    int FindCandidates();
    int FindBestCandidate();
    int FindFirstWaiting();

    const std::uint16_t* corners = nullptr; ///< three for each triangle
    int cacheSize = 0;
    JxArray<std::uint16_t> output;

    // The triangles at each vertex that wait to be emitted.
    JxArray<int> firstOfVertex;
    JxArray<int> countOfVertex;
    JxArray<int> triangles;

    JxArray<bool> emitted; ///< by triangle
    int firstWaiting = 0;
    JxArray<int> cache;    ///< vertices, oldest first
    JxArray<bool> inCache; ///< by vertex
    JxArray<Candidate> candidates;
    JxArray<int> candidateOf; ///< by triangle, -1 for none

    /// By vertex: triangles that lack only this one, when one or two more vertices have entered the cache.
    JxArray<int> completedByOne;
    JxArray<int> completedByTwo;
};

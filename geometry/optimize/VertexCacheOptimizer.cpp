/*
 * Reorders a triangle list greedily against a simulated vertex cache that works first in, first
 * out. Setup lists the waiting triangles at each vertex; emitting a triangle takes it off these
 * lists and enters its corners into the cache. Each round then gathers the waiting triangles
 * around the cached vertices, emits those whose corners are all cached, and scores the rest to
 * choose the next one. The gathering step counts corners up from zero, so the scoring step has to
 * clear the counts before the next round.
 */
#include "geometry/optimize/VertexCacheOptimizer.h"

#include <algorithm>
#include <utility>

template <class Value>
static void Fill(JxArray<Value>& array, int count, Value value)
{
    array.Resize(count);
    std::fill(array.begin(), array.end(), value);
}

void VertexCacheOptimizer::Optimize(int vertexCount, JxArray<std::uint16_t>& indices, int size)
{
    if (vertexCount > MaxVertices || indices.Count() > MaxIndices || indices.Count() < 3)
        return;
    cacheSize = size;
    Prepare(vertexCount, indices);
    // Starts a new chain at the lowest triangle still waiting; the cache keeps its contents in
    // between. Indexes after the last full triangle are dropped.
    for (int first = 0; first < indices.Count() / 3; ++first) {
        if (emitted[first])
            continue;
        // As long as triangles touch the cache, one leads to the next.
        for (int next = first; next >= 0; next = FindBestCandidate()) {
            Emit(next);
            FindCandidates();
            EmitCompleteCandidates();
        }
    }
    // Until here the input has to stay unchanged, because `corners` points into it.
    indices.Swap(output);
}

void VertexCacheOptimizer::Prepare(int vertexCount, const JxArray<std::uint16_t>& indices)
{
    const int triangleCount = indices.Count() / 3;
    corners = indices.begin();
    output.Clear();
    if (output.Capacity() < 3 * triangleCount)
        output.Reserve(3 * triangleCount);

    Fill(countOfVertex, vertexCount, 0);
    for (int i = 0; i < 3 * triangleCount; ++i)
        ++countOfVertex[corners[i]];
    firstOfVertex.Resize(vertexCount);
    for (int vertex = 0, first = 0; vertex < vertexCount; ++vertex) {
        firstOfVertex[vertex] = first;
        first += countOfVertex[vertex];
    }
    // The counts start again from zero as write positions and end at their former values. For the
    // triangles 0 1 2 and 2 1 3 the counts are 1, 2, 2, 1, the first places 0, 1, 3, 5, and the
    // lists 0 | 0 1 | 0 1 | 1.
    Fill(countOfVertex, vertexCount, 0);
    triangles.Resize(3 * triangleCount);
    for (int i = 0; i < 3 * triangleCount; ++i)
        triangles[firstOfVertex[corners[i]] + countOfVertex[corners[i]]++] = i / 3;

    Fill(emitted, triangleCount, false);
    Fill(cachedCorners, triangleCount, 0);
    Fill(inCache, vertexCount, false);
    Fill(completedByOne, vertexCount, 0);
    Fill(completedByTwo, vertexCount, 0);
    cache.Clear();
}

void VertexCacheOptimizer::Emit(int triangle)
{
    emitted[triangle] = true;
    for (const std::uint16_t vertex : CornersOf(triangle)) {
        output.PushBack(vertex);
        int* const first = triangles.begin() + firstOfVertex[vertex];
        int* const end = first + countOfVertex[vertex]--;
        // A triangle that names a vertex twice is also listed there twice, and each of the two
        // visits removes one entry.
        int* const place = std::find(first, end, triangle);
        std::copy(place + 1, end, place);
        EnterCache(vertex);
    }
}

void VertexCacheOptimizer::EnterCache(int vertex)
{
    if (inCache[vertex])
        return;
    if (cache.Count() == cacheSize) {
        inCache[cache[0]] = false;
        cache.RemoveAt(0);
    }
    cache.PushBack(vertex);
    inCache[vertex] = true;
}

void VertexCacheOptimizer::FindCandidates()
{
    candidates.Clear();
    // Goes from the oldest vertex to the youngest, so the place noted when a triangle is first met
    // is that of its oldest cached corner.
    for (int place = 0; place < cache.Count(); ++place) {
        const int* const first = triangles.begin() + firstOfVertex[cache[place]];
        for (const int* triangle = first; triangle != first + countOfVertex[cache[place]]; ++triangle)
            if (cachedCorners[*triangle]++ == 0)
                candidates.PushBack({*triangle, place});
    }
}

/// They bring nothing new into the cache, so the others stay candidates.
void VertexCacheOptimizer::EmitCompleteCandidates()
{
    int left = 0;
    for (const Candidate& candidate : candidates)
        if (cachedCorners[candidate.triangle] == 3)
            Emit(candidate.triangle);
        else
            candidates[left++] = candidate;
    // Emitted triangles keep a count of 3, but no vertex lists them any more, so they aren't
    // counted again.
    candidates.Resize(left);
}

/// Of those left, which all lack one or two corners; -1 for none. None is a candidate afterwards.
int VertexCacheOptimizer::FindBestCandidate()
{
    // The oldest vertices leave the cache when new ones enter, and complete nothing any more.
    const int leftAfterOne = cache.Count() + 1 - cacheSize;
    // With 16 of 16 places filled, the limits are 1 and 2: one new vertex pushes out place 0, two
    // push out places 0 and 1. With 10 filled, both are negative and no corner is lost.
    const int leftAfterTwo = leftAfterOne + 1;
    for (const auto& [triangle, oldestCorner] : candidates)
        if (cachedCorners[triangle] == 2)
            for (const int vertex : CornersOf(triangle))
                if (!inCache[vertex]) {
                    completedByOne[vertex] += oldestCorner >= leftAfterOne ? 1 : 0;
                    completedByTwo[vertex] += oldestCorner >= leftAfterTwo ? 1 : 0;
                }

    int best = -1;
    int bestScore = 1000000;
    for (const auto& [triangle, oldestCorner] : candidates) {
        const bool lacksOne = cachedCorners[triangle] == 2;
        // Two triangles that lack the same single vertex, and both outlast its arrival, score 1 -
        // 2 + 1 = 0 each. Cached corners subtract nothing, as their counters stay 0.
        int score = 3 - cachedCorners[triangle];
        for (const int vertex : CornersOf(triangle))
            score -= (lacksOne ? completedByOne : completedByTwo)[vertex];
        if (lacksOne && oldestCorner >= leftAfterOne)
            ++score; // it doesn't complete itself
        // On a tie the earlier candidate wins, which is the one whose oldest corner is at least as
        // close to leaving the cache.
        if (score < bestScore) {
            bestScore = score;
            best = triangle;
        }
    }

    // Only candidates that lacked one corner raised the counters, so clearing at their corners is
    // enough and spares a pass over all vertices.
    for (const Candidate& candidate : candidates)
        if (std::exchange(cachedCorners[candidate.triangle], 0) == 2)
            for (const int vertex : CornersOf(candidate.triangle))
                completedByOne[vertex] = completedByTwo[vertex] = 0;
    return best;
}

#include "geometry/optimize/VertexCacheOptimizer.h"

#include <algorithm>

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
    const int triangleCount = indices.Count() / 3;
    cacheSize = size;
    Prepare(vertexCount, indices);
    Emit(0, true);
    while (output.Count() < 3 * triangleCount) {
        const int mostCached = FindCandidates();
        if (candidates.IsEmpty()) {
            Emit(FindFirstWaiting(), true);
        } else if (mostCached == 3) {
            for (const Candidate& candidate : candidates)
                if (candidate.cachedCorners == 3)
                    Emit(candidate.triangle, false);
        } else {
            Emit(FindBestCandidate(), true);
        }
        for (const Candidate& candidate : candidates)
            candidateOf[candidate.triangle] = -1;
    }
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
    Fill(countOfVertex, vertexCount, 0);
    triangles.Resize(3 * triangleCount);
    for (int i = 0; i < 3 * triangleCount; ++i)
        triangles[firstOfVertex[corners[i]] + countOfVertex[corners[i]]++] = i / 3;

    Fill(emitted, triangleCount, false);
    Fill(candidateOf, triangleCount, -1);
    Fill(inCache, vertexCount, false);
    Fill(completedByOne, vertexCount, 0);
    Fill(completedByTwo, vertexCount, 0);
    firstWaiting = 0;
    cache.Clear();
}

void VertexCacheOptimizer::Emit(int triangle, bool updateCache)
{
    emitted[triangle] = true;
    for (int i = 3 * triangle; i < 3 * triangle + 3; ++i) {
        const std::uint16_t vertex = corners[i];
        output.PushBack(vertex);
        int* const first = triangles.begin() + firstOfVertex[vertex];
        int* const end = first + countOfVertex[vertex]--;
        int* const place = std::find(first, end, triangle);
        std::copy(place + 1, end, place);
        if (updateCache)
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

int VertexCacheOptimizer::FindCandidates()
{
    candidates.Clear();
    int mostCached = 1;
    for (int place = 0; place < cache.Count(); ++place) {
        const int* const first = triangles.begin() + firstOfVertex[cache[place]];
        for (const int* triangle = first; triangle != first + countOfVertex[cache[place]]; ++triangle) {
            int& index = candidateOf[*triangle];
            if (index < 0) {
                index = candidates.Count();
                candidates.PushBack({*triangle, 1, place});
            } else {
                mostCached = std::max(mostCached, ++candidates[index].cachedCorners);
            }
        }
    }
    return mostCached;
}

/// For candidates that all lack one or two corners.
int VertexCacheOptimizer::FindBestCandidate()
{
    // The oldest vertices leave the cache when new ones enter, and complete nothing any more.
    const int leftAfterOne = cache.Count() + 1 - cacheSize;
    const int leftAfterTwo = leftAfterOne + 1;
    const auto forEachMissing = [&](int triangle, auto call) {
        for (int i = 3 * triangle; i < 3 * triangle + 3; ++i)
            if (!inCache[corners[i]])
                call(corners[i]);
    };
    for (const Candidate& candidate : candidates)
        if (candidate.cachedCorners == 2)
            forEachMissing(candidate.triangle, [&](int vertex) {
                completedByOne[vertex] += candidate.oldestCorner >= leftAfterOne ? 1 : 0;
                completedByTwo[vertex] += candidate.oldestCorner >= leftAfterTwo ? 1 : 0;
            });

    int best = 0;
    int bestScore = 1000000;
    for (const Candidate& candidate : candidates) {
        const bool lacksOne = candidate.cachedCorners == 2;
        int score = 3 - candidate.cachedCorners;
        forEachMissing(candidate.triangle,
                       [&](int vertex) { score -= (lacksOne ? completedByOne : completedByTwo)[vertex]; });
        if (lacksOne && candidate.oldestCorner >= leftAfterOne)
            ++score; // it doesn't complete itself
        if (score < bestScore) {
            bestScore = score;
            best = candidate.triangle;
        }
    }

    for (const Candidate& candidate : candidates)
        if (candidate.cachedCorners == 2)
            forEachMissing(candidate.triangle,
                           [&](int vertex) { completedByOne[vertex] = completedByTwo[vertex] = 0; });
    return best;
}

int VertexCacheOptimizer::FindFirstWaiting()
{
    while (emitted[firstWaiting])
        ++firstWaiting;
    return firstWaiting;
}

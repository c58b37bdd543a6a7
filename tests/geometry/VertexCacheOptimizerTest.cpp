/*
 * Compares VertexCacheOptimizer with a slow reference that simulates a first-in, first-out vertex
 * cache. Both must give the same triangles in the same order with the same starting corners, so
 * the way ties are broken is part of what is checked. Optimize turns triangles into an index list,
 * lets the optimizer reorder it in place and groups it again. A separate test covers lists that
 * must come back unchanged.
 */
#include "geometry/optimize/VertexCacheOptimizer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <deque>
#include <map>
#include <numeric>
#include <random>
#include <vector>

namespace {
using Triangle = std::array<int, 3>;
using Triangles = std::vector<Triangle>;

/// The same method in its plainest form: every candidate's gain is counted anew.
Triangles OrderPlainly(const Triangles& triangles, std::size_t cacheSize)
{
    std::vector<bool> emitted(triangles.size());
    std::deque<int> cache;
    Triangles output;
    const auto holds = [](const std::deque<int>& list, int vertex) {
        return std::find(list.begin(), list.end(), vertex) != list.end();
    };
    // Without updateCache the triangle is just written out, which suits one whose corners are all
    // cached. The cache size must be at least 1, since a full cache gives up its front entry.
    const auto emit = [&](int triangle, bool updateCache) {
        emitted[triangle] = true;
        output.push_back(triangles[triangle]);
        for (int vertex : triangles[triangle]) {
            // A vertex that is already cached keeps its place and is not moved to the back, so age
            // counts from loading, not from last use.
            if (!updateCache || holds(cache, vertex))
                continue;
            if (cache.size() == cacheSize)
                cache.pop_front();
            cache.push_back(vertex);
        }
    };
    // The first triangle of the list starts the order, so the list must not be empty.
    emit(0, true);
    while (output.size() < triangles.size()) {
        std::vector<int> candidates;
        // Counts corners, not distinct vertices: for {4, 4, 7} with 4 in the cache the count is 2.
        // Candidates are collected from the oldest cached vertex to the newest, and by list
        // position within one vertex.
        std::map<int, int> cachedCorners;
        int most = 1;
        for (int vertex : cache)
            for (std::size_t i = 0; i < triangles.size(); ++i)
                for (int corner : triangles[i]) {
                    if (corner != vertex || emitted[i])
                        continue;
                    const int count = ++cachedCorners[static_cast<int>(i)];
                    if (count == 1)
                        candidates.push_back(static_cast<int>(i));
                    most = std::max(most, count);
                }
        if (candidates.empty()) {
            // Nothing left touches the cache, so the order goes on with the first triangle not yet
            // emitted. The loop condition guarantees that there is one.
            emit(static_cast<int>(std::find(emitted.begin(), emitted.end(), false) - emitted.begin()), true);
            continue;
        }
        // Complete triangles cost no loading and leave the cache as it is, so they go out together
        // and the other counts stay true meanwhile.
        if (most == 3) {
            for (int candidate : candidates)
                if (cachedCorners[candidate] == 3)
                    emit(candidate, false);
            continue;
        }
        int best = 0;
        int bestScore = 1000000;
        for (int candidate : candidates) {
            const int missing = 3 - cachedCorners[candidate];
            // What remains cached after making room for the missing corners. With a cache of 4
            // holding 1, 2, 3, 4 and one corner missing, 2, 3, 4 are left. The check for empty
            // ends the loop when the cache is smaller than the number of missing corners.
            std::deque<int> left = cache;
            while (!left.empty() && left.size() + static_cast<std::size_t>(missing) > cacheSize)
                left.pop_front();
            int score = missing;
            for (int vertex : triangles[candidate])
                for (int other : candidates) {
                    const Triangle& corners = triangles[other];
                    if (holds(left, vertex) || other == candidate ||
                        std::count(corners.begin(), corners.end(), vertex) == 0)
                        continue;
                    // Each other candidate that this corner would complete lowers the score by
                    // one. One missing corner that completes two others gives 1 - 2 = -1, and the
                    // lowest score wins.
                    score -= std::count_if(corners.begin(), corners.end(), [&](int corner) {
                                 return corner != vertex && holds(left, corner);
                             }) == 2;
                }
            // The strict comparison keeps the earlier candidate on a tie, which the optimizer has
            // to match.
            if (score < bestScore) {
                bestScore = score;
                best = candidate;
            }
        }
        emit(best, true);
    }
    return output;
}

Triangles Optimize(VertexCacheOptimizer& optimizer, const Triangles& triangles, int cacheSize)
{
    JxArray<std::uint16_t> indices;
    int vertexCount = 0;
    for (const Triangle& triangle : triangles)
        for (int vertex : triangle) {
            indices.PushBack(static_cast<std::uint16_t>(vertex));
            vertexCount = std::max(vertexCount, vertex + 1);
        }
    optimizer.Optimize(vertexCount, indices, cacheSize);
    Triangles ordered(triangles.size());
    // Needs the optimizer to keep the number of indices, as ordered has room for the given
    // triangles and no more.
    for (int i = 0; i < indices.Count(); ++i)
        ordered[i / 3][i % 3] = indices[i];
    return ordered;
}

} // namespace

TEST(VertexCacheOptimizer, OrdersAsThePlainMethodDoes)
{
    VertexCacheOptimizer optimizer;
    // After {0, 1, 2} the cache holds two corners of {1, 2, 3} and none of {5, 6, 7}, so the last
    // triangle moves ahead.
    EXPECT_EQ(Optimize(optimizer, {{0, 1, 2}, {5, 6, 7}, {1, 2, 3}}, 16),
              (Triangles{{0, 1, 2}, {1, 2, 3}, {5, 6, 7}}));

    // One optimizer serves all rounds and cache sizes, so state left over from an earlier call
    // would show as a difference.
    std::mt19937 random(3);
    for (int round = 0; round < 60; ++round) {
        // A grid of quads in any order, or triangles of any corners, among them such without area.
        const bool isGrid = round % 2 == 0;
        Triangles triangles;
        for (int i = 0; i < 50; ++i) {
            const int corner = i / 10 * 11 + i % 10;
            const auto any = [&] { return static_cast<int>(random() % 25); };
            triangles.push_back(isGrid ? Triangle{corner, corner + 1, corner + 11}
                                       : Triangle{any(), any(), any()});
            if (isGrid)
                triangles.push_back({corner + 1, corner + 12, corner + 11});
        }
        std::shuffle(triangles.begin(), triangles.end(), random);
        // Sizes 1 and 2 cannot hold a whole triangle, so corners push each other out while one is
        // being emitted.
        for (int cacheSize : {1, 2, 3, 4, 8, 16})
            ASSERT_EQ(Optimize(optimizer, triangles, cacheSize),
                      OrderPlainly(triangles, static_cast<std::size_t>(cacheSize)))
                << "round " << round << ", cache of " << cacheSize;
    }
}

TEST(VertexCacheOptimizer, LeavesTooLongListsAsTheyAre)
{
    VertexCacheOptimizer optimizer;
    // Each pair is large in one number and small in the other, so either one alone must be enough
    // to leave the list alone. The indices stay below 100 in both cases.
    for (const auto& [vertexCount, triangleCount] : {std::pair{8001, 4}, {100, 16001}}) {
        JxArray<std::uint16_t> indices;
        for (int i = 0; i < 3 * triangleCount; ++i)
            indices.PushBack(static_cast<std::uint16_t>(i * 37 % 100));
        const JxArray<std::uint16_t> before = indices;
        optimizer.Optimize(vertexCount, indices, 16);
        EXPECT_TRUE(std::equal(before.begin(), before.end(), indices.begin()));
    }
}

/*
 * Finds the triangles that share edges by sorting. The constructor writes down three edges for
 * each triangle, orders them so that equal ones stand side by side, merges each pair into one
 * entry and lets Join enter the two triangles as neighbours of each other. Lookups then go through
 * FindEdge, which turns two vertices into one of a triangle's three places.
 */
#include "geometry/optimize/TriangleAdjacency.h"

#include <algorithm>
#include <numeric>

namespace {

// The places in `neighbours` follow this order, and callers of NeighboursOf rely on it.
constexpr int EdgeCorners[3][2] = {{0, 1}, {0, 2}, {1, 2}};
constexpr int Merged = -1; ///< first triangle of an edge that stands in the list twice

/// Orders the list by `keyOf(item)`, from 0 to 65535, and leaves equals as they are.
template <class Key>
void SortByKey(JxArray<int>& list, Key keyOf)
{
    // A counting sort. Counts are entered one place higher, so that after summing each key's place
    // holds the number of smaller items. Keys 2, 0, 2 give sums 0, 1, 1, 3: the 0 goes to place 0,
    // the others to 1 and 2.
    JxArray<int> places;
    places.Resize(0x10001);
    std::fill(places.begin(), places.end(), 0);
    for (const int item : list)
        ++places[keyOf(item) + 1];
    std::partial_sum(places.begin(), places.end(), places.begin());
    JxArray<int> sorted;
    sorted.Resize(list.Count());
    for (const int item : list)
        sorted[places[keyOf(item)]++] = item;
    list = std::move(sorted);
}

/// Whether the triangle's corners come round from x to y.
bool RunsFrom(const std::array<int, 3>& corners, int x, int y)
{
    return (corners[0] == x && corners[1] == y) || (corners[1] == x && corners[2] == y) ||
           (corners[2] == x && corners[0] == y);
}

/// The last edges take the places of merged ones.
void DropMerged(JxArray<TriangleAdjacency::Edge>& edges)
{
    int count = edges.Count();
    for (int i = 0; i < count; ++i) {
        if (edges[i].first != Merged)
            continue;
        // Merged edges at the end go first, since moving one of them forward would only fill the
        // gap with another.
        while (count > i && edges[count - 1].first == Merged)
            --count;
        if (count > i)
            edges[i] = edges[--count];
    }
    edges.Resize(count);
}

} // namespace

TriangleAdjacency::TriangleAdjacency(const JxArray<std::uint16_t>& indices)
{
    const int count = indices.Count() / 3;
    corners.Reserve(count);
    neighbours.Reserve(count);
    edges.Reserve(3 * count);
    for (int i = 0; i < count; ++i) {
        corners.PushBack({indices[3 * i], indices[3 * i + 1], indices[3 * i + 2]});
        neighbours.PushBack({-1, -1, -1});
        for (const auto& [a, b] : EdgeCorners) {
            const auto [low, high] = std::minmax(corners[i][a], corners[i][b]);
            edges.PushBack({low, high, i});
        }
    }

    JxArray<int> order;
    order.Resize(edges.Count());
    std::iota(order.begin(), order.end(), 0);
    // The second sort keeps the order of the first among equals, so the result is ordered by high
    // and then by low.
    SortByKey(order, [&](int edge) { return edges[edge].low; });
    SortByKey(order, [&](int edge) { return edges[edge].high; });
    const auto areSame = [&](int a, int b) {
        return a < order.Count() && b < order.Count() && edges[order[a]].low == edges[order[b]].low &&
               edges[order[a]].high == edges[order[b]].high;
    };
    for (int i = 0; i < order.Count(); ++i) {
        if (!areSame(i, i + 1))
            continue;
        if (areSame(i, i + 2))
            break;
        Edge& edge = edges[order[i]];
        // Steps over the copy as well. It is only marked for now, because `order` refers to edges
        // by their index until the loop ends.
        Edge& copy = edges[order[++i]];
        edge.second = copy.first;
        copy.first = Merged;
        Join(edge.first, edge.second, edge.low, edge.high);
    }
    DropMerged(edges);
}

int TriangleAdjacency::FindEdge(int triangle, int x, int y) const
{
    for (int i = 0; i < 3; ++i) {
        const int a = corners[triangle][EdgeCorners[i][0]];
        const int b = corners[triangle][EdgeCorners[i][1]];
        if ((a == x && b == y) || (a == y && b == x))
            return i;
    }
    return -1;
}

/// A strip turns all of its triangles the same way, so others must not become neighbours.
void TriangleAdjacency::Join(int triangle, int other, int x, int y)
{
    // Triangles that turn the same way pass their common edge in opposite directions: {0, 1, 2}
    // goes from 1 to 2, {2, 1, 3} from 2 to 1. A triangle without area can meet itself here. In
    // either refused case the edge still keeps both triangles.
    if (triangle == other || RunsFrom(corners[triangle], x, y) == RunsFrom(corners[other], x, y))
        return;
    neighbours[triangle][FindEdge(triangle, x, y)] = other;
    neighbours[other][FindEdge(other, x, y)] = triangle;
}

int TriangleAdjacency::NeighbourAcross(int triangle, int x, int y) const
{
    const int edge = FindEdge(triangle, x, y);
    // -1 stands for a border as well as for two vertices that are no edge of the triangle.
    return edge >= 0 ? neighbours[triangle][edge] : -1;
}

/*
 * Turns a table of the old vertex behind each new one into its reverse, so that the copies of an
 * old vertex can be looked up as one range. The constructor does the sorting once, and
 * GetSplitVertices only cuts a piece out of the result. RemapTriangle uses those pieces to search
 * just the faces that touch one corner of the triangle.
 */
#include "geometry/mesh/QXVertexSplitMap.h"

#include <algorithm>
#include <array>
#include <cassert>

QXVertexSplitMap::QXVertexSplitMap(const std::uint32_t* indices, int newVertexCount, int oldVertexCount)
{
    oldIndices.Resize(newVertexCount);
    std::copy_n(indices, newVertexCount, oldIndices.begin());

    // Sorted by counting, with the counts one place ahead so that they end up as the beginnings.
    firstCorners.Resize(oldVertexCount + 1);
    std::fill(firstCorners.begin(), firstCorners.end(), 0);
    for (std::uint32_t vertex : oldIndices) {
        assert(vertex < static_cast<std::uint32_t>(oldVertexCount));
        ++firstCorners[static_cast<int>(vertex) + 1];
    }
    // With old vertices 2, 0, 2 and an old count of 3, the counts 0, 1, 0, 2 add up to the
    // beginnings 0, 1, 1, 3. Vertex 1 gets an empty range, and `corners` becomes 1, 0, 2.
    for (int i = 0; i < oldVertexCount; ++i)
        firstCorners[i + 1] += firstCorners[i];
    // The copy is used up as write positions, while firstCorners keeps the beginnings. Going
    // through the corners in ascending order leaves each range ascending.
    JxArray<int> next = firstCorners;
    corners.Resize(newVertexCount);
    for (int corner = 0; corner < newVertexCount; ++corner)
        corners[next[static_cast<int>(oldIndices[corner])]++] = static_cast<std::uint32_t>(corner);
}

std::span<const std::uint32_t> QXVertexSplitMap::GetSplitVertices(int oldVertex) const
{
    if (oldVertex < 0 || oldVertex >= GetOldVertexCount())
        return {};
    return {corners.begin() + firstCorners[oldVertex], corners.begin() + firstCorners[oldVertex + 1]};
}

void QXVertexSplitMap::RemapTriangle(std::uint32_t& a, std::uint32_t& b, std::uint32_t& c) const
{
    // Pointers are sorted instead of values, so that the results find their way back to the right
    // parameters.
    std::array<std::uint32_t*, 3> triangle{&a, &b, &c};
    const auto byVertex = [](const std::uint32_t* left, const std::uint32_t* right) {
        return *left < *right;
    };
    // With both triangles sorted, faces match whichever corner they start with and whichever way
    // they turn. The stable order pairs equal corners in sequence.
    std::stable_sort(triangle.begin(), triangle.end(), byVertex);

    for (std::uint32_t corner : GetSplitVertices(static_cast<int>(*triangle[0]))) {
        // Rounds down to the first corner of the face: corner 7 belongs to the face that starts at
        // 6. A rest of fewer than three corners at the end is no face.
        const std::uint32_t* const face = oldIndices.begin() + corner / 3 * 3;
        if (oldIndices.end() - face < 3)
            continue;
        std::array<const std::uint32_t*, 3> old{face, face + 1, face + 2};
        std::stable_sort(old.begin(), old.end(), byVertex);
        if (*old[0] != *triangle[0] || *old[1] != *triangle[1] || *old[2] != *triangle[2])
            continue;
        // The distance from the start of the table is the corner's number, and thereby the new
        // vertex.
        for (int i = 0; i < 3; ++i)
            *triangle[i] = static_cast<std::uint32_t>(old[i] - oldIndices.begin());
        return;
    }

    const auto firstOf = [&](std::uint32_t vertex) { return GetSplitVertices(static_cast<int>(vertex)); };
    if (firstOf(a).empty() || firstOf(b).empty() || firstOf(c).empty()) {
        a = b = c = 0;
        return;
    }
    for (std::uint32_t* vertex : triangle)
        *vertex = firstOf(*vertex).front();
}

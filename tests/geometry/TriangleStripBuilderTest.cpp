/*
 * Rebuilds the triangles that a strip would draw and compares them with the list the strip was
 * built from. BuildStrip flattens a list into 16-bit indices for the builder, and DrawnBy walks
 * the resulting strip window by window. Both sides then pass through Sorted, so the order of the
 * triangles and their starting corners do not count, while the winding and the number of copies
 * do.
 */
#include "geometry/optimize/TriangleStripBuilder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <random>
#include <vector>

namespace {
using Triangle = std::array<int, 3>;
using Triangles = std::vector<Triangle>;

/// From its lowest corner on, which keeps the way it turns.
Triangle Turned(Triangle triangle)
{
    // {2, 0, 1} becomes {0, 1, 2}, but the reversed {1, 0, 2} becomes {0, 2, 1}, so triangles that
    // face opposite ways stay different.
    std::rotate(triangle.begin(), std::min_element(triangle.begin(), triangle.end()), triangle.end());
    return triangle;
}

Triangles Sorted(Triangles triangles)
{
    std::transform(triangles.begin(), triangles.end(), triangles.begin(), Turned);
    std::sort(triangles.begin(), triangles.end());
    return triangles;
}

bool IsFlat(const Triangle& triangle)
{
    return triangle[0] == triangle[1] || triangle[1] == triangle[2] || triangle[0] == triangle[2];
}

JxArray<std::uint16_t> BuildStrip(const Triangles& triangles)
{
    JxArray<std::uint16_t> indices;
    for (const Triangle& triangle : triangles)
        for (const int corner : triangle)
            indices.PushBack(static_cast<std::uint16_t>(corner));
    return TriangleStripBuilder().Build(indices);
}

/// What a graphics card draws.
Triangles DrawnBy(const JxArray<std::uint16_t>& strip)
{
    Triangles triangles;
    for (int i = 0; i + 2 < strip.Count(); ++i) {
        Triangle triangle{strip[i], strip[i + 1], strip[i + 2]};
        if (IsFlat(triangle))
            continue;
        // Neighbouring windows of a strip turn in opposite directions. In 0, 1, 2, 3 the second
        // window becomes 1, 3, 2, the same turn as {2, 1, 3}. The parity is that of the strip
        // position, so skipped flat windows count too.
        if (i % 2 != 0)
            std::swap(triangle[1], triangle[2]);
        triangles.push_back(triangle);
    }
    return triangles;
}

/// Two triangles for each cell.
Triangles Grid(int columns, int rows)
{
    Triangles triangles;
    for (int y = 0; y < rows; ++y)
        for (int x = 0; x < columns; ++x) {
            const int corner = y * (columns + 1) + x;
            triangles.push_back({corner, corner + 1, corner + columns + 1});
            triangles.push_back({corner + 1, corner + columns + 2, corner + columns + 1});
        }
    return triangles;
}

TEST(TriangleStripBuilder, DrawsEveryTriangleOnceAndTheRightWayRound)
{
    std::mt19937 random(7);
    Triangles shuffled = Grid(30, 40);
    std::shuffle(shuffled.begin(), shuffled.end(), random);
    // Rolled up, so that it has no border.
    Triangles torus;
    for (Triangle triangle : Grid(12, 9)) {
        // The grid has 13 by 10 vertices, and its last column and row fold onto the first: corner
        // 129, in row 9 and column 12, becomes 0.
        for (int& corner : triangle)
            corner = corner / 13 % 9 * 12 + corner % 13 % 12;
        torus.push_back(triangle);
    }
    // Some turned round, and some edges with three triangles.
    Triangles patched = Grid(10, 10);
    for (std::size_t i = 0; i < patched.size(); i += 7)
        std::swap(patched[i][0], patched[i][1]);
    // The edge 60-61 lies inside the grid and already belongs to two triangles.
    patched.push_back({60, 61, 200});
    patched.push_back({5, 6, 201});
    // Anything, triangles without area among them.
    Triangles wild(300);
    for (Triangle& triangle : wild)
        for (int& corner : triangle)
            corner = static_cast<int>(random() % 60);
    const Triangles apart{{0, 1, 2}, {10, 11, 12}, {65534, 20, 21}};
    for (const Triangles& triangles : {Triangles{{2, 0, 1}}, Triangles{{0, 1, 2}, {2, 1, 3}}, apart,
                                       Grid(20, 1), shuffled, torus, patched, wild}) {
        SCOPED_TRACE(triangles.size());
        Triangles visible = triangles;
        // DrawnBy skips flat triangles, so they must not be expected either.
        std::erase_if(visible, IsFlat);
        EXPECT_EQ(Sorted(DrawnBy(BuildStrip(triangles))), Sorted(visible));
    }
}

TEST(TriangleStripBuilder, StripsFitTheCacheAndAreShorterThanLists)
{
    const JxArray<std::uint16_t> pair = BuildStrip({{0, 1, 2}, {2, 1, 3}});
    EXPECT_EQ(std::vector<int>(pair.begin(), pair.end()), (std::vector<int>{0, 1, 2, 3}));
    // Two pieces of ten triangles, with two to four vertices between them.
    const int length = BuildStrip(Grid(10, 1)).Count();
    // Ten triangles in one strip need 12 indices, so two pieces take 24 and the join adds at least
    // two.
    EXPECT_GE(length, 26);
    EXPECT_LE(length, 27);
    const Triangles large = Grid(60, 60);
    // A list spends three indices on a triangle: 21600 for these 7200, where the strip must stay
    // below 14400.
    EXPECT_LT(BuildStrip(large).Count(), 2 * static_cast<int>(large.size()));
    EXPECT_TRUE(BuildStrip(Grid(90, 90)).IsEmpty()) << "too many triangles";
    EXPECT_TRUE(BuildStrip({}).IsEmpty());
}
} // namespace

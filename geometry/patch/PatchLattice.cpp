/*
 * Computes the weights of control points and corners once for each lattice point, so that
 * evaluating a patch is only a weighted sum. The constructor fills the weights for one kind of
 * patch and one number of segments; a net made from a patch of the same kind supplies the points
 * to be weighted. Quads use products of cubic Bernstein polynomials, triangles quartic ones in
 * barycentric coordinates. Both share a layout of 16 weights, and the index strips use the same
 * numbering of places.
 */
#include "geometry/patch/PatchLattice.h"

#include <algorithm>

PatchLattice::PatchLattice(int sides, int segments) : sides(sides), segments(segments)
{
    // A triangle gets the full square too, so that one formula numbers the places of both kinds.
    // Its entries beyond the diagonal belong to no point, though PlaceCount includes them.
    places.Resize((segments + 1) * (segments + 1));
    const auto share = [&](int steps) { return static_cast<float>(steps) / static_cast<float>(segments); };
    // For triangles the first coordinate comes from whole steps, which makes it exactly 0 on the
    // diagonal. There must be at least one segment, as each share divides by their number.
    for (int row = 0; row <= segments; ++row)
        for (int column = 0; column <= RowEnd(row); ++column)
            places[PlaceAt(row, column)] =
                sides == QXPatch::Quad
                    ? QuadWeights(share(row), share(column))
                    : TriangleWeights(share(segments - row - column), share(column), share(row));
}

int PatchLattice::PlaceOnSide(int side, int step) const
{
    // Sides run around the patch, so the last step of one is the first place of the next. In a
    // triangle side 1 is the diagonal: with 4 segments, step 1 is row 1, column 3, place 8.
    const int back = segments - step;
    switch (side) {
    case 0:
        return PlaceAt(0, step);
    case 1:
        return PlaceAt(step, sides == QXPatch::Quad ? segments : back);
    case 2:
        return sides == QXPatch::Quad ? PlaceAt(segments, back) : PlaceAt(back, 0);
    default:
        return PlaceAt(back, 0);
    }
}

JxArray<int> PatchLattice::MakeIndices() const
{
    JxArray<int> strip;
    const auto add = [&](int row, int column, int times = 1) {
        for (; times > 0; --times)
            strip.PushBack(PlaceAt(row, column));
    };
    if (segments == 1 && sides == QXPatch::Triangle) {
        add(1, 0);
        add(0, 1);
        add(0, 0);
        return strip;
    }
    if (segments == 1) {
        add(0, 0);
        add(1, 0);
        add(0, 1, 2);
        add(1, 0);
        add(1, 1);
        return strip;
    }
    // Repeated places make triangles without area, which lead from one row to the next.
    if (sides == QXPatch::Quad) {
        for (int row = 0; row < segments; ++row) {
            if (row > 0) {
                // The row before ended at this same point. Two extra places keep the number even,
                // so the winding of the next row doesn't flip: 2 segments give 0 3 1 4 2 5, 5 3, 3
                // 6 4 7 5 8.
                add(row, segments);
                add(row, 0);
            }
            for (int column = 0; column <= segments; ++column) {
                add(row, column);
                add(row + 1, column);
            }
        }
        return strip;
    }
    for (int row = 0; row < segments - 2; ++row) {
        add(row, 0, row > 0 ? 2 : 0);
        for (int column = 0; column < RowEnd(row); ++column) {
            add(row, column);
            add(row + 1, column);
        }
        add(row, RowEnd(row), 2);
    }
    // The strip turns round at the end of the last row but one to take the last triangle along.
    const int row = segments - 2;
    // With 2 segments the strip is 0 3 1 4 2 4 4 3 6 6. Doubling the 4 puts the last triangle, 4 3
    // 6, at an even position, where it keeps its winding; doubling the 6 makes the length even.
    add(row, 0, row > 0 ? 3 : 1);
    add(row + 1, 0);
    add(row, 1);
    add(row + 1, 1);
    add(row, 2);
    add(row + 1, 1, 2);
    add(row + 1, 0);
    add(row + 2, 0, 2);
    return strip;
}

PatchLattice::Net PatchLattice::MakeNet(const PatchModel& model, const QXPatch& patch)
{
    const auto corner = [&](std::size_t i) { return model.points[patch.vertices[i]]; };
    const auto vector = [&](std::size_t i) { return model.VectorAt(patch.vectors[i]); };
    const auto interior = [&](std::size_t i) { return model.VectorAt(patch.interiors[i]); };
    // Vectors run around the patch, two for each side, so the last row and the first column take
    // them backwards. Interiors go with the corners, hence 3 before 2.
    if (patch.type == QXPatch::Quad)
        return {corner(0), vector(0),   vector(1),   corner(1), // row by row
                vector(7), interior(0), interior(1), vector(2), //
                vector(6), interior(3), interior(2), vector(3), //
                corner(3), vector(5),   vector(4),   corner(2)};
    // The sides are cubic, but the triangle's weights are of degree four, so each side needs three
    // inner points instead of two. The 16th point is a filler whose weight stays 0.
    const std::array<JxVec3, 9> side = model.ComputePatchAux(patch);
    return {corner(0),   side[0],     side[1],     side[2], // around, then inside
            corner(1),   side[3],     side[4],     side[5], //
            corner(2),   side[6],     side[7],     side[8], //
            interior(0), interior(1), interior(2), {}};
}

PatchLattice::Weights PatchLattice::QuadWeights(float a, float b)
{
    const auto bernstein = [](float t) {
        const float s = 1.0f - t;
        return std::array<float, 4>{s * s * s, 3.0f * t * s * s, 3.0f * t * t * s, t * t * t};
    };
    const std::array<float, 4> rows = bernstein(a);
    const std::array<float, 4> columns = bernstein(b);
    Weights weights;
    for (std::size_t i = 0; i < weights.net.size(); ++i)
        weights.net[i] = rows[i / 4] * columns[i % 4];
    // Bilinear, in the order around the quad: the third corner lies at a = b = 1, the fourth at a
    // = 1, b = 0.
    weights.corners = {(1.0f - a) * (1.0f - b), (1.0f - a) * b, a * b, a * (1.0f - b)};
    return weights;
}

PatchLattice::Weights PatchLattice::TriangleWeights(float u0, float u1, float u2)
{
    Weights weights;
    // The first coordinate is repeated so that the third side finds its end. Halfway along the
    // first side the weights are 0.0625, 0.25, 0.375 and 0.25, and 0.0625 for the second corner;
    // given coordinates that add up to 1, so do the weights.
    const std::array<float, 4> u = {u0, u1, u2, u0};
    for (std::size_t side = 0; side < 3; ++side) {
        const float p = u[side];
        const float q = u[side + 1];
        weights.net[4 * side] = p * p * p * p;
        weights.net[4 * side + 1] = 4.0f * p * p * p * q;
        weights.net[4 * side + 2] = 6.0f * p * p * q * q;
        weights.net[4 * side + 3] = 4.0f * p * q * q * q;
        weights.net[12 + side] = 12.0f * u0 * u1 * u2 * p;
    }
    weights.corners = {u0, u1, u2, 0.0f};
    return weights;
}

JxVec3 PatchLattice::PositionAt(int place, const Net& net) const
{
    JxVec3 sum;
    for (std::size_t i = 0; i < net.size(); ++i)
        sum += net[i] * places[place].net[i];
    return sum;
}

JxVec2 PatchLattice::UVAt(int place, const CornerUVs& corners) const
{
    // For triangles the fourth weight is 0, so the fourth UV has no influence.
    JxVec2 sum;
    for (std::size_t i = 0; i < corners.size(); ++i)
        sum += corners[i] * places[place].corners[i];
    return sum;
}

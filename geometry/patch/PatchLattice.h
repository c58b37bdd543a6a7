#pragma once

#include "geometry/patch/PatchModel.h"

/// The points at which all patches of one kind are evaluated: their sides are cut into equal segments. With
/// row and column 0 at its first corner, the points of a quad are those of a square, and the points of a
/// triangle those up to its diagonal. Column 0 and row 0 are the sides that meet at the corner; along row 0
/// lies the first side.
class PatchLattice
{
public:
    /// Control points in the order of the weights.
    using Net = std::array<JxVec3, 16>;
    using CornerUVs = std::array<JxVec2, 4>;

    PatchLattice(int sides, int segments);

    static Net MakeNet(const PatchModel& model, const QXPatch& patch);

    /// Places are numbered from 0 up to this.
    int PlaceCount() const { return places.Count(); }
    /// Steps lead from the side's first corner, at 0, to the next one.
    int PlaceOnSide(int side, int step) const;

    JxVec3 PositionAt(int place, const Net& net) const;
    JxVec2 UVAt(int place, const CornerUVs& corners) const;

    /// Calls `call(place)` for all points that lie on no side.
    template <class Call>
    void ForEachInterior(Call call) const
    {
        for (int row = 1; row < segments; ++row)
            for (int column = 1; column < RowEnd(row); ++column)
                call(PlaceAt(row, column));
    }

    /// Calls `call(place1, place2, place3)` for all triangles between the points.
    template <class Call>
    void ForEachTriangle(Call call) const
    {
        for (int row = 0; row < segments; ++row)
            for (int column = 0; column < RowEnd(row); ++column) {
                call(PlaceAt(row, column), PlaceAt(row + 1, column), PlaceAt(row, column + 1));
                if (column < RowEnd(row + 1))
                    call(PlaceAt(row, column + 1), PlaceAt(row + 1, column), PlaceAt(row + 1, column + 1));
            }
    }

    /// The same triangles, in the same order: as one strip, or one by one when the sides aren't cut. The
    /// length of a strip is even, so that another one may follow.
    JxArray<int> MakeIndices() const;

private:
    struct Weights
    {
        std::array<float, 16> net{};
        std::array<float, 4> corners{};
    };

    static Weights QuadWeights(float a, float b);
    static Weights TriangleWeights(float u0, float u1, float u2);

    int PlaceAt(int row, int column) const { return row * (segments + 1) + column; }
    /// The last column of a row.
    int RowEnd(int row) const { return sides == QXPatch::Triangle ? segments - row : segments; }

    int sides;
    int segments;
    JxArray<Weights> places;
};

#pragma once

#include "mathlib/math/JxVector.h"

#include <vector>

/// Points in a regular grid of cells, each side of which is 1 long; finds those that nearly coincide.
class PointCellGrid
{
public:
    /// An empty grid that begins at the origin. Points count as the same when no coordinate differs by more
    /// than the tolerance.
    PointCellGrid(int sizeX, int sizeY, int sizeZ, float tolerance);

    /// Points beyond the grid are kept in its outermost cells.
    void AddPoint(const JxVec3& point);
    /// A point of the grid that counts as the same; null when there is none.
    const JxVec3* FindNear(const JxVec3& point) const;

private:
    struct Cell
    {
        int x, y, z;
    };

    Cell CellOf(const JxVec3& point) const;
    std::size_t IndexOf(const Cell& cell) const;

    int sizeX;
    int sizeY;
    int sizeZ;
    float tolerance;
    std::vector<std::vector<JxVec3>> cells;
};

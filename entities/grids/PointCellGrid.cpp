/*
 * Sorts points into cells so that a search needs to look only at the cells within its tolerance.
 * Adding and searching clip coordinates alike, which is why points beyond the grid are found too.
 */
#include "entities/grids/PointCellGrid.h"

#include <algorithm>
#include <cmath>

PointCellGrid::PointCellGrid(int sizeX, int sizeY, int sizeZ, float tolerance)
    : sizeX(sizeX), sizeY(sizeY), sizeZ(sizeZ), tolerance(tolerance),
      cells(static_cast<std::size_t>(sizeX) * static_cast<std::size_t>(sizeY) *
            static_cast<std::size_t>(sizeZ))
{}

PointCellGrid::Cell PointCellGrid::CellOf(const JxVec3& point) const
{
    // Also takes what is no number to the first cell.
    const auto clip = [](float coordinate, int size) {
        // With a size of 4, 2.7 goes to cell 2, -3 to 0 and 9 to 3. Sizes must be at least 1.
        return static_cast<int>(std::fmin(std::fmax(0.0f, coordinate), static_cast<float>(size - 1)));
    };
    return {clip(point.x, sizeX), clip(point.y, sizeY), clip(point.z, sizeZ)};
}

std::size_t PointCellGrid::IndexOf(const Cell& cell) const
{
    return static_cast<std::size_t>((cell.z * sizeY + cell.y) * sizeX + cell.x);
}

void PointCellGrid::AddPoint(const JxVec3& point)
{
    cells[IndexOf(CellOf(point))].push_back(point);
}

// Answers the first match, not the nearest. The pointer leads into a cell and may dangle after the
// next AddPoint.
const JxVec3* PointCellGrid::FindNear(const JxVec3& point) const
{
    const JxVec3 reach{tolerance, tolerance, tolerance};
    // With a tolerance of 0.1, 2.95 reaches from cell 2 into cell 3.
    const Cell first = CellOf(point - reach);
    const Cell last = CellOf(point + reach);
    const auto isNear = [&](const JxVec3& other) {
        return std::abs(other.x - point.x) <= tolerance && std::abs(other.y - point.y) <= tolerance &&
               std::abs(other.z - point.z) <= tolerance;
    };
    for (int z = first.z; z <= last.z; ++z)
        for (int y = first.y; y <= last.y; ++y)
            for (int x = first.x; x <= last.x; ++x) {
                const std::vector<JxVec3>& cell = cells[IndexOf({x, y, z})];
                const auto found = std::find_if(cell.begin(), cell.end(), isNear);
                if (found != cell.end())
                    return &*found;
            }
    return nullptr;
}

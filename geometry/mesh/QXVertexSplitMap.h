#pragma once

#include "mathlib/containers/JxArray.h"

#include <cstdint>
#include <span>

/// What became of the vertices of a mesh that gave every face corner a vertex of its own: corner c, counted
/// over all faces, is vertex c from then on.
class QXVertexSplitMap
{
public:
    /// Takes the old vertex of each new one: the face indexes from before the split and, behind them,
    /// vertices that no face used. All of them exist.
    QXVertexSplitMap(const std::uint32_t* oldIndices, int newVertexCount, int oldVertexCount);

    int GetOldVertexCount() const { return firstCorners.Count() - 1; }
    int GetNewVertexCount() const { return oldIndices.Count(); }

    /// The vertices that an old one became, in ascending order; empty when nothing used it.
    std::span<const std::uint32_t> GetSplitVertices(int oldVertex) const;

    /// Turns the old vertices of a triangle into new ones: those of the face with the same corners, or else
    /// the first that each became. All three are 0 when one of them became nothing.
    void RemapTriangle(std::uint32_t& a, std::uint32_t& b, std::uint32_t& c) const;

private:
    JxArray<std::uint32_t> oldIndices;
    JxArray<int> firstCorners;      ///< of each old vertex in `corners`, and the end of the last one
    JxArray<std::uint32_t> corners; ///< sorted by old vertex
};

#pragma once

#include "mathlib/containers/JxArray.h"

#include <cstdint>
#include <span>

/// What becomes of the vertices of a mesh that numbers them anew: each new one is a copy of an old one.
class QXVertexSplitMap
{
public:
    /// Takes the old vertex of each new one. All of them exist.
    QXVertexSplitMap(const std::uint32_t* oldIndices, int newVertexCount, int oldVertexCount);

    int GetOldVertexCount() const { return firstCorners.Count() - 1; }
    int GetNewVertexCount() const { return oldIndices.Count(); }
    int GetOldVertex(int newVertex) const { return static_cast<int>(oldIndices[newVertex]); }

    /// The vertices that an old one becomes, in ascending order; empty when it goes.
    std::span<const std::uint32_t> GetSplitVertices(int oldVertex) const;

    /// For meshes that give every face corner a vertex of its own: corner c, counted over all faces, becomes
    /// vertex c. Turns the old vertices of a triangle into new ones: those of the face with the same corners,
    /// or else the first that each became. All three are 0 when one of them became nothing.
    void RemapTriangle(std::uint32_t& a, std::uint32_t& b, std::uint32_t& c) const;

private:
    JxArray<std::uint32_t> oldIndices;
    JxArray<int> firstCorners;      ///< of each old vertex in `corners`, and the end of the last one
    JxArray<std::uint32_t> corners; ///< sorted by old vertex
};

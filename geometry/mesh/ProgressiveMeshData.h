#pragma once

#include "geometry/mesh/MeshTypes.h"

/// The levels of detail of a mesh. Its vertices are ordered so that any number of them, counted from the
/// first, makes a level.
struct ProgressiveMeshData
{
    /// 16 bits count the vertices of each level.
    static constexpr int MaxVertices = 65535;

    int renderedVertexCount = -1; ///< the level asked for
    bool geomorph = false;
    int geomorphSteps = 0; ///< vertices between two levels; 0 for halves
    JxArray<QXMeshVertex> morphedVertices;
    int builtVertexCount = 0;           ///< the level whose faces were built last
    JxArray<std::uint32_t> collapseMap; ///< the vertex, always a lower one, that stands in for each
    JxArray<int> faceOrder; ///< all faces, so that the first ones make each level; current with the groups
};

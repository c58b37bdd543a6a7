#pragma once

#include "Sources/QXTypes.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/math/JxVector.h"
#include "render/rasterizer/QXRenderStates.h"

#include <array>
#include <cstdint>

/// Where two patches meet, or one ends. Files hold the same six 16-bit numbers.
struct QXPatchEdge
{
    static constexpr std::uint16_t NoPatch = 0xFFFF;

    std::uint16_t firstVertex = 0;
    std::uint16_t firstVector = 0; ///< the handle at the first vertex
    std::uint16_t secondVector = 0;
    std::uint16_t secondVertex = 0;
    std::uint16_t firstPatch = NoPatch;
    std::uint16_t secondPatch = NoPatch;
};

/// A triangle or a quad whose sides are cubic curves. Side i runs from corner i to the next one.
struct QXPatch
{
    static constexpr std::int32_t Triangle = 3;
    static constexpr std::int32_t Quad = 4;

    /// 0 for what is neither a triangle nor a quad.
    int SideCount() const { return type == Triangle || type == Quad ? type : 0; }
    int NextCorner(int corner) const { return corner + 1 < type ? corner + 1 : 0; }

    std::int32_t type = 0;
    std::uint32_t smoothingGroups = ~std::uint32_t{0};
    std::array<std::uint16_t, 4> vertices{};
    std::array<std::uint16_t, 8> vectors{};   ///< two for each side, the first one next to its first corner
    std::array<std::uint16_t, 4> interiors{}; ///< vectors, one next to each corner
    std::array<std::uint16_t, 4> edges{};
    QXObjectId material = 0;
};

/// The texture vertex at each corner of a patch.
struct QXTexturePatch
{
    std::array<std::uint16_t, 4> vertices{};
};

/// A layer of texture coordinates: the one of the vertices themselves, or one of the mesh's channels.
struct QXPatchChannel
{
    static constexpr int NoVertex = -1;

    /// The texture vertex at a corner.
    int VertexAt(int patch, int corner) const
    {
        const QXTexturePatch* const found = patches.GetAt(patch);
        const int vertex = found != nullptr ? found->vertices[static_cast<std::size_t>(corner)] : NoVertex;
        return vertex < vertices.Count() ? vertex : NoVertex;
    }

    JxArray<QXTexturePatch> patches; ///< one for each patch, or none
    JxArray<JxVec2> vertices;
    QXObjectId material = 0;
    std::uint32_t sourceBlend = QXBlendFactor::Zero;
    std::uint32_t destBlend = QXBlendFactor::SourceColor;
    std::uint32_t flags = 0; ///< QXChannelFlags
};

/// What a patch mesh is made of. Indexes may name what doesn't exist: see IsSound.
struct PatchModel
{
    PatchModel() { channels.Resize(1); }

    int VectorCount() const { return points.Count() - vertexCount; }
    const JxVec3& VectorAt(int index) const { return points[vertexCount + index]; }
    JxVec3& VectorAt(int index) { return points[vertexCount + index]; }

    /// Whether everything that the patch names exists, and its edges lead from corner to corner.
    bool IsSound(const QXPatch& patch) const;
    bool IsSound(const QXPatchEdge& edge) const;

    /// The points between the corners of a triangle that make its sides curves of degree 4, three for each.
    std::array<JxVec3, 9> ComputePatchAux(const QXPatch& patch) const;
    /// Puts the interior vectors where the handles of their corners lead together.
    void ComputePatchInterior(const QXPatch& patch);
    /// Has the corners of each patch follow each other the other way round, from the same one on.
    void TurnPatches();
    /// Lays the handles of all edges into the planes that touch the corners.
    void PlaceEdgeVectors();

    JxArray<JxVec3> points; ///< the vertices, then the vectors
    int vertexCount = 0;
    JxArray<QXPatchEdge> edges;
    JxArray<QXPatch> patches;
    JxArray<QXPatchChannel> channels; ///< the first is that of the vertices and always there
};

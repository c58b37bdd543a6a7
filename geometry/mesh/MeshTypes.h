#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/math/JxStrided.h"
#include "mathlib/math/JxVector.h"

#include <array>
#include <cstddef>
#include <cstdint>

/// Bits of a mesh's flag word.
struct QXMeshFlags
{
    enum : std::uint32_t
    {
        BoundsValid = 0x1,
        Visible = 0x2, ///< the same as QXObjectFlags::Shown
        GroupsBuilt = 0x4,
        FaceNormalsValid = 0x8,
        Prelit = 0x80,
        LoopV = 0x100, ///< QXWrapMode, shifted
        LoopU = 0x200,
        ForcedTransparent = 0x1000,

        // Changed since the last draw.
        UVsChanged = 0x4000,
        NormalsChanged = 0x8000,
        ColorsChanged = 0x10000,
        PositionsChanged = 0x20000,

        DynamicBuffers = 0x40000,
        ComputedNormals = 0x80000,     ///< the normals are those of BuildNormals
        UVsNotSaved = 0x100000,        ///< files get one pair of texture coordinates for all vertices
        PositionsNotSaved = 0x200000,  ///< another object can compute the positions
        BuildStrips = 0x400000,        ///< of triangles, for all materials
        DrawsFaceIndexes = 0x800000,   ///< the only material group has no index list of its own
        NeedsLevelNormals = 0x1000000, ///< the next change of a progressive mesh's detail computes normals
        BlendRecordsUsed = 0x2000000,
        KeepsTangents = 0x4000000,
        IndexListsChanged = 0x8000000, ///< since the last draw
        LitWithColors = 0x10000000,    ///< a lit mesh also shows its vertex colours
    };
};

enum class QXLitMode : std::uint32_t
{
    Prelit = 0, ///< drawn with its vertex colours
    Lit = 1,
};

/// Directions in which texture coordinates go round.
struct QXWrapMode
{
    enum : std::uint32_t
    {
        None = 0,
        VLooping = 1,
        ULooping = 2,
        UVLooping = 3,
    };
};

/// Bits of the flag word of a mesh's channel.
struct QXChannelFlags
{
    enum : std::uint32_t
    {
        Active = 0x1,
        NeedsNormals = 0x2,
        OwnColors = 0x4, ///< one colour for each vertex
        MayDrawGroups = 0x8,
        FollowsFog = 0x400000,
        BaseUVs = 0x800000, ///< no data of its own: draws with the texture coordinates of the vertices
        NotLit = 0x1000000,
        TextureStage = 0x2000000, ///< drawn together with the mesh's materials
        LastPass = 0x8000000,
        BufferCurrent = 0x10000000,
        OwnFaces = 0x20000000,
        DrawsGroups = 0x40000000, ///< from the buffers of the mesh's materials
        ListedGroups = 0x80000000,

        /// What the last drawing left. QXMeshChannel keeps it in members of its own.
        OfDrawing = TextureStage | LastPass | BufferCurrent | DrawsGroups,
    };
};

/// What a channel holds for each vertex: texture coordinates or a number of floats.
struct QXChannelDataType
{
    enum : int
    {
        UV = 0,
        Float1 = 1,
        Float2 = 2,
        Float3 = 3,
        Float4 = 4,
    };
};

struct QXMeshVertex
{
    JxVec3 position;
    JxVec3 normal;
    JxVec2 uv;
};

struct QXVertexColorPair
{
    std::uint32_t diffuse = 0xFFFFFFFF; ///< A8R8G8B8, as all colours of meshes
    std::uint32_t specular = 0;
};

struct QXMeshFace
{
    JxVec3 normal;
    std::uint16_t group = 0; ///< of the faces with the same material; 0 has none
    std::int16_t reserved = -1;
};

/// How the rasterizer moves one vertex by bones. With n influences: the bits of n - 1 float weights, then n
/// bone indexes of one byte each, the first one lowest. The rest is 0.
struct QXVertexBlendRecord
{
    std::array<std::uint32_t, 4> words{};
};

/// One value for each vertex, spaced by `stride` bytes. The data are null when the mesh has none.
template <class T>
struct QXVertexArray : JxStridedData
{
    QXVertexArray() = default;
    QXVertexArray(T* first, std::uint32_t stride) : JxStridedData{first, stride} {}

    explicit operator bool() const { return data != nullptr; }
    T& operator[](int vertex) const
    {
        return *reinterpret_cast<T*>(static_cast<std::byte*>(data) + std::size_t(vertex) * stride);
    }
};

/// A vertex at rest, or by how much a target moves it.
struct QXBlendShapeVertex
{
    int vertex = 0;
    JxVec3 position;
    JxVec3 normal;
};

/// Moves vertices by a share that grows with a weight up to a peak and may fall again behind it.
struct QXBlendShapeTarget
{
    JxArray<QXBlendShapeVertex> deltas;
    int weightIndex = 0; ///< the shape, by its name's index, whose weight counts
    float peakWeight = 0.0f;
    float slopeBelow = 0.0f;
    float slopeAbove = 0.0f;
};

struct QXBlendShapeData
{
    JxArray<JxString> names;
    JxArray<QXBlendShapeTarget> targets;
    JxArray<QXBlendShapeVertex> baseVertices; ///< every vertex that any target moves

    void Clear() { *this = QXBlendShapeData(); }
};

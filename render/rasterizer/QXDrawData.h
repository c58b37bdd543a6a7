#pragma once

#include "mathlib/math/JxStrided.h"

#include <cstdint>

enum class QXPrimitiveType : std::uint32_t
{
    PointList = 1,
    LineList = 2,
    LineStrip = 3,
    TriangleList = 4,
    TriangleStrip = 5,
    TriangleFan = 6,
};

/// What the vertices of a draw request hold. Without Position3 and Position4 they are transformed already:
/// x, y, z on the screen and 1 / w.
struct QXDrawFlags
{
    enum : std::uint32_t
    {
        Position3 = 0x1,
        Normal = 0x2,
        Clip = 0x4, ///< the vertices may lie outside the view
        Diffuse = 0x10,
        Specular = 0x20,
        TangentFrame = 0x40, ///< tangent and binormal as two more texture-coordinate sets
        TextureSet1 = 0x200, ///< one set of texture coordinates; shift it left by n for n more, at most 7
        TextureSetMask = 0x1FE00,
        BlendWeight1 = 0x100000,    ///< one weight; shift it left by n for n more, at most 3
        BlendWeightAny = 0x1000000, ///< weights without a number
        BlendWeightMask = 0x1F00000,
        BoneIndexes = 0x2000000,    ///< the last weight holds four bone indexes
        DynamicBuffer = 0x10000000, ///< draw from the render context's dynamic vertex buffer
        Position4 = 0x20000000,     ///< x, y, z, w
    };
};

/// Arrays of vertices to draw, or to fill after a lock. An absent array has a null pointer.
struct QXDrawVertexData
{
    int vertexCount = 0;
    std::uint32_t flags = 0; ///< QXDrawFlags
    JxStridedData positions;
    JxStridedData normals;
    JxStridedData diffuse;
    JxStridedData specular;
    JxStridedData textureSet0;
};

/// The same with blend weights and more texture coordinates.
struct QXDrawVertexDataEx : QXDrawVertexData
{
    static constexpr int FurtherSetCount = 7;

    QXDrawVertexDataEx() = default;
    QXDrawVertexDataEx(const QXDrawVertexData& plain) : QXDrawVertexData(plain) {}

    JxStridedData weights;
    JxStridedData boneIndexes;
    JxStridedData furtherSets[FurtherSetCount]; ///< sets 1 to 7
};

/// A request of QXRasterizerContext::TransformVertices. Arrays with a null pointer are not wanted.
struct QXTransformVerticesData
{
    JxConstStridedData positions;       ///< JxVec3
    JxStridedData clipPositions;        ///< out, JxVec4 in clip space
    JxStridedData screenPositions;      ///< out, JxVec4: x, y, z on the screen and 1 / w
    std::uint32_t* clipFlags = nullptr; ///< out, JxClipFlags of each vertex
    std::uint32_t sharedClipFlags = 0;  ///< out, JxClipFlags that all vertices have; 0 without clipFlags
};

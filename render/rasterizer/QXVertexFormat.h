#pragma once

#include <cstdint>

struct QXDrawVertexDataEx;
struct QXVertexBufferDesc;

/// The layout of one vertex as a word, made of QXVertexFormatBits: position, weights, normal, point size,
/// colours and texture coordinates follow each other in this order.
using QXVertexFormat = std::uint32_t;

struct QXVertexFormatBits
{
    enum : QXVertexFormat
    {
        PositionMask = 0xF,
        Position3 = 0x2,
        Transformed = 0x4,  ///< x, y, z on the screen and 1 / w
        BlendWeight1 = 0x6, ///< x, y, z and one weight; 2 more for each further weight, up to BlendWeight5
        BlendWeight5 = 0xE,
        Normal = 0x10,
        PointSize = 0x20,
        Diffuse = 0x40,
        Specular = 0x80,
        TextureCountMask = 0xF00,
        TextureCountShift = 8,
        BoneIndexes = 0x1000, ///< the last weight holds four bone indexes
        PositionW = 0x4000,   ///< with Position3: x, y, z, w
        TextureSizeMask = 0xFFFF0000,
        TextureSizeShift = 16, ///< two bits for each set, a QXTextureSetSize
    };
};

/// How many floats a texture-coordinate set has, as coded in a vertex format.
struct QXTextureSetSize
{
    enum : std::uint32_t
    {
        Float2 = 0,
        Float3 = 1,
        Float4 = 2,
        Float1 = 3,
    };
};

/// Texture-coordinate sets that a format counts, 0 to 15.
constexpr int QXTextureSetCount(QXVertexFormat format)
{
    return static_cast<int>((format & QXVertexFormatBits::TextureCountMask) >>
                            QXVertexFormatBits::TextureCountShift);
}

/// Bytes of one texture-coordinate set. Only the first eight have a size of their own.
std::uint32_t QXTextureSetBytes(QXVertexFormat format, int set);

/// Bytes of one vertex.
std::uint32_t QXComputeVertexSize(QXVertexFormat format);

/// The format of vertices that hold what the QXDrawFlags say, and the bytes of one such vertex.
QXVertexFormat QXConvertDrawFlags(std::uint32_t drawFlags, std::uint32_t& vertexSize);

/// Points the arrays of `out` into a block of vertices laid out as the buffer's. Sets or clears
/// QXDrawFlags::Position3; the other flags and the vertex count stay.
void QXDescribeVertexArrays(void* vertices, const QXVertexBufferDesc& buffer, QXDrawVertexDataEx& out);

/*
 * Translates draw flags into packed vertex formats, and formats into the byte layout of a vertex.
 * The parts follow each other in a fixed order: position, weights, bone indexes, normal, point
 * size, diffuse, specular, texture sets. QXDescribeVertexArrays walks that order while
 * QXComputeVertexSize adds up the same parts, so a change to one of them must be matched in the
 * other.
 */
#include "render/rasterizer/QXVertexFormat.h"

#include "render/rasterizer/QXDrawData.h"
#include "render/rasterizer/QXRasterizerObjects.h"

#include <bit>

namespace {

using Bits = QXVertexFormatBits;

constexpr int SizedSetCount = 8;
constexpr std::uint32_t FloatBytes = 4;
constexpr std::uint32_t ColorBytes = 4;
constexpr std::uint32_t NormalBytes = 12;

// Reverses the encoding of PositionKindOf, where n weights make the kind Transformed + 2 * n:
// Transformed + 6 gives 3. Other kinds give 0.
int WeightCount(QXVertexFormat format)
{
    const QXVertexFormat kind = format & Bits::PositionMask;
    return kind >= Bits::BlendWeight1 && kind % 2 == 0 ? static_cast<int>(kind - Bits::Transformed) / 2 : 0;
}

/// Bytes of the position without weights.
std::uint32_t PositionBytes(QXVertexFormat format)
{
    const QXVertexFormat kind = format & (Bits::PositionMask | Bits::PositionW);
    return (kind == Bits::Transformed || kind == (Bits::Position3 | Bits::PositionW) ? 4 : 3) * FloatBytes;
}

int TextureSetCountOf(std::uint32_t drawFlags)
{
    const std::uint32_t sets = drawFlags & QXDrawFlags::TextureSetMask;
    // The position of the lowest flag set is the count, so the flag two bits above TextureSet1
    // means 3 sets. The unary plus turns the enumerator into an integer, as std::countr_zero
    // accepts no enumeration.
    return sets ? std::countr_zero(sets) - std::countr_zero(+QXDrawFlags::TextureSet1) + 1 : 0;
}

QXVertexFormat TextureSets(int count)
{
    return static_cast<QXVertexFormat>(count) << Bits::TextureCountShift;
}

QXVertexFormat SizeOfSet(int set, std::uint32_t size)
{
    // Each set has two bits for its size code, so the code of set 1 lies two bits above that of
    // set 0.
    return size << (Bits::TextureSizeShift + 2 * set);
}

int BlendWeightCountOf(std::uint32_t drawFlags)
{
    // BlendWeightAny names no number of weights, so it is masked out here and tested separately by
    // PositionKindOf.
    const std::uint32_t weights = drawFlags & QXDrawFlags::BlendWeightMask & ~QXDrawFlags::BlendWeightAny;
    return weights ? std::countr_zero(weights) - std::countr_zero(+QXDrawFlags::BlendWeight1) + 1 : 0;
}

/// How untransformed vertices hold their position.
QXVertexFormat PositionKindOf(std::uint32_t drawFlags)
{
    // A counted weight flag wins over BlendWeightAny, which alone gives a format without a
    // position kind.
    if (const int weights = BlendWeightCountOf(drawFlags); weights > 0)
        return Bits::Transformed + 2 * static_cast<QXVertexFormat>(weights);
    if (drawFlags & QXDrawFlags::BlendWeightAny)
        return 0;
    return drawFlags & QXDrawFlags::Position3 ? +Bits::Position3 : Bits::Position3 | Bits::PositionW;
}

/// Hands out the arrays that follow each other in a vertex.
class VertexWalk
{
public:
    VertexWalk(void* vertices, std::uint32_t stride)
        : next(static_cast<std::uint8_t*>(vertices)), stride(stride)
    {}

    /// The array of elements of so many bytes; none for 0.
    JxStridedData Take(std::uint32_t bytes)
    {
        // An absent part leaves next where it is, so callers pass 0 bytes instead of branching.
        if (bytes == 0)
            return {};
        const JxStridedData array{next, stride};
        next += bytes;
        return array;
    }

private:
    std::uint8_t* next;
    std::uint32_t stride;
};

} // namespace

std::uint32_t QXTextureSetBytes(QXVertexFormat format, int set)
{
    // Sets from 8 on have no size bits in the format; the shift is skipped for them and code 0 is
    // used.
    const std::uint32_t code = set < SizedSetCount ? format >> (Bits::TextureSizeShift + 2 * set) & 3 : 0;
    switch (code) {
    case QXTextureSetSize::Float3:
        return 3 * FloatBytes;
    case QXTextureSetSize::Float4:
        return 4 * FloatBytes;
    case QXTextureSetSize::Float1:
        return FloatBytes;
    default:
        return 2 * FloatBytes;
    }
}

std::uint32_t QXComputeVertexSize(QXVertexFormat format)
{
    const QXVertexFormat kind = format & Bits::PositionMask;
    const int weights = WeightCount(format);
    std::uint32_t size = 0;
    // Three weights make 12 + 12 = 24 bytes. Bone indexes add nothing, because they take the place
    // of the last weight.
    if (kind == Bits::Position3 || kind == Bits::Transformed || weights > 0)
        size += PositionBytes(format) + static_cast<std::uint32_t>(weights) * FloatBytes;
    if (format & Bits::Normal)
        size += NormalBytes;
    if (format & Bits::PointSize)
        size += FloatBytes;
    if (format & Bits::Diffuse)
        size += ColorBytes;
    if (format & Bits::Specular)
        size += ColorBytes;
    for (int set = 0; set < QXTextureSetCount(format); ++set)
        size += QXTextureSetBytes(format, set);
    return size;
}

QXVertexFormat QXConvertDrawFlags(std::uint32_t drawFlags, std::uint32_t& vertexSize)
{
    QXVertexFormat format = Bits::Transformed;
    vertexSize = (drawFlags & QXDrawFlags::Position3 ? 3 : 4) * FloatBytes;

    // Vertices count as transformed when neither position flag is given; weights, bone indexes,
    // normals and tangent frames are then ignored.
    const bool transformed = !(drawFlags & (QXDrawFlags::Position3 | QXDrawFlags::Position4));
    const bool tangents = !transformed && (drawFlags & QXDrawFlags::TangentFrame);
    if (!transformed) {
        format = PositionKindOf(drawFlags);
        vertexSize += static_cast<std::uint32_t>(BlendWeightCountOf(drawFlags)) * FloatBytes;
        if (drawFlags & QXDrawFlags::BoneIndexes)
            format |= Bits::BoneIndexes;
        // A tangent frame brings a normal along even if the Normal flag isn't set.
        if (tangents || (drawFlags & QXDrawFlags::Normal)) {
            format |= Bits::Normal;
            vertexSize += NormalBytes;
        }
    }
    if (drawFlags & QXDrawFlags::Diffuse) {
        format |= Bits::Diffuse;
        vertexSize += ColorBytes;
    }
    if (drawFlags & QXDrawFlags::Specular) {
        format |= Bits::Specular;
        vertexSize += ColorBytes;
    }

    const int setCount = TextureSetCountOf(drawFlags);
    vertexSize += static_cast<std::uint32_t>(setCount) * 2 * FloatBytes;
    if (!tangents)
        return format | TextureSets(setCount);

    // Tangent and binormal follow the first set of coordinates, or come first without one.
    const int first = setCount > 0 ? 1 : 0;
    // Both vectors travel as extra texture sets of three floats. With one set of coordinates the
    // format has 3 sets, sets 1 and 2 marked Float3, and they take 8 + 24 = 32 bytes.
    vertexSize += 2 * 3 * FloatBytes;
    return format | TextureSets(setCount + 2) | SizeOfSet(first, QXTextureSetSize::Float3) |
           SizeOfSet(first + 1, QXTextureSetSize::Float3);
}

void QXDescribeVertexArrays(void* vertices, const QXVertexBufferDesc& buffer, QXDrawVertexDataEx& out)
{
    const QXVertexFormat format = buffer.format;
    if ((format & Bits::PositionMask) == Bits::Transformed)
        out.flags &= ~QXDrawFlags::Position3;
    else
        out.flags |= QXDrawFlags::Position3;

    const int weights = WeightCount(format);
    // Bone indexes fill the word of the last weight: a format with 4 weights then yields 3 floats
    // of weights followed by one 4-byte word of indexes.
    const int indexWords = weights > 0 && (format & Bits::BoneIndexes) ? 1 : 0;
    const int setCount = QXTextureSetCount(format);

    VertexWalk walk(vertices, buffer.vertexSize);
    out.positions = walk.Take(PositionBytes(format));
    out.weights = walk.Take(static_cast<std::uint32_t>(weights - indexWords) * FloatBytes);
    out.boneIndexes = walk.Take(static_cast<std::uint32_t>(indexWords) * FloatBytes);
    out.normals = walk.Take(format & Bits::Normal ? NormalBytes : 0);
    // The result is dropped, but the step is needed: without it the colours and texture sets of a
    // format with point size would start 4 bytes too early.
    walk.Take(format & Bits::PointSize ? FloatBytes : 0);
    out.diffuse = walk.Take(format & Bits::Diffuse ? ColorBytes : 0);
    out.specular = walk.Take(format & Bits::Specular ? ColorBytes : 0);
    out.textureSet0 = walk.Take(setCount > 0 ? QXTextureSetBytes(format, 0) : 0);
    // Sets that the format lacks are overwritten with empty arrays, so nothing from an earlier use
    // of out remains in them.
    for (int i = 0; i < QXDrawVertexDataEx::FurtherSetCount; ++i)
        out.furtherSets[i] = walk.Take(i + 1 < setCount ? QXTextureSetBytes(format, i + 1) : 0);
}

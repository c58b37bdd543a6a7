#pragma once

#include "render/rasterizer/QXVertexFormat.h"

#include <array>
#include <cstddef>
#include <span>

class CloudAttributes;
class QXMaterial;
class QXRasterizerContext;

/// What the vertices of a cloud hold: a position, then what is wanted of a normal, a colour and attributes,
/// each of these as a texture coordinate of one float.
class CloudVertexLayout
{
public:
    CloudVertexLayout() = default;
    CloudVertexLayout(const CloudAttributes& attributes, bool isLit, bool hasOneColor);

    QXVertexFormat GetFormat() const { return format; }
    std::uint32_t GetSize() const { return size; }

    /// Makes the vertex buffer, without content, unless there is one of this layout with room for the
    /// vertices.
    void PrepareBuffer(QXRasterizerContext& rasterizer, int buffer, int vertexCount, bool isDynamic) const;

    /// Writes all but the positions. With a material, all points have its diffuse colour.
    void WriteStreams(std::byte* vertices, std::span<const int> points, const CloudAttributes& attributes,
                      const QXMaterial* material, const QXRasterizerContext& rasterizer) const;

    friend bool operator==(const CloudVertexLayout&, const CloudVertexLayout&) = default;

private:
    static constexpr int MaxSets = 8; ///< others have no size of their own in a vertex format

    QXVertexFormat format = QXVertexFormatBits::Position3;
    std::uint32_t size = 12;
    std::uint32_t normalOffset = 0; ///< 0 for none
    std::uint32_t colorOffset = 0;
    std::uint32_t setOffset = 0;
    int setCount = 0;
    std::array<int, MaxSets> setAttributes{};
};

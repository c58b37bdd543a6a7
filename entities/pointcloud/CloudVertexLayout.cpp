/*
 * Works out which streams the vertices of a cloud carry and where, makes a vertex buffer to match
 * and fills in all streams but the positions. The constructor fixes format, size and offsets, and
 * the other methods only follow them. The attributes given to WriteStreams must therefore still be
 * the ones from which the layout was made.
 */
#include "entities/pointcloud/CloudVertexLayout.h"

#include "entities/pointcloud/CloudAttributes.h"
#include "geometry/material/QXMaterial.h"
#include "mathlib/pictures/JxColor.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"

#include <bit>
#include <cstring>

CloudVertexLayout::CloudVertexLayout(const CloudAttributes& attributes, bool isLit, bool hasOneColor)
{
    // Answers the old size as the offset of the new stream. Lit points with a normal, a colour and
    // two attributes get the offsets 12, 24, 28 and 32 and a size of 36 bytes.
    const auto add = [this](std::uint32_t bytes) { return std::exchange(size, size + bytes); };
    if (isLit && attributes.IsEnabled(CloudAttributes::Normals)) {
        format |= QXVertexFormatBits::Normal;
        normalOffset = add(sizeof(JxVec3));
    }
    // One colour for all points takes a stream as well, even if the points' own colours are
    // disabled.
    if ((hasOneColor || attributes.IsEnabled(CloudAttributes::Colors)) &&
        attributes.Find(CloudAttributes::Colors)->IsInVertexBuffer()) {
        format |= QXVertexFormatBits::Diffuse;
        colorOffset = add(sizeof(std::uint32_t));
    }
    setOffset = size;
    // Attributes that would need a ninth set are left out.
    for (int i = CloudAttributes::FirstFree; i < attributes.Count() && setCount < MaxSets; ++i) {
        if (!attributes.IsEnabled(i) || !attributes.Find(i)->IsInVertexBuffer())
            continue;
        format |= QXTextureSetSize::Float1 << (QXVertexFormatBits::TextureSizeShift + 2 * setCount);
        // Tells WriteStreams where the set's values come from, and makes layouts of equal format
        // but other attributes compare as different.
        setAttributes[setCount++] = i;
        add(sizeof(float));
    }
    format |= static_cast<QXVertexFormat>(setCount) << QXVertexFormatBits::TextureCountShift;
}

void CloudVertexLayout::PrepareBuffer(QXRasterizerContext& rasterizer, int buffer, int vertexCount,
                                      bool isDynamic) const
{
    const QXVertexBufferDesc* const present = rasterizer.VertexBufferDescAt(buffer);
    // A larger buffer of the same format is kept; isDynamic only counts when a new one is made.
    if (present != nullptr && present->format == format && present->maxVertexCount >= vertexCount)
        return;
    // A rasterizer that refuses the new one would leave it.
    rasterizer.DeleteObject(buffer, QXRasterizerObjectKind::VertexBuffer);
    QXVertexBufferDesc wanted;
    wanted.flags = QXRasterizerObjectFlags::Buffer | (isDynamic ? +QXRasterizerObjectFlags::Dynamic : 0);
    wanted.format = format;
    wanted.maxVertexCount = vertexCount;
    wanted.vertexSize = size;
    rasterizer.MakeObject(buffer, QXRasterizerObjectKind::VertexBuffer, &wanted);
}

void CloudVertexLayout::WriteStreams(std::byte* vertices, std::span<const int> points,
                                     const CloudAttributes& attributes, const QXMaterial* material,
                                     const QXRasterizerContext& rasterizer) const
{
    const bool redInLowByte =
        rasterizer.GetDriver()->HasCapability(QXRasterizerCapabilityFlags::RedInLowByte);
    // Vertex k gets the value of points[k], so the positions must be written in the same order.
    // The type that valueOf answers decides how many bytes are copied.
    const auto write = [&](std::uint32_t offset, auto valueOf) {
        std::byte* vertex = vertices + offset;
        for (const int point : points) {
            const auto value = valueOf(point);
            std::memcpy(vertex, &value, sizeof(value));
            vertex += size;
        }
    };
    // Offset 0 belongs to the position, so it can stand for a missing stream.
    if (normalOffset != 0) {
        write(normalOffset,
              [&](int point) { return CloudUnpackNormal(attributes.Read(CloudAttributes::Normals, point)); });
    }
    if (colorOffset != 0) {
        // A material comes before the points' own colours; without either, points are white.
        const bool hasColors = material == nullptr && attributes.IsEnabled(CloudAttributes::Colors);
        const std::uint32_t sameColor =
            material != nullptr ? JxColorToArgb(material->GetDiffuse()) : 0xFFFFFFFF;
        write(colorOffset, [&](int point) {
            const std::uint32_t argb =
                hasColors ? CloudUnpackColor(attributes.Read(CloudAttributes::Colors, point)) : sameColor;
            return redInLowByte ? JxColorToAbgr(JxColor::FromARGB(argb)) : argb;
        });
    }
    for (int set = 0; set < setCount; ++set) {
        const int index = setAttributes[set];
        const bool isFloat = attributes.Find(index)->kind == CloudAttributeKind::Float;
        write(setOffset + static_cast<std::uint32_t>(set) * sizeof(float), [&](int point) {
            // Float attributes are stored as bits, so 0x3F800000 becomes 1.0, while the integer 7
            // is converted to 7.0.
            const std::uint32_t value = attributes.Read(index, point);
            return isFloat ? std::bit_cast<float>(value) : static_cast<float>(value);
        });
    }
}

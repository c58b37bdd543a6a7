/*
 * Buffer descriptors copy the wanted description first and then size their memory from the copied
 * fields. The destructors of sprite and shared-buffer descriptors hand back what those hold:
 * texture indexes to the rasterizer, a range to its pool.
 */
#include "render/rasterizer/QXRasterizerObjects.h"

#include "render/rasterizer/QXRasterizer.h"
#include "render/rasterizer/QXSharedBufferPool.h"

#include <algorithm>

QXSpriteDesc::~QXSpriteDesc()
{
    for (const QXSpriteTile& tile : tiles)
        rasterizer->FreeObjectIndex(tile.textureIndex, QXRasterizerObjectKind::Texture, true);
}

QXSoftVertexBufferDesc::QXSoftVertexBufferDesc(const QXVertexBufferDesc& wanted) : QXVertexBufferDesc(wanted)
{
    // The count is clamped before the cast, since a negative one would become a huge size.
    const std::size_t bytes = std::size_t{vertexSize} * static_cast<std::size_t>(std::max(maxVertexCount, 0));
    memory.reset(static_cast<std::uint8_t*>(JxAlignedAlloc(bytes, 16)));
}

QXSoftIndexBufferDesc::QXSoftIndexBufferDesc(const QXIndexBufferDesc& wanted) : QXIndexBufferDesc(wanted)
{
    memory =
        std::make_unique_for_overwrite<std::uint16_t[]>(static_cast<std::size_t>(std::max(maxIndexCount, 0)));
}

QXSharedBufferDesc::~QXSharedBufferDesc()
{
    if (range.pool)
        range.pool->ReleaseRange(range);
}

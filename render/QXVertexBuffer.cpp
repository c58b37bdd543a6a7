/*
 * Keeps vertices for repeated drawing either in a rasterizer object or in a byte vector, and hides
 * the difference from the caller. Create fixes the layout and decides on the place; Lock hands out
 * the arrays to fill, Unlock ends that, and Draw sends the vertices out. For system memory,
 * Describe checks the range and points the shared arrays in data into the vector, so Lock and Draw
 * both go through it. Create must come first, since the others rely on its layout.
 */
#include "render/QXVertexBuffer.h"

#include "Sources/objects/QXRenderContext.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRenderStates.h"
#include "render/rasterizer/QXVertexFormat.h"

#include <algorithm>

QXVertexBuffer::QXVertexBuffer(const QXEngineContext* context)
    : index(context, QXRasterizerObjectKind::VertexBuffer)
{}

bool QXVertexBuffer::Create(const QXRenderContext& renderContext, int vertexCount, std::uint32_t flags,
                            bool dynamic)
{
    // False here means that nothing was made, while the false further down means that the present
    // buffer still serves.
    QXRasterizerContext* const rasterizer = renderContext.RasterizerContext();
    if (rasterizer == nullptr || vertexCount < 0)
        return false;
    std::uint32_t vertexSize = 0;
    const QXVertexFormat format = QXConvertDrawFlags(flags, vertexSize);
    // Each render context has a buffer of its own.
    const QXVertexBufferDesc* const present = isHeldByRasterizer ? rasterizer->VertexBufferDescAt(index)
                                              : memory.empty()   ? nullptr
                                                                 : &layout;
    // A larger buffer is kept: with room for 100 vertices, a request for 60 with the same flags
    // changes nothing, and maxVertexCount stays 100.
    if (present != nullptr && data.flags == flags && present->format == format &&
        present->maxVertexCount >= vertexCount)
        return false;

    // The old object goes before the new one is made, because both use the same index.
    rasterizer->DeleteObject(index, QXRasterizerObjectKind::VertexBuffer);
    layout.format = format;
    layout.vertexSize = vertexSize;
    layout.maxVertexCount = vertexCount;
    layout.flags = QXRasterizerObjectFlags::Buffer | (dynamic ? +QXRasterizerObjectFlags::Dynamic : 0u);
    data.flags = flags;
    isHeldByRasterizer = rasterizer->MakeObject(index, QXRasterizerObjectKind::VertexBuffer, &layout);
    memory.clear();
    // The vector is filled only when the rasterizer refused. The cast makes the product a size_t,
    // so large counts don't overflow an int.
    if (!isHeldByRasterizer)
        memory.resize(static_cast<std::size_t>(vertexCount) * vertexSize);
    return true;
}

/// Points the arrays to vertices in system memory.
bool QXVertexBuffer::Describe(int firstVertex, int vertexCount)
{
    // Subtracting avoids the overflow that firstVertex + vertexCount could have. With room for
    // 100, 30 vertices from 80 on fail, as 80 > 70.
    if (firstVertex < 0 || vertexCount < 0 || firstVertex > layout.maxVertexCount - vertexCount ||
        memory.empty())
        return false;
    data.vertexCount = vertexCount;
    // The offset is in bytes: vertex 10 of 32 bytes each begins at byte 320.
    QXDescribeVertexArrays(memory.data() + static_cast<std::size_t>(firstVertex) * layout.vertexSize, layout,
                           data);
    return true;
}

QXDrawVertexDataEx* QXVertexBuffer::Lock(const QXRenderContext& renderContext, int firstVertex,
                                         int vertexCount, std::uint32_t lockFlags)
{
    if (!isHeldByRasterizer)
        return Describe(firstVertex, vertexCount) ? &data : nullptr;
    QXRasterizerContext* const rasterizer = renderContext.RasterizerContext();
    // The result points to the member data, so the next Lock writes over the arrays of this one.
    data.vertexCount = vertexCount;
    return rasterizer != nullptr && rasterizer->LockVertexBufferArrays(index, firstVertex, data, lockFlags)
               ? &data
               : nullptr;
}

void QXVertexBuffer::Unlock(const QXRenderContext& renderContext)
{
    QXRasterizerContext* const rasterizer = renderContext.RasterizerContext();
    // Vertices in system memory need no unlocking, as Lock merely gave out pointers into the
    // vector.
    if (isHeldByRasterizer && rasterizer != nullptr)
        rasterizer->UnlockVertexBuffer(index);
}

bool QXVertexBuffer::Draw(const QXRenderContext& renderContext, QXPrimitiveType type,
                          const std::uint16_t* indexes, int indexCount, int firstVertex, int vertexCount)
{
    QXRasterizerContext* const rasterizer = renderContext.RasterizerContext();
    if (rasterizer == nullptr || vertexCount == 0)
        return false;
    // Lighting needs normals, so it goes off for vertices made without them.
    rasterizer->WriteRenderState(QXRenderStateId::Lighting, (data.flags & QXDrawFlags::Normal) != 0);
    if (indexes == nullptr)
        indexCount = vertexCount;
    if (isHeldByRasterizer)
        return rasterizer->DrawVertexBuffer(type, index, firstVertex, vertexCount, indexes, indexCount);
    return Describe(firstVertex, vertexCount) && rasterizer->DrawPrimitive(type, indexes, indexCount, data);
}

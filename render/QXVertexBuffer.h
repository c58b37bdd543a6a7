#pragma once

#include "render/RasterizerIndex.h"
#include "render/rasterizer/QXDrawData.h"
#include "render/rasterizer/QXRasterizerObjects.h"

#include <vector>

/// Vertices that stay from one frame to the next. They lie with the rasterizer where that can hold them,
/// otherwise in system memory. The render manager makes and ends them.
class QXVertexBuffer
{
public:
    explicit QXVertexBuffer(const QXEngineContext* context);

    /// Makes room for vertices with what the QXDrawFlags say. False when there is room already, and the
    /// vertices stay as they are. Dynamic buffers are filled anew in each frame.
    bool Create(const QXRenderContext& renderContext, int vertexCount, std::uint32_t flags, bool dynamic);
    /// The arrays to fill, good until Unlock; null beyond the buffer's end. Takes QXBufferLockFlags.
    QXDrawVertexDataEx* Lock(const QXRenderContext& renderContext, int firstVertex, int vertexCount,
                             std::uint32_t lockFlags);
    void Unlock(const QXRenderContext& renderContext);
    /// Without indexes the vertices are drawn in their order.
    bool Draw(const QXRenderContext& renderContext, QXPrimitiveType type, const std::uint16_t* indexes,
              int indexCount, int firstVertex, int vertexCount);

private:
    bool Describe(int firstVertex, int vertexCount);

    RasterizerIndex index;
    QXVertexBufferDesc layout;
    QXDrawVertexDataEx data;
    std::vector<std::uint8_t> memory; ///< unless the rasterizer holds the vertices
    bool isHeldByRasterizer = false;
};

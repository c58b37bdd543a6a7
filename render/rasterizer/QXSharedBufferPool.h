#pragma once

#include "mathlib/containers/JxArray.h"
#include "render/rasterizer/QXVertexFormat.h"

#include <cstdint>

class QXRasterizerContext;
struct QXPoolRange;

/// One large vertex or index buffer of a rasterizer context, from which shared buffers take ranges.
class QXSharedBufferPool
{
public:
    /// What the shared buffers of one pool have in common.
    struct Key
    {
        std::uint32_t kind = 0; ///< of the pool's buffer: QXRasterizerObjectKind::VertexBuffer or IndexBuffer
        bool dynamic = false;
        QXVertexFormat format = 0; ///< 0 for indexes

        friend bool operator==(const Key&, const Key&) = default;
    };

    /// All of the buffer is free.
    QXSharedBufferPool(QXRasterizerContext* context, const Key& key, int bufferIndex, int capacity);
    QXSharedBufferPool(const QXSharedBufferPool&) = delete;
    QXSharedBufferPool& operator=(const QXSharedBufferPool&) = delete;

    const Key& GetKey() const { return key; }
    int GetBufferIndex() const { return bufferIndex; }
    int GetLargestFree() const { return freeRanges.IsEmpty() ? 0 : freeRanges.Back().length; }

    /// The smallest free range that is large enough, which there must be. What it is longer than needed stays
    /// free, unless that is too short to be of use.
    QXPoolRange TakeRange(int length);
    /// Takes back a whole range of TakeRange.
    void ReleaseRange(const QXPoolRange& range);

private:
    struct FreeRange
    {
        int first;
        int length;
    };

    void AddFreeRange(const FreeRange& range);
    void CountUsed(int added);

    QXRasterizerContext* context;
    Key key;
    int bufferIndex;
    JxArray<FreeRange> freeRanges; // shortest first; no two touch
};

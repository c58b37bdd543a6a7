#pragma once

#include "mathlib/JxArray.h"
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

    QXSharedBufferPool(QXRasterizerContext* context, const Key& key, int bufferIndex, int capacity);
    QXSharedBufferPool(const QXSharedBufferPool&) = delete;
    QXSharedBufferPool& operator=(const QXSharedBufferPool&) = delete;

    const Key& GetKey() const { return key; }
    int GetBufferIndex() const { return bufferIndex; }
    int GetCapacity() const { return capacity; }
    int GetFreeTotal() const { return freeTotal; }
    int GetLargestFree() const { return freeRanges.IsEmpty() ? 0 : freeRanges.Back().count; }

    /// The smallest free range that is large enough; the answer has no pool when there is none. What would be
    /// left of a range is free again, unless it is too small to be of use.
    QXPoolRange TakeRange(int count);

    /// Take back a range of TakeRange. `count` is its whole length.
    void ReleaseVertexRange(int first, int count);
    void ReleaseIndexRange(int first, int count);

private:
    struct FreeRange
    {
        int start;
        int count;
    };

    void AddFreeRange(FreeRange range);
    void CountUsed(int added);
    void ReleaseRange(int first, int count);

    QXRasterizerContext* context;
    Key key;
    int bufferIndex;
    int capacity;
    int freeTotal = 0;
    JxArray<FreeRange> freeRanges; // smallest first; no two touch
};

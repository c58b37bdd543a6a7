/*
 * Hands out ranges of one large buffer by best fit and merges them with their free neighbours on
 * return. The free list stays sorted by length, which the binary searches and GetLargestFree rely
 * on, so returned and left-over ranges go in through AddFreeRange. Taking and releasing also
 * adjust the used count in the descriptor of the pool's buffer.
 */
#include "render/rasterizer/QXSharedBufferPool.h"

#include "render/rasterizer/QXRasterizerContext.h"

#include <algorithm>
#include <cassert>

namespace {

/// A free range of this length or less isn't worth keeping.
constexpr int ShortestRest = 4;

} // namespace

QXSharedBufferPool::QXSharedBufferPool(QXRasterizerContext* context, const Key& key, int bufferIndex,
                                       int capacity)
    : context(context), key(key), bufferIndex(bufferIndex)
{
    freeRanges.PushBack({0, capacity});
}

QXPoolRange QXSharedBufferPool::TakeRange(int length)
{
    const FreeRange* const found =
        std::lower_bound(freeRanges.begin(), freeRanges.end(), length,
                         [](const FreeRange& range, int wanted) { return range.length < wanted; });
    assert(found != freeRanges.end());
    // Copied before RemoveAt, because found points into the array that is about to change.
    const FreeRange whole = *found;
    freeRanges.RemoveAt(found);

    QXPoolRange taken{this, whole.first, whole.length};
    // From 100 free, a request for 96 takes all 100, while one for 95 leaves 5 free. The range
    // records the length really taken, so that its release returns everything.
    if (whole.length > length + ShortestRest) {
        taken.length = length;
        AddFreeRange({whole.first + length, whole.length - length});
    }
    CountUsed(taken.length);
    return taken;
}

void QXSharedBufferPool::ReleaseRange(const QXPoolRange& range)
{
    FreeRange merged{range.first, range.length};
    // Length order says nothing about neighbours, hence the full scan; it runs backwards so that
    // removals don't shift unvisited entries. Releasing {10, 5} beside {0, 10} and {15, 5} ends as
    // {0, 20}.
    for (int i = freeRanges.Count() - 1; i >= 0; --i) {
        const FreeRange other = freeRanges[i];
        const bool touchesFront = other.first + other.length == merged.first;
        if (!touchesFront && merged.first + merged.length != other.first)
            continue;
        merged = {touchesFront ? other.first : merged.first, merged.length + other.length};
        freeRanges.RemoveAt(i);
    }
    AddFreeRange(merged);
    CountUsed(-range.length);
}

void QXSharedBufferPool::AddFreeRange(const FreeRange& range)
{
    const FreeRange* const position =
        std::lower_bound(freeRanges.begin(), freeRanges.end(), range.length,
                         [](const FreeRange& other, int length) { return other.length < length; });
    freeRanges.Insert(position, range);
}

void QXSharedBufferPool::CountUsed(int added)
{
    if (key.kind == QXRasterizerObjectKind::IndexBuffer) {
        if (QXIndexBufferDesc* const buffer = context->IndexBufferDescAt(bufferIndex))
            buffer->usedIndexCount += added;
    } else if (QXVertexBufferDesc* const buffer = context->VertexBufferDescAt(bufferIndex))
        buffer->usedVertexCount += added;
}

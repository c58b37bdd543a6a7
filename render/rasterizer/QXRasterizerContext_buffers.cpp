/*
 * Keeps vertex and index buffers in system memory and packs shared buffers as ranges into larger
 * pooled ones. A shared buffer holds no vertices or indexes itself: its lock and draw functions
 * check the request against its own length, add range.first and pass on to the pool's buffer, an
 * ordinary object in the context's tables. Draws stamp lastFrameDrawn, and locking a lately drawn
 * shared buffer moves it to a fresh range instead of overwriting what was drawn. Ending a pool
 * clears the ranges that point to it; those shared buffers can't be locked or drawn until they are
 * made again.
 */
#include "render/rasterizer/QXRasterizerContext.h"

#include "render/rasterizer/QXRasterizer.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXRenderStates.h"

#include <algorithm>

namespace {

using Kind = QXRasterizerObjectKind;
using Flags = QXRasterizerObjectFlags;

// Least capacity of the buffer behind a new vertex pool. A shared buffer of 300 vertices opens a
// pool of 5000 and leaves 4700 for others with the same key; one of 8000 opens a pool of exactly
// 8000.
constexpr int MinPoolVertices = 5000;
constexpr int MinPoolIndexes = 10000;
constexpr int MinDynamicVertices = 4096;
constexpr int SpareDynamicVertices = 100;

// Compares with total - count instead of adding first and count, whose sum could overflow. With a
// total of 100 and a count of 40, first may be 60 at most; an empty range passes even at first =
// 100.
bool IsRangeWithin(int first, int count, int total)
{
    return first >= 0 && count >= 0 && first <= total - count;
}

/// The vertices from the first on; null when the buffer isn't in system memory or the range passes its end.
void* VerticesAt(QXVertexBufferDesc* buffer, int firstVertex, int vertexCount)
{
    // The cast gives null both for a null buffer and for one of another type, so one test covers
    // the two.
    const auto* const soft = dynamic_cast<QXSoftVertexBufferDesc*>(buffer);
    if (!soft || !IsRangeWithin(firstVertex, vertexCount, soft->maxVertexCount))
        return nullptr;
    // The offset is in bytes, and vertexSize is widened before the product so that it is worked
    // out in std::size_t.
    return soft->memory.get() + std::size_t{soft->vertexSize} * static_cast<std::size_t>(firstVertex);
}

std::uint16_t* IndexesAt(QXIndexBufferDesc* buffer, int firstIndex, int indexCount)
{
    const auto* const soft = dynamic_cast<QXSoftIndexBufferDesc*>(buffer);
    // Here the pointer moves by whole indexes, so firstIndex needs no factor.
    return soft && IsRangeWithin(firstIndex, indexCount, soft->maxIndexCount)
               ? soft->memory.get() + firstIndex
               : nullptr;
}

} // namespace

// Buffers in system memory

void* QXRasterizerContext::LockVertexBuffer(int index, int firstVertex, int vertexCount, std::uint32_t)
{
    // The lock flags are ignored: the memory can be written directly, so a lock is no more than a
    // checked pointer.
    return VerticesAt(VertexBufferDescAt(index), firstVertex, vertexCount);
}

bool QXRasterizerContext::UnlockVertexBuffer(int)
{
    // A lock in system memory leaves nothing to undo, so this succeeds for any index, even one
    // without a buffer.
    return true;
}

std::uint16_t* QXRasterizerContext::LockIndexBuffer(int index, int firstIndex, int indexCount, std::uint32_t)
{
    return IndexesAt(IndexBufferDescAt(index), firstIndex, indexCount);
}

bool QXRasterizerContext::UnlockIndexBuffer(int)
{
    return true;
}

// Reads out.vertexCount as the length of the lock, so the caller must set it beforehand; the
// arrays of out are filled in only when the lock succeeds.
bool QXRasterizerContext::LockVertexBufferArrays(int index, int firstVertex, QXDrawVertexDataEx& out,
                                                 std::uint32_t lockFlags)
{
    void* const vertices = LockVertexBuffer(index, firstVertex, out.vertexCount, lockFlags);
    if (!vertices)
        return false;
    QXDescribeVertexArrays(vertices, *VertexBufferDescAt(index), out);
    return true;
}

bool QXRasterizerContext::DrawVertexBuffer(QXPrimitiveType type, int vertexBuffer, int firstVertex,
                                           int vertexCount, const std::uint16_t* indexes, int indexCount)
{
    QXVertexBufferDesc* const buffer = VertexBufferDescAt(vertexBuffer);
    void* const vertices = VerticesAt(buffer, firstVertex, vertexCount);
    if (!vertices)
        return false;
    QXDrawVertexDataEx data;
    data.vertexCount = vertexCount;
    // The arrays begin at firstVertex, not at the start of the buffer, so the indexes passed on
    // count from firstVertex.
    QXDescribeVertexArrays(vertices, *buffer, data);
    // Starts at 0 so that nothing is clipped if ReadRenderState leaves it untouched.
    std::uint32_t clipping = 0;
    ReadRenderState(QXRenderStateId::Clipping, clipping);
    if (clipping)
        data.flags |= QXDrawFlags::Clip;
    return DrawPrimitive(type, indexes, indexCount, data);
}

bool QXRasterizerContext::DrawIndexedVertexBuffer(QXPrimitiveType type, int vertexBuffer, int indexBuffer,
                                                  int firstVertex, int vertexCount, int firstIndex,
                                                  int indexCount)
{
    // Null indexes must stop the draw here, since DrawVertexBuffer doesn't test them and would
    // pass them on to DrawPrimitive.
    const std::uint16_t* const indexes = IndexesAt(IndexBufferDescAt(indexBuffer), firstIndex, indexCount);
    return indexes && DrawVertexBuffer(type, vertexBuffer, firstVertex, vertexCount, indexes, indexCount);
}

// Keeps one buffer for each vertex format in each frame slot, so vertices written for this frame
// don't land in a buffer of another slot. Returns 0 when the driver has no dynamic buffers.
// BeginScene sets usedVertexCount back to 0 when the slot comes round again.
int QXRasterizerContext::GetDynamicVertexBuffer(QXVertexFormat format, int vertexCount,
                                                std::uint32_t vertexSize)
{
    if (!driver->HasCapability(QXRasterizerCapabilityFlags::DynamicBuffers))
        return 0;
    auto& buffers = dynamicBuffers[FrameSlot()];
    const int* const known = buffers.FindValue(format);
    // The index is allocated once and stays in the map; a buffer that has become too small is
    // replaced under the same index.
    const int index = known ? *known : rasterizer->AllocateObjectIndex(Kind::VertexBuffer, true);
    if (!known)
        buffers.Insert(format, index);

    const QXVertexBufferDesc* const present = VertexBufferDescAt(index);
    if (present && present->maxVertexCount >= vertexCount)
        return index;
    QXVertexBufferDesc wanted;
    wanted.flags = Flags::Buffer | Flags::Dynamic;
    wanted.format = format;
    wanted.vertexSize = vertexSize;
    // The spare room keeps slightly larger requests from making the buffer anew: 5000 vertices
    // give 5100, while 100 give the minimum of 4096.
    wanted.maxVertexCount = std::max(MinDynamicVertices, vertexCount + SpareDynamicVertices);
    // The qualified call picks this class's MakeObject, so the buffer lies in system memory even
    // when a derived context overrides the function.
    QXRasterizerContext::MakeObject(index, Kind::VertexBuffer, &wanted);
    return index;
}

// Shared buffers

bool QXRasterizerContext::MakeSharedVertexBuffer(int index, const QXSharedVBDesc* wanted)
{
    // The slot is tested before a range is taken, so a bad index can't open a pool for nothing.
    if (!wanted || wanted->vertexCount <= 0 || !SlotAt(index, Kind::SharedVertexBuffer))
        return false;
    auto made = std::make_unique<QXSharedVBDesc>();
    made->flags = wanted->flags | Flags::Exists;
    made->format = wanted->format;
    made->vertexSize = wanted->vertexSize;
    made->vertexCount = wanted->vertexCount;

    QXVertexBufferDesc buffer;
    // PoolOwned tells DeleteObject to end the pool together with this buffer.
    buffer.flags = wanted->flags | Flags::PoolOwned;
    buffer.format = wanted->format;
    buffer.vertexSize = wanted->vertexSize;
    buffer.maxVertexCount = std::max(wanted->vertexCount, MinPoolVertices);
    // Static and dynamic buffers, and different vertex formats, never share a pool, because both
    // are part of the key.
    made->range = TakePoolRange({Kind::VertexBuffer, (wanted->flags & Flags::Dynamic) != 0, wanted->format},
                                wanted->vertexCount, buffer.maxVertexCount, buffer);
    // A null pool means that no buffer could be made for it; the slot then keeps what it had.
    return made->range.pool && StoreObject(index, Kind::SharedVertexBuffer, std::move(made));
}

// Works as MakeSharedVertexBuffer does, with the same freedom to pass the slot's own descriptor.
bool QXRasterizerContext::MakeSharedIndexBuffer(int index, const QXSharedIBDesc* wanted)
{
    if (!wanted || wanted->indexCount <= 0 || !SlotAt(index, Kind::SharedIndexBuffer))
        return false;
    auto made = std::make_unique<QXSharedIBDesc>();
    made->flags = wanted->flags | Flags::Exists;
    made->indexCount = wanted->indexCount;

    QXIndexBufferDesc buffer;
    buffer.flags = wanted->flags | Flags::PoolOwned;
    buffer.maxIndexCount = std::max(wanted->indexCount, MinPoolIndexes);
    // Indexes have no vertex format, so that part of the key is always 0 and only the dynamic flag
    // separates index pools.
    made->range = TakePoolRange({Kind::IndexBuffer, (wanted->flags & Flags::Dynamic) != 0, 0},
                                wanted->indexCount, buffer.maxIndexCount, buffer);
    return made->range.pool && StoreObject(index, Kind::SharedIndexBuffer, std::move(made));
}

// Takes the first pool with the same key and a large enough gap, or else makes a new pool around a
// new buffer. newCapacity must be at least length, or the new pool couldn't hold the range it was
// made for. The range returned has a null pool on failure.
QXPoolRange QXRasterizerContext::TakePoolRange(const QXSharedBufferPool::Key& key, int length,
                                               int newCapacity, QXRasterizerObjectDesc& newBuffer)
{
    for (const auto& pool : pools)
        if (pool->GetLargestFree() >= length && pool->GetKey() == key)
            return pool->TakeRange(length);

    const int bufferIndex = rasterizer->AllocateObjectIndex(key.kind, true);
    if (!MakeObject(bufferIndex, key.kind, &newBuffer)) {
        // Gives the index back, since no pool was made that would free it later.
        rasterizer->FreeObjectIndex(bufferIndex, key.kind, true);
        return {};
    }
    pools.PushBack(std::make_unique<QXSharedBufferPool>(this, key, bufferIndex, newCapacity));
    return pools.Back()->TakeRange(length);
}

// Ends the pool whose buffer is being deleted. Does nothing for a pool that is already off the
// list, which stops the calls between DeleteObject and EndPool from going round in circles.
void QXRasterizerContext::ReleasePoolOf(int bufferIndex, std::uint32_t kind)
{
    auto* const position = std::find_if(pools.begin(), pools.end(), [&](const auto& pool) {
        return pool->GetBufferIndex() == bufferIndex && pool->GetKey().kind == kind;
    });
    if (position == pools.end())
        return;
    // Taken off the list but kept alive to the end of the function, because EndPool still reads
    // its key and buffer index.
    const std::unique_ptr<QXSharedBufferPool> pool = std::move(*position);
    pools.RemoveAt(position);
    ForgetPool(pool.get());
    EndPool(*pool);
}

void QXRasterizerContext::ReleaseAllPools()
{
    // Moved out before any pool ends, so that ReleasePoolOf, reached through DeleteObject, doesn't
    // find these pools again.
    const JxArray<std::unique_ptr<QXSharedBufferPool>> released = std::move(pools);
    ForgetPool(nullptr);
    for (const auto& pool : released)
        EndPool(*pool);
}

// Clears the ranges that lie in the pool, or all ranges when pool is null. It must run before the
// pool is destroyed, as the descriptors hold plain pointers to it.
void QXRasterizerContext::ForgetPool(const QXSharedBufferPool* pool)
{
    const auto forget = [&](const ObjectPtr& desc) {
        auto* const shared = static_cast<QXSharedBufferDesc*>(desc.get());
        if (shared && (!pool || shared->range.pool == pool))
            shared->range = {};
    };
    for (const std::uint32_t kind : {Kind::SharedVertexBuffer, Kind::SharedIndexBuffer})
        for (const ObjectPtr& desc : objects[static_cast<std::size_t>(QXLowestBitIndex(kind))])
            forget(desc);
    // Replaced or deleted shared buffers that wait here still hold their ranges, so the tables
    // alone aren't enough.
    for (const auto& list : deferred)
        for (const ObjectPtr& desc : list)
            forget(desc);
}

void QXRasterizerContext::EndPool(const QXSharedBufferPool& pool)
{
    // A context that is being ended hears no longer of freed indexes.
    DeleteObject(pool.GetBufferIndex(), pool.GetKey().kind);
    rasterizer->FreeObjectIndex(pool.GetBufferIndex(), pool.GetKey().kind, true);
}

// A negative lastFrameDrawn means never drawn. A buffer drawn in frame 10 counts as lately drawn
// up to and including frame 10 + FrameSlotCount - 1.
bool QXRasterizerContext::WasDrawnLately(const QXSharedBufferDesc& desc) const
{
    return desc.lastFrameDrawn >= 0 && frame - desc.lastFrameDrawn < FrameSlotCount;
}

// Gives the descriptor only while its pool and the pool's buffer both exist, so callers may follow
// range.pool without a test of their own.
QXSharedVBDesc* QXRasterizerContext::SharedVertexBufferDescAt(int index) const
{
    auto* const desc = ExistingAt<QXSharedVBDesc>(index, Kind::SharedVertexBuffer);
    return desc && desc->range.pool && VertexBufferDescAt(desc->range.pool->GetBufferIndex()) ? desc
                                                                                              : nullptr;
}

QXSharedIBDesc* QXRasterizerContext::SharedIndexBufferDescAt(int index) const
{
    auto* const desc = ExistingAt<QXSharedIBDesc>(index, Kind::SharedIndexBuffer);
    return desc && desc->range.pool && IndexBufferDescAt(desc->range.pool->GetBufferIndex()) ? desc : nullptr;
}

bool QXRasterizerContext::LockSharedVertexBuffer(int index, int firstVertex, QXDrawVertexDataEx& out,
                                                 std::uint32_t lockFlags)
{
    const QXSharedVBDesc* desc = SharedVertexBufferDescAt(index);
    if (!desc || !IsRangeWithin(firstVertex, out.vertexCount, desc->vertexCount))
        return false;
    // The old descriptor goes to the deferred list with its range, and what was drawn from it
    // stays untouched. The vertices aren't copied to the new range.
    if (WasDrawnLately(*desc)) {
        if (!MakeSharedVertexBuffer(index, desc))
            return false;
        // Looked up again because StoreObject has taken the old descriptor out of the slot.
        desc = SharedVertexBufferDescAt(index);
    }
    // Turns the position into one of the pool's buffer: with range.first at 1200, vertex 30 lies
    // at 1230.
    return LockVertexBufferArrays(desc->range.pool->GetBufferIndex(), desc->range.first + firstVertex, out,
                                  lockFlags);
}

std::uint16_t* QXRasterizerContext::LockSharedIndexBuffer(int index, int firstIndex, int indexCount,
                                                          std::uint32_t lockFlags)
{
    const QXSharedIBDesc* desc = SharedIndexBufferDescAt(index);
    if (!desc || !IsRangeWithin(firstIndex, indexCount, desc->indexCount))
        return nullptr;
    // As for vertices, a lately drawn range is left alone and the lock gets a new one, without the
    // old indexes.
    if (WasDrawnLately(*desc)) {
        if (!MakeSharedIndexBuffer(index, desc))
            return nullptr;
        desc = SharedIndexBufferDescAt(index);
    }
    return LockIndexBuffer(desc->range.pool->GetBufferIndex(), desc->range.first + firstIndex, indexCount,
                           lockFlags);
}

bool QXRasterizerContext::UnlockSharedVertexBuffer(int index)
{
    // Looks at the slot's present descriptor, so after a lock that changed the range it unlocks
    // the buffer that was really locked.
    const QXSharedVBDesc* const desc = SharedVertexBufferDescAt(index);
    return desc && UnlockVertexBuffer(desc->range.pool->GetBufferIndex());
}

bool QXRasterizerContext::UnlockSharedIndexBuffer(int index)
{
    const QXSharedIBDesc* const desc = SharedIndexBufferDescAt(index);
    return desc && UnlockIndexBuffer(desc->range.pool->GetBufferIndex());
}

bool QXRasterizerContext::DrawSharedVertexBuffer32(QXPrimitiveType type, int sharedVertexBuffer,
                                                   int firstVertex, int vertexCount,
                                                   const std::uint32_t* indexes, int indexCount)
{
    QXSharedVBDesc* const desc = SharedVertexBufferDescAt(sharedVertexBuffer);
    // Checked against the shared buffer's own length: the pool's buffer is longer, and its check
    // would let a draw run into a neighbour's range.
    if (!desc || !IsRangeWithin(firstVertex, vertexCount, desc->vertexCount))
        return false;
    desc->lastFrameDrawn = frame;
    return DrawVertexBuffer32(type, desc->range.pool->GetBufferIndex(), desc->range.first + firstVertex,
                              vertexCount, indexes, indexCount);
}

bool QXRasterizerContext::DrawSharedVertexBuffer(QXPrimitiveType type, int sharedVertexBuffer,
                                                 int firstVertex, int vertexCount,
                                                 const std::uint16_t* indexes, int indexCount)
{
    QXSharedVBDesc* const desc = SharedVertexBufferDescAt(sharedVertexBuffer);
    if (!desc || !IsRangeWithin(firstVertex, vertexCount, desc->vertexCount))
        return false;
    // Stamped before the draw, so later locks and deletions leave this range alone for the next
    // frames.
    desc->lastFrameDrawn = frame;
    return DrawVertexBuffer(type, desc->range.pool->GetBufferIndex(), desc->range.first + firstVertex,
                            vertexCount, indexes, indexCount);
}

bool QXRasterizerContext::DrawSharedIndexedVertexBuffer(QXPrimitiveType type, int sharedVertexBuffer,
                                                        int sharedIndexBuffer, int firstVertex,
                                                        int vertexCount, int firstIndex, int indexCount)
{
    QXSharedVBDesc* const vertices = SharedVertexBufferDescAt(sharedVertexBuffer);
    QXSharedIBDesc* const indexes = SharedIndexBufferDescAt(sharedIndexBuffer);
    // Both buffers are checked before either is stamped, so a refused draw doesn't make one of
    // them look lately drawn.
    if (!vertices || !indexes || !IsRangeWithin(firstVertex, vertexCount, vertices->vertexCount) ||
        !IsRangeWithin(firstIndex, indexCount, indexes->indexCount))
        return false;
    vertices->lastFrameDrawn = frame;
    indexes->lastFrameDrawn = frame;
    return DrawIndexedVertexBuffer(type, vertices->range.pool->GetBufferIndex(),
                                   indexes->range.pool->GetBufferIndex(), vertices->range.first + firstVertex,
                                   vertexCount, indexes->range.first + firstIndex, indexCount);
}

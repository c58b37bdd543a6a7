/*
 * Passes states, transforms, queries and draws on to the rasterizer, and answers with a neutral
 * value such as false, zero or identity while there is none. For immediate drawing,
 * AcquireDrawData hands out vertex arrays, either in a locked range of a dynamic vertex buffer or
 * in scratch memory. The caller fills them and passes them to one of the draw calls, which unlocks
 * the buffer first. The dynamicBuffer member links these steps, and the next acquire resets it, so
 * vertices have to be drawn before more are acquired.
 */
#include "entities/RQX3dEntity.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "render/RQXRenderContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXRenderStates.h"

#include <bit>

void RQXRenderContext::SetAmbientLightRGB(float r, float g, float b)
{
    // Only stored in the scene data, with alpha fixed at 1; no render state is written here.
    scene.ambientLight = JxComponentsToArgb(r, g, b, 1.0f);
}

// States and transforms

bool RQXRenderContext::WriteRenderState(std::uint32_t state, std::uint32_t value)
{
    return rasterizer != nullptr && rasterizer->WriteRenderState(state, value);
}

std::uint32_t RQXRenderContext::ReadRenderState(std::uint32_t state) const
{
    // Stays 0 without a rasterizer, so callers can't tell that from a state that is really 0.
    std::uint32_t value = 0;
    if (rasterizer != nullptr)
        rasterizer->ReadRenderState(state, value);
    return value;
}

bool RQXRenderContext::WriteTextureStageState(std::uint32_t state, std::uint32_t value, int stage)
{
    // The rasterizer takes the stage first, whereas this method takes it last.
    return rasterizer != nullptr && rasterizer->WriteTextureStageState(stage, state, value);
}

bool RQXRenderContext::BindTexture(QXTexture* texture, bool clamp, int stage)
{
    if (rasterizer == nullptr)
        return false;
    // A texture binds itself, and any outcome but None counts as success. Null binds 0 to the
    // stage instead.
    return texture != nullptr ? texture->ApplyToStage(this, clamp, stage) != QXTextureBinding::None
                              : rasterizer->BindTexture(0, stage);
}

bool RQXRenderContext::SetCurrentMaterial(QXMaterial* material, bool lighting)
{
    // Without a material only the texture of stage 0 is unbound, and the lighting argument has no
    // effect.
    return material != nullptr ? material->ApplyToContext(this, lighting, 0) : BindTexture(nullptr, false, 0);
}

bool RQXRenderContext::SetTransform(std::uint32_t kind, const JxMat4& matrix)
{
    return rasterizer != nullptr && rasterizer->SetTransform(kind, matrix);
}

JxMat4 RQXRenderContext::GetWorldMatrix() const
{
    return rasterizer != nullptr ? rasterizer->GetWorldMatrix() : JxIdentityMatrix;
}

JxMat4 RQXRenderContext::GetViewMatrix() const
{
    return rasterizer != nullptr ? rasterizer->GetViewMatrix() : JxIdentityMatrix;
}

JxMat4 RQXRenderContext::GetProjectionMatrix() const
{
    return rasterizer != nullptr ? rasterizer->GetProjectionMatrix() : JxIdentityMatrix;
}

bool RQXRenderContext::SetClipPlane(int index, const JxPlane& plane)
{
    // The plane is remembered even without a rasterizer, so GetClipPlane can return it. An index
    // outside the array isn't stored but is still passed on, and the result is the rasterizer's
    // answer.
    if (index >= 0 && static_cast<std::size_t>(index) < clipPlanes.size())
        clipPlanes[static_cast<std::size_t>(index)] = plane;
    return rasterizer != nullptr && rasterizer->SetClipPlane(index, plane);
}

const JxPlane* RQXRenderContext::GetClipPlane(int index) const
{
    return index >= 0 && static_cast<std::size_t>(index) < clipPlanes.size()
               ? &clipPlanes[static_cast<std::size_t>(index)]
               : nullptr;
}

int RQXRenderContext::FindFreeStencilBit() const
{
    // Counting the set bits from the bottom gives the lowest free one: used bits 0111 give 3. With
    // 8 stencil bits all in use the count is 8, which gives -1. The bit found isn't marked as used
    // here.
    const int lowest = std::countr_one(usedStencilBits);
    return lowest < surface.stencilBits ? lowest : -1;
}

// What only some rasterizers know

int RQXRenderContext::QueryRasterizerFlag() const
{
    // Other driver kinds get 0 without being asked.
    return rasterizer != nullptr && driver->GetKind() == QXRasterizerDriverKind::Direct3D
               ? rasterizer->QueryRasterizerFlag()
               : 0;
}

void RQXRenderContext::SetRasterizerFlag(bool on)
{
    if (rasterizer != nullptr)
        rasterizer->SetRasterizerFlag(on);
}

int RQXRenderContext::SetRasterizerValue(int value)
{
    // Kept whether or not a rasterizer exists; without one the value itself is the answer.
    rasterizerValue = value;
    return rasterizer != nullptr ? rasterizer->SetRasterizerValue(value) : value;
}

void RQXRenderContext::AddRasterizerRecord(const QXRasterizerRecord* record)
{
    if (rasterizer != nullptr)
        rasterizer->AddRecord(record);
}

void RQXRenderContext::ClearRasterizerRecords()
{
    if (rasterizer != nullptr)
        rasterizer->ClearRecords();
}

float RQXRenderContext::TextureMemoryStatistics(int* textureCount, int* spriteCount, float* textureBytes,
                                                float* spriteBytes) const
{
    return rasterizer != nullptr
               ? rasterizer->TextureMemoryStatistics(textureCount, spriteCount, textureBytes, spriteBytes)
               : 0.0f;
}

bool RQXRenderContext::FlushCommands()
{
    return rasterizer != nullptr && rasterizer->FlushCommands();
}

int RQXRenderContext::QueryRasterizerStatus() const
{
    return rasterizer != nullptr ? rasterizer->QueryRasterizerStatus() : 0;
}

// Immediate drawing

QXDrawVertexDataEx& RQXRenderContext::AcquireDrawData(std::uint32_t flags, int vertexCount)
{
    const std::uint32_t plainFlags = flags & ~QXDrawFlags::DynamicBuffer;
    // Open locks have to be released before the reset below, which would lose the buffer index and
    // the lock count that unlocking needs.
    while (dynamicBuffer.lockCount > 0)
        UnlockDynamicVertices();
    dynamicBuffer = {};
    // The two differ only if the caller asked for a dynamic buffer.
    if (plainFlags != flags && rasterizer != nullptr) {
        std::uint32_t vertexSize = 0;
        // Also fills in vertexSize, which the next call needs.
        const QXVertexFormat format = QXConvertDrawFlags(plainFlags, vertexSize);
        dynamicBuffer.index = rasterizer->GetDynamicVertexBuffer(format, vertexCount, vertexSize);
        // Stored with the dynamic bit, since LockDynamicVertices describes the arrays from these
        // flags.
        dynamicBuffer.flags = flags;
        if (QXDrawVertexDataEx* locked = LockDynamicVertices(vertexCount))
            return *locked;
        // Back to index 0 after a failed lock, so that a later draw doesn't take the buffer for
        // its source.
        dynamicBuffer = {};
    }
    return scratch.NeedVertices(plainFlags, vertexCount);
}

QXDrawVertexDataEx* RQXRenderContext::LockDynamicVertices(int vertexCount)
{
    QXVertexBufferDesc* const buffer = rasterizer != nullptr && dynamicBuffer.index != 0
                                           ? rasterizer->VertexBufferDescAt(dynamicBuffer.index)
                                           : nullptr;
    if (buffer == nullptr || vertexCount < 0)
        return nullptr;
    // Vertices go behind the used ones while there is room; otherwise the buffer starts over. With
    // room for 1000 and 900 used, 80 more are appended at 900, but 200 begin at 0 with a
    // discarding lock. Subtracting instead of adding keeps a huge vertexCount from overflowing.
    const bool fits = vertexCount <= buffer->maxVertexCount - buffer->usedVertexCount;
    const int first = fits ? buffer->usedVertexCount : 0;
    QXDrawVertexDataEx& data = scratch.Describe(dynamicBuffer.flags, vertexCount);
    if (!rasterizer->LockVertexBufferArrays(dynamicBuffer.index, first, data,
                                            fits ? QXBufferLockFlags::Append : QXBufferLockFlags::Discard))
        return nullptr;
    // Moved on only after a successful lock, so a failed one uses up no space.
    buffer->usedVertexCount = first + vertexCount;
    // The draw calls start reading the buffer here.
    dynamicBuffer.firstVertex = first;
    ++dynamicBuffer.lockCount;
    return &data;
}

void RQXRenderContext::UnlockDynamicVertices()
{
    if (dynamicBuffer.lockCount == 0)
        return;
    --dynamicBuffer.lockCount;
    rasterizer->UnlockVertexBuffer(dynamicBuffer.index);
}

bool RQXRenderContext::DrawPrimitives(QXPrimitiveType type, const std::uint16_t* indexes, int indexCount,
                                      const QXDrawVertexData& data)
{
    return DrawPrimitives(type, indexes, indexCount, QXDrawVertexDataEx(data));
}

bool RQXRenderContext::DrawPrimitives(QXPrimitiveType type, const std::uint16_t* indexes, int indexCount,
                                      const QXDrawVertexDataEx& data)
{
    return DrawArrays(data, [&](const QXDrawVertexDataEx& drawn) {
        // Without indexes the vertices are drawn in order, so their number replaces indexCount.
        const int count = indexes != nullptr ? indexCount : data.vertexCount;
        // Tests the adjusted copy, because DrawArrays may have removed the dynamic bit that the
        // caller's data still has.
        if (drawn.flags & QXDrawFlags::DynamicBuffer)
            return rasterizer->DrawVertexBuffer(type, dynamicBuffer.index, dynamicBuffer.firstVertex,
                                                data.vertexCount, indexes, count);
        return rasterizer->DrawPrimitive(type, indexes, count, drawn);
    });
}

bool RQXRenderContext::DrawPrimitives32(QXPrimitiveType type, const std::uint32_t* indexes, int indexCount,
                                        const QXDrawVertexDataEx& data)
{
    // The same choice as for 16-bit indexes, made through the rasterizer calls for 32-bit ones.
    return DrawArrays(data, [&](const QXDrawVertexDataEx& drawn) {
        const int count = indexes != nullptr ? indexCount : data.vertexCount;
        if (drawn.flags & QXDrawFlags::DynamicBuffer)
            return rasterizer->DrawVertexBuffer32(type, dynamicBuffer.index, dynamicBuffer.firstVertex,
                                                  data.vertexCount, indexes, count);
        return rasterizer->DrawPrimitive32(type, indexes, count, drawn);
    });
}

/// Sets up lighting and clipping and calls `draw(vertices)`.
template <class Draw>
bool RQXRenderContext::DrawArrays(const QXDrawVertexDataEx& data, Draw draw)
{
    if (rasterizer == nullptr || data.vertexCount < 1)
        return false;
    // The flag alone isn't enough: lighting needs an actual array of normals.
    const bool isLit = (data.flags & QXDrawFlags::Normal) != 0 && data.normals.data != nullptr;
    QXDrawVertexDataEx drawn = data;
    // Unlit vertices take their colours from the arrays, so those present are flagged even if the
    // caller didn't ask for them. The caller's data stays unchanged.
    if (!isLit) {
        drawn.flags |= (data.diffuse.data != nullptr ? +QXDrawFlags::Diffuse : 0u) |
                       (data.specular.data != nullptr ? +QXDrawFlags::Specular : 0u);
    }
    rasterizer->WriteRenderState(QXRenderStateId::Lighting, isLit);
    rasterizer->WriteRenderState(QXRenderStateId::Clipping, (data.flags & QXDrawFlags::Clip) != 0);
    // No dynamic buffer is held, so the arrays are drawn from memory.
    if (dynamicBuffer.index == 0)
        drawn.flags &= ~QXDrawFlags::DynamicBuffer;
    if ((drawn.flags & QXDrawFlags::DynamicBuffer) != 0) {
        // A vertex buffer has to be unlocked before it is drawn from, and it may have been locked
        // more than once.
        while (dynamicBuffer.lockCount > 0)
            UnlockDynamicVertices();
    }
    return draw(drawn);
}

bool RQXRenderContext::TransformPoints(int count, QXTransformVerticesData& request, const RQX3dEntity* entity)
{
    // SetTransform fails without a rasterizer, and the && then skips the call through the null
    // pointer. The world transform remains set afterwards.
    return SetTransform(QXTransformKind::World,
                        entity != nullptr ? entity->GetWorldTransform() : JxIdentityMatrix) &&
           rasterizer->TransformVertices(count, request);
}

bool RQXRenderContext::TransformPoint(JxVec4& out, const JxVec3& point, const RQX3dEntity* entity)
{
    QXTransformVerticesData request;
    // One point is passed as an array of length one, with the element size as stride. The result
    // goes straight into the caller's variable.
    request.positions = {&point, sizeof point};
    request.screenPositions = {&out, sizeof out};
    return TransformPoints(1, request, entity);
}

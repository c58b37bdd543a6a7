/*
 * Keeps what a rasterizer context has to remember, whether or not it can draw: cached states,
 * lights, material, viewport and matrices. Setters store values and mark combined matrices as
 * outdated; these are multiplied again only when TransformVertices, ComputeBoxVisibility or a
 * getter needs them. Draw calls with 32-bit indexes are narrowed to 16 bits and passed on to the
 * 16-bit versions. Functions that take a real device do nothing here: opening, resizing and ending
 * a scene succeed, while drawing, loading and copying report false or 0.
 */
#include "render/rasterizer/QXRasterizerContext.h"

#include "mathlib/math/JxTransform.h"
#include "mathlib/memory/JxMemoryPools.h"
#include "render/rasterizer/QXRasterizer.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXRenderStates.h"

#include <algorithm>
#include <cstring>

namespace {

struct StateDefault
{
    std::uint32_t state;
    std::uint32_t value;
};

/// All others are 0.
constexpr StateDefault StateDefaults[] = {
    {QXRenderStateId::DepthTest, 1},
    {QXRenderStateId::FillMode, QXFillMode::Solid},
    {QXRenderStateId::ShadeMode, QXShadeMode::Gouraud},
    {QXRenderStateId::DepthWrite, 1},
    {QXRenderStateId::SourceBlend, QXBlendFactor::One},
    {QXRenderStateId::DestBlend, QXBlendFactor::Zero},
    {QXRenderStateId::CullMode, QXCullMode::CounterClockwise},
    {QXRenderStateId::DepthFunction, QXCompareFunction::LessEqual},
    {QXRenderStateId::AlphaFunction, QXCompareFunction::Always},
    {QXRenderStateId::StencilFail, QXStencilOperation::Keep},
    {QXRenderStateId::StencilDepthFail, QXStencilOperation::Keep},
    {QXRenderStateId::StencilPass, QXStencilOperation::Keep},
    {QXRenderStateId::StencilFunction, QXCompareFunction::Always},
    {QXRenderStateId::StencilMask, 0xFFFFFFFF},
    {QXRenderStateId::StencilWriteMask, 0xFFFFFFFF},
    {QXRenderStateId::TextureFactor, 0xFF000000},
    {QXRenderStateId::Clipping, 1},
    {QXRenderStateId::Lighting, 1},
    {QXRenderStateId::LocalViewer, 1},
    {QXRenderStateId::NormalizeNormals, 1},
};

// Room reserved in each deferred list by the constructor, not a limit.
constexpr int DeferredCapacity = 128;

// The stride counts bytes, and the index isn't checked. Widening both factors first keeps large
// arrays from overflowing an int.
std::uint8_t* ElementAt(const JxStridedData& array, int index)
{
    return static_cast<std::uint8_t*>(array.data) +
           std::size_t{array.stride} * static_cast<std::size_t>(index);
}

// Divides by w and maps -1 to 1 onto the viewport, with y turned round because screen rows grow
// downwards. In a viewport of 640 x 480 at the origin, x = 1, y = 1, w = 2 lands at 480, 120 with
// rhw 0.5. The reciprocal of w is kept as the fourth component.
JxVec4 ProjectToScreen(const JxVec4& point, const QXViewport& viewport)
{
    const float halfWidth = static_cast<float>(viewport.width) * 0.5f;
    const float halfHeight = static_cast<float>(viewport.height) * 0.5f;
    const float rhw = 1.0f / point.w;
    return {static_cast<float>(viewport.x) + halfWidth + halfWidth * point.x * rhw,
            static_cast<float>(viewport.y) + halfHeight - halfHeight * point.y * rhw, point.z * rhw, rhw};
}

/// Indexes of 32 bits as rasterizers take them.
class NarrowIndexes
{
public:
    // A negative count becomes 0, as it would turn into a huge size once converted. Sixteen bits
    // reach 65535, so the indexes must not name vertices beyond that.
    NarrowIndexes(const std::uint32_t* indexes, int count)
        : scratch(sizeof(std::uint16_t) * static_cast<std::size_t>(std::max(count, 0)))
    {
        JxNarrowIndices(static_cast<std::uint16_t*>(scratch.Data()), indexes, count);
    }

    /// Null for no indexes.
    const std::uint16_t* Data() const { return static_cast<const std::uint16_t*>(scratch.Data()); }

private:
    // Owns the narrowed copy, so the pointer from Data is good only as long as this object lives.
    JxScratchBuffer scratch;
};

} // namespace

// The qualified names say what the language does anyway: during construction no override of a
// derived class runs. A derived class has to set up its own tables and states in its own
// constructor.
QXRasterizerContext::QXRasterizerContext(QXRasterizerDriver* driver)
    : driver(driver), rasterizer(driver->GetRasterizer())
{
    QXRasterizerContext::ResizeObjectTables();
    for (auto& list : deferred)
        list.Reserve(DeferredCapacity);
    QXRasterizerContext::SetDefaultRenderStates();
    InvalidateStateCache();
}

// The derived part is already gone here, so this reaches only the base version. A derived class
// must release its device objects in its own destructor.
QXRasterizerContext::~QXRasterizerContext()
{
    QXRasterizerContext::FlushObjects(QXRasterizerObjectKind::All);
}

// States

bool QXRasterizerContext::SetLight(std::uint32_t index, const QXLightDesc& light)
{
    if (index < LightCount)
        lights[index] = light;
    return false;
}

// Null for an index from LightCount on; SetLight ignores such an index.
const QXLightDesc* QXRasterizerContext::GetLight(std::uint32_t index) const
{
    return index < LightCount ? &lights[index] : nullptr;
}

// While the MaterialLock state is set, the present material stays and the result is false. Null
// changes nothing but still counts as success.
bool QXRasterizerContext::ApplyMaterial(const QXLightingMaterial* newMaterial)
{
    if (states.RenderState(QXRenderStateId::MaterialLock)->GetValue() != 0)
        return false;
    if (newMaterial)
        material = *newMaterial;
    return true;
}

bool QXRasterizerContext::ApplyViewport(const QXViewport& newViewport)
{
    viewport = newViewport;
    return true;
}

// Null asks for the whole target. The edges may touch the border and the rectangle may be empty:
// on a target of 640 x 480, a right edge of 640 passes and 641 fails. After a failure the former
// rectangle stays in force.
bool QXRasterizerContext::SetDrawRectangle(const JxIntRect* rectangle)
{
    int width = 0;
    int height = 0;
    GetTargetSize(width, height);
    const JxIntRect wanted = rectangle ? *rectangle : JxIntRect{0, 0, width, height};
    if (wanted.left < 0 || wanted.top < 0 || wanted.right > width || wanted.bottom > height ||
        wanted.right < wanted.left || wanted.bottom < wanted.top)
        return false;
    drawRectangle = wanted;
    return true;
}

void QXRasterizerContext::GetTargetSize(int& width, int& height) const
{
    // Index 0 means that no texture is the target. The size of the surface also stands in when the
    // texture has no description.
    const QXTextureDesc* const texture = targetTexture != 0 ? TextureDescAt(targetTexture) : nullptr;
    width = texture ? texture->format.width : surface.width;
    height = texture ? texture->format.height : surface.height;
}

// The result is the cache's answer turned round, as in WriteTextureStageState: false when Write
// reports true.
bool QXRasterizerContext::WriteRenderState(std::uint32_t state, std::uint32_t value)
{
    return !states.Write(states.RenderState(state), value);
}

bool QXRasterizerContext::ReadRenderState(std::uint32_t state, std::uint32_t& value) const
{
    const QXStateCache::Entry* const entry = states.RenderState(state);
    const bool known = entry && entry->IsKnown();
    // Three cases: a known state gives its value, one that isn't known gives its default, and a
    // state without an entry gives 0. Only the first returns true, so DepthTest reads as 1 with a
    // result of false while it isn't known.
    value = known ? entry->GetValue() : entry ? entry->GetDefault() : 0;
    return known;
}

bool QXRasterizerContext::WriteTextureStageState(std::uint32_t stage, std::uint32_t state,
                                                 std::uint32_t value)
{
    // Stops here when the cache reports nothing to do, so neither the related states nor
    // highestStage are touched.
    if (!states.Write(states.StageState(stage, state), value))
        return true;
    // Each of these says how the stage combines with the one before, and takes back what another one said.
    using Stage = QXTextureStageState;
    // Only these three take back the others. Writing ColorOperation forgets the remaining seven of
    // the list, while writing ColorArgument1 forgets none, so arguments have to be written after
    // the operation.
    if (state == Stage::StageBlend || state == Stage::TextureBlend || state == Stage::ColorOperation) {
        for (const std::uint32_t other :
             {Stage::StageBlend, Stage::TextureBlend, Stage::ColorOperation, Stage::ColorArgument1,
              Stage::ColorArgument2, Stage::AlphaOperation, Stage::AlphaArgument1, Stage::AlphaArgument2}) {
            if (other != state)
                states.StageState(stage, other)->Forget();
        }
    }
    // Tells ResetTextureStages how far it has to go when all stages count as clean.
    highestStage = std::max(highestStage, static_cast<int>(stage));
    return false;
}

// Brings the texture stages back to a neutral state: no texture, no blending, no transform, and
// each stage reading the coordinate set of its own number. Costs little when the stages were
// clean, as it then stops at the highest one written since the last reset.
void QXRasterizerContext::ResetTextureStages()
{
    const int stageCount = driver->GetCapabilities().textureStageCount;
    if (stageCount < 32)
        cleanStages |= ~0u << stageCount;
    const int resetCount = cleanStages == ~0u ? highestStage + 1 : stageCount;
    for (int i = 0; i < resetCount; ++i) {
        const auto stage = static_cast<std::uint32_t>(i);
        BindTexture(0, stage);
        WriteTextureStageState(stage, QXTextureStageState::StageBlend, 0);
        WriteTextureStageState(stage, QXTextureStageState::TransformFlags, 0);
        WriteTextureStageState(stage, QXTextureStageState::CoordinateIndex, stage);
    }
    // Comes last, since the writes in the loop raise highestStage again.
    highestStage = -1;
}

// Fills in the defaults that ReadRenderState falls back on; it doesn't write present values. The
// zeros must come first, as the table overrides some of them.
void QXRasterizerContext::SetDefaultRenderStates()
{
    for (std::uint32_t state = 0; state < QXStateCache::RenderStateCount; ++state)
        states.RenderState(state)->SetDefault(0);
    for (const StateDefault& entry : StateDefaults)
        states.RenderState(entry.state)->SetDefault(entry.value);
}

// For when the real states may differ from the cached ones. With cleanStages at 0, the next
// ResetTextureStages goes through all stages of the driver instead of stopping at highestStage.
void QXRasterizerContext::InvalidateStateCache()
{
    states.Invalidate();
    boundTextures.fill(nullptr);
    cleanStages = 0;
}

// Transforms

bool QXRasterizerContext::SetTransform(std::uint32_t kind, const JxMat4& matrix)
{
    if (kind >= QXTransformKind::Blend) {
        const int index = static_cast<int>(kind - QXTransformKind::Blend);
        // The list ends at the matrix set last, so blend matrices have to be set in ascending
        // order: after 0, 1 and 2, setting 1 again leaves two.
        blendMatrices.Resize(index + 1);
        blendMatrices[index] = matrix;
        return true;
    }
    switch (kind) {
    case QXTransformKind::World:
        world = matrix;
        JxMultiplyAffineMatrices(worldView, view, world);
        // The view-projection matrix doesn't contain the world matrix and stays valid. A change of
        // view or projection outdates both products.
        currentMatrices &= ~QXCombinedMatrix::WorldViewProjection;
        break;
    case QXTransformKind::View:
        view = matrix;
        JxMultiplyAffineMatrices(worldView, view, world);
        currentMatrices = 0;
        break;
    case QXTransformKind::Projection:
        projection = matrix;
        currentMatrices = 0;
        break;
    default:
        break;
    }
    return true;
}

// Multiplies only what is asked for and outdated. Ten objects drawn under one camera thus need ten
// world-view-projection products but a single view-projection. The worldView used here is already
// current, because SetTransform renews it at once.
void QXRasterizerContext::UpdateMatrices(std::uint32_t matrices)
{
    const std::uint32_t missing = matrices & ~currentMatrices;
    if (missing & QXCombinedMatrix::WorldViewProjection)
        JxMultiplyMatrices(worldViewProjection, projection, worldView);
    if (missing & QXCombinedMatrix::ViewProjection)
        JxMultiplyMatrices(viewProjection, projection, view);
    currentMatrices |= missing;
}

// The reference is to a member that a later SetTransform and update overwrite, so copy the matrix
// if it has to last.
const JxMat4& QXRasterizerContext::GetViewProjectionMatrix()
{
    UpdateMatrices(QXCombinedMatrix::ViewProjection);
    return viewProjection;
}

const JxMat4& QXRasterizerContext::GetWorldViewProjectionMatrix()
{
    UpdateMatrices(QXCombinedMatrix::WorldViewProjection);
    return worldViewProjection;
}

// Takes positions through the present world, view and projection to clip space, and from there to
// flags and screen positions as far as the request has arrays for them. Missing input positions
// fail; a count of 0 or less succeeds and writes nothing but sharedClipFlags.
bool QXRasterizerContext::TransformVertices(int count, QXTransformVerticesData& request)
{
    request.sharedClipFlags = 0;
    if (!request.positions.data)
        return false;
    if (count <= 0)
        return true;

    JxStridedData clipPositions = request.clipPositions;
    // Flags and screen positions are derived from clip positions, so these need a place even when
    // the caller doesn't want them. The buffer must live until the loop ends.
    const JxScratchBuffer scratch(clipPositions.data ? 0 : sizeof(JxVec4) * static_cast<std::size_t>(count));
    if (!clipPositions.data)
        clipPositions = {scratch.Data(), sizeof(JxVec4)};
    JxTransformStridedPointsToVec4(clipPositions, request.positions, GetWorldViewProjectionMatrix(), count);

    // Only clip positions were wanted, and they are written by now; sharedClipFlags stays 0.
    if (!request.clipFlags && !request.screenPositions.data)
        return true;

    // Starts with all bits and loses those that some vertex lacks. Flags of 3, 1 and 1 leave 1:
    // all vertices lie beyond that same plane, so nothing between them can be seen.
    std::uint32_t shared = JxClipFlags::All;
    for (int i = 0; i < count; ++i) {
        JxVec4 point;
        // Copied bytewise, since a stride of the caller's choosing may leave elements unaligned
        // for JxVec4.
        std::memcpy(&point, ElementAt(clipPositions, i), sizeof point);
        if (request.clipFlags) {
            request.clipFlags[i] = JxGetClipFlags(point);
            shared &= request.clipFlags[i];
        }
        if (request.screenPositions.data) {
            // Must follow the clip flags, which need the point before the division by w.
            point = ProjectToScreen(point, viewport);
            std::memcpy(ElementAt(request.screenPositions, i), &point, sizeof point);
        }
    }
    request.sharedClipFlags = request.clipFlags ? shared : 0;
    return true;
}

// A box in world coordinates skips the world matrix; any other is taken as lying in the frame of
// the present one. Outside comes from the projection's failure, and after that a single corner
// with a clip flag is enough for Partial.
QXBoxVisibility QXRasterizerContext::ComputeBoxVisibility(const JxBox& box, bool inWorld, JxRect* screen)
{
    const JxMat4& matrix = inWorld ? GetViewProjectionMatrix() : GetWorldViewProjectionMatrix();
    const JxRect view{static_cast<float>(viewport.x), static_cast<float>(viewport.y),
                      static_cast<float>(viewport.x + viewport.width),
                      static_cast<float>(viewport.y + viewport.height)};
    std::uint32_t anyCorner = 0;
    std::uint32_t allCorners = 0;
    if (!JxProjectBoxToScreen(matrix, box, &view, screen, anyCorner, allCorners))
        return QXBoxVisibility::Outside;
    return anyCorner & JxClipFlags::All ? QXBoxVisibility::Partial : QXBoxVisibility::Inside;
}

// Drawing

bool QXRasterizerContext::DrawPrimitive32(QXPrimitiveType type, const std::uint32_t* indexes, int indexCount,
                                          const QXDrawVertexDataEx& data)
{
    // Without indexes there is nothing to narrow, and indexCount is passed on as it is.
    if (!indexes)
        return DrawPrimitive(type, nullptr, indexCount, data);
    const NarrowIndexes narrow(indexes, indexCount);
    // The narrowed copy dies on return, so DrawPrimitive must not keep the pointer. An index array
    // with a count of 0 has null data and gives false without a draw call.
    return narrow.Data() && DrawPrimitive(type, narrow.Data(), indexCount, data);
}

bool QXRasterizerContext::DrawVertexBuffer32(QXPrimitiveType type, int vertexBuffer, int firstVertex,
                                             int vertexCount, const std::uint32_t* indexes, int indexCount)
{
    if (!indexes)
        return DrawVertexBuffer(type, vertexBuffer, firstVertex, vertexCount, nullptr, indexCount);
    const NarrowIndexes narrow(indexes, indexCount);
    // The same rules as in DrawPrimitive32: the copy lasts for this call only, and an empty index
    // array gives false.
    return narrow.Data() &&
           DrawVertexBuffer(type, vertexBuffer, firstVertex, vertexCount, narrow.Data(), indexCount);
}

// What takes a rasterizer that draws

bool QXRasterizerContext::OpenSurface(void*, const QXSurfaceRequest&)
{
    return true;
}

int QXRasterizerContext::QueryRasterizerStatus()
{
    return 0;
}

bool QXRasterizerContext::ResizeSurface(int, int, int, int, std::uint32_t)
{
    return true;
}

bool QXRasterizerContext::ClearSurface(std::uint32_t, std::uint32_t, float, std::uint32_t, int,
                                       const JxIntRect*)
{
    return false;
}

bool QXRasterizerContext::Present()
{
    return false;
}

bool QXRasterizerContext::EndScene()
{
    return true;
}

bool QXRasterizerContext::EnableLight(std::uint32_t, bool)
{
    return false;
}

// ResetTextureStages calls this for each stage it resets, so an override has to accept index 0 as
// no texture.
bool QXRasterizerContext::BindTexture(int, std::uint32_t)
{
    return false;
}

bool QXRasterizerContext::SelectVertexProgram(int)
{
    return false;
}

// Where DrawPrimitive32 ends up as well; false says that nothing was drawn.
bool QXRasterizerContext::DrawPrimitive(QXPrimitiveType, const std::uint16_t*, int, const QXDrawVertexDataEx&)
{
    return false;
}

bool QXRasterizerContext::LoadTexture(int, const JxImageDesc&, int)
{
    return false;
}

bool QXRasterizerContext::CopyRenderTargetTo(int, const JxRect*, const JxRect*, int)
{
    return false;
}

bool QXRasterizerContext::SetTargetTexture(int, int, int, int, int)
{
    return false;
}

bool QXRasterizerContext::DrawSprite(int, const JxRect&, const JxRect&)
{
    return false;
}

// The image description is left untouched, so a caller must look at the result of 0 before using
// it.
int QXRasterizerContext::CopyToMemory(const JxIntRect*, std::uint32_t, JxImageDesc&)
{
    return 0;
}

int QXRasterizerContext::CopyFromMemory(const JxIntRect*, std::uint32_t, const JxImageDesc&)
{
    return 0;
}

int QXRasterizerContext::QueryRasterizerFlag()
{
    return 0;
}

void QXRasterizerContext::SetRasterizerFlag(bool)
{}

// Returns the new value, not the one it replaces.
int QXRasterizerContext::SetRasterizerValue(int value)
{
    rasterizerValue = value;
    return value;
}

// Null isn't an error but a mark: it adds no record and sets a flag that lasts until ClearRecords.
void QXRasterizerContext::AddRecord(const QXRasterizerRecord* record)
{
    if (record)
        records.PushBack(*record);
    else
        recordListMarked = true;
}

void QXRasterizerContext::ClearRecords()
{
    records.Clear();
    recordListMarked = false;
}

// The requested value is ignored; the answer is the limit in force.
int QXRasterizerContext::SetMaxAnisotropy(int)
{
    return maxAnisotropy;
}

bool QXRasterizerContext::SetClipPlane(int, const JxPlane&)
{
    return false;
}

bool QXRasterizerContext::LoadCubeFace(int, const JxImageDesc&, int, int)
{
    return false;
}

void QXRasterizerContext::SetDrawBuffer(int)
{}

bool QXRasterizerContext::LockTextureVideoMemory(int, JxImageDesc&, int, std::uint32_t)
{
    return false;
}

bool QXRasterizerContext::UnlockTextureVideoMemory(int, int)
{
    return false;
}

bool QXRasterizerContext::LoadTextureFile(int, const char*, const QXTextureLoadOptions&)
{
    return false;
}

bool QXRasterizerContext::LoadTextureMemory(int, const void*, std::uint32_t, const QXTextureLoadOptions&)
{
    return false;
}

bool QXRasterizerContext::LoadCubeTextureFile(int, const char*, const QXTextureLoadOptions&)
{
    return false;
}

bool QXRasterizerContext::LoadCubeTextureMemory(int, const void*, std::uint32_t, const QXTextureLoadOptions&)
{
    return false;
}

bool QXRasterizerContext::LoadVolumeTextureFile(int, const char*, const QXTextureLoadOptions&)
{
    return false;
}

bool QXRasterizerContext::LoadVolumeTextureMemory(int, const void*, std::uint32_t,
                                                  const QXTextureLoadOptions&)
{
    return false;
}

bool QXRasterizerContext::LoadVolumeSlice(int, const JxImageDesc&, int, int)
{
    return false;
}

void QXRasterizerContext::OnVertexBufferRecycled(int)
{}

// No commands are held back here, so there is nothing to flush.
bool QXRasterizerContext::FlushCommands()
{
    return false;
}

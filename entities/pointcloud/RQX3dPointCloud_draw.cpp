#include "Sources/managers/QXObjectHold.h"
#include "Sources/objects/QXRenderContext.h"
#include "entities/pointcloud/RQX3dPointCloud.h"
#include "geometry/material/QXMaterial.h"
#include "mathlib/math/JxTransform.h"
#include "mathlib/pictures/JxColor.h"
#include "render/QXRenderSettings.h"
#include "render/QXResolvedMaterial.h"
#include "render/RunTimed.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXRenderStates.h"
#include "render/scene/RenderBatcher.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>

using RenderFlags = QX3dRenderFlags;

namespace {
// A floor for the setting: 1000 points per buffer still become 8192.
constexpr int FewestVerticesPerBuffer = 8192;

// Treats the plane as a four-part vector with d as w, so callers must pass the matrix for planes,
// not the one for points. The result isn't normalised: the sign of a distance holds, its length
// doesn't.
JxPlane TransformPlane(const JxPlane& plane, const JxMat4& matrix)
{
    JxVec4 out;
    JxTransformVec4(out, matrix, {plane.normal.x, plane.normal.y, plane.normal.z, plane.d});
    return {{out.x, out.y, out.z}, out.w};
}

void WriteFloatState(QXRasterizerContext& rasterizer, std::uint32_t state, float value)
{
    // Render states are 32-bit words, so the bits of the float are passed on and not its rounded
    // value: 1.0f goes as 0x3F800000.
    rasterizer.WriteRenderState(state, std::bit_cast<std::uint32_t>(value));
}
} // namespace

bool RQX3dPointCloud::Draw(QXRenderContext* renderContext, std::uint32_t drawFlags)
{
    QXRasterizerContext* const rasterizer =
        renderContext != nullptr ? renderContext->RasterizerContext() : nullptr;
    QXRenderSettings* const settings = FindSettings();
    if (rasterizer == nullptr || settings == nullptr)
        return false;
    ReportMemory(*settings);
    const bool wasTested = (renderFlags & RenderFlags::FrustumTested) != 0;
    // An empty cloud or one out of view counts as drawn. The flag is cleared here and at the end
    // of a full drawing, so that an old test doesn't count for the next one.
    if (tree.IsEmpty() || (!wasTested && !TestFrustum(renderContext, drawFlags))) {
        renderFlags &= ~RenderFlags::FrustumTested;
        return true;
    }
    // This path leaves the FrustumTested flag as it is, for the call that comes when the batches
    // are drawn. It also returns before the callbacks, so they don't run for the queued call.
    if (RenderBatcher* const batcher = renderContext->GetActiveBatcher()) {
        // Comes back here when the batches are drawn.
        batcher->GetPriorityGroup(GetDrawOrder()).directEntities.PushBack(this);
        return true;
    }
    if (wasTested && (drawFlags & QX3dDrawFlags::MatrixIsSet) == 0)
        rasterizer->SetTransform(QXTransformKind::World, GetWorldTransform());

    // Has to span both callbacks, since either may mark this cloud for deletion. That is asked
    // after each of them, and members are used further only when it isn't so.
    const QXObjectHold hold(GetContext());
    const JxRect extents = screenExtents; // callbacks may draw other views
    // The callbacks may clear the list that they stand in.
    const std::shared_ptr<QXDrawCallbacks> callbacks = GetDrawCallbacks();
    if (callbacks != nullptr)
        RunTimed(*renderContext, [&] { callbacks->RunPreCallbacks(renderContext, this); });
    if (IsMarkedForDeletion())
        return true;
    RQX3dEntity* const previous = renderContext->GetCurrentEntity();
    renderContext->SetCurrentEntity(this);
    // Done even when the points are hidden: it may change the layout and the counters, and
    // selections, which are drawn afterwards, can read GetStreamsChange.
    PrepareGroups(*rasterizer, *settings);
    if (arePointsShown)
        DrawPoints(*renderContext, *settings);
    for (int i = 0; i < GetSelectionCount(); ++i)
        selections[i]->Draw(*renderContext);
    rasterizer->FlushCommands();
    renderContext->SetCurrentEntity(previous);
    if (callbacks != nullptr)
        RunTimed(*renderContext, [&] { callbacks->RunPostCallbacks(renderContext, this); });
    if (IsMarkedForDeletion())
        return true;

    renderFlags &= ~RenderFlags::FrustumTested;
    if ((drawFlags & QX3dDrawFlags::ExtentsMask) != 0)
        renderContext->AddExtents(extents, this);
    else
        renderContext->RecordDrawnObject(this);
    return true;
}

void RQX3dPointCloud::ReportMemory(QXRenderSettings& settings) const
{
    std::int64_t bits = 0;
    for (int i = 0; i < attributes.Count(); ++i)
        bits += attributes.Find(i)->bits;
    // DrawGroups adds to the first two from here, and FindStandIns sets the third. A cloud that is
    // culled leaves them at 0.
    settings.pointsDrawn = 0;
    settings.pointsBuffersDrawn = 0;
    settings.pointsVideoMemory = 0;
    settings.pointsCount = GetPointCount();
    settings.pointsTreeMemory = GetTreeMemory();
    // Multiplied in 64 bits before the division, then capped to fit the setting. Attributes of 32,
    // 32 and 8 bits make 72 bits a point, so 1000 points take 9000 bytes.
    settings.pointsAttributeMemory = static_cast<std::int32_t>(
        std::min<std::int64_t>(bits * GetPointCount() / 8, std::numeric_limits<std::int32_t>::max()));
}

// Vertex buffers

void RQX3dPointCloud::PrepareGroups(const QXRasterizerContext& rasterizer, QXRenderSettings& settings)
{
    // 0 or less is taken as no limit from the driver. With a limit of 65535, a setting of 100000
    // gives 65535.
    const int largestBuffer = rasterizer.GetDriver()->GetCapabilities().maxVerticesPerBuffer;
    int verticesPerBuffer = settings.pointsPerVertexBuffer;
    if (largestBuffer > 0)
        verticesPerBuffer = std::min(verticesPerBuffer, largestBuffer);
    verticesPerBuffer = std::max(verticesPerBuffer, FewestVerticesPerBuffer);
    // Marking comes before building because the groups depend on which points belong to which
    // level, and FillBuffer later picks points by the same marks. Another buffer size alone is
    // also enough to do both again.
    if (!areLevelsCurrent || groups.GetVerticesPerBuffer() != verticesPerBuffer) {
        JxCycleTimer timer;
        timer.Start();
        CloudLevels::Mark(tree, GetPointCount(), levelCounts);
        settings.pointsLodTime = timer.ElapsedMilliseconds();
        groups.Build(tree, verticesPerBuffer, GetContext());
        areLevelsCurrent = true;
    }

    const CloudVertexLayout layout(attributes, isLit, usesMaterialColor);
    // The material's diffuse colour is compared in each frame, as a change to the material isn't
    // announced to the cloud. Without a material, or when its colour isn't used, the old colour is
    // compared with itself, so nothing is refilled on its account.
    const std::uint32_t color =
        usesMaterialColor && material != nullptr ? JxColorToArgb(material->GetDiffuse()) : materialColor;
    if (layout == vertexLayout && color == materialColor)
        return;
    vertexLayout = layout;
    materialColor = color;
    VerticesChanged();
}

void RQX3dPointCloud::Cull(QXRasterizerContext& rasterizer)
{
    // The view volume in clip space, with everything in view behind the planes.
    constexpr JxPlane viewVolume[] = {{{0.0f, 0.0f, -1.0f}, 0.0f}, {{0.0f, 0.0f, 1.0f}, -1.0f},
                                      {{1.0f, 0.0f, 0.0f}, -1.0f}, {{-1.0f, 0.0f, 0.0f}, -1.0f},
                                      {{0.0f, 1.0f, 0.0f}, -1.0f}, {{0.0f, -1.0f, 0.0f}, -1.0f}};
    JxMat4 toCloud;
    // Planes go the opposite way to points: the transpose of the matrix from cloud to clip space
    // brings clip planes into the cloud's frame, without an inverse. The second plane, for
    // instance, tests z - w: a point with z 3 and w 2 gives 1 and is out of view.
    JxTransposeMatrix(toCloud, rasterizer.GetWorldViewProjectionMatrix());
    std::array<JxPlane, std::size(viewVolume)> planes;
    for (std::size_t i = 0; i < planes.size(); ++i)
        planes[i] = TransformPlane(viewVolume[i], toCloud);
    groups.Cull(tree, planes, displayLevel);
}

/// Goes on in the next frame when the time, in milliseconds, is over. What is oldest comes first, so that all
/// have their turn when they change in each frame.
void RQX3dPointCloud::FillBuffers(QXRasterizerContext& rasterizer, int level, float budget)
{
    JxCycleTimer timer;
    timer.Start();
    std::vector<CloudDrawGroup*> visible;
    for (CloudDrawGroup& group : groups.GetGroups()) {
        if (group.levels[level].isVisible)
            visible.push_back(&group);
    }
    // Buffers without current positions get 0, which is below the counter's first value of 1, and
    // so come first. After them come those with the oldest streams: keys 7, 0, 5 are filled as 0,
    // 5, 7.
    std::ranges::stable_sort(visible, {}, [&](const CloudDrawGroup* group) {
        const CloudDrawBuffer& buffer = group->levels[level];
        return IsReady(buffer, rasterizer) ? rasterizer.VertexBufferDescAt(buffer.index)->streamsChange : 0;
    });
    for (CloudDrawGroup* group : visible) {
        // The clock is read only after real work, so at least one outdated buffer is tried in each
        // frame, however small the budget. Buffers that are current cost no time check.
        if (FillBuffer(rasterizer, *group, group->levels[level], CloudLevels::MaskOf(level)) &&
            timer.ElapsedMilliseconds() > budget)
            break;
    }
}

/// False when there was nothing to do.
bool RQX3dPointCloud::FillBuffer(QXRasterizerContext& rasterizer, const CloudDrawGroup& group,
                                 CloudDrawBuffer& buffer, std::uint32_t levelMask)
{
    vertexLayout.PrepareBuffer(rasterizer, buffer.index, buffer.count, false);
    const bool hasPositions = IsReady(buffer, rasterizer);
    if (hasPositions && rasterizer.VertexBufferDescAt(buffer.index)->streamsChange == streamsChange)
        return false;
    // When only the streams are old, the positions in the buffer are kept and not written again,
    // so this lock must not discard the contents.
    auto* const vertices =
        static_cast<std::byte*>(rasterizer.LockVertexBuffer(buffer.index, 0, buffer.count, 0));
    // The stamps stay old, so the buffer is tried again in a later frame. True makes the caller
    // look at the clock.
    if (vertices == nullptr) {
        lacksBuffers = true;
        return true;
    }
    if (!hasPositions) {
        buffer.points.Clear();
        buffer.points.Reserve(buffer.count);
        std::byte* vertex = vertices;
        // The position stands first in each vertex. The list of point numbers keeps the order of
        // the vertices, which lets later refills write the streams without walking the tree. The
        // points that pass the mask must be exactly buffer.count, as nothing here checks the end
        // of the locked memory.
        tree.ForEachPoint(*group.node, group.cell, [&](const CloudNode& point, const CloudCell& cell) {
            if ((point.GetLevels() & levelMask) != levelMask)
                return;
            const JxVec3 position = cell.GetPosition(point.word);
            std::memcpy(vertex, &position, sizeof(position));
            vertex += vertexLayout.GetSize();
            buffer.points.PushBack(point.GetPointIndex());
        });
    }
    vertexLayout.WriteStreams(vertices, {buffer.points.begin(), buffer.points.end()}, attributes,
                              usesMaterialColor ? material : nullptr, rasterizer);
    rasterizer.UnlockVertexBuffer(buffer.index);
    // Stamped only after the vertices are written, since IsReady takes the stamp as proof that the
    // buffer can be drawn.
    QXVertexBufferDesc& filled = *rasterizer.VertexBufferDescAt(buffer.index);
    filled.positionsChange = positionsChange;
    filled.streamsChange = streamsChange;
    return true;
}

/// Makes room for those that the rasterizer has refused.
void RQX3dPointCloud::ReleaseHiddenBuffers(QXRasterizerContext& rasterizer)
{
    // Relies on the visibility that Cull has set in this frame. Buffers deleted here are filled
    // again when they come into view, and the refused ones are asked for again in the next frame.
    for (CloudDrawGroup& group : groups.GetGroups()) {
        for (CloudDrawBuffer& buffer : group.levels) {
            if (!buffer.isVisible && buffer.count > 0)
                rasterizer.DeleteObject(buffer.index, QXRasterizerObjectKind::VertexBuffer);
        }
    }
    lacksBuffers = false;
}

// Drawing

void RQX3dPointCloud::DrawPoints(QXRenderContext& renderContext, QXRenderSettings& settings)
{
    QXRasterizerContext& rasterizer = *renderContext.RasterizerContext();
    SetPointStates(rasterizer, isLit);

    JxCycleTimer timer;
    timer.Start();
    Cull(rasterizer);
    settings.pointsCullingTime = timer.ElapsedMilliseconds();
    timer.Start();
    // The coarsest level stands in for what isn't ready.
    FillBuffers(rasterizer, CloudLevels::Coarsest, std::numeric_limits<float>::max());
    // The shown level gets the limited time. When it is the coarsest, the call above has already
    // filled it.
    if (displayLevel != CloudLevels::Coarsest)
        FillBuffers(rasterizer, displayLevel, settings.pointsMaxFillTime);
    if (lacksBuffers)
        ReleaseHiddenBuffers(rasterizer);
    settings.pointsFillTime = timer.ElapsedMilliseconds();
    FindStandIns(rasterizer, settings);

    DrawWithMaterial(renderContext, material, usesPointSprites, std::span(clipPlanes).first(clipPlaneCount),
                     [&] { DrawGroups(rasterizer, settings); });
    // Turned off again so that what is lit next doesn't take its colours from vertices.
    if (isLit)
        rasterizer.WriteRenderState(QXRenderStateId::ColorVertex, 0);
}

/// Whether the rasterizer context has the points where they are now.
bool RQX3dPointCloud::IsReady(const CloudDrawBuffer& buffer, const QXRasterizerContext& rasterizer) const
{
    const QXVertexBufferDesc* const held = rasterizer.VertexBufferDescAt(buffer.index);
    return held != nullptr && held->positionsChange == positionsChange;
}

// Runs after the filling, when it is known what is still missing. All marks are cleared before any
// is set, because a fallback may stand anywhere in the list: if group 5 isn't ready and falls back
// on group 2, group 2 is drawn at the coarsest level. A negative fallback means none. The memory
// counts buffers of every level, in view or not.
void RQX3dPointCloud::FindStandIns(const QXRasterizerContext& rasterizer, QXRenderSettings& settings)
{
    std::int64_t videoMemory = 0;
    std::vector<CloudDrawGroup>& all = groups.GetGroups();
    for (CloudDrawGroup& group : all)
        group.standsIn = false;
    for (const CloudDrawGroup& group : all) {
        for (const CloudDrawBuffer& buffer : group.levels) {
            if (buffer.count > 0 && rasterizer.VertexBufferDescAt(buffer.index) != nullptr)
                videoMemory += std::int64_t{buffer.count} * vertexLayout.GetSize();
        }
        const CloudDrawBuffer& shown = group.levels[displayLevel];
        if (shown.isVisible && !IsReady(shown, rasterizer) && group.fallback >= 0)
            all[group.fallback].standsIn = true;
    }
    settings.pointsVideoMemory = static_cast<std::int32_t>(
        std::min<std::int64_t>(videoMemory, std::numeric_limits<std::int32_t>::max()));
}

void RQX3dPointCloud::DrawGroups(QXRasterizerContext& rasterizer, QXRenderSettings& settings) const
{
    for (const CloudDrawGroup& group : groups.GetGroups()) {
        // The plus makes the constant a plain int like displayLevel. A group that stands in shows
        // its coarsest buffer instead of its own level, not both, so its points aren't drawn
        // twice.
        const CloudDrawBuffer& buffer = group.levels[group.standsIn ? +CloudLevels::Coarsest : displayLevel];
        if (!buffer.isVisible || !IsReady(buffer, rasterizer))
            continue;
        settings.pointsDrawn += buffer.count;
        ++settings.pointsBuffersDrawn;
        rasterizer.DrawVertexBuffer(QXPrimitiveType::PointList, buffer.index, 0, buffer.count, nullptr, 0);
    }
}

void RQX3dPointCloud::SetPointStates(QXRasterizerContext& rasterizer, bool lit)
{
    if (lit) {
        QXLightingMaterial colorsOfPoints;
        colorsOfPoints.specular.a = 1.0f;
        colorsOfPoints.emissive.a = 1.0f;
        rasterizer.ApplyMaterial(&colorsOfPoints);
        for (const std::uint32_t state :
             {QXRenderStateId::ColorVertex, QXRenderStateId::DiffuseSource, QXRenderStateId::AmbientSource})
            rasterizer.WriteRenderState(state, 1);
    }
    rasterizer.WriteRenderState(QXRenderStateId::Lighting, lit ? 1 : 0);
    rasterizer.WriteRenderState(QXRenderStateId::Clipping, 1);
    rasterizer.WriteRenderState(QXRenderStateId::DepthWrite, 1);
    rasterizer.WriteRenderState(QXRenderStateId::DepthTest, 1);
    rasterizer.WriteRenderState(QXRenderStateId::DepthFunction, QXCompareFunction::LessEqual);
}

/// Shaders have their vertices clipped after the projection.
static void SetClipPlanes(QXRasterizerContext& rasterizer, std::span<const JxPlane> planes, bool inClipSpace)
{
    JxMat4 matrix;
    if (inClipSpace) {
        // The planes are in world space, so the matrix for them is the transposed inverse of the
        // one that takes points from world to clip space.
        JxInvertMatrix(matrix, rasterizer.GetViewProjectionMatrix());
        JxTransposeMatrix(matrix, matrix);
    }
    for (int i = 0; i < static_cast<int>(planes.size()); ++i)
        rasterizer.SetClipPlane(i, inClipSpace ? TransformPlane(planes[i], matrix) : planes[i]);
    // One bit for each plane: three planes give 7, none gives 0, which turns clipping by planes
    // off.
    rasterizer.WriteRenderState(QXRenderStateId::ClipPlanes, (1u << planes.size()) - 1);
}

void RQX3dPointCloud::DrawWithMaterial(QXRenderContext& renderContext, QXMaterial* drawnMaterial,
                                       bool asSprites, std::span<const JxPlane> clippedBy,
                                       const std::function<void()>& draw) const
{
    QXRasterizerContext& rasterizer = *renderContext.RasterizerContext();
    QXResolvedMaterial resolved;
    renderContext.ResolveMaterialOverride(drawnMaterial, resolved);
    asSprites = asSprites && rasterizer.GetDriver()->HasCapability(QXRasterizerCapabilityFlags::PointSprites);
    // Points that aren't sprites are drawn opaque and without texture, even with a material; its
    // shader is still used below.
    if (asSprites && resolved.material != nullptr) {
        resolved.material->ApplyToContext(&renderContext, false, 0);
    } else {
        rasterizer.BindTexture(0, 0);
        rasterizer.WriteRenderState(QXRenderStateId::AlphaBlend, 0);
        rasterizer.WriteRenderState(QXRenderStateId::AlphaTest, 0);
    }

    // Must exist, which Draw has made sure of before it gets here.
    const QXRenderSettings& settings = *FindSettings();
    rasterizer.WriteRenderState(QXRenderStateId::PointSprites, asSprites ? 1 : 0);
    rasterizer.WriteRenderState(QXRenderStateId::PointScaling, asSprites ? 1 : 0);
    WriteFloatState(rasterizer, QXRenderStateId::PointSize, asSprites ? pointSize : 1.0f);
    WriteFloatState(rasterizer, QXRenderStateId::PointSizeMin, asSprites ? settings.pointsMinSize : 1.0f);
    if (asSprites) {
        WriteFloatState(rasterizer, QXRenderStateId::PointSizeMax, settings.pointsMaxSize);
        // By the usual fixed-function rule the size is divided by the root of A + B * d + C * d *
        // d, here of 1 + d * d. At distance 3 that is about 3.16, and close to the eye it nears 1,
        // so the size stays bounded.
        WriteFloatState(rasterizer, QXRenderStateId::PointScaleA, 1.0f);
        WriteFloatState(rasterizer, QXRenderStateId::PointScaleB, 0.0f);
        WriteFloatState(rasterizer, QXRenderStateId::PointScaleC, 1.0f);
    }

    SetClipPlanes(rasterizer, clippedBy, resolved.HasShader());
    // The shader path may call draw several times, once for each pass, so draw must be repeatable.
    // When that path declines, the points are drawn once with the states set above.
    if (!QXDrawWithShader(&renderContext, resolved, const_cast<RQX3dPointCloud*>(this), draw))
        draw();
    if (asSprites)
        rasterizer.ResetTextureStages(); // of which effects use several
    if (!clippedBy.empty())
        rasterizer.WriteRenderState(QXRenderStateId::ClipPlanes, 0);
}

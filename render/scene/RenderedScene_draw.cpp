/*
 * Draws a frame in layers: render states first, then the 2D background, the 3D scene and the 2D
 * foreground, with callbacks in between. Draw3dScene passes this object to the scene graph, whose
 * walk comes back through DrawEntity; batches follow the walk, and blended entities come last. The
 * timings share one statistics record, and each part takes off what nested drawing has already
 * booked there, so that no time counts twice. DrawScene needs both an engine context and a
 * rasterizer context, as it follows these pointers unchecked.
 */
#include "Sources/QXEngineContext.h"
#include "entities/RQXCamera.h"
#include "entities/sprites/RQX2dEntity.h"
#include "geometry/material/QXMaterial.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"
#include "render/RQXRenderContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXRenderStates.h"
#include "render/scene/RenderedScene.h"

#include <bit>

using State = QXRenderStateId;
using StageState = QXTextureStageState;
using Options = QXRenderOptions;

namespace {

/// Writes a state that materials may change, or one that stays as it is for the whole frame.
void WriteFrameState(QXRasterizerContext& rasterizer, std::uint32_t state, std::uint32_t value, bool stays)
{
    // A lock left by an earlier frame would hold back the new value, so unlocking comes before the
    // write and locking after it.
    QXStateCache::Entry& entry = *rasterizer.GetStateCache().RenderState(state);
    entry.Unlock();
    rasterizer.WriteRenderState(state, value);
    if (stays)
        entry.Lock();
}

void ApplyFog(QXRasterizerContext& rasterizer, const QXFogSettings& fog, bool usesPixelFog)
{
    // The rasterizer may have changed these by itself.
    for (const std::uint32_t state : {State::Fog, State::PixelFogMode, State::VertexFogMode})
        rasterizer.GetStateCache().RenderState(state)->Forget();
    // Written for the mode None as well, since fog of an earlier frame has to be switched off. The
    // other fog states don't matter then.
    rasterizer.WriteRenderState(State::Fog, fog.mode != QXFogMode::None);
    if (fog.mode == QXFogMode::None)
        return;

    const std::uint32_t abilities = rasterizer.GetDriver()->GetCapabilities().fogFlags;
    if ((abilities & QXRasterizerFogFlags::RangeFog) != 0)
        rasterizer.WriteRenderState(State::RangeFog, 0);
    // Compares with the whole mask, so a driver that reports just some of its bits counts as
    // having no pixel fog.
    const bool byPixel =
        usesPixelFog && (abilities & QXRasterizerFogFlags::PixelFog) == QXRasterizerFogFlags::PixelFog;
    const auto mode = static_cast<std::uint32_t>(fog.mode);
    // One of the two modes is always 0, so that fog isn't applied by vertex and by pixel at once.
    rasterizer.WriteRenderState(State::VertexFogMode, byPixel ? 0 : mode);
    rasterizer.WriteRenderState(State::PixelFogMode, byPixel ? mode : 0);
    // Render states are 32-bit integers, and the rasterizer expects the bits of the float: 1.0f
    // goes over as 0x3F800000, where a conversion would give 1.
    rasterizer.WriteRenderState(State::FogStart, std::bit_cast<std::uint32_t>(fog.start));
    rasterizer.WriteRenderState(State::FogEnd, std::bit_cast<std::uint32_t>(fog.end));
    rasterizer.WriteRenderState(State::FogDensity, std::bit_cast<std::uint32_t>(fog.density));
    rasterizer.WriteRenderState(State::FogColor, fog.color);
}

void ApplyFilters(QXRasterizerContext& rasterizer, bool filtering)
{
    rasterizer.BindTexture(0, 0);
    for (const std::uint32_t state : {StageState::MinFilter, StageState::MagFilter}) {
        QXStateCache::Entry& entry = *rasterizer.GetStateCache().StageState(0, state);
        entry.Unlock();
        rasterizer.WriteTextureStageState(0, state, filtering ? QXFilterMode::Linear : QXFilterMode::Nearest);
        // Nearest is locked so that materials can't bring filtering back. Linear stays open to
        // them.
        if (!filtering)
            entry.Lock();
    }
}

} // namespace

/// States that a whole frame begins with.
void RenderedScene::ApplyRenderStates(QXRasterizerContext& rasterizer)
{
    const QXRenderSettings& settings = QXGetRenderManager(owner.GetContext())->GetSettings();
    // This changes the fog of the scene itself and not a copy, so the mode remains Linear when the
    // setting is switched off later.
    if (settings.forceLinearFog != 0 && fog.mode != QXFogMode::None)
        fog.mode = QXFogMode::Linear;
    ApplyFog(rasterizer, fog, settings.usePixelFog != 0);

    const auto writeSwitch = [&](std::uint32_t state, std::int32_t disabled) {
        // The settings say what is disabled, the states what is enabled: 0 writes 1 and leaves the
        // state to materials, while 1 writes 0 and locks it.
        WriteFrameState(rasterizer, state, disabled == 0, disabled != 0);
    };
    writeSwitch(State::Specular, settings.disableSpecular);
    // With the cached value forgotten, the write below reaches the rasterizer even if the cache
    // already held a 1.
    if (settings.disableDithering == 0)
        rasterizer.GetStateCache().RenderState(State::Dithering)->Forget();
    writeSwitch(State::Dithering, settings.disableDithering);
    writeSwitch(State::TexturePerspective, settings.disablePerspectiveCorrection);
    ApplyFilters(rasterizer, settings.disableFilter == 0);

    // Scaled world matrices change the length of normals, which would make lighting too bright or
    // too dark.
    rasterizer.WriteRenderState(State::NormalizeNormals, 1);
    rasterizer.WriteRenderState(State::DepthTest, 1);
    rasterizer.WriteRenderState(State::CullMode, QXCullMode::CounterClockwise);
    rasterizer.WriteRenderState(State::DepthFunction, QXCompareFunction::LessEqual);

    // An earlier frame may have locked either state in another draw mode, and the branches below
    // unlock just the one they write.
    for (const std::uint32_t state : {State::FillMode, State::ShadeMode})
        rasterizer.GetStateCache().RenderState(state)->Unlock();
    if (owner.GetDrawSettings().mode == QXDrawSettings::Wireframe)
        WriteFrameState(rasterizer, State::FillMode, QXFillMode::Wireframe, true);
    else if (owner.GetDrawSettings().mode == QXDrawSettings::Flat)
        WriteFrameState(rasterizer, State::ShadeMode, QXShadeMode::Flat, true);
}

void RenderedScene::DrawScene(std::uint32_t options)
{
    QXRasterizerContext& rasterizer = *owner.RasterizerContext();
    QXEngineContext& context = *owner.GetContext();
    QXFrameStatistics& statistics = owner.GetRunningStatistics();

    ApplyRenderStates(rasterizer);
    context.DispatchPreSpriteRender(&owner);
    DrawLayer2D(options, true);
    // DrawLayer2D sets the viewport only when it has something to draw, so it can't be relied on
    // here.
    rasterizer.ApplyViewport(owner.GetViewport());
    if ((options & Options::Skip3d) == 0) {
        RQXCamera* const used = camera;
        // The local transform is kept, not the one in the world: if a callback moves the parent,
        // the camera still goes along with it.
        const JxMat4 place = used != nullptr ? used->GetLocalTransform() : JxIdentityMatrix;
        Draw3dScene(options);
        // A window may have turned the camera. A callback may also have taken it away.
        if (used != nullptr && camera == used && !(used->GetLocalTransform() == place))
            used->SetLocalTransform(place, true);
    }
    DrawLayer2D(options, false);

    JxCycleTimer timer;
    timer.Start();
    rasterizer.SelectVertexProgram(0);
    context.DispatchPostSpriteRender(&owner);
    owner.GetSpriteCallbacks().RunPostCallbacks(&owner);
    statistics.callbackTime += timer.ElapsedMilliseconds();
    QXTransparencyChangedFlag = false;
}

/// Counts the time of a drawing as that of 3D entities, without what their skins took.
template <class Run>
void RenderedScene::Time3dEntities(Run run)
{
    QXFrameStatistics& statistics = owner.GetRunningStatistics();
    const QXFrameStatistics before = statistics;
    JxCycleTimer timer;
    timer.Start();
    run();
    // Set from the earlier copy and not added to, so what nested calls booked meanwhile isn't
    // counted again. With 10 ms before, a run of 5 ms and 2 ms of that for skins, the result is 13
    // ms.
    statistics.entity3dTime =
        before.entity3dTime + timer.ElapsedMilliseconds() - (statistics.skinTime - before.skinTime);
}

void RenderedScene::Draw3dScene(std::uint32_t options)
{
    QXRasterizerContext& rasterizer = *owner.RasterizerContext();
    QXEngineContext& context = *owner.GetContext();
    QXRenderManager& manager = *QXGetRenderManager(&context);
    QXFrameStatistics& statistics = owner.GetRunningStatistics();

    if (const RQX3dEntity* window = owner.GetCameraWindow())
        ApplyProjectionFrame(*window);
    else
        owner.UpdateProjection(false);
    PrepareCameraMatrices();

    JxCycleTimer timer;
    timer.Start();
    owner.GetFrameCallbacks().RunPreCallbacks(&owner);
    rasterizer.SelectVertexProgram(0);
    context.DispatchPreRender(&owner);
    statistics.preRenderTime += timer.ElapsedMilliseconds();

    frame = owner.GetFrameCount();
    overridesMaterials = owner.GetMaterialOverrideMode() != QXMaterialOverrideMode::None;
    // Asked for after the callbacks, which may have moved or destroyed the viewpoint.
    const RQX3dEntity* const viewpointNow = Viewpoint();
    // Row 3 of a world matrix holds the position.
    viewpoint = viewpointNow != nullptr ? viewpointNow->GetWorldTransform().GetRow(3) : JxVec3{};
    const std::uint32_t drawFlags = (options & Options::SubView) != 0 ? 0 : +QX3dDrawFlags::ExtentsMask;

    JxCycleTimer sceneTimer;
    sceneTimer.Start();
    // The sum at this point; the growth since then is taken off the scene time at the end.
    const float drawnBefore = statistics.entity3dTime + statistics.skinTime;
    statistics.walkTime = 0.0f;
    walkTimer.Start();
    if (manager.GetSettings().batchingDisable == 0)
        owner.BeginBatching();
    manager.GetRootNode().TraverseAndCull(*this, drawFlags);
    statistics.walkTime += walkTimer.ElapsedMilliseconds();
    // The collected entities have to be in the depth buffer before callbacks and blended entities
    // are drawn over them.
    Time3dEntities([&] { owner.FlushBatches(); });

    timer.Start();
    owner.GetOpaqueCallbacks().RunPostCallbacks(&owner);
    const float opaqueCallbackTime = timer.ElapsedMilliseconds();
    // With OpaqueOnly nothing is sorted, and the time of an earlier sort would be subtracted
    // below.
    sortMilliseconds = 0.0f;
    if ((options & Options::OpaqueOnly) == 0)
        Time3dEntities([&] { manager.GetRootNode().DrawTransparentList(*this, drawFlags); });
    statistics.sortTime = sortMilliseconds;
    // The sort ran inside the timed drawing of blended entities, so it is moved out of their time.
    statistics.entity3dTime -= sortMilliseconds;
    // What remains is the overhead: of 20 ms with 3 in callbacks, 4 for the walk, 1 for sorting
    // and 10 for entities and skins, 2 ms are added.
    statistics.sceneTime += sceneTimer.ElapsedMilliseconds() - opaqueCallbackTime - statistics.walkTime -
                            sortMilliseconds - (statistics.entity3dTime + statistics.skinTime - drawnBefore);

    timer.Start();
    owner.GetFrameCallbacks().RunPostCallbacks(&owner);
    context.DispatchPostRender(&owner);
    statistics.callbackTime += opaqueCallbackTime + timer.ElapsedMilliseconds();
}

void RenderedScene::DrawEntity(RQX3dEntity& entity, std::uint32_t drawFlags)
{
    QXFrameStatistics& statistics = owner.GetRunningStatistics();
    // The walk timer pauses while an entity is drawn: its time so far is booked here, and it
    // starts afresh afterwards. So walkTime covers the traversal alone.
    statistics.walkTime += walkTimer.ElapsedMilliseconds();
    Time3dEntities([&] { entity.Draw(&owner, drawFlags); });
    walkTimer.Start();
}

void RenderedScene::NarrowView(const JxRect& pixels)
{
    // Only the first narrowing saves the projection. A second one before RestoreView would
    // otherwise save the narrowed matrix as the whole one.
    if (!isNarrowed)
        wholeProjection = owner.RasterizerContext()->GetProjectionMatrix();
    isNarrowed = true;
    owner.SetSubViewProjection(pixels, wholeProjection);
}

void RenderedScene::RestoreView()
{
    isNarrowed = false;
    owner.RasterizerContext()->ApplyViewport(owner.GetViewport());
    // Needs a NarrowView before it, which is where wholeProjection comes from.
    owner.RasterizerContext()->SetTransform(QXTransformKind::Projection, wholeProjection);
}

void RenderedScene::DrawLayer2D(std::uint32_t options, bool background)
{
    RQX2dEntity* const root = owner.Get2dRoot(background);
    const std::uint32_t wanted = background ? Options::BackgroundLayer : Options::ForegroundLayer;
    // Returns before any transform is touched, so an empty layer costs nothing.
    if ((options & wanted) == 0 || root == nullptr || root->ChildCount2D() == 0)
        return;

    JxCycleTimer timer;
    timer.Start();
    QXFrameStatistics& statistics = owner.GetRunningStatistics();
    const float drawnBefore = statistics.entity2dTime;
    QXRasterizerContext& rasterizer = *owner.RasterizerContext();
    // The pairs hold copies of the matrices, which the identity transforms set next can't alter.
    const std::pair<std::uint32_t, JxMat4> transforms[] = {
        {QXTransformKind::World, rasterizer.GetWorldMatrix()},
        {QXTransformKind::View, rasterizer.GetViewMatrix()},
        {QXTransformKind::Projection, rasterizer.GetProjectionMatrix()},
    };
    for (const auto& [kind, matrix] : transforms)
        rasterizer.SetTransform(kind, JxIdentityMatrix);
    // 2D layers span the full width and height, even where the camera's proportions have made the
    // viewport smaller. The depth range stays.
    rasterizer.ApplyViewport({0, 0, owner.GetWidth(), owner.GetHeight(), rasterizer.GetViewport().minDepth,
                              rasterizer.GetViewport().maxDepth});
    root->Render2D(&owner);
    rasterizer.ApplyViewport(owner.GetViewport());
    for (const auto& [kind, matrix] : transforms)
        rasterizer.SetTransform(kind, matrix);
    // If the layer took 8 ms and its entities booked 6 of them, 2 ms count for the layer itself.
    statistics.layerTime += timer.ElapsedMilliseconds() - (statistics.entity2dTime - drawnBefore);
}

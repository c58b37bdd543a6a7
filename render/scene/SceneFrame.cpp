/*
 * Draws one frame of a render context and puts the view and the rasterizer back when the frame
 * object ends, also when a callback has thrown. Paint runs the order of a frame: states, 2D
 * background, 3D scene, 2D foreground and the closing callbacks. A frame may begin while another
 * one of the same view is being painted; it then finds that one in view.painting, works with
 * storage of its own depth, and leaves the rasterizer's scene open for it. The scene graph gets
 * this object for its walk and calls back into it to draw entities or to narrow the view.
 */
#include "render/scene/SceneFrame.h"

#include "Sources/QXEngineContext.h"
#include "entities/RQXCamera.h"
#include "entities/sprites/RQX2dEntity.h"
#include "geometry/material/QXMaterial.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"
#include "render/RQXRenderContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXRenderStates.h"

#include <bit>
#include <cmath>

using State = QXRenderStateId;
using StageState = QXTextureStageState;
using Options = QXRenderOptions;

namespace {

/// Writes a state that materials may change, or one that stays as it is for the whole frame.
void WriteFrameState(QXRasterizerContext& rasterizer, std::uint32_t state, std::uint32_t value, bool stays)
{
    QXStateCache::Entry& entry = *rasterizer.GetStateCache().RenderState(state);
    // The entry may still be locked from before, which would keep the new value out.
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
    // The cached values were forgotten above, so this write goes through even if it repeats the
    // last one.
    rasterizer.WriteRenderState(State::Fog, fog.mode != QXFogMode::None);
    if (fog.mode == QXFogMode::None)
        return;

    const std::uint32_t abilities = rasterizer.GetDriver()->GetCapabilities().fogFlags;
    // Written only where the driver knows range fog; 0 selects fog by plain depth.
    if ((abilities & QXRasterizerFogFlags::RangeFog) != 0)
        rasterizer.WriteRenderState(State::RangeFog, 0);
    const bool byPixel =
        usesPixelFog && (abilities & QXRasterizerFogFlags::PixelFog) == QXRasterizerFogFlags::PixelFog;
    const auto mode = static_cast<std::uint32_t>(fog.mode);
    // Falls back to vertex fog when the setting or the driver rules out pixel fog. The unused one
    // gets 0, so they never add up.
    rasterizer.WriteRenderState(State::VertexFogMode, byPixel ? 0 : mode);
    rasterizer.WriteRenderState(State::PixelFogMode, byPixel ? mode : 0);
    // Hands over the bits of the float unchanged, since a state takes an integer: 100.0f goes as
    // 0x42C80000 and not as 100.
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
        // A material that asks for linear filtering can't get past the lock.
        if (!filtering)
            entry.Lock();
    }
}

} // namespace

// Without a camera the place is a mere filler, which the destructor doesn't use.
SceneFrame::CameraPlace::CameraPlace(RQXCamera* camera)
    : camera(camera), place(camera != nullptr ? camera->GetLocalTransform() : JxIdentityMatrix)
{}

SceneFrame::CameraPlace::~CameraPlace()
{
    // Follows the pointer, so the camera has to exist until here. One marked for deletion still
    // does, but is left alone, and an unmoved one isn't written to.
    if (camera != nullptr && !camera->IsMarkedForDeletion() && !(camera->GetLocalTransform() == place))
        camera->SetLocalTransform(place, true);
}

// Several members note how things stood before this frame changes them: outer must be read before
// current puts this frame into view.painting, and depth must be known before TakeStorage uses it.
// C++ initializes members in the order of their declaration in the class, not in the order of this
// list, so moving a declaration can break this. The outermost frame has depth 0, one begun within
// it depth 1.
SceneFrame::SceneFrame(RQXRenderContext& view)
    : view(view), scene(view.scene), rasterizer(*view.rasterizer), context(*view.GetContext()),
      outer(view.painting), depth(outer != nullptr ? outer->depth + 1 : 0), storage(TakeStorage()),
      wasInTexture(view.IsDrawingIntoTexture()), opensScene(!rasterizer.IsInScene()),
      current(view.painting, this), currentEntity(view.currentEntity, nullptr),
      winding(rasterizer, State::InverseWinding), vertexBlend(rasterizer, State::VertexBlend),
      indexedVertexBlend(rasterizer, State::IndexedVertexBlend), fillMode(rasterizer, State::FillMode),
      shadeMode(rasterizer, State::ShadeMode)
{
    renderContext = &view;
    // Borrows the arrays kept for this depth instead of building new ones; the destructor swaps
    // them back.
    std::swap(lists, storage.lists);
    // An inner frame may begin in the middle of an entity that has these states on. The fill and
    // shade modes are not set here, as ApplyRenderStates writes them when the draw settings ask
    // for it.
    for (ScopedRenderState* state : {&winding, &vertexBlend, &indexedVertexBlend})
        state->Set(0);
    if (opensScene)
        rasterizer.BeginScene();
}

SceneFrame::~SceneFrame()
{
    // A callback may have left the surface and thrown.
    if (!wasInTexture && view.IsDrawingIntoTexture())
        view.RedirectToTexture(nullptr);
    storage.batches.Recycle();
    std::swap(lists, storage.lists);
    rasterizer.SetInShaderBatch(false);
    // The inner frame has set up lights for itself, and the outer one goes on drawing after it.
    if (outer != nullptr)
        scene.SetupLights(rasterizer);
    // Done by hand, because members are destroyed only after this body, and the view should be
    // whole again before the scene is ended.
    wholeView.reset();
    // Only the frame that opened the rasterizer's scene closes it, or an outer frame would lose
    // its scene halfway.
    if (opensScene)
        rasterizer.EndScene();
}

SceneFrameStorage& SceneFrame::TakeStorage() const
{
    // Depth grows by one per nested frame, so it is at most equal to the count, and one new
    // element is enough. The elements are held by unique_ptr: when the array grows, the storage
    // that outer frames refer to stays where it is.
    if (depth == view.frameStorage.Count())
        view.frameStorage.PushBack(std::make_unique<SceneFrameStorage>());
    return *view.frameStorage[depth];
}

/// States that a whole frame begins with.
void SceneFrame::ApplyRenderStates()
{
    const QXRenderSettings& settings = QXGetRenderManager(&context)->GetSettings();
    // Written into the scene's own settings, so it outlasts this frame.
    if (settings.forceLinearFog != 0 && scene.fog.mode != QXFogMode::None)
        scene.fog.mode = QXFogMode::Linear;
    ApplyFog(rasterizer, scene.fog, settings.usePixelFog != 0);

    const auto writeSwitch = [&](std::uint32_t state, std::int32_t disabled) {
        // A disabled feature is written as 0 and locked against materials; an enabled one is
        // written as 1 and left open.
        WriteFrameState(rasterizer, state, disabled == 0, disabled != 0);
    };
    writeSwitch(State::Specular, settings.disableSpecular);
    if (settings.disableDithering == 0)
        rasterizer.GetStateCache().RenderState(State::Dithering)->Forget();
    writeSwitch(State::Dithering, settings.disableDithering);
    writeSwitch(State::TexturePerspective, settings.disablePerspectiveCorrection);
    ApplyFilters(rasterizer, settings.disableFilter == 0);

    // These four are starting values without a lock, so materials may change them during the
    // frame.
    rasterizer.WriteRenderState(State::NormalizeNormals, 1);
    rasterizer.WriteRenderState(State::DepthTest, 1);
    rasterizer.WriteRenderState(State::CullMode, QXCullMode::CounterClockwise);
    rasterizer.WriteRenderState(State::DepthFunction, QXCompareFunction::LessEqual);

    // WriteFrameState locks the mode, so that it holds against the fill or shade mode of
    // materials.
    if (view.GetDrawSettings().mode == QXDrawSettings::Wireframe)
        WriteFrameState(rasterizer, State::FillMode, QXFillMode::Wireframe, true);
    else if (view.GetDrawSettings().mode == QXDrawSettings::Flat)
        WriteFrameState(rasterizer, State::ShadeMode, QXShadeMode::Flat, true);
}

void SceneFrame::Paint(std::uint32_t options)
{
    ApplyRenderStates();
    context.DispatchPreSpriteRender(&view);
    DrawLayer2D(options, true);
    // Needed even after the background layer, which leaves the viewport alone when it has nothing
    // to draw.
    rasterizer.ApplyViewport(view.GetViewport());
    if ((options & Options::Skip3d) == 0) {
        // Keeps the camera's place, because LookThroughWindow and callbacks may move it. Should
        // the drawing throw, the destruction of this frame puts it back.
        cameraPlace.emplace(scene.GetCamera());
        Draw3dScene(options);
        // A mirrored view has turned the winding round, which must not carry over to the
        // foreground layer.
        winding.Set(0);
        // Puts the camera back before the foreground layer and the closing callbacks, so these
        // find it where it was.
        cameraPlace.reset();
    }
    DrawLayer2D(options, false);

    JxCycleTimer timer;
    timer.Start();
    rasterizer.SelectVertexProgram(0);
    context.DispatchPostSpriteRender(&view);
    view.spriteCallbacks.RunPostCallbacks(&view);
    view.GetRunningStatistics().callbackTime += timer.ElapsedMilliseconds();
}

/// Counts the time of a drawing as that of 3D entities, without what their skins took.
template <class Run>
void SceneFrame::Time3dEntities(Run run)
{
    QXFrameStatistics& statistics = view.GetRunningStatistics();
    const QXFrameStatistics before = statistics;
    JxCycleTimer timer;
    timer.Start();
    run();
    // Overwrites the sum instead of adding to it, which keeps nested timings from counting twice:
    // 4 ms before, 9 ms for the run and 3 ms of skins in it make 10 ms.
    statistics.entity3dTime =
        before.entity3dTime + timer.ElapsedMilliseconds() - (statistics.skinTime - before.skinTime);
}

void SceneFrame::Draw3dScene(std::uint32_t options)
{
    QXRenderManager& manager = *QXGetRenderManager(&context);
    QXFrameStatistics& statistics = view.GetRunningStatistics();

    // Comes before PrepareCameraMatrices, because looking through a window moves the viewpoint
    // that the view matrix is taken from.
    if (const RQX3dEntity* window = view.GetCameraWindow())
        LookThroughWindow(*window);
    else
        view.UpdateProjection(false);
    scene.PrepareCameraMatrices();
    // A mirrored viewpoint sees all faces turned round.
    winding.Set(JxMatrixMirrors(rasterizer.GetViewMatrix()));

    JxCycleTimer timer;
    timer.Start();
    view.frameCallbacks.RunPreCallbacks(&view);
    rasterizer.SelectVertexProgram(0);
    context.DispatchPreRender(&view);
    statistics.preRenderTime += timer.ElapsedMilliseconds();

    overridesMaterials = view.GetMaterialOverrideMode() != QXMaterialOverrideMode::None;
    const RQX3dEntity* const viewpointNow = scene.Viewpoint();
    // Taken after the callbacks, which may have moved the viewpoint; row 3 is its position.
    viewpoint = viewpointNow != nullptr ? viewpointNow->GetWorldTransform().GetRow(3) : JxVec3{};
    const std::uint32_t drawFlags = (options & Options::SubView) != 0 ? 0 : +QX3dDrawFlags::ExtentsMask;

    JxCycleTimer sceneTimer;
    sceneTimer.Start();
    const float drawnBefore = statistics.entity3dTime + statistics.skinTime;
    statistics.walkTime = 0.0f;
    walkTimer.Start();
    // Holds during the walk alone; the batches gathered by then are drawn right after it.
    isBatching = manager.GetSettings().batchingDisable == 0;
    manager.GetRootNode().TraverseAndCull(*this, drawFlags);
    statistics.walkTime += walkTimer.ElapsedMilliseconds();
    if (isBatching) {
        isBatching = false; // what callbacks draw from here on is drawn at once
        Time3dEntities([&] { storage.batches.Draw(view, drawFlags); });
    }

    timer.Start();
    view.opaqueCallbacks.RunPostCallbacks(&view);
    const float opaqueCallbackTime = timer.ElapsedMilliseconds();
    sortMilliseconds = 0.0f;
    // OpaqueOnly counts whether this call or the view itself asks for it.
    if (((options | view.GetRenderOptions()) & Options::OpaqueOnly) == 0) {
        Time3dEntities([&] { manager.GetRootNode().DrawTransparentList(*this, drawFlags); });
    } else {
        // They were tested for this frame alone, and another one may go on behind it.
        for (const BlendedEntity& left : lists.blended)
            left.node->GetOwner()->ChangeRenderFlags(0, QX3dRenderFlags::FrustumTested);
    }
    statistics.sortTime = sortMilliseconds;
    // Sorting happened within the timed drawing of the blended entities, and has its own entry.
    statistics.entity3dTime -= sortMilliseconds;
    // Leaves the time that belongs to nothing else: 30 ms less 5 for callbacks, 6 for the walk, 2
    // for sorting and 14 for entities and skins is 3 ms.
    statistics.sceneTime += sceneTimer.ElapsedMilliseconds() - opaqueCallbackTime - statistics.walkTime -
                            sortMilliseconds - (statistics.entity3dTime + statistics.skinTime - drawnBefore);

    timer.Start();
    view.frameCallbacks.RunPostCallbacks(&view);
    context.DispatchPostRender(&view);
    statistics.callbackTime += opaqueCallbackTime + timer.ElapsedMilliseconds();
}

void SceneFrame::DrawEntity(RQX3dEntity& entity, std::uint32_t drawFlags)
{
    QXFrameStatistics& statistics = view.GetRunningStatistics();
    // Books the walk up to here and restarts its timer after the drawing, so that the time of the
    // entity doesn't count as traversal.
    statistics.walkTime += walkTimer.ElapsedMilliseconds();
    Time3dEntities([&] { entity.Draw(&view, drawFlags); });
    walkTimer.Start();
}

void SceneFrame::NarrowView(const JxRect& pixels)
{
    // Kept from the first narrowing on, so each part is cut from the whole projection: after the
    // left half, asking for the right half gives the right half of the view and not of the left
    // one.
    if (!wholeView.has_value())
        wholeView.emplace(rasterizer);
    view.SetSubViewProjection(pixels, wholeView->GetProjection());
}

void SceneFrame::RestoreView()
{
    // Does nothing if the view wasn't narrowed.
    wholeView.reset();
}

void SceneFrame::DrawLayer2D(std::uint32_t options, bool background)
{
    RQX2dEntity* const root = view.Get2dRoot(background);
    const std::uint32_t wanted = background ? Options::BackgroundLayer : Options::ForegroundLayer;
    if ((options & wanted) == 0 || root == nullptr || root->ChildCount2D() == 0)
        return;
    // The bool serves as index: 0 is the foreground, 1 the background. A layer that isn't drawn
    // keeps its earlier entry, because of the return above.
    if (view.DrawsForWindow())
        view.viewportsOf2d[background] = view.viewport;

    JxCycleTimer timer;
    timer.Start();
    QXFrameStatistics& statistics = view.GetRunningStatistics();
    const float drawnBefore = statistics.entity2dTime;
    // Keeps the view as it is now, until the reset below brings it back. This is the same member
    // that NarrowView fills, so the view has to be whole when a layer begins.
    wholeView.emplace(rasterizer);
    for (const std::uint32_t kind :
         {QXTransformKind::World, QXTransformKind::View, QXTransformKind::Projection})
        rasterizer.SetTransform(kind, JxIdentityMatrix);
    // The layer covers the full size of the view, not just the viewport fitted to the camera.
    rasterizer.ApplyViewport({0, 0, view.GetWidth(), view.GetHeight(), rasterizer.GetViewport().minDepth,
                              rasterizer.GetViewport().maxDepth});
    root->Render2D(&view);
    wholeView.reset();
    statistics.layerTime += timer.ElapsedMilliseconds() - (statistics.entity2dTime - drawnBefore);
}

/// The viewpoint looks through the box of a window in the scene, as wide or narrow as it is from there.
void SceneFrame::LookThroughWindow(const RQX3dEntity& window)
{
    RQX3dEntity* const viewpointNow = scene.Viewpoint();
    if (viewpointNow == nullptr)
        return;
    JxVec3 eye;
    // The position of the viewpoint as seen from the window, in the same local space as its box.
    window.PointFromFrame(eye, viewpointNow->GetWorldTransform().GetRow(3));
    const JxBox& box = window.GetOwnLocalBox();
    // No view leads through a window seen from its edge.
    if (eye.z == 0.0f || box.max.x == box.min.x || box.max.y == box.min.y) {
        view.UpdateProjection(false);
        return;
    }
    // Keeps the position of the viewpoint in row 3 and takes the three axes from the window, so
    // the view looks straight at its plane.
    JxMat4 frame = viewpointNow->GetWorldTransform();
    for (int row = 0; row < 3; ++row)
        frame.SetRow(row, window.GetWorldTransform().GetRow(row));
    viewpointNow->SetWorldTransform(frame);
    // The camera moves along, so that callbacks asking for it find the place that is really drawn
    // from. Paint puts it back through cameraPlace.
    scene.GetCamera()->SetWorldTransform(frame, true);

    const QXViewProjection& projection = view.GetProjection();
    // Brings the window from its distance to the near plane. With a near clip of 1 and eye.z = -10
    // the scale is 0.1; a box from x = -2 to 2 seen from eye.x = 1 then gives left = -0.3 and
    // right = 0.1, a view that leans to one side. The absolute value lets the window be looked
    // through from either side.
    float scale = projection.nearClip / std::abs(eye.z);
    // An orthographic view is 2 / zoom wide, so a zoom of 2 leaves the scale alone and a zoom of 1
    // doubles it.
    if (!projection.isPerspective)
        scale /= projection.orthoZoom / 2;
    const float left = (box.min.x - eye.x) * scale;
    const float right = (box.max.x - eye.x) * scale;
    const float top = (box.max.y - eye.y) * scale;
    const float bottom = (box.min.y - eye.y) * scale;
    JxMat4 matrix;
    if (projection.isPerspective) {
        matrix =
            JxMat4::MakeProjectionFromRect(left, right, top, bottom, projection.nearClip, projection.farClip);
    } else {
        const float depthRange = projection.farClip - projection.nearClip;
        // Maps left to -1 and right to 1, bottom and top likewise, and the depths from near to far
        // clip to 0 to 1. For left = -0.3 and right = 0.1 the factor is 5 and the offset 0.5, so
        // -0.3 * 5 + 0.5 = -1.
        matrix[0][0] = 2.0f / (right - left);
        matrix[1][1] = 2.0f / (top - bottom);
        matrix[2][2] = 1.0f / depthRange;
        matrix.SetRow(3, {-(right + left) / (right - left), -(top + bottom) / (top - bottom),
                          -projection.nearClip / depthRange});
    }
    rasterizer.SetTransform(QXTransformKind::Projection, matrix);
    rasterizer.ApplyViewport(view.GetViewport());
    // The matrix went to the rasterizer past the view's own bookkeeping. Without this, a later
    // UpdateProjection(false) could take the window's projection for the usual one.
    view.InvalidateProjection();
}

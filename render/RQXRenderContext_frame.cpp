/*
 * Draws a frame and shows it. RenderFrame calls RenderWholeFrame, which prepares the camera and a
 * sub view if asked for, has DrawFrame clear and paint, and ends with BackToFront, which presents
 * the picture or completes a drawing into a texture. Callbacks may start a further frame in the
 * middle of one: framesUnderWay counts the nesting, and FrameWithinFrame gives the outer frame its
 * view back. Timings and counts are gathered in statistics and partly copied to the manager's
 * settings.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/QXScopedValue.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/managers/QXTimeManager.h"
#include "entities/RQXCamera.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXTexture.h"
#include "render/QXRenderSettings.h"
#include "render/RQXRenderContext.h"
#include "render/RQXRenderManager.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXRenderStates.h"
#include "render/rasterizer/ScopedStates.h"

#include <utility>

using Options = QXRenderOptions;
using State = QXRenderStateId;
using StageState = QXTextureStageState;

namespace {

constexpr float RateSampleTime = 500.0f; // milliseconds
constexpr int RenderingCounter = 3;      // of the engine's profile

} // namespace

std::uint32_t RQXRenderContext::OwnOptionsFor(std::uint32_t options) const
{
    // Options without a bit of GivenMask count as not given, and renderOptions replace them as a
    // whole; the two sets aren't mixed.
    return (options & Options::GivenMask) == 0 ? renderOptions : options;
}

std::uint32_t RQXRenderContext::ChangeRenderOptions(std::uint32_t add, std::uint32_t remove)
{
    // Removal comes last and wins over adding: with renderOptions 4, add 3 and remove 1, the
    // result is 6.
    renderOptions = (renderOptions | add) & ~remove;
    return renderOptions;
}

void RQXRenderContext::SwitchRenderOption(std::uint32_t option, bool on)
{
    // The option is added even when it goes off, which does no harm because the removal is applied
    // after it.
    ChangeRenderOptions(option, on ? 0 : option);
}

void RQXRenderContext::PrepareFrameCamera(std::uint32_t options)
{
    scene.PrepareFrameCamera(OwnOptionsFor(options));
}

const RQX3dEntity* RQXRenderContext::GetCameraWindow() const
{
    const RQXCamera* const camera = scene.GetCamera();
    return camera != nullptr ? camera->GetWindow() : nullptr;
}

void RQXRenderContext::BeginFrame(bool keepStatistics)
{
    if (keepStatistics)
        lastStatistics = statistics;
    // ClearBuffers measures clearTime, and DrawFrame calls it ahead of PaintScene, so the reset
    // has to spare this value.
    const float clearTime = statistics.clearTime;
    statistics = {};
    statistics.clearTime = clearTime;
}

// Sets the flag that RenderWholeFrame takes back when the next frame for the window begins. The
// sub views are dropped at that moment and not here, so picking can use them between frames.
void RQXRenderContext::EndFrame()
{
    // Clicks come between two frames.
    isFrameOver = true;
    currentSubView = -1;
}

/// A frame that a callback draws while another one is painted. That one goes on with the view that it had.
class RQXRenderContext::FrameWithinFrame
{
public:
    // The rasterizer is dereferenced here, so it must exist; RenderWholeFrame checks that first.
    explicit FrameWithinFrame(RQXRenderContext& view)
        : view(view), texture(view.redirection.texture), usual(view.GetViewState()),
          isProjectionCurrent(view.isProjectionCurrent), subView(view.currentSubView),
          rasterizerView(*view.rasterizer)
    {}
    ~FrameWithinFrame()
    {
        view.currentSubView = subView;
        // The end of a redirection has put back the view of the window.
        if (view.redirection.texture != texture) {
            // The saved view belongs to a redirection that is no longer the current one, so
            // neither the context nor the rasterizer may return to it.
            rasterizerView.Keep();
            return;
        }
        view.SetViewState(usual);
        view.isProjectionCurrent = isProjectionCurrent;
    }
    FrameWithinFrame(const FrameWithinFrame&) = delete;
    FrameWithinFrame& operator=(const FrameWithinFrame&) = delete;

private:
    RQXRenderContext& view;
    const QXObjectId texture; ///< drawn into
    const ViewState usual;
    const bool isProjectionCurrent;
    const int subView;
    ScopedView rasterizerView;
};

QXResult RQXRenderContext::RenderFrame(std::uint32_t options)
{
    const QXObjectHold hold(GetContext()); // callbacks may delete even the render context
    const QXResult result = RenderWholeFrame(OwnOptionsFor(options));
    // SwitchDriver sets mustReopen when the surface can't change at once. The request is taken up
    // here after the outermost frame, since reopening replaces the rasterizer that an outer frame
    // is still drawing with. The flag is cleared first, so that SwitchDriver can set it anew.
    if (mustReopen && framesUnderWay == 0 && !IsMarkedForDeletion()) {
        mustReopen = false;
        SwitchDriver(PresentDriver);
    }
    return result;
}

QXResult RQXRenderContext::RenderWholeFrame(std::uint32_t options)
{
    JxTimer timer;
    timer.Start();
    if (!isRenderingEnabled)
        return QXResults::RenderContextInactive;
    if (rasterizer == nullptr)
        return QXResults::InvalidRenderContext;
    const QXScopedValue<int> underWay(framesUnderWay, framesUnderWay + 1);
    // The order of the conditions matters: a frame into a texture doesn't reach the exchange, and
    // leaves both the flag and the sub views for the window's next frame.
    if (DrawsForWindow() && std::exchange(isFrameOver, false))
        subViews.Clear();
    std::optional<FrameWithinFrame> within;
    if (painting != nullptr)
        within.emplace(*this);
    PrepareFrameCamera(options);
    currentSubView = -1;
    // The index is read before the entry is added, so it is the place that the entry gets: 2 when
    // two views are stored. Rectangle, options and camera are kept for PickInSubViews.
    if ((options & Options::SubView) != 0 && DrawsForWindow()) {
        currentSubView = subViews.Count();
        SubView view;
        GetViewRectangle(view.view);
        view.options = options;
        view.camera = AttachedCamera();
        subViews.PushBack(std::move(view));
    }

    QXResult result = QXResults::Ok;
    try {
        result = DrawFrame(options);
    } catch (...) {
        // What was drawn until then is shown.
    }
    // A callback may have marked the context for deletion during painting; the picture isn't
    // presented then.
    if (result == QXResults::Ok && IsMarkedForDeletion())
        result = QXResults::InvalidRenderContext;
    if (result != QXResults::Ok)
        return result;
    WriteRenderState(State::ClipPlanes, 0);
    result = BackToFront(options);
    if (result != QXResults::Ok)
        return result;

    static int frameOfProcess = 0;
    // The counter is static, so the contexts of the process share it. With an interval of 3 it
    // runs 1, 2, 0 and flushes on the third frame; with 1 it stays at 0 and flushes each time.
    if (const int interval = manager->GetSettings().forceGpuFlushing; interval > 0) {
        frameOfProcess = (frameOfProcess + 1) % interval;
        if (frameOfProcess == 0)
            FlushCommands();
    }
    MeasureFrameRate();
    GetContext()->AddProfileTime(RenderingCounter, timer.ElapsedMilliseconds());
    return QXResults::Ok;
}

/// Clears and paints, once or for each eye.
QXResult RQXRenderContext::DrawFrame(std::uint32_t options)
{
    const QXStereoMode mode = stereo.GetFrameMode();
    // A stereo driver takes the stereo path even in mode None, unless the frame goes into a
    // texture.
    if (mode != QXStereoMode::None || (driver->IsStereo() && !IsDrawingIntoTexture()))
        return stereo.DrawFrame(mode, options);
    const QXResult result = ClearBuffers(options, 0);
    return result == QXResults::Ok ? PaintScene(options) : result;
}

void RQXRenderContext::MeasureFrameRate()
{
    const float elapsed = rateTimer.ElapsedMilliseconds();
    // A sample lasts more than 500 ms. 30 frames in 600 ms give a rate of 50; with 40 before, the
    // smoothed value is 40 * 0.1 + 50 * 0.9 = 49. BackToFront counts the frames when it presents
    // them, so those drawn into a texture don't add to the rate.
    if (elapsed > RateSampleTime) {
        const float rate = static_cast<float>(framesSinceSample) * 1000.0f / elapsed;
        framesPerSecond = framesPerSecond * 0.1f + rate * 0.9f;
        framesSinceSample = 0;
        rateTimer.Start();
    }
    manager->GetSettings().averageFps = framesPerSecond;
}

// Clearing

void RQXRenderContext::ApplyWholeWindow()
{
    rasterizer->ApplyViewport({0, 0, surface.width, surface.height, 0.0f, 1.0f});
}

QXResult RQXRenderContext::ClearBuffers(std::uint32_t options, std::uint32_t stencilValue)
{
    // Set to zero ahead of the early returns. A frame that clears nothing would otherwise show the
    // time of an earlier one, which BeginFrame carries along.
    statistics.clearTime = 0.0f;
    if (rasterizer == nullptr)
        return QXResults::InvalidRenderContext;
    options = OwnOptionsFor(options);
    if ((options & Options::ClearAll) == 0)
        return QXResults::Ok;
    JxTimer timer;
    timer.Start();
    // Unless just the view is to be cleared, the viewport is widened to the whole surface for the
    // picture and the clearing, and is set back at the end.
    if ((options & Options::ClearViewOnly) == 0)
        ApplyWholeWindow();

    QXMaterial* const background = BackgroundMaterial();
    if (background != nullptr && background->GetTexture() != nullptr &&
        (options & Options::ClearColor) != 0) {
        DrawBackgroundPicture(*background);
        // The picture takes the place of the plain color, which would otherwise be cleared over
        // it. Depth and stencil are still cleared below if the options ask for them.
        options &= ~Options::ClearColor;
    }
    if ((options & Options::ClearStencil) != 0)
        usedStencilBits = stencilValue;
    if ((options & Options::ClearAll) != 0) {
        const std::uint32_t color = background != nullptr ? JxColorToArgb(background->GetDiffuse()) : 0;
        rasterizer->ClearSurface(options, color, 1.0f, stencilValue, 0, nullptr);
    }
    if ((options & Options::ClearViewOnly) == 0)
        rasterizer->ApplyViewport(viewport);
    statistics.clearTime = timer.ElapsedMilliseconds();
    return QXResults::Ok;
}

/// Covers the window with the texture of the background material.
void RQXRenderContext::DrawBackgroundPicture(QXMaterial& background)
{
    QXTexture& texture = *background.GetTexture();
    texture.ApplyToStage(this, false, 0);
    rasterizer->WriteTextureStageState(1, StageState::StageBlend, 0);
    constexpr std::pair<std::uint32_t, std::uint32_t> States[] = {
        {State::Lighting, 0},
        {State::TexturePerspective, 0},
        {State::Specular, 0},
        {State::DepthTest, 0},
        {State::Clipping, 0},
        {State::DepthWrite, 0},
        {State::FillMode, QXFillMode::Solid},
        {State::ShadeMode, QXShadeMode::Flat},
        {State::AlphaBlend, 0},
        {State::AlphaTest, 0},
        {State::CullMode, QXCullMode::None},
    };
    // With depth test and depth write off, the picture neither depends on old depths nor leaves
    // its own. With culling off, the winding of the corners doesn't matter.
    for (const auto& [state, value] : States)
        rasterizer->WriteRenderState(state, value);
    constexpr std::pair<std::uint32_t, std::uint32_t> StageStates[] = {
        {StageState::TextureBlend, QXTextureBlendMode::Decal},
        {StageState::MagFilter, QXFilterMode::Linear},
        {StageState::MinFilter, QXFilterMode::Linear},
        {StageState::AddressMode, QXAddressMode::Wrap},
        {StageState::TransformFlags, 0},
        {StageState::CoordinateIndex, 0},
    };
    for (const auto& [state, value] : StageStates)
        rasterizer->WriteTextureStageState(0, state, value);
    rasterizer->SetTransform(QXTransformKind::Texture, JxIdentityMatrix);

    // On Direct3D the coordinates move by half a texel: for an image 256 wide they run from about
    // 0.002 to 1.002. The size is checked first to avoid a division by zero.
    JxVec2 shift;
    if (driver->GetKind() == QXRasterizerDriverKind::Direct3D && texture.ImageWidth() > 0 &&
        texture.ImageHeight() > 0)
        shift = {0.5f / static_cast<float>(texture.ImageWidth()),
                 0.5f / static_cast<float>(texture.ImageHeight())};
    const auto width = static_cast<float>(surface.width);
    const auto height = static_cast<float>(surface.height);
    JxVec4 positions[] = {{0, 0, 0, 1}, {width, 0, 0, 1}, {width, height, 0, 1}, {0, height, 0, 1}};
    JxVec2 coordinates[] = {
        {shift.x, shift.y}, {1 + shift.x, shift.y}, {1 + shift.x, 1 + shift.y}, {shift.x, 1 + shift.y}};
    std::uint32_t white = 0xFFFFFFFF;
    QXDrawVertexDataEx corners;
    corners.vertexCount = 4;
    corners.flags = QXDrawFlags::Diffuse | QXDrawFlags::TextureSet1;
    corners.positions = {positions, sizeof *positions};
    // The stride of 0 lets the four corners share the single white value.
    corners.diffuse = {&white, 0};
    corners.textureSet0 = {coordinates, sizeof *coordinates};
    rasterizer->DrawPrimitive(QXPrimitiveType::TriangleFan, nullptr, 0, corners);

    for (const std::uint32_t state : {State::DepthTest, State::DepthWrite, State::Clipping})
        rasterizer->WriteRenderState(state, 1);
}

// Painting

QXResult RQXRenderContext::PaintScene(std::uint32_t options)
{
    const QXObjectHold hold(GetContext());
    if (rasterizer == nullptr)
        return QXResults::InvalidRenderContext;
    options = OwnOptionsFor(options);
    // Nothing is painted for ResetDefaults. The options passed become the context's own, less
    // ResetDefaults and SkipScene, and with the clearing of the buffers switched on.
    if ((options & Options::ResetDefaults) != 0) {
        renderOptions = (options & ~(Options::ResetDefaults | Options::SkipScene)) | Options::ClearAll;
        return QXResults::Ok;
    }
    debug.BeginFrame();
    if ((options & Options::SkipScene) != 0)
        return QXResults::Ok;

    // What is drawn in the middle of a frame belongs to it.
    if (painting == nullptr && DrawsForWindow() && (options & Options::SubView) == 0)
        drawnObjects.Clear();
    ++frameCount;
    rasterizer->GetStateCache().ResetCounts();
    statistics.framesPerSecond = framesPerSecond;
    {
        // Raised here as well, so that painting counts as a frame under way for a caller that
        // doesn't come through RenderWholeFrame.
        const QXScopedValue<int> underWay(framesUnderWay, framesUnderWay + 1);
        SceneFrame(*this).Paint(options);
    }
    const QXStateCache& states = rasterizer->GetStateCache();
    statistics.skippedStates = static_cast<std::int32_t>(states.GetSkippedCount());
    statistics.writtenStates = static_cast<std::int32_t>(states.GetPassedCount());
    manager->GetSettings().renderStateCacheHit = statistics.skippedStates;
    manager->GetSettings().renderStateCacheMiss = statistics.writtenStates;
    ++GetContext()->ChangeCounter;
    return QXResults::Ok;
}

// Presenting

QXResult RQXRenderContext::BackToFront(std::uint32_t options)
{
    const QXObjectHold hold(GetContext());
    const QXScopedValue<int> underWay(framesUnderWay, framesUnderWay + 1);
    statistics.presentTime = 0.0f;
    // While a surface is being opened or closed, callbacks may get here; there is nothing to
    // present then, and that isn't an error.
    if (isBusy)
        return QXResults::Ok;
    if (rasterizer == nullptr)
        return QXResults::InvalidRenderContext;
    // A redirected frame ends here, without presentation, without the callbacks around it and
    // without counting towards the frame rate.
    if (IsDrawingIntoTexture()) {
        if (redirection.isCopied)
            CopyToRedirectedTexture();
        return QXResults::Ok;
    }
    options = OwnOptionsFor(options);
    if ((options & Options::Present) == 0)
        return QXResults::Ok;

    JxTimer timer;
    timer.Start();
    QXEngineContext& context = *GetContext();
    if (context.GetTimeManager()->WaitsForScreenRefresh())
        options |= Options::WaitForRefresh;
    ++framesSinceSample;
    stereo.ReleaseUnusedTextures();
    // Drops the interval that a change to or from full screen has carried over; for -1,
    // OpenRasterizer takes the usual one.
    refreshInterval = -1;
    const int forced = manager->GetSettings().forceVblRate;
    rasterizer->SetPresentationInterval(forced != 0 ? forced : (options & Options::WaitForRefresh) != 0);
    context.DispatchPreBackToFront(this);
    // Dumped ahead of Present, while the buffers still hold this frame.
    DumpBuffersOnRequest();
    // The picture is presented at least once. In debug mode it is presented again for as long as
    // debug.Run returns true.
    do {
        rasterizer->Present();
    } while (manager->GetSettings().enableDebugMode != 0 &&
             debug.Run(manager->GetSettings().debugModeLineCount));
    context.DispatchPostBackToFront(this);
    statistics.presentTime = timer.ElapsedMilliseconds();
    return QXResults::Ok;
}

// Callbacks

static std::uint32_t CallbackFlags(bool temporary)
{
    // The plus turns the enumerator into an integer, which can share a type with 0u.
    return temporary ? +RenderCallbackList::Flags::Temporary : 0u;
}

bool RQXRenderContext::RegisterPreRenderCallback(QXFrameCallback function, std::intptr_t argument,
                                                 bool temporary)
{
    return frameCallbacks.AddPreCallback(function, argument, CallbackFlags(temporary), manager);
}

bool RQXRenderContext::UnregisterPreRenderCallback(QXFrameCallback function, std::intptr_t argument)
{
    return frameCallbacks.RemovePreCallback(function, argument);
}

bool RQXRenderContext::RegisterPostRenderCallback(QXFrameCallback function, std::intptr_t argument,
                                                  bool temporary, bool beforeTransparent)
{
    return (beforeTransparent ? opaqueCallbacks : frameCallbacks)
        .AddPostCallback(function, argument, CallbackFlags(temporary), manager);
}

bool RQXRenderContext::UnregisterPostRenderCallback(QXFrameCallback function, std::intptr_t argument)
{
    // The caller doesn't say which list the callback went into, so both are searched. The second
    // removal stands to the left of the || and therefore runs whatever the first one found.
    const bool wasAfterScene = frameCallbacks.RemovePostCallback(function, argument);
    return opaqueCallbacks.RemovePostCallback(function, argument) || wasAfterScene;
}

bool RQXRenderContext::RegisterPostSpriteCallback(QXFrameCallback function, std::intptr_t argument,
                                                  bool temporary)
{
    return spriteCallbacks.AddPostCallback(function, argument, CallbackFlags(temporary), manager);
}

bool RQXRenderContext::UnregisterPostSpriteCallback(QXFrameCallback function, std::intptr_t argument)
{
    return spriteCallbacks.RemovePostCallback(function, argument);
}

/*
 * Opens, switches, resizes and closes the surface that the context draws on. OpenRasterizer gets a
 * rasterizer context from a driver, TakeRasterizer puts it to use, and ReleaseRasterizerContext
 * gives it back. Changes to and from full screen release the old surface before they create the
 * new one; windowedSurface, windowedPlace, windowedParent and windowedDriverIndex remember the way
 * back into the window. isBusy marks the opening and closing, during which callbacks may run, and
 * RedirectionPause suspends drawing into a texture for the length of a change.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/objects/QXObjectCast.h"
#include "geometry/material/QXTexture.h"
#include "mathlib/JxWindow.h"
#include "render/QXRenderSettings.h"
#include "render/RQXRenderContext.h"
#include "render/RQXRenderManager.h"
#include "render/rasterizer/QXRasterizerDriver.h"

namespace {

/// Values of the rasterizer event.
enum RasterizerEvent
{
    Opened = 1,
    Closing = 2,
};

JxIntRect ClientRectangleOf(const SystemWindow* window)
{
    JxIntRect rectangle;
    JxQueryClientRect(window, rectangle);
    return rectangle;
}

/// Where the window stands in its parent.
JxIntRect PlaceInParent(const SystemWindow* window)
{
    JxIntRect place;
    JxQueryWindowRect(window, place);
    const SystemWindow* const parent = JxParentWindow(window);
    JxScreenToClientPoint(parent, place.left, place.top);
    JxScreenToClientPoint(parent, place.right, place.bottom);
    return place;
}

void PutBack(SystemWindow* window, SystemWindow* parent, const JxIntRect& place)
{
    // The parent has to be set first, because the place is given in the parent's coordinates.
    JxReparentWindow(window, parent);
    JxPlaceWindow(window, place.left, place.top, place.right - place.left, place.bottom - place.top, true);
}

} // namespace

/// Lets the window change while frames go into a texture. They go on there when the scope ends.
class RQXRenderContext::RedirectionPause
{
public:
    explicit RedirectionPause(RQXRenderContext& view)
        : view(view), ended(view.redirection), inTexture(view.GetViewState())
    {
        // The initializers have copied the redirection and its view by now; ending it replaces
        // both.
        view.EndRedirection();
    }
    ~RedirectionPause()
    {
        // Looked up by its id, since the texture may have been deleted during the pause. If the
        // redirection can't start again, the view of the window stays in force.
        auto* const texture =
            QXCastObject<QXTexture>(view.GetContext()->GetObject(ended.texture), QXClassIds::Texture);
        if (texture == nullptr || view.rasterizer == nullptr ||
            !view.BeginRedirection(*texture, ended.cubeFace, ended.showsWindow))
            return;
        view.SetViewState(inTexture);
        view.UpdateProjection(true);
    }
    RedirectionPause(const RedirectionPause&) = delete;
    RedirectionPause& operator=(const RedirectionPause&) = delete;

private:
    RQXRenderContext& view;
    const Redirection ended; ///< without a texture when there was none
    const ViewState inTexture;
};

/// Software drivers stand in for hardware where the settings ask for it.
int RQXRenderContext::ChooseDriver(int wanted) const
{
    if (manager->GetSettings().forceSoftware == 0)
        return wanted;
    const QXRasterizerDriver* const asked = manager->GetDriver(wanted);
    // An index without a driver is treated like a hardware driver and gives the default one; a
    // software driver that was asked for is kept.
    return asked == nullptr || asked->GetDescription().hardware ? manager->GetDefaultDriverIndex() : wanted;
}

int RQXRenderContext::UsualRefreshInterval() const
{
    const int forced = manager->GetSettings().forceVblRate;
    return forced != 0 ? forced : 1;
}

/// Null when the driver can't open the surface.
QXRasterizerContext* RQXRenderContext::OpenRasterizer(QXRasterizerDriver& with,
                                                      const QXSurfaceRequest& request, int interval) const
{
    const QXRenderSettings& settings = manager->GetSettings();
    const bool offscreen = settings.offscreenMultiSampledBuffer != 0;
    QXRasterizerContext* const made = with.MakeContext();
    if (made == nullptr)
        return nullptr;
    // A negative interval means that none was carried over from an earlier surface.
    made->SetPresentationInterval(interval >= 0 ? interval : UsualRefreshInterval());
    // The samples go to one of two places: an antialias of 4 gives 4 here and 0 offscreen, or the
    // reverse with the offscreen buffer switched on. Both counts are set before the surface is
    // opened.
    made->SetMultisampleCount(offscreen ? 0 : settings.antialias);
    made->SetOffscreenMultisampleCount(offscreen ? settings.antialias : 0);
    try {
        if (made->OpenSurface(window, request))
            return made;
    } catch (...) {
        // A driver that gives up is like one that refuses.
    }
    // The driver made the context, so the driver gets it back, after a refusal as well as after an
    // exception.
    with.DropContext(made);
    return nullptr;
}

void RQXRenderContext::TakeRasterizer(QXRasterizerContext* opened)
{
    rasterizer = opened;
    // The surface is read back from the rasterizer, not copied from the request. The values that
    // the context keeps, such as the clip planes, are then handed to the new rasterizer, which
    // hasn't received them yet.
    surface = rasterizer->GetSurface();
    rasterizer->SetRasterizerValue(rasterizerValue);
    rasterizer->SetMaxAnisotropy(manager->GetSettings().maxAnisotropy);
    for (std::size_t i = 0; i < clipPlanes.size(); ++i)
        rasterizer->SetClipPlane(static_cast<int>(i), clipPlanes[i]);
    // The rasterizer gets the address of a member, so the context has to outlive its use of it.
    rasterizer->SetFrameStatistics(&statistics);
    isProjectionCurrent = false;
    dynamicBuffer = {};
    // Sent last, so that callbacks find the rasterizer set up. The driver and isFullScreen must be
    // set before this method is called, as Create and SwitchDriver do.
    GetContext()->DispatchRasterizerEvent(Opened, this);
}

void RQXRenderContext::ReleaseRasterizerContext()
{
    if (rasterizer == nullptr)
        return;
    // OpenInWindow needs these values later. A surface in full screen mustn't overwrite them.
    if (!isFullScreen)
        windowedSurface = surface;
    // The event below runs callbacks; with isBusy set, ResizeWindow refuses and BackToFront
    // presents nothing.
    isBusy = true;
    manager->DetachRasterizerContext(rasterizer);
    GetContext()->DispatchRasterizerEvent(Closing, this);
    // Both members are null before the driver drops the context, so code called from there doesn't
    // find the old one.
    QXRasterizerContext* const closed = std::exchange(rasterizer, nullptr);
    std::exchange(driver, nullptr)->DropContext(closed);
    dynamicBuffer = {};
    isBusy = false;
    // This and the driver are lost to the caller from here on. SwitchDriver saves them beforehand,
    // the flag within its request.
    isFullScreen = false;
}

QXResult RQXRenderContext::Create(SystemWindow* newWindow, int wantedDriver, const JxIntRect* rectangle,
                                  bool wantsFullScreen, int colorBits, int depthBits, int stencilBits,
                                  int refreshRate)
{
    if (rasterizer != nullptr || manager == nullptr)
        return QXResults::InvalidRenderContext;
    const int index = ChooseDriver(wantedDriver);
    QXRasterizerDriver* const newDriver = manager->GetDriver(index);
    if (newDriver == nullptr)
        return QXResults::CannotCreateRenderContext;

    window = newWindow;
    const JxIntRect place = rectangle != nullptr ? *rectangle : ClientRectangleOf(window);
    const int width = place.right - place.left;
    const int height = place.bottom - place.top;
    // Read before the window loses its parent, because a failure further down puts the window back
    // there.
    const JxIntRect formerPlace = PlaceInParent(window);
    if (wantsFullScreen) {
        windowedParent = JxReparentWindow(window, nullptr);
        if (!JxPlaceWindow(window, 0, 0, place.right, place.bottom, false)) {
            PutBack(window, windowedParent, formerPlace);
            return QXResults::InvalidOperation;
        }
    }
    // The new view covers the surface, while the range of depths stays as it was set.
    viewport = {0, 0, width, height, viewport.minDepth, viewport.maxDepth};

    isBusy = true;
    QXRasterizerContext* const opened = OpenRasterizer(*newDriver,
                                                       {place.left, place.top, width, height, colorBits,
                                                        wantsFullScreen, refreshRate, depthBits, stencilBits},
                                                       refreshInterval);
    isBusy = false;
    if (opened == nullptr) {
        if (wantsFullScreen)
            PutBack(window, windowedParent, formerPlace);
        GetContext()->DispatchRasterizerEvent(Closing, this);
        return QXResults::CannotCreateRenderContext;
    }

    // These members are set ahead of TakeRasterizer, whose event lets callbacks see them.
    driver = newDriver;
    driverIndex = index;
    isFullScreen = wantsFullScreen;
    if (!isFullScreen)
        windowedDriverIndex = index;
    isRenderingEnabled = true;
    frameCount = 0;
    framesSinceSample = 0;
    framesPerSecond = 0.0f;
    rateTimer.Start();
    TakeRasterizer(opened);
    // EnterFullScreen fills windowedPlace before it calls Create, so this concerns a context that
    // starts in full screen. Leaving it then gives a window in the corner, as large as the screen
    // surface was.
    if (isFullScreen && !windowedPlace.has_value()) {
        // There was no window to return to.
        windowedSurface = surface;
        windowedPlace = JxIntRect{0, 0, surface.width, surface.height};
    }
    return QXResults::Ok;
}

bool RQXRenderContext::SwitchDriver(int index)
{
    // Without a rasterizer the call tries to open one in the window, for PresentDriver with the
    // driver last used there.
    if (rasterizer == nullptr)
        return !isBusy && OpenInWindow(index == PresentDriver ? windowedDriverIndex : index) == QXResults::Ok;
    // An unchanged index is turned down, but PresentDriver passes: it reopens the surface with the
    // same driver, so that changed settings take effect.
    if (index != PresentDriver && (isFullScreen || index == windowedDriverIndex))
        return false;
    if (!CanSurfaceChange()) {
        // What a setting asks for holds from the next frame on.
        mustReopen = mustReopen || index == PresentDriver;
        return false;
    }
    const int chosen = index == PresentDriver ? driverIndex : ChooseDriver(index);
    QXRasterizerDriver* const newDriver = manager->GetDriver(chosen);
    if (newDriver == nullptr || (!isFullScreen && (newDriver->GetDescription().surfaceFlags &
                                                   QXRasterizerSurfaceFlags::Windowed) == 0))
        return false;

    const RedirectionPause pause(*this);
    // Copied with the full-screen flag before the release, which resets that flag.
    const QXSurfaceRequest request{
        surface.x,    surface.y, surface.width,     surface.height,     surface.colorBits,
        isFullScreen, 0,         surface.depthBits, surface.stencilBits};
    const int interval = rasterizer->GetPresentationInterval();
    QXRasterizerDriver* const formerDriver = driver;
    ReleaseRasterizerContext();
    isBusy = true;
    QXRasterizerContext* opened = OpenRasterizer(*newDriver, request, interval);
    const bool isSwitched = opened != nullptr;
    // If the new driver refuses, the former one gets the same request. The method then returns
    // false although a surface is open again.
    if (!isSwitched)
        opened = OpenRasterizer(*formerDriver, request, interval);
    isBusy = false;
    if (opened == nullptr) {
        // Neither driver could open the surface. From full screen, the window is restored and
        // tried; a context in a window stays without a rasterizer until a later call opens one.
        if (request.fullScreen) {
            ReturnToWindow();
            GetContext()->DispatchPostFullscreen(0, this);
        }
        return false;
    }

    driver = isSwitched ? newDriver : formerDriver;
    isFullScreen = request.fullScreen;
    if (isSwitched) {
        driverIndex = chosen;
        if (!isFullScreen)
            windowedDriverIndex = chosen;
    }
    TakeRasterizer(opened);
    return isSwitched;
}

/// Opens the surface that the window had last.
QXResult RQXRenderContext::OpenInWindow(int wantedDriver)
{
    const JxIntRect rectangle = JxIntRect::FromSize(windowedSurface.x, windowedSurface.y,
                                                    windowedSurface.width, windowedSurface.height);
    // Create refuses while a rasterizer exists, so the old one must have been released before.
    const QXResult result = Create(window, wantedDriver, &rectangle, false, windowedSurface.colorBits,
                                   windowedSurface.depthBits, windowedSurface.stencilBits, 0);
    scene.UpdateViewRect(false, 0);
    return result;
}

// Full screen

/// Puts the window back to where it stood and opens the surface there.
void RQXRenderContext::ReturnToWindow()
{
    if (windowedPlace.has_value())
        PutBack(window, windowedParent, *windowedPlace);
    // An empty place means that no return to a window is pending. Create relies on this to
    // recognize a start in full screen.
    windowedPlace.reset();
    OpenInWindow(windowedDriverIndex);
}

QXResult RQXRenderContext::EnterFullScreen(int width, int height, int colorBits, int wantedDriver,
                                           int refreshRate)
{
    if (isFullScreen)
        return QXResults::AlreadyFullscreen;
    if (rasterizer == nullptr || !CanSurfaceChange())
        return QXResults::InvalidRenderContext;
    const RedirectionPause pause(*this);
    // Create stores the parent when it detaches the window, but it can fail before that point. The
    // copy makes sure that ReturnToWindow has the right one.
    SystemWindow* const parent = JxParentWindow(window);
    windowedPlace = PlaceInParent(window);
    // Carries the interval over to the next opening, in Create; the next presentation sets the
    // member back to -1.
    refreshInterval = rasterizer->GetPresentationInterval();
    ReleaseRasterizerContext();
    GetContext()->DispatchPreFullscreen(1, this);

    const JxIntRect screen{0, 0, width, height};
    const QXResult result = Create(window, wantedDriver, &screen, true, colorBits, 0, 0, refreshRate);
    if (result != QXResults::Ok) {
        windowedParent = parent;
        ReturnToWindow();
        GetContext()->DispatchPostFullscreen(0, this);
        return result;
    }
    GetContext()->DispatchPostFullscreen(1, this);
    scene.UpdateViewRect(true, 0);
    // Both back buffers may show what was there before.
    ClearBuffers(QXRenderOptions::ClearAll, 0);
    // Options of 0 stand for the context's own, so this presents only if those contain Present.
    BackToFront(0);
    ClearBuffers(QXRenderOptions::ClearAll, 0);
    return QXResults::Ok;
}

QXResult RQXRenderContext::LeaveFullScreen()
{
    if (!isFullScreen)
        return QXResults::Ok;
    if (!CanSurfaceChange())
        return QXResults::InvalidRenderContext;
    const RedirectionPause pause(*this);
    GetContext()->DispatchPreFullscreen(0, this);
    // Asked before the release, after which there is no rasterizer to ask.
    refreshInterval = rasterizer->GetPresentationInterval();
    ReleaseRasterizerContext();
    ReturnToWindow();
    GetContext()->DispatchPostFullscreen(0, this);
    return rasterizer != nullptr ? QXResults::Ok : QXResults::CannotCreateRenderContext;
}

// The window

QXResult RQXRenderContext::ResizeWindow(int x, int y, int width, int height, std::uint32_t flags)
{
    if (isBusy)
        return QXResults::InvalidRenderContext;
    if (rasterizer == nullptr) {
        // A context without a surface gets one first, in the window. A width or height of 0 stands
        // for the client area, here as well as below.
        const JxIntRect rectangle = JxIntRect::FromSize(x, y, width, height);
        Create(window, windowedDriverIndex, width != 0 && height != 0 ? &rectangle : nullptr, false, -1, -1,
               -1, 0);
        if (rasterizer == nullptr)
            return QXResults::InvalidRenderContext;
    }
    if (isFullScreen)
        return QXResults::AlreadyFullscreen;

    // Needed before surface and viewport are written: during a redirection the view in force is
    // that of the texture, and ending it puts back the window's.
    const RedirectionPause pause(*this);
    const bool isSized = width != 0 && height != 0;
    if ((flags & ResizeFlags::KeepPosition) == 0) {
        surface.x = x;
        surface.y = y;
    }
    if ((flags & ResizeFlags::KeepSize) == 0) {
        if (!isSized) {
            const JxIntRect client = ClientRectangleOf(window);
            width = client.right - client.left;
            height = client.bottom - client.top;
        }
        surface.width = width;
        surface.height = height;
        viewport = {0, 0, width, height, viewport.minDepth, viewport.maxDepth};
        // The projection depends on the shape of the view and has to be computed anew.
        isProjectionCurrent = false;
    }
    const bool isResized =
        rasterizer->ResizeSurface(surface.x, surface.y, surface.width, surface.height, flags);
    scene.UpdateViewRect(false, 0);
    // A resize that fails is an error for a size that was asked for; when the size was left to the
    // window, the result is Ok.
    return isResized || !isSized ? QXResults::Ok : QXResults::OutOfMemory;
}

QXResult RQXRenderContext::SetWindowRectangle(const JxRect& rectangle, std::uint32_t flags)
{
    // The casts cut off fractions one by one: a left of 10.6 and a right of 20.4 give x 10 and a
    // width of 9.
    return ResizeWindow(static_cast<int>(rectangle.left), static_cast<int>(rectangle.top),
                        static_cast<int>(rectangle.Width()), static_cast<int>(rectangle.Height()), flags);
}

void RQXRenderContext::GetWindowRectangle(JxRect& out, bool onScreen) const
{
    // The corner alone is converted, and the size is added to it afterwards in pixels.
    JxVec2 corner{static_cast<float>(surface.x), static_cast<float>(surface.y)};
    if (onScreen)
        ClientToScreenPoint(corner);
    out = {corner.x, corner.y, corner.x + static_cast<float>(surface.width),
           corner.y + static_cast<float>(surface.height)};
}

template <class Convert>
static bool ConvertPoint(const SystemWindow* window, JxVec2& point, Convert convert)
{
    // Fractions are lost on the way, so 12.7 goes in as 12. The point is written back even if the
    // conversion fails, which the return value tells.
    int x = static_cast<int>(point.x);
    int y = static_cast<int>(point.y);
    const bool isConverted = convert(window, x, y);
    point = {static_cast<float>(x), static_cast<float>(y)};
    return isConverted;
}

bool RQXRenderContext::ScreenToClientPoint(JxVec2& point) const
{
    return ConvertPoint(window, point, JxScreenToClientPoint);
}

bool RQXRenderContext::ClientToScreenPoint(JxVec2& point) const
{
    return ConvertPoint(window, point, JxClientToScreenPoint);
}

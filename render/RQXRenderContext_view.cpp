/*
 * Turns the viewport and projection of a render context into rasterizer state, and screen points
 * back into the view's space. UpdateProjection is the centre: it builds the matrix from the
 * viewport's aspect, applies both and, if wanted, lays out the 2D entities for the present
 * surface. Methods that only store a viewport leave that to a later update. The two screen
 * conversions share NormaliseScreenPoint and end on the near plane.
 */
#include "Sources/QXEngineContext.h"
#include "entities/RQXCamera.h"
#include "entities/sprites/RQX2dEntity.h"
#include "mathlib/math/JxTransform.h"
#include "render/RQXRenderContext.h"

JxMat4 QXViewProjection::BuildMatrix(float aspect) const
{
    return isPerspective ? JxMat4::MakeProjection(viewAngle, aspect, nearClip, farClip)
                         : JxMat4::MakeOrthoProjection(orthoZoom, aspect, nearClip, farClip);
}

/// Corner and size in whole pixels; the depths stay.
static QXViewport ViewportOf(const JxRect& rectangle, const QXViewport& former)
{
    // The casts cut off fractions, and the size is cut by itself: a rectangle from 10.6 to 20.4
    // gives x = 10 and width = 9.
    return {static_cast<int>(rectangle.left),
            static_cast<int>(rectangle.top),
            static_cast<int>(rectangle.Width()),
            static_cast<int>(rectangle.Height()),
            former.minDepth,
            former.maxDepth};
}

void RQXRenderContext::SetViewRectangle(const JxRect& rectangle)
{
    viewport = ViewportOf(rectangle, viewport);
    UpdateProjection(true);
}

void RQXRenderContext::GetViewRectangle(JxRect& out) const
{
    out = {static_cast<float>(viewport.x), static_cast<float>(viewport.y),
           static_cast<float>(viewport.x + viewport.width), static_cast<float>(viewport.y + viewport.height)};
}

bool RQXRenderContext::TakeViewport(const QXViewport& newViewport)
{
    if (newViewport.x == viewport.x && newViewport.y == viewport.y && newViewport.width == viewport.width &&
        newViewport.height == viewport.height)
        return false;
    viewport = newViewport;
    return true;
}

void RQXRenderContext::ApplyViewport(const JxRect& rectangle)
{
    if (rasterizer != nullptr)
        rasterizer->ApplyViewport(ViewportOf(rectangle, rasterizer->GetViewport()));
}

bool RQXRenderContext::UpdateProjection(bool force)
{
    // Callers that changed viewport or surface directly pass force, as the flag knows nothing of
    // such a change.
    if (!force && isProjectionCurrent)
        return true;
    if (rasterizer == nullptr)
        return false;
    // A window may be closed to nothing for a while.
    const float aspect = viewport.width > 0 && viewport.height > 0
                             ? static_cast<float>(viewport.width) / static_cast<float>(viewport.height)
                             : 1.0f;
    rasterizer->SetTransform(QXTransformKind::Projection, projection.BuildMatrix(aspect));
    rasterizer->ApplyViewport(viewport);
    isProjectionCurrent = true;
    if (follows2dPlacement)
        Place2dEntities();
    return true;
}

/// The 2D roots fill the window, and what stands in them follows. So do entities that stand nowhere. While
/// the window is closed to nothing, they wait for its next size.
void RQXRenderContext::Place2dEntities()
{
    RQX2dEntity* const front = Get2dRoot(false);
    if (front == nullptr || surface.width == 0 || surface.height == 0)
        return;
    JxRect before;
    // The front root still has the rectangle of the last layout, so this must be read before the
    // roots are set below.
    front->GetScreenRect(before);
    const JxRect now{0.0f, 0.0f, static_cast<float>(surface.width), static_cast<float>(surface.height)};
    const JxArray<QXObject*> entities = GetContext()->ListObjectsOfClass(QXClassIds::Entity2d, true);
    for (QXObject* object : entities) {
        auto* const entity = static_cast<RQX2dEntity*>(object);
        // The roots get their rectangle below, and an entity with a holder follows that one;
        // moving it here as well would shift it twice.
        if (entity != front && entity != Get2dRoot(true) && entity->GetHolder() == nullptr)
            entity->FollowParent(before, now);
    }
    for (const bool background : {true, false}) {
        if (RQX2dEntity* root = Get2dRoot(background))
            root->SetScreenRect(now);
    }
}

void RQXRenderContext::SetSubViewProjection(const JxRect& pixels, const JxMat4& wholeProjection)
{
    // Needs a rasterizer and a part with some width and height, since both are divisors below.
    rasterizer->ApplyViewport(ViewportOf(pixels, rasterizer->GetViewport()));
    JxRect whole;
    GetViewRectangle(whole);
    // Stretches the part to the whole of the clip space.
    JxMat4 stretch;
    // For the left half of an 800 by 600 view, the scale is 800 / 400 = 2 and the shift 2 * (400 -
    // 200) / 400 = 1, so x from -1 to 0 becomes -1 to 1. The y shift has its sign turned, because
    // pixels count downward.
    stretch[0][0] = whole.Width() / pixels.Width();
    stretch[1][1] = whole.Height() / pixels.Height();
    stretch[3][0] = 2.0f * (whole.MidX() - pixels.MidX()) / pixels.Width();
    stretch[3][1] = 2.0f * (pixels.MidY() - whole.MidY()) / pixels.Height();
    JxMat4 matrix;
    rasterizer->SetTransform(QXTransformKind::Projection,
                             JxMultiplyMatrices(matrix, stretch, wholeProjection));
}

void RQXRenderContext::AttachViewpointToCamera(RQXCamera* camera)
{
    if (camera == nullptr)
        return;
    scene.SetCamera(camera);
    if (RQX3dEntity* viewpoint = Viewpoint())
        viewpoint->SetWorldTransform(camera->GetWorldTransform());
    if ((camera->GetEntityFlags() & QX3dEntityFlags::KeepsViewRectangle) != 0)
        viewport = {0, 0, surface.width, surface.height, viewport.minDepth, viewport.maxDepth};
}

// From the screen into the scene

/// Into a frame in which the width of the view goes from -1 to 1; y grows upward in the same unit.
bool RQXRenderContext::NormaliseScreenPoint(const JxVec2& point, bool onScreen, JxVec2& out) const
{
    if (rasterizer == nullptr || viewport.width <= 0)
        return false;
    JxVec2 place = point;
    if (onScreen)
        ScreenToClientPoint(place);
    JxRect view;
    GetViewRectangle(view);
    const float halfWidth = view.Width() / 2;
    // In a view of 800 by 600 with both corners at 0, the client point (600, 0) gives x = (600 -
    // 400) / 400 = 0.5 and y = 300 / 400 = 0.75. Both use half the width, so the top edge is at 1
    // only in a square view.
    out = {(place.x - static_cast<float>(surface.x) - view.MidX()) / halfWidth,
           (view.MidY() - (place.y - static_cast<float>(surface.y))) / halfWidth};
    return true;
}

bool RQXRenderContext::ScreenToViewpoint(const JxVec2& point, JxVec3& out, bool onScreen) const
{
    JxVec2 place;
    if (!NormaliseScreenPoint(point, onScreen, place))
        return false;
    // Perspective takes the matrix that the rasterizer has now, so the projection must be up to
    // date. Without perspective the zoom is divided out: at a zoom of 0.1, a place of 0.5 is 5
    // units from the middle.
    if (projection.isPerspective)
        JxUnprojectAtDepth(rasterizer->GetProjectionMatrix(), place, projection.nearClip, out);
    else
        out = {place.x / projection.orthoZoom, place.y / projection.orthoZoom, projection.nearClip};
    return true;
}

bool RQXRenderContext::ScreenToCamera(const JxVec2& point, JxVec3& out, const RQXCamera& camera,
                                      bool onScreen) const
{
    JxVec2 place;
    if (!NormaliseScreenPoint(point, onScreen, place))
        return false;
    // Built from the camera itself, so it needn't be the one that the view shows.
    if (camera.GetProjectionKind() == RQXCamera::Perspective) {
        JxMat4 matrix;
        camera.BuildProjection(matrix);
        JxUnprojectAtDepth(matrix, place, camera.GetNearClip(), out);
    } else {
        out = {place.x / camera.GetOrthoZoom(), place.y / camera.GetOrthoZoom(), camera.GetNearClip()};
    }
    return true;
}

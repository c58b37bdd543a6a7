/*
 * Finds what lies under a point or within a rectangle of the picture. PickAt asks PickInSubViews
 * and, where that decides nothing, PickInScene; Pick2dAt answers for the 2D entities. The 3D
 * search sends a ray from the viewpoint through the point and keeps the nearest hit, with PickLine
 * adding lines that a ray would hardly meet. PickRectangle sends no rays but compares the
 * rectangle with extents on the screen. The answers rest on what drawing has left in subViews,
 * drawnObjects and viewportsOf2d.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/QXScopedValue.h"
#include "Sources/objects/QXObjectCast.h"
#include "behavior/scenes/QXScene.h"
#include "entities/RQXCamera.h"
#include "entities/sprites/RQX2dEntity.h"
#include "entities/sprites/RQXSprite3D.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/math/JxIntersect.h"
#include "render/RQXRenderContext.h"

#include <cmath>
#include <limits>
#include <unordered_map>
#include <vector>

namespace {

struct Segment
{
    JxVec3 origin;
    JxVec3 end;
};

enum class Overlap
{
    None,
    Inside,
    Partial,
};

/// How the first rectangle lies to the second one.
Overlap ClassifyRectOverlap(const JxRect& a, const JxRect& b)
{
    // Rectangles that merely touch are treated by side. With a from 10 to 20, a b from 0 to 10
    // gives None, while a b from 20 to 30 still counts as Partial.
    if (b.right <= a.left || b.left > a.right || b.bottom <= a.top || b.top > a.bottom)
        return Overlap::None;
    const bool isInside = a.left >= b.left && a.right <= b.right && a.top >= b.top && a.bottom <= b.bottom;
    return isInside ? Overlap::Inside : Overlap::Partial;
}

/// From an eye through the point of a window that stands at the same fractions as the point of the view.
Segment ThroughWindow(const JxVec3& eye, const RQX3dEntity& window, const JxVec2& point, const JxRect& view,
                      float farClip)
{
    // In a view from 0 to 200, a point at 50 lies at a quarter of the width; on a box from -1 to 1
    // that is -0.5. The view's y runs downwards and the box's upwards, so y is taken off the upper
    // edge.
    const JxBox& box = window.GetOwnLocalBox();
    const JxVec3 onWindow{box.min.x + (box.max.x - box.min.x) * (point.x - view.left) / view.Width(),
                          box.max.y - (box.max.y - box.min.y) * (point.y - view.top) / view.Height(), 0.0f};
    JxVec3 target;
    window.PointToFrame(target, onWindow);
    return {eye, eye + JxNormalizeVec3(target - eye) * farClip};
}

/// From a camera through a point of the view that it gives.
Segment ThroughCamera(const RQXCamera& camera, const JxVec2& point, const JxRect& view)
{
    const JxMat4& frame = camera.GetWorldTransform();
    if (const RQX3dEntity* window = camera.GetWindow())
        return ThroughWindow(frame.GetRow(3), *window, point, view, camera.GetFarClip());
    // Both parts are divided by the width, which keeps the scale equal in both directions. In a
    // view of 800 by 600, the upper left corner becomes (-1, 0.75).
    const JxVec2 place{(point.x - view.MidX()) * 2 / view.Width(),
                       (view.MidY() - point.y) * 2 / view.Width()};
    const JxVec3 x = frame.GetRow(0);
    const JxVec3 y = frame.GetRow(1);
    const JxVec3 z = frame.GetRow(2);
    if (camera.GetProjectionKind() != RQXCamera::Perspective) {
        // Without perspective the rays are parallel, so the point shifts the origin and not the
        // direction. A zoom of 2 halves the shift.
        const JxVec3 origin =
            frame.GetRow(3) + x * (place.x / camera.GetOrthoZoom()) + y * (place.y / camera.GetOrthoZoom());
        return {origin, origin + z * camera.GetFarClip()};
    }
    // The view angle spans the width. At 90 degrees the slope is 1, and the corner (-1, 0.75)
    // gives the direction z - x + 0.75 y before it is brought to length 1.
    const float slope = std::tan(camera.GetViewAngle() / 2);
    const JxVec3 direction = JxNormalizeVec3(z + x * (place.x * slope) + y * (place.y * slope));
    return {frame.GetRow(3), frame.GetRow(3) + direction * camera.GetFarClip()};
}

bool MayBePicked(const RQX3dEntity* entity, bool includeUnpickable)
{
    return entity != nullptr && entity->IsShown() && (includeUnpickable || entity->IsPickEnabled());
}

/// Keeps the nearest of the hits.
class NearestHit
{
public:
    /// Takes the frame that is looked from.
    NearestHit(QXRayHit& hit, const JxMat4& view) : nearest(hit), view(view)
    {
        // The first real hit is nearer than this and gets taken. The entity in the caller's hit
        // isn't touched until then.
        nearest.distance = std::numeric_limits<float>::max();
    }

    /// `ray` lies in the world; the entity is asked in the frame of the reference, or in the world for null.
    void Test(RQX3dEntity& entity, const Segment& ray, const Segment& rayInReference,
              const RQX3dEntity* reference, std::uint32_t flags)
    {
        // Another view may have been drawn since.
        if (auto* sprite = QXCastObject<RQXSprite3D>(&entity, QXClassIds::Sprite3d))
            sprite->FaceViewpoint(view);
        // The box is tested in the world and sorts out entities before their own intersection test
        // is called.
        QXRayHit hit;
        // The points of a cloud are found from a distance, which its box doesn't include.
        if ((QXObjectDerivesFrom(&entity, QXClassIds::PointCloud) ||
             JxRayHitsBox({ray.origin, ray.end - ray.origin}, entity.GetBox(false))) &&
            entity.IntersectRay(rayInReference.origin, rayInReference.end, &hit, reference, flags) != 0)
            Take(entity, hit);
    }
    void Take(RQX3dEntity& entity, const QXRayHit& hit)
    {
        // At equal distances the earlier hit stays. The entity is filled in here, because the hits
        // of PickLine come without one.
        if (hit.distance < nearest.distance) {
            nearest = hit;
            nearest.entity = &entity;
        }
    }

private:
    QXRayHit& nearest;
    const JxMat4& view;
};

} // namespace

/// The first line of the entity's mesh that passes the place within a few pixels.
bool RQXRenderContext::PickLine(RQX3dEntity& entity, const JxVec2& place, QXRayHit& hit)
{
    constexpr float Reach = 10.0f; // pixels

    QXMesh* const mesh = entity.GetActiveMesh();
    if (mesh == nullptr || (mesh->GetMeshFlags() & QXMeshFlags::Visible) == 0 || mesh->GetLineCount() == 0 ||
        mesh->GetVertexCount() == 0)
        return false;
    entity.RestorePose();
    std::vector<JxVec4> screen(static_cast<std::size_t>(mesh->GetVertexCount()));
    const QXVertexArray<JxVec3> positions = mesh->GetPositionArray();
    QXTransformVerticesData request;
    request.positions = positions;
    request.screenPositions = {screen.data(), sizeof(JxVec4)};
    TransformPoints(mesh->GetVertexCount(), request, &entity);

    for (int i = 0; i < mesh->GetLineCount(); ++i) {
        int a = 0;
        int b = 0;
        mesh->GetLine(i, a, b);
        // The ends index both `screen` and `positions`, so a line with an end outside the vertices
        // is passed over.
        if (a < 0 || b < 0 || a >= mesh->GetVertexCount() || b >= mesh->GetVertexCount())
            continue;
        const JxVec4& from = screen[static_cast<std::size_t>(a)];
        const JxVec4& to = screen[static_cast<std::size_t>(b)];
        const JxVec2 line{to.x - from.x, to.y - from.y};
        const JxVec2 offset{place.x - from.x, place.y - from.y};
        const float squaredLength = line.x * line.x + line.y * line.y;
        // A line of length zero on the screen gives 0 / 0 here. The comparisons below are false
        // for the resulting NaN, and since they are written as a negated whole, the line is
        // skipped.
        const float along = (offset.x * line.x + offset.y * line.y) / squaredLength;
        // This is the distance from the line times its length, so comparing squares saves the
        // root. For a line from (0, 0) to (100, 0) and the place (50, 8), it is -800: 640000
        // against a limit of 1000000, a hit.
        const float across = offset.x * line.y - offset.y * line.x;
        // What lies behind the viewpoint has a negative w.
        if (!(from.w > 0.0f && to.w > 0.0f && along > 0.0f && along < 1.0f &&
              across * across <= Reach * Reach * squaredLength))
            continue;
        // Equal steps on the screen are longer the farther away they are.
        const float fraction = along * to.w / (from.w + along * (to.w - from.w));
        // The fraction treats w as the reciprocal of the depth. With w 1 at the near end and 0.5
        // at the far one, the middle on the screen gives 0.5 * 0.5 / 0.75, a third of the way. The
        // point is in the entity's own frame.
        hit.point = positions[a] + (positions[b] - positions[a]) * fraction;
        return true;
    }
    return false;
}

RQX3dEntity* RQXRenderContext::PickAt(const JxVec2& point, QXPickResult* out, bool includeUnpickable)
{
    QXPickResult result;
    if (rasterizer != nullptr && viewport.width > 0 && viewport.height > 0) {
        // `point` is relative to the window and `place` to the surface in it. Both are handed on,
        // since ScreenToViewpoint is given the first and the view rectangles are compared with the
        // second.
        const JxVec2 place{point.x - static_cast<float>(surface.x), point.y - static_cast<float>(surface.y)};
        JxRect view;
        GetViewRectangle(view);
        const bool isDecided =
            DrawsForWindow() && PickInSubViews(point, place, result.hit, includeUnpickable);
        if (!isDecided && view.ContainsPoint(place))
            PickInScene(point, place, result.hit, includeUnpickable);
    }
    result.entity = result.hit.entity;
    // The 2D entities are searched just for a caller that takes the full result; the return value
    // is the 3D entity in both cases.
    if (out != nullptr) {
        result.entity2d = Pick2dAt(point, includeUnpickable);
        *out = result;
    }
    return result.entity;
}

/// True when the views within the picture decide what lies there, if anything.
bool RQXRenderContext::PickInSubViews(const JxVec2& point, const JxVec2& place, QXRayHit& hit,
                                      bool includeUnpickable)
{
    JxRect present;
    GetViewRectangle(present);
    // From the last view to the first, because a view drawn later lies on top of the earlier ones.
    for (int i = subViews.Count() - 1; i >= 0; --i) {
        const SubView& view = subViews[i];
        if (!view.view.ContainsPoint(place) || view.camera == nullptr)
            continue;
        if (isFrameOver && view.camera == AttachedCamera() && view.view == present) {
            // The scene itself can answer for the view drawn last, and finds lines, too.
            PickInScene(point, place, hit, includeUnpickable);
        } else {
            const Segment ray = ThroughCamera(*view.camera, place, view.view);
            // This starts over at the greatest distance. No hit is lost by that, as the loop goes
            // on to another view only while no entity has been found.
            NearestHit nearest(hit, view.camera->GetWorldTransform());
            for (RQX3dEntity* entity : view.entities) {
                if (MayBePicked(entity, includeUnpickable))
                    nearest.Test(*entity, ray, ray, nullptr, QXRayFlags::Segment);
            }
        }
        // What is below a view with a background of its own can't be seen.
        if (hit.entity != nullptr || (view.options & QXRenderOptions::ClearColor) != 0)
            return true;
    }
    return false;
}

void RQXRenderContext::PickInScene(const JxVec2& point, const JxVec2& place, QXRayHit& hit,
                                   bool includeUnpickable)
{
    const RQX3dEntity* const viewpoint = Viewpoint();
    JxVec3 onNearPlane;
    if (viewpoint == nullptr || !ScreenToViewpoint(point, onNearPlane))
        return;
    // In the viewpoint's frame, a perspective ray starts at the eye, (0, 0, 0); a parallel one
    // starts beside it, straight behind the point on the near plane. With perspective, a near
    // point of (0.1, 0, 1) puts the end at (100, 0, 1000).
    const JxVec3 start = projection.isPerspective ? JxVec3{} : JxVec3{onNearPlane.x, onNearPlane.y, 0.0f};
    // Far from the origin, a short ray would lose its direction by rounding.
    const Segment inView{start, start + (onNearPlane - start) * 1000.0f};
    const RQX3dEntity* const cameraWindow = GetCameraWindow();
    // The ray is held twice: `ray` in the world for the boxes and the distances of lines, `inView`
    // in the viewpoint's frame for the entities' own tests. Through a camera window, the world ray
    // serves for both.
    Segment ray;
    if (cameraWindow != nullptr) {
        JxRect view;
        GetViewRectangle(view);
        ray = ThroughWindow(viewpoint->GetWorldTransform().GetRow(3), *cameraWindow, place, view,
                            projection.farClip);
    } else {
        viewpoint->PointToFrame(ray.origin, inView.origin);
        viewpoint->PointToFrame(ray.end, inView.end);
    }

    NearestHit nearest(hit, viewpoint->GetWorldTransform());
    const JxArray<QXObject*> entities = GetContext()->ListObjectsOfClass(QXClassIds::Entity3d, true);
    for (QXObject* object : entities) {
        auto* const entity = static_cast<RQX3dEntity*>(object);
        if (!MayBePicked(entity, includeUnpickable) ||
            !entity->BelongsToScene(GetContext()->GetCurrentScene()) ||
            (entity->GetContextMask() != 0 && !ContainsObject(entity))) // only others show it
            continue;
        if (QXRayHit lineHit; PickLine(*entity, place, lineHit)) {
            JxVec3 inWorld;
            entity->PointToFrame(inWorld, lineHit.point);
            // PickLine leaves the distance open. It is measured in the world from the origin of
            // the ray, so that a line can compete with the other hits.
            lineHit.distance = JxLengthVec3(inWorld - ray.origin);
            nearest.Take(*entity, lineHit);
        }
        if (cameraWindow != nullptr)
            nearest.Test(*entity, ray, ray, nullptr, QXRayFlags::Segment);
        else
            nearest.Test(*entity, ray, inView, viewpoint, 0);
    }
}

RQX2dEntity* RQXRenderContext::Pick2dAt(const JxVec2& point, bool includeUnpickable)
{
    const JxVec2 place{point.x - static_cast<float>(surface.x), point.y - static_cast<float>(surface.y)};
    // The foreground is asked first, since it covers the background.
    for (const bool background : {false, true}) {
        RQX2dEntity* const root = Get2dRoot(background);
        const QXViewport shown = DrawsForWindow() ? viewportsOf2d[background] : viewport;
        if (root == nullptr || shown.width == 0)
            continue;
        // During the search the context has the viewport that belongs to this group of 2D
        // entities. The scope puts the former one back, also on the early return.
        const QXScopedValue<QXViewport> drawn(viewport, shown);
        if (RQX2dEntity* found = root->FindUnderPoint(*this, place, includeUnpickable))
            return found;
    }
    return nullptr;
}

JxArray<RQXRenderObject*> RQXRenderContext::PickRectangle(const JxRect& rectangle, bool fullyInside) const
{
    const auto x = static_cast<float>(surface.x);
    const auto y = static_cast<float>(surface.y);
    // The corners may come in either order: a selection dragged from (300, 200) to (100, 50)
    // becomes 100 to 300 by 50 to 200, less the surface's corner.
    const JxRect selected{
        std::min(rectangle.left, rectangle.right) - x, std::min(rectangle.top, rectangle.bottom) - y,
        std::max(rectangle.left, rectangle.right) - x, std::max(rectangle.top, rectangle.bottom) - y};
    JxArray<RQXRenderObject*> picked;
    const auto test = [&](RQXRenderObject& object, const JxRect& extents) {
        const Overlap overlap = ClassifyRectOverlap(extents, selected);
        if (overlap == Overlap::Inside || (overlap == Overlap::Partial && !fullyInside))
            picked.PushBack(&object);
    };

    std::unordered_map<const QXObject*, JxRect> extents;
    // An entity that was drawn more than once keeps its last extents. The stored pointers serve as
    // keys here and aren't followed; the entities themselves come from the scene's list.
    for (const DrawnObject& drawn : drawnObjects)
        extents[drawn.entity] = drawn.extents;
    for (QXObject* object : scene.GetEntities()) {
        auto* const entity = static_cast<RQX3dEntity*>(object);
        const auto drawn = extents.find(entity);
        if (drawn != extents.end() && !entity->HasObjectFlags(QXObjectFlags::InterfaceObject) &&
            entity->IsPickEnabled())
            test(*entity, drawn->second);
    }
    // The 2D entities follow the 3D ones in the result, those of the background first.
    for (const bool background : {true, false}) {
        const RQX2dEntity* const root = Get2dRoot(background);
        RQX2dEntity* entity = root != nullptr ? root->NextInHierarchy2D(nullptr) : nullptr;
        for (; entity != nullptr; entity = root->NextInHierarchy2D(entity)) {
            JxRect source;
            JxRect screen;
            entity->GetDrawRects(source, screen);
            if (!entity->HasObjectFlags(QXObjectFlags::WorkingObject) && entity->GetDrawOrder() >= 0 &&
                !screen.IsAllZero() && entity->IsShown() && !entity->IsHiddenByAncestor())
                test(*entity, screen);
        }
    }
    return picked;
}

/*
 * Keeps the lists of objects that a render context shows, and carries its camera over to the
 * viewpoint, from which the rasterizer gets its matrices. The viewpoint and the background
 * material are engine objects held by id and looked up at each use, while the camera and the lists
 * are plain pointers that have to be dropped before their objects go. In a frame,
 * PrepareFrameCamera moves the viewpoint and settles projection and viewport, and
 * PrepareCameraMatrices then hands the result and the lights to the rasterizer. What was last
 * taken from the camera stays in cameraView, so an unchanged camera costs no new projection.
 */
#include "render/scene/RenderedScene.h"

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "entities/RQXCamera.h"
#include "entities/RQXLight.h"
#include "entities/sprites/RQX2dEntity.h"
#include "geometry/material/QXMaterial.h"
#include "render/RQXRenderContext.h"
#include "render/rasterizer/QXRenderStates.h"

namespace {

constexpr std::uint32_t OwnObjectFlags = QXObjectFlags::WorkingObject | QXObjectFlags::InterfaceObject |
                                         QXObjectFlags::NeverSaved | QXObjectFlags::SurvivesClearAll;
// Stands in for a near clip of zero or less, with which a perspective projection cannot spread its
// depths.
constexpr float SmallestNearClip = 0.1f;

} // namespace

RenderedScene::RenderedScene(RQXRenderContext& owner) : owner(owner)
{
    QXEngineContext* const context = owner.GetContext();
    // Both ids then stay 0, and the accessors give null for want of a context.
    if (context == nullptr)
        return;
    if (QXObject* viewpointObject =
            context->CreateObject(QXClassIds::Entity3d, "InternalRenderedSceneViewPoint")) {
        viewpointObject->AddObjectFlags(OwnObjectFlags);
        viewpointEntity = viewpointObject->GetId();
        // Listed directly and not through AddObject. Reset empties this list too, but leaves the
        // id in viewpointEntity.
        entities.PushBack(viewpointObject);
    }
    if (auto* material =
            static_cast<QXMaterial*>(context->CreateObject(QXClassIds::Material, "Background Material"))) {
        material->AddObjectFlags(OwnObjectFlags);
        backgroundMaterial = material->GetId();
        // With all four colours black, neither lights nor ambient light can brighten the
        // background.
        constexpr JxColor black{0.0f, 0.0f, 0.0f, 1.0f};
        material->SetDiffuse(black);
        material->SetAmbient(black);
        material->SetSpecular(black);
        material->SetEmissive(black);
    }
}

RenderedScene::~RenderedScene()
{
    QXEngineContext* const context = owner.GetContext();
    if (context == nullptr || context->IsClearingAll())
        return;
    for (const QXObjectId id : {viewpointEntity, backgroundMaterial}) {
        // Either object may be gone already, so each id is looked up by itself and a null is
        // passed over.
        if (QXObject* object = context->GetObject(id))
            context->DestroyObject(object);
    }
}

QXMaterial* RenderedScene::BackgroundMaterial() const
{
    // The class check turns away an id that now belongs to an object of another class. Another
    // material with the same id would pass, which is why DropPendingDeletions sets the id to 0 in
    // time.
    const QXEngineContext* const context = owner.GetContext();
    return context != nullptr
               ? QXCastObject<QXMaterial>(context->GetObject(backgroundMaterial), QXClassIds::Material)
               : nullptr;
}

RQX3dEntity* RenderedScene::Viewpoint() const
{
    const QXEngineContext* const context = owner.GetContext();
    return context != nullptr
               ? QXCastObject<RQX3dEntity>(context->GetObject(viewpointEntity), QXClassIds::Entity3d)
               : nullptr;
}

// Objects

void RenderedScene::AddObject(RQXRenderObject& object)
{
    // A camera or light ends up in two lists, a 2D entity in entities2d alone, and an object of
    // other classes in none.
    if (QXObjectDerivesFrom(&object, QXClassIds::Entity3d)) {
        entities.PushBack(&object);
        if (QXObjectDerivesFrom(&object, QXClassIds::Camera))
            cameras.PushBack(&object);
        else if (QXObjectDerivesFrom(&object, QXClassIds::Light))
            lights.PushBack(&object);
    } else if (auto* entity = QXCastObject<RQX2dEntity>(&object, QXClassIds::Entity2d)) {
        entities2d.PushBack(entity);
        if (entity->GetParent2D() == nullptr)
            entity->SetParent2D(nullptr); // into the list of its layer's root
    }
}

void RenderedScene::RemoveObject(RQXRenderObject& object)
{
    // Tries all four lists instead of asking for the class, since a camera or light stands in two
    // of them.
    for (QXObjectPtrArray* list : {&entities, &cameras, &lights, &entities2d})
        list->EraseValue(&object);
    // Later frames would follow the pointer. The old cameraView may stay, because SetCamera
    // empties it when the next camera comes.
    if (camera == &object)
        camera = nullptr;
    if (auto* entity = QXCastObject<RQX2dEntity>(&object, QXClassIds::Entity2d))
        LeaveRootList(*entity);
}

/// Unless another render context still shows the entity.
void RenderedScene::LeaveRootList(RQX2dEntity& entity) const
{
    // The mask has to be without this context by now, so Reset calls LeaveContext first. An entity
    // with a parent stays where it is, as it hangs on the parent and not on the root.
    if (entity.GetParent2D() == nullptr && entity.GetContextMask() == 0)
        entity.LeaveHolder();
}

void RenderedScene::Reset()
{
    // Without a context, or while it clears everything, the pointers are dropped without being
    // followed.
    if (owner.GetContext() != nullptr && !owner.GetContext()->IsClearingAll()) {
        for (QXObject* object : entities)
            static_cast<RQXRenderObject*>(object)->LeaveContext(&owner);
        for (QXObject* object : entities2d) {
            auto* const entity = static_cast<RQX2dEntity*>(object);
            entity->LeaveContext(&owner);
            LeaveRootList(*entity);
        }
    }
    for (QXObjectPtrArray* list : {&entities, &cameras, &lights, &entities2d})
        list->Clear();
    camera = nullptr;
}

void RenderedScene::DropPendingDeletions()
{
    // Has to run while the marked objects still exist, since the mark of the camera is read
    // through its pointer.
    for (QXObjectPtrArray* list : {&entities, &cameras, &lights, &entities2d})
        list->DropDeleted();
    if (camera != nullptr && camera->IsMarkedForDeletion())
        camera = nullptr;
    // Other objects may get the ids.
    if (const RQX3dEntity* entity = Viewpoint(); entity != nullptr && entity->IsMarkedForDeletion())
        viewpointEntity = 0;
    if (const QXMaterial* material = BackgroundMaterial();
        material != nullptr && material->IsMarkedForDeletion())
        backgroundMaterial = 0;
}

// The camera

QXCameraView RenderedScene::DescribeCamera() const
{
    // Needs an attached camera; both callers check for one first.
    QXCameraView view;
    QXViewProjection& projection = view.projection;
    projection.isPerspective = camera->GetProjectionKind() == RQXCamera::Perspective;
    projection.viewAngle = camera->GetViewAngle();
    projection.orthoZoom = camera->GetOrthoZoom();
    // A near clip of 0 or -5 becomes 0.1, while 0.01 stays as it is.
    projection.nearClip = camera->GetNearClip() > 0.0f ? camera->GetNearClip() : SmallestNearClip;
    projection.farClip = camera->GetFarClip();
    camera->GetAspect(view.aspectWidth, view.aspectHeight);
    return view;
}

void RenderedScene::RefreshFromCamera()
{
    RQX3dEntity* const viewpointNow = Viewpoint();
    if (camera == nullptr || viewpointNow == nullptr)
        return;
    viewpointNow->SetWorldTransform(camera->GetWorldTransform());
    // Neither cameraView nor the UpToDate flag is touched here, so the next PrepareFrameCamera
    // still makes its own comparison.
    owner.SetProjection(DescribeCamera().projection);
    // The 0 has no bit of GivenMask, so the render options of the owner count.
    UpdateViewRect(false, 0);
}

/// For cameras and lights that have a target.
template <class Aiming>
static void TurnToTarget(Aiming& entity)
{
    if (const RQX3dEntity* target = entity.GetAimTarget())
        entity.AimAt({}, target);
}

void RenderedScene::PrepareFrameCamera(std::uint32_t options)
{
    for (QXObject* object : cameras)
        TurnToTarget(*static_cast<RQXCamera*>(object));
    for (QXObject* object : lights) {
        // A point light shines the same in all directions, so turning it would change nothing.
        if (auto& light = *static_cast<RQXLight*>(object); light.GetLightKind() != QXLightDesc::Point)
            TurnToTarget(light);
    }

    RQX3dEntity* const viewpointNow = Viewpoint();
    if (camera == nullptr || viewpointNow == nullptr) {
        // The projection that the owner already has stays in force.
        owner.UpdateProjection(false);
        return;
    }
    TurnToTarget(*camera); // the scene needn't contain it
    // Comes after the turn to the target, or the viewpoint would look where the camera looked a
    // frame ago.
    viewpointNow->SetWorldTransform(camera->GetWorldTransform());
    // Whoever carries the camera has to move in full, though nothing of him may be drawn.
    for (RQX3dEntity* carrier = camera->GetParentEntity(); carrier != nullptr;
         carrier = carrier->GetParentEntity()) {
        // The loop climbs the whole chain: with a camera on a head entity below a character, it
        // passes the head and marks the character.
        if (QXObjectDerivesFrom(carrier, QXClassIds::Character))
            carrier->ChangeRenderFlags(QX3dRenderFlags::CharacterSeen, 0);
    }
    // Other views may look through the same camera, so the flag alone tells nothing.
    const QXCameraView now = DescribeCamera();
    // When one view has set the flag, a second one with the same camera still has an empty or
    // different cameraView, and goes on. An empty optional equals no value, so a newly attached
    // camera gets through as well.
    if (camera->HasObjectFlags(QXObjectFlags::UpToDate) && cameraView == now) {
        owner.UpdateProjection(false);
        return;
    }
    // A picture in a texture fills it, until the camera gets other proportions.
    const bool keepsShape =
        owner.IsDrawingIntoTexture() && cameraView.has_value() && cameraView->HasShapeOf(now);
    // Only now, because keepsShape compares with the proportions of the earlier takeover.
    cameraView = now;
    owner.SetProjection(now.projection);
    // Both ways build the projection anew; this one also fits the viewport.
    if ((options & QXRenderOptions::CameraAspect) != 0 && !keepsShape)
        UpdateViewRect(true, options);
    else
        owner.UpdateProjection(true);
    camera->AddObjectFlags(QXObjectFlags::UpToDate);
}

void RenderedScene::UpdateViewRect(bool force, std::uint32_t options)
{
    if ((options & QXRenderOptions::GivenMask) == 0)
        options = owner.GetRenderOptions();
    // The options of the owner decide whether the viewport may be touched at all. Those passed in
    // decide below whether it gets the camera's proportions or the full size.
    const bool mayChangeView = camera != nullptr &&
                               (owner.GetRenderOptions() & QXRenderOptions::CameraAspect) != 0 &&
                               (camera->GetEntityFlags() & QX3dEntityFlags::KeepsViewRectangle) == 0;
    if (mayChangeView) {
        const int width = owner.GetWidth();
        const int height = owner.GetHeight();
        QXViewport view{0, 0, width, height, owner.GetViewport().minDepth, owner.GetViewport().maxDepth};
        if ((options & QXRenderOptions::CameraAspect) != 0) {
            int aspectWidth = 0;
            int aspectHeight = 0;
            camera->GetAspect(aspectWidth, aspectHeight);
            const float aspect = static_cast<float>(aspectWidth) / static_cast<float>(aspectHeight);
            // Compares aspectWidth / aspectHeight with width / height by cross multiplication, in
            // 64 bits so that large sizes don't overflow. A 4:3 camera on 1920 x 1080 gives 4320 <
            // 5760, so the view becomes 1440 wide and starts at x = 240. A 16:9 camera on 800 x
            // 600 gives 9600 > 7200, so it becomes 450 high and starts at y = 75.
            const auto wanted = std::int64_t{aspectWidth} * height;
            const auto present = std::int64_t{aspectHeight} * width;
            if (wanted < present) {
                view.width = static_cast<int>(static_cast<float>(height) * aspect);
                view.x = (width - view.width) / 2;
            } else if (wanted > present) {
                view.height = static_cast<int>(static_cast<float>(width) / aspect);
                view.y = (height - view.height) / 2;
            }
        }
        if (owner.TakeViewport(view))
            force = true;
    }
    if (force)
        owner.UpdateProjection(true);
}

void RenderedScene::PrepareCameraMatrices()
{
    QXRasterizerContext* const rasterizer = owner.RasterizerContext();
    const RQX3dEntity* const viewpointNow = Viewpoint();
    if (rasterizer == nullptr)
        return;
    rasterizer->SetTransform(QXTransformKind::World, JxIdentityMatrix);
    // Reads the viewpoint as it stands, so whatever moves it has to come before.
    rasterizer->SetTransform(QXTransformKind::View,
                             viewpointNow != nullptr ? viewpointNow->GetWorldToLocal() : JxIdentityMatrix);
    SetupLights(*rasterizer);
}

void RenderedScene::SetupLights(QXRasterizerContext& rasterizer)
{
    // Switches off what the last call switched on. If that were five lights and there are three
    // now, slots 3 and 4 would otherwise go on shining.
    for (std::uint32_t i = 0; i < lightCount; ++i)
        rasterizer.EnableLight(i, false);
    lightCount = 0;
    for (const QXObject* object : lights) {
        // The slot advances only when a light has accepted it, so the used slots have no gaps: if
        // the first light declines, the second gets slot 0. Once the slots are full, later lights
        // in the list are left out.
        if (lightCount < QXRasterizerContext::LightCount &&
            static_cast<const RQXLight*>(object)->SetupRasterizerLight(rasterizer, lightCount))
            ++lightCount;
    }
    rasterizer.WriteRenderState(QXRenderStateId::Ambient, ambientLight);
}

/*
 * Picks the level of detail for entities that carry the attribute, and lets small ones fade out.
 * PreRender prepares a view: entities that may fade or change a mesh get an after-draw callback,
 * and those about to fade are drawn as blended. Before an entity is drawn, LODChooseBeforeDraw
 * measures its squared size on the screen, and ChooseDetail sets its mesh, animation level, vertex
 * count or patch steps. A fade changes materials and vertex colours that others may share, so it
 * is recorded in fadesUnderWay and taken back after the draw. EndFrame takes back whatever is
 * left.
 */
#include "meshmod/LODManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXRenderContext.h"
#include "behavior/parameters/QXParameter.h"
#include "entities/RQXCamera.h"
#include "entities/characters/RQXCharacter.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "mathlib/math/JxBox.h"
#include "mathlib/math/JxTransform.h"
#include "meshmod/BehaviorAccess.h"
#include "render/rasterizer/QXRenderStates.h"

#include <algorithm>
#include <cmath>
#include <limits>

/// Where a value stands between two limits, from 0 to 1. When they are no range, it is 0 or 1: the value lies
/// below or above their middle.
static float ShareBetween(float value, float low, float high)
{
    // Equal limits must not get past this test, or the division would be by zero. Between 0.01 and
    // 0.25, a value of 0.13 gives 0.5.
    if (high > low)
        return (std::clamp(value, low, high) - low) / (high - low);
    return value >= (low + high) / 2.0f ? 1.0f : 0.0f;
}

/// A share of a number of vertices or faces, rounded down.
static int ShareOf(int count, float share)
{
    // globalFactor can push a level above 1, hence the cap: a share of 1.5 of 200 vertices gives
    // 200.
    return share > 0.0f ? static_cast<int>(std::min(double{share}, 1.0) * count) : 0;
}

/// How finely a patch mesh is tessellated: 5 steps for the full level 1.
static int PatchStepsOf(float level)
{
    constexpr float Finest = 100.0f; // far more than a patch mesh takes
    // Level 1 gives 5.5, cut to 5, and level 0.25 gives 2.5, cut to 2. Tiny levels end just above
    // -0.5, which is cut to 0.
    return level > 0.0f ? static_cast<int>(std::sqrt(std::min(level, Finest)) * 6.0f - 0.5f) : 0;
}

LODManager::LODManager(QXEngineContext* context) : QXBaseManager(context, Guid, CategoryName)
{
    // RegisterAttribute later refers to this parameter type by its GUID.
    RegisterLODOptionsType(*context->GetParameterManager());
    context->RegisterManager(this);
}

// Each handler that the class overrides has its bit here, so a new override belongs in this list,
// too.
std::uint32_t LODManager::EventMask() const
{
    return QXManagerEvent::ObjectsToBeDeleted | QXManagerEvent::EndFrame | QXManagerEvent::PostClearAll |
           QXManagerEvent::QXInit | QXManagerEvent::QXEnd | QXManagerEvent::OnResume |
           QXManagerEvent::OnPause | QXManagerEvent::EventBit17 | QXManagerEvent::PreRender;
}

QXResult LODManager::PostClearAll()
{
    EndFrame(); // new objects will get the old ids
    return RegisterAttribute();
}

QXResult LODManager::RegisterAttribute()
{
    QXAttributeManager& attributes = *GetContext()->GetAttributeManager();
    attributes.AddCategory(CategoryName, 0);
    // Lookups of options go by this number, so it is set before the callback that needs them is
    // installed.
    attributeType = attributes.RegisterAttributeType(AttributeName, LODOptions::ParameterType,
                                                     QXClassIds::Entity3d, QXAttributeFlags::Permanent);
    attributes.SetAttributeCategory(attributeType, CategoryName);
    attributes.SetAttributeCallback(attributeType, LODAttributeCallback, this);
    return QXResults::Ok;
}

/// Has the object take part as long as the others do, and completes new options by what it is.
void LODManager::LODAttributeCallback(int, int set, QXBeObject* object, void* manager)
{
    auto* self = static_cast<LODManager*>(manager);
    if (!object || !self)
        return;
    if (!set) {
        self->RestoreFullDetail(object);
        return;
    }
    auto* entity = static_cast<RQX3dEntity*>(object);
    // An object that gets the attribute during a pause has no callback added here; AttachCallbacks
    // does that on resuming.
    if (self->isAttached)
        entity->AddBeforeDrawCallback(LODChooseBeforeDraw, reinterpret_cast<std::intptr_t>(self));
    LODOptions* options = self->GetObjectOptions(object);
    if (!options)
        return;
    // Flags are only added, so those already set in the options stay.
    if (entity->ClassId() == QXClassIds::Character)
        options->flags |= LODOptions::CharacterAnimation;
    if (entity->MeshCount() > 1)
        options->flags |= LODOptions::MultipleMeshes;
    if (entity->GetActiveMesh() && entity->GetActiveMesh()->ClassId() == QXClassIds::PatchMesh)
        options->flags |= LODOptions::PatchMesh;
}

LODOptions* LODManager::GetObjectOptions(QXBeObject* object) const
{
    auto* value = object ? static_cast<QXParameter*>(object->GetAttributeParameter(attributeType)) : nullptr;
    // A file may have given the attribute another parameter.
    const bool holdsOptions = value && value->GetTypeGuid() == LODOptions::ParameterType;
    // Points into the parameter, so that LODAttributeCallback can complete the flags in place.
    return holdsOptions ? static_cast<LODOptions*>(value->ReadValueAddress(false)) : nullptr;
}

// Only a change attaches or detaches, so a repeated call doesn't add the callbacks a second time.
void LODManager::SetActive(bool on)
{
    if (on != active)
        AttachCallbacks(on);
    active = on;
}

void LODManager::AttachCallbacks(bool attach)
{
    // PreRender and LODAttributeCallback go by this, not by active, which a pause leaves alone.
    isAttached = attach;
    const JxArray<QXBeObject*> objects =
        GetContext()->GetAttributeManager()->GetAllWithAttribute(attributeType);
    for (QXBeObject* object : objects) {
        if (attach)
            static_cast<RQX3dEntity*>(object)->AddBeforeDrawCallback(LODChooseBeforeDraw,
                                                                     reinterpret_cast<std::intptr_t>(this));
        else
            RestoreFullDetail(object);
    }
}

// Detaches the entity and undoes the last choice of detail. Full detail means facesMag, the upper
// limit in the options, without globalFactor. An alpha of 1 starts no fade, so nothing is left to
// be taken back after a draw.
void LODManager::RestoreFullDetail(QXBeObject* object)
{
    auto* entity = static_cast<RQX3dEntity*>(object);
    entity->RemoveBeforeDrawCallback(LODChooseBeforeDraw, reinterpret_cast<std::intptr_t>(this));
    if (const LODOptions* options = GetObjectOptions(object))
        ChooseDetail(entity, options->facesMag, 1.0f, *options);
}

QXResult LODManager::OnEventBit17()
{
    SetActive(false);
    return QXResults::Ok;
}

QXResult LODManager::OnPause()
{
    // Goes round SetActive, so active still tells what was asked for.
    AttachCallbacks(false);
    return QXResults::Ok;
}

QXResult LODManager::OnResume()
{
    globalFactor = 1.0f;
    buildNormals = false;
    // After a pause active may still be true, and SetActive would then attach nothing.
    active = false;
    SetActive(true);
    return QXResults::Ok;
}

QXResult LODManager::EndFrame()
{
    EndFades(0); // a callback may have broken off the drawing
    EndBlending();
    return QXResults::Ok;
}

/// Whether the level tells how finely the mesh is tessellated. New vertices would lose light computed in
/// advance.
static bool HasPatchSteps(const QXMesh& mesh, const LODOptions& options)
{
    return (options.flags & LODOptions::PatchMesh) != 0 && mesh.ClassId() == QXClassIds::PatchMesh &&
           mesh.GetLitMode() == QXLitMode::Lit;
}

/// Whether the detail lies in the mesh itself, which other entities may have, too.
static bool ChangesMesh(const RQX3dEntity& entity, const LODOptions& options)
{
    // All meshes are looked at, not just the active one, since ChooseDetail may select another
    // before the entity is drawn.
    const auto changes = [&](const QXMesh* mesh) {
        return mesh && (mesh->HasProgressiveMesh() || HasPatchSteps(*mesh, options));
    };
    bool result = changes(entity.GetActiveMesh());
    for (int i = 0; !result && i < entity.MeshCount(); ++i)
        result = changes(entity.MeshAt(i));
    return result;
}

QXResult LODManager::PreRender(QXRenderContext* renderContext)
{
    // Views that callbacks draw leave the one around them as it is.
    const int depth = GetContext()->GetObjectManager()->GetHoldCount();
    // A greater depth than that of the outer view means a view drawn by a callback. Its fading
    // entities join the list, and the forced blending of the outer ones must last until that view
    // is done. At the same depth or less, a new outer view begins and the old list is dropped.
    if (blendedEntities.IsEmpty() || depth <= blendingDepth) {
        EndBlending();
        blendingDepth = depth;
    }
    // Comes after the clean-up, so that blending forced before a pause still ends.
    if (!isAttached)
        return QXResults::Ok;
    const JxArray<QXBeObject*> objects =
        GetContext()->GetAttributeManager()->GetAllWithAttribute(attributeType);
    for (QXBeObject* object : objects) {
        const LODOptions* options = GetObjectOptions(object);
        if (!options)
            continue;
        auto& entity = *static_cast<RQX3dEntity*>(object);
        const bool mayFade = (options->flags & LODOptions::Alpha) != 0;
        if (mayFade || ChangesMesh(entity, *options))
            DrawAlone(entity);
        // Uses the same measure as LODChooseBeforeDraw, so an entity is blended here in the views
        // where it will fade.
        if (mayFade && entity.IsInContext(renderContext) &&
            GetAlpha(GetScreenPart(*renderContext, entity), *options) < 1.0f)
            DrawAmongBlended(entity);
    }
    return QXResults::Ok;
}

/// Or else what lies behind it is drawn after it, and hidden.
void LODManager::DrawAmongBlended(RQX3dEntity& entity)
{
    // The flag was set by someone else or by an outer view. Leaving the entity off the list keeps
    // EndBlending from clearing a flag that isn't its own, and from listing an entity twice.
    if ((entity.GetRenderFlags() & QX3dRenderFlags::BlendingForced) != 0)
        return;
    entity.SetForcedBlending(true);
    blendedEntities.PushBack(entity.GetId());
}

void LODManager::EndBlending()
{
    // Ids are kept instead of pointers, so an entity deleted in the meantime is passed over.
    for (const QXObjectId id : blendedEntities) {
        if (auto* entity = QXCastObject<RQX3dEntity>(GetContext()->GetObject(id), QXClassIds::Entity3d))
            entity->SetForcedBlending(false);
    }
    blendedEntities.Clear();
}

float LODManager::ComputeProjectionFactor(const QXRenderContext* renderContext)
{
    const RQXCamera* camera = renderContext ? renderContext->AttachedCamera() : nullptr;
    if (!camera)
        return 1.0f;
    // The width of the view at distance 1. An angle of 90 degrees gives 2, and so a factor of
    // 0.25; it is squared to suit the squared sizes of GetScreenPart.
    const float width = 2.0f * std::tan(camera->GetViewAngle() / 2.0f);
    return 1.0f / (width * width);
}

float LODManager::GetScreenPart(const QXRenderContext& renderContext, RQX3dEntity& entity) const
{
    const RQXCamera* camera = renderContext.AttachedCamera();
    // The first mesh, not the active one, so the measured size doesn't jump when SelectMeshByFaces
    // changes the mesh.
    QXMesh* mesh = entity.MeshAt(0);
    if (!camera || (!mesh && !QXObjectDerivesFrom(&entity, QXClassIds::Character)))
        return -1.0f;
    const auto squaredLength = [](const JxVec3& vector) { return JxDotVec3(vector, vector); };
    const JxMat4& world = entity.GetWorldTransform();
    JxVec3 middle = world.GetRow(3);
    float squaredSize = 0.0f;
    if (mesh) {
        // What a skin moves stands where it was drawn last, maybe for another entity.
        if (entity.GetSkinData())
            middle = entity.GetBox(false).Center();
        else
            JxTransformPoint(middle, world, mesh->GetBoxCenter());
        const float diameter = 2.0f * mesh->GetRadius();
        // The rows of the matrix carry the scale, and the largest one counts. With radius 1 and no
        // scaling this gives 4 * 4 = 16; at depth 10 and a view angle of 90 degrees the part is 16
        // / 100 * 0.25 = 0.04, which matches a limit of 0.2 in the options.
        for (int axis = 0; axis < 3; ++axis)
            squaredSize =
                std::max(squaredSize, diameter * diameter * squaredLength(2.0f * world.GetRow(axis)));
    } else {
        const JxBox& box = entity.GetBox(false);
        squaredSize = squaredLength(box.max - box.min);
    }
    // Without perspective the distance doesn't matter, only the zoom.
    if (camera->GetProjectionKind() != RQXCamera::Perspective)
        return squaredSize * camera->GetOrthoZoom() * camera->GetOrthoZoom() / 4.0f;
    const JxMat4& view = camera->GetWorldTransform();
    // Distance along the viewing direction, not to the camera's position. It is squared below, so
    // its sign is lost.
    const float depth = JxDotVec3(view.GetRow(2), middle - view.GetRow(3));
    // Level with the camera, an entity counts as filling the screen, which also avoids dividing by
    // zero.
    if (depth == 0.0f)
        return std::numeric_limits<float>::max();
    return squaredSize / (depth * depth) * ComputeProjectionFactor(&renderContext);
}

void LODManager::LODChooseBeforeDraw(QXRenderContext* renderContext, RQXRenderObject* object,
                                     std::intptr_t manager)
{
    auto* self = reinterpret_cast<LODManager*>(manager);
    auto* entity = static_cast<RQX3dEntity*>(object);
    const LODOptions* options = self->GetObjectOptions(entity);
    const float part = options && renderContext ? self->GetScreenPart(*renderContext, *entity) : -1.0f;
    // Without options, context or a measurable size, the entity keeps the detail it has.
    if (part < 0.0f)
        return;
    const auto square = [](float value) { return value * value; };
    // The limits are squared because the part is. With screenMin 0.1, screenMag 0.5 and a part of
    // 0.13 the share is 0.5; facesMin 0.2 and facesMag 1 then give level 0.6.
    const float level =
        options->facesMin + ShareBetween(part, square(options->screenMin), square(options->screenMag)) *
                                (options->facesMag - options->facesMin);
    self->ChooseDetail(entity, level * self->globalFactor, self->GetAlpha(part, *options), *options);
}

float LODManager::GetAlpha(float screenPart, const LODOptions& options) const
{
    // A negative part means unknown size and must not count as small, or the entity would vanish.
    if (screenPart < 0.0f || (options.flags & LODOptions::Alpha) == 0)
        return 1.0f;
    // The factor applies to lengths, so it is squared for a squared part: a factor of 2 turns 0.01
    // into 0.04.
    return ShareBetween(screenPart * globalFactor * globalFactor,
                        options.screenAlphaMin * options.screenAlphaMin,
                        options.screenAlphaMag * options.screenAlphaMag);
}

void LODManager::ChooseDetail(RQX3dEntity* entity, float level, float alpha, const LODOptions& options)
{
    // While a working mesh is shown, neither the choice of mesh nor its level is touched;
    // animation and fading still apply.
    const bool isOwnMesh = !ShowsWorkingMesh(*entity);
    if (isOwnMesh && (options.flags & LODOptions::MultipleMeshes) != 0 && entity->MeshCount() >= 2)
        SelectMeshByFaces(*entity, level);
    // Comes before the test for a mesh, as a character may have none of its own.
    if ((options.flags & LODOptions::CharacterAnimation) != 0 && entity->ClassId() == QXClassIds::Character)
        static_cast<RQXCharacter*>(entity)->SetAnimationLevel(level);
    // Read only now, since SelectMeshByFaces may just have changed it.
    QXMesh* mesh = entity->GetActiveMesh();
    if (!mesh)
        return;

    const bool fades = (options.flags & LODOptions::Alpha) != 0 && alpha < 1.0f;
    if (fades) {
        constexpr float Invisible = 0.001f;
        DrawAlone(*entity);
        // Recorded before anything changes. The shape weights must be read while the entity still
        // has its mesh.
        fadesUnderWay.push_back({entity->GetId(), mesh->GetId(), entity->GetShapeWeights(), {}, {}});
        if (alpha <= Invisible) {
            // Without a mesh nothing of it is drawn, and its materials needn't be touched. EndFade
            // gives the mesh back.
            entity->SelectMesh(nullptr, false);
            return;
        }
    }
    if (isOwnMesh)
        ChooseLevel(*mesh, level, options);
    // Last, since it changes the vertices of this level.
    if (fades)
        Fade(*mesh, alpha, fadesUnderWay.back());
}

void LODManager::ChooseLevel(QXMesh& mesh, float level, const LODOptions& options) const
{
    if (mesh.HasProgressiveMesh()) {
        // Level 0.25 of 2000 vertices renders 500.
        mesh.SetRenderedVertexCount(ShareOf(mesh.GetVertexCount(), level));
        if (buildNormals)
            mesh.SetMeshFlags(mesh.GetMeshFlags() | QXMeshFlags::NeedsLevelNormals);
    } else if (HasPatchSteps(mesh, options)) {
        static_cast<RQXPatchMesh&>(mesh).SetIterationCount(PatchStepsOf(level));
    }
}

/// For this frame. Batches are drawn later, when a fade has been taken back already, and the mesh may have
/// got the detail of another entity.
void LODManager::DrawAlone(RQX3dEntity& entity)
{
    entity.AddAfterDrawCallback(LODRestoreAfterDraw, reinterpret_cast<std::intptr_t>(this), true, true);
}

/// Takes the mesh with the next higher number of faces. To leave the present one takes a tenth more.
void LODManager::SelectMeshByFaces(RQX3dEntity& entity, float level)
{
    // The level is a share of the faces of the finest mesh, which needn't be the first.
    int most = -1;
    for (int i = 0; i < entity.MeshCount(); ++i)
        most = std::max(most, entity.MeshAt(i)->GetFaceCount());
    const QXMesh* current = entity.GetActiveMesh();
    const int currentCount = current ? current->GetFaceCount() : 0;
    const int wanted = ShareOf(most, level);
    constexpr double Margin = 0.1f;
    const int target = static_cast<int>(wanted * (currentCount <= wanted ? 1.0 - Margin : 1.0 + Margin));

    QXMesh* best = nullptr;
    int least = most;
    for (int i = 0; i < entity.MeshCount(); ++i) {
        const int surplus = entity.MeshAt(i)->GetFaceCount() - target;
        // Of the meshes with enough faces the smallest wins, and the first among equals. For a
        // target of 450, meshes with 200, 600 and 1000 faces have a surplus of -250, 150 and 550,
        // so the one with 600 is taken.
        if (surplus >= 0 && surplus < least) {
            least = surplus;
            best = entity.MeshAt(i);
        }
    }
    // None is found when the target lies above all meshes; the entity then keeps the one it has.
    if (best)
        entity.SelectMesh(best, false);
}

void LODManager::Fade(QXMesh& mesh, float alpha, FadeState& before)
{
    static_cast<RQXMesh&>(mesh).TessellatePatches(); // now, or the drawing gets other vertices
    for (int i = 0; i < mesh.GetMaterialCount(); ++i) {
        QXMaterial* material = mesh.GetMaterial(i);
        // A mesh can have a material twice.
        const auto isSame = [=](const MaterialState& state) { return state.material == material->GetId(); };
        // A second pass would multiply the alpha again and record the faded state as the original
        // one.
        if (std::ranges::any_of(before.materials, isSame))
            continue;
        JxColor diffuse = material->GetDiffuse();
        before.materials.PushBack({material->GetId(), diffuse.a, material->GetSourceBlend(),
                                   material->GetDestBlend(), material->IsAlphaBlendOn()});
        diffuse.a *= alpha;
        material->SetSourceBlend(QXBlendFactor::SourceAlpha);
        material->SetDestBlend(QXBlendFactor::InverseSourceAlpha);
        material->SetAlphaBlend(true);
        material->SetDiffuse(diffuse);
    }
    const QXVertexArray<std::uint32_t> colors = mesh.GetColorArray();
    // Stays empty for other meshes, which skips the loop and the notice below.
    before.vertexAlpha.Resize(colors && mesh.GetLitMode() == QXLitMode::Prelit ? mesh.GetVertexCount() : 0);
    for (int i = 0; i < before.vertexAlpha.Count(); ++i) {
        before.vertexAlpha[i] = static_cast<std::uint8_t>(colors[i] >> 24);
        // The alpha is the top byte. At alpha 0.5 the colour 0x80112233 becomes 0x40112233.
        // Rounding loses bits, so the old bytes are kept instead of being computed back.
        const auto faded = static_cast<std::uint32_t>(static_cast<float>(before.vertexAlpha[i]) * alpha);
        colors[i] = (colors[i] & 0xFFFFFF) | faded << 24;
    }
    if (!before.vertexAlpha.IsEmpty())
        mesh.ColorsChanged();
}

// Undoes one record. Everything is looked up by id, since callbacks may have deleted objects
// during the draw.
void LODManager::EndFade(const FadeState& before)
{
    for (const MaterialState& state : before.materials) {
        auto* material =
            QXCastObject<QXMaterial>(GetContext()->GetObject(state.material), QXClassIds::Material);
        if (!material)
            continue;
        material->SetSourceBlend(state.sourceBlend);
        material->SetDestBlend(state.destBlend);
        material->SetAlphaBlend(state.alphaBlend);
        // Only the alpha is put back, so a colour set during the draw stays.
        JxColor diffuse = material->GetDiffuse();
        diffuse.a = state.alpha;
        material->SetDiffuse(diffuse);
    }
    auto* mesh = QXCastObject<QXMesh>(GetContext()->GetObject(before.mesh), QXClassIds::Mesh);
    if (!mesh)
        return;
    const QXVertexArray<std::uint32_t> colors = mesh->GetColorArray();
    for (int i = 0; i < std::min(before.vertexAlpha.Count(), mesh->GetVertexCount()); ++i)
        colors[i] = (colors[i] & 0xFFFFFF) | std::uint32_t{before.vertexAlpha[i]} << 24;
    if (!before.vertexAlpha.IsEmpty())
        mesh->ColorsChanged(); // or the next drawing, maybe by another entity, would still be faded

    auto* entity = QXCastObject<RQX3dEntity>(GetContext()->GetObject(before.entity), QXClassIds::Entity3d);
    // An active mesh means that it was never taken away, or that another was selected meanwhile;
    // both are left alone.
    if (!entity || entity->GetActiveMesh())
        return;
    // The mesh comes first, then the weights that the entity forgot without it.
    entity->SelectMesh(mesh, false);
    for (int i = 0; i < before.shapeWeights.Count(); ++i)
        entity->SetShapeWeight(i, before.shapeWeights[i]);
}

/// Those from that index on, the last one first: they may have changed the same material.
void LODManager::EndFades(std::size_t first)
{
    // Say two fades of 0.5 share a material: the first recorded alpha 1, the second 0.5.
    // Backwards, the material ends at 1; forwards it would stay at 0.5.
    for (; fadesUnderWay.size() > first; fadesUnderWay.pop_back())
        EndFade(fadesUnderWay.back());
}

/// Also called for entities that weren't faded.
void LODManager::LODRestoreAfterDraw(QXRenderContext*, RQXRenderObject* object, std::intptr_t manager)
{
    auto* self = reinterpret_cast<LODManager*>(manager);
    // Searches from the newest, so an entity drawn again within its own draw ends the inner fade
    // first. Later records belong to draws that were broken off, and go with it.
    for (std::size_t i = self->fadesUnderWay.size(); i-- > 0;) {
        if (self->fadesUnderWay[i].entity == object->GetId())
            return self->EndFades(i);
    }
}

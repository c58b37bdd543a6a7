/*
 * Keeps track of what a render context shows and what it has drawn, and settles which material an
 * object is drawn with. Attaching marks the object as a member and enters it in the scene;
 * detaching undoes both. Sub-views and extents recorded while drawing hold plain pointers, so
 * DropPendingDeletions has to clear them before objects go, and Reset empties them altogether. A
 * material override is kept as an object id and looked up at each use. The manager supplies the
 * context bit, the root nodes and the 2D roots, and may be null.
 */
#include "render/RQXRenderContext.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "entities/RQX3dEntity.h"
#include "entities/RQXCamera.h"
#include "entities/sprites/RQX2dEntity.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXShaderData.h"
#include "render/QXShaderManager.h"
#include "render/RQXRenderManager.h"

namespace {

constexpr int OwnSize = 1552; // of the class's fields, as estimates count them
constexpr int ScratchSize = 252;

} // namespace

RQXRenderContext::RQXRenderContext(QXEngineContext* context)
    : QXRenderContext(context), manager(static_cast<RQXRenderManager*>(QXGetRenderManager(context))),
      scene(*this), stereo(*this)
{
    AddObjectFlags(QXObjectFlags::SurvivesClearAll);
    rateTimer.Start();
    if (manager == nullptr)
        return;
    contextBit = manager->AllocateContextBit();
    // A bit of 0 means that none was free. That is only reported, and construction goes on.
    if (contextBit == 0)
        context->OutputToConsole("Error : no more Render Context available", true);
    if (QXShaderManager* shaders = GetShaderManager())
        shaders->OnRenderContextCreated(this);
}

RQXRenderContext::~RQXRenderContext()
{
    ReleaseRasterizerContext();
    if (QXShaderManager* shaders = GetShaderManager())
        shaders->OnRenderContextDestroyed(this);
    // Virtual calls in a destructor don't go beyond the class being destroyed; the qualified name
    // makes that plain.
    RQXRenderContext::Reset();
    ClearCallbacks();
    // The bit goes back last, so that it stays taken while the steps above still undo what the
    // context had set up.
    if (manager != nullptr)
        manager->ReleaseContextBit(contextBit);
}

QXShaderManager* RQXRenderContext::GetShaderManager() const
{
    return GetContext() != nullptr
               ? static_cast<QXShaderManager*>(GetContext()->GetManagerByGuid(QXShaderManager::Guid))
               : nullptr;
}

QXClassId RQXRenderContext::ClassId() const
{
    return QXClassIds::RenderContext;
}

void RQXRenderContext::BeforeDestroy()
{
    QXRenderContext::BeforeDestroy();
    // The destructor calls Reset again, so it has to work on a context that is empty already.
    Reset();
}

void RQXRenderContext::DropPendingDeletions()
{
    // Takes the pointer by reference to null it in its place. Entries are not removed, so
    // currentSubView still fits the list, but readers have to expect null. The objects must still
    // exist at this point, since each is asked for its mark.
    const auto drop = [](auto*& object) {
        if (object != nullptr && object->IsMarkedForDeletion())
            object = nullptr;
    };
    for (SubView& view : subViews) {
        drop(view.camera);
        for (RQX3dEntity*& entity : view.entities)
            drop(entity);
    }
    for (DrawnObject& drawn : drawnObjects)
        drop(drawn.entity);
    drop(currentEntity);
    // Another material may get the id.
    if (const QXMaterial* instead = GetOverrideMaterial();
        instead != nullptr && instead->IsMarkedForDeletion())
        overrideMaterial = 0;
    scene.DropPendingDeletions();
}

int RQXRenderContext::MemorySize() const
{
    // Fixed at 4 whatever the platform's pointer size, so the result is an estimate. List
    // capacities of 10, 2 and 4 add 64 bytes, and each vertex of scratch capacity adds 4 * 50 =
    // 200.
    constexpr int PointerSize = 4;
    constexpr int WordsOfVertex = 50;
    const int listed =
        scene.GetEntities().Capacity() + scene.GetCameras().Capacity() + scene.GetLights().Capacity();
    return QXRenderContext::MemorySize() + OwnSize + PointerSize * listed +
           4 * (WordsOfVertex * scratch.GetVertexCapacity() + scratch.GetIndexCapacity()) + ScratchSize;
}

bool RQXRenderContext::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    const auto lists = [&](const QXObjectPtrArray& objects, QXClassId listed) {
        // A list is searched only if classId derives from the class that it holds. The cast is
        // there because Contains takes a pointer to non-const; nothing is changed through it.
        return QXClassDerivesFrom(classId, listed) && objects.Contains(const_cast<QXObject*>(object));
    };
    return lists(scene.GetLights(), QXClassIds::Light) || lists(scene.GetCameras(), QXClassIds::Camera) ||
           lists(scene.GetEntities(), QXClassIds::Entity3d) ||
           QXRenderContext::ReferencesObject(object, classId);
}

QXResult RQXRenderContext::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = QXRenderContext::CollectDependencies(walk, nested);
    // What the context shows is followed only when defaults are copied; in other modes the base
    // class's part is all.
    if (result != QXResults::Ok || walk.GetMode() != QXDependencyMode::CopyDefaults)
        return result;
    for (const bool background : {true, false}) {
        if (RQX2dEntity* root = Get2dRoot(background))
            root->CollectDependencies(walk, true);
    }
    scene.GetEntities().CollectDependencies(walk);
    scene.GetCameras().CollectDependencies(walk);
    scene.GetLights().CollectDependencies(walk);
    if (QXMaterial* background = BackgroundMaterial())
        background->CollectDependencies(walk, true);
    return QXResults::Ok;
}

// What is shown

void RQXRenderContext::AttachObject(RQXRenderObject* object)
{
    // Membership is read from the object and not from the scene's lists. Turning away members
    // keeps a second call from entering the object twice.
    if (object == nullptr || !object->IsTopLevel() || ContainsObject(object))
        return;
    // JoinContext and AddObject belong together, as do their opposites in DetachObject. With one
    // of them left out, ContainsObject and the scene would disagree.
    object->JoinContext(this);
    scene.AddObject(*object);
}

void RQXRenderContext::AttachObjectTree(RQXRenderObject* object)
{
    // The result doesn't matter to the walk: below an entity that is a member already, children
    // added since are still reached.
    AttachObject(object);
    if (const auto* entity = QXCastObject<RQX3dEntity>(object, QXClassIds::Entity3d)) {
        for (int i = 0; i < entity->ChildCount(); ++i)
            AttachObjectTree(entity->ChildAt(i));
    }
}

void RQXRenderContext::DetachObject(RQXRenderObject* object)
{
    if (!ContainsObject(object))
        return;
    object->LeaveContext(this);
    scene.RemoveObject(*object);
}

bool RQXRenderContext::ContainsObject(const RQXRenderObject* object) const
{
    return object != nullptr && object->IsInContext(this);
}

void RQXRenderContext::Reset()
{
    subViews.Clear();
    // Goes with the emptied list, as an old number could later pick out a sub-view of another
    // frame.
    currentSubView = -1;
    drawnObjects.Clear();
    stereo.Reset();
    // Without an open surface there is no rasterizer context, yet the rest still has to be reset.
    if (rasterizer != nullptr)
        rasterizer->InvalidateStateCache();
    scene.Reset();
}

void RQXRenderContext::ClearCallbacks()
{
    for (QXFrameCallbacks* callbacks : {&frameCallbacks, &opaqueCallbacks, &spriteCallbacks})
        callbacks->Clear(manager);
}

void RQXRenderContext::PrepareClearAll()
{
    // Comes first because a redirection holds an earlier view to return to, which would otherwise
    // replace the viewport set below.
    EndRedirection();
    ClearCompanionTextures();
    ClearCallbacks();
    Reset();
    SetMaterialOverride(QXMaterialOverrideMode::None, nullptr, nullptr);
    // Covers the whole surface but keeps the depth range: 800 by 600 gives 0, 0, 800, 600 and the
    // old depths. The braces are evaluated before the assignment, so those depths are still the
    // old ones.
    viewport = {0, 0, surface.width, surface.height, viewport.minDepth, viewport.maxDepth};
    if (rasterizer != nullptr) {
        rasterizer->ApplyViewport(viewport);
        rasterizer->FlushObjects(QXRasterizerObjectKind::All);
    }
    // The material stays and loses its texture, so clearing shows the plain colour again.
    if (QXMaterial* background = BackgroundMaterial())
        background->SetMainTexture(nullptr);
}

JxArray<QXObjectId> RQXRenderContext::List3dRoots() const
{
    JxArray<QXObjectId> ids;
    if (manager != nullptr) {
        // Every child of the root node must have an owner, as it is used without a test.
        for (const RenderNode* node : manager->GetRootNode().GetChildren())
            ids.PushBack(node->GetOwner()->GetId());
    }
    return ids;
}

JxArray<QXObjectId> RQXRenderContext::List2dObjects() const
{
    JxArray<QXObjectId> ids;
    for (const bool background : {true, false}) {
        const RQX2dEntity* const root = Get2dRoot(background);
        // A missing root simply ends the loop at once. Only direct children are listed, not what
        // lies below them.
        for (int i = 0; root != nullptr && i < root->ChildCount2D(); ++i)
            ids.PushBack(root->ChildAt2D(i)->GetId());
    }
    return ids;
}

RQX2dEntity* RQXRenderContext::Get2dRoot(bool background) const
{
    return manager != nullptr ? manager->Get2dRoot(background) : nullptr;
}

JxBox RQXRenderContext::ComputeSceneBox() const
{
    JxBox box;
    if (manager == nullptr)
        return box;
    for (RenderNode* node : manager->GetRootNode().GetChildren()) {
        // Membership is tested first, which spares computing boxes for roots that aren't in this
        // context. A box is read only after its computation succeeded, so a root without one
        // doesn't affect the result.
        if (ContainsObject(node->GetOwner()) && node->ComputeHierarchyBox())
            box.GrowToBox(node->GetBox());
    }
    return box;
}

void RQXRenderContext::SetDefersRenderMasks(bool on)
{
    defersRenderMasks = on;
    // The flag is off before the rebuild starts, so code that asks DefersRenderMasks during it
    // gets the new answer. Each call with false rebuilds, even if deferring was off already.
    if (!on && manager != nullptr)
        manager->GetRootNode().RebuildOrder();
}

// How things are drawn

void RQXRenderContext::SetMaterialOverride(QXMaterialOverrideMode mode, QXMaterial* material,
                                           const char* name)
{
    overrideMode = mode;
    overrideMaterial = material != nullptr ? material->GetId() : 0;
    // PrepareClearAll passes null as the name, so the string has to accept that.
    overrideName = name;
}

QXMaterial* RQXRenderContext::GetOverrideMaterial() const
{
    return overrideMaterial != 0
               ? QXCastObject<QXMaterial>(GetContext()->GetObject(overrideMaterial), QXClassIds::Material)
               : nullptr;
}

/// What a material is drawn with when nothing takes its place.
static QXResolvedMaterial ResolvePlain(QXMaterial* material)
{
    QXShaderData* const shader = material != nullptr ? material->GetShaderData(true) : nullptr;
    return {material, material, shader, shader != nullptr ? shader->technique : QXShaderData::NoTechnique};
}

// In technique mode the material's own technique of the wanted name comes first, then the override
// material's shader. In material mode the override takes the material's place. All else ends in
// the plain material and false.
bool RQXRenderContext::ResolveMaterialOverride(QXMaterial* material, QXResolvedMaterial& out) const
{
    QXMaterial* const instead = GetOverrideMaterial();
    if (overrideMode == QXMaterialOverrideMode::Technique) {
        QXShaderData* const own = material != nullptr ? material->GetShaderData(true) : nullptr;
        const int technique = own != nullptr && own->shader != nullptr
                                  ? own->shader->FindTechnique(overrideName.CStr(), false)
                                  : QXShaderData::NoTechnique;
        if (technique != QXShaderData::NoTechnique) {
            // True although the material is the same, because the technique differs from the usual
            // one: if the name is found at 3, then 3 is used whatever the shader data says.
            out = {material, material, own, technique};
            return true;
        }
        if (QXShaderData* shader = instead != nullptr ? instead->GetShaderData(true) : nullptr) {
            // The override supplies the shader and technique, while the object's own material
            // still supplies the parameters. An object without material gets those of the
            // override.
            out = {instead, material != nullptr ? material : instead, shader, shader->technique};
            return true;
        }
    }
    const bool isReplaced = overrideMode == QXMaterialOverrideMode::Material && instead != nullptr;
    out = ResolvePlain(isReplaced ? instead : material);
    // Also false when the override is the very material asked about, since nothing changes then.
    return out.material != material;
}

void RQXRenderContext::PrepareShaderForObject(QXShader& shader, const QXResolvedMaterial& resolved,
                                              RQX3dEntity* entity)
{
    // The world transform must be in place before the combined matrix is updated, and that before
    // the shader is prepared. Without an entity the world transform set last remains in force.
    if (entity != nullptr)
        rasterizer->SetTransform(QXTransformKind::World, entity->GetWorldTransform());
    rasterizer->UpdateMatrices(QXCombinedMatrix::WorldViewProjection);
    shader.PrepareForObject(entity, resolved.parameterMaterial, resolved.shaderData, this);
}

RenderBatcher* RQXRenderContext::GetActiveBatcher()
{
    // No frame is being painted while painting is null, so there are no batches to give; the two
    // functions below answer false then.
    return painting != nullptr ? painting->GetActiveBatches() : nullptr;
}

bool RQXRenderContext::NoteTexGen(RQXMaterial* material, int mode, RQX3dEntity* referential, int stage)
{
    return painting != nullptr && painting->GetBatches().NoteTexGen(material, mode, referential, stage);
}

bool RQXRenderContext::NoteFloorDot3Lighting(RQXMaterial* material, int stage)
{
    return painting != nullptr && painting->GetBatches().NoteFloorDot3Lighting(material, stage);
}

void RQXRenderContext::AddExtents(const JxRect& screen, RQX3dEntity* entity)
{
    if (entity != nullptr) {
        // Extents of entities are kept for the window's picture alone. Either way they return here
        // and never widen drawnExtents.
        if (DrawsForWindow())
            drawnObjects.PushBack({entity, screen});
        return;
    }
    // The rectangle starts inside out, at 1e6 and -1e6, so the first one added replaces it: 10,
    // 20, 110, 70 is taken as it is, and adding 50, 0, 200, 40 gives 10, 0, 200, 70.
    drawnExtents = {std::min(drawnExtents.left, screen.left), std::min(drawnExtents.top, screen.top),
                    std::max(drawnExtents.right, screen.right), std::max(drawnExtents.bottom, screen.bottom)};
}

void RQXRenderContext::RecordDrawnObject(RQX3dEntity* entity)
{
    // Outside a sub-view the index is -1. This relies on GetAt answering null for it, and nothing
    // is recorded then.
    if (SubView* const subView = subViews.GetAt(currentSubView))
        subView->entities.PushBack(entity);
}

/*
 * Runs rendering for one engine context: it makes the shared materials and the two 2D roots, holds
 * the list of render contexts and passes engine events on to them. Contexts, materials and roots
 * are kept as ids and looked up at each use, so the code has to expect objects that are gone.
 * Saved data holds just the extent of the front 2D root, from which the 2D entities are later
 * brought to the present window.
 */
#include "render/RQXRenderManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXRenderContext.h"
#include "behavior/scenes/QXLevel.h"
#include "entities/RQXRenderObject.h"
#include "entities/sprites/RQXSprite.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/RQXTexture.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/JxWindow.h"
#include "render/rasterizer/QXRenderStates.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace {

// Put on the default materials and the 2D roots. The constructor makes these, and PreClearAll
// doesn't make them anew, so they have to outlast a clear.
constexpr std::uint32_t SharedObjectFlags = QXObjectFlags::WorkingObject | QXObjectFlags::InterfaceObject |
                                            QXObjectFlags::NeverSaved | QXObjectFlags::SurvivesClearAll;

/// Class and section of the manager's chunk.
constexpr std::uint32_t ChunkTag = 0xA213C8D5;

/// Copied, since what is done with the objects may list others.
JxArray<QXObject*> ListObjects(QXEngineContext& context, QXClassId id)
{
    return context.ListObjectsOfClass(id, true);
}

} // namespace

RQXRenderManager::RQXRenderManager(QXEngineContext* context)
    : QXRenderManager(context, QXRenderManagerGuid, "Render Manager")
{
    RegisterSettings();
    // What is made below asks the context for this manager.
    context->RegisterManager(this);
    StartRasterizers();
    MakeDefaultMaterials();
    Make2dRoots();
    AddBuiltInEffects();
    RegisterEffectTypes();
}

RQXRenderManager::~RQXRenderManager()
{
    UnregisterSettings();
    vertexBuffers.Free();
    CloseRasterizers();
}

void RQXRenderManager::MakeDefaultMaterials()
{
    // Stands in the order of QXDefaultMaterial, whose value is the index in GetDefaultMaterial.
    // The assertion checks the number of names, not their order.
    constexpr std::array Names = {"Default Mat", "Stencil Only Mat", "ZBufferOnly Mat", "Line Mat",
                                  "WireframeLayer Mat"};
    static_assert(Names.size() == std::tuple_size_v<decltype(defaultMaterials)>);
    for (std::size_t i = 0; i < Names.size(); ++i) {
        if (QXObject* material = GetContext()->CreateObject(QXClassIds::Material, Names[i])) {
            material->AddObjectFlags(SharedObjectFlags);
            defaultMaterials[i] = material->GetId();
        }
    }

    for (const auto which : {QXDefaultMaterial::StencilOnly, QXDefaultMaterial::DepthOnly}) {
        if (QXMaterial* material = GetDefaultMaterial(which)) {
            material->SetShadeMode(QXShadeMode::Flat);
            material->SetDepthWrite(which == QXDefaultMaterial::DepthOnly);
            material->SetAlphaBlend(true);
            // Zero and One leave the colour on the screen as it is: source 0.8 over 0.3 gives 0.8
            // * 0 + 0.3 * 1 = 0.3. What can change is depth or stencil.
            material->SetSourceBlend(QXBlendFactor::Zero);
            material->SetDestBlend(QXBlendFactor::One);
        }
    }
    if (QXMaterial* material = GetDefaultMaterial(QXDefaultMaterial::WireframeLayer)) {
        material->SetFillMode(QXFillMode::Wireframe);
        material->SetEmissive({1.0f, 1.0f, 1.0f, 1.0f});
    }
}

void RQXRenderManager::Make2dRoots()
{
    for (const bool background : {false, true}) {
        auto* const root = QXCastObject<RQX2dEntity>(
            GetContext()->CreateObject(QXClassIds::Entity2d, background ? "2DRootBack" : "2DRootFore"),
            QXClassIds::Entity2d);
        if (root == nullptr)
            continue;
        root->AddObjectFlags(SharedObjectFlags);
        root->ChangeFlags2D(0, QX2dEntityFlags::ViewportRelative | QX2dEntityFlags::ClipToViewport);
        root->SetVisibility(0);
        // The bool is the index: 0 holds the front root, 1 the background.
        roots2d[background] = root->GetId();
    }
}

RQX2dEntity* RQXRenderManager::Get2dRoot(bool background) const
{
    return QXCastObject<RQX2dEntity>(GetContext()->GetObject(roots2d[background]), QXClassIds::Entity2d);
}

QXMaterial* RQXRenderManager::GetDefaultMaterial(QXDefaultMaterial which) const
{
    const QXObjectId id = defaultMaterials[static_cast<std::size_t>(which)];
    return QXCastObject<QXMaterial>(GetContext()->GetObject(id), QXClassIds::Material);
}

// Engine events

std::uint32_t RQXRenderManager::EventMask() const
{
    using Event = QXManagerEvent;
    return Event::ObjectsDeleted | Event::BeginFrame | Event::EndFrame | Event::PreClearAll | Event::QXEnd |
           Event::OnPause | Event::OnReset | Event::EventBit15 | Event::ObjectsAddedToScene |
           Event::ObjectsRemovedFromScene | Event::PostRender | Event::PostSpriteRender;
}

std::unique_ptr<QXChunk> RQXRenderManager::SaveData(QXSceneFile* file)
{
    const RQX2dEntity* const root = Get2dRoot(false);
    if (root == nullptr)
        return nullptr;
    JxVec2 extent;
    root->GetExtent(extent);
    std::unique_ptr<QXChunk> chunk = QXNewChunk(ChunkTag, file);
    chunk->BeginSection(ChunkTag);
    // Width comes first, then height; LoadSavedData fetches them in this order.
    chunk->PutFloat(extent.x);
    chunk->PutFloat(extent.y);
    chunk->Finish();
    return chunk;
}

QXResult RQXRenderManager::LoadSavedData(QXChunk* chunk, QXSceneFile*)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    chunk->BeginReading();
    if (chunk->FindSection(ChunkTag)) {
        JxVec2 extent;
        extent.x = chunk->FetchFloat();
        extent.y = chunk->FetchFloat();
        // Written as a negation so that NaN, which fails both comparisons, counts as damage, too.
        // Infinity passes them and needs isfinite. A size of 0 is valid here and just isn't laid
        // out.
        if (!(extent.x >= 0.0f && extent.y >= 0.0f && std::isfinite(extent.x) && std::isfinite(extent.y)))
            chunk->MarkDamaged();
        // What was saved without a window has a size of 0.
        if (!chunk->IsDamaged() && extent.x > 0.0f && extent.y > 0.0f)
            LayOut2d(extent);
    }
    chunk->Finish();
    return chunk->LoadResult();
}

/// Brings the 2D entities to the window that a file was saved in. What the file brings stands there, too; the
/// next frame takes them all to the present window.
void RQXRenderManager::LayOut2d(const JxVec2& extent)
{
    // Without a render context, or with at least one that follows the 2D placement, the entities
    // are laid out again later. Only when contexts exist and none of them follows does SetExtent
    // get true as its last argument.
    bool isLaidOutAgain = RenderContextCount() == 0;
    ForEachRenderContext([&](QXRenderContext& renderContext) {
        isLaidOutAgain |= renderContext.Follows2dPlacement();
        renderContext.InvalidateProjection();
    });
    for (const bool background : {false, true}) {
        // Saved at 800 by 600 and shown at 1024 by 768, the front root gets 800 by 600 here;
        // Place2dEntities then reads that as the former rectangle and moves the entities to 1024
        // by 768.
        if (RQX2dEntity* root = Get2dRoot(background))
            root->SetExtent(extent, false, !isLaidOutAgain);
    }
}

QXResult RQXRenderManager::PreClearAll()
{
    ForgetEntities();
    ForEachRenderContext([](QXRenderContext& renderContext) {
        renderContext.Reset();
        renderContext.SetRenderOptions(QXRenderOptions::Default);
    });
    ClearTemporaryCallbacks();
    vertexBuffers.Free();

    QXEngineContext& context = *GetContext();
    // Asks the engine context and not renderContexts, so a render context that isn't in that list
    // is prepared as well.
    for (QXObject* object : ListObjects(context, QXClassIds::RenderContext))
        static_cast<QXRenderContext*>(object)->PrepareClearAll();
    for (QXObject* object : ListObjects(context, QXClassIds::Entity3d))
        static_cast<RQXRenderObject*>(object)->ClearDrawCallbacks();
    for (QXObject* object : ListObjects(context, QXClassIds::Mesh))
        static_cast<QXMesh*>(object)->RemoveAllCallbacks();
    return QXResults::Ok;
}

QXResult RQXRenderManager::BeginFrame()
{
    for (int i = 0; i < RenderContextCount(); ++i) {
        // Only the context at index 0 gets true. If that entry no longer leads to an object, none
        // does in this frame.
        if (QXRenderContext* renderContext = RenderContextAt(i))
            renderContext->BeginFrame(i == 0);
    }
    BeginEntityFrame();
    FlushTemporaryCallbacks();
    return QXResults::Ok;
}

QXResult RQXRenderManager::EndFrame()
{
    // The reverse of BeginFrame: entities begin their frame after the render contexts and end it
    // before them.
    EndEntityFrame();
    ForEachRenderContext([](QXRenderContext& renderContext) { renderContext.EndFrame(); });
    return QXResults::Ok;
}

/// Calls `call(renderContext, object)` for all render objects among the ids in each view of the current
/// level, when that shows the scene.
template <class Call>
static void ForEachView(const QXEngineContext& context, const QXScene* scene, const QXObjectId* ids,
                        int count, Call call)
{
    const QXLevel* const level = context.GetCurrentLevel();
    if (level == nullptr || level->GetCurrentScene() != scene)
        return;
    for (int i = 0; i < level->GetRenderContextCount(); ++i) {
        // The count must not be negative, as the cast would make it huge. Ids of other objects are
        // skipped: two views and three ids, one of them of a material, give four calls.
        for (const QXObjectId id : std::span(ids, static_cast<std::size_t>(count))) {
            if (auto* object = QXCastObject<RQXRenderObject>(context.GetObject(id), QXClassIds::RenderObject))
                call(*level->GetRenderContext(i), object);
        }
    }
}

QXResult RQXRenderManager::ObjectsAddedToScene(QXScene* scene, const QXObjectId* ids, int count)
{
    ForEachView(*GetContext(), scene, ids, count,
                [](QXRenderContext& view, RQXRenderObject* object) { view.AttachObject(object); });
    return QXResults::Ok;
}

QXResult RQXRenderManager::ObjectsRemovedFromScene(QXScene* scene, const QXObjectId* ids, int count)
{
    ForEachView(*GetContext(), scene, ids, count,
                [](QXRenderContext& view, RQXRenderObject* object) { view.DetachObject(object); });
    return QXResults::Ok;
}

QXResult RQXRenderManager::QXEnd()
{
    for (const bool background : {false, true})
        GetContext()->DestroyObject(Get2dRoot(background));
    // The ids were needed for the lookup above. Once cleared, they can't lead to an object that
    // gets the same id later.
    roots2d = {};
    return QXResults::Ok;
}

QXResult RQXRenderManager::OnReset()
{
    debugQueue.Clear();
    profilingDisplay.Clear();
    ForEachRenderContext([](QXRenderContext& renderContext) { renderContext.ClearCompanionTextures(); });
    return QXResults::Ok;
}

QXResult RQXRenderManager::OnPause()
{
    FlushTemporaryCallbacks();
    return QXResults::Ok;
}

QXResult RQXRenderManager::ObjectsDeleted(const QXObjectId*, int)
{
    // The deleted ids aren't looked at; an entry is dropped if its own id leads to nothing now.
    renderContexts.DropMissing(GetContext());
    // Another object can get the id of a root that is gone.
    for (QXObjectId& root : roots2d) {
        if (GetContext()->GetObject(root) == nullptr)
            root = 0;
    }
    return QXResults::Ok;
}

QXResult RQXRenderManager::OnEventBit15()
{
    ForEachRenderContext([](QXRenderContext& renderContext) { renderContext.InvalidateProjection(); });
    return QXResults::Ok;
}

QXVertexBuffer* RQXRenderManager::MakeVertexBuffer()
{
    // The manager owns the buffer. The pointer given out holds until DestroyVertexBuffer,
    // PreClearAll or the destructor frees it.
    vertexBuffers.PushBack(std::make_unique<QXVertexBuffer>(GetContext()));
    return vertexBuffers.Back().get();
}

void RQXRenderManager::DestroyVertexBuffer(const QXVertexBuffer* buffer)
{
    vertexBuffers.RemoveAt(std::ranges::find(vertexBuffers, buffer, &std::unique_ptr<QXVertexBuffer>::get));
}

// Render contexts

QXRenderContext* RQXRenderManager::MakeRenderContext(SystemWindow* window, int driver,
                                                     const JxIntRect* rectangle, bool fullScreen,
                                                     int colorBits, int depthBits, int stencilBits,
                                                     int refreshRate)
{
    auto* const renderContext =
        static_cast<QXRenderContext*>(GetContext()->CreateObject(QXClassIds::RenderContext));
    if (renderContext == nullptr)
        return nullptr;
    // An object whose Create fails is destroyed again and isn't put in the list, so loops over the
    // contexts don't meet a half-made one.
    if (renderContext->Create(window, driver, rectangle, fullScreen, colorBits, depthBits, stencilBits,
                              refreshRate) != QXResults::Ok) {
        GetContext()->DestroyObject(renderContext);
        return nullptr;
    }
    renderContexts.PushBack(renderContext->GetId());
    return renderContext;
}

QXResult RQXRenderManager::DestroyRenderContext(QXRenderContext* renderContext)
{
    if (renderContext == nullptr || renderContext->GetContext() != GetContext())
        return QXResults::InvalidParameter;
    if (QXLevel* level = GetContext()->GetCurrentLevel())
        level->RemoveRenderContext(renderContext);
    // Taken off the list before the object goes, so that no id of a destroyed context stays
    // behind. One that isn't in the list is refused and not destroyed.
    if (renderContexts.EraseValue(renderContext->GetId()) == nullptr)
        return QXResults::InvalidParameter;
    GetContext()->DestroyObject(renderContext);
    return QXResults::Ok;
}

void RQXRenderManager::DetachRenderContext(const QXRenderContext* renderContext)
{
    // Forgets the id and destroys nothing. An id has a meaning only in its own engine context; one
    // from another could strike out the wrong entry.
    if (renderContext->GetContext() == GetContext())
        renderContexts.EraseValue(renderContext->GetId());
}

void RQXRenderManager::DestroyRenderContexts()
{
    // Each pass removes the entry at 0, either through DestroyRenderContext or, when its object is
    // gone, directly; otherwise the loop wouldn't end.
    while (!renderContexts.IsEmpty()) {
        if (QXRenderContext* first = RenderContextAt(0))
            DestroyRenderContext(first);
        else
            renderContexts.RemoveAt(0);
    }
}

int RQXRenderManager::RenderContextCount() const
{
    return renderContexts.Count();
}

QXRenderContext* RQXRenderManager::RenderContextAt(int index) const
{
    return static_cast<QXRenderContext*>(renderContexts.GetObject(GetContext(), index));
}

QXRenderContext* RQXRenderManager::RenderContextAtPoint(int x, int y) const
{
    // The middle of a pixel can't lie on a border at a whole pixel: where two views meet at x =
    // 100, pixel 100 is tested at 100.5 and belongs to the right one alone.
    const JxVec2 pixel{static_cast<float>(x) + 0.5f, static_cast<float>(y) + 0.5f};
    QXRenderContext* first = nullptr;
    QXRenderContext* shown = nullptr;
    for (int i = 0; i < RenderContextCount(); ++i) {
        QXRenderContext* const renderContext = RenderContextAt(i);
        JxIntRect window;
        if (renderContext == nullptr || !JxQueryWindowRect(renderContext->WindowHandle(), window) ||
            !window.Contains(x, y))
            continue;
        if (first == nullptr)
            first = renderContext;
        // Several views may share a window; the later ones are drawn over the others.
        if (shown != nullptr && shown->WindowHandle() != renderContext->WindowHandle())
            continue;
        JxRect view;
        renderContext->GetWindowRectangle(view, true);
        if (view.ContainsPoint(pixel))
            shown = renderContext;
    }
    // When the point is in a window but in none of the views, the first context whose window holds
    // it counts. With no such window the result is null.
    return shown != nullptr ? shown : first;
}

void RQXRenderManager::RenderAllContexts()
{
    ForEachRenderContext([](QXRenderContext& renderContext) { renderContext.RenderFrame(0); });
}

std::uint32_t RQXRenderManager::AllocateContextBit()
{
    // The complement plus 1 is the negative, which shares just the lowest set bit: 1100 in binary
    // gives 0100 and leaves 1000 free. With no bit free the result is 0, and releasing 0 changes
    // nothing.
    const std::uint32_t lowest = freeContextBits & (~freeContextBits + 1);
    freeContextBits &= ~lowest;
    return lowest;
}

void RQXRenderManager::ReleaseContextBit(std::uint32_t bit)
{
    freeContextBits |= bit;
}

void RQXRenderManager::DetachRasterizerContext(const QXRasterizerContext* rasterizerContext)
{
    // Goes through all objects of these classes, not just those in view, because any of them may
    // hold something of this rasterizer context.
    for (QXObject* object : ListObjects(*GetContext(), QXClassIds::Texture))
        static_cast<RQXTexture*>(object)->ForgetRasterizerContext(rasterizerContext);
    for (QXObject* object : ListObjects(*GetContext(), QXClassIds::Mesh))
        static_cast<RQXMesh*>(object)->ForgetRasterizerContext(rasterizerContext);
    for (QXObject* object : ListObjects(*GetContext(), QXClassIds::Sprite))
        static_cast<RQXSprite*>(object)->ForgetRasterizerContext(rasterizerContext);
}

void RQXRenderManager::DetachCompanionTexture(QXTexture* texture)
{
    // Each context checks for itself whether it draws into this texture, and ends that first.
    ForEachRenderContext(
        [&](QXRenderContext& renderContext) { renderContext.DetachCompanionTexture(texture); });
}

void RQXRenderManager::ReleaseVideoMemory()
{
    // A setting other than 0 keeps textures and sprites where they are. Meshes aren't released
    // here in either case.
    if (settings.disableTexturesFlushing != 0)
        return;
    for (QXObject* object : ListObjects(*GetContext(), QXClassIds::Texture))
        static_cast<RQXTexture*>(object)->ReleaseVideoMemory();
    for (QXObject* object : ListObjects(*GetContext(), QXClassIds::Sprite))
        static_cast<RQXSprite*>(object)->ReleaseVideoMemory();
}

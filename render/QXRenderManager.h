#pragma once

#include "Sources/managers/QXRenderContextOwner.h"
#include "mathlib/containers/JxArray.h"
#include "render/scene/RenderCallbackList.h"
#include "render/scene/RenderNode.h"

class QXMaterial;
class QXTexture;
class RQX2dEntity;
struct QXMaterialEffectInfo;
struct QXRenderSettings;

/// Materials that the render engine draws with by itself.
enum class QXDefaultMaterial
{
    Plain,       ///< for faces without a material
    StencilOnly, ///< leaves colours and depths as they are
    DepthOnly,   ///< leaves colours as they are
    Line,
    WireframeLayer, ///< drawn over a mesh
    Count,
};

/// The manager of the render engine, as the objects know it that it draws. A context may be without one: then
/// nothing is drawn, and objects have no rasterizer indexes. Every manager of QXRenderManagerGuid derives
/// from this class.
class QXRenderManager : public QXRenderContextOwner
{
public:
    using QXRenderContextOwner::QXRenderContextOwner;

    /// An index for objects of a QXRasterizerObjectKind, the same in all render contexts; 0 when there is no
    /// rasterizer.
    virtual int AllocateObjectIndex(std::uint32_t kind) = 0;
    virtual void FreeObjectIndex(int index, std::uint32_t kind) = 0;
    /// Deletes what all rasterizer contexts hold under the index.
    virtual void DeleteObjects(int index, std::uint32_t kind) = 0;

    virtual QXRenderSettings& GetSettings() = 0;

    virtual int RenderContextCount() const = 0;
    /// Null beyond the count.
    virtual QXRenderContext* RenderContextAt(int index) const = 0;

    /// All render contexts forget the texture, as what they draw into and as a companion of others.
    virtual void DetachCompanionTexture(QXTexture* texture) = 0;

    virtual int EffectCount() const = 0;
    /// Null for a number that no effect has.
    virtual const QXMaterialEffectInfo* EffectInfo(int effect) const = 0;
    /// Answers the effect's number.
    virtual int AddEffect(const QXMaterialEffectInfo& info) = 0;

    /// Null when somebody has deleted it.
    virtual QXMaterial* GetDefaultMaterial(QXDefaultMaterial which) const = 0;

    /// The 2D entity that all others stand below, in front of the 3D scene or behind it. Null before it is
    /// made and after the engine context has ended.
    virtual RQX2dEntity* Get2dRoot(bool background) const = 0;

    // 3D entities

    /// The root of the scene graph.
    RenderRootNode& GetRootNode() { return rootNode; }

    /// Entities whose world matrix has changed since the last frame began. Ids of deleted ones may be among
    /// them.
    const JxArray<QXObjectId>& GetMovedEntities() const { return movedEntities; }
    /// For the entity, which knows whether it is listed.
    void AddMovedEntity(const RQX3dEntity& entity);

    /// The entity remembers its world matrix at the start of each frame from now on, or no longer.
    void KeepPreviousTransform(const RQX3dEntity& entity, bool keep);

    /// Shows over an entity that was drawn what "QX2_3D/DisplayObjectInformation" asks for.
    virtual void DrawObjectInformation(QXRenderContext*, RQX3dEntity&) {}

    // Callbacks that go with the end of the frame

    /// For the callback list that takes the entry.
    void AddTemporaryCallback(RenderCallbackList& list, RenderCallbackList::Kind kind,
                              RenderCallbackList::Function function, std::intptr_t argument);
    /// Forgets the entries of a list that is cleared or ends.
    void RemoveTemporaryCallbacks(const RenderCallbackList& list);

protected:
    // Steps of the events that the derived manager receives.

    /// Takes all temporary callbacks out of their lists.
    void FlushTemporaryCallbacks();
    /// Forgets them and leaves the lists as they are.
    void ClearTemporaryCallbacks();

    /// At the start of a frame: notes the world matrices, and lets entities go that haven't moved since the
    /// end of the last one.
    void BeginEntityFrame();
    void EndEntityFrame();

    /// Before a clear-all: forgets all entities but those that survive it.
    void ForgetEntities();

private:
    struct TemporaryCallback
    {
        RenderCallbackList* list = nullptr;
        RenderCallbackList::Kind kind{};
        RenderCallbackList::Function function = nullptr;
        std::intptr_t argument = 0;
    };

    RenderRootNode rootNode;
    JxArray<QXObjectId> movedEntities;
    JxArray<QXObjectId> previousTransformEntities;
    JxArray<TemporaryCallback> temporaryCallbacks;
};

/// Null for a null context and while there is no render engine.
QXRenderManager* QXGetRenderManager(const QXEngineContext* context);

/// The defaults while there is no render engine.
const QXRenderSettings& QXGetRenderSettings(const QXEngineContext* context);

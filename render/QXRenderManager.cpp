/*
 * Keeps the render manager's per-frame lists: entities that moved, entities that remember their
 * previous matrix, and callbacks that last for one frame. Entities are listed by id and looked up
 * on each use, so one may be deleted while it is listed. BeginEntityFrame and EndEntityFrame work
 * as a pair through the Settled flag, which decides when a moved entity leaves its list.
 */
#include "render/QXRenderManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "entities/RQX3dEntity.h"
#include "render/QXRenderSettings.h"

#include <algorithm>

/// Keeps the elements for which `keep(element)` is true, in their order. The call may not change the array.
template <class T, class Keep>
static void KeepOnly(JxArray<T>& array, Keep keep)
{
    // Kept elements move to the front and the rest is cut off. From 4, 7, 9 without 7, the array
    // becomes 4, 9, 9 and is then resized to 2.
    const T* const end =
        std::remove_if(array.begin(), array.end(), [&](const T& element) { return !keep(element); });
    array.Resize(static_cast<int>(end - array.begin()));
}

/// The 3D entity of that id; null when it is gone.
static RQX3dEntity* FindEntity(const QXEngineContext& context, QXObjectId id)
{
    return QXCastObject<RQX3dEntity>(context.GetObject(id), QXClassIds::Entity3d);
}

void QXRenderManager::AddMovedEntity(const RQX3dEntity& entity)
{
    movedEntities.PushBack(entity.GetId());
}

void QXRenderManager::KeepPreviousTransform(const RQX3dEntity& entity, bool keep)
{
    if (keep)
        previousTransformEntities.AddIfAbsent(entity.GetId());
    else
        previousTransformEntities.EraseValue(entity.GetId());
}

void QXRenderManager::BeginEntityFrame()
{
    const QXEngineContext& context = *GetContext();
    // Ids of deleted entities are dropped on the way, here and in the next list.
    KeepOnly(previousTransformEntities, [&](QXObjectId id) {
        RQX3dEntity* entity = FindEntity(context, id);
        if (entity != nullptr)
            entity->RememberWorldTransform();
        return entity != nullptr;
    });
    KeepOnly(movedEntities, [&](QXObjectId id) {
        RQX3dEntity* entity = FindEntity(context, id);
        if (entity == nullptr)
            return false;
        // Settled was set at the end of the last frame. An entity that still has it hasn't moved
        // since, so it leaves the list and loses both flags; one without it stays for this frame.
        if ((entity->GetRenderFlags() & QX3dRenderFlags::Settled) == 0)
            return true;
        entity->ChangeRenderFlags(0, QX3dRenderFlags::Settled | QX3dRenderFlags::Moved);
        return false;
    });
}

void QXRenderManager::EndEntityFrame()
{
    // Deleted entities are only skipped; the next BeginEntityFrame removes their ids.
    for (const QXObjectId id : movedEntities) {
        if (RQX3dEntity* entity = FindEntity(*GetContext(), id))
            entity->ChangeRenderFlags(QX3dRenderFlags::Settled, 0);
    }
}

void QXRenderManager::ForgetEntities()
{
    rootNode.ResetRoot();
    // An id whose object is already gone counts as not surviving.
    const auto survives = [this](QXObjectId id) {
        const QXObject* object = GetContext()->GetObject(id);
        return object != nullptr && object->HasObjectFlags(QXObjectFlags::SurvivesClearAll);
    };
    KeepOnly(movedEntities, survives);
    KeepOnly(previousTransformEntities, survives);
}

void QXRenderManager::AddTemporaryCallback(RenderCallbackList& list, RenderCallbackList::Kind kind,
                                           RenderCallbackList::Function function, std::intptr_t argument)
{
    // The list's address is stored, so a list has to call RemoveTemporaryCallbacks before it ends;
    // otherwise the next flush would use a dangling pointer.
    temporaryCallbacks.PushBack({&list, kind, function, argument});
}

void QXRenderManager::RemoveTemporaryCallbacks(const RenderCallbackList& list)
{
    KeepOnly(temporaryCallbacks, [&](const TemporaryCallback& callback) { return callback.list != &list; });
}

void QXRenderManager::FlushTemporaryCallbacks()
{
    for (const TemporaryCallback& callback : temporaryCallbacks)
        callback.list->Remove(callback.kind, callback.function, callback.argument);
    temporaryCallbacks.Clear();
}

void QXRenderManager::ClearTemporaryCallbacks()
{
    temporaryCallbacks.Clear();
}

QXRenderManager* QXGetRenderManager(const QXEngineContext* context)
{
    // The cast is unchecked and relies on the context's render manager deriving from this class. A
    // null manager stays null.
    return context != nullptr ? static_cast<QXRenderManager*>(context->GetRenderManager()) : nullptr;
}

const QXRenderSettings& QXGetRenderSettings(const QXEngineContext* context)
{
    // Static because a reference is returned, which has to stay valid after the call.
    static const QXRenderSettings defaults;
    QXRenderManager* const manager = QXGetRenderManager(context);
    return manager != nullptr ? manager->GetSettings() : defaults;
}

/*
 * Keeps the context's active and inactive managers and calls the active ones when an engine event
 * occurs. RebuildEventLists sorts the active managers into one list per event bit, using the mask
 * and priority that each reports, and Dispatch walks a copy of the list for its event. The
 * wrappers further down supply the event bit, a text for error output and the call to make.
 * Running walks are chained through eventWalks, so a manager that is forgotten or deactivated
 * inside a callback can be struck from all of them. Code that changes the active list must bring
 * eventLists up to date as well.
 */
#include "Sources/QXEngineContext.h"

#include "Sources/QXResult.h"
#include "Sources/QXScopedValue.h"
#include "Sources/managers/QXAttributeManager.h"
#include "Sources/managers/QXBehaviorManager.h"
#include "Sources/managers/QXMessageManager.h"
#include "Sources/managers/QXObjectHold.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/managers/QXParameterManager.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/managers/QXRenderContextOwner.h"
#include "Sources/managers/QXTimeManager.h"
#include "Sources/managers/QXVariableManager.h"
#include "behavior/scenes/QXScene.h"
#include "mathlib/JxTimer.h"

// At most one active manager holds a given GUID. A second one with the same GUID is still kept,
// but in the inactive list and without QXInit, until ActivateManager swaps it in.
QXResult QXEngineContext::RegisterManager(QXBaseManager* manager)
{
    if (manager == nullptr)
        return QXResults::InvalidParameter;
    if (GetManagerByGuid(manager->GetGuid()) != nullptr) {
        inactiveManagers.PushBack(manager);
        return QXResults::AlreadyPresent;
    }
    managers.PushBack(manager);
    // Comes before QXInit, so that events raised from there already reach the new manager. Walks
    // that are under way go over their own copies and don't see it.
    RebuildEventLists();
    // Before the context is initialised the manager is only listed. This direct call doesn't look
    // at the event mask, whereas DispatchQXInit reaches only managers whose mask has the QXInit
    // bit.
    if (initialised)
        manager->QXInit();
    return QXResults::Ok;
}

// Drops the pointers to the manager that are listed here, comparing addresses only. It neither
// calls QXEnd nor deletes the manager.
void QXEngineContext::ForgetManager(QXBaseManager* manager)
{
    // Generic because the kept pointers have different types. The cast to the base makes them
    // comparable and needs the complete manager classes, not just forward declarations.
    const auto forget = [manager](auto*& kept) {
        if (static_cast<QXBaseManager*>(kept) == manager)
            kept = nullptr;
    };
    forget(variableManager);
    forget(objectManager);
    forget(parameterManager);
    forget(attributeManager);
    forget(timeManager);
    forget(messageManager);
    forget(behaviorManager);
    forget(pathManager);
    // This one is a cache: GetRenderManager looks the manager up again after it has been reset.
    forget(renderManager);

    inactiveManagers.EraseValue(manager);
    managers.EraseValue(manager);
    // Erasing by pointer is enough here. A rebuild would ask all remaining managers for their
    // masks and priorities again.
    for (JxArray<QXBaseManager*>& list : eventLists)
        list.EraseValue(manager);
    LeaveEventWalks(manager);
}

// A manager made later may stand at the same address, so the walks can't find out for themselves.
void QXEngineContext::LeaveEventWalks(const QXBaseManager* manager)
{
    // Dispatches can nest when a callback raises another event, so the walks are followed from the
    // innermost outwards.
    for (EventWalk* walk = eventWalks; walk != nullptr; walk = walk->outer) {
        for (QXBaseManager*& called : walk->managers) {
            // The slot is emptied, not erased: Dispatch is iterating over this very array, and
            // erasing would move the entries under it.
            if (called == manager)
                called = nullptr;
        }
    }
}

// Swaps managers that share a GUID. Activating one first ends the current holder and moves it to
// the inactive list; deactivating one leaves the GUID without an active manager.
void QXEngineContext::ActivateManager(QXBaseManager* manager, bool activate)
{
    if (manager == nullptr)
        return;
    QXBaseManager* holder = GetManagerByGuid(manager->GetGuid());
    // Nothing to do if the manager is already in the wanted state. Say A is active and B has the
    // same GUID: deactivating B compares false with false and returns, while activating B compares
    // true with false and goes on to replace A.
    if (activate == (holder == manager))
        return;
    if (holder != nullptr) {
        holder->QXEnd();
        managers.EraseValue(holder);
        inactiveManagers.PushBack(holder);
        // A walk under way may still have the holder ahead of it and would call it after its
        // QXEnd.
        LeaveEventWalks(holder);
    }
    if (activate) {
        managers.PushBack(manager);
        inactiveManagers.EraseValue(manager);
        manager->QXInit();
    }
    // Comes last, so the mask and priorities are read after QXInit has run.
    RebuildEventLists();
}

// Has to run after a change to the active list, and also when a manager starts to report another
// mask or priority, because both are read only here.
void QXEngineContext::RebuildEventLists()
{
    for (JxArray<QXBaseManager*>& list : eventLists)
        list.Resize(0);
    for (QXBaseManager* manager : managers) {
        const std::uint32_t mask = manager->EventMask();
        // Bit n of the mask belongs to list n, the same mapping that Dispatch uses.
        for (int bit = 0; bit < 32; ++bit) {
            const std::uint32_t event = 1u << bit;
            if ((mask & event) == 0)
                continue;
            JxArray<QXBaseManager*>& list = eventLists[bit];
            const int priority = manager->EventPriority(event);
            int position = 0;
            // Higher priorities come first, and equal ones keep the order of the active list
            // because of the >=. Managers A, B and C with priorities 0, 5 and 0 end up as B, A, C.
            while (position < list.Count() && list[position]->EventPriority(event) >= priority)
                ++position;
            list.Insert(list.begin() + position, manager);
        }
    }
}

// Searches active managers only, which is what lets RegisterManager and ActivateManager use it to
// find the holder of a GUID.
QXBaseManager* QXEngineContext::GetManagerByGuid(const QXGuid& guid) const
{
    for (QXBaseManager* manager : managers) {
        if (manager->GetGuid() == guid)
            return manager;
    }
    return nullptr;
}

// The index is a position in the active list, so it doesn't identify a manager for longer than
// that list stays unchanged.
QXBaseManager* QXEngineContext::GetManagerByIndex(int index) const
{
    return index >= 0 && index < managers.Count() ? managers[index] : nullptr;
}

QXBaseManager* QXEngineContext::GetManagerByName(const char* name) const
{
    // Active managers are searched first, so one of them wins over an inactive manager with the
    // same name.
    for (const JxArray<QXBaseManager*>* list : {&managers, &inactiveManagers}) {
        for (QXBaseManager* manager : *list) {
            if (JxStringRef(manager->GetName()).CompareIgnoringCase(name) == 0)
                return manager;
        }
    }
    return nullptr;
}

QXBaseManager* QXEngineContext::GetInactiveManager(int index) const
{
    return index >= 0 && index < inactiveManagers.Count() ? inactiveManagers[index] : nullptr;
}

bool QXEngineContext::IsGuidOfInactiveManager(const QXGuid& guid) const
{
    for (const QXBaseManager* manager : inactiveManagers) {
        if (manager->GetGuid() == guid)
            return true;
    }
    return false;
}

QXBaseManager* QXEngineContext::GetRenderManager() const
{
    // A failed search leaves the cache null, so it is repeated on the next call until a render
    // manager is active.
    if (renderManager == nullptr)
        renderManager = GetManagerByGuid(QXRenderManagerGuid);
    return renderManager;
}

// Handlers may register, activate or delete managers, so the walk goes over a copy of the list.
template <typename Call>
void QXEngineContext::Dispatch(std::uint32_t event, const char* eventName, Call call, bool timed)
{
    // Turns the event bit into its list index, for example 8 into 3. The event must have exactly
    // one bit set; for 0 the loop would find no end.
    int bit = 0;
    while (event >> bit != 1)
        ++bit;
    const QXObjectHold hold(this); // for those that the event tells of
    // Links this walk in front of the outer ones so that LeaveEventWalks finds it; the scope below
    // unlinks it again when the dispatch ends.
    EventWalk walk{eventLists[bit], eventWalks};
    const QXScopedValue<EventWalk*> walkScope(eventWalks, &walk);
    const QXScopedValue<QXBaseManager*> calledScope(managerBeingCalled, nullptr);
    // A reference to the slot, not a copy of the pointer: if the callback gets its own manager
    // removed, LeaveEventWalks nulls the slot and the checks after the call see it.
    for (QXBaseManager*& manager : walk.managers) {
        if (manager == nullptr)
            continue;
        managerBeingCalled = manager;
        JxCycleTimer timer;
        if (timed)
            timer.Start();
        // A manager that throws is reported and the remaining ones are still called.
        try {
            call(*manager);
        } catch (...) {
            ConsolePrintf("[%s] Error : %s", manager != nullptr ? manager->GetName() : "", eventName);
        }
        // Time is also added for a call that threw, but not for a manager that left during it, as
        // its pointer is gone.
        if (timed && manager != nullptr)
            manager->AddProfileTime(timer.ElapsedMilliseconds());
    }
}

template <typename Call>
void QXEngineContext::DispatchTimed(std::uint32_t event, const char* eventName, Call call)
{
    Dispatch(event, eventName, call, true);
}

void QXEngineContext::DispatchObjectsToBeDeleted(const QXObjectId* ids, int count)
{
    // The lambda copies the pointer, not the ids, so the array has to last until the last manager
    // has been called.
    Dispatch(QXManagerEvent::ObjectsToBeDeleted, "Object To Be Deleted",
             [=](QXBaseManager& manager) { manager.ObjectsToBeDeleted(ids, count); });
}

void QXEngineContext::DispatchObjectsDeleted(const QXObjectId* ids, int count)
{
    Dispatch(QXManagerEvent::ObjectsDeleted, "Object Deleted",
             [=](QXBaseManager& manager) { manager.ObjectsDeleted(ids, count); });
}

void QXEngineContext::DispatchPreClearAll()
{
    Dispatch(QXManagerEvent::PreClearAll, "PreClearAll",
             [](QXBaseManager& manager) { manager.PreClearAll(); });
}

void QXEngineContext::DispatchPostClearAll()
{
    Dispatch(QXManagerEvent::PostClearAll, "PostClearAll",
             [](QXBaseManager& manager) { manager.PostClearAll(); });
}

void QXEngineContext::DispatchQXInit()
{
    Dispatch(QXManagerEvent::QXInit, "QXInit", [](QXBaseManager& manager) { manager.QXInit(); });
}

void QXEngineContext::DispatchQXEnd()
{
    Dispatch(QXManagerEvent::QXEnd, "QXEnd", [](QXBaseManager& manager) { manager.QXEnd(); });
}

void QXEngineContext::DispatchPreSave()
{
    Dispatch(QXManagerEvent::PreSave, "Pre Save", [](QXBaseManager& manager) { manager.PreSave(); });
}

void QXEngineContext::DispatchPostSave()
{
    Dispatch(QXManagerEvent::PostSave, "Post Save", [](QXBaseManager& manager) { manager.PostSave(); });
}

void QXEngineContext::DispatchObjectsAddedToScene(QXScene* scene, const QXObjectId* ids, int count)
{
    Dispatch(QXManagerEvent::ObjectsAddedToScene, "Objects Added To Scene", [=](QXBaseManager& manager) {
        // Asked anew for each manager, since the callback of an earlier one may have marked the
        // scene for deletion. The rest then aren't told of it.
        if (!scene->IsMarkedForDeletion())
            manager.ObjectsAddedToScene(scene, ids, count);
    });
}

void QXEngineContext::DispatchObjectsRemovedFromScene(QXScene* scene, const QXObjectId* ids, int count)
{
    Dispatch(QXManagerEvent::ObjectsRemovedFromScene, "Objects Removed From Scene",
             [=](QXBaseManager& manager) {
                 if (!scene->IsMarkedForDeletion())
                     manager.ObjectsRemovedFromScene(scene, ids, count);
             });
}

void QXEngineContext::DispatchPreCopy(QXDependencyContext& walk)
{
    // Captured by reference, so the managers work on the caller's own walk and can change it.
    Dispatch(QXManagerEvent::PreCopy, "Pre Copy", [&](QXBaseManager& manager) { manager.PreCopy(walk); });
}

void QXEngineContext::DispatchPostCopy(QXDependencyContext& walk)
{
    Dispatch(QXManagerEvent::PostCopy, "Post Copy", [&](QXBaseManager& manager) { manager.PostCopy(walk); });
}

void QXEngineContext::DispatchPreRender(QXRenderContext* renderContext)
{
    // The render events from here to DispatchPostFullscreen are timed per manager; the other
    // events aren't.
    DispatchTimed(QXManagerEvent::PreRender, "Pre Render",
                  [=](QXBaseManager& manager) { manager.PreRender(renderContext); });
}

void QXEngineContext::DispatchPostRender(QXRenderContext* renderContext)
{
    DispatchTimed(QXManagerEvent::PostRender, "Post Render",
                  [=](QXBaseManager& manager) { manager.PostRender(renderContext); });
}

void QXEngineContext::DispatchPreSpriteRender(QXRenderContext* renderContext)
{
    DispatchTimed(QXManagerEvent::PreSpriteRender, "PreSprite Render",
                  [=](QXBaseManager& manager) { manager.PreSpriteRender(renderContext); });
}

void QXEngineContext::DispatchPostSpriteRender(QXRenderContext* renderContext)
{
    DispatchTimed(QXManagerEvent::PostSpriteRender, "PostSprite Render",
                  [=](QXBaseManager& manager) { manager.PostSpriteRender(renderContext); });
}

void QXEngineContext::DispatchPreBackToFront(QXRenderContext* renderContext)
{
    DispatchTimed(QXManagerEvent::PreBackToFront, "Pre Back To Front",
                  [=](QXBaseManager& manager) { manager.PreBackToFront(renderContext); });
}

void QXEngineContext::DispatchPostBackToFront(QXRenderContext* renderContext)
{
    DispatchTimed(QXManagerEvent::PostBackToFront, "Post Back To Front",
                  [=](QXBaseManager& manager) { manager.PostBackToFront(renderContext); });
}

void QXEngineContext::DispatchPreFullscreen(int value, QXRenderContext* renderContext)
{
    DispatchTimed(QXManagerEvent::PreFullscreen, "Pre Fullscreen",
                  [=](QXBaseManager& manager) { manager.PreFullscreen(value, renderContext); });
}

void QXEngineContext::DispatchPostFullscreen(int value, QXRenderContext* renderContext)
{
    DispatchTimed(QXManagerEvent::PostFullscreen, "Post fullscreen",
                  [=](QXBaseManager& manager) { manager.PostFullscreen(value, renderContext); });
}

void QXEngineContext::DispatchRasterizerEvent(int event, void* data)
{
    // The event parameter is merely passed on to the managers. The list is chosen by the
    // OnRasterizerEvent bit.
    Dispatch(QXManagerEvent::OnRasterizerEvent, "OnRasterizerEvent",
             [=](QXBaseManager& manager) { manager.OnRasterizerEvent(event, data); });
}

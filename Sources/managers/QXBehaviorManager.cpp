/*
 * Keeps a count of activations per object id, a list of behaviors flagged for the current frame
 * and a list of objects that can be sorted by priority. The engine's events empty these at a
 * clear-all and purge them when objects are deleted. Pause and resume are passed on to the
 * behaviors through the context.
 */
#include "Sources/managers/QXBehaviorManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/managers/QXVariableManager.h"
#include "Sources/objects/QXBeObject.h"
#include "Sources/objects/QXObjectArrays.h"
#include "behavior/QXBehavior.h"

namespace {
constexpr QXGuid BehaviorManagerGuid = {0x58D621AE, 0};
constexpr const char* MaxIterationVariable = "BehaviorManager/MaxIteration";
constexpr int DefaultMaxIteration = 8000;
} // namespace

QXBehaviorManager::QXBehaviorManager(QXEngineContext* context)
    : QXBaseManager(context, BehaviorManagerGuid, "Behavior Manager")
{
    context->GetVariableManager()->RegisterIntVariable(
        MaxIterationVariable, &maxIteration, DefaultMaxIteration,
        QXVariableFlags::SavedWithLevel | QXVariableFlags::SavedWhenModified,
        "This is the maximum iteration count of a behavior in the same frame.");
    context->RegisterManager(this);
}

QXBehaviorManager::~QXBehaviorManager()
{
    // The variable was registered with the address of maxIteration, which ends with this object.
    GetContext()->GetVariableManager()->UnregisterVariable(MaxIterationVariable);
}

std::uint32_t QXBehaviorManager::EventMask() const
{
    return QXManagerEvent::ObjectsToBeDeleted | QXManagerEvent::ObjectsDeleted | QXManagerEvent::BeginFrame |
           QXManagerEvent::PreClearAll | QXManagerEvent::OnResume | QXManagerEvent::OnPause;
}

void QXBehaviorManager::ForgetFrameBehaviors()
{
    // The flag says that a behavior is in the list, so it must be cleared while the list still
    // leads to the behaviors.
    for (QXBehavior* behavior : frameBehaviors)
        behavior->ModifyFlags(0, QXBehaviorFlags::InFrameList);
    frameBehaviors.Clear();
}

QXResult QXBehaviorManager::PreClearAll()
{
    processedObjects.Free();
    activeObjects.Clear();
    ForgetFrameBehaviors();
    return QXResults::Ok;
}

QXResult QXBehaviorManager::BeginFrame()
{
    ForgetFrameBehaviors();
    return QXResults::Ok;
}

QXResult QXBehaviorManager::OnPause()
{
    GetContext()->NotifyAllBehaviors(QXBehaviorMessage::Pause);
    return QXResults::Ok;
}

QXResult QXBehaviorManager::OnResume()
{
    GetContext()->NotifyAllBehaviors(QXBehaviorMessage::Resume);
    return QXResults::Ok;
}

// These two lists hold pointers and must be purged before the objects go. The active counts are
// kept by id and can wait for ObjectsDeleted.
QXResult QXBehaviorManager::ObjectsToBeDeleted(const QXObjectId*, int)
{
    QXDropMarked(processedObjects);
    QXDropMarked(frameBehaviors);
    return QXResults::Ok;
}

QXResult QXBehaviorManager::ObjectsDeleted(const QXObjectId* ids, int count)
{
    for (int i = 0; i < count; ++i) {
        // An id that still leads to an object keeps its count.
        if (GetContext()->GetObject(ids[i]) == nullptr)
            activeObjects.Remove(ids[i]);
    }
    return QXResults::Ok;
}

QXResult QXBehaviorManager::AddActiveObject(const QXObject* object)
{
    if (object == nullptr)
        return QXResults::InvalidObject;
    // Activations add up: after two of them, one removal leaves a count of 1.
    activeObjects.Insert(object->GetId(), GetActiveCount(object->GetId()) + 1);
    return QXResults::Ok;
}

QXResult QXBehaviorManager::RemoveActiveObject(const QXObject* object)
{
    if (object == nullptr)
        return QXResults::InvalidObject;
    // An entry that falls to 0 stays in the table; GetActiveCount gives the same answer for it as
    // for an unknown id.
    activeObjects.Insert(object->GetId(), GetActiveCount(object->GetId()) - 1);
    return QXResults::Ok;
}

int QXBehaviorManager::GetActiveCount(QXObjectId id) const
{
    const int* count = activeObjects.FindValue(id);
    return count != nullptr ? *count : 0;
}

void QXBehaviorManager::SortByPriority()
{
    // Higher priorities come first: for a with 5 and b with 20 the result is 15, which places b
    // ahead.
    processedObjects.SortChildren(
        [](const QXBeObject* a, const QXBeObject* b) { return b->GetPriority() - a->GetPriority(); });
}

#pragma once

#include "Sources/managers/QXBaseManager.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxHashMap.h"

/// Keeps track of the behavioural objects that are active in the current scene.
class QXBehaviorManager final : public QXBaseManager
{
public:
    explicit QXBehaviorManager(QXEngineContext* context);
    ~QXBehaviorManager() override;

    QXResult PreClearAll() override;
    QXResult BeginFrame() override;
    QXResult OnPause() override;
    QXResult OnResume() override;
    QXResult ObjectsToBeDeleted(const QXObjectId* ids, int count) override;
    QXResult ObjectsDeleted(const QXObjectId* ids, int count) override;
    std::uint32_t EventMask() const override;

    /// Count how often an object was made active; -34 for null.
    QXResult AddActiveObject(const QXObject* object);
    QXResult RemoveActiveObject(const QXObject* object);
    /// 0 for objects that were never counted.
    int GetActiveCount(QXObjectId id) const;

    /// Objects of higher priority first, equals in their order.
    void SortByPriority();
    JxArray<QXBeObject*>& GetProcessedObjects() { return processedObjects; }
    /// Behaviours touched during the frame; each carries QXBehaviorFlags::InFrameList.
    JxArray<QXBehavior*>& GetFrameBehaviors() { return frameBehaviors; }
    int GetMaxIteration() const { return maxIteration; }

private:
    void ForgetFrameBehaviors();

    JxArray<QXBehavior*> frameBehaviors;
    JxArray<QXBeObject*> processedObjects;
    JxHashMap<QXObjectId, int> activeObjects;
    std::int32_t maxIteration = 0;
};

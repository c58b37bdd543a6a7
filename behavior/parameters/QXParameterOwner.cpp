/*
 * Takes a parameter that is going away out of whatever refers to it as its owner: the operation,
 * if there is one, then the behaviour and its parents.
 */
#include "behavior/parameters/QXParameterOwner.h"

#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "behavior/QXBehavior.h"
#include "behavior/QXChain.h"
#include "behavior/parameters/QXParameterOperation.h"

void QXLeaveParameterOwner(const QXObject* parameter, QXObject* owner)
{
    if (QXObjectDerivesFrom(owner, QXClassIds::ParameterOperation)) {
        auto* operation = static_cast<QXParameterOperation*>(owner);
        operation->ForgetParameter(parameter);
        // Operations aren't part of the parent chain, so the walk starts at the operation's
        // behaviour.
        owner = operation->GetOwner();
    }
    // A behaviour may go while those above it, which can list the same parameter, stay.
    QXFollowChain(
        QXCastToBehavior(owner), [](const QXBehavior* behavior) { return behavior->GetParent(); },
        [parameter](QXBehavior* behavior) {
            if (!behavior->IsMarkedForDeletion())
                behavior->ForgetParameter(parameter);
        });
}

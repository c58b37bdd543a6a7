/*
 * Pairs BeginHold with EndHold over a scope, and keeps the manager from construction on so that
 * both reach the same one.
 */
#include "Sources/managers/QXObjectHold.h"

#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXObjectManager.h"

QXObjectHold::QXObjectHold(const QXEngineContext* context)
    : manager(context != nullptr ? context->GetObjectManager() : nullptr)
{
    if (manager != nullptr)
        manager->BeginHold();
}

QXObjectHold::~QXObjectHold()
{
    if (manager != nullptr)
        manager->EndHold();
}

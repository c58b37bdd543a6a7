#pragma once

#include "Sources/managers/QXBaseManager.h"

/// The GUID under which a render engine registers its manager.
inline constexpr QXGuid QXRenderManagerGuid = {0xA213C8D5, 0};

/// What the engine core asks of the render manager. Every manager of that GUID derives from this class.
class QXRenderContextOwner : public QXBaseManager
{
public:
    using QXBaseManager::QXBaseManager;

    /// Destroys all render contexts; called when the engine context ends.
    virtual void DestroyRenderContexts() = 0;
};

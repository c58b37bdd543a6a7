#pragma once

#include "Sources/QXTypes.h"
#include "Sources/files/QXChunk.h"

#include <memory>

/// One object's state outside a scene file, as scenes keep it and copies take it; null for a null object.
std::unique_ptr<QXChunk> QXSaveObjectState(QXObject* object, std::uint32_t flags);

/// -1 for a null object.
QXResult QXLoadObjectState(QXObject* object, QXChunk* chunk);

#pragma once

#include "Sources/QXTypes.h"

/// Takes a parameter that is about to be destroyed out of the operation that owns it and out of the lists of
/// all behaviours from its owner upward.
void QXLeaveParameterOwner(const QXObject* parameter, QXObject* owner);

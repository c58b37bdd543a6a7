#pragma once

#include "Sources/QXTypes.h"
#include "mathlib/containers/JxHashMap.h"
#include "mathlib/containers/QXGuid.h"

class QXBehaviorPrototype;
struct QXObjectDeclaration;

/// The building blocks that plug-ins have declared, for the whole process. The table owns them.
JxHashMap<QXGuid, QXObjectDeclaration*>& QXDeclarationTable();

/// The caller owns the declaration until it is handed to the plug-in manager.
QXObjectDeclaration* QXNewObjectDeclaration(const char* name);
QXObjectDeclaration* QXFindObjectDeclaration(const QXGuid& guid);

/// For the prototype factories of declarations; filed nowhere.
QXBehaviorPrototype* QXNewBehaviorPrototype(const char* name);

/// The prototype of a declared building block, built on first request; null when there is none.
QXBehaviorPrototype* QXGetPrototype(const QXGuid& guid);

/// Deletes all declarations with their prototypes; part of the engine's shut-down.
void QXDeleteObjectDeclarations();

#pragma once

#include "Sources/QXTypes.h"

class JxString;

/// Starts the engine, once, before any other engine operation. The module is the handle of the shared library
/// that holds the engine; null means the main program.
QXResult QXStartEngine(void* module);

/// Ends what QXStartEngine began; all engine contexts are gone by then. The engine can be started again.
QXResult QXStopEngine();

/// Folder of the module, ending with a separator; empty while the engine is stopped.
const char* QXGetStartPath();
const char* QXGetPluginPath();

/// Storage of the two paths, which every context publishes as named variables.
JxString& QXStartPathText();
JxString& QXPluginPathText();

/// Index under which the engine writes its log lines.
extern int QXLogSource;

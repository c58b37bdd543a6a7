#pragma once

class QXEngineContext;

/// The engine context that all exports share. The first call registers the plug-ins that belong to the
/// exporter and makes the context; between exports it is empty. Null when it can't be made.
QXEngineContext* OpenExportEngine(void* mainWindow);

/// Ends the context, before the engine stops. The next export begins anew.
void CloseExportEngine();

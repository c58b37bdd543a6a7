#pragma once

class QXEngineContext;

/// The engine context that exports share as long as the host looks for images in the same folders; between
/// exports it is empty. The first call also registers the plug-ins that belong to the exporter. Null when the
/// context can't be made.
QXEngineContext* OpenExportEngine(void* mainWindow);

/// Ends the context, before the engine stops. The next export begins anew.
void CloseExportEngine();

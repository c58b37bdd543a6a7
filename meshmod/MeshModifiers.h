#pragma once

struct QXPluginEntry;

/// The record of the level-of-detail manager.
const QXPluginEntry* QXDescribeLODManager();

/// Registers the plug-ins of this library with the plug-in manager. Once a start of the engine, before its
/// first context.
void RegisterMeshModifiers();

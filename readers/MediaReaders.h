#pragma once

/// Registers the plug-ins of all readers of pictures and movies with the plug-in manager. Done once, after
/// the engine's start and before its first context.
void RegisterMediaReaders();

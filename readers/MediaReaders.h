#pragma once

/// Registers the plug-ins of all readers with the plug-in manager: pictures as BMP, TGA, PCX, PNG, JPEG, DDS
/// and TIFF files, and AVI movies. Done once, after the engine's start and before its first context.
void RegisterMediaReaders();

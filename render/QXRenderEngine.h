#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"

#include <cstdint>

class JxLock;
class QXRasterizer;
struct QXPluginEntry;

/// How a library of rasterizers describes itself. Rasterizer plug-ins hand a function that fills one to
/// QXPluginManager::AddRasterizer.
struct QXRasterizerInfo
{
    JxString libraryName; ///< empty for the built-in rasterizer
    JxString description;
    std::int32_t flags = 0; ///< for the library alone

    /// Null when the rasterizer can't run. The window may be null.
    QXRasterizer* (*start)(void* window, JxLock* lock) = nullptr;
    void (*close)(QXRasterizer* rasterizer) = nullptr;
    /// Told before each start whether a reference rasterizer is wanted; may be null.
    void (*setReferenceMode)(int on) = nullptr;
};

/// The rasterizers of this process. A library that fails to start leaves the list.
JxArray<QXRasterizerInfo>& QXGetRasterizerList();

/// Fills the list with what the plug-in manager knows, or else with the null rasterizer. Only the first call
/// does anything.
void QXEnumerateRasterizers();

/// The plug-in's record; also prepares the process for the render engine.
const QXPluginEntry* QXDescribeRenderEngine();

/// Registers the render engine with the plug-in manager. Once a start of the engine, before its first
/// context; each context then gets a render manager.
void RegisterRenderEngine();

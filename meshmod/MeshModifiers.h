#pragma once

#include "Sources/plugins/QXPluginEntry.h"
#include "mathlib/containers/JxArray.h"

struct QXObjectDeclaration;

/// Parameter types that the building blocks bring along.
struct QXMeshModifierTypes
{
    static constexpr QXGuid RGBComponent{0x39D40DF7, 0x48433312};
    static constexpr QXGuid LODManagerFlags{0x3C5302CC, 0x2A611067};
    static constexpr QXGuid LODAttributeFlags{0x7E4417E1, 0x5D0D45B3};
};

/// The record of the building blocks for 0, of the level-of-detail manager for 1, and for any other index the
/// one that was asked for last. Valid until the next call.
const QXPluginEntry* QXDescribeMeshModifiers(int index);

/// Adds the declarations of all building blocks, which the plug-in manager then owns.
void QXDeclareMeshModifiers(JxArray<QXObjectDeclaration*>& declarations);

/// Registers the plug-ins of this library with the plug-in manager. Once a start of the engine, before its
/// first context.
void RegisterMeshModifiers();

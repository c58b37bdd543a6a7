#pragma once

#include <cstdint>

/// Sections of a mesh's chunk. Most are also the save flag that asks for them; the Wide forms, with 32-bit
/// indexes, go by the flag of the plain ones.
struct MeshSections
{
    enum : std::uint32_t
    {
        Flags = 0x2000,
        Channels = 0x4000,
        FaceWords = 0x8000, ///< only read
        Faces = 0x10000,
        WideFaces = 0x11000,
        Vertices = 0x20000,
        Lines = 0x40000,
        WideLines = 0x41000,
        Weights = 0x80000,
        Groups = 0x100000,
        ChannelData = 0x200000,
        Primitives = 0x400000,
        WidePrimitives = 0x401000,
        Progressive = 0x800000,
        BlendShapes = 0x1000000,
        Any = 0x1FFF000,

        Patches = 0x8000000, ///< of meshes made of patches
    };
};

/// What a block of vertices leaves out.
struct QXVertexBlockFlags
{
    enum : std::uint32_t
    {
        OneDiffuse = 0x1, ///< for all vertices
        OneSpecular = 0x2,
        NoNormals = 0x4, ///< they are those of BuildNormals
        OneUV = 0x8,
        NoPositions = 0x10,
    };
};

/// Which values a block of vertices can hold at all.
struct VertexBlockLayout
{
    int headWords = 1; ///< in front of the values
    bool hasColors = true;
    bool hasNormals = true;
};

/// From this number of vertices (for primitives also faces) on, indexes are saved with 32 bits.
inline constexpr int FirstWideCount = 65535;

/// Object versions before this one have an older layout.
inline constexpr int FirstGroupedVersion = 9;

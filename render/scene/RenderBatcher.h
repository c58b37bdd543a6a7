#pragma once

#include "Sources/QXTypes.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/math/JxRect.h"
#include "render/QXResolvedMaterial.h"
#include "render/rasterizer/QXDrawData.h"
#include "render/rasterizer/QXVertexFormat.h"

#include <array>
#include <cstdint>

class QXMaterialGroup;
class QXMeshChannel;
class RQXMesh;
class SameChannelsBatch;

/// What primitives must have in common to be drawn after one set-up of the material.
struct PrimitiveBatchKey
{
    struct Flags
    {
        enum : std::uint32_t
        {
            WrapMask = 0x6, ///< QXWrapMode of the texture coordinates
            WrapShift = 1,
            Lit = 0x8,
            Blended = 0x10, ///< with the factors below in place of the material's
            SourceBlendShift = 24,
            DestBlendShift = 28,
        };
    };
    /// The flags that blend with two QXBlendFactors.
    static constexpr std::uint32_t BlendFlags(std::uint32_t source, std::uint32_t destination)
    {
        return Flags::Blended | source << Flags::SourceBlendShift | destination << Flags::DestBlendShift;
    }

    QXResolvedMaterial resolved;
    QXVertexFormat vertexFormat = 0;
    std::uint32_t flags = 0;
};

/// The channels that a mesh draws together with its materials, one texture stage each. Meshes with the same
/// channels share their set-up.
struct ChannelSetKey
{
    struct Channel
    {
        QXObjectId material = 0;
        std::uint32_t blend = 0; ///< source factor << 4 | destination factor

        friend constexpr bool operator==(const Channel&, const Channel&) = default;
    };
    static constexpr int MaxChannels = 7;

    std::array<Channel, MaxChannels> channels; ///< those behind the count are as new
    int count = 0;

    friend constexpr bool operator==(const ChannelSetKey&, const ChannelSetKey&) = default;
};

/// A part of a mesh: a material group or a channel.
struct BatchEntry
{
    RQXMesh* mesh = nullptr;
    RQX3dEntity* entity = nullptr;
    QXMaterialGroup* group = nullptr;
    QXMeshChannel* channel = nullptr;
};

/// Vertices and indexes of a mesh.
struct PreparedDraw
{
    RQXMesh* mesh = nullptr;
    RQX3dEntity* entity = nullptr;
    QXDrawVertexDataEx vertices;
    const std::uint32_t* indexes = nullptr;
    int indexCount = 0;
    QXPrimitiveType type = QXPrimitiveType::TriangleList;
};

/// A rectangle in the world, with its corners from the left bottom one over the left top one.
struct BatchQuad
{
    std::array<JxVec3, 4> corners;
    JxRect coordinates;        ///< of the texture at its edges
    std::uint32_t diffuse = 0; ///< A8R8G8B8, also the specular colour
    std::uint32_t specular = 0;
};

/// What entities of one priority draw.
struct BatchPriorityGroup
{
    JxArray<RQX3dEntity*> directEntities; ///< drawn one by one before the batches
};

/// Collects what a frame draws, so that all that shares a material is drawn in a row. Callbacks may change
/// and delete what was collected until then.
class RenderBatcher
{
public:
    virtual ~RenderBatcher() = default;

    /// The present group when it has that priority, else a new one. Entities come in the order in which they
    /// are to be drawn.
    virtual BatchPriorityGroup& GetPriorityGroup(int priority) = 0;
    /// The batches of all meshes with the same channels; those with tangents are kept apart.
    virtual SameChannelsBatch* FindChannelsBatch(BatchPriorityGroup& group, const ChannelSetKey& key,
                                                 bool withTangents) = 0;
    /// Pass 0 draws the surfaces, later ones what lies over them. The channels may be null.
    virtual void AddToMaterialBatch(BatchPriorityGroup& group, const PrimitiveBatchKey& key,
                                    const BatchEntry& entry, SameChannelsBatch* channels, int pass) = 0;
    virtual void AddToChannelBatch(BatchPriorityGroup& group, const PrimitiveBatchKey& key,
                                   const PreparedDraw& draw, int pass) = 0;
    /// For materials without shader.
    virtual void AddQuad(BatchPriorityGroup& group, const PrimitiveBatchKey& key, const BatchQuad& quad) = 0;
};

#pragma once

#include "mathlib/containers/JxHashMap.h"
#include "render/scene/QXDynamicDrawData.h"
#include "render/scene/RenderBatcher.h"

#include <memory>

class QXRasterizerContext;
class QXShaderManager;
class RQXMaterial;
class RQXRenderContext;

/// All that is drawn with one material.
struct PrimitiveBatch
{
    /// A part of a mesh as it was when it was collected.
    template <class Part>
    struct Collected
    {
        Part part;
        std::int32_t meshStamp = 0;
        bool clips = true;
    };

    void Clear()
    {
        quads.Clear();
        entries.Clear();
        preparedDraws.Clear();
    }

    JxArray<Collected<BatchEntry>> entries;
    JxArray<Collected<PreparedDraw>> preparedDraws;
    JxArray<BatchQuad> quads;
};

struct PrimitiveBatchKeyTraits
{
    using Lookup = const PrimitiveBatchKey&;
    static std::uint32_t Hash(const PrimitiveBatchKey& key);
    static bool Equal(const PrimitiveBatchKey& a, const PrimitiveBatchKey& b);
};
using PrimitiveBatchTable = JxHashMap<PrimitiveBatchKey, PrimitiveBatch*, PrimitiveBatchKeyTraits>;

/// The batches of meshes with the same channels.
class SameChannelsBatch
{
public:
    void Clear() { batches.Clear(); }

    PrimitiveBatchTable batches;
};

struct ChannelSetKeyTraits
{
    using Lookup = const ChannelSetKey&;
    static std::uint32_t Hash(const ChannelSetKey& key);
    static bool Equal(const ChannelSetKey& a, const ChannelSetKey& b) { return a == b; }
};

/// Objects that are used anew in each frame and keep their memory in between.
template <class T>
class FramePool
{
public:
    T& Take()
    {
        if (usedCount == items.Count())
            items.PushBack(std::make_unique<T>());
        return *items[usedCount++];
    }
    void Recycle()
    {
        for (int i = 0; i < usedCount; ++i)
            items[i]->Clear();
        usedCount = 0;
    }
    /// Those in use, in the order in which they were taken.
    int Count() const { return usedCount; }
    T& operator[](int index) { return *items[index]; }

private:
    JxArray<std::unique_ptr<T>> items;
    int usedCount = 0;
};

/// The batches of one frame. Within a group they are drawn in the order in which their materials came first.
class FrameBatches final : public RenderBatcher
{
public:
    BatchPriorityGroup& GetPriorityGroup(int priority) override;
    SameChannelsBatch* FindChannelsBatch(BatchPriorityGroup& group, const ChannelSetKey& key,
                                         bool withTangents) override;
    void AddToMaterialBatch(BatchPriorityGroup& group, const PrimitiveBatchKey& key, const BatchEntry& entry,
                            SameChannelsBatch* channels, int pass) override;
    void AddToChannelBatch(BatchPriorityGroup& group, const PrimitiveBatchKey& key, const PreparedDraw& draw,
                           int pass) override;
    void AddQuad(BatchPriorityGroup& group, const PrimitiveBatchKey& key, const BatchQuad& quad) override;

    /// Draws everything and starts anew. Takes QX3dDrawFlags, for entities that draw themselves.
    void Draw(RQXRenderContext& renderContext, std::uint32_t drawFlags);
    /// Starts anew.
    void Recycle();

    // Effects that look different on each entity. They are noted while a material is set up; false at any
    // other time.

    bool NoteTexGen(RQXMaterial* material, int mode, RQX3dEntity* referential, int stage);
    bool NoteFloorDot3Lighting(RQXMaterial* material, int stage);

private:
    static constexpr int PassCount = 8;

    struct Group : BatchPriorityGroup
    {
        void Clear();

        int priority = 0;
        /// Without and with tangents, which take the first two sets of texture coordinates.
        JxHashMap<ChannelSetKey, SameChannelsBatch*, ChannelSetKeyTraits> channelSets[2];
        PrimitiveBatchTable passes[PassCount];
        PrimitiveBatchTable shaderBatches;
    };
    struct TexGen
    {
        RQXMaterial* material;
        int mode;
        RQX3dEntity* referential;
        int stage;
    };
    struct FloorLighting
    {
        RQXMaterial* material;
        int stage;
    };
    class Drawing;

    PrimitiveBatch& FindBatch(PrimitiveBatchTable& table, const PrimitiveBatchKey& key);

    FramePool<Group> groups;
    FramePool<SameChannelsBatch> channelsBatches;
    FramePool<PrimitiveBatch> primitiveBatches;
    QXDynamicDrawData quadVertices;

    bool isNoting = false;
    JxArray<TexGen> texGens;
    JxArray<FloorLighting> floorLightings;
};

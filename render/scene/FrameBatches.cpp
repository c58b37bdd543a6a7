/*
 * Sorts what a frame draws into batches, so that parts with the same material and states are drawn
 * one after the other. A caller takes a priority group, the key and the pass pick a table in it,
 * and the Add methods find or make the batch for that key and append to it. Groups and batches
 * come from pools and the tables hold bare pointers into them, so the pools are recycled together
 * when the frame is done.
 */
#include "render/scene/FrameBatches.h"

#include "entities/RQX3dEntity.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/RQXMesh.h"

#include <algorithm>

std::uint32_t PrimitiveBatchKeyTraits::Hash(const PrimitiveBatchKey& key)
{
    // Shader data, technique and parameter material are left out. Keys that differ only there
    // share a hash, and Equal tells them apart.
    const QXMaterial* const material = key.resolved.material;
    return key.vertexFormat ^ key.flags ^ (material != nullptr ? material->GetId() : 0);
}

bool PrimitiveBatchKeyTraits::Equal(const PrimitiveBatchKey& a, const PrimitiveBatchKey& b)
{
    return a.resolved.material == b.resolved.material &&
           a.resolved.parameterMaterial == b.resolved.parameterMaterial &&
           a.resolved.shaderData == b.resolved.shaderData && a.resolved.technique == b.resolved.technique &&
           a.vertexFormat == b.vertexFormat && a.flags == b.flags;
}

std::uint32_t ChannelSetKeyTraits::Hash(const ChannelSetKey& key)
{
    std::uint32_t hash = 0;
    // XOR ignores order: two channels give the same hash when swapped, and two equal ones cancel
    // each other out.
    for (const ChannelSetKey::Channel& channel : key.channels)
        hash ^= channel.material << 8 | channel.blend;
    return hash;
}

void FrameBatches::Group::Clear()
{
    directEntities.Clear();
    for (auto& table : channelSets)
        table.Clear();
    for (PrimitiveBatchTable& table : passes)
        table.Clear();
    shaderBatches.Clear();
}

BatchPriorityGroup& FrameBatches::GetPriorityGroup(int priority)
{
    // Only the latest group is compared, so equal priorities must come in a row to share one: 1,
    // 1, 2 makes two groups, but 1, 2, 1 makes three.
    if (groups.Count() != 0 && groups[groups.Count() - 1].priority == priority)
        return groups[groups.Count() - 1];
    Group& group = groups.Take();
    group.priority = priority;
    return group;
}

SameChannelsBatch* FrameBatches::FindChannelsBatch(BatchPriorityGroup& group, const ChannelSetKey& key,
                                                   bool withTangents)
{
    auto& table = static_cast<Group&>(group).channelSets[withTangents];
    if (SameChannelsBatch* const* known = table.FindValue(key))
        return *known;
    return table.Insert(key, &channelsBatches.Take())->value;
}

template <class Part>
static PrimitiveBatch::Collected<Part> Collect(const Part& part)
{
    // The stamp lets the drawing notice that the mesh has changed since. Clipping is left out only
    // for an entity that was fully inside.
    return {part, part.mesh->GetPartsStamp(), part.entity == nullptr || !part.entity->WasFullyInside()};
}

PrimitiveBatch& FrameBatches::FindBatch(PrimitiveBatchTable& table, const PrimitiveBatchKey& key)
{
    if (PrimitiveBatch* const* known = table.FindValue(key))
        return **known;
    return *table.Insert(key, &primitiveBatches.Take())->value;
}

void FrameBatches::AddToMaterialBatch(BatchPriorityGroup& group, const PrimitiveBatchKey& key,
                                      const BatchEntry& entry, SameChannelsBatch* channels, int pass)
{
    Group& ours = static_cast<Group&>(group);
    // A shader takes precedence over channels, and channels over the pass. Pass 9 would land in
    // the last table, 7.
    PrimitiveBatchTable& table = key.resolved.HasShader() ? ours.shaderBatches
                                 : channels != nullptr    ? channels->batches
                                                          : ours.passes[std::min(pass, PassCount - 1)];
    FindBatch(table, key).entries.PushBack(Collect(entry));
}

void FrameBatches::AddToChannelBatch(BatchPriorityGroup& group, const PrimitiveBatchKey& key,
                                     const PreparedDraw& draw, int pass)
{
    PrimitiveBatchTable& table = static_cast<Group&>(group).passes[std::min(pass, PassCount - 1)];
    FindBatch(table, key).preparedDraws.PushBack(Collect(draw));
}

void FrameBatches::AddQuad(BatchPriorityGroup& group, const PrimitiveBatchKey& key, const BatchQuad& quad)
{
    FindBatch(static_cast<Group&>(group).passes[0], key).quads.PushBack(quad);
}

void FrameBatches::Recycle()
{
    groups.Recycle();
    channelsBatches.Recycle();
    primitiveBatches.Recycle();
    isNoting = false;
}

bool FrameBatches::NoteTexGen(RQXMaterial* material, int mode, RQX3dEntity* referential, int stage)
{
    // True tells the caller that the effect is put off until ReplayEffects, which runs with noting
    // switched off.
    if (isNoting)
        texGens.PushBack({material, mode, referential, stage});
    return isNoting;
}

bool FrameBatches::NoteFloorDot3Lighting(RQXMaterial* material, int stage)
{
    if (isNoting)
        floorLightings.PushBack({material, stage});
    return isNoting;
}

/*
 * Draws the collected batches group by group and then recycles them. Within a group come the
 * entities that draw themselves, the meshes with channels, the first pass, the shader batches, the
 * further passes and at last the meshes that changed after they were collected. A batch sets up
 * its material once and then places the rasterizer anew for each part. Effects that depend on the
 * entity are noted during the material's setup and replayed for each mesh entry, so the order of
 * setup, placing, replay and draw must stay.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "entities/RQX3dEntity.h"
#include "geometry/material/QXShaderData.h"
#include "geometry/material/RQXMaterial.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/mesh/ScopedBlendFog.h"
#include "render/QXShaderManager.h"
#include "render/RQXRenderContext.h"
#include "render/rasterizer/ScopedStates.h"
#include "render/scene/FrameBatches.h"

#include <optional>

using State = QXRenderStateId;
using StageState = QXTextureStageState;
using KeyFlags = PrimitiveBatchKey::Flags;

/// The drawing of all batches of one frame.
class FrameBatches::Drawing
{
public:
    Drawing(FrameBatches& batches, RQXRenderContext& view, std::uint32_t drawFlags)
        : batches(batches), view(view), target(*view.RasterizerContext()), drawFlags(drawFlags)
    {}

    void DrawGroup(Group& group)
    {
        // Changed meshes are gathered for one group at a time, so they are still drawn within
        // their own priority.
        changed.Clear();
        // Callbacks may hide and delete what comes after them.
        for (RQX3dEntity* entity : group.directEntities) {
            if (!entity->IsMarkedForDeletion() && entity->WantsDrawing())
                entity->Draw(&view, drawFlags);
        }
        target.ResetTextureStages();
        // Channel textures start at set 1 without tangents. With tangents, which occupy sets 0 and
        // 1, they start at set 3.
        for (const int firstSet : {0, 2}) {
            for (const auto& entry : group.channelSets[firstSet != 0])
                DrawWithChannels(entry.key, *entry.value, firstSet);
        }
        DrawPass(group.passes[0]);
        DrawShaderBatches(group.shaderBatches);

        // Later passes lie on surfaces that are already in the depth buffer and would flicker
        // against them at equal depth. The changed projection lasts until the function returns, so
        // it also holds for DrawChanged below.
        const NearerProjection nearer(target, NearerProjection::ForPasses);
        for (int pass = 1; pass < PassCount; ++pass) {
            if (group.passes[pass].IsEmpty())
                continue;
            if (view.ListsDraws()) {
                JxString line("Additionnal Channel ");
                line.AppendInt(pass);
                view.GetDebugMode().AddHeading(line.CStr());
            }
            DrawPass(group.passes[pass]);
        }
        // ApplyMaterial writes the wrap mode of each key and doesn't put it back, so it is cleared
        // here for whatever draws next.
        target.WriteRenderState(State::TextureWrap0, QXWrapMode::None);
        DrawChanged();
    }

private:
    /// A mesh that callbacks have changed since it was collected.
    struct ChangedMesh
    {
        RQXMesh* mesh;
        RQX3dEntity* entity;

        // Compares the entity as well: a changed mesh that two entities share has to be drawn once
        // for each of them.
        friend bool operator==(const ChangedMesh&, const ChangedMesh&) = default;
    };

    // Null doesn't count as gone, since a batch may have no material.
    static bool IsGone(const QXObject* object) { return object != nullptr && object->IsMarkedForDeletion(); }

    /// Whether a part can be drawn as it was collected. A mesh that has changed is drawn later, as it is now.
    template <class Part>
    bool IsCurrent(const PrimitiveBatch::Collected<Part>& collected)
    {
        const Part& part = collected.part;
        // Deleted objects are dropped for good and not noted as changed. The flag is read from the
        // object itself, so marked objects must stay in memory until the frame is drawn.
        if (part.mesh->IsMarkedForDeletion() || IsGone(part.entity))
            return false;
        // An equal stamp means that the groups and arrays which the part refers to are still those
        // that were collected.
        if (part.mesh->GetPartsStamp() == collected.meshStamp)
            return true;
        // A mesh with three stale parts is noted once, because DrawChanged draws the whole mesh
        // and not single parts.
        changed.AddIfAbsent({part.mesh, part.entity});
        return false;
    }

    void DrawChanged()
    {
        if (changed.IsEmpty())
            return;
        target.ResetTextureStages();
        for (const ChangedMesh& part : changed) {
            // Whether the entity was fully inside isn't kept for changed meshes, so clipping is
            // switched on.
            const EntityFrame frame(*this, *part.entity, true);
            part.mesh->Draw(&view, part.entity, nullptr);
        }
    }

    void EndBatch()
    {
        // Without the reset, textures in higher stages would show on the next material if it uses
        // fewer of them.
        target.ResetTextureStages();
        view.GetDebugMode().EndBatch();
    }

    void DrawPass(const PrimitiveBatchTable& table)
    {
        for (const auto& entry : table) {
            // Notes belong to one material here; left in place, they would be replayed on the
            // meshes of the next batch.
            batches.texGens.Clear();
            batches.floorLightings.Clear();
            DrawBatch(entry.key, *entry.value);
            EndBatch();
        }
    }

    void DrawWithChannels(const ChannelSetKey& channels, const SameChannelsBatch& batch, int firstSet)
    {
        batches.texGens.Clear();
        batches.floorLightings.Clear();
        // Channels are set up once, in stages 1 and up, and stay there while the materials take
        // turns in stage 0. That is why the stages are reset only after the last material.
        ApplyChannels(channels, firstSet);
        // Notes of the channels come first in the lists. If they made two and a material adds a
        // third, cutting back to two drops just the material's before the next one.
        const int texGenCount = batches.texGens.Count();
        const int floorLightingCount = batches.floorLightings.Count();
        for (const auto& entry : batch.batches) {
            // What the channels have noted counts for all materials.
            batches.texGens.Resize(texGenCount);
            batches.floorLightings.Resize(floorLightingCount);
            DrawBatch(entry.key, *entry.value);
        }
        EndBatch();
    }

    void ApplyChannels(const ChannelSetKey& channels, int firstSet)
    {
        if (view.ListsDraws()) {
            JxString line("-Multi Material Batch (");
            line.AppendInt(channels.count);
            line.AppendText(" channels)");
            view.GetDebugMode().AddHeading(line.CStr());
        }
        // While this is set, NoteTexGen and NoteFloorDot3Lighting store their effects, as no
        // entity has been placed yet.
        batches.isNoting = true;
        for (int i = 0; i < channels.count; ++i) {
            const ChannelSetKey::Channel& channel = channels.channels[static_cast<std::size_t>(i)];
            auto* const material = QXCastObject<QXMaterial>(view.GetContext()->GetObject(channel.material),
                                                            QXClassIds::Material);
            if (material == nullptr)
                break;
            const int stage = i + 1;
            target.WriteTextureStageState(stage, StageState::StageBlend, channel.blend);
            material->ApplyToContext(&view, false, stage);
            // Written after the material is applied, so that this set counts whatever the material
            // chose. With firstSet 2, stage 1 reads set 3.
            target.WriteTextureStageState(stage, StageState::CoordinateIndex, firstSet + stage);
        }
        batches.isNoting = false;
        // Ends the stages after the last channel: two channels use stages 1 and 2, so stage 3 is
        // written. With the greatest number of channels no stage is left to end.
        if (channels.count < ChannelSetKey::MaxChannels)
            target.WriteTextureStageState(channels.count + 1, StageState::StageBlend, 0);
    }

    void ApplyMaterial(const PrimitiveBatchKey& key)
    {
        QXMaterial* const material = key.resolved.material;
        if (material == nullptr)
            return; // whoever draws has set the states
        if (view.ListsDraws()) {
            JxString line("-Material Batch : ");
            line.AppendText(material->GetName());
            view.GetDebugMode().AddHeading(line.CStr());
        }
        const bool isLit = (key.flags & KeyFlags::Lit) != 0;
        target.WriteRenderState(State::Lighting, isLit);
        // Only the setup itself is noted. The flag must be off again before ReplayEffects, or the
        // effects would be noted once more instead of applied.
        batches.isNoting = true;
        material->ApplyToContext(&view, isLit, 0);
        batches.isNoting = false;
        target.WriteRenderState(State::TextureWrap0, (key.flags & KeyFlags::WrapMask) >> KeyFlags::WrapShift);
        // The blending of the key replaces what the material has set, so this must follow
        // ApplyToContext. Depth isn't written, so that what lies behind a blended surface can
        // still be drawn later.
        if ((key.flags & KeyFlags::Blended) != 0) {
            target.WriteRenderState(State::AlphaBlend, 1);
            target.WriteRenderState(State::SourceBlend, key.flags >> KeyFlags::SourceBlendShift & 0xF);
            target.WriteRenderState(State::DestBlend, key.flags >> KeyFlags::DestBlendShift & 0xF);
            target.WriteRenderState(State::DepthWrite, 0);
        }
    }

    void DrawBatch(const PrimitiveBatchKey& key, const PrimitiveBatch& batch)
    {
        // The meshes of a deleted material have changed as well.
        if (!IsGone(key.resolved.material))
            ApplyMaterial(key);
        const ScopedBlendFog fog(target);
        for (const auto& entry : batch.entries) {
            if (!IsCurrent(entry))
                continue;
            // The frame comes before the replay, since the noted effects need the entity's world
            // transform. It ends with each turn of the loop, which puts the winding back before
            // the next entity.
            const EntityFrame frame(*this, *entry.part.entity, entry.clips);
            ReplayEffects();
            DrawEntry(entry.part);
        }
        for (const auto& prepared : batch.preparedDraws) {
            if (!IsCurrent(prepared))
                continue;
            const PreparedDraw& draw = prepared.part;
            const EntityFrame frame(*this, *draw.entity, prepared.clips);
            target.DrawPrimitive32(draw.type, draw.indexes, draw.indexCount, draw.vertices);
        }
        // Quads have no mesh whose stamp could tell of the deleted material, so they are left out
        // here.
        if (IsGone(key.resolved.material))
            return;
        // 16 bits can name the corners of so many. The last index can mean "end of the strip".
        constexpr int MostQuads = 0xFFFF / 4;
        // One call takes up to 16383 quads, which is 65532 corners with 65531 as the highest
        // index. 20000 quads are drawn as 16383 and 3617.
        for (int first = 0; first < batch.quads.Count(); first += MostQuads)
            DrawQuads(&batch.quads[first], std::min(batch.quads.Count() - first, MostQuads));
    }

    void DrawQuads(const BatchQuad* quads, int count)
    {
        constexpr std::uint32_t Flags = QXDrawFlags::Position3 | QXDrawFlags::Clip | QXDrawFlags::Diffuse |
                                        QXDrawFlags::Specular | QXDrawFlags::TextureSet1;
        // Two triangles that share the diagonal from corner 0 to corner 2.
        constexpr int CornersOfFaces[] = {0, 1, 2, 0, 2, 3};

        JxCycleTimer timer;
        timer.Start();
        QXDrawVertexDataEx& data = batches.quadVertices.NeedVertices(Flags, 4 * count);
        std::uint16_t* const indexes = batches.quadVertices.NeedIndexes(6 * count);
        for (int i = 0; i < count; ++i) {
            const BatchQuad& quad = quads[i];
            const JxRect& area = quad.coordinates;
            // Follows the order of quad.corners: left bottom, left top, right top, right bottom.
            const JxVec2 coordinates[] = {{area.left, area.bottom},
                                          {area.left, area.top},
                                          {area.right, area.top},
                                          {area.right, area.bottom}};
            for (int corner = 0; corner < 4; ++corner) {
                const int vertex = 4 * i + corner;
                // The stride of the array leads to the right element even though its elements are
                // JxVec4; only the first three floats are written, as Position3 announces.
                QXElementAt<JxVec3>(data.positions, vertex) = quad.corners[static_cast<std::size_t>(corner)];
                QXElementAt<std::uint32_t>(data.diffuse, vertex) = quad.diffuse;
                QXElementAt<std::uint32_t>(data.specular, vertex) = quad.specular;
                QXElementAt<JxVec2>(data.textureSet0, vertex) = coordinates[corner];
            }
            // Quad 1 owns the vertices 4 to 7 and gets the indexes 4, 5, 6, 4, 6, 7.
            for (int k = 0; k < 6; ++k)
                indexes[6 * i + k] = static_cast<std::uint16_t>(4 * i + CornersOfFaces[k]);
        }
        // The corners are already in world space. The former transform isn't put back, because
        // every EntityFrame sets its own.
        target.SetTransform(QXTransformKind::World, JxIdentityMatrix);
        target.WriteRenderState(State::Clipping, 1);
        target.DrawPrimitive(QXPrimitiveType::TriangleList, indexes, 6 * count, data);
        if (view.ListsDraws()) {
            JxString line;
            line.PrintFormatted("%d Small objects (%d faces,%d vertices) : %f ms ", count, 2 * count,
                                4 * count, timer.ElapsedMilliseconds());
            view.ListDraw(line.CStr());
        }
    }

    void DrawEntry(const BatchEntry& entry)
    {
        JxCycleTimer timer;
        timer.Start();
        // An entry with a channel draws the whole mesh through that channel, with the channel's
        // own blend factors for the fog; the others draw one material group.
        if (entry.channel != nullptr) {
            const ScopedBlendFog fog(target, entry.channel->sourceBlend, entry.channel->destBlend);
            entry.channel->Draw(target, *entry.mesh);
        } else {
            entry.mesh->DrawMaterialGroup(target, *entry.group, entry.entity);
        }
        if (view.ListsDraws()) {
            JxString line(entry.mesh->GetName());
            line.AppendText(" : ");
            line.AppendFloat(timer.ElapsedMilliseconds());
            line.AppendText(" ms ");
            view.ListDraw(line.CStr());
        }
    }

    /// Sets up the effects that were only noted, now that the entity's place is known.
    void ReplayEffects()
    {
        // The lists are kept after the replay, since the next entity of the batch needs the same
        // effects with its own transform.
        for (const TexGen& noted : batches.texGens)
            noted.material->ApplyTexGen(view, noted.mode, noted.referential, noted.stage);
        for (const FloorLighting& noted : batches.floorLightings)
            noted.material->ApplyFloorDot3Lighting(view, noted.stage);
    }

    void DrawShaderBatches(const PrimitiveBatchTable& table)
    {
        QXShaderManager* const manager = view.GetShaderManager();
        // Returns before BeginShading, so that it is always matched by the EndShading at the end.
        if (manager == nullptr || table.IsEmpty())
            return;
        manager->BeginShading(&view);
        target.SetInShaderBatch(true);
        QXShader* running = nullptr;
        int technique = 0;
        for (const auto& entry : table) {
            // Checked before shaderData is followed, and for both materials, because the
            // parameters come from the second one.
            if (IsGone(entry.key.resolved.material) || IsGone(entry.key.resolved.parameterMaterial))
                continue;
            QXShader& shader = *entry.key.resolved.shaderData->shader;
            // A shader stays begun across neighbouring batches with the same technique. For A, A,
            // B it begins A once, ends it when B comes, and ends B after the loop.
            if (&shader != running || entry.key.resolved.technique != technique) {
                if (running != nullptr)
                    running->End();
                running = &shader;
                technique = entry.key.resolved.technique;
                shader.SelectTechnique(technique);
                // DrawWithShader reads the number of passes from the manager for all entries until
                // the next Begin.
                manager->passCount = shader.Begin();
            }
            for (const auto& drawn : entry.value->entries) {
                if (!IsCurrent(drawn))
                    continue;
                const EntityFrame frame(*this, *drawn.part.entity, drawn.clips);
                DrawWithShader(*manager, shader, entry.key.resolved, drawn.part);
            }
            view.GetDebugMode().EndBatch();
        }
        if (running != nullptr)
            running->End();
        target.SetInShaderBatch(false);
        manager->EndShading(&view);
    }

    void DrawWithShader(QXShaderManager& manager, QXShader& shader, const QXResolvedMaterial& resolved,
                        const BatchEntry& entry)
    {
        // Batches with different shader data can share one begun shader, so the parameters are
        // taken again for each entry.
        shader.TakeParameters(resolved.shaderData);
        view.PrepareShaderForObject(shader, resolved, entry.entity);
        int first = 0;
        int end = manager.passCount;
        if (view.GetMaterialOverrideMode() == QXMaterialOverrideMode::NamedPass) {
            if (entry.channel != nullptr)
                return; // only meshes themselves are drawn with a named pass
            // A negative answer from FindPass becomes pass 0, so exactly one pass is drawn in this
            // mode.
            first = std::max(shader.FindPass(view.GetOverrideName().CStr()), 0);
            end = first + 1;
        }
        for (int pass = first; pass < end; ++pass) {
            // Set before the object parameters, so that whatever fills them can tell which pass is
            // coming.
            manager.currentPass = pass;
            shader.SetObjectParameters(entry.entity, resolved.parameterMaterial, resolved.shaderData, &view);
            shader.BeginPass(pass);
            DrawEntry(entry);
            shader.EndPass();
        }
    }

    /// Places the rasterizer in the frame of an entity.
    class EntityFrame
    {
    public:
        EntityFrame(Drawing& drawing, const RQX3dEntity& entity, bool clips)
        {
            drawing.target.WriteRenderState(State::Clipping, clips);
            drawing.target.SetTransform(QXTransformKind::World, entity.GetWorldTransform());
            // Mirroring turns the corners of each face the other way round, and culling would then
            // remove the visible side. The usual value is inverted, not overwritten with 1, so a
            // view that already inverts the winding gets 0.
            if (entity.IsShapeMirrored(false)) {
                winding.emplace(drawing.target, State::InverseWinding);
                winding->Set(winding->Usual() == 0);
            }
        }

    private:
        // Filled only for mirrored entities. Its end restores the winding, while clipping and the
        // world transform stay until the next frame writes them.
        std::optional<ScopedRenderState> winding;
    };

    FrameBatches& batches;
    RQXRenderContext& view;
    QXRasterizerContext& target;
    const std::uint32_t drawFlags;
    JxArray<ChangedMesh> changed;
};

void FrameBatches::Draw(RQXRenderContext& renderContext, std::uint32_t drawFlags)
{
    Drawing drawing(*this, renderContext, drawFlags);
    for (int i = 0; i < groups.Count(); ++i) {
        if (renderContext.ListsDraws()) {
            JxString line("Batch Priority Group: ");
            // This is the place in the drawing order, not the priority of the group.
            line.AppendInt(i);
            renderContext.GetDebugMode().AddHeading(line.CStr());
        }
        drawing.DrawGroup(groups[i]);
    }
    // Must come last, as the tables being drawn point to the pooled batches that this clears.
    Recycle();
}

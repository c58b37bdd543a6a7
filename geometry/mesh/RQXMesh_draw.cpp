/*
 * Draws a mesh, with or without an entity, either at once through the rasterizer or by filing it
 * with a batcher. The outer Draw handles patches, extents and callbacks; the inner one brings
 * groups, tangents and buffers up to date, then draws faces and lines. Faces are drawn group by
 * group or all alike under an override, and channels follow as texture stages or as passes on top.
 * A DrawJob carries the context, entity and clipping through these steps, and its batches pointer
 * switches them from drawing to filing. Render states last from step to step, so the order of the
 * writes matters.
 */
#include "Sources/QXResult.h"
#include "Sources/objects/QXRenderContext.h"
#include "entities/RQX3dEntity.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/material/QXShaderData.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/mesh/ScopedBlendFog.h"
#include "mathlib/math/JxMat4.h"
#include "render/QXMaterialEffect.h"
#include "render/QXRenderManager.h"
#include "render/RunTimed.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/ScopedStates.h"
#include "render/scene/RenderBatcher.h"

#include <algorithm>
#include <optional>

using Flags = QXMeshFlags;
using State = QXRenderStateId;
using RenderFlags = QX3dRenderFlags;

namespace {

// Even, so that a split never parts the two ends of a line, and small enough for 16-bit vertex
// numbers.
constexpr int MaxLineEnds = 0xFFFE; ///< in one call
constexpr float WireframeFactor = 1.003f;

QXResolvedMaterial Resolve(const QXRenderContext& view, QXMaterial* material)
{
    QXResolvedMaterial resolved;
    view.ResolveMaterialOverride(material, resolved);
    return resolved;
}

/// A channel may have a shader of its own.
QXResolvedMaterial Resolve(const QXRenderContext& view, const QXMeshChannel& channel)
{
    // Shader data of the channel's own wins over what the view puts in place of materials; the
    // view is asked only when there is none.
    const QXResolvedMaterial own = channel.GetShaderBinding();
    return own.shaderData != nullptr ? own : Resolve(view, channel.material);
}

} // namespace

/// What an entity or a render context has all materials replaced by.
struct RQXMesh::Override
{
    // While this is false the other fields mean nothing and DrawFaces draws the groups with their
    // own materials.
    bool isOn = false;
    QXResolvedMaterial with; ///< without a material the present states stay
    bool isLit = false;
    // Whether the channel passes still go on top of the faces.
    bool keepsChannels = false;
};

// Primitives

void QX65KPrimitive::Draw(QXRasterizerContext& target) const
{
    if (stripLengths.IsEmpty()) {
        target.DrawSharedIndexedVertexBuffer(type, vertexBuffer, indexBuffer, 0, vertexCount, 0, indexCount);
        return;
    }
    // Lengths count triangles, and a strip of n triangles takes n + 2 indices. The strips lie one
    // after another in the index buffer: lengths 4 and 2 use indices 0 to 5 and 6 to 9.
    int first = 0;
    for (const int length : stripLengths) {
        target.DrawSharedIndexedVertexBuffer(type, vertexBuffer, indexBuffer, 0, vertexCount, first,
                                             length + 2);
        first += length + 2;
    }
}

void QXMaterialGroup::DrawAll(QXRasterizerContext& target)
{
    if (vertexCount != 0)
        ForEachPrimitive([&](const QX65KPrimitive& primitive) { primitive.Draw(target); });
}

// Sends only geometry; the caller must have set the material and states. The channel either reuses
// the buffers of the groups or draws its own lists.
void QXMeshChannel::Draw(QXRasterizerContext& target, RQXMesh& mesh) const
{
    const auto& groups = mesh.GetGroups();
    // Tested before the plain drawsGroups case, which would draw every group. Group 0 comes before
    // that of the first material, hence the 1 added to each index.
    if (drawsGroups && HasFlags(QXChannelFlags::ListedGroups) && !materials.IsEmpty()) {
        for (const int index : materials)
            groups[index + 1]->DrawAll(target);
        return;
    }
    if (drawsGroups) {
        for (const std::unique_ptr<QXMaterialGroup>& group : groups)
            group->DrawAll(target);
        return;
    }
    // A list without indices stands for the whole mesh and borrows its index array, three entries
    // a face; SetChannelFaces makes such lists.
    ForEachList([&](const QXChannelIndexList& list) {
        if (list.indices.IsEmpty())
            target.DrawSharedVertexBuffer32(QXPrimitiveType::TriangleList, list.vertexBuffer, 0,
                                            list.vertexCount, mesh.GetFaceIndexArray(),
                                            3 * mesh.GetFaceCount());
        else
            target.DrawSharedVertexBuffer(QXPrimitiveType::TriangleList, list.vertexBuffer, 0,
                                          list.vertexCount, list.indices.begin(), list.indices.Count());
    });
}

void RQXMesh::DrawMaterialGroup(QXRasterizerContext& target, QXMaterialGroup& group,
                                const RQX3dEntity* entity)
{
    const std::uint32_t flags = entity != nullptr ? entity->GetRenderFlags() : 0;
    // These stay empty unless the entity asks for the state. They stand outside the conditions so
    // that a changed state lasts until the group is drawn, and is put back before the next one.
    std::optional<ScopedRenderState> depthFunction;
    std::optional<ScopedRenderState> depthWrite;
    if ((flags & RenderFlags::DepthTestAlways) != 0)
        depthFunction.emplace(target, State::DepthFunction).Set(QXCompareFunction::Always);
    if ((flags & RenderFlags::DepthWriteOff) != 0)
        depthWrite.emplace(target, State::DepthWrite).Set(0);
    // The groups that follow are drawn with the same material.
    std::optional<ScopedRenderState> cullMode;
    // Transparent faces seen from both sides are drawn in two goes, the first without the
    // clockwise triangles and the second without the counter-clockwise ones. Each triangle is
    // still drawn once, but those facing one way are all blended over those facing the other.
    if ((group.flags & QXMaterialGroup::Flags::TwoSidedTransparent) != 0) {
        cullMode.emplace(target, State::CullMode).Set(QXCullMode::Clockwise);
        group.DrawAll(target);
        cullMode->Set(QXCullMode::CounterClockwise);
    }
    group.DrawAll(target);
}

// Meshes

QXResult RQXMesh::Draw(QXRenderContext* renderContext, RQX3dEntity* entity)
{
    QXRasterizerContext* const target =
        renderContext != nullptr ? renderContext->RasterizerContext() : nullptr;
    if (target == nullptr)
        return QXResults::Ok;
    TessellatePatches();
    // Extents are added here only if the entity isn't the current one of the context, and only if
    // the box isn't wholly outside the view.
    if (entity != renderContext->GetCurrentEntity()) {
        JxRect extents;
        if (target->ComputeBoxVisibility(GetLocalBox(), false, &extents) != QXBoxVisibility::Outside)
            renderContext->AddExtents(extents, nullptr);
    }

    // The callbacks may clear the list that they stand in.
    const std::shared_ptr<QXMeshDrawCallbacks> list = callbacks;
    // With an entity the callbacks run through its own RunPreCallbacks; without one they are timed
    // here.
    if (list != nullptr && list->HasPreCallbacks()) {
        const auto run = [&] { list->RunPreCallbacks(renderContext, entity, this); };
        if (entity != nullptr)
            entity->RunPreCallbacks(*renderContext, run);
        else
            RunTimed(*renderContext, run);
    }
    // A callback may have marked the mesh or the entity for deletion. Then nothing more is drawn,
    // and the callbacks for afterwards don't run either.
    if (IsMarkedForDeletion() || (entity != nullptr && entity->IsMarkedForDeletion()))
        return QXResults::Ok;
    // An override callback takes the place of the mesh's own drawing, but the callbacks afterwards
    // still run.
    if (list != nullptr && list->HasOverride())
        list->RunOverride(renderContext, entity, this);
    else
        Draw(renderContext, entity, nullptr);
    if (list != nullptr && list->HasPostCallbacks())
        RunTimed(*renderContext, [&] { list->RunPostCallbacks(renderContext, entity, this); });
    return QXResults::Ok;
}

// The context must not be null here. A null group means drawing at once; otherwise faces and lines
// are filed in that group. A mesh without vertices, or with neither faces nor lines, returns
// before anything is updated.
void RQXMesh::Draw(QXRenderContext* renderContext, RQX3dEntity* entity, BatchPriorityGroup* group)
{
    QXRasterizerContext* const target = renderContext->RasterizerContext();
    if (target == nullptr || vertices.IsEmpty() || (faces.IsEmpty() && lines.IsEmpty()))
        return;
    // Clipping is left out only for an entity that was fully inside the view; without an entity
    // nothing is known, so it stays on.
    const DrawJob job{*renderContext, *target, entity, group, entity == nullptr || !entity->WasFullyInside()};
    EnsureGroups();
    if (HasTangentSets() && tangents.IsEmpty())
        BuildTangentFrames();
    UpdateRenderSetup(*renderContext, *target);
    UpdateBuffers(*target);
    if (!faces.IsEmpty())
        DrawFaces(job);
    // Lines must not pick up the textures that the faces left in the stages. Filing set no stages,
    // so there is nothing to reset then.
    if (group == nullptr)
        target->ResetTextureStages();
    if (!lines.IsEmpty())
        DrawLines(job);

    renderContext->CountDrawnMesh();
    // Cleared only now, so that the steps above could still see what changed. A mesh that returned
    // early keeps these flags for its next drawing.
    meshFlags &= ~(Flags::UVsChanged | Flags::NormalsChanged | Flags::ColorsChanged |
                   Flags::PositionsChanged | Flags::BlendRecordsUsed | Flags::IndexListsChanged);
    // SetUpStages may have set the wrapping of this mesh, which would otherwise carry over to
    // whatever is drawn next.
    target->WriteRenderState(State::TextureWrap0, QXWrapMode::None);
}

// Gives null without a render manager, so callers must allow for it: DrawWireframeLayer returns
// then, and DrawGroups applies no material.
QXMaterial* RQXMesh::FindDefaultMaterial(QXDefaultMaterial which) const
{
    const QXRenderManager* const manager = QXGetRenderManager(GetContext());
    return manager != nullptr ? manager->GetDefaultMaterial(which) : nullptr;
}

std::uint32_t RQXMesh::BatchFlags() const
{
    using KeyFlags = PrimitiveBatchKey::Flags;
    // The shift binds tighter than the or: the wrap mode goes into the bits from WrapShift up, and
    // the Lit bit is added unless the mesh is Prelit.
    return GetUVLooping() << KeyFlags::WrapShift | (HasMeshFlag(Flags::Prelit) ? 0u : +KeyFlags::Lit);
}

void RQXMesh::DrawFaces(const DrawJob& job)
{
    // Passes are drawn only if there are channels for them and neither an override nor the
    // Technique mode rules them out.
    bool drawsChannels = hasChannelPasses;
    if (const Override override = FindOverride(job); override.isOn) {
        DrawWithOverride(job, override);
        drawsChannels &= override.keepsChannels;
    } else {
        DrawGroups(job);
        drawsChannels &= job.view.GetMaterialOverrideMode() != QXMaterialOverrideMode::Technique;
    }
    if (drawsChannels)
        DrawChannelPasses(job);
}

// The modes of the view come before the flags of the entity. Mode Material without a material to
// use falls through to those flags, and Technique isn't an override here, since DrawGroups
// resolves each material for it.
RQXMesh::Override RQXMesh::FindOverride(const DrawJob& job) const
{
    const QXMaterialOverrideMode mode = job.view.GetMaterialOverrideMode();
    if (mode == QXMaterialOverrideMode::NoMaterial)
        return {true, {}, false, false};
    // Null is passed because the view's material replaces whatever a group has, so one result
    // serves all of them.
    if (mode == QXMaterialOverrideMode::Material && job.view.GetOverrideMaterial() != nullptr)
        return {true, Resolve(job.view, nullptr), !HasMeshFlag(Flags::Prelit), true};
    const std::uint32_t flags = job.entity != nullptr ? job.entity->GetRenderFlags() : 0;
    const auto with = [&](QXDefaultMaterial which) {
        QXMaterial* const material = FindDefaultMaterial(which);
        return QXResolvedMaterial{material, material, nullptr, QXShaderData::NoTechnique};
    };
    // With both flags set, DepthOnly wins, and unlike StencilOnly it keeps the channel passes.
    if ((flags & RenderFlags::DepthOnly) != 0)
        return {true, with(QXDefaultMaterial::DepthOnly), false, true};
    if ((flags & RenderFlags::StencilOnly) != 0)
        return {true, with(QXDefaultMaterial::StencilOnly), false, false};
    return {};
}

/// Hands all faces to the batches alike.
void RQXMesh::FileGroups(const DrawJob& job, const QXResolvedMaterial& with, std::uint32_t batchFlags,
                         int pass)
{
    for (const std::unique_ptr<QXMaterialGroup>& group : groups)
        if (group->vertexCount != 0)
            job.view.GetActiveBatcher()->AddToMaterialBatch(*job.batches, {with, vertexFormat, batchFlags},
                                                            {this, job.entity, group.get(), nullptr}, nullptr,
                                                            pass);
}

/// Draws all faces alike.
void RQXMesh::DrawWithOverride(const DrawJob& job, const Override& override)
{
    if (job.batches != nullptr)
        return FileGroups(job, override.with, override.isLit ? BatchFlags() : 0, 0);
    const auto draw = [&] {
        for (const std::unique_ptr<QXMaterialGroup>& group : groups)
            group->DrawAll(job.target);
    };
    job.target.WriteRenderState(State::Clipping, job.clips);
    // True means that the shader has done the drawing, so the fixed states below aren't needed.
    if (QXDrawWithShader(&job.view, override.with, job.entity, draw))
        return;
    // Without a material the faces are drawn with whatever states are set. With one, stage 1 is
    // switched off so that channel textures left there don't mix in.
    if (override.with.material != nullptr) {
        job.target.WriteRenderState(State::Lighting, override.isLit);
        job.target.WriteTextureStageState(1, QXTextureStageState::StageBlend, 0);
        override.with.material->ApplyToContext(&job.view, override.isLit, 0);
    }
    const ScopedBlendFog fog(job.target);
    draw();
}

/// The states that all materials of the mesh share, and the channels that are drawn with them.
void RQXMesh::SetUpStages(const DrawJob& job) const
{
    job.target.WriteRenderState(State::Clipping, job.clips);
    job.target.WriteRenderState(State::Lighting, !HasMeshFlag(Flags::Prelit));
    job.target.WriteRenderState(State::TextureWrap0, GetUVLooping());

    // Tangent frames take up two coordinate sets, which moves those of the channels: stage 1 reads
    // set 1 without them and set 3 with them.
    const int tangentSets = HasTangentSets() ? 2 : 0;
    int stage = 0;
    for (const int index : stageChannels) {
        const QXMeshChannel& channel = channels[index];
        if (!channel.isTextureStage)
            continue;
        // Raised before use, because stage 0 belongs to the material of the group; the first
        // channel gets stage 1.
        ++stage;
        // Both factors share one value, the source in the bits above the lower four: source 5 and
        // destination 6 make 0x56.
        job.target.WriteTextureStageState(stage, QXTextureStageState::StageBlend,
                                          channel.sourceBlend << 4 | channel.destBlend);
        channel.material->ApplyToContext(&job.view, false, stage);
        job.target.WriteTextureStageState(stage, QXTextureStageState::CoordinateIndex, stage + tangentSets);
    }
    // Ends the chain of stages, so that a texture left in the next one doesn't show. If all are in
    // use there is none to switch off: with 8 stages and 7 channels, 8 < 8 fails.
    if (stage + 1 < job.target.GetDriver()->GetCapabilities().textureStageCount)
        job.target.WriteTextureStageState(stage + 1, QXTextureStageState::StageBlend, 0);
}

void RQXMesh::DrawGroups(const DrawJob& job)
{
    RenderBatcher* const batcher = job.batches != nullptr ? job.view.GetActiveBatcher() : nullptr;
    const bool choosesTechniques = job.view.GetMaterialOverrideMode() == QXMaterialOverrideMode::Technique;
    SameChannelsBatch* channelsBatch = nullptr;
    // The stage channels are the same for all groups, so they are set up once, or looked up once
    // as a batch when filing. When techniques are chosen they are left out, and channelsBatch
    // stays null.
    if (!choosesTechniques) {
        if (batcher == nullptr)
            SetUpStages(job);
        else if (const ChannelSetKey key = FindChannelSetKey(); key.count != 0)
            channelsBatch = batcher->FindChannelsBatch(*job.batches, key, HasTangentSets());
    }

    const bool isLit = !HasMeshFlag(Flags::Prelit);
    QXMaterial* const plain = FindDefaultMaterial(QXDefaultMaterial::Plain);
    for (const std::unique_ptr<QXMaterialGroup>& group : groups) {
        if (group->vertexCount == 0)
            continue;
        QXResolvedMaterial resolved;
        // A group without a material asks the view only when techniques are chosen; otherwise it
        // goes straight to the plain default material.
        if (group->material != nullptr || choosesTechniques)
            resolved = Resolve(job.view, group->material);
        if (resolved.material == nullptr)
            resolved = {plain, plain, nullptr, QXShaderData::NoTechnique};
        if (batcher != nullptr) {
            batcher->AddToMaterialBatch(*job.batches, {resolved, vertexFormat, BatchFlags()},
                                        {this, job.entity, group.get(), nullptr}, channelsBatch, 0);
            continue;
        }
        const auto draw = [&] { DrawMaterialGroup(job.target, *group, job.entity); };
        if (QXDrawWithShader(&job.view, resolved, job.entity, draw))
            continue;
        // The plain material may be missing too, and the group is then drawn with the states as
        // they are.
        if (resolved.material != nullptr)
            resolved.material->ApplyToContext(&job.view, isLit, 0);
        // A prelit group without a material can still be transparent through its alpha. These
        // states must follow ApplyToContext, or the plain material could overwrite them.
        if (group->material == nullptr && !isLit && HasMeshFlag(Flags::ForcedTransparent)) {
            job.target.WriteRenderState(State::SourceBlend, QXBlendFactor::SourceAlpha);
            job.target.WriteRenderState(State::DestBlend, QXBlendFactor::InverseSourceAlpha);
            job.target.WriteRenderState(State::AlphaBlend, 1);
        }
        {
            const ScopedBlendFog fog(job.target);
            draw();
        }
        // Effects use further stages, which the next material leaves alone.
        if (!choosesTechniques && resolved.material != nullptr &&
            resolved.material->GetEffect() != QXMaterialEffect::None) {
            job.target.ResetTextureStages();
            SetUpStages(job);
        }
    }
    // Comes after all groups, since it lies on top of their faces.
    if (job.view.DrawsWireframeLayer())
        DrawWireframeLayer(job);
}

// Lists material id and packed blend factors in the order in which SetUpStages would use the
// channels, so meshes with equal stages get equal keys. Without stage channels the count stays 0,
// and DrawGroups then asks for no channel batch.
ChannelSetKey RQXMesh::FindChannelSetKey() const
{
    ChannelSetKey key;
    for (const int index : stageChannels) {
        const QXMeshChannel& channel = channels[index];
        if (channel.isTextureStage)
            key.channels[key.count++] = {channel.material->GetId(),
                                         channel.sourceBlend << 4 | channel.destBlend};
    }
    return key;
}

void RQXMesh::DrawWireframeLayer(const DrawJob& job)
{
    QXMaterial* const layer = FindDefaultMaterial(QXDefaultMaterial::WireframeLayer);
    if (layer == nullptr)
        return;
    // Filed as pass 1, after the groups in pass 0. The factors One and Zero replace the color
    // below instead of mixing with it.
    if (job.batches != nullptr)
        return FileGroups(job, {layer, layer, nullptr, QXShaderData::NoTechnique},
                          PrimitiveBatchKey::Flags::Lit |
                              PrimitiveBatchKey::BlendFlags(QXBlendFactor::One, QXBlendFactor::Zero),
                          1);
    // The layer repeats triangles that are already in the depth buffer, so it is drawn a little
    // nearer to show over them. This must stay in scope until the loop ends.
    const NearerProjection nearer(job.target, WireframeFactor);
    job.target.ResetTextureStages();
    layer->ApplyToContext(&job.view, true, 0);
    job.target.WriteRenderState(State::Lighting, 1);
    for (const std::unique_ptr<QXMaterialGroup>& group : groups)
        group->DrawAll(job.target);
}

/// Draws the channels that found no texture stage, one after another over the materials.
void RQXMesh::DrawChannelPasses(const DrawJob& job)
{
    // Light reaches a channel only if neither the mesh is Prelit nor the channel marked NotLit.
    const auto isLit = [&](const QXMeshChannel& channel) {
        return !HasMeshFlag(Flags::Prelit) && channel.IsLit();
    };
    if (job.batches != nullptr) {
        // Groups are filed as pass 0, so the first channel gets 1, the next 2, and so on, which
        // keeps their order over the materials. Channels that aren't passes use up no number.
        int pass = 0;
        for (QXMeshChannel& channel : channels) {
            if (!channel.IsPass())
                continue;
            const PrimitiveBatchKey key{
                Resolve(job.view, channel), channel.vertexFormat,
                PrimitiveBatchKey::BlendFlags(channel.sourceBlend, channel.destBlend) |
                    (isLit(channel) ? +PrimitiveBatchKey::Flags::Lit : 0u)};
            job.view.GetActiveBatcher()->AddToMaterialBatch(
                *job.batches, key, {this, job.entity, nullptr, &channel}, nullptr, ++pass);
        }
        return;
    }

    const NearerProjection nearer(job.target, NearerProjection::ForPasses);
    for (const QXMeshChannel& channel : channels) {
        if (!channel.IsPass())
            continue;
        job.target.ResetTextureStages(); // which the effect of a layer below may have used
        const QXResolvedMaterial resolved = Resolve(job.view, channel);
        const auto draw = [&] { channel.Draw(job.target, *this); };
        // A channel with a shader leaves the states to it and skips the fixed ones below.
        if (resolved.shaderData != nullptr) {
            QXDrawWithShader(&job.view, resolved, job.entity, draw);
            continue;
        }
        const ScopedBlendFog fog(job.target, channel.sourceBlend, channel.destBlend);
        // The writes that follow must come after this, so that the lighting and blend factors of
        // the channel win over those of the material. Depth isn't written, since the faces below
        // have already left theirs.
        resolved.material->ApplyToContext(&job.view, isLit(channel), 0);
        job.target.WriteRenderState(State::Lighting, isLit(channel));
        job.target.WriteRenderState(State::AlphaBlend, 1);
        job.target.WriteRenderState(State::SourceBlend, channel.sourceBlend);
        job.target.WriteRenderState(State::DestBlend, channel.destBlend);
        job.target.WriteRenderState(State::DepthWrite, 0);
        draw();
    }
}

void RQXMesh::DrawLines(const DrawJob& job)
{
    // Draw calls this only with lines present, so there is a largest index to read. If it names a
    // vertex beyond the last one, CheckIndices runs before anything is drawn.
    if (*std::max_element(lines.begin(), lines.end()) >= static_cast<std::uint32_t>(vertices.Count()))
        CheckIndices();
    QXDrawVertexDataEx data = FillDrawVertexData();
    // Restricts the data to positions and colors, so lines use no normals or texture coordinates.
    data.flags = QXDrawFlags::Position3 | QXDrawFlags::Diffuse | (job.clips ? +QXDrawFlags::Clip : 0u);
    if (job.batches != nullptr) {
        QXMaterial* const layer = FindDefaultMaterial(QXDefaultMaterial::WireframeLayer);
        const PrimitiveBatchKey key{{layer, layer, nullptr, QXShaderData::NoTechnique},
                                    QXVertexFormatBits::Position3 | QXVertexFormatBits::Diffuse,
                                    0};
        // Filed as pass 0 with the line indices of the mesh; key flags of 0 leave out the Lit bit.
        job.view.GetActiveBatcher()->AddToChannelBatch(
            *job.batches, key,
            {this, job.entity, data, lines.begin(), lines.Count(), QXPrimitiveType::LineList}, 0);
        return;
    }
    constexpr std::pair<std::uint32_t, std::uint32_t> States[] = {
        {State::Lighting, 0},
        {State::DepthWrite, 1},
        {State::DepthFunction, QXCompareFunction::LessEqual},
        {State::ShadeMode, QXShadeMode::Gouraud},
        {State::AlphaBlend, 0},
    };
    for (const auto& [state, value] : States)
        job.target.WriteRenderState(state, value);
    // When the line indices fit, one call draws them all over the shared vertices.
    if (AreLinesShort()) {
        job.target.DrawPrimitive32(QXPrimitiveType::LineList, lines.begin(), lines.Count(), data);
        return;
    }
    // 16 bits can't name the vertices, so every line brings its own.
    JxArray<JxVec3> positions;
    JxArray<std::uint32_t> colorsOfEnds;
    // Draws the ends in pieces of at most MaxLineEnds: 70000 ends make one call with 65534 and one
    // with 4466.
    for (int first = 0; first < lines.Count(); first += MaxLineEnds) {
        const int count = std::min(lines.Count() - first, MaxLineEnds);
        positions.Resize(count);
        colorsOfEnds.Resize(count);
        QXDrawVertexDataEx ends;
        ends.vertexCount = count;
        ends.flags = data.flags;
        // Pointers are taken anew for each piece, since Resize may have moved the arrays.
        ends.positions = {positions.begin(), sizeof(JxVec3)};
        ends.diffuse = {colorsOfEnds.begin(), sizeof(std::uint32_t)};
        // Copies the vertex that each line index names, so one shared by several lines is copied
        // for each of them.
        JxGatherStrided(ends.positions, data.positions, sizeof(JxVec3), lines.begin() + first, count);
        JxGatherStrided(ends.diffuse, data.diffuse, sizeof(std::uint32_t), lines.begin() + first, count);
        // No indices are passed: the ends already lie in drawing order, two to a line.
        job.target.DrawPrimitive(QXPrimitiveType::LineList, nullptr, 0, ends);
    }
}

/*
 * Works out how a mesh is drawn on a given rasterizer: the order of its material groups, which
 * channels are drawn along with the materials as texture stages and which need passes of their
 * own, and what the vertices must hold for either. UpdateRenderSetup is the entry and searches
 * again only when IsRenderSetupCurrent finds a change. The order within FindRenderSetup matters:
 * sorted groups decide the first material, on which the stages are tried, and the finished list of
 * stage channels decides the vertex format. The buffers are refilled only if that format or list
 * has changed.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXRenderContext.h"
#include "geometry/material/RQXMaterial.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/mesh/ScopedBlendFog.h"
#include "render/QXMaterialEffect.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"
#include "render/QXResolvedMaterial.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"

#include <algorithm>
#include <utility>

using Flags = QXMeshFlags;
using ChannelFlags = QXChannelFlags;

namespace {

/// Texture-coordinate sets of a vertex besides that of the materials.
constexpr int MaxFurtherSets = QXDrawVertexDataEx::FurtherSetCount;
// Texture sets taken by the tangent frame. They lie between the set of the materials and those of
// the channels, and leave the channels less room.
constexpr int TangentSets = 2;

bool HasEffect(const QXMaterial* material)
{
    return material != nullptr && material->GetEffect() != QXMaterialEffect::None;
}

bool HasShaderData(QXMaterial* material)
{
    return material != nullptr && material->GetShaderData() != nullptr;
}

/// Changes of the present frame count as well: the counter may not have moved since the setup.
bool HasChangedSince(const QXMaterial* material, std::int32_t stamp)
{
    return material != nullptr && static_cast<const RQXMaterial*>(material)->GetChangeStamp() >= stamp;
}

/// Without data of its own the channel takes the texture coordinates of the vertices.
std::uint32_t SizeCodeOf(const QXMeshChannel& channel)
{
    // Empty data count as UV whatever the type says, and types not named here get two floats as
    // well.
    switch (channel.data.IsEmpty() ? +QXChannelDataType::UV : channel.dataType) {
    case QXChannelDataType::Float1:
        return QXTextureSetSize::Float1;
    case QXChannelDataType::Float3:
        return QXTextureSetSize::Float3;
    case QXChannelDataType::Float4:
        return QXTextureSetSize::Float4;
    default:
        return QXTextureSetSize::Float2;
    }
}

std::uint32_t WeightFlags(int influenceCount)
{
    // The flags for one weight, two and so on follow each other bit by bit: three influences shift
    // the first by 2.
    return influenceCount > 0 ? QXDrawFlags::BlendWeight1 << (influenceCount - 1) | QXDrawFlags::BoneIndexes
                              : 0u;
}

} // namespace

bool RQXMesh::IsRenderSetupCurrent(const QXRenderContext& view, const QXRasterizerContext& target) const
{
    // The stamp must be later than the last change, not equal to it: for a mesh changed at 7, a
    // setup made at 7 is made again until the counter has moved on. A setup stamp of -1 fails this
    // test for any change stamp from -1 upwards.
    return lastTarget == &target && changeStamp < setupStamp &&
           view.GetMaterialOverrideMode() != QXMaterialOverrideMode::Material &&
           std::none_of(groups.begin(), groups.end(),
                        [&](const auto& group) { return HasChangedSince(group->material, setupStamp); }) &&
           std::none_of(channels.begin(), channels.end(), [&](const QXMeshChannel& channel) {
               return HasChangedSince(channel.material, setupStamp);
           });
}

void RQXMesh::UpdateRenderSetup(QXRenderContext& view, QXRasterizerContext& target)
{
    if (!IsRenderSetupCurrent(view, target))
        FindRenderSetup(view, target);
    // Stage channels have their coordinates in the buffers of the mesh itself, so a change in one
    // of them means filling these again.
    for (const int index : stageChannels) {
        QXMeshChannel& channel = channels[index];
        if (channel.isBufferCurrent)
            continue;
        // One that lends its coordinates to an effect may have buffers of its own, which are filled later.
        channel.isBufferCurrent = !channel.IsPass();
        RefillBuffers();
    }
}

void RQXMesh::FindRenderSetup(QXRenderContext& view, QXRasterizerContext& target)
{
    // Without a context there is no counter to compare with, and -1 makes the next call search
    // again.
    setupStamp = GetContext() != nullptr ? GetContext()->ChangeCounter : -1;
    bool hasShaders = false;
    bool hasEffects = false;
    for (const std::unique_ptr<QXMaterialGroup>& group : groups) {
        hasShaders |= HasShaderData(group->material);
        hasEffects |= HasEffect(group->material);
    }
    QXResolvedMaterial replacement;
    // A replacement counts along with the materials of the groups. As the result depends on this
    // view, the stamp is set so that it isn't taken as current later.
    if (view.ResolveMaterialOverride(nullptr, replacement)) {
        hasShaders |= replacement.shaderData != nullptr;
        hasEffects |= HasEffect(replacement.material);
        setupStamp = -1;
    }
    // Before all that follows, because AssignChannels and the search for an effect take the
    // material of group 1.
    SortGroups();

    const JxArray<int> formerStages = std::move(stageChannels);
    stageChannels.Clear();
    hasChannelPasses = false;
    // With an effect or shader data in play no channel may become a stage, and each one that is
    // drawn gets a pass.
    if (!channels.IsEmpty())
        AssignChannels(view, target, !hasEffects && !hasShaders);

    // These take the coordinates of channels that aren't drawn by themselves.
    const QXMaterial* const first = groups.Count() > 1 ? groups[1]->material : nullptr;
    // Only the effect of group 1 counts for this, not those of the other groups.
    const int effect = first != nullptr ? first->GetEffect() : QXMaterialEffect::None;
    const int wantedSets = effect == QXMaterialEffect::Combine3Textures   ? 2
                           : effect == QXMaterialEffect::Combine2Textures ? 1
                                                                          : 0;
    // All or nothing: an effect that wants two sets gets none from a mesh with a single channel.
    for (int i = 0; i < wantedSets && wantedSets <= channels.Count(); ++i)
        AppendStageChannel(i);
    for (int i = 0; hasShaders && i < channels.Count(); ++i) {
        const QXMeshChannel& channel = channels[i];
        // Inactive and with both factors Zero, such a channel draws nothing and serves as a store
        // of coordinates for shaders.
        const bool onlyHoldsData = !channel.HasFlags(ChannelFlags::Active) &&
                                   channel.sourceBlend == QXBlendFactor::Zero &&
                                   channel.destBlend == QXBlendFactor::Zero;
        if (onlyHoldsData || channel.dataType != QXChannelDataType::UV)
            AppendStageChannel(i);
    }

    const QXVertexFormat formerFormat = std::exchange(vertexFormat, FindVertexFormat());
    // The list is compared too, since the same channels in another order can give the same format
    // but need other data in the buffers.
    if (vertexFormat != formerFormat ||
        !std::equal(stageChannels.begin(), stageChannels.end(), formerStages.begin(), formerStages.end()))
        RefillBuffers();
}

void RQXMesh::SortGroups()
{
    JxArray<bool> blended;
    blended.Resize(groups.Count());
    for (int i = 0; i < groups.Count(); ++i) {
        const QXMaterial* const material = groups[i]->material;
        // Group 0 counts as opaque without a look at its material, so it keeps its place at the
        // front.
        blended[i] = i > 0 && material->IsTransparent();
        const bool inTwoPasses =
            blended[i] && material->GetFillMode() == QXFillMode::Solid && material->IsTwoSided();
        groups[i]->flags = inTwoPasses ? +QXMaterialGroup::Flags::TwoSidedTransparent : 0u;
    }
    // False sorts before true, so this means that the opaque groups come first already. The flags
    // set above are up to date in either case.
    if (std::is_sorted(blended.begin(), blended.end()))
        return;

    JxArray<int> newIndexes;
    newIndexes.Resize(groups.Count());
    JxArray<std::unique_ptr<QXMaterialGroup>> sorted(groups.Count());
    // One round for the opaque groups and one for the blended, each in the former order. Opaque,
    // blended, opaque, blended gives the new indexes 0, 2, 1, 3.
    for (const bool wanted : {false, true})
        for (int i = 0; i < groups.Count(); ++i)
            if (blended[i] == wanted) {
                newIndexes[i] = sorted.Count();
                sorted.PushBack(std::move(groups[i]));
            }
    groups = std::move(sorted);
    // Faces name their group by index, so the indexes have to follow the move.
    RenumberGroups(newIndexes);
}

/// Whether the rasterizer could draw the channel in the same pass as the materials.
bool RQXMesh::SuitsTextureStage(const QXMeshChannel& channel)
{
    // The channel must have a material; AssignChannels makes sure of that before it asks.
    const QXMaterial& material = *channel.material;
    // A stage is drawn with the triangles of the materials, so a channel with other faces or only
    // some of the groups can't use one. An empty list of materials means all groups.
    const bool drawsAllFaces = !channel.HasFlags(ChannelFlags::OwnFaces) &&
                               (!channel.HasFlags(ChannelFlags::ListedGroups) || channel.materials.IsEmpty());
    if (!drawsAllFaces || channel.shaderData != nullptr || HasShaderData(channel.material) ||
        HasEffect(&material) || material.GetTexture() == nullptr)
        return false;
    if (QXGetRenderSettings(GetContext()).linkLightMapTransparency == 0 && IsDrawnTransparent())
        return false;
    // An unlit channel needs no more than this. A lit one has to pass one of the two tests that
    // follow.
    if (!channel.IsLit())
        return true;
    // With a source factor of Zero and a target factor that doesn't use the source color, the
    // color of the channel doesn't enter the result, and so neither does its light.
    if (channel.sourceBlend == QXBlendFactor::Zero && channel.destBlend != QXBlendFactor::SourceColor &&
        channel.destBlend != QXBlendFactor::InverseSourceColor)
        return true;
    const std::uint32_t mode = material.GetTextureBlendMode();
    return mode == QXTextureBlendMode::Decal || mode == QXTextureBlendMode::DecalAlpha ||
           mode == QXTextureBlendMode::Copy;
}

/// Finds for each channel whether it is drawn in a texture stage or in a pass of its own. Passes come after
/// all stages.
void RQXMesh::AssignChannels(QXRenderContext& view, QXRasterizerContext& target, bool mayUseStages)
{
    if (view.GetMaterialOverrideMode() == QXMaterialOverrideMode::NoMaterial) {
        // The states belong to somebody else now, so the stages can't be tried.
        mayUseStages = false;
        setupStamp = -1;
    }
    if (mayUseStages) {
        // Whether the rasterizer takes a stage may depend on those before.
        QXMaterial* const first =
            groups.Count() > 1 ? groups[1]->material : FindDefaultMaterial(QXDefaultMaterial::Plain);
        if (first != nullptr)
            first->ApplyToContext(&view, !HasMeshFlag(Flags::Prelit), 0);
    }

    // The tangent sets count against the room for channels and also shift the numbers of their
    // coordinate sets.
    const int tangentSets = HasTangentSets() ? TangentSets : 0;
    // Stage 0 belongs to the materials: a driver with 4 stages leaves 3 for channels, or fewer if
    // the vertex has less room. A limit of 0 sends each drawn channel to a pass.
    const int maxStages = mayUseStages ? std::min(target.GetDriver()->GetCapabilities().textureStageCount - 1,
                                                  MaxFurtherSets - tangentSets)
                                       : 0;
    QXMeshChannel* lastPass = nullptr;
    for (int i = 0; i < channels.Count(); ++i) {
        QXMeshChannel& channel = channels[i];
        const bool wasStage = std::exchange(channel.isTextureStage, false);
        channel.isLastPass = false;
        channel.SwitchFlag(ChannelFlags::FollowsFog,
                           QXClassifyBlendForFog(channel.sourceBlend, channel.destBlend) !=
                               QXFogBlending::WithoutFog);
        channel.vertexFormat = FindPassFormat(channel);

        const bool isDrawn = channel.HasFlags(ChannelFlags::Active) && channel.material != nullptr;
        // Stages are numbered without gaps by the channels accepted so far, from 1.
        const int stage = stageChannels.Count() + 1;
        // Once a channel has become a pass, all later ones must be passes too, or they would be
        // drawn before it. The rasterizer is asked last, because the question already writes the
        // state; its answer decides. The factors are packed into one number, so 5 and 6 give 5 *
        // 16 + 6 = 86.
        if (isDrawn && lastPass == nullptr && stage <= maxStages && SuitsTextureStage(channel) &&
            target.WriteTextureStageState(stage, QXTextureStageState::StageBlend,
                                          channel.sourceBlend << 4 | channel.destBlend)) {
            channel.isTextureStage = true;
            channel.material->ApplyToContext(&view, false, stage);
            // Must agree with FindVertexFormat: with tangents stage 1 reads set 3, after set 0 of
            // the materials and the sets 1 and 2 of the tangents.
            target.WriteTextureStageState(stage, QXTextureStageState::CoordinateIndex, stage + tangentSets);
            stageChannels.PushBack(i);
        } else if (isDrawn) {
            lastPass = &channel;
        }
        // The flag speaks of the channel's own buffers for a pass, else of those of the mesh.
        if (!isDrawn || wasStage != channel.isTextureStage)
            channel.isBufferCurrent = false;
    }
    if (mayUseStages)
        target.ResetTextureStages(); // which the next thing that is drawn may leave as they are
    hasChannelPasses = lastPass != nullptr;
    // Known only after the loop, as any later channel could still have become a pass.
    if (lastPass != nullptr)
        lastPass->isLastPass = true;
}

/// A vertex has no room for more channels than the sets that are left.
void RQXMesh::AppendStageChannel(int channel)
{
    // A channel beyond the room is left out without notice, so the list can be shorter than what
    // effects or shaders asked for.
    if (stageChannels.Count() < MaxFurtherSets - (HasTangentSets() ? TangentSets : 0))
        stageChannels.PushBack(channel);
}

/// What a vertex holds when the materials are drawn, with the channels of all texture stages.
QXVertexFormat RQXMesh::FindVertexFormat() const
{
    // The shift adds a set for each stage channel to that of the materials, so the list must be
    // complete before this is called.
    std::uint32_t flags = QXDrawFlags::Position3 | QXDrawFlags::TextureSet1 << stageChannels.Count() |
                          WeightFlags(influenceCount);
    // LitWithColors goes before Prelit if both are set; without either the vertices hold normals
    // for the light.
    if (HasMeshFlag(Flags::LitWithColors))
        flags |= QXDrawFlags::Normal | QXDrawFlags::Diffuse;
    else if (HasMeshFlag(Flags::Prelit))
        flags |= QXDrawFlags::Diffuse | QXDrawFlags::Specular;
    else
        flags |= QXDrawFlags::Normal;
    // Effects may find their place in an image by the normals, also where there is no light.
    if (std::any_of(groups.begin(), groups.end(),
                    [](const auto& group) { return HasEffect(group->material); }))
        flags |= QXDrawFlags::Normal;
    if (HasTangentSets())
        flags |= QXDrawFlags::TangentFrame;

    std::uint32_t vertexSize = 0;
    QXVertexFormat format = QXConvertDrawFlags(flags, vertexSize);
    const int firstSet = 1 + (HasTangentSets() ? TangentSets : 0);
    // Each set has two bits for its size. With tangents the second stage channel is set 3 + 1 = 4,
    // and its code is shifted by 8 more than the base.
    for (int i = 0; i < stageChannels.Count(); ++i)
        format |= SizeCodeOf(channels[stageChannels[i]])
                  << (QXVertexFormatBits::TextureSizeShift + 2 * (firstSet + i));
    return format;
}

/// What a vertex holds when the channel is drawn by itself.
QXVertexFormat RQXMesh::FindPassFormat(const QXMeshChannel& channel) const
{
    std::uint32_t flags = QXDrawFlags::Position3 | QXDrawFlags::TextureSet1 | WeightFlags(influenceCount);
    // An unlit channel gets neither normals nor colors from this step; the conditions below may
    // still add them.
    if (channel.IsLit())
        flags |=
            HasMeshFlag(Flags::Prelit) ? QXDrawFlags::Diffuse | QXDrawFlags::Specular : +QXDrawFlags::Normal;
    if (channel.HasFlags(ChannelFlags::OwnColors))
        flags |= QXDrawFlags::Diffuse;
    if (HasEffect(channel.material) || channel.HasFlags(ChannelFlags::NeedsNormals))
        flags |= QXDrawFlags::Normal;
    std::uint32_t vertexSize = 0;
    // The channel has just one set here, number 0, so its size code needs no further shift.
    return QXConvertDrawFlags(flags, vertexSize) | SizeCodeOf(channel)
                                                       << QXVertexFormatBits::TextureSizeShift;
}

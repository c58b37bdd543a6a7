/*
 * Keeps the editable patches of a mesh and notes what has to be made again after they change. The
 * setters write into the model and then clear bits of patchFlags or set topologyChanged; the
 * vertices and faces themselves aren't touched here. Materials are held as ids and looked up
 * through the context at each use. Each channel has a layer in the model, one place further on
 * than its index because the base texture coordinates come first, and changes to channels are
 * passed on to RQXMesh so that both agree. Code that writes points or texture coordinates directly
 * has to call PoseDone or DeformUVsDone afterwards.
 */
#include "geometry/patch/RQXPatchMesh.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/ResizeFilled.h"

#include <algorithm>

using Flags = QXPatchFlags;

/// Dependency option of meshes: materials go along.
static constexpr std::uint32_t WithMaterials = 1;

// Sizes as MemorySize counts them.
static constexpr int OwnSize = 148;
static constexpr int PointSize = 12; // of edges, too
static constexpr int ItemSize = 8;   // of texture patches and texture vertices
static constexpr int ChannelRecordItems = 5;
static constexpr int PatchItems = 7;

// Id 0 stands for no material, and FindMaterial turns it back into null.
static QXObjectId IdOf(const QXMaterial* material)
{
    return material != nullptr ? material->GetId() : 0;
}

QXClassId RQXPatchMesh::ClassId() const
{
    return QXClassIds::PatchMesh;
}

/// What isn't a material counts as missing.
QXMaterial* RQXPatchMesh::FindMaterial(QXObjectId id) const
{
    if (id == 0 || GetContext() == nullptr)
        return nullptr;
    return QXCastObject<QXMaterial>(GetContext()->GetObject(id), QXClassIds::Material);
}

// Patches and layers hold mere ids, so the materials behind them have to be handed to the file
// here. Ids that lead to no material are passed over.
void RQXPatchMesh::PrepareSave(QXSceneFile* file, std::uint32_t saveFlags)
{
    RQXMesh::PrepareSave(file, saveFlags);
    for (const QXPatch& patch : model.patches)
        if (QXMaterial* const material = FindMaterial(patch.material))
            file->AddObject(material, saveFlags);
    for (int i = 0; i < GetChannelCount(); ++i)
        if (QXMaterial* const material = GetChannelMaterial(i))
            file->AddObject(material, saveFlags);
}

void RQXPatchMesh::DropPendingDeletions()
{
    RQXMesh::DropPendingDeletions();
    // Id 0 has to be excluded, since FindMaterial gives null for it too and a patch without a
    // material would count as having lost one.
    const auto isGone = [this](QXObjectId id) {
        const QXMaterial* const material = FindMaterial(id);
        return id != 0 && (material == nullptr || material->IsMarkedForDeletion());
    };
    for (QXPatch& patch : model.patches)
        if (isGone(patch.material)) {
            patch.material = 0;
            MaterialsChanged();
        }
    // A patch can go on without its material, but a channel whose material is gone is removed as a
    // whole.
    RemoveLayersIf([&](const QXPatchChannel& layer) { return isGone(layer.material); });
}

// Each channel is counted with the sizes of the base layer, whatever its own are. With 4 edges, 12
// points, one patch and a base layer of 1 texture patch and 4 texture vertices, this adds 148 + 12
// * 16 + 8 * (10 + 7) = 476 to the size of the RQXMesh.
int RQXPatchMesh::MemorySize() const
{
    const QXPatchChannel& base = model.channels[0];
    const int channelItems = base.patches.Count() + base.vertices.Count() + ChannelRecordItems;
    return RQXMesh::MemorySize() + OwnSize + PointSize * (model.edges.Count() + model.points.Count()) +
           ItemSize * (channelItems * model.channels.Count() + PatchItems * model.patches.Count());
}

QXResult RQXPatchMesh::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = RQXMesh::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    // Without this option the ids stay as they are, and the copy goes on naming the same
    // materials.
    if ((walk.GetClassOptions(QXClassIds::Mesh) & WithMaterials) != 0) {
        for (QXPatch& patch : model.patches)
            walk.RemapId(patch.material);
        for (QXPatchChannel& layer : model.channels)
            walk.RemapId(layer.material);
        MaterialsChanged();
    }
    return QXResults::Ok;
}

QXResult RQXPatchMesh::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = RQXMesh::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    // The cast isn't checked: the source has to be a patch mesh.
    const auto& source = static_cast<const RQXPatchMesh&>(from);
    model = source.model;
    iterationCount = source.iterationCount;
    patchFlags = source.patchFlags;
    // The topology and its flag belong together. A stale topology copied without the flag would
    // pass for a current one.
    topology = source.topology;
    topologyChanged = source.topologyChanged;
    return QXResults::Ok;
}

// Deforming

QXVertexArray<JxVec3> RQXPatchMesh::GetDeformPositions()
{
    if (model.points.IsEmpty())
        return {};
    // The view leads straight into the points, so it must not be used after their number changes.
    // Writing through it sets no flag; PoseDone does that.
    return {model.points.begin(), sizeof(JxVec3)};
}

// Indexes run on from the vertices into the vectors: with 4 vertices, index 5 is vector 1. A
// missing index leaves the position as it was.
void RQXPatchMesh::GetDeformPosition(int index, JxVec3& position) const
{
    if (const JxVec3* const point = model.points.GetAt(index))
        position = *point;
}

void RQXPatchMesh::SetDeformPosition(int index, const JxVec3& position)
{
    if (JxVec3* const point = model.points.GetAt(index))
        *point = position;
}

void RQXPatchMesh::PoseDone(bool rebuildNormals, bool)
{
    // The bit is cleared first, so that a pose without a request for normals also takes back an
    // earlier request.
    patchFlags &= ~Flags::BuildsNormals;
    patchFlags |= rebuildNormals ? +Flags::BuildsNormals : 0u;
    PointsMoved();
}

QXVertexArray<JxVec2> RQXPatchMesh::GetDeformUVs(int channel)
{
    QXPatchChannel* const layer = LayerAt(channel);
    if (layer == nullptr || layer->vertices.IsEmpty())
        return {};
    return {layer->vertices.begin(), sizeof(JxVec2)};
}

void RQXPatchMesh::GetDeformUV(int index, float& u, float& v, int channel) const
{
    GetTextureVertex(index, u, v, channel);
}

void RQXPatchMesh::SetDeformUV(int index, float u, float v, int channel)
{
    SetTextureVertex(index, u, v, channel);
}

void RQXPatchMesh::DeformUVsDone(int)
{
    // The topology and the bounds stay valid, because the one compares indexes of texture vertices
    // and the other depends on positions.
    patchFlags &= ~Flags::Tessellated;
}

void RQXPatchMesh::TurnFaces()
{
    model.TurnPatches();
    // Runs and corners are stored by side and corner number, which no longer fit once the patches
    // are turned.
    topologyChanged = true;
    patchFlags &= ~Flags::Tessellated;
    InvalidateRenderData();
}

// Materials

void RQXPatchMesh::MaterialsChanged()
{
    patchFlags &= ~(Flags::Tessellated | Flags::FacesCurrent);
    InvalidateRenderData();
}

// Null counts as id 0 on both sides: a null old material gives the new one to patches that had
// none, and a null new one leaves patches without any. Tessellated is kept here, as the shape
// doesn't change.
void RQXPatchMesh::ReplaceMaterial(QXMaterial* oldMaterial, QXMaterial* newMaterial, bool merge)
{
    if (oldMaterial == newMaterial)
        return;
    for (QXPatch& patch : model.patches)
        if (patch.material == IdOf(oldMaterial))
            patch.material = IdOf(newMaterial);
    RQXMesh::ReplaceMaterial(oldMaterial, newMaterial, merge);
    patchFlags &= ~Flags::FacesCurrent;
}

void RQXPatchMesh::SetMeshMaterial(QXMaterial* material)
{
    RQXMesh::SetMeshMaterial(material);
    for (QXPatch& patch : model.patches)
        patch.material = IdOf(material);
}

QXMaterial* RQXPatchMesh::GetPatchMaterial(int index) const
{
    const QXPatch* const patch = model.patches.GetAt(index);
    return patch != nullptr ? FindMaterial(patch->material) : nullptr;
}

void RQXPatchMesh::SetPatchMaterial(int index, const QXMaterial* material)
{
    QXPatch* const patch = model.patches.GetAt(index);
    // Setting the same material again returns early, which spares a new tessellation.
    if (patch == nullptr || patch->material == IdOf(material))
        return;
    patch->material = IdOf(material);
    MaterialsChanged();
}

// Channels

int RQXPatchMesh::AddChannel(QXMaterial* material, bool copyBaseUVs)
{
    // For a null material the search gives -1, so it never finds an existing channel without a
    // material.
    const int existing = RQXPatchMesh::FindChannelOfMaterial(material);
    if (existing >= 0)
        return existing;
    QXPatchChannel layer;
    layer.material = IdOf(material);
    layer.flags = QXChannelFlags::Active;
    const QXPatchChannel& base = model.channels[0];
    // Starting from the base layer's texture patches keeps the two layers alike corner for corner.
    // Without any, each patch gets one that names texture vertex 0; while the layer has no
    // vertices, VertexAt still answers NoVertex for it.
    if (!base.patches.IsEmpty())
        layer.patches = base.patches;
    else
        ResizeFilled(layer.patches, model.patches.Count(), QXTexturePatch());
    // The number of vertices matches the base layer in either case, so the copied indexes stay
    // within range.
    if (copyBaseUVs)
        layer.vertices = base.vertices;
    else
        ResizeFilled(layer.vertices, base.vertices.Count(), JxVec2());
    // Growing the array can move its items, so the reference to the base layer must not be used
    // from here on.
    model.channels.PushBack(std::move(layer));
    AppendChannel(material, QXChannelDataType::UV);
    topologyChanged = true;
    MaterialsChanged();
    // The new layer is the last one. With 3 layers there are 2 channels, and the new one has index
    // 1.
    return GetChannelCount() - 1;
}

int RQXPatchMesh::AddChannelEx(QXMaterial* material, bool copyBaseUVs, int dataType)
{
    return dataType == QXChannelDataType::UV ? AddChannel(material, copyBaseUVs) : -1;
}

/// The texture coordinates of the vertices themselves always stay.
template <class Condition>
void RQXPatchMesh::RemoveLayersIf(Condition condition)
{
    // Going backwards keeps the indexes of layers still to be visited right after a removal.
    // Stopping above 0 spares the base layer.
    for (int i = model.channels.Count() - 1; i > 0; --i)
        if (condition(model.channels[i])) {
            model.channels.RemoveAt(i);
            topologyChanged = true;
            MaterialsChanged();
        }
}

void RQXPatchMesh::RemoveChannel(int index)
{
    // This also turns away index -1, which LayerAt would take for the base layer.
    if (ChannelLayerAt(index) == nullptr)
        return;
    // The layer and the channel of RQXMesh have to go together, or later indexes would mean
    // different channels in the two.
    model.channels.RemoveAt(index + 1);
    RQXMesh::RemoveChannel(index);
    topologyChanged = true;
    MaterialsChanged();
}

void RQXPatchMesh::RemoveChannelOfMaterial(const QXMaterial* material)
{
    // A null material has id 0 here and so removes the channels that have no material.
    RemoveLayersIf([&](const QXPatchChannel& layer) { return layer.material == IdOf(material); });
    RQXMesh::RemoveChannelOfMaterial(material);
}

int RQXPatchMesh::FindChannelOfMaterial(const QXMaterial* material) const
{
    // Null ends the loop before GetId is called. LayerAt needs no check, as each index below the
    // channel count has a layer.
    for (int i = 0; material != nullptr && i < GetChannelCount(); ++i)
        if (LayerAt(i)->material == material->GetId())
            return i;
    return -1;
}

void RQXPatchMesh::ActivateChannel(int index, bool on)
{
    // The other flags are read and written back unchanged. For a missing channel SetChannelFlags
    // does nothing.
    SetChannelFlags(index, on ? GetChannelFlags(index) | QXChannelFlags::Active
                              : GetChannelFlags(index) & ~QXChannelFlags::Active);
}

bool RQXPatchMesh::IsChannelActive(int index) const
{
    return (GetChannelFlags(index) & QXChannelFlags::Active) != 0;
}

void RQXPatchMesh::ActivateAllChannels(bool on)
{
    for (int i = 0; i < GetChannelCount(); ++i)
        ActivateChannel(i, on);
}

void RQXPatchMesh::SetChannelLit(int index, bool lit)
{
    SetChannelFlags(index, lit ? GetChannelFlags(index) & ~QXChannelFlags::NotLit
                               : GetChannelFlags(index) | QXChannelFlags::NotLit);
}

bool RQXPatchMesh::IsChannelLit(int index) const
{
    // The flag is stored the other way round, so a channel without flags is lit. A missing channel
    // also reads as flags 0 and would pass for lit without the first test.
    return ChannelLayerAt(index) != nullptr && (GetChannelFlags(index) & QXChannelFlags::NotLit) == 0;
}

std::uint32_t RQXPatchMesh::GetChannelFlags(int index) const
{
    const QXPatchChannel* const layer = ChannelLayerAt(index);
    return layer != nullptr ? layer->flags : 0;
}

void RQXPatchMesh::SetChannelFlags(int index, std::uint32_t flags)
{
    if (QXPatchChannel* const layer = ChannelLayerAt(index)) {
        layer->flags = flags;
        RQXMesh::SetChannelFlags(index, flags);
    }
}

QXMaterial* RQXPatchMesh::GetChannelMaterial(int index) const
{
    const QXPatchChannel* const layer = ChannelLayerAt(index);
    return layer != nullptr ? FindMaterial(layer->material) : nullptr;
}

std::uint32_t RQXPatchMesh::GetChannelSourceBlend(int index) const
{
    const QXPatchChannel* const layer = ChannelLayerAt(index);
    return layer != nullptr ? layer->sourceBlend : +QXBlendFactor::Zero;
}

std::uint32_t RQXPatchMesh::GetChannelDestBlend(int index) const
{
    const QXPatchChannel* const layer = ChannelLayerAt(index);
    // A missing channel answers Zero, while a newly made layer starts with SourceColor.
    return layer != nullptr ? layer->destBlend : +QXBlendFactor::Zero;
}

void RQXPatchMesh::SetChannelMaterial(int index, QXMaterial* material)
{
    if (QXPatchChannel* const layer = ChannelLayerAt(index))
        layer->material = IdOf(material);
    // Passed on even when the model has no such layer, unlike in SetChannelFlags.
    RQXMesh::SetChannelMaterial(index, material);
}

void RQXPatchMesh::SetChannelSourceBlend(int index, std::uint32_t factor)
{
    if (QXPatchChannel* const layer = ChannelLayerAt(index))
        layer->sourceBlend = factor;
    RQXMesh::SetChannelSourceBlend(index, factor);
}

void RQXPatchMesh::SetChannelDestBlend(int index, std::uint32_t factor)
{
    if (QXPatchChannel* const layer = ChannelLayerAt(index))
        layer->destBlend = factor;
    RQXMesh::SetChannelDestBlend(index, factor);
}

// Control points

/// Vertices and bounds follow when they are needed.
void RQXPatchMesh::PointsMoved()
{
    // The topology isn't marked as changed, because it doesn't depend on positions.
    patchFlags &= ~Flags::Tessellated;
    ForgetBounds();
}

// Negative counts are taken as 0. The old points are freed first so that none of their positions
// remain. With 4 vertices and 12 vectors there are 16 points, and vector 0 is point 4.
void RQXPatchMesh::SetPointCounts(int vertexPoints, int vectors)
{
    model.vertexCount = std::max(vertexPoints, 0);
    model.points.Free();
    ResizeFilled(model.points, model.vertexCount + std::max(vectors, 0), JxZeroVec3);
    topologyChanged = true;
}

void RQXPatchMesh::SetVertexPoint(int index, const JxVec3& position)
{
    // The limit is the vertex count, not the number of points, or a vertex index could reach into
    // the vectors.
    if (index < 0 || index >= model.vertexCount)
        return;
    model.points[index] = position;
    PointsMoved();
}

void RQXPatchMesh::GetVertexPoint(int index, JxVec3& position) const
{
    if (index >= 0 && index < model.vertexCount)
        position = model.points[index];
}

void RQXPatchMesh::SetVector(int index, const JxVec3& position)
{
    // VectorAt adds the vertex count without a check. With 4 vertices, index -1 would otherwise
    // overwrite vertex 3.
    if (index < 0 || index >= model.VectorCount())
        return;
    model.VectorAt(index) = position;
    PointsMoved();
}

void RQXPatchMesh::GetVector(int index, JxVec3& position) const
{
    if (index >= 0 && index < model.VectorCount())
        position = model.VectorAt(index);
}

// Edges and patches

void RQXPatchMesh::ClearPatches()
{
    // The edges are taken out before the model is reset and put back after it; points, patches and
    // all texture layers are lost. The new model again has its one base layer.
    JxArray<QXPatchEdge> edges = std::move(model.edges);
    model = PatchModel();
    model.edges = std::move(edges);
    // Drops all other bits, Tessellated among them, so that the old surface doesn't count as
    // current.
    patchFlags = Flags::BuildsNormals;
    topologyChanged = true;
}

void RQXPatchMesh::SetEdgeCount(int count)
{
    ResizeFilled(model.edges, count, QXPatchEdge());
    topologyChanged = true;
}

void RQXPatchMesh::SetEdge(int index, const QXPatchEdge& edge)
{
    if (QXPatchEdge* const found = model.edges.GetAt(index)) {
        *found = edge;
        topologyChanged = true;
    }
}

void RQXPatchMesh::GetEdge(int index, QXPatchEdge& edge) const
{
    if (const QXPatchEdge* const found = model.edges.GetAt(index))
        edge = *found;
}

void RQXPatchMesh::SetPatchCount(int count)
{
    // A default patch has type 0 and thus no sides until SetPatch gives it a shape.
    ResizeFilled(model.patches, count, QXPatch());
    topologyChanged = true;
}

void RQXPatchMesh::SetPatch(int index, const QXPatch& patch)
{
    if (QXPatch* const found = model.patches.GetAt(index)) {
        *found = patch;
        topologyChanged = true;
    }
}

void RQXPatchMesh::GetPatch(int index, QXPatch& patch) const
{
    if (const QXPatch* const found = model.patches.GetAt(index))
        patch = *found;
}

std::uint32_t RQXPatchMesh::GetPatchWord(int index) const
{
    const QXPatch* const found = model.patches.GetAt(index);
    // 0 is also what a patch without smoothing groups gives, so it doesn't tell whether the patch
    // exists.
    return found != nullptr ? found->smoothingGroups : 0;
}

void RQXPatchMesh::SetPatchWord(int index, std::uint32_t smoothingGroups)
{
    if (QXPatch* const found = model.patches.GetAt(index)) {
        found->smoothingGroups = smoothingGroups;
        // Smoothing groups decide which patches share vertices at their corners and edges.
        topologyChanged = true;
    }
}

// Texture coordinates

void RQXPatchMesh::SetTexturePatchCount(int count, int channel)
{
    if (QXPatchChannel* const layer = LayerAt(channel)) {
        ResizeFilled(layer->patches, count, QXTexturePatch());
        topologyChanged = true;
    }
}

int RQXPatchMesh::GetTexturePatchCount(int channel) const
{
    const QXPatchChannel* const layer = LayerAt(channel);
    return layer != nullptr ? layer->patches.Count() : 0;
}

void RQXPatchMesh::SetTexturePatch(int index, const QXTexturePatch& patch, int channel)
{
    QXPatchChannel* const layer = LayerAt(channel);
    if (layer == nullptr || layer->patches.GetAt(index) == nullptr)
        return;
    layer->patches[index] = patch;
    // Other texture vertices at a corner can part patches that shared a vertex there, or bring
    // them together.
    topologyChanged = true;
}

void RQXPatchMesh::GetTexturePatch(int index, QXTexturePatch& patch, int channel) const
{
    const QXPatchChannel* const layer = LayerAt(channel);
    if (layer != nullptr && layer->patches.GetAt(index) != nullptr)
        patch = layer->patches[index];
}

void RQXPatchMesh::SetTextureVertexCount(int count, int channel)
{
    if (QXPatchChannel* const layer = LayerAt(channel)) {
        ResizeFilled(layer->vertices, count, JxVec2());
        // The count alone can change the sharing: after shrinking to 4, a corner that names
        // texture vertex 5 reads as NoVertex.
        topologyChanged = true;
    }
}

int RQXPatchMesh::GetTextureVertexCount(int channel) const
{
    const QXPatchChannel* const layer = LayerAt(channel);
    return layer != nullptr ? layer->vertices.Count() : 0;
}

// Moving a texture vertex sets no flag. The topology stays right, but the tessellated vertices
// follow only after DeformUVsDone or once Tessellated is cleared in another way.
void RQXPatchMesh::SetTextureVertex(int index, float u, float v, int channel)
{
    QXPatchChannel* const layer = LayerAt(channel);
    if (layer != nullptr && layer->vertices.GetAt(index) != nullptr)
        layer->vertices[index] = {u, v};
}

void RQXPatchMesh::GetTextureVertex(int index, float& u, float& v, int channel) const
{
    const QXPatchChannel* const layer = LayerAt(channel);
    // Without such a channel or vertex, u and v keep what the caller put there.
    if (layer == nullptr || layer->vertices.GetAt(index) == nullptr)
        return;
    u = layer->vertices[index].x;
    v = layer->vertices[index].y;
}

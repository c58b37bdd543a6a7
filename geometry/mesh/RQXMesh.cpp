/*
 * Looks after what a mesh keeps besides its plain geometry access: references to materials,
 * copies, flags, bounds and draw callbacks. Derived data is worked out late: a change clears a
 * flag or moves a stamp, and the next reader, such as GetRadius, makes the data again. The steps
 * for saving, scenes, dependencies and copying run the base class first and then handle the
 * materials and arrays held here. Group 0 has no material, so code that uses the material of a
 * group has to skip it or check for null.
 */
#include "geometry/mesh/RQXMesh.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXDependencyContext.h"
#include "behavior/scenes/QXScene.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/MeshSections.h"
#include "render/QXRenderManager.h"

#include <algorithm>

using Flags = QXMeshFlags;

/// Dependency option of the class: materials go along.
static constexpr std::uint32_t WithMaterials = 1;

RQXMesh::RQXMesh(QXEngineContext* context, const char* name) : QXMesh(context, name)
{
    // Room for group 0 and the group of a single material.
    groups.Reserve(2);
    ResetGroups();
}

RQXMesh::~RQXMesh()
{
    // Virtual calls in a destructor no longer reach derived classes; the qualified name makes that
    // plain.
    RQXMesh::RemoveAllCallbacks();
}

QXClassId RQXMesh::ClassId() const
{
    return QXClassIds::Mesh;
}

void RQXMesh::SetVisibility(std::uint32_t mode)
{
    QXMesh::SetVisibility(mode);
    // The lowest bit alone decides here: modes 1 and 3 both set Visible, mode 2 clears it.
    SwitchMeshFlag(Flags::Visible, (mode & 1) != 0);
}

int RQXMesh::MemorySize() const
{
    // Counts the capacity, since reserved elements take up memory as well.
    const auto bytes = [](const auto& array) {
        return array.Capacity() * static_cast<int>(sizeof(*array.begin()));
    };
    // The base class's sum is taken to contain sizeof(QXMesh), so only the difference between the
    // two classes is added.
    int size = QXMesh::MemorySize() + static_cast<int>(sizeof(RQXMesh) - sizeof(QXMesh)) + bytes(vertices) +
               bytes(faces) + bytes(faceIndices) + bytes(lines) + bytes(colors) + bytes(blendRecords) +
               bytes(channels) + bytes(groups) + weights.Count() * static_cast<int>(sizeof(float));
    for (const QXMeshChannel& channel : channels) {
        size += bytes(channel.data) + bytes(channel.colors) + bytes(channel.indexList.indices) +
                bytes(channel.indexList.vertexTable);
        for (const QXChannelIndexList& list : channel.extraIndexLists)
            size += bytes(list.indices) + bytes(list.vertexTable);
    }
    for (const std::unique_ptr<QXMaterialGroup>& group : groups) {
        size += bytes(group->faceList);
        group->ForEachPrimitive([&](const QX65KPrimitive& primitive) {
            size += bytes(primitive.vertexList) + bytes(primitive.indices);
        });
    }
    if (progressive != nullptr)
        size += bytes(progressive->morphedVertices) + bytes(progressive->collapseMap);
    return size;
}

// Materials that the mesh refers to

/// Calls `call(material)`, with a reference to the pointer, for the material of every group and channel.
template <class Call>
void RQXMesh::ForEachMaterial(Call call)
{
    // Group 0 hands over a null pointer, and a material used by both a group and a channel is
    // visited more than once. Calls have to cope with both.
    for (const std::unique_ptr<QXMaterialGroup>& group : groups)
        call(group->material);
    for (QXMeshChannel& channel : channels)
        call(channel.material);
}

void RQXMesh::PrepareSave(QXSceneFile* file, std::uint32_t saveFlags)
{
    QXMesh::PrepareSave(file, saveFlags);
    if ((saveFlags & MeshSections::Groups) != 0)
        ForEachMaterial([&](QXMaterial* material) { file->AddObject(material, saveFlags); });
}

bool RQXMesh::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    // The list of materials is made when somebody asks for it.
    auto& mesh = const_cast<RQXMesh&>(*this);
    // The class is tested first, so a question about any other class does not cause the list to be
    // made.
    for (int i = 0; classId == QXClassIds::Material && i < mesh.GetMaterialCount(); ++i)
        if (mesh.GetMaterial(i) == object)
            return true;
    return QXMesh::ReferencesObject(object, classId);
}

QXResult RQXMesh::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = QXMesh::CollectDependencies(walk, nested);
    if (result != QXResults::Ok)
        return result;
    if ((walk.GetClassOptions(QXClassIds::Mesh) & WithMaterials) != 0) {
        EnsureGroups(); // without materials that no face has any more
        ForEachMaterial([&](QXMaterial* material) {
            if (material != nullptr)
                material->CollectDependencies(walk, true);
        });
    }
    return QXResults::Ok;
}

QXResult RQXMesh::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = QXMesh::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    // The pointer is taken by reference, so the assignment changes the group or channel itself.
    // Only the pointers are exchanged; faces keep their group numbers.
    if ((walk.GetClassOptions(QXClassIds::Mesh) & WithMaterials) != 0)
        ForEachMaterial(
            [&](QXMaterial*& material) { material = static_cast<QXMaterial*>(walk.GetCopy(material)); });
    return QXResults::Ok;
}

// Runs backwards and stops before group 0, which has no material to ask. The index is compared
// with the count in each round because replacing a material can shorten the list by more than one.
void RQXMesh::DropPendingDeletions()
{
    // Several groups may go at once.
    for (int i = groups.Count() - 1; i > 0; --i)
        if (i < groups.Count() && groups[i]->material->IsMarkedForDeletion())
            ReplaceMaterial(groups[i]->material, nullptr, false);
    RemoveDyingChannels();
}

void RQXMesh::EnterScene(QXScene* scene, bool withDependencies)
{
    QXMesh::EnterScene(scene, withDependencies);
    for (int i = 0; withDependencies && i < GetMaterialCount(); ++i)
        GetMaterial(i)->JoinScene(scene, withDependencies);
}

void RQXMesh::ExitScene(QXScene* scene, bool withDependencies)
{
    QXMesh::ExitScene(scene, withDependencies);
    for (int i = 0; withDependencies && i < GetMaterialCount(); ++i)
        GetMaterial(i)->LeaveScene(scene, withDependencies);
}

// A failure of the base class ends the copy before anything held here has changed. After that the
// order counts: vertices come before the channels that are fitted to their number, and geometry
// before the tangents built from it.
QXResult RQXMesh::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = QXMesh::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const RQXMesh&>(from);
    // Marks of changes that still have to be dealt with concern the source and stay there.
    meshFlags = source.meshFlags &
                ~(Flags::UVsChanged | Flags::NormalsChanged | Flags::ColorsChanged | Flags::PositionsChanged);
    SetVertexCount(source.vertices.Count());
    vertices = source.vertices;
    colors = source.colors;

    // The groups are made anew in the order of the source, so that the group numbers in its faces
    // stay right. Their contents are not copied, only material and flags.
    groups.Clear();
    for (const std::unique_ptr<QXMaterialGroup>& group : source.groups) {
        groups.PushBack(std::make_unique<QXMaterialGroup>(GetContext(), group->material));
        groups.Back()->flags = group->flags;
    }
    faces = source.faces;
    faceIndices = source.faceIndices;
    SetFaceCount(faces.Count());

    RemoveAllChannels();
    for (const QXMeshChannel& channel : source.channels) {
        // The reference is good for this round only, since appending the next channel may move the
        // array.
        QXMeshChannel& copy = channels[AppendChannel(channel.material, channel.dataType)];
        copy.sourceBlend = channel.sourceBlend;
        copy.destBlend = channel.destBlend;
        copy.flags = channel.flags;
        copy.data = channel.data;
        copy.FitColors(vertices.Count());
    }
    weights = source.weights;
    // Each mesh owns its levels of detail, hence a full copy. A source without them also removes
    // those that were here.
    progressive = source.progressive ? std::make_unique<ProgressiveMeshData>(*source.progressive) : nullptr;
    tangents.Free();
    binormals.Free();
    if (HasMeshFlag(Flags::KeepsTangents))
        BuildTangentFrames();
    blendShapes = source.blendShapes;
    ShapesChanged();
    // BoundsValid may have come along with the flags of the source, but centre, radius and box
    // were not copied. Clearing it has them worked out from the new vertices.
    ForgetBounds();
    history = source.history;
    sinceState = source.sinceState;
    const QXScene* const scene = GetContext()->GetCurrentScene();
    // An initial state that the source has in the current scene takes precedence. Otherwise the
    // copy keeps the one just taken over, which the source may have from a mesh that it was copied
    // from itself.
    const QXSceneEntry* const entry = scene != nullptr ? scene->FindEntry(&source) : nullptr;
    if (entry != nullptr && entry->initialState != nullptr)
        sinceState.source = entry->initialState;
    return QXResults::Ok;
}

// Meant to follow CopyFrom, which appends the channels in the order of the source, so equal
// indexes belong together. The smaller count limits the loop in case the channels have changed
// since.
void RQXMesh::CompleteCopy(const RQXMesh& source)
{
    lines = source.lines;
    for (int i = 0; i < std::min(channels.Count(), source.channels.Count()); ++i) {
        const QXMeshChannel& from = source.channels[i];
        channels[i].colors = from.colors;
        channels[i].materials = from.materials;
        JxArray<std::uint32_t> triangles;
        from.CollectVertexIndices(triangles);
        // A channel without triangles of its own follows the faces of the mesh and must not be
        // given a fixed list.
        if (from.HasOwnTriangles())
            channels[i].SetFaces(triangles.begin(), triangles.Count(), vertices.Count());
    }
    InvalidateRenderData();
}

// Flags

void RQXMesh::Touch()
{
    if (GetContext() != nullptr)
        changeStamp = GetContext()->ChangeCounter;
}

void RQXMesh::InvalidateRenderData()
{
    // Both steps are needed: the cleared flag has the groups built again, and the new stamp lets
    // batches notice that what they refer to may have moved.
    meshFlags &= ~Flags::GroupsBuilt;
    ++partsStamp;
}

void RQXMesh::SetMeshFlags(std::uint32_t flags)
{
    // Has to come before the flags are combined: ForgetBounds looks at the old flag to decide
    // whether the render manager must be told.
    if ((flags & Flags::BoundsValid) == 0)
        ForgetBounds();
    // What is up to date only the mesh knows. Callers can ask for it anew, but not say that it is there.
    constexpr std::uint32_t current = Flags::BoundsValid | Flags::GroupsBuilt | Flags::FaceNormalsValid;
    constexpr std::uint32_t changes = Flags::UVsChanged | Flags::NormalsChanged | Flags::ColorsChanged |
                                      Flags::PositionsChanged | Flags::IndexListsChanged;
    // A bit of `current` survives only if the caller and the mesh both have it, and marks of
    // changes stay even if the caller leaves them out. If the mesh has GroupsBuilt but not
    // BoundsValid and the caller passes both, only GroupsBuilt remains.
    flags = (flags & (meshFlags | ~current)) | (meshFlags & changes);
    const std::uint32_t changed = meshFlags ^ flags;
    if ((changed & Flags::KeepsTangents) != 0) {
        if ((flags & Flags::KeepsTangents) != 0) {
            BuildTangentFrames();
        } else {
            tangents.Free();
            binormals.Free();
            FreeBlendShapeTangents();
        }
    }
    if ((changed & (Flags::KeepsTangents | Flags::LitWithColors)) != 0) {
        Touch();
        setupStamp = -1;
    }
    meshFlags = flags;
    // The object flag Shown repeats Visible, so the two are changed together.
    if ((flags & Flags::Visible) != 0)
        AddObjectFlags(QXObjectFlags::Shown);
    else
        RemoveObjectFlags(QXObjectFlags::Shown);
}

void RQXMesh::SetUVLooping(std::uint32_t mode)
{
    SwitchMeshFlag(Flags::LoopV, (mode & QXWrapMode::VLooping) != 0);
    SwitchMeshFlag(Flags::LoopU, (mode & QXWrapMode::ULooping) != 0);
}

std::uint32_t RQXMesh::GetUVLooping() const
{
    // Dividing by a single bit shifts it down to bit 0, and the division binds tighter than the
    // mask. This relies on VLooping being 1 and on LoopU lying as far above LoopV as ULooping
    // above VLooping.
    return meshFlags / Flags::LoopV & QXWrapMode::UVLooping;
}

void RQXMesh::SetLitMode(QXLitMode mode)
{
    SwitchMeshFlag(Flags::Prelit, mode == QXLitMode::Prelit);
    Touch();
}

QXLitMode RQXMesh::GetLitMode() const
{
    return HasMeshFlag(Flags::Prelit) ? QXLitMode::Prelit : QXLitMode::Lit;
}

void RQXMesh::ForceTransparent(bool on)
{
    SwitchMeshFlag(Flags::ForcedTransparent, on);
}

bool RQXMesh::IsDrawnTransparent()
{
    if (HasMeshFlag(Flags::ForcedTransparent))
        return true;
    // The index counts read below are those of the built groups. The search starts behind group 0,
    // whose material is null.
    EnsureGroups();
    // Materials of which the present level has no faces count only for meshes of lines.
    return std::any_of(groups.begin() + 1, groups.end(), [this](const auto& group) {
        return (group->indexCount != 0 || faces.IsEmpty()) && group->material->IsTransparent();
    });
}

void RQXMesh::ClearGeometry(bool keepVertices)
{
    // What refers to something else goes first: faces and lines before the groups and vertices
    // they name. Keeping the vertices keeps their weights, too.
    SetFaceCount(0);
    SetLineCount(0);
    ResetGroups();
    RemoveAllChannels();
    if (keepVertices)
        return;
    SetVertexCount(0);
    SetVertexWeightCount(0);
}

// Extent

void RQXMesh::ComputeBounds()
{
    // Set for an empty mesh as well, whose zero extent is a valid answer that need not be worked
    // out again.
    meshFlags |= Flags::BoundsValid;
    if (vertices.IsEmpty()) {
        boxCenter = JxZeroVec3;
        radius = 0.0f;
        localBox = {{}, {}};
        return;
    }
    // Sum and box both start with the first vertex, so the loop begins at the second. A box
    // started at the origin would take in a point that the mesh may not have.
    JxVec3 sum = vertices[0].position;
    localBox = {sum, sum};
    for (int i = 1; i < vertices.Count(); ++i) {
        sum += vertices[i].position;
        localBox.GrowToPoint(vertices[i].position);
    }
    // The centre is the mean of the vertices, not the middle of the box. Vertices at x = 0, 0 and
    // 3 give a centre of 1 and a radius of 2, while the box has its middle at 1.5.
    boxCenter = sum * (1.0f / static_cast<float>(vertices.Count()));

    float squaredRadius = 0.0f;
    for (const QXMeshVertex& vertex : vertices) {
        const JxVec3 distance = vertex.position - boxCenter;
        // Squares are enough for comparing, so a single root at the end does.
        squaredRadius = std::max(squaredRadius, JxDotVec3(distance, distance));
    }
    radius = std::sqrt(squaredRadius);

    // Skins apply the shapes before they move the vertices, and have bounds of their own.
    if (influenceCount == 0 && blendShapeReach != 0.0f) {
        localBox.GrowToBox(blendShapeBox);
        // The centre stays, and no vertex moves further than the reach: a radius of 2 with a reach
        // of 0.5 becomes 2.5.
        radius += blendShapeReach;
    }
}

/// To be called when they may have changed.
void RQXMesh::ForgetBounds()
{
    // Bounds already forgotten have been reported, so a row of changes notifies the root node once
    // until somebody asks for the bounds again.
    if (!HasMeshFlag(Flags::BoundsValid))
        return;
    meshFlags &= ~Flags::BoundsValid;
    if (QXRenderManager* manager = QXGetRenderManager(GetContext()))
        manager->GetRootNode().NoteChangedShape();
}

float RQXMesh::GetRadius()
{
    // Comes before the test of the flag, because new vertices from patches can make the bounds
    // outdated.
    TessellatePatches();
    if (!HasMeshFlag(Flags::BoundsValid))
        ComputeBounds();
    return radius;
}

const JxBox& RQXMesh::GetLocalBox()
{
    // Called for its effect on the members. The reference returned shows later values as soon as
    // the bounds are computed again.
    GetRadius();
    return localBox;
}

const JxVec3& RQXMesh::GetBoxCenter()
{
    GetRadius();
    return boxCenter;
}

// Callbacks

QXMeshDrawCallbacks& RQXMesh::NeedCallbacks()
{
    // Made at the first registration, so a mesh that never had callbacks keeps a null pointer. The
    // functions that remove something test for that instead of creating an empty list.
    if (callbacks == nullptr)
        callbacks = std::make_shared<QXMeshDrawCallbacks>();
    return *callbacks;
}

static std::uint32_t CallbackFlags(bool temporary)
{
    return temporary ? +RenderCallbackList::Flags::Temporary : 0u;
}

bool RQXMesh::AddPreRenderCallback(QXMeshDrawCallback function, std::intptr_t argument, bool temporary)
{
    return NeedCallbacks().AddPreCallback(function, argument, CallbackFlags(temporary),
                                          QXGetRenderManager(GetContext()));
}

bool RQXMesh::RemovePreRenderCallback(QXMeshDrawCallback function, std::intptr_t argument)
{
    return callbacks != nullptr && callbacks->RemovePreCallback(function, argument);
}

bool RQXMesh::AddPostRenderCallback(QXMeshDrawCallback function, std::intptr_t argument, bool temporary)
{
    return NeedCallbacks().AddPostCallback(function, argument, CallbackFlags(temporary),
                                           QXGetRenderManager(GetContext()));
}

bool RQXMesh::RemovePostRenderCallback(QXMeshDrawCallback function, std::intptr_t argument)
{
    return callbacks != nullptr && callbacks->RemovePostCallback(function, argument);
}

void RQXMesh::SetRenderCallback(QXMeshDrawCallback function, std::intptr_t argument)
{
    NeedCallbacks().SetOverride(function, argument);
}

void RQXMesh::RemoveRenderCallback()
{
    if (callbacks != nullptr)
        callbacks->ClearOverride();
}

void RQXMesh::RemoveAllCallbacks()
{
    if (callbacks == nullptr)
        return;
    // Adding callbacks passes the render manager along, so clearing does the same before the list
    // is let go. The list is held by a shared pointer: any other holder is left with a cleared
    // one.
    callbacks->Clear(QXGetRenderManager(GetContext()));
    callbacks.reset();
}

// What goes with the vertices: arrays of the mesh, its channels and blend shapes, and the skins and vertex
// animations of the entities that have it. Whatever numbers vertices anew does so by RearrangeVertices.

#include "Sources/QXEngineContext.h"
#include "animation/QXObjectAnimation.h"
#include "animation/QXSkin.h"
#include "animation/controllers/QXMorphController.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/RQXMesh.h"

namespace {

/// Makes each place hold what the one with its old index held, in groups of so many elements.
template <class Array>
void Rearrange(Array& array, const QXVertexSplitMap& map, int groupSize = 1)
{
    if (array.IsEmpty())
        return;
    Array arranged;
    arranged.Resize(map.GetNewVertexCount() * groupSize);
    for (int i = 0; i < map.GetNewVertexCount(); ++i)
        std::copy_n(array.begin() + std::ptrdiff_t{map.GetOldVertex(i)} * groupSize, groupSize,
                    arranged.begin() + std::ptrdiff_t{i} * groupSize);
    array = std::move(arranged);
}

/// Gives the records of each vertex to all that it becomes.
void RearrangeRecords(JxArray<QXBlendShapeVertex>& records, const QXVertexSplitMap& map)
{
    JxArray<QXBlendShapeVertex> arranged(records.Count());
    for (const QXBlendShapeVertex& record : records)
        for (const std::uint32_t vertex : map.GetSplitVertices(record.vertex))
            arranged.PushBack({static_cast<int>(vertex), record.position, record.normal});
    records = std::move(arranged);
}

void RearrangeKey(QXMorphKey& key, const QXVertexSplitMap& map)
{
    if (key.GetVertexCount() != map.GetOldVertexCount())
        return;
    QXMorphKey arranged(key.time, map.GetNewVertexCount(), key.GetNormals() != nullptr);
    for (int i = 0; i < map.GetNewVertexCount(); ++i) {
        arranged.GetPositions()[i] = key.GetPositions()[map.GetOldVertex(i)];
        if (key.GetNormals() != nullptr)
            arranged.GetNormals()[i] = key.GetNormals()[map.GetOldVertex(i)];
    }
    key = std::move(arranged);
}

void RearrangeKeys(QXMorphController& controller, const QXVertexSplitMap& map)
{
    for (int i = 0; i < controller.GetKeyCount(); ++i)
        RearrangeKey(*controller.FetchKey(i), map);
    if (controller.GetVertexCount() == map.GetOldVertexCount())
        controller.SetVertexCount(map.GetNewVertexCount());
}

} // namespace

/// Whether something that the entity has for so many vertices goes with this mesh. While the entity shows
/// another of its meshes, that is so for what fits this one alone.
static bool GoesWith(const RQXMesh& mesh, int vertexCount, const RQX3dEntity& entity, int count)
{
    const QXMesh* const active = entity.GetActiveMesh();
    return active == &mesh || (count == vertexCount && entity.ReferencesObject(&mesh, QXClassIds::Mesh) &&
                               (active == nullptr || active->GetDeformVertexCount() != count));
}

JxArray<QXSkin*> RQXMesh::ListSkins(int vertexCount) const
{
    JxArray<QXSkin*> skins;
    if (GetContext() == nullptr)
        return skins;
    for (QXObject* object : GetContext()->ListObjectsOfClass(QXClassIds::Entity3d, true)) {
        const auto& entity = static_cast<const RQX3dEntity&>(*object);
        QXSkin* const skin = entity.GetSkinData();
        if (skin != nullptr && skin->CountVertices() == vertexCount &&
            GoesWith(*this, vertexCount, entity, vertexCount))
            skins.PushBack(skin);
    }
    return skins;
}

JxArray<QXObjectAnimation*> RQXMesh::ListVertexAnimations(int vertexCount) const
{
    JxArray<QXObjectAnimation*> animations;
    if (GetContext() == nullptr)
        return animations;
    for (QXObject* object : GetContext()->ListObjectsOfClass(QXClassIds::ObjectAnimation, true)) {
        auto* const animation = static_cast<QXObjectAnimation*>(object);
        const QXMorphController* const controller = animation->FetchMorphController();
        if (controller != nullptr && animation->FetchEntity() != nullptr &&
            GoesWith(*this, vertexCount, *animation->FetchEntity(), controller->GetVertexCount()))
            animations.PushBack(animation);
    }
    return animations;
}

void RQXMesh::RearrangeVertices(const QXVertexSplitMap& map, const JxArray<std::int32_t>& newIndexes)
{
    RearrangeCompanions(map);
    history.Add(map, newIndexes);
    if (!weights.IsEmpty())
        SetVertexWeightCount(vertices.Count());
    Rearrange(vertices, map);
    Rearrange(colors, map);
    Rearrange(weights, map);
    Rearrange(tangents, map);
    Rearrange(binormals, map);
    for (QXMeshChannel& channel : channels) {
        Rearrange(channel.data, map, channel.ElementFloats());
        channel.FitData(vertices.Count());
        Rearrange(channel.colors, map);
        channel.isBufferCurrent = false;
        // Without triangles of its own it draws from all vertices.
        if (channel.indexList.indices.IsEmpty() && channel.indexList.vertexCount != 0 &&
            channel.materials.IsEmpty())
            channel.indexList.vertexCount = vertices.Count();
    }
    RearrangeShapes(blendShapes, map);
    ShapesChanged();
    SetBlendRecords({}, 0); // the skin makes them anew
    RefreshPositions();
    InvalidateRenderData();
}

void RQXMesh::RearrangeShapes(QXBlendShapeData& shapes, const QXVertexSplitMap& map)
{
    RearrangeRecords(shapes.baseVertices, map);
    for (QXBlendShapeTarget& target : shapes.targets)
        RearrangeRecords(target.deltas, map);
}

/// Those of other objects.
void RQXMesh::RearrangeCompanions(const QXVertexSplitMap& map) const
{
    for (QXSkin* const skin : ListSkins(map.GetOldVertexCount()))
        skin->SplitVertices(map);

    const JxArray<QXObjectAnimation*> animations = ListVertexAnimations(map.GetOldVertexCount());
    if (animations.IsEmpty())
        return;
    JxArray<QXMorphController*> ofOthers; // other meshes keep their order
    for (QXObject* object : GetContext()->ListObjectsOfClass(QXClassIds::ObjectAnimation, true)) {
        auto* const animation = static_cast<QXObjectAnimation*>(object);
        if (animation->FetchMorphController() != nullptr && !animations.Contains(animation))
            ofOthers.AddIfAbsent(animation->FetchMorphController());
    }
    JxArray<QXMorphController*> done;
    for (QXObjectAnimation* const animation : animations) {
        if (ofOthers.Contains(animation->FetchMorphController()))
            animation->UnshareControllers();
        if (done.AddIfAbsent(animation->FetchMorphController()))
            RearrangeKeys(*animation->FetchMorphController(), map);
    }
}

/// Whether what a state brings stands where the vertices it replaces did, rather than where these were in the
/// order of the state.
template <class FindPlace, class FindOldPlace>
static bool HasPresentOrder(const QXVertexSplitMap& fromState, FindPlace findPlace, FindOldPlace findOldPlace)
{
    int asTheyAre = 0;
    int rearranged = 0;
    for (int i = 0; i < fromState.GetNewVertexCount(); ++i) {
        asTheyAre += findPlace(i) == findOldPlace(i) ? 1 : 0;
        rearranged += findPlace(fromState.GetOldVertex(i)) == findOldPlace(i) ? 1 : 0;
    }
    return asTheyAre > rearranged;
}

void RQXMesh::BringFromState(QXSkin& skin, const QXSkin* replaced) const
{
    const int count = skin.CountVertices();
    if (history.IsEmpty() || count != history.CountStateVertices())
        return;
    const QXVertexSplitMap fromState = history.FromState();
    const auto placeIn = [](const QXSkin& of) {
        return [&of](int i) { return *const_cast<QXSkin&>(of).FetchVertexRecord(i)->FetchInitialPosition(); };
    };
    const bool mayBeNewer =
        count == vertices.Count() && replaced != nullptr && replaced->CountVertices() == count;
    if (!mayBeNewer || !HasPresentOrder(fromState, placeIn(skin), placeIn(*replaced)))
        skin.SplitVertices(fromState);
}

void RQXMesh::BringFromState(QXMorphController& controller, const JxArray<JxVec3>& replaced) const
{
    const int count = controller.GetVertexCount();
    if (history.IsEmpty() || controller.GetKeyCount() == 0 || count != history.CountStateVertices())
        return;
    const QXVertexSplitMap fromState = history.FromState();
    const QXMorphKey& key = *controller.FetchKey(0);
    const bool mayBeNewer =
        count == vertices.Count() && replaced.Count() == count && key.GetVertexCount() == count;
    if (!mayBeNewer ||
        !HasPresentOrder(
            fromState, [&](int i) { return key.GetPositions()[i]; }, [&](int i) { return replaced[i]; }))
        RearrangeKeys(controller, fromState);
}

/// Gives each channel that has triangles of its own those that `change(triangles)` makes of them.
void RQXMesh::ChangeChannelTriangles(const std::function<void(JxArray<std::uint32_t>&)>& change)
{
    for (QXMeshChannel& channel : channels) {
        if (!channel.HasFlags(QXChannelFlags::OwnFaces))
            continue;
        JxArray<std::uint32_t> triangles;
        channel.CollectVertexIndices(triangles);
        if (!triangles.IsEmpty()) {
            change(triangles);
            channel.SetFaces(triangles.begin(), triangles.Count(), vertices.Count());
        } else if (channel.indexList.vertexCount != 0) {
            // It draws the faces of the mesh as they are.
            channel.ChangeFlags(0, QXChannelFlags::OwnFaces);
        }
    }
}

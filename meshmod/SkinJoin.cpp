// Keeps a mesh between others, as a neck or an elbow, glued to them: each of its vertices that lies near one
// of theirs is moved there before each drawing.

#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXObjectManager.h"
#include "Sources/objects/QXClassRegistry.h"
#include "Sources/objects/QXObjectArrays.h"
#include "Sources/objects/QXObjectCast.h"
#include "behavior/QXBehaviorContext.h"
#include "behavior/parameters/QXParameterValues.h"
#include "entities/RQX3dEntity.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxTransform.h"
#include "meshmod/BehaviorAccess.h"
#include "meshmod/MeshBehaviors.h"

#include <algorithm>
#include <cmath>
#include <compare>

namespace {
using Results = QXBehaviorResult;

// A distance in the world: FindPartners places the vertices of both sides there before it compares
// them.
constexpr int ThresholdInput = 0;
constexpr int FirstObjectInput = 1;

// Local parameters
constexpr int ObjectsLocal = 0;
// One Partner for each vertex of the joining mesh, in the order of its vertices. The object in it
// is an index in the collection of ObjectsLocal, so the two have to be written together.
constexpr int PartnersLocal = 1;
// Whether the join was switched on. It stays set while the behaviour is paused or its script
// inactive, so that the callback knows whether to join again.
constexpr int JoiningLocal = 2;
constexpr int RecordsLocal = 3; ///< so many bytes for each object; nothing reads them

// Only the size of the whole buffer matters: it tells how many objects there were when the
// partners were found, 204 bytes for three of them.
constexpr int RecordSize = 68;

/// Where a vertex is glued to, as files have it.
struct Partner
{
    std::int32_t object = -1; ///< index in the collection
    std::int32_t vertex = -1;

    // Compares the object first and then the vertex, which decides between vertices that are
    // equally near.
    auto operator<=>(const Partner&) const = default;
};

RQX3dEntity* FindOwner(const QXBehavior& behavior)
{
    return QXCastObject<RQX3dEntity>(behavior.FindOwnerObject(), QXClassIds::Entity3d);
}

RQX3dEntity* JoinedAt(const QXObjectIdArray& objects, QXEngineContext* context, int index)
{
    return QXCastObject<RQX3dEntity>(objects.GetObject(context, index), QXClassIds::Entity3d);
}

bool IsJoining(const QXBehavior& behavior)
{
    return ReadLocal<std::int32_t>(behavior, JoiningLocal, 0) != 0;
}

void SetJoining(const QXBehavior& behavior, bool on)
{
    WriteValue(behavior.FetchLocalParam(JoiningLocal), std::int32_t{on ? 1 : 0});
}

/// Everything behind the threshold is an object to join.
void RetypeInputs(const QXBehavior& behavior)
{
    const QXGuid objectType = QXGetClassParameterGuid(QXClassIds::Object3d);
    for (int i = FirstObjectInput; i < behavior.CountInputParams(); ++i) {
        QXParameterIn* input = behavior.FetchInputParam(i);
        // Inputs that already take one of the two entity types are left alone, with their names
        // and values. The others are named by their index, beginning with "Object 1".
        if (input == nullptr || input->GetTypeGuid() == objectType ||
            input->GetTypeGuid() == QXGetClassParameterGuid(QXClassIds::Entity3d))
            continue;
        JxString name;
        name.PrintFormatted("Object %d", i);
        input->ChangeTypeByGuid(objectType, false, name.CStr());
    }
}

/// A vertex in the world.
struct PlacedVertex
{
    JxVec3 position;
    Partner place; ///< names it as a partner
};

// Adds nothing for an entity without an active mesh. FindPartners still lists such an object, so
// the indices of those after it don't depend on it.
void AppendVertices(JxArray<PlacedVertex>& vertices, const RQX3dEntity& entity, int object)
{
    QXMesh* mesh = entity.GetActiveMesh();
    if (mesh == nullptr)
        return;
    EnsureVertices(*mesh);
    const QXVertexArray<JxVec3> positions = mesh->GetPositionArray();
    for (int i = 0; i < mesh->GetVertexCount(); ++i) {
        PlacedVertex vertex{{}, {object, i}};
        JxTransformPoint(vertex.position, entity.GetWorldTransform(), positions[i]);
        vertices.PushBack(vertex);
    }
}

/// Finds the nearest of many vertices. The middle one of each range parts those before it from those behind
/// it, along one axis after the other.
class VertexTree
{
public:
    explicit VertexTree(const JxArray<PlacedVertex>& placed)
    {
        for (const PlacedVertex& vertex : placed) {
            // A position that isn't a number compares false with everything, which would break the
            // order that std::nth_element relies on.
            if (std::isfinite(JxDotVec3(vertex.position, vertex.position)))
                vertices.PushBack(vertex);
        }
        Sort(0, vertices.Count(), 0);
    }

    /// The first one of those that are equally near.
    Partner FindNearest(const JxVec3& position, float threshold) const
    {
        // Starts with the threshold as the nearest distance and a partner of -1, which sorts
        // before each real one. A vertex at exactly the threshold thus loses the tie and isn't
        // taken; with a threshold of 0 nothing is joined, not even vertices in the same place.
        Nearest nearest{threshold * threshold, {}};
        Search(0, vertices.Count(), 0, position, nearest);
        return nearest.place;
    }

private:
    struct Nearest
    {
        float squaredDistance;
        Partner place;
    };

    // Leaves the middle vertex of the range where it would be if sorted along the axis, then does
    // the same on both sides along the next axis. For the range from 0 to 7 the middle is 3, and
    // the sides are 0 to 3 and 4 to 7, ends excluded. Search finds its way by the same middles and
    // axes, so both have to change together.
    void Sort(int first, int end, int axis)
    {
        if (end - first < 2)
            return;
        const int middle = (first + end) / 2;
        std::nth_element(vertices.begin() + first, vertices.begin() + middle, vertices.begin() + end,
                         [axis](const PlacedVertex& a, const PlacedVertex& b) {
                             return a.position[axis] < b.position[axis];
                         });
        Sort(first, middle, (axis + 1) % 3);
        Sort(middle + 1, end, (axis + 1) % 3);
    }

    void Search(int first, int end, int axis, const JxVec3& position, Nearest& nearest) const
    {
        if (first >= end)
            return;
        const int middle = (first + end) / 2;
        const PlacedVertex& vertex = vertices[middle];
        const JxVec3 way = position - vertex.position;
        const float distance = JxDotVec3(way, way);
        // Among equals the lower partner wins, so the result doesn't depend on how
        // std::nth_element happened to arrange them.
        if (distance < nearest.squaredDistance ||
            (distance == nearest.squaredDistance && vertex.place < nearest.place))
            nearest = {distance, vertex.place};
        const int next = (axis + 1) % 3;
        const bool isBefore = way[axis] < 0.0f;
        // The side on which the position lies is searched first, since a near vertex found there
        // often spares the other side.
        if (isBefore)
            Search(first, middle, next, position, nearest);
        else
            Search(middle + 1, end, next, position, nearest);
        // The other side is at least this far away along the axis. With 3 along the axis and a
        // nearest squared distance of 4, 9 is greater and that side is left out. At equality it is
        // still searched, as it may hold an equally near vertex with a lower partner.
        if (way[axis] * way[axis] > nearest.squaredDistance)
            return;
        if (isBefore)
            Search(middle + 1, end, next, position, nearest);
        else
            Search(first, middle, next, position, nearest);
    }

    JxArray<PlacedVertex> vertices;
};

/// Lists the joined objects and finds the nearest of their vertices for each vertex of the owner's mesh.
void FindPartners(const QXBehavior& behavior)
{
    const RQX3dEntity* owner = FindOwner(behavior);
    QXObjectIdArray* objects = QXGetCollection(behavior.FetchLocalParam(ObjectsLocal));
    if (owner == nullptr || objects == nullptr)
        return;
    // Emptied first, because the count of the collection serves below as the index of the next
    // object.
    objects->Resize(0);
    JxArray<PlacedVertex> candidates;
    for (int i = FirstObjectInput; i < behavior.CountInputParams(); ++i) {
        // Empty inputs get no place in the collection. With inputs 1 and 3 set and 2 empty, the
        // objects have the indices 0 and 1.
        if (const RQX3dEntity* entity = ReadInputEntity(behavior, i)) {
            AppendVertices(candidates, *entity, objects->Count());
            objects->PushBack(entity->GetId());
        }
    }

    JxArray<PlacedVertex> joining;
    // The owner's vertices are taken where they are now. The object index of 0 isn't read for
    // them; only their positions are looked up in the tree.
    AppendVertices(joining, *owner, 0);
    const float threshold = ReadInput(behavior, ThresholdInput, 0.0f);
    const VertexTree tree(candidates);
    JxArray<Partner> partners;
    for (const PlacedVertex& vertex : joining)
        partners.PushBack(tree.FindNearest(vertex.position, threshold));
    if (partners.IsEmpty())
        partners.PushBack({}); // buffers can't be empty
    if (QXParameterLocal* local = behavior.FetchLocalParam(PartnersLocal))
        local->StoreValue(partners.begin(), partners.Count() * static_cast<int>(sizeof(Partner)));
    // Sets the size that PartnersAreCurrent compares with the collection.
    if (QXParameterLocal* local = behavior.FetchLocalParam(RecordsLocal))
        local->StoreValue(nullptr, objects->Count() * RecordSize);
}

/// An object that is gone has also left the collection, so that the partners name wrong ones.
bool PartnersAreCurrent(const QXBehavior& behavior, const QXObjectIdArray& objects)
{
    const QXParameterLocal* records = behavior.FetchLocalParam(RecordsLocal);
    // When one of three objects has left the collection, 204 bytes stand against 136, and
    // SkinJoinBeforeDraw finds the partners anew.
    return records != nullptr && records->GetDataSize() == objects.Count() * RecordSize;
}

struct JoinedMesh
{
    QXMesh* mesh = nullptr;
    JxMat4 matrix; ///< into the frame of the joining object
};

// Has one entry for each place in the collection, with a null mesh where the entity or its mesh is
// lacking. Leaving those out would shift the indices that the partners use.
JxArray<JoinedMesh> ListMeshes(const QXObjectIdArray& objects, const RQX3dEntity& owner)
{
    JxArray<JoinedMesh> meshes;
    for (int i = 0; i < objects.Count(); ++i) {
        JoinedMesh joined;
        if (const RQX3dEntity* entity = JoinedAt(objects, owner.GetContext(), i)) {
            joined.mesh = entity->GetActiveMesh();
            // Leads from the frame of the joined entity through the world into that of the owner,
            // as the owner's vertices are stored in its own frame.
            JxMultiplyAffineMatrices(joined.matrix, owner.GetWorldToLocal(), entity->GetWorldTransform());
        }
        meshes.PushBack(joined);
    }
    return meshes;
}

void MoveToPartners(QXMesh& mesh, const JxArray<JoinedMesh>& meshes, const Partner* partners, int count)
{
    const QXVertexArray<JxVec3> positions = mesh.GetPositionArray();
    const QXVertexArray<JxVec3> normals = mesh.GetNormalArray();
    // The mesh may have got another number of vertices since the partners were found, so the
    // smaller count limits the loop.
    for (int i = 0; i < std::min(count, mesh.GetVertexCount()); ++i) {
        Partner partner;
        std::memcpy(&partner, partners + i, sizeof(partner));
        const JoinedMesh* to = meshes.GetAt(partner.object);
        // Vertices without a partner stay where they are. The partner's index is checked against
        // the mesh shown now, which may have fewer vertices than the one that was searched.
        if (to == nullptr || to->mesh == nullptr || partner.vertex < 0 ||
            partner.vertex >= to->mesh->GetVertexCount())
            continue;
        JxVec3 vector;
        to->mesh->GetVertexPosition(partner.vertex, vector);
        JxTransformPoint(positions[i], to->matrix, vector);
        to->mesh->GetVertexNormal(partner.vertex, vector);
        // The matrix may contain a scale, so the normal has to be brought back to a length of 1.
        JxRotateVector(normals[i], to->matrix, vector).Normalize();
    }
    // Needs the moved positions, so it comes after the loop.
    mesh.BuildFaceNormals();
    mesh.NormalsChanged();
    mesh.PositionsChanged();
}

/// The argument is the behaviour's id.
void SkinJoinBeforeDraw(QXRenderContext*, RQXRenderObject* drawn, std::intptr_t argument)
{
    // The behaviour is looked up by its id for each drawing, so that no pointer to it has to be
    // kept with the callback.
    QXObject* object = drawn->GetContext()->GetObject(static_cast<QXObjectId>(argument));
    const QXBehavior* behavior = QXCastToBehavior(object);
    auto* owner = QXCastObject<RQX3dEntity>(drawn, QXClassIds::Entity3d);
    QXMesh* mesh = owner != nullptr ? owner->GetActiveMesh() : nullptr;
    const QXObjectIdArray* objects =
        behavior != nullptr ? QXGetCollection(behavior->FetchLocalParam(ObjectsLocal)) : nullptr;
    if (mesh == nullptr || objects == nullptr || objects->IsEmpty())
        return;
    if (!PartnersAreCurrent(*behavior, *objects))
        FindPartners(*behavior);
    // Read only now, since FindPartners may just have stored a new buffer.
    QXParameterLocal* local = behavior->FetchLocalParam(PartnersLocal);
    const void* partners = local != nullptr ? local->ReadValueAddress() : nullptr;
    if (partners == nullptr)
        return;
    MoveToPartners(*mesh, ListMeshes(*objects, *owner), static_cast<const Partner*>(partners),
                   local->GetDataSize() / static_cast<int>(sizeof(Partner)));
    // Gives up a box that BorrowBox lent, so that the entity is again judged by its own.
    owner->ForceBox(nullptr, false);
}

void SwitchJoin(const QXBehavior& behavior, RQX3dEntity& owner, bool on)
{
    const auto id = static_cast<std::intptr_t>(behavior.GetId());
    // Alone, since other owners may give the same mesh another shape before a batch is drawn.
    if (on) {
        owner.AddBeforeDrawCallback(SkinJoinBeforeDraw, id, false, true);
    } else {
        owner.RemoveBeforeDrawCallback(SkinJoinBeforeDraw, id);
        owner.ForceBox(nullptr, false); // it may still have one that it borrowed
    }
}

/// Out of view, the joining mesh doesn't follow the others. The box of one that is in view brings it back.
void BorrowBox(const QXBehavior& behavior, RQX3dEntity& owner)
{
    const QXObjectIdArray* objects = QXGetCollection(behavior.FetchLocalParam(ObjectsLocal));
    for (int i = 0; objects != nullptr && i < objects->Count(); ++i) {
        RQX3dEntity* entity = JoinedAt(*objects, behavior.GetContext(), i);
        // The first object that was in view lends its box; one is enough to have the owner drawn,
        // which runs SkinJoinBeforeDraw.
        if (entity == nullptr || entity->WasFullyOutside())
            continue;
        owner.ForceBox(&entity->GetBox(false), false);
        return;
    }
}
} // namespace

int RunSkinJoin(QXBehaviorContext& context)
{
    constexpr int On = 0;
    constexpr int Off = 1;

    QXBehavior& behavior = *context.behavior;
    RQX3dEntity* owner = FindOwner(behavior);
    if (owner == nullptr)
        return Results::NoTarget;
    if (behavior.IsInputSignalled(On)) {
        behavior.SignalInput(On, false);
        SetJoining(behavior, true);
        SwitchJoin(behavior, *owner, true);
    }
    // Handled after the other input, so when both are signalled in the same run the join ends
    // switched off.
    if (behavior.IsInputSignalled(Off)) {
        behavior.SignalInput(Off, false);
        SwitchJoin(behavior, *owner, false);
        SetJoining(behavior, false);
        return Results::Done;
    }
    if (owner->WasFullyOutside())
        BorrowBox(behavior, *owner);
    // Running on is what lets the box be borrowed as soon as the owner has left the view. The
    // gluing itself happens in the callback before drawing.
    return Results::RunAgain;
}

int SkinJoinCallback(QXBehaviorContext& context)
{
    const QXBehavior& behavior = *context.behavior;
    RQX3dEntity* owner = FindOwner(behavior);
    // Read before the switch, because some cases clear the flag and still have to know whether
    // there is a callback to remove.
    const bool joins = owner != nullptr && IsJoining(behavior);
    switch (static_cast<QXBehaviorMessage>(context.message)) {
    case QXBehaviorMessage::Attach:
        SetJoining(behavior, false);
        break;
    case QXBehaviorMessage::Detach:
    case QXBehaviorMessage::Reset:
        if (joins)
            SwitchJoin(behavior, *owner, false);
        SetJoining(behavior, false);
        break;
    case QXBehaviorMessage::Pause:
    case QXBehaviorMessage::DeactivateScript:
        // The flag isn't cleared here, in contrast to the cases above, so that resuming or
        // activating the script adds the callback again.
        if (joins)
            SwitchJoin(behavior, *owner, false);
        break;
    case QXBehaviorMessage::Resume:
    case QXBehaviorMessage::ActivateScript:
        if (joins)
            SwitchJoin(behavior, *owner, true);
        break;
    case QXBehaviorMessage::ParametersEdition:
        // Comes first, since FindPartners reads these inputs as entities.
        RetypeInputs(behavior);
        FindPartners(behavior);
        break;
    case QXBehaviorMessage::NewScene:
        // Without a scene, or in one where the behaviour isn't active, the callback is removed
        // while the flag stays set for a later scene.
        if (joins)
            SwitchJoin(behavior, *owner,
                       context.currentScene != nullptr && behavior.IsActiveInScene(context.currentScene));
        break;
    default:
        break;
    }
    return 0;
}

/*
 * Keeps the links between places, finds where the geometry of two places meets, and saves, loads
 * and copies a place's references. Links are raw pointers that stand in both places: LinkPortal
 * and UnlinkPortal edit both sides, while loading, copying and dropping deleted objects edit this
 * side alone. The camera and the linked object are held as ids and looked up in the context when
 * needed. CopyFrom takes over the references of the original, and RemapReferences must follow to
 * turn them to the copied objects.
 */
#include "entities/grids/RQXPlace.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "entities/RQXCamera.h"
#include "entities/grids/PointCellGrid.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxOrientedBox.h"
#include "mathlib/math/JxTransform.h"

#include <algorithm>
#include <cmath>

namespace {
/// Sections of the chunk. Save flags with the same bits ask for them.
struct Sections
{
    enum : std::uint32_t
    {
        Links = 0x1000,
        ReferenceCamera = 0x2000,
        OldContent = 0x4000, ///< newer files tell the place of each entity with the entity
        LinkedObject = 0x8000,
        Transform = 0x10000, ///< only of places that don't stand at the origin
    };
};

constexpr int PlacePriority = 20000;
// Class option of a dependency walk: with it, portals are collected along with the place and
// CopyFrom takes over the links.
constexpr std::uint32_t PortalsOption = 1;

// Sizes as saved chunks count them.
constexpr int OwnSize = 32;
constexpr int LinksSize = 8;

/// How far apart vertices may be that coincide: in cells for those of two places, so that large places may
/// fit together less exactly; in the world for those of one.
constexpr float Tolerance = 0.1f;

/// Calls `call(position)` for the world position of each vertex below the entity.
template <class Call>
void ForEachVertex(RQX3dEntity& top, Call call)
{
    // The walk starts with the entity itself, so a mesh of its own counts too. Entities without an
    // active mesh are passed over, but the walk goes on below them.
    for (RQX3dEntity* entity = &top; entity != nullptr; entity = top.NextInHierarchy(entity)) {
        const QXMesh* const mesh = entity->GetActiveMesh();
        for (int i = 0; mesh != nullptr && i < mesh->GetVertexCount(); ++i) {
            JxVec3 position;
            mesh->GetVertexPosition(i, position);
            call(JxTransformPoint(position, entity->GetWorldTransform(), position));
        }
    }
}
} // namespace

RQXPlace::RQXPlace(QXEngineContext* context, const char* name) : RQX3dEntity(context, name)
{
    SetPriority(PlacePriority);
}

QXClassId RQXPlace::ClassId() const
{
    return QXClassIds::Place;
}

int RQXPlace::MemorySize() const
{
    // Links count once, however many there are: a place without any adds 32 to the base size, one
    // with five adds 40.
    return RQX3dEntity::MemorySize() + OwnSize + (links.IsEmpty() ? 0 : LinksSize);
}

bool RQXPlace::AttachToParent(RQX3dEntity*, bool)
{
    return false;
}

const JxBox& RQXPlace::GetBox(bool local)
{
    return GetSubtreeBox(local);
}

void RQXPlace::ExitScene(QXScene* scene, bool withDependencies)
{
    RQX3dEntity::ExitScene(scene, withDependencies);
    for (int i = 0; i < ChildCount(); ++i)
        ChildAt(i)->LeaveScene(scene, withDependencies);
}

RQXCamera* RQXPlace::GetReferenceCamera() const
{
    // Looked up anew on each call, so an id whose object is gone or isn't a camera gives null
    // instead of a stale pointer.
    QXObject* const object = GetContext() != nullptr ? GetContext()->GetObject(referenceCamera) : nullptr;
    return QXCastObject<RQXCamera>(object, QXClassIds::Camera);
}

void RQXPlace::SetReferenceCamera(const RQXCamera* camera)
{
    referenceCamera = camera != nullptr ? camera->GetId() : 0;
}

const JxRect& RQXPlace::GetPortalRectangle() const
{
    return portalRectangle;
}

void RQXPlace::SetPortalRectangle(const JxRect& rectangle)
{
    portalRectangle = rectangle;
}

// Links

bool RQXPlace::HasLink(const PortalLink& link) const
{
    return std::find(links.begin(), links.end(), link) != links.end();
}

bool RQXPlace::RemoveLink(const PortalLink& link)
{
    const PortalLink* const found = std::find(links.begin(), links.end(), link);
    if (found == links.end())
        return false;
    links.RemoveAt(static_cast<int>(found - links.begin()));
    return true;
}

void RQXPlace::LinkPortal(RQXPlace* other, RQX3dEntity* portal)
{
    // A link without a portal blocks further ones to the same place. The reverse isn't so: one
    // without a portal can still join those through portals, and links through different portals
    // stand side by side.
    if (other == nullptr ||
        (portal != nullptr && (portal->GetEntityFlags() & QX3dEntityFlags::Portal) == 0) ||
        HasLink({other, nullptr}) || HasLink({other, portal}))
        return;
    links.PushBack({other, portal});
    // The other side is tested separately, since it may have this link already, for instance from
    // loading its own chunk.
    if (!other->HasLink({this, portal}))
        other->links.PushBack({this, portal});
}

bool RQXPlace::UnlinkPortal(RQXPlace* other, RQX3dEntity* portal)
{
    // Both sides are tried in either case, but the answer tells of the other side alone.
    RemoveLink({other, portal});
    return other != nullptr && other->RemoveLink({this, portal});
}

int RQXPlace::PortalLinkCount() const
{
    return links.Count();
}

RQXPlace* RQXPlace::PortalLinkAt(int index, RQX3dEntity*& portal) const
{
    const PortalLink* const link = links.GetAt(index);
    if (link == nullptr)
        return nullptr;
    portal = link->portal;
    return link->place;
}

bool RQXPlace::ComputePassageTo(RQXPlace* other, JxMat4& passage)
{
    if (other == nullptr)
        return false;
    // One box around both places serves both grids, so that a position has the same cell
    // coordinates in each.
    JxBox box = GetSubtreeBox(false);
    box.GrowToBox(other->GetSubtreeBox(false));
    constexpr float margin = 0.01f;
    box.Inflate(margin);
    const JxVec3 size = box.max - box.min;

    // Cells are at least as large as the tolerance.
    constexpr float cellsAlongBox = 20.0f;
    // A longest side of 40 gives cells of 2, and 21 of them along that side. For sides below 2 the
    // cells stay at 0.1, which keeps the tolerance of the second grid at one cell or less.
    const float cellSize = std::max({size.x, size.y, size.z, cellsAlongBox * Tolerance}) / cellsAlongBox;
    // This has to come before the grids are made: cellCount turns the lengths into int, which is
    // undefined for infinite values and NaN.
    if (!box.IsValid() || !std::isfinite(size.x) || !std::isfinite(size.y) || !std::isfinite(size.z))
        return false;
    const auto toCells = [&](const JxVec3& position) { return (position - box.min) * (1.0f / cellSize); };
    const auto cellCount = [&](float length) { return static_cast<int>(length / cellSize) + 1; };
    const auto makeGrid = [&](float tolerance) {
        return PointCellGrid(cellCount(size.x), cellCount(size.y), cellCount(size.z), tolerance);
    };

    // With cells of 2, the 0.1 here lets vertices of the two places lie 0.2 apart in the world.
    // The second grid gets 0.1 / 2 = 0.05 cells, which is 0.1 in the world again.
    PointCellGrid own = makeGrid(Tolerance);
    ForEachVertex(*this, [&](const JxVec3& position) { own.AddPoint(toCells(position)); });
    PointCellGrid found = makeGrid(Tolerance / cellSize);
    JxArray<JxVec3> common;
    ForEachVertex(*other, [&](const JxVec3& position) {
        const JxVec3 inCells = toCells(position);
        // The first test asks whether this place has a vertex there, the second whether the spot
        // was taken already. Without the second, a vertex repeated for several faces would enter
        // the fit several times.
        if (own.FindNear(inCells) == nullptr || found.FindNear(inCells) != nullptr)
            return;
        found.AddPoint(inCells);
        common.PushBack(position);
    });
    return JxFitOrientedBox(common.begin(), sizeof(JxVec3), common.Count(), passage, Tolerance);
}

// Saving and loading

void RQXPlace::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    RQX3dEntity::PrepareSave(file, flags);
    if (RQXCamera* const camera = GetReferenceCamera())
        file->AddObject(camera, flags);
}

std::unique_ptr<QXChunk> RQXPlace::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    if (file == nullptr)
        return RQX3dEntity::SaveState(file, flags);

    // Going past RQX3dEntity keeps meshes and hierarchy out of files. LoadState has to choose the
    // same base class, or it would read a state that isn't there.
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(QXBeObject::SaveState(file, flags), QXClassIds::Place, file);
    if ((flags & Sections::ReferenceCamera) != 0) {
        chunk->BeginSection(Sections::ReferenceCamera);
        chunk->PutObject(GetReferenceCamera());
    }
    if ((flags & Sections::LinkedObject) != 0) {
        chunk->BeginSection(Sections::LinkedObject);
        chunk->PutObject(GetContext()->GetObject(linkedObject));
    }
    if ((flags & Sections::Links) != 0 && !links.IsEmpty()) {
        chunk->BeginSection(Sections::Links);
        chunk->PutInt(links.Count());
        for (const PortalLink& link : links) {
            chunk->PutObject(link.place);
            chunk->PutObject(link.portal);
        }
    }
    if ((flags & Sections::Transform) != 0 && GetWorldTransform() != JxIdentityMatrix) {
        chunk->BeginSection(Sections::Transform);
        chunk->PutMatrix(GetWorldTransform());
    }
    chunk->Finish();
    return chunk;
}

QXResult RQXPlace::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    if (file == nullptr)
        RQX3dEntity::LoadState(chunk, file);
    else
        QXBeObject::LoadState(chunk, file);
    constexpr std::uint32_t shown = QX3dRenderFlags::Shown;
    constexpr std::uint32_t hiddenWithChildren = QX3dRenderFlags::HiddenWithChildren;
    // Loading from a file bypasses the entity's own state, so the render flags are derived from
    // the object flags here. The second argument names the bits to clear: an object with Shown
    // alone gets Shown and loses HiddenWithChildren.
    const std::uint32_t visibility =
        (HasObjectFlags(QXObjectFlags::Shown) ? shown : 0) |
        (HasObjectFlags(QXObjectFlags::HiddenWithChildren) ? hiddenWithChildren : 0);
    ChangeRenderFlags(visibility, (shown | hiddenWithChildren) & ~visibility);
    if (file == nullptr)
        return chunk->LoadResult();

    if (chunk->FindSection(Sections::OldContent))
        LoadOldContent(*chunk);
    if (chunk->FindSection(Sections::ReferenceCamera))
        referenceCamera = chunk->FetchObjectId();
    if (chunk->FindSection(Sections::LinkedObject))
        linkedObject = chunk->FetchObjectId();
    if (chunk->FindSection(Sections::Links))
        LoadLinks(*chunk);
    JxMat4 matrix;
    if (chunk->FindSection(Sections::Transform))
        chunk->FetchMatrix(matrix);
    // Runs with or without the section, so a place loaded over an earlier state doesn't keep its
    // former position. SaveState leaves the section out for the identity.
    SetWorldTransform(matrix, true);
    return chunk->LoadResult();
}

void RQXPlace::LoadOldContent(QXChunk& chunk)
{
    JxArray<QXObject*> others;
    // Null entries and objects other than entities drop out at the cast. Entities that are in this
    // place already aren't attached again, which keeps their parents below it.
    for (QXObject* const object : chunk.FetchObjectArray(GetContext())) {
        const auto* const entity = QXCastObject<RQX3dEntity>(object, QXClassIds::Entity3d);
        if (entity != nullptr && entity->GetOwningPlace() != this)
            others.PushBack(object);
    }
    AttachChildren(others, true);
}

void RQXPlace::LoadLinks(QXChunk& chunk)
{
    constexpr int wordsPerLink = 2;
    links.Clear();
    for (int count = chunk.FetchCount(wordsPerLink); count > 0; --count) {
        // Both objects are fetched before either is judged, since leaving the portal unread after
        // a missing place would shift the pairs that follow. A missing portal leaves a link
        // without one.
        auto* const place = QXCastObject<RQXPlace>(chunk.FetchObject(GetContext()), QXClassIds::Place);
        auto* const portal = QXCastObject<RQX3dEntity>(chunk.FetchObject(GetContext()), QXClassIds::Entity3d);
        if (place != nullptr)
            links.PushBack({place, portal});
    }
}

// Other objects

void RQXPlace::DropPendingDeletions()
{
    RQX3dEntity::DropPendingDeletions();
    // A link ends when either end is deleted. The marks are read through the raw pointers, so this
    // must run while the marked objects still exist.
    const auto isGone = [](const PortalLink& link) {
        return link.place->IsMarkedForDeletion() ||
               (link.portal != nullptr && link.portal->IsMarkedForDeletion());
    };
    links.Resize(static_cast<int>(std::remove_if(links.begin(), links.end(), isGone) - links.begin()));
}

void RQXPlace::DropMissingReferences()
{
    RQX3dEntity::DropMissingReferences();
    for (QXObjectId* const id : {&linkedObject, &referenceCamera}) {
        if (GetContext()->GetObject(*id) == nullptr)
            *id = 0;
    }
}

bool RQXPlace::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    const auto leadsThere = [object](const PortalLink& link) {
        return link.place == object || link.portal == object;
    };
    // Places are entities too, so the class test covers both ends of a link and spares the search
    // for other classes. Null is ruled out because a link without a portal would match it.
    if (QXClassDerivesFrom(classId, QXClassIds::Entity3d) && object != nullptr &&
        std::any_of(links.begin(), links.end(), leadsThere))
        return true;
    return RQX3dEntity::ReferencesObject(object, classId);
}

QXResult RQXPlace::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    const QXResult result = RQX3dEntity::CollectDependencies(walk, nested);
    if (result != QXResults::Ok)
        return result;
    if ((walk.GetClassOptions(QXClassIds::Place) & PortalsOption) != 0) {
        for (const PortalLink& link : links) {
            if (link.portal != nullptr)
                link.portal->CollectDependencies(walk, true);
        }
    }
    return QXResults::Ok;
}

QXResult RQXPlace::RemapReferences(QXDependencyContext& walk)
{
    const QXResult result = RQX3dEntity::RemapReferences(walk);
    if (result != QXResults::Ok)
        return result;
    walk.RemapId(linkedObject);
    walk.RemapId(referenceCamera);
    // Until this step the links of a copy point at the places and portals of the original. The
    // casts rely on a copy having the class of its original.
    for (PortalLink& link : links) {
        link.place = static_cast<RQXPlace*>(walk.GetCopy(link.place));
        link.portal = static_cast<RQX3dEntity*>(walk.GetCopy(link.portal));
    }
    return QXResults::Ok;
}

QXResult RQXPlace::CopyFrom(const QXObject& from, QXDependencyContext& walk)
{
    const QXResult result = RQX3dEntity::CopyFrom(from, walk);
    if (result != QXResults::Ok)
        return result;
    const auto& source = static_cast<const RQXPlace&>(from);
    linkedObject = source.linkedObject;
    referenceCamera = source.referenceCamera;
    // Without the option the links of this place stay as they were. With it they are copied on
    // this side alone; the linked places get no link back here.
    if ((walk.GetClassOptions(QXClassIds::Place) & PortalsOption) != 0)
        links = source.links;
    return QXResults::Ok;
}

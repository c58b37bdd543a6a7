/*
 * Keeps entities in a tree and their local and world matrices in step. A change enters through one
 * of the Recompute methods, which marks the box and the inverse as out of date or corrects them,
 * reports the entity to the render manager as moved, and updates the children. Each entity also
 * has a render node in a parallel tree; entities without a parent hang under the manager's root
 * node. Visibility is stored twice, in the object flags and the render flags, and has to be
 * changed in both.
 */
#include "entities/RQX3dEntity.h"
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "animation/QXSkin.h"
#include "behavior/scenes/QXScene.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/math/JxTransform.h"
#include "render/QXRenderManager.h"

#include <algorithm>

namespace {
using EntityFlags = QX3dEntityFlags;
using RenderFlags = QX3dRenderFlags;

// Sizes as saved chunks count them.
constexpr int OwnSize = 348;
// Pointers count as 4 bytes here whatever the platform's real size is.
constexpr int PointerSize = 4;
constexpr int AnimationListSize = 12;
constexpr int MatrixSize = 64;
constexpr int ChildListSize = 8;
constexpr int CallbackListSize = 32;
constexpr int CallbackSize = 12;
} // namespace

RQX3dEntity::RQX3dEntity(QXEngineContext* context, const char* name) : RQXRenderObject(context, name)
{
    if (QXRenderManager* manager = QXGetRenderManager(context))
        manager->GetRootNode().AddChild(node);
}

// Neither parent nor children are looked at: in a clear-all they may be gone. The root knows only those that
// were never told of their end, such as an entity whose derived class could not be made.
RQX3dEntity::~RQX3dEntity()
{
    QXRenderManager* manager = QXGetRenderManager(GetContext());
    if (manager != nullptr && node.GetParent() == &manager->GetRootNode())
        manager->GetRootNode().RemoveChild(node);
}

QXClassId RQX3dEntity::ClassId() const
{
    return QXClassIds::Entity3d;
}

QXClassId RQX3dObject::ClassId() const
{
    return QXClassIds::Object3d;
}

int RQX3dEntity::MemorySize() const
{
    // Arrays count with their capacity, not their length: room for 8 meshes adds 4 * 8 = 32 bytes
    // even when fewer are in use.
    int size = RQXRenderObject::MemorySize() + OwnSize + PointerSize * meshes.Capacity();
    if (!animations.IsEmpty())
        size += AnimationListSize + PointerSize * animations.Capacity();
    if (previousWorldMatrix != nullptr)
        size += MatrixSize;
    if (skin != nullptr)
        size += skin->MemorySize();
    if (!children.IsEmpty())
        size += ChildListSize;
    if (GetDrawCallbacks() != nullptr)
        size += CallbackListSize + CallbackSize * GetDrawCallbacks()->CountEntries();
    return size;
}

void RQX3dEntity::SetVisibility(std::uint32_t mode)
{
    RQXRenderObject::SetVisibility(mode);
    // Runs after the base class has set the object flags, from which the render flags are copied.
    // Shown wins over HiddenWithChildren; with neither, the entity is hidden but its children are
    // not.
    renderFlags &= ~(RenderFlags::Shown | RenderFlags::HiddenWithChildren);
    if (HasObjectFlags(QXObjectFlags::Shown))
        renderFlags |= RenderFlags::Shown;
    else if (HasObjectFlags(QXObjectFlags::HiddenWithChildren))
        renderFlags |= RenderFlags::HiddenWithChildren;
    node.RefreshVisibility();
}

bool RQX3dEntity::IsHiddenByAncestor() const
{
    // Starts at the parent, so the entity's own flag plays no part.
    for (const RQX3dEntity* above = parent; above != nullptr; above = above->parent) {
        if ((above->renderFlags & RenderFlags::HiddenWithChildren) != 0)
            return true;
    }
    return false;
}

bool RQX3dEntity::IsShown() const
{
    return HasObjectFlags(QXObjectFlags::Shown) && !IsHiddenByAncestor();
}

void RQX3dEntity::SetDrawOrder(int order)
{
    node.SetPriority(order);
}

int RQX3dEntity::GetDrawOrder() const
{
    return node.GetPriority();
}

void RQX3dEntity::ContextMaskChanged(bool propagate)
{
    if (propagate)
        node.SetRenderMask(GetContextMask());
    else
        node.StoreRenderMask(GetContextMask());
}

int RQX3dEntity::ChildCount() const
{
    return children.Count();
}

RQX3dEntity* RQX3dEntity::ChildAt(int index) const
{
    return children[index];
}

RQX3dEntity* RQX3dEntity::GetParentEntity() const
{
    return parent;
}

// Moves the entity and all below it under a new parent, or to the top with null. The entity itself
// and its descendants are refused, since a loop would keep walks up the tree from ending. With
// keepWorld the local matrix is fitted to the new parent, otherwise the world matrix follows. For
// an unrotated parent at x = 10 and a free entity at x = 12, the first gives local 2, the second
// gives world 22.
bool RQX3dEntity::AttachToParent(RQX3dEntity* newParent, bool keepWorld)
{
    if (newParent == this)
        return false;
    // Without children nothing stands below this entity.
    for (const RQX3dEntity* above = newParent; above != nullptr && !children.IsEmpty();
         above = above->parent) {
        if (above == this)
            return false;
    }
    if (newParent == parent)
        return true;

    // Has to come before parent is replaced, because FindInParent searches the old parent's
    // children.
    if (parent != nullptr)
        parent->children.RemoveAt(FindInParent());
    if (node.GetParent() != nullptr)
        node.GetParent()->RemoveChild(node);
    parent = newParent;
    if (parent != nullptr) {
        // The count before the push is the index that this entity is about to get.
        indexInParent = parent->children.Count();
        parent->children.PushBack(this);
        parent->node.AddChild(node);
    } else if (QXRenderManager* manager = QXGetRenderManager(GetContext());
               manager != nullptr && !IsMarkedForDeletion()) {
        // An entity marked for deletion is left out, so its node then has no parent.
        manager->GetRootNode().AddChild(node);
    }

    // With the world matrix unchanged, nothing below this entity moves, so the children need no
    // update.
    if (keepWorld)
        UpdateLocalMatrix();
    else
        RecomputeWorldFromLocal(false, true);

    // A parent that is a place becomes the owner itself; any other parent passes on its own, and
    // without a parent it is 0. SetOwningPlace walks the whole subtree, so it is left out when
    // nothing changes.
    QXObjectId place = 0;
    if (parent != nullptr)
        place = QXObjectDerivesFrom(parent, QXClassIds::Place) ? parent->GetId() : parent->owningPlace;
    if (place != owningPlace)
        SetOwningPlace(place);
    return true;
}

bool RQX3dEntity::AttachChild(RQX3dEntity* child, bool keepWorld)
{
    return child != nullptr && child->AttachToParent(this, keepWorld);
}

bool RQX3dEntity::AttachChildren(const JxArray<QXObject*>& objects, bool keepWorld)
{
    bool attached = false;
    // The marks tell the next loop which parents are in the list too. They have to come off at the
    // end, and a mark that an object had before goes with them.
    for (QXObject* object : objects) {
        if (object != nullptr)
            object->AddObjectFlags(QXObjectFlags::Mark);
    }
    for (QXObject* object : objects) {
        // An entity whose parent is in the list stays under that parent. With A and its child B
        // given, just A is attached and B comes along.
        RQX3dEntity* entity = QXCastObject<RQX3dEntity>(object, QXClassIds::Entity3d);
        if (entity != nullptr &&
            (entity->parent == nullptr || !entity->parent->HasObjectFlags(QXObjectFlags::Mark)))
            attached |= entity->AttachToParent(this, keepWorld);
    }
    for (QXObject* object : objects) {
        if (object != nullptr)
            object->RemoveObjectFlags(QXObjectFlags::Mark);
    }
    return attached;
}

bool RQX3dEntity::DetachChild(RQX3dEntity* child)
{
    return child != nullptr && child->AttachToParent(nullptr, true);
}

bool RQX3dEntity::HasSameHierarchyShape(const RQX3dEntity* other, bool sameOrder) const
{
    // Two entities without children have the same shape, which ends the recursion.
    if (other == nullptr || children.Count() != other->children.Count())
        return false;
    if (sameOrder) {
        return std::ranges::equal(children, other->children,
                                  [](const RQX3dEntity* child, const RQX3dEntity* match) {
                                      return child->HasSameHierarchyShape(match, true);
                                  });
    }
    return std::ranges::all_of(children, [other](const RQX3dEntity* child) {
        return std::ranges::any_of(other->children, [child](const RQX3dEntity* match) {
            return child->HasSameHierarchyShape(match, false);
        });
    });
}

RQX3dEntity* RQX3dEntity::NextInHierarchy(const RQX3dEntity* current) const
{
    // Null starts the walk with the first child; this entity itself is not returned.
    return NextBelow(this, current != nullptr ? current : this, true);
}

/// The entity that follows in a walk below the top, parents first. Without descend, those below the current
/// one are left out. Null at the end.
RQX3dEntity* RQX3dEntity::NextBelow(const RQX3dEntity* top, const RQX3dEntity* current, bool descend)
{
    if (descend && !current->children.IsEmpty())
        return current->children[0];
    // Climbs until an entity has a next sibling, and stops at the top so that the top's own
    // siblings stay out. With children A and B under the top and A1 under A, the walk gives A, A1,
    // B, null; from A without descend it goes straight to B.
    for (; current != top && current->parent != nullptr; current = current->parent) {
        const JxArray<RQX3dEntity*>& siblings = current->parent->children;
        const int next = current->FindInParent() + 1;
        if (next < siblings.Count())
            return siblings[next];
    }
    return nullptr;
}

// The stored index is a hint, corrected here. New children go to the end and removals move later
// ones down, so the true index is never above the hint: with a hint of 7 and 6 siblings the search
// starts at 5 and goes down. The entity has to have a parent and be in its list, or the loop has
// no end.
int RQX3dEntity::FindInParent() const
{
    const JxArray<RQX3dEntity*>& siblings = parent->children;
    indexInParent = std::min(indexInParent, siblings.Count() - 1);
    while (siblings[indexInParent] != this)
        --indexInParent;
    return indexInParent;
}

std::uint32_t RQX3dEntity::GetEntityFlags() const
{
    return entityFlags;
}

void RQX3dEntity::SetEntityFlags(std::uint32_t flags)
{
    const std::uint32_t changed = entityFlags ^ flags;
    // The mesh is touched when the flag changes in either direction, but the skin's weights for it
    // are dropped just when hardware skinning is turned on.
    if ((changed & EntityFlags::SkinsInHardware) != 0 && skin != nullptr) {
        if ((flags & EntityFlags::SkinsInHardware) != 0)
            skin->DropMeshWeights(this);
        if (activeMesh != nullptr)
            static_cast<RQXMesh*>(activeMesh)->Touch();
    }
    entityFlags = flags;
    if ((changed & EntityFlags::KeepsPreviousTransform) != 0) {
        const bool keeps = (flags & EntityFlags::KeepsPreviousTransform) != 0;
        // The manager is told first; after that the stored matrix can go if it is no longer kept.
        if (QXRenderManager* manager = QXGetRenderManager(GetContext()))
            manager->KeepPreviousTransform(*this, keeps);
        if (!keeps)
            previousWorldMatrix.reset();
    }
}

void RQX3dEntity::SetPickEnabled(bool on)
{
    renderFlags = on ? renderFlags | RenderFlags::Pickable : renderFlags & ~RenderFlags::Pickable;
}

bool RQX3dEntity::IsPickEnabled() const
{
    return (renderFlags & RenderFlags::Pickable) != 0;
}

void RQX3dEntity::SetBlendHint(bool on)
{
    entityFlags = on ? entityFlags | EntityFlags::BlendHint : entityFlags & ~EntityFlags::BlendHint;
}

bool RQX3dEntity::GetBlendHint() const
{
    return (entityFlags & EntityFlags::BlendHint) != 0;
}

bool RQX3dEntity::WasFullyInside() const
{
    return node.HasFlag(RenderNode::Flags::FullyInside);
}

bool RQX3dEntity::WasFullyOutside() const
{
    return node.HasFlag(RenderNode::Flags::FullyOutside);
}

void RQX3dEntity::SetForcedBlending(bool on)
{
    renderFlags = on ? renderFlags | RenderFlags::BlendingForced : renderFlags & ~RenderFlags::BlendingForced;
}

std::uint32_t RQX3dEntity::GetRenderFlags() const
{
    return renderFlags;
}

void RQX3dEntity::SetRenderFlags(std::uint32_t flags)
{
    // Splits the wanted value into bits to set and bits to clear, so that unchanged bits trigger
    // nothing: from 0110 to 0011 it sets 0001 and clears 0100.
    ChangeRenderFlags(flags & ~renderFlags, renderFlags & ~flags);
}

std::uint32_t RQX3dEntity::ChangeRenderFlags(std::uint32_t set, std::uint32_t clear)
{
    // A bit in both masks ends up set.
    renderFlags = (renderFlags & ~clear) | set;
    const std::uint32_t touched = set | clear;
    // Copies visibility the other way from SetVisibility, from the render flags to the object
    // flags. The node is refreshed after both agree.
    if ((touched & (RenderFlags::Shown | RenderFlags::HiddenWithChildren)) != 0) {
        const auto mirror = [&](std::uint32_t flag, std::uint32_t objectFlag) {
            if ((set & flag) != 0)
                AddObjectFlags(objectFlag);
            else if ((clear & flag) != 0)
                RemoveObjectFlags(objectFlag);
        };
        mirror(RenderFlags::Shown, QXObjectFlags::Shown);
        mirror(RenderFlags::HiddenWithChildren, QXObjectFlags::HiddenWithChildren);
        node.RefreshVisibility();
    }
    // Uses the same node priority as SetDrawOrder, so an order set there is replaced, by 0 when
    // the flag is cleared.
    if ((touched & RenderFlags::DrawnFirst) != 0)
        node.SetPriority((set & RenderFlags::DrawnFirst) != 0 ? RenderNode::MaxPriority : 0);
    return renderFlags;
}

QXObject* RQX3dEntity::GetOwningPlace() const
{
    return GetContext() != nullptr ? GetContext()->GetObject(owningPlace) : nullptr;
}

void RQX3dEntity::SetOwningPlace(QXObjectId place)
{
    QXObject* object = GetContext() != nullptr ? GetContext()->GetObject(place) : nullptr;
    const QXSceneObject* owner = QXCastObject<QXSceneObject>(object, QXClassIds::SceneObject);
    // The walk starts with this entity and then takes everything below it. The id is stored even
    // when the owner isn't found; then just the scene entries are left out.
    for (RQX3dEntity* entity = this; entity != nullptr; entity = NextBelow(this, entity, true)) {
        entity->owningPlace = place;
        for (int i = 0; owner != nullptr && i < owner->GetSceneCount(); ++i) {
            if (QXScene* scene = owner->GetScene(i)) // not while it is being deleted
                scene->InsertObjectEntry(entity);
        }
    }
}

// Marks what was derived from the old world matrix as out of date. Moved means that the manager
// has the entity in its list already, so several changes add it once. The inverse is left to the
// caller, because RecomputeLocalAfterMove can repair it.
void RQX3dEntity::WorldMatrixChanged(bool invalidateAncestors)
{
    node.InvalidateBox(invalidateAncestors);
    renderFlags &= ~(RenderFlags::BoxCurrent | RenderFlags::IsIdentity);
    if ((renderFlags & RenderFlags::Moved) != 0) {
        renderFlags &= ~RenderFlags::Settled;
    } else if (QXRenderManager* manager = QXGetRenderManager(GetContext())) {
        renderFlags |= RenderFlags::Moved;
        manager->AddMovedEntity(*this);
    }
}

void RQX3dEntity::UpdateWorldMatrix()
{
    // Needs the parent's world matrix to be current. With an unrotated parent at x = 10, a local x
    // of 2 gives a world x of 12.
    if (parent != nullptr)
        JxMultiplyAffineMatrices(worldMatrix, parent->worldMatrix, localMatrix);
    else
        worldMatrix = localMatrix;
    FindMirroring();
}

// Has to follow each change to the axes of the world matrix. RecomputeLocalAfterMove does without
// it, since there just the position is new.
void RQX3dEntity::FindMirroring()
{
    const bool isMirrored = JxMatrixMirrors(worldMatrix);
    renderFlags = isMirrored ? renderFlags | RenderFlags::Mirrored : renderFlags & ~RenderFlags::Mirrored;
}

void RQX3dEntity::UpdateLocalMatrix()
{
    if (parent != nullptr)
        JxMultiplyAffineMatrices(localMatrix, parent->GetWorldToLocal(), worldMatrix);
    else
        localMatrix = worldMatrix;
    LocalMatrixChanged();
}

void RQX3dEntity::UpdateChildren(bool keepChildren)
{
    const auto follows = [](const RQX3dEntity* entity) {
        return (entity->renderFlags & RenderFlags::IgnoresParent) == 0;
    };
    if (keepChildren) {
        GetWorldToLocal(); // also without children: files tell whether the inverse is current
        // The children stay where they are in the world, so their local matrices change. Their own
        // children need nothing, as they are placed relative to a parent that didn't move.
        for (RQX3dEntity* child : children) {
            if (follows(child))
                child->UpdateLocalMatrix();
        }
        return;
    }
    // A loop, since hierarchies can be deep.
    RQX3dEntity* entity = NextBelow(this, this, true);
    // Parents come first, so each parent's world matrix is ready when its children use it. An
    // entity that ignores its parent is passed over with everything below it, since its world
    // matrix stays the same.
    while (entity != nullptr) {
        const bool moves = follows(entity);
        if (moves) {
            entity->WorldMatrixChanged(false);
            entity->renderFlags &= ~RenderFlags::InverseCurrent;
            entity->UpdateWorldMatrix();
        }
        entity = NextBelow(this, entity, moves);
    }
}

// For use after the local matrix has changed. The old inverse has to be marked before
// UpdateChildren, which asks for it when children keep their place.
void RQX3dEntity::RecomputeWorldFromLocal(bool keepChildren, bool invalidateAncestors)
{
    WorldMatrixChanged(invalidateAncestors);
    renderFlags &= ~RenderFlags::InverseCurrent;
    UpdateWorldMatrix();
    UpdateChildren(keepChildren);
    LocalMatrixChanged();
}

// For use after the world matrix has been set directly. The local matrix is derived from it, and
// then the children are updated.
void RQX3dEntity::RecomputeLocalFromWorld(bool keepChildren, bool invalidateAncestors)
{
    WorldMatrixChanged(invalidateAncestors);
    renderFlags &= ~RenderFlags::InverseCurrent;
    FindMirroring();
    UpdateLocalMatrix();
    UpdateChildren(keepChildren);
}

// For use when just the position in the world matrix has changed; with new axes the corrected
// inverse would be wrong.
void RQX3dEntity::RecomputeLocalAfterMove(bool keepChildren, bool invalidateAncestors)
{
    WorldMatrixChanged(invalidateAncestors);
    if ((renderFlags & RenderFlags::InverseCurrent) != 0) {
        // The axes are the same, so only the inverse's position is new.
        JxVec3 position;
        // The inverse's position is the new position turned by the inverse axes and negated:
        // without rotation, (5, 0, 0) gives (-5, 0, 0).
        JxRotateVector(position, worldToLocal, worldMatrix.GetRow(3));
        worldToLocal.SetRow(3, -position);
    }
    UpdateLocalMatrix();
    if (!keepChildren)
        return UpdateChildren(false);
    // Children that stay in place keep their axes to the last bit, or animations wouldn't know them again.
    GetWorldToLocal();
    for (RQX3dEntity* child : children) {
        if ((child->renderFlags & RenderFlags::IgnoresParent) != 0)
            continue;
        JxVec3 position;
        // Just the position row is replaced. If an unrotated parent moves from x = 0 to x = 3, a
        // child that stays at x = 5 goes from local 5 to local 2.
        JxTransformPoint(position, worldToLocal, child->worldMatrix.GetRow(3));
        child->localMatrix.SetRow(3, position);
        child->LocalMatrixChanged();
    }
}

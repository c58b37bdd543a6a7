/*
 * Keeps a character's lists of body parts and animations together with the back pointers by which
 * each part and animation knows its owner. What enters the list of one character is first taken
 * from the one it named before, and the new owner is written last. Adding a part can also supply
 * the root part, whose children are then searched for the floor reference; adding an animation
 * ties it to this character's parts. Removing either cuts those ties, so that nothing listed goes
 * on playing or driving a part for its former owner. Visibility and scene changes are passed on to
 * what is listed.
 */
#include "entities/characters/RQXCharacter.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/objects/QXObjectCast.h"
#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "entities/characters/RQXBodyPart.h"

#include <algorithm>
#include <cstring>

/// The character to which a body part belongs; null for other entities.
static RQXCharacter* OwnerOf(RQX3dEntity* entity)
{
    const auto* const part = QXCastObject<RQXBodyPart>(entity, QXClassIds::BodyPart);
    return part != nullptr ? part->GetOwnerCharacter() : nullptr;
}

// Sizes as saved chunks count them.
static constexpr int OwnSize = 68;
static constexpr int ListSize = 8;

RQXCharacter::RQXCharacter(QXEngineContext* context, const char* name) : RQX3dEntity(context, name)
{
    // Without a context the warper stays null; WarpInto tries again when it needs one.
    if (context != nullptr)
        warper = MakeWarper("Warper", context->IsCreatingDynamicObject(), QXAnimationFlags::Transition);
}

QXClassId RQXCharacter::ClassId() const
{
    return QXClassIds::Character;
}

int RQXCharacter::MemorySize() const
{
    // A list counts only while it holds something: with parts but no animations this adds 68 + 8 =
    // 76 to the size of the entity.
    return RQX3dEntity::MemorySize() + OwnSize + (parts.IsEmpty() ? 0 : ListSize) +
           (animations.IsEmpty() ? 0 : ListSize);
}

void RQXCharacter::SetVisibility(std::uint32_t mode)
{
    RQX3dEntity::SetVisibility(mode);
    // This loop reaches listed parts; a root part that isn't listed has to be shown or hidden by
    // other means.
    for (QXObject* part : parts)
        part->SetVisibility(mode);
}

const JxBox& RQXCharacter::GetBox(bool local)
{
    return GetSubtreeBox(local);
}

bool RQXCharacter::GetCentre(JxVec3& out)
{
    out = GetSubtreeBox(false).Center();
    return true;
}

float RQXCharacter::GetBoundingRadius()
{
    const JxVec3 half = GetSubtreeBox(false).HalfSize();
    // The longest half edge serves as the radius: half sizes of 1, 2 and 3 give 3.
    return std::max({half.x, half.y, half.z});
}

// Parts

RQXBodyPart* RQXCharacter::PartAt(int index) const
{
    // The cast is unchecked, so whatever fills the list must put nothing but body parts into it.
    return index >= 0 && index < parts.Count() ? static_cast<RQXBodyPart*>(parts[index]) : nullptr;
}

int RQXCharacter::PartCount() const
{
    return parts.Count();
}

QXResult RQXCharacter::AddPart(RQXBodyPart* part)
{
    if (part == nullptr)
        return QXResults::InvalidParameter;
    if (!TakePart(part))
        return QXResults::AlreadyPresent;
    // Comes after TakePart, which may just have set the root part whose children are searched.
    if (floorReference == nullptr)
        FindFloorReference();
    return QXResults::Ok;
}

void RQXCharacter::AddParts(const JxArray<RQXBodyPart*>& added)
{
    // The root part whose children were last searched in vain. As the hierarchy is complete, a new
    // search pays only after the root has changed. It starts as null, so nothing is searched while
    // there is no root.
    const RQXBodyPart* searched = nullptr;
    for (RQXBodyPart* part : added) {
        TakePart(part);
        if (floorReference != nullptr || rootPart == searched)
            continue;
        FindFloorReference();
        searched = rootPart;
    }
}

/// False for a part that is listed already.
bool RQXCharacter::TakePart(RQXBodyPart* part)
{
    if (parts.Contains(part))
        return false;
    parts.PushBack(part);
    // The former owner clears the part's owner and driving animation in RemovePart, so the new
    // owner must be set after that call or it would be lost.
    RQXCharacter* const former = part->GetOwnerCharacter();
    if (former != nullptr && former != this)
        former->RemovePart(part);
    part->SetOwnerCharacter(this);
    // A later part without parent replaces an earlier one as root. The earlier one is listed by
    // then, so SetRootPart leaves its owner alone.
    if (part->GetParentEntity() == nullptr && AttachChild(part, true))
        SetRootPart(part);
    return true;
}

QXResult RQXCharacter::RemovePart(RQXBodyPart* part)
{
    // A part that isn't listed here is refused before anything changes. The root pointer isn't
    // touched, even if this part is the root.
    if (part == nullptr || parts.EraseValue(part) == nullptr)
        return QXResults::InvalidParameter;
    part->SetOwnerCharacter(nullptr);
    part->SetDrivingAnimation(nullptr); // an animation that ends lets go of listed parts only
    if (part == floorReference) {
        // Cleared first, because a search without a match would leave the removed part in place.
        floorReference = nullptr;
        FindFloorReference();
    }
    return QXResults::Ok;
}

RQXBodyPart* RQXCharacter::GetRootPart() const
{
    return rootPart;
}

void RQXCharacter::SetRootPart(RQXBodyPart* part)
{
    if (part == rootPart)
        return;
    // One that is listed still belongs to the character, and one that another has taken to that one.
    if (rootPart != nullptr && rootPart->GetOwnerCharacter() == this && !parts.Contains(rootPart))
        rootPart->SetOwnerCharacter(nullptr);
    rootPart = part;
    // The root gets its owner here because it needn't have come through TakePart:
    // AddCharacterAnimation can choose one that isn't listed.
    if (part != nullptr)
        part->SetOwnerCharacter(this);
}

/// Looks among the children of the root part; the first name that fits any of them decides. Without a match
/// the reference stays.
void RQXCharacter::FindFloorReference()
{
    if (rootPart == nullptr)
        return;
    // The outer loop runs over the names, so with children "LeftFoot" and "FloorRef", in that
    // order, "FloorRef" wins. "Footsteps" must stand before "Foot", which it contains. Case
    // counts, and the text may stand anywhere in the name.
    for (const char* const text : {"FloorRef", "Footsteps", "Foot", "Pas"}) {
        for (int i = 0; i < rootPart->ChildCount(); ++i) {
            RQX3dEntity* const child = rootPart->ChildAt(i);
            if (child->GetName() != nullptr && std::strstr(child->GetName(), text) != nullptr) {
                floorReference = child;
                return;
            }
        }
    }
}

RQX3dEntity* RQXCharacter::GetFloorReference() const
{
    return floorReference;
}

void RQXCharacter::SetFloorReference(RQX3dEntity* entity)
{
    floorReference = entity;
}

// Animations

QXAnimation* RQXCharacter::CharacterAnimationAt(int index) const
{
    return index >= 0 && index < animations.Count() ? static_cast<QXAnimation*>(animations[index]) : nullptr;
}

int RQXCharacter::CharacterAnimationCount() const
{
    return animations.Count();
}

QXResult RQXCharacter::AddCharacterAnimation(QXAnimation* animation)
{
    if (animation == nullptr)
        return QXResults::InvalidParameter;
    // For an animation that is listed already the takeover is skipped, but a keyed one is still
    // rebuilt and counted anew below.
    if (!animations.Contains(animation)) {
        animations.PushBack(animation);
        // Has to be asked before SetCharacter overwrites the answer. The former owner's removal
        // sets the animation's character to null, so the new one is written after it.
        RQXCharacter* const former = animation->QueryCharacter();
        const bool wasElsewhere = former != nullptr && former != this;
        if (wasElsewhere)
            former->RemoveCharacterAnimation(animation);
        animation->SetCharacter(this);
        BindToParts(*animation, wasElsewhere);
    }
    if (!QXObjectDerivesFrom(animation, QXClassIds::KeyedAnimation))
        return QXResults::Ok;

    animation->Rebuild();
    // Without a root so far, the animation's root entity becomes it. If that is no body part,
    // SetRootPart gets null and nothing changes.
    if (rootPart == nullptr)
        SetRootPart(QXCastObject<RQXBodyPart>(animation->QueryRootEntity(), QXClassIds::BodyPart));
    // Motion of the root counts from the present frame on, so the next move doesn't add what lies
    // before it.
    animation->SetRootReferenceFrame(animation->QueryFrame());
    return QXResults::Ok;
}

/// An animation that moved another character, or that came without entities, finds them by their names. One
/// that was made for these parts knows them: names may occur more than once.
void RQXCharacter::BindToParts(QXAnimation& animation, bool wasElsewhere) const
{
    bool hasEntities = false, movesThis = false, movesOther = false;
    const auto belongsToOther = [this](const QXObjectAnimation& moving) {
        const RQXCharacter* const owner = OwnerOf(moving.FetchEntity());
        return owner != nullptr && owner != this;
    };
    for (int i = 0; i < animation.CountObjectAnimations(); ++i) {
        const QXObjectAnimation& moving = *animation.FetchObjectAnimation(i);
        hasEntities |= moving.FetchEntity() != nullptr;
        movesThis |= OwnerOf(moving.FetchEntity()) == this;
        movesOther |= belongsToOther(moving);
    }
    // One entity of this character is enough to keep the bindings, even if others belong
    // elsewhere. Entities without an owner are kept as well, unless the animation came from
    // another character or also moves another's parts and none of this one's.
    if (!wasElsewhere && hasEntities && (movesThis || !movesOther))
        return;
    for (int i = 0; i < animation.CountObjectAnimations(); ++i) {
        QXObjectAnimation& moving = *animation.FetchObjectAnimation(i);
        // Parts of other characters are let go before the search by name; entities that belong to
        // no character stay bound.
        if (belongsToOther(moving))
            moving.SetEntity(nullptr);
    }
    animation.BindBodyPartsByName();
}

QXResult RQXCharacter::RemoveCharacterAnimation(QXAnimation* animation)
{
    if (animation == nullptr)
        return QXResults::InvalidParameter;
    // Otherwise the record would go on stepping an animation that has left the character.
    if (const int index = FindSecondary(*animation); index >= 0)
        RemoveSecondaryAt(index);
    if (activeAnimation == animation)
        activeAnimation = nullptr;
    if (nextAnimation == animation)
        nextAnimation = nullptr;
    for (int i = 0; i < animation->CountObjectAnimations(); ++i) {
        QXObjectAnimation* const moving = animation->FetchObjectAnimation(i);
        // The owner is compared first, so an object animation without an entity is passed over
        // before the entity is used.
        if (OwnerOf(moving->FetchEntity()) == this)
            moving->FetchEntity()->DetachAnimation(moving);
    }
    animations.EraseValue(animation);
    // The animation may name another character by now, and that entry must not be wiped out.
    if (animation->QueryCharacter() == this)
        animation->SetCharacter(nullptr);
    return QXResults::Ok;
}

// Scenes

void RQXCharacter::EnterScene(QXScene* scene, bool withDependencies)
{
    RQX3dEntity::EnterScene(scene, withDependencies);
    if (!withDependencies)
        return;
    // With dependencies, the listed parts and animations go along, each with its own dependencies.
    for (int i = 0; i < PartCount(); ++i)
        PartAt(i)->JoinScene(scene, true);
    for (int i = 0; i < CharacterAnimationCount(); ++i)
        CharacterAnimationAt(i)->JoinScene(scene, true);
}

void RQXCharacter::ExitScene(QXScene* scene, bool withDependencies)
{
    RQX3dEntity::ExitScene(scene, withDependencies);
    if (!withDependencies)
        return;
    for (int i = 0; i < PartCount(); ++i)
        PartAt(i)->LeaveScene(scene, true);
    for (int i = 0; i < CharacterAnimationCount(); ++i)
        CharacterAnimationAt(i)->LeaveScene(scene, true);
}

/*
 * Plays a list of object animations as one timeline. MoveToStep is the centre: it claims the
 * root's object animation, sorts the list if the Sorted flag is clear, applies as many entries as
 * the level of detail allows and then stores the step. Attaching, detaching, loading and copying
 * clear Sorted, so that the next move sorts again. The root entity is the character's root part
 * or, failing that, the one that Rebuild finds by climbing from the first object animation.
 */
#include "animation/RQXKeyedAnimation.h"

#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"
#include "animation/RQXObjectAnimation.h"
#include "entities/characters/RQXBodyPart.h"
#include "entities/characters/RQXCharacter.h"
#include "render/QXRenderManager.h"
#include "render/QXRenderSettings.h"

#include <algorithm>
#include <cmath>
#include <cstring>

namespace {
/// Sections of the chunk. Save flags with the same bits ask for them.
struct Sections
{
    // These bits must differ from those in RQXAnimation, because both classes get the same save
    // flags.
    enum : std::uint32_t
    {
        ObjectAnimations = 0x1000,
        Merging = 0x100000,
        ObjectStates = 0x200000, ///< only outside scene files
    };
};

// As saved chunks count it.
constexpr int OwnSize = 32;
// Counted only when the list has entries.
constexpr int ListSize = 8;
} // namespace

QXClassId RQXKeyedAnimation::ClassId() const
{
    return QXClassIds::KeyedAnimation;
}

// Saving and loading

void RQXKeyedAnimation::PrepareSave(QXSceneFile* file, std::uint32_t flags)
{
    RQXAnimation::PrepareSave(file, flags);
    // SaveState writes just references to the object animations, so the file has to be given the
    // objects as well. It must not be null here.
    file->AddObjectArray(objectAnimations.begin(), objectAnimations.Count(), flags);
}

std::unique_ptr<QXChunk> RQXKeyedAnimation::SaveState(QXSceneFile* file, std::uint32_t flags)
{
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(RQXAnimation::SaveState(file, flags), QXClassIds::KeyedAnimation, file);
    if (file != nullptr || (flags & Sections::ObjectAnimations) != 0) {
        chunk->BeginSection(Sections::ObjectAnimations);
        // The count goes first and must match the number of PutRunObject calls that follow.
        chunk->BeginIdRun(objectAnimations.Count());
        for (const QXObject* animation : objectAnimations)
            chunk->PutRunObject(animation);
    }
    if (file != nullptr || (flags & Sections::Merging) != 0) {
        chunk->BeginSection(Sections::Merging);
        chunk->PutInt(merged);
        chunk->PutFloat(mergeFactor);
    }
    if (file == nullptr && (flags & Sections::ObjectStates) != 0) {
        constexpr std::uint32_t wholeState = ~0u;
        chunk->BeginSection(Sections::ObjectStates);
        chunk->PutInt(objectAnimations.Count());
        // An entry is a reference followed by the object's whole state, the order in which
        // LoadObjectStates reads them.
        for (QXObject* animation : objectAnimations) {
            chunk->PutObject(animation);
            chunk->PutNestedChunk(QXSaveObjectState(animation, wholeState).get());
        }
    }
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::KeyedAnimation);
}

QXResult RQXKeyedAnimation::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    RQXAnimation::LoadState(chunk, file);
    if (chunk->FindSection(Sections::ObjectAnimations))
        LoadObjectAnimations(*chunk);
    if (chunk->FindSection(Sections::Merging)) {
        merged = chunk->FetchInt() != 0;
        mergeFactor = chunk->FetchFloat();
    }
    if (file != nullptr) {
        rootOffset = JxZeroVec3;
    } else {
        if (chunk->FindSection(Sections::ObjectStates))
            LoadObjectStates(*chunk);
        // Replaces the root that the base class has just loaded by the one found from the new
        // list.
        Rebuild();
    }
    // The flag word from the chunk can carry this flag, but it says nothing about the order of the
    // list as it is now.
    SwitchFlag(QXAnimationFlags::Sorted, false);
    ForEachAnimation([this](RQXObjectAnimation& animation) {
        animation.SetKeyedAnimation(this);
        animation.SetLastStep(QueryStep());
        // The state of the root's animation brings the offset along.
        if (const std::optional<JxVec3> offset = animation.TakeLoadedRootOffset())
            rootOffset = *offset;
    });
    return chunk->LoadResult();
}

void RQXKeyedAnimation::LoadObjectAnimations(QXChunk& chunk)
{
    QXObjectPtrList previous;
    // Keeps the former list at hand: a damaged chunk brings it back, and a good one shows which
    // animations were replaced.
    previous.Swap(objectAnimations);
    objectAnimations.Load(GetContext(), chunk);
    if (chunk.IsDamaged())
        return objectAnimations.Swap(previous);
    QXObject** const end =
        std::remove_if(objectAnimations.begin(), objectAnimations.end(), [](const QXObject* object) {
            // AnimationAt casts without a check, so objects of other classes must be kept out of
            // the list here.
            return !QXObjectDerivesFrom(object, QXClassIds::ObjectAnimation) || object->IsMarkedForDeletion();
        });
    objectAnimations.Resize(static_cast<int>(end - objectAnimations.begin()));

    // Without this flag the animations that left the list aren't destroyed here.
    if (!HasObjectFlags(QXObjectFlags::ClassSpecific))
        return;
    JxArray<QXObjectId> replaced;
    for (QXObject* const animation : previous) {
        // With A and B before and B and C now, only A is destroyed.
        if (!objectAnimations.Contains(animation))
            replaced.PushBack(animation->GetId());
    }
    GetContext()->DestroyObjects(replaced.begin(), replaced.Count());
}

void RQXKeyedAnimation::LoadObjectStates(QXChunk& chunk)
{
    // An entry takes at least one word for the reference and one for the nested chunk.
    constexpr int leastWords = 2;
    const int count = chunk.FetchCount(leastWords);
    rootOffset = JxZeroVec3;
    for (int i = 0; i < count; ++i) {
        QXObject* const animation = chunk.FetchObject(GetContext());
        // Read before the object is checked, so that the next entry starts at the right place even
        // if this one is skipped.
        const std::unique_ptr<QXChunk> state = chunk.FetchNestedChunk();
        if (state != nullptr && QXObjectDerivesFrom(animation, QXClassIds::ObjectAnimation))
            animation->LoadState(state.get(), nullptr);
    }
}

// References

void RQXKeyedAnimation::DropPendingDeletions()
{
    RQXAnimation::DropPendingDeletions();
    if (objectAnimations.DropDeleted()) {
        // The root is found from the first object animation, which may be the one that went.
        Rebuild();
        RQXAnimation::DropPendingDeletions(); // the new root may be about to go, too
    }
}

int RQXKeyedAnimation::MemorySize() const
{
    return RQXAnimation::MemorySize() + OwnSize + (objectAnimations.IsEmpty() ? 0 : ListSize);
}

bool RQXKeyedAnimation::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    if (classId == QXClassIds::ObjectAnimation &&
        std::find(objectAnimations.begin(), objectAnimations.end(), object) != objectAnimations.end())
        return true;
    return RQXAnimation::ReferencesObject(object, classId);
}

QXResult RQXKeyedAnimation::CollectDependencies(QXDependencyContext& walk, bool nested)
{
    const QXDependencyScope scope(walk, this, nested);
    if (const QXResult result = RQXAnimation::CollectDependencies(walk, nested))
        return result;
    objectAnimations.CollectDependencies(walk);
    return QXResults::Ok;
}

QXResult RQXKeyedAnimation::RemapReferences(QXDependencyContext& walk)
{
    if (const QXResult result = RQXAnimation::RemapReferences(walk))
        return result;
    objectAnimations.Remap(walk);
    // Object animations that already have a keyed animation keep it.
    ForEachAnimation([this](RQXObjectAnimation& animation) {
        if (animation.FetchKeyedAnimation() == nullptr) // a copy
            animation.SetKeyedAnimation(this);
    });
    return QXResults::Ok;
}

QXResult RQXKeyedAnimation::CopyFrom(const QXObject& source, QXDependencyContext& walk)
{
    if (const QXResult result = RQXAnimation::CopyFrom(source, walk))
        return result;
    const auto& other = static_cast<const RQXKeyedAnimation&>(source);
    SwitchFlag(QXAnimationFlags::Sorted, false);
    // Still the source's object animations; RemapReferences puts the copies in their place.
    objectAnimations = other.objectAnimations;
    merged = other.merged;
    mergeFactor = other.mergeFactor;
    rootOffset = other.rootOffset;
    return QXResults::Ok;
}

// The list

RQXObjectAnimation* RQXKeyedAnimation::AnimationAt(int index) const
{
    return static_cast<RQXObjectAnimation*>(objectAnimations[index]);
}

void RQXKeyedAnimation::ListHasChanged()
{
    // Rebuild sets this flag again.
    RemoveObjectFlags(QXObjectFlags::UpToDate);
    SwitchFlag(QXAnimationFlags::Sorted, false);
}

QXResult RQXKeyedAnimation::AttachObjectAnimation(QXObjectAnimation* animation)
{
    if (animation == nullptr)
        return QXResults::InvalidParameter;
    objectAnimations.PushBack(animation);
    animation->SetKeyedAnimation(this);
    // An animation with a length of its own keeps it; the others take that of the timeline.
    if (!static_cast<RQXObjectAnimation*>(animation)->HasOwnLength())
        animation->SetLength(QueryLength());
    ListHasChanged();
    return QXResults::Ok;
}

QXResult RQXKeyedAnimation::DetachObjectAnimation(QXObjectAnimation* animation)
{
    if (animation == nullptr)
        return QXResults::InvalidParameter;
    objectAnimations.EraseValue(animation);
    ListHasChanged();
    return QXResults::Ok;
}

QXObjectAnimation* RQXKeyedAnimation::FetchObjectAnimation(int index) const
{
    return index >= 0 && index < CountObjectAnimations() ? AnimationAt(index) : nullptr;
}

QXObjectAnimation* RQXKeyedAnimation::FindAnimationForEntity(const RQX3dEntity* entity)
{
    // A null entity ends the search at once; otherwise it would match an object animation that has
    // no entity.
    for (int i = 0; i < CountObjectAnimations() && entity != nullptr; ++i) {
        if (AnimationAt(i)->FetchEntity() == entity)
            return AnimationAt(i);
    }
    return nullptr;
}

QXResult RQXKeyedAnimation::ResetObjectAnimations()
{
    ForEachAnimation([](RQXObjectAnimation& animation) { animation.ResetAndRelease(); });
    // The timeline's length stays the same. The call is for the object animations, which are given
    // it again after letting go of their controllers.
    ResizeLength(QueryLength());
    // With no root stored, FindRootEntity searches again, unless the character has a root part.
    SetRootEntity(nullptr);
    rootOffset = JxZeroVec3;
    return QXResults::Ok;
}

void RQXKeyedAnimation::SetBodyPartsAnimation(QXAnimation* animation)
{
    ForEachAnimation([animation](RQXObjectAnimation& object) {
        if (auto* const part = QXCastObject<RQXBodyPart>(object.FetchEntity(), QXClassIds::BodyPart))
            part->SetDrivingAnimation(animation);
    });
}

// Finds the first part of exactly that name, upper and lower case being different; nameless parts
// are passed over. The name must not be null.
static RQXBodyPart* FindPart(const RQXCharacter& character, const char* name)
{
    for (int i = 0; i < character.PartCount(); ++i) {
        RQXBodyPart* const part = character.PartAt(i);
        if (part != nullptr && part->GetName() != nullptr && std::strcmp(part->GetName(), name) == 0)
            return part;
    }
    return nullptr;
}

void RQXKeyedAnimation::BindBodyPartsByName()
{
    const RQXCharacter* const character = QueryCharacter();
    if (character == nullptr)
        return;
    // An object animation without a name or without a matching part keeps the entity it has.
    ForEachAnimation([character](RQXObjectAnimation& animation) {
        const char* const name = animation.GetName();
        if (RQXBodyPart* const part = name != nullptr ? FindPart(*character, name) : nullptr)
            animation.SetEntity(part);
    });
}

// The root

RQX3dEntity* RQXKeyedAnimation::QueryRootEntity() const
{
    const RQXCharacter* const character = QueryCharacter();
    RQXBodyPart* const part = character != nullptr ? character->GetRootPart() : nullptr;
    // The character's root part goes before the stored root, so what SetRootEntity stores doesn't
    // show while there is such a part.
    return part != nullptr ? part : RQXAnimation::QueryRootEntity();
}

RQX3dEntity* RQXKeyedAnimation::FindRootEntity()
{
    if (QueryRootEntity() == nullptr)
        Rebuild();
    return QueryRootEntity();
}

/// The object animation of the root, which counts its way here from now on. Null when the root isn't moved.
RQXObjectAnimation* RQXKeyedAnimation::TakeRootAnimation()
{
    // Without a root the search gets null and answers null.
    auto* const animation = static_cast<RQXObjectAnimation*>(FindAnimationForEntity(FindRootEntity()));
    if (animation != nullptr)
        animation->SetKeyedAnimation(this);
    return animation;
}

void RQXKeyedAnimation::Rebuild()
{
    AddObjectFlags(QXObjectFlags::UpToDate);
    // Cleared first, because the climb can end without finding a root.
    SetRootEntity(nullptr);
    RQX3dEntity* entity = objectAnimations.IsEmpty() ? nullptr : AnimationAt(0)->FetchEntity();
    while (entity != nullptr) {
        RQX3dEntity* const parent = entity->GetParentEntity();
        // The root is the entity right below a character: climbing from foot to shin to hips to
        // character, it is the hips. With no character set, QueryCharacter answers null, so the
        // topmost entity, whose parent is null, becomes the root.
        const bool isCharacter = parent != nullptr && parent->ClassId() == QXClassIds::Character;
        if (isCharacter || parent == QueryCharacter())
            return SetRootEntity(entity);
        entity = parent;
    }
}

void RQXKeyedAnimation::SetRootReferenceFrame(float frame)
{
    RQXObjectAnimation* const root = TakeRootAnimation();
    if (root == nullptr)
        return;
    // The object animation can have a length of its own, so the timeline's might give another
    // step.
    const float length = root->QueryLength();
    const float step = length != 0.0f ? frame / length : 0.0f;
    JxVec3 position;
    root->SamplePosition(root->TimeAt(step), position);
    // The opposite of the position at that frame, so that the two add up to zero there: (2, 0, 5)
    // gives (-2, 0, -5).
    rootOffset = -position;
    root->SetLastStep(step);
}

// Playing

void RQXKeyedAnimation::MoveToStep(float step)
{
    step = std::clamp(step, 0.0f, 1.0f);
    // Called for its effect: the root's object animation has to belong to this animation before it
    // is applied.
    TakeRootAnimation();
    // Must come before the entries are applied, since the count below stands for the first ones of
    // the sorted list.
    if (!HasFlag(QXAnimationFlags::Sorted))
        SortObjectAnimations();

    const int count = CountAnimationsToApply();
    for (int i = 0; i < CountObjectAnimations(); ++i) {
        // The level of detail is that of the body. A camera beside it moves on, or might never see it.
        if (i < count || !AnimationAt(i)->MovesBelow(QueryCharacter()))
            AnimationAt(i)->ApplyAtStep(step, this);
    }
    if (QueryCharacter() != nullptr && count > 0)
        QueryCharacter()->RecomputeLocalFromWorld();
    // Stored last: while the object animations are applied, QueryStep still answers the former
    // step.
    StoreStepRaw(step);
}

/// With level of detail those of the root and the floor reference, and a share of the others.
int RQXKeyedAnimation::CountAnimationsToApply() const
{
    const int count = CountObjectAnimations();
    const RQXCharacter* const character = QueryCharacter();
    if (character == nullptr || !HasFlag(QXAnimationFlags::LevelOfDetail))
        return count;
    // The entries of the root and, if there is one, the floor reference lead the sorted list and
    // are applied at any level.
    const int always = character->GetFloorReference() != nullptr ? 2 : 1;
    const bool isSeen = (character->GetRenderFlags() & QX3dRenderFlags::CharacterSeen) != 0;
    const float level = isSeen ? std::max(character->GetAnimationLevel(), 0.0f) : 0.0f;
    // Written as a negation so that a level that is no number also gives the whole list. The first
    // test keeps the result from exceeding a very short list.
    if (always >= count || !(level < 1.0f))
        return count;
    // With 22 entries, a floor reference and a level of 0.25 this is 2 + 0.25 * 20 = 7; fractions
    // are cut off. An unseen character has level 0 and gets just the 2.
    return always + static_cast<int>(level * static_cast<float>(count - always));
}

void RQXKeyedAnimation::SortObjectAnimations()
{
    const RQXCharacter* const character = QueryCharacter();
    // The flag stays clear, so the list is sorted on the first move with a character.
    if (character == nullptr)
        return;
    SwitchFlag(QXAnimationFlags::Sorted, true);
    const RQX3dEntity* const root = FindRootEntity();
    const RQX3dEntity* const floor = character->GetFloorReference();

    if (QXGetRenderSettings(GetContext()).disableAnimationSorting != 0) {
        // Each pass puts its entity's entries in front, so the root, taken last, ends up before
        // the floor reference; the rest keep their order.
        for (const RQX3dEntity* const first : {floor, root}) {
            std::stable_partition(objectAnimations.begin(), objectAnimations.end(),
                                  [first](QXObject* object) {
                                      // Without a floor reference or a root, null would otherwise
                                      // match object animations that have no entity.
                                      return first != nullptr &&
                                             static_cast<RQXObjectAnimation*>(object)->FetchEntity() == first;
                                  });
        }
        return;
    }

    struct Scored
    {
        float score;
        QXObject* animation;
    };
    JxArray<Scored> order(CountObjectAnimations());
    ForEachAnimation([&](RQXObjectAnimation& animation) {
        constexpr float first = 1e30f, last = -1e10f;
        const RQX3dEntity* const entity = animation.FetchEntity();
        const bool leads = entity == root || entity == floor;
        // The missing entity is tested first, because null would also count as leading when there
        // is no root or floor reference.
        order.PushBack({entity == nullptr ? last
                        : leads           ? first
                                          : animation.ComputeMotionScore(),
                        &animation});
    });
    // Equal ones keep their order, and scores that are no numbers come last: every run sorts alike.
    std::stable_sort(order.begin(), order.end(), [](const Scored& a, const Scored& b) {
        // Handling non-numbers apart gives the consistent order that std::stable_sort requires: 3
        // goes before NaN, and NaN never before 3.
        return std::isnan(b.score) ? !std::isnan(a.score) : a.score > b.score;
    });
    for (int i = 0; i < order.Count(); ++i)
        objectAnimations[i] = order[i].animation;
}

void RQXKeyedAnimation::ResizeLength(float frames)
{
    // Also calls SetLength on those with a length of their own, which AttachObjectAnimation leaves
    // alone.
    ForEachAnimation([frames](RQXObjectAnimation& animation) { animation.SetLength(frames); });
    RQXAnimation::ResizeLength(frames);
}

void RQXKeyedAnimation::SetMergeFactor(float factor)
{
    // Kept here as well, since SaveState writes the factor from this member.
    mergeFactor = factor;
    ForEachAnimation([factor](RQXObjectAnimation& animation) { animation.SetMergeFactor(factor); });
}

/*
 * Fills an animation with object animations that lead from one animation to another, or makes a
 * new one that plays two at once. Both ways pair object animations by the entity they move. A
 * transition first collects the pairs, then picks the step at which the destination goes on, and
 * only then composes the pairs into this animation's own object animations, which are reused from
 * one transition to the next. A merge scales what it takes over to one common length.
 */
#include "Sources/QXEngineContext.h"
#include "animation/RQXKeyedAnimation.h"
#include "animation/RQXObjectAnimation.h"
#include "entities/characters/RQXCharacter.h"
#include "mathlib/memory/JxMemoryPools.h"

#include <cmath>
#include <memory>
#include <span>

namespace {
using Flags = QXObjectAnimationFlags;
using Mode = QXTransitionFlags;

/// The way of one entity from one animation to another.
struct TransitionPart
{
    QXObjectAnimation* from = nullptr; ///< null when only the destination moves the entity
    QXObjectAnimation* to = nullptr;
    QXTransformState start; ///< only when the best frame was looked for

    bool IsWhole() const { return from != nullptr; }
};

// Searches from the end, so of several object animations for one entity the last in order counts.
// A null entity finds nothing, even if some object animation has no entity.
QXObjectAnimation* FindLastAnimation(const QXAnimation& animation, const RQX3dEntity* entity)
{
    for (int i = animation.CountObjectAnimations() - 1; i >= 0 && entity != nullptr; --i) {
        QXObjectAnimation* const object = animation.FetchObjectAnimation(i);
        if (object->FetchEntity() == entity)
            return object;
    }
    return nullptr;
}

// Reads the source's pose at that step, but only the channels that the destination has too. The
// others stay at their defaults in the start.
void SampleStarts(std::span<TransitionPart> parts, float step)
{
    for (TransitionPart& part : parts) {
        if (!part.IsWhole())
            continue;
        part.from->SampleAll(step, part.to->HasRotation() ? &part.start.rotation : nullptr,
                             part.to->HasPosition() ? &part.start.position : nullptr,
                             part.to->HasScale() ? &part.start.scale : nullptr,
                             part.to->HasScaleAxis() ? &part.start.scaleAxis : nullptr);
    }
}

/// The frame at which the rotations below the root are nearest to those of the start; the first of equal
/// ones.
int FindBestFrame(std::span<TransitionPart> parts, const RQX3dEntity* root, int frameCount)
{
    int bestFrame = 0;
    float bestScore = 1e9f;
    for (int frame = 0; frame < frameCount; ++frame) {
        float score = 0.0f;
        for (const TransitionPart& part : parts) {
            // The root is left out, so that the way the character faces has no say in which pose
            // fits best.
            if (!part.IsWhole() || part.to->FetchEntity() == root || !part.to->HasRotation())
                continue;
            JxQuat a;
            part.to->SampleRotation(static_cast<float>(frame), a);
            const JxQuat& b = part.start.rotation;
            // A quaternion and its negative are the same rotation, hence the absolute value. Equal
            // rotations add 0; two that are 90 degrees apart have a dot product of about 0.707 and
            // add about 0.293.
            score += 1.0f - std::abs(a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w);
        }
        if (score < bestScore) {
            bestScore = score;
            bestFrame = frame;
        }
    }
    return bestFrame;
}
} // namespace

// Returns the frame of the destination at which it should go on after the transition. That is 0
// when an animation is missing or both are the same, and -1 when they belong to different
// characters.
float RQXKeyedAnimation::BuildTransition(QXAnimation* from, QXAnimation* to, std::uint32_t mode, float length,
                                         float frameTo)
{
    if (from == nullptr || to == nullptr)
        return 0.0f;
    SwitchFlag(QXAnimationFlags::Sorted, true); // keeps the order of the destination
    for (QXAnimation* const animation : {from, to}) {
        if ((animation->QueryFlagWord() & QXAnimationFlags::Sorted) == 0)
            animation->SortObjectAnimations();
    }
    if (from == to)
        return 0.0f;

    const float toLength = to->QueryLength();
    // Turns a frame into a part of the destination's length: frame 15 of 60 is step 0.25. A
    // destination without length has only step 0.
    const auto stepOf = [toLength](float frame) { return toLength != 0.0f ? frame / toLength : 0.0f; };
    const float stepFrom = from->QueryStep();
    float stepTo = stepOf((mode & Mode::ToSameStep) != 0 ? stepFrom * toLength : frameTo);
    // Has to be set before the best frame is looked for and the parts are composed, since both ask
    // for the root entity.
    SetRootEntity(to->FindRootEntity());
    SetCharacter(to->QueryCharacter());
    if (from->QueryCharacter() != to->QueryCharacter())
        return -1.0f;
    LockToFrameRate(to->IsFrameRateLocked(), std::abs(to->QueryFrameRate()));
    SwitchFlag(QXAnimationFlags::Transition, (to->QueryFlagWord() & QXAnimationFlags::Transition) != 0);

    const int count = to->CountObjectAnimations();
    const JxScratchBuffer scratch(count * sizeof(TransitionPart));
    const std::span parts(static_cast<TransitionPart*>(scratch.Data()), count);
    // The scratch memory is raw, so the parts must be constructed in it before their fields are
    // used.
    std::uninitialized_value_construct(parts.begin(), parts.end());
    for (int i = 0; i < count; ++i) {
        parts[i].to = to->FetchObjectAnimation(i);
        parts[i].from = FindLastAnimation(*from, parts[i].to->FetchEntity());
    }
    const bool hasStarts = (mode & Mode::ToBestFrame) != 0;
    if (hasStarts) {
        SampleStarts(parts, stepFrom);
        // The best frame replaces the step chosen above, whether that came from the same step or
        // from the given frame.
        const int frame = FindBestFrame(parts, QueryRootEntity(), RQXCountFrames(toLength));
        stepTo = stepOf(static_cast<float>(frame));
    }
    // Without a length there is nothing to blend. The caller only learns the frame, and the object
    // animations stay as they are.
    if (length == 0.0f)
        return toLength * stepTo;

    objectAnimations.DropDeleted();
    AddAnimationsUpTo(count);
    ForEachAnimation([](RQXObjectAnimation& animation) {
        // Marks them all as unused. Those composed below lose the mark, and what still has it
        // afterwards, such as the rest of a longer earlier transition, is released.
        animation.SetFlagWord(animation.QueryFlagWord() | Flags::PartOfTransition | Flags::TransitionPending);
    });
    for (int i = 0; i < count; ++i) {
        TransitionPart& part = parts[i];
        // When the transition starts from this same animation, each source is written over in
        // place. Going by index could overwrite a source that a later part still has to read.
        QXObjectAnimation* const target = from == this ? part.from : FetchObjectAnimation(i);
        if (part.from == nullptr || target == nullptr)
            continue;
        target->SetFlagWord(target->QueryFlagWord() & ~Flags::TransitionPending);
        const bool isRoot = part.to->FetchEntity() == QueryRootEntity();
        const bool useVelocity = isRoot && (mode & Mode::KeepSpeed) != 0;
        // The character has turned with its root, but not for an animation that plays on top.
        const bool isRelative =
            isRoot && from->HasFlag16() && !HasFlag(QXAnimationFlags::SecondaryTransition);
        target->ComposeMergedAnimation(length, part.from, stepFrom, part.to, stepTo, useVelocity, isRelative,
                                       hasStarts ? &part.start : nullptr);
    }
    ForEachAnimation([](RQXObjectAnimation& animation) {
        if ((animation.QueryFlagWord() & Flags::TransitionPending) != 0)
            animation.ResetAndRelease();
    });
    ResizeLength(length);
    return toLength * stepTo;
}

// Only adds, so a longer list stays as it is. The list can also end up shorter than asked for,
// because a failed creation stops the loop.
void RQXKeyedAnimation::AddAnimationsUpTo(int count)
{
    const std::uint32_t options = IsDynamic() ? +QXCreationOptions::Dynamic : 0u;
    while (CountObjectAnimations() < count) {
        QXObject* const animation = GetContext()->CreateObject(QXClassIds::ObjectAnimation, nullptr, options);
        if (animation == nullptr)
            return;
        if (HasObjectFlags(QXObjectFlags::NeverSaved))
            animation->AddObjectFlags(QXObjectFlags::NeverSaved);
        static_cast<RQXObjectAnimation*>(animation)->SetKeyedAnimation(this);
        objectAnimations.PushBack(animation);
    }
}

// Merging

QXAnimation* RQXKeyedAnimation::MakeMergedAnimation(QXAnimation* other, bool dynamic)
{
    constexpr int longestName = 255;
    constexpr std::uint32_t shareAnimations = 1;
    RQXCharacter* const character = QueryCharacter();
    if (other == nullptr || character == nullptr)
        return nullptr;

    JxString name(GetName());
    name.AppendText(other->GetName());
    name.KeepRange(0, longestName);
    const std::uint32_t creation = dynamic ? +QXCreationOptions::Dynamic : 0u;
    auto* const result = static_cast<RQXKeyedAnimation*>(
        GetContext()->CreateObject(QXClassIds::KeyedAnimation, name.CStr(), creation));
    if (result == nullptr)
        return nullptr;
    result->SetCharacter(character);
    character->JoinSameScenes(result);
    result->merged = true;

    // One that stands still doesn't keep the other from playing.
    const auto secondsOf = [](const QXAnimation& animation) {
        // Compares seconds, not frames: 50 frames at 10 a second last 5 seconds and outlast 60
        // frames at 30, which last 2. At equal times this animation sets length and rate.
        const float frameRate = std::abs(animation.QueryFrameRate());
        return frameRate != 0.0f ? animation.QueryLength() / frameRate : 0.0f;
    };
    const QXAnimation& longer = secondsOf(*other) > secondsOf(*this) ? *other : *this;
    const float length = longer.QueryLength();
    result->LockToFrameRate(longer.IsFrameRateLocked(), std::abs(longer.QueryFrameRate()));

    QXDependencyOptions copying = QXCopyDependencyOptions(QXDependencyMode::Copy);
    copying.masks[QXClassIds::Character] &= ~shareAnimations;
    const auto attachCopy = [&](QXObjectAnimation* animation) {
        auto* const copy =
            static_cast<RQXObjectAnimation*>(GetContext()->CopyObject(animation, &copying, creation));
        // Stretches the keys to the common length: a copy of 40 frames in a merge of 100 has its
        // times multiplied by 2.5. Without a length there is nothing to divide by.
        if (copy != nullptr && copy->QueryLength() != 0.0f)
            copy->ScaleKeyTimes(length / copy->QueryLength());
        result->AttachObjectAnimation(copy);
    };
    for (int i = 0; i < CountObjectAnimations(); ++i) {
        RQXObjectAnimation* const animation = AnimationAt(i);
        if (animation->FetchEntity() == nullptr)
            continue;
        if (QXObjectAnimation* const partner = other->FindAnimationForEntity(animation->FetchEntity()))
            result->AttachObjectAnimation(animation->CreateMergedAnimation(partner, dynamic));
        else
            attachCopy(animation);
    }
    for (int i = 0; i < other->CountObjectAnimations(); ++i) {
        QXObjectAnimation* const animation = other->FetchObjectAnimation(i);
        // Asks this animation, not the result, so entities that the first loop has already merged
        // aren't added a second time.
        if (animation->FetchEntity() != nullptr &&
            FindAnimationForEntity(animation->FetchEntity()) == nullptr)
            attachCopy(animation);
    }
    result->ResizeLength(length);
    result->Rebuild();
    return result;
}

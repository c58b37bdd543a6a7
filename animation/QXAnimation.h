#pragma once

#include "Sources/objects/QXSceneObject.h"

class QXObjectAnimation;
class RQX3dEntity;
class RQXCharacter;

/// Bits of an animation's flag word.
struct QXAnimationFlags
{
    enum : std::uint32_t
    {
        LockedToFrameRate = 0x1,
        Interruptible = 0x4,        ///< a character may leave it before its end
        Transition = 0x8,           ///< taken over from the destination when a transition is built
        AlignsOrientation = 0x10,   ///< a character turns with its root when it leaves it
        SecondaryTransition = 0x20, ///< made by a character for its secondary animations
        Sorted = 0x40,              ///< the object animations stand in the order of their motion
        LevelOfDetail = 0x80,       ///< only the leading object animations are applied
    };
};

/// A timeline that belongs to a character and moves the entities below one root.
///
/// Frames count from 0 to the length; a step is a part of the length, from 0 to 1. What only keyed animations
/// can do does nothing here and answers 0 or null.
class QXAnimation : public QXSceneObject
{
public:
    using QXSceneObject::QXSceneObject;

    /// In frames.
    virtual float QueryLength() const = 0;
    virtual float QueryFrame() const = 0;

    /// Where it would stand after that time in milliseconds; one frame further when not locked to the frame
    /// rate. Moves nothing.
    virtual float ComputeNextFrame(float elapsed) const = 0;
    virtual float QueryStep() const = 0;
    virtual void MoveToFrame(float frame) = 0;
    virtual void MoveToStep(float step) = 0;
    virtual void ResizeLength(float frames) = 0;

    virtual RQXCharacter* QueryCharacter() const = 0;

    /// The rate is in frames per second.
    virtual void LockToFrameRate(bool on, float rate) = 0;
    virtual float QueryFrameRate() const = 0;
    virtual bool IsFrameRateLocked() const = 0;

    /// Nine bits: how a character changes to this animation unless told otherwise. Answers the flag word.
    virtual std::uint32_t SetTransitionModeBits(std::uint32_t value) = 0;
    virtual std::uint32_t QueryTransitionModeBits() const = 0;

    /// The bits 0xEC: how a character plays it as secondary animation unless told otherwise.
    virtual std::uint32_t SetSecondaryModeBits(std::uint32_t value) = 0;
    virtual std::uint32_t QuerySecondaryModeBits() const = 0;

    /// QXAnimationFlags::Interruptible.
    virtual void SetFlag4(bool on) = 0;
    virtual bool HasFlag4() const = 0;

    /// QXAnimationFlags::AlignsOrientation.
    virtual void SetFlag16(bool on) = 0;
    virtual bool HasFlag16() const = 0;
    virtual std::uint32_t SetFlagWord(std::uint32_t word) = 0;
    virtual std::uint32_t QueryFlagWord() const = 0;

    /// The entity at the top of all that the animation moves.
    virtual RQX3dEntity* FindRootEntity() = 0;

    /// Keyed: the root's position at that frame becomes the origin of its way.
    virtual void SetRootReferenceFrame(float /*frame*/) {}

    /// Keyed: how much the second source of merged object animations counts, from 0 to 1.
    virtual float QueryMergeFactor() const { return 0.0f; }
    virtual void SetMergeFactor(float /*factor*/) {}
    virtual bool IsMergedAnimation() const { return false; }

    /// Keyed: a new keyed animation that blends this one with the other, and plays as long as the longer of
    /// them; null without a character.
    virtual QXAnimation* MakeMergedAnimation(QXAnimation* /*other*/, bool /*dynamic*/) { return nullptr; }

    /// Stores the step and moves nothing.
    virtual void StoreStepRaw(float step) = 0;

    /// Keyed: becomes a transition of that length in frames from the present step of one animation to a frame
    /// of another. Answers the frame at which the other goes on, -1 when their characters differ. The mode is
    /// a character's transition mode.
    virtual float BuildTransition(QXAnimation* /*from*/, QXAnimation* /*to*/, std::uint32_t /*mode*/,
                                  float /*length*/, float /*frameTo*/)
    {
        return 0.0f;
    }

    /// Keyed: the list of object animations. They stay with the engine context. One without a length of its
    /// own gets that of the whole. -1 for null.
    virtual QXResult AttachObjectAnimation(QXObjectAnimation* /*animation*/) { return 0; }
    virtual QXResult DetachObjectAnimation(QXObjectAnimation* /*animation*/) { return 0; }
    virtual int CountObjectAnimations() const { return 0; }
    virtual QXObjectAnimation* FetchObjectAnimation(int /*index*/) const { return nullptr; }
    virtual QXObjectAnimation* FindAnimationForEntity(const RQX3dEntity* /*entity*/) { return nullptr; }

    /// Keyed: drops the keys of all object animations and forgets the root.
    virtual QXResult ResetObjectAnimations() { return 0; }

    /// Keyed: looks for the root entity again.
    virtual void Rebuild() {}

    /// Keyed: makes the animation (null for none) the one that drives the body parts moved by this one.
    virtual void SetBodyPartsAnimation(QXAnimation* /*animation*/) {}

    /// Keyed: gives each named object animation the character's body part of the same name.
    virtual void BindBodyPartsByName() {}

    /// Keyed: puts the object animations that move most first. Needs a character.
    virtual void SortObjectAnimations() {}

    /// Bookkeeping of the character that plays the animation; has no other effect.
    virtual void SetCharacter(RQXCharacter* character) = 0;

    /// The root entity as it is known now, and its replacement.
    virtual RQX3dEntity* QueryRootEntity() const = 0;
    virtual void SetRootEntity(RQX3dEntity* entity) = 0;
};

#pragma once

#include "Sources/objects/QXSceneObject.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/math/JxQuat.h"
#include "mathlib/math/JxVector.h"

class QXAnimation;
class QXAnimController;
class QXMorphController;
class RQX3dEntity;
struct JxPackedNormal;
struct QXNamedController;
struct QXNamedFloatSample;

/// Bits of an object animation's flag word. All but the last two are saved with a meaning.
struct QXObjectAnimationFlags
{
    enum : std::uint32_t
    {
        PositionOff = 0x4,
        RotationOff = 0x8,
        ScaleOff = 0x10,
        MorphOff = 0x20,
        ScaleAxisOff = 0x40,
        Merged = 0x80,                  ///< blends its two sources, its own controllers rest
        PartOfTransition = 0x40000000,  ///< its keyed animation has built a transition
        TransitionPending = 0x80000000, ///< only while a transition is built: took no part in it yet
    };
};

/// The pose of one entity.
struct QXTransformState
{
    JxVec3 position{0.0f, 0.0f, 0.0f};
    JxVec3 scale{0.0f, 0.0f, 0.0f};
    JxQuat rotation{0.0f, 0.0f, 0.0f, 1.0f};
    JxQuat scaleAxis{0.0f, 0.0f, 0.0f, 1.0f};
};

/// Animates one 3D entity: samples its controllers and moves the entity. Can share its controllers with other
/// object animations, and can blend two others instead of having keys.
///
/// A time is in frames, from 0 to the length; a step is a part of the length, from 0 to 1.
class QXObjectAnimation : public QXSceneObject
{
public:
    using QXSceneObject::CopyFrom;
    using QXSceneObject::QXSceneObject;

    /// Given as keyed animation: there is none, and the entity moves even when its options forbid it. Only
    /// compared, never followed.
    inline static QXAnimation* const Unconditional = reinterpret_cast<QXAnimation*>(~std::uintptr_t{0});

    /// Makes a controller in place of its channel's present one (see QXAnimControllerSet::CreateController).
    virtual QXAnimController* MakeController(std::uint32_t type, const char* name = nullptr) = 0;

    /// Deletes the controller; false when it isn't one of this animation.
    virtual bool DropController(QXAnimController* controller) = 0;

    /// Deletes the channel's controller, for float controllers the one of that name.
    virtual void DropControllerOfType(std::uint32_t type, const char* name = nullptr) = 0;

    /// The channels' controllers; null when there is none.
    virtual QXAnimController* FetchPositionController() const = 0;
    virtual QXAnimController* FetchScaleController() const = 0;
    virtual QXAnimController* FetchRotationController() const = 0;
    virtual QXAnimController* FetchScaleAxisController() const = 0;
    virtual QXMorphController* FetchMorphController() const = 0;

    virtual int CountNamedControllers() const = 0;
    virtual QXAnimController* FetchNamedController(int index) const = 0;

    /// An empty entry when the index is out of range.
    virtual const QXNamedController& FetchNamedEntry(int index) const = 0;

    /// Values at a time. False when the channel is off or has no keys: the output is then the neutral value,
    /// for the scale axis what it was.
    virtual bool SamplePosition(float time, JxVec3& position) = 0;
    virtual bool SampleScale(float time, JxVec3& scale) = 0;
    virtual bool SampleRotation(float time, JxQuat& rotation) = 0;
    virtual bool SampleScaleAxis(float time, JxQuat& scaleAxis) = 0;

    /// Writes count positions, stride bytes apart, and packed normals unless that pointer is null.
    virtual bool SampleMorph(float time, int count, void* positions, int stride, JxPackedNormal* normals) = 0;

    /// Each output may be null.
    virtual void SampleAll(float step, JxQuat* rotation, JxVec3* position, JxVec3* scale,
                           JxQuat* scaleAxis) = 0;

    /// What there is to sample, in either source when merged.
    virtual bool HasMorphNormals() const = 0;
    virtual bool HasMorph() const = 0;
    virtual bool HasScale() const = 0;
    virtual bool HasPosition() const = 0;
    virtual bool HasRotation() const = 0;
    virtual bool HasScaleAxis() const = 0;

    /// Add a key, and a linear controller when the channel has none. A key of the same time gets the new
    /// value.
    virtual void InsertPositionKey(float time, const JxVec3& position) = 0;
    virtual void InsertRotationKey(float time, const JxQuat& rotation) = 0;
    virtual void InsertScaleKey(float time, const JxVec3& scale) = 0;
    virtual void InsertScaleAxisKey(float time, const JxQuat& scaleAxis) = 0;

    /// One-sided, as QXAnimControllerSet::IsSimilar.
    virtual bool CompareAt(const QXObjectAnimation* other, float threshold) const = 0;

    /// Uses the other's controllers from now on, or new ones of its own for null. False for itself.
    virtual bool ShareControllers(QXObjectAnimation* other) = 0;

    /// Gives the animation controllers of its own, with the same keys, when others share them. Whoever
    /// changes keys for one entity, one mesh or one animation alone calls it first.
    virtual void UnshareControllers() = 0;

    /// The one that saves the controllers for all that share them.
    virtual QXObjectAnimation* FetchControllerOwner() const = 0;

    /// See QXObjectAnimationFlags.
    virtual void SetFlagWord(std::uint32_t word) = 0;
    virtual std::uint32_t QueryFlagWord() const = 0;

    /// Forgets flags, entity and sources, and keeps the controllers. The entity isn't told.
    virtual void Reset() = 0;

    /// Drops the controllers as well.
    virtual void ResetAndRelease() = 0;

    /// How much the second source counts, from 0 to 1.
    virtual float QueryMergeFactor() const = 0;
    virtual void SetMergeFactor(float factor) = 0;
    virtual bool IsMerged() const = 0;

    /// A new animation that blends this one with the other; null for null.
    virtual QXObjectAnimation* CreateMergedAnimation(QXObjectAnimation* other, bool dynamic) = 0;

    /// In frames. Those who share the controllers keep their length.
    virtual void SetLength(float length) = 0;
    virtual float QueryLength() const = 0;

    /// How far the entity moves within a fiftieth of the length.
    virtual void SampleVelocity(float step, JxVec3* velocity) = 0;

    /// Moves the entity. -123 without one, and for a time without length. Leaves an entity alone whose
    /// options say so or that another animation drives. Keys of vertices move the active mesh itself, which
    /// copies of the entity share unless they are made with the option "Meshes".
    virtual QXResult ApplyAtStep(float step, QXAnimation* keyedAnimation) = 0;
    virtual QXResult ApplyAtTime(float time, QXAnimation* keyedAnimation) = 0;
    virtual float QueryLastStep() const = 0;

    /// The old and the new entity are told.
    virtual void SetEntity(RQX3dEntity* entity) = 0;
    virtual RQX3dEntity* FetchEntity() const = 0;
    virtual int QueryMorphVertexCount() const = 0;

    /// Replaces all keys by a transition of that length (in frames) from one animation at a step to another.
    /// The start pose is sampled when it is null; relativeToFrom turns it in place.
    virtual void ComposeMergedAnimation(float length, QXObjectAnimation* from, float fromStep,
                                        QXObjectAnimation* to, float toStep, bool useVelocity,
                                        bool relativeToFrom, QXTransformState* start) = 0;

    /// Shares the other's controllers and takes its entity, sources, merge factor and last step.
    virtual void CopyFrom(QXObjectAnimation* other) = 0;

    /// Values of the named controllers at a time; withEnds adds those of the first and the last key.
    virtual void SampleNamedFloats(float time, JxArray<QXNamedFloatSample>& samples, bool withEnds) = 0;

    /// Sets the entity's shape weights.
    virtual void ApplyNamedFloats(float time) = 0;

    /// How much the animation moves its entity; a measure for sorting.
    virtual float ComputeMotionScore() = 0;

    /// Adds a key with the entity's scale when there are rotation keys and no scale keys, so that all
    /// channels of the turned entity have one. Shared controllers stay as they are: each of their entities
    /// has a scale of its own.
    virtual void FillMissingScaleKey(const RQX3dEntity& scaledEntity) = 0;

    /// The keyed animation that holds this one; null for none.
    virtual QXAnimation* FetchKeyedAnimation() const = 0;
    virtual void SetKeyedAnimation(QXAnimation* animation) = 0;
};

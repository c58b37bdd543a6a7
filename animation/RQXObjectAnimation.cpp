/*
 * Plays keys for position, rotation, scale, scale axis, morph and named floats into one entity, or
 * mixes two source animations when merged. The keys lie in a controller set that several
 * animations may share, one of them entered as its owner; a key changed through one changes for
 * the others too. ApplyAtStep is the main path: it samples the channels into a pose, writes that
 * into the entity's local matrix, then sets shape weights and moves mesh vertices. The axes last
 * written are kept with their scale and rotation, so that a later write of fewer channels can get
 * these back exactly.
 */
#include "animation/RQXObjectAnimation.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/objects/QXDependencyContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "animation/RQXKeyedAnimation.h"
#include "animation/controllers/WidestTurn.h"
#include "entities/characters/RQXBodyPart.h"
#include "entities/characters/RQXCharacter.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxMatrixDecompose.h"
#include "mathlib/math/JxPackedNormal.h"
#include "mathlib/memory/JxMemoryPools.h"

#include <algorithm>
#include <cmath>

namespace {
using Channel = QXControllerChannel;
using Flags = QXObjectAnimationFlags;

constexpr int OwnSize = 48; // as saved chunks count it

// A pose with all three replaces the whole matrix, so that MoveEntity needn't split the present
// one to fill gaps.
constexpr std::uint32_t PositionRotationScale = Channel::Position | Channel::Rotation | Channel::Scale;

/// Whether the rotation is the identity as far as floats can tell.
bool IsIdentity(const JxQuat& rotation)
{
    constexpr float tolerance = 1.1920929e-7f;
    // In a unit quaternion w is the cosine of half the angle, so w near 1 means that x, y and z
    // are near 0 and needn't be tested. A w of -1 is the same rotation but isn't taken for the
    // identity; it goes the longer way through ComposeWithScaleAxis.
    return !(std::abs(rotation.w - 1.0f) > tolerance);
}

// Rows 0 to 2 are the axes with the scale still in them; row 3 is the position and is left out.
std::array<JxVec3, 3> AxesOf(const JxMat4& matrix)
{
    return {matrix.GetRow(0), matrix.GetRow(1), matrix.GetRow(2)};
}

/// A matrix that mirrors counts as scaled by less than 0 along all axes.
JxVec3 SignedScaleOf(const JxMat4& matrix)
{
    // Row lengths can't tell which axis was mirrored. A matrix made with the scale (-1, 1, 1)
    // gives (-1, -1, -1) here, and RotationOf has to turn the axes in the same case for scale and
    // rotation to fit together again.
    const auto [x, y, z] = AxesOf(matrix);
    const JxVec3 lengths{JxLengthVec3(x), JxLengthVec3(y), JxLengthVec3(z)};
    return JxMatrixMirrors(matrix) ? -lengths : lengths;
}

// Takes the matrix by value, since a mirroring one has its axes turned before the rotation is read
// and the caller's must stay as it is.
JxQuat RotationOf(JxMat4 matrix)
{
    if (JxMatrixMirrors(matrix))
        JxTurnMatrixAxes(matrix);
    return JxQuat::FromMatrix(matrix);
}
} // namespace

RQXObjectAnimation::RQXObjectAnimation(QXEngineContext* context, const char* name)
    : QXObjectAnimation(context, name)
{
    // The methods use the controllers without a null check, so a set has to be there from the
    // start.
    UseNewControllers();
}

RQXObjectAnimation::~RQXObjectAnimation()
{
    // If others still share the set, one of them has to take over as owner before this animation
    // is gone.
    LeaveControllers();
}

QXClassId RQXObjectAnimation::ClassId() const
{
    return QXClassIds::ObjectAnimation;
}

void RQXObjectAnimation::DropPendingDeletions()
{
    QXObjectAnimation::DropPendingDeletions();
    // Takes the pointer by reference, so that the member itself becomes null. This has to happen
    // while the marked objects still exist, as the mark is read from them.
    const auto drop = [](auto*& object) {
        if (object != nullptr && object->IsMarkedForDeletion())
            object = nullptr;
    };
    drop(sourceA);
    drop(sourceB);
    drop(entity);
    drop(keyedAnimation);
}

int RQXObjectAnimation::MemorySize() const
{
    const int size = QXObjectAnimation::MemorySize() + OwnSize;
    // Only the owner counts a shared set; otherwise a sum over the animations would hold it once
    // per sharer.
    return controllers->GetOwner() == this ? size + controllers->MemorySize() : size;
}

bool RQXObjectAnimation::ReferencesObject(const QXObject* object, QXClassId classId) const
{
    // The null test comes first, or a null object would match a source or entity that isn't set.
    if (object != nullptr && (object == sourceA || object == sourceB || object == entity))
        return true;
    return QXObjectAnimation::ReferencesObject(object, classId);
}

QXResult RQXObjectAnimation::RemapReferences(QXDependencyContext& walk)
{
    if (const QXResult result = QXObjectAnimation::RemapReferences(walk))
        return result;
    // After CopyFrom these still point at what the source used. Each is exchanged for what the
    // walk gives as its copy.
    entity = static_cast<RQX3dEntity*>(walk.GetCopy(entity));
    sourceA = static_cast<RQXObjectAnimation*>(walk.GetCopy(sourceA));
    sourceB = static_cast<RQXObjectAnimation*>(walk.GetCopy(sourceB));
    return QXResults::Ok;
}

QXResult RQXObjectAnimation::CopyFrom(const QXObject& source, QXDependencyContext& walk)
{
    constexpr std::uint32_t shareAnimations = 1;
    if (const QXResult result = QXObjectAnimation::CopyFrom(source, walk))
        return result;
    const auto& other = static_cast<const RQXObjectAnimation&>(source);
    // With this option of the character class the copy uses the very same set, and the owner stays
    // as it was. Without it the copy gets a set of its own whose keys can change independently.
    if ((walk.GetClassOptions(QXClassIds::Character) & shareAnimations) != 0)
        UseControllers(other.controllers);
    else
        UseCopyOfControllers(*other.controllers);
    flagWord = other.flagWord;
    entity = other.entity;
    lastStep = other.lastStep;
    mergeFactor = other.mergeFactor;
    SetSources(other.sourceA, other.sourceB);
    writtenAxes = other.writtenAxes;

    loadedRootOffset = other.loadedRootOffset;
    // App data that points at the source's own offset has to point at this one's instead.
    // Otherwise TakeLoadedRootOffset wouldn't recognise it, and the pointer would outlive the
    // source.
    if (GetAppData() == &other.loadedRootOffset)
        SetAppData(&loadedRootOffset);
    return QXResults::Ok;
}

// Controllers

void RQXObjectAnimation::LeaveControllers()
{
    // An animation that merely shares the set has nothing to hand over and just drops its
    // reference.
    if (controllers->GetOwner() == this) {
        controllers->SetOwner(nullptr);
        // With a use count of 1 the set dies at the reset below, so no heir is looked for.
        // Otherwise the first other animation in the context that holds the same set becomes its
        // owner, and the loop ends.
        const QXEngineContext* context = controllers.use_count() > 1 ? GetContext() : nullptr;
        const int count = context != nullptr ? context->CountObjectsOfClass(QXClassIds::ObjectAnimation) : 0;
        for (int i = 0; i < count && controllers->GetOwner() == nullptr; ++i) {
            const QXObjectId id = context->GetObjectIdsOfClass(QXClassIds::ObjectAnimation)[i];
            auto* const other = static_cast<RQXObjectAnimation*>(context->GetObject(id));
            if (other != nullptr && other != this && other->controllers == controllers)
                controllers->SetOwner(other);
        }
    }
    // Comes last, because the search above compares the others' sets with this pointer.
    controllers.reset();
}

void RQXObjectAnimation::UseControllers(std::shared_ptr<QXAnimControllerSet> set)
{
    // Without this, setting the set again would pass its ownership on to another sharer, or leave
    // it with no owner.
    if (set == controllers)
        return;
    // The set came by value, so this reference keeps it alive while the old one is let go. The new
    // set's owner isn't changed here.
    LeaveControllers();
    controllers = std::move(set);
}

void RQXObjectAnimation::UseNewControllers()
{
    // Puts the new set in place without handing on an old one. Whoever has a set already must call
    // LeaveControllers first, as ShareControllers does.
    controllers = std::make_shared<QXAnimControllerSet>();
    controllers->SetOwner(this);
}

void RQXObjectAnimation::UseCopyOfControllers(const QXAnimControllerSet& set)
{
    auto copy = std::make_shared<QXAnimControllerSet>();
    // The copy is complete before UseControllers lets go of the old set, so the set passed may be
    // this animation's own, as it is in UnshareControllers.
    copy->CopyFrom(&set);
    copy->SetOwner(this);
    UseControllers(std::move(copy));
}

void RQXObjectAnimation::UnshareControllers()
{
    // A count of 1 means that nobody else holds the set, and it can be changed in place.
    if (controllers.use_count() > 1)
        UseCopyOfControllers(*controllers);
}

bool RQXObjectAnimation::ShareControllers(QXObjectAnimation* other)
{
    // Sharing with itself is the one case that fails. Null ends the sharing and leaves the
    // animation with a fresh set of its own.
    if (other == this)
        return false;
    if (other != nullptr) {
        UseControllers(static_cast<RQXObjectAnimation*>(other)->controllers);
    } else {
        LeaveControllers();
        UseNewControllers();
    }
    return true;
}

QXAnimController* RQXObjectAnimation::MakeController(std::uint32_t type, const char* name)
{
    return controllers->CreateController(type, name);
}

bool RQXObjectAnimation::DropController(QXAnimController* controller)
{
    if (controller == nullptr)
        return false;
    // The five fixed channels hold one controller each and are looked through first; a controller
    // found in none of them may still be a named one.
    for (const std::uint32_t channel :
         {Channel::Position, Channel::Rotation, Channel::Scale, Channel::ScaleAxis, Channel::Morph}) {
        if (controllers->GetController(channel) == controller) {
            controllers->DropController(channel);
            return true;
        }
    }
    for (int i = 0; i < CountNamedControllers(); ++i) {
        if (FetchNamedController(i) == controller) {
            controllers->RemoveNamedController(i);
            return true;
        }
    }
    return false;
}

void RQXObjectAnimation::DropControllerOfType(std::uint32_t type, const char* name)
{
    // The channel is part of the type's bits. Float controllers can be many, so for these the name
    // decides, and the first entry that has it is removed.
    const std::uint32_t channel = type & Channel::Mask;
    if (channel != Channel::Float)
        return controllers->DropController(channel);
    const JxStringRef wanted(name);
    for (int i = 0; i < CountNamedControllers(); ++i) {
        if (FetchNamedEntry(i).name == wanted)
            return controllers->RemoveNamedController(i);
    }
}

QXAnimController* RQXObjectAnimation::FetchPositionController() const
{
    return controllers->GetController(Channel::Position);
}

QXAnimController* RQXObjectAnimation::FetchScaleController() const
{
    return controllers->GetController(Channel::Scale);
}

QXAnimController* RQXObjectAnimation::FetchRotationController() const
{
    return controllers->GetController(Channel::Rotation);
}

QXAnimController* RQXObjectAnimation::FetchScaleAxisController() const
{
    return controllers->GetController(Channel::ScaleAxis);
}

QXMorphController* RQXObjectAnimation::FetchMorphController() const
{
    return controllers->GetMorphController();
}

int RQXObjectAnimation::CountNamedControllers() const
{
    return controllers->GetNamedControllers().Count();
}

QXAnimController* RQXObjectAnimation::FetchNamedController(int index) const
{
    return FetchNamedEntry(index).controller.get();
}

const QXNamedController& RQXObjectAnimation::FetchNamedEntry(int index) const
{
    // Static, so that the reference returned for an index without an entry stays valid. Its
    // controller is empty, which makes FetchNamedController return null.
    static const QXNamedController none;
    const QXNamedController* const entry = controllers->GetNamedControllers().GetAt(index);
    return entry != nullptr ? *entry : none;
}

/// A controller that is there may be of any family, each with records of its own.
template <class Value>
static void InsertValue(QXAnimControllerSet& controllers, std::uint32_t linearType, float time,
                        const Value& value)
{
    // A controller is made only when the channel has none; one that is there keeps its family. A
    // rotation key put into a TCB controller is thus stored as a TCB key, though the caller passes
    // the linear type.
    QXAnimController* controller = controllers.GetController(linearType & Channel::Mask);
    if (controller == nullptr)
        controller = controllers.CreateController(linearType);
    switch (controller->GetType()) {
    case QXControllerType::TCBPosition:
    case QXControllerType::TCBRotation:
    case QXControllerType::TCBScale:
    case QXControllerType::TCBScaleAxis: {
        const QXTCBKey<Value> key(time, value);
        controller->InsertKey(&key);
        break;
    }
    case QXControllerType::BezierPosition:
    // Bezier records are made for position and scale only. Other types that aren't listed take the
    // linear record.
    case QXControllerType::BezierScale: {
        const QXBezierKey<Value> key(time, value);
        controller->InsertKey(&key);
        break;
    }
    default: {
        const QXLinearKey<Value> key(time, value);
        controller->InsertKey(&key);
    }
    }
}

void RQXObjectAnimation::InsertPositionKey(float time, const JxVec3& position)
{
    // The key goes straight into the set, with no unsharing, so the animations that share it get
    // the key as well. The other three insert methods do the same.
    InsertValue(*controllers, QXControllerType::LinearPosition, time, position);
}

void RQXObjectAnimation::InsertRotationKey(float time, const JxQuat& rotation)
{
    InsertValue(*controllers, QXControllerType::LinearRotation, time, rotation);
}

void RQXObjectAnimation::InsertScaleKey(float time, const JxVec3& scale)
{
    InsertValue(*controllers, QXControllerType::LinearScale, time, scale);
}

void RQXObjectAnimation::InsertScaleAxisKey(float time, const JxQuat& scaleAxis)
{
    InsertValue(*controllers, QXControllerType::LinearScaleAxis, time, scaleAxis);
}

bool RQXObjectAnimation::CompareAt(const QXObjectAnimation* other, float threshold) const
{
    // Null is never similar and the animation itself is, without comparing. Otherwise the
    // controllers alone decide; entity, flags and sources don't count.
    if (other == nullptr || other == this)
        return other != nullptr;
    const auto& set = static_cast<const RQXObjectAnimation*>(other)->controllers;
    return controllers->IsSimilar(set.get(), threshold);
}

// State

void RQXObjectAnimation::Reset()
{
    // A merge factor halfway between the two sources. The controllers and the keyed animation stay
    // as they are.
    mergeFactor = 0.5f;
    flagWord = 0;
    entity = nullptr;
    lastStep = 0.0f;
    sourceA = nullptr;
    sourceB = nullptr;
}

void RQXObjectAnimation::ResetAndRelease()
{
    Reset();
    // Has to come before Clear: it gives this animation a set of its own, and clearing a shared
    // one would take the keys from the others too.
    ShareControllers(nullptr);
    controllers->Clear();
}

void RQXObjectAnimation::CopyFrom(QXObjectAnimation* other)
{
    // Without this test the reset below would wipe the very values that are to be copied.
    if (other == this)
        return;
    ResetAndRelease();
    if (other == nullptr)
        return;
    // Unlike the other CopyFrom, this shares the keys whatever the options are, and doesn't take
    // over the flag word. Null as the source leaves the animation reset.
    ShareControllers(other);
    const auto& source = static_cast<const RQXObjectAnimation&>(*other);
    entity = source.entity;
    SetSources(source.sourceA, source.sourceB);
    mergeFactor = source.mergeFactor;
    lastStep = source.lastStep;
}

void RQXObjectAnimation::SetEntity(RQX3dEntity* value)
{
    // Setting the same entity again mustn't detach and attach once more.
    if (value == entity)
        return;
    if (entity != nullptr)
        entity->DetachAnimation(this);
    entity = value;
    if (entity != nullptr)
        entity->AttachAnimation(this);
}

void RQXObjectAnimation::SetLength(float length)
{
    // A new length is for this animation alone, so a shared set is copied first. The same length
    // changes nothing and the sharing goes on.
    if (length != QueryLength())
        UnshareControllers();
    controllers->SetLength(length);
}

void RQXObjectAnimation::FillMissingScaleKey(const RQX3dEntity& scaledEntity)
{
    // A shared set is left alone, since the scale of one entity needn't fit the others that use
    // it.
    if (controllers.use_count() > 1)
        return;
    // A missing scale controller is made only beside a rotation controller. One that exists but
    // has no keys gets its key in either case.
    if (FetchRotationController() != nullptr && FetchScaleController() == nullptr)
        controllers->CreateController(QXControllerType::LinearScale);
    const QXAnimController* const scaling = FetchScaleController();
    if (scaling == nullptr || scaling->GetKeyCount() > 0)
        return;
    // One key at time 0 holds the entity's present scale. An entity scaled by 2 and mirrored gets
    // (-2, -2, -2).
    InsertScaleKey(0.0f, SignedScaleOf(scaledEntity.GetLocalTransform()));
}

QXAnimation* RQXObjectAnimation::FetchKeyedAnimation() const
{
    return keyedAnimation;
}

void RQXObjectAnimation::SetKeyedAnimation(QXAnimation* animation)
{
    keyedAnimation = QXCastObject<RQXKeyedAnimation>(animation, QXClassIds::KeyedAnimation);
}

/// Whether it moves the root of its keyed animation.
bool RQXObjectAnimation::IsRoot() const
{
    return keyedAnimation != nullptr && entity != nullptr && keyedAnimation->QueryRootEntity() == entity;
}

std::optional<JxVec3> RQXObjectAnimation::TakeLoadedRootOffset()
{
    // The app data serves as the mark that an offset is waiting. It is cleared on taking, so a
    // second call returns nothing.
    if (GetAppData() != &loadedRootOffset)
        return std::nullopt;
    SetAppData(nullptr);
    return loadedRootOffset;
}

// Sampling

bool RQXObjectAnimation::HasMorphNormals() const
{
    if (IsMerged())
        return EitherSource(&QXObjectAnimation::HasMorphNormals);
    QXMorphController* const morph = FetchMorphController();
    // The first key speaks for all of them. A controller without keys counts as having no normals.
    const QXMorphKey* const first = morph != nullptr ? morph->FetchKey(0) : nullptr;
    return first != nullptr && first->GetNormals() != nullptr;
}

bool RQXObjectAnimation::HasMorph() const
{
    return IsMerged() ? EitherSource(&QXObjectAnimation::HasMorph) : HasController(Channel::Morph);
}

bool RQXObjectAnimation::HasScale() const
{
    return IsMerged() ? EitherSource(&QXObjectAnimation::HasScale) : HasController(Channel::Scale);
}

bool RQXObjectAnimation::HasPosition() const
{
    return IsMerged() ? EitherSource(&QXObjectAnimation::HasPosition) : HasController(Channel::Position);
}

bool RQXObjectAnimation::HasRotation() const
{
    return IsMerged() ? EitherSource(&QXObjectAnimation::HasRotation) : HasController(Channel::Rotation);
}

bool RQXObjectAnimation::HasScaleAxis() const
{
    return IsMerged() ? EitherSource(&QXObjectAnimation::HasScaleAxis) : HasController(Channel::ScaleAxis);
}

int RQXObjectAnimation::QueryMorphVertexCount() const
{
    if (IsMerged()) {
        const auto countOf = [](const RQXObjectAnimation* source) {
            return source != nullptr ? source->QueryMorphVertexCount() : 0;
        };
        // The larger source decides, and a missing one counts 0: sources with 300 and 500 vertices
        // give 500.
        return std::max(countOf(sourceA), countOf(sourceB));
    }
    const QXMorphController* const morph = FetchMorphController();
    return morph != nullptr ? morph->GetVertexCount() : 0;
}

bool RQXObjectAnimation::SampleChannel(std::uint32_t channel, float time, void* value) const
{
    QXAnimController* const controller = controllers->GetController(channel);
    // The value is untyped and has to fit the channel: a JxVec3 for position and scale, a JxQuat
    // for rotation and scale axis. Without a controller it stays as the caller set it.
    return controller != nullptr && controller->SampleAt(time, value);
}

bool RQXObjectAnimation::SamplePosition(float time, JxVec3& position)
{
    // Set before anything can fail, because callers such as SampleAll and FindRootOrigin use the
    // position without looking at the result.
    position = JxZeroVec3;
    if (IsOff(Flags::PositionOff))
        return false;
    return IsMerged() ? SampleMergedPosition(time, position)
                      : SampleChannel(Channel::Position, time, &position);
}

bool RQXObjectAnimation::SampleScale(float time, JxVec3& scale)
{
    scale = {1.0f, 1.0f, 1.0f};
    if (IsOff(Flags::ScaleOff))
        return false;
    return IsMerged() ? SampleMergedScale(time, scale) : SampleChannel(Channel::Scale, time, &scale);
}

bool RQXObjectAnimation::SampleRotation(float time, JxQuat& rotation)
{
    rotation = {};
    if (IsOff(Flags::RotationOff))
        return false;
    return IsMerged() ? SampleMergedRotation(time, rotation)
                      : SampleChannel(Channel::Rotation, time, &rotation);
}

bool RQXObjectAnimation::SampleScaleAxis(float time, JxQuat& scaleAxis)
{
    // No default is written here, unlike in the three methods above. When the channel is off, the
    // caller's value stays, so it should be initialised.
    if (IsOff(Flags::ScaleAxisOff))
        return false;
    return IsMerged() ? SampleMergedScaleAxis(time, scaleAxis)
                      : SampleChannel(Channel::ScaleAxis, time, &scaleAxis);
}

bool RQXObjectAnimation::SampleMorph(float time, int count, void* positions, int stride,
                                     JxPackedNormal* normals)
{
    if (IsOff(Flags::MorphOff))
        return false;
    if (IsMerged())
        return SampleMergedMorph(time, count, positions, stride, normals);
    QXMorphController* const morph = FetchMorphController();
    return morph != nullptr && morph->SampleIntoArrays(time, count, positions, stride, normals);
}

void RQXObjectAnimation::SampleAll(float step, JxQuat* rotation, JxVec3* position, JxVec3* scale,
                                   JxQuat* scaleAxis)
{
    // Steps are fractions of the length; those outside 0 to 1 are sampled at the nearer end.
    const float time = TimeAt(std::clamp(step, 0.0f, 1.0f));
    if (position != nullptr)
        SamplePosition(time, *position);
    if (rotation != nullptr)
        SampleRotation(time, *rotation);
    if (scale != nullptr)
        SampleScale(time, *scale);
    if (scaleAxis != nullptr)
        SampleScaleAxis(time, *scaleAxis);
}

void RQXObjectAnimation::SampleVelocity(float step, JxVec3* velocity)
{
    if (velocity == nullptr)
        return;
    *velocity = JxZeroVec3;
    if (entity == nullptr)
        return;
    // Looks ahead by VelocityStep, or back when that would pass the end, where the clamp in
    // SampleAll would shorten the way. The order of the difference changes along with it, so the
    // sign stays that of forward motion. The result is the way per VelocityStep, not per unit of
    // time.
    const bool isLater = !(step + VelocityStep > 1.0f);
    JxVec3 here, there;
    SampleAll(step, nullptr, &here, nullptr, nullptr);
    SampleAll(isLater ? step + VelocityStep : step - VelocityStep, nullptr, &there, nullptr, nullptr);
    *velocity = isLater ? there - here : here - there;
}

void RQXObjectAnimation::SampleNamedFloats(float time, JxArray<QXNamedFloatSample>& samples, bool withEnds)
{
    if (IsMerged())
        SampleMergedNamedFloats(time, samples, withEnds);
    else
        controllers->SampleNamed(time, samples, withEnds);
}

// Moving the entity

QXResult RQXObjectAnimation::ApplyAtTime(float time, QXAnimation* animation)
{
    // A length of 0 can't be divided by and is reported as an error.
    const float length = QueryLength();
    return length != 0.0f ? ApplyAtStep(time / length, animation) : +QXResults::IndexAnimation;
}

float RQXObjectAnimation::TimeAt(float step) const
{
    // The many steps of a player add up to just before a whole frame. Keys that stand there, and samples that
    // a cut has right before it, have to change in the same picture.
    const float time = QueryLength() * step;
    const float frame = std::round(time);
    // With a length of 160, step 0.18749 gives 29.9984, which is within 0.01 of 30 and becomes 30;
    // 29.98 stays. Beyond frame 10000 the relative part is larger, 0.05 at frame 50000, since
    // floats lie further apart there.
    const float rounding = std::max(0.01f, 1e-6f * std::abs(frame));
    return std::abs(time - frame) <= rounding ? frame : time;
}

QXResult RQXObjectAnimation::ApplyAtStep(float step, QXAnimation* animation)
{
    if (entity == nullptr)
        return QXResults::IndexAnimation;
    // An entity that is driven by something else is no error; the step is just skipped, and
    // lastStep stays.
    if (!MayMoveEntity(animation))
        return QXResults::Ok;

    const float time = TimeAt(step);
    // Must come before lastStep is set below, because for a merged root the origin is the position
    // at the previous step.
    const JxVec3 origin = IsRoot() ? FindRootOrigin() : JxZeroVec3;
    QXTransformState pose;
    std::uint32_t channels = 0;
    if (SamplePosition(time, pose.position))
        channels |= Channel::Position;
    if (SampleRotation(time, pose.rotation))
        channels |= Channel::Rotation;
    if (SampleScale(time, pose.scale))
        channels |= Channel::Scale;
    if (SampleScaleAxis(time, pose.scaleAxis))
        channels |= Channel::ScaleAxis;
    lastStep = step;
    // For a merged root this leaves the way since the last step: 12 now and 10 then give 2.
    // Without a position channel the value isn't used, as its bit is missing.
    pose.position -= origin;

    if (channels != 0) {
        MoveEntity(pose, channels);
        // A character brings all that stands below it up to date at once.
        const RQX3dEntity* const character =
            animation != nullptr && animation != Unconditional ? animation->QueryCharacter() : nullptr;
        // Entities that aren't below the character, or that move without one, have nobody else to
        // update their world matrix.
        if (!MovesBelow(character))
            entity->RecomputeWorldFromLocal();
    }
    // Shape weights and vertices don't depend on the transform channels, so they are done even
    // when no channel gave a value.
    ApplyNamedFloats(time);
    MoveVertices(time);
    return QXResults::Ok;
}

bool RQXObjectAnimation::MovesBelow(const RQX3dEntity* other) const
{
    // Starts at the parent, so an entity isn't below itself. With null as the other the walk runs
    // to the top and the answer is false.
    const RQX3dEntity* parent = entity != nullptr ? entity->GetParentEntity() : nullptr;
    while (parent != nullptr && parent != other)
        parent = parent->GetParentEntity();
    return parent != nullptr;
}

/// The place from which the way of the root counts.
JxVec3 RQXObjectAnimation::FindRootOrigin()
{
    // The caller has to check IsRoot first, as the keyed animation is used without a test. The
    // minus makes the later subtraction add the offset: a sample of 5 with an offset of 3 ends at
    // 8.
    if (!IsMerged())
        return -keyedAnimation->QueryRootOffset();
    // Sources that count more or less than before mustn't move it: it goes on from the last step.
    JxVec3 last;
    SamplePosition(TimeAt(lastStep), last);
    return last;
}

bool RQXObjectAnimation::MayMoveEntity(const QXAnimation* animation) const
{
    // Unconditional is a mark to compare with, not an animation to call. It passes over the blend
    // hint, but then counts as no animation, so a body part with a driving animation still refuses
    // it.
    if (animation == Unconditional)
        animation = nullptr;
    else if ((entity->GetEntityFlags() & QX3dEntityFlags::BlendHint) != 0)
        return false;
    const auto* const part = QXCastObject<RQXBodyPart>(entity, QXClassIds::BodyPart);
    const QXAnimation* const driving = part != nullptr ? part->GetDrivingAnimation() : nullptr;
    return driving == nullptr || driving == animation;
}

/// Writes the channels into the entity's local matrix, which keeps what the others have in it.
void RQXObjectAnimation::MoveEntity(const QXTransformState& pose, std::uint32_t channels)
{
    JxMat4& matrix = entity->AccessLocalTransform();
    // The axes stay untouched, so what was remembered of them remains valid for the next split.
    if (channels == Channel::Position)
        return matrix.SetRow(3, pose.position);

    const bool scalesAlongAxes = (channels & Channel::ScaleAxis) != 0 && !IsIdentity(pose.scaleAxis);
    QXTransformState whole = pose;
    // Channels that weren't sampled are filled from the present matrix, because composing needs
    // all three. With rotation alone, position and scale are read back and written again.
    if ((channels & PositionRotationScale) != PositionRotationScale) {
        const QXTransformState present = SplitTransform(matrix, scalesAlongAxes);
        if ((channels & Channel::Position) == 0)
            whole.position = present.position;
        if ((channels & Channel::Rotation) == 0)
            whole.rotation = present.rotation;
        if ((channels & Channel::Scale) == 0)
            whole.scale = present.scale;
    }
    matrix = scalesAlongAxes
                 ? JxMat4::ComposeWithScaleAxis(whole.position, whole.scale, whole.rotation, whole.scaleAxis)
                 : JxMat4::Compose(whole.position, whole.scale, whole.rotation);
    // Remembers what the axes were made of, since that can't always be read from them: a scale of
    // 0 loses the rotation, and mirroring along one axis reads as along all three.
    writtenAxes = WrittenAxes{AxesOf(matrix), whole.scale, whole.rotation};
}

/// Null when none of the entity's animations wrote these.
const RQXObjectAnimation::WrittenAxes*
RQXObjectAnimation::FindWrittenAxes(const std::array<JxVec3, 3>& rows) const
{
    // The rows are compared exactly. Once something else has changed the axes, the remembered
    // values no longer match and aren't used.
    const auto wrote = [&rows](const RQXObjectAnimation& animation) {
        return animation.writtenAxes && animation.writtenAxes->rows == rows;
    };
    if (wrote(*this))
        return &*writtenAxes;
    // One animation may write the rotation and another the scale of the same entity, so the last
    // writer needn't be this one.
    for (int i = 0; i < entity->AnimationCount(); ++i) {
        const auto& other = static_cast<const RQXObjectAnimation&>(*entity->AnimationAt(i));
        if (wrote(other))
            return &*other.writtenAxes;
    }
    return nullptr;
}

QXTransformState RQXObjectAnimation::SplitTransform(const JxMat4& matrix, bool hasScaleAxis) const
{
    QXTransformState result;
    result.position = matrix.GetRow(3);
    if (const WrittenAxes* const written = FindWrittenAxes(AxesOf(matrix))) {
        result.scale = written->scale;
        result.rotation = written->rotation;
    } else if (hasScaleAxis) {
        // The sign goes into the scale, so that mirroring shows there as it does with
        // SignedScaleOf.
        const float sign = JxDecomposeMatrix(matrix, &result.rotation, nullptr, &result.scale, nullptr);
        result.scale *= sign;
    } else {
        result.scale = SignedScaleOf(matrix);
        result.rotation = RotationOf(matrix);
    }
    return result;
}

void RQXObjectAnimation::ApplyNamedFloats(float time)
{
    if (entity == nullptr)
        return;
    SampleNamedFloats(time, namedSamples, false);
    for (const QXNamedFloatSample& sample : namedSamples)
        entity->SetShapeWeightByName(sample.entry->name.CStr(), sample.value);
    // The samples point at named entries of the controllers, which may be gone by the next call,
    // so none are kept.
    namedSamples.Clear();
}

void RQXObjectAnimation::MoveVertices(float time)
{
    QXMesh* const mesh = entity->GetActiveMesh();
    // Entities with skin data aren't morphed here, and without a mesh there is nothing to write
    // to.
    if (!HasMorph() || entity->GetSkinData() != nullptr || mesh == nullptr)
        return;
    mesh->SetMeshFlags(mesh->GetMeshFlags() | QXMeshFlags::DynamicBuffers);
    entity->GetNode().InvalidateBox();

    const int count = mesh->GetDeformVertexCount();
    // Keys must cover the whole mesh. With keys for 800 vertices, a mesh of 900 is left alone; one
    // of 500 is moved only if it is the entity's sole mesh.
    if (count == 0 || count > QueryMorphVertexCount())
        return;
    // The keys are those of another of the entity's meshes, such as the one that this simplifies.
    if (count < QueryMorphVertexCount() && entity->MeshCount() > 1)
        return;
    const bool withNormals = HasMorphNormals();
    const JxScratchBuffer scratch(withNormals ? count * sizeof(JxPackedNormal) : 0);
    auto* const packed = static_cast<JxPackedNormal*>(scratch.Data());
    if (withNormals)
        std::uninitialized_fill_n(packed, count, JxPackedNormal()); // keys may hold fewer
    // Positions are sampled straight into the mesh's array, so the stride has to go along. Normals
    // come packed and take the way through the scratch buffer.
    const QXVertexArray<JxVec3> positions = mesh->GetDeformPositions();
    if (!SampleMorph(time, count, positions.data, static_cast<int>(positions.stride), packed))
        return;

    if (const QXVertexArray<JxVec3> normals = mesh->GetNormalArray(); withNormals && normals) {
        // Meshes made of patches have fewer vertices than control points at times.
        for (int i = 0; i < std::min(count, mesh->GetVertexCount()); ++i)
            normals[i] = JxVec3::FromPackedNormal(packed[i]);
    }
    // Must follow the writing of both arrays. The first argument is true when the keys brought no
    // normals of their own.
    mesh->DeformPositionsDone(!withNormals, true);
}

// Motion score

/// How far the keys' values are from the first one at most.
static float MeasureWay(QXAnimController* controller)
{
    // No controller, or fewer than two keys, gives 0. The keys are read as vector keys, so only
    // position and scale controllers may be passed.
    const int count = controller != nullptr ? controller->GetKeyCount() : 0;
    float longest = 0.0f;
    for (int i = 1; i < count; ++i) {
        const JxVec3 way = static_cast<const QXVectorKey*>(controller->FetchKey(0))->value -
                           static_cast<const QXVectorKey*>(controller->FetchKey(i))->value;
        longest = std::max(longest, std::abs(way.x + way.y + way.z));
    }
    return longest;
}

static float MeasureTurn(QXAnimController* controller)
{
    const int count = controller != nullptr ? controller->GetKeyCount() : 0;
    // The keys' values are gathered in one array because FindWidestTurn takes them as a run of
    // quaternions.
    JxArray<JxQuat> rotations(count);
    for (int i = 0; i < count; ++i)
        rotations.PushBack(static_cast<const QXQuatKey*>(controller->FetchKey(i))->value);
    return FindWidestTurn(rotations.begin(), count);
}

float RQXObjectAnimation::ComputeMotionScore()
{
    constexpr float scoreOfTurns = 1000.0f;
    constexpr float scoreOfMorph = 1000.0f;
    if (IsMerged()) {
        const auto scoreOf = [](RQXObjectAnimation* source) {
            return source != nullptr ? source->ComputeMotionScore() : 0.0f;
        };
        // The plain mean, whatever the merge factor is. A missing source counts 0, so scores of
        // 300 and 100 give 200, and 300 alone gives 150.
        return (scoreOf(sourceB) + scoreOf(sourceA)) * 0.5f;
    }
    // Turns are small numbers beside distances and are raised to count: a turn of 0.5 adds as much
    // as a way of 500. Morph adds a fixed amount, however far the vertices move.
    return MeasureWay(FetchPositionController()) + MeasureTurn(FetchRotationController()) * scoreOfTurns +
           MeasureWay(FetchScaleController()) + (HasMorph() ? scoreOfMorph : 0.0f);
}

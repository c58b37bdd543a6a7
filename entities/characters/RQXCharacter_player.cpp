/*
 * Plays a character's animations: one that is active, one that may follow it, and a list of
 * secondary ones on top. SetNextAnimationEx decides whether a new animation starts at once, waits,
 * or is reached through the warper, which then is itself the active animation with the new one
 * queued behind it. ProcessAnimation steps the active animation, hands over at its end, and then
 * steps the secondary records through warping in, playing and warping out. After a move FollowRoot
 * brings the character to its root part and resets the reference frames, so that the same motion
 * isn't counted twice.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/objects/QXObjectCast.h"
#include "animation/QXAnimation.h"
#include "animation/RQXObjectAnimation.h"
#include "entities/characters/RQXBodyPart.h"
#include "entities/characters/RQXCharacter.h"
#include "mathlib/JxTimer.h"
#include "mathlib/math/JxTransform.h"

#include <cmath>

namespace {
using State = QXSecondaryAnimation::State;

/// Adds the time of a block to that of all animations.
class AnimationTime
{
public:
    // Time runs from here until the block is left, by whichever return, so the object has to be
    // declared before the work that it measures.
    explicit AnimationTime(QXEngineContext* context) : context(context) { timer.Start(); }
    ~AnimationTime()
    {
        constexpr int profileCounter = 6;
        if (context != nullptr)
            context->AddProfileTime(profileCounter, timer.ElapsedMilliseconds());
    }
    // A copy would add the same stretch of time a second time when it is destroyed.
    AnimationTime(const AnimationTime&) = delete;
    AnimationTime& operator=(const AnimationTime&) = delete;

private:
    QXEngineContext* context;
    JxTimer timer;
};

bool IsKeyed(const QXAnimation* animation)
{
    return QXObjectDerivesFrom(animation, QXClassIds::KeyedAnimation);
}

/// The frame within one play of that length. Below 0 it counts from the end.
float WrapFrame(float frame, float length)
{
    // With a length of 100, 130 gives 30 and -5 stays -5, as fmod keeps the sign. A length of 0
    // would make fmod answer NaN, so the frame is passed through.
    return length > 0.0f ? std::fmod(frame, length) : frame;
}

void UseLevelOfDetail(QXAnimation* animation, bool on)
{
    constexpr std::uint32_t flag = QXAnimationFlags::LevelOfDetail;
    // Null is let through because ProcessAnimation hands over the active and next animations as
    // they are. The other flags of the word are kept.
    if (animation != nullptr)
        animation->SetFlagWord(on ? animation->QueryFlagWord() | flag : animation->QueryFlagWord() & ~flag);
}
} // namespace

/// An animation that only the character uses, and no file or scene keeps.
QXAnimation* RQXCharacter::MakeWarper(const char* name, bool dynamic, std::uint32_t flag)
{
    if (GetContext() == nullptr)
        return nullptr;
    auto* const made = static_cast<QXAnimation*>(GetContext()->CreateObject(
        QXClassIds::KeyedAnimation, name, dynamic ? +QXCreationOptions::Dynamic : 0u));
    if (made == nullptr)
        return nullptr;
    // The warper knows its character but isn't put into the list of animations, so
    // CharacterAnimationAt doesn't hand it out.
    made->SetCharacter(this);
    made->SetFlagWord(made->QueryFlagWord() | flag);
    made->AddObjectFlags(QXObjectFlags::WorkingObject | QXObjectFlags::InterfaceObject |
                         QXObjectFlags::NeverSaved);
    return made;
}

QXAnimation* RQXCharacter::GetWarper() const
{
    return warper;
}

QXAnimation* RQXCharacter::GetActiveAnimation() const
{
    return activeAnimation;
}

QXAnimation* RQXCharacter::GetNextAnimation() const
{
    return nextAnimation;
}

void RQXCharacter::SetActiveAnimation(QXAnimation* animation)
{
    activeAnimation = animation;
}

void RQXCharacter::SetSelfStepping(bool on)
{
    constexpr std::uint32_t flag = QX3dEntityFlags::StepsItself;
    SetEntityFlags(on ? GetEntityFlags() | flag : GetEntityFlags() & ~flag);
}

bool RQXCharacter::IsSelfStepping() const
{
    return (GetEntityFlags() & QX3dEntityFlags::StepsItself) != 0;
}

void RQXCharacter::SetAnimationLevel(float level)
{
    animationLevel = level;
}

float RQXCharacter::GetAnimationLevel() const
{
    return animationLevel;
}

void RQXCharacter::GetWarpParameters(std::uint32_t* flags, QXAnimation** source, float* sourceFrame,
                                     QXAnimation** destination, float* destinationFrame) const
{
    if (flags != nullptr)
        *flags = transitionFlags;
    if (source != nullptr)
        *source = warpSource;
    if (sourceFrame != nullptr)
        *sourceFrame = warpSourceFrame;
    // This is read from what is queued now. Once the transition has ended it is null or a later
    // request, while source and flags still describe the last transition.
    if (destination != nullptr)
        *destination = nextAnimation;
    if (destinationFrame != nullptr)
        *destinationFrame = warpDestinationFrame;
}

// Root motion

/// Whatever plays counts the way of the root anew from there.
void RQXCharacter::FollowRoot()
{
    // The root has already been moved by the animation. The character catches up without taking
    // its children along, or they would travel the same way twice.
    if (rootPart != nullptr)
        SetLocation(rootPart->GetWorldTransform().GetRow(3), nullptr, true);
    const auto countAnew = [](QXAnimation* animation) {
        if (animation != nullptr)
            animation->SetRootReferenceFrame(animation->QueryFrame());
    };
    countAnew(activeAnimation);
    // Only the first secondaryCount records are in use. A record whose animation is gone gives
    // null, which countAnew passes over.
    for (int i = 0; i < secondaryCount; ++i)
        countAnew(GetMovedAnimation(secondaryRecords[i]));
}

/// Moves an animation that plays. The character goes along with its root.
void RQXCharacter::MoveOn(QXAnimation& animation, float frame)
{
    // The move comes first, since FollowRoot reads where the root has got to.
    animation.MoveToFrame(frame);
    FollowRoot();
}

/// The same for one that begins there: the root comes from where it is to where it has gone since the start.
void RQXCharacter::MoveFrom(QXAnimation& animation, float start, float frame)
{
    // From start 0 to frame 3 the root covers the way of three frames. With start and frame equal
    // the pose is taken without any way being covered.
    animation.SetRootReferenceFrame(start);
    MoveOn(animation, frame);
}

void RQXCharacter::AlignToRoot()
{
    // With an active animation that isn't keyed the character isn't moved at all. Without an
    // active one it still goes to its root.
    if (activeAnimation != nullptr && !IsKeyed(activeAnimation))
        return;
    QXObjectAnimation* const turning = activeAnimation != nullptr && activeAnimation->HasFlag16()
                                           ? activeAnimation->FindAnimationForEntity(rootPart)
                                           : nullptr;
    // While another animation drives the root, it doesn't turn with this one.
    if (turning != nullptr &&
        (rootPart->GetDrivingAnimation() == nullptr || rootPart->GetDrivingAnimation() == activeAnimation)) {
        JxMat4 matrix;
        RQXRotationFromStart(*turning, activeAnimation->QueryFrame()).ToMatrix(matrix);
        // The turn is applied to the character's present matrix first; FollowRoot then puts the
        // character where the root is.
        JxMultiplyAffineMatrices(matrix, GetWorldTransform(), matrix);
        SetWorldTransform(matrix, true);
    }
    FollowRoot();
}

void RQXCharacter::EstimateRootMotion(float elapsed, JxVec3* out)
{
    if (out == nullptr)
        return;
    *out = JxZeroVec3;
    QXObjectAnimation* const rootAnimation =
        IsKeyed(activeAnimation) ? activeAnimation->FindAnimationForEntity(rootPart) : nullptr;
    if (rootAnimation == nullptr)
        return;
    // The estimate is the difference of two samples: 4 now and 5.5 after the step give 1.5. The
    // character's world transform isn't applied to it. Without a keyed animation that moves the
    // root, the zero set above remains.
    JxVec3 now, then;
    rootAnimation->SamplePosition(activeAnimation->QueryFrame(), now);
    rootAnimation->SamplePosition(activeAnimation->ComputeNextFrame(elapsed), then);
    *out = then - now;
}

// The active animation and the next one

QXResult RQXCharacter::SetNextAnimation(QXAnimation* animation, std::uint32_t flags, float warpLength)
{
    return SetNextAnimationEx(animation, flags, warpLength, 0.0f);
}

QXResult RQXCharacter::SetNextAnimationEx(QXAnimation* animation, std::uint32_t flags, float warpLength,
                                          float destinationFrame)
{
    using Flags = QXTransitionFlags;
    const AnimationTime time(GetContext());
    if (animation == nullptr) {
        // What was queued is dropped in either case, but an active animation that can't be
        // interrupted plays to its end. CompletePose uses the active animation and so has to run
        // before it is cleared.
        nextAnimation = nullptr;
        if (activeAnimation != nullptr && activeAnimation->HasFlag4()) {
            CompletePose();
            activeAnimation = nullptr;
        }
        return QXResults::InvalidParameter;
    }
    if (animation->QueryCharacter() != this)
        return QXResults::InvalidParameter;
    // The animation's own bits replace the given flags as a whole; they aren't combined.
    if ((flags & Flags::OwnOfAnimation) != 0 && animation->QueryTransitionModeBits() != 0)
        flags = animation->QueryTransitionModeBits();

    if (activeAnimation == nullptr) {
        // Nothing plays yet: the animation is only posed at its start, and the next
        // ProcessAnimation makes it active. The reference frame is set before the move, so the
        // root covers no way in reaching the pose.
        Enqueue(animation);
        animation->SetRootReferenceFrame(0.0f);
        animation->MoveToStep(0.0f);
    } else if ((flags & Flags::RestartWhenLate) != 0 && animation == activeAnimation) {
        // Of 100 frames, a request at frame 20 is ignored, and one at frame 31 queues the
        // animation behind itself.
        constexpr float lateStep = 0.3f;
        if (animation->QueryStep() > lateStep)
            Enqueue(animation);
    } else if (((flags & Flags::AtOnce) != 0 && activeAnimation->HasFlag4()) ||
               // What hasn't begun goes at once, too, unless the request says how it is left.
               (activeAnimation->QueryStep() == 0.0f &&
                (flags & (Flags::AfterActive | Flags::WarpModes)) == 0)) {
        if (animation == activeAnimation) {
            Enqueue(animation);
        } else {
            // Both calls work on the animation that is being left, so they come before PlayFrom
            // replaces it. Enqueue with null also sets the destination frame back to 0.
            CompletePose();
            AlignToRoot();
            Enqueue(nullptr);
            PlayFrom(*animation, 0.0f);
        }
    } else if ((flags & Flags::AfterActive) != 0 || (flags & Flags::WarpModes) == 0) {
        // Also the way for AtOnce alone when the active animation can't be interrupted: the
        // request then waits for the end.
        Enqueue(animation);
    } else if (animation != nextAnimation) {
        // A request for what is queued already changes nothing, so it may be repeated in each
        // frame without building the transition again.
        WarpInto(*animation, flags, warpLength, destinationFrame);
    }
    // Says only that the request was valid; WarpInto may have turned it down without a change.
    return QXResults::Ok;
}

/// The animation begins at that frame when the active one ends.
void RQXCharacter::Enqueue(QXAnimation* animation, float frame)
{
    // The stored step is a share of the length: frame 25 of 100 gives 0.25, and a length of 0
    // gives 0 instead of a division by it. An animation that is active or plays as a secondary one
    // keeps its step, since it would jump otherwise.
    nextAnimation = animation;
    warpDestinationFrame = frame;
    // Copies and files leave transitions out, and what isn't listed: there it begins where it stands.
    if (animation != nullptr && animation != activeAnimation && FindSecondary(*animation) < 0)
        animation->StoreStepRaw(animation->QueryLength() != 0.0f ? frame / animation->QueryLength() : 0.0f);
}

/// Out of view the active animation moves little more than the root. What follows it may leave the other
/// limbs as they are.
void RQXCharacter::CompletePose()
{
    if ((GetRenderFlags() & QX3dRenderFlags::CharacterSeen) != 0)
        return;
    // Sets the reference frame to the present one, so that taking the same step again moves the
    // limbs but adds no way to the root. There must be an active animation.
    FollowRoot();
    activeAnimation->MoveToStep(activeAnimation->QueryStep());
}

/// The animation goes on from where the root part is. Nothing follows it, for now.
void RQXCharacter::PlayFrom(QXAnimation& animation, float frame)
{
    // Must be set before MoveFrom, whose FollowRoot resets the reference frame of the active
    // animation. As the next animation is cleared here, a caller that wants one has to queue it
    // afterwards.
    activeAnimation = &animation;
    nextAnimation = nullptr;
    MoveFrom(animation, frame, frame);
}

/// Requests that can't be met now change nothing: they have to be repeated.
void RQXCharacter::WarpInto(QXAnimation& animation, std::uint32_t flags, float length, float destinationFrame)
{
    // No transition can be built into an animation that isn't keyed. It becomes active where it
    // stands, and nothing is moved until the next step.
    if (!IsKeyed(&animation)) {
        activeAnimation = &animation;
        return Enqueue(nullptr);
    }
    if (!IsKeyed(activeAnimation))
        return;
    // A running transition can be left for another only if the animation that it leads to may be
    // interrupted.
    if (activeAnimation == warper && nextAnimation != nullptr && !nextAnimation->HasFlag4())
        return;
    const bool interrupts = activeAnimation->HasFlag4();
    const float sourceFrame = activeAnimation->QueryFrame();
    // What can't be interrupted is left only at its very last frame. The exact comparison can be
    // met because StepActiveAnimation puts an ending animation on step 1 and, with nothing queued,
    // may leave it there until the next call.
    if (!interrupts && sourceFrame != activeAnimation->QueryLength())
        return;
    // There is no way from an animation to itself.
    if (&animation == activeAnimation)
        return Enqueue(&animation);

    // The transition starts from the pose and place of the active animation, so both are brought
    // up to date before it is built.
    if (interrupts) {
        CompletePose();
        AlignToRoot();
    }
    if (warper == nullptr)
        warper = MakeWarper("Warper", IsDynamic(), QXAnimationFlags::Transition);
    // The answer is the frame at which the new animation takes over. It is needed for a length of
    // 0 as well, where the change is a plain cut to that frame.
    const float reached = warper != nullptr ? warper->BuildTransition(activeAnimation, &animation, flags,
                                                                      length, destinationFrame)
                                            : destinationFrame;
    if (warper == nullptr || length == 0.0f) {
        Enqueue(nullptr);
        return PlayFrom(animation, reached);
    }

    // Recorded before PlayFrom makes the warper active. The source frame was read further up,
    // before the warper, which may itself be the source, was built anew.
    warpSource = activeAnimation;
    warpSourceFrame = sourceFrame;
    transitionFlags = flags;
    PlayFrom(*warper, 0.0f);
    // Has to follow PlayFrom, which clears the next animation. The frame reached is kept as the
    // place where SwitchToNext begins.
    Enqueue(&animation, reached);
    // No time passes for the secondary animations; they take their present poses again after the
    // warper has moved the parts.
    if (interrupts)
        StepSecondaryAnimations(0.0f);
}

void RQXCharacter::ProcessAnimation(float elapsed)
{
    const AnimationTime time(GetContext());
    // The pointers are copied because the step may exchange or clear both members, and the flag
    // must be taken back from the same animations that got it.
    QXAnimation* const stepped[] = {activeAnimation, nextAnimation};
    for (QXAnimation* animation : stepped)
        UseLevelOfDetail(animation, true);
    StepActiveAnimation(elapsed);
    for (QXAnimation* animation : stepped)
        UseLevelOfDetail(animation, false);
    StepSecondaryAnimations(elapsed);
    // Comes last, as the steps above read the flag. It holds for one step: unless it is set again,
    // the next one treats the character as out of view.
    ChangeRenderFlags(0, QX3dRenderFlags::CharacterSeen);
}

void RQXCharacter::StepActiveAnimation(float elapsed)
{
    if (activeAnimation == nullptr) {
        // It begins where it stands, which needn't be its start.
        activeAnimation = nextAnimation;
        // The elapsed time isn't used in this step; the animation starts to advance with the next
        // one.
        nextAnimation = nullptr;
        return FollowRoot();
    }
    QXAnimation& animation = *activeAnimation;
    const float length = animation.QueryLength();
    // An animation that was left standing at its end by the last step gives way now, with no time
    // carried over. With nothing queued the character is then without an active animation.
    if (animation.QueryFrame() == length && !animation.HasFlag4())
        return SwitchToNext(0.0f);

    const float frame = animation.ComputeNextFrame(elapsed);
    // Nothing else may ever move the limbs of who ends out of view out of his former pose. Who goes on with
    // the same motion needs no pose in between.
    if ((frame < 0.0f || frame >= length) && nextAnimation != &animation &&
        (GetRenderFlags() & QX3dRenderFlags::CharacterSeen) == 0)
        UseLevelOfDetail(&animation, false);
    if (frame < 0.0f) { // plays backwards
        // The root first covers the rest of the way to the start, then the surplus goes to the
        // next animation. At frame -3, a next one of 50 frames with destination 0 begins at 50 and
        // moves back to 47.
        animation.MoveToStep(0.0f);
        AlignToRoot();
        return SwitchToNext(nextAnimation != nullptr ? WrapFrame(frame, nextAnimation->QueryLength()) : 0.0f);
    }
    if (frame < length)
        return MoveOn(animation, frame);

    // At frame 103 of 100 the root is taken to 100 first, and the remaining 3 frames are played in
    // the next animation. Switching without this move would lose the last bit of the way.
    animation.MoveToStep(1.0f);
    AlignToRoot();
    // Otherwise the animation stands at its end until the next step, which gives requests made in
    // between a chance to follow it.
    if (animation.HasFlag16() || animation.HasFlag4() || nextAnimation != nullptr)
        SwitchToNext(WrapFrame(frame, length));
}

/// The next animation begins that many frames behind its warp destination; below 0, before its end.
void RQXCharacter::SwitchToNext(float overshoot)
{
    activeAnimation = nextAnimation;
    nextAnimation = nullptr;
    if (activeAnimation == nullptr)
        return;
    // With destination 10 and an overshoot of 3 the animation starts at 10 and moves to 13, so the
    // root covers these three frames. A negative overshoot counts from one length further on.
    const float start = warpDestinationFrame + (overshoot < 0.0f ? activeAnimation->QueryLength() : 0.0f);
    MoveFrom(*activeAnimation, start, start + overshoot);
}

// Secondary animations

int RQXCharacter::SecondaryAnimationCount() const
{
    return secondaryCount;
}

QXObject* RQXCharacter::SecondaryAnimationAt(int index) const
{
    return index >= 0 && index < secondaryCount ? GetAnimation(secondaryRecords[index]) : nullptr;
}

/// Null when it is gone.
QXAnimation* RQXCharacter::GetAnimation(const QXSecondaryAnimation& record) const
{
    // Records hold an id, not a pointer, so an animation that has been deleted is noticed here.
    QXObject* const object = GetContext() != nullptr ? GetContext()->GetObject(record.animation) : nullptr;
    return QXCastObject<QXAnimation>(object, QXClassIds::Animation);
}

/// The one that moves the parts now: itself, or the way into it or out of it. Null when it is gone.
QXAnimation* RQXCharacter::GetMovedAnimation(const QXSecondaryAnimation& record) const
{
    return record.state == State::Playing ? GetAnimation(record) : record.warper;
}

int RQXCharacter::FindSecondary(const QXAnimation& animation) const
{
    // Stops at the count in use: the places behind it may still hold records that were flushed.
    for (int i = 0; i < secondaryCount; ++i) {
        if (secondaryRecords[i].animation == animation.GetId())
            return i;
    }
    return -1;
}

QXResult RQXCharacter::PlaySecondaryAnimation(QXAnimation* animation, float startFrame, std::uint32_t flags,
                                              float warpLength, int playCount)
{
    if (animation == nullptr || animation->QueryCharacter() != this)
        return QXResults::InvalidParameter;
    if ((flags & QXSecondaryFlags::OwnOfAnimation) != 0 && animation->QuerySecondaryModeBits() != 0)
        flags = animation->QuerySecondaryModeBits();
    // An animation that plays already goes on as it was; the new start frame, flags, length and
    // count are ignored.
    if (FindSecondary(*animation) >= 0)
        return QXResults::Ok;

    constexpr int growth = 2;
    if (secondaryCount == secondaryRecords.Count())
        secondaryRecords.Resize(secondaryCount + growth);
    // The reference is taken after Resize, which may move the records. The warper that an earlier
    // user left in this place is kept for BeginWarp.
    QXSecondaryAnimation& record = secondaryRecords[secondaryCount++];
    record.animation = animation->GetId();
    record.flags = flags;
    record.warpLength = warpLength;
    record.startFrame = startFrame;
    record.playsLeft = playCount;
    // Without the flag, or when no transition can be built, the animation starts directly at its
    // start frame.
    const bool warps = (flags & QXSecondaryFlags::Warp) != 0 &&
                       BeginWarp(record, activeAnimation, animation, startFrame, State::WarpingIn);
    if (!warps) {
        // The state is set before MoveFrom, because FollowRoot uses it to find which animation's
        // reference frame to reset.
        record.state = State::Playing;
        animation->SetBodyPartsAnimation(animation);
        MoveFrom(*animation, startFrame, startFrame);
    }
    return QXResults::Ok;
}

/// False when there is no way between the two; the record stays as it is then.
bool RQXCharacter::BeginWarp(QXSecondaryAnimation& record, QXAnimation* from, QXAnimation* to, float frameTo,
                             State state)
{
    // Written so that a length that is NaN is refused, too, along with 0 and negative ones.
    if (!IsKeyed(from) || !IsKeyed(to) || from == to || !(record.warpLength > 0.0f))
        return false;
    if (record.warper == nullptr)
        record.warper = MakeWarper(nullptr, IsDynamic(), QXAnimationFlags::SecondaryTransition);
    if (record.warper == nullptr)
        return false;
    record.warper->BuildTransition(from, to, QXTransitionFlags::KeepSpeed, record.warpLength, frameTo);
    // The warper claims the parts before it is moved, since a part obeys only its driving
    // animation.
    record.warper->SetBodyPartsAnimation(record.warper);
    record.state = state;
    MoveFrom(*record.warper, 0.0f, 0.0f);
    return true;
}

/// Leads back to where the active animation will be by then.
bool RQXCharacter::WarpOut(QXSecondaryAnimation& record, QXAnimation* from)
{
    if (activeAnimation == nullptr)
        return false;
    // At frame 90 of 100, a warp of 20 frames leads to 110, which wraps to 10. Exactly 100 stays
    // 100, where wrapping would give 0.
    const float frame = activeAnimation->QueryFrame() + record.warpLength;
    const float length = activeAnimation->QueryLength();
    record.flags |= QXSecondaryFlags::Warp;
    return BeginWarp(record, from, activeAnimation, frame > length ? WrapFrame(frame, length) : frame,
                     State::WarpingOut);
}

QXResult RQXCharacter::StopSecondaryAnimation(QXAnimation* animation, float warpLength)
{
    if (animation == nullptr)
        return QXResults::InvalidParameter;
    // The animation's own bits decide here, not the flags with which it was started.
    const bool warp = (animation->QuerySecondaryModeBits() & QXSecondaryFlags::Warp) != 0;
    return StopSecondaryAnimationEx(animation, warp, warpLength);
}

QXResult RQXCharacter::StopSecondaryAnimationEx(QXAnimation* animation, bool warp, float warpLength)
{
    if (animation == nullptr || animation->QueryCharacter() != this)
        return QXResults::InvalidParameter;
    const int index = FindSecondary(*animation);
    if (index < 0)
        return QXResults::Ok;
    QXSecondaryAnimation& record = secondaryRecords[index];
    // A warp out that is under way isn't begun again, but a request without warp still cuts it
    // short.
    if (warp && record.state == State::WarpingOut)
        return QXResults::Ok;
    record.warpLength = warpLength;
    // The way out starts from what moves the parts now, which during the way in is the warper. If
    // no way out can be built, the record is removed at once.
    if (!warp || !WarpOut(record, record.state == State::WarpingIn ? record.warper : animation))
        RemoveSecondaryAt(index);
    return QXResults::Ok;
}

void RQXCharacter::StepSecondaryAnimations(float elapsed)
{
    for (int i = 0; i < secondaryCount;) {
        // After a removal the following record has moved to this index, so it isn't advanced;
        // otherwise that record would miss its step.
        if (StepSecondary(secondaryRecords[i], elapsed))
            ++i;
        else
            RemoveSecondaryAt(i);
    }
}

/// False at its end.
bool RQXCharacter::StepSecondary(QXSecondaryAnimation& record, float elapsed)
{
    QXAnimation* const animation = GetAnimation(record);
    QXAnimation* const moved = GetMovedAnimation(record);
    if (animation == nullptr || moved == nullptr)
        return false;
    // The surplus is measured before the move, which stops at the end: frame 32 of 30 leaves 2.
    // Exactly at the end the record stays for one more step.
    const float frame = moved->ComputeNextFrame(elapsed);
    const float overshoot = frame - moved->QueryLength();
    MoveOn(*moved, frame); // stops at the end
    if (!(overshoot > 0.0f))
        return true;
    switch (record.state) {
    case State::WarpingIn:
        record.state = State::Playing;
        animation->SetBodyPartsAnimation(animation);
        // With start frame 5 and 2 frames left over, the animation plays from 5 to 7, so the time
        // beyond the warp isn't lost.
        MoveFrom(*animation, record.startFrame, record.startFrame + overshoot);
        return true;
    case State::Playing:
        return EndSecondaryPlay(record, *animation, overshoot);
    // A finished way out ends the record, and its removal gives the parts back to the active
    // animation.
    default:
        return false;
    }
}

/// False when nothing follows.
bool RQXCharacter::EndSecondaryPlay(QXSecondaryAnimation& record, QXAnimation& animation, float overshoot)
{
    using Flags = QXSecondaryFlags;
    const auto playAgain = [&] {
        // A repeat begins at frame 0, not at the record's start frame. The surplus is wrapped in
        // case it exceeds a whole play.
        MoveFrom(animation, 0.0f, WrapFrame(overshoot, animation.QueryLength()));
        return true;
    };
    if ((record.flags & Flags::Loop) != 0)
        return playAgain();
    if ((record.flags & Flags::CountPlays) != 0) {
        // A count of 3 gives three plays: it falls to 2 and 1, which repeat, and then to 0. Counts
        // of 1, 0 or less give a single play. The flag is cleared afterwards so that an animation
        // that stays at its end isn't counted again.
        if (--record.playsLeft > 0)
            return playAgain();
        record.flags &= ~Flags::CountPlays;
    }
    if ((record.flags & Flags::StayAtEnd) != 0)
        return true;
    // Without a warp, or if none can be built, the answer is false and StepSecondaryAnimations
    // removes the record.
    return (record.flags & Flags::Warp) != 0 && WarpOut(record, &animation);
}

/// Parts that the record's animations have moved follow the active animation again.
void RQXCharacter::ReleaseParts(const QXSecondaryAnimation& record) const
{
    const QXAnimation* const animation = GetAnimation(record);
    const auto release = [&](RQXBodyPart* part) {
        // A part that something else drives keeps its driver. The test for null comes first
        // because the record's animation and warper may both be null.
        const QXAnimation* const driving = part != nullptr ? part->GetDrivingAnimation() : nullptr;
        if (driving != nullptr && (driving == animation || driving == record.warper))
            part->SetDrivingAnimation(nullptr);
    };
    for (int i = 0; i < PartCount(); ++i)
        release(PartAt(i));
    release(rootPart); // needn't be listed
}

void RQXCharacter::RemoveSecondaryAt(int index)
{
    // Has to come before the records move, as it needs this record's animation and warper.
    ReleaseParts(secondaryRecords[index]);
    // The warper is passed to the place that becomes free at the end. Removing the first of A, B
    // and C moves B and C down and leaves A's warper in the third place; without this, C's would
    // stand in two records.
    QXAnimation* const freedWarper = secondaryRecords[index].warper;
    std::move(secondaryRecords.begin() + index + 1, secondaryRecords.begin() + secondaryCount,
              secondaryRecords.begin() + index);
    secondaryRecords[--secondaryCount] = {.warper = freedWarper};
    // Parts that it had taken from others go back to them.
    for (int i = 0; i < secondaryCount; ++i) {
        // Goes in list order, so where several move the same part, the last one gets it.
        if (QXAnimation* const moved = GetMovedAnimation(secondaryRecords[i]))
            moved->SetBodyPartsAnimation(moved);
    }
}

void RQXCharacter::FlushSecondaryAnimations()
{
    if (floorReference == nullptr)
        FindFloorReference();
    // The parts are released while the records still count as in use.
    for (int i = 0; i < secondaryCount; ++i)
        ReleaseParts(secondaryRecords[i]);
    // The records stay allocated with their warpers, which later animations in the same places use
    // again.
    secondaryCount = 0;
}

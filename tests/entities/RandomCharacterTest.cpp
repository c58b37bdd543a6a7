/*
 * Puts characters through 150 random actions for each seed and checks them as it goes. The
 * constructor builds a body, a lamp and three walks, then the test picks a character from the
 * crowd each round and steps it, asks it to play something, copies or destroys one, saves and
 * loads it, resets it or changes its animations. Because the walks share one speed and one hip
 * height, the checks need no record of what has happened: distance, stance and turn must fit the
 * elapsed time alone. Random numbers, lamp, crowd and context are shared by the actions, and
 * loading from a file replaces the last three together.
 */
#include "Sources/objects/QXObjectState.h"
#include "tests/support/AnimationTest.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <algorithm>
#include <numbers>
#include <random>

namespace {
using Transition = QXTransitionFlags;
using Secondary = QXSecondaryFlags;

// MakeWalk puts this height in both position keys of the root, so CheckStance can ask for it
// whichever walk is playing or being blended.
constexpr float HipHeight = 90;
// Angle gives at most 1 either way and the shortest walk has 10 frames, so a walk turns by at most
// 1 / 10 = 0.1 a frame.
constexpr float MostTurn = 0.1f; ///< in a frame

/// Characters that play, change, multiply and hand their animations on as in an application.
///
/// All animations walk one unit a frame with the hips at the same height, and a millisecond is a frame. So
/// whatever a character has gone through, it walks as far as it steps, upright and on the floor, and it moves
/// nobody else.
class RandomCharacter : public CharacterAnimationTest, public testing::WithParamInterface<int>
{
protected:
    // The seed is the test parameter, so a failing case can be run again with the same choices.
    // About half the seeds have walks that turn.
    RandomCharacter() : random(static_cast<unsigned>(GetParam())), turns(Below(2) == 0)
    {
        // The lamp and the body have to exist before the first MakeWalk, which makes a track for
        // the lamp and for the parts it finds on the character.
        lamp = CreateEntity("Lamp");
        SetUpBody();
        for (int i = 0; i < 3; ++i)
            character->AddCharacterAnimation(MakeWalk());
        crowd.push_back(character);
    }

    // From 0 to limit - 1; limit must be above 0, as it divides. The plain remainder keeps the
    // sequence independent of the standard library, whose distributions may differ.
    int Below(int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); }
    // Below(20) - 10 runs from -10 to 9, so the angle runs from -1 to 0.9 in steps of 0.1.
    float Angle() { return 0.1f * static_cast<float>(Below(20) - 10); }
    template <class T>
    const T& Any(const std::vector<T>& values)
    {
        // The list must not be empty. The result refers into it, so with a list written in the
        // call it has to be used within the same expression.
        return values[static_cast<std::size_t>(Below(static_cast<int>(values.size())))];
    }

    void SetUpBody()
    {
        // The character starts away from the origin and turned, so places in the keys and places
        // in the world differ from the start.
        character->SetLocalTransform(JxMat4::Compose({5, 0, 7}, {1, 1, 1}, TurnY(1)));
        root->SetLocalTransform(JxMat4::Compose({0, HipHeight, 0}, {1, 1, 1}, HipTurn(0)));
        RQXBodyPart* const back = CreatePart("Back", root);
        CreatePart("Left", back);
        // A scaled part makes the rows of its matrix longer than 1, which is why CheckLastPose
        // normalises before it compares.
        CreatePart("Right", back)->SetScaling({2, 2, 2});
        if (Below(2) == 0)
            CreatePart("Tail", root);
        // CheckStance wants the character at the place of its root part, and the root has just
        // been lifted to the hips.
        character->AlignToRoot();
    }

    /// Bones are turned in their own axes.
    static JxQuat HipTurn(float angle)
    {
        // The quarter turn stands the bone so that row 2 of its matrix points up, as CheckStance
        // reads it. The angle then swings row 0 round the vertical and leaves row 2 where it is.
        JxQuat turn = JxQuat::FromAxisAngle(JxAxisX, std::numbers::pi_v<float> / 2);
        turn.MultiplyBy(TurnY(angle));
        return turn;
    }

    RQXKeyedAnimation* MakeWalk();
    RQXObjectAnimation* MakePart(RQXKeyedAnimation& animation, RQX3dEntity* entity);

    RQXKeyedAnimation* AnyAnimation(RQXCharacter& one)
    {
        // A character may have lost all its animations to others; the answer is then null, and
        // callers give up for this round.
        const int count = one.CharacterAnimationCount();
        return count > 0 ? static_cast<RQXKeyedAnimation*>(one.CharacterAnimationAt(Below(count))) : nullptr;
    }

    /// Whether it plays nothing that copies, files and states leave out.
    static bool PlaysPlainly(const RQXCharacter& one)
    {
        // Nothing playing counts as plain. A transition, or a merged animation that was never
        // added to the character, isn't listed and so doesn't.
        const auto isPlain = [&one](const QXAnimation* animation) {
            return animation == nullptr || IsListed(one, animation);
        };
        return one.SecondaryAnimationCount() == 0 && isPlain(one.GetActiveAnimation()) &&
               isPlain(one.GetNextAnimation());
    }
    static bool IsListed(const RQXCharacter& one, const QXAnimation* animation)
    {
        for (int i = 0; i < one.CharacterAnimationCount(); ++i) {
            if (one.CharacterAnimationAt(i) == animation)
                return true;
        }
        return false;
    }

    /// The animation that moves the root part now.
    static QXAnimation* MoverOf(const RQXCharacter& one)
    {
        // An animation that drives the root goes before the active one; null means that neither is
        // there.
        QXAnimation* const driving = one.GetRootPart()->GetDrivingAnimation();
        return driving != nullptr ? driving : one.GetActiveAnimation();
    }
    /// Whether the root part is turned as its mover has it. It isn't before the first step, or just after
    /// another one moved it.
    static bool IsTurnedByMover(const RQXCharacter& one)
    {
        QXAnimation* const mover = MoverOf(one);
        QXObjectAnimation* const way =
            mover != nullptr ? mover->FindAnimationForEntity(one.GetRootPart()) : nullptr;
        if (way == nullptr)
            return false;
        JxQuat turn;
        JxMat4 matrix;
        // The track is sampled at the mover's present frame and compared by row 0, which lies flat
        // and so shows a turn; row 2 points up at any angle.
        way->SampleRotation(mover->QueryFrame(), turn);
        turn.ToMatrix(matrix);
        return JxLengthVec3(matrix.GetRow(0) - one.GetRootPart()->GetLocalTransform().GetRow(0)) < 0.01f;
    }

    static JxVec3 PlaceOf(const RQXCharacter& one)
    {
        return one.GetRootPart()->GetWorldTransform().GetRow(3);
    }
    static std::vector<JxMat4> PoseOf(const RQXCharacter& one, bool inWorld = true)
    {
        // The order is that of the parts, so poses of a character and of its copy can be compared
        // entry by entry. Local matrices leave out where the character stands.
        std::vector<JxMat4> pose;
        for (int i = 0; i < one.PartCount(); ++i) {
            const RQXBodyPart& part = *one.PartAt(i);
            pose.push_back(inWorld ? part.GetWorldTransform() : part.GetLocalTransform());
        }
        return pose;
    }
    /// Between the two numbers that differ most.
    static float Difference(const std::vector<JxMat4>& a, const std::vector<JxMat4>& b)
    {
        EXPECT_EQ(a.size(), b.size());
        float largest = 0;
        // Unequal sizes are reported above, and the shorter list bounds the loop so that it stays
        // within both. In the inner loop k = 6 is row 1, column 2.
        for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i) {
            for (int k = 0; k < 16; ++k)
                largest = std::max(largest, std::abs(a[i][k / 4][k % 4] - b[i][k / 4][k % 4]));
        }
        return largest;
    }

    /// Where nothing is said, the character has been drawn since its last step.
    void Step(RQXCharacter& one, float elapsed, bool isSeen = true);
    void StepAndCheck(RQXCharacter& one, float elapsed);
    void CheckStance(const RQXCharacter& one);
    void CheckLamp(QXAnimation& animation);
    void CheckLastPose(const RQXCharacter& one, QXAnimation& ended);
    void AskForSomething(RQXCharacter& one);
    void ComparePlaying(RQXCharacter& one, RQXCharacter& other);
    void CheckTwin(RQXCharacter& one, RQXCharacter& twin);
    void Multiply(RQXCharacter& one);
    void GoOnFromFile(RQXCharacter& one);
    void Reset(RQXCharacter& one);
    void ChangeAnimations(RQXCharacter& one);

    // Declared before turns, because turns is initialised with Below, which draws from it.
    std::mt19937 random;
    bool turns;
    // Once set it stays so for the rest of the run, since a merged animation can be handed on or
    // played again much later.
    bool hasMerged = false; ///< those walk slower
    // Lives in the current context and is replaced with it in GoOnFromFile.
    RQX3dEntity* lamp;
    // Holds one to four characters: Multiply only destroys when there are more than three, and
    // loading leaves one. So picking from it needs no check for empty.
    std::vector<RQXCharacter*> crowd;
};

RQXObjectAnimation* RandomCharacter::MakePart(RQXKeyedAnimation& animation, RQX3dEntity* entity)
{
    RQXObjectAnimation* const part = CreateObjectAnimation(entity, entity->GetName());
    // The track gets the full length of its animation, so that a key at the last frame lies within
    // it.
    part->SetLength(animation.QueryLength());
    animation.AttachObjectAnimation(part);
    return part;
}

RQXKeyedAnimation* RandomCharacter::MakeWalk()
{
    // From 10 to 39 frames, so a step of 500 goes beyond any of them.
    const float length = static_cast<float>(10 + Below(30));
    RQXKeyedAnimation* const walk = CreateAnimation(length);
    walk->SetCharacter(nullptr);
    walk->LockToFrameRate(true, 1000);
    // Even with turns set this can come out as 0, and the flag below follows the actual angle and
    // not the setting.
    const float turn = turns ? Angle() : 0;
    walk->SetFlag16(turn != 0);
    // The lamp stands beside the character and comes first.
    MakePart(*walk, lamp)->InsertPositionKey(0, {static_cast<float>(Below(9)), 0, 0});
    for (int i = 0; i < character->PartCount(); ++i) {
        RQXBodyPart* const entity = character->PartAt(i);
        // A resting part has no track. Walks differ in which parts they move, so one can end and
        // leave a part that the next doesn't touch. The root has a track in each walk.
        if (entity != root && Below(3) == 0)
            continue; // rests
        RQXObjectAnimation* const part = MakePart(*walk, entity);
        if (entity != root) {
            part->InsertRotationKey(0, TurnY(Angle()));
            part->InsertRotationKey(length, TurnY(Angle()));
            continue;
        }
        // Walks start at different places but cover their length: start 12 and length 20 go from
        // 12 to 32. Taking the keys as places in the world would make the character jump between
        // two walks, and the distance checks would show it.
        const float start = static_cast<float>(Below(50));
        part->InsertPositionKey(0, {start, HipHeight, 0});
        part->InsertPositionKey(length, {start + length, HipHeight, 0});
        part->InsertRotationKey(0, HipTurn(0));
        part->InsertRotationKey(length, HipTurn(turn));
    }
    return walk;
}

void RandomCharacter::Step(RQXCharacter& one, float elapsed, bool isSeen)
{
    // The flag is only ever added here. An unseen step passes 0 twice and so changes no flags.
    one.ChangeRenderFlags(isSeen ? +QX3dRenderFlags::CharacterSeen : 0u, 0);
    one.ProcessAnimation(elapsed);
}

void RandomCharacter::CheckStance(const RQXCharacter& one)
{
    EXPECT_NEAR(PlaceOf(one).y, HipHeight, 0.01f);
    EXPECT_NEAR(one.GetRootPart()->GetWorldTransform().GetRow(2).y, 1, 1e-3f); // the axis that points up
    EXPECT_LT(JxLengthVec3(PlaceOf(one) - one.GetWorldTransform().GetRow(3)), 0.01f);
    // The lamp has no parent, so both matrices have to be equal to the last bit; it must not be
    // carried along with the body.
    EXPECT_EQ(lamp->GetWorldTransform(), lamp->GetLocalTransform());
}

void RandomCharacter::StepAndCheck(RQXCharacter& one, float elapsed)
{
    std::vector<std::vector<JxMat4>> others;
    // Taken before anything changes. The entry of the stepped character is skipped at the end.
    for (const RQXCharacter* other : crowd)
        others.push_back(PoseOf(*other));
    const int onTop = one.SecondaryAnimationCount();
    QXAnimation* const active = one.GetActiveAnimation();
    // The factor is 0, 0.25, 0.5, 0.75 or 1. It is set before the frame and the place are noted,
    // so that whatever it shifts isn't taken for movement of the step.
    if (active != nullptr && Below(3) == 0)
        active->SetMergeFactor(0.25f * static_cast<float>(Below(5))); // it goes on from where it is
    const QXAnimation* const mover = MoverOf(one);
    const bool isTurned =
        IsTurnedByMover(one) && IsListed(one, mover); // transitions turn as fast as they must
    const float frame = mover != nullptr ? mover->QueryFrame() : 0;
    // With an active and a next animation, nothing on top and a step no longer than the active
    // one, the time can pass from one to the other without a gap.
    const bool goesOn = active != nullptr && one.GetNextAnimation() != nullptr && onTop == 0 &&
                        elapsed <= active->QueryLength();
    const JxMat4 before = one.GetRootPart()->GetWorldTransform();
    Step(one, elapsed, Below(3) != 0);
    const JxMat4& after = one.GetRootPart()->GetWorldTransform();

    // One animation can cover at most the elapsed time. With two on top and a step of 3 the limit
    // is 6.01, with none on top it is 3.01.
    const JxVec3 way = after.GetRow(3) - before.GetRow(3);
    // Of several on top, one can end and another take the root over within a step.
    EXPECT_LE(JxLengthVec3(way), elapsed * static_cast<float>(std::max(onTop, 1)) + 0.01f);
    // What goes beyond the end of the next one, too, is lost.
    if (goesOn && !turns && !hasMerged && one.GetActiveAnimation()->QueryStep() < 1) {
        // Only straight walks are held to the full distance. On a curve the line between start and
        // end is shorter than the way walked.
        EXPECT_NEAR(JxLengthVec3(way), elapsed, 0.01f);
    }
    // The turn can be judged only if the same mover advanced by just the elapsed time. A loop, a
    // restart or a change of speed shows in its frame and is left out.
    if (isTurned && mover == MoverOf(one) && std::abs(mover->QueryFrame() - frame - elapsed) < 0.01f) {
        EXPECT_LE(JxLengthVec3(after.GetRow(0) - before.GetRow(0)), MostTurn * elapsed + 0.01f);
    }
    CheckStance(one);
    // An animation on top could move the lamp as well, so only the active one on its own is
    // compared.
    if (active != nullptr && active == one.GetActiveAnimation() && onTop == 0)
        CheckLamp(*active);
    if (active != nullptr && one.GetActiveAnimation() == nullptr && onTop == 0 && elapsed > 0)
        CheckLastPose(one, *active);
    for (std::size_t i = 0; i < crowd.size(); ++i) {
        if (crowd[i] != &one) {
            // Exact on purpose: the others were not stepped, so not even a rounding difference may
            // appear.
            EXPECT_EQ(PoseOf(*crowd[i]), others[i]);
        }
    }
}

/// The lamp isn't part of the body: it moves even while nobody sees the character.
void RandomCharacter::CheckLamp(QXAnimation& animation)
{
    QXObjectAnimation* const way = animation.FindAnimationForEntity(lamp);
    JxVec3 place;
    // An animation without a track or position keys for the lamp says nothing about it, and
    // nothing is checked.
    if (way != nullptr && way->SamplePosition(animation.QueryFrame(), place)) {
        EXPECT_LT(JxLengthVec3(lamp->GetWorldTransform().GetRow(3) - place), 0.01f);
    }
}

/// What nothing moves any more stands as the motion left it, whether anybody saw it or not.
void RandomCharacter::CheckLastPose(const RQXCharacter& one, QXAnimation& ended)
{
    for (int i = 0; i < one.PartCount(); ++i) {
        RQXBodyPart& part = *one.PartAt(i);
        QXObjectAnimation* const way = ended.FindAnimationForEntity(&part);
        JxQuat turn;
        QXAnimation* const active = one.GetActiveAnimation();
        // Left out are the root, parts the ended animation has no rotation for, and parts that the
        // new active one has taken over. The rest must stand as at the frame where it ended.
        if (&part == one.GetRootPart() || way == nullptr || !way->SampleRotation(ended.QueryFrame(), turn) ||
            (active != nullptr && active->FindAnimationForEntity(&part) != nullptr))
            continue;
        JxMat4 matrix;
        turn.ToMatrix(matrix);
        const JxVec3 axis = JxNormalizeVec3(part.GetLocalTransform().GetRow(0));
        EXPECT_LT(JxLengthVec3(axis - matrix.GetRow(0)), 0.01f) << part.GetName();
    }
}

void RandomCharacter::AskForSomething(RQXCharacter& one)
{
    RQXKeyedAnimation* const animation = AnyAnimation(one);
    if (animation == nullptr)
        return;
    const bool isOnTop = [&] {
        for (int i = 0; i < one.SecondaryAnimationCount(); ++i) {
            if (one.SecondaryAnimationAt(i) == animation)
                return true;
        }
        return false;
    }();
    const bool isMain = animation == one.GetActiveAnimation() || animation == one.GetNextAnimation();
    const JxMat4 before = one.GetRootPart()->GetWorldTransform();
    // Noted before the request, as the request can change the mover. Only a root that stands as
    // its mover has it can be expected to keep its turn.
    const bool isTurned =
        IsTurnedByMover(one) && MoverOf(one) == (isOnTop ? animation : one.GetActiveAnimation());
    QXAnimation* const active = one.GetActiveAnimation();
    const float frame = static_cast<float>(Below(10));
    const float length = static_cast<float>(Below(9));
    // One on top is stopped, and one that is active or next is asked for again. Otherwise 0 plays
    // it on top, 1 stops it though it isn't on top, and 2 to 4 make it the next one.
    switch (isOnTop ? 1 : isMain ? 2 : Below(5)) {
    case 0:
        one.PlaySecondaryAnimation(
            animation, frame,
            Any<std::uint32_t>({0, Secondary::Loop, Secondary::CountPlays, Secondary::Warp,
                                Secondary::Warp | Secondary::CountPlays}),
            length, 2);
        break;
    case 1:
        one.StopSecondaryAnimationEx(animation, Below(2) == 0, length);
        break;
    default:
        one.SetNextAnimationEx(
            animation,
            Any<std::uint32_t>({0, Transition::AtOnce, Transition::AfterActive, Transition::RestartWhenLate,
                                Transition::KeepSpeed | Transition::ToGivenFrame,
                                Transition::KeepSpeed | Transition::ToBestFrame,
                                Transition::KeepSpeed | Transition::ToSameStep}),
            length, frame);
    }
    // The request itself can end the active animation without any step, and the parts it moved
    // have to stay as it left them.
    if (active != nullptr && active != one.GetActiveAnimation() && one.SecondaryAnimationCount() == 0)
        CheckLastPose(one, *active);
    // A request takes no time, so it must not move the character, whatever flags it was given.
    EXPECT_LT(JxLengthVec3(PlaceOf(one) - before.GetRow(3)), 0.01f);
    if (isTurned && !IsListed(one, MoverOf(one))) { // a transition begins as it stands
        EXPECT_LT(JxLengthVec3(one.GetRootPart()->GetWorldTransform().GetRow(0) - before.GetRow(0)), 0.01f);
    }
    CheckStance(one);
}

/// Both are to go on alike.
void RandomCharacter::ComparePlaying(RQXCharacter& one, RQXCharacter& other)
{
    // Only the change of the distance between them counts, so the two needn't stand at the same
    // place.
    const JxVec3 between = PlaceOf(other) - PlaceOf(one);
    // The 0 shows the pose before time passes, 500 runs past the end of any walk, and the last 2
    // show what is left playing afterwards.
    for (const float elapsed : {0.0f, 3.0f, 7.0f, 500.0f, 2.0f}) {
        Step(one, elapsed);
        Step(other, elapsed);
        EXPECT_LT(JxLengthVec3(PlaceOf(other) - PlaceOf(one) - between), 0.01f);
        EXPECT_LT(Difference(PoseOf(one, false), PoseOf(other, false)), 0.01f);
    }
}

/// What was made from a character goes on as it does.
void RandomCharacter::CheckTwin(RQXCharacter& one, RQXCharacter& twin)
{
    if (PlaysPlainly(one))
        return ComparePlaying(one, twin);
    // With animations on top or no listed next one, nothing says where the twin has to be, so it
    // isn't compared.
    if (one.SecondaryAnimationCount() > 0 || !IsListed(one, one.GetNextAnimation()))
        return;
    // Without the transition, or what isn't listed, it is at what follows.
    float frame;
    one.GetWarpParameters(nullptr, nullptr, nullptr, nullptr, &frame);
    // A step of no time lets the twin take up the next animation without moving on from the frame
    // it begins at.
    Step(twin, 0);
    ASSERT_TRUE(twin.GetActiveAnimation());
    EXPECT_NEAR(twin.GetActiveAnimation()->QueryFrame(), frame, 0.01f);
}

void RandomCharacter::Multiply(RQXCharacter& one)
{
    if (crowd.size() > 3) {
        // This can be the very character passed in, so nothing may use it after this.
        context->DestroyObject(crowd.back());
        crowd.pop_back();
        return;
    }
    crowd.push_back(static_cast<RQXCharacter*>(context->CopyObject(&one)));
    CheckTwin(one, *crowd.back());
}

/// It, or a copy of it, is saved and loaded elsewhere. What was loaded lives on.
void RandomCharacter::GoOnFromFile(RQXCharacter& one)
{
    const TempFolder folder;
    // Either way the old context and all in it go at the end; saving a copy also tests that a copy
    // can be written.
    QXObject* const saved = Below(2) == 0 ? &one : context->CopyObject(&one);
    EXPECT_EQ(SaveObjects(folder.File("character.zko"), {saved, lamp}), 0);
    QXEngineContext* elsewhere = nullptr;
    QXNewContext(elsewhere, nullptr, nullptr);
    SceneFileReader(folder.File("character.zko")).LoadInto(*elsewhere);
    lamp = static_cast<RQX3dEntity*>(elsewhere->FindObjectByName("Lamp", QXClassIds::Entity3d));
    // One character went into the file, so the first in the list is the twin.
    auto* const twin =
        static_cast<RQXCharacter*>(elsewhere->ListObjectsOfClass(QXClassIds::Character, true)[0]);
    // Has to come before the old context is deleted, because the original still lives there.
    CheckTwin(one, *twin);
    // The other characters die with the old context, so the crowd starts again from the loaded
    // one.
    crowd = {twin};
    QXDeleteContext(context);
    context = elsewhere;
}

/// Captures the states, goes on with something else and sets them back, as scenes do it.
void RandomCharacter::Reset(RQXCharacter& one)
{
    if (!PlaysPlainly(one))
        return;
    // The same list serves for saving and for setting back, which pairs object i with state i.
    std::vector<QXObject*> objects{&one};
    for (int i = 0; i < one.PartCount(); ++i)
        objects.push_back(one.PartAt(i));
    for (int i = 0; i < one.CharacterAnimationCount(); ++i)
        objects.push_back(one.CharacterAnimationAt(i));
    std::vector<std::unique_ptr<QXChunk>> states;
    for (QXObject* object : objects)
        states.push_back(QXSaveObjectState(object, ~0u));

    // Gives the present pose and those after three steps, so a wrong frame or speed shows even if
    // the first pose is right.
    const auto play = [&] {
        std::vector<JxMat4> poses = PoseOf(one);
        for (const float elapsed : {0.0f, 4.0f, 9.0f}) {
            Step(one, elapsed);
            const std::vector<JxMat4> pose = PoseOf(one);
            poses.insert(poses.end(), pose.begin(), pose.end());
        }
        return poses;
    };
    // The states are already kept, so it does no harm that this moves the character on.
    const std::vector<JxMat4> expected = play();
    for (int i = 0; i < 5; ++i) {
        AskForSomething(one);
        Step(one, static_cast<float>(Below(12)));
    }
    for (std::size_t i = 0; i < objects.size(); ++i)
        QXLoadObjectState(objects[i], states[i].get());
    // What was started on top in between isn't in the states and has to be gone.
    EXPECT_EQ(one.SecondaryAnimationCount(), 0);
    EXPECT_LT(Difference(play(), expected), 0.01f);
}

void RandomCharacter::ChangeAnimations(RQXCharacter& one)
{
    RQXKeyedAnimation* const animation = AnyAnimation(one);
    if (animation == nullptr)
        return;
    switch (Below(3)) {
    case 0: {
        const JxVec3 before = PlaceOf(one);
        // The heir can be the same character. Without the removal, it takes an animation that the
        // giver still has.
        RQXCharacter* const heir = Any(crowd);
        if (Below(2) == 0)
            one.RemoveCharacterAnimation(animation);
        heir->AddCharacterAnimation(animation);
        EXPECT_LT(JxLengthVec3(PlaceOf(one) - before), 0.01f);
        break;
    }
    case 1:
        // Both can be the same animation, and no merged one may come back. Half of them are played
        // without being added, which is what PlaysPlainly looks for.
        if (QXAnimation* const merged = animation->MakeMergedAnimation(AnyAnimation(one), false)) {
            hasMerged = true;
            if (Below(2) == 0)
                one.AddCharacterAnimation(merged);
            one.SetNextAnimation(merged, Transition::KeepSpeed | Transition::ToGivenFrame, 5);
        }
        break;
    default:
        // At least two are left after destroying one. The destroyed one may be playing at the
        // time.
        if (one.CharacterAnimationCount() > 2)
            context->DestroyObject(animation);
    }
}

TEST_P(RandomCharacter, WalksAsFarAsItSteps)
{
    // Stops at the first round that fails, since later checks would only repeat what went wrong
    // there.
    for (int i = 0; i < 150 && !HasFailure(); ++i) {
        SCOPED_TRACE(i);
        RQXCharacter& one = *Any(crowd);
        // Of 17 numbers 0 to 3 have an action each, 4 to 7 ask for an animation and the other nine
        // step.
        switch (Below(17)) {
        case 0:
            Multiply(one);
            break;
        case 1:
            GoOnFromFile(one);
            break;
        case 2:
            Reset(one);
            break;
        case 3:
            ChangeAnimations(one);
            break;
        case 4:
        case 5:
        case 6:
        case 7:
            AskForSomething(one);
            break;
        default:
            StepAndCheck(one, Any<float>({0, 1, 2, 3, 7, 10, 500}));
        }
    }
}

// Forty seeds, 0 to 39, each with its own body, walks and order of actions.
INSTANTIATE_TEST_SUITE_P(Lives, RandomCharacter, testing::Range(0, 40));
} // namespace

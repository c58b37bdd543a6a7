/*
 * Plays animations on a character step by step and checks which one is active, at which frame, and
 * where the body parts are. The fixture's walk and run move the root by one unit a frame and a
 * frame lasts a millisecond, so elapsed time, frame and distance are the same number and
 * expectations can be added up by hand. A test requests an animation, then calls Step, which marks
 * the character as seen and lets it process the time. The first tests cover the main animation and
 * its transitions, the later ones the root's turns and secondary animations laid over single
 * parts.
 */
#include "tests/support/AnimationTest.h"

#include <cmath>
#include <numbers>

namespace {
using Transition = QXTransitionFlags;
using Secondary = QXSecondaryFlags;

/// A character with animations that move its root along x, one unit a frame. A millisecond is a frame.
class CharacterPlayer : public CharacterAnimationTest
{
protected:
    // The base class has made character and root by now, which CreateWalk needs.
    CharacterPlayer() : walk(CreateWalk(100)), run(CreateWalk(50)) {}

    RQXKeyedAnimation* CreateWalk(float length)
    {
        RQXKeyedAnimation* const animation = CreateAnimation(length);
        AddWay(*animation, root, {}, {length, 0, 0});
        // 1000 frames a second make a millisecond one frame.
        animation->LockToFrameRate(true, 1000);
        character->AddCharacterAnimation(animation);
        return animation;
    }

    void Play(RQXKeyedAnimation* animation, float frame)
    {
        character->SetNextAnimation(animation, 0, 0);
        // With nothing active, a request waits for the next step, and that step only starts the
        // animation at frame 0. The second step then leads to the wanted frame.
        Step(0);
        Step(frame);
    }

    /// One frame in which the character was drawn: all its parts move.
    void Step(float elapsed)
    {
        // Marked again for each step. A test that wants a frame out of view calls ProcessAnimation
        // directly.
        character->ChangeRenderFlags(QX3dRenderFlags::CharacterSeen, 0);
        character->ProcessAnimation(elapsed);
    }

    float RootX() const { return root->GetWorldTransform().GetRow(3).x; }

    RQXKeyedAnimation* walk;
    RQXKeyedAnimation* run;
};

TEST_F(CharacterPlayer, FollowsItsRootFromPlayToPlay)
{
    EXPECT_EQ(character->SetNextAnimation(walk, 0, 0), 0);
    EXPECT_EQ(character->GetActiveAnimation(), nullptr);
    Step(10);
    EXPECT_EQ(character->GetActiveAnimation(), walk);
    for (int i = 0; i < 49; ++i)
        Step(2);
    // The 49 steps of 2 make 98; the 10 of the first step only made walk active and are not
    // played.
    EXPECT_FLOAT_EQ(walk->QueryFrame(), 98);
    EXPECT_NEAR(RootX(), 98, 1e-3f);
    JxVec3 motion;
    character->EstimateRootMotion(1, &motion);
    EXPECT_NEAR(motion.x, 1, 1e-3f);

    // The next one begins where this one ends, behind by what the last step went too far.
    character->SetNextAnimation(run, Transition::AfterActive, 0);
    Step(5);
    EXPECT_EQ(character->GetActiveAnimation(), run);
    EXPECT_EQ(character->GetNextAnimation(), nullptr);
    // 98 + 5 is 3 beyond walk's end at 100, so run starts at 3 and the root stands at 100 + 3.
    EXPECT_NEAR(run->QueryFrame(), 3, 1e-4f);
    EXPECT_NEAR(RootX(), 103, 1e-3f);
    // The character itself travels with its root and doesn't stay where the animation began.
    EXPECT_NEAR(character->GetWorldTransform().GetRow(3).x, RootX(), 1e-3f);
    EXPECT_EQ(run->QueryFlagWord() & QXAnimationFlags::LevelOfDetail, 0u);

    // Backwards, into the end of the next.
    character->SetNextAnimation(walk, Transition::AfterActive, 0);
    Step(-5);
    EXPECT_EQ(character->GetActiveAnimation(), walk);
    // From frame 3 back by 5 is 2 before run's start, which is frame 98 of walk.
    EXPECT_FLOAT_EQ(walk->QueryFrame(), 98);
    EXPECT_NEAR(RootX(), 98, 1e-3f);
}

TEST_F(CharacterPlayer, StaysAtTheEndOfAnAnimationThatCannotBeLeft)
{
    walk->SetFlag4(false);
    // 50 beyond the end and with nothing to follow, walk neither starts over nor stops being
    // active.
    Play(walk, 150);
    EXPECT_EQ(character->GetActiveAnimation(), walk);
    EXPECT_EQ(walk->QueryStep(), 1);
    character->SetNextAnimation(run, Transition::AfterActive, 0);
    Step(1);
    EXPECT_EQ(character->GetActiveAnimation(), run);
    // Run begins at its frame 0: the time spent waiting at the end isn't made up for.
    EXPECT_NEAR(RootX(), 100, 1e-3f);
}

TEST_F(CharacterPlayer, ChangesAsTheFlagsSay)
{
    constexpr std::uint32_t warp = 0x2;
    // How walk is left for run, or begun again; what is active and what follows then.
    const struct
    {
        std::uint32_t flags;
        float frame;
        bool interruptible, again;
        const char *active, *next;
    } cases[] = {
        {Transition::AtOnce, 50, true, false, "run", ""},
        {Transition::AtOnce, 50, false, false, "walk", "run"},
        {0, 0, true, false, "run", ""},
        {Transition::AfterActive, 0, true, false, "walk", "run"},
        {Transition::AfterActive | warp, 50, true, false, "walk", "run"},
        {Transition::RestartWhenLate, 50, true, true, "walk", "walk"},
        {Transition::RestartWhenLate, 20, true, true, "walk", ""},
        {warp, 0, true, false, "warper", "run"},
        {warp, 50, true, false, "warper", "run"},
        {warp, 50, false, false, "walk", ""},
        {warp, 100, false, false, "warper", "run"},
        {warp, 50, true, true, "walk", "walk"},
        {warp, 50, false, true, "walk", ""},
        {Transition::OwnOfAnimation, 50, true, false, "warper", "run"},
    };
    // These bits count only in the last case, where the request leaves the choice to the
    // animation. In the others run has them as well, and the flags of the request win.
    run->SetTransitionModeBits(warp);
    const auto nameOf = [this](const QXAnimation* animation) -> std::string {
        return animation == walk                     ? "walk"
               : animation == run                    ? "run"
               : animation == character->GetWarper() ? "warper"
                                                     : "";
    };
    for (const auto& [flags, frame, interruptible, again, active, next] : cases) {
        // Otherwise Play would itself go through a transition from what the last case left active.
        character->SetActiveAnimation(nullptr);
        walk->SetFlag4(interruptible);
        Play(walk, frame);
        // Even a request that is dropped returns 0.
        EXPECT_EQ(character->SetNextAnimation(again ? walk : run, flags, 10), 0);
        EXPECT_EQ(nameOf(character->GetActiveAnimation()), active) << flags << " at " << frame;
        EXPECT_EQ(nameOf(character->GetNextAnimation()), next) << flags << " at " << frame;
        // Takes back what is still queued, so that it can't follow in the next case.
        character->SetNextAnimation(nullptr, 0, 0);
    }
    auto* const stranger = Create<RQXKeyedAnimation>(QXClassIds::KeyedAnimation);
    // An animation that was never added to the character is refused.
    EXPECT_EQ(character->SetNextAnimation(stranger, 0, 0), -1);
}

TEST_F(CharacterPlayer, WarpsIntoAFrameOfTheNextAnimation)
{
    Play(walk, 50);
    // A transition of 10 frames that ends in frame 20 of run.
    character->SetNextAnimationEx(run, 0x2, 10, 20);
    std::uint32_t flags;
    QXAnimation *source, *destination;
    float sourceFrame, destinationFrame;
    character->GetWarpParameters(&flags, &source, &sourceFrame, &destination, &destinationFrame);
    EXPECT_EQ(flags, 0x2u);
    EXPECT_EQ(source, walk);
    EXPECT_FLOAT_EQ(sourceFrame, 50);
    EXPECT_EQ(destination, run);
    EXPECT_EQ(destinationFrame, 20);
    // The warper's tracks are made anew by the character, so they must not get into files.
    for (int i = 0; i < character->GetWarper()->CountObjectAnimations(); ++i)
        EXPECT_TRUE(
            character->GetWarper()->FetchObjectAnimation(i)->HasObjectFlags(QXObjectFlags::NeverSaved));
    Step(5);
    EXPECT_EQ(character->GetActiveAnimation(), character->GetWarper());
    Step(8);
    EXPECT_EQ(character->GetActiveAnimation(), run);
    // 5 + 8 is 3 more than the 10 frames of the transition, and run goes on at 20 + 3.
    EXPECT_FLOAT_EQ(run->QueryFrame(), 23);
}

TEST_F(CharacterPlayer, ComesDownAgainWhenItGoesOnWithItsSpeed)
{
    // Hips that go up and down at each step, a jump, and a gentle slope.
    constexpr float hips = 100;
    const auto addHeights = [&](RQXKeyedAnimation& animation, float up, float end) {
        QXObjectAnimation& way = *animation.FetchObjectAnimation(0);
        // The keys of CreateWalk have to go first, or they would stay between the new ones and
        // flatten the curve.
        way.DropControllerOfType(QXControllerChannel::Position);
        const float length = animation.QueryLength();
        for (const auto& [part, height] : {std::pair{0.0f, 0.0f}, {0.5f, up}, {1.0f, end}})
            way.InsertPositionKey(length * part, {length * part, hips + height, 0});
    };
    const auto heightOf = [&] { return root->GetWorldTransform().GetRow(3).y; };
    RQXKeyedAnimation* const slope = CreateWalk(30);
    addHeights(*walk, 4, 0);
    addHeights(*run, 60, 0);
    addHeights(*slope, 0.85f, 1.7f);
    Play(walk, 0);
    const float floor = heightOf();
    const auto goOn = [&](RQXKeyedAnimation* animation) {
        EXPECT_EQ(
            character->SetNextAnimation(animation, Transition::ToGivenFrame | Transition::KeepSpeed, 10), 0);
        // Steps of one frame stop right where the animation takes over, so that hardly any of its
        // own rise gets into the height.
        while (character->GetActiveAnimation() != animation)
            Step(1);
    };
    for (int i = 0; i < 20; ++i) {
        // Each change starts from another height: after 19 frames run is 60 * 19 / 25 = 45.6 above
        // the floor. Height left over from a transition would add up over the 20 changes.
        Step(static_cast<float>(i));
        goOn(i % 2 == 0 ? run : walk);
        // The tolerance is well below the 2.4 that run rises in its first frame.
        EXPECT_NEAR(heightOf(), floor, 0.1f) << i;
    }

    // The slope leads on up, also during the transitions.
    goOn(slope);
    const float start = heightOf();
    for (int i = 0; i < 5; ++i) {
        // Half the slope lifts the root by 0.85. Five rounds alone give 4.25, and the transitions
        // have to add to that, not take it back.
        Step(15);
        goOn(walk);
        goOn(slope);
    }
    EXPECT_GT(heightOf(), start + 5 * 0.85f);
}

TEST_F(CharacterPlayer, TurnsWithItsRoot)
{
    AddTurn(*run, root, 0, 1);
    run->SetFlag16(true);
    // Index 0 is the way that CreateWalk attached before the turn, so the root now only turns.
    run->DetachObjectAnimation(run->FetchObjectAnimation(0));
    Play(run, 25);
    const JxMat4 before = root->GetWorldTransform();
    character->AlignToRoot();
    // Half of a turn by 1 is an angle of 0.5, and the quaternion holds the sine of half of that.
    EXPECT_NEAR(JxQuat::FromMatrix(character->GetWorldTransform()).y, std::sin(0.25f), 1e-5f);
    // The character turns under its root, whose place in the world must not change.
    for (int row = 0; row < 4; ++row)
        EXPECT_LT(JxLengthVec3(root->GetWorldTransform().GetRow(row) - before.GetRow(row)), 1e-5f);
}

TEST_F(CharacterPlayer, WalksAroundASquare)
{
    // Each play leads along one side, and into the next direction. The hips are turned in their own axes.
    const auto hips = [](float angle) {
        JxQuat turn = JxQuat::FromAxisAngle(JxAxisX, std::numbers::pi_v<float> / 2);
        turn.MultiplyBy(TurnY(angle));
        return turn;
    };
    QXObjectAnimation& way = *walk->FetchObjectAnimation(0);
    way.InsertRotationKey(0, hips(0));
    way.InsertRotationKey(90, hips(0));
    // The quarter turn happens in the last 10 frames, and the next play must carry on in the
    // direction reached there.
    way.InsertRotationKey(100, hips(std::numbers::pi_v<float> / 2));
    walk->SetFlag16(true);
    Play(walk, 0);
    const JxMat4 start = root->GetWorldTransform();
    for (int i = 1; i <= 400; ++i) {
        // Asked for at each step, so a successor is there whenever the play ends; asking again
        // must not disturb the one that runs.
        character->SetNextAnimation(walk, Transition::AfterActive, 0);
        const JxVec3 before = root->GetWorldTransform().GetRow(3);
        Step(1);
        // Holds across the joints between plays as well: no step may jump or stand still.
        EXPECT_NEAR(JxLengthVec3(root->GetWorldTransform().GetRow(3) - before), 1, 1e-3f);
        if (i == 200) {
            // Two sides of 100 at a right angle leave a diagonal of 100 times the root of 2.
            EXPECT_NEAR(JxLengthVec3(root->GetWorldTransform().GetRow(3) - start.GetRow(3)), 141.42f, 0.1f);
        }
    }
    // Four quarter turns and four sides later, place and direction are those of the start.
    for (int row = 0; row < 4; ++row)
        EXPECT_LT(JxLengthVec3(root->GetWorldTransform().GetRow(row) - start.GetRow(row)), 0.01f);
}

TEST_F(CharacterPlayer, PlaysSecondaryAnimationsOnTop)
{
    RQXBodyPart* const arm = CreatePart("Arm", root);
    RQXKeyedAnimation* const wave = CreateAnimation(10);
    AddWay(*wave, arm, {}, {0, 10, 0});
    wave->LockToFrameRate(true, 1000);
    character->AddCharacterAnimation(wave);
    // Walk holds the arm at 0, so any height comes from the wave.
    AddWay(*walk, arm, {}, {});
    Play(walk, 1);

    // After each step of 6 frames, how high the arm is; below 0 when the animation is over.
    const struct
    {
        std::uint32_t flags;
        int plays;
        std::vector<float> heights;
    } cases[] = {
        {0, 0, {6, -1}},
        {Secondary::Loop, 0, {6, 2, 8, 4}},
        {Secondary::StayAtEnd, 0, {6, 10, 10}},
        {Secondary::CountPlays, 2, {6, 2, 8, -1}},
        {Secondary::CountPlays | Secondary::StayAtEnd, 2, {6, 2, 8, 10, 10}},
    };
    for (const auto& [flags, plays, heights] : cases) {
        EXPECT_EQ(character->PlaySecondaryAnimation(wave, 0, flags, 0, plays), 0);
        // Playing it twice must not list it twice.
        EXPECT_EQ(character->PlaySecondaryAnimation(wave, 0, flags, 0, plays), 0);
        EXPECT_EQ(character->SecondaryAnimationCount(), 1);
        EXPECT_EQ(character->SecondaryAnimationAt(0), wave);
        for (const float height : heights) {
            Step(6);
            // The comparison gives 1 or 0, which is just the count expected.
            EXPECT_EQ(character->SecondaryAnimationCount(), height >= 0) << flags;
            if (height >= 0) {
                EXPECT_NEAR(arm->GetLocalTransform().GetRow(3).y, height, 1e-4f) << flags;
            }
        }
        character->FlushSecondaryAnimations();
        EXPECT_EQ(arm->GetDrivingAnimation(), nullptr);
        Play(walk, 1);
    }

    // One that is to follow the active one plays on until then.
    character->PlaySecondaryAnimation(wave, 0, Secondary::Loop, 0, 0);
    Step(6);
    character->SetNextAnimation(wave, Transition::AfterActive, 0);
    Step(2);
    // 6 + 2: the request leaves the wave running on top, without a start from 0.
    EXPECT_NEAR(arm->GetLocalTransform().GetRow(3).y, 8, 1e-4f);
}

TEST_F(CharacterPlayer, SecondaryAnimationsLeadBackIntoTheActiveOne)
{
    RQXBodyPart* const arm = CreatePart("Arm", root);
    RQXKeyedAnimation* const wave = CreateAnimation(10);
    AddWay(*wave, arm, {0, 10, 0}, {0, 10, 0});
    wave->LockToFrameRate(true, 1000);
    character->AddCharacterAnimation(wave);
    AddWay(*walk, arm, {}, {});
    Play(walk, 1);

    character->PlaySecondaryAnimation(wave, 0, Secondary::Warp, 4, 0);
    // The arm goes from walk's 0 to the wave's 10 in 4 frames, so 2 of them make 5. The 3 after
    // that go beyond the transition.
    Step(2);
    EXPECT_NEAR(arm->GetLocalTransform().GetRow(3).y, 5, 1e-4f);
    Step(3);
    EXPECT_NEAR(arm->GetLocalTransform().GetRow(3).y, 10, 1e-4f);
    Step(10); // into the way back
    // The way back takes 4 frames as well: 2 bring the arm to half height, and 3 more are enough
    // to end it.
    Step(2);
    EXPECT_NEAR(arm->GetLocalTransform().GetRow(3).y, 5, 1e-4f);
    Step(3);
    EXPECT_EQ(character->SecondaryAnimationCount(), 0);
    Step(1);
    EXPECT_EQ(arm->GetLocalTransform().GetRow(3).y, 0);
    // Also the root, which only the way back moved.
    EXPECT_EQ(root->GetDrivingAnimation(), nullptr);

    // Stopped, with a way back and without one; and one that is gone.
    for (const bool warp : {true, false}) {
        character->PlaySecondaryAnimation(wave, 0, Secondary::Loop, 0, 0);
        EXPECT_EQ(character->StopSecondaryAnimationEx(wave, warp, 4), 0);
        // With a way back it stays listed until its 4 frames are over, which the step of 5 sees
        // to. Without one it is gone at once.
        EXPECT_EQ(character->SecondaryAnimationCount(), warp);
        Step(5);
        EXPECT_EQ(character->SecondaryAnimationCount(), 0);
    }
    character->PlaySecondaryAnimation(wave, 0, Secondary::Loop, 0, 0);
    context->DestroyObject(wave);
    EXPECT_EQ(character->SecondaryAnimationCount(), 0);
}

TEST_F(CharacterPlayer, SecondaryAnimationsGoOnFromEachOther)
{
    // The arm mirrors the other one.
    RQXBodyPart* const arm = CreatePart("Arm", root);
    const auto addPose = [&](RQXKeyedAnimation& animation, float angle) {
        RQXObjectAnimation* const pose = AddTurn(animation, arm, angle, angle);
        pose->InsertPositionKey(0, {angle, 2, 0});
        pose->InsertScaleKey(0, {-1, 1, 1});
    };
    addPose(*walk, 0);
    RQXKeyedAnimation* const gestures[] = {CreateAnimation(20), CreateAnimation(20)};
    for (RQXKeyedAnimation* const gesture : gestures) {
        addPose(*gesture, gesture == gestures[0] ? 1.0f : -1.0f);
        gesture->LockToFrameRate(true, 1000);
        character->AddCharacterAnimation(gesture);
    }
    Play(walk, 1);
    const auto angleOf = [&] {
        // Row 2 is the z axis, which the mirroring of x leaves alone. Its length shows that no
        // blend squeezes the arm.
        const JxVec3 axis = arm->GetLocalTransform().GetRow(2);
        EXPECT_NEAR(JxLengthVec3(axis), 1, 1e-4f);
        return std::atan2(-axis.x, axis.z);
    };
    float angle = 0, place = 0;
    for (int change = 0; change < 4; ++change) {
        character->PlaySecondaryAnimation(gestures[change % 2], 0, Secondary::Warp | Secondary::Loop, 10, 0);
        for (int i = 0; i < 15; ++i) {
            Step(1);
            // An even blend from 1 to -1 over 10 frames moves 0.2 a frame, while a jump to the new
            // pose or back to the body's would be 1 or more.
            EXPECT_NEAR(angleOf(), angle, 0.3f) << i;
            EXPECT_NEAR(arm->GetLocalTransform().GetRow(3).x, place, 0.3f) << i;
            angle = angleOf();
            place = arm->GetLocalTransform().GetRow(3).x;
        }
        // After 10 of the 15 frames the transition is over and the gesture holds its own angle.
        EXPECT_NEAR(angle, change % 2 == 0 ? 1 : -1, 1e-4f);
        character->StopSecondaryAnimationEx(gestures[change % 2], true, 10);
        // One frame into the way back the next gesture takes over, from about 0.9 and not from 1.
        // Its first frame is compared with the 1 from before: 0.1 and 0.19 make 0.29, just within
        // the tolerance.
        Step(1);
    }

    // Out of view the arm rests: the first gesture begins where the body's animation has it.
    character->FlushSecondaryAnimations();
    // Called without the flag that Step sets, so this frame counts as unseen.
    character->ProcessAnimation(1);
    arm->SetLocalTransform(JxMat4::Compose({0, 2, 0}, {1, 1, 1}, TurnY(2)));
    character->PlaySecondaryAnimation(gestures[0], 0, Secondary::Warp, 10, 0);
    // No step lies between, so the call itself replaces the angle of 2 set by hand with the 0 of
    // walk.
    EXPECT_NEAR(angleOf(), 0, 1e-4f);
}
} // namespace

/*
 * Plays keyed animations on a test character and checks the places, angles and saved states that
 * come out. The usual path is to create an animation, attach object animations for the root and
 * some parts, move it to a step or a frame, and read the transforms of the entities it drives. A
 * step runs from 0 to 1 over the length, a frame from 0 to the length. Animations within a test
 * drive the same entities, so what one move leaves behind is still there at the next, and some
 * checks reset or reuse it on purpose.
 */
#include "Sources/files/QXFile.h"
#include "Sources/managers/QXVariableManager.h"
#include "Sources/objects/QXObjectIdList.h"
#include "Sources/objects/QXObjectState.h"
#include "tests/mathlib/RandomMath.h"
#include "tests/support/AnimationTest.h"
#include "tests/support/ChunkSections.h"
#include "tests/support/SceneFileReader.h"
#include "tests/support/TempFolder.h"

#include <cmath>

namespace {
using RQXKeyedAnimationTest = CharacterAnimationTest;

// As a mask with all bits set it leaves no section out of a saved state.
constexpr std::uint32_t WholeState = ~0u;

// Row 3 of a transform holds the translation. It is the local one, so a part's place is relative
// to its parent and doesn't show how far the root has gone.
JxVec3 PlaceOf(const RQX3dEntity* entity)
{
    return entity->GetLocalTransform().GetRow(3);
}

// A turn by a about the Y axis has y = sin(a/2) and w = cos(a/2) in its quaternion, so twice their
// arctangent gives a back with its sign. This holds just for turns about Y, which is enough for
// the turns checked here.
float AngleOf(const RQX3dEntity* entity)
{
    const JxQuat rotation = JxQuat::FromMatrix(entity->GetLocalTransform());
    return 2 * std::atan2(rotation.y, rotation.w);
}
} // namespace

TEST_F(RQXKeyedAnimationTest, StepsWithinItsLength)
{
    RQXKeyedAnimation* const animation = CreateAnimation(100);
    AddWay(*animation, root, {0, 0, 0}, {100, 0, 0});
    // Steps outside 0 to 1 are clamped: 1.7 becomes 1 and -1 becomes 0. The way is 100 long over
    // 100 frames, so the root's x is also the frame number.
    const struct
    {
        float step, reached;
    } cases[] = {{1.7f, 1}, {-1, 0}, {0.5f, 0.5f}};
    for (const auto& [step, reached] : cases) {
        animation->MoveToStep(step);
        EXPECT_EQ(animation->QueryStep(), reached);
        EXPECT_EQ(PlaceOf(root).x, 100 * reached);
    }
    // The animation stands at frame 50 after the last case. Locked to 30 frames per second, 40 ms
    // are 40 * 30 / 1000 = 1.2 frames, hence 51.2. Unlocked, a call goes on by one whole frame,
    // however long the time. Computing the next frame doesn't move the animation, so both calls
    // count from 50.
    animation->LockToFrameRate(true, 30);
    EXPECT_FLOAT_EQ(animation->ComputeNextFrame(40), 51.2f);
    animation->LockToFrameRate(false, 30);
    EXPECT_EQ(animation->ComputeNextFrame(40), 51);
    animation->MoveToFrame(25);
    EXPECT_EQ(PlaceOf(root).x, 25);
    // With no length there is nothing to divide the frame by, and the step has to come out as 0
    // instead of infinity or NaN.
    animation->ResizeLength(0);
    animation->MoveToFrame(25);
    EXPECT_EQ(animation->QueryStep(), 0);
}

TEST_F(RQXKeyedAnimationTest, PartsAreAsLongAsTheWhole)
{
    RQXKeyedAnimation* const animation = CreateAnimation(40);
    RQXObjectAnimation* const way = AddWay(*animation, root, {}, {40, 0, 0});
    animation->MoveToFrame(10);
    EXPECT_EQ(PlaceOf(root).x, 10);

    // One that has a length of its own plays through it in the same time.
    RQXBodyPart* const arm = CreatePart("Arm", root);
    // Its own length of 100 is mapped onto the 40 frames of the whole: frame 10 is step 0.25,
    // which is frame 25 of the wave and so x = 25.
    RQXObjectAnimation* const wave = CreateObjectAnimation(arm);
    wave->SetLength(100);
    wave->InsertPositionKey(0, {});
    wave->InsertPositionKey(100, {100, 0, 0});
    animation->AttachObjectAnimation(wave);
    animation->MoveToFrame(10);
    EXPECT_EQ(PlaceOf(arm).x, 25);

    // The reset keeps the way in the animation but the test gives it an entity and keys anew. The
    // new keys go twice as far, so frame 10 gives 20, where the old ones would give 10.
    animation->ResetObjectAnimations();
    way->SetEntity(root);
    way->InsertPositionKey(0, {});
    way->InsertPositionKey(40, {80, 0, 0});
    animation->MoveToFrame(10);
    EXPECT_EQ(PlaceOf(root).x, 20);
}

TEST_F(RQXKeyedAnimationTest, CutsForEverythingInTheSamePicture)
{
    constexpr float Length = 3000;
    // The jump of 10 units is squeezed into this fraction of a frame. It can't be much smaller, as
    // floats between 2048 and 4096 are 1/4096 apart and the two keys must stay distinct up to
    // frame 3000.
    constexpr float Tick = 1 / 160.0f;
    RQXKeyedAnimation* const animation = CreateAnimation(Length);
    RQX3dEntity* const stepping = CreateEntity();
    RQX3dEntity* const sampled = CreateEntity();
    RQXObjectAnimation* const steps = AddWay(*animation, stepping, {0, 0, 0}, {0, 0, 0});
    RQXObjectAnimation* const samples = AddWay(*animation, sampled, {0, 0, 0}, {0, 0, 0});
    QXAnimController* const cuts = steps->MakeController(QXControllerType::BezierPosition);
    // Both entities jump by 10 every 50 frames. One has step keys that hold their value until the
    // next key; the other has sampled keys, with an extra one just before each jump that still
    // holds the old place.
    for (float frame = 0; frame <= Length; frame += 50) {
        const float place = frame / 5;
        QXBezierVectorKey key(frame, {place, 0, 0});
        key.inMode = key.outMode = QXTangentMode::Step;
        cuts->InsertKey(&key);
        if (frame > 0)
            samples->InsertPositionKey(frame - Tick, {place - 10, 0, 0});
        samples->InsertPositionKey(frame, {place, 0, 0});
    }
    // A frame that gets rounded to just below a jump would land on the steep ramp of the sampled
    // keys, which climbs 1600 units per frame. Being off by 1/4096 of a frame there already makes
    // 0.39 units, far more than the tolerance, so the loop finds cuts that the two entities would
    // show in different pictures.
    for (const float rate : {25.0f, 30.0f, 60.0f}) {
        animation->MoveToStep(0);
        while (animation->QueryStep() < 1) {
            animation->MoveToFrame(animation->ComputeNextFrame(1000 / rate));
            ASSERT_NEAR(PlaceOf(sampled).x, PlaceOf(stepping).x, 0.01f)
                << animation->QueryFrame() << " at " << rate;
        }
    }
}

TEST_F(RQXKeyedAnimationTest, MovesThePartsThatMatterMostAtALowLevelOfDetail)
{
    RQXKeyedAnimation* const animation = CreateAnimation();
    std::vector<RQXBodyPart*> parts;
    // Each part goes one unit further than the one before, from 1 to 8, which gives them a clear
    // ranking. Floor and root go least of all, yet they come first, so their rank depends on their
    // role and not on their way.
    for (int i = 0; i < 8; ++i) {
        parts.push_back(CreatePart("Part", root));
        AddWay(*animation, parts.back(), {0, 0, 0}, {static_cast<float>(1 + i), 0, 0});
    }
    RQXBodyPart* const floor = CreatePart("FloorRef", root);
    AddWay(*animation, floor, {0, 0, 0}, {0.5f, 0, 0});
    AddWay(*animation, root, {0, 0, 0}, {0.25f, 0, 0});
    // What moves before the last so many parts do.
    const struct
    {
        bool usesLevel, hasFloor, isSeen;
        float level;
        int moved;
    } cases[] = {
        {false, true, false, 0, 10}, {true, true, true, 0.5f, 6}, {true, true, false, 0.5f, 2},
        {true, false, false, 1, 1},  {true, true, true, 1, 10},   {true, true, true, -3, 2},
    };
    for (const auto& [usesLevel, hasFloor, isSeen, level, moved] : cases) {
        animation->SetFlagWord(usesLevel * QXAnimationFlags::LevelOfDetail);
        character->SetFloorReference(hasFloor ? floor : nullptr);
        // One argument holds the flag and the other is 0, so the flag is either added or removed
        // and nothing of the previous case remains.
        character->ChangeRenderFlags(isSeen * QX3dRenderFlags::CharacterSeen,
                                     !isSeen * QX3dRenderFlags::CharacterSeen);
        character->SetAnimationLevel(level);
        // This is the expected ranking: root, floor, then the parts from the longest way to the
        // shortest. Setting them all back to identity matters, as a place left by the previous
        // case would look like a move.
        std::vector<RQXBodyPart*> order{root, floor};
        order.insert(order.end(), parts.rbegin(), parts.rend());
        for (RQXBodyPart* part : order)
            part->SetLocalTransform(JxIdentityMatrix);
        animation->MoveToStep(1);
        for (int i = 0; i < 10; ++i)
            EXPECT_EQ(PlaceOf(order[i]).x != 0, i < moved) << i << " of " << moved;
    }
}

TEST_F(RQXKeyedAnimationTest, CanKeepTheOrderOfItsList)
{
    // Without sorting, the leg's longer way doesn't put it before the arm. Root and floor
    // reference still go to the front, although they are added last.
    context->GetVariableManager()->SetIntValue("QX2_3D/DisableAnimationSorting", 1);
    RQXKeyedAnimation* const animation = CreateAnimation();
    RQXBodyPart* const floor = CreatePart("FloorRef", root);
    character->SetFloorReference(floor);
    RQXObjectAnimation* const arm = AddWay(*animation, CreatePart("Arm", root), {}, {1, 0, 0});
    RQXObjectAnimation* const leg = AddWay(*animation, CreatePart("Leg", root), {}, {9, 0, 0});
    // Two object animations for the same entity show that equals keep the order in which they were
    // added. The braces guarantee that the first is added first.
    RQXObjectAnimation* const floors[] = {AddWay(*animation, floor, {}, {}),
                                          AddWay(*animation, floor, {}, {})};
    RQXObjectAnimation* const roots[] = {AddWay(*animation, root, {}, {}), AddWay(*animation, root, {}, {})};
    animation->MoveToStep(0);
    const RQXObjectAnimation* const expected[] = {roots[0], roots[1], floors[0], floors[1], arm, leg};
    ASSERT_EQ(animation->CountObjectAnimations(), 6);
    for (int i = 0; i < 6; ++i)
        EXPECT_EQ(animation->FetchObjectAnimation(i), expected[i]) << i;
    EXPECT_FALSE(animation->FetchObjectAnimation(6));
}

TEST_F(RQXKeyedAnimationTest, CountsTheWayOfTheRootFromAFrame)
{
    RQXKeyedAnimation* const animation = CreateAnimation();
    RQXBodyPart* const arm = CreatePart("Arm", root);
    AddWay(*animation, arm, {0, 0, 0}, {0, 10, 0});
    AddWay(*animation, root, {5, 0, 0}, {15, 0, 0});
    EXPECT_EQ(animation->FindRootEntity(), root);
    character->SetWorldTransform(JxMat4::Compose({0, 0, 100}, {1, 1, 1}, {}));
    // The root's way at the reference frame is taken off. At frame 2 it is at 7 and at frame 5 at
    // 10, which leaves 3. The character's own place of z = 100 appears just in world space, and
    // the arm's way of 5 isn't shifted.
    animation->SetRootReferenceFrame(2);
    animation->MoveToFrame(5);
    EXPECT_EQ(PlaceOf(root), (JxVec3{3, 0, 0}));
    EXPECT_EQ(arm->GetWorldTransform().GetRow(3), (JxVec3{3, 5, 100}));

    // The offset goes through files, and through states with and without those of the object animations.
    const auto frameZeroOf = [&](RQXKeyedAnimation* loaded) {
        loaded->MoveToFrame(0);
        return PlaceOf(loaded->FindRootEntity()).x;
    };
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(animation, WholeState);
    // Another reference frame changes the offset, so that the value of -2 afterwards (5 at frame 0
    // less 7 at frame 2) can come from nowhere but the loaded state.
    animation->SetRootReferenceFrame(0);
    EXPECT_EQ(frameZeroOf(animation), 0);
    EXPECT_EQ(animation->LoadState(state.get(), nullptr), 0);
    EXPECT_EQ(animation->FindAnimationForEntity(nullptr), nullptr);
    EXPECT_EQ(frameZeroOf(animation), -2);

    const TempFolder folder;
    QXObjectIdList list;
    list.AppendObject(animation);
    QXSceneFile file(context);
    EXPECT_EQ(file.BeginSave(folder.File("scene.zko").c_str(), WholeState), 0);
    // The list names the animation alone. That two object animations come back shows that saving
    // it takes them along.
    file.AddObjects(list, WholeState);
    EXPECT_EQ(file.CompleteSave(), 0);
    RQXKeyedAnimation* loaded = nullptr;
    for (QXObject* object : SceneFileReader(folder.File("scene.zko")).LoadInto(*context))
        if (object->ClassId() == QXClassIds::KeyedAnimation)
            loaded = static_cast<RQXKeyedAnimation*>(object);
    ASSERT_TRUE(loaded);
    ASSERT_EQ(loaded->CountObjectAnimations(), 2);
    EXPECT_EQ(loaded->QueryRootOffset(), animation->QueryRootOffset());
    // The loaded part must point to its new owner, as the original animation still lives in the
    // same context.
    EXPECT_EQ(loaded->FetchObjectAnimation(0)->FetchKeyedAnimation(), loaded);
}

TEST_F(RQXKeyedAnimationTest, LeadsFromOneAnimationIntoAnother)
{
    RQXBodyPart* const arm = CreatePart("Arm", root);
    RQXBodyPart* const leg = CreatePart("Leg", root);
    RQXKeyedAnimation* const walk = CreateAnimation(10);
    AddWay(*walk, root, {0, 0, 0}, {10, 0, 0});
    AddTurn(*walk, arm, 0, 1);
    RQXKeyedAnimation* const run = CreateAnimation(20);
    AddWay(*run, root, {0, 4, 0}, {0, 4, 0});
    AddTurn(*run, arm, -1, -1);
    AddTurn(*run, leg, 1, 1);
    // The negative rate checks that the transition gets 25, the magnitude, and not -25.
    run->LockToFrameRate(true, -25);
    walk->MoveToStep(0.5f);

    // Out of an animation, then out of the running transition itself.
    RQXKeyedAnimation* const transition = CreateAnimation();
    const struct
    {
        RQXKeyedAnimation* from;
        float length, startX, startAngle;
    } cases[] = {{walk, 4, 5, 0.5f}, {transition, 8, 2.5f, -0.25f}};
    for (const auto& [from, length, startX, startAngle] : cases) {
        SCOPED_TRACE(length);
        EXPECT_EQ(transition->BuildTransition(from, run, 0, length, 5), 5);
        EXPECT_EQ(transition->QueryLength(), length);
        EXPECT_EQ(transition->QueryFrameRate(), 25);
        // The step 0.5 has to come last, since the second case takes its start from where the
        // transition stands then.
        for (const float step : {0.0f, 1.0f, 0.5f}) {
            leg->SetLocalTransform(JxIdentityMatrix);
            transition->MoveToStep(step);
            ExpectNear(PlaceOf(root),
                       {startX * (1 - step), 4 * step + (from == transition ? 2 * (1 - step) : 0), 0}, 1e-5f);
            EXPECT_NEAR(AngleOf(arm), startAngle * (1 - step) - step, 1e-5f);
            EXPECT_EQ(leg->GetLocalTransform(), JxIdentityMatrix); // walking leaves it alone
        }
    }
    // An animation can't lead into itself or into nothing, and both give 0. A target without a
    // character gives -1.
    EXPECT_EQ(transition->BuildTransition(run, run, 0, 4, 5), 0);
    EXPECT_EQ(transition->BuildTransition(walk, nullptr, 0, 4, 5), 0);
    run->SetCharacter(nullptr);
    EXPECT_EQ(transition->BuildTransition(walk, run, 0, 4, 5), -1);
}

TEST_F(RQXKeyedAnimationTest, FindsTheFrameToGoOnFrom)
{
    constexpr std::uint32_t bestFrame = 0x20, useVelocity = 0x40, sameStep = 0x100;
    RQXBodyPart* const arm = CreatePart("Arm", root);
    RQXKeyedAnimation* const from = CreateAnimation(10);
    AddTurn(*from, root, 0, 1);
    AddTurn(*from, arm, 0, 1);
    AddWay(*from, root, {}, {10, 0, 0});
    RQXKeyedAnimation* const to = CreateAnimation(20);
    AddWay(*to, root, {}, {20, 0, 0});
    AddTurn(*to, arm, 1, -1);
    from->MoveToStep(0.4f);
    RQXKeyedAnimation* const transition = CreateAnimation();
    // The same step means 0.4 of 20 frames, which is 8. The best frame is where the arm's pose
    // fits: it turns from 1 to -1 in 20 frames, so it is at 0.4 in frame 6.
    EXPECT_EQ(transition->BuildTransition(from, to, sameStep, 4, 15), 8);
    EXPECT_EQ(transition->BuildTransition(from, to, bestFrame | useVelocity, 4, 15), 6);
    // A length of 4 has the frames 0 to 4, which makes five keys.
    EXPECT_EQ(transition->FetchObjectAnimation(0)->FetchPositionController()->GetKeyCount(), 5);
    transition->MoveToStep(0);
    EXPECT_NEAR(AngleOf(arm), 0.4f, 1e-5f);

    // Without length there is only one frame.
    to->ResizeLength(0);
    for (const std::uint32_t mode : {0u, bestFrame, sameStep}) {
        // Here 0 is the frame found and the transition is still built: at its end the arm has the
        // angle 1 of the target's first key.
        EXPECT_EQ(transition->BuildTransition(from, to, mode, 4, 15), 0);
        transition->MoveToStep(1);
        EXPECT_NEAR(AngleOf(arm), 1, 1e-5f);
    }
}

TEST_F(RQXKeyedAnimationTest, MergesWithAnother)
{
    RQXBodyPart* const arm = CreatePart("Arm", root);
    RQXBodyPart* const leg = CreatePart("Leg", root);
    RQXKeyedAnimation* const walk = CreateAnimation(10, "Walk");
    AddWay(*walk, root, {0, 0, 0}, {10, 0, 0});
    AddWay(*walk, arm, {0, 0, 0}, {10, 0, 0});
    RQXKeyedAnimation* const run = CreateAnimation(20, "Run");
    AddWay(*run, root, {0, 0, 0}, {0, 10, 0});
    AddWay(*run, leg, {0, 0, 0}, {10, 0, 0});
    QXAnimation* const merged = walk->MakeMergedAnimation(run, false);
    ASSERT_TRUE(merged);
    EXPECT_STREQ(merged->GetName(), "WalkRun");
    EXPECT_TRUE(merged->IsMergedAnimation());
    EXPECT_EQ(merged->QueryLength(), 20);
    EXPECT_EQ(merged->CountObjectAnimations(), 3);
    // Frame 10 of 20 is step 0.5, where each animation has gone 5 along its own axis. The root is
    // in both, so the factor weighs them 0.75 to 0.25. Arm and leg are in one each and move by
    // their full 5.
    merged->SetMergeFactor(0.25f);
    merged->SetRootReferenceFrame(0);
    merged->MoveToFrame(10);
    ExpectNear(PlaceOf(root), {0.75f * 5, 0.25f * 5, 0}, 1e-5f);
    EXPECT_EQ(PlaceOf(arm).x, 5);
    EXPECT_EQ(PlaceOf(leg).x, 5);
    // The walk's last key still lies at frame 10, so merging stretches copies to the longer length
    // and leaves the sources alone.
    EXPECT_EQ(walk->FindAnimationForEntity(arm)->FetchPositionController()->FetchKey(1)->time, 10);

    // The root goes on from the frame of the states, whichever is loaded first.
    QXObject* objects[] = {merged, merged->FindAnimationForEntity(root)};
    const std::unique_ptr<QXChunk> states[] = {QXSaveObjectState(objects[0], WholeState),
                                               QXSaveObjectState(objects[1], WholeState)};
    for (const int first : {0, 1}) {
        // The states were saved at frame 10. Moving on first makes sure that the start comes from
        // them. From 10 to 14 each source goes 4/20 of its 10 units, which is 2 before weighing.
        merged->MoveToFrame(14);
        for (const int i : {first, 1 - first})
            EXPECT_EQ(objects[i]->LoadState(states[i].get(), nullptr), 0);
        merged->MoveToFrame(14);
        ExpectNear(PlaceOf(root), {0.75f * 2, 0.25f * 2, 0}, 1e-5f);
    }

    // Files hold what it blends, even without the two.
    const TempFolder folder;
    EXPECT_EQ(SaveObjects(folder.File("merged.zko"), {merged}), 0);
    const SceneFileReader file(folder.File("merged.zko"));
    EXPECT_EQ(file.Count(QXClassIds::KeyedAnimation), 1);
    for (QXObject* object : file.LoadInto(*context)) {
        if (object->ClassId() != QXClassIds::ObjectAnimation)
            continue;
        JxVec3 position;
        EXPECT_TRUE(static_cast<QXObjectAnimation*>(object)->SamplePosition(5, position));
    }

    // Who has more frames needn't last longer. One that stands still doesn't count.
    run->LockToFrameRate(true, 60);
    // Run takes 20/60 = 0.33 s. At 60 walk takes 0.17 s, so run sets rate and length. At 24 it
    // takes 10/24 = 0.42 s and wins despite having fewer frames.
    for (const auto& [frameRate, mergedRate, length] : {std::tuple(60, 60, 20), {24, 24, 10}, {0, 60, 20}}) {
        walk->LockToFrameRate(true, static_cast<float>(frameRate));
        const QXAnimation* const timed = walk->MakeMergedAnimation(run, false);
        EXPECT_EQ(timed->QueryFrameRate(), mergedRate);
        EXPECT_EQ(timed->QueryLength(), length);
    }

    walk->SetCharacter(nullptr);
    EXPECT_FALSE(walk->MakeMergedAnimation(run, false));
}

TEST_F(RQXKeyedAnimationTest, FollowsObjectsThatGoOrAreCopied)
{
    RQXBodyPart* const arm = CreatePart("Arm", root);
    RQXKeyedAnimation* const animation = CreateAnimation();
    RQXObjectAnimation* const rootWay = AddWay(*animation, root, {}, {10, 0, 0});
    RQXObjectAnimation* const armWay = AddWay(*animation, arm, {}, {10, 0, 0});
    animation->MoveToStep(0.5f);
    EXPECT_EQ(animation->FindAnimationForEntity(root), rootWay);

    auto* const copy = static_cast<RQXKeyedAnimation*>(context->CopyObject(animation));
    ASSERT_EQ(copy->CountObjectAnimations(), 2);
    EXPECT_NE(copy->FetchObjectAnimation(0), rootWay);
    // The copy has object animations of its own, but they drive the same entities as the
    // original's.
    copy->MoveToStep(1);
    EXPECT_EQ(PlaceOf(arm).x, 10);

    context->DestroyObject(rootWay);
    EXPECT_EQ(animation->CountObjectAnimations(), 1);
    EXPECT_FALSE(animation->FindAnimationForEntity(root));
    EXPECT_EQ(animation->FindRootEntity(), root);
    context->DestroyObject(root);
    // The pointer is just compared here and not followed, as its object is gone.
    EXPECT_NE(animation->QueryRootEntity(), root);
    animation->MoveToStep(0.5f);
    // Detaching takes the part off the list but leaves its link to the animation, so the animation
    // must still clear that link when it is destroyed. Afterwards the part can be applied on its
    // own.
    EXPECT_EQ(animation->DetachObjectAnimation(armWay), 0);
    EXPECT_EQ(armWay->FetchKeyedAnimation(), animation);
    context->DestroyObject(animation);
    EXPECT_FALSE(armWay->FetchKeyedAnimation());
    EXPECT_EQ(armWay->ApplyAtStep(0.5f, nullptr), 0);
    context->DestroyObject(character);
    EXPECT_FALSE(copy->QueryCharacter());
}

TEST_F(RQXKeyedAnimationTest, StateHoldsTheTimelineAndItsParts)
{
    RQXKeyedAnimation* const animation = CreateAnimation(20);
    const RQXObjectAnimation* const way = AddWay(*animation, root, {}, {10, 0, 0});
    animation->LockToFrameRate(false, 25);
    animation->SetTransitionModeBits(0x20);
    animation->SetMergeFactor(0.25f);
    animation->MoveToStep(0.5f);
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(animation, WholeState);
    EXPECT_EQ(state->OwnerClass(), 18);
    EXPECT_EQ(SectionOf(*state, 0x10), WordsOf(0x2044, 25.0f));
    EXPECT_EQ(SectionOf(*state, 0x40), WordsOf(20.0f));
    EXPECT_EQ(SectionOf(*state, 0x80), WordsOf(0, root->GetId()));
    EXPECT_EQ(SectionOf(*state, 0x100), WordsOf(character->GetId()));
    // The place in time is kept as a step, 0.5, and not as frame 10.
    EXPECT_EQ(SectionOf(*state, 0x200), WordsOf(0.5f));
    EXPECT_EQ(SectionOf(*state, 0x1000), WordsOf(1, way->GetId()));
    EXPECT_EQ(SectionOf(*state, 0x100000), WordsOf(0, 0.25f));

    // This layout of the section has three words instead of two, with the switches as separate
    // integers before the rate. The animation was unlocked at 25 before, so being locked at 15
    // must come from the chunk.
    const std::unique_ptr<QXChunk> old = MakeChunk(10, [](QXChunk& chunk) {
        chunk.BeginSection(0x10);
        chunk.PutInt(0);
        chunk.PutInt(1);
        chunk.PutFloat(15);
    });
    EXPECT_EQ(animation->LoadState(old.get(), nullptr), 0);
    EXPECT_FALSE(animation->HasFlag4());
    EXPECT_TRUE(animation->IsFrameRateLocked());
    EXPECT_EQ(animation->QueryFrameRate(), 15);
}

TEST_F(RQXKeyedAnimationTest, ReplacesOnlyWhatALoadedStateLacks)
{
    RQXKeyedAnimation* const animation = CreateAnimation();
    RQXObjectAnimation* const kept = AddWay(*animation, root, {}, {10, 0, 0});
    const std::unique_ptr<QXChunk> state = QXSaveObjectState(animation, WholeState);
    // The state is saved before this one is added and so doesn't list it. Loading destroys it,
    // which is why the test holds its id and not a pointer.
    const QXObjectId dropped = AddWay(*animation, CreatePart("Arm", root), {}, {})->GetId();
    animation->AddObjectFlags(QXObjectFlags::ClassSpecific);
    EXPECT_EQ(animation->LoadState(state.get(), nullptr), 0);
    ASSERT_EQ(animation->CountObjectAnimations(), 1);
    EXPECT_EQ(animation->FetchObjectAnimation(0), kept);
    EXPECT_EQ(context->GetObject(dropped), nullptr);

    // The run announces 1000 ids and none follow. The load has to fail before it touches the list,
    // which still holds the same object afterwards.
    const std::unique_ptr<QXChunk> damaged = MakeChunk(10, [](QXChunk& chunk) {
        chunk.BeginSection(0x1000);
        chunk.BeginIdRun(1000);
    });
    EXPECT_EQ(animation->LoadState(damaged.get(), nullptr), -22);
    ASSERT_EQ(animation->CountObjectAnimations(), 1);
    EXPECT_EQ(animation->FetchObjectAnimation(0), kept);
}

TEST_F(RQXKeyedAnimationTest, BindsBodyPartsByName)
{
    RQXBodyPart* const arm = CreatePart("Arm", root);
    RQXKeyedAnimation* const animation = CreateAnimation();
    // Names are matched by case: "arm" finds no part and stays without an entity, while "Arm" is
    // bound.
    animation->AttachObjectAnimation(CreateObjectAnimation(nullptr, "arm"));
    animation->AttachObjectAnimation(CreateObjectAnimation(nullptr, "Arm"));
    animation->BindBodyPartsByName();
    EXPECT_FALSE(animation->FetchObjectAnimation(0)->FetchEntity());
    EXPECT_EQ(animation->FetchObjectAnimation(1)->FetchEntity(), arm);
    animation->SetBodyPartsAnimation(animation);
    EXPECT_EQ(arm->GetDrivingAnimation(), animation);
}

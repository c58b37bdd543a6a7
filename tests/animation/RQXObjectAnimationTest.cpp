/*
 * Applies, blends and composes object animations and compares entities, meshes and samples with
 * poses worked out by hand. Many tests start from CreateWay, whose animation at step s has moved
 * by s times its length along x and turned by s radians about y. Steps are fractions of the length
 * and times are frames; the sources of a blend are read at the same fraction, and the expected
 * numbers build on that. Other tests change or destroy one of several animations that share
 * controllers or serve as sources, and then check that the rest still work.
 */
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxPackedNormal.h"
#include "tests/mathlib/RandomMath.h"
#include "tests/support/AnimationTest.h"

namespace {
class RQXObjectAnimationTest : public AnimationTest
{
protected:
    /// Goes from (0, 0, 0) to (length, 0, 0) and turns about the y axis by one radian.
    RQXObjectAnimation* CreateWay(float length, RQX3dEntity* entity = nullptr)
    {
        RQXObjectAnimation* const animation = CreateObjectAnimation(entity);
        animation->SetLength(length);
        animation->InsertPositionKey(0, {0, 0, 0});
        animation->InsertPositionKey(length, {length, 0, 0});
        animation->InsertRotationKey(0, TurnY(0));
        animation->InsertRotationKey(length, TurnY(1));
        return animation;
    }
};

/// Two vertices that move from (0, 0, 0) to (x, 0, 0) within ten frames.
void AddMorph(RQXObjectAnimation& animation, float x, const JxVec3* normal)
{
    auto* const morph = static_cast<QXMorphController*>(animation.MakeController(QXControllerType::Morph));
    morph->SetVertexCount(2);
    // With keys at 0 and 10, frame 5 gives half of x, and a frame past 10 gives the whole, however
    // long the animation is.
    for (const float time : {0.0f, 10.0f}) {
        QXMorphKey key(time, 2, normal != nullptr);
        for (int vertex = 0; vertex < 2; ++vertex) {
            key.GetPositions()[vertex] = {x * time / 10, 0, 0};
            if (normal != nullptr)
                key.GetNormals()[vertex] = JxPackedNormal::Encode(*normal);
        }
        morph->InsertMorphKey(&key, normal != nullptr);
    }
}

// Runs from first at frame 0 to last at frame 10, independent of the length of the animation. For
// an animation of 50 frames, step 0.1 is therefore the middle.
void AddNamedFloat(RQXObjectAnimation& animation, const char* name, float first, float last)
{
    QXAnimController* const controller = animation.MakeController(QXControllerType::LinearFloat, name);
    const QXFloatKey start(0, first), end(10, last);
    controller->InsertKey(&start);
    controller->InsertKey(&end);
}
} // namespace

TEST_F(RQXObjectAnimationTest, KeepsWhatTheEntityHasInChannelsWithoutKeys)
{
    enum : int
    {
        Position = 1,
        Rotation = 2,
        Scale = 4,
        ScaleAxis = 8,
    };
    // Beyond 45 degrees, scale axes without a scale change the order of the present factors.
    const JxVec3 presentPosition{5, 6, 7}, presentScale{1.5f, 0.5f, 2};
    const JxQuat presentRotation = TurnY(0.6f);
    const JxVec3 position{1, 2, 3}, scale{2, 3, 4};
    const JxQuat rotation = JxQuat::FromAxisAngle(JxNormalizeVec3({1, 2, 3}), 0.7f);
    const JxQuat scaleAxis = JxQuat::FromAxisAngle(JxAxisX, 0.5f);

    // The bits of keys stand for the four channels, so this goes through every mix of them. With
    // 5, for example, position and scale have keys and the rotation must be the entity's.
    for (int keys = 0; keys < 16; ++keys) {
        RQX3dEntity* const entity = CreateEntity();
        entity->SetLocalTransform(JxMat4::Compose(presentPosition, presentScale, presentRotation));
        RQXObjectAnimation* const animation = CreateObjectAnimation(entity);
        if (keys & Position)
            animation->InsertPositionKey(0, position);
        if (keys & Rotation)
            animation->InsertRotationKey(0, rotation);
        if (keys & Scale)
            animation->InsertScaleKey(0, scale);
        if (keys & ScaleAxis)
            animation->InsertScaleAxisKey(0, scaleAxis);
        // A channel has at most one key, at 0, so the step makes no difference here.
        EXPECT_EQ(animation->ApplyAtStep(0.5f, nullptr), 0);

        const JxVec3 expectedPosition = keys & Position ? position : presentPosition;
        const JxVec3 expectedScale = keys & Scale ? scale : presentScale;
        const JxQuat expectedRotation = keys & Rotation ? rotation : presentRotation;
        // Without a key for the scale axis the plain composition is expected, since the entity was
        // set up without an axis, too.
        const JxMat4 expected =
            keys & ScaleAxis
                ? JxMat4::ComposeWithScaleAxis(expectedPosition, expectedScale, expectedRotation, scaleAxis)
                : JxMat4::Compose(expectedPosition, expectedScale, expectedRotation);
        SCOPED_TRACE(keys);
        ExpectNear(entity->GetLocalTransform(), expected, 1e-5f);
        // The entity has no parent, so its world transform must equal the local one.
        ExpectNear(entity->GetWorldTransform(), expected, 1e-5f);
    }
}

TEST_F(RQXObjectAnimationTest, LeavesAnEntityToTheAnimationThatDrivesIt)
{
    auto* const part = Create<RQXBodyPart>(QXClassIds::BodyPart);
    auto* const driving = Create<QXAnimation>(QXClassIds::KeyedAnimation);
    auto* const other = Create<QXAnimation>(QXClassIds::KeyedAnimation);
    RQXObjectAnimation* const animation = CreateWay(10, part);
    // With neither a driver nor a hint, the part moves for each caller tried. A driving animation
    // lets itself through but not another one, nor null or Unconditional. With a blend hint and no
    // driver, Unconditional is what moves it.
    const struct
    {
        bool blendHint;
        QXAnimation* driving;
        QXAnimation* applied;
        bool moves;
    } cases[] = {
        {false, nullptr, nullptr, true},
        {false, nullptr, other, true},
        {false, driving, driving, true},
        {false, driving, other, false},
        {false, driving, nullptr, false},
        {false, driving, QXObjectAnimation::Unconditional, false},
        {true, nullptr, nullptr, false},
        {true, nullptr, other, false},
        {true, nullptr, QXObjectAnimation::Unconditional, true},
    };
    for (const auto& testCase : cases) {
        // The case keeps a name besides its parts, because its distance from the start of the
        // table is the index in the message.
        const auto& [blendHint, driver, applied, moves] = testCase;
        part->SetLocalTransform(JxIdentityMatrix);
        part->SetBlendHint(blendHint);
        part->SetDrivingAnimation(driver);
        // The answer is 0 even if the part is left alone, so it takes the transform to tell
        // whether it moved. At time 5 the way is at x = 5, which differs from the identity.
        EXPECT_EQ(animation->ApplyAtTime(5, applied), 0);
        EXPECT_EQ(part->GetLocalTransform() != JxIdentityMatrix, moves) << &testCase - cases;
    }

    animation->SetEntity(nullptr);
    EXPECT_EQ(part->AnimationCount(), 0);
    // Without an entity, applying by step and by time both answer -123, the latter also with a
    // length of zero.
    EXPECT_EQ(animation->ApplyAtStep(0.5f, nullptr), -123);
    animation->SetLength(0);
    EXPECT_EQ(animation->ApplyAtTime(5, nullptr), -123);
}

TEST_F(RQXObjectAnimationTest, MovesVerticesAndWeighsBlendShapes)
{
    auto* const mesh = Create<QXMesh>(QXClassIds::Mesh);
    mesh->SetVertexCount(2);
    mesh->SetLitMode(QXLitMode::Prelit); // reflections use normals all the same
    QXBlendShapeData shapes;
    shapes.names.PushBack("Smile");
    mesh->SetBlendShapes(shapes);
    RQX3dEntity* const entity = CreateEntity();
    entity->SelectMesh(mesh);

    RQXObjectAnimation* const animation = CreateObjectAnimation(entity);
    animation->SetLength(10);
    AddMorph(*animation, 4, &JxAxisY);
    AddNamedFloat(*animation, "Smile", 0, 1);
    // Step 0.5 of 10 frames is frame 5: the vertices stand at 4 * 5 / 10 = 2, and Smile is halfway
    // from 0 to 1.
    EXPECT_EQ(animation->ApplyAtStep(0.5f, nullptr), 0);
    EXPECT_EQ(entity->GetShapeWeightByName("Smile"), 0.5f);
    JxVec3 position, normal;
    mesh->GetVertexPosition(1, position);
    mesh->GetVertexNormal(1, normal);
    EXPECT_EQ(position, (JxVec3{2, 0, 0}));
    ExpectNear(normal, JxAxisY, 0.02f);

    // A mesh with more vertices than the keys have stays as it is.
    mesh->SetVertexCount(3);
    // Frame 10 would put the vertex at 4; the 2 is left from the call before.
    EXPECT_EQ(animation->ApplyAtStep(1, nullptr), 0);
    mesh->GetVertexPosition(1, position);
    EXPECT_EQ(position, (JxVec3{2, 0, 0}));

    // One with fewer is moved, too, unless it is one of several: it has a shape of its own then.
    mesh->SetVertexCount(1);
    // In the first pass the entity has one mesh, which gets 4 from the keys. The mesh attached at
    // the end of that pass makes it one of two, so in the second the vertex keeps the 7 it is
    // reset to.
    for (const float x : {4.0f, 7.0f}) {
        mesh->SetVertexPosition(0, {7, 0, 0});
        EXPECT_EQ(animation->ApplyAtStep(1, nullptr), 0);
        mesh->GetVertexPosition(0, position);
        EXPECT_EQ(position.x, x);
        entity->AttachMesh(Create<QXMesh>(QXClassIds::Mesh));
    }
}

TEST_F(RQXObjectAnimationTest, KeepsTheScaleOfAnEntityThatItTurns)
{
    RQX3dEntity* const mirrored = CreateEntity();
    mirrored->SetLocalTransform(JxMat4::Compose({}, {-2, -3, -4}, TurnY(0.3f)));
    RQXObjectAnimation* const animation = CreateWay(10);
    animation->SetEntity(mirrored);
    JxVec3 scale;
    // The animation has no scale keys, so the scale comes from the entity. A matrix alone does not
    // tell which axes are mirrored; the answer must be negative on all three, as the transform was
    // composed.
    EXPECT_TRUE(animation->SampleScale(0, scale));
    ExpectNear(scale, {-2, -3, -4}, 1e-5f);
}

TEST_F(RQXObjectAnimationTest, EntitiesThatShareKeysKeepTheirScaleAndLength)
{
    RQXObjectAnimation* const owner = CreateWay(10);
    const JxVec3 scales[] = {{1, 1, 1}, {2, 2, 2}, {-3, -3, -3}};
    std::vector<RQXObjectAnimation*> sharers;
    for (const JxVec3& scale : scales) {
        RQX3dEntity* const entity = CreateEntity();
        entity->SetLocalTransform(JxMat4::Compose({}, scale, TurnY(0.3f)));
        sharers.push_back(CreateObjectAnimation());
        // Position and rotation keys are the owner's, but the scale must stay with each sharer, as
        // their entities differ in it.
        sharers.back()->ShareControllers(owner);
        sharers.back()->SetEntity(entity);
    }
    // The three take turns at each step, so a scale kept along with the shared keys would turn up
    // on the wrong entity.
    for (const float step : {0.5f, 1.0f}) {
        for (std::size_t i = 0; i < sharers.size(); ++i) {
            sharers[i]->ApplyAtStep(step, nullptr);
            ExpectNear(sharers[i]->FetchEntity()->GetLocalTransform(),
                       JxMat4::Compose({10 * step, 0, 0}, scales[i], TurnY(step)), 1e-5f);
        }
    }
    // The length is also that of the controllers, so this sharer needs its own before it changes
    // them. The owner stays at 10 and goes on sharing with the others.
    sharers[0]->SetLength(20);
    EXPECT_EQ(sharers[0]->FetchPositionController()->GetLength(), 20);
    EXPECT_EQ(owner->QueryLength(), 10);
    EXPECT_EQ(sharers[1]->FetchPositionController(), owner->FetchPositionController());
}

TEST_F(RQXObjectAnimationTest, KeepsTheTurnOfWhatVanishesOrMirrorsOnItsWay)
{
    // At these scales a matrix no longer tells the turn: two mirrored axes look like half a turn
    // about the third, and a scale of zero leaves nothing to read it from.
    for (const JxVec3& between :
         {JxVec3{-0.1f, -0.1f, -0.1f}, JxVec3{-0.1f, 1, 1}, JxVec3{-0.1f, -0.1f, 1}, JxVec3{0, 0, 0}}) {
        // A character moves and leaves its parts in place.
        RQX3dEntity* const parent = CreateEntity();
        parent->SetLocalTransform(JxMat4::Compose({5, 0, 7}, {1, 1, 1}, TurnY(1)));
        RQX3dEntity* const entity = CreateEntity();
        parent->AttachChild(entity);
        const JxMat4 start = JxMat4::Compose({1, 2, 3}, {1, 1, 1}, TurnY(0.3f));
        entity->SetWorldTransform(start);
        // A second animation takes over on the way.
        RQXObjectAnimation* const animations[] = {CreateObjectAnimation(entity),
                                                  CreateObjectAnimation(entity)};
        for (RQXObjectAnimation* const animation : animations) {
            animation->SetLength(10);
            animation->InsertScaleKey(0, {1, 1, 1});
            animation->InsertScaleKey(5, between);
            animation->InsertScaleKey(10, {1, 1, 1});
        }
        for (int frame = 0; frame <= 10; ++frame) {
            // The first drives frames 0 to 5 and the second 6 to 10, so it takes over right after
            // the scale in question at frame 5.
            animations[frame > 5]->ApplyAtTime(static_cast<float>(frame), nullptr);
            // The parent slides away under the entity, whose local transform has to be worked out
            // anew each time for its world transform to stay.
            parent->MoveBy({1, 0, 0}, nullptr, true);
        }
        ExpectNear(entity->GetWorldTransform(), start, 1e-5f);
    }
}

TEST_F(RQXObjectAnimationTest, JumpsAtTheFrameOfTheKey)
{
    RQXObjectAnimation* const animation = CreateObjectAnimation(CreateEntity());
    QXAnimController* const cuts = animation->MakeController(QXControllerType::BezierPosition);
    // Step keys hold their value until the next one. With the frame number as x, sampling a key
    // the least bit too early gives the number before it, which the exact comparisons below would
    // catch.
    for (int frame = 0; frame <= 200; ++frame) {
        QXBezierVectorKey key(static_cast<float>(frame), {static_cast<float>(frame), 0, 0});
        key.inMode = key.outMode = QXTangentMode::Step;
        cuts->InsertKey(&key);
    }
    // Both sources are the same animation, and the lengths are kept equal, so frame f of the blend
    // is frame f of either source.
    QXObjectAnimation* const merged = animation->CreateMergedAnimation(animation, false);
    // Going from a frame to a fraction of the length and back can round to just below the key.
    // Several lengths are tried, since the rounding differs between them.
    for (const float length : {47.0f, 100.0f, 200.0f}) {
        animation->SetLength(length);
        merged->SetLength(length);
        for (float frame = 0; frame <= length; ++frame) {
            animation->ApplyAtTime(frame, nullptr);
            ASSERT_EQ(animation->FetchEntity()->GetLocalTransform().GetRow(3).x, frame) << length;
            JxVec3 blended;
            merged->SamplePosition(frame, blended);
            ASSERT_EQ(blended.x, frame) << length;
        }
    }
}

TEST_F(RQXObjectAnimationTest, LeavesSharedControllersToThoseWhoStillUseThem)
{
    using Action = void (*)(QXEngineContext&, RQXObjectAnimation & owner, RQXObjectAnimation & third);
    const Action actions[] = {
        [](QXEngineContext&, RQXObjectAnimation& owner, RQXObjectAnimation&) { owner.ResetAndRelease(); },
        [](QXEngineContext&, RQXObjectAnimation& owner, RQXObjectAnimation&) {
            EXPECT_TRUE(owner.ShareControllers(nullptr));
            // An animation cannot borrow from itself, while giving up sharing, as above, succeeds
            // even if it borrows nothing.
            EXPECT_FALSE(owner.ShareControllers(&owner));
        },
        [](QXEngineContext&, RQXObjectAnimation& owner, RQXObjectAnimation& third) {
            owner.CopyFrom(&third);
        },
        [](QXEngineContext& context, RQXObjectAnimation& owner, RQXObjectAnimation& third) {
            QXDependencyContext walk(&context, QXDependencyMode::Copy);
            const QXDependencyOptions noOptions;
            walk.PushOptions(&noOptions);
            owner.CopyFrom(third, walk);
        },
        [](QXEngineContext&, RQXObjectAnimation& owner, RQXObjectAnimation& third) {
            // The owner is its own first source here, and its keys are rewritten while the sharer
            // depends on them.
            owner.ComposeMergedAnimation(5, &owner, 0.5f, &third, 0, false, false, nullptr);
        },
        [](QXEngineContext& context, RQXObjectAnimation& owner, RQXObjectAnimation&) {
            context.DestroyObject(&owner);
        },
    };
    for (const Action& action : actions) {
        RQXObjectAnimation* const owner = CreateWay(10);
        RQXObjectAnimation* const sharer = CreateObjectAnimation();
        RQXObjectAnimation* const third = CreateWay(20);
        sharer->ShareControllers(owner);
        EXPECT_EQ(sharer->FetchControllerOwner(), owner);
        action(*context, *owner, *third);

        SCOPED_TRACE(&action - actions);
        // The last action has destroyed the owner, so the checks keep to the other two. The sharer
        // must now own the keys of the way of 10 frames, and the third animation must still have
        // its own of 20.
        EXPECT_EQ(sharer->FetchControllerOwner(), sharer);
        EXPECT_EQ(sharer->QueryLength(), 10);
        ASSERT_TRUE(sharer->FetchPositionController());
        EXPECT_EQ(sharer->FetchPositionController()->GetKeyCount(), 2);
        EXPECT_EQ(third->FetchControllerOwner(), third);
        EXPECT_EQ(third->FetchPositionController()->FetchKey(1)->time, 20);
    }
}

TEST_F(RQXObjectAnimationTest, BlendsItsSourcesAtTheSamePartOfTheirLengths)
{
    RQXObjectAnimation* const a = CreateWay(50);
    RQXObjectAnimation* const b = CreateWay(200);
    a->InsertScaleKey(0, {2, 2, 2});
    AddMorph(*a, 10, &JxAxisY);
    AddMorph(*b, 20, nullptr);
    AddNamedFloat(*a, "Smile", 1, 3);
    AddNamedFloat(*b, "Smile", 2, 2);
    AddNamedFloat(*b, "Frown", 4, 4);
    QXObjectAnimation* const merged = a->CreateMergedAnimation(b, false);
    EXPECT_EQ(merged->QueryLength(), 200);

    // Frame 100 of 200 is the middle, so a is read at frame 25 and b at 100. The factor is the
    // weight of b: at 0.25, x is 18.75 + 25 = 43.75. Both have turned by 0.5 there, so the angle
    // is the same for each factor.
    const struct
    {
        float factor, x, angle;
    } cases[] = {{0, 25, 0.5f}, {0.25f, 0.75f * 25 + 0.25f * 100, 0.5f}, {1, 100, 0.5f}};
    for (const auto& [factor, x, angle] : cases) {
        merged->SetMergeFactor(factor);
        JxVec3 position, scale;
        JxQuat rotation;
        EXPECT_TRUE(merged->SamplePosition(100, position));
        EXPECT_TRUE(merged->SampleRotation(100, rotation));
        EXPECT_TRUE(merged->SampleScale(100, scale));
        ExpectNear(position, {x, 0, 0}, 1e-4f);
        ExpectNear(rotation, TurnY(angle), 1e-4f);
        EXPECT_EQ(scale, (JxVec3{2, 2, 2})); // only one source has it
    }
    // It counts alone, but leaves the turn to the other.
    b->DropController(b->FetchRotationController());
    JxQuat turn;
    EXPECT_TRUE(merged->SampleRotation(100, turn));
    ExpectNear(turn, TurnY(0.5f), 1e-4f);

    merged->SetMergeFactor(0.5f);
    JxVec3 positions[2];
    JxPackedNormal normals[2];
    EXPECT_TRUE(merged->SampleMorph(20, 2, positions, sizeof(JxVec3), normals));
    // The morph keys of b end at frame 10, so frame 20 gives its full 20. Together that makes
    // 12.5.
    EXPECT_EQ(positions[1], (JxVec3{0.5f * 5 + 0.5f * 20, 0, 0})); // at frame 5 of one, 20 of the other
    // Only the keys of a have normals, and they are used as they are.
    EXPECT_EQ(normals[1], JxPackedNormal::Encode(JxAxisY));

    JxArray<QXNamedFloatSample> floats;
    merged->SampleNamedFloats(20, floats, false);
    ASSERT_EQ(floats.Count(), 2);
    // Smile is 2 in both, with a halfway from 1 to 3. Frown is missing in a and counts as zero
    // there, so its 4 is halved, unlike a scale or a turn, which a single source supplies in full.
    EXPECT_EQ(floats[0].value, 0.5f * 2 + 0.5f * 2);
    EXPECT_EQ(floats[1].value, 2);

    // What is left of the sources goes on.
    context->DestroyObject(b);
    JxVec3 position;
    // With b gone the factor of 0.5 no longer matters: a, read at its frame 25, counts in full.
    EXPECT_TRUE(merged->SamplePosition(100, position));
    EXPECT_EQ(position.x, 25);
    context->DestroyObject(a);
    EXPECT_FALSE(merged->SamplePosition(100, position));
    EXPECT_FALSE(merged->HasMorph());
    EXPECT_EQ(merged->ComputeMotionScore(), 0);
}

TEST_F(RQXObjectAnimationTest, BecomesATransitionBetweenTwoPoses)
{
    RQXObjectAnimation* const from = CreateWay(10);
    RQXObjectAnimation* const to = CreateObjectAnimation(CreateEntity());
    to->SetLength(20);
    to->InsertPositionKey(0, {0, 8, 0});
    to->InsertRotationKey(0, TurnY(-0.5f));
    to->InsertScaleKey(0, {2, 2, 2});
    AddNamedFloat(*from, "Smile", 0, 1);
    AddNamedFloat(*from, "Frown", 0, 1);
    AddNamedFloat(*to, "Wink", 0, 1);
    AddNamedFloat(*to, "Smile", 3, 3);
    AddMorph(*from, 4, &JxAxisY);
    AddMorph(*to, 20, &JxAxisZ);

    // The first round goes from frame 5 of one (x = 5, Smile and Frown 0.5, vertex at 2) to frame
    // 5 of the other, which is step 0.25 of 20 (Wink 0.5, vertex at 10). Time 2 is the mean of
    // both ends. Frown, which the second lacks, still rises to 1, and Wink, which the first lacks,
    // begins at 0.
    const struct
    {
        float time;
        JxVec3 position;
        float angle, smile, frown, wink, vertex;
    } expected[2][3] = {{{0, {5, 0, 0}, 0.5f, 0.5f, 0.5f, 0, 2},
                         {2, {2.5f, 4, 0}, 0, 1.75f, 0.75f, 0.25f, 6},
                         {4, {0, 8, 0}, -0.5f, 3, 1, 0.5f, 10}},
                        {{0, {2.5f, 4, 0}, 0, 1.75f, 0.75f, 0.25f, 6},
                         {2, {1.25f, 6, 0}, -0.25f, 2.375f, 0.875f, 0.375f, 8},
                         {4, {0, 8, 0}, -0.5f, 3, 1, 0.5f, 10}}};
    RQXObjectAnimation* const transition = CreateObjectAnimation();
    transition->SetFlagWord(QXObjectAnimationFlags::Merged); // its own keys take over
    QXObjectAnimation* source = from;
    // The second round starts from step 0.5 of the transition itself, so its first row repeats the
    // middle row of the first. From there y goes from 4 to 8 and is 6 at time 2.
    for (const auto& round : expected) {
        SCOPED_TRACE(&round - expected);
        // A controller that is there already is filled again and not replaced. In the second round
        // it also belongs to the source, so the starting pose has to be taken before its keys are
        // overwritten.
        const QXAnimController* const present = transition->FetchPositionController();
        transition->ComposeMergedAnimation(4, source, 0.5f, to, 0.25f, false, false, nullptr);
        // The length matches the 4 frames composed above, so that times 0, 2 and 4 are the start,
        // the middle and the end.
        transition->SetLength(4);
        EXPECT_EQ(transition->FetchEntity(), to->FetchEntity());
        EXPECT_FALSE(transition->HasScale()); // one of the two has none
        if (present != nullptr) {
            EXPECT_EQ(transition->FetchPositionController(), present);
        }
        for (const auto& [time, position, angle, smile, frown, wink, vertex] : round) {
            SCOPED_TRACE(time);
            JxVec3 sampledPosition;
            JxQuat sampledRotation;
            EXPECT_TRUE(transition->SamplePosition(time, sampledPosition));
            EXPECT_TRUE(transition->SampleRotation(time, sampledRotation));
            ExpectNear(sampledPosition, position, 1e-5f);
            ExpectNear(sampledRotation, TurnY(angle), 1e-5f);
            JxVec3 vertices[2];
            EXPECT_TRUE(transition->SampleMorph(time, 2, vertices, sizeof(JxVec3), nullptr));
            EXPECT_NEAR(vertices[1].x, vertex, 1e-5f);
            JxArray<QXNamedFloatSample> floats;
            transition->SampleNamedFloats(time, floats, false);
            // Smile is in both and appears once, so two names from each side make three.
            ASSERT_EQ(floats.Count(), 3);
            EXPECT_NEAR(floats[0].value, smile, 1e-5f);
            EXPECT_NEAR(floats[1].value, frown, 1e-5f);
            EXPECT_NEAR(floats[2].value, wink, 1e-5f);
        }
        source = transition; // goes on from the middle of the transition that it is
    }
}

TEST_F(RQXObjectAnimationTest, ATransitionCanKeepTheSpeedOfTheRoot)
{
    // One unit a frame at the start, along an axis that has turned by half a radian; three at the end.
    RQXObjectAnimation* const from = CreateWay(10, CreateEntity());
    RQXObjectAnimation* const to = CreateObjectAnimation(CreateEntity());
    to->SetLength(10);
    to->InsertPositionKey(0, {0, 0, 0});
    to->InsertPositionKey(10, {0, 30, 0});
    to->InsertRotationKey(0, TurnY(0));
    RQXObjectAnimation* const transition = CreateObjectAnimation();
    // The second time the transition has keys already; it must end up with the same three and not
    // add to them.
    for (const bool again : {false, true}) {
        SCOPED_TRACE(again);
        transition->ComposeMergedAnimation(2, from, 0.5f, to, 0, true, true, nullptr);
        QXAnimController* const way = transition->FetchPositionController();
        ASSERT_EQ(way->GetKeyCount(), 3);
        JxMat4 back;
        TurnY(-0.5f).ToMatrix(back);
        // The way is measured against the turn that the first animation has reached, so its x axis
        // is turned back by 0.5. The first key is already one frame's way along it, not at the
        // origin.
        JxVec3 velocity = back.GetRow(0), position = velocity;
        for (int i = 0; i < 3; ++i) {
            const auto& key = static_cast<const QXVectorKey&>(*way->FetchKey(i));
            EXPECT_EQ(key.time, static_cast<float>(i));
            ExpectNear(key.value, position, 1e-5f);
            // The velocity changes in two equal parts: the starting one for key 0, the mean of
            // both for key 1, and (0, 3, 0) for key 2. Each later key lies at the one before it
            // plus its own velocity.
            velocity += (JxVec3{0, 3, 0} - back.GetRow(0)) / 2;
            position += velocity;
        }
        JxQuat rotation;
        EXPECT_TRUE(transition->SampleRotation(0, rotation));
        ExpectNear(rotation, {}, 1e-5f); // relative to how far it has turned
    }
}

/*
 * Exports animated nodes and plays the result against the host. A test gives a node controllers,
 * which hold keys or compute values from the time, calls Export and then reads the keys of the
 * loaded animation or lets ExpectSamePlaces compare whole transforms at chosen frames. Key
 * controllers are expected to keep their kind of key, while transforms without keys are sampled at
 * the step set in the options. Frames chosen between two steps show what sampling at that step
 * alone would miss.
 */
#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "platform/host/HostClassIds.h"
#include "tests/maxplugin/ExportedScene.h"

#include <cmath>

class NodeAnimation : public ExportedSceneTest
{
protected:
    NodeAnimation() { scene->animationRange = {0, Frame(60)}; }

    Node* AddShape(const char* name)
    {
        return scene->AddNode(name, scene->Make<TriObject>(MakeSheet(1, 1, 1, 1)));
    }
    QXObjectAnimation* AnimationOf(const char* node)
    {
        return Find<QXObjectAnimation>(node, QXClassIds::ObjectAnimation);
    }
    /// Plays the loaded animation and compares where the entity and the node stand.
    void ExpectSamePlaces(const char* name, const std::vector<float>& frames)
    {
        QXObjectAnimation* animation = AnimationOf(name);
        ASSERT_NE(animation, nullptr);
        for (const float frame : frames) {
            // Moves the loaded entity first; its world matrix is read afterwards. The host's
            // matrix is evaluated for the same moment and turned into the engine's axes before the
            // two are compared.
            animation->ApplyAtTime(frame, QXObjectAnimation::Unconditional);
            const JxMat4& world = Find(name)->GetWorldTransform();
            const auto time = static_cast<TimeValue>(frame * Frame(1));
            const JxMat4 expected = Max2Zko::ToEngineMatrix(scene->FindNode(name)->NodeMatrix(time));
            for (int row = 0; row < 4; row++)
                for (int column = 0; column < 3; column++)
                    EXPECT_NEAR(world.m[row][column], expected.m[row][column], 2e-3)
                        << name << " frame " << frame << " row " << row;
        }
    }
};

TEST_F(NodeAnimation, KeysKeepTheirFamilyAndMoveTheEntityAsInTheHost)
{
    TransformController* transform = Place(*scene, AddShape("Keyed"), {});
    const Quat quarter = Quat::FromAngleAxis(Degrees(90), {1, 2, 3});
    transform->positionController = scene->Make<KeyedController>(std::vector<LinearKey<Point3>>{
        {Frame(0), {1, 2, 3}}, {Frame(30), {4, -2, 3}}, {Frame(60), {0, 0, 9}}});
    transform->rotationController = scene->Make<KeyedController>(
        std::vector<TcbKey<AngleAxis>>{{Frame(0), {0.5f, {0, 0, 1}}},
                                       {Frame(20), {-1, {0, 1, 0}}},
                                       {Frame(60), {1, {1, 0, 0}}, 0.5f, 0, 0.25f}});
    transform->scaleController = scene->Make<KeyedController>(
        std::vector<BezierScaleKey>{{Frame(0),
                                     BezierKeyFlags(TangentType::Custom, TangentType::Step),
                                     {{1, 2, 3}, {}},
                                     {0, 0, 0},
                                     {0.01f, 0.02f, 0.03f}},
                                    {Frame(60), 0, {{2, 2, 2}, {}}}});
    TransformController* linear = Place(*scene, AddShape("Linear"), {});
    linear->rotationController =
        scene->Make<KeyedController>(std::vector<LinearKey<Quat>>{{Frame(0), {}}, {Frame(60), quarter}});
    Export();

    QXObjectAnimation* animation = AnimationOf("Keyed");
    ASSERT_NE(animation, nullptr);
    EXPECT_EQ(animation->QueryLength(), 60);
    EXPECT_EQ(animation->FetchPositionController()->GetType(), QXControllerType::LinearPosition);
    EXPECT_EQ(animation->FetchPositionController()->GetKeyCount(), 3);
    // The casts here fit only if the kind of key was kept. Key 2 is the one at frame 60, with
    // tension 0.5, continuity 0 and bias 0.25.
    const auto* turn = static_cast<QXTCBQuatKey*>(animation->FetchRotationController()->FetchKey(2));
    EXPECT_EQ(turn->tension, 0.5f);
    EXPECT_EQ(turn->bias, 0.25f);
    const auto* scale = static_cast<QXBezierVectorKey*>(animation->FetchScaleController()->FetchKey(0));
    // The host's scale (1, 2, 3) with y and z swapped.
    EXPECT_EQ(scale->value, JxVec3(1, 3, 2));
    EXPECT_EQ(scale->inMode, QXTangentMode::Custom);
    EXPECT_EQ(scale->outMode, QXTangentMode::Step);
    // These are the frames with rotation keys. At frame 20 the position is two thirds of the way
    // from its first key to its second, at x = 3.
    ExpectSamePlaces("Keyed", {0, 20, 60});
    ExpectSamePlaces("Linear", {0, 15, 30, 59});
}

TEST_F(NodeAnimation, LastsAsLongAsInTheHost)
{
    scene->frameRate = 25;
    TransformController* transform = Place(*scene, AddShape("Keyed"), {});
    const std::uint32_t flags = BezierKeyFlags(TangentType::Custom, TangentType::Custom);
    transform->positionController = scene->Make<KeyedController>(std::vector<BezierKey<Point3>>{
        {0, flags, {0, 0, 0}, {}, {0.5f, 0, 0}}, {TicksPerSecond, flags, {9, 0, 0}, {}, {}}});
    Export();
    QXAnimController* position = AnimationOf("Keyed")->FetchPositionController();
    EXPECT_EQ(position->FetchKey(1)->time, 25);
    const auto* animation = Find<QXAnimation>("Animation", QXClassIds::KeyedAnimation);
    EXPECT_FLOAT_EQ(animation->ComputeNextFrame(1000), 25);
    // Half a unit for each of the 192 ticks of a frame.
    EXPECT_EQ(static_cast<QXBezierVectorKey*>(position->FetchKey(0))->outTangent.x, 96);

    // A key that is late by a trace misses its frame. No float is 1 / 480 exactly.
    scene->frameRate = 10;
    Export();
    // One second is 4800 ticks, so at 10 frames per second a frame has 480 and the key must land
    // on 10 exactly.
    EXPECT_EQ(AnimationOf("Keyed")->FetchPositionController()->FetchKey(1)->time, 10);
}

TEST_F(NodeAnimation, OtherTransformsAreSampled)
{
    // Rests for 30 frames, then turns and moves.
    auto* moving = scene->Make<FunctionController>();
    moving->transform = [](TimeValue t, const Matrix3& parent) {
        // Stays 0 up to frame 30 and grows to 1 at frame 60, where the node has turned by one
        // radian and moved by 5.
        const float way = static_cast<float>(std::max(t - Frame(30), 0)) / Frame(30);
        Matrix3 local = Matrix3::Rotation(Quat::FromAngleAxis(way, {0, 1, 1}));
        local.rows[3] = {5 * way, 1, 0};
        return local * parent;
    };
    Node* parent = scene->AddNode("Parent", scene->Make<TriObject>(MakeSheet(1, 1, 1, 1)));
    Place(*scene, parent, {0, 0, 7});
    Node* node = scene->AddNode("Sampled", parent->object, parent);
    node->transform = moving;
    exporter->options.samplingStepForKeyFrames = 7;
    exporter->options.reduceKeysThreshold = 0;
    // Of the resting samples 0, 7, 14, 21 and 28 the reduction keeps just 0 and 28. The samples
    // 35, 42, 49, 56 and 60 differ and stay: 2 + 5 = 7.
    for (const bool reduce : {false, true}) {
        exporter->options.reduceRedondantKeys = reduce;
        Export();
        QXAnimController* position = AnimationOf("Sampled")->FetchPositionController();
        ASSERT_NE(position, nullptr);
        // Frames 0, 7 to 56, and 60; of the rest only its two ends.
        EXPECT_EQ(position->GetKeyCount(), reduce ? 7 : 10);
        // Frame 14 has no key after the reduction; the equal keys at 0 and 28 must still give its
        // place.
        ExpectSamePlaces("Sampled", {0, 14, 28, 42, 60});
    }
}

TEST_F(NodeAnimation, SamplesMissNothingBetweenTheirSteps)
{
    const auto add = [&](const char* name, float turnInFrame, Controller* way, Controller* size = nullptr) {
        auto* turn = scene->Make<FunctionController>();
        // A computed turn has no keys to take over, so the node gets sampled. The lambda copies
        // turnInFrame because it still runs during Export, after add has returned.
        turn->rotation = [turnInFrame](TimeValue t) {
            return Quat::FromAngleAxis(turnInFrame * static_cast<float>(t) / Frame(1), {1, 0, 0});
        };
        TransformController* transform = Place(*scene, AddShape(name), {});
        transform->rotationController = turn;
        transform->positionController = way;
        transform->scaleController = size;
    };
    // Steps of 3 hit frames 18 and 21, at heights 0.9 and 0.45. A line between them passes frame
    // 20 at 0.6 instead of touching 0, so the frame of the key needs a sample too.
    add("Ball", 0.01f,
        scene->Make<KeyedController>(
            std::vector<LinearKey<Point3>>{{0, {0, 0, 9}}, {Frame(20), {0, 0, 0}}, {Frame(40), {0, 0, 9}}}));
    const std::uint32_t step = BezierKeyFlags(TangentType::Step, TangentType::Step);
    // On a line between samples at 18 and 21, frame 19 would already stand at 33 instead of 0.
    add("Cut", 0.01f,
        scene->Make<KeyedController>(
            std::vector<BezierKey<Point3>>{{0, step, {0, 0, 0}}, {Frame(20), step, {99, 0, 0}}}));
    auto* nextShot = scene->Make<FunctionController>();
    // The same jump without a key to announce it. At frame 19.5 the host still stands at 0, where
    // a line from 19 to 20 would be at 49.5.
    nextShot->position = [](TimeValue t) { return Point3{t < Frame(20) ? 0.0f : 99.0f, 0, 0}; };
    add("Next Shot", 0.01f, nextShot);
    // Three frames turn it by 216 degrees, which interpolation between samples would take as 144
    // degrees backwards.
    add("Wheel", Degrees(72), nullptr);
    std::vector<BezierKey<Point3>> places;
    // The division frame / 2 drops the remainder, so the shape moves on each second frame: 0, 0,
    // 1, 1, 2 and so on. Step keys hold it still in between, as at 3.5.
    for (int frame = 0; frame <= 60; ++frame)
        places.push_back({Frame(frame), step, {static_cast<float>(frame / 2), 0, 0}});
    add("Stop Motion", 0.01f, scene->Make<KeyedController>(places));
    auto* beat = scene->Make<FunctionController>();
    beat->scale = [](TimeValue t) {
        // Whole numbers are divided here too: size 1 for frames 0 to 3, 1.6 for 4 to 7, then 1
        // from frame 8.
        return ScaleValue{Point3{1, 1, 1} * (t / Frame(4) % 2 == 0 ? 1 : 1.6f)};
    };
    add("Pulse", 0.01f, nullptr, beat);
    exporter->options.samplingStepForKeyFrames = 3;
    Export();
    ExpectSamePlaces("Ball", {20});
    ExpectSamePlaces("Cut", {19, 20});
    ExpectSamePlaces("Next Shot", {19, 19.5f, 20, 21});
    ExpectSamePlaces("Wheel", {1, 2, 4, 59});
    ExpectSamePlaces("Stop Motion", {3, 3.5f, 4, 59, 59.5f});
    ExpectSamePlaces("Pulse", {3, 3.5f, 4, 7, 8});
}

TEST_F(NodeAnimation, RecordedMotionIsThinnedOutAlsoAfterARest)
{
    std::vector<BezierKey<Point3>> places;
    for (int frame = 0; frame <= 60; ++frame) {
        // Up to frame 39 the keys are steps, yet all hold 0, so they mark no jump that needs a
        // sample of its own. That leaves 60 / 3 + 1 = 21 keys instead of the 61 recorded ones.
        const TangentType type = frame < 40 ? TangentType::Step : TangentType::Linear;
        const auto way = static_cast<float>(std::max(frame - 40, 0));
        places.push_back({Frame(frame), BezierKeyFlags(type, type), {way, 0, 0}});
    }
    TransformController* transform = Place(*scene, AddShape("Recorded"), {});
    transform->positionController = scene->Make<KeyedController>(places);
    transform->rotationController = scene->Make<FunctionController>();
    exporter->options.samplingStepForKeyFrames = 3;
    exporter->options.reduceRedondantKeys = false;
    Export();
    // Frames 0, 3 to 60.
    EXPECT_EQ(AnimationOf("Recorded")->FetchPositionController()->GetKeyCount(), 21);
}

TEST_F(NodeAnimation, WhatUndoesAStretchKeepsItsShapeBetweenSamples)
{
    Node* body = AddShape("Body");
    Place(*scene, body, {}, {}, {1, 1, 2});
    auto* aim = scene->Make<FunctionController>();
    // Ignores the parent, so the turret keeps its shape although the body is stretched to double
    // height. Its transform relative to the body must then halve that height, along an axis that
    // turns against the turret.
    aim->transform = [](TimeValue t, const Matrix3&) {
        return Matrix3::Rotation(Quat::FromAngleAxis(static_cast<float>(t) / Frame(30), {1, 0, 0}));
    };
    scene->AddNode("Turret", body->object, body)->transform = aim;
    // One radian takes 30 frames, so 45 degrees are reached near frame 23.6 and 90 degrees near
    // 47.1. The half frames compared below lie around these two, between samples.
    exporter->options.samplingStepForKeyFrames = 1;
    Export();
    // At 45 degrees the axes of the stretch change their order.
    ExpectSamePlaces("Turret", {0, 22.5f, 23.5f, 24.5f, 47.5f});
}

TEST_F(NodeAnimation, SingleKeysAreDroppedWhenTheUserAsksForIt)
{
    auto* resting = scene->Make<FunctionController>();
    AddShape("Resting")->transform = resting;
    exporter->options.reduceRedondantKeys = true;
    exporter->options.ignore1KeyAnimation = false;
    // A step below 1 must not keep the sampling from finishing; the rest still comes down to one
    // key.
    exporter->options.samplingStepForKeyFrames = -5;
    Export();
    ASSERT_NE(AnimationOf("Resting")->FetchPositionController(), nullptr);
    EXPECT_EQ(AnimationOf("Resting")->FetchPositionController()->GetKeyCount(), 1);

    exporter->options.ignore1KeyAnimation = true;
    Export();
    EXPECT_EQ(loaded->FindObjectByName("Resting", QXClassIds::ObjectAnimation), nullptr);

    // Figures that rest in a gesture go on with what it plays on top of.
    scene->FindNode("Resting")->transform = scene->Make<FunctionController>(BipedSlaveControllerClass);
    exporter->options.SetMode(ExportMode::AnimationOnly);
    Export();
    EXPECT_EQ(file->Count(QXClassIds::ObjectAnimation), 0);
}

TEST_F(NodeAnimation, AnimatedShapeWeightsBecomeNumbersFromZeroToOne)
{
    auto* morpher = scene->Make<Morpher>();
    MorphChannel& keyed = morpher->MakeChannel(1);
    keyed.name = "Smile";
    // The last two numbers of the second key are its eases. The value 50 is a percentage and
    // becomes 0.5, while the eases 1 and 0.5 go over unchanged.
    keyed.weightController =
        scene->Make<KeyedController>(std::vector<TcbKey<float>>{{0, 0}, {Frame(60), 50, 0, 0, 0, 1, 0.5f}});
    MorphChannel& free = morpher->MakeChannel(7);
    free.name = "Blink";
    auto* function = scene->Make<FunctionController>();
    function->number = [](TimeValue t) { return static_cast<float>(t) / Frame(1); };
    free.weightController = function;
    Node* node =
        scene->AddNode("Face", scene->Make<DerivedObject>(scene->Make<TriObject>(MakeSheet(1, 1, 1, 1)),
                                                          std::vector<Modifier*>{morpher}));
    Place(*scene, node, {});
    exporter->options.ExportBlendShapeAnims = true;
    Export();

    QXObjectAnimation* animation = AnimationOf("Face");
    ASSERT_NE(animation, nullptr);
    ASSERT_EQ(animation->CountNamedControllers(), 2);
    // Host channels 1 and 7 become controllers 0 and 1, without gaps.
    QXAnimController* smile = animation->FetchNamedController(0);
    const auto* key = static_cast<QXTCBFloatKey*>(smile->FetchKey(1));
    EXPECT_EQ(key->value, 0.5f);
    EXPECT_EQ(key->easeTo, 1); // a share of the way, whatever the value's unit
    EXPECT_EQ(key->easeFrom, 0.5f);
    float blink = 0;
    // The function gives 30 at frame 30, and 30 percent become 0.3.
    EXPECT_TRUE(animation->FetchNamedController(1)->SampleAt(30, &blink));
    EXPECT_NEAR(blink, 0.3f, 1e-5);
}

/*
 * Tests the removal of animation keys that a curve can do without, and of controllers with a
 * single key. A test fills controllers of the fixture's object animation, lets the scene reduce
 * the animation and looks at the key times left. Keys are removed in place, so the curve test
 * keeps an unreduced copy to sample beside the result, and compares the kept keys with those of a
 * slow, plain reduction.
 */
#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "entities/RQX3dEntity.h"
#include "entities/RenderClasses.h"
#include "export/GeExportContext.h"
#include "tests/support/EngineTest.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <random>
#include <vector>

namespace {

class GeKeyReduction : public EngineTest
{
protected:
    GeKeyReduction()
    {
        RQXRegisterRenderClasses();
        MakeContext();
        scene = std::make_unique<GeExportContext>(context, true);
        entity = scene->CreateEntity("entity", 1);
        object = scene->CreateObjectAnimation(entity, "entity", 1);
        animation = scene->CreateAnimation("animation");
    }

    template <class Key>
    QXAnimController* Fill(std::uint32_t type, const std::vector<Key>& keys, const char* name = nullptr)
    {
        QXAnimController* controller = object->MakeController(type, name);
        for (const Key& key : keys)
            controller->InsertKey(&key);
        return controller;
    }

    std::unique_ptr<GeExportContext> scene;
    RQX3dEntity* entity;
    QXObjectAnimation* object;
    QXAnimation* animation;
};

std::vector<float> TimesOf(QXAnimController& controller)
{
    std::vector<float> times;
    for (int i = 0; i < controller.GetKeyCount(); ++i)
        times.push_back(controller.FetchKey(i)->time);
    return times;
}

float DistanceAt(float time, QXAnimController& a, QXAnimController& b)
{
    // Zeroed, because a vector fills just three of the four floats; the fourth is then 0 in both
    // and adds no difference.
    std::array<float, 4> valueOfA{};
    std::array<float, 4> valueOfB{};
    a.SampleAt(time, valueOfA.data());
    b.SampleAt(time, valueOfB.data());
    float distance = 0;
    for (std::size_t c = 0; c < 4; ++c)
        distance = std::max(distance, std::abs(valueOfA[c] - valueOfB[c]));
    return distance;
}

/// The plain way: a copy of the whole controller, in which each key is taken out and put back when it or one
/// that went just before is missed.
std::vector<float> ReducePlainly(QXAnimController& controller, QXAnimController& trial, float threshold)
{
    trial.CopyKeysFrom(controller);
    // This is the index of key i in the trial. It stays while keys are left out, as the next one
    // slides into the gap, and moves on when a key is put back. For values 0, 1, 2 and a threshold
    // of 0.5, key 1 stays out; without key 2 the curve would rest at 0, so that one returns.
    int place = 1;
    int lastKept = 0;
    for (int i = 1; i < controller.GetKeyCount(); ++i) {
        trial.DeleteKey(place);
        bool isMissed = false;
        // Taking out key i changes the curve back to the last kept key, so the keys gone since
        // then are measured again; otherwise small errors could add up.
        for (int gone = lastKept + 1; gone <= i; ++gone) {
            const float time = controller.FetchKey(gone)->time;
            // A difference equal to the threshold counts as missed, so a threshold of 0 keeps
            // every key.
            isMissed |= !(DistanceAt(time, controller, trial) < threshold);
        }
        if (isMissed) {
            trial.InsertKey(controller.FetchKey(i));
            ++place;
            lastKept = i;
        }
    }
    return TimesOf(trial);
}

} // namespace

TEST_F(GeKeyReduction, TakesOutKeysThatAreNotMissed)
{
    QXAnimController* position =
        Fill<QXVectorKey>(QXControllerType::LinearPosition, {{0, {0, 0, 0}}, {1, {1, 0, 0}}, {2, {2, 0, 0}}});
    EXPECT_EQ(scene->ReduceKeys(animation, 0), 0);
    EXPECT_EQ(scene->ReduceKeys(animation, 0.5f), 1);
    EXPECT_EQ(TimesOf(*position), (std::vector<float>{0, 2}));
    // -1 tells a missing animation from one without removable keys, which gives 0.
    EXPECT_EQ(scene->ReduceKeys(nullptr, 1), -1);
}

TEST_F(GeKeyReduction, SmallChangesDontAddUp)
{
    // The keys go almost once round, about 0.31 apart. That is below the threshold of 1, so
    // comparing neighbours alone would let the whole circle collapse.
    std::vector<QXVectorKey> circle;
    for (int i = 0; i <= 100; ++i) {
        const float angle = 0.0628f * static_cast<float>(i);
        circle.push_back({static_cast<float>(i), {5 * std::cos(angle), 5 * std::sin(angle), 0}});
    }
    QXAnimController* position = Fill(QXControllerType::LinearPosition, circle);
    EXPECT_GT(scene->ReduceKeys(animation, 1), 90);
    for (const QXVectorKey& key : circle) {
        JxVec3 place;
        position->SampleAt(key.time, &place);
        EXPECT_LT(JxLengthVec3(place - key.value), 1.5f) << key.time;
    }
}

TEST_F(GeKeyReduction, ThresholdsForPlacesLeaveTurnsAndOtherUnitsAlone)
{
    // Half a radian changes no quaternion component by more than 0.25, so a threshold of 1 meant
    // for places would lose this turn.
    const JxQuat aside = JxQuat::FromAxisAngle({0, 1, 0}, 0.5f);
    QXAnimController* rotation =
        Fill<QXQuatKey>(QXControllerType::LinearRotation, {{0, {0, 0, 0, 1}}, {1, aside}, {2, {0, 0, 0, 1}}});
    QXAnimController* position = Fill<QXVectorKey>(QXControllerType::LinearPosition,
                                                   {{0, {0, 0, 0}}, {1, {9, 0, 0}}, {2, {9.5f, 0, 0}}});
    // The outcome is that of the units before the scaling: 9 is missed at a threshold of 1, the
    // further 0.5 isn't. Measured as 0.09, key 1 would go as well.
    scene->RescaleScene(0.01f);
    scene->ReduceKeys(animation, 1);
    EXPECT_EQ(TimesOf(*rotation), (std::vector<float>{0, 1, 2}));
    EXPECT_EQ(TimesOf(*position), (std::vector<float>{0, 1}));
}

TEST_F(GeKeyReduction, ScaledThingsMoveOn)
{
    RQX3dEntity* shop = scene->CreateEntity("shop", 2);
    // At rest the shop has no size, but its animation lets it grow to 10. With the cupboard's 10,
    // things inside appear 100 times larger.
    shop->SetScaling({0, 0, 0});
    const QXVectorKey grown{1, {10, 10, 10}};
    scene->CreateObjectAnimation(shop, "shop", 2)
        ->MakeController(QXControllerType::LinearScale)
        ->InsertKey(&grown);
    RQX3dEntity* cupboard = scene->CreateEntity("cupboard", 3);
    cupboard->AttachToParent(shop, false);
    cupboard->SetScaling({10, 10, 10});
    RQX3dEntity* other = scene->CreateEntity("other", 4);
    other->AttachToParent(cupboard, false);
    // The same keys now move an unscaled entity and one in the cupboard, and have to suffice for
    // both. There 0.9 becomes 90 and is missed, while the last 0.001 becomes 0.1 and isn't.
    scene->CreateObjectAnimation(other, "other", 4)->ShareControllers(object);
    QXAnimController* drawer = Fill<QXVectorKey>(QXControllerType::LinearPosition,
                                                 {{0, {0, 0, 0}}, {1, {0.9f, 0, 0}}, {2, {0.901f, 0, 0}}});
    QXAnimController* heart =
        Fill<QXVectorKey>(QXControllerType::LinearScale, {{0, {-0.01f, -0.01f, -0.01f}},
                                                          {1, {-0.014f, -0.014f, -0.014f}},
                                                          {2, {-0.01401f, -0.01401f, -0.01401f}}});
    scene->ReduceKeys(animation, 1);
    EXPECT_EQ(TimesOf(*drawer), (std::vector<float>{0, 1}));
    EXPECT_EQ(TimesOf(*heart), (std::vector<float>{0, 1}));
}

TEST_F(GeKeyReduction, CurvesStayCloseToWhatTheyWere)
{
    QXObjectAnimation* other = scene->CreateObjectAnimation(scene->CreateEntity("other", 2), "other", 2);
    // Detached, so that ReduceKeys leaves the trial controllers alone.
    animation->DetachObjectAnimation(other);
    const auto check = [&](std::uint32_t type, const auto& keys, float threshold) {
        SCOPED_TRACE(testing::Message() << std::hex << type);
        QXAnimController* controller = Fill(type, keys);
        QXAnimController* trial = other->MakeController(type);
        const std::vector<float> needed = ReducePlainly(*controller, *trial, threshold);
        // The plain reduction has thinned out the trial, so it is filled again to serve as the
        // original curve below.
        trial->CopyKeysFrom(*controller);
        scene->ReduceKeys(animation, threshold);

        const std::vector<float> times = TimesOf(*controller);
        EXPECT_GT(needed.size(), 20u);
        EXPECT_LT(times.size(), keys.size());
        // Tangents and steps may need further keys, straight ways don't.
        EXPECT_TRUE(std::includes(times.begin(), times.end(), needed.begin(), needed.end()));
        if (type == QXControllerType::LinearPosition) {
            EXPECT_EQ(times, needed);
        }
        // Half steps also test between the keys, where a curve can swing out although it fits at
        // the keys.
        for (std::size_t half = 0; half < 2 * keys.size(); ++half)
            EXPECT_LT(DistanceAt(0.5f * static_cast<float>(half), *controller, *trial), threshold) << half;
        object->DropController(controller);
        other->Reset();
    };
    std::mt19937 random(5);
    std::uniform_real_distribution<float> number(-1, 1);
    std::vector<QXVectorKey> linear;
    std::vector<QXTCBVectorKey> tcb;
    std::vector<QXBezierVectorKey> bezier;
    std::vector<QXTCBQuatKey> turns;
    constexpr std::uint16_t Modes[] = {QXTangentMode::Smooth, QXTangentMode::Linear, QXTangentMode::Step,
                                       QXTangentMode::Fast,   QXTangentMode::Slow,   QXTangentMode::Custom};
    JxVec3 place;
    for (int i = 0; i < 600; ++i) {
        // Wanders about, trembles on the spot, and goes straight on.
        const int phase = i / 50 % 3;
        // A phase lasts 50 keys: key 120 has 120 / 50 % 3 = 2 and goes straight on. Trembling adds
        // up to at most 0.05 per axis in that time, below the threshold of 0.1.
        const float step = phase == 0 ? 0.3f : 0.001f;
        place += JxVec3(step * number(random), step * number(random), phase == 2 ? 0.2f : 0.0f);
        const auto time = static_cast<float>(i);
        linear.push_back({time, place});
        tcb.push_back({time, place});
        bezier.push_back({time, place});
        turns.push_back({time, JxQuat::FromAxisAngle({0, 1, 0}, 0.1f * place.x)});
        if (phase != 0)
            continue;
        tcb.back().tension = number(random);
        tcb.back().bias = number(random);
        bezier.back().inMode = Modes[random() % 6];
        bezier.back().outMode = Modes[random() % 6];
        bezier.back().outTangent = {0.1f * number(random), 0, 0};
        turns.back().continuity = number(random);
    }
    check(QXControllerType::LinearPosition, linear, 0.1f);
    check(QXControllerType::TCBPosition, tcb, 0.1f);
    check(QXControllerType::BezierPosition, bezier, 0.1f);
    check(QXControllerType::TCBRotation, turns, 0.01f);
}

TEST_F(GeKeyReduction, DropsControllersWithOneKey)
{
    Fill<QXVectorKey>(QXControllerType::LinearPosition, {{0, {1, 2, 3}}});
    // Two equal keys still count as two, so this controller stays.
    Fill<QXVectorKey>(QXControllerType::LinearScale, {{0, {1, 2, 3}}, {5, {1, 2, 3}}});
    // Two in a row have to go, which would fail if a removal made the search skip the next
    // controller.
    Fill<QXFloatKey>(QXControllerType::LinearFloat, {{0, 1}}, "first");
    Fill<QXFloatKey>(QXControllerType::LinearFloat, {{0, 1}}, "second");
    Fill<QXFloatKey>(QXControllerType::LinearFloat, {{0, 0}, {1, 0.5f}, {2, 1}}, "third");
    EXPECT_EQ(scene->RemoveSingleKeyControllers(animation), 3);
    EXPECT_FALSE(object->HasPosition());
    EXPECT_TRUE(object->HasScale());
    ASSERT_EQ(object->CountNamedControllers(), 1);
    EXPECT_EQ(scene->ReduceBlendShapeKeys(animation, 0.1f), 1);
    EXPECT_EQ(object->FetchNamedController(0)->GetKeyCount(), 2);
}

#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "entities/RQX3dEntity.h"
#include "entities/RenderClasses.h"
#include "export/GeExportContext.h"
#include "tests/support/EngineTest.h"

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

/// The plain way: a copy of the whole controller, in which each key is taken out and put back when it or one
/// that went just before is missed.
std::vector<float> ReducePlainly(QXAnimController& controller, QXAnimController& trial, float threshold)
{
    trial.CopyKeysFrom(controller);
    int place = 1;
    int lastKept = 0;
    for (int i = 1; i < controller.GetKeyCount(); ++i) {
        trial.DeleteKey(place);
        bool isMissed = false;
        for (int gone = lastKept + 1; gone <= i; ++gone) {
            const float time = controller.FetchKey(gone)->time;
            std::array<float, 4> with{};
            std::array<float, 4> without{};
            controller.SampleAt(time, with.data());
            trial.SampleAt(time, without.data());
            for (std::size_t c = 0; c < 4; ++c)
                isMissed |= !(std::abs(with[c] - without[c]) < threshold);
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
    EXPECT_EQ(scene->ReduceKeys(nullptr, 1), -1);
}

TEST_F(GeKeyReduction, SmallChangesDontAddUp)
{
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
    const JxQuat aside = JxQuat::FromAxisAngle({0, 1, 0}, 0.5f);
    QXAnimController* rotation =
        Fill<QXQuatKey>(QXControllerType::LinearRotation, {{0, {0, 0, 0, 1}}, {1, aside}, {2, {0, 0, 0, 1}}});
    QXAnimController* position = Fill<QXVectorKey>(QXControllerType::LinearPosition,
                                                   {{0, {0, 0, 0}}, {1, {9, 0, 0}}, {2, {9.5f, 0, 0}}});
    scene->RescaleScene(0.01f);
    scene->ReduceKeys(animation, 1);
    EXPECT_EQ(TimesOf(*rotation), (std::vector<float>{0, 1, 2}));
    EXPECT_EQ(TimesOf(*position), (std::vector<float>{0, 1}));
}

TEST_F(GeKeyReduction, KeepsTheSameKeysAsTrialsOnTheWholeController)
{
    std::mt19937 random(5);
    std::uniform_real_distribution<float> number(-1, 1);
    QXObjectAnimation* other = scene->CreateObjectAnimation(scene->CreateEntity("other", 2), "other", 2);
    const auto compare = [&](std::uint32_t type, const auto& keys, float threshold) {
        QXAnimController* controller = Fill(type, keys);
        const std::vector<float> expected =
            ReducePlainly(*controller, *other->MakeController(type), threshold);
        scene->ReduceKeys(animation, threshold);
        EXPECT_EQ(TimesOf(*controller), expected) << std::hex << type;
        EXPECT_GT(expected.size(), 20u);
        EXPECT_LT(expected.size(), keys.size());
        object->DropController(controller);
        other->Reset();
    };
    std::vector<QXTCBVectorKey> tcb;
    std::vector<QXBezierVectorKey> bezier;
    std::vector<QXTCBQuatKey> turns;
    constexpr std::uint16_t Modes[] = {QXTangentMode::Smooth, QXTangentMode::Linear, QXTangentMode::Step,
                                       QXTangentMode::Fast,   QXTangentMode::Slow,   QXTangentMode::Custom};
    JxVec3 place;
    for (int i = 0; i < 300; ++i) {
        place += JxVec3(0.3f * number(random), 0.3f * number(random), 0);
        const auto time = static_cast<float>(i);
        tcb.push_back({time, place});
        tcb.back().tension = number(random);
        tcb.back().bias = number(random);
        bezier.push_back({time, place});
        bezier.back().inMode = Modes[random() % 6];
        bezier.back().outMode = Modes[random() % 6];
        bezier.back().outTangent = {0.1f * number(random), 0, 0};
        turns.push_back({time, JxQuat::FromAxisAngle({0, 1, 0}, 0.1f * place.x)});
        turns.back().continuity = number(random);
    }
    compare(QXControllerType::TCBPosition, tcb, 0.1f);
    compare(QXControllerType::BezierPosition, bezier, 0.1f);
    compare(QXControllerType::TCBRotation, turns, 0.01f);
}

TEST_F(GeKeyReduction, DropsControllersWithOneKey)
{
    Fill<QXVectorKey>(QXControllerType::LinearPosition, {{0, {1, 2, 3}}});
    Fill<QXVectorKey>(QXControllerType::LinearScale, {{0, {1, 2, 3}}, {5, {1, 2, 3}}});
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

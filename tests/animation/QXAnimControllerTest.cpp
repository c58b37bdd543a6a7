#include "animation/controllers/QXBezierControllers.h"
#include "animation/controllers/QXLinearControllers.h"
#include "animation/controllers/QXTCBControllers.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <vector>

namespace {
void MakeValue(float seed, float& value)
{
    value = seed;
}

void MakeValue(float seed, JxVec3& value)
{
    value = {seed, -seed, 2.0f * seed};
}

void MakeValue(float seed, JxQuat& value)
{
    value = JxQuat::FromAxisAngle(JxAxisZ, 0.1f * seed);
}

template <class Controller>
class QXAnimControllerTest : public testing::Test
{
protected:
    using Value = typename Controller::Value;
    using Key = std::remove_pointer_t<decltype(std::declval<Controller&>().FetchKey(0))>;

    static Value ValueOf(float seed)
    {
        Value value;
        MakeValue(seed, value);
        return value;
    }

    int Insert(float time, float seed)
    {
        const Key key(time, ValueOf(seed));
        return controller.InsertKey(&key);
    }

    Value Sample(float time)
    {
        Value value = ValueOf(-9.0f);
        EXPECT_TRUE(controller.SampleAt(time, &value));
        return value;
    }

    Controller controller;
};

using ValueControllers =
    testing::Types<QXLinearFloatController, QXLinearPositionController, QXLinearScaleController,
                   QXLinearRotationController, QXLinearScaleAxisController, QXTCBFloatController,
                   QXTCBPositionController, QXTCBScaleController, QXTCBRotationController,
                   QXTCBScaleAxisController, QXBezierFloatController, QXBezierPositionController,
                   QXBezierScaleController>;
TYPED_TEST_SUITE(QXAnimControllerTest, ValueControllers);
} // namespace

TYPED_TEST(QXAnimControllerTest, KeepsKeysInTimeOrderAndClampsOutsideThem)
{
    auto value = this->ValueOf(7.0f);
    EXPECT_FALSE(this->controller.SampleAt(0.0f, &value));
    EXPECT_EQ(value, this->ValueOf(7.0f));

    EXPECT_EQ(this->Insert(2.0f, 20.0f), 0);
    EXPECT_EQ(this->Sample(1.0f), this->ValueOf(20.0f));
    EXPECT_EQ(this->Insert(1.0f, 1.0f), 0);
    EXPECT_EQ(this->Insert(3.0f, 3.0f), 2);
    EXPECT_EQ(this->Insert(2.0f, 2.0f), 1);
    EXPECT_EQ(this->controller.InsertKey(nullptr), -1);
    ASSERT_EQ(this->controller.GetKeyCount(), 3);

    const struct
    {
        float time, seed;
    } cases[] = {{-5.0f, 1.0f}, {1.0f, 1.0f}, {2.0f, 2.0f}, {3.0f, 3.0f}, {9.0f, 3.0f}};
    for (const auto& [time, seed] : cases)
        EXPECT_TRUE(QXIsWithin(this->Sample(time), this->ValueOf(seed), 1e-5f)) << time;
    EXPECT_EQ(this->Sample(std::numeric_limits<float>::quiet_NaN()), this->ValueOf(1.0f));

    this->controller.DeleteKey(0);
    this->controller.DeleteKey(2);
    this->controller.DeleteKey(-1);
    EXPECT_EQ(this->controller.GetKeyCount(), 2);
    EXPECT_EQ(this->Sample(0.0f), this->ValueOf(2.0f));
    EXPECT_EQ(this->controller.FetchKey(2), nullptr);
}

TYPED_TEST(QXAnimControllerTest, ComparesWithinTheThreshold)
{
    TypeParam other;
    EXPECT_TRUE(this->controller.IsSimilar(&other, 0.0f));
    EXPECT_FALSE(this->controller.IsSimilar(nullptr, 0.0f));

    this->Insert(1.0f, 1.0f);
    this->Insert(2.0f, 2.0f);
    this->controller.SetLength(50.0f);
    EXPECT_FALSE(this->controller.IsSimilar(&other, 100.0f));
    EXPECT_TRUE(other.CopyKeysFrom(this->controller));
    EXPECT_EQ(other.GetLength(), 50.0f);
    EXPECT_TRUE(this->controller.IsSimilar(&other, 0.0f));

    other.FetchKey(1)->time = 2.25f;
    EXPECT_FALSE(this->controller.IsSimilar(&other, 0.2f));
    EXPECT_TRUE(this->controller.IsSimilar(&other, 0.25f));
    other.FetchKey(1)->time = std::numeric_limits<float>::quiet_NaN();
    EXPECT_FALSE(this->controller.IsSimilar(&other, 100.0f));
}

TYPED_TEST(QXAnimControllerTest, ReadsWhatItWroteAndRefusesDumpsThatEndTooSoon)
{
    this->Insert(1.0f, 1.0f);
    this->Insert(2.0f, 2.0f);
    this->Insert(4.0f, 5.0f);
    const std::int64_t size = this->controller.WriteKeys(nullptr);
    std::vector<char> dump(size);
    ASSERT_EQ(this->controller.WriteKeys(dump.data()), size);

    TypeParam read;
    EXPECT_EQ(read.ReadKeys(dump.data(), size + 4), size);
    EXPECT_TRUE(read.IsSimilar(&this->controller, 0.0f));
    EXPECT_EQ(read.ReadKeys(nullptr, size), 0);
    EXPECT_EQ(read.GetKeyCount(), 3);

    for (std::int64_t cut = 1; cut < size; ++cut) {
        const std::vector<char> part(dump.begin(), dump.begin() + cut);
        EXPECT_EQ(read.ReadKeys(part.data(), cut), 0) << cut;
        EXPECT_EQ(read.GetKeyCount(), 0);
    }
    for (const std::int32_t count : {4, 0x7FFFFFFF, -1}) {
        std::memcpy(dump.data(), &count, sizeof(count));
        EXPECT_EQ(read.ReadKeys(dump.data(), size), 0) << count;
        EXPECT_EQ(read.GetKeyCount(), 0);
    }
}

TEST(QXAnimController, RefusesKeysOfAnotherType)
{
    QXLinearPositionController position;
    QXLinearScaleController scale;
    const QXVectorKey key(1.0f, {1.0f, 2.0f, 3.0f});
    scale.InsertKey(&key);
    EXPECT_FALSE(position.CopyKeysFrom(scale));
    EXPECT_EQ(position.GetKeyCount(), 0);
    position.InsertKey(&key);
    EXPECT_FALSE(position.IsSimilar(&scale, 100.0f));
}

TEST(QXAnimController, AKeyOfTheSameTimeKeepsItsShape)
{
    QXTCBFloatController controller, other;
    QXTCBFloatKey shaped(1.0f, 5.0f);
    shaped.tension = 0.5f;
    controller.InsertKey(&shaped);
    const QXTCBFloatKey plain(1.0f, 6.0f);
    controller.InsertKey(&plain);
    EXPECT_EQ(controller.FetchKey(0)->value, 6.0f);
    EXPECT_EQ(controller.FetchKey(0)->tension, 0.5f);

    other.InsertKey(&plain);
    EXPECT_FALSE(controller.IsSimilar(&other, 100.0f));
}

TEST(QXBezierControllers, DumpsHoldOnlyCustomTangents)
{
    const struct
    {
        std::uint16_t inMode, outMode;
        int floatKeySize, vectorKeySize;
    } cases[] = {{QXTangentMode::Smooth, QXTangentMode::Linear, 12, 20},
                 {QXTangentMode::Custom, QXTangentMode::Smooth, 16, 32},
                 {QXTangentMode::Step, QXTangentMode::Custom, 16, 32},
                 {QXTangentMode::Custom, QXTangentMode::Custom, 20, 44}};
    for (const auto& [inMode, outMode, floatKeySize, vectorKeySize] : cases) {
        QXBezierFloatController floats, read;
        QXBezierFloatKey floatKey(1.0f, 2.0f);
        floatKey.inMode = inMode;
        floatKey.outMode = outMode;
        floatKey.inTangent = 3.0f;
        floatKey.outTangent = 4.0f;
        floats.InsertKey(&floatKey);
        const int size = 4 + floatKeySize;
        ASSERT_EQ(floats.WriteKeys(nullptr), size);
        std::vector<char> dump(size);
        floats.WriteKeys(dump.data());
        EXPECT_EQ(read.ReadKeys(dump.data(), size), size);
        EXPECT_TRUE(read.IsSimilar(&floats, 0.0f));
        const std::vector<char> cut(dump.begin(), dump.end() - 4);
        EXPECT_EQ(read.ReadKeys(cut.data(), size - 4), 0);
        EXPECT_EQ(read.GetKeyCount(), 0);

        QXBezierPositionController vectors;
        QXBezierVectorKey vectorKey(1.0f, {});
        vectorKey.inMode = inMode;
        vectorKey.outMode = outMode;
        vectors.InsertKey(&vectorKey);
        EXPECT_EQ(vectors.WriteKeys(nullptr), 4 + vectorKeySize);
    }
}

// The samples expected below were worked out apart from this code, in double precision.

TEST(QXTCBControllers, FloatsFollowTensionContinuityBiasAndEase)
{
    const struct
    {
        float time, value, tension, continuity, bias, easeTo, easeFrom;
    } keys[] = {{0, 1, 0.2f, 0, 0, 0, 0.3f},
                {10, 5, 0.1f, -0.4f, 0.5f, 0.25f, 0},
                {15, -2, -0.3f, 0.6f, -0.2f, 0, 0.5f},
                {30, 3, 0.5f, 0.1f, 0.1f, 0.8f, 0.1f}};
    QXTCBFloatController controller;
    for (const auto& [time, value, tension, continuity, bias, easeTo, easeFrom] : keys) {
        QXTCBFloatKey key(time, value);
        key.tension = tension;
        key.continuity = continuity;
        key.bias = bias;
        key.easeTo = easeTo;
        key.easeFrom = easeFrom;
        controller.InsertKey(&key);
    }
    const struct
    {
        float time, value;
    } samples[] = {{2, 1.329887f},   {5, 2.930690f},   {9, 4.904839f},  {12, 2.101197f},
                   {14, -1.776858f}, {18, -2.321839f}, {25, 1.862508f}, {29, 2.965452f}};
    float value = 0.0f;
    for (const auto& [time, expected] : samples) {
        controller.SampleAt(time, &value);
        EXPECT_NEAR(value, expected, 2e-5f) << time;
    }

    // A changed key changes the curve on the far side of its neighbour.
    const QXTCBFloatKey raised(30, 9);
    controller.InsertKey(&raised);
    controller.SampleAt(14, &value);
    EXPECT_GT(std::abs(value - -1.776858f), 0.01f);
}

TEST(QXTCBControllers, TwoKeysSufficeForACurve)
{
    QXTCBFloatController controller;
    QXTCBFloatKey first(0, 0), last(1, 1);
    first.tension = 0.5f;
    controller.InsertKey(&first);
    controller.InsertKey(&last);
    float value = 0.0f;
    controller.SampleAt(0.25f, &value);
    EXPECT_NEAR(value, 0.1796875f, 1e-6f);
}

TEST(QXTCBControllers, RotationsTakeTheShortWayBetweenKeysOfEitherSign)
{
    const struct
    {
        float time;
        JxQuat rotation;
        float tension, continuity, bias, easeTo, easeFrom;
    } keys[] = {{0, {0, 0, 0.0998334f, 0.9950042f}, 0, 0, 0, 0, 0},
                {4, {0, -0.4555307f, -0.4555307f, -0.7648422f}, 0.2f, 0.3f, -0.5f, 0, 0.2f},
                {10, {0.6710335f, 0.6710335f, 0, 0.3153224f}, -0.1f, 0, 0.4f, 0.1f, 0}};
    QXTCBRotationController controller;
    for (const auto& [time, rotation, tension, continuity, bias, easeTo, easeFrom] : keys) {
        QXTCBQuatKey key(time, rotation);
        key.tension = tension;
        key.continuity = continuity;
        key.bias = bias;
        key.easeTo = easeTo;
        key.easeFrom = easeFrom;
        controller.InsertKey(&key);
    }
    const struct
    {
        float time;
        JxQuat rotation;
    } samples[] = {{1, {-0.027640f, 0.121347f, 0.222101f, 0.965870f}},
                   {3, {-0.078617f, 0.351300f, 0.443550f, 0.820775f}},
                   {5, {-0.035850f, -0.485846f, -0.447729f, -0.749805f}},
                   {9, {-0.594846f, -0.680843f, -0.085351f, -0.417466f}}};
    for (const auto& [time, expected] : samples) {
        JxQuat rotation;
        controller.SampleAt(time, &rotation);
        EXPECT_TRUE(QXIsWithin(rotation, expected, 2e-5f)) << time;
    }
}

TEST(QXTCBControllers, WhatSwingsGoesBackTheWayItCame)
{
    const JxVec3 axis{0.6f, 0, 0.8f};
    for (const float swing : {1.0f, 1.6f, 3.0f}) {
        QXTCBRotationController controller;
        for (int i = 0; i < 5; ++i) {
            const QXTCBQuatKey key(10.0f * static_cast<float>(i),
                                   JxQuat::FromAxisAngle(axis, i % 2 == 0 ? 0 : swing));
            controller.InsertKey(&key);
        }
        const JxQuat middle = JxQuat::FromAxisAngle(axis, swing / 2);
        for (const float time : {15.0f, 25.0f}) {
            JxQuat rotation;
            controller.SampleAt(time, &rotation);
            const float cosine =
                rotation.x * middle.x + rotation.y * middle.y + rotation.z * middle.z + rotation.w * middle.w;
            EXPECT_NEAR(std::abs(cosine), 1, 1e-4f) << swing << " at " << time;
        }
    }
}

TEST(QXBezierControllers, FloatsFollowEveryTangentMode)
{
    using Mode = QXTangentMode;
    const struct
    {
        float time, value;
        std::uint16_t inMode, outMode;
        float inTangent, outTangent;
    } keys[] = {{0, 1, Mode::Smooth, Mode::Smooth, 0, 0},   {5, 4, Mode::Smooth, Mode::Smooth, 0, 0},
                {8, 2, Mode::Linear, Mode::Linear, 0, 0},   {12, 6, Mode::Linear, Mode::Smooth, 0, 0},
                {20, 0, Mode::Fast, Mode::Linear, 0, 0},    {24, 3, Mode::Smooth, Mode::Slow, 0, 0},
                {30, 5, Mode::Custom, Mode::Step, 0.5f, 0}, {33, 9, Mode::Linear, Mode::Custom, 0, -1.25f},
                {40, -1, Mode::Smooth, Mode::Smooth, 0, 0}};
    QXBezierFloatController controller;
    controller.SetLength(50.0f);
    for (const auto& [time, value, inMode, outMode, inTangent, outTangent] : keys) {
        QXBezierFloatKey key(time, value);
        key.inMode = inMode;
        key.outMode = outMode;
        key.inTangent = inTangent;
        key.outTangent = outTangent;
        controller.InsertKey(&key);
    }
    const struct
    {
        float time, value;
    } samples[] = {{2, 3.150000f},  {6, 3.650000f},  {10, 4.000000f}, {14, 6.750000f}, {22, 1.625000f},
                   {28, 5.222222f}, {31, 5.000000f}, {33, 9.000000f}, {35, 7.114189f}, {39, 1.870845f}};
    for (const auto& [time, expected] : samples) {
        float value = 0.0f;
        controller.SampleAt(time, &value);
        EXPECT_NEAR(value, expected, 2e-5f) << time;
    }
}

TEST(QXBezierControllers, ASingleKeyHasNoTangents)
{
    for (const std::uint16_t mode : {QXTangentMode::Smooth, QXTangentMode::Linear, QXTangentMode::Fast}) {
        QXBezierFloatController controller;
        QXBezierFloatKey key(3, 5);
        key.inMode = key.outMode = mode;
        key.inTangent = key.outTangent = 7.0f;
        controller.InsertKey(&key);
        controller.UpdateAllTangents();
        EXPECT_EQ(controller.FetchKey(0)->inTangent, 0.0f);
        EXPECT_EQ(controller.FetchKey(0)->outTangent, 0.0f);
    }
}

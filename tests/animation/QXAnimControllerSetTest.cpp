#include "animation/controllers/QXAnimControllerSet.h"

#include <gtest/gtest.h>

TEST(QXAnimControllerSet, MakesEveryTypeOfControllerInItsPlace)
{
    using Type = QXControllerType;
    using Channel = QXControllerChannel;
    const struct
    {
        std::uint32_t asked, made;
    } cases[] = {{Channel::Position, Type::LinearPosition},
                 {Channel::Rotation, Type::LinearRotation},
                 {Channel::Scale, Type::LinearScale},
                 {Channel::Morph, Type::Morph},
                 {Type::LinearPosition, Type::LinearPosition},
                 {Type::TCBPosition, Type::TCBPosition},
                 {Type::BezierPosition, Type::BezierPosition},
                 {Type::LinearRotation, Type::LinearRotation},
                 {Type::TCBRotation, Type::TCBRotation},
                 {Type::LinearScale, Type::LinearScale},
                 {Type::TCBScale, Type::TCBScale},
                 {Type::BezierScale, Type::BezierScale},
                 {Type::LinearScaleAxis, Type::LinearScaleAxis},
                 {Type::TCBScaleAxis, Type::TCBScaleAxis},
                 {Type::Morph, Type::Morph},
                 {Type::LinearFloat, Type::LinearFloat},
                 {Type::TCBFloat, Type::TCBFloat},
                 {Type::BezierFloat, Type::BezierFloat}};
    QXAnimControllerSet set;
    set.SetLength(30.0f);
    for (const auto& [asked, made] : cases) {
        QXAnimController* const controller = set.CreateController(asked, "Smile");
        ASSERT_TRUE(controller) << std::hex << asked;
        EXPECT_EQ(controller->GetType(), made);
        EXPECT_EQ(controller->GetLength(), 30.0f);
        QXAnimController* const stored = controller->GetChannel() == Channel::Float
                                             ? set.GetNamedControllers()[0].controller.get()
                                             : set.GetController(controller->GetChannel());
        EXPECT_EQ(stored, controller);
    }
    EXPECT_EQ(set.GetNamedControllers().Count(), 1);
    for (const std::uint32_t unknown : {0u, 8u, 0x20u, 0x12345601u})
        EXPECT_FALSE(set.CreateController(unknown, "Smile"));
}

namespace {
/// A position channel, a named controller with keys at 0 and 10, and a name without controller.
class QXAnimControllerSetTest : public testing::Test
{
protected:
    QXAnimControllerSetTest()
    {
        const QXVectorKey position(5.0f, {1.0f, 2.0f, 3.0f});
        set.CreateController(QXControllerType::LinearPosition)->InsertKey(&position);
        const QXFloatKey first(0.0f, 1.0f), last(10.0f, 3.0f);
        QXAnimController* const smile = set.CreateController(QXControllerType::LinearFloat, "Smile");
        smile->InsertKey(&first);
        smile->InsertKey(&last);
        set.SetNamedController(nullptr, "Frown");
    }

    QXAnimControllerSet set;
};
} // namespace

TEST_F(QXAnimControllerSetTest, CopiesAndComparesAllItHolds)
{
    QXAnimControllerSet copy;
    copy.CopyFrom(&set);
    set.CopyFrom(&set);
    EXPECT_EQ(copy.GetLength(), QXAnimControllerSet::DefaultLength);
    ASSERT_EQ(copy.GetNamedControllers().Count(), 2);
    EXPECT_STREQ(copy.GetNamedControllers()[1].name.CStr(), "Frown");
    EXPECT_TRUE(copy.IsSimilar(&set, 0.0f));
    EXPECT_TRUE(set.IsSimilar(&copy, 0.0f));
    EXPECT_EQ(set.MemorySize(), 56 + (4 + 16) + 16 + (4 + 2 * 8) + 16);

    // Channels may differ by the threshold, named controllers may not.
    const QXVectorKey moved(5.0f, {1.0f, 2.0f, 3.5f});
    copy.GetController(QXControllerChannel::Position)->InsertKey(&moved);
    EXPECT_TRUE(copy.IsSimilar(&set, 0.5f));
    const QXFloatKey changed(10.0f, 3.5f);
    copy.GetNamedControllers()[0].controller->InsertKey(&changed);
    EXPECT_FALSE(copy.IsSimilar(&set, 0.5f));

    // Only the channels of the set that is asked count.
    copy.CopyFrom(&set);
    copy.DropController(QXControllerChannel::Position);
    EXPECT_TRUE(copy.IsSimilar(&set, 0.0f));
    EXPECT_FALSE(set.IsSimilar(&copy, 0.0f));

    copy.CopyFrom(nullptr);
    EXPECT_EQ(copy.GetLength(), 0.0f);
    EXPECT_EQ(copy.GetNamedControllers().Count(), 0);
}

TEST_F(QXAnimControllerSetTest, ScalesTimesAndSamplesNamedControllers)
{
    for (const float ignored : {1.0f, 0.0f, -1.0f})
        set.ScaleKeyTimes(ignored);
    set.ScaleKeyTimes(2.0f);
    EXPECT_EQ(set.GetController(QXControllerChannel::Position)->FetchKey(0)->time, 10.0f);
    EXPECT_EQ(set.GetLength(), QXAnimControllerSet::DefaultLength);

    // A curve with tangents of its own only takes longer.
    QXAnimController* const curve = set.CreateController(QXControllerType::BezierPosition);
    for (const float time : {0.0f, 10.0f, 15.0f}) {
        QXBezierVectorKey key(time, {time, 0.0f, 0.0f});
        key.outMode = QXTangentMode::Custom;
        key.outTangent = {0.0f, 4.0f, 0.0f};
        curve->InsertKey(&key);
    }
    JxVec3 before, after;
    curve->SampleAt(3.0f, &before);
    set.ScaleKeyTimes(4.0f);
    curve->SampleAt(12.0f, &after);
    EXPECT_LT(JxLengthVec3(after - before), 1e-5f);
    set.ScaleKeyTimes(0.25f);

    JxArray<QXNamedFloatSample> samples;
    set.SampleNamed(5.0f, samples, true);
    ASSERT_EQ(samples.Count(), 1);
    EXPECT_STREQ(samples[0].entry->name.CStr(), "Smile");
    EXPECT_EQ(samples[0].value, 1.5f);
    EXPECT_EQ(samples[0].first, 1.0f);
    EXPECT_EQ(samples[0].last, 3.0f);

    // Null takes an entry away.
    set.SetNamedController(nullptr, "Smile");
    ASSERT_EQ(set.GetNamedControllers().Count(), 1);
    EXPECT_STREQ(set.GetNamedControllers()[0].name.CStr(), "Frown");
}

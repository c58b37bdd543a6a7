/*
 * Checks what animation controllers return at, between and beyond their keys. A KeyedController
 * takes its class and its interpolation from the type of the keys it is given, and a query for
 * another kind of value returns the caller's default. TransformController then combines a position
 * controller with a fixed rotation and scale, and reports how long its result holds.
 */
#include "platform/host/HostControllers.h"

#include <gtest/gtest.h>

#include <cmath>

static constexpr std::uint32_t Smooth = BezierKeyFlags(TangentType::Smooth, TangentType::Smooth);
static constexpr std::uint32_t Linear = BezierKeyFlags(TangentType::Linear, TangentType::Linear);
static constexpr std::uint32_t Step = BezierKeyFlags(TangentType::Step, TangentType::Step);
static constexpr std::uint32_t Fast = BezierKeyFlags(TangentType::Fast, TangentType::Fast);
static constexpr std::uint32_t Custom = BezierKeyFlags(TangentType::Custom, TangentType::Custom);

using BezierKeys = std::vector<BezierKey<float>>;
using TcbKeys = std::vector<TcbKey<float>>;

TEST(HostControllers, KeysGiveTheValuesBetweenThem)
{
    // The expected values can be worked out by hand. Linear at 25 gives 1 + 0.25 * 2 = 1.5. Fast
    // at both ends is a cubic Bezier curve with the control values 0, 6, 3, 9. Own tangents of 0.3
    // over 100 ticks put the inner control values at 0.3 * 100 / 3 = 10, so the middle is 2 * 3/8
    // * 10 = 7.5. Easing turns 0.25 into 0.125, which then goes into 3e² - 2e³.
    struct Case
    {
        const char* name;
        KeyList keys;
        TimeValue time;
        float value;
    } cases[] = {
        {"linear", std::vector<LinearKey<float>>{{0, 1}, {100, 3}}, 25, 1.5f},
        {"before the first", std::vector<LinearKey<float>>{{0, 1}, {100, 3}}, -5, 1},
        {"after the last", std::vector<LinearKey<float>>{{0, 1}, {100, 3}}, 500, 3},
        {"bezier, straight", BezierKeys{{0, Linear, 0}, {100, Linear, 10}}, 30, 3},
        {"bezier, holding", BezierKeys{{0, Step, 2}, {100, Step, 10}}, 99, 2},
        {"bezier, held until the key", BezierKeys{{0, Step, 2}, {100, Step, 10}}, 100, 10},
        {"bezier, fast at both ends", BezierKeys{{0, Fast, 0}, {100, Fast, 9}}, 25,
         0.75f * 0.75f * 0.25f * 3 * 6 + 0.75f * 0.0625f * 3 * 3 + 0.015625f * 9},
        {"bezier, own tangents", BezierKeys{{0, Custom, 0, 0, 0.3f}, {100, Custom, 0, 0.3f, 0}}, 50, 7.5f},
        // The tangent at the top is level and those at the ends aim at a parabola.
        {"bezier, smooth", BezierKeys{{0, Smooth, 0}, {100, Smooth, 10}, {200, Smooth, 0}}, 50, 7.5f},
        {"TCB", TcbKeys{{0, 0}, {100, 1}}, 50, 0.5f},
        {"TCB, eased out and in", TcbKeys{{0, 0, 1, 0, 0, 0, 0.5f}, {100, 1, 1, 0, 0, 0.5f, 0}}, 25,
         3 * 0.015625f - 2 * 0.001953125f},
    };
    for (const Case& one : cases) {
        SCOPED_TRACE(one.name);
        // No case expects the default of -1, so a controller that ignored its keys would fail.
        EXPECT_NEAR(KeyedController(one.keys).FloatAt(one.time, -1), one.value, 1e-5f);
    }
}

TEST(HostControllers, OtherValuesAndMissingKeysLeaveTheGivenValue)
{
    // With parentheses in place of the braces this line would declare a function.
    KeyedController empty{TcbKeys()};
    EXPECT_EQ(empty.Class(), TcbFloatClass);
    EXPECT_EQ(empty.FloatAt(10, 7), 7);
    KeyedController position{std::vector<LinearKey<Point3>>{{0, {1, 2, 3}}}};
    // The keys hold points, so a question for a float gets the default.
    EXPECT_EQ(position.FloatAt(10, 7), 7);
    EXPECT_EQ(position.PositionAt(10, {}), (Point3{1, 2, 3}));

    EXPECT_EQ(KeysOf<LinearKey<Point3>>(&position).size(), 1u);
    EXPECT_TRUE(KeysOf<TcbKey<Point3>>(&position).empty());
    EXPECT_TRUE(KeysOf<LinearKey<Point3>>(nullptr).empty());
}

TEST(HostControllers, TurnsOfRotationKeysAddUp)
{
    // Half-way between two keys is half-way between the turns.
    auto quarter = static_cast<float>(M_PI_2);
    // The turns are 90, -180, 270 and 360 degrees. As orientations, 270 equals -90 and 360 equals
    // no turn, so blending orientations the short way would fail; the angles of the keys have to
    // be kept.
    for (float turn : {quarter, -2 * quarter, 3 * quarter, 4 * quarter}) {
        std::vector<TcbKey<AngleAxis>> keys;
        // Each key holds the turn since the key before it, so the first has none and the key at
        // 400 stands at four turns.
        for (int i = 0; i <= 4; i++)
            keys.push_back({i * 100, {i == 0 ? 0 : turn, {0, 0, 1}}});
        KeyedController controller(keys);
        for (TimeValue t : {0, 50, 100, 250, 399, 400}) {
            SCOPED_TRACE(std::to_string(turn) + " at " + std::to_string(t));
            Quat expected = Quat::FromAngleAxis(turn * static_cast<float>(t) / 100, {0, 0, 1});
            // A rotation times the inverse of an equal one is the identity, which avoids comparing
            // components.
            EXPECT_TRUE((controller.RotationAt(t, {}) * expected.Inverse()).IsIdentity(2e-3f));
        }
    }
}

TEST(HostControllers, TransformScalesThenTurnsThenMoves)
{
    KeyedController position{std::vector<LinearKey<Point3>>{{0, {0, 0, 0}}, {100, {10, 0, 0}}}};
    TransformController transform;
    transform.positionController = &position;
    transform.rotation = Quat::FromAngleAxis(static_cast<float>(M_PI_2), {0, 0, 1});
    transform.scale.factors = {2, 1, 1};
    Matrix3 parent = Matrix3::Translation({0, 0, 5});
    // The point goes from {1, 0, 0} to {2, 0, 0} by scaling, {0, -2, 0} by turning, {5, -2, 0} by
    // moving and {5, -2, 5} by the parent. Turning before scaling would leave y at -1.
    Point3 moved = Point3{1, 0, 0} * transform.TransformAt(50, parent);
    EXPECT_NEAR(moved.x, 5, 1e-5f);
    EXPECT_NEAR(moved.y, -2, 1e-5f);
    EXPECT_NEAR(moved.z, 5, 1e-5f);

    // Between the keys the position changes with each tick, so the result holds for that instant.
    // From the last key on it stays the same, but not at 99, just before it.
    EXPECT_EQ(transform.ValidityAt(50), Interval::Instant(50));
    EXPECT_TRUE(transform.ValidityAt(100).Covers({100, 100000}));
    EXPECT_FALSE(transform.ValidityAt(100).Contains(99));
}

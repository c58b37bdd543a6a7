// Keys and matrices keep their meaning on the way from the host to the engine only when both compute alike.

#include "animation/controllers/QXBezierControllers.h"
#include "animation/controllers/QXLinearControllers.h"
#include "animation/controllers/QXTCBControllers.h"
#include "platform/host/HostControllers.h"

#include <gtest/gtest.h>

#include <random>

// The host counts time in ticks and the engine in frames, so frame 3 is tick 480.
static constexpr int TicksOfFrame = 160;

// Turns a rotation of the host into one of the engine, whose y and z are the host's z and y.
// Exchanging two axes mirrors space and so reverses the sense of a turn, which is why the vector
// part changes its sign as well as its order. A turn about the host's z, (0, 0, s, c), becomes (0,
// -s, 0, c), a turn about the engine's y.
static JxQuat ToEngine(const Quat& q)
{
    return {-q.x, -q.z, -q.y, q.w};
}

class HostAndEngine : public testing::Test
{
protected:
    float Any(float low, float high) { return std::uniform_real_distribution(low, high)(random); }

    /// Times in frames, some of them further apart than others.
    std::vector<int> Times()
    {
        // Starts at 0 and adds at least one whole frame per step, so the seven times rise strictly
        // and no two keys share a frame.
        std::vector<int> times{0};
        while (times.size() < 7)
            times.push_back(times.back() + static_cast<int>(Any(1, 20)));
        return times;
    }

    // The fixed seed repeats the same numbers on each run. A further call of Any shifts the
    // numbers of the calls after it.
    std::mt19937 random{5};
};

TEST_F(HostAndEngine, RotationsGiveTheSameMatrix)
{
    for (int i = 0; i < 100; i++) {
        Quat turn = Quat::FromAngleAxis(Any(-6, 6), {Any(-1, 1), Any(-1, 1), Any(-1, 1)});
        Matrix3 host = Matrix3::Rotation(turn);
        JxMat4 engine;
        ToEngine(turn).ToMatrix(engine);
        // The engine's rows and columns come from the host's x, z and y.
        for (int row = 0; row < 3; row++) {
            // Rows 0, 1 and 2 read the host's rows 0, 2 and 1.
            const Point3& from = host.rows[static_cast<std::size_t>(row == 0 ? 0 : 3 - row)];
            EXPECT_NEAR(engine.m[row][0], from.x, 1e-5f);
            EXPECT_NEAR(engine.m[row][1], from.z, 1e-5f);
            EXPECT_NEAR(engine.m[row][2], from.y, 1e-5f);
        }
    }
}

TEST_F(HostAndEngine, KeysGiveTheSameValuesBetweenThem)
{
    for (int round = 0; round < 100; round++) {
        std::vector<BezierKey<float>> bezierKeys;
        std::vector<TcbKey<float>> tcbKeys;
        QXBezierFloatController bezier;
        QXTCBFloatController tcb;
        std::vector<int> times = Times();
        // Gives 2 to 7 keys: round 5 takes 7 and round 6 begins again with 2. Times makes seven,
        // so this can only cut the list and adds no zeros at its end.
        times.resize(static_cast<std::size_t>(2 + round % 6));
        bezier.SetLength(static_cast<float>(times.back()));
        for (int time : times) {
            auto frame = static_cast<float>(time);
            // Cutting off the fraction gives 0 to 5, one of six tangent types.
            int in = static_cast<int>(Any(0, 5.99f));
            int out = static_cast<int>(Any(0, 5.99f));
            BezierKey<float> key{time * TicksOfFrame,
                                 BezierKeyFlags(static_cast<TangentType>(in), static_cast<TangentType>(out)),
                                 Any(-9, 9), Any(-0.01f, 0.01f), Any(-0.01f, 0.01f)};
            bezierKeys.push_back(key);
            QXBezierFloatKey engineKey(frame, key.value);
            // The host numbers the tangent types, while the engine has a bit for each: type 3
            // becomes 8.
            engineKey.inMode = static_cast<std::uint16_t>(1 << in);
            engineKey.outMode = static_cast<std::uint16_t>(1 << out);
            // Slopes per tick become slopes per frame: 0.01 turns into 1.6.
            engineKey.inTangent = key.inTangent * TicksOfFrame;
            engineKey.outTangent = key.outTangent * TicksOfFrame;
            // Files hold slow tangents as custom ones of 0.
            if (engineKey.inMode == QXTangentMode::Slow) {
                engineKey.inMode = QXTangentMode::Custom;
                engineKey.inTangent = 0;
            }
            if (engineKey.outMode == QXTangentMode::Slow) {
                engineKey.outMode = QXTangentMode::Custom;
                engineKey.outTangent = 0;
            }
            bezier.InsertKey(&engineKey);

            tcbKeys.push_back(
                {time * TicksOfFrame, Any(-9, 9), Any(-1, 1), Any(-1, 1), Any(-1, 1), Any(0, 1), Any(0, 1)});
            QXTCBFloatKey engineTcb(frame, tcbKeys.back().value);
            engineTcb.tension = tcbKeys.back().tension;
            engineTcb.continuity = tcbKeys.back().continuity;
            engineTcb.bias = tcbKeys.back().bias;
            engineTcb.easeTo = tcbKeys.back().easeIn;
            engineTcb.easeFrom = tcbKeys.back().easeOut;
            tcb.InsertKey(&engineTcb);
        }
        KeyedController hostBezier(bezierKeys);
        KeyedController hostTcb(tcbKeys);
        // Begins a frame before the first key and ends a frame after the last, so both have to
        // agree outside the keys, too.
        for (int time = -1; time <= times.back() + 1; time++) {
            SCOPED_TRACE("round " + std::to_string(round) + ", frame " + std::to_string(time));
            float value = 0;
            bezier.SampleAt(static_cast<float>(time), &value);
            EXPECT_NEAR(hostBezier.FloatAt(time * TicksOfFrame, 0), value, 1e-3f);
            tcb.SampleAt(static_cast<float>(time), &value);
            EXPECT_NEAR(hostTcb.FloatAt(time * TicksOfFrame, 0), value, 1e-3f);
        }
    }
}

TEST_F(HostAndEngine, RotationKeysTurnTheSameWay)
{
    std::vector<TcbKey<AngleAxis>> tcbKeys;
    std::vector<LinearKey<Quat>> linearKeys;
    QXTCBRotationController tcb;
    QXLinearRotationController linear;
    Quat sum;
    std::vector<int> times = Times();
    for (int time : times) {
        AngleAxis turn{Any(-3, 3), Point3{Any(-1, 1), Any(-1, 1), Any(-1, 1)}.Normalized()};
        tcbKeys.push_back(
            {time * TicksOfFrame, turn, Any(-1, 1), Any(-1, 1), Any(-1, 1), Any(0, 0.5f), Any(0, 0.5f)});
        // The host's TCB keys hold the turn since the key before, the other three controllers the
        // whole rotation up to the key. Turns of 1 and 2 about one axis give those 1 and 3.
        sum = sum * Quat::FromAngleAxis(turn.angle, turn.axis);
        linearKeys.push_back({time * TicksOfFrame, sum});

        QXQuatKey linearKey(static_cast<float>(time), ToEngine(sum));
        linear.InsertKey(&linearKey);
        QXTCBQuatKey key(static_cast<float>(time), ToEngine(sum));
        key.tension = tcbKeys.back().tension;
        key.continuity = tcbKeys.back().continuity;
        key.bias = tcbKeys.back().bias;
        key.easeTo = tcbKeys.back().easeIn;
        key.easeFrom = tcbKeys.back().easeOut;
        tcb.InsertKey(&key);
    }
    KeyedController hostTcb(tcbKeys);
    KeyedController hostLinear(linearKeys);
    for (int time = 0; time <= times.back(); time++) {
        SCOPED_TRACE(time);
        for (auto [host, engine] :
             {std::pair<Controller*, QXAnimController*>(&hostTcb, &tcb), {&hostLinear, &linear}}) {
            JxQuat expected;
            engine->SampleAt(static_cast<float>(time), &expected);
            JxQuat value = ToEngine(host->RotationAt(time * TicksOfFrame, {}));
            // Parts are compared with their sign, so q and -q count as different though they are
            // the same rotation.
            EXPECT_NEAR(value.x, expected.x, 1e-4f);
            EXPECT_NEAR(value.y, expected.y, 1e-4f);
            EXPECT_NEAR(value.z, expected.z, 1e-4f);
            EXPECT_NEAR(value.w, expected.w, 1e-4f);
        }
    }
}

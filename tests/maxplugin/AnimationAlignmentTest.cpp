/*
 * Builds animations of a root that walks in the direction it faces, aligns them and checks that
 * they then begin with a heading of minus a quarter turn. Starting axes, heading and turning are
 * varied, and the outcome must be the same for all. The rotation is sampled at both ends, the
 * position in the middle too.
 */
#include "maxplugin/AnimationAlignment.h"

#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "mathlib/math/JxTransform.h"
#include "tests/support/RenderEngineTest.h"

#include <numbers>

namespace {
constexpr float Quarter = std::numbers::pi_v<float> / 2;

JxQuat Heading(float angle)
{
    return JxQuat::FromAxisAngle({0, 1, 0}, angle);
}

JxVec3 Ahead(float heading)
{
    // Heading 0 looks along the z axis; the result is 10 long, the distance walked in 10 units of
    // time.
    JxMat4 matrix;
    JxVec3 ahead;
    return JxRotateVector(ahead, Heading(heading).ToMatrix(matrix), {0, 0, 10});
}

void ExpectRotation(QXObjectAnimation& animation, float time, JxQuat expected, float heading)
{
    // The heading is multiplied onto the axes in the same order as for the keys, as swapping the
    // two gives another rotation.
    expected.MultiplyBy(Heading(heading));
    JxQuat rotation;
    ASSERT_TRUE(animation.SampleRotation(time, rotation));
    const float cosine =
        rotation.x * expected.x + rotation.y * expected.y + rotation.z * expected.z + rotation.w * expected.w;
    // A quaternion and its negative are the same rotation, so a cosine of -1 is as good as 1.
    EXPECT_NEAR(std::abs(cosine), 1, 1e-5f) << "at " << time;
}
} // namespace

using AnimationAlignment = RenderEngineTest;

TEST_F(AnimationAlignment, WhoWalksAheadBeginsWithTheSameHeadingAndStillWalksAhead)
{
    const JxVec3 start{5, 1, 2};
    // The axes that the root has of its own: upright, with the z axis or the x axis up, and upside down.
    for (const JxQuat& axes :
         {JxQuat(), JxQuat::FromAxisAngle({1, 0, 0}, -Quarter), JxQuat::FromAxisAngle({0, 0, 1}, Quarter),
          JxQuat::FromAxisAngle({1, 0, 0}, 2 * Quarter)}) {
        for (const float heading : {0.0f, 0.5f, Quarter, 2.5f, 2 * Quarter, -0.5f, -Quarter, -2.5f}) {
            for (const bool turns : {true, false}) {
                SCOPED_TRACE(std::to_string(heading) + (turns ? ", turning" : ", straight on"));
                JxQuat first = axes;
                first.MultiplyBy(Heading(heading));
                RQX3dEntity* root = CreateEntity("root");
                root->SetLocalTransform(JxMat4::Compose(start, {2, 2, 2}, first));
                auto* way = Create<QXObjectAnimation>(QXClassIds::ObjectAnimation);
                way->SetLength(10);
                way->SetEntity(root);
                QXAnimController* position = way->MakeController(QXControllerType::BezierPosition);
                for (const float time : {-10.0f, 0.0f, 10.0f}) { // the way begins before the animation
                    // Without turning there are no rotation keys, and the rotation has to come
                    // from the root's local transform.
                    if (turns) {
                        JxQuat rotation = axes;
                        // The heading grows by 0.1 per unit of time, from one radian less at -10
                        // to one more at 10.
                        rotation.MultiplyBy(Heading(heading + time / 10));
                        way->InsertRotationKey(time, rotation);
                    }
                    QXBezierVectorKey key(time, start + Ahead(heading) * (time / 10));
                    key.inMode = key.outMode = QXTangentMode::Custom;
                    // The tangents point along the way and are 10 * 0.1 = 1 long, the distance of
                    // one unit of time. This keeps the path between the keys straight and its
                    // speed even.
                    key.inTangent = Ahead(heading) * -0.1f;
                    key.outTangent = Ahead(heading) * 0.1f;
                    position->InsertKey(&key);
                }
                auto* animation = Create<QXAnimation>(QXClassIds::KeyedAnimation);
                animation->AttachObjectAnimation(way);

                AlignAnimation(*animation);

                ExpectRotation(*way, 0, axes, -Quarter);
                // The turn of one radian within the animation must survive the alignment.
                ExpectRotation(*way, 10, axes, turns ? 1 - Quarter : -Quarter);
                for (const float time : {0.0f, 5.0f, 10.0f}) {
                    JxVec3 place;
                    way->SamplePosition(time, place);
                    // The way still begins at start, and only its direction is turned: at time 5
                    // the root is half of Ahead(-Quarter) away.
                    EXPECT_LT(JxLengthVec3(place - start - Ahead(-Quarter) * (time / 10)), 1e-4f) << time;
                }
            }
        }
    }
}

#include "maxplugin/AnimationAlignment.h"

#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "tests/support/RenderEngineTest.h"

#include <numbers>

using AnimationAlignment = RenderEngineTest;

TEST_F(AnimationAlignment, TurnsAllRotationsOfTheRootByItsFirstHeading)
{
    constexpr float Quarter = std::numbers::pi_v<float> / 2;
    const JxVec3 up{0, 1, 0};
    const JxVec3 right{1, 0, 0};
    const JxQuat second = JxQuat::FromAxisAngle(right, 0.3f);
    // The first key, and the turn about the vertical axis that follows from it.
    const struct
    {
        const char* name;
        JxQuat first;
        float turn;
    } cases[] = {
        {"along z", {}, -Quarter},
        {"along x", JxQuat::FromAxisAngle(up, Quarter), 0},
        {"half between", JxQuat::FromAxisAngle(up, Quarter / 2), -Quarter / 2},
        {"back", JxQuat::FromAxisAngle(up, 2 * Quarter), Quarter},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.name);
        auto* animation = Create<QXAnimation>(QXClassIds::KeyedAnimation);
        auto* rootAnimation = Create<QXObjectAnimation>(QXClassIds::ObjectAnimation);
        rootAnimation->SetEntity(CreateEntity("root"));
        rootAnimation->InsertRotationKey(0, one.first);
        rootAnimation->InsertRotationKey(10, second);
        animation->AttachObjectAnimation(rootAnimation);

        AlignAnimation(*animation);

        const JxQuat turn = JxQuat::FromAxisAngle(up, one.turn);
        float time = 0;
        for (JxQuat expected : {one.first, second}) {
            expected.MultiplyBy(turn);
            JxQuat rotation;
            ASSERT_TRUE(rootAnimation->SampleRotation(time, rotation));
            EXPECT_NEAR(rotation.x, expected.x, 1e-5f);
            EXPECT_NEAR(rotation.y, expected.y, 1e-5f);
            EXPECT_NEAR(rotation.z, expected.z, 1e-5f);
            EXPECT_NEAR(rotation.w, expected.w, 1e-5f);
            time += 10;
        }
    }
}

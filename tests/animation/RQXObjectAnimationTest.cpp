#include "geometry/mesh/QXMesh.h"
#include "mathlib/JxPackedNormal.h"
#include "tests/animation/AnimationTest.h"
#include "tests/mathlib/RandomMath.h"

namespace {
using RQXObjectAnimationTest = AnimationTest;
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
    const JxVec3 presentPosition{5, 6, 7}, presentScale{1.5f, 0.5f, 2};
    const JxQuat presentRotation = TurnY(0.6f);
    const JxVec3 position{1, 2, 3}, scale{2, 3, 4};
    const JxQuat rotation = JxQuat::FromAxisAngle(JxNormalizeVec3({1, 2, 3}), 0.7f);
    const JxQuat scaleAxis = JxQuat::FromAxisAngle(JxAxisX, 0.5f);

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
        EXPECT_EQ(animation->ApplyAtStep(0.5f, nullptr), 0);

        const JxVec3 expectedPosition = keys & Position ? position : presentPosition;
        const JxVec3 expectedScale = keys & Scale ? scale : presentScale;
        const JxQuat expectedRotation = keys & Rotation ? rotation : presentRotation;
        const JxMat4 expected =
            keys & ScaleAxis
                ? JxMat4::ComposeWithScaleAxis(expectedPosition, expectedScale, expectedRotation, scaleAxis)
                : JxMat4::Compose(expectedPosition, expectedScale, expectedRotation);
        SCOPED_TRACE(keys);
        ExpectNear(entity->GetLocalTransform(), expected, 1e-5f);
        ExpectNear(entity->GetWorldTransform(), expected, 1e-5f);
    }
}

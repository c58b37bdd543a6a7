#include "maxplugin/AnimationAlignment.h"

#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "entities/RQX3dEntity.h"
#include "export/HoldValue.h"
#include "mathlib/math/JxMatrixDecompose.h"
#include "mathlib/math/JxTransform.h"

#include <cmath>
#include <numbers>

/// What moves without turning has no rotation keys, or a single one that may be dropped later.
static void HoldRotation(QXObjectAnimation& animation)
{
    QXAnimController* rotation = animation.FetchRotationController();
    JxQuat value;
    if (QXCountKeys(rotation) > 0)
        value = static_cast<QXQuatKey*>(rotation->FetchKey(0))->value;
    else
        JxDecomposeMatrix(animation.FetchEntity()->GetLocalTransform(), &value, nullptr, nullptr, nullptr);
    HoldValue(animation, QXControllerType::LinearRotation, value);
}

/// Turns the way about the place where it begins.
static void TurnPositions(QXAnimController& controller, const JxQuat& turn)
{
    JxMat4 matrix;
    turn.ToMatrix(matrix);
    const auto turned = [&matrix](const JxVec3& vector) {
        JxVec3 result;
        return JxRotateVector(result, matrix, vector);
    };
    const auto keyAt = [&controller](int i) { return static_cast<QXVectorKey*>(controller.FetchKey(i)); };
    JxVec3 start;
    controller.SampleAt(0.0f, &start);
    for (int i = 0; i < controller.GetKeyCount(); ++i) {
        keyAt(i)->value = start + turned(keyAt(i)->value - start);
        if (controller.GetType() == QXControllerType::BezierPosition) {
            auto* bezier = static_cast<QXBezierVectorKey*>(controller.FetchKey(i));
            bezier->inTangent = turned(bezier->inTangent);
            bezier->outTangent = turned(bezier->outTangent);
        }
    }
    controller.InsertKey(keyAt(0)); // tells the controller of the change
}

/// How far the rotation is turned about the vertical axis.
static float HeadingOf(const JxQuat& rotation)
{
    // What is mirrored or upside down shows it in the other two numbers.
    constexpr float Least = 0.3f;
    const bool isUpright = std::hypot(rotation.y, rotation.w) > Least;
    return 2.0f * (isUpright ? std::atan2(rotation.y, rotation.w) : std::atan2(rotation.z, rotation.x));
}

void AlignAnimation(QXAnimation& animation)
{
    const RQX3dEntity* root = animation.FindRootEntity();
    QXObjectAnimation* rootAnimation = root ? animation.FindAnimationForEntity(root) : nullptr;
    if (!rootAnimation)
        return;
    QXAnimController* position = rootAnimation->FetchPositionController();
    if (QXCountKeys(position) > 1 && QXCountKeys(rootAnimation->FetchRotationController()) < 2)
        HoldRotation(*rootAnimation);
    QXAnimController* rotation = rootAnimation->FetchRotationController();
    if (QXCountKeys(rotation) == 0)
        return;

    // Keys before the animation's start may have another heading.
    JxQuat start;
    rotation->SampleAt(0.0f, &start);
    // The keys of all rotation controllers begin like this one.
    const auto keyAt = [rotation](int i) { return static_cast<QXQuatKey*>(rotation->FetchKey(i)); };
    constexpr float QuarterTurn = std::numbers::pi_v<float> / 2.0f;
    const JxQuat turn = JxQuat::FromAxisAngle({0.0f, 1.0f, 0.0f}, -HeadingOf(start) - QuarterTurn);
    for (int i = 0; i < rotation->GetKeyCount(); i++) {
        JxQuat& value = keyAt(i)->value;
        value.MultiplyBy(turn);
        value.Normalize();
    }
    rotation->InsertKey(keyAt(0)); // tells the controller of the change
    if (QXCountKeys(position) > 1)
        TurnPositions(*position, turn);
}

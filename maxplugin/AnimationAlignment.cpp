#include "maxplugin/AnimationAlignment.h"

#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"

#include <algorithm>
#include <cmath>
#include <numbers>

void AlignAnimation(QXAnimation& animation)
{
    const RQX3dEntity* root = animation.FindRootEntity();
    const QXObjectAnimation* rootAnimation = root ? animation.FindAnimationForEntity(root) : nullptr;
    QXAnimController* rotation = rootAnimation ? rootAnimation->FetchRotationController() : nullptr;
    if (!rotation || rotation->GetKeyCount() == 0)
        return;

    // The keys of all rotation controllers begin like this one.
    const auto keyAt = [rotation](int i) { return static_cast<QXQuatKey*>(rotation->FetchKey(i)); };
    JxMat4 first;
    keyAt(0)->value.ToMatrix(first);
    const float x = first.m[0][2];
    const float z = first.m[2][2];
    const float length = std::sqrt(x * x + z * z);
    if (!(length > 0.0f))
        return;
    const float angle = std::acos(std::clamp(z / length, -1.0f, 1.0f));
    constexpr float QuarterTurn = std::numbers::pi_v<float> / 2.0f;
    const JxQuat turn = JxQuat::FromAxisAngle({0.0f, 1.0f, 0.0f}, angle - QuarterTurn);
    for (int i = 0; i < rotation->GetKeyCount(); i++) {
        JxQuat& value = keyAt(i)->value;
        value.MultiplyBy(turn);
        value.Normalize();
    }
    rotation->InsertKey(keyAt(0)); // tells the controller of the change
}

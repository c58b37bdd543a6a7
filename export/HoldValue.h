#pragma once

#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"

#include <cstdint>

/// Gives the animation a linear controller with a value that rests from its start to its end. It takes two
/// keys, since single ones are dropped.
template <class Value>
void HoldValue(QXObjectAnimation& animation, std::uint32_t type, const Value& value)
{
    QXAnimController* controller = animation.MakeController(type);
    for (const float time : {0.0f, animation.QueryLength()}) {
        const QXLinearKey<Value> key(time, value);
        controller->InsertKey(&key);
    }
}

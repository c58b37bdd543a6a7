#pragma once

#include "mathlib/pictures/JxColor.h"
#include "platform/host/HostMath.h"

/// The host's colours are opaque.
inline JxColor ToEngineColor(const Color& color)
{
    return {color.r, color.g, color.b, 1.0f};
}

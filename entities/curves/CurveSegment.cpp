#include "entities/curves/CurveSegment.h"

JxVec3 CurveSegment::PositionAt(float u) const
{
    if (isLinear)
        return start + (end - start) * u;
    const float u2 = u * u;
    const float u3 = u2 * u;
    return start * (2.0f * u3 - 3.0f * u2 + 1.0f) + startTangent * (u3 - 2.0f * u2 + u) +
           end * (-2.0f * u3 + 3.0f * u2) + endTangent * (u3 - u2);
}

JxVec3 CurveSegment::DirectionAt(float u) const
{
    constexpr float step = 0.01f;
    return isLinear ? end - start : PositionAt(u + step) - PositionAt(u);
}

float CurveSegment::Measure() const
{
    if (isLinear)
        return JxLengthVec3(end - start);
    constexpr int chords = 100;
    float length = 0.0f;
    JxVec3 previous = start;
    for (int i = 1; i <= chords; ++i) {
        const JxVec3 next = PositionAt(static_cast<float>(i) / chords);
        length += JxLengthVec3(next - previous);
        previous = next;
    }
    return length;
}

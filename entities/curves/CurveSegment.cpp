/*
 * Evaluates a segment at u, and from that takes the direction of a cubic one as a small difference
 * and its length as a sum of 100 chords. Both work on a copy moved to the origin.
 */
#include "entities/curves/CurveSegment.h"

/// Far from the origin, places that lie close together are rounded too much to be subtracted.
static CurveSegment MoveToOrigin(const CurveSegment& segment)
{
    // Tangents are offsets, so moving the segment leaves them as they are.
    return {.start = {},
            .end = segment.end - segment.start,
            .startTangent = segment.startTangent,
            .endTangent = segment.endTangent,
            .isLinear = segment.isLinear};
}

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
    // At u = 1 the difference runs on to 1.01, where the polynomial still has values, so the end
    // needs no special case.
    constexpr float step = 0.01f;
    const CurveSegment moved = MoveToOrigin(*this);
    return isLinear ? moved.end : moved.PositionAt(u + step) - moved.PositionAt(u);
}

float CurveSegment::Measure() const
{
    if (isLinear)
        return JxLengthVec3(end - start);
    constexpr int chords = 100;
    const CurveSegment moved = MoveToOrigin(*this);
    float length = 0.0f;
    JxVec3 previous;
    for (int i = 1; i <= chords; ++i) {
        const JxVec3 next = moved.PositionAt(static_cast<float>(i) / chords);
        length += JxLengthVec3(next - previous);
        previous = next;
    }
    return length;
}

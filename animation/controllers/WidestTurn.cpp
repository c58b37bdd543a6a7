#include "animation/controllers/WidestTurn.h"

#include "mathlib/containers/JxArray.h"
#include "mathlib/math/JxQuat.h"

#include <algorithm>
#include <cmath>

// Neighbours in time are close to each other, so the rotations are taken in groups. For two groups, each
// within a radius of its middle, no product of members is smaller than |a · b| - |a| rb - |b| ra - ra rb.
// Only groups that this leaves a chance are compared one by one.

namespace {
constexpr int GroupSize = 8;

struct Group
{
    const JxQuat* first;
    const JxQuat* end;
    JxQuat middle;
    float length; ///< of the middle; rotations out of a file can have any
    float radius;
};

float Dot(const JxQuat& a, const JxQuat& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}

/// A rotation and its negative are the same.
float Distance(const JxQuat& a, const JxQuat& b)
{
    const float sign = Dot(a, b) < 0.0f ? -1.0f : 1.0f;
    const JxQuat way{a.x - sign * b.x, a.y - sign * b.y, a.z - sign * b.z, a.w - sign * b.w};
    return std::sqrt(Dot(way, way));
}

Group MakeGroup(const JxQuat* first, const JxQuat* end)
{
    const JxQuat& middle = first[(end - first) / 2];
    float radius = 0.0f;
    for (const JxQuat* rotation = first; rotation != end; ++rotation)
        radius = std::max(radius, Distance(*rotation, middle));
    return {first, end, middle, std::sqrt(Dot(middle, middle)), radius};
}

/// No product of members is smaller.
float LowestProduct(const Group& a, const Group& b)
{
    constexpr float rounding = 1e-5f;
    const float reach = a.length * b.radius + b.length * a.radius + a.radius * b.radius;
    return std::abs(Dot(a.middle, b.middle)) - reach - rounding * (a.length * b.length + reach);
}

/// The second group is the first one or stands behind it.
float CompareMembers(const Group& a, const Group& b, float lowest)
{
    for (const JxQuat* one = a.first; one != a.end; ++one) {
        for (const JxQuat* other = std::max(one + 1, b.first); other != b.end; ++other)
            lowest = std::min(lowest, std::abs(Dot(*one, *other)));
    }
    return lowest;
}
} // namespace

float FindWidestTurn(const JxQuat* rotations, int count)
{
    JxArray<Group> groups((count + GroupSize - 1) / GroupSize);
    for (int i = 0; i < count; i += GroupSize)
        groups.PushBack(MakeGroup(rotations + i, rotations + std::min(i + GroupSize, count)));

    // The middles alone come close to the answer, which rules out most of the rest.
    float lowest = 1.0f;
    for (const Group* a = groups.begin(); a != groups.end(); ++a) {
        for (const Group* b = a + 1; b != groups.end(); ++b)
            lowest = std::min(lowest, std::abs(Dot(a->middle, b->middle)));
    }
    for (const Group* a = groups.begin(); a != groups.end(); ++a) {
        for (const Group* b = a; b != groups.end(); ++b) {
            if (!(LowestProduct(*a, *b) >= lowest))
                lowest = CompareMembers(*a, *b, lowest);
        }
    }
    return 1.0f - lowest;
}

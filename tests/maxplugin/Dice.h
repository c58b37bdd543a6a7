#pragma once

#include "platform/host/HostMath.h"

#include <cstdint>
#include <random>

/// Chance that comes out the same for each seed.
class Dice
{
public:
    explicit Dice(std::uint32_t seed) : random(seed) {}

    /// For one part of the scene. However much that part draws, the others stay as they are.
    Dice Fork() { return Dice(random()); }

    float Between(float low, float high) { return std::uniform_real_distribution(low, high)(random); }
    /// Both ends are possible.
    int Number(int low, int high) { return std::uniform_int_distribution(low, high)(random); }
    bool Chance(float part) { return Between(0, 1) < part; }
    Point3 Point(float reach)
    {
        const float x = Between(-reach, reach);
        const float y = Between(-reach, reach);
        return {x, y, Between(-reach, reach)};
    }
    Point3 Direction() { return (Point(1) + Point3{0, 0, 1.1f}).Normalized(); }
    Quat Turn()
    {
        const Point3 axis = Direction();
        return Quat::FromAngleAxis(Between(-3, 3), axis);
    }

private:
    std::mt19937 random;
};

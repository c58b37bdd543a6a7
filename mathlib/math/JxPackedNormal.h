#pragma once

#include "mathlib/math/JxVector.h"

#include <cstdint>

/// Unit vector in 4 bytes: two angles of 14 bits, 16384 steps to the full turn. The two bits above are
/// ignored. JxVec3::FromPackedNormal unpacks it.
struct JxPackedNormal
{
    std::uint16_t elevation = 0;
    std::uint16_t azimuth = 0;

    /// Exact to 0.001 for most directions, to 0.018 near the X and Y axes.
    static JxPackedNormal Encode(const JxVec3& unitVector);

    friend constexpr bool operator==(const JxPackedNormal&, const JxPackedNormal&) = default;
};

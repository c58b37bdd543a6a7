#include "mathlib/math/JxPackedNormal.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

constexpr int CodeCount = 16384; ///< to the full turn
constexpr int QuarterTurn = CodeCount / 4;
constexpr int HalfTurn = CodeCount / 2;
constexpr std::uint16_t CodeMask = CodeCount - 1;
constexpr float Pi = 3.14159265f;

/// What spares both directions the trigonometric functions. Two of the tables go by a value from -1 to 1 in
/// steps of 1 / 8192.
struct AngleTables
{
    std::array<float, CodeCount + QuarterTurn>
        sines;                                      ///< by code; a quarter turn further on stand the cosines
    std::array<float, CodeCount> reciprocalCosines; ///< 1 / cosine of the angle with that sine
    std::array<std::uint16_t, CodeCount> arcsineCodes;

    AngleTables()
    {
        for (int i = 0; i < CodeCount; ++i) {
            sines[i] = std::sin(static_cast<float>(i) * Pi / HalfTurn);
            const double value = (i - HalfTurn) / static_cast<double>(HalfTurn);
            reciprocalCosines[i] = static_cast<float>(1.0 / std::sqrt(1.0 - value * value));
            // With the exact pi the first code would be that of a full quarter turn, one step further down.
            arcsineCodes[i] = static_cast<int>(std::asin(value) * HalfTurn / Pi) & CodeMask;
        }
        std::copy_n(sines.begin(), QuarterTurn, sines.begin() + CodeCount);
    }
};

const AngleTables& Tables()
{
    static const AngleTables tables;
    return tables;
}

/// Place of a value from -1 to 1 in the tables that go by value.
int IndexOf(float value)
{
    const double index = static_cast<double>(value) * HalfTurn + HalfTurn;
    if (!(index > 0.0)) // also when it is not a number
        return 0;
    return index < CodeCount ? static_cast<int>(index) : CodeCount - 1;
}

} // namespace

JxPackedNormal JxPackedNormal::Encode(const JxVec3& unitVector)
{
    const AngleTables& tables = Tables();
    const auto& [x, y, z] = unitVector;
    JxPackedNormal packed;
    packed.elevation = tables.arcsineCodes[IndexOf(-y)];
    packed.azimuth = tables.arcsineCodes[IndexOf(x * tables.reciprocalCosines[IndexOf(y)])];
    if (z < 0.0f)
        packed.azimuth = static_cast<std::uint16_t>(-HalfTurn - packed.azimuth) & CodeMask;
    return packed;
}

JxVec3 JxVec3::FromPackedNormal(const JxPackedNormal& packed)
{
    const AngleTables& tables = Tables();
    const int elevation = packed.elevation & CodeMask;
    const int azimuth = packed.azimuth & CodeMask;
    const float elevationCosine = tables.sines[elevation + QuarterTurn];
    return {tables.sines[azimuth] * elevationCosine, -tables.sines[elevation],
            tables.sines[azimuth + QuarterTurn] * elevationCosine};
}

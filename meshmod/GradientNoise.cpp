#include "meshmod/GradientNoise.h"

#include "mathlib/math/JxVector.h"

#include <array>
#include <cmath>
#include <cstdlib>
#include <numeric>
#include <utility>

// Gradient noise after K. Perlin, "An Image Synthesizer", 1985: each point with whole coordinates has a
// gradient of its own, and between such points their slopes are blended.

namespace {
constexpr int Size = 256;

/// Gradients, and a shuffled order that leads from the coordinates of a point to its own.
struct NoiseTables
{
    NoiseTables()
    {
        const auto random = [] { return static_cast<float>(std::rand() % (2 * Size) - Size) / Size; };
        for (JxVec3& gradient : gradients) {
            gradient.x = random();
            gradient.y = random();
            gradient.z = random();
            gradient.Normalize();
        }
        std::iota(order.begin(), order.end(), 0);
        for (std::size_t i = Size - 1; i > 0; --i)
            std::swap(order[i], order[static_cast<std::size_t>(std::rand() % Size)]);
    }
    int Shuffle(int index) const { return order[static_cast<std::size_t>(index & (Size - 1))]; }
    const JxVec3& GradientAt(int index) const
    {
        return gradients[static_cast<std::size_t>(index & (Size - 1))];
    }

    std::array<JxVec3, Size> gradients;
    std::array<int, Size> order;
};

/// Where a coordinate lies between two whole numbers.
struct Cell
{
    explicit Cell(float coordinate)
    {
        const float whole = std::floor(coordinate);
        index = static_cast<int>(std::fmod(whole, static_cast<float>(Size)));
        offset = coordinate - whole;
        blend = offset * offset * (3.0f - 2.0f * offset);
    }
    int index;
    float offset;
    float blend;
};
} // namespace

float GradientNoise(float x, float y, float z)
{
    static const NoiseTables tables;
    if (!std::isfinite(x) || !std::isfinite(y) || !std::isfinite(z))
        return 0.0f;

    const Cell cells[] = {Cell(x), Cell(y), Cell(z)};
    const auto slopeAt = [&](int right, int up, int back) {
        const int column = tables.Shuffle(cells[0].index + right);
        const int row = tables.Shuffle(column + cells[1].index + up);
        const JxVec3 way{cells[0].offset - static_cast<float>(right),
                         cells[1].offset - static_cast<float>(up),
                         cells[2].offset - static_cast<float>(back)};
        return JxDotVec3(way, tables.GradientAt(row + cells[2].index + back));
    };
    const auto plane = [&](int back) {
        const float low = std::lerp(slopeAt(0, 0, back), slopeAt(1, 0, back), cells[0].blend);
        const float high = std::lerp(slopeAt(0, 1, back), slopeAt(1, 1, back), cells[0].blend);
        return std::lerp(low, high, cells[1].blend);
    };
    return std::lerp(plane(0), plane(1), cells[2].blend);
}

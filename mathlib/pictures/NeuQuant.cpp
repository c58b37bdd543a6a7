// After "Kohonen neural networks for optimal colour quantization", Network: Computation in Neural Systems 5
// (1994). All arithmetic is on integers, in the published order, so that a picture has one palette
// everywhere.
#include "mathlib/pictures/NeuQuant.h"

#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <utility>

namespace {

constexpr int ColorShift = 4; // colours are learned multiplied by 16

// Frequencies and biases are fixed-point numbers with 16 fraction bits.
constexpr int FixedShift = 16;
constexpr int FixedOne = 1 << FixedShift;
constexpr int BetaShift = 10;
constexpr int GammaShift = 10;
constexpr int Beta = FixedOne >> BetaShift;
constexpr int BetaGamma = FixedOne << (GammaShift - BetaShift);

constexpr int RadiusShift = 6;
constexpr int RadiusDecrease = 30;
constexpr int InitialAlpha = 1 << 10;
constexpr int RadiusPowerScale = 1 << 8;
constexpr int AlphaRadiusScale = InitialAlpha * RadiusPowerScale;
constexpr int CycleCount = 100;

// Steps through the picture: primes, so that one which doesn't divide the number of pixels reaches them all.
constexpr int Steps[] = {499, 491, 487, 503};

int ChooseStep(std::int64_t pixelCount)
{
    for (int i = 0; i < 3; ++i)
        if (pixelCount % Steps[i] != 0)
            return Steps[i];
    return Steps[3];
}

} // namespace

void NeuQuant::Init(std::int64_t newPixelCount, int newSamplingFactor)
{
    pixelCount = newPixelCount;
    samplingFactor = newSamplingFactor;
    for (int i = 0; i < ColorCount; ++i)
        reds[i] = greens[i] = blues[i] = i << ColorShift;
    frequencies.fill(FixedOne / ColorCount);
    biases.fill(0);
}

void NeuQuant::Learn(const PixelSource& pixelAt)
{
    const int alphaDecrease = 30 + (samplingFactor - 1) / 3;
    const std::int64_t sampleCount = pixelCount / samplingFactor;
    const std::int64_t samplesPerCycle = std::max<std::int64_t>(sampleCount / CycleCount, 1);
    const int step = ChooseStep(pixelCount);

    int alpha = InitialAlpha;
    int scaledRadius = InitialRadius << RadiusShift;
    SetRadius(InitialRadius, alpha);

    std::int64_t position = 0;
    for (std::int64_t sample = 1; sample <= sampleCount; ++sample) {
        const Color color = pixelAt(position);
        const int red = color.red << ColorShift;
        const int green = color.green << ColorShift;
        const int blue = color.blue << ColorShift;

        const int winner = Contest(red, green, blue);
        AlterSingle(alpha, winner, red, green, blue);
        if (radius != 0)
            AlterNeighbours(winner, red, green, blue);

        position = (position + step) % pixelCount;
        if (sample % samplesPerCycle == 0) {
            alpha -= alpha / alphaDecrease;
            scaledRadius -= scaledRadius / RadiusDecrease;
            const int newRadius = scaledRadius >> RadiusShift;
            SetRadius(newRadius <= 1 ? 0 : newRadius, alpha);
        }
    }
}

void NeuQuant::SetRadius(int newRadius, int alpha)
{
    radius = newRadius;
    const int square = radius * radius;
    for (int i = 0; i < radius; ++i)
        radiusPowers[i] = alpha * ((square - i * i) * RadiusPowerScale / square);
}

/// The neuron that learns a colour: the nearest one, with an advantage for those that seldom win.
int NeuQuant::Contest(int red, int green, int blue)
{
    // The lowest byte holds the neuron's number: one minimum finds it too, and the first one of equals.
    std::int32_t nearest = INT32_MAX;
    std::int32_t nearestBiased = INT32_MAX;
    for (int i = 0; i < ColorCount; ++i) {
        const int distance =
            std::abs(reds[i] - red) + std::abs(greens[i] - green) + std::abs(blues[i] - blue);
        const int biasedDistance = distance - (biases[i] >> (FixedShift - ColorShift));
        nearest = std::min(nearest, distance * ColorCount + i);
        nearestBiased = std::min(nearestBiased, biasedDistance * ColorCount + i);

        const int loss = frequencies[i] >> BetaShift;
        frequencies[i] -= loss;
        biases[i] += loss << GammaShift;
    }
    const int winner = nearest & (ColorCount - 1);
    frequencies[winner] += Beta;
    biases[winner] -= BetaGamma;
    return nearestBiased & (ColorCount - 1);
}

void NeuQuant::AlterSingle(int alpha, int neuron, int red, int green, int blue)
{
    Move(neuron, alpha, InitialAlpha, red, green, blue);
}

void NeuQuant::AlterNeighbours(int neuron, int red, int green, int blue)
{
    for (int distance = 1; distance < radius; ++distance) {
        const int power = radiusPowers[distance];
        if (neuron + distance < ColorCount)
            Move(neuron + distance, power, AlphaRadiusScale, red, green, blue);
        if (neuron - distance >= 0)
            Move(neuron - distance, power, AlphaRadiusScale, red, green, blue);
    }
}

/// Moves a neuron towards the colour by weight / scale of the difference.
void NeuQuant::Move(int neuron, int weight, int scale, int red, int green, int blue)
{
    reds[neuron] -= weight * (reds[neuron] - red) / scale;
    greens[neuron] -= weight * (greens[neuron] - green) / scale;
    blues[neuron] -= weight * (blues[neuron] - blue) / scale;
}

void NeuQuant::Unbias()
{
    for (int i = 0; i < ColorCount; ++i) {
        reds[i] >>= ColorShift;
        greens[i] >>= ColorShift;
        blues[i] >>= ColorShift;
    }
}

NeuQuant::Color NeuQuant::GetColor(int index) const
{
    return {static_cast<std::uint8_t>(reds[index]), static_cast<std::uint8_t>(greens[index]),
            static_cast<std::uint8_t>(blues[index])};
}

void NeuQuant::BuildIndex()
{
    std::iota(sortedIndexes.begin(), sortedIndexes.end(), std::uint8_t{0});

    // Which of two equally near colours is found depends on their order, and saved pictures on that: the
    // selection sort is part of the result.
    for (int i = 0; i < ColorCount; ++i) {
        int smallest = i;
        for (int j = i + 1; j < ColorCount; ++j)
            if (greens[sortedIndexes[j]] < greens[sortedIndexes[smallest]])
                smallest = j;
        std::swap(sortedIndexes[i], sortedIndexes[smallest]);
        sortedReds[i] = reds[sortedIndexes[i]];
        sortedGreens[i] = greens[sortedIndexes[i]];
        sortedBlues[i] = blues[sortedIndexes[i]];
    }
    for (int green = 0, place = 0; green <= 256; ++green) {
        while (place < ColorCount && sortedGreens[place] < green)
            ++place;
        greenStarts[green] = place;
    }
}

int NeuQuant::Search(Color color, int guess) const
{
    const auto distanceTo = [color](int red, int green, int blue) {
        return std::abs(red - color.red) + std::abs(green - color.green) + std::abs(blue - color.blue);
    };

    // A colour that differs more in green alone can't be nearer than the guess.
    const int bound = distanceTo(reds[guess], greens[guess], blues[guess]);
    const int begin = greenStarts[std::max(color.green - bound, 0)];
    const int end = greenStarts[std::min(color.green + bound, 255) + 1];

    // The published search starts amid the colours of the same green and goes up and down from there in
    // turns. Of equally near colours the one that it meets first is the result, so each turn's number counts
    // in the minimum.
    constexpr int TurnCount = 2 * ColorCount;
    const int start = (greenStarts[color.green] + std::min(greenStarts[color.green + 1], ColorCount - 1)) / 2;
    int nearest = INT32_MAX;
    for (int i = begin; i < end; ++i) {
        const int turn = i >= start ? 2 * (i - start) : 2 * (start - i) - 1;
        nearest =
            std::min(nearest, distanceTo(sortedReds[i], sortedGreens[i], sortedBlues[i]) * TurnCount + turn);
    }
    const int turn = nearest % TurnCount;
    return sortedIndexes[turn % 2 == 0 ? start + turn / 2 : start - (turn + 1) / 2];
}

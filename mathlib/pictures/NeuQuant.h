#pragma once

#include <array>
#include <cstdint>
#include <functional>

/// Chooses 256 colours for a picture with a self-organising network, and finds the nearest of them for a
/// pixel.
///
/// Init, Learn and Unbias find the colours, BuildIndex prepares the search.
class NeuQuant
{
public:
    static constexpr int ColorCount = 256;

    struct Color
    {
        std::uint8_t red;
        std::uint8_t green;
        std::uint8_t blue;
    };

    /// Gives a pixel of the picture by its number.
    using PixelSource = std::function<Color(std::int64_t)>;

    /// One pixel in samplingFactor is looked at.
    void Init(std::int64_t pixelCount, int samplingFactor);
    void Learn(const PixelSource& pixelAt);
    void Unbias();
    Color GetColor(int index) const;

    void BuildIndex();
    /// Index of the nearest colour. Any index will do for a guess; the nearer its colour, the faster the
    /// search.
    int Search(Color color, int guess) const;

private:
    void SetRadius(int newRadius, int alpha);
    int Contest(int red, int green, int blue);
    void AlterSingle(int alpha, int neuron, int red, int green, int blue);
    void AlterNeighbours(int neuron, int red, int green, int blue);
    void Move(int neuron, int weight, int scale, int red, int green, int blue);

    static constexpr int InitialRadius = ColorCount / 8;

    std::int64_t pixelCount = 0;
    int samplingFactor = 1;

    // The neurons' colours, scaled up while they learn, one array for each component.
    std::array<std::int32_t, ColorCount> reds;
    std::array<std::int32_t, ColorCount> greens;
    std::array<std::int32_t, ColorCount> blues;
    std::array<std::int32_t, ColorCount> frequencies;
    std::array<std::int32_t, ColorCount> biases;

    int radius = 0;
    std::array<int, InitialRadius> radiusPowers{};

    // The learned colours in the order of their greens, and where in it each green begins.
    std::array<std::int32_t, ColorCount> sortedReds;
    std::array<std::int32_t, ColorCount> sortedGreens;
    std::array<std::int32_t, ColorCount> sortedBlues;
    std::array<std::uint8_t, ColorCount> sortedIndexes;
    std::array<std::int32_t, 257> greenStarts;
};

/*
 * Splits the time of a frame into ten parts and draws them as a smoothed bar and as a histogram of
 * samples with a curve of the frame rate. Draw is the entry: SplitFrame makes the parts, DrawBar
 * blends them into its running mean, and AddToHistogram collects them in the present sample before
 * DrawHistogram shows all samples. The order of the parts is shared by SplitFrame and PartColors,
 * so a change to one needs the same change to the other.
 */
#include "render/debug/ProfilingDisplay.h"

#include "render/QXRenderSettings.h"
#include "render/debug/DebugPainter.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace {

constexpr std::uint32_t PartColors[] = {0xFF00AEEF, 0xFFBA1319, 0xFFEC7828, 0xFFEC3C28, 0xFFFFF200,
                                        0xFF00A651, 0xFF78A651, 0xFFD7DF23, 0xFF39B54A, 0xFF007951};
constexpr float Margin = 4.0f; // all in pixels
constexpr float BarWidth = 200.0f;
constexpr float BarHeight = 20.0f;
constexpr float HistogramTop = 28.0f;
constexpr float HistogramHeight = 100.0f;
constexpr float SampleWidth = 8.0f;
constexpr float NoRateYet = 10000.0f;

// Parts is a private name of the class that a free function can't use, so the type is deduced.
template <class Parts>
float Sum(const Parts& parts)
{
    return std::accumulate(parts.begin(), parts.end(), 0.0f);
}

} // namespace

/// What the engine spends its time on. Its counters include each other in part.
ProfilingDisplay::Parts ProfilingDisplay::SplitFrame(const QXFrameStatistics& s,
                                                     const QXProfileStats& profile)
{
    const auto& p = profile.values;
    const float drawing = s.entity2dTime + s.entity3dTime + s.preRenderTime + s.callbackTime;
    // Counters that lie within p[2] are taken out of it, so that their time isn't shown twice; the
    // clamp keeps that rest from going below 0.
    return {p[1],
            p[8],
            p[4],
            std::max(p[2] - p[6] - p[8] - p[4] - s.skinTime, 0.0f),
            p[6] + s.skinTime,
            s.walkTime,
            s.sceneTime,
            s.layerTime,
            drawing,
            p[3] - s.walkTime - s.sceneTime - s.layerTime - drawing - s.skinTime};
}

void ProfilingDisplay::Draw(DebugPainter& painter, const JxRect& view, const QXRenderSettings& settings,
                            const QXFrameStatistics& statistics, const QXProfileStats& profile,
                            bool isPlaying, float frameTime)
{
    const Parts parts = SplitFrame(statistics, profile);
    if (settings.profilingBar != 0)
        DrawBar(painter, view, parts);
    if (settings.profilingHistogram != 0 && isPlaying) {
        const float wholeFrame = profile.values[0];
        // A frame of 20 ms gives a rate of 50. Without a measured time the rate is 0, which
        // AddToHistogram leaves out of its minimum and maximum.
        AddToHistogram(parts, wholeFrame > 0.0f ? 1000.0f / wholeFrame : 0.0f, frameTime,
                       settings.profilingHistogramRate);
        DrawHistogram(painter, view);
    }
}

void ProfilingDisplay::DrawBar(DebugPainter& painter, const JxRect& view, const Parts& parts)
{
    for (std::size_t i = 0; i < parts.size(); ++i)
        bar[i] = 0.9f * bar[i] + 0.1f * parts[i];
    const float sum = Sum(bar);
    // Nothing measured yet; the widths below divide by the sum.
    if (sum <= 0.0f)
        return;
    JxRect part{view.left + Margin, view.top + Margin, 0.0f, view.top + Margin + BarHeight};
    for (std::size_t i = 0; i < bar.size(); ++i) {
        part.right = part.left + BarWidth * bar[i] / sum;
        painter.Draw2DFilledRect(part, PartColors[i]);
        part.left = part.right;
    }
}

void ProfilingDisplay::AddToHistogram(const Parts& parts, float frameRate, float frameTime, float sampleTime)
{
    sampleAge += frameTime;
    if (sampleAge > sampleTime) {
        // Keeps the surplus, so samples don't drift: with a sample time of 500, an age of 510
        // becomes 10. One long frame still opens a single sample. A sample time of 0 can't go into
        // fmod and starts a new sample with each frame that takes time.
        sampleAge = sampleTime > 0.0f ? std::fmod(sampleAge, sampleTime) : 0.0f;
        // Moves each sample one place back and drops the oldest; copying from the end keeps the
        // overlapping ranges from overwriting each other.
        std::copy_backward(samples.begin(), samples.end() - 1, samples.end());
        // The high start value lets the first real rate win the minimum below.
        samples[0] = {NoRateYet, {}};
    }
    if (frameRate > 0.0f) {
        lowestRate = std::min(lowestRate, frameRate);
        highestRate = std::max(highestRate, frameRate);
        samples[0].frameRate = std::min(samples[0].frameRate, frameRate);
    }
    for (std::size_t i = 0; i < parts.size(); ++i)
        samples[0].parts[i] += parts[i];
}

void ProfilingDisplay::DrawHistogram(DebugPainter& painter, const JxRect& view) const
{
    const float top = view.top + HistogramTop;
    std::array<JxVec2, SampleCount> curve;
    for (std::size_t i = 0; i < samples.size(); ++i) {
        const Sample& sample = samples[i];
        const float left = view.left + Margin + SampleWidth * static_cast<float>(i);
        const float sum = Sum(sample.parts);
        JxRect part{left, top, left + SampleWidth, top};
        for (std::size_t k = 0; k < sample.parts.size() && sum > 0.0f; ++k) {
            part.bottom = part.top + HistogramHeight * sample.parts[k] / sum;
            painter.Draw2DFilledRect(part, PartColors[k]);
            part.top = part.bottom;
        }
        const float range = highestRate - lowestRate;
        // With rates from 20 to 60, a sample of 30 lies at 0.25, which is 75 pixels below the top.
        // The clamp puts a sample still at NoRateYet on the top edge.
        const float height =
            range > 0.0f ? std::clamp((sample.frameRate - lowestRate) / range, 0.0f, 1.0f) : 0.0f;
        curve[i] = {left + SampleWidth / 2, top + HistogramHeight * (1.0f - height)};
    }
    painter.DrawCurve2d(curve, 0xFF000000);
}

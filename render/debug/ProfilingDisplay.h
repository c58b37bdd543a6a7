#pragma once

#include "Sources/QXEngineContext.h"
#include "render/QXFrameStatistics.h"

#include <array>

class DebugPainter;
struct JxRect;
struct QXRenderSettings;

/// Shows over the picture where the time of the frames goes: a bar for the present and a histogram of the
/// last seconds. Belongs to the render manager.
class ProfilingDisplay
{
public:
    /// What the settings "Profiling/..." ask for. The view is the rectangle of the render context; the
    /// histogram only goes on while the engine plays. Times are milliseconds.
    void Draw(DebugPainter& painter, const JxRect& view, const QXRenderSettings& settings,
              const QXFrameStatistics& statistics, const QXProfileStats& profile, bool isPlaying,
              float frameTime);
    void Clear() { *this = {}; }

private:
    static constexpr int PartCount = 10;
    static constexpr int SampleCount = 25;
    using Parts = std::array<float, PartCount>;

    struct Sample
    {
        float frameRate = 0.0f; ///< the lowest one
        Parts parts{};
    };

    static Parts SplitFrame(const QXFrameStatistics& statistics, const QXProfileStats& profile);
    void DrawBar(DebugPainter& painter, const JxRect& view, const Parts& parts);
    void AddToHistogram(const Parts& parts, float frameRate, float frameTime, float sampleTime);
    void DrawHistogram(DebugPainter& painter, const JxRect& view) const;

    Parts bar{};
    std::array<Sample, SampleCount> samples{}; ///< the present one first
    float sampleAge = 0.0f;
    float lowestRate = 100000.0f;
    float highestRate = 0.0f;
};

#pragma once

#include "Sources/managers/QXBaseManager.h"
#include "mathlib/JxTimer.h"

/// Measures frame time. Paused until OnResume.
class QXTimeManager final : public QXBaseManager
{
public:
    explicit QXTimeManager(QXEngineContext* context);

    std::unique_ptr<QXChunk> SaveData(QXSceneFile* file) override;
    QXResult LoadSavedData(QXChunk* chunk, QXSceneFile* file) override;
    QXResult BeginFrame() override;
    QXResult OnReset() override;
    QXResult OnPause() override;
    QXResult OnResume() override;
    int EventPriority(std::uint32_t event) const override;
    std::uint32_t EventMask() const override;

    bool IsPaused() const { return paused; }
    int GetFrameCount() const { return frameCount; }
    /// Milliseconds between the last two frames, within the limits and scaled by the time factor.
    float GetDeltaTime() const { return deltaTime; }
    /// The same without limits and factor.
    float GetRawDeltaTime() const { return rawDelta; }
    double GetAccumulatedTime() const { return accumulatedTime; }
    /// Whether frames appear in step with the screen.
    bool WaitsForScreenRefresh() const { return (limitOptions & RefreshLimit) != 0; }
    float GetTimeFactor() const { return timeFactor; }
    void SetTimeFactor(float factor) { timeFactor = factor; }

    /// All four ignore values that aren't above 0.
    void SetFrameRateLimit(float framesPerSecond);
    void SetBehavioralRateLimit(float framesPerSecond);
    void SetMinimumDeltaTime(float milliseconds);
    void SetMaximumDeltaTime(float milliseconds);
    float GetFrameRateLimit() const { return frameRateLimit; }
    float GetBehavioralRateLimit() const { return behavioralRateLimit; }
    float GetMinimumDeltaTime() const { return minimumDeltaTime; }
    float GetMaximumDeltaTime() const { return maximumDeltaTime; }

private:
    int frameCount = 0;
    double accumulatedTime = 0.0; ///< a float loses parts of frames within hours
    float deltaTime = 0.0f;
    float frameRateLimit = 60.0f;
    float behavioralRateLimit = 60.0f;
    float maximumDeltaTime = 200.0f;
    float minimumDeltaTime = 1.0f;
    static constexpr std::int32_t RefreshLimit = 16;
    std::int32_t limitOptions = RefreshLimit | 1; ///< the other bits belong to the frame loop
    float frameTime = 1000.0f / 60.0f;
    float behavioralFrameTime = 1000.0f / 60.0f;
    bool paused = true;
    float timeFactor = 1.0f;
    JxTimer timer; ///< since the last frame, so that long runs cost no precision
    float rawDelta = 0.0f;
};

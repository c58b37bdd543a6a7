/*
 * Measures the time from frame to frame and hands it out limited and scaled. BeginFrame reads and
 * restarts the timer, but no frame counts while paused is set, which holds from the start and
 * after OnReset until OnResume. SaveData and LoadSavedData pass the rates, limits and time factor
 * through a scene file in one fixed order.
 */
#include "Sources/managers/QXTimeManager.h"

#include "Sources/QXEngineContext.h"
#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"

#include <algorithm>

namespace {
constexpr QXGuid TimeManagerGuid = {0x89CE7B32, 0};
constexpr std::uint32_t DataSection = 0x80;
constexpr int FirstAtFrameStart = 30000; // all others see the new time

float MillisecondsPer(float perSecond)
{
    // Works in both directions: 5 per second is 200 ms, and 200 ms is 5 per second.
    return 1000.0f / perSecond;
}
} // namespace

QXTimeManager::QXTimeManager(QXEngineContext* context)
    : QXBaseManager(context, TimeManagerGuid, "Time Manager")
{
    context->RegisterManager(this);
}

std::uint32_t QXTimeManager::EventMask() const
{
    return QXManagerEvent::BeginFrame | QXManagerEvent::PostClearAll | QXManagerEvent::OnResume |
           QXManagerEvent::OnPause | QXManagerEvent::OnReset;
}

int QXTimeManager::EventPriority(std::uint32_t event) const
{
    return event == QXManagerEvent::BeginFrame ? FirstAtFrameStart : 0;
}

QXResult QXTimeManager::BeginFrame()
{
    GetContext()->EndProfileFrame();
    // While paused the timer and both deltas stay untouched, so GetDeltaTime goes on giving the
    // last frame's value.
    if (paused)
        return QXResults::Paused;
    ++frameCount;
    // The elapsed time has to be read before Start begins a new span. The factor comes after the
    // limits: with a maximum of 200 and factor 2, 300 ms give 400.
    rawDelta = timer.ElapsedMilliseconds();
    timer.Start();
    // The maximum wins when the two limits overlap.
    deltaTime = std::min(std::max(rawDelta, minimumDeltaTime), maximumDeltaTime) * timeFactor;
    accumulatedTime += deltaTime;
    return QXResults::Ok;
}

QXResult QXTimeManager::OnPause()
{
    paused = true;
    return QXResults::Ok;
}

QXResult QXTimeManager::OnResume()
{
    paused = false;
    // The restart keeps the length of the pause out of the next frame.
    timer.Start();
    return QXResults::Ok;
}

QXResult QXTimeManager::OnReset()
{
    paused = true;
    accumulatedTime = 0.0;
    return QXResults::Ok;
}

void QXTimeManager::SetFrameRateLimit(float framesPerSecond)
{
    // The negated test refuses NaN as well.
    if (!(framesPerSecond > 0.0f))
        return;
    frameRateLimit = framesPerSecond;
    frameTime = MillisecondsPer(framesPerSecond);
}

void QXTimeManager::SetBehavioralRateLimit(float framesPerSecond)
{
    if (!(framesPerSecond > 0.0f))
        return;
    behavioralRateLimit = framesPerSecond;
    behavioralFrameTime = MillisecondsPer(framesPerSecond);
}

void QXTimeManager::SetMinimumDeltaTime(float milliseconds)
{
    if (milliseconds > 0.0f)
        minimumDeltaTime = milliseconds;
}

void QXTimeManager::SetMaximumDeltaTime(float milliseconds)
{
    if (milliseconds > 0.0f)
        maximumDeltaTime = milliseconds;
}

std::unique_ptr<QXChunk> QXTimeManager::SaveData(QXSceneFile* file)
{
    if (file->GetIndicesOfClass(QXClassIds::Level).IsEmpty())
        return nullptr;
    std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Object, file);
    chunk->BeginWriting();
    chunk->BeginSection(DataSection);
    chunk->PutFloat(frameRateLimit);
    chunk->PutFloat(behavioralRateLimit);
    chunk->PutFloat(MillisecondsPer(maximumDeltaTime));
    chunk->PutFloat(timeFactor);
    chunk->PutInt(limitOptions);
    chunk->PutFloat(minimumDeltaTime);
    chunk->Finish();
    return chunk;
}

QXResult QXTimeManager::LoadSavedData(QXChunk* chunk, QXSceneFile*)
{
    // Five values of 4 bytes. A section of that size lacks the minimum, so the current one stays;
    // a smaller one changes nothing and still gives Ok.
    constexpr int SizeWithoutMinimum = 20;
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    chunk->BeginReading();
    const int size = chunk->FindSectionWithSize(DataSection);
    if (size < SizeWithoutMinimum)
        return QXResults::Ok;
    SetFrameRateLimit(chunk->FetchFloat());
    SetBehavioralRateLimit(chunk->FetchFloat());
    // The maximum is stored as a rate. A stored 0 turns into infinity, which SetMaximumDeltaTime
    // accepts, so there is then no upper limit.
    SetMaximumDeltaTime(MillisecondsPer(chunk->FetchFloat()));
    timeFactor = chunk->FetchFloat();
    limitOptions = chunk->FetchInt();
    if (size > SizeWithoutMinimum)
        SetMinimumDeltaTime(chunk->FetchFloat());
    return QXResults::Ok;
}

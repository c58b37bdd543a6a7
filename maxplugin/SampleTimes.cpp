/*
 * Chooses the times at which an animation is read. SampleTimes lays an even grid over a range, and
 * AddKeyTimes merges a controller's key times into such a list. Keys reached by a step get a
 * second time just before them, so that a jump isn't smoothed into a slope. The list has to be in
 * ascending order before keys are added, and stays so.
 */
#include "maxplugin/SampleTimes.h"

#include "platform/host/HostControllers.h"
#include "platform/host/HostInterface.h"

#include <algorithm>
#include <concepts>

std::vector<TimeValue> SampleTimes(const Interval& range, int frames, bool withEnd)
{
    std::vector<TimeValue> times;
    // At least one tick per step keeps the loop from running forever, and 64 bits keep the sum
    // from overflowing near the largest time. With 160 ticks per frame and 2 frames, a range of 0
    // to 1000 gives 0, 320, 640 and 960, then 1000 if the end is wanted.
    const std::int64_t step = std::int64_t{std::max(frames, 1)} * std::max(GetTicksPerFrame(), 1);
    for (std::int64_t t = range.start; t <= range.end; t += step)
        times.push_back(static_cast<TimeValue>(t));
    if (withEnd && !times.empty() && times.back() != range.end)
        times.push_back(range.end);
    return times;
}

static TangentType TypeAt(std::uint32_t flags, int firstBit)
{
    return static_cast<TangentType>(flags >> firstBit & 7);
}

/// Whether the value jumps to that of the key, from the one before.
template <class Key>
static bool IsReachedByStep(const std::vector<Key>& keys, std::size_t i)
{
    // The step may be set on the way into this key or on the way out of the one before. Keys
    // without flags never count as steps.
    if constexpr (requires(const Key& key) { key.flags; })
        return i > 0 && (TypeAt(keys[i].flags, 7) == TangentType::Step ||
                         TypeAt(keys[i - 1].flags, 10) == TangentType::Step);
    return false;
}

/// Whether the value changes at once at the key.
template <class Key>
static bool IsJump(const std::vector<Key>& keys, std::size_t i)
{
    return IsReachedByStep(keys, i) && keys[i].value != keys[i - 1].value;
}

/// Whether nothing happens at the key, before which the value was the same.
template <class Key>
static bool IsInRest(const std::vector<Key>& keys, std::size_t i)
{
    return IsReachedByStep(keys, i) && !IsJump(keys, i) &&
           (i + 1 == keys.size() || IsReachedByStep(keys, i + 1));
}

void AddKeyTimes(std::vector<TimeValue>& times, const Interval& range, const Controller* controller)
{
    const KeyList* list = controller != nullptr ? controller->Keys() : nullptr;
    if (list == nullptr)
        return;
    const std::int64_t frames = (std::int64_t{range.end} - range.start) / std::max(GetTicksPerFrame(), 1);
    std::vector<TimeValue> added;
    std::visit(
        [&](const auto& keys) {
            std::int64_t steps = 0;
            std::int64_t others = 0;
            for (std::size_t i = 0; i < keys.size(); ++i) {
                if (range.Contains(keys[i].time))
                    ++(IsReachedByStep(keys, i) ? steps : others);
            }
            // Keys on more than every second frame were recorded. The sampling is there to thin them out, but
            // not what jumps.
            const bool isDense = 2 * (steps + others) > frames;
            // Over 100 frames, 40 steps and 35 other keys are both dense and recorded (70 > 60),
            // so only jumps stay. With 20 others they are just dense, and only resting keys go.
            const bool isRecorded = 2 * others > frames - steps;
            for (std::size_t i = 0; i < keys.size(); ++i) {
                const TimeValue t = keys[i].time;
                if (!range.Contains(t) || (isRecorded && !IsJump(keys, i)) || (isDense && IsInRest(keys, i)))
                    continue;
                // One tick earlier the old value still holds. At the start of the range that time
                // would lie outside.
                if (IsReachedByStep(keys, i) && t > range.start)
                    added.push_back(t - 1);
                added.push_back(t);
            }
        },
        *list);
    const auto middle = static_cast<std::ptrdiff_t>(times.size());
    times.insert(times.end(), added.begin(), added.end());
    // Both halves must be sorted for the merge, which then puts equal times side by side for
    // unique to remove.
    std::inplace_merge(times.begin(), times.begin() + middle, times.end());
    times.erase(std::unique(times.begin(), times.end()), times.end());
}

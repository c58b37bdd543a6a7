// Passes that thin out the keys of an animation.

#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "animation/controllers/QXAnimControllerSet.h"
#include "animation/controllers/QXMorphController.h"
#include "entities/RQX3dEntity.h"
#include "export/GeExportContext.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <unordered_map>

namespace {

/// The value at a time, whatever its kind; unused components are 0.
using Sample = std::array<float, 4>;

Sample SampleOf(QXAnimController& controller, float time)
{
    Sample sample{};
    controller.SampleAt(time, sample.data());
    return sample;
}

/// The largest difference of a component. Not-a-number is infinitely far from everything.
float Distance(const Sample& a, const Sample& b)
{
    float largest = 0.0f;
    for (std::size_t i = 0; i < a.size(); ++i) {
        const float difference = std::abs(a[i] - b[i]);
        largest =
            std::isnan(difference) ? std::numeric_limits<float>::infinity() : std::max(largest, difference);
    }
    return largest;
}

/// Thins out the keys of one controller.
class KeyReduction
{
public:
    KeyReduction(QXAnimController& controller, float threshold)
        : controller(controller), threshold(threshold), count(controller.GetKeyCount())
    {
        scratch.SetLength(controller.GetLength());
        for (int i = 0; i < count; ++i)
            values.PushBack(SampleOf(controller, TimeOf(i)));
    }

    /// Answers how many keys went.
    int Run()
    {
        KeepNeededKeys();
        while (kept.Count() < count && BringBackMissedKeys()) {
        }
        if (kept.Count() < count)
            controller.CopyKeysFrom(MakeCurve(kept));
        return count - kept.Count();
    }

private:
    float TimeOf(int key) const { return controller.FetchKey(key)->time; }
    float MiddleAfter(int key) const { return 0.5f * (TimeOf(key) + TimeOf(std::min(key + 1, count - 1))); }

    /// A curve through some of the keys, valid until the next one is made.
    QXAnimController& MakeCurve(const JxArray<int>& keys)
    {
        QXAnimController* curve = scratch.CreateController(controller.GetType());
        for (const int key : keys)
            curve->InsertKey(controller.FetchKey(key));
        return *curve;
    }

    /// From the second on, each key goes without which the curve still passes close to it and to those that
    /// went just before, so that small changes don't add up.
    void KeepNeededKeys()
    {
        if (count > 0)
            kept.PushBack(0);
        for (int i = 1; i < count; ++i) {
            // A curve depends on no more than two keys to each side.
            JxArray<int> around;
            for (int j = std::max(kept.Count() - 2, 0); j < kept.Count(); ++j)
                around.PushBack(kept[j]);
            for (int j = i + 1; j < std::min(i + 3, count); ++j)
                around.PushBack(j);
            if (!PassesCloseUpTo(i, MakeCurve(around)))
                kept.PushBack(i);
        }
    }

    /// Whether the curve passes close to all keys from the last kept one to the given one.
    bool PassesCloseUpTo(int last, QXAnimController& curve)
    {
        const int first = kept.Back() + 1;
        const int next = std::min(last + 1, count - 1);
        if (first == last)
            LayLine(next);
        offLine = std::max(offLine, Distance(values[last], LineAt(TimeOf(last))));
        // Rests and straight ways can be long. While both the keys and the curve stay by the same line,
        // single keys need no look. A cubic curve gets at most three times as far from it as these samples
        // are.
        float curveOffLine = 0.0f;
        for (const float part : {1.0f / 3.0f, 2.0f / 3.0f, 1.0f}) {
            const float time = TimeOf(kept.Back()) + part * (TimeOf(next) - TimeOf(kept.Back()));
            curveOffLine = std::max(curveOffLine, Distance(SampleOf(curve, time), LineAt(time)));
        }
        if (offLine + 3.0f * curveOffLine < 0.99f * threshold)
            return true;

        for (int key = last; key >= first; --key) {
            if (!(Distance(values[key], SampleOf(curve, TimeOf(key))) < threshold))
                return false;
        }
        LayLine(next);
        for (int key = first; key <= last; ++key)
            offLine = std::max(offLine, Distance(values[key], LineAt(TimeOf(key))));
        return true;
    }

    /// Lays the line from the last kept key to the given one.
    void LayLine(int end)
    {
        const float length = TimeOf(end) - TimeOf(kept.Back());
        for (std::size_t i = 0; i < slope.size(); ++i)
            slope[i] = (values[end][i] - values[kept.Back()][i]) / length;
        offLine = 0.0f;
    }

    Sample LineAt(float time) const
    {
        Sample sample = values[kept.Back()];
        for (std::size_t i = 0; i < slope.size(); ++i)
            sample[i] += slope[i] * (time - TimeOf(kept.Back()));
        return sample;
    }

    /// With the keys went their tangents and steps, which shape the curve in between and around. Where it is
    /// off, the key nearest to the worst place between two kept ones comes back. False when nothing was off.
    bool BringBackMissedKeys()
    {
        QXAnimController& curve = MakeCurve(kept);
        JxArray<int> missed;
        for (int i = 0; i < kept.Count(); ++i) {
            const int end = i + 1 < kept.Count() ? kept[i + 1] : count;
            int place = -1;
            float worst = threshold;
            for (int key = kept[i]; key < end; ++key) {
                for (const float time : {TimeOf(key), MiddleAfter(key)}) {
                    const float off = Difference(SampleOf(controller, time), SampleOf(curve, time));
                    if (off >= worst) {
                        worst = off;
                        place = key;
                    }
                }
            }
            if (place >= 0)
                missed.PushBack(NearestGoneKey(place));
        }
        for (const int key : missed) {
            int* const at = std::lower_bound(kept.begin(), kept.end(), key);
            if (at == kept.end() || *at != key)
                kept.Insert(static_cast<int>(at - kept.begin()), key);
        }
        return !missed.IsEmpty();
    }

    /// Between two values of the curve. A quaternion and its negative are the same turn.
    float Difference(const Sample& a, const Sample& b) const
    {
        const float distance = Distance(a, b);
        if ((controller.GetChannel() & (QXControllerChannel::Rotation | QXControllerChannel::ScaleAxis)) == 0)
            return distance;
        return std::min(distance, Distance(a, {-b[0], -b[1], -b[2], -b[3]}));
    }

    /// There must be one.
    int NearestGoneKey(int place) const
    {
        const auto isGone = [this](int key) {
            return key >= 0 && key < count && !std::binary_search(kept.begin(), kept.end(), key);
        };
        for (int distance = 0;; ++distance) {
            for (const int key : {place - distance, place + distance}) {
                if (isGone(key))
                    return key;
            }
        }
    }

    QXAnimController& controller;
    float threshold;
    int count;
    QXAnimControllerSet scratch;
    JxArray<Sample> values; ///< at the keys
    JxArray<int> kept;      ///< in their order

    // A straight way on from the last kept key, and how far from it those that went since are at most.
    Sample slope{};
    float offLine = 0.0f;
};

template <class Action>
void ForEachAnimation(QXAnimation& animation, const Action& action)
{
    for (int i = 0; i < animation.CountObjectAnimations(); ++i) {
        if (QXObjectAnimation* one = animation.FetchObjectAnimation(i))
            action(*one);
    }
}

/// Whether another animation has the keys, which must not be thinned out twice.
bool BorrowsKeys(const QXObjectAnimation& animation)
{
    const QXObjectAnimation* owner = animation.FetchControllerOwner();
    return owner && owner != &animation;
}

/// Factors that mirror are negative.
float Largest(const JxVec3& factors)
{
    return std::max({std::abs(factors.x), std::abs(factors.y), std::abs(factors.z)});
}

/// The largest factor among the keys; 0 without any.
float LargestScale(QXAnimController* scales)
{
    float largest = 0.0f;
    for (int i = 0; scales && i < scales->GetKeyCount(); ++i)
        largest = std::max(largest, Largest(static_cast<QXVectorKey*>(scales->FetchKey(i))->value));
    return largest;
}

/// How long a length of 1 in the entity's position keys gets in the world, at least 1. What it hangs on may
/// grow from nothing.
float StretchOfPositions(const QXObjectAnimation& animation)
{
    float stretch = 1.0f;
    const RQX3dEntity* entity = animation.FetchEntity();
    while (entity && (entity = entity->GetParentEntity())) {
        JxVec3 scale;
        entity->GetScaling(scale);
        float largest = Largest(scale);
        for (int i = 0; i < entity->AnimationCount(); ++i)
            largest = std::max(largest, LargestScale(entity->AnimationAt(i)->FetchScaleController()));
        stretch *= largest;
    }
    return std::max(stretch, 1.0f);
}

} // namespace

int GeExportContext::RemoveSingleKeyControllers(QXAnimation* animation)
{
    if (!animation)
        return -1;
    int dropped = 0;
    const auto drop = [&dropped](QXObjectAnimation& from, QXAnimController* controller) {
        const bool isDropped =
            controller && controller->GetKeyCount() <= 1 && from.DropController(controller);
        dropped += isDropped;
        return isDropped;
    };
    ForEachAnimation(*animation, [&](QXObjectAnimation& one) {
        drop(one, one.FetchMorphController());
        drop(one, one.FetchPositionController());
        drop(one, one.FetchScaleController());
        drop(one, one.FetchScaleAxisController());
        drop(one, one.FetchRotationController());
        for (int i = 0; i < one.CountNamedControllers();) {
            if (!drop(one, one.FetchNamedController(i)))
                ++i;
        }
    });
    return dropped;
}

int GeExportContext::ReduceKeys(QXAnimation* animation, float threshold)
{
    if (!animation)
        return -1;
    // Entities that share their keys may hang on parents of other sizes.
    std::unordered_map<const QXObjectAnimation*, float> stretches;
    ForEachAnimation(*animation, [&](const QXObjectAnimation& one) {
        float& stretch = stretches[one.FetchControllerOwner()];
        stretch = std::max(stretch, StretchOfPositions(one));
    });
    int removed = 0;
    ForEachAnimation(*animation, [&](QXObjectAnimation& one) {
        if (BorrowsKeys(one))
            return;
        const auto reduce = [&removed](QXAnimController* controller, float tolerance) {
            if (controller)
                removed += KeyReduction(*controller, tolerance).Run();
        };
        // Morph keys all stay: they hold whole meshes, which can't be told from one sample.
        reduce(one.FetchPositionController(), threshold * lengthUnit / stretches[one.FetchControllerOwner()]);
        // What is little for a place would wipe out nearly every turn.
        const float forTurns = std::min(threshold, 0.01f);
        reduce(one.FetchRotationController(), forTurns);
        reduce(one.FetchScaleAxisController(), forTurns);
        reduce(one.FetchScaleController(),
               forTurns * std::min(LargestScale(one.FetchScaleController()), 1.0f));
    });
    return removed;
}

int GeExportContext::ReduceBlendShapeKeys(QXAnimation* animation, float threshold)
{
    if (!animation)
        return -1;
    int removed = 0;
    ForEachAnimation(*animation, [&](QXObjectAnimation& one) {
        for (int i = 0; !BorrowsKeys(one) && i < one.CountNamedControllers(); ++i) {
            if (QXAnimController* controller = one.FetchNamedController(i))
                removed += KeyReduction(*controller, threshold).Run();
        }
    });
    return removed;
}

// Passes that thin out the keys of an animation.

#include "animation/QXAnimation.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "animation/controllers/QXAnimControllerSet.h"
#include "animation/controllers/QXMorphController.h"
#include "export/GeExportContext.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace {

/// The value at a time, whatever its kind; unused components are 0.
using Sample = std::array<float, 4>;

Sample SampleOf(QXAnimController& controller, float time)
{
    Sample sample{};
    controller.SampleAt(time, sample.data());
    return sample;
}

bool IsCloser(const Sample& a, const Sample& b, float threshold)
{
    return std::equal(a.begin(), a.end(), b.begin(),
                      [threshold](float x, float y) { return std::abs(x - y) < threshold; });
}

/// Finds the keys that aren't missed: from the second on, each one goes without which the curve still passes
/// close to it and to those that went just before, so that small changes don't add up. Answers how many went.
int ReduceControllerKeys(QXAnimController& controller, float threshold)
{
    QXAnimControllerSet scratch;
    scratch.SetLength(controller.GetLength());
    const int count = controller.GetKeyCount();
    JxArray<int> kept;
    if (count > 0)
        kept.PushBack(0);
    for (int i = 1; i < count; ++i) {
        // A curve depends on no more than two keys to each side.
        QXAnimController* around = scratch.CreateController(controller.GetType());
        for (int j = std::max(kept.Count() - 2, 0); j < kept.Count(); ++j)
            around->InsertKey(controller.FetchKey(kept[j]));
        for (int j = i + 1; j < std::min(i + 3, count); ++j)
            around->InsertKey(controller.FetchKey(j));
        // Ends with the first key that is missed.
        for (int gone = i; gone > kept[kept.Count() - 1]; --gone) {
            const float time = controller.FetchKey(gone)->time;
            if (!IsCloser(SampleOf(controller, time), SampleOf(*around, time), threshold))
                kept.PushBack(i);
        }
    }
    if (kept.Count() == count)
        return 0;

    QXAnimController* reduced = scratch.CreateController(controller.GetType());
    for (const int i : kept)
        reduced->InsertKey(controller.FetchKey(i));
    controller.CopyKeysFrom(*reduced);
    return count - kept.Count();
}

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
    int removed = 0;
    ForEachAnimation(*animation, [&](QXObjectAnimation& one) {
        if (BorrowsKeys(one))
            return;
        const auto reduce = [&removed](QXAnimController* controller, float tolerance) {
            if (controller)
                removed += ReduceControllerKeys(*controller, tolerance);
        };
        // Morph keys all stay: they hold whole meshes, which can't be told from one sample.
        reduce(one.FetchPositionController(), threshold * lengthUnit);
        // What is little for a place would wipe out nearly every turn.
        constexpr float MostForTurns = 0.01f;
        for (QXAnimController* controller :
             {one.FetchRotationController(), one.FetchScaleAxisController(), one.FetchScaleController()})
            reduce(controller, std::min(threshold, MostForTurns));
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
                removed += ReduceControllerKeys(*controller, threshold);
        }
    });
    return removed;
}

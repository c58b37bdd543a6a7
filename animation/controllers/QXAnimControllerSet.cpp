/*
 * Keeps an object's controllers in two places: a slot for each of five channels, and a list for
 * float controllers, which are told apart by name. CreateController turns a type code into an
 * object, gives it the set's length and files it by its channel; CopyFrom builds its copies that
 * way before it fills in their keys. Pointers handed out stay owned by the set and die when their
 * controller is replaced or dropped.
 */
#include "animation/controllers/QXAnimControllerSet.h"

#include "animation/controllers/QXBezierControllers.h"
#include "animation/controllers/QXLinearControllers.h"
#include "animation/controllers/QXTCBControllers.h"
#include "animation/controllers/RQXMorphController.h"

#include <algorithm>
#include <limits>

// A bare channel code stands for the linear class of that channel. ScaleAxis and Float have no
// such shortcut and end in null.
static std::unique_ptr<QXAnimController> MakeController(std::uint32_t type)
{
    switch (type) {
    case QXControllerChannel::Position:
    case QXControllerType::LinearPosition:
        return std::make_unique<QXLinearPositionController>();
    case QXControllerType::TCBPosition:
        return std::make_unique<QXTCBPositionController>();
    case QXControllerType::BezierPosition:
        return std::make_unique<QXBezierPositionController>();
    case QXControllerChannel::Rotation:
    case QXControllerType::LinearRotation:
        return std::make_unique<QXLinearRotationController>();
    case QXControllerType::TCBRotation:
        return std::make_unique<QXTCBRotationController>();
    case QXControllerChannel::Scale:
    case QXControllerType::LinearScale:
        return std::make_unique<QXLinearScaleController>();
    case QXControllerType::TCBScale:
        return std::make_unique<QXTCBScaleController>();
    case QXControllerType::BezierScale:
        return std::make_unique<QXBezierScaleController>();
    case QXControllerType::LinearScaleAxis:
        return std::make_unique<QXLinearScaleAxisController>();
    case QXControllerType::TCBScaleAxis:
        return std::make_unique<QXTCBScaleAxisController>();
    case QXControllerChannel::Morph:
    case QXControllerType::Morph:
        return std::make_unique<RQXMorphController>();
    case QXControllerType::LinearFloat:
        return std::make_unique<QXLinearFloatController>();
    case QXControllerType::TCBFloat:
        return std::make_unique<QXTCBFloatController>();
    case QXControllerType::BezierFloat:
        return std::make_unique<QXBezierFloatController>();
    default:
        return nullptr;
    }
}

/// Place of a channel among the set's channels; -1 for float controllers, which have names instead.
static int PlaceOf(std::uint32_t channel)
{
    // Matches the low byte of a type, not the whole: LinearScale, 0x654A3A04, has channel 0x04 and
    // so place 1.
    switch (channel) {
    case QXControllerChannel::Position:
        return 0;
    case QXControllerChannel::Scale:
        return 1;
    case QXControllerChannel::Rotation:
        return 2;
    case QXControllerChannel::ScaleAxis:
        return 3;
    case QXControllerChannel::Morph:
        return 4;
    default:
        return -1;
    }
}

// The action can change the controllers although the set is const, because constness doesn't reach
// through the pointers.
template <class Action>
void QXAnimControllerSet::ForEachController(Action action) const
{
    for (const auto& controller : channels)
        if (controller)
            action(*controller);
    for (const QXNamedController& entry : named)
        if (entry.controller)
            action(*entry.controller);
}

void QXAnimControllerSet::Clear()
{
    for (auto& controller : channels)
        controller.reset();
    named.Free();
    length = 0.0f;
    hasOwnLength = false;
}

void QXAnimControllerSet::SetLength(float value)
{
    length = value;
    hasOwnLength = true;
    ForEachController([value](QXAnimController& controller) { controller.SetLength(value); });
}

void QXAnimControllerSet::ScaleKeyTimes(float factor)
{
    // Written so that not-a-number is turned away along with 0 and negative factors.
    if (factor == 1.0f || !(factor > 0.0f))
        return;
    ForEachController([factor](QXAnimController& controller) { controller.ScaleKeyTimes(factor); });
}

bool QXAnimControllerSet::IsSimilar(const QXAnimControllerSet* other, float threshold) const
{
    if (!other || other->length != length || other->named.Count() != named.Count())
        return false;
    for (int i = 0; i < ChannelCount; ++i)
        if (channels[i] && !channels[i]->IsSimilar(other->channels[i].get(), threshold))
            return false;
    // Compares by position, so the same names in another order aren't similar. The counts are
    // equal by now, which keeps the walk within the other list.
    return std::equal(named.begin(), named.end(), other->named.begin(),
                      [](const QXNamedController& a, const QXNamedController& b) {
                          if (a.name != b.name)
                              return false;
                          return a.controller ? a.controller->IsSimilar(b.controller.get(), 0.0f)
                                              : !b.controller;
                      });
}

int QXAnimControllerSet::MemorySize() const
{
    constexpr int setSize = 56, entrySize = 16;
    // With a null buffer WriteKeys only answers a size, so keys count with their saved bytes. Two
    // entries, one empty and one with a bezier float controller of three smooth keys, give 56 + 2
    // * 16 + (4 + 3 * 12) = 128.
    std::int64_t size = setSize + static_cast<std::int64_t>(entrySize) * named.Count();
    ForEachController([&size](const QXAnimController& controller) { size += controller.WriteKeys(nullptr); });
    return static_cast<int>(size);
}

void QXAnimControllerSet::SampleNamed(float time, JxArray<QXNamedFloatSample>& samples, bool withEnds) const
{
    constexpr float latest = std::numeric_limits<float>::max();
    samples.Clear();
    for (const QXNamedController& entry : named) {
        QXNamedFloatSample sample{&entry};
        // Entries without keys are left out, so a sample's index isn't that of its entry in the
        // set; go by the entry pointer.
        if (!entry.controller || !entry.controller->SampleAt(time, &sample.value))
            continue;
        if (withEnds) {
            // QXValueController answers times beyond its keys with the value of the nearest end.
            entry.controller->SampleAt(-latest, &sample.first);
            entry.controller->SampleAt(latest, &sample.last);
        }
        samples.PushBack(sample);
    }
}

QXAnimController* QXAnimControllerSet::SetNamedController(std::unique_ptr<QXAnimController> controller,
                                                          const char* name)
{
    QXAnimController* const set = controller.get();
    const JxStringRef wanted(name);
    for (int i = 0; i < named.Count(); ++i) {
        if (named[i].name != wanted)
            continue;
        // The first match is the only one, as entries are added just below, after no equal name
        // was found. Returning at once also keeps the loop from going on over a shifted list.
        if (controller)
            named[i].controller = std::move(controller);
        else
            named.RemoveAt(i);
        return set;
    }
    named.PushBack({wanted, std::move(controller)});
    return set;
}

QXAnimController* QXAnimControllerSet::CreateController(std::uint32_t type, const char* name)
{
    // Comes first so that an unknown type leaves the present controller in place.
    std::unique_ptr<QXAnimController> controller = MakeController(type);
    if (!controller)
        return nullptr;
    controller->SetLength(length);
    // Asks the new controller, since the type given can be a whole type code or a bare channel.
    const int place = PlaceOf(controller->GetChannel());
    if (place < 0)
        return SetNamedController(std::move(controller), name);
    channels[place] = std::move(controller);
    return channels[place].get();
}

void QXAnimControllerSet::CopyFrom(const QXAnimControllerSet* other)
{
    // Clearing would lose the very keys that are to be copied.
    if (other == this)
        return;
    Clear();
    if (!other)
        return;
    // Set before the loops because CreateController passes the length on; CopyKeysFrom of
    // QXKeyStore then puts the source controller's own in its place.
    length = other->length;
    hasOwnLength = other->hasOwnLength;
    for (const auto& controller : other->channels)
        if (controller)
            CreateController(controller->GetType())->CopyKeysFrom(*controller);
    // Entries without a controller are copied too: the list was emptied, so SetNamedController
    // finds no such name and appends the null one instead of removing anything.
    for (const QXNamedController& entry : other->named) {
        if (entry.controller)
            CreateController(entry.controller->GetType(), entry.name.CStr())->CopyKeysFrom(*entry.controller);
        else
            SetNamedController(nullptr, entry.name.CStr());
    }
}

QXAnimController* QXAnimControllerSet::GetController(std::uint32_t channel) const
{
    const int place = PlaceOf(channel);
    return place < 0 ? nullptr : channels[place].get();
}

QXMorphController* QXAnimControllerSet::GetMorphController() const
{
    return static_cast<QXMorphController*>(GetController(QXControllerChannel::Morph));
}

void QXAnimControllerSet::DropController(std::uint32_t channel)
{
    const int place = PlaceOf(channel);
    if (place >= 0)
        channels[place].reset();
}

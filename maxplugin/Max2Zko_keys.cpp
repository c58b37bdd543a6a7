// The keys of the host's controllers become those of the engine's controllers of the same family.

#include "maxplugin/Max2Zko.h"

#include "Sources/objects/QXClassRegistry.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "entities/RQX3dEntity.h"
#include "maxplugin/HostAxes.h"
#include "maxplugin/ViewRotation.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostControllers.h"

#include <algorithm>
#include <iterator>

namespace {

/// The types of the controllers that animate one kind of value.
struct ControllerFamily
{
    std::uint32_t linear;
    std::uint32_t bezier;
    std::uint32_t tcb;
};

// The members are filled by position, so the order must stay linear, bezier, TCB. CopyKeys pairs
// each of them with its own type of host key.
constexpr ControllerFamily Floats{QXControllerType::LinearFloat, QXControllerType::BezierFloat,
                                  QXControllerType::TCBFloat};
constexpr ControllerFamily Positions{QXControllerType::LinearPosition, QXControllerType::BezierPosition,
                                     QXControllerType::TCBPosition};
constexpr ControllerFamily Scales{QXControllerType::LinearScale, QXControllerType::BezierScale,
                                  QXControllerType::TCBScale};

// Reads the tangent type from three bits of a key's flags. Types 0 to 5 pick from the table, while
// 6 and 7 lie beyond it and give 0. With flags 0x100 and firstBit 7 the type is 2, which is Step.
std::uint16_t TangentMode(std::uint32_t flags, int firstBit)
{
    constexpr std::uint16_t Modes[] = {QXTangentMode::Smooth, QXTangentMode::Linear, QXTangentMode::Step,
                                       QXTangentMode::Fast,   QXTangentMode::Slow,   QXTangentMode::Custom};
    // The shift binds tighter than the mask, so the field is moved down first and then cut to
    // three bits.
    const std::uint32_t type = flags >> firstBit & 7;
    return type < std::size(Modes) ? Modes[type] : std::uint16_t{0};
}

// A template because QXTCBKey and QXTCBQuatKey both take these five numbers. The host's ease in is
// the engine's ease to, and its ease out the ease from.
template <class EngineKey, class HostKey>
void CopyTension(EngineKey& to, const HostKey& from)
{
    to.tension = from.tension;
    to.continuity = from.continuity;
    to.bias = from.bias;
    to.easeTo = from.easeIn;
    to.easeFrom = from.easeOut;
}

/// Copies the keys of one controller into a new one of the same family. `convert` gives the engine's form of
/// a value or a tangent.
template <class HostValue, class HostTangent = HostValue, class Convert>
void CopyKeys(const Max2Zko& exporter, const Controller* from, QXObjectAnimation& animation,
              const ControllerFamily& family, const char* name, const Convert& convert)
{
    using Value = decltype(convert(HostValue()));
    // The controller is made only once there are keys for it, so a family's unused types leave no
    // empty controller in the animation. If none can be made, the keys are dropped without a
    // report.
    const auto insertAll = [&](std::uint32_t type, const auto& keys, const auto& toEngineKey) {
        QXAnimController* controller = keys.empty() ? nullptr : animation.MakeController(type, name);
        if (!controller)
            return;
        for (const auto& key : keys) {
            const auto engineKey = toEngineKey(key, exporter.ToEngineTime(key.time));
            controller->InsertKey(&engineKey);
        }
    };
    // The host controller is asked for each of the three key types in turn, and a type that yields
    // no keys adds nothing.
    insertAll(family.linear, KeysOf<LinearKey<HostValue>>(from),
              [&](const auto& key, float time) { return QXLinearKey<Value>(time, convert(key.value)); });
    insertAll(family.bezier, KeysOf<BezierKey<HostValue, HostTangent>>(from),
              [&](const auto& key, float time) {
                  // Value is what convert makes of a host value. It must give the same type for
                  // tangents, as both go into one key.
                  QXBezierKey<Value> made(time, convert(key.value));
                  const auto setTangent = [&](std::uint16_t& mode, Value& tangent, int firstBit,
                                              const HostTangent& hostTangent) {
                      // The host's tangents are for each tick.
                      mode = TangentMode(key.flags, firstBit);
                      // Multiplying by the ticks of a frame turns a slope for each tick into one
                      // for each frame: at 160 ticks a frame, 0.01 becomes 1.6. The tangent goes
                      // through convert like the value, so a factor or a change of axes holds for
                      // both.
                      tangent = convert(hostTangent) * static_cast<float>(GetTicksPerFrame());
                      // This has to follow the two assignments above, since it replaces both. A
                      // custom tangent of zero makes the curve level at the key.
                      if (mode == QXTangentMode::Slow) { // the engine's own are as fast as fast ones
                          mode = QXTangentMode::Custom;
                          tangent = Value{};
                      }
                  };
                  // The type of the incoming tangent stands in bits 7 to 9 of the flags, that of
                  // the outgoing one in bits 10 to 12.
                  setTangent(made.inMode, made.inTangent, 7, key.inTangent);
                  setTangent(made.outMode, made.outTangent, 10, key.outTangent);
                  return made;
              });
    insertAll(family.tcb, KeysOf<TcbKey<HostValue>>(from), [&](const auto& key, float time) {
        QXTCBKey<Value> made(time, convert(key.value));
        CopyTension(made, key);
        return made;
    });
}

JxVec3 ToEngine(const Point3& value)
{
    return SwapAxes(value);
}

// Takes over the three factors and nothing else of the host's scale. With the overload for Point3,
// one generic lambda can convert the values and the tangents of scale keys.
JxVec3 ToEngine(const ScaleValue& value)
{
    return SwapAxes(value.factors);
}

} // namespace

// Tells whether a controller is of a class listed here. A null controller counts as keyed, and
// that test comes first because Class() can't be asked of it.
bool Max2Zko::IsKeyedController(const Controller* controller)
{
    constexpr ClassId Keyed[] = {LinearFloatClass, LinearPositionClass, LinearRotationClass,
                                 LinearScaleClass, BezierFloatClass,    BezierPositionClass,
                                 BezierScaleClass, SmoothRotationClass, TcbFloatClass,
                                 TcbPositionClass, TcbRotationClass,    TcbScaleClass};
    return !controller ||
           std::find(std::begin(Keyed), std::end(Keyed), controller->Class()) != std::end(Keyed);
}

void Max2Zko::ConvertPositionKeys(const Controller* controller, QXObjectAnimation& animation) const
{
    CopyKeys<Point3>(*this, controller, animation, Positions, nullptr,
                     [](const Point3& value) { return SwapAxes(value); });
}

void Max2Zko::ConvertScaleKeys(const Controller* controller, QXObjectAnimation& animation) const
{
    CopyKeys<ScaleValue, Point3>(*this, controller, animation, Scales, nullptr,
                                 [](const auto& value) { return ToEngine(value); });
}

// The factor scales values and tangents alike, so a curve keeps its shape in the new unit. With a
// factor of 0.01745, a key of 90 becomes about 1.57.
void Max2Zko::ConvertFloatKeys(const Controller& controller, QXObjectAnimation& animation, float factor,
                               const char* name) const
{
    CopyKeys<float>(*this, &controller, animation, Floats, name,
                    [factor](float value) { return value * factor; });
}

// Unlike the other kinds of value, rotations don't go through CopyKeys: the turns of TCB keys must
// be summed up, and a view rotation that depends on the entity goes in front of each key.
void Max2Zko::ConvertRotationKeys(const Controller* controller, QXObjectAnimation& animation) const
{
    const Quat view = ViewRotationOf(animation.FetchEntity());
    const std::vector<LinearKey<Quat>>& linear = KeysOf<LinearKey<Quat>>(controller);
    const std::vector<TcbKey<AngleAxis>>& turns = KeysOf<TcbKey<AngleAxis>>(controller);
    // Leaves before MakeController, so that a controller without such keys adds nothing to the
    // animation.
    if (linear.empty() && turns.empty())
        return;
    QXAnimController* made = animation.MakeController(turns.empty() ? QXControllerType::LinearRotation
                                                                    : QXControllerType::TCBRotation);
    if (!made)
        return;
    for (const LinearKey<Quat>& key : linear) {
        const QXQuatKey engineKey(ToEngineTime(key.time), SwapAxes(view * key.value));
        made->InsertKey(&engineKey);
    }
    Quat sum; // each key turns on from the one before
    for (const TcbKey<AngleAxis>& key : turns) {
        // The keys must be taken in their stored order, as each result builds on the last. Two
        // keys that each turn 90 degrees about the same axis end 90 degrees apart, the second
        // beyond the first.
        sum = sum * Quat::FromAngleAxis(key.value.angle, key.value.axis);
        // The view rotation is applied to the result and not to the sum itself, or it would pile
        // up from key to key.
        QXTCBQuatKey engineKey(ToEngineTime(key.time), SwapAxes(view * sum));
        CopyTension(engineKey, key);
        made->InsertKey(&engineKey);
    }
}

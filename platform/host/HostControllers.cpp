/*
 * Works out the value of an animated number, position, rotation, scale or transform at a given
 * time. A KeyedController answers through WithKeysOf, which hands on the keys only when their kind
 * fits. FindSegment then finds the two keys around the time, and an Interpolate overload or
 * SampleRotation blends them by the rules of linear, bezier or TCB keys. TransformController puts
 * its three parts on top of the parent's matrix, and FunctionController asks the functions it was
 * given. The samplers need at least one key, and keys in the order of their times.
 */
#include "platform/host/HostControllers.h"

#include <algorithm>
#include <cmath>
#include <concepts>

namespace {

// What keys of a kind interpolate: of a scale its factors, of anything else the value itself.
float Amount(float value)
{
    return value;
}
const Point3& Amount(const Point3& value)
{
    return value;
}
// The orientation is left out because SampleOrientation blends it on its own.
const Point3& Amount(const ScaleValue& value)
{
    return value.factors;
}

// Keys at the same time count as one tick apart, so that callers can divide by the result.
template <typename Key>
float TimeBetween(const std::vector<Key>& keys, std::size_t from, std::size_t to)
{
    auto ticks = static_cast<float>(keys[to].time - keys[from].time);
    return ticks == 0 ? 1 : ticks;
}

/// The place of a time between the keys: after key end - 1, up to key end. Times outside of the keys stand at
/// the first or at the last one.
struct Segment
{
    std::size_t end = 0;
    float u = 0;
};

// The list must not be empty. With keys at 0, 100 and 200, time 150 gives end 2 and u 0.5. An end
// of 0 means that no key lies before, so callers must not read key end - 1 then.
template <typename Key>
Segment FindSegment(const std::vector<Key>& keys, TimeValue t)
{
    if (t <= keys.front().time || keys.size() == 1)
        return {0, 0};
    if (t >= keys.back().time)
        return {keys.size() - 1, 1};
    // The time lies strictly between the first and the last key here, so the key found is never
    // the first. Of two keys at time 100, time 100 finds the earlier one with u 1.
    auto found = std::lower_bound(keys.begin(), keys.end(), t,
                                  [](const Key& key, TimeValue time) { return key.time < time; });
    auto end = static_cast<std::size_t>(found - keys.begin());
    return {end, static_cast<float>(t - keys[end - 1].time) / TimeBetween(keys, end - 1, end)};
}

TangentType InType(std::uint32_t flags)
{
    return static_cast<TangentType>(flags >> 7 & 7);
}

TangentType OutType(std::uint32_t flags)
{
    return static_cast<TangentType>(flags >> 10 & 7);
}

/// Finds the tangents of bezier keys: changes of the value per tick, the in tangent back in time.
template <typename Key>
class BezierTangents
{
public:
    using Type = std::remove_cvref_t<decltype(Amount(std::declval<Key>().value))>;

    explicit BezierTangents(const std::vector<Key>& keys) : keys(keys) {}

    /// Of a key that isn't the first.
    Type In(std::size_t i) const
    {
        if (InType(keys[i].flags) != TangentType::Smooth)
            return PlainIn(i);
        if (i == keys.size() - 1)
            return Backward(i);
        // A smooth tangent beside one of another type takes over that side's slope, turned round,
        // so that the curve passes the key without a kink. Beside a step there is no slope to take
        // over.
        switch (OutType(keys[i].flags)) {
        case TangentType::Smooth:
            return Through(i) * -1.0f;
        case TangentType::Step:
            return Type{};
        default:
            return PlainOut(i) * -1.0f;
        }
    }

    /// Of a key that isn't the last.
    Type Out(std::size_t i) const
    {
        if (OutType(keys[i].flags) != TangentType::Smooth)
            return PlainOut(i);
        if (i == 0)
            return Forward(i);
        switch (InType(keys[i].flags)) {
        case TangentType::Smooth:
            return Through(i);
        case TangentType::Step:
            return Type{};
        default:
            return PlainIn(i) * -1.0f;
        }
    }

private:
    Type Change(std::size_t from, std::size_t to) const
    {
        return Amount(keys[to].value) - Amount(keys[from].value);
    }

    Type PlainIn(std::size_t i) const
    {
        switch (InType(keys[i].flags)) {
        case TangentType::Custom:
            return keys[i].inTangent;
        case TangentType::Linear:
            // A straight slope needs both ends of the segment to be linear; otherwise the tangent
            // follows the curve through the neighbouring keys.
            if (OutType(keys[i - 1].flags) != TangentType::Linear)
                return Backward(i);
            // From value 0 at tick 0 to 30 at tick 10 this gives -3 per tick, as the in tangent
            // looks back; the fast type gives -6.
            return Change(i, i - 1) * (1 / TimeBetween(keys, i - 1, i));
        case TangentType::Fast:
            return Change(i, i - 1) * (2 / TimeBetween(keys, i - 1, i));
        default:
            return Type{};
        }
    }

    Type PlainOut(std::size_t i) const
    {
        switch (OutType(keys[i].flags)) {
        case TangentType::Custom:
            return keys[i].outTangent;
        case TangentType::Linear:
            if (InType(keys[i + 1].flags) != TangentType::Linear)
                return Forward(i);
            return Change(i, i + 1) * (1 / TimeBetween(keys, i, i + 1));
        case TangentType::Fast:
            return Change(i, i + 1) * (2 / TimeBetween(keys, i, i + 1));
        default:
            return Type{};
        }
    }

    /// One tangent for both sides of a key, from the slopes to its neighbours.
    Type Through(std::size_t i) const
    {
        float before = TimeBetween(keys, i - 1, i);
        float after = TimeBetween(keys, i, i + 1);
        // The nearer neighbour's slope weighs more. With 10 ticks before and 30 after, part is
        // 0.25, so slopes of 2 and 6 per tick give 2 * 0.75 + 6 * 0.25 = 3.
        float part = before / (before + after);
        return Change(i - 1, i) * ((1 - part) / before) + Change(i, i + 1) * (part / after);
    }

    /// The out tangent that a parabola through this key and the next two has.
    Type Forward(std::size_t i) const
    {
        float first = TimeBetween(keys, i, i + 1);
        if (i + 2 >= keys.size())
            return Change(i, i + 1) * (1 / first);
        float second = TimeBetween(keys, i + 1, i + 2);
        float part = first / (first + second);
        // For the values 0, 1 and 4 at ticks 0, 1 and 2, part is 0.5 and the result 1 * 1.5 - 3 *
        // 0.5 = 0, the slope of the square at 0.
        return Change(i, i + 1) * ((1 + part) / first) - Change(i + 1, i + 2) * (part / second);
    }

    /// The same for the in tangent, with the two keys before.
    Type Backward(std::size_t i) const
    {
        float last = TimeBetween(keys, i - 1, i);
        if (i == 1)
            return Change(1, 0) * (1 / last);
        float first = TimeBetween(keys, i - 2, i - 1);
        float part = first / (last + first);
        return (Change(i - 1, i) * ((2 - part) / last) + Change(i - 2, i - 1) * ((part - 1) / first)) * -1.0f;
    }

    const std::vector<Key>& keys;
};

/// Slows the way from one key to the next down at its start and end.
float Ease(float u, float from, float to)
{
    float sum = from + to;
    if (u == 0 || u == 1 || sum == 0)
        return u;
    if (sum > 1) {
        from /= sum;
        to /= sum;
    }
    // The speed of the even middle part, such that the three parts meet and end at 1. With both
    // eases 0.5 it is 1, and u 0.25 gives 1 / 0.5 * 0.0625 = 0.125. An ease of 0 is never divided
    // by, since its branch can't be reached.
    float speed = 1 / (2 - from - to);
    if (u < from)
        return speed / from * u * u;
    if (u < 1 - to)
        return speed * (2 * u - from);
    return 1 - speed / to * (1 - u) * (1 - u);
}

/// How strongly a key's tangents follow the way to either neighbour.
struct TcbWeights
{
    float inFromBefore = 0;
    float inFromAfter = 0;
    float outFromBefore = 0;
    float outFromAfter = 0;
};

template <typename Key>
TcbWeights WeightsOf(const std::vector<Key>& keys, std::size_t i)
{
    const Key& key = keys[i];
    float in = 1;
    float out = 1;
    if (i > 0 && i < keys.size() - 1) {
        // Keys that stand at uneven distances get even speeds on both sides.
        float all = TimeBetween(keys, i - 1, i + 1);
        // With 10 ticks before and 30 after these are 0.5 and 1.5. A continuity of 1 or -1
        // switches the correction off, as in and out then come to 1.
        float before = 2 * TimeBetween(keys, i - 1, i) / all;
        float after = 2 * TimeBetween(keys, i, i + 1) / all;
        float broken = std::abs(key.continuity);
        in = broken + before - broken * before;
        out = broken + after - broken * after;
    }
    // With tension, continuity and bias at 0 each weight is half of in or out, which makes the
    // tangent at evenly spaced keys the mean of the changes on both sides.
    float half = (1 - key.tension) / 2;
    return {in * half * (1 - key.continuity) * (1 + key.bias),
            in * half * (1 + key.continuity) * (1 - key.bias),
            out * half * (1 + key.continuity) * (1 + key.bias),
            out * half * (1 - key.continuity) * (1 - key.bias)};
}

// Tangents here are changes over a whole segment, not per tick as for bezier keys, so Interpolate
// uses them without a time factor.
template <typename Key>
class TcbTangents
{
public:
    using Type = std::remove_cvref_t<decltype(Amount(std::declval<Key>().value))>;

    explicit TcbTangents(const std::vector<Key>& keys) : keys(keys) {}

    /// Of a key that isn't the first.
    Type In(std::size_t i) const
    {
        float tension = keys[i].tension;
        if (keys.size() == 2)
            return Change(0) * (1 - tension);
        if (i == keys.size() - 1)
            return (Change(i - 1) * 3.0f + In(i - 1)) * ((1 - tension) / 2);
        TcbWeights weights = WeightsOf(keys, i);
        return Change(i - 1) * weights.inFromBefore + Change(i) * weights.inFromAfter;
    }

    /// Of a key that isn't the last.
    Type Out(std::size_t i) const
    {
        float tension = keys[i].tension;
        if (keys.size() == 2)
            return Change(0) * (1 - tension);
        // At tension 0 the curve leaves the first key without any bend: for 0, 1 and 4 at even
        // times In(1) is 2, and the result is (3 - 2) / 2 = 0.5.
        if (i == 0)
            return (Change(0) * 3.0f - In(1)) * ((1 - tension) / 2);
        TcbWeights weights = WeightsOf(keys, i);
        return Change(i - 1) * weights.outFromBefore + Change(i) * weights.outFromAfter;
    }

private:
    Type Change(std::size_t i) const { return Amount(keys[i + 1].value) - Amount(keys[i].value); }

    const std::vector<Key>& keys;
};

// The amounts between key end - 1 and key end.

template <typename T>
auto Interpolate(const std::vector<LinearKey<T>>& keys, std::size_t end, float u)
{
    const auto& from = Amount(keys[end - 1].value);
    return from + (Amount(keys[end].value) - from) * u;
}

template <typename T, typename Tangent>
auto Interpolate(const std::vector<BezierKey<T, Tangent>>& keys, std::size_t end, float u)
{
    using Type = typename BezierTangents<BezierKey<T, Tangent>>::Type;
    const Type& from = Amount(keys[end - 1].value);
    const Type& to = Amount(keys[end].value);
    if (OutType(keys[end - 1].flags) == TangentType::Step || InType(keys[end].flags) == TangentType::Step)
        return u == 1 ? to : from;

    BezierTangents tangents(keys);
    // The control points of a cubic Bezier curve lie a third of the segment away from its ends.
    // Over 30 ticks an out tangent of 2 per tick puts the first one 20 above the start.
    float third = static_cast<float>(keys[end].time - keys[end - 1].time) / 3;
    Type afterFrom = from + tangents.Out(end - 1) * third;
    Type beforeTo = to + tangents.In(end) * third;
    float v = 1 - u;
    return Type(from * (v * v * v) + afterFrom * (3 * u * v * v) + beforeTo * (3 * u * u * v) +
                to * (u * u * u));
}

template <typename T>
auto Interpolate(const std::vector<TcbKey<T>>& keys, std::size_t end, float u)
{
    u = Ease(u, keys[end - 1].easeOut, keys[end].easeIn);
    float square = u * u;
    float cube = square * u;
    TcbTangents tangents(keys);
    // These are the cubic Hermite weights: at u 0 only the first value counts, and at u 1 only the
    // second.
    return Amount(keys[end - 1].value) * (2 * cube - 3 * square + 1) +
           Amount(keys[end].value) * (3 * square - 2 * cube) +
           tangents.Out(end - 1) * (cube - 2 * square + u) + tangents.In(end) * (cube - square);
}

template <typename Key>
auto SampleAmount(const std::vector<Key>& keys, TimeValue t)
{
    Segment segment = FindSegment(keys, t);
    using Type = std::remove_cvref_t<decltype(Amount(keys[0].value))>;
    return segment.end == 0 ? Type(Amount(keys[0].value)) : Type(Interpolate(keys, segment.end, segment.u));
}

// Orientations are blended by u alone for all kinds of scale keys; tangents and eases act on the
// factors only.
template <typename Key>
Quat SampleOrientation(const std::vector<Key>& keys, TimeValue t)
{
    auto [end, u] = FindSegment(keys, t);
    return Slerp(keys[end == 0 ? 0 : end - 1].value.orientation, keys[end].value.orientation, u);
}

/// The turn from one rotation to the other as a vector: its axis times half its angle.
Point3 TurnBetween(const Quat& from, const Quat& to)
{
    Quat turn = Quat{-from.x, -from.y, -from.z, from.w} * to;
    Point3 part{turn.x, turn.y, turn.z};
    // For unit quaternions this is the sine of half the angle, and w is its cosine. A quarter turn
    // has 0.707 for both, so the vector gets the length 0.785. Without a turn the length is 0 and
    // must not be divided by.
    float length = part.Length();
    return length > 0 ? part * (std::atan2(length, turn.w) / length) : Point3{};
}

Quat Turned(const Quat& rotation, const Point3& turn)
{
    return rotation * Quat::FromAngleAxis(2 * turn.Length(), turn);
}

// A quaternion and its negative are the same rotation. The sum is the cosine of half the turn
// between the two, so below 0 that turn is more than half a circle as the signs stand.
bool AreApart(const Quat& a, const Quat& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w < 0;
}

/// Between two rotations, the way round that their signs ask for.
Quat Blend(const Quat& from, const Quat& to, float u)
{
    return AreApart(from, to) ? Turned(from, TurnBetween(from, to) * u) : Slerp(from, to, u);
}

Quat SampleRotation(const std::vector<LinearKey<Quat>>& keys, TimeValue t)
{
    auto [end, u] = FindSegment(keys, t);
    return end == 0 ? keys[0].value : Slerp(keys[end - 1].value, keys[end].value, u);
}

Quat SampleRotation(const std::vector<TcbKey<AngleAxis>>& keys, TimeValue t)
{
    auto [end, u] = FindSegment(keys, t);

    // Each key turns on from the one before it. The keys around the segment decide on its ends' tangents.
    std::vector<Quat> rotations;
    Quat rotation;
    // Even a late segment has to start from the first key. For end 2 of 5 keys the loop covers
    // keys 0 to 3, one past the segment.
    for (std::size_t i = 0; i < std::min(end + 2, keys.size()); i++) {
        rotation = rotation * Quat::FromAngleAxis(keys[i].value.angle, keys[i].value.axis);
        if (i > 0 && AreApart(rotations.back(), rotation)) // the shorter way
            rotation = {-rotation.x, -rotation.y, -rotation.z, -rotation.w};
        rotations.push_back(rotation);
    }
    if (end == 0)
        return rotations[0];
    const AngleAxis& turn = keys[end].value;
    // A full turn ends where it began, so TurnBetween would find next to nothing. Scaling the
    // key's own angle keeps it: 6.28 at u 0.25 gives 1.57. Tangents and eases don't count on this
    // path.
    if (std::abs(turn.angle) > 3.14f) // rotations alone don't tell how far round it goes, and on which side
        return rotations[end - 1] * Quat::FromAngleAxis(turn.angle * u, turn.axis);

    Point3 across = TurnBetween(rotations[end - 1], rotations[end]);
    Point3 before = end > 1 ? TurnBetween(rotations[end - 2], rotations[end - 1]) : across;
    Point3 after = end + 1 < keys.size() ? TurnBetween(rotations[end], rotations[end + 1]) : across;
    TcbWeights first = WeightsOf(keys, end - 1);
    TcbWeights last = WeightsOf(keys, end);
    // With two keys and all settings at 0, before equals across and 0.5 + 0.5 - 1 leaves no turn,
    // so both helpers fall on the keys themselves and the way between is a plain blend.
    Quat afterFrom =
        Turned(rotations[end - 1], (before * first.outFromBefore + across * (first.outFromAfter - 1)) * 0.5f);
    Quat beforeTo =
        Turned(rotations[end], (across * (1 - last.inFromBefore) - after * last.inFromAfter) * 0.5f);

    u = Ease(u, keys[end - 1].easeOut, keys[end].easeIn);
    // The helpers' share is 0 at both keys and at most 0.5 halfway, so the keys are met exactly.
    return Blend(Blend(rotations[end - 1], rotations[end], u), Blend(afterFrom, beforeTo, u),
                 2 * u * (1 - u));
}

/// Calls the function with the keys when there are some whose values are of the type.
template <typename Value, typename Function>
Value WithKeysOf(const KeyList& list, const Value& otherwise, Function sample)
{
    return std::visit(
        [&](const auto& keys) -> Value {
            using KeyValue = std::remove_cvref_t<decltype(keys[0].value)>;
            // A discarded branch isn't compiled, which is needed because there is no Amount for a
            // Quat, for instance. AngleAxis keys answer for rotations, since SampleRotation adds
            // their turns up.
            if constexpr (std::same_as<KeyValue, Value> ||
                          (std::same_as<KeyValue, AngleAxis> && std::same_as<Value, Quat>))
                if (!keys.empty())
                    return sample(keys);
            return otherwise;
        },
        list);
}

ClassId ClassOf(const KeyList& keys)
{
    // In the order of the list's types.
    constexpr ClassId classes[] = {LinearFloatClass, LinearPositionClass, LinearRotationClass,
                                   LinearScaleClass, BezierFloatClass,    BezierPositionClass,
                                   BezierScaleClass, TcbFloatClass,       TcbPositionClass,
                                   TcbRotationClass, TcbScaleClass};
    // Only the number of entries is checked; two that change places would go unnoticed and give
    // controllers the wrong class.
    static_assert(std::size(classes) == std::variant_size_v<KeyList>);
    return classes[keys.index()];
}

} // namespace

float Controller::FloatAt(TimeValue, float value) const
{
    return value;
}

Point3 Controller::PositionAt(TimeValue, const Point3& value) const
{
    return value;
}

Quat Controller::RotationAt(TimeValue, const Quat& value) const
{
    return value;
}

ScaleValue Controller::ScaleAt(TimeValue, const ScaleValue& value) const
{
    return value;
}

Matrix3 Controller::TransformAt(TimeValue, const Matrix3& parent) const
{
    return parent;
}

Interval Controller::ValidityAt(TimeValue) const
{
    return Interval::Forever();
}

// The base is built before the member, so ClassOf still sees the keys before they are moved.
KeyedController::KeyedController(KeyList keys) : Controller(ClassOf(keys)), keys(std::move(keys))
{}

KeyedController::KeyedController(ClassId classId, KeyList keys) : Controller(classId), keys(std::move(keys))
{}

float KeyedController::FloatAt(TimeValue t, float value) const
{
    return WithKeysOf(keys, value, [t](const auto& list) { return SampleAmount(list, t); });
}

Point3 KeyedController::PositionAt(TimeValue t, const Point3& value) const
{
    return WithKeysOf(keys, value, [t](const auto& list) { return SampleAmount(list, t); });
}

Quat KeyedController::RotationAt(TimeValue t, const Quat& value) const
{
    return WithKeysOf(keys, value, [t](const auto& list) { return SampleRotation(list, t); });
}

ScaleValue KeyedController::ScaleAt(TimeValue t, const ScaleValue& value) const
{
    return WithKeysOf(keys, value, [t](const auto& list) {
        return ScaleValue{SampleAmount(list, t), SampleOrientation(list, t)};
    });
}

Interval KeyedController::ValidityAt(TimeValue t) const
{
    return std::visit(
        [t](const auto& list) {
            // An empty list ends here too, so front and back have a key to read below.
            if (list.size() < 2)
                return Interval::Forever();
            if (t <= list.front().time)
                return Interval{Interval::Forever().start, list.front().time};
            if (t >= list.back().time)
                return Interval{list.back().time, Interval::Forever().end};
            // With keys at 0 and 160, the answer for time 80 is valid for that time alone, even if
            // both keys hold the same value.
            return Interval::Instant(t);
        },
        keys);
}

Matrix3 TransformController::TransformAt(TimeValue t, const Matrix3& parent) const
{
    Matrix3 matrix = parent;
    // Each call goes in before what the matrix already holds. Moving first keeps the position in
    // the parent's axes; after the rotation it would be turned along.
    matrix.PreTranslate(positionController ? positionController->PositionAt(t, position) : position);
    matrix.PreRotateMatrix(rotationController ? rotationController->RotationAt(t, rotation) : rotation);
    matrix.ApplyScaling(scaleController ? scaleController->ScaleAt(t, scale) : scale);
    return matrix;
}

Interval TransformController::ValidityAt(TimeValue t) const
{
    // The parent isn't part of this: a moving parent changes TransformAt's answer within the span
    // as well.
    Interval validity = Interval::Forever();
    for (const Controller* part : {positionController, rotationController, scaleController})
        if (part)
            validity = validity.Intersect(part->ValidityAt(t));
    return validity;
}

float FunctionController::FloatAt(TimeValue t, float value) const
{
    // Calling an empty std::function would throw, hence the test here and in the methods below.
    return number ? number(t) : value;
}

Point3 FunctionController::PositionAt(TimeValue t, const Point3& value) const
{
    return position ? position(t) : value;
}

Quat FunctionController::RotationAt(TimeValue t, const Quat& value) const
{
    return rotation ? rotation(t) : value;
}

ScaleValue FunctionController::ScaleAt(TimeValue t, const ScaleValue& value) const
{
    return scale ? scale(t) : value;
}

Matrix3 FunctionController::TransformAt(TimeValue t, const Matrix3& parent) const
{
    return transform ? transform(t, parent) : parent;
}

Interval FunctionController::ValidityAt(TimeValue t) const
{
    return validity ? validity(t) : Interval::Instant(t);
}

/*
 * Works out the tangents of bezier keys and samples cubic curves from them. Inserting, deleting,
 * copying or reading keys clears tangentsValid through DropDerivedData, and the next Interpolate
 * then calls UpdateAllTangents before it uses a tangent. In tangents point back in time, so a
 * steady rise has a negative in tangent and a positive out tangent. Saved keys carry only custom
 * tangents, as the others can be worked out again.
 */
#include "animation/controllers/QXBezierControllers.h"

/// Time from one key to another, over the end of the animation when the second isn't the later one.
template <class Key>
float QXBezierController<Key>::QXKeySpan(int from, int to) const
{
    // With a length of 100, the way from a last key at 90 to a first at 10 takes 10 - 90 + 100 =
    // 20 frames.
    const float span = this->keys[to].time - this->keys[from].time;
    return from < to ? span : span + this->GetLength();
}

/// The span to divide by: 1 in place of 0.
template <class Key>
float QXBezierController<Key>::KeyDivisor(int from, int to) const
{
    // Two keys at the same time have a span of 0, and so do a last key at the animation's end and
    // a first at 0.
    const float span = QXKeySpan(from, to);
    return span == 0.0f ? 1.0f : span;
}

// Custom tangents can't be worked out again, so they are fitted to the new times here: a tangent
// of 2 becomes 1 at factor 2, as the same rise takes twice the frames.
template <class Key>
void QXBezierController<Key>::ScaleKeyTimes(float factor)
{
    QXValueController<Key>::ScaleKeyTimes(factor);
    for (Key& key : this->keys) { // tangents count for each frame
        key.inTangent /= factor;
        key.outTangent /= factor;
    }
}

/// Out tangent from the key and the two after it.
template <class Key>
void QXBezierController<Key>::SetForwardTangent(int index)
{
    auto& keys = this->keys;
    if (index == 0)
        keys[0].inTangent = {};
    if (this->keys.Count() == 1) {
        keys[0].outTangent = {};
        return;
    }
    const float span = KeyDivisor(index, index + 1);
    const Value step = keys[index + 1].value - keys[index].value;
    if (index == this->keys.Count() - 2) {
        keys[index].outTangent = step / span;
        return;
    }
    const float nextSpan = KeyDivisor(index + 1, index + 2);
    const Value nextStep = keys[index + 2].value - keys[index + 1].value;
    // Gives the slope at this key of the parabola through the three keys. For times 0, 10, 20 and
    // values 0, 10, 40 the part is 0.5 and the tangent 1.5 * 1 - 0.5 * 3 = 0.
    const float part = span / (span + nextSpan);
    keys[index].outTangent = (1.0f + part) / span * step - part / nextSpan * nextStep;
}

/// In tangent from the key and the two before it.
template <class Key>
void QXBezierController<Key>::SetBackwardTangent(int index)
{
    auto& keys = this->keys;
    if (index == this->keys.Count() - 1)
        keys[index].outTangent = {};
    if (this->keys.Count() == 1) {
        keys[0].inTangent = {};
        return;
    }
    const float span = KeyDivisor(index - 1, index);
    const Value step = keys[index].value - keys[index - 1].value;
    if (index == 1) {
        keys[1].inTangent = -step / span;
        return;
    }
    const float previousSpan = KeyDivisor(index - 2, index - 1);
    const Value previousStep = keys[index - 1].value - keys[index - 2].value;
    // Mirrors the forward case, negated because it points back. The same three keys give -(1.5 * 3
    // - 0.5 * 1) = -4 at the last.
    const float part = previousSpan / (span + previousSpan);
    keys[index].inTangent = -((2.0f - part) / span * step + (part - 1.0f) / previousSpan * previousStep);
}

template <class Key>
void QXBezierController<Key>::UpdateInTangent(int index)
{
    Key& key = this->keys[index];
    const int before = IndexBefore(index);
    const Value slope = (this->keys[before].value - key.value) / KeyDivisor(before, index);
    switch (key.inMode) {
    case QXTangentMode::Smooth:
    case QXTangentMode::Custom:
        break;
    case QXTangentMode::Linear:
        if (index == 0 || this->keys[before].outMode == QXTangentMode::Linear)
            key.inTangent = slope;
        else
            SetBackwardTangent(index);
        break;
    case QXTangentMode::Fast:
    case QXTangentMode::Slow:
        // Doubled, the tangent puts the control value two thirds of the way to the neighbour
        // instead of one third.
        key.inTangent = 2.0f * slope;
        break;
    default:
        key.inTangent = {};
    }
}

template <class Key>
void QXBezierController<Key>::UpdateOutTangent(int index)
{
    Key& key = this->keys[index];
    const int after = IndexAfter(index);
    // The last key looks on to the first, over the animation's end; a lone key looks at itself and
    // gets a slope of 0.
    const Value slope = (this->keys[after].value - key.value) / KeyDivisor(index, after);
    switch (key.outMode) {
    case QXTangentMode::Smooth:
    case QXTangentMode::Custom:
        break;
    case QXTangentMode::Linear:
        if (index == this->keys.Count() - 1 || this->keys[after].inMode == QXTangentMode::Linear)
            key.outTangent = slope;
        else
            SetForwardTangent(index);
        break;
    case QXTangentMode::Fast:
    case QXTangentMode::Slow:
        key.outTangent = 2.0f * slope;
        break;
    default:
        key.outTangent = {};
    }
}

template <class Key>
void QXBezierController<Key>::UpdateAllTangents()
{
    // In this order: the tangent on one side of the first or last key can reset the one on the other side.
    for (int i = 0; i < this->keys.Count(); ++i) {
        // Both sides are settled before the smooth ones, since a smooth side can copy the other.
        UpdateInTangent(i);
        UpdateOutTangent(i);
        if (this->keys[i].inMode == QXTangentMode::Smooth || this->keys[i].outMode == QXTangentMode::Smooth)
            UpdateKeyTangents(i);
    }
    tangentsValid = true;
}

/// Makes a smooth tangent continue the one on the key's other side.
template <class Value>
static void ContinueTangent(Value& smooth, const Value& other, std::uint16_t otherMode)
{
    // Two smooth sides are the caller's own case. The sign turns because the sides point opposite
    // ways: an in tangent of -2 goes on as an out tangent of 2.
    switch (otherMode) {
    case QXTangentMode::Linear:
    case QXTangentMode::Fast:
    case QXTangentMode::Slow:
    case QXTangentMode::Custom:
        smooth = -other;
        break;
    case QXTangentMode::Step:
        smooth = {};
        break;
    }
}

template <class Key>
void QXBezierController<Key>::UpdateKeyTangents(int index)
{
    if (!this->HasKey(index))
        return;
    Key& key = this->keys[index];
    const bool smoothIn = key.inMode == QXTangentMode::Smooth;
    const bool smoothOut = key.outMode == QXTangentMode::Smooth;
    const bool isFirst = index == 0, isLast = index == this->keys.Count() - 1;
    const int before = IndexBefore(index), after = IndexAfter(index);
    const float spanBefore = QXKeySpan(before, index), spanAfter = QXKeySpan(index, after);

    // Smooth tangents don't look past the animation's end: the outer side of a first or last key
    // is 0. Between them, a span of 0 has no slope to weigh, so the smooth sides go flat.
    if (isFirst || isLast || spanBefore == 0.0f || spanAfter == 0.0f) {
        if (smoothOut && isFirst)
            SetForwardTangent(index);
        else if (smoothOut)
            key.outTangent = {};
        if (smoothIn && isLast)
            SetBackwardTangent(index);
        else if (smoothIn)
            key.inTangent = {};
    } else if (smoothIn && smoothOut) {
        // The nearer neighbour weighs more. A slope of 1 over 10 frames, then 4 over 30, gives
        // part 0.25 and slope 0.75 * 1 + 0.25 * 4 = 1.75.
        const float part = spanBefore / (spanBefore + spanAfter);
        const Value slope = (1.0f - part) / spanBefore * (key.value - this->keys[before].value) +
                            part / spanAfter * (this->keys[after].value - key.value);
        key.inTangent = -slope;
        key.outTangent = slope;
    } else if (smoothOut)
        ContinueTangent(key.outTangent, key.inTangent, key.inMode);
    else if (smoothIn)
        ContinueTangent(key.inTangent, key.outTangent, key.outMode);
}

template <class Key>
typename Key::Value QXBezierController<Key>::Interpolate(int key, float fraction)
{
    if (!tangentsValid)
        UpdateAllTangents();
    const Key& from = this->keys[key - 1];
    const Key& to = this->keys[key];
    // A step holds the earlier value until the time of the next key itself.
    if (from.outMode == QXTangentMode::Step || to.inMode == QXTangentMode::Step)
        return fraction == 1.0f ? to.value : from.value;

    // Tangents count for one frame, so they are scaled by a third of the span: over 30 frames an
    // out tangent of 2 puts the control 20 above the key. The in tangent already points back and
    // is added too.
    const float third = (to.time - from.time) * 0.33333331f;
    const Value control = from.value + third * from.outTangent;
    const Value nextControl = to.value + third * to.inTangent;
    const float u = fraction, left = 1.0f - fraction;
    return left * left * left * from.value + 3.0f * u * left * left * control +
           3.0f * u * u * left * nextControl + u * u * u * to.value;
}

// Tangents that aren't custom follow from modes and neighbours and can be out of date here, so
// they are left out.
template <class Key>
bool QXBezierController<Key>::HaveEqualShape(const Key& a, const Key& b) const
{
    return a.inMode == b.inMode && a.outMode == b.outMode &&
           (a.inMode != QXTangentMode::Custom || a.inTangent == b.inTangent) &&
           (a.outMode != QXTangentMode::Custom || a.outTangent == b.outTangent);
}

template <class Key>
std::int64_t QXBezierController<Key>::WriteKeys(void* buffer) const
{
    KeyDumpWriter dump(buffer);
    dump.Put<std::int32_t>(this->keys.Count());
    // Keys differ in size, so they go out member by member: a float key takes 12 bytes, or 20 with
    // two custom tangents. ReadKeys relies on this order.
    for (const Key& key : this->keys) {
        dump.Put(key.time);
        dump.Put(key.value);
        dump.Put(key.inMode);
        dump.Put(key.outMode);
        if (key.inMode & QXTangentMode::Custom)
            dump.Put(key.inTangent);
        if (key.outMode & QXTangentMode::Custom)
            dump.Put(key.outTangent);
    }
    return dump.GetSize();
}

template <class Key>
std::int64_t QXBezierController<Key>::ReadKeys(const void* buffer, std::int64_t available)
{
    if (!buffer)
        return 0;
    this->keys.Free();
    DropDerivedData();

    KeyDumpReader dump(buffer, available);
    const auto count = dump.Get<std::int32_t>();
    // Size of a key without tangents, 12 bytes for floats; a count that can't fit even so is
    // refused before room is made for it.
    constexpr std::int64_t smallestKey = sizeof(Key) - 2 * sizeof(Value);
    if (dump.HasFailed() || !dump.Holds(count, smallestKey))
        return 0;
    this->keys.Resize(count);
    for (Key& key : this->keys) {
        key.time = dump.Get<float>();
        key.value = dump.Get<Value>();
        key.inMode = dump.Get<std::uint16_t>();
        key.outMode = dump.Get<std::uint16_t>();
        if (key.inMode & QXTangentMode::Custom)
            key.inTangent = dump.Get<Value>();
        if (key.outMode & QXTangentMode::Custom)
            key.outTangent = dump.Get<Value>();
    }
    // Custom tangents make keys longer than the smallest size, so the data can still run out;
    // half-read keys are dropped.
    if (dump.HasFailed()) {
        this->keys.Free();
        return 0;
    }
    return dump.GetUsed();
}

// The members are defined in this file, so another key type needs its own line here.
template class QXBezierController<QXBezierFloatKey>;
template class QXBezierController<QXBezierVectorKey>;

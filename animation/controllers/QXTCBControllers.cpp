// Curves after D. Kochanek and R. Bartels, "Interpolating Splines with Local Tension, Continuity, and Bias
// Control" (1984); rotations by spherical quadrangle interpolation after K. Shoemake (1987).

#include "animation/controllers/QXTCBControllers.h"

#include <cmath>

/// How much a tangent counts on one side of an inner key: less on the shorter side, unless the curve is
/// broken there on purpose.
static float SideWeight(float continuity, float span, float bothSpans)
{
    const float part = 2.0f * span / bothSpans;
    const float sharpness = std::abs(continuity);
    return sharpness + part - sharpness * part;
}

namespace {
/// Shares of the ways from the previous and to the next key in the two tangents of a key.
struct TangentShares
{
    float inFromPrevious, inToNext;
    float outFromPrevious, outToNext;
};
} // namespace

template <class T>
static TangentShares GetShares(const QXTCBKey<T>& key, float inWeight, float outWeight)
{
    const float half = (1.0f - key.tension) / 2.0f;
    const float smooth = half * (1.0f - key.continuity), broken = half * (1.0f + key.continuity);
    const float early = 1.0f + key.bias, late = 1.0f - key.bias;
    return {inWeight * smooth * early, inWeight * broken * late, outWeight * broken * early,
            outWeight * smooth * late};
}

template <class T>
static TangentShares GetInnerShares(const JxArray<QXTCBKey<T>>& keys, int i)
{
    const float before = keys[i].time - keys[i - 1].time;
    const float after = keys[i + 1].time - keys[i].time;
    const float both = keys[i + 1].time - keys[i - 1].time;
    const float continuity = keys[i].continuity;
    return GetShares(keys[i], SideWeight(continuity, before, both), SideWeight(continuity, after, both));
}

template <class T>
static void ComputeTangents(const JxArray<QXTCBKey<T>>& keys, QXTCBTangentTable<T>& tangents)
{
    const int count = keys.Count();
    if (count < 2)
        return;
    const auto& first = keys[0];
    const auto& last = keys.Back();
    const T firstStep = keys[1].value - first.value;
    const T lastStep = last.value - keys[count - 2].value;
    if (count == 2) {
        tangents[0].outgoing = firstStep * (1.0f - first.tension);
        tangents[1].incoming = firstStep * (1.0f - last.tension);
        return;
    }
    for (int i = 1; i + 1 < count; ++i) {
        const TangentShares shares = GetInnerShares(keys, i);
        const T before = keys[i].value - keys[i - 1].value;
        const T after = keys[i + 1].value - keys[i].value;
        tangents[i].incoming = shares.inFromPrevious * before + shares.inToNext * after;
        tangents[i].outgoing = shares.outFromPrevious * before + shares.outToNext * after;
    }
    tangents[0].outgoing = (3.0f * firstStep - tangents[1].incoming) * ((1.0f - first.tension) / 2.0f);
    // Adds where the first key subtracts: the two ends of the curve are not mirror images.
    tangents[count - 1].incoming =
        (3.0f * lastStep + tangents[count - 2].incoming) * ((1.0f - last.tension) / 2.0f);
}

static float Dot(const JxQuat& a, const JxQuat& b)
{
    return a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w;
}

/// The same rotation, for which others lie on the other side.
static JxQuat Negated(const JxQuat& q)
{
    return {-q.x, -q.y, -q.z, -q.w};
}

/// The same rotation with the sign that lies nearer to the other one.
static JxQuat MatchSign(const JxQuat& q, const JxQuat& other)
{
    return Dot(q, other) < 0.0f ? Negated(q) : q;
}

/// q turned by the sum of two weighted logarithms.
static JxQuat TurnBy(const JxQuat& q, float weightA, const JxQuat& a, float weightB, const JxQuat& b)
{
    JxQuat turn = {weightA * a.x + weightB * b.x, weightA * a.y + weightB * b.y,
                   weightA * a.z + weightB * b.z, weightA * a.w + weightB * b.w};
    JxQuatExp(turn, turn);
    return JxQuatMultiply(turn, q, turn);
}

static void ComputeTangents(const JxArray<QXTCBQuatKey>& keys, QXTCBTangentTable<JxQuat>& controls)
{
    const int count = keys.Count();
    if (count < 2)
        return;
    for (int i = 0; i < count; ++i) {
        const JxQuat& q = keys[i].value;
        const bool hasPrevious = i > 0, hasNext = i + 1 < count;
        JxQuat before, after;
        if (hasPrevious)
            JxQuatLnDif(before, MatchSign(keys[i - 1].value, q), q);
        if (hasNext)
            JxQuatLnDif(after, q, MatchSign(keys[i + 1].value, q));
        if (!hasPrevious)
            before = after;
        if (!hasNext)
            after = before;

        const TangentShares shares =
            hasPrevious && hasNext ? GetInnerShares(keys, i) : GetShares(keys[i], 1.0f, 1.0f);
        controls[i].outgoing =
            TurnBy(q, 0.5f * shares.outFromPrevious, before, 0.5f * (shares.outToNext - 1.0f), after);
        controls[i].incoming =
            TurnBy(q, 0.5f * (1.0f - shares.inFromPrevious), before, -0.5f * shares.inToNext, after);
    }
}

template <class T>
static T Interpolate(float u, const T& from, const T& outgoing, const T& incoming, const T& to)
{
    const float square = u * u, cube = square * u;
    const float fromWeight = 2.0f * cube - 3.0f * square + 1.0f;
    const float toWeight = -2.0f * cube + 3.0f * square;
    return fromWeight * from + toWeight * to + (cube - 2.0f * square + u) * outgoing +
           (cube - square) * incoming;
}

/// Between two rotations, the way round that their signs ask for, which may be more than half a turn.
static JxQuat Blend(float u, const JxQuat& from, const JxQuat& to)
{
    JxQuat result;
    if (Dot(from, to) >= 0.0f)
        return JxQuatSlerp(result, u, from, to);
    JxQuat turn;
    JxQuatLnDif(turn, from, to);
    return TurnBy(from, u, turn, 0.0f, turn);
}

/// The keys are blended the shorter way. The controls of what swings to and fro are twice as far apart, and
/// have to go round on the same side.
static JxQuat Interpolate(float u, const JxQuat& from, const JxQuat& outgoing, const JxQuat& incoming,
                          const JxQuat& to)
{
    const JxQuat controls = Blend(u, outgoing, Dot(from, to) < 0.0f ? Negated(incoming) : incoming);
    return Blend(2.0f * u * (1.0f - u), Blend(u, from, MatchSign(to, from)), controls);
}

float QXEaseCurve(float fraction, float easeFrom, float easeTo)
{
    const float sum = easeFrom + easeTo;
    if (fraction == 0.0f || fraction == 1.0f || sum == 0.0f)
        return fraction;
    if (sum > 1.0f) {
        easeFrom /= sum;
        easeTo /= sum;
    }
    const float speed = 1.0f / (2.0f - easeFrom - easeTo);
    if (fraction < easeFrom)
        return speed / easeFrom * fraction * fraction;
    if (fraction < 1.0f - easeTo)
        return speed * (2.0f * fraction - easeFrom);
    const float left = 1.0f - fraction;
    return 1.0f - speed / easeTo * left * left;
}

template <class Key>
void QXTCBController<Key>::PrepareTangents()
{
    tangents.Free();
    tangents.Resize(this->keys.Count());
    ComputeTangents(this->keys, tangents);
}

template <class Key>
typename Key::Value QXTCBController<Key>::Interpolate(int key, float fraction)
{
    if (tangents.IsEmpty())
        PrepareTangents();
    const Key& from = this->keys[key - 1];
    const Key& to = this->keys[key];
    const float eased = QXEaseCurve(fraction, from.easeFrom, to.easeTo);
    return ::Interpolate(eased, from.value, tangents[key - 1].outgoing, tangents[key].incoming, to.value);
}

template <class Key>
bool QXTCBController<Key>::HaveEqualShape(const Key& a, const Key& b) const
{
    return a.tension == b.tension && a.continuity == b.continuity && a.bias == b.bias &&
           a.easeTo == b.easeTo && a.easeFrom == b.easeFrom;
}

template class QXTCBController<QXTCBFloatKey>;
template class QXTCBController<QXTCBVectorKey>;
template class QXTCBController<QXTCBQuatKey>;

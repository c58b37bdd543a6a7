/*
 * Blends two source animations whenever a merged one is sampled, and composes transitions that get
 * keys of their own instead. For the blend, a time becomes a part of the merged length, both
 * sources are sampled at the same part of their own lengths, and mergeFactor weighs the results. A
 * source can itself be merged, so SetSources must keep the graph free of cycles. A transition
 * first samples its two animations completely, then gives up its sources and the Merged flag,
 * unshares its controllers and writes start and end into them. That order matters because either
 * animation may be the one being written.
 */
#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "animation/RQXKeyedAnimation.h"
#include "animation/RQXObjectAnimation.h"
#include "entities/RQX3dEntity.h"
#include "entities/characters/RQXBodyPart.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxPackedNormal.h"
#include "mathlib/math/JxStrided.h"
#include "mathlib/math/JxTransform.h"
#include "mathlib/memory/JxMemoryPools.h"

#include <algorithm>
#include <cmath>
#include <memory>

namespace {
using Channel = QXControllerChannel;
using Type = QXControllerType;

template <class T>
T Blend(const T& a, const T& b, float factor)
{
    return (1.0f - factor) * a + factor * b;
}

// Sources are sampled at a part of their length. One that is missing yields nothing.

bool SamplePositionOf(RQXObjectAnimation* source, float step, JxVec3& position)
{
    // Set before the source is looked at, so that a missing one still leaves a defined value.
    // SampleMergedPosition hands on this zero when both sources are gone.
    position = JxZeroVec3;
    return source != nullptr && source->SamplePosition(source->TimeAt(step), position);
}

bool SampleScaleOf(RQXObjectAnimation* source, float step, JxVec3& scale)
{
    // The neutral scale is 1, not 0: this is what a merged animation without sources hands on.
    scale = {1.0f, 1.0f, 1.0f};
    return source != nullptr && source->SampleScale(source->TimeAt(step), scale);
}

bool SampleRotationOf(RQXObjectAnimation* source, float step, JxQuat& rotation)
{
    rotation = {};
    return source != nullptr && source->SampleRotation(source->TimeAt(step), rotation);
}

bool SampleScaleAxisOf(RQXObjectAnimation* source, float step, JxQuat& scaleAxis)
{
    scaleAxis = {};
    return source != nullptr && source->SampleScaleAxis(source->TimeAt(step), scaleAxis);
}

// Sets no default, unlike the samplers above: with a missing source the caller's buffers keep what
// they hold.
bool SampleMorphOf(RQXObjectAnimation* source, float step, int count, void* positions, int stride,
                   JxPackedNormal* normals)
{
    return source != nullptr && source->SampleMorph(source->TimeAt(step), count, positions, stride, normals);
}

/// Takes what one source yields when the other yields nothing, else both. False when neither does.
bool BlendRotations(bool hasA, const JxQuat& a, bool hasB, const JxQuat& b, float factor, JxQuat& out)
{
    // With both, the slerp leads from a at factor 0 to b at 1. With one, the factor doesn't count
    // and the value is taken whole. With none, out isn't touched.
    if (hasA && hasB)
        JxQuatSlerp(out, factor, a, b);
    else if (hasA || hasB)
        out = hasA ? a : b;
    return hasA || hasB;
}
} // namespace

// Sources

bool RQXObjectAnimation::BlendsAnimation(const RQXObjectAnimation* animation) const
{
    // Walks the graph of sources breadth first, starting with this animation itself, so an
    // animation counts as blending itself. The array grows while it is walked, which is why the
    // loop goes by index and asks for the count on each turn.
    JxArray<const RQXObjectAnimation*> reached;
    reached.PushBack(this);
    for (int i = 0; i < reached.Count(); ++i) {
        if (reached[i] == animation)
            return true;
        for (const RQXObjectAnimation* source : {reached[i]->sourceA, reached[i]->sourceB}) {
            // A source that is reached by two ways is entered once. This keeps the walk finite.
            if (source != nullptr)
                reached.AddIfAbsent(source);
        }
    }
    return false;
}

void RQXObjectAnimation::SetSources(RQXObjectAnimation* a, RQXObjectAnimation* b)
{
    // Sampling and EitherSource descend from an animation into its sources, so a cycle would make
    // them recurse without end. A refused source becomes null, which the samplers treat as one
    // that yields nothing. The two are judged separately: refusing one doesn't affect the other.
    sourceA = a != nullptr && !a->BlendsAnimation(this) ? a : nullptr;
    sourceB = b != nullptr && !b->BlendsAnimation(this) ? b : nullptr;
}

/// The source that counts alone where it yields something. Null when both do, or when that one is gone.
RQXObjectAnimation* RQXObjectAnimation::FindOnlySource() const
{
    // The factor must be exactly 0 or 1; at 0.999 both sources are still blended. The callers pass
    // a null result straight to a sampler, which then yields nothing and sends them on to the
    // blend.
    return mergeFactor == 0.0f ? sourceA : mergeFactor == 1.0f ? sourceB : nullptr;
}

// The call through the member pointer is virtual, so a source that is merged answers for its own
// sources in turn.
bool RQXObjectAnimation::EitherSource(bool (QXObjectAnimation::*has)() const) const
{
    return (sourceA != nullptr && (sourceA->*has)()) || (sourceB != nullptr && (sourceB->*has)());
}

QXObjectAnimation* RQXObjectAnimation::CreateMergedAnimation(QXObjectAnimation* other, bool dynamic)
{
    if (other == nullptr || GetContext() == nullptr)
        return nullptr;
    const std::uint32_t options = dynamic ? +QXCreationOptions::Dynamic : 0u;
    // The cast rests on the rule that every object of this class id is an RQXObjectAnimation. The
    // same rule carries the cast of the other animation below.
    auto* const merged = static_cast<RQXObjectAnimation*>(
        GetContext()->CreateObject(QXClassIds::ObjectAnimation, GetName(), options));
    if (merged == nullptr)
        return nullptr;
    // The longer length counts, and the shorter source is stretched to it: with lengths of 30 and
    // 50 the merged one has 50, and its time 25 samples both sources at step 0.5.
    merged->SetLength(std::max(QueryLength(), other->QueryLength()));
    merged->flagWord |= QXObjectAnimationFlags::Merged;
    merged->SetSources(this, static_cast<RQXObjectAnimation*>(other));
    // The entity is that of this animation; the other one may be bound to a different entity.
    merged->SetEntity(entity);
    return merged;
}

// Sampling the sources

float RQXObjectAnimation::StepOf(float time) const
{
    // Time 25 of a length of 50 gives step 0.5. A length of 0 gives step 0 instead of a division
    // by zero. The step isn't clamped: time 75 gives 1.5.
    const float length = QueryLength();
    return length != 0.0f ? time / length : 0.0f;
}

bool RQXObjectAnimation::SampleMergedPosition(float time, JxVec3& position)
{
    const float step = StepOf(time);
    // At factor 0 or 1 this spares sampling the other source. When the favoured source has no
    // position, the code below still falls back to the other one, whatever the factor says.
    if (SamplePositionOf(FindOnlySource(), step, position))
        return true;
    JxVec3 a, b;
    const bool hasA = SamplePositionOf(sourceA, step, a);
    const bool hasB = SamplePositionOf(sourceB, step, b);
    // A source that yields alone counts whole and isn't weakened by the factor. When neither does,
    // a goes out, but the result is false.
    position = hasA && hasB ? Blend(a, b, mergeFactor) : hasB ? b : a;
    return hasA || hasB;
}

bool RQXObjectAnimation::SampleMergedScale(float time, JxVec3& scale)
{
    // There is no short way for a factor of 0 or 1 here. The blend then weighs one side with 0 and
    // comes to the same result, at the cost of sampling both.
    JxVec3 a, b;
    const bool hasA = SampleScaleOf(sourceA, StepOf(time), a);
    const bool hasB = SampleScaleOf(sourceB, StepOf(time), b);
    scale = hasA && hasB ? Blend(a, b, mergeFactor) : hasB ? b : a;
    return hasA || hasB;
}

bool RQXObjectAnimation::SampleMergedRotation(float time, JxQuat& rotation)
{
    const float step = StepOf(time);
    if (SampleRotationOf(FindOnlySource(), step, rotation))
        return true;
    JxQuat a, b;
    const bool hasA = SampleRotationOf(sourceA, step, a);
    const bool hasB = SampleRotationOf(sourceB, step, b);
    return BlendRotations(hasA, a, hasB, b, mergeFactor, rotation);
}

bool RQXObjectAnimation::SampleMergedScaleAxis(float time, JxQuat& scaleAxis)
{
    JxQuat a, b;
    const bool hasA = SampleScaleAxisOf(sourceA, StepOf(time), a);
    const bool hasB = SampleScaleAxisOf(sourceB, StepOf(time), b);
    return BlendRotations(hasA, a, hasB, b, mergeFactor, scaleAxis);
}

bool RQXObjectAnimation::SampleMergedMorph(float time, int count, void* positions, int stride,
                                           JxPackedNormal* normals)
{
    const int countA = sourceA != nullptr ? sourceA->QueryMorphVertexCount() : 0;
    const int countB = sourceB != nullptr ? sourceB->QueryMorphVertexCount() : 0;
    const float step = StepOf(time);
    // Vertices are blended pair by pair, which needs equal counts. Otherwise one source counts
    // alone, regardless of mergeFactor: counts of 80 and 120 take the first source, 0 and 120 the
    // second.
    if (countA != countB)
        return SampleMorphOf(countA != 0 ? sourceA : sourceB, step, count, positions, stride, normals);
    // The first source writes directly into the caller's buffers, where the blend later happens in
    // place. If it yields nothing, the second takes its place whole.
    if (!SampleMorphOf(sourceA, step, count, positions, stride, normals))
        return SampleMorphOf(sourceB, step, count, positions, stride, normals);

    // The caller may ask for more vertices than the sources have. From here on both counts are
    // equal, so either would do as the limit.
    count = std::min(count, countA);
    const JxScratchBuffer scratch(count * (sizeof(JxVec3) + sizeof(JxPackedNormal)));
    auto* const positionsB = static_cast<JxVec3*>(scratch.Data());
    // One block holds both: count positions, then count normals right behind them.
    auto* const normalsB = reinterpret_cast<JxPackedNormal*>(positionsB + count);
    // Keys may hold fewer vertices than the others: those stay where the first source has them.
    JxCopyStrided(count, positionsB, sizeof(JxVec3), sizeof(JxVec3), positions, stride);
    if (normals != nullptr)
        std::copy_n(normals, count, normalsB);
    // Without a second pose the first one is already complete in the caller's buffers. Past this
    // line both sources are known to be there, so they are used without a null check.
    if (!SampleMorphOf(sourceB, step, count, positionsB, sizeof(JxVec3),
                       normals != nullptr ? normalsB : nullptr))
        return true;

    const QXVertexArray<JxVec3> out(static_cast<JxVec3*>(positions), stride);
    for (int i = 0; i < count; ++i)
        out[i] = Blend(out[i], positionsB[i], mergeFactor);
    // Normals of the first source stay as they are when the second has none.
    if (normals == nullptr || !sourceB->HasMorphNormals())
        return true;
    if (!sourceA->HasMorphNormals()) {
        std::copy_n(normalsB, count, normals);
        return true;
    }
    for (int i = 0; i < count; ++i) {
        const JxVec3 blended =
            Blend(JxVec3::FromPackedNormal(normals[i]), JxVec3::FromPackedNormal(normalsB[i]), mergeFactor);
        // A blend of two unit vectors is shorter than 1: (1, 0, 0) and (0, 1, 0) at factor 0.5
        // give (0.5, 0.5, 0) with a length of about 0.71. So it is normalized before it is packed
        // again.
        normals[i] = JxPackedNormal::Encode(JxNormalizeVec3(blended));
    }
    return true;
}

// Compares names, since the two animations have entries of their own for the same float. The
// pointer leads into the array and holds until that array changes its size.
static QXNamedFloatSample* FindSample(JxArray<QXNamedFloatSample>& samples, const JxString& name)
{
    QXNamedFloatSample* const found =
        std::find_if(samples.begin(), samples.end(),
                     [&](const QXNamedFloatSample& sample) { return sample.entry->name == name; });
    return found != samples.end() ? found : nullptr;
}

static void ScaleSamples(JxArray<QXNamedFloatSample>& samples, float factor)
{
    for (QXNamedFloatSample& sample : samples) {
        sample.value *= factor;
        sample.first *= factor;
        sample.last *= factor;
    }
}

void RQXObjectAnimation::SampleMergedNamedFloats(float time, JxArray<QXNamedFloatSample>& samples,
                                                 bool withEnds)
{
    const float step = StepOf(time);
    samples.Clear();
    if (sourceA != nullptr)
        sourceA->SampleNamedFloats(sourceA->TimeAt(step), samples, withEnds);
    // Floats are weighted first and then added by name. With factor 0.25, a 4 here and an 8 in the
    // other source give 3 + 2 = 5. A float that one source lacks keeps its weight, so the 4 alone
    // becomes 3, unlike a lone position, which counts whole.
    ScaleSamples(samples, 1.0f - mergeFactor);
    if (sourceB == nullptr)
        return;

    // The second source's own array serves as working memory. It can't be the array of this
    // animation, because SetSources never lets an animation be its own source.
    JxArray<QXNamedFloatSample>& others = sourceB->namedSamples;
    sourceB->SampleNamedFloats(sourceB->TimeAt(step), others, withEnds);
    ScaleSamples(others, mergeFactor);
    for (const QXNamedFloatSample& other : others) {
        if (QXNamedFloatSample* const sample = FindSample(samples, other.entry->name)) {
            sample->value += other.value;
            sample->first += other.first;
            sample->last += other.last;
        } else {
            samples.PushBack(other);
        }
    }
    others.Clear();
}

// Transitions

JxQuat RQXRotationFromStart(QXObjectAnimation& animation, float time)
{
    JxQuat turn, rotation;
    animation.SampleRotation(0.0f, turn);
    animation.SampleRotation(time, rotation);
    // For a unit quaternion, (x, y, z, -w) turns like (-x, -y, -z, w), which is the inverse. The
    // result may therefore have the opposite sign: with no turn at all w comes out as -1, which is
    // the same rotation as 1.
    turn.w = -turn.w; // back, then to where it is now
    turn.MultiplyBy(rotation);
    turn.Normalize();
    return turn;
}

int RQXCountFrames(float length)
{
    // This is 2 to the power of 31, which a float holds exactly. Casting a length that large to
    // int would be undefined. It gives 1 frame instead, as do negative lengths and NaN, which
    // fails both comparisons; 30.9 gives 30. The result can be divided by.
    constexpr float tooLong = 2147483648.0f; // the first length that no int holds
    return length >= 1.0f && length < tooLong ? static_cast<int>(length) : 1;
}

namespace {
JxVec3 DivideUnlessZero(const JxVec3& vector, float divisor)
{
    return divisor != 0.0f ? vector / divisor : JxZeroVec3;
}

/// For each frame.
JxVec3 VelocityOf(QXObjectAnimation& animation, float step)
{
    JxVec3 velocity;
    animation.SampleVelocity(step, &velocity);
    // The sampled way covers VelocityStep of the length. At a length of 100 that is 2 frames, so a
    // way of 6 is a velocity of 3.
    return DivideUnlessZero(velocity, animation.QueryLength() * RQXObjectAnimation::VelocityStep);
}

/// How far the hips are above or below their mean way. What an animation takes back before it ends isn't
/// speed: only the mean slope stays in the velocity. Nothing for those that end higher or lower.
float TakeSway(QXObjectAnimation& animation, float step, JxVec3& velocity)
{
    constexpr float equallyHigh = 0.02f; // of the height at the start
    JxVec3 first, here, last;
    animation.SampleAll(0.0f, nullptr, &first, nullptr, nullptr);
    animation.SampleAll(step, nullptr, &here, nullptr, nullptr);
    animation.SampleAll(1.0f, nullptr, &last, nullptr, nullptr);
    const float rise = last.y - first.y;
    // The limit is relative to the height at the start. From 100 to 103 is more than 2 and leaves
    // the velocity untouched. A start height of 0 lets nothing but an equal end height through.
    if (std::abs(rise) > equallyHigh * std::abs(first.y))
        return 0.0f;
    velocity.y = animation.QueryLength() != 0.0f ? rise / animation.QueryLength() : 0.0f;
    // With heights of 100 at the start, 104 at step 0.5 and 101 at the end, the mean way has risen
    // by 0.5 here, so the sway is 3.5. At a length of 50 the velocity keeps 1 / 50 = 0.02 upwards.
    return here.y - first.y - rise * step;
}

/// A named float at both ends of a transition.
struct NamedEnds
{
    // Keeps the name and not the sample's entry, because the transition removes its named
    // controllers before it writes these.
    JxString name;
    float first = 0.0f;
    float last = 0.0f;
};

/// Pairs what the two animations know by name. What only one has goes on to its last, or begins at its first
/// key.
JxArray<NamedEnds> SampleNamedEnds(QXObjectAnimation& from, float fromTime, QXObjectAnimation& to,
                                   float toTime)
{
    // Say one animation has a (now 1, last 4) and b (now 2), the other b (now 5) and c (first 0,
    // now 3). The pairs are then a from 1 to 4, b from 2 to 5 and c from 0 to 3.
    JxArray<QXNamedFloatSample> starts, ends;
    from.SampleNamedFloats(fromTime, starts, true);
    to.SampleNamedFloats(toTime, ends, true);
    JxArray<NamedEnds> pairs;
    for (const QXNamedFloatSample& start : starts) {
        QXNamedFloatSample* const end = FindSample(ends, start.entry->name);
        pairs.PushBack({start.entry->name, start.value, end != nullptr ? end->value : start.last});
        // A matched end is overwritten by the last one and the array shortened, so what remains
        // after the loop is known to the second animation alone. Its value must have been read
        // before this.
        if (end != nullptr) {
            *end = ends.Back();
            ends.Resize(ends.Count() - 1);
        }
    }
    for (const QXNamedFloatSample& end : ends)
        pairs.PushBack({end.entry->name, end.first, end.value});
    return pairs;
}

/// Makes a channel lead from one value to another. A controller with two keys stays.
template <class Key>
void WriteEnds(QXAnimControllerSet& controllers, std::uint32_t type, float length,
               const typename Key::Value& first, const typename Key::Value& last, const char* name = nullptr)
{
    const Key start(0.0f, first), end(length, last);
    QXAnimController* controller = controllers.GetController(type & Channel::Mask);
    if (controller != nullptr && controller->GetKeyCount() == 2) {
        // Assigns just the Key part. The keys of a controller that stays must be of type Key or
        // derived from it.
        static_cast<Key&>(*controller->FetchKey(0)) = start;
        static_cast<Key&>(*controller->FetchKey(1)) = end;
        controller->InsertKey(controller->FetchKey(0)); // makes it forget its tangents
        return;
    }
    controller = controllers.CreateController(type, name);
    controller->InsertKey(&start);
    controller->InsertKey(&end);
}

/// Lets the velocity change evenly, with one key for each frame, and rises on top of that. A controller with
/// enough keys stays.
void WriteWay(QXAnimControllerSet& controllers, float length, const JxVec3& startVelocity,
              const JxVec3& endVelocity, float rise)
{
    const int frames = RQXCountFrames(length);
    // For a length of 4 and velocities from 1 to 3 the acceleration is 0.5, and the keys get 1,
    // 2.5, 4.5, 7 and 10. The last step is 3, the end velocity. The first key stands at the start
    // velocity, not at zero.
    const JxVec3 acceleration = DivideUnlessZero(endVelocity - startVelocity, length);
    const auto timeOf = [&](int key) {
        return static_cast<float>(key) / static_cast<float>(frames) * length;
    };

    QXAnimController* controller = controllers.GetController(Channel::Position);
    // The way needs one key more than it has frames, as both ends get one.
    const bool stays = controller != nullptr && controller->GetKeyCount() > frames;
    if (!stays)
        controller = controllers.CreateController(Type::LinearPosition);
    // Spread over all frames, so that the last key has risen by the whole of it: a rise of 2 over
    // 4 frames adds 0.5 to each step.
    const JxVec3 lift{0.0f, rise / static_cast<float>(frames), 0.0f};
    JxVec3 velocity = startVelocity;
    JxVec3 position = startVelocity;
    for (int i = 0; i <= frames; ++i) {
        const QXVectorKey key(timeOf(i), position);
        if (stays)
            static_cast<QXVectorKey&>(*controller->FetchKey(i)) = key;
        else
            controller->InsertKey(&key);
        velocity += acceleration;
        position += velocity + lift;
    }
    // Surplus keys of a controller that stays keep their positions but move behind the end, one
    // frame apart, so the times stay in ascending order.
    for (int i = frames + 1; i < controller->GetKeyCount(); ++i)
        controller->FetchKey(i)->time = timeOf(i);
    controller->InsertKey(controller->FetchKey(0)); // makes it forget its tangents
}

/// The vertices at both ends of a transition, in borrowed memory.
class VertexEnds
{
public:
    // Samples both ends at once, so that Write may change the very controllers they came from.
    VertexEnds(QXObjectAnimation& from, float fromTime, QXObjectAnimation& to, float toTime);

    /// Makes the morph channel lead from the one to the other. A controller with two fitting keys stays.
    void Write(QXAnimControllerSet& controllers, float length) const;

private:
    // Points into the memory of the VertexEnds and is valid no longer than that.
    struct Pose
    {
        JxVec3* positions;
        JxPackedNormal* normals;
    };

    Pose GetPose(int end) const;
    bool Sample(QXObjectAnimation& animation, float time, const Pose& pose) const;
    bool CopyFromMesh(const RQX3dEntity* entity, const Pose& pose) const;
    void WriteKey(QXMorphKey& key, float time, const Pose& pose) const;

    // The memory is sized from this during construction, so it must stay declared above it.
    int count;
    bool withNormals;
    bool hasMorph;        ///< else the transition gets none
    bool isKnown = false; ///< else the channel stays as it is
    JxScratchBuffer memory;
};

VertexEnds::VertexEnds(QXObjectAnimation& from, float fromTime, QXObjectAnimation& to, float toTime)
    : count(to.QueryMorphVertexCount()), withNormals(from.HasMorphNormals() && to.HasMorphNormals()),
      hasMorph(to.HasMorph()), memory(count * 2 * (sizeof(JxVec3) + sizeof(JxPackedNormal)))
{
    if (!hasMorph)
        return;
    for (const int end : {0, 1}) {
        // Keys may hold fewer vertices.
        std::uninitialized_fill_n(GetPose(end).positions, count, JxZeroVec3);
        std::uninitialized_fill_n(GetPose(end).normals, count, JxPackedNormal());
    }
    // A start without morphing begins at the vertices of the mesh itself. One that morphs must
    // have the same number of vertices, as the keys pair them by index.
    const bool hasStart = !from.HasMorph()
                              ? CopyFromMesh(to.FetchEntity(), GetPose(0))
                              : from.QueryMorphVertexCount() == count && Sample(from, fromTime, GetPose(0));
    isKnown = hasStart && Sample(to, toTime, GetPose(1));
}

VertexEnds::Pose VertexEnds::GetPose(int end) const
{
    // The positions of both poses come first, then the normals of both. With a count of 10 the
    // second pose has its positions at 10 and its normals at 10 behind the 20 positions.
    auto* const positions = static_cast<JxVec3*>(memory.Data());
    auto* const normals = reinterpret_cast<JxPackedNormal*>(positions + 2 * count);
    return {positions + end * count, normals + end * count};
}

bool VertexEnds::Sample(QXObjectAnimation& animation, float time, const Pose& pose) const
{
    return animation.SampleMorph(time, count, pose.positions, sizeof(JxVec3),
                                 withNormals ? pose.normals : nullptr);
}

bool VertexEnds::CopyFromMesh(const RQX3dEntity* entity, const Pose& pose) const
{
    QXMesh* const mesh = entity != nullptr ? entity->GetActiveMesh() : nullptr;
    // A mesh with more vertices wouldn't fit into the pose. With fewer, the rest keeps the zeros
    // from the constructor.
    if (mesh == nullptr || mesh->GetDeformVertexCount() > count)
        return false;
    const QXVertexArray<JxVec3> vertices = mesh->GetDeformPositions();
    JxCopyStrided(mesh->GetDeformVertexCount(), pose.positions, sizeof(JxVec3), sizeof(JxVec3), vertices.data,
                  vertices.stride);
    return true;
}

// Copies count vertices without checking, so the key must hold that many. Write sees to it.
void VertexEnds::WriteKey(QXMorphKey& key, float time, const Pose& pose) const
{
    key.time = time;
    std::copy_n(pose.positions, count, key.GetPositions());
    if (!withNormals)
        return key.DropNormals();
    key.CreateNormals();
    std::copy_n(pose.normals, count, key.GetNormals());
}

void VertexEnds::Write(QXAnimControllerSet& controllers, float length) const
{
    if (!hasMorph)
        return controllers.DropController(Channel::Morph);
    if (!isKnown)
        return;
    QXMorphController* controller = controllers.GetMorphController();
    const auto fits = [&](int key) { return controller->FetchKey(key)->GetVertexCount() == count; };
    // The order of the tests matters: fits reads the controller and its keys, so null and the
    // number of keys come first. The keys are asked one by one, since a key may hold fewer
    // vertices than its controller.
    if (controller == nullptr || controller->GetVertexCount() != count || controller->GetKeyCount() != 2 ||
        !fits(0) || !fits(1)) {
        controller = static_cast<QXMorphController*>(controllers.CreateController(Type::Morph));
        controller->SetVertexCount(count);
        controller->AddEmptyMorphKey(0.0f, withNormals);
        controller->AddEmptyMorphKey(length, withNormals);
    }
    WriteKey(*controller->FetchKey(0), 0.0f, GetPose(0));
    WriteKey(*controller->FetchKey(controller->GetKeyCount() - 1), length, GetPose(1));
}

std::uint32_t ChannelsOf(const QXObjectAnimation& animation)
{
    return (animation.HasPosition() ? Channel::Position : 0u) |
           (animation.HasRotation() ? Channel::Rotation : 0u) | (animation.HasScale() ? Channel::Scale : 0u) |
           (animation.HasScaleAxis() ? Channel::ScaleAxis : 0u);
}

// Channels that aren't wanted are passed as null and keep their value in the pose.
// SamplePoseOfOther needs this to replace just a part of a pose that is already filled.
void SamplePose(QXObjectAnimation& animation, float step, std::uint32_t channels, QXTransformState& pose)
{
    const auto wanted = [channels](std::uint32_t channel, auto& value) {
        return (channels & channel) != 0 ? &value : nullptr;
    };
    animation.SampleAll(step, wanted(Channel::Rotation, pose.rotation),
                        wanted(Channel::Position, pose.position), wanted(Channel::Scale, pose.scale),
                        wanted(Channel::ScaleAxis, pose.scaleAxis));
}

/// What another gesture moves isn't where the animation has it.
void SamplePoseOfOther(const QXObjectAnimation& animation, RQX3dEntity* entity, std::uint32_t channels,
                       QXTransformState& pose)
{
    const auto* const part = QXCastObject<RQXBodyPart>(entity, QXClassIds::BodyPart);
    QXAnimation* const driving = part != nullptr ? part->GetDrivingAnimation() : nullptr;
    if (driving == nullptr || driving == animation.FetchKeyedAnimation())
        return;
    // Sampled at the step where the driving animation is now, not at that of the transition.
    // Channels that it lacks stay as the first animation has them.
    if (QXObjectAnimation* const other = driving->FindAnimationForEntity(part))
        SamplePose(*other, driving->QueryStep(), channels & ChannelsOf(*other), pose);
}
} // namespace

void RQXObjectAnimation::ComposeMergedAnimation(float length, QXObjectAnimation* from, float fromStep,
                                                QXObjectAnimation* to, float toStep, bool useVelocity,
                                                bool relativeToFrom, QXTransformState* start)
{
    if (from == nullptr || to == nullptr)
        return;
    // Either can be this animation or share its controllers: all is sampled before anything is written.
    const float fromTime = from->QueryLength() * fromStep;
    const float toTime = to->QueryLength() * toStep;
    // A channel takes part when both animations have it, since a transition needs a value at
    // either end. The others are dropped further down.
    const std::uint32_t channels = ChannelsOf(*from) & ChannelsOf(*to);
    QXTransformState sampledStart, end;
    // A start from the caller replaces the sampled pose. It is used in place, so the turn below
    // changes the caller's rotation too.
    if (start == nullptr) {
        start = &sampledStart;
        SamplePose(*from, fromStep, channels, *start);
        if (keyedAnimation != nullptr &&
            (keyedAnimation->QueryFlagWord() & QXAnimationFlags::SecondaryTransition) != 0)
            SamplePoseOfOther(*from, to->FetchEntity(), channels, *start);
    }
    SamplePose(*to, toStep, channels, end);
    JxVec3 startVelocity = useVelocity ? VelocityOf(*from, fromStep) : JxZeroVec3;
    JxVec3 endVelocity = useVelocity ? VelocityOf(*to, toStep) : JxZeroVec3;
    // TakeSway also corrects the velocities, so it has to follow VelocityOf. If the hips are 3.5
    // above their mean way at the end and 1 below at the start, the transition has to rise by 4.5.
    const float rise =
        useVelocity ? TakeSway(*to, toStep, endVelocity) - TakeSway(*from, fromStep, startVelocity) : 0.0f;
    if (relativeToFrom) {
        // Takes out the turn that the first animation has made since its start, from both the
        // start rotation and the start velocity. Positions and the end velocity stay as they are.
        JxQuat back = RQXRotationFromStart(*from, fromTime);
        back.w = -back.w;
        JxQuatMultiply(start->rotation, start->rotation, back);
        JxMat4 matrix;
        JxRotateVector(startVelocity, back.ToMatrix(matrix), startVelocity);
    }
    const JxArray<NamedEnds> floats = SampleNamedEnds(*from, fromTime, *to, toTime);
    const VertexEnds vertices(*from, fromTime, *to, toTime);

    mergeFactor = 0.5f;
    sourceA = nullptr;
    sourceB = nullptr;
    // This and the lines above must follow the sampling: if this animation is one of the two, its
    // values came from the sources until now.
    flagWord &= ~QXObjectAnimationFlags::Merged; // it has keys of its own again
    lastStep = 0.0f;
    entity = to->FetchEntity();

    // Others may use the same controllers and must not get the keys of this transition. The
    // reference below is taken afterwards, because unsharing can leave this animation with another
    // set.
    UnshareControllers();
    QXAnimControllerSet& own = *controllers;
    for (const std::uint32_t channel :
         {Channel::Position, Channel::Rotation, Channel::Scale, Channel::ScaleAxis}) {
        if ((channels & channel) == 0)
            own.DropController(channel);
    }
    // With velocity, the position keys are built from the velocities and the rise alone; the
    // sampled start and end positions aren't used.
    if ((channels & Channel::Position) != 0 && useVelocity)
        WriteWay(own, length, startVelocity, endVelocity, rise);
    else if ((channels & Channel::Position) != 0)
        WriteEnds<QXVectorKey>(own, Type::LinearPosition, length, start->position, end.position);
    if ((channels & Channel::Scale) != 0)
        WriteEnds<QXVectorKey>(own, Type::LinearScale, length, start->scale, end.scale);
    if ((channels & Channel::Rotation) != 0)
        WriteEnds<QXQuatKey>(own, Type::LinearRotation, length, start->rotation, end.rotation);
    if ((channels & Channel::ScaleAxis) != 0)
        WriteEnds<QXQuatKey>(own, Type::LinearScaleAxis, length, start->scaleAxis, end.scaleAxis);
    vertices.Write(own, length);
    // Old floats go before the new ones are written, so none outlives that neither animation
    // knows.
    while (!own.GetNamedControllers().IsEmpty())
        own.RemoveNamedController(own.GetNamedControllers().Count() - 1);
    for (const NamedEnds& ends : floats)
        WriteEnds<QXFloatKey>(own, Type::LinearFloat, length, ends.first, ends.last, ends.name.CStr());
}

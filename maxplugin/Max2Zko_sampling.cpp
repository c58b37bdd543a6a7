// Nodes and weights whose controllers the engine doesn't have: the exporter looks at them from time to time.

#include "maxplugin/Max2Zko.h"

#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "entities/RQX3dEntity.h"
#include "maxplugin/HostAxes.h"
#include "maxplugin/PlaceInFile.h"
#include "maxplugin/SampleTimes.h"
#include "maxplugin/ViewRotation.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostInterface.h"
#include "platform/host/HostScene.h"

#include <algorithm>
#include <cmath>
#include <concepts>
#include <cstdint>
#include <numbers>
#include <set>
#include <vector>

namespace {

constexpr float SameWithin = 0.001f;
constexpr float SameTurnWithin = 5e-6f; ///< half the angle between two rotations

bool IsSame(float a, float b, float within = SameWithin)
{
    return std::abs(a - b) <= within;
}

bool IsSame(const JxVec3& a, const JxVec3& b, float within = SameWithin)
{
    return IsSame(a.x, b.x, within) && IsSame(a.y, b.y, within) && IsSame(a.z, b.z, within);
}

bool IsSame(const JxQuat& a, const JxQuat& b, float within = SameTurnWithin)
{
    // Both signs are the same rotation.
    const float sign = a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w < 0.0f ? -1.0f : 1.0f;
    return IsSame(a.x, sign * b.x, within) && IsSame(a.y, sign * b.y, within) &&
           IsSame(a.z, sign * b.z, within) && IsSame(a.w, sign * b.w, within);
}

/// Fills a linear controller with samples, in the order of their times.
template <class Value>
class SampledKeys
{
public:
    /// When it reduces, it leaves out samples between equal ones: a rest has a key at either end.
    SampledKeys(QXAnimController* controller, bool reduce,
                float sameWithin = std::same_as<Value, JxQuat> ? SameTurnWithin : SameWithin)
        : controller(controller), reduce(reduce), sameWithin(sameWithin)
    {}

    void Add(float time, const Value& value)
    {
        const QXLinearKey<Value> sample(time, value);
        if (reduce && hasLast && IsSame(last.value, value, sameWithin)) {
            skipped = sample;
            hasSkipped = true;
            return;
        }
        if (hasSkipped)
            controller->InsertKey(&skipped);
        hasSkipped = false;
        controller->InsertKey(&sample);
        last = sample;
        hasLast = true;
    }

    /// Gives a rest that has lasted all the time a key at its end.
    void EndRest()
    {
        if (hasSkipped && controller->GetKeyCount() == 1)
            controller->InsertKey(&skipped);
    }

private:
    QXAnimController* controller;
    bool reduce;
    float sameWithin;
    QXLinearKey<Value> last;
    QXLinearKey<Value> skipped;
    bool hasLast = false;
    bool hasSkipped = false;
};

/// How a node stands at a time, seen from what its entity hangs on.
struct Pose
{
    TimeValue time = 0;
    AffineParts parts;
    bool hasTurn = false; ///< not when there is nothing to be seen of it
};

constexpr float SmallestScale = 1e-4f; ///< of what can be seen

/// Whether the scale leaves enough to be seen that the turn can be told.
bool ShowsTurn(const Point3& scale)
{
    return (scale.x > SmallestScale) + (scale.y > SmallestScale) + (scale.z > SmallestScale) >= 2;
}

Pose PoseAt(const Node& node, const RQX3dEntity& entity, TimeValue t)
{
    const PlaceInFile place(node, &entity);
    Pose pose;
    pose.time = t;
    decomp_affine(place.LocalAt(t), pose.parts);
    pose.hasTurn = ShowsTurn(pose.parts.scale) && place.KnowsTurnAt(t);
    return pose;
}

/// Takes in the node, all above it, and what these aim at.
void CollectMovers(std::set<const Node*>& movers, const Node* lowest)
{
    for (const Node* node = lowest; node && movers.insert(node).second; node = node->Parent())
        CollectMovers(movers, node->target);
}

/// In steps of some frames, and at the keys of all that moves the entity.
std::vector<TimeValue> FindSampleTimes(const Node& node, const RQX3dEntity& entity, const Interval& range,
                                       int frames)
{
    std::set<const Node*> movers;
    // What aims at something turns against all above it, and without a parent in the file that moves it.
    if (HasOwnTransform(node) && entity.GetParentEntity())
        movers.insert(&node);
    else
        CollectMovers(movers, &node);

    std::vector<TimeValue> times = SampleTimes(range, frames, true);
    for (const Node* mover : movers) {
        if (!mover->transform)
            continue;
        AddKeyTimes(times, range, mover->transform->PositionController());
        AddKeyTimes(times, range, mover->transform->RotationController());
        AddKeyTimes(times, range, mover->transform->ScaleController());
    }
    return times;
}

float CosineBetween(const Quat& a, const Quat& b)
{
    return std::abs(a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w);
}

/// The angle between two rotations.
float AngleBetween(const Quat& a, const Quat& b)
{
    return 2.0f * std::acos(std::min(CosineBetween(a, b), 1.0f));
}

/// The same stretch can be told along its axes in any order. Takes the order that is nearest to the one
/// before, or what stands in between would be bent.
void FollowAxes(AffineParts& parts, const Quat& before)
{
    constexpr float QuarterTurn = std::numbers::pi_v<float> / 2.0f;
    const Point3 axes[] = {{1, 0, 0}, {0, 1, 0}, {0, 0, 1}};
    for (bool isNearest = false; !isNearest;) {
        isNearest = true;
        const AffineParts present = parts;
        for (int axis = 0; axis < 3; ++axis) {
            for (const float angle : {QuarterTurn, -QuarterTurn}) {
                const Quat turned = present.stretchRotation * Quat::FromAngleAxis(angle, axes[axis]);
                if (CosineBetween(turned, before) <= CosineBetween(parts.stretchRotation, before) + 1e-4f)
                    continue;
                const auto [x, y, z] = present.scale;
                parts.stretchRotation = turned;
                parts.scale = axis == 0 ? Point3{x, z, y} : axis == 1 ? Point3{z, y, x} : Point3{y, x, z};
                isNearest = false;
            }
        }
    }
}

/// Whether one of the factors is so much larger than before that a straight way between the two says little
/// about what undoes the growth of something else.
bool GrowsFast(const Point3& from, const Point3& to)
{
    constexpr float MostGrowth = 2.0f;
    const auto isFast = [](float a, float b) {
        return std::max(a, b) > MostGrowth * std::max(std::min(a, b), SmallestScale);
    };
    return isFast(from.x, to.x) || isFast(from.y, to.y) || isFast(from.z, to.z);
}

/// Whether the turn is so fast that the first and the last pose would be joined the other way round.
bool TurnsFast(const std::vector<Pose>& steps)
{
    constexpr float WidestTurn = 2.0f; // half a turn is too much
    float turn = 0.0f;
    for (std::size_t i = 1; i < steps.size(); ++i)
        turn += AngleBetween(steps[i - 1].parts.rotation, steps[i].parts.rotation);
    return turn > WidestTurn;
}

using Difference = float (*)(const Pose& a, const Pose& b);

/// How far the entity moves and turns.
float WayBetween(const Pose& a, const Pose& b)
{
    return (a.parts.translation - b.parts.translation).Length() +
           AngleBetween(a.parts.rotation, b.parts.rotation);
}

/// How much the entity is stretched, whatever the order of the axes.
float GrowthBetween(const Pose& a, const Pose& b)
{
    const Matrix3 from = Matrix3::Scaling({a.parts.scale, a.parts.stretchRotation});
    const Matrix3 to = Matrix3::Scaling({b.parts.scale, b.parts.stretchRotation});
    return (from.rows[0] - to.rows[0]).Length() + (from.rows[1] - to.rows[1]).Length() +
           (from.rows[2] - to.rows[2]).Length();
}

/// Whether the entity jumps rather than moves.
bool IsJump(float step, float way)
{
    constexpr float LeastPart = 0.75f;
    return step > SameWithin && step > LeastPart * way;
}

/// The pose that the entity jumps to; 0 when it moves or rests.
std::size_t FindJump(const std::vector<Pose>& steps, Difference between)
{
    float longest = 0.0f;
    float secondLongest = 0.0f;
    std::size_t found = 0;
    for (std::size_t i = 1; i < steps.size(); ++i) {
        const float step = between(steps[i - 1], steps[i]);
        secondLongest = std::max(secondLongest, std::min(step, longest));
        if (step > longest) {
            longest = step;
            found = i;
        }
    }
    return IsJump(longest, longest + secondLongest) ? found : 0;
}

/// The poses at the given times. Where the entity turns or grows fast or jumps, those at the frames in
/// between as well. What a cut moves jumps in the last tick before a frame, and has a pose there, too.
std::vector<Pose> FindPoses(const Node& node, const RQX3dEntity& entity, const std::vector<TimeValue>& times)
{
    const int frame = std::max(GetTicksPerFrame(), 1);
    std::vector<Pose> poses;
    for (const TimeValue t : times) {
        if (poses.empty()) {
            poses.push_back(PoseAt(node, entity, t));
            continue;
        }
        std::vector<Pose> steps{poses.back()};
        const std::int64_t frames = (std::int64_t{steps.front().time} - times.front()) / frame;
        for (std::int64_t u = times.front() + (frames + 1) * frame; u < t; u += frame)
            steps.push_back(PoseAt(node, entity, static_cast<TimeValue>(u)));
        steps.push_back(PoseAt(node, entity, t));

        // What jumps may grow all the time, and what jumps in size may move.
        Difference between = WayBetween;
        std::size_t jump = FindJump(steps, between);
        if (jump == 0) {
            between = GrowthBetween;
            jump = FindJump(steps, between);
        }
        if (jump == 0 && !TurnsFast(steps) &&
            !GrowsFast(steps.front().parts.scale, steps.back().parts.scale)) {
            poses.push_back(steps.back());
            continue;
        }
        if (jump > 0 && steps[jump].time - steps[jump - 1].time > 1) {
            const Pose last = PoseAt(node, entity, steps[jump].time - 1);
            if (IsJump(between(last, steps[jump]), between(steps[jump - 1], steps[jump])))
                steps.insert(steps.begin() + static_cast<std::ptrdiff_t>(jump), last);
        }
        poses.insert(poses.end(), steps.begin() + 1, steps.end());
    }
    return poses;
}

/// What has vanished has the turn that it shows next, or else the one that it showed last.
void FillUnknownTurns(std::vector<Pose>& poses)
{
    const auto fill = [](auto begin, auto end) {
        const AffineParts* known = nullptr;
        for (auto pose = begin; pose != end; ++pose) {
            if (pose->hasTurn) {
                known = &pose->parts;
            } else if (known) {
                pose->parts.rotation = known->rotation;
                pose->parts.stretchRotation = known->stretchRotation;
                pose->parts.sign = known->sign;
                pose->hasTurn = true;
            }
        }
    };
    fill(poses.rbegin(), poses.rend());
    fill(poses.begin(), poses.end());
}

/// By how much scales may differ and still count as the same: less for large things that are scaled down.
float FindScaleLimit(const std::vector<Pose>& poses)
{
    float largest = SmallestScale;
    for (const Pose& pose : poses)
        largest = std::max({largest, pose.parts.scale.x, pose.parts.scale.y, pose.parts.scale.z});
    return SameWithin * std::min(largest, 1.0f);
}

bool IsSame(const AffineParts& a, const AffineParts& b, float scaleLimit)
{
    return IsSame(SwapAxes(a.translation), SwapAxes(b.translation)) &&
           IsSame(SwapAxes(a.rotation), SwapAxes(b.rotation)) &&
           IsSame(SwapAxes(a.scale * a.sign), SwapAxes(b.scale * b.sign), scaleLimit) &&
           IsSame(SwapAxes(a.stretchRotation), SwapAxes(b.stretchRotation));
}

/// Whether the engine can take parts of the pose that have no keys out of the entity's matrix.
bool ShowsInMatrix(const Pose& pose, const Quat& view, float scaleLimit)
{
    const auto& [x, y, z] = pose.parts.scale;
    const bool isEven = IsSame(x, y, scaleLimit) && IsSame(y, z, scaleLimit);
    return pose.hasTurn && pose.parts.sign > 0.0f &&
           (isEven || (view * pose.parts.stretchRotation).IsIdentity(1e-3f));
}

} // namespace

void Max2Zko::AddCutTimes(std::vector<TimeValue>& times, const Interval& range, const Node& node)
{
    const auto poseAt = [&node](std::int64_t t) {
        Pose pose;
        decomp_affine(node.NodeMatrix(static_cast<TimeValue>(t)), pose.parts);
        return pose;
    };
    const int frame = std::max(GetTicksPerFrame(), 1);
    Pose last = poseAt(range.start);
    for (std::int64_t t = std::int64_t{range.start} + frame; t <= range.end; t += frame) {
        const Pose next = poseAt(t);
        const Pose before = poseAt(t - 1);
        if (IsJump(WayBetween(before, next), WayBetween(last, next)) ||
            IsJump(GrowthBetween(before, next), GrowthBetween(last, next)))
            times.insert(times.end(), {static_cast<TimeValue>(t - 1), static_cast<TimeValue>(t)});
        last = next;
    }
}

void Max2Zko::SampleNodeTransform(const Node& node, QXObjectAnimation& animation) const
{
    const Interval range = hostInterface->AnimationRange();
    const RQX3dEntity& entity = *animation.FetchEntity();
    std::vector<Pose> poses =
        FindPoses(node, entity, FindSampleTimes(node, entity, range, options.samplingStepForKeyFrames));
    const Quat view = ViewRotationOf(&entity);
    const float scaleLimit = FindScaleLimit(poses);
    const bool isShown = std::all_of(poses.begin(), poses.end(),
                                     [&](const Pose& pose) { return ShowsInMatrix(pose, view, scaleLimit); });
    FillUnknownTurns(poses);
    for (std::size_t i = 1; i < poses.size(); ++i)
        FollowAxes(poses[i].parts, poses[i - 1].parts.stretchRotation);

    // Where the host has keys, rests shall have no more than there.
    const bool reduce = options.reduceRedondantKeys || HasKeysAlone(node);
    SampledKeys<JxVec3> positions(animation.MakeController(QXControllerType::LinearPosition), reduce);
    SampledKeys<JxQuat> rotations(animation.MakeController(QXControllerType::LinearRotation), reduce);
    SampledKeys<JxVec3> scales(animation.MakeController(QXControllerType::LinearScale), reduce, scaleLimit);
    SampledKeys<JxQuat> scaleAxes(animation.MakeController(QXControllerType::LinearScaleAxis), reduce);
    bool isMoving = false;
    for (const Pose& pose : poses) {
        const float time = ToEngineTime(pose.time);
        const AffineParts& parts = pose.parts;
        positions.Add(time, SwapAxes(parts.translation));
        rotations.Add(time, SwapAxes(view * parts.rotation));
        scales.Add(time, SwapAxes(parts.scale * parts.sign));
        scaleAxes.Add(time, SwapAxes(view * parts.stretchRotation));
        isMoving = isMoving || !IsSame(parts, poses.front().parts, scaleLimit);
    }

    const bool isAsInFile =
        range.start == 0 || IsSame(PoseAt(node, entity, 0).parts, poses.front().parts, scaleLimit);
    const bool isHidden = PlaceInFile(node, &entity).IsLostAt(0) || (isMoving && !isShown);
    if (isHidden || NeedsKeysToRest(isAsInFile && !IsBiped(node), PlaceInFile(node, &entity).FirstRest())) {
        positions.EndRest();
        rotations.EndRest();
        scales.EndRest();
        scaleAxes.EndRest();
    }
}

void Max2Zko::SampleFloatController(const Controller& controller, QXObjectAnimation& animation, float factor,
                                    const char* name) const
{
    SampledKeys<float> keys(animation.MakeController(QXControllerType::LinearFloat, name),
                            options.reduceRedondantKeys);
    const Interval range = hostInterface->AnimationRange();
    for (const TimeValue t : SampleTimes(range, options.samplingStepForBlendShapes, false))
        keys.Add(ToEngineTime(t), controller.FloatAt(t, 0.0f) * factor);
    const bool isAsInFile =
        IsSame(controller.FloatAt(0, 0.0f) * factor, controller.FloatAt(range.start, 0.0f) * factor);
    if (NeedsKeysToRest(isAsInFile, controller.ValidityAt(0)))
        keys.EndRest();
}

#include "maxplugin/Max2Zko.h"

#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "entities/RQX3dEntity.h"
#include "export/GeExportContext.h"
#include "mathlib/math/JxMatrixDecompose.h"
#include "maxplugin/HostAxes.h"
#include "maxplugin/ViewRotation.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostInterface.h"
#include "platform/host/HostModifiers.h"
#include "platform/host/HostScene.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr float SameWithin = 0.001f;

bool IsSame(float a, float b)
{
    return std::abs(a - b) <= SameWithin;
}

bool IsSame(const JxVec3& a, const JxVec3& b)
{
    return IsSame(a.x, b.x) && IsSame(a.y, b.y) && IsSame(a.z, b.z);
}

bool IsSame(const JxQuat& a, const JxQuat& b)
{
    // The difference is half the angle between them. Both signs are the same rotation.
    constexpr float Tolerance = 5e-6f;
    const float sign = a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w < 0.0f ? -1.0f : 1.0f;
    return std::abs(a.x - sign * b.x) <= Tolerance && std::abs(a.y - sign * b.y) <= Tolerance &&
           std::abs(a.z - sign * b.z) <= Tolerance && std::abs(a.w - sign * b.w) <= Tolerance;
}

/// Fills a linear controller with samples, in the order of their times.
template <class Value>
class SampledKeys
{
public:
    /// When it reduces, it leaves out samples between equal ones: a rest has a key at either end.
    SampledKeys(QXAnimController* controller, bool reduce) : controller(controller), reduce(reduce) {}

    void Add(float time, const Value& value)
    {
        const QXLinearKey<Value> sample(time, value);
        if (reduce && hasLast && IsSame(last.value, value)) {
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

private:
    QXAnimController* controller;
    bool reduce;
    QXLinearKey<Value> last;
    QXLinearKey<Value> skipped;
    bool hasLast = false;
    bool hasSkipped = false;
};

/// Times from the start of the range in steps of some frames, with or without the range's end between them.
std::vector<TimeValue> SampleTimes(const Interval& range, int frames, bool withEnd)
{
    std::vector<TimeValue> times;
    const std::int64_t step = std::int64_t{std::max(frames, 1)} * std::max(GetTicksPerFrame(), 1);
    for (std::int64_t t = range.start; t <= range.end; t += step)
        times.push_back(static_cast<TimeValue>(t));
    if (withEnd && !times.empty() && times.back() != range.end)
        times.push_back(range.end);
    return times;
}

bool IsClass(const Controller* controller, ClassId classId)
{
    return controller && controller->Class() == classId;
}

int KeyCount(const QXAnimController* controller)
{
    return controller ? controller->GetKeyCount() : 0;
}

} // namespace

void Max2Zko::ConvertNodeAnimation(Node& node, RQX3dEntity& entity)
{
    const Controller* transform = node.transform;
    const bool isSampled = transform && !(IsClass(transform, PositionRotationScaleClass) &&
                                          IsKeyedController(transform->PositionController()) &&
                                          IsKeyedController(transform->RotationController()) &&
                                          IsKeyedController(transform->ScaleController()));
    QXObjectAnimation* animation =
        exportContext->CreateObjectAnimation(&entity, entity.GetName(), GeKeyOf(&node));
    if (!animation) {
        ReportPartNotConverted("animation of", node.name);
        return;
    }
    if (isSampled) {
        SampleNodeTransform(node, *animation);
    } else if (transform) {
        ConvertPositionKeys(transform->PositionController(), *animation);
        ConvertRotationKeys(transform->RotationController(), *animation);
        ConvertScaleKeys(transform->ScaleController(), *animation);
    }
    if (options.ExportBlendShapeAnims)
        ConvertShapeWeights(node, *animation);
    animation->SetLength(ToEngineTime(static_cast<TimeValue>(animationEnd)));

    const bool isBiped = IsClass(transform, FootstepControllerClass) ||
                         IsClass(transform, BipedSlaveControllerClass) ||
                         IsClass(transform, BipedBodyControllerClass);
    DropSingleKeys(*animation, entity, isBiped ? 1 : 2);

    const int positions = KeyCount(animation->FetchPositionController());
    const int rotations = KeyCount(animation->FetchRotationController());
    const int scales = KeyCount(animation->FetchScaleController());
    const int scaleAxes = KeyCount(animation->FetchScaleAxisController());
    if (!animation->HasPosition() && !animation->HasRotation() && !animation->HasScale() &&
        !animation->HasScaleAxis())
        return;
    Report(ReportLevel::DetailedSteps, isSampled ? "\r\nConverting unknown animation (Sampling)...\r\n"
                                                 : "\r\nSaving standard animation...\r\n");
    Report(ReportLevel::Verbose, "Position: %d keys, Rotation: %d keys, Scale: %d keys\r\n", positions,
           rotations, scales);
    if (scaleAxes > 0)
        Report(ReportLevel::Verbose, "Warning : OffAxis Scale : %d keys\r\n", scaleAxes);
}

void Max2Zko::ConvertShapeWeights(const Node& node, QXObjectAnimation& animation)
{
    const auto* morpher = static_cast<const Morpher*>(FindModifier(node, MorpherClass).modifier);
    if (!morpher)
        return;
    constexpr float PercentToFraction = 0.01f;
    Report(ReportLevel::DetailedSteps, "\r\nSearching blend shape animations for node %s", node.name.c_str());
    for (int i = 1; i <= Morpher::ChannelCount; i++) {
        const MorphChannel* channel = morpher->Channel(i);
        if (!channel || !channel->weightController)
            continue;
        const char* name = channel->name.c_str();
        Report(ReportLevel::DetailedSteps, "\r\nExporting animation of blend shape #%d (%s) for mesh %s",
               i - 1, name, node.name.c_str());
        if (IsKeyedController(channel->weightController))
            ConvertFloatKeys(*channel->weightController, animation, PercentToFraction, name);
        else
            SampleFloatController(*channel->weightController, animation, PercentToFraction, name);
    }
}

/// Drops controllers with fewer than `least` keys, as far as the options ask for that.
void Max2Zko::DropSingleKeys(QXObjectAnimation& animation, const RQX3dEntity& entity, int least)
{
    const auto drop = [&](const QXAnimController* controller, std::uint32_t channel, const char* name) {
        if (!controller || controller->GetKeyCount() >= least || !options.ignore1KeyAnimation)
            return;
        animation.DropControllerOfType(channel);
        Report(ReportLevel::Verbose, "%s Controller deleted for object %s\r\n", name, entity.GetName());
    };
    drop(animation.FetchRotationController(), QXControllerChannel::Rotation, "Rotation");

    // A rotation alone would undo the entity's scale.
    if (KeyCount(animation.FetchRotationController()) >= least && !animation.FetchScaleController()) {
        QXVectorKey key;
        JxDecomposeMatrix(entity.GetLocalTransform(), nullptr, nullptr, &key.value, nullptr);
        if (QXAnimController* scale = animation.MakeController(QXControllerType::LinearScale))
            scale->InsertKey(&key);
    }
    drop(animation.FetchPositionController(), QXControllerChannel::Position, "Position");
    drop(animation.FetchScaleController(), QXControllerChannel::Scale, "Scale");
    drop(animation.FetchScaleAxisController(), QXControllerChannel::ScaleAxis, "Scale Axis");
}

void Max2Zko::SampleNodeTransform(const Node& node, QXObjectAnimation& animation) const
{
    const bool reduce = options.reduceRedondantKeys;
    SampledKeys<JxVec3> positions(animation.MakeController(QXControllerType::LinearPosition), reduce);
    SampledKeys<JxQuat> rotations(animation.MakeController(QXControllerType::LinearRotation), reduce);
    SampledKeys<JxVec3> scales(animation.MakeController(QXControllerType::LinearScale), reduce);
    SampledKeys<JxQuat> scaleAxes(animation.MakeController(QXControllerType::LinearScaleAxis), reduce);
    const Quat view = ViewRotationOf(animation.FetchEntity());
    for (const TimeValue t :
         SampleTimes(hostInterface->AnimationRange(), options.samplingStepForKeyFrames, true)) {
        Matrix3 local = node.NodeMatrix(t);
        if (node.Parent())
            local = local * node.Parent()->NodeMatrix(t).Inverse();
        AffineParts parts;
        decomp_affine(local, parts);
        const float time = ToEngineTime(t);
        positions.Add(time, SwapAxes(parts.translation));
        rotations.Add(time, SwapAxes(view * parts.rotation));
        scales.Add(time, SwapAxes(parts.scale));
        scaleAxes.Add(time, SwapAxes(view * parts.stretchRotation));
    }
}

void Max2Zko::SampleFloatController(const Controller& controller, QXObjectAnimation& animation, float factor,
                                    const char* name) const
{
    SampledKeys<float> keys(animation.MakeController(QXControllerType::LinearFloat, name),
                            options.reduceRedondantKeys);
    for (const TimeValue t :
         SampleTimes(hostInterface->AnimationRange(), options.samplingStepForBlendShapes, false))
        keys.Add(ToEngineTime(t), controller.FloatAt(t, 0.0f) * factor);
}

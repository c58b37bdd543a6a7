/*
 * Gives an entity the animation of its host node. ConvertNodeAnimation creates the animation, and
 * ConvertTransform fills it either with copies of the node's own keys or with samples of its
 * movement. Copying is chosen only when HasKeysToCopy finds that the keys alone would move the
 * entity in the same way. Single keys are then dropped, and copied animations get resting values
 * for whatever the entity's matrix can't tell. The order matters, because each of these steps
 * looks at the controllers that the one before has left. Morpher weights follow separately, into
 * the same animation.
 */
#include "maxplugin/Max2Zko.h"

#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "entities/RQX3dEntity.h"
#include "export/GeExportContext.h"
#include "export/HoldValue.h"
#include "maxplugin/HostAxes.h"
#include "maxplugin/PlaceInFile.h"
#include "maxplugin/SampleTimes.h"
#include "maxplugin/ViewRotation.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostInterface.h"
#include "platform/host/HostModifiers.h"
#include "platform/host/HostScene.h"

#include <algorithm>
#include <cmath>
#include <concepts>

namespace {

/// Where the node stands, seen from its parent, as its own controller has it.
Matrix3 OwnMatrixAt(const Node& node, TimeValue t)
{
    // A node without a transform controller gets the default matrix. The others are asked with a
    // default parent, which keeps the parent's movement out of the result.
    return node.transform ? node.transform->TransformAt(t, {}) : Matrix3();
}

bool HasKeys(const Controller* controller)
{
    // False for a missing controller, a missing list and an empty list alike. Callers rely on this
    // before they dereference Keys().
    const KeyList* list = controller ? controller->Keys() : nullptr;
    return list && std::visit([](const auto& keys) { return !keys.empty(); }, *list);
}

/// Whether the matrix scales along the three axes alone.
bool IsDiagonal(const Matrix3& scaling)
{
    constexpr float Tolerance = 1e-3f;
    constexpr float Rounding = 1e-6f; // in keys from which things grow
    const auto& [x, y, z, position] = scaling.rows;
    const float largest = std::max({std::abs(x.x), std::abs(y.y), std::abs(z.z)});
    // The limit shrinks with small scales but doesn't grow with large ones: for a largest factor
    // of 2 it is 0.001, for 0.1 it is 0.0001. At 0.0005 the product would be 0.0000005, so
    // Rounding takes over; otherwise mere rounding would make a nearly vanished node look skewed.
    // The position row isn't looked at.
    return std::max({std::abs(x.y), std::abs(x.z), std::abs(y.x), std::abs(y.z), std::abs(z.x),
                     std::abs(z.y)}) <= std::max(Tolerance * std::min(largest, 1.0f), Rounding);
}

/// Whether three factors along the node's own axes are its whole scale. Keys hold no more.
bool ScalesAlongAxes(const Node& node)
{
    const Controller* rotation = node.transform ? node.transform->RotationController() : nullptr;
    const Controller* scale = node.transform ? node.transform->ScaleController() : nullptr;
    if (HasKeys(scale)) {
        return std::visit(
            [](const auto& keys) {
                return std::all_of(keys.begin(), keys.end(), [](const auto& key) {
                    // Only keys that hold a ScaleValue can scale along turned axes, so keys of
                    // other types pass.
                    if constexpr (std::same_as<decltype(key.value), ScaleValue>)
                        return IsDiagonal(Matrix3::Scaling(key.value));
                    return true;
                });
            },
            *scale->Keys());
    }
    // Without scale keys the scale rests in the matrix. Taking the rotation at time 0 out of it
    // leaves the scale alone, which must then be diagonal. Without rotation keys either, there is
    // nothing to separate and the matrix can stay whole.
    return !HasKeys(rotation) ||
           IsDiagonal(OwnMatrixAt(node, 0) * Matrix3::Rotation(rotation->RotationAt(0, {}).Inverse()));
}

/// Whether the rotation turns on by half a turn or more from one key to the next. The engine's keys don't
/// tell how far round and on which side.
bool TurnsFar(const Controller* rotation)
{
    const std::vector<TcbKey<AngleAxis>>& keys = KeysOf<TcbKey<AngleAxis>>(rotation);
    // The first key has none before it to turn from, so the check starts at the second. The test
    // for empty keys must come first, since begin() + 1 needs an element.
    return !keys.empty() && std::any_of(keys.begin() + 1, keys.end(), [](const TcbKey<AngleAxis>& key) {
        // Just below pi, so that an exact half turn of 3.1416 counts as far, while 179 degrees,
        // about 3.124, does not.
        constexpr float WidestTurn = 3.14f;
        return std::abs(key.value.angle) > WidestTurn;
    });
}

/// Whether the node vanishes at one of its scale keys, which may be those of a character's other animation.
bool VanishesAtKey(const Node& node)
{
    const Controller* scale = node.transform ? node.transform->ScaleController() : nullptr;
    return HasKeys(scale) && std::visit(
                                 [&node](const auto& keys) {
                                     return std::any_of(keys.begin(), keys.end(), [&node](const auto& key) {
                                         // The whole matrix is tested at the key's time, wherever
                                         // that lies; the range of the animation doesn't limit it.
                                         return HasVanished(OwnMatrixAt(node, key.time));
                                     });
                                 },
                                 *scale->Keys());
}

struct TurnAndScale
{
    Quat turn;
    Point3 factors;
    Quat axes{}; ///< along which the factors scale
};

/// What together gives the node's matrix at that time. What has keys is as they have it.
TurnAndScale FindTurnAndScale(const Node& node, const QXObjectAnimation& animation, TimeValue t)
{
    const Matrix3 matrix = OwnMatrixAt(node, t);
    if (animation.HasRotation()) {
        // Rests are only sought after keys were copied, so a rotation in the animation means that
        // the node has a rotation controller.
        const Quat turn = node.transform->RotationController()->RotationAt(t, {});
        const Matrix3 axes = Matrix3::Rotation(turn);
        // Each row of the matrix is one of the turned axes times its factor, and the dot product
        // with that axis gives the factor back with its sign. A row of (0, -2, 0) along the axis
        // (0, 1, 0) gives -2, so mirroring survives, which a plain length would lose.
        return {turn,
                {DotProduct(matrix.rows[0], axes.rows[0]), DotProduct(matrix.rows[1], axes.rows[1]),
                 DotProduct(matrix.rows[2], axes.rows[2])}};
    }
    AffineParts parts;
    if (!animation.HasScale()) {
        decomp_affine(matrix, parts);
        // Neither turn nor scale has keys, so the decomposition may split the matrix as it likes.
        // The sign of a mirrored matrix goes into the factors, since a rotation can't hold it.
        return {parts.rotation, parts.scale * parts.sign, parts.stretchRotation};
    }
    const Point3 factors = node.transform->ScaleController()->ScaleAt(t, {}).factors;
    // copysign gives 1 or -1 even for a factor of 0, so the signs never wipe out a row of the
    // matrix.
    const Point3 signs{std::copysign(1.0f, factors.x), std::copysign(1.0f, factors.y),
                       std::copysign(1.0f, factors.z)};
    // Undoes the mirroring that the scale keys already hold, so that the rotation found fits
    // beside them. With factors (-2, 1, 1) the first row is flipped back, and what is decomposed
    // scales by (2, 1, 1).
    decomp_affine(Matrix3::Scaling({signs, {}}) * matrix, parts);
    return {parts.rotation, factors};
}

} // namespace

bool Max2Zko::HasKeysAlone(const Node& node)
{
    const Controller* transform = node.transform;
    // A node without a transform controller passes too: there is nothing in it that keys couldn't
    // hold.
    return !transform || (transform->Class() == PositionRotationScaleClass &&
                          IsKeyedController(transform->PositionController()) &&
                          IsKeyedController(transform->RotationController()) &&
                          IsKeyedController(transform->ScaleController()));
}

void Max2Zko::ConvertNodeAnimation(Node& node, RQX3dEntity& entity)
{
    QXObjectAnimation* animation =
        exportContext->CreateObjectAnimation(&entity, entity.GetName(), GeKeyOf(&node));
    if (!animation) {
        ReportNotConverted("animation of", node.name);
        return;
    }
    const bool isSampled = ConvertTransform(node, *animation);
    // Weights don't depend on how the transform was converted, and are added even when it left no
    // keys.
    if (options.ExportBlendShapeAnims)
        ConvertShapeWeights(node, *animation);

    // Counted after single keys were dropped and rests added, so the report shows what the
    // animation really holds.
    const int positions = QXCountKeys(animation->FetchPositionController());
    const int rotations = QXCountKeys(animation->FetchRotationController());
    const int scales = QXCountKeys(animation->FetchScaleController());
    const int scaleAxes = QXCountKeys(animation->FetchScaleAxisController());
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

bool Max2Zko::ConvertTransform(const Node& node, QXObjectAnimation& animation)
{
    // The animation may already hold keys of an earlier conversion, and these must not mix with
    // the new ones. Controllers of shape weights stay.
    for (const std::uint32_t channel : {QXControllerChannel::Position, QXControllerChannel::Rotation,
                                        QXControllerChannel::Scale, QXControllerChannel::ScaleAxis})
        animation.DropControllerOfType(channel);
    // In frames: with a start at 0, an end at 16000 and 160 ticks per frame the length is 100.
    animation.SetLength(ToEngineTime(static_cast<TimeValue>(running.animationEnd)));

    const RQX3dEntity& entity = *animation.FetchEntity();
    const bool isSampled = !HasKeysToCopy(node, entity);
    if (isSampled) {
        // A node whose keys can't be copied but whose matrix holds for ever needs no samples. It
        // still counts as sampled, so it gets no hidden rests either.
        if (!HasKeysAlone(node) || !node.MatrixValidityAt(0).Covers(Interval::Forever()))
            SampleNodeTransform(node, animation);
    } else if (node.transform) {
        ConvertPositionKeys(node.transform->PositionController(), animation);
        ConvertRotationKeys(node.transform->RotationController(), animation);
        ConvertScaleKeys(node.transform->ScaleController(), animation);
    }
    // Must come before the rests are added, since AddHiddenRests decides by the controllers that
    // remain.
    DropSingleKeys(animation, entity);
    if (!isSampled)
        AddHiddenRests(node, animation);
    return isSampled;
}

/// Whether the keys of the node's controllers move the entity as they move the node.
bool Max2Zko::HasKeysToCopy(const Node& node, const RQX3dEntity& entity) const
{
    // Whether the keys fit the node itself is asked first. The comparison of its place in the file
    // with that in the host comes last, as it runs over the sample times of the whole animation
    // range.
    return HasKeysAlone(node) && ScalesAlongAxes(node) &&
           !(node.transform && TurnsFar(node.transform->RotationController())) &&
           PlaceInFile(node, &entity)
               .IsLocalAsInHost(
                   SampleTimes(hostInterface->AnimationRange(), options.samplingStepForKeyFrames, true));
}

void Max2Zko::ConvertShapeWeights(const Node& node, QXObjectAnimation& animation)
{
    const auto* morpher = static_cast<const Morpher*>(FindWorkingModifier(node, MorpherClass).modifier);
    if (!morpher)
        return;
    constexpr float PercentToFraction = 0.01f;
    Report(ReportLevel::DetailedSteps, "\r\nSearching blend shape animations for node %s", node.name.c_str());
    // The host counts channels from 1, the report from 0, hence i - 1 below.
    for (int i = 1; i <= Morpher::ChannelCount; i++) {
        const MorphChannel* channel = morpher->Channel(i);
        if (!channel || !channel->weightController)
            continue;
        const char* name = channel->name.c_str();
        Report(ReportLevel::DetailedSteps, "\r\nExporting animation of blend shape #%d (%s) for mesh %s",
               i - 1, name, node.name.c_str());
        // The factor turns the host's percentages into fractions, 50 into 0.5, on both ways. The
        // channel's name tells the weights of one shape from those of another.
        if (IsKeyedController(channel->weightController))
            ConvertFloatKeys(*channel->weightController, animation, PercentToFraction, name);
        else
            SampleFloatController(*channel->weightController, animation, PercentToFraction, name);
    }
}

/// Drops controllers with a single key, as far as the options ask for that.
void Max2Zko::DropSingleKeys(QXObjectAnimation& animation, const RQX3dEntity& entity)
{
    const auto drop = [&](const QXAnimController* controller, std::uint32_t channel, const char* name) {
        // Controllers without any key go as well. With ignore1KeyAnimation switched off, nothing
        // is dropped.
        if (!controller || controller->GetKeyCount() > 1 || !options.ignore1KeyAnimation)
            return;
        animation.DropControllerOfType(channel);
        Report(ReportLevel::Verbose, "%s Controller deleted for object %s\r\n", name, entity.GetName());
    };
    // Rotation goes first, because the scale below is only added beside a rotation that has
    // stayed.
    drop(animation.FetchRotationController(), QXControllerChannel::Rotation, "Rotation");

    // The scale that the entity's matrix has anyway. It only stays where single keys do.
    if (QXCountKeys(animation.FetchRotationController()) > 1 && !animation.FetchScaleController()) {
        const JxMat4& matrix = entity.GetLocalTransform();
        // The length of each row is the scale along that axis, so a row of (0, 2, 0) gives 2.
        // Lengths are never negative and can't show mirroring.
        const QXVectorKey key(0.0f, {JxLengthVec3(matrix.GetRow(0)), JxLengthVec3(matrix.GetRow(1)),
                                     JxLengthVec3(matrix.GetRow(2))});
        if (QXAnimController* scale = animation.MakeController(QXControllerType::LinearScale))
            scale->InsertKey(&key);
    }
    drop(animation.FetchPositionController(), QXControllerChannel::Position, "Position");
    drop(animation.FetchScaleController(), QXControllerChannel::Scale, "Scale");
    drop(animation.FetchScaleAxisController(), QXControllerChannel::ScaleAxis, "Scale Axis");
}

/// The engine takes what has no keys out of the entity's matrix. One that mirrors or has vanished doesn't
/// tell it.
void Max2Zko::AddHiddenRests(const Node& node, QXObjectAnimation& animation) const
{
    const bool isLost = PlaceInFile(node, animation.FetchEntity()).IsLostAt(0);
    const Matrix3 first = OwnMatrixAt(node, 0);
    // A negative determinant means that the node is mirrored. Vanishing at a later scale key only
    // matters when animations play in turn.
    const bool isHidden =
        HasVanished(first) || first.Determinant() < 0.0f || (options.PlaysInTurn() && VanishesAtKey(node));
    // A hidden node without keys for turn or scale can stay with its matrix, but one whose place
    // is lost needs rests in any case.
    if (!isLost && !(isHidden && (animation.HasRotation() || animation.HasScale())))
        return;

    // What grows from nothing shows its turn later.
    const TimeValue t =
        FindShownTime(SampleTimes(hostInterface->AnimationRange(), options.samplingStepForKeyFrames, true),
                      [&node](TimeValue time) { return OwnMatrixAt(node, time); });
    // Turn, factors and position are all taken at the same time t, so that they fit together.
    const TurnAndScale rest = FindTurnAndScale(node, animation, t);
    const auto addRest = [&animation](const QXAnimController* present, std::uint32_t type,
                                      const auto& value) {
        // A controller with two or more keys moves by itself and is left alone. A missing one or a
        // single key gives way to the resting value.
        if (QXCountKeys(present) <= 1)
            HoldValue(animation, type, value);
    };
    const Quat view = ViewRotationOf(animation.FetchEntity());
    addRest(animation.FetchRotationController(), QXControllerType::LinearRotation,
            SwapAxes(view * rest.turn));
    // The factors change places like the axes: (1, 2, 3) in the host becomes (1, 3, 2) in the
    // engine.
    addRest(animation.FetchScaleController(), QXControllerType::LinearScale, SwapAxes(rest.factors));
    if (!rest.axes.IsIdentity())
        addRest(animation.FetchScaleAxisController(), QXControllerType::LinearScaleAxis,
                SwapAxes(view * rest.axes));
    // Mirroring and vanishing spoil turn and scale in a matrix but not its position, so that is
    // held only when the place itself is lost.
    if (isLost)
        addRest(animation.FetchPositionController(), QXControllerType::LinearPosition,
                SwapAxes(OwnMatrixAt(node, t).rows[3]));
}

// Something that stands as in the file needs keys only if animations play in turn and its value
// doesn't hold for ever. Something that stands elsewhere needs them in either case, unless all
// three options of the first test are on.
bool Max2Zko::NeedsKeysToRest(bool isAsInFile, const Interval& validity) const
{
    // What plays on top of other animations lets go what rests in it.
    if (options.exportAnimationOnly && options.reduceRedondantKeys && options.ignore1KeyAnimation)
        return false;
    // After another animation of the same character it may be elsewhere.
    return !isAsInFile || (options.PlaysInTurn() && !validity.Covers(Interval::Forever()));
}

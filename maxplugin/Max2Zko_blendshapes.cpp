/*
 * Turns the morph channels of a node into blend shapes of its mesh description. A temporary clone
 * of the node is evaluated with all channels at zero to get a base, then once for each weight at
 * which a channel reaches a shape, and the differences from the base are stored face by face. The
 * weights the channels had at time 0 are kept aside first, since the clone's own are overwritten.
 * A separate step gives an entity the same weights from the untouched node, so both must skip the
 * same channels for the shape numbers to agree.
 */
#include "maxplugin/Max2Zko.h"

#include "entities/RQX3dEntity.h"
#include "export/GeMeshDesc.h"
#include "maxplugin/HostAxes.h"
#include "maxplugin/MeshCorners.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostGeometry.h"
#include "platform/host/HostInterface.h"
#include "platform/host/HostModifiers.h"
#include "platform/host/HostScene.h"

#include <algorithm>
#include <limits>

namespace {

constexpr float ToWeight = 0.01f; // from the host's percents
// As the level after the last one, this gives a falling slope of about -3e-37, which is as good as
// flat: the last shape does not fade above 100 percent.
constexpr float Endless = std::numeric_limits<float>::max();

/// Takes all changes of the host's scene back at its end.
class HeldScene
{
public:
    HeldScene() { theHold.SuperBegin(); }
    ~HeldScene() { theHold.SuperCancel(); }
    // A copy would cancel the hold a second time.
    HeldScene(const HeldScene&) = delete;
    HeldScene& operator=(const HeldScene&) = delete;
};

/// The percents at which a channel reaches its shapes, between those at which it starts and ends. Two shapes
/// at the same percents are one: the host shows only one of them there.
std::vector<float> WeightLevels(const MorphChannel& channel)
{
    // With a main weight of 30 and three progressive shapes at 60, 100 and 100, this gives 0, 30,
    // 60, 100, Endless. The last progressive weight is not read, as 100 stands for it. Without
    // progressive shapes the levels are 0, 100, Endless. Equal neighbours must go, or a slope
    // would be divided by zero.
    std::vector<float> levels{0};
    const std::size_t count = channel.progressive.size();
    if (count > 0) {
        levels.push_back(channel.mainWeight);
        for (std::size_t i = 0; i + 1 < count; ++i)
            levels.push_back(channel.progressive[i].weight);
    }
    levels.push_back(100);
    levels.push_back(Endless);
    levels.erase(std::unique(levels.begin(), levels.end()), levels.end());
    return levels;
}

/// The positions and normals of a face's corners, in the engine's space and order.
struct FaceShape
{
    std::array<JxVec3, 3> positions;
    std::array<JxVec3, 3> normals;

    bool operator==(const FaceShape&) const = default;
};

std::vector<FaceShape> ReadShape(Mesh& mesh, const Matrix3& offset)
{
    const JxArray<JxVec3> normals = Max2Zko::ShownNormals(mesh, offset);
    std::vector<FaceShape> shape(mesh.faces.size());
    for (std::size_t face = 0; face < shape.size(); ++face) {
        for (std::size_t i = 0; i < 3; ++i) {
            // Positions need the change of corner order and of axes. The normals are indexed by
            // the engine's corner i directly: corner 1 of face 2 is normal 7.
            const int corner = EngineCornerOrder[i];
            const std::uint32_t vertex = mesh.faces[face].vertices[static_cast<std::size_t>(corner)];
            shape[face].positions[i] = SwapAxes(mesh.vertices[vertex] * offset);
            shape[face].normals[i] = normals[static_cast<int>(3 * face + i)];
        }
    }
    return shape;
}

// Both shapes must have the same number of faces, which the caller checks.
void AddDeltas(GeBlendShape& target, const std::vector<FaceShape>& base, const std::vector<FaceShape>& shape)
{
    for (std::size_t face = 0; face < base.size(); ++face) {
        // The comparison is exact and covers the whole face: one moved corner or turned normal
        // stores all three corners, and an untouched face stores nothing.
        if (shape[face] == base[face])
            continue;
        GeBlendShapeDelta delta;
        delta.face = static_cast<int>(face);
        for (std::size_t i = 0; i < 3; ++i) {
            delta.positions[i] = shape[face].positions[i] - base[face].positions[i];
            delta.normals[i] = shape[face].normals[i] - base[face].normals[i];
        }
        target.deltas.PushBack(delta);
    }
}

} // namespace

void Max2Zko::ConvertBlendShapes(Node& node, Mesh& mesh, GeMeshDesc& description)
{
    const char* name = node.name.c_str();
    if (CountModifiers(node, MorpherClass) > 1)
        Report(ReportLevel::DetailedSteps,
               "\r\nMesh %s has several 'Morpher' modifiers : blend shapes will be exported for top modifier "
               "only, other modifier(s) will be ignored!",
               name);
    // Asked of the node itself first, so that a mesh without a morpher costs no clone.
    if (FindWorkingModifier(node, MorpherClass).modifier == nullptr)
        return;

    // A copy of the node takes on every shape in turn.
    const HeldScene held;
    // The hold must be open before this, so that each return below takes the clone and its changed
    // weights back.
    const std::vector<Node*> clones = hostInterface->CloneNodes({&node}, false, {});
    Modifier* const modifier =
        clones.empty() ? nullptr : FindWorkingModifier(*clones.front(), MorpherClass).modifier;
    if (modifier == nullptr)
        return;
    const Node& clone = *clones.front();
    auto& morpher = static_cast<Morpher&>(*modifier);
    const Matrix3 offset = ObjectOffsetMatrix(clone);

    std::vector<int> channels;
    std::vector<float> initialWeights;
    for (int number = 1; number <= Morpher::ChannelCount; ++number) {
        if (morpher.Channel(number) == nullptr)
            continue;
        channels.push_back(number);
        // Must be read before the next line sets the weight to zero. Channels without a target are
        // listed too, which keeps both lists in step.
        initialWeights.push_back(morpher.WeightAt(number, 0));
        morpher.SetWeight(number, 0, 0);
    }
    Report(ReportLevel::DetailedSteps, "\r\nExporting %u blend shapes for mesh %s",
           static_cast<unsigned>(channels.size()), name);

    std::vector<FaceShape> base;
    if (const Evaluated<TriObject> source = EvalTriObject(clone, 0))
        base = ReadShape(source->mesh, offset);
    // Deltas name faces by index, so the clone must have as many faces as the exported mesh. A
    // failed evaluation leaves the base empty and normally ends here too, before any name is
    // added.
    if (base.size() != mesh.faces.size())
        return;
    for (std::size_t i = 0; i < channels.size(); ++i) {
        const int number = channels[i];
        const MorphChannel& channel = *morpher.Channel(number);
        if (!channel.HasTarget())
            continue;
        Report(ReportLevel::Verbose, "\r\nExporting blend shape #%d (%s) of mesh %s", number - 1,
               channel.name.c_str(), name);
        // Counts only channels with a target, unlike i. If channels 1, 3 and 4 exist and 3 has no
        // target, 1 and 4 get indices 0 and 1 in an empty description.
        const int weightIndex = description.blendShapeNames.Count();
        description.AddBlendShapeName(channel.name.c_str());
        const std::vector<float> levels = WeightLevels(channel);
        // The first and last levels only serve as neighbours for the slopes: 0, 30, 60, 100,
        // Endless makes three shapes.
        for (std::size_t level = 1; level + 1 < levels.size(); ++level) {
            for (const int other : channels) {
                const MorphChannel& otherChannel = *morpher.Channel(other);
                if (other != number && otherChannel.HasTarget() && otherChannel.name == channel.name)
                    Report(
                        ReportLevel::Steps,
                        "\r\nDuplicated blend shape name found in node %s for channel #%d! name = %s. Some "
                        "animation tracks will be inoperant!",
                        name, number - 1, channel.name.c_str());
            }
            morpher.SetWeight(number, 0, levels[level]);
            const Evaluated<TriObject> source = EvalTriObject(clone, 0);
            // A shape with other faces can't be compared with the base. Only this level is
            // dropped; the channel keeps its name and weight.
            if (source == nullptr || source->mesh.faces.size() != base.size())
                continue;
            GeBlendShape target;
            target.weightIndex = weightIndex;
            target.peakWeight = levels[level] * ToWeight;
            // For level 60 between 30 and 100 the peak is 0.6, the slope below 1 / 0.3 = 3.33 and
            // the slope above -1 / 0.4 = -2.5, so the share falls to 0 exactly at the neighbouring
            // levels.
            target.slopeBelow = 1.0f / ((levels[level] - levels[level - 1]) * ToWeight);
            target.slopeAbove = -1.0f / ((levels[level + 1] - levels[level]) * ToWeight);
            AddDeltas(target, base, ReadShape(source->mesh, offset));
            description.AddBlendShape(target);
        }
        // Otherwise this channel would be mixed into the shapes of all later ones.
        morpher.SetWeight(number, 0, 0);
        description.AddBlendShapeWeight(initialWeights[i] * ToWeight);
    }
}

// Shape numbers count only channels with a target, in rising channel order, as the conversion of
// the mesh does. Without a morpher nothing is set.
void Max2Zko::CopyShapeWeights(const Node& node, RQX3dEntity& entity)
{
    const auto* const morpher = static_cast<const Morpher*>(FindWorkingModifier(node, MorpherClass).modifier);
    int shape = 0;
    for (int number = 1; morpher != nullptr && number <= Morpher::ChannelCount; ++number)
        if (const MorphChannel* const channel = morpher->Channel(number);
            channel != nullptr && channel->HasTarget())
            entity.SetShapeWeight(shape++, morpher->WeightAt(number, 0) * ToWeight);
}

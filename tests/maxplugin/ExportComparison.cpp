#include "tests/maxplugin/ExportComparison.h"

#include "animation/QXAnimation.h"
#include "geometry/mesh/RQXMesh.h"
#include "mathlib/math/JxTransform.h"
#include "maxplugin/HostAxes.h"
#include "maxplugin/MeshCorners.h"
#include "maxplugin/ViewRotation.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostModifiers.h"
#include "tests/support/FakeRenderContext.h"

#include <algorithm>
#include <cstdio>

namespace {
template <typename Visit>
void VisitNodes(const Node& node, Visit visit)
{
    for (int i = 0; i < node.ChildCount(); ++i) {
        visit(*node.Child(i));
        VisitNodes(*node.Child(i), visit);
    }
}

/// Gives the shapes the weights that they have at time 0.
void StopShapes(const Node& node, TimeValue t)
{
    auto* morpher = static_cast<Morpher*>(Max2Zko::FindModifier(node, MorpherClass).modifier);
    for (int number = 1; morpher && number <= Morpher::ChannelCount; ++number)
        morpher->SetWeight(number, t, morpher->WeightAt(number, 0));
}

std::vector<JxVec3> PlaceAndAxes(const JxMat4& matrix, float scale)
{
    const JxVec3 place = matrix.GetRow(3) * scale;
    return {place, place + matrix.GetRow(0), place + matrix.GetRow(1), place + matrix.GetRow(2)};
}

float FarthestOff(const std::vector<JxVec3>& a, const std::vector<JxVec3>& b)
{
    float farthest = 0;
    for (std::size_t i = 0; i < std::min(a.size(), b.size()); ++i)
        farthest = std::max(farthest, JxLengthVec3(a[i] - b[i]));
    return farthest;
}
} // namespace

std::string ExportComparison::Compare(std::uint32_t seed, SceneKinds& kinds)
{
    random = MakeRandomScene(seed, kinds);
    OpenScene(std::move(random.scene));
    exporter->SetDefaultOptions();
    exporter->options = random.options;
    Export(random.onlySelected);

    entities.clear();
    for (QXObject* object : loaded->ListObjectsOfClass(QXClassIds::Entity3d, true))
        entities[object->GetName()] = static_cast<RQX3dEntity*>(object);
    const JxArray<QXObject*>& animations = loaded->ListObjectsOfClass(QXClassIds::KeyedAnimation, true);
    auto* animation = animations.IsEmpty() ? nullptr : static_cast<QXAnimation*>(animations[0]);

    // As it was loaded, at the ends, and to and fro between them.
    const int first = scene->animationRange.start / Frame(1);
    const int last = scene->animationRange.end / Frame(1);
    std::vector<int> frames{first, last, first};
    for (int frame = first + 1; frame < last; frame += 2)
        frames.push_back(frame);
    for (int frame = last - 1; frame > first; frame -= 3)
        frames.push_back(frame);

    // Skins move with the bones only where something is drawn.
    const FakeRenderContext view(static_cast<RQXRenderManager&>(*loaded->GetRenderManager()), loaded);
    std::map<const Node*, std::string> differences;
    const auto compareAll = [&](int frame) {
        VisitNodes(*scene->Root(), [&](const Node& node) {
            if (std::string& difference = differences[&node]; difference.empty())
                difference = CompareNode(node, frame);
        });
    };
    if (first == 0)
        compareAll(0);
    for (const int frame : frames) {
        if (animation)
            animation->MoveToFrame(static_cast<float>(frame - first));
        compareAll(frame);
    }
    std::string all;
    for (const auto& [node, difference] : differences)
        all += difference;
    return all;
}

ExportComparison::Points ExportComparison::PointsInHost(const Node& node, int frame) const
{
    const TimeValue t = random.options.exportAnimation ? Frame(frame) : 0;
    const float scale = random.options.unitIsMeter ? 0.0254f : 1;
    if (IsCameraOrLight(node))
        return PlaceAndAxes(Max2Zko::ToEngineViewMatrix(node.NodeMatrix(t)), scale);
    if (node.object->SuperClass() == HelperSuperClass)
        return {SwapAxes(node.NodeMatrix(t).rows[3]) * scale};

    SuspendedModifiers morphers;
    theHold.SuperBegin();
    if (random.options.ExportBlendShapes && !random.options.ExportBlendShapeAnims)
        StopShapes(node, t);
    else if (!random.options.ExportBlendShapes && !random.options.IncludeBlendShapesInMorphController)
        morphers.SuspendAll(node, MorpherClass);
    Points points;
    const Evaluated<TriObject> source = Max2Zko::EvalTriObject(node, t);
    const Matrix3 toWorld = node.ObjectMatrix(t);
    for (const Face& face : source->mesh.faces) {
        for (const int corner : EngineCornerOrder)
            points.push_back(
                SwapAxes(source->mesh.vertices[face.vertices[static_cast<std::size_t>(corner)]] * toWorld) *
                scale);
    }
    theHold.SuperCancel();
    return points;
}

ExportComparison::Points ExportComparison::PointsInEngine(RQX3dEntity& entity)
{
    auto* mesh = static_cast<RQXMesh*>(entity.GetActiveMesh());
    if (IsView(&entity))
        return PlaceAndAxes(entity.GetWorldTransform(), 1);
    if (!mesh)
        return {entity.GetWorldTransform().GetRow(3)};
    if (!entity.GetShapeWeights().IsEmpty())
        mesh->ApplyBlendShapes(entity, nullptr, entity.GetShapeWeights());
    entity.RefreshSkin();
    Points points;
    for (int face = 0; face < mesh->GetFaceCount(); ++face) {
        std::array<int, 3> corners{};
        mesh->GetFaceVertexIndices(face, corners[0], corners[1], corners[2]);
        for (const int corner : corners) {
            JxVec3 position;
            mesh->GetVertexPosition(corner, position);
            JxTransformPoint(position, entity.GetWorldTransform(), position);
            points.push_back(position);
        }
    }
    return points;
}

float ExportComparison::Tolerance(const Node& node, int frame, const Points& host) const
{
    float largest = 0;
    for (const JxVec3& point : host)
        largest = std::max(largest, JxLengthVec3(point));
    const float rounding = 0.001f + 0.0005f * largest;

    // Between two samples the engine may be where the host is at either of them.
    const int step = random.options.samplingStepForKeyFrames;
    float way = 0;
    if (step > 1)
        for (int near = frame - step; near <= frame + step; ++near)
            way = std::max(way, FarthestOff(host, PointsInHost(node, near)));
    // Thresholds are for single numbers of keys, of which each node above this one has some.
    const float thinned = random.options.reduceRedondantKeys ? 50 * random.options.reduceKeysThreshold : 0;
    return rounding + thinned + 2 * way;
}

std::string ExportComparison::CompareNode(const Node& node, int frame) const
{
    const bool isPlace = node.groupHead && random.options.groupToPlace; // begins at the origin
    if (!node.object || isPlace || (random.onlySelected && !node.selected))
        return {};
    const auto found = entities.find(node.name);
    if (found == entities.end())
        return node.name + " isn't in the file\n";

    const Points host = PointsInHost(node, frame);
    const Points engine = PointsInEngine(*found->second);
    std::array<char, 200> text{};
    if (host.size() != engine.size()) {
        std::snprintf(text.data(), text.size(), "%s has %zu points in place of %zu\n", node.name.c_str(),
                      engine.size(), host.size());
        return text.data();
    }
    const float off = FarthestOff(host, engine);
    if (off <= Tolerance(node, frame, host))
        return {};
    std::snprintf(text.data(), text.size(), "%s is off by %g at frame %d\n", node.name.c_str(), off, frame);
    return text.data();
}

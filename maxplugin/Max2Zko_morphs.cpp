/*
 * Exports the changing shape of a node, either as a skin driven by its bones or as morph keys
 * sampled from the evaluated object. ConvertDeformation suspends the morphers that the options
 * keep out, tries the skin conversions and falls back to SampleDeformation, which needs an entity
 * whose mesh has already been made. SampleMorphKeys walks the animation range, jumps over rests
 * and lets the mesh or patch sampler try a key at each stop. A sampler adds a key only for
 * positions that differ from the last ones, and a controller left with fewer than two keys is
 * dropped.
 */
#include "maxplugin/Max2Zko.h"

#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXMorphController.h"
#include "entities/RQX3dEntity.h"
#include "export/GeMeshDesc.h"
#include "geometry/mesh/QXMesh.h"
#include "maxplugin/HostAxes.h"
#include "maxplugin/SampleTimes.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostGeometry.h"
#include "platform/host/HostInterface.h"
#include "platform/host/HostModifiers.h"
#include "platform/host/HostScene.h"

#include <algorithm>

// With blend shapes in the export, only the morpher that FindWorkingModifier gives is suspended,
// and patches keep theirs. Without them all morphers are suspended, unless the options want the
// shapes within the morph keys. The caller has to do this before it evaluates the node, or the
// shapes are in the object it gets.
void Max2Zko::SuspendShapes(const Node& node, SuspendedModifiers& morphers) const
{
    if (options.HasBlendShapes()) {
        if (EvalPatchObject(node, 0) == nullptr) // patch meshes have no blend shapes in the file
            morphers.Suspend(FindWorkingModifier(node, MorpherClass).modifier);
    } else if (!options.IncludeBlendShapesInMorphController) {
        morphers.SuspendAll(node, MorpherClass);
    }
}

bool Max2Zko::FollowsBones(const Node& node) const
{
    // A modifier counts only if its own option asks for a skin. With the option off, the bending
    // it causes is treated like any other deformation and sampled.
    return (options.MakesSkinOfSkin() && FindSkin(node).modifier != nullptr) ||
           (options.MakesSkinOfPhysique() && FindWorkingModifier(node, PhysiqueClass).modifier != nullptr);
}

bool Max2Zko::MayBend(const Node& node, const HostObject& object) const
{
    // The animations of a character are exported one by one and must find the same vertices, whatever moves
    // in the present one.
    if (FindModifier(node, MorpherClass).modifier != nullptr)
        return true;
    // Reached only without a morpher, which outweighs bones. An object whose validity at 0 ends
    // anywhere counts as bending, even if it ends after the animation.
    return !FollowsBones(node) && !object.ValidityAt(0).Covers(Interval::Forever());
}

void Max2Zko::ConvertDeformation(Node& node)
{
    SuspendedModifiers morphers;
    SuspendShapes(node, morphers);

    const HostObject* object = node.Evaluate(0).object;
    RQX3dEntity* entity = exportContext->FindEntity(GeKeyOf(&node));
    if (object == nullptr || entity == nullptr)
        return;
    // A conversion that returns false lets the next one try, and sampling comes last. The first
    // success ends the method, so that the same bending isn't exported again as morph keys.
    if (options.MakesSkinOfSkin() && ConvertSkin(node, *entity))
        return;
    if (options.MakesSkinOfPhysique() && ConvertPhysiqueToSkin(node, *entity))
        return;
    const Interval validity = object->ValidityAt(0);
    // With a range of 0 to 800, an object valid from 0 to 1000 rests, while one valid up to 500
    // has to be sampled. NeedsKeysToRest can still demand keys for a shape that rests.
    const bool rests = validity.Covers(hostInterface->AnimationRange()) && !NeedsKeysToRest(true, validity);
    if (!options.exportAnimation || rests)
        return;
    if (entity->GetActiveMesh() != nullptr)
        return SampleDeformation(node, *entity);
    // Solid things without a mesh are empty at the start, or too large.
    const bool isSolid = object->SuperClass() == GeometrySuperClass && TakesShape(node, *object) &&
                         (object->Class() == PatchObjectClass || object->CanConvertTo(TriangleObjectClass));
    if (isSolid || entity->ClassId() == QXClassIds::Curve)
        ReportNotConverted("deformation of", node.name);
}

/// Whether the controller's last key has other positions, or there is no key yet.
template <class PositionAt>
static bool IsNewShape(QXMorphController& controller, int count, PositionAt positionAt)
{
    // An empty controller is asked for key -1 here. The null expected for it counts as a new
    // shape, which is how the first sample gets in.
    const QXMorphKey* const last = controller.FetchKey(controller.GetKeyCount() - 1);
    if (last == nullptr || last->GetVertexCount() != count)
        return true;
    // One differing position is enough. Normals aren't compared, so a change in them alone makes
    // no key.
    for (int i = 0; i < count; ++i) {
        if (last->GetPositions()[i] != positionAt(i))
            return true;
    }
    return false;
}

/// Repeats a key's shape at the end of its rest, so that the way to the next one begins there.
static void HoldShape(QXMorphController& controller, int index, float restEnd)
{
    const QXMorphKey* const key = controller.FetchKey(index);
    // With a key at 0, a rest until 2 and the next key at 3, the copy at 2 keeps the shape still
    // until then; without it the shape would drift from 0 on. A key at or after the end of the
    // rest needs no copy.
    if (key == nullptr || key->time >= restEnd)
        return;
    QXMorphKey end(*key);
    end.time = restEnd;
    controller.InsertMorphKey(&end, false);
}

/// When the weights of the node's shapes turn back, stop and jump, and when it jumps away from its bones or
/// they from it.
static std::vector<TimeValue> ShapeKeyTimes(const Node& node, const Interval& range)
{
    std::vector<TimeValue> times;
    const auto* const morpher =
        static_cast<const Morpher*>(Max2Zko::FindWorkingModifier(node, MorpherClass).modifier);
    // Channels are numbered from 1, and those that give null are skipped.
    for (int number = 1; morpher != nullptr && number <= Morpher::ChannelCount; ++number) {
        if (const MorphChannel* const channel = morpher->Channel(number))
            AddKeyTimes(times, range, channel->weightController);
    }
    const std::vector<Node*> bones = Max2Zko::BonesOf(node);
    if (!bones.empty())
        Max2Zko::AddCutTimes(times, range, node);
    for (const Node* const bone : bones)
        Max2Zko::AddCutTimes(times, range, *bone);
    // SampleMorphKeys searches this list with upper_bound, which needs it sorted. Duplicates may
    // stay, as that search steps past equal times at once.
    std::sort(times.begin(), times.end());
    return times;
}

void Max2Zko::SampleDeformation(Node& node, RQX3dEntity& entity)
{
    QXObjectAnimation* animation = entity.AnimationAt(0);
    if (animation == nullptr)
        animation = exportContext->CreateObjectAnimation(&entity, entity.GetName(), GeKeyOf(&node));
    if (animation == nullptr) {
        ReportNotConverted("deformation of", node.name);
        return;
    }
    const float length = ToEngineTime(static_cast<TimeValue>(running.animationEnd));
    animation->SetLength(length);
    auto* morph = static_cast<QXMorphController*>(animation->MakeController(QXControllerType::Morph));
    morph->SetLength(length);

    if (!SampleMorphKeys(*morph, node))
        ReportNotConverted("deformation of", node.name);
    // A single key means that no sample differed from the first. It is either repeated at the end,
    // giving keys at 0 and 4 for a length of 4, or the count stays 1 and the controller is dropped
    // below.
    if (morph->GetKeyCount() == 1) {
        QXMesh& mesh = *entity.GetActiveMesh();
        const QXVertexArray<JxVec3> positions = mesh.GetDeformPositions();
        const bool isAsInFile =
            !IsNewShape(*morph, mesh.GetDeformVertexCount(), [&](int i) { return positions[i]; });
        if (NeedsKeysToRest(isAsInFile, node.Evaluate(0).object->ValidityAt(0)))
            HoldShape(*morph, 0, length);
    }
    if (morph->GetKeyCount() > 1)
        Report(ReportLevel::Steps, "%s : Sampling to morph animation : %d keys\r\n", node.name.c_str(),
               morph->GetKeyCount());
    else
        animation->DropControllerOfType(QXControllerType::Morph);
}

bool Max2Zko::SampleMorphKeys(QXMorphController& controller, const Node& node)
{
    const Interval range = hostInterface->AnimationRange();
    // At least 1, as this is a divisor below. A step of 0 would likewise let t fall back to a time
    // already sampled.
    const std::int64_t ticksPerFrame = std::max(GetTicksPerFrame(), 1);
    const int step = std::max(options.samplingStepForDeformables, 1);
    const std::vector<TimeValue> keyTimes = ShapeKeyTimes(node, range);
    bool isComplete = true;
    TimeValue restEnd = range.start; // of the last sample
    for (TimeValue t = range.start;;) {
        const HostObject* object = node.Evaluate(t).object;
        if (object == nullptr)
            break;
        // A rest that began since the last sample has its key where it begins.
        const Interval validity = object->ValidityAt(t);
        const TimeValue keyTime = std::max(validity.start, range.start);
        const int keyCount = controller.GetKeyCount();
        // The sampler is called even after an earlier failure, so later shapes still get their
        // keys while the result stays false.
        isComplete &= object->Class() == PatchObjectClass ? SamplePatchMorphKey(controller, node, keyTime)
                                                          : SampleMeshMorphKey(controller, node, keyTime);
        // restEnd still belongs to the sample before, so the previous key is held up to there. The
        // new key is already in, which relies on the controller ordering its keys by time.
        if (controller.GetKeyCount() > keyCount)
            HoldShape(controller, keyCount - 1, ToEngineTime(restEnd));
        restEnd = std::max(validity.end, t);
        if (restEnd >= range.end)
            break;
        // Counts from range.start so that samples return to whole frames after a rest. From a
        // start of 0 with 160 ticks a frame, a step of 2 and restEnd at 500, frame is 3 and t
        // becomes 800. The 64 bits keep a large step from overflowing, and the clipping makes sure
        // the end of the range is sampled.
        const std::int64_t frame = (std::int64_t{restEnd} - range.start) / ticksPerFrame;
        t = static_cast<TimeValue>(
            std::min(range.start + (frame + step) * ticksPerFrame, std::int64_t{range.end}));
        // Strictly later than restEnd, so t advances on each turn and the loop ends. In the
        // example above a key time of 560 pulls t back from 800, and the turn there isn't missed.
        const auto nextKey = std::upper_bound(keyTimes.begin(), keyTimes.end(), restEnd);
        if (nextKey != keyTimes.end())
            t = std::min(t, *nextKey);
    }
    return isComplete;
}

bool Max2Zko::SampleMeshMorphKey(QXMorphController& controller, const Node& node, TimeValue t)
{
    const Evaluated<TriObject> source = EvalTriObject(node, t);
    const RQX3dEntity* entity = exportContext->FindEntity(GeKeyOf(&node));
    GeMeshDesc* description =
        entity != nullptr ? exportContext->FindMeshDesc(GeKeyOf(entity->GetActiveMesh())) : nullptr;
    if (source == nullptr || description == nullptr)
        return false;
    Mesh& mesh = source->mesh;
    // A morph key only moves vertices, so points and faces must still match in number those the
    // description was made with.
    if (mesh.vertices.empty() || mesh.faces.empty() || description->points.Count() != mesh.VertexCount() ||
        description->faces.Count() != mesh.FaceCount())
        return false;

    const Matrix3 offset = ObjectOffsetMatrix(node);
    for (int i = 0; i < mesh.VertexCount(); ++i)
        description->points[i] = SwapAxes(mesh.vertices[static_cast<std::size_t>(i)] * offset);
    const MapChannel* colors = mesh.Map(MapChannelNumber::VertexColor);
    const bool showsColors = node.showsVertexColors && colors != nullptr && !colors->vertices.empty();
    const bool withNormals = !showsColors && description->HasVertexNormals();
    // One normal for each corner: 12 faces need 36. With another count the description keeps the
    // normals it has.
    if (withNormals && description->normals.Count() == 3 * mesh.FaceCount())
        description->normals = ShownNormals(mesh, offset);
    // Must follow the writing of points and normals and precede the reading of vertices. The
    // description belongs to the export context and keeps this pose until the next sample.
    description->RefreshVertices();

    const JxArray<GeVertex>& vertices = description->vertices;
    // Set before AddEmptyMorphKey, which is given no count of its own.
    controller.SetVertexCount(vertices.Count());
    if (!IsNewShape(controller, vertices.Count(), [&](int i) { return vertices[i].position; }))
        return true;
    QXMorphKey* key = controller.FetchKey(controller.AddEmptyMorphKey(ToEngineTime(t), withNormals));
    for (int i = 0; i < vertices.Count(); ++i) {
        key->GetPositions()[i] = vertices[i].position;
        if (withNormals)
            key->GetNormals()[i] = JxPackedNormal::Encode(vertices[i].normal);
    }
    return true;
}

bool Max2Zko::SamplePatchMorphKey(QXMorphController& controller, const Node& node, TimeValue t)
{
    const Evaluated<PatchObject> source = EvalPatchObject(node, t);
    if (source == nullptr || source->patchMesh.vertices.empty())
        return false;
    const PatchMesh& patches = source->patchMesh;
    const Matrix3 offset = ObjectOffsetMatrix(node);
    // Vertices come first, then vectors: 9 and 24 make 33 positions. The order must be the same in
    // all keys, since shapes are compared and blended index by index.
    const auto count = static_cast<int>(patches.vertices.size() + patches.vectors.size());
    QXMorphKey key(ToEngineTime(t), count, false);
    JxVec3* position = key.GetPositions();
    for (const std::vector<Point3>* points : {&patches.vertices, &patches.vectors}) {
        for (const Point3& point : *points)
            *position++ = SwapAxes(point * offset);
    }
    controller.SetVertexCount(count);
    // A repeated shape is thrown away with the local key and still counts as success.
    if (IsNewShape(controller, count, [&](int i) { return key.GetPositions()[i]; }))
        controller.InsertMorphKey(&key, false);
    return true;
}

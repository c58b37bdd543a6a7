#include "maxplugin/Max2Zko.h"

#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXMorphController.h"
#include "entities/RQX3dEntity.h"
#include "export/GeMeshDesc.h"
#include "maxplugin/HostAxes.h"
#include "maxplugin/MeshCorners.h"
#include "platform/host/HostClassIds.h"
#include "platform/host/HostGeometry.h"
#include "platform/host/HostInterface.h"
#include "platform/host/HostScene.h"

#include <algorithm>

void Max2Zko::ConvertDeformation(Node& node)
{
    // Shapes either have weights of their own in the file or are part of what is sampled.
    const bool exportsShapes = options.ExportBlendShapes || options.ExportBlendShapeAnims;
    SuspendedModifiers morphers;
    if (exportsShapes || !options.IncludeBlendShapesInMorphController)
        morphers.SuspendAll(node, MorpherClass);

    const HostObject* object = node.Evaluate(0).object;
    RQX3dEntity* entity = exportContext->FindEntity(GeKeyOf(&node));
    if (object == nullptr || entity == nullptr)
        return;
    if ((exportsShapes || !options.forceSkinToMorph) && ConvertSkin(node, *entity))
        return;
    if ((exportsShapes || options.convertToSkin) && ConvertPhysiqueToSkin(node, *entity))
        return;
    if (object->ValidityAt(0).Covers(hostInterface->AnimationRange()))
        return;
    if (entity->GetActiveMesh() != nullptr)
        SampleDeformation(node, *entity);
    else
        ReportNotConverted("deformation of", node.name);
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
    const float length = ToEngineTime(static_cast<TimeValue>(animationEnd));
    animation->SetLength(length);
    auto* morph = static_cast<QXMorphController*>(animation->MakeController(QXControllerType::Morph));
    morph->SetLength(length);

    const Interval range = hostInterface->AnimationRange();
    const std::int64_t ticksPerFrame = std::max(GetTicksPerFrame(), 1);
    const int step = std::max(options.samplingStepForDeformables, 1);
    bool isComplete = true;
    for (std::int64_t t = range.start;;) {
        const HostObject* object = node.Evaluate(static_cast<TimeValue>(t)).object;
        if (object == nullptr)
            break;
        // A rest that began since the last sample has its key where it begins.
        const Interval validity = object->ValidityAt(static_cast<TimeValue>(t));
        const TimeValue keyTime = std::max(validity.start, range.start);
        isComplete &= object->Class() == PatchObjectClass ? SamplePatchMorphKey(*morph, node, keyTime)
                                                          : SampleMeshMorphKey(*morph, node, keyTime);
        if (validity.end >= range.end)
            break;
        t = (step + validity.end / ticksPerFrame) * ticksPerFrame;
    }

    if (!isComplete)
        ReportNotConverted("deformation of", node.name);
    if (morph->GetKeyCount() > 1)
        Report(ReportLevel::Steps, "%s : Sampling to morph animation : %d keys\r\n", node.name.c_str(),
               morph->GetKeyCount());
    else
        animation->DropControllerOfType(QXControllerType::Morph);
}

/// Whether the controller's last key has other positions, or there is no key yet.
template <class PositionAt>
static bool IsNewShape(QXMorphController& controller, int count, PositionAt positionAt)
{
    const QXMorphKey* const last = controller.FetchKey(controller.GetKeyCount() - 1);
    if (last == nullptr || last->GetVertexCount() != count)
        return true;
    for (int i = 0; i < count; ++i) {
        if (last->GetPositions()[i] != positionAt(i))
            return true;
    }
    return false;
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
    if (mesh.vertices.empty() || mesh.faces.empty() || description->points.Count() != mesh.VertexCount() ||
        description->faces.Count() != mesh.FaceCount())
        return false;

    const Matrix3 offset = ObjectOffsetMatrix(node);
    for (int i = 0; i < mesh.VertexCount(); ++i)
        description->points[i] = SwapAxes(mesh.vertices[static_cast<std::size_t>(i)] * offset);
    const MapChannel* colors = mesh.Map(MapChannelNumber::VertexColor);
    const bool showsColors = node.showsVertexColors && colors != nullptr && !colors->vertices.empty();
    const bool withNormals = !showsColors && description->HasVertexNormals();
    if (withNormals && description->normals.Count() == 3 * mesh.FaceCount()) {
        mesh.BuildNormals();
        JxVec3* normal = description->normals.begin();
        for (int face = 0; face < mesh.FaceCount(); ++face) {
            const FaceCorners& vertices = mesh.faces[static_cast<std::size_t>(face)].vertices;
            for (const int corner : EngineCornerOrder) {
                const auto vertex = static_cast<int>(vertices[static_cast<std::size_t>(corner)]);
                *normal++ =
                    SwapAxes(offset.TransformVector(CornerNormal(mesh, face, mesh.RenderVertexAt(vertex))));
            }
        }
    }
    description->RefreshVertices();

    const JxArray<GeVertex>& vertices = description->vertices;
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
    const auto count = static_cast<int>(patches.vertices.size() + patches.vectors.size());
    QXMorphKey key(ToEngineTime(t), count, false);
    JxVec3* position = key.GetPositions();
    for (const std::vector<Point3>* points : {&patches.vertices, &patches.vectors}) {
        for (const Point3& point : *points)
            *position++ = SwapAxes(point * offset);
    }
    controller.SetVertexCount(count);
    if (IsNewShape(controller, count, [&](int i) { return key.GetPositions()[i]; }))
        controller.InsertMorphKey(&key, false);
    return true;
}

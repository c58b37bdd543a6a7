// Lights a mesh in software, once, and leaves the result in the colours of its vertices.

#include "Sources/QXEngineContext.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXRenderContext.h"
#include "behavior/QXBehaviorContext.h"
#include "behavior/scenes/QXScene.h"
#include "entities/RQXLight.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/containers/JxBitSet.h"
#include "meshmod/BehaviorAccess.h"
#include "meshmod/MeshBehaviors.h"

#include <cmath>
#include <vector>

namespace {
using Results = QXBehaviorResult;

JxColor Add(const JxColor& a, const JxColor& b)
{
    return {a.r + b.r, a.g + b.g, a.b + b.b, a.a + b.a};
}

JxColor Multiply(const JxColor& a, const JxColor& b)
{
    return {a.r * b.r, a.g * b.g, a.b * b.b, a.a * b.a};
}

JxColor Scale(const JxColor& color, float factor)
{
    return {color.r * factor, color.g * factor, color.b * factor, color.a * factor};
}

/// A kind of lights beside those of QXLightDesc: like a directional one, from its place towards the entity's.
constexpr int FromPlace = 4;

bool HasReach(int kind)
{
    return kind == QXLightDesc::Point || kind == QXLightDesc::Spot;
}

/// A light as the lit entity sees it. Places and directions are in the frame of that entity.
class PrelitLight
{
public:
    PrelitLight(const RQXLight& light, const RQX3dEntity& entity)
        : kind(light.GetLightKind()), reach(light.GetReach()), constant(light.GetAttenuationConstant()),
          linear(light.GetAttenuationLinear()), quadratic(light.GetAttenuationQuadratic()),
          color(light.GetLightColour()), outerCosine(std::cos(light.GetOuterCone() * 0.5f)),
          innerCosine(std::cos(light.GetInnerCone() * 0.5f))
    {
        light.GetLocation(position, &entity);
        JxVec3 direction;
        light.GetAxes(&direction, nullptr, nullptr, &entity);
        towards = kind == QXLightDesc::Point ? position : -direction;
    }
    /// For highlights, seen from that direction.
    void Shine(const JxVec3& viewer) { halfway = JxNormalizeVec3(viewer + towards); }

    /// What reaches the surface, and what of it is scattered.
    struct Strength
    {
        float arriving = 1.0f;
        float scattered = 0.0f;
    };
    Strength At(const JxVec3& point, const JxVec3& normal) const
    {
        if (kind == QXLightDesc::Directional)
            return {1.0f, JxDotVec3(towards, normal)};
        if (kind == FromPlace)
            return {1.0f, JxDotVec3(JxNormalizeVec3(position), normal)};
        const JxVec3 way = position - point;
        const float distance = JxLengthVec3(way);
        if (!HasReach(kind) || reach <= distance)
            return {};
        const JxVec3 direction = JxNormalizeVec3(way);
        const float nearness = (reach - distance) / reach;
        const float attenuation = constant + linear * nearness + quadratic * nearness * nearness;
        const float facing = JxDotVec3(direction, normal);
        if (kind == QXLightDesc::Point)
            return {1.0f, facing * attenuation};
        const float arriving = ConeShare(JxDotVec3(towards, direction)) * attenuation;
        return {arriving, facing * arriving};
    }
    float HighlightAt(const JxVec3& normal) const { return JxDotVec3(normal, halfway); }
    const JxColor& GetColor() const { return color; }

private:
    /// 1 within the inner cone, 0 outside of the outer one.
    float ConeShare(float cosine) const
    {
        if (cosine <= outerCosine)
            return 0.0f;
        return cosine > innerCosine ? 1.0f : (cosine - outerCosine) / (innerCosine - outerCosine);
    }

    int kind;
    float reach;
    float constant;
    float linear;
    float quadratic;
    JxColor color;
    float outerCosine;
    float innerCosine;
    JxVec3 position;
    JxVec3 towards; ///< the light
    JxVec3 halfway; ///< between the light and the viewer; zero without highlights
};

bool Reaches(const RQXLight& light, RQX3dEntity& entity)
{
    if (!HasReach(light.GetLightKind()))
        return true;
    JxVec3 from;
    JxVec3 to;
    light.GetLocation(from);
    entity.GetLocation(to);
    return JxLengthVec3(to - from) - entity.GetBoundingRadius() <= light.GetReach();
}

std::vector<PrelitLight> CollectLights(const QXBehaviorContext& context, RQX3dEntity& entity, bool specular)
{
    const RQX3dEntity* viewpoint =
        context.renderContext != nullptr ? context.renderContext->Viewpoint() : nullptr;
    JxVec3 viewer;
    if (viewpoint != nullptr)
        viewpoint->GetLocation(viewer);

    std::vector<PrelitLight> lights;
    const QXObjectId* ids = context.context->GetObjectIdsOfClass(QXClassIds::TargetLight);
    for (int i = 0; i < context.context->CountObjectsOfClass(QXClassIds::TargetLight); ++i) {
        const auto& light = static_cast<const RQXLight&>(*context.context->GetObject(ids[i]));
        if (!light.IsActiveInCurrentScene() || !light.IsShown() || !Reaches(light, entity))
            continue;
        lights.emplace_back(light, entity);
        if (specular && light.IsSpecularEnabled())
            lights.back().Shine(JxNormalizeVec3(viewer));
    }
    return lights;
}

std::uint32_t LightVertex(const std::vector<PrelitLight>& lights, const QXMaterial& material,
                          const JxColor& ambient, const JxVec3& position, const JxVec3& normal)
{
    const float power = material.GetPower();
    JxColor diffuse;
    JxColor specular;
    for (const PrelitLight& light : lights) {
        const PrelitLight::Strength strength = light.At(position, normal);
        if (strength.scattered > 0.0f)
            diffuse = Add(diffuse, Scale(light.GetColor(), strength.scattered));
        const float highlight = power != 0.0f ? light.HighlightAt(normal) : 0.0f;
        if (highlight > 0.0f && strength.arriving > 0.0f)
            specular = Add(specular, Scale(light.GetColor(), strength.arriving * std::pow(highlight, power)));
    }
    JxColor result = Add(Add(Multiply(diffuse, material.GetDiffuse()), ambient),
                         Multiply(specular, material.GetSpecular()));
    result.a = material.GetDiffuse().a;
    return JxColorToArgb(result);
}

/// A vertex between faces of two materials gets the colour of the later one.
void LightMesh(QXMesh& mesh, const std::vector<PrelitLight>& lights, const JxColor& sceneAmbient)
{
    EnsureVertices(mesh);
    const QXVertexArray<JxVec3> positions = mesh.GetPositionArray();
    const QXVertexArray<JxVec3> normals = mesh.GetNormalArray();
    const QXVertexArray<std::uint32_t> colors = mesh.GetColorArray();
    const QXVertexArray<std::uint32_t> speculars = mesh.GetSpecularArray();
    const int vertexCount = mesh.GetVertexCount();
    for (int i = 0; i < mesh.GetMaterialCount(); ++i) {
        const QXMaterial* material = mesh.GetMaterial(i);
        const JxColor ambient = Add(Multiply(material->GetAmbient(), sceneAmbient), material->GetEmissive());
        int faceCount = 0;
        const int* faces = mesh.GetMaterialFaceList(i, faceCount);
        JxBitSet lit;
        for (int k = 0; k < faceCount; ++k) {
            int corners[3] = {};
            mesh.GetFaceVertexIndices(faces[k], corners[0], corners[1], corners[2]);
            for (const int vertex : corners) {
                const auto bit = static_cast<std::uint32_t>(vertex);
                if (vertex < 0 || vertex >= vertexCount || lit.TestBit(bit))
                    continue;
                lit.SetBit(bit);
                colors[vertex] = LightVertex(lights, *material, ambient, positions[vertex], normals[vertex]);
                speculars[vertex] = 0;
            }
        }
    }
}
} // namespace

int RunPrecomputeLighting(QXBehaviorContext& context)
{
    QXBehavior& behavior = *context.behavior;
    SignalDone(behavior);
    RQX3dEntity* entity = FindTargetEntity(behavior);
    QXMesh* mesh = entity != nullptr ? entity->GetActiveMesh() : nullptr;
    if (mesh == nullptr)
        return Results::NoTarget;
    const JxColor sceneAmbient =
        JxColor::FromARGB(context.currentScene != nullptr ? context.currentScene->GetAmbientLightColor() : 0);
    LightMesh(*mesh, CollectLights(context, *entity, ReadInputFlag(behavior, 0, false)), sceneAmbient);
    mesh->SetLitMode(QXLitMode::Prelit);
    mesh->ColorsChanged();
    return Results::Done;
}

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
#include "mathlib/math/JxTransform.h"
#include "meshmod/BehaviorAccess.h"
#include "meshmod/MeshBehaviors.h"
#include "render/QXRenderManager.h"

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

// The light falls in the directions and lengths of the world, as when the entity is drawn. Places are counted
// from that of the entity.

class PrelitLight
{
public:
    // The power is multiplied into the colour once here, so the later steps need only the colour.
    // The cones are full angles, while the cosines compared in ConeShare are measured from the
    // light's axis, hence the halves: a cone of 90 degrees gives the cosine of 45 degrees, about
    // 0.707.
    PrelitLight(const RQXLight& light, const JxVec3& entityPlace)
        : kind(light.GetLightKind()), reach(light.GetReach()), constant(light.GetAttenuationConstant()),
          linear(light.GetAttenuationLinear()), quadratic(light.GetAttenuationQuadratic()),
          color(Scale(light.GetLightColour(), light.GetPower())),
          outerCosine(std::cos(light.GetOuterCone() * 0.5f)),
          innerCosine(std::cos(light.GetInnerCone() * 0.5f))
    {
        // LightMesh turns and scales the vertices but doesn't move them, so the light has to be
        // shifted by the entity's place to fit them. Changing one without the other would displace
        // all point and spot lights.
        position = light.GetWorldTransform().GetRow(3) - entityPlace;
        towards =
            kind == QXLightDesc::Point ? position : -JxNormalizeVec3(light.GetWorldTransform().GetRow(2));
    }
    /// For highlights, seen from that direction.
    void Shine(const JxVec3& viewer) { halfway = JxNormalizeVec3(viewer + towards); }

    /// What reaches the surface, and what of it is scattered.
    struct Strength
    {
        float arriving = 1.0f;
        // Holds the cosine between normal and light, so it is negative on surfaces that are turned
        // away. LightVertex leaves those out.
        float scattered = 0.0f;
    };
    Strength At(const JxVec3& point, const JxVec3& normal) const
    {
        // No distance and no reach count here: every vertex gets the same direction and the full
        // strength.
        if (kind == QXLightDesc::Directional)
            return {1.0f, JxDotVec3(towards, normal)};
        // The direction comes from the entity's place and not from the point, so it is the same
        // for the whole mesh.
        if (kind == FromPlace)
            return {1.0f, JxDotVec3(JxNormalizeVec3(position), normal)};
        const JxVec3 way = position - point;
        const float distance = JxLengthVec3(way);
        // Past this test the reach is greater than a distance of at least 0, so the division by it
        // below can't be one by zero.
        if (!HasReach(kind) || reach <= distance)
            return {};
        const JxVec3 direction = JxNormalizeVec3(way);
        // 1 at the light and 0 at the end of its reach. The three factors apply to this nearness
        // and not to the distance: with a reach of 10, a distance of 4, a linear factor of 1 and
        // the others 0, the attenuation is 0.6.
        const float nearness = (reach - distance) / reach;
        const float attenuation = constant + linear * nearness + quadratic * nearness * nearness;
        const float facing = JxDotVec3(direction, normal);
        if (kind == QXLightDesc::Point)
            return {1.0f, facing * attenuation};
        // Compares the light's axis with the direction from the point to the light; both point
        // towards the light, so a point on the axis has a cosine of 1.
        const float arriving = ConeShare(JxDotVec3(towards, direction)) * attenuation;
        return {arriving, facing * arriving};
    }
    float HighlightAt(const JxVec3& normal) const { return JxDotVec3(normal, halfway); }
    const JxColor& GetColor() const { return color; }

private:
    /// 1 within the inner cone, 0 outside of the outer one.
    float ConeShare(float cosine) const
    {
        // This test has to come first. What passes it and isn't above the inner cosine lies
        // between two different cosines, so the division below never has a zero divisor, even when
        // both cones are equal. With an outer cosine of 0.5 and an inner one of 0.9, a cosine of
        // 0.7 gives a share of 0.5.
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

// Compares the light's reach with the nearest point of the entity's bounding sphere, to spare
// LightVertex lights that can't matter. At a distance of 12 and a radius of 3, a light with a
// reach of 10 is kept, since 9 is within it.
bool Reaches(const RQXLight& light, RQX3dEntity& entity)
{
    if (!HasReach(light.GetLightKind()))
        return true;
    JxVec3 middle;
    entity.GetCentre(middle);
    const JxVec3 way = middle - light.GetWorldTransform().GetRow(3);
    return JxLengthVec3(way) - entity.GetBoundingRadius() <= light.GetReach();
}

std::vector<PrelitLight> CollectLights(const QXBehaviorContext& context, RQX3dEntity& entity, bool specular)
{
    const RQX3dEntity* viewpoint =
        context.renderContext != nullptr ? context.renderContext->Viewpoint() : nullptr;
    const JxVec3& place = entity.GetWorldTransform().GetRow(3);
    // One direction serves the whole mesh, from the entity's place to the viewpoint. The
    // highlights are therefore those seen from where the viewpoint is during this run, and they
    // stay when it moves.
    const JxVec3 viewer = viewpoint != nullptr ? viewpoint->GetWorldTransform().GetRow(3) - place : JxVec3{};

    std::vector<PrelitLight> lights;
    const QXObjectId* ids = context.context->GetObjectIdsOfClass(QXClassIds::TargetLight);
    for (int i = 0; i < context.context->CountObjectsOfClass(QXClassIds::TargetLight); ++i) {
        const auto& light = static_cast<const RQXLight&>(*context.context->GetObject(ids[i]));
        if (!light.IsActiveInCurrentScene() || !light.IsShown() || !light.IsActive() ||
            !Reaches(light, entity))
            continue;
        lights.emplace_back(light, place);
        // Without this call the halfway vector stays zero, HighlightAt gives 0 and the light adds
        // no highlight.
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
        // Any number to the power of 0 is 1, so without this test a material with no power would
        // get the full light as its highlight.
        const float highlight = power != 0.0f ? light.HighlightAt(normal) : 0.0f;
        // A highlight below zero must not get to std::pow, which gives no number for a negative
        // base and a broken exponent.
        if (highlight > 0.0f && strength.arriving > 0.0f)
            specular = Add(specular, Scale(light.GetColor(), strength.arriving * std::pow(highlight, power)));
    }
    JxColor result = Add(Add(Multiply(diffuse, material.GetDiffuse()), ambient),
                         Multiply(specular, material.GetSpecular()));
    // Add and Multiply also work on alpha, so the sum of the lights has to be replaced by the
    // material's own opacity.
    result.a = material.GetDiffuse().a;
    return JxColorToArgb(result);
}

/// Stays upright on surfaces that are scaled unevenly.
JxVec3 TurnNormal(const JxVec3& normal, const JxMat4& worldToLocal)
{
    // Multiplies by the transposed inverse of the world matrix. On an entity stretched to twice
    // its size along x, row 0 is (0.5, 0, 0), and a normal along (1, 1, 0) turns to (0.5, 1, 0).
    // That is still perpendicular to the surface, whose direction (1, -1, 0) became (2, -1, 0).
    return JxNormalizeVec3({JxDotVec3(normal, worldToLocal.GetRow(0)),
                            JxDotVec3(normal, worldToLocal.GetRow(1)),
                            JxDotVec3(normal, worldToLocal.GetRow(2))});
}

/// A vertex between faces of two materials gets the colour of the later one.
void LightMesh(QXMesh& mesh, const RQX3dEntity& entity, const std::vector<PrelitLight>& lights,
               const JxColor& sceneAmbient)
{
    const QXVertexArray<JxVec3> positions = mesh.GetPositionArray();
    const QXVertexArray<JxVec3> normals = mesh.GetNormalArray();
    const QXVertexArray<std::uint32_t> colors = mesh.GetColorArray();
    const QXVertexArray<std::uint32_t> speculars = mesh.GetSpecularArray();
    const int vertexCount = mesh.GetVertexCount();
    const auto lightFaces = [&](const QXMaterial& material, const int* faces, int faceCount) {
        const JxColor ambient = Add(Multiply(material.GetAmbient(), sceneAmbient), material.GetEmissive());
        // New for each material: a vertex shared by several faces of one material is computed
        // once, while a later material can still overwrite it.
        JxBitSet lit;
        for (int k = 0; k < faceCount; ++k) {
            int corners[3] = {};
            mesh.GetFaceVertexIndices(faces[k], corners[0], corners[1], corners[2]);
            for (const int vertex : corners) {
                const auto bit = static_cast<std::uint32_t>(vertex);
                // The range is tested before the bit, because a negative index would have become a
                // huge bit number.
                if (vertex < 0 || vertex >= vertexCount || lit.TestBit(bit))
                    continue;
                lit.SetBit(bit);
                JxVec3 position;
                JxRotateVector(position, entity.GetWorldTransform(), positions[vertex]);
                colors[vertex] = LightVertex(lights, material, ambient, position,
                                             TurnNormal(normals[vertex], entity.GetWorldToLocal()));
                // The highlight is already part of the colour above, so a second one from this
                // array would be added to it.
                speculars[vertex] = 0;
            }
        }
    };

    // Faces without a material are lit first, with the plain default material. Where they share a
    // vertex with a face that has one, the latter's colour wins.
    JxArray<int> plainFaces;
    for (int face = 0; face < mesh.GetFaceCount(); ++face)
        if (mesh.GetFaceMaterial(face) == nullptr)
            plainFaces.PushBack(face);
    const QXRenderManager* manager = QXGetRenderManager(mesh.GetContext());
    const QXMaterial* plain =
        manager != nullptr ? manager->GetDefaultMaterial(QXDefaultMaterial::Plain) : nullptr;
    // Without a render manager or a default material, the vertices of these faces keep the colours
    // they have.
    if (plain != nullptr)
        lightFaces(*plain, plainFaces.begin(), plainFaces.Count());
    for (int i = 0; i < mesh.GetMaterialCount(); ++i) {
        int faceCount = 0;
        const int* faces = mesh.GetMaterialFaceList(i, faceCount);
        lightFaces(*mesh.GetMaterial(i), faces, faceCount);
    }
}
} // namespace

int RunPrecomputeLighting(QXBehaviorContext& context)
{
    QXBehavior& behavior = *context.behavior;
    // Comes before the target is looked up, so the behaviour also signals that it is done when
    // there is nothing to light.
    SignalDone(behavior);
    RQX3dEntity* entity = FindTargetEntity(behavior);
    QXMesh* mesh = entity != nullptr ? entity->GetActiveMesh() : nullptr;
    if (mesh == nullptr)
        return Results::NoTarget;
    EnsureVertices(*mesh);
    const JxColor sceneAmbient =
        JxColor::FromARGB(context.currentScene != nullptr ? context.currentScene->GetAmbientLightColor() : 0);
    LightMesh(*mesh, *entity, CollectLights(context, *entity, ReadInputFlag(behavior, 0, false)),
              sceneAmbient);
    // KeptLight in ResetMesh.cpp saves the colours of meshes in this mode only, so this is also
    // what lets the light outlast LoadFirstState.
    mesh->SetLitMode(QXLitMode::Prelit);
    mesh->ColorsChanged();
    return Results::Done;
}

#include "behavior/scenes/QXScene.h"
#include "entities/RQXLight.h"
#include "geometry/material/QXMaterial.h"
#include "tests/meshmod/MeshBehaviorsTest.h"

namespace {
/// A vertex at the origin that looks along the z axis, and target lights that shine on it.
class PrecomputeLightingTest : public MeshBehaviorsTest
{
protected:
    PrecomputeLightingTest()
    {
        context->SetCurrentLevel(level);
        level->GetLevelScene()->SetAmbientLightColor(0xFF330000);
        mesh = AddMesh("mesh", {{}, {}, {}});
        mesh->SetFaceCount(1);
        mesh->SetVertexNormal(0, {0, 0, 1});
        material = Create<QXMaterial>(QXClassIds::Material, "paint");
        material->SetAmbient({1, 1, 1, 1});
        material->SetDiffuse({1, 1, 1, 0.2f});
        material->SetSpecular({0, 0, 1, 1});
        material->SetEmissive({0, 0, 0, 0});
        material->SetPower(2);
        mesh->SetFaceMaterial(0, material);
    }

    RQXLight* AddLight(QXClassId classId, int kind)
    {
        auto* light = Create<RQXLight>(classId);
        level->GetLevelScene()->InsertObject(light, true);
        level->GetLevelScene()->SetEntryFlags(light, QXSceneEntryFlags::Active);
        light->SetLightKind(kind);
        light->SetLightColour({0, 0.4f, 0, 1});
        light->SetLocation({0, 0, 10});
        light->SetAxes({0, 0, -1}, {0, 1, 0});
        light->SetAttenuationConstant(1);
        light->SetAttenuationLinear(0);
        light->SetReach(20);
        return light;
    }

    QXMesh* mesh;
    QXMaterial* material;
};

TEST_F(PrecomputeLightingTest, LightIsLeftInTheColors)
{
    AddLight(QXClassIds::Light, QXLightDesc::Directional);
    EXPECT_EQ(RunNew("Precompute Lighting", entity), 0);
    EXPECT_EQ(mesh->GetVertexColor(0), 0x33330000u); // plain lights don't count
    EXPECT_EQ(mesh->GetLitMode(), QXLitMode::Prelit);

    RQXLight* light = AddLight(QXClassIds::TargetLight, QXLightDesc::Directional);
    const struct
    {
        int kind;
        float distance;
        float linear;
        JxVec3 direction;
        std::uint32_t green;
    } cases[] = {
        {QXLightDesc::Directional, 10, 0, {0, 0, -1}, 0x66},
        {QXLightDesc::Directional, 10, 0, {0, 0, 1}, 0},
        {QXLightDesc::Point, 10, 0, {0, 0, 1}, 0x66},
        {QXLightDesc::Point, 10, 1, {0, 0, 1}, 0x99},
        {QXLightDesc::Point, 0, 0, {0, 0, 1}, 0},
        {QXLightDesc::Point, 30, 0, {0, 0, 1}, 0},
        {QXLightDesc::Spot, 10, 0, {0, 0, -1}, 0x66},
        {QXLightDesc::Spot, 10, 0, {1, 0, 0}, 0},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.kind);
        light->SetLightKind(one.kind);
        light->SetLocation({0, 0, one.distance});
        light->SetAttenuationLinear(one.linear);
        light->SetAxes(one.direction, {0, 1, 0});
        RunNew("Precompute Lighting", entity);
        EXPECT_EQ(mesh->GetVertexColor(0), 0x33330000u | one.green << 8);
    }
}

TEST_F(PrecomputeLightingTest, HighlightsAreAddedWhenAskedFor)
{
    RQXLight* light = AddLight(QXClassIds::TargetLight, QXLightDesc::Directional);
    light->SetLightColour({0, 0, 0.4f, 1});
    light->SetSpecularEnabled(true);
    material->SetDiffuse({0, 0, 0, 0});
    FakeRenderContext view(*static_cast<RQXRenderManager*>(context->GetRenderManager()));
    view.viewpoint = CreateEntity("eye");
    view.viewpoint->SetLocation({0, 0, 3});
    renderContext = &view;
    RunNew("Precompute Lighting", entity, {"FALSE"});
    EXPECT_EQ(mesh->GetVertexColor(0), 0x00330000u);
    RunNew("Precompute Lighting", entity, {"TRUE"});
    EXPECT_EQ(mesh->GetVertexColor(0), 0x00330066u);
}

TEST_F(PrecomputeLightingTest, PatchesAreLitAsFinelyAsTheyAreDrawn)
{
    RQXPatchMesh* sheet = CreatePatch();
    sheet->SetPatchMaterial(0, material);
    entity->SelectMesh(sheet);
    for (const int steps : {1, 9}) {
        sheet->SetIterationCount(steps);
        EXPECT_EQ(RunNew("Precompute Lighting", entity), 0);
        ASSERT_GT(sheet->GetVertexCount(), 3 * steps);
        for (int i = 0; i < sheet->GetVertexCount(); ++i)
            EXPECT_EQ(sheet->GetVertexColor(i), 0x33330000u) << i;
    }
}
} // namespace

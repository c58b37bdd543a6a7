/*
 * The lighting block is checked by the colour it leaves in one vertex, whose parts tell where the
 * light came from: alpha from the material's diffuse alpha, red from the scene's ambient light,
 * green from diffuse light and blue from highlights as well. The fixture sets up the scene, a mesh
 * with a material and, through AddLight, lamps ten units above the vertex. Each test changes one
 * side of that arrangement, runs the block on the entity and compares the packed colour.
 */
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
        // 0x33 of red is ambient light and returns unchanged through the white ambient colour of
        // the material. The diffuse alpha of 0.2 also gives 0x33, so 0x33330000 is a vertex that
        // no lamp reaches.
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

    // The lamp is put into the level's scene and marked active there, besides having a switch of
    // its own. It stands at z = 10 facing down, reaches 20 units, and its green of 0.4 makes 0x66
    // at full strength.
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
    // A directional lamp of the plain class shines at the vertex and must leave no green; it stays
    // in the scene while the cases below run with a target light.
    AddLight(QXClassIds::Light, QXLightDesc::Directional);
    EXPECT_EQ(RunNew("Precompute Lighting", entity), 0);
    EXPECT_EQ(mesh->GetVertexColor(0), 0x33330000u); // plain lights don't count
    EXPECT_EQ(mesh->GetLitMode(), QXLitMode::Prelit);

    RQXLight* light = AddLight(QXClassIds::TargetLight, QXLightDesc::Directional);
    // Facing counts for directional and spot lights, distance for points and spots. A point light
    // at distance 0 or beyond its reach of 20 gives nothing. A linear factor brightens towards the
    // lamp: 0x99 is 0.6, which fits 0.4 * (1 + (20 - 10) / 20).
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

TEST_F(PrecomputeLightingTest, FacesWithoutMaterialAreLitWithTheOneTheyAreDrawnWith)
{
    AddLight(QXClassIds::TargetLight, QXLightDesc::Directional);
    std::uint32_t colors[2];
    // The first round gives the face the renderer's plain material and the second none at all;
    // both must end in the same colour.
    for (std::uint32_t& color : colors) {
        mesh->SetFaceMaterial(0, &color == colors
                                     ? static_cast<RQXRenderManager*>(context->GetRenderManager())
                                           ->GetDefaultMaterial(QXDefaultMaterial::Plain)
                                     : nullptr);
        // The colour is cleared between the rounds, so the second cannot pass with what the first
        // one left.
        mesh->SetVertexColor(0, 0);
        RunNew("Precompute Lighting", entity);
        color = mesh->GetVertexColor(0);
    }
    EXPECT_EQ(colors[0], colors[1]);
}

TEST_F(PrecomputeLightingTest, HighlightsAreAddedWhenAskedFor)
{
    RQXLight* light = AddLight(QXClassIds::TargetLight, QXLightDesc::Directional);
    light->SetLightColour({0, 0, 0.4f, 1});
    light->SetSpecularEnabled(true);
    // A black, transparent diffuse colour leaves the highlight as the one source of blue, and
    // makes the expected alpha 0.
    material->SetDiffuse({0, 0, 0, 0});
    FakeRenderContext view(*static_cast<RQXRenderManager*>(context->GetRenderManager()));
    // Highlights depend on the viewer, so the block needs a render context here. Eye and light
    // both lie along the vertex normal, which gives the highlight its full 0.4, or 0x66.
    view.viewpoint = CreateEntity("eye");
    view.viewpoint->SetLocation({0, 0, 3});
    renderContext = &view;
    RunNew("Precompute Lighting", entity, {"FALSE"});
    EXPECT_EQ(mesh->GetVertexColor(0), 0x00330000u);
    RunNew("Precompute Lighting", entity, {"TRUE"});
    EXPECT_EQ(mesh->GetVertexColor(0), 0x00330066u);
}

TEST_F(PrecomputeLightingTest, WhatLooksTheSameIsLitTheSame)
{
    const struct
    {
        const char* change;
        const char* highlights;
        float size;   ///< of the entity, whose vertices shrink as it grows
        JxVec3 pivot; ///< against the vertices
        JxVec3 place; ///< of all
        float power;  ///< of a lamp that is darker by as much; 0 for one that is switched off
        // The lamp gives 0.4 green and 0.2 blue. Blue is 0x33 from diffuse light and another 0x33
        // from the highlight, so 0x66 with highlights and 0x33 without.
        std::uint32_t color;
    } cases[] = {
        {"none", "TRUE", 1, {}, {}, 1, 0x33336666},  {"size", "TRUE", 0.1f, {}, {}, 1, 0x33336666},
        {"size", "TRUE", 10, {}, {}, 1, 0x33336666}, {"place", "TRUE", 1, {}, {300, 0, 5}, 1, 0x33336666},
        {"power", "TRUE", 1, {}, {}, 2, 0x33336666}, {"pivot", "FALSE", 1, {100, 0, 0}, {}, 1, 0x33336633},
        {"switch", "TRUE", 1, {}, {}, 0, 0x33330000}};
    RQXLight* light = AddLight(QXClassIds::TargetLight, QXLightDesc::Point);
    light->SetSpecularEnabled(true);
    FakeRenderContext view(*static_cast<RQXRenderManager*>(context->GetRenderManager()));
    view.viewpoint = CreateEntity("eye");
    renderContext = &view;
    for (const auto& one : cases) {
        SCOPED_TRACE(one.change);
        entity->SetLocation(one.place + one.pivot);
        entity->SetScaling({one.size, one.size, one.size});
        // Undoes the pivot and the scaling, so the vertices end at place + (0,0,1) in every case.
        // Scaling, pivot or place then show up in the colour only if the block measures in the
        // wrong space.
        for (int i = 0; i < mesh->GetVertexCount(); ++i)
            mesh->SetVertexPosition(i, (JxVec3{0, 0, 1} - one.pivot) * (1 / one.size));
        light->SetLocation(one.place + JxVec3{0, 0, 11});
        light->SetActive(one.power != 0);
        light->SetPower(one.power);
        // Power 2 with half the colour must look like power 1. The lamp that is switched off is
        // white, so any light leaking from it would be seen, and the choice also avoids dividing
        // by 0.
        light->SetLightColour(one.power != 0 ? JxColor{0, 0.4f / one.power, 0.2f / one.power, 1}
                                             : JxColor{1, 1, 1, 1});
        view.viewpoint->SetLocation(one.place + JxVec3{0, 0, 3});
        RunNew("Precompute Lighting", entity, {one.highlights});
        EXPECT_EQ(mesh->GetVertexColor(0), one.color);
    }
}

TEST_F(PrecomputeLightingTest, PatchesAreLitAsFinelyAsTheyAreDrawn)
{
    RQXPatchMesh* sheet = CreatePatch();
    sheet->SetPatchMaterial(0, material);
    entity->SelectMesh(sheet);
    // The vertex count has to follow the steps when the block runs, and each vertex must then have
    // been lit. No lamp is added, so the ambient colour is expected throughout.
    for (const int steps : {1, 9}) {
        sheet->SetIterationCount(steps);
        EXPECT_EQ(RunNew("Precompute Lighting", entity), 0);
        ASSERT_GT(sheet->GetVertexCount(), 3 * steps);
        for (int i = 0; i < sheet->GetVertexCount(); ++i)
            EXPECT_EQ(sheet->GetVertexColor(i), 0x33330000u) << i;
    }
}
} // namespace

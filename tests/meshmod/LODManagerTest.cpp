/*
 * Checks how the manager fits the detail of entities to their size in the view. The first tests
 * read the options as text or call ChooseDetail with a given level, the fading test calls
 * PreRender and Draw itself and watches from a draw callback, and the frame tests render into a
 * window and count what reaches RasterizerRecorder. The options are an attribute, so an entity
 * needs that attribute before they can be reached. Meshes and materials are often shared here, and
 * what is changed for the drawing of one entity has to be back afterwards.
 */
#include "meshmod/LODManager.h"

#include "Sources/managers/QXAttributeManager.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/scenes/QXLevel.h"
#include "entities/RQXCamera.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "geometry/patch/RQXPatchMesh.h"
#include "platform/system/SystemWindow.h"
#include "render/RQXRenderContext.h"
#include "render/rasterizer/QXRenderStates.h"
#include "tests/support/RenderEngineTest.h"

#include <cmath>
#include <map>
#include <stdexcept>

class LODManagerTest : public RenderEngineTest
{
protected:
    LODManagerTest()
    {
        lodManager = new LODManager(context);
        // The attribute type is looked up by name below, so the manager has to be initialised
        // first.
        lodManager->QXInit();
        entity = CreateEntity("entity");
        type = context->GetAttributeManager()->GetAttributeTypeByName(LODManager::AttributeName);
        entity->SetAttribute(type);
    }
    // Sets the counts and gives the faces no corners, which is enough where a mesh is chosen by
    // its number of faces. The mesh joins the list of the fixture's entity, whichever entity a
    // test then shows it on.
    QXMesh* AddMesh(int faces)
    {
        auto* mesh = Create<QXMesh>(QXClassIds::Mesh);
        mesh->SetVertexCount(4);
        mesh->SetFaceCount(faces);
        entity->AttachMesh(mesh);
        return mesh;
    }
    QXParameter& Value() { return *static_cast<QXParameter*>(entity->GetAttributeParameter(type)); }
    std::string ValueText()
    {
        // FormatValueText is not told this size; the longest text expected here has 39 characters.
        char text[128];
        Value().FormatValueText(text);
        return text;
    }

    LODManager* lodManager;
    RQX3dEntity* entity;
    int type;
};

TEST_F(LODManagerTest, OptionsHaveATextForm)
{
    EXPECT_EQ(ValueText(), "FALSE:FALSE:FALSE:FALSE:40:1:100:2:10:5");
    // Seven of the ten fields are given, so the last three keep 2:10:5.
    Value().ParseValueText("TRUE:FALSE:FALSE:TRUE:50:2.5:80");
    EXPECT_EQ(ValueText(), "TRUE:FALSE:FALSE:TRUE:50:2.5:80:2:10:5");
    // A refused text changes nothing, not even the fields that could be read: a flag in small
    // letters, a number in the place of a flag, and no text.
    for (const char* refused : {"true:FALSE:FALSE:FALSE:1:2:3:4:5:6", "TRUE:1:2:3:4:5:6", ""}) {
        Value().ParseValueText(refused);
        EXPECT_EQ(ValueText(), "TRUE:FALSE:FALSE:TRUE:50:2.5:80:2:10:5") << refused;
    }
}

TEST_F(LODManagerTest, MeshIsChosenByItsFaces)
{
    QXMesh* fine = AddMesh(100);
    QXMesh* middle = AddMesh(50);
    QXMesh* coarse = AddMesh(10);
    LODOptions options;
    options.flags = LODOptions::MultipleMeshes;
    // The mesh already shown counts: at level 0.5 the fine one stays, while from the coarse one
    // the choice goes to the middle one. A level above 1, such as 7, gives the finest.
    const struct
    {
        QXMesh* current;
        float level;
        QXMesh* chosen;
    } cases[] = {{fine, 0.5f, fine}, {coarse, 0.5f, middle}, {fine, 0, coarse}, {coarse, 7, fine}};
    for (const auto& one : cases) {
        entity->SelectMesh(one.current);
        lodManager->ChooseDetail(entity, one.level, 1, options);
        EXPECT_EQ(entity->GetActiveMesh(), one.chosen) << one.level;
    }
}

TEST_F(LODManagerTest, PatchMeshesAreTessellatedByTheLevel)
{
    auto* patchMesh = Create<RQXPatchMesh>(QXClassIds::PatchMesh);
    entity->SelectMesh(patchMesh);
    LODOptions options;
    options.flags = LODOptions::PatchMesh;
    const struct
    {
        float level;
        int steps;
    } cases[] = {{1.0f, 5}, {0.25f, 2}, {0.0f, 0}};
    for (const auto& one : cases) {
        lodManager->ChooseDetail(entity, one.level, 1, options);
        EXPECT_EQ(patchMesh->GetIterationCount(), one.steps);
    }
    // Level 1 gave 5 steps before and the last case left 0, so the 0 below shows that prelit
    // vertices prevent the rise.
    patchMesh->SetLitMode(QXLitMode::Prelit);
    lodManager->ChooseDetail(entity, 1, 1, options);
    EXPECT_EQ(patchMesh->GetIterationCount(), 0) << "new vertices have no light";
}

namespace {
class CameraView final : public FakeRenderContext
{
public:
    using FakeRenderContext::FakeRenderContext;
    RQXCamera* AttachedCamera() const override { return camera; }

    RQXCamera* camera = nullptr;
};
} // namespace

TEST_F(LODManagerTest, SmallEntitiesFadeForTheirOwnDrawingOnly)
{
    auto* level = Create<QXLevel>(QXClassIds::Level);
    context->SetCurrentLevel(level);
    level->GetLevelScene()->InsertObject(entity, true);
    QXMesh* mesh = AddMesh(2);
    mesh->SetVertexPosition(0, {1, 0, 0});
    mesh->SetVertexPosition(1, {-1, 0, 0});
    mesh->SetLitMode(QXLitMode::Prelit);
    // The case at distance 100 takes the mesh off for the drawing, and the entity's weight for
    // this shape has to outlast that.
    QXBlendShapeData shapes;
    shapes.names.PushBack("smile");
    mesh->SetBlendShapes(shapes);
    entity->SelectMesh(mesh);
    entity->SetShapeWeight(0, 0.5f);
    auto* material = Create<QXMaterial>(QXClassIds::Material);
    auto* other = Create<QXMaterial>(QXClassIds::Material);
    mesh->SetFaceMaterial(0, material);
    mesh->SetFaceMaterial(1, other);
    // Halving once for each entry would give 0.8 * 0.5 * 0.5 = 0.2, where the cases expect 0.4.
    mesh->ReplaceMaterial(other, material); // the mesh has it twice now
    material->SetDiffuse({1, 1, 1, 0.8f});

    CameraView view(*manager, context);
    view.camera = Create<RQXCamera>(QXClassIds::Camera);
    // At this angle the view spans as much as the distance, 2 * d * 0.5 = d, so a width of 2 takes
    // a fifth of it at 10 and about 0.04 at 50.6.
    view.camera->SetViewAngle(2 * std::atan(0.5f));
    RQX3dEntity* reflected = CreateEntity();
    reflected->SelectMesh(mesh);
    reflected->SetAttribute(type);
    for (RQX3dEntity* fading : {entity, reflected})
        lodManager->GetObjectOptions(fading)->flags = LODOptions::Alpha;
    lodManager->SetActive(true);

    // A callback gets a single number as its argument, so the address of this struct carries the
    // material and the mesh in and the three observed values out.
    struct Drawn
    {
        bool hasMesh;
        float materialAlpha;
        std::uint32_t vertexAlpha;
        QXMaterial* material;
        QXMesh* mesh;
    } drawn{false, 0, 0, material, mesh};
    const auto observe = [](QXRenderContext*, RQXRenderObject* object, std::intptr_t argument) {
        auto& result = *reinterpret_cast<Drawn*>(argument);
        result.hasMesh = static_cast<RQX3dEntity*>(object)->GetActiveMesh() != nullptr;
        result.materialAlpha = result.material->GetDiffuse().a;
        result.vertexAlpha = result.mesh->GetVertexColor(0) >> 24;
    };
    entity->AddBeforeDrawCallback(observe, reinterpret_cast<std::intptr_t>(&drawn));
    // The global factor works like a change of size: 0.5 / 25.3 equals 1 / 50.6, so these two
    // cases fade alike. Half the alpha turns 0.8 into 0.4 and 255 into 127, rounded down. At 100
    // the mesh is taken off instead, and the colours stay as they are.
    const struct
    {
        float distance;
        float globalFactor;
        bool hasMesh;
        float materialAlpha;
        std::uint32_t vertexAlpha;
    } cases[] = {{10, 0.5f, true, 0.8f, 255},
                 {25.3f, 0.5f, true, 0.4f, 127},
                 {20, 1, true, 0.8f, 255},
                 {50.6f, 1, true, 0.4f, 127},
                 {100, 1, false, 0.8f, 255}};
    for (const auto& one : cases) {
        SCOPED_TRACE(one.distance);
        lodManager->globalFactor = one.globalFactor;
        view.camera->SetLocation({0, 0, -one.distance});
        lodManager->PreRender(&view);
        // The fade changes a material and vertices that others use too, so the entity cannot share
        // its drawing with them.
        EXPECT_TRUE(entity->GetDrawCallbacks()->ForcesDrawingAlone());
        EXPECT_TRUE(entity->Draw(&view, 0));
        EXPECT_EQ(drawn.hasMesh, one.hasMesh);
        EXPECT_NEAR(drawn.materialAlpha, one.materialAlpha, 0.001f);
        EXPECT_EQ(drawn.vertexAlpha, one.vertexAlpha);

        // Without this the next case would start from 0.4, and other users of the mesh and the
        // material would fade along.
        EXPECT_EQ(entity->GetActiveMesh(), mesh);
        EXPECT_EQ(entity->GetShapeWeight(0), 0.5f);
        EXPECT_EQ(material->GetDiffuse().a, 0.8f);
        EXPECT_FALSE(material->IsAlphaBlendOn());
        EXPECT_EQ(mesh->GetVertexColor(0) >> 24, 255u);
    }

    view.camera->SetLocation({0, 0, -50.6f});
    // Draws the second entity, with the same mesh and material, inside the drawing of the first,
    // and then breaks off. Two fades lie over each other at that moment; undone in the wrong
    // order, they would leave 0.4.
    const auto drawAndThrow = [](QXRenderContext* renderContext, RQXRenderObject*, std::intptr_t argument) {
        reinterpret_cast<RQX3dEntity*>(argument)->Draw(renderContext, 0);
        throw std::runtime_error("broken off");
    };
    entity->AddBeforeDrawCallback(drawAndThrow, reinterpret_cast<std::intptr_t>(reflected));
    EXPECT_THROW(entity->Draw(&view, 0), std::runtime_error);
    lodManager->EndFrame();
    EXPECT_EQ(material->GetDiffuse().a, 0.8f);
    EXPECT_EQ(mesh->GetVertexColor(0) >> 24, 255u);
}

TEST_F(LODManagerTest, WorkingMeshesAreLeftAlone)
{
    AddMesh(100);
    AddMesh(10);
    auto* shown = Create<RQXPatchMesh>(QXClassIds::PatchMesh);
    // Without this flag level 0 would choose the mesh of 10 faces and bring the steps down to 0.
    shown->AddObjectFlags(QXObjectFlags::WorkingObject);
    shown->SetIterationCount(3);
    entity->SelectMesh(shown, false);
    LODOptions options;
    options.flags = LODOptions::MultipleMeshes | LODOptions::PatchMesh;
    lodManager->ChooseDetail(entity, 0, 1, options);
    EXPECT_EQ(entity->GetActiveMesh(), shown);
    EXPECT_EQ(shown->GetIterationCount(), 3);
}

/// Whole frames in a window, with the camera at the origin.
class LODFrameTest : public LODManagerTest
{
protected:
    LODFrameTest() : view(static_cast<RQXRenderContext*>(manager->MakeRenderContext(&window, 0)))
    {
        level = Create<QXLevel>(QXClassIds::Level);
        context->SetCurrentLevel(level);
        auto* camera = Create<RQXCamera>(QXClassIds::Camera);
        view->AttachObject(camera);
        view->AttachViewpointToCamera(camera);
    }
    // Puts an entity straight ahead of the camera. The attribute has to be set before the options
    // are asked for. With flags of 0 the entity neither fades nor changes its mesh, but a
    // progressive mesh still loses faces. The mesh may be null.
    RQX3dEntity* Add(QXMesh* mesh, float distance, std::uint32_t flags)
    {
        RQX3dEntity* added = CreateEntity();
        added->SelectMesh(mesh);
        added->SetLocation({0, 0, distance});
        view->AttachObject(added);
        level->GetLevelScene()->InsertObject(added, true);
        added->SetAttribute(type);
        lodManager->GetObjectOptions(added)->flags = flags;
        return added;
    }
    // The list belongs to the recorder, and the next call empties it.
    const std::vector<RecordedDraw>& DrawFrame()
    {
        lodManager->SetActive(true);
        RasterizerRecorder::Instance().draws.clear();
        EXPECT_EQ(view->RenderFrame(0), 0);
        return RasterizerRecorder::Instance().draws;
    }
    /// Of the faces that are drawn, by the distance of their entity.
    std::map<float, std::size_t> CountCorners()
    {
        // Row 3 of the world matrix holds the location, so its z is the distance given to Add.
        // Draws with the same z add up, and a distance at which nothing was drawn reads as 0.
        std::map<float, std::size_t> corners;
        for (const RecordedDraw& draw : DrawFrame())
            corners[draw.world.GetRow(3).z] += draw.indexes.size();
        return corners;
    }
    QXMesh* CreateGrid()
    {
        // 36 vertices and 2 * 5 * 5 = 50 faces, so 150 corners in full detail.
        constexpr int Side = 6;
        auto* grid = Create<QXMesh>(QXClassIds::Mesh);
        grid->SetVertexCount(Side * Side);
        grid->SetFaceCount(2 * (Side - 1) * (Side - 1));
        int face = 0;
        for (int i = 0; i < Side * Side; ++i) {
            const int x = i % Side;
            const int y = i / Side;
            grid->SetVertexPosition(
                i, {static_cast<float>(x), static_cast<float>(y), static_cast<float>(x * y % 3)});
            // Vertices of the first row and column close no cell. Vertex 7, at (1, 1), closes the
            // first cell with the faces 7, 6, 1 and 6, 0, 1.
            if (x == 0 || y == 0)
                continue;
            grid->SetFaceVertexIndices(face++, i, i - 1, i - Side);
            grid->SetFaceVertexIndices(face++, i - 1, i - Side - 1, i - Side);
        }
        return grid;
    }

    // Has to stay before the view: members are made in the order of their declaration, and the
    // constructor hands the address of the window to the context.
    SystemWindow window{nullptr, 0, 0, 200, 100, nullptr};
    RQXRenderContext* view;
    QXLevel* level;
};

TEST_F(LODFrameTest, EntitiesThatShareAMeshHaveTheirOwnDetail)
{
    QXMesh* grid = CreateGrid();
    grid->BuildProgressiveMesh();
    Add(grid, 20, 0);
    Add(grid, 2000, 0);
    QXMesh* farFromPivot = CreateGrid();
    // The vertices stand 3000 before the pivot, so with the entity at 3020 they are seen at 20.
    // Their detail has to match that of the entity at 20, which it would not if the pivot were
    // measured.
    farFromPivot->TranslateVertices({0, 0, -3000});
    farFromPivot->BuildProgressiveMesh();
    Add(farFromPivot, 3020, 0);
    std::map<float, std::size_t> corners = CountCorners();
    EXPECT_GT(corners[20], 4 * corners[2000]);
    EXPECT_EQ(corners[3020], corners[20]);
}

TEST_F(LODFrameTest, DistanceDoesNotCountInAParallelView)
{
    RQXCamera& camera = *view->AttachedCamera();
    camera.SetProjectionKind(RQXCamera::Orthographic);
    QXMesh* grid = CreateGrid();
    grid->BuildProgressiveMesh();
    Add(grid, 20, 0);
    Add(grid, 2000, 0);
    // Starting from 0 also demands that something is drawn at the first zoom.
    std::size_t cornersBefore = 0;
    for (const float zoom : {0.03f, 0.1f}) {
        camera.SetOrthoZoom(zoom);
        std::map<float, std::size_t> corners = CountCorners();
        EXPECT_EQ(corners[20], corners[2000]);
        EXPECT_GT(corners[20], cornersBefore);
        cornersBefore = corners[20];
    }
}

TEST_F(LODFrameTest, FiguresThatComeBackGetTheirDetailBack)
{
    QXMesh* grid = CreateGrid();
    grid->BuildProgressiveMesh();
    RQX3dEntity* figure = Add(grid, 0, LODOptions::Alpha);
    RQX3dEntity* bone = CreateEntity();
    // The bone carries the figure while its own location stays 0. Its corners are therefore
    // counted under 0, and its location says nothing of how far away it is seen.
    HangOnBone(*figure, bone);
    std::size_t cornersNearby = 0;
    for (const float distance : {20.0f, 3000.0f, 20.0f}) {
        bone->SetLocation({0, 0, distance});
        const std::size_t corners = CountCorners()[0];
        if (cornersNearby == 0)
            cornersNearby = corners;
        // Holds both ways: another count at 3000, and the first count again at 20.
        EXPECT_EQ(corners == cornersNearby, distance == 20) << corners;
    }
}

TEST_F(LODFrameTest, CopiesAreSimplifiedUnlessThereIsAPause)
{
    RQX3dEntity* tree = Add(AddMesh(512), 2000, LODOptions::MultipleMeshes);
    tree->AttachMesh(AddMesh(50));
    const auto countFacesOfCopy = [&] {
        auto* copy = static_cast<RQX3dEntity*>(context->CopyObject(tree));
        view->AttachObject(copy);
        // DrawFrame would not do here, as it sets the manager active and would end the pause.
        EXPECT_EQ(view->RenderFrame(0), 0);
        return copy->GetActiveMesh()->GetFaceCount();
    };
    lodManager->OnResume();
    EXPECT_EQ(countFacesOfCopy(), 50);
    // The tree has been through a frame by now, yet its copy must show all 512 faces.
    lodManager->OnPause();
    EXPECT_EQ(countFacesOfCopy(), 512);
}

TEST_F(LODFrameTest, WhatFadesShowsWhatIsBehindIt)
{
    QXMesh* mesh = CreateGrid();
    mesh->SetMeshMaterial(Create<QXMaterial>(QXClassIds::Material));
    // A mirror sees the scene from nearby, where nothing fades.
    CameraView mirror(*manager, context);
    mirror.camera = Create<RQXCamera>(QXClassIds::Camera);
    mirror.camera->SetLocation({0, 0, 390});
    // Draws nothing for want of a mesh, but runs its callback within the frame. The pass of the
    // mirror, 10 away from the fading mesh, must not cancel the fade that the main view has set up
    // at 400.
    Add(nullptr, 1, 0)
        ->AddBeforeDrawCallback(
            [](QXRenderContext* renderContext, RQXRenderObject*, std::intptr_t view) {
                renderContext->GetContext()->DispatchPreRender(reinterpret_cast<QXRenderContext*>(view));
            },
            reinterpret_cast<std::intptr_t>(&mirror));
    const RQX3dEntity* fading = Add(mesh, 400, LODOptions::Alpha);
    Add(CreateGrid(), 410, 0);
    const std::vector<RecordedDraw>& draws = DrawFrame();
    // The far grid comes first although it was added last; blended before it, the near one would
    // hide it.
    ASSERT_EQ(draws.size(), 2u);
    EXPECT_EQ(draws[0].world.GetRow(3).z, 410);
    EXPECT_EQ(draws[1].State(QXRenderStateId::AlphaBlend), 1u);
    lodManager->EndFrame();
    EXPECT_FALSE(fading->NeedsBlending()); // or files would have it so
    DrawFrame();
    context->DispatchPreRender(&mirror);
    EXPECT_FALSE(fading->NeedsBlending()) << "the other view is over";
}

#include "render/RQXRenderContext.h"

#include "entities/Camera.h"
#include "entities/Light.h"
#include "entities/sprites/Entity2d.h"
#include "geometry/material/RQXTexture.h"
#include "geometry/mesh/RQXMesh.h"
#include "platform/system/SystemWindow.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "tests/support/RenderEngineTest.h"

#include <algorithm>
#include <random>
#include <sstream>

namespace {

using State = QXRenderStateId;
using Options = QXRenderOptions;

/// A view of 200 by 100 pixels.
class RenderContextTest : public RenderEngineTest
{
protected:
    RenderContextTest() : view(Open()) {}

    RQXRenderContext* Open()
    {
        return static_cast<RQXRenderContext*>(manager->MakeRenderContext(&window, 0));
    }

    /// Looks along z.
    RQXCamera* AttachCamera(const JxVec3& place)
    {
        auto* const camera = Create<RQXCamera>(QXClassIds::Camera);
        camera->SetLocation(place);
        camera->SetViewAngle(1.5707964f);
        camera->SetAspect(2, 1);
        view->AttachObject(camera);
        view->AttachViewpointToCamera(camera);
        return camera;
    }

    QXMaterial* CreateMaterial(const JxColor& color)
    {
        auto* const material = Create<QXMaterial>(QXClassIds::Material);
        material->SetDiffuse(color);
        return material;
    }

    /// A face of two units that looks back along z.
    QXMesh* CreateTriangle(QXMaterial* material)
    {
        QXMesh* const mesh = Create<QXMesh>(QXClassIds::Mesh);
        mesh->SetVertexCount(3);
        mesh->SetVertexPosition(0, {-1.0f, -1.0f, 0.0f});
        mesh->SetVertexPosition(1, {-1.0f, 1.0f, 0.0f});
        mesh->SetVertexPosition(2, {1.0f, -1.0f, 0.0f});
        mesh->SetFaceCount(1);
        mesh->SetFaceVertexIndices(0, 0, 1, 2);
        mesh->SetFaceMaterial(0, material);
        return mesh;
    }
    RQX3dEntity* AddShape(QXMesh* mesh, const JxVec3& place)
    {
        RQX3dEntity* const entity = CreateEntity();
        entity->SelectMesh(mesh);
        entity->SetLocation(place);
        view->AttachObject(entity);
        return entity;
    }

    std::vector<RecordedDraw> DrawFrame(std::uint32_t options = 0)
    {
        RasterizerRecorder& recorder = RasterizerRecorder::Instance();
        recorder.calls.clear();
        recorder.draws.clear();
        EXPECT_EQ(view->RenderFrame(options), 0);
        return recorder.draws;
    }

    void Write(const char* name, int value) { context->GetVariableManager()->SetIntValue(name, value); }

    SystemWindow window{nullptr, 30, 40, 200, 100, nullptr};
    RQXRenderContext* view;
};

/// What can be seen of a draw, whatever else was set up on the way.
std::string Describe(const RecordedDraw& draw)
{
    const bool isTurned = draw.State(State::InverseWinding) != 0;
    const JxVec3 place = draw.world.GetRow(3);
    const bool isBlended = draw.State(State::AlphaBlend) != 0;
    std::ostringstream text;
    text << place.x << ' ' << place.y << ' ' << place.z << " corners " << draw.indexes.size() << " color "
         << draw.material.diffuse.r << " texture " << draw.textures[0] << " cull "
         << draw.State(State::CullMode) << isTurned << " lit " << draw.State(State::Lighting) << " blend "
         << (isBlended ? draw.State(State::SourceBlend) << 4 | draw.State(State::DestBlend) : 0) << " depth "
         << draw.State(State::DepthWrite) << draw.State(State::DepthFunction) << " z "
         << draw.projection[3][2];
    return text.str();
}

} // namespace

TEST_F(RenderContextTest, DrawsWhatTheCameraSees)
{
    RQXCamera* const camera = AttachCamera({5.0f, 0.0f, 0.0f});
    auto* const light = Create<RQXLight>(QXClassIds::Light);
    light->SetLightKind(QXLightDesc::Directional);
    view->AttachObject(light);
    QXMesh* const mesh = CreateTriangle(CreateMaterial({0.5f, 0.0f, 0.0f, 1.0f}));
    AddShape(mesh, {5.0f, 0.0f, 10.0f});
    AddShape(mesh, {5.0f, 0.0f, -10.0f}); // behind it

    const std::vector<RecordedDraw> draws = DrawFrame();
    ASSERT_EQ(draws.size(), 1u);
    EXPECT_EQ(draws[0].world.GetRow(3), (JxVec3{5.0f, 0.0f, 10.0f}));
    EXPECT_EQ(draws[0].view.GetRow(3), (JxVec3{-5.0f, 0.0f, 0.0f}));
    EXPECT_EQ(draws[0].projection, JxMat4::MakeProjection(1.5707964f, 2.0f, 1.0f, 4000.0f));
    EXPECT_EQ(draws[0].material.diffuse.r, 0.5f);
    EXPECT_EQ(draws[0].State(State::Lighting), 1u);
    const RasterizerRecorder& recorder = RasterizerRecorder::Instance();
    EXPECT_EQ(recorder.Count("EnableLight"), 1);
    const auto place = [&](const char* call) { return std::ranges::find(recorder.calls, call); };
    EXPECT_LT(place("ClearSurface"), place("BeginScene"));
    EXPECT_LT(place("BeginScene"), place("DrawPrimitive"));
    EXPECT_LT(place("EndScene"), place("Present"));
    EXPECT_EQ(view->GetRunningStatistics().drawnMeshes, 1);

    // The camera turns round.
    camera->RotateAround({0.0f, 1.0f, 0.0f}, 3.1415927f);
    const std::vector<RecordedDraw> behind = DrawFrame();
    ASSERT_EQ(behind.size(), 1u);
    EXPECT_EQ(behind[0].world.GetRow(3), (JxVec3{5.0f, 0.0f, -10.0f}));

    EXPECT_TRUE(DrawFrame(Options::Default | Options::Skip3d).empty());
    view->DetachObject(light);
    context->DestroyObject(camera);
    EXPECT_EQ(view->AttachedCamera(), nullptr);
    DrawFrame();
    EXPECT_EQ(recorder.Count("EnableLight"), 0);
}

TEST_F(RenderContextTest, BatchesShowTheSameAsSingleDraws)
{
    AttachCamera({});
    std::mt19937 random(7);
    const auto pick = [&](int count) { return static_cast<int>(random() % static_cast<unsigned>(count)); };
    std::vector<QXMaterial*> materials{nullptr};
    for (int i = 1; i < 6; ++i) {
        QXMaterial* const material = CreateMaterial({0.125f * static_cast<float>(i), 0.0f, 0.0f, 1.0f});
        material->SetTwoSided(i % 2 == 0);
        material->SetDepthWrite(i != 3);
        if (i > 3) {
            auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
            texture->Create(4, 4, 32, 0);
            material->SetMainTexture(texture);
        }
        if (i == 5) {
            material->SetAlphaBlend(true);
            material->SetSourceBlend(QXBlendFactor::SourceAlpha);
            material->SetDestBlend(QXBlendFactor::InverseSourceAlpha);
        }
        materials.push_back(material);
    }
    std::vector<QXMesh*> meshes;
    for (int i = 0; i < 12; ++i) {
        QXMesh* const mesh = CreateTriangle(materials[static_cast<std::size_t>(pick(6))]);
        if (i % 3 == 0) {
            const int channel = mesh->AddChannel(materials[static_cast<std::size_t>(1 + pick(4))], true);
            mesh->SetChannelSourceBlend(channel, QXBlendFactor::One);
            mesh->SetChannelDestBlend(channel, QXBlendFactor::One);
        }
        meshes.push_back(mesh);
    }
    for (int i = 0; i < 60; ++i) {
        RQX3dEntity* const entity =
            AddShape(meshes[static_cast<std::size_t>(pick(12))],
                     {static_cast<float>(pick(40) - 20), static_cast<float>(i) * 0.125f, 30.0f});
        entity->SetDrawOrder(pick(3));
        if (pick(4) == 0)
            entity->SetScaling({-1.0f, 1.0f, 1.0f});
    }

    int materialChanges = 0;
    const auto draw = [&](bool batching) {
        Write("QX2_3D/BatchingDisable", !batching);
        std::vector<std::string> seen;
        materialChanges = 0;
        float color = -1.0f;
        for (const RecordedDraw& one : DrawFrame()) {
            seen.push_back(Describe(one));
            materialChanges += std::exchange(color, one.material.diffuse.r) != one.material.diffuse.r;
        }
        EXPECT_GE(seen.size(), 60u);
        std::ranges::sort(seen);
        return seen;
    };
    const std::vector<std::string> single = draw(false);
    const int singleChanges = materialChanges;
    EXPECT_EQ(draw(true), single);
    EXPECT_EQ(draw(true), single) << "nothing is left of the last frame";
    EXPECT_LT(materialChanges, singleChanges / 2);
}

TEST_F(RenderContextTest, FollowsItsWindow)
{
    JxRect rect;
    view->GetWindowRectangle(rect, true);
    EXPECT_EQ(rect, (JxRect{30.0f, 40.0f, 230.0f, 140.0f}));
    EXPECT_EQ(view->ResizeWindow(10, 20, 300, 200), 0);
    view->GetWindowRectangle(rect, false);
    EXPECT_EQ(rect, (JxRect{10.0f, 20.0f, 310.0f, 220.0f}));
    EXPECT_EQ(view->ResizeWindow(0, 0, 0, 7), 0);
    EXPECT_EQ(view->GetWidth(), 200) << "the window's own";
    EXPECT_EQ(view->GetHeight(), 100);
    RasterizerRecorder::Instance().refused = {"ResizeSurface"};
    EXPECT_EQ(view->ResizeWindow(0, 0, 9, 9), -6);

    // A camera of other proportions gets bars above and below.
    AttachCamera({})->SetAspect(4, 1);
    view->ResizeWindow(0, 0, 800, 600);
    DrawFrame();
    view->GetViewRectangle(rect);
    EXPECT_EQ(rect, (JxRect{0.0f, 200.0f, 800.0f, 400.0f}));
}

TEST_F(RenderContextTest, FillsTheScreenAndReturns)
{
    SystemWindow desktop{nullptr, 100, 100, 1000, 1000, nullptr};
    window.parent = &desktop;
    EXPECT_EQ(view->EnterFullScreen(640, 480, 32, 0, 60), 0);
    EXPECT_TRUE(view->IsFullScreen());
    EXPECT_EQ(view->GetWidth(), 640);
    EXPECT_EQ(window.parent, nullptr);
    EXPECT_EQ(view->EnterFullScreen(640, 480, 32, 0, 60), -58);
    EXPECT_EQ(view->ResizeWindow(0, 0, 9, 9), -58);

    const auto expectWindow = [&] {
        EXPECT_FALSE(view->IsFullScreen());
        EXPECT_EQ(window.parent, &desktop);
        EXPECT_EQ(window.x, 30);
        EXPECT_EQ(window.width, 200);
        EXPECT_EQ(view->GetWidth(), 200);
        DrawFrame();
    };
    EXPECT_EQ(view->LeaveFullScreen(), 0);
    expectWindow();
    EXPECT_EQ(view->EnterFullScreen(640, 480, 32, 7, 60), -14) << "there is no such driver";
    expectWindow();
}

TEST_F(RenderContextTest, DrawsNothingWithoutASurface)
{
    EXPECT_TRUE(view->SwitchDriver(-1));
    EXPECT_FALSE(view->SwitchDriver(0)) << "it is that already";
    RasterizerRecorder::Instance().refused = {"OpenSurface"};
    EXPECT_FALSE(view->SwitchDriver(-1));
    EXPECT_EQ(view->GetRasterizerContext(), nullptr);
    EXPECT_EQ(view->RenderFrame(0), -18);
    EXPECT_EQ(view->ClearBuffers(0, 0), -18);
    EXPECT_EQ(view->PaintScene(0), -18);
    EXPECT_EQ(view->BackToFront(0), -18);
    EXPECT_EQ(view->ResizeWindow(0, 0, 9, 9), -18);
    RasterizerRecorder::Instance().refused.clear();
    EXPECT_EQ(view->ResizeWindow(0, 0, 9, 9), 0);
    EXPECT_EQ(view->GetWidth(), 9);
    view->SetRenderingEnabled(false);
    EXPECT_EQ(view->RenderFrame(0), -19);
}

TEST_F(RenderContextTest, ShowsObjectsOnceAndForgetsThem)
{
    auto* const sprite = Create<RQX2dEntity>(QXClassIds::Entity2d);
    sprite->SetBackLayer(true);
    view->AttachObject(sprite);
    view->AttachObject(sprite);
    EXPECT_EQ(view->List2dObjects().Count(), 1);
    EXPECT_EQ(manager->Get2dRoot(true)->ChildAt2D(0), sprite);
    RQX3dEntity* const parent = CreateEntity();
    RQX3dEntity* const child = CreateEntity();
    child->AttachToParent(parent);
    view->AttachObjectTree(parent);
    EXPECT_TRUE(view->ContainsObject(child));
    EXPECT_TRUE(view->ReferencesObject(child, QXClassIds::Entity3d));

    // Another render context goes on showing what this one lets go.
    RQXRenderContext* const other = Open();
    other->AttachObject(sprite);
    view->Reset();
    EXPECT_FALSE(view->ContainsObject(child));
    EXPECT_EQ(view->List2dObjects().Count(), 1);
    other->DetachObject(sprite);
    EXPECT_EQ(view->List2dObjects().Count(), 0);

    view->AttachObject(child);
    context->DestroyObject(child);
    EXPECT_FALSE(view->ReferencesObject(child, QXClassIds::Entity3d));
    view->AttachObject(parent);
    context->ClearAll();
    DrawFrame();
    EXPECT_EQ(manager->DestroyRenderContext(other), 0);
}

TEST_F(RenderContextTest, ClearsWithTheBackgroundOfTheScene)
{
    QXMaterial* const background = view->GetBackgroundMaterial();
    background->SetDiffuse({1.0f, 0.0f, 0.0f, 1.0f});
    RasterizerRecorder& recorder = RasterizerRecorder::Instance();
    EXPECT_EQ(view->ClearBuffers(Options::ClearAll, 5), 0);
    EXPECT_EQ(recorder.Count("ClearSurface"), 1);
    EXPECT_EQ(view->GetUsedStencilBits(), 5u);
    EXPECT_EQ(view->FindFreeStencilBit(), 1);
    view->ReserveStencilBits(0xFF);
    EXPECT_EQ(view->FindFreeStencilBit(), -1);

    auto* const texture = Create<RQXTexture>(QXClassIds::Texture);
    texture->Create(4, 4, 32, 0);
    background->SetMainTexture(texture);
    recorder.calls.clear();
    EXPECT_EQ(view->ClearBuffers(Options::ClearColor, 0), 0);
    EXPECT_EQ(recorder.Count("ClearSurface"), 0) << "the picture covers everything";
    ASSERT_EQ(recorder.draws.size(), 1u);
    EXPECT_EQ(recorder.draws[0].vertices[2].position, (JxVec4{200.0f, 100.0f, 0.0f, 1.0f}));
    EXPECT_EQ(recorder.draws[0].vertices[2].coordinates[0], (JxVec2{1.125f, 1.125f}));
}

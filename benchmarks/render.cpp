/*
 * Measures work of the render engine against simpler code or a different way to do the same:
 * vertex transforms and buffer objects on a null rasterizer, culling and depth sorting on a scene
 * graph of plain boxes, and whole frames with and without batching. Scene stands in for the
 * engine's drawing side: its root node walks the entities and calls back into DrawEntity, which
 * just counts. Set-up stays outside the callables given to MeasureAgainst, and counters for drawn
 * entities, states and allocations are taken from separate frames before it runs.
 */
#include "benchmarks/Allocations.h"
#include "benchmarks/Ratio.h"
#include "benchmarks/StartedEngine.h"

#include "Sources/managers/QXVariableManager.h"
#include "entities/RQX3dEntity.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/QXMesh.h"
#include "mathlib/math/JxTransform.h"
#include "platform/system/SystemWindow.h"
#include "render/QXRenderEngine.h"
#include "render/RQXRenderContext.h"
#include "render/rasterizer/QXNullRasterizer.h"
#include "render/rasterizer/QXRasterizer.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/scene/SceneDrawing.h"
#include "tests/support/FakeRenderContext.h"

#include <memory>
#include <random>
#include <vector>

namespace {

/// A million points to the screen with their clip flags, against a plain loop that multiplies each point.
void TransformVerticesToScreen(benchmark::State& state)
{
    constexpr int MeshCount = 1000;
    constexpr int VertexCount = 1000;
    QXRasterizer* const rasterizer = QXStartNullRasterizer(nullptr, nullptr);
    QXRasterizerContext& context = *rasterizer->DriverAt(0)->MakeContext();
    const QXViewport viewport{0, 0, 640, 480, 0.0f, 1.0f};
    const JxMat4 projection = JxMat4::MakeProjection(1.0f, 1.3f, 1.0f, 100.0f);
    context.ApplyViewport(viewport);
    // Nothing but the viewport and the projection is set, the same two steps that the plain loop
    // does by hand.
    context.SetTransform(QXTransformKind::Projection, projection);

    const std::vector<JxVec3> points(VertexCount, JxVec3{1, 2, 3});
    std::vector<JxVec4> screen(VertexCount);
    std::vector<std::uint32_t> clipFlags(VertexCount);
    const auto forEachMesh = [](const auto& transform) {
        for (int mesh = 0; mesh < MeshCount; ++mesh) {
            transform();
            // Makes the compiler assume that memory is read here, so that it can't drop repeats
            // over the same points.
            benchmark::ClobberMemory();
        }
    };
    const auto plain = [&] {
        for (int i = 0; i < VertexCount; ++i) {
            JxVec4 p;
            JxTransformPointToVec4(p, projection, points[i]);
            clipFlags[i] = JxGetClipFlags(p);
            const float rhw = 1.0f / p.w;
            // Half of 640 by 480 scales and centres the point, with y turned around because screen
            // rows count downwards: x / w = 0.5 gives 480 and y / w = 0.5 gives 120. The
            // viewport's depth range of 0 to 1 leaves z / w as it is.
            screen[i] = {320.0f + 320.0f * p.x * rhw, 240.0f - 240.0f * p.y * rhw, p.z * rhw, rhw};
        }
    };
    const auto ours = [&] {
        QXTransformVerticesData request;
        request.positions = {points.data(), sizeof(JxVec3)};
        request.screenPositions = {screen.data(), sizeof(JxVec4)};
        request.clipFlags = clipFlags.data();
        context.TransformVertices(VertexCount, request);
    };
    MeasureAgainst(
        state, [&] { forEachMesh(plain); }, [&] { forEachMesh(ours); });
    QXCloseNullRasterizer(rasterizer);
}
BENCHMARK(TransformVerticesToScreen)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Buffers of a scene's meshes made and deleted again, against allocating as many blocks.
void MakeSharedBuffers(benchmark::State& state)
{
    constexpr int BufferCount = 10000;
    constexpr int VertexCount = 500;
    QXRasterizer* const rasterizer = QXStartNullRasterizer(nullptr, nullptr);
    QXRasterizerContext& context = *rasterizer->DriverAt(0)->MakeContext();
    std::vector<int> indexes(BufferCount);
    // The indexes are allocated once, outside the measured work. Each run can use them again,
    // since it deletes every object that it made.
    for (int& index : indexes)
        index = rasterizer->AllocateObjectIndex(QXRasterizerObjectKind::SharedVertexBuffer, true);

    QXSharedVBDesc wanted;
    wanted.flags = QXRasterizerObjectFlags::Exists | QXRasterizerObjectFlags::Buffer;
    wanted.format = QXVertexFormatBits::Position3;
    wanted.vertexSize = 12;
    wanted.vertexCount = VertexCount;
    const auto ours = [&] {
        for (const int index : indexes)
            context.MakeObject(index, QXRasterizerObjectKind::SharedVertexBuffer, &wanted);
        // A second loop, so that all 10,000 buffers exist at the same time, as the blocks of the
        // baseline do.
        for (const int index : indexes)
            context.DeleteObject(index, QXRasterizerObjectKind::SharedVertexBuffer);
    };
    const auto blocks = [&] {
        std::vector<std::unique_ptr<float[]>> made(BufferCount);
        // Each block has 3 * 500 floats or 6,000 bytes, the same as 500 vertices of 12 bytes. The
        // floats stay uninitialized, so the baseline doesn't pay for filling them.
        for (auto& block : made)
            block = std::make_unique_for_overwrite<float[]>(3 * VertexCount);
        benchmark::DoNotOptimize(made.data());
    };
    MeasureAgainst(state, blocks, ours);
    QXCloseNullRasterizer(rasterizer);
}
BENCHMARK(MakeSharedBuffers)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Something with a box of size 2 that takes no time to draw.
class BoxEntity final : public RQX3dEntity
{
public:
    explicit BoxEntity(const JxVec3& location, bool blended = false) : RQX3dEntity(nullptr), blended(blended)
    {
        const JxBox box{{1.0f, 1.0f, 1.0f}, {-1.0f, -1.0f, -1.0f}};
        // The entity has no mesh that could give it an extent, so the box is set by hand.
        ForceBox(&box, true);
        SetLocation(location);
        GetNode().SetRenderMask(1);
    }

    bool WantsDrawing() const override { return true; }
    bool NeedsBlending() const override { return blended; }
    bool Draw(QXRenderContext*, std::uint32_t) override { return true; }

private:
    const bool blended;
};

/// The scene graph and a view along z from the origin.
class Scene : public SceneDrawing
{
public:
    Scene() : view(*static_cast<RQXRenderManager*>(QXGetRenderManager(engine.context)))
    {
        renderContext = &view;
        view.rasterizerContext->SetTransform(QXTransformKind::Projection,
                                             JxMat4::MakeProjection(1.0f, 1.3f, 1.0f, 1000.0f));
    }

    // Adds up over all frames; nothing here sets it back.
    void DrawEntity(RQX3dEntity&, std::uint32_t) override { ++drawnCount; }
    void NarrowView(const JxRect&) override {}
    void RestoreView() override {}

    // Entities without a parent have their node put under this scene's own root. The scene owns
    // them, and the returned reference stays valid while the vector grows, because the vector
    // holds pointers.
    BoxEntity& Add(const JxVec3& location, RQX3dEntity* parent, bool blended = false)
    {
        BoxEntity& entity = *entities.emplace_back(std::make_unique<BoxEntity>(location, blended));
        if (parent != nullptr)
            entity.AttachToParent(parent);
        else
            root.AddChild(entity.GetNode());
        return entity;
    }

    void DrawFrame()
    {
        root.TraverseAndCull(*this, 0);
        root.DrawTransparentList(*this, 0);
    }

    /// Turns the view around the y axis.
    void DrawFrameFrom(float angle, const JxVec3& eye)
    {
        // The camera matrix is a turn with the eye in its position row, and its inverse takes
        // world points into the view. The viewpoint has to change along with that matrix, before
        // the frame is drawn.
        JxMat4 camera;
        JxMatrixFromAxisAngle(camera, JxAxisY, angle);
        camera.SetRow(3, eye);
        JxMat4 toView;
        JxInvertMatrix(toView, camera);
        view.rasterizerContext->SetTransform(QXTransformKind::View, toView);
        viewpoint = eye;
        DrawFrame();
    }

    // Members are built in this order and destroyed in reverse: the view needs the engine's
    // context, and the entities have to go before the root that their nodes hang on.
    StartedEngine engine{&RegisterRenderEngine};
    FakeRenderContext view;
    RenderRootNode root;
    std::vector<std::unique_ptr<BoxEntity>> entities;
    int drawnCount = 0;
};

/// A frame over 100,000 entities in three levels, of which one in twenty is in view, against a look at the
/// box of each.
void WalkSceneGraph(benchmark::State& state)
{
    Scene scene;
    // Each town brings 1 + 10 + 10 * 99 = 1,001 entities, which makes 100,100 in all. Towns 0, 20,
    // 40, 60 and 80 get z = 500, in front of the viewer; the others get -500, behind it.
    for (int i = 0; i < 100; ++i) {
        const float z = i % 20 == 0 ? 500.0f : -500.0f;
        BoxEntity& town = scene.Add({0.0f, 0.0f, z}, nullptr);
        for (int j = 0; j < 10; ++j) {
            BoxEntity& house = scene.Add({static_cast<float>(j), 0.0f, z}, &town);
            for (int k = 0; k < 99; ++k)
                scene.Add({static_cast<float>(j), static_cast<float>(k), z}, &house);
        }
    }
    const auto frame = [&] { scene.DrawFrame(); };
    // The drawn count is read after exactly one frame, since it adds up. The allocations are then
    // those of a later frame, without what just the first one has to set up.
    frame();
    state.counters["drawn"] = scene.drawnCount;
    state.counters["allocations"] = static_cast<double>(CountAllocations(frame));
    MeasureAgainst(
        state,
        [&] {
            int seen = 0;
            // Looks at every box by itself, while the frame can use the hierarchy.
            for (const auto& entity : scene.entities)
                seen += scene.view.rasterizerContext->ComputeBoxVisibility(
                            entity->GetOwnWorldBox(), true, nullptr) != QXBoxVisibility::Outside;
            benchmark::DoNotOptimize(seen);
        },
        frame);
}
BENCHMARK(WalkSceneGraph)->UseManualTime()->Unit(benchmark::kMillisecond);

/// 5,000 blended entities seen from a little further on, against a look from the other side, which turns
/// their order around.
void SortBlendedEntities(benchmark::State& state)
{
    Scene scene;
    // The fixed seed gives the same places on each run.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> place(-100.0f, 100.0f);
    for (int i = 0; i < 5000; ++i)
        scene.Add({place(random), place(random), place(random)}, nullptr, true);
    constexpr float halfTurn = 3.14159265f;
    MeasureAgainst(
        state,
        [&] {
            // From z = 400 with half a turn the viewer looks back at the same cloud, which lies
            // within 100 of the origin on each axis, so near and far change places.
            scene.DrawFrameFrom(halfTurn, {0.0f, 0.0f, 400.0f});
        },
        [&] {
            scene.DrawFrameFrom(0.0f, {1.0f, 0.0f, -399.0f});
        },
        [&] {
            // This viewpoint is one unit in x and one in z away from that of the callable before
            // it, so the depth order differs little between the two.
            scene.DrawFrameFrom(0.0f, {0.0f, 0.0f, -400.0f});
        });
}
BENCHMARK(SortBlendedEntities)->UseManualTime()->Unit(benchmark::kMillisecond);

/// A frame with 10,000 entities of 50 materials, drawn by material, against one that draws them one by one.
void DrawFrameInBatches(benchmark::State& state)
{
    constexpr int EntityCount = 10000;
    constexpr int MaterialCount = 50;
    const StartedEngine engine{&RegisterRenderEngine};
    QXEngineContext& context = *engine.context;
    // T follows from the pointer that is passed in. The cast is unchecked, so the class id has to
    // fit that type.
    const auto create = [&]<class T>(T*& object, QXClassId classId) {
        object = static_cast<T*>(context.CreateObject(classId, nullptr, 0));
    };
    SystemWindow window{nullptr, 0, 0, 640, 480, nullptr};
    auto& view = static_cast<RQXRenderContext&>(
        *static_cast<RQXRenderManager*>(QXGetRenderManager(&context))->MakeRenderContext(&window, 0));

    std::vector<QXMesh*> meshes(MaterialCount);
    for (QXMesh*& mesh : meshes) {
        QXMaterial* material = nullptr;
        create(material, QXClassIds::Material);
        create(mesh, QXClassIds::Mesh);
        mesh->SetVertexCount(3);
        mesh->SetVertexPosition(1, {0.0f, 1.0f, 0.0f});
        mesh->SetVertexPosition(2, {1.0f, 0.0f, 0.0f});
        mesh->SetFaceCount(1);
        mesh->SetFaceVertexIndices(0, 0, 1, 2);
        mesh->SetFaceMaterial(0, material);
    }
    // Fills a grid of 100 by 100 at z = 200. Entity 1234 gets mesh 34 and the place (-16, -38).
    // Entities that follow each other differ in material, so drawing them in this order gains
    // nothing from the one before.
    for (int i = 0; i < EntityCount; ++i) {
        RQX3dEntity* entity = nullptr;
        create(entity, QXClassIds::Entity3d);
        entity->SelectMesh(meshes[static_cast<std::size_t>(i % MaterialCount)]);
        entity->SetLocationXYZ(static_cast<float>(i % 100 - 50), static_cast<float>(i / 100 - 50), 200.0f);
        view.AttachObject(entity);
    }

    QXStateCache& states = view.RasterizerContext()->GetStateCache();
    const auto draw = [&](bool inBatches) {
        // The variable turns batching off, hence the negation. The counts are reset right before
        // the frame, so GetPassedCount afterwards covers that frame alone.
        context.GetVariableManager()->SetIntValue("QX2_3D/BatchingDisable", !inBatches);
        states.ResetCounts();
        view.RenderFrame(QXRenderOptions::Default);
    };
    const auto single = [&] { draw(false); };
    const auto batched = [&] { draw(true); };
    single();
    state.counters["states one by one"] = states.GetPassedCount();
    batched();
    state.counters["states"] = states.GetPassedCount();
    state.counters["allocations"] = static_cast<double>(CountAllocations(batched));
    MeasureAgainst(state, single, batched);
}
BENCHMARK(DrawFrameInBatches)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

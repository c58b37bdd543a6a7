#include "benchmarks/Ratio.h"

#include "mathlib/JxTransform.h"
#include "render/rasterizer/QXNullRasterizer.h"
#include "render/rasterizer/QXRasterizer.h"
#include "render/rasterizer/QXRasterizerContext.h"
#include "render/rasterizer/QXRasterizerDriver.h"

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
    context.SetTransform(QXTransformKind::Projection, projection);

    const std::vector<JxVec3> points(VertexCount, JxVec3{1, 2, 3});
    std::vector<JxVec4> screen(VertexCount);
    std::vector<std::uint32_t> clipFlags(VertexCount);
    const auto forEachMesh = [](const auto& transform) {
        for (int mesh = 0; mesh < MeshCount; ++mesh) {
            transform();
            benchmark::ClobberMemory();
        }
    };
    const auto plain = [&] {
        for (int i = 0; i < VertexCount; ++i) {
            JxVec4 p;
            JxTransformPointToVec4(p, projection, points[i]);
            clipFlags[i] = JxGetClipFlags(p);
            const float rhw = 1.0f / p.w;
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
        for (const int index : indexes)
            context.DeleteObject(index, QXRasterizerObjectKind::SharedVertexBuffer);
    };
    const auto blocks = [&] {
        std::vector<std::unique_ptr<float[]>> made(BufferCount);
        for (auto& block : made)
            block = std::make_unique_for_overwrite<float[]>(3 * VertexCount);
        benchmark::DoNotOptimize(made.data());
    };
    MeasureAgainst(state, blocks, ours);
    QXCloseNullRasterizer(rasterizer);
}
BENCHMARK(MakeSharedBuffers)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

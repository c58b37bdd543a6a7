#include "benchmarks/Ratio.h"

#include "Sources/QXChunk.h"
#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "entities/RenderClasses.h"
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/optimize/TriangleStripBuilder.h"
#include "geometry/optimize/VertexCacheOptimizer.h"
#include "mathlib/JxIntersect.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <cstring>
#include <malloc.h>
#include <memory>
#include <new>
#include <random>
#include <vector>

static std::int64_t allocationCount = 0;
static std::size_t usedBytes = 0;
static std::size_t mostBytes = 0;

// Not inlined: the compiler would take malloc and delete for a mismatch.
[[gnu::noinline]] void* operator new(std::size_t size)
{
    ++allocationCount;
    void* const block = std::malloc(size);
    if (block == nullptr)
        throw std::bad_alloc();
    usedBytes += malloc_usable_size(block);
    mostBytes = std::max(mostBytes, usedBytes);
    return block;
}
[[gnu::noinline]] void operator delete(void* block) noexcept
{
    usedBytes -= malloc_usable_size(block);
    std::free(block);
}
[[gnu::noinline]] void operator delete(void* block, std::size_t) noexcept
{
    operator delete(block);
}

namespace {

/// 200,000 triangles.
constexpr int Columns = 400;
constexpr int Rows = 250;
constexpr int VertexCount = (Columns + 1) * (Rows + 1);
constexpr int FaceCount = 2 * Columns * Rows;
constexpr int MaterialCount = 16;

constexpr std::uint32_t WholeState = 0x1FFF000;

JxVec3 PositionAt(int vertex)
{
    const auto x = static_cast<float>(vertex % (Columns + 1));
    const auto y = static_cast<float>(vertex / (Columns + 1));
    return {x, y, 0.01f * x * y};
}

/// The three vertices of a face, in the order of the grid.
struct Corners
{
    int a, b, c;
};
Corners CornersOf(int face)
{
    const int corner = face / 2 / Columns * (Columns + 1) + face / 2 % Columns;
    return face % 2 == 0 ? Corners{corner, corner + 1, corner + Columns + 1}
                         : Corners{corner + 1, corner + Columns + 2, corner + Columns + 1};
}

/// The most memory that a piece of work takes on top of what there is.
template <class Work>
double PeakMegabytes(const Work& work)
{
    const std::size_t before = mostBytes = usedBytes;
    work();
    return static_cast<double>(mostBytes - before) / 1e6;
}

class Engine
{
public:
    Engine()
    {
        QXStartEngine(nullptr);
        RQXRegisterRenderClasses();
        QXNewContext(context, nullptr, nullptr);
        QXSelectGeometryKernels();
        for (QXMaterial*& material : materials)
            material = Create<QXMaterial>(QXClassIds::Material);
    }
    ~Engine()
    {
        QXDeleteContext(context);
        QXStopEngine();
    }

    template <class T>
    T* Create(QXClassId id)
    {
        return static_cast<T*>(context->CreateObject(id));
    }

    /// Fills a mesh call by call, as an export does it.
    QXMesh* CreateFilled()
    {
        QXMesh& mesh = *Create<QXMesh>(QXClassIds::Mesh);
        mesh.SetVertexCount(VertexCount);
        mesh.SetFaceCount(FaceCount);
        for (int i = 0; i < VertexCount; ++i) {
            mesh.SetVertexPosition(i, PositionAt(i));
            mesh.SetVertexColor(i, 0xFFFFFFFF);
            mesh.SetVertexSpecularColor(i, 0);
            mesh.SetVertexNormal(i, JxAxisZ);
            mesh.SetVertexUV(i, 0.5f, 0.5f);
        }
        for (int face = 0; face < FaceCount; ++face) {
            const Corners corners = CornersOf(face);
            mesh.SetFaceVertexIndices(face, corners.a, corners.b, corners.c);
            mesh.SetFaceMaterial(face, materials[face * MaterialCount / FaceCount]);
        }
        return &mesh;
    }

    QXEngineContext* context = nullptr;
    QXMaterial* materials[MaterialCount] = {};
};

/// A mesh filled by its setters, against plain arrays of the same records.
void FillMesh(benchmark::State& state)
{
    Engine engine;
    const auto arrays = [] {
        std::vector<QXMeshVertex> vertices(VertexCount);
        std::vector<QXVertexColorPair> colors(VertexCount);
        std::vector<QXMeshFace> faces(FaceCount);
        std::vector<std::uint32_t> indices(3 * FaceCount);
        for (int i = 0; i < VertexCount; ++i) {
            vertices[i] = {PositionAt(i), JxAxisZ, {0.5f, 0.5f}};
            colors[i] = {0xFFFFFFFF, 0};
        }
        for (int face = 0; face < FaceCount; ++face) {
            const Corners corners = CornersOf(face);
            const std::uint32_t index[] = {static_cast<std::uint32_t>(corners.a),
                                           static_cast<std::uint32_t>(corners.b),
                                           static_cast<std::uint32_t>(corners.c)};
            std::copy_n(index, 3, &indices[3 * face]);
            faces[face].group = static_cast<std::uint16_t>(1 + face * MaterialCount / FaceCount);
        }
        benchmark::DoNotOptimize(vertices.data());
        benchmark::DoNotOptimize(indices.data());
        benchmark::DoNotOptimize(faces.data());
        benchmark::DoNotOptimize(colors.data());
    };
    const auto ours = [&] { engine.context->DestroyObject(engine.CreateFilled()); };
    const std::int64_t before = allocationCount;
    state.counters["peak MB"] = PeakMegabytes(ours);
    state.counters["allocations"] = static_cast<double>(allocationCount - before);
    state.counters["baseline's"] = PeakMegabytes(arrays);
    MeasureAgainst(state, arrays, ours);
}
BENCHMARK(FillMesh)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Normals of faces and vertices, by the loops for this processor against the plain ones.
void BuildNormals(benchmark::State& state)
{
    Engine engine;
    QXMesh* const mesh = engine.CreateFilled();
    const auto buildWith = [&](const GeometryKernelTable& table) {
        return [&] {
            QXSelectGeometryKernels(table);
            mesh->BuildNormals();
        };
    };
    MeasureAgainst(state, buildWith(PlainGeometryKernels), buildWith(SseGeometryKernels));
}
BENCHMARK(BuildNormals)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Faces sorted by material and their triangles put in order, against a std::sort of the faces by material.
void BuildGroups(benchmark::State& state)
{
    Engine engine;
    auto* const mesh = static_cast<RQXMesh*>(engine.CreateFilled());
    const auto sort = [&] {
        std::vector<std::pair<QXMaterial*, int>> faces(FaceCount);
        for (int face = 0; face < FaceCount; ++face)
            faces[face] = {mesh->GetFaceMaterial(face), face};
        std::sort(faces.begin(), faces.end());
        benchmark::DoNotOptimize(faces.data());
    };
    const std::int64_t before = allocationCount;
    state.counters["peak MB"] = PeakMegabytes([&] { mesh->BuildMaterialGroups(); });
    state.counters["allocations"] = static_cast<double>(allocationCount - before);
    MeasureAgainst(state, sort, [&] { mesh->BuildMaterialGroups(); });
}
BENCHMARK(BuildGroups)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Measures work with the state of a mesh against a copy of its bytes.
template <class Work>
void MeasureAgainstCopy(benchmark::State& state, const QXChunk& chunk, const Work& work)
{
    const auto size = static_cast<std::size_t>(chunk.PayloadSize());
    state.counters["MB"] = static_cast<double>(size) / 1e6;
    state.counters["peak MB"] = PeakMegabytes(work);
    const auto copy = [&] {
        const auto bytes = std::make_unique_for_overwrite<std::uint8_t[]>(size);
        std::memcpy(bytes.get(), chunk.Words(), size);
        benchmark::DoNotOptimize(bytes.get());
    };
    MeasureAgainst(state, copy, work);
}

void SaveMesh(benchmark::State& state)
{
    Engine engine;
    QXMesh* const mesh = engine.CreateFilled();
    mesh->GetMaterialCount();
    MeasureAgainstCopy(state, *mesh->SaveState(nullptr, WholeState),
                       [&] { mesh->SaveState(nullptr, WholeState); });
}
BENCHMARK(SaveMesh)->UseManualTime()->Unit(benchmark::kMillisecond);

void LoadMesh(benchmark::State& state)
{
    Engine engine;
    QXMesh* const mesh = engine.CreateFilled();
    mesh->GetMaterialCount();
    const std::unique_ptr<QXChunk> chunk = mesh->SaveState(nullptr, WholeState);
    MeasureAgainstCopy(state, *chunk, [&] {
        QXMesh* const loaded = engine.Create<QXMesh>(QXClassIds::Mesh);
        loaded->LoadState(chunk.get(), nullptr);
        engine.context->DestroyObject(loaded);
    });
}
BENCHMARK(LoadMesh)->UseManualTime()->Unit(benchmark::kMillisecond);

/// One ray against all faces, with the look at the sides of the vertices against a plain test of each face.
void IntersectRay(benchmark::State& state)
{
    Engine engine;
    QXMesh* const mesh = engine.CreateFilled();
    const JxRay ray{{200.3f, 120.4f, 900.0f}, {0.1f, 0.1f, -1.0f}};
    const auto plain = [&] {
        const std::uint32_t* index = mesh->GetFaceIndexArray();
        const QXVertexArray<JxVec3> positions = mesh->GetPositionArray();
        const QXMeshFace* const faces = mesh->GetFaceRecordArray();
        int hits = 0;
        for (int face = 0; face < FaceCount; ++face, index += 3) {
            JxVec3 point;
            float distance = 0;
            int axis1 = 0, axis2 = 0;
            hits += JxIntersectRayFaceFront(ray, positions[static_cast<int>(index[0])],
                                            positions[static_cast<int>(index[1])],
                                            positions[static_cast<int>(index[2])], faces[face].normal, point,
                                            distance, axis1, axis2) != 0;
        }
        benchmark::DoNotOptimize(hits);
    };
    MeasureAgainst(state, plain, [&] {
        QXRayHit hit;
        benchmark::DoNotOptimize(QXIntersectRayMesh(*mesh, ray, 0, &hit));
    });
}
BENCHMARK(IntersectRay)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Vertices that a cache of 16 has to take in for each triangle.
double MissesPerTriangle(const JxArray<std::uint16_t>& indices)
{
    std::vector<int> cache;
    int misses = 0;
    for (std::uint16_t vertex : indices) {
        if (std::find(cache.begin(), cache.end(), vertex) != cache.end())
            continue;
        if (cache.size() == 16)
            cache.erase(cache.begin());
        cache.push_back(vertex);
        ++misses;
    }
    return 3.0 * misses / indices.Count();
}

/// About as many triangles as are put in order at all, in the order of a grid or in none.
std::vector<std::array<std::uint16_t, 3>> MakeTriangles(bool shuffled)
{
    constexpr int width = 87;
    std::vector<std::array<std::uint16_t, 3>> triangles;
    for (int i = 0; triangles.size() < 15000; ++i) {
        const int corner = i / (width - 1) * width + i % (width - 1);
        const auto at = [&](int offset) { return static_cast<std::uint16_t>(corner + offset); };
        triangles.push_back({at(0), at(1), at(width)});
        triangles.push_back({at(1), at(width + 1), at(width)});
    }
    if (shuffled)
        std::shuffle(triangles.begin(), triangles.end(), std::mt19937(1));
    return triangles;
}

JxArray<std::uint16_t> IndicesOf(const std::vector<std::array<std::uint16_t, 3>>& triangles)
{
    JxArray<std::uint16_t> indices;
    for (const auto& triangle : triangles)
        for (std::uint16_t vertex : triangle)
            indices.PushBack(vertex);
    return indices;
}

/// The baseline sorts the triangles by their vertices.
void OrderForVertexCache(benchmark::State& state)
{
    const auto triangles = MakeTriangles(state.range(0) != 0);
    const JxArray<std::uint16_t> source = IndicesOf(triangles);
    VertexCacheOptimizer optimizer;
    JxArray<std::uint16_t> ordered;
    MeasureAgainst(
        state,
        [&] {
            auto sorted = triangles;
            std::sort(sorted.begin(), sorted.end());
            benchmark::DoNotOptimize(sorted.data());
        },
        [&] {
            ordered = source;
            optimizer.Optimize(VertexCacheOptimizer::MaxVertices, ordered, 16);
        });
    state.counters["misses before"] = MissesPerTriangle(source);
    state.counters["misses"] = MissesPerTriangle(ordered);
}
BENCHMARK(OrderForVertexCache)
    ->ArgName("shuffled")
    ->Arg(0)
    ->Arg(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

/// The same baseline.
void MakeStrips(benchmark::State& state)
{
    const auto triangles = MakeTriangles(state.range(0) != 0);
    const JxArray<std::uint16_t> source = IndicesOf(triangles);
    TriangleStripBuilder builder;
    JxArray<std::uint16_t> strip;
    MeasureAgainst(
        state,
        [&] {
            auto sorted = triangles;
            std::sort(sorted.begin(), sorted.end());
            benchmark::DoNotOptimize(sorted.data());
        },
        [&] { strip = builder.Build(source); });
    state.counters["indices per triangle"] =
        static_cast<double>(strip.Count()) / static_cast<double>(triangles.size());
}
BENCHMARK(MakeStrips)->ArgName("shuffled")->Arg(0)->Arg(1)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

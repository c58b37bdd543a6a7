/*
 * Times mesh operations on a generated grid against plain arrays, sorts, byte copies or simple
 * loops: filling, normals, material groups, splitting and merging vertices, tangents, saving,
 * loading and ray tests. Grid computes positions, corners and materials from an index alone, so
 * Engine::CreateFilled and Arrays can produce matching data independently. An Engine holds the
 * context in which the meshes are created and the materials that their faces use. Vertex cache
 * order and triangle strips are measured without meshes, on index lists made from MakeTriangles.
 */
#include "benchmarks/Allocations.h"
#include "benchmarks/Ratio.h"

#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "Sources/files/QXChunk.h"
#include "entities/RenderClasses.h"
#include "geometry/kernels/GeometryKernels.h"
#include "geometry/material/QXMaterial.h"
#include "geometry/mesh/RQXMesh.h"
#include "geometry/optimize/TriangleStripBuilder.h"
#include "geometry/optimize/VertexCacheOptimizer.h"
#include "mathlib/math/JxIntersect.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <memory>
#include <random>
#include <vector>

namespace {

constexpr int MaterialCount = 16;

// Handed to each SaveState here, so that the saving, loading and export benchmarks ask for the
// same parts of a mesh.
constexpr std::uint32_t WholeState = 0x1FFF000;

/// The three vertices of a face.
struct Corners
{
    int a, b, c;
};

/// A bent rectangle with two triangles in each field.
struct Grid
{
    int columns;
    int rows;

    // A row has one vertex more than it has fields, and so has a column: 400 by 250 fields have
    // 401 * 251 = 100,651 vertices.
    constexpr int VertexCount() const { return (columns + 1) * (rows + 1); }
    constexpr int FaceCount() const { return 2 * columns * rows; }
    JxVec3 PositionAt(int vertex) const
    {
        // Vertices are numbered row by row. With 2 columns, vertex 4 has x = 4 % 3 = 1 and y = 4 /
        // 3 = 1.
        const auto x = static_cast<float>(vertex % (columns + 1));
        const auto y = static_cast<float>(vertex / (columns + 1));
        return {x, y, 0.01f * x * y};
    }
    JxVec2 UVAt(int vertex) const
    {
        return {static_cast<float>(vertex % (columns + 1)) / static_cast<float>(columns),
                static_cast<float>(vertex / (columns + 1)) / static_cast<float>(rows)};
    }
    Corners CornersOf(int face) const
    {
        // Faces 2n and 2n + 1 share field n. With 2 columns, face 5 lies in field 2, which is row
        // 1 and column 0. Its first corner is 1 * 3 + 0 = 3, and as the odd face it gets 4, 7 and
        // 6.
        const int corner = face / 2 / columns * (columns + 1) + face / 2 % columns;
        return face % 2 == 0 ? Corners{corner, corner + 1, corner + columns + 1}
                             : Corners{corner + 1, corner + columns + 2, corner + columns + 1};
    }
    int MaterialOf(int face) const
    {
        // Gives runs of neighbouring faces, in the large grid 12,500 to a material. The result
        // stays below MaterialCount as long as face is below FaceCount(). A grid with fewer faces
        // than materials skips some of them.
        return static_cast<int>(std::int64_t{face} * MaterialCount / FaceCount());
    }
};

constexpr Grid LargeGrid{400, 250}; // 200,000 triangles

/// Plain arrays of the records that a mesh has.
struct Arrays
{
    explicit Arrays(const Grid& grid)
        : vertices(grid.VertexCount()), colors(grid.VertexCount()), faces(grid.FaceCount()),
          indices(3 * grid.FaceCount())
    {
        for (int i = 0; i < grid.VertexCount(); ++i) {
            vertices[i] = {grid.PositionAt(i), JxAxisZ, grid.UVAt(i)};
            colors[i] = {0xFFFFFFFF, 0};
        }
        for (int face = 0; face < grid.FaceCount(); ++face) {
            const Corners corners = grid.CornersOf(face);
            const std::uint32_t index[] = {static_cast<std::uint32_t>(corners.a),
                                           static_cast<std::uint32_t>(corners.b),
                                           static_cast<std::uint32_t>(corners.c)};
            std::copy_n(index, 3, &indices[3 * face]);
            // Materials 0 to 15 become groups 1 to 16, so no face is in group 0.
            faces[face].group = static_cast<std::uint16_t>(1 + grid.MaterialOf(face));
        }
        // Some benchmarks make an Arrays and drop it at once; this keeps the compiler from
        // dropping the writes as well.
        benchmark::DoNotOptimize(vertices.data());
        benchmark::DoNotOptimize(colors.data());
        benchmark::DoNotOptimize(faces.data());
        benchmark::DoNotOptimize(indices.data());
    }

    std::vector<QXMeshVertex> vertices;
    std::vector<QXVertexColorPair> colors;
    std::vector<QXMeshFace> faces;
    std::vector<std::uint32_t> indices;
};

class Engine
{
public:
    Engine()
    {
        QXStartEngine(nullptr);
        RQXRegisterRenderClasses();
        QXNewContext(context, nullptr, nullptr);
        // Selected again for each Engine, so a table chosen by an earlier benchmark does not stay
        // in force.
        QXSelectGeometryKernels();
        for (QXMaterial*& material : materials)
            material = Create<QXMaterial>(QXClassIds::Material);
    }
    ~Engine()
    {
        // The context goes while the engine is still running, in reverse of the constructor.
        QXDeleteContext(context);
        QXStopEngine();
    }

    template <class T>
    T* Create(QXClassId id)
    {
        // The cast is not checked: T has to fit the class that id stands for.
        return static_cast<T*>(context->CreateObject(id));
    }

    /// Fills a mesh call by call, as an export does it.
    QXMesh* CreateFilled(const Grid& grid = LargeGrid)
    {
        QXMesh& mesh = *Create<QXMesh>(QXClassIds::Mesh);
        // The counts come first, since the setters below write to vertices and faces by index.
        mesh.SetVertexCount(grid.VertexCount());
        mesh.SetFaceCount(grid.FaceCount());
        for (int i = 0; i < grid.VertexCount(); ++i) {
            mesh.SetVertexPosition(i, grid.PositionAt(i));
            mesh.SetVertexColor(i, 0xFFFFFFFF);
            mesh.SetVertexSpecularColor(i, 0);
            mesh.SetVertexNormal(i, JxAxisZ);
            const JxVec2 uv = grid.UVAt(i);
            mesh.SetVertexUV(i, uv.x, uv.y);
        }
        for (int face = 0; face < grid.FaceCount(); ++face) {
            const Corners corners = grid.CornersOf(face);
            mesh.SetFaceVertexIndices(face, corners.a, corners.b, corners.c);
            mesh.SetFaceMaterial(face, materials[grid.MaterialOf(face)]);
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
    const auto arrays = [] { const Arrays made(LargeGrid); };
    // Making and destroying are one piece of work here, as the arrays are also freed within their
    // run.
    const auto ours = [&] { engine.context->DestroyObject(engine.CreateFilled()); };
    state.counters["peak MB"] = PeakMegabytes(ours);
    state.counters["allocations"] = static_cast<double>(CountAllocations(ours));
    state.counters["baseline's"] = PeakMegabytes(arrays);
    MeasureAgainst(state, arrays, ours);
}
BENCHMARK(FillMesh)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Normals of faces and vertices, by the loops for this processor against the plain ones.
void BuildNormals(benchmark::State& state)
{
    Engine engine;
    QXMesh* const mesh = engine.CreateFilled();
    // Returns a callable that selects its table before it builds, because both sides use the same
    // mesh and a selection outlasts the run. It keeps a reference to the table, which has to
    // outlive it.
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
    // BuildMaterialGroups is called through RQXMesh, so the object made for QXClassIds::Mesh has
    // to be one; the cast does not check it.
    auto* const mesh = static_cast<RQXMesh*>(engine.CreateFilled());
    const auto build = [&] { mesh->BuildMaterialGroups(); };
    const auto sort = [&] {
        std::vector<std::pair<QXMaterial*, int>> faces(LargeGrid.FaceCount());
        // The face number settles ties, so faces of one material keep their order.
        for (int face = 0; face < LargeGrid.FaceCount(); ++face)
            faces[face] = {mesh->GetFaceMaterial(face), face};
        std::sort(faces.begin(), faces.end());
        benchmark::DoNotOptimize(faces.data());
    };
    state.counters["peak MB"] = PeakMegabytes(build);
    state.counters["allocations"] = static_cast<double>(CountAllocations(build));
    MeasureAgainst(state, sort, build);
}
BENCHMARK(BuildGroups)->UseManualTime()->Unit(benchmark::kMillisecond);

/// All that a mesh has for one vertex here.
struct VertexRecord
{
    QXMeshVertex vertex;
    QXVertexColorPair color;
};

/// The records that every corner of every face has for itself.
std::vector<VertexRecord> ListCorners(const Arrays& arrays)
{
    std::vector<VertexRecord> corners;
    corners.reserve(arrays.indices.size());
    for (const std::uint32_t index : arrays.indices)
        corners.push_back({arrays.vertices[index], arrays.colors[index]});
    benchmark::DoNotOptimize(corners.data());
    return corners;
}

/// A vertex of its own for every corner, against copying the records.
void SplitVertices(benchmark::State& state)
{
    Engine engine;
    QXMesh* const mesh = engine.CreateFilled();
    const Arrays arrays(LargeGrid);
    const auto split = [&] { mesh->SplitVertices(); };
    state.counters["peak MB"] = PeakMegabytes(split);
    state.counters["allocations"] = static_cast<double>(CountAllocations(split));
    // After a split each corner has a vertex of its own. Merging restores the shared ones, so that
    // another split has work to do.
    MeasureAgainst(
        state, [&] { ListCorners(arrays); }, split, [&] { mesh->MergeVertices(); });
}
BENCHMARK(SplitVertices)->UseManualTime()->Unit(benchmark::kMillisecond);

/// And back, against a std::sort of the records.
void MergeVertices(benchmark::State& state)
{
    Engine engine;
    QXMesh* const mesh = engine.CreateFilled();
    const Arrays arrays(LargeGrid);
    const auto sort = [&] {
        std::vector<VertexRecord> records = ListCorners(arrays);
        // The order of bytes means nothing as numbers, but records with the same bytes end up next
        // to each other.
        std::sort(records.begin(), records.end(), [](const VertexRecord& a, const VertexRecord& b) {
            return std::memcmp(&a, &b, sizeof(VertexRecord)) < 0;
        });
        benchmark::DoNotOptimize(records.data());
    };
    const auto split = [&] { mesh->SplitVertices(); };
    const auto merge = [&] { mesh->MergeVertices(); };
    // Merging needs duplicates and uses them up, so a split comes before each measurement.
    split();
    state.counters["peak MB"] = PeakMegabytes(merge);
    split();
    state.counters["allocations"] = static_cast<double>(CountAllocations(merge));
    MeasureAgainst(state, sort, merge, split);
}
BENCHMARK(MergeVertices)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Against the normals of the same mesh.
void BuildTangents(benchmark::State& state)
{
    Engine engine;
    QXMesh* const mesh = engine.CreateFilled();
    // Read before the first build, so that free can take the flag off by restoring this value.
    const std::uint32_t flags = mesh->GetMeshFlags();
    // The change of the flag sets off the work. Clearing it again lets the next build start
    // without tangents.
    const auto build = [&] { mesh->SetMeshFlags(flags | QXMeshFlags::KeepsTangents); };
    const auto free = [&] { mesh->SetMeshFlags(flags); };
    state.counters["peak MB"] = PeakMegabytes(build);
    MeasureAgainst(
        state, [&] { mesh->BuildNormals(); }, build, free);
}
BENCHMARK(BuildTangents)->UseManualTime()->Unit(benchmark::kMillisecond);

/// The meshes of a scene, most of them small, from the first call to the saved state, against filling plain
/// arrays.
void ExportMeshesOfAllSizes(benchmark::State& state)
{
    struct Share
    {
        Grid grid;
        int count;
    };
    // 2,344 meshes with 524,000 triangles: the 2,000 smallest have 24,000 of them, the four
    // largest 180,000.
    constexpr Share scene[] = {{{2, 3}, 2000}, {{10, 20}, 300}, {{50, 50}, 40}, {{150, 150}, 4}};
    const auto forEachMesh = [&](const auto& call) {
        for (const Share& share : scene)
            for (int i = 0; i < share.count; ++i)
                call(share.grid);
    };
    Engine engine;
    MeasureAgainst(
        state, [&] { forEachMesh([](const Grid& grid) { const Arrays made(grid); }); },
        [&] {
            forEachMesh([&](const Grid& grid) {
                QXMesh* const mesh = engine.CreateFilled(grid);
                mesh->BuildNormals();
                mesh->MergeVertices();
                mesh->GetMaterialCount();
                mesh->SaveState(nullptr, WholeState);
                // Without this the context would fill up with meshes from run to run.
                engine.context->DestroyObject(mesh);
            });
        });
}
BENCHMARK(ExportMeshesOfAllSizes)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Measures work with the state of a mesh against a copy of its bytes.
template <class Work>
void MeasureAgainstCopy(benchmark::State& state, const QXChunk& chunk, const Work& work)
{
    // The size is read once, but the copy reads the words in each run, so the chunk has to live
    // until the measurement is over.
    const auto size = static_cast<std::size_t>(chunk.PayloadSize());
    state.counters["MB"] = static_cast<double>(size) / 1e6;
    state.counters["peak MB"] = PeakMegabytes(work);
    const auto copy = [&] {
        // Left uninitialised, so the baseline pays for one pass over the bytes and not for zeroing
        // them as well.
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
    // Called ahead of the measurement, so that any work it sets off in the mesh is not counted as
    // saving.
    mesh->GetMaterialCount();
    // The chunk of this first SaveState is a temporary. It lives until the end of the full
    // expression and so outlasts the measurement that copies from it.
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
        // Goes through all 200,000 faces without a stop at the first hit; index moves on by three
        // with each face.
        for (int face = 0; face < LargeGrid.FaceCount(); ++face, index += 3) {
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
    // First in, first out: a hit does not move a vertex back in the queue. The triangles 0 1 2 and
    // 1 2 3 miss four times, which gives 3 * 4 / 6 = 2.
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
    // Three indices make a triangle. The list must not be empty, or the result is not a number.
    return 3.0 * misses / indices.Count();
}

/// About as many triangles as are put in order at all, in the order of a grid or in none.
std::vector<std::array<std::uint16_t, 3>> MakeTriangles(bool shuffled)
{
    constexpr int width = 87;
    std::vector<std::array<std::uint16_t, 3>> triangles;
    // Two triangles a step, so 7,500 steps end at exactly 15,000. A row has 86 fields between 87
    // vertices, and step 86 begins the second row at vertex 87. The largest index is 7,674, which
    // fits in 16 bits.
    for (int i = 0; triangles.size() < 15000; ++i) {
        const int corner = i / (width - 1) * width + i % (width - 1);
        const auto at = [&](int offset) { return static_cast<std::uint16_t>(corner + offset); };
        triangles.push_back({at(0), at(1), at(width)});
        triangles.push_back({at(1), at(width + 1), at(width)});
    }
    // Moves whole triangles and leaves their corners in order; the fixed seed gives the same order
    // in each run.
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
            // Optimize reorders in place, so it gets a fresh copy; the baseline copies its
            // triangles too.
            ordered = source;
            // The same cache size as in MissesPerTriangle. The two have to agree, or the misses
            // are counted for another cache than the one optimized for.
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
    // Separate triangles take 3 indices each and a single strip of n triangles takes n + 2, so the
    // figure nears 1 as strips get longer.
    state.counters["indices per triangle"] =
        static_cast<double>(strip.Count()) / static_cast<double>(triangles.size());
}
BENCHMARK(MakeStrips)->ArgName("shuffled")->Arg(0)->Arg(1)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

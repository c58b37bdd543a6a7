/*
 * Times the steps of an export against plain ways of doing comparable work: merging corners into
 * vertices, filling an engine mesh, looking for equal textures and meshes, and thinning out
 * animation keys. MakeSheet supplies mesh descriptions and MakeWay the keys, both by formula, so
 * the input is the same in each run. Benchmarks that need an engine with an export context hold a
 * Scene, whose arrow operator leads to that context. A GeMeshDesc goes through BuildVertices
 * before it is handed to an engine mesh or the scene, and again after its points change.
 */
#include "benchmarks/Allocations.h"
#include "benchmarks/Ratio.h"

#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "animation/QXObjectAnimation.h"
#include "animation/controllers/QXAnimController.h"
#include "export/GeExportContext.h"
#include "export/GeLog.h"
#include "export/GeMeshDesc.h"
#include "geometry/material/QXTexture.h"
#include "geometry/mesh/RQXMesh.h"
#include "render/QXRenderEngine.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <iterator>
#include <memory>
#include <string>
#include <vector>

namespace {

/// A bent sheet as a host hands it over: each corner has a normal and coordinates of its own, mostly equal to
/// those of its neighbours. Every eighth row begins anew in the texture.
GeMeshDesc MakeSheet(int faceCount)
{
    GeMeshDesc mesh;
    // Two triangles to a field, rounded down to a whole square: 200,000 faces ask for a side of
    // 316 and get 199,712.
    const int side = static_cast<int>(std::sqrt(faceCount / 2));
    for (int y = 0; y <= side; ++y) {
        for (int x = 0; x <= side; ++x) {
            mesh.points.PushBack({static_cast<float>(x), static_cast<float>(y), std::sin(0.1f * x)});
            mesh.colors.PushBack({static_cast<float>(x) / side, static_cast<float>(y) / side, 0.0f, 1.0f});
        }
    }
    const auto addFace = [&](int row, const GeCorners& corners) {
        // Normals and coordinates grow in step, three of each per face, so one index serves both
        // lists.
        const int first = mesh.normals.Count();
        for (const int point : corners) {
            const JxVec3& position = mesh.points[point];
            // The slope of sin(0.1x), computed from the point alone, so corners at one point get
            // exactly equal normals and can be merged.
            mesh.normals.PushBack({-0.1f * std::cos(0.1f * position.x), 0.0f, 1.0f});
            // Row 7 gives a point at y = 8 the coordinate 8, row 8 gives it 0. Such points need
            // two vertices.
            mesh.AddUV(position.x, position.y - static_cast<float>(row / 8 * 8), 0);
        }
        mesh.AddFace(corners[0], corners[1], corners[2], nullptr);
        // Colors are stored per point, so their faces reuse the point indices; normals and
        // coordinates are stored per corner and use the three new entries.
        mesh.AddColorFace(corners[0], corners[1], corners[2]);
        mesh.AddNormalFace(first, first + 1, first + 2);
        mesh.AddChannelFace(first, first + 1, first + 2, 0);
    };
    for (int y = 0; y < side; ++y) {
        for (int x = 0; x < side; ++x) {
            // Points are numbered row by row with side + 1 to a row. Both triangles share the
            // diagonal from corner to corner + side + 2.
            const int corner = y * (side + 1) + x;
            addFace(y, {corner, corner + 1, corner + side + 2});
            addFace(y, {corner, corner + side + 2, corner + side + 1});
        }
    }
    return mesh;
}

/// The plain way: all corners with their values, sorted so that equal ones meet.
int CountBySorting(const GeMeshDesc& mesh)
{
    using Corner = std::array<float, 13>; // the last one is the corner's number
    std::vector<Corner> corners;
    for (int face = 0; face < mesh.faces.Count(); ++face) {
        for (int corner = 0; corner < 3; ++corner) {
            const JxVec3& point = mesh.points[mesh.faces[face].corners[corner]];
            const JxVec3& normal = mesh.normals[mesh.normalFaces[face][corner]];
            const JxColor& color = mesh.colors[mesh.colorFaces[face][corner]];
            const JxVec4& uv = mesh.uvs[0][mesh.uvFaces[0][face][corner]];
            // Corner 1 of face 5 gets the number 3 * 5 + 1 = 16. A float holds whole numbers
            // exactly up to 16,777,216, far above the 599,136 corners of the largest sheet here.
            corners.push_back({point.x, point.y, point.z, normal.x, normal.y, normal.z, color.r, color.g,
                               color.b, color.a, uv.x, uv.y, static_cast<float>(3 * face + corner)});
        }
    }
    // Values are compared from the left, so equal corners become neighbours and the number just
    // settles ties.
    std::sort(corners.begin(), corners.end());
    int count = 0;
    std::vector<int> vertexOfCorner(corners.size());
    for (std::size_t i = 0; i < corners.size(); ++i) {
        // The comparison ends before the last float, since the number differs from corner to
        // corner.
        if (i == 0 || !std::equal(corners[i].begin(), corners[i].end() - 1, corners[i - 1].begin()))
            ++count;
        vertexOfCorner[static_cast<std::size_t>(corners[i].back())] = count - 1;
    }
    return count;
}

/// Against sorting all corners. The peaks are those of what each of them allocates.
void BuildVertices(benchmark::State& state)
{
    GeMeshDesc mesh = MakeSheet(static_cast<int>(state.range(0)));
    const auto sort = [&] { benchmark::DoNotOptimize(CountBySorting(mesh)); };
    const auto build = [&] { mesh.BuildVertices(); };
    state.counters["peakMB"] = PeakMegabytes(build);
    state.counters["peakMBOfSorting"] = PeakMegabytes(sort);
    // The vertices are there already from the build whose peak was measured. Their count is
    // compared, not their values.
    if (mesh.vertices.Count() != CountBySorting(mesh))
        state.SkipWithError("the vertices are not those of the sorted corners");
    MeasureAgainst(state, sort, build);
}
BENCHMARK(BuildVertices)->Arg(2000)->Arg(200000)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Hands the built vertices and faces to an engine mesh, against a plain copy of them.
void FillMesh(benchmark::State& state)
{
    GeMeshDesc mesh = MakeSheet(static_cast<int>(state.range(0)));
    mesh.BuildVertices();
    const auto copy = [&] {
        std::vector<QXMeshVertex> vertices;
        vertices.reserve(static_cast<std::size_t>(mesh.vertices.Count()));
        for (const GeVertex& vertex : mesh.vertices) {
            const JxVec4 uv = mesh.VertexUV(vertex, 0);
            vertices.push_back({vertex.position, vertex.normal, {uv.x, uv.y}});
        }
        const std::vector<GeFace> faces(mesh.builtFaces.begin(), mesh.builtFaces.end());
        benchmark::DoNotOptimize(faces.data());
        benchmark::DoNotOptimize(vertices.data());
    };
    const auto fill = [&] {
        // A fresh mesh for each run, so its construction and destruction are part of the work,
        // like those of the two vectors in the copy.
        RQXMesh engineMesh(nullptr);
        mesh.FillMesh(engineMesh);
    };
    MeasureAgainst(state, copy, fill);
}
BENCHMARK(FillMesh)->Arg(200000)->UseManualTime()->Unit(benchmark::kMillisecond);

/// An engine with the scene of one export.
class Scene
{
public:
    Scene()
    {
        QXStartEngine(nullptr);
        RegisterRenderEngine();
        QXNewContext(context, nullptr, nullptr);
        scene = std::make_unique<GeExportContext>(context, false);
    }
    ~Scene()
    {
        // Members are destroyed after this body, when the context would be gone. The export
        // context was made from it and has to go first.
        scene.reset();
        QXDeleteContext(context);
        QXStopEngine();
    }
    // Const, yet it gives access for changes, so a benchmark can hold its Scene as const.
    GeExportContext* operator->() const { return scene.get(); }

private:
    QXEngineContext* context = nullptr;
    std::unique_ptr<GeExportContext> scene;
};

/// Compares textures that differ in their lower half only, against comparing their plain pixels.
void ShareTextures(benchmark::State& state)
{
    constexpr int Size = 512;
    const Scene scene;
    std::vector<std::vector<std::uint32_t>> images;
    for (int i = 0; i < state.range(0); ++i) {
        images.emplace_back(Size * Size, 0xFF000000u);
        // Pixel 131,072 is the first of row 256, so two images are equal for half their length
        // before they differ. With 200 images no two are alike, and the baseline compares 19,900
        // pairs.
        images.back()[Size * Size / 2] += static_cast<std::uint32_t>(i);
        QXPicture picture(Size, Size, JxPixelFormats::Argb8888);
        // The length in bytes comes from the picture and must not exceed that of the image, 512 *
        // 512 pixels of four bytes.
        std::memcpy(picture.pixels.get(), images.back().data(), static_cast<std::size_t>(picture.Size()));
        scene->GetOrCreateTexture(std::to_string(i).c_str(), nullptr, 0)->SetSlotImage(0, std::move(picture));
    }
    const auto compare = [&] {
        int count = 0;
        for (std::size_t i = 0; i < images.size(); ++i) {
            for (std::size_t j = i + 1; j < images.size(); ++j)
                count += images[i] == images[j];
        }
        benchmark::DoNotOptimize(count);
    };
    MeasureAgainst(state, compare, [&] { benchmark::DoNotOptimize(scene->ShareIdenticalTextures()); });
}
BENCHMARK(ShareTextures)->Arg(200)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Compares meshes of one shape and many sizes, against comparing the plain positions of their vertices.
void ShareMeshes(benchmark::State& state)
{
    const Scene scene;
    std::vector<std::vector<JxVec3>> shapes;
    GeMeshDesc mesh = MakeSheet(200);
    for (int i = 0; i < state.range(0); ++i) {
        // The changes add up, so mesh i has about (i + 1) * 0.01 * x on top of the first z. Built
        // vertices hold positions of their own, hence the new BuildVertices after it.
        for (JxVec3& point : mesh.points)
            point.z += 0.01f * point.x;
        mesh.BuildVertices();
        scene->CreateMesh(&mesh, "mesh", 0, false);
        shapes.emplace_back(mesh.points.begin(), mesh.points.end());
    }
    const auto compare = [&] {
        int count = 0;
        for (std::size_t i = 0; i < shapes.size(); ++i) {
            for (std::size_t j = i + 1; j < shapes.size(); ++j)
                count += shapes[i] == shapes[j];
        }
        benchmark::DoNotOptimize(count);
    };
    // The log gets a line for each pair, and nothing is formatted without it.
    GeFileLog log("/dev/null");
    if (state.range(1) != 0 && log.Open())
        scene->SetLog(&log);
    MeasureAgainst(state, compare, [&] { benchmark::DoNotOptimize(scene->ShareIdenticalMeshes()); });
}
BENCHMARK(ShareMeshes)
    ->ArgNames({"meshes", "log"})
    ->Args({2000, 0})
    ->Args({2000, 1})
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

/// A way that rests, runs straight and turns, with a key in each frame.
std::vector<QXVectorKey> MakeWay(int keyCount, float speed)
{
    std::vector<QXVectorKey> keys;
    for (int i = 0; i < keyCount; ++i) {
        // The sine is above zero for about 157 frames and then cut to 0 for as many: a curve that
        // needs some of its keys, and a straight stretch where they can go.
        const float turned = std::max(std::sin(0.02f * static_cast<float>(i)), 0.0f);
        keys.push_back({static_cast<float>(i), {speed * static_cast<float>(i), turned, 0.0f}});
    }
    return keys;
}

/// The plain way: takes each key out of the list and puts it back when it is missed.
int ReducePlainly(std::vector<QXVectorKey> keys, float threshold)
{
    const std::size_t count = keys.size();
    // Starts at 1, so the first key stays and there is a key before i. With values 0, 0.5 and 1 at
    // times 0, 1 and 2, the middle one is interpolated as 0.5, nothing is missing, and it goes.
    for (std::size_t i = 1; i < keys.size();) {
        // A copy, since erase and insert invalidate references into the list.
        const QXVectorKey key = keys[i];
        keys.erase(keys.begin() + static_cast<std::ptrdiff_t>(i));
        const QXVectorKey& before = keys[i - 1];
        // Once the last key is taken out, i is past the end and after is the same key as before.
        // The length is then 0, so the last key goes if it is close enough to its predecessor.
        const QXVectorKey& after = keys[std::min(i, keys.size() - 1)];
        const float length = after.time - before.time;
        const float part = length > 0.0f ? (key.time - before.time) / length : 0.0f;
        const JxVec3 missing = before.value + (after.value - before.value) * part - key.value;
        // On removal i stays, as it now names the next key.
        if (std::max({std::abs(missing.x), std::abs(missing.y), std::abs(missing.z)}) < threshold)
            continue;
        keys.insert(keys.begin() + static_cast<std::ptrdiff_t>(i), key);
        ++i;
    }
    return static_cast<int>(count - keys.size());
}

/// Animations of three channels, against deleting and inserting in plain lists.
void ReduceKeys(benchmark::State& state)
{
    constexpr float Threshold = 0.01f;
    constexpr std::uint32_t Channels[] = {QXControllerType::LinearPosition, QXControllerType::LinearRotation,
                                          QXControllerType::LinearScale};
    const Scene scene;
    std::vector<QXObjectAnimation*> animations;
    for (int i = 0; i < state.range(0); ++i)
        animations.push_back(scene->CreateObjectAnimation(scene->CreateEntity("entity", 0), "entity", 0));
    QXAnimation* animation = scene->CreateAnimation("animation");
    const std::vector<QXVectorKey> way = MakeWay(static_cast<int>(state.range(1)), 0.001f);
    // Fills 900 channels with 2,000 keys each. Reducing takes keys away, so the controllers have
    // to be filled anew for another run.
    const auto fill = [&] {
        for (QXObjectAnimation* one : animations) {
            for (const std::uint32_t channel : Channels) {
                QXAnimController* controller = one->MakeController(channel);
                for (const QXVectorKey& key : way) {
                    // The height of the way serves as the angle of a turn about the y axis, so the
                    // rotation rests and moves in the same frames as the position.
                    const QXQuatKey turn(key.time, JxQuat::FromAxisAngle({0.0f, 1.0f, 0.0f}, key.value.y));
                    controller->InsertKey(channel == QXControllerType::LinearRotation
                                              ? static_cast<const QXAnimKey*>(&turn)
                                              : &key);
                }
            }
        }
    };
    const auto reducePlainly = [&] {
        for (std::size_t i = 0; i < animations.size() * std::size(Channels); ++i)
            benchmark::DoNotOptimize(ReducePlainly(way, Threshold));
    };
    MeasureAgainst(
        state, reducePlainly, [&] { benchmark::DoNotOptimize(scene->ReduceKeys(animation, Threshold)); },
        fill);
}
BENCHMARK(ReduceKeys)->Args({300, 2000})->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

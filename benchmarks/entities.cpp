/*
 * Times work on 3D entities and point clouds against a bare computation on similar data: moving a
 * hierarchy, making and deleting roots, building a cloud, reading it from text and selecting in a
 * box. MakePoints supplies the coordinates, and CloudOfPoints keeps them together with an engine
 * and a cloud object, so that for building and selecting both sides work on the same numbers. The
 * coordinates lie between -1 and 1, which InterleavedKey and the size of the selected box rely on.
 */
#include "benchmarks/Ratio.h"
#include "benchmarks/StartedEngine.h"

#include "entities/RQX3dEntity.h"
#include "entities/pointcloud/RQX3dPointCloud.h"
#include "mathlib/math/JxTransform.h"
#include "render/QXRenderEngine.h"

#include <algorithm>
#include <charconv>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <vector>

namespace {

std::vector<RQX3dEntity*> CreateEntities(QXEngineContext& context, int count)
{
    std::vector<RQX3dEntity*> entities;
    for (int i = 0; i < count; ++i)
        entities.push_back(static_cast<RQX3dEntity*>(context.CreateObject(QXClassIds::Entity3d)));
    return entities;
}

/// One move at the top of 100,000 entities, ten below each, against as many bare matrix products.
void MoveHierarchy(benchmark::State& state)
{
    constexpr int count = 100'000;
    const StartedEngine engine(&RegisterRenderEngine);
    const std::vector<RQX3dEntity*> entities = CreateEntities(*engine.context, count);
    // Entities 1 to 10 hang on entity 0, 11 to 20 on entity 1, and so on. A parent's index is
    // below its child's, so the baseline loop finds the parent's world matrix already computed.
    for (int i = 1; i < count; ++i)
        entities[i]->AttachToParent(entities[(i - 1) / 10]);
    const std::vector<JxMat4> locals(count);
    std::vector<JxMat4> worlds(count);
    MeasureAgainst(
        state,
        [&] {
            for (int i = 1; i < count; ++i)
                JxMultiplyAffineMatrices(worlds[i], worlds[(i - 1) / 10], locals[i]);
        },
        [&] {
            entities[0]->MoveBy({0.1f, 0.0f, 0.0f});
        });
}
BENCHMARK(MoveHierarchy)->UseManualTime()->Unit(benchmark::kMillisecond);

void CreateAndDeleteRoots(const StartedEngine& engine, int count)
{
    JxArray<QXObjectId> ids;
    for (RQX3dEntity* entity : CreateEntities(*engine.context, count)) {
        entity->GetNode().SetRenderMask(1);
        ids.PushBack(entity->GetId());
    }
    // Nothing of a run is left behind, so runs of both sizes can share one engine.
    engine.context->DestroyObjects(ids.begin(), ids.Count(), QXDeletionFlags::ReuseIds);
}

/// 40,000 entities without parent made and deleted, against half as many: the ratio should be 2.
void CreateRoots(benchmark::State& state)
{
    // Linear work gives 2. If each new root cost time in proportion to those already there, the
    // ratio would tend to 4.
    const StartedEngine engine(&RegisterRenderEngine);
    MeasureAgainst(
        state, [&] { CreateAndDeleteRoots(engine, 20'000); }, [&] { CreateAndDeleteRoots(engine, 40'000); });
}
BENCHMARK(CreateRoots)->UseManualTime()->Unit(benchmark::kMillisecond);

std::vector<JxVec3> MakePoints(int count, bool onSphere)
{
    // A fixed seed gives the same points in each run, so results can be compared.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> coordinate(-1.0f, 1.0f);
    std::vector<JxVec3> points(count);
    for (JxVec3& point : points) {
        point = {coordinate(random), coordinate(random), coordinate(random)};
        if (onSphere)
            point = JxNormalizeVec3(point);
    }
    return points;
}

/// The bits of x, y and z by turns, 20 of each.
std::uint64_t InterleavedKey(const JxVec3& point)
{
    std::uint64_t key = 0;
    for (int axis = 0; axis < 3; ++axis) {
        // Maps -1..1 to 0..1,048,574, which fits in 20 bits. A coordinate clearly below -1 would
        // become a negative float, whose conversion to an unsigned type is undefined.
        std::uint64_t bits = static_cast<std::uint64_t>((point[axis] + 1.0f) * 524287.0f);
        // Each step halves the groups of bits and moves them apart, until two zero bits lie
        // between neighbours: 5, or 101 in binary, ends as 1000001. The gaps take the bits of the
        // other two axes.
        bits = (bits | bits << 32) & 0x1F00000000FFFF;
        bits = (bits | bits << 16) & 0x1F0000FF0000FF;
        bits = (bits | bits << 8) & 0x100F00F00F00F00F;
        bits = (bits | bits << 4) & 0x10C30C30C30C30C3;
        bits = (bits | bits << 2) & 0x1249249249249249;
        key |= bits << axis;
    }
    return key;
}

struct CloudOfPoints : StartedEngine
{
    // The engine is the base, so it is up before the cloud is created in its context, and it is
    // torn down after the points.
    explicit CloudOfPoints(std::vector<JxVec3> given)
        : StartedEngine(&RegisterRenderEngine), points(std::move(given)),
          cloud(*static_cast<RQX3dPointCloud*>(context->CreateObject(QXClassIds::PointCloud)))
    {}
    void Build()
    {
        JxVec3 precision;
        cloud.BuildFromArrays(static_cast<int>(points.size()), points.data(), nullptr, nullptr, nullptr,
                              precision);
    }

    std::vector<JxVec3> points;
    // Created by the context and not deleted here; the reference must not be used once the context
    // has dropped the object.
    RQX3dPointCloud& cloud;
};

constexpr int CloudSize = 2'000'000;

/// A cloud of 2 million points in a cube (0) or on a sphere (1), against sorting them by an interleaved key.
void BuildCloud(benchmark::State& state)
{
    CloudOfPoints built(MakePoints(CloudSize, state.range(0) != 0));
    MeasureAgainst(
        state,
        [&] {
            std::vector<std::uint64_t> keys;
            keys.reserve(built.points.size());
            for (const JxVec3& point : built.points)
                keys.push_back(InterleavedKey(point));
            std::sort(keys.begin(), keys.end());
            benchmark::DoNotOptimize(keys.data());
        },
        [&] { built.Build(); });
    state.counters["bytes/point"] = static_cast<double>(built.cloud.GetTreeMemory()) / CloudSize;
}
BENCHMARK(BuildCloud)->Arg(0)->Arg(1)->UseManualTime()->Unit(benchmark::kMillisecond);

/// A text file of a million points, against a loop that converts the same numbers.
void LoadCloudText(benchmark::State& state)
{
    const std::string path = (std::filesystem::temp_directory_path() / "qxbench_cloud.asc").string();
    std::string text;
    for (const JxVec3& point : MakePoints(CloudSize / 2, false)) {
        for (int axis = 0; axis < 3; ++axis)
            text += std::to_string(point[axis]) + (axis < 2 ? ' ' : '\n');
    }
    // The temporary stream is closed at the end of the statement, so the whole text is in the file
    // before it is loaded.
    std::ofstream(path, std::ios::binary) << text;
    CloudOfPoints loaded({});
    MeasureAgainst(
        state,
        [&] {
            float sum = 0.0f;
            // from_chars stops at the separator and the increment steps over it. After the last
            // number that is the newline, and next arrives at end.
            for (const char *next = text.data(), *const end = next + text.size(); next < end; ++next) {
                float value = 0.0f;
                next = std::from_chars(next, end, value).ptr;
                sum += value;
            }
            benchmark::DoNotOptimize(sum);
        },
        [&] { loaded.cloud.LoadTextFile(path.c_str()); });
    std::filesystem::remove(path);
}
BENCHMARK(LoadCloudText)->UseManualTime()->Unit(benchmark::kMillisecond);

/// A box with a thousandth of 2 million points, against a look at all of them.
void SelectInCloud(benchmark::State& state)
{
    CloudOfPoints searched(MakePoints(CloudSize, false));
    searched.Build();
    CloudSelection* const selection = searched.cloud.AddSelection("found", CloudSize);
    // Edges of 0.2 in a cube with edges of 2 hold 0.1 * 0.1 * 0.1 of the points, about 2,000.
    const JxBox box{{0.3f, 0.3f, 0.3f}, {0.1f, 0.1f, 0.1f}};
    // Emptying the selection gives each search the same start, instead of a selection that already
    // holds the points.
    MeasureAgainst(
        state,
        [&] {
            int found = 0;
            for (const JxVec3& point : searched.points)
                found += box.ContainsPoint(point) ? 1 : 0;
            benchmark::DoNotOptimize(found);
        },
        [&] { searched.cloud.SelectInBox(box, selection, true); }, [&] { selection->Empty(); });
}
BENCHMARK(SelectInCloud)->UseManualTime()->Unit(benchmark::kMicrosecond);

} // namespace

#include "animation/RQXObjectAnimation.h"
#include "animation/RQXSkin.h"
#include "animation/controllers/QXLinearControllers.h"
#include "benchmarks/Ratio.h"
#include "geometry/mesh/MeshTypes.h"

#include <chrono>
#include <cmath>
#include <malloc.h>
#include <vector>

/// What the first step of a character's animation costs before it moves anything: 100 parts with 3000 keys
/// each are put in the order of how much they move. The baseline compares all pairs of rotations.
static void ScoreMotion(benchmark::State& state)
{
    constexpr int parts = 100, keys = 3000;
    std::vector<std::unique_ptr<RQXObjectAnimation>> animations;
    std::vector<std::vector<JxQuat>> rotations(parts);
    for (int part = 0; part < parts; ++part) {
        animations.push_back(std::make_unique<RQXObjectAnimation>(nullptr));
        for (int i = 0; i < keys; ++i) {
            // A limb that swings, and trembles while it does.
            const float time = static_cast<float>(i);
            const float angle =
                std::sin(time * 0.01f * static_cast<float>(1 + part % 7)) + 0.05f * std::sin(time);
            const JxVec3 axis = JxNormalizeVec3({1, std::sin(time * 0.003f), static_cast<float>(part % 3)});
            rotations[part].push_back(JxQuat::FromAxisAngle(axis, angle));
            animations[part]->InsertRotationKey(time, rotations[part].back());
        }
    }
    MeasureAgainst(
        state,
        [&] {
            for (const std::vector<JxQuat>& some : rotations) {
                float widest = 0;
                for (std::size_t i = 0; i < some.size(); ++i) {
                    for (std::size_t k = i + 1; k < some.size(); ++k) {
                        const JxQuat &a = some[i], &b = some[k];
                        const float turn = 1 - std::abs(a.x * b.x + a.y * b.y + a.z * b.z + a.w * b.w);
                        widest = std::max(widest, turn);
                    }
                }
                benchmark::DoNotOptimize(widest);
            }
        },
        [&] {
            for (const auto& animation : animations)
                benchmark::DoNotOptimize(animation->ComputeMotionScore());
        });
}
BENCHMARK(ScoreMotion)->UseManualTime()->Unit(benchmark::kMillisecond);

/// A character in one frame: 10,000 vertices on 60 bones. The baseline goes vertex by vertex and moves each
/// by the sum of its weighted matrices.
static void DeformSkin(benchmark::State& state)
{
    constexpr int count = 10000, bones = 60, influences = 4;
    struct Vertex
    {
        JxVec3 position, normal;
        int bones[influences];
        float weights[influences];
    };
    std::vector<Vertex> plain(count);
    std::vector<JxMat4> matrices(bones);
    RQXSkin skin;
    skin.ResizeBones(bones);
    skin.ResizeVertices(count);
    skin.ResizeNormals(count);
    for (int i = 0; i < count; ++i) {
        plain[i] = {{static_cast<float>(i), 1.0f, 2.0f}, JxAxisX, {}, {}};
        QXSkinVertexData* const vertex = skin.FetchVertexRecord(i);
        vertex->StoreInitialPosition(plain[i].position);
        skin.StoreNormal(i, plain[i].normal);
        vertex->ResizeInfluences(influences);
        for (int k = 0; k < influences; ++k) {
            plain[i].bones[k] = (i * bones / count + k) % bones;
            plain[i].weights[k] = 0.25f;
            vertex->StoreBone(k, plain[i].bones[k]);
            vertex->StoreWeight(k, plain[i].weights[k]);
        }
    }
    skin.LimitInfluences(influences);
    JxArray<QXMeshVertex> vertices;
    vertices.Resize(count);
    MeasureAgainst(
        state,
        [&] {
            for (int i = 0; i < count; ++i) {
                const Vertex& vertex = plain[i];
                JxVec3 rows[4];
                for (int k = 0; k < influences; ++k) {
                    for (int row = 0; row < 4; ++row)
                        rows[row] += vertex.weights[k] * matrices[vertex.bones[k]].GetRow(row);
                }
                const auto rotate = [&rows](const JxVec3& v) {
                    return v.x * rows[0] + v.y * rows[1] + v.z * rows[2];
                };
                vertices[i].position = rotate(vertex.position) + rows[3];
                vertices[i].normal = rotate(vertex.normal);
            }
        },
        [&] { skin.DeformBlendedSSE(count, vertices.begin(), true); });
}
BENCHMARK(DeformSkin)->UseManualTime()->Unit(benchmark::kMicrosecond);

/// An export appends sampled keys one by one. The time for each of 20,000 keys, against that of the first
/// 2,000: it must not depend on how many there are.
static void AppendKeys(benchmark::State& state)
{
    using Clock = std::chrono::steady_clock;
    constexpr int first = 2'000, all = 20'000;
    // Memory that the system hands out anew would cost more than the keys.
    mallopt(M_MMAP_THRESHOLD, 1 << 24);
    mallopt(M_TRIM_THRESHOLD, 1 << 24);
    Clock::duration firstTime{}, restTime{};
    for (auto _ : state) {
        QXLinearPositionController controller;
        const auto append = [&](int from, int end) {
            const Clock::time_point start = Clock::now();
            for (int i = from; i < end; ++i) {
                const QXVectorKey key(static_cast<float>(i), {1.0f, 2.0f, 3.0f});
                controller.InsertKey(&key);
            }
            return Clock::now() - start;
        };
        firstTime += append(0, first);
        restTime += append(first, all);
    }
    state.counters["ratio"] = static_cast<double>(restTime.count()) / (all - first) /
                              (static_cast<double>(firstTime.count()) / first);
}
BENCHMARK(AppendKeys)->Unit(benchmark::kMicrosecond);

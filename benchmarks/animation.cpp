#include "animation/QXLinearControllers.h"

#include <benchmark/benchmark.h>

#include <vector>

/// An export appends sampled keys one by one. The time for each must not depend on how many there are.
static void AppendKeys(benchmark::State& state)
{
    const int count = static_cast<int>(state.range(0));
    for (auto _ : state) {
        QXLinearPositionController controller;
        for (int i = 0; i < count; ++i) {
            const QXVectorKey key(static_cast<float>(i), {1.0f, 2.0f, 3.0f});
            controller.InsertKey(&key);
        }
        benchmark::DoNotOptimize(controller.FetchKey(0));
    }
    state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(AppendKeys)->Arg(2000)->Arg(20000);

/// The plain way: no order to keep.
static void AppendToVector(benchmark::State& state)
{
    const int count = static_cast<int>(state.range(0));
    for (auto _ : state) {
        std::vector<QXVectorKey> keys;
        for (int i = 0; i < count; ++i)
            keys.emplace_back(static_cast<float>(i), JxVec3{1.0f, 2.0f, 3.0f});
        benchmark::DoNotOptimize(keys.data());
    }
    state.SetItemsProcessed(state.iterations() * count);
}
BENCHMARK(AppendToVector)->Arg(2000)->Arg(20000);

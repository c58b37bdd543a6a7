/*
 * Measures how fast a started engine context creates, finds, flags, copies and deletes objects,
 * and how much heap they take. One StartedEngine serves a whole benchmark, so objects have to be
 * removed between rounds, or the next round would work among leftovers. Fill makes the objects and
 * hands back their ids, by which they are then looked up or deleted. Times are set against a
 * vector of plain objects, or single deletions against one call for the lot.
 */
#include "benchmarks/Ratio.h"
#include "benchmarks/StartedEngine.h"

#include "Sources/objects/QXObject.h"
#include "behavior/scenes/QXGroup.h"

#include <cstring>
#include <memory>
#include <string>
#include <vector>

namespace {

constexpr int ObjectCount = 100'000;
constexpr int GroupCount = 300;

std::vector<QXObjectId> Fill(QXEngineContext& context, int count, const char* name = nullptr)
{
    std::vector<QXObjectId> ids;
    for (int i = 0; i < count; ++i)
        ids.push_back(context.CreateObject(QXClassIds::Object, name)->GetId());
    return ids;
}

/// An object without an engine.
class PlainObject
{
public:
    // One char more than strlen counts, for the terminating zero that strcpy writes.
    explicit PlainObject(const char* text) : name(new char[std::strlen(text) + 1])
    {
        std::strcpy(name.get(), text);
    }
    virtual ~PlainObject() = default;

    std::unique_ptr<char[]> name;
    int flags = 0;
};

/// Objects and some groups made, looked up by id, walked by class and cleared; against a vector of plain
/// objects.
void FillAndClear(benchmark::State& state)
{
    const StartedEngine engine;
    MeasureAgainst(
        state,
        [] {
            std::vector<std::unique_ptr<PlainObject>> objects;
            for (int i = 0; i < ObjectCount + GroupCount; ++i)
                objects.push_back(std::make_unique<PlainObject>("Object"));
            // Two passes, as on the engine's side, which sets the flag by id and takes it off in a
            // walk by class.
            for (int round = 0; round < 2; ++round) {
                for (const auto& object : objects)
                    object->flags += 1;
            }
            benchmark::DoNotOptimize(objects.data());
        },
        [&] {
            for (int i = 0; i < GroupCount; ++i)
                engine.context->CreateObject(QXClassIds::Group, "Group");
            for (const QXObjectId id : Fill(*engine.context, ObjectCount, "Object"))
                engine.context->GetObject(id)->AddObjectFlags(QXObjectFlags::Mark);
            for (QXObject* object : engine.context->ListObjectsOfClass(QXClassIds::Object, false))
                object->RemoveObjectFlags(QXObjectFlags::Mark);
            // Leaves the context empty, so the next run does not add to these objects.
            engine.context->ClearAll();
        });
}
BENCHMARK(FillAndClear)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Objects deleted one by one, against one call for all: the more there are, the worse.
void DeleteOneByOne(benchmark::State& state)
{
    const StartedEngine engine;
    const int count = static_cast<int>(state.range(0));
    std::vector<QXObjectId> together;
    std::vector<QXObjectId> single;
    double togetherTime = 0.0;
    double singleTime = 0.0;
    const auto seconds = [](const auto& work) {
        const auto start = std::chrono::steady_clock::now();
        work();
        return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
    };
    for (int i = 0; i < GroupCount; ++i)
        engine.context->CreateObject(QXClassIds::Group);
    for (auto _ : state) {
        together = Fill(*engine.context, count);
        togetherTime += seconds(
            [&] { engine.context->DestroyObjects(together.data(), count, QXDeletionFlags::ReuseIds); });
        // The first batch is gone by now, so both ways delete the same number of objects from a
        // context that otherwise holds the groups.
        single = Fill(*engine.context, count);
        const double time = seconds([&] {
            for (const QXObjectId id : single)
                engine.context->DestroyObjectById(id, QXDeletionFlags::ReuseIds);
        });
        singleTime += time;
        // The single deletions alone are reported as the time; the bulk call shows up in the
        // ratio.
        state.SetIterationTime(time);
    }
    // Both are sums over the same iterations: 60 ms singly and 20 ms together give 3.
    state.counters["ratio"] = singleTime / togetherTime;
}
BENCHMARK(DeleteOneByOne)->Arg(5'000)->Arg(20'000)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Copies with unique names: each new name is looked for among all objects of the class.
void CopyNamedObjects(benchmark::State& state)
{
    const StartedEngine engine;
    QXDependencyOptions options;
    options.modeWord = QXDependencyOptions::AllOptions;
    for (auto _ : state) {
        state.PauseTiming();
        // Takes away the sources and copies of the iteration before, whose names would make the
        // search longer.
        engine.context->ClearAll();
        std::vector<QXObject*> sources;
        for (int i = 0; i < state.range(0); ++i) {
            const std::string name = "Object" + std::to_string(i);
            sources.push_back(engine.context->CreateObject(QXClassIds::Object, name.c_str()));
        }
        state.ResumeTiming();
        for (QXObject* source : sources)
            benchmark::DoNotOptimize(engine.context->CopyObject(source, &options));
    }
}
BENCHMARK(CopyNamedObjects)->Arg(500)->Arg(5'000)->Unit(benchmark::kMillisecond);

/// Bytes of heap in use after each of ten rounds of filling and clearing.
void MemoryOfTenRounds(benchmark::State& state)
{
    const StartedEngine engine;
    // glibc counts blocks that are mapped on their own in hblkhd, not in uordblks, so large arrays
    // would be missed without the sum.
    const auto inUse = [] { return static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd); };
    for (auto _ : state) {
        const double before = inUse();
        // The returned ids are freed at the end of this statement, so they are not part of the
        // bytes per object.
        Fill(*engine.context, ObjectCount);
        state.counters["bytes per object"] = (inUse() - before) / ObjectCount;
        engine.context->ClearAll();
        // Growth is counted from here, so what the first round leaves allocated is not held
        // against the nine that follow.
        const double afterFirst = inUse();
        for (int round = 1; round < 10; ++round) {
            Fill(*engine.context, ObjectCount);
            engine.context->ClearAll();
        }
        state.counters["growth in bytes"] = inUse() - afterFirst;
    }
}
// A second iteration would start on a used engine, and its bytes per object would leave out what
// the first one left allocated.
BENCHMARK(MemoryOfTenRounds)->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace

/*
 * Measures what parameters and scenes of the engine cost against plain C++ that does comparable
 * work. Each benchmark starts its own engine, builds what shouldn't be timed, and hands a baseline
 * and the real work to MeasureAgainst, which runs them by turns and reports the ratio. The
 * parameter benchmarks also read allocationCount around the work, which covers the whole program
 * because new and delete are replaced. Objects are made through the context and not deleted one by
 * one, except for the scenes that FillScene ends.
 */
#include "benchmarks/Allocations.h"
#include "benchmarks/Ratio.h"
#include "benchmarks/StartedEngine.h"

#include "Sources/objects/QXObjectState.h"
#include "behavior/parameters/QXParameter.h"
#include "behavior/parameters/QXParameterTypes.h"
#include "behavior/scenes/QXScene.h"

#include <memory>
#include <vector>

namespace {

constexpr int ParameterCount = 1'000'000;

/// What a parameter would be with nothing but its number.
class PlainValue
{
public:
    // Gives each value a virtual table, so that the baseline has indirect calls as well.
    virtual ~PlainValue() = default;
    virtual void Store(float newValue) { value = newValue; }
    virtual float Read() const { return value; }

private:
    float value = 0.0f;
};

QXParameter* MakeFloat(QXEngineContext* context)
{
    // The object starts as a general parameter and becomes a Float by the second call, so both
    // steps are part of the measured creation.
    auto* parameter = static_cast<QXParameter*>(context->CreateObject(QXClassIds::Parameter));
    parameter->ChangeTypeByGuid(QXParameterTypes::Float);
    return parameter;
}

/// A million Float parameters made and cleared, against as many plain values on the heap.
void CreateFloatParameters(benchmark::State& state)
{
    const StartedEngine engine;
    std::int64_t allocated = 0;
    MeasureAgainst(
        state,
        [] {
            std::vector<std::unique_ptr<PlainValue>> values;
            for (int i = 0; i < ParameterCount; ++i)
                values.push_back(std::make_unique<PlainValue>());
        },
        [&] {
            // Read again before ClearAll, so the clearing is timed but its allocations aren't
            // counted. Each iteration overwrites the number: 3,000,000 allocations in the last one
            // would show as 3 each.
            const std::int64_t before = allocationCount;
            for (int i = 0; i < ParameterCount; ++i)
                MakeFloat(engine.context);
            allocated = allocationCount - before;
            // Belongs to the timed work, as the baseline also frees its values when its vector
            // goes out of scope. It also keeps one iteration's parameters from piling up on the
            // next.
            engine.context->ClearAll();
        });
    state.counters["allocations each"] = static_cast<double>(allocated) / ParameterCount;
}
// Manual time is needed because MeasureAgainst reports the time of the work alone; otherwise the
// baseline would be counted too.
BENCHMARK(CreateFloatParameters)->UseManualTime()->Unit(benchmark::kMillisecond);

/// A million Float parameters written and read, against plain values behind virtual calls.
void StoreFloatParameters(benchmark::State& state)
{
    const StartedEngine engine;
    std::vector<QXParameter*> parameters;
    std::vector<std::unique_ptr<PlainValue>> values;
    for (int i = 0; i < ParameterCount; ++i) {
        parameters.push_back(MakeFloat(engine.context));
        values.push_back(std::make_unique<PlainValue>());
    }
    std::int64_t allocated = 0;
    MeasureAgainst(
        state,
        [&] {
            float sum = 0.0f;
            for (const auto& value : values) {
                // Each stored number depends on the one read before, 0, 1, 3, 7 and so on, so no
                // step can be left out while the sum is used.
                value->Store(sum);
                sum += value->Read() + 1.0f;
            }
            benchmark::DoNotOptimize(sum);
        },
        [&] {
            const std::int64_t before = allocationCount;
            float sum = 0.0f;
            for (QXParameter* parameter : parameters) {
                parameter->StoreValue(&sum);
                float value;
                parameter->CopyValueOut(&value);
                sum += value + 1.0f;
            }
            benchmark::DoNotOptimize(sum);
            // Adds up over all iterations and isn't divided, so even a single allocation shows in
            // the counter.
            allocated += allocationCount - before;
        });
    state.counters["allocations"] = static_cast<double>(allocated);
}
BENCHMARK(StoreFloatParameters)->UseManualTime()->Unit(benchmark::kMillisecond);

QXScene* MakeScene(QXEngineContext* context, const std::vector<QXSceneObject*>& members)
{
    auto* scene = static_cast<QXScene*>(context->CreateObject(QXClassIds::Scene));
    // The insertions must lie between the two calls; the scene is handed out with batching off
    // again.
    scene->BatchAdditions(true);
    for (QXSceneObject* member : members)
        scene->InsertObject(member, true);
    scene->BatchAdditions(false);
    return scene;
}

std::vector<QXSceneObject*> MakeMembers(QXEngineContext* context, int count)
{
    std::vector<QXSceneObject*> members;
    for (int i = 0; i < count; ++i)
        members.push_back(static_cast<QXSceneObject*>(context->CreateObject(QXClassIds::BeObject)));
    return members;
}

/// A scene filled in one batch, each member looked up, and the scene ended; against a bare table.
void FillScene(benchmark::State& state)
{
    const StartedEngine engine;
    const std::vector<QXSceneObject*> members = MakeMembers(engine.context, static_cast<int>(state.range(0)));
    MeasureAgainst(
        state,
        [&] {
            // Local to the baseline, so its destruction is timed like that of the scene.
            JxHashMap<QXObjectId, QXSceneEntry> table;
            for (const QXSceneObject* member : members) {
                QXSceneEntry entry;
                entry.Init(member);
                table.Insert(member->GetId(), std::move(entry));
            }
            for (const QXSceneObject* member : members)
                benchmark::DoNotOptimize(table.FindValue(member->GetId()));
        },
        [&] {
            QXScene* scene = MakeScene(engine.context, members);
            for (const QXSceneObject* member : members)
                benchmark::DoNotOptimize(scene->FindEntry(member));
            // Only the scene goes: the members are needed again in the next iteration.
            engine.context->DestroyObject(scene, QXDeletionFlags::ReuseIds);
        });
}
BENCHMARK(FillScene)->Arg(100'000)->UseManualTime()->Unit(benchmark::kMillisecond);

/// A scene's state captured and restored, against copies of as many bytes.
void CaptureScene(benchmark::State& state)
{
    const StartedEngine engine;
    QXScene* scene = MakeScene(engine.context, MakeMembers(engine.context, static_cast<int>(state.range(0))));
    // Sizes the baseline by what SaveSerialized returns for this very scene, so the ratio keeps
    // its meaning when the argument changes.
    const std::vector<char> bytes(
        static_cast<std::size_t>(QXSaveObjectState(scene, ~0u)->SaveSerialized(nullptr)));
    MeasureAgainst(
        state,
        [&] {
            // One copy stands for the capture and one for the restoring, each with its own
            // allocation. In the work, the captured state is a temporary that lives until the load
            // has returned.
            std::vector<char> captured = bytes;
            benchmark::DoNotOptimize(captured.data());
            std::vector<char> restored = captured;
            benchmark::DoNotOptimize(restored.data());
        },
        [&] { QXLoadObjectState(scene, QXSaveObjectState(scene, ~0u).get()); });
}
BENCHMARK(CaptureScene)->Arg(10'000)->UseManualTime()->Unit(benchmark::kMicrosecond);

} // namespace

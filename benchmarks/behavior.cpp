#include "benchmarks/Ratio.h"

#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "behavior/QXParameter.h"
#include "behavior/QXParameterTypes.h"

#include <atomic>
#include <cstdlib>
#include <memory>
#include <new>
#include <vector>

static std::atomic<std::int64_t> allocations = 0;

// Not inlined: the compiler would take malloc and delete for a mismatch.
[[gnu::noinline]] void* operator new(std::size_t size)
{
    ++allocations;
    if (void* block = std::malloc(size))
        return block;
    throw std::bad_alloc();
}
[[gnu::noinline]] void operator delete(void* block) noexcept
{
    std::free(block);
}
[[gnu::noinline]] void operator delete(void* block, std::size_t) noexcept
{
    std::free(block);
}

namespace {

constexpr int ParameterCount = 1'000'000;

/// What a parameter would be with nothing but its number.
class PlainValue
{
public:
    virtual ~PlainValue() = default;
    virtual void Store(float newValue) { value = newValue; }
    virtual float Read() const { return value; }

private:
    float value = 0.0f;
};

class StartedEngine
{
public:
    StartedEngine()
    {
        QXStartEngine(nullptr);
        QXNewContext(context, nullptr, nullptr);
    }
    ~StartedEngine()
    {
        QXDeleteContext(context);
        QXStopEngine();
    }

    QXEngineContext* context = nullptr;
};

QXParameter* MakeFloat(QXEngineContext* context)
{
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
            const std::int64_t before = allocations;
            for (int i = 0; i < ParameterCount; ++i)
                MakeFloat(engine.context);
            allocated = allocations - before;
            engine.context->ClearAll();
        });
    state.counters["allocations each"] = static_cast<double>(allocated) / ParameterCount;
}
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
                value->Store(sum);
                sum += value->Read() + 1.0f;
            }
            benchmark::DoNotOptimize(sum);
        },
        [&] {
            const std::int64_t before = allocations;
            float sum = 0.0f;
            for (QXParameter* parameter : parameters) {
                parameter->StoreValue(&sum);
                float value;
                parameter->CopyValueOut(&value);
                sum += value + 1.0f;
            }
            benchmark::DoNotOptimize(sum);
            allocated += allocations - before;
        });
    state.counters["allocations"] = static_cast<double>(allocated);
}
BENCHMARK(StoreFloatParameters)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

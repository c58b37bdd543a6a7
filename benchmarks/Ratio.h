#pragma once

#include <benchmark/benchmark.h>

#include <chrono>
#include <malloc.h>

/// Runs a piece of work and its plain baseline by turns. The time shown is that of the work; the counter
/// "ratio" is its share of the baseline's time: below 1 it is faster. What prepares the work isn't measured.
template <class Work, class Baseline, class Preparation>
void MeasureAgainst(benchmark::State& state, const Baseline& baseline, const Work& work,
                    const Preparation& prepare)
{
    using Clock = std::chrono::steady_clock;
    const auto seconds = [](const auto& piece) {
        malloc_trim(0); // the heap tidies up late: no piece pays for the one before
        const Clock::time_point start = Clock::now();
        piece();
        benchmark::ClobberMemory();
        return std::chrono::duration<double>(Clock::now() - start).count();
    };
    double workTime = 0.0;
    double baselineTime = 0.0;
    for (auto _ : state) {
        baselineTime += seconds(baseline);
        prepare();
        const double time = seconds(work);
        workTime += time;
        state.SetIterationTime(time);
    }
    state.counters["ratio"] = workTime / baselineTime;
}

template <class Work, class Baseline>
void MeasureAgainst(benchmark::State& state, const Baseline& baseline, const Work& work)
{
    MeasureAgainst(state, baseline, work, [] {});
}

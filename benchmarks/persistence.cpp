#include "benchmarks/Ratio.h"

#include "Sources/QXChunk.h"

#include <cstring>
#include <vector>

namespace {

constexpr int WordCount = 1000000;

const std::vector<std::uint32_t> Source(WordCount, 5);
std::vector<std::uint32_t> Target(WordCount);

void CopyWords()
{
    std::memcpy(Target.data(), Source.data(), 4 * WordCount);
}

/// A large chunk written word by word, against a copy of the same words.
void WriteWords(benchmark::State& state)
{
    MeasureAgainst(state, CopyWords, [] {
        const auto chunk = QXNewChunk(1);
        chunk->BeginWriting();
        for (const std::uint32_t word : Source)
            chunk->PutDword(word);
        chunk->Finish();
        benchmark::DoNotOptimize(chunk->Words());
    });
}
BENCHMARK(WriteWords)->UseManualTime()->Unit(benchmark::kMillisecond);

/// As many words in objects of ordinary size, each of which takes over its base's chunk twice.
void WriteSmallObjects(benchmark::State& state)
{
    constexpr int wordsPerObject = 100;
    MeasureAgainst(state, CopyWords, [] {
        for (int object = 0; object < WordCount / wordsPerObject; ++object) {
            std::unique_ptr<QXChunk> base;
            for (const int words : {10, 30, 54}) {
                auto chunk = QXNewChunk(1);
                chunk->BeginWriting();
                chunk->AbsorbChunk(std::move(base));
                chunk->BeginSection(static_cast<std::uint32_t>(words));
                for (int i = 0; i < words; ++i)
                    chunk->PutInt(i);
                base = std::move(chunk);
            }
            base->Finish();
            benchmark::DoNotOptimize(base->Words());
        }
    });
}
BENCHMARK(WriteSmallObjects)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Taking over a large base, which must not depend on its size.
void AbsorbLargeBase(benchmark::State& state)
{
    std::unique_ptr<QXChunk> base = QXNewChunk(1);
    base->BeginSection(1);
    for (const std::uint32_t word : Source)
        base->PutDword(word);
    MeasureAgainst(state, CopyWords, [&] {
        auto chunk = QXNewChunk(2);
        chunk->BeginWriting();
        chunk->AbsorbChunk(std::move(base));
        base = std::move(chunk);
    });
}
BENCHMARK(AbsorbLargeBase)->UseManualTime()->Unit(benchmark::kMillisecond);

void ReadWords(benchmark::State& state)
{
    const auto chunk = QXNewChunk(1);
    chunk->PutRawBytes(4 * WordCount, Source.data());
    MeasureAgainst(state, CopyWords, [&] {
        chunk->BeginReading();
        for (std::uint32_t& word : Target)
            word = chunk->FetchDword();
    });
}
BENCHMARK(ReadWords)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

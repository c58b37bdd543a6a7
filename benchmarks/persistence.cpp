#include "benchmarks/Ratio.h"

#include "Sources/QXChunk.h"

#include <algorithm>
#include <vector>

namespace {

constexpr int WordCount = 1000000;
const std::vector<std::uint32_t> Source(WordCount, 5);

/// Writes the states of so many objects, a million words in all, and keeps them as a save does; against plain
/// copies of the same words. Every object takes over its base's chunk twice.
void WriteObjects(benchmark::State& state)
{
    const int objectCount = static_cast<int>(state.range(0));
    const int wordsPerClass = WordCount / objectCount / 3;

    const auto copyWords = [&] {
        std::vector<std::vector<std::uint32_t>> copies;
        for (int object = 0; object < objectCount; ++object)
            copies.emplace_back(Source.begin(), Source.begin() + 3 * wordsPerClass);
    };
    const auto writeChunks = [&] {
        std::vector<std::unique_ptr<QXChunk>> chunks;
        for (int object = 0; object < objectCount; ++object) {
            std::unique_ptr<QXChunk> chunk;
            for (const QXClassId classId : {1, 19, 33}) {
                std::unique_ptr<QXChunk> base = std::exchange(chunk, QXNewChunk(classId));
                chunk->BeginWriting();
                chunk->AbsorbChunk(std::move(base));
                chunk->BeginSection(classId);
                std::for_each_n(Source.begin(), wordsPerClass - 2,
                                [&](std::uint32_t word) { chunk->PutDword(word); });
            }
            chunk->Finish();
            chunks.push_back(std::move(chunk));
        }
    };
    MeasureAgainst(state, copyWords, writeChunks);
}
BENCHMARK(WriteObjects)->Arg(10)->Arg(10000)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Takes over a base of a million words, against a copy of them.
void AbsorbLargeBase(benchmark::State& state)
{
    std::vector<std::uint32_t> target(WordCount);
    std::unique_ptr<QXChunk> base = QXNewChunk(1);
    base->PutRawBytes(4 * WordCount, Source.data());
    const auto copyWords = [&] { std::copy(Source.begin(), Source.end(), target.begin()); };
    const auto absorb = [&] {
        auto chunk = QXNewChunk(2);
        chunk->BeginWriting();
        chunk->AbsorbChunk(std::move(base));
        base = std::move(chunk);
    };
    MeasureAgainst(state, copyWords, absorb);
}
BENCHMARK(AbsorbLargeBase)->UseManualTime()->Iterations(1000)->Unit(benchmark::kNanosecond);

/// Reads a million words one by one, against a copy of them.
void ReadWords(benchmark::State& state)
{
    std::vector<std::uint32_t> target(WordCount);
    const std::unique_ptr<QXChunk> chunk = QXNewChunk(1);
    chunk->PutRawBytes(4 * WordCount, Source.data());
    const auto copyWords = [&] { std::copy(Source.begin(), Source.end(), target.begin()); };
    const auto readWords = [&] {
        chunk->BeginReading();
        for (std::uint32_t& word : target)
            word = chunk->FetchDword();
    };
    MeasureAgainst(state, copyWords, readWords);
}
BENCHMARK(ReadWords)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

#include "benchmarks/Ratio.h"

#include "Sources/QXEngine.h"
#include "Sources/files/QXChunk.h"
#include "Sources/files/QXFile.h"
#include "Sources/objects/QXClassDefinition.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <vector>
#include <zlib.h>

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

/// The positions of a bent sheet's points.
std::vector<float> MakeSheet(int pointCount)
{
    std::vector<float> values;
    for (int i = 0; i < pointCount; ++i) {
        const auto x = static_cast<float>(i % 100);
        const auto y = static_cast<float>(i / 100);
        values.insert(values.end(), {x, y, std::floor(100.0f * std::sin(0.1f * (x + y)))});
    }
    return values;
}

/// Saves its share of a sheet.
class Patch : public QXObject
{
public:
    using QXObject::QXObject;

    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t flags) override
    {
        std::unique_ptr<QXChunk> chunk = QXNewChunk(QXClassIds::Object, file);
        chunk->BeginWriting();
        chunk->AbsorbChunk(QXObject::SaveState(file, flags));
        chunk->BeginSection(1);
        const std::size_t first = (GetId() - 1) * valueCount;
        for (std::size_t i = first; i < first + valueCount; ++i)
            chunk->PutFloat(sheet[i]);
        return chunk;
    }

    static inline std::vector<float> sheet;
    static inline std::size_t valueCount = 0;
};

/// Kilobytes that the system reports for this process.
double ReadStatus(const std::string& name)
{
    std::ifstream status("/proc/self/status");
    for (std::string line; std::getline(status, line);)
        if (line.starts_with(name))
            return std::atof(line.c_str() + name.size());
    return 0.0;
}

/// How far the process grows meanwhile, in megabytes.
template <class Piece>
double PeakGrowth(const Piece& piece)
{
    malloc_trim(0);
    std::ofstream("/proc/self/clear_refs") << 5; // the peak starts anew
    const double before = ReadStatus("VmRSS:");
    piece();
    return (ReadStatus("VmHWM:") - before) / 1000;
}

/// Saves so many objects, five million points in all, into a packed file; against zlib alone on the same data
/// at the same level. Both begin with memory that the system hands out anew, which can take as long as a
/// third of the packing.
void SaveFile(benchmark::State& state)
{
    const int objectCount = static_cast<int>(state.range(0));
    QXStartEngine(nullptr);
    QXClassCallbacks& callbacks = QXGetClassRecord(QXClassIds::Object).callbacks;
    callbacks.create = &QXCreateObjectOf<Patch>;
    callbacks.release = &QXReleaseObjectOf<Patch>;
    QXEngineContext* context = nullptr;
    QXNewContext(context, nullptr, nullptr);
    Patch::sheet = MakeSheet(5000000);
    Patch::valueCount = Patch::sheet.size() / objectCount;
    for (int i = 0; i < objectCount; ++i)
        context->CreateObject(QXClassIds::Object);

    const std::string name = std::filesystem::temp_directory_path() / "bench_persistence.zko";
    QXSceneFileHeader header;
    const auto save = [&](int writeMode) {
        context->SetFileWriteMode(writeMode);
        const std::unique_ptr<QXSceneFile> file = context->CreateSceneFile();
        file->BeginSave(name.c_str(), ~0u);
        file->AddObjectArray(context->GetObjectIdsOfClass(QXClassIds::Object), objectCount, ~0u);
        if (file->CompleteSave() != 0)
            state.SkipWithError("the file can't be saved");
        header = file->GetLastHeader();
    };
    save(0);
    std::vector<Bytef> data(header.dataSize);
    std::ifstream plain(name, std::ios::binary);
    plain.seekg(QXSceneFileHeader::Size + header.headerSize);
    plain.read(reinterpret_cast<char*>(data.data()), header.dataSize);

    std::vector<Bytef> packed(compressBound(header.dataSize));
    const auto pack = [&] {
        const std::vector<Bytef> source = data;
        uLongf size = packed.size();
        compress2(packed.data(), &size, source.data(), source.size(), context->GetCompressionLevel());
    };
    const auto savePacked = [&] { save(8); };
    state.counters["dataMB"] = header.dataSize / 1e6;
    state.counters["peakMB"] = PeakGrowth(savePacked);
    MeasureAgainst(state, pack, savePacked);
    std::filesystem::remove(name);
    QXDeleteContext(context);
    QXStopEngine();
}
BENCHMARK(SaveFile)->Arg(10)->Arg(50000)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

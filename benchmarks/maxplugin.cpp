#include "maxplugin/Max2Zko.h"
#include "platform/host/HostDialogs.h"
#include "platform/host/HostInterface.h"
#include "platform/host/samples/SampleScene.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;

/// The most memory that the process held since the last call.
double PeakMegabytes()
{
    double kilobytes = 0.0;
    std::ifstream status("/proc/self/status");
    for (std::string word; status >> word;) {
        if (word == "VmHWM:")
            status >> kilobytes;
    }
    std::ofstream("/proc/self/clear_refs") << 5;
    return kilobytes / 1024.0;
}

/// What every exporter must do at least: take each position, face and pixel of the scene once.
void CopyPlainly(const Scene& scene)
{
    std::vector<Point3> positions;
    std::vector<FaceCorners> faces;
    std::vector<std::uint32_t> pixels;
    std::set<const void*> done;
    for (int i = 0; i < scene.Root()->ChildCount(); i++) {
        const Node& node = *scene.Root()->Child(i);
        const HostObject* object = node.Evaluate(0).object;
        if (done.insert(object).second) {
            const Mesh& mesh = static_cast<const TriObject&>(*object).mesh;
            positions.insert(positions.end(), mesh.vertices.begin(), mesh.vertices.end());
            for (const Face& face : mesh.faces)
                faces.push_back(face.vertices);
        }
        const auto* map = static_cast<const BitmapTexture*>(node.material->Map(StandardMap::Diffuse));
        if (done.insert(map).second) {
            const Bitmap& image = *map->bitmap;
            std::size_t next = pixels.size();
            pixels.resize(next + static_cast<std::size_t>(image.Width() * image.Height()));
            for (int y = 0; y < image.Height(); y++)
                for (int x = 0; x < image.Width(); x++)
                    pixels[next++] = image.Pixel(x, y);
        }
    }
    benchmark::DoNotOptimize(positions.data());
    benchmark::DoNotOptimize(faces.data());
    benchmark::DoNotOptimize(pixels.data());
}

/// Seconds and the peak of memory of each phase of one export, told apart by the host's progress bar.
class PhaseWatch
{
public:
    explicit PhaseWatch(benchmark::State& state) : state(state) { PeakMegabytes(); }

    void operator()(const Progress& progress)
    {
        step++;
        if (step == 1)
            End("start");
        else if (step == 2)
            End("materials");
        else if (!progress.running)
            End("objects");
    }
    void End(const std::string& phase)
    {
        const Clock::time_point now = Clock::now();
        state.counters[phase + "_s"] = std::chrono::duration<double>(now - begin).count();
        state.counters[phase + "_MB"] = PeakMegabytes();
        begin = Clock::now();
    }

private:
    benchmark::State& state;
    Clock::time_point begin = Clock::now();
    int step = 0;
};

/// One export of a large scene. The counter "ratio" is its time as a multiple of a plain copy's.
void ExportLargeScene(benchmark::State& state)
{
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / "quillmar-benchmark";
    std::filesystem::create_directories(folder);
    Interface* host = GetCOREInterface();
    host->SetFolder(Interface::PluginConfigFolder, folder.string());
    host->OpenScene(MakeSampleScene("large", (folder / "maps").string()));
    PluginLoad(nullptr);
    for (auto _ : state) {
        const Clock::time_point start = Clock::now();
        CopyPlainly(host->OpenedScene());
        const Clock::time_point copied = Clock::now();
        Max2Zko exporter;
        exporter.options.ExportBlendShapes = true;
        PhaseWatch watch(state);
        host->WatchProgress([&watch](const Progress& progress) { watch(progress); });
        exporter.ExportScene((folder / "large.zko").c_str(), host, false);
        watch.End("passesAndFile");
        host->WatchProgress(nullptr);
        state.counters["ratio"] = (Clock::now() - copied) / std::chrono::duration<double>(copied - start);
    }
    PluginUnload();
    host->OpenScene(nullptr);
    std::filesystem::remove_all(folder);
}
BENCHMARK(ExportLargeScene)->Iterations(1)->Unit(benchmark::kMillisecond);

} // namespace

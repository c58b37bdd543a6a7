/*
 * Times exports of the plug-in inside the host and relates them to a yardstick. One benchmark sets
 * a single export of a large sample scene against a plain copy of its data and splits it into
 * phases; the other exports a small town and one ten times larger and compares the time for each
 * node. A LoadedHost has to exist first, since it makes the folder for textures and exports and
 * loads the plug-in before a scene is opened. Each exporter serves one export and is then dropped.
 */
#include "maxplugin/Max2Zko.h"
#include "platform/host/HostDialogs.h"
#include "platform/host/HostInterface.h"
#include "platform/host/samples/SampleParts.h"
#include "platform/host/samples/SampleScene.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <ctime>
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
    // On Linux, a 5 written here resets the peak to what the process holds now, so the next call
    // reports at least that much, not just what was added.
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
            // The casts here and below aren't checked, so each child of the root must evaluate to
            // a TriObject and have a material with a bitmap texture as its diffuse map.
            const Mesh& mesh = static_cast<const TriObject&>(*object).mesh;
            positions.insert(positions.end(), mesh.vertices.begin(), mesh.vertices.end());
            for (const Face& face : mesh.faces)
                faces.push_back(face.vertices);
        }
        const auto* map = static_cast<const BitmapTexture*>(node.material->Map(StandardMap::Diffuse));
        if (done.insert(map).second) {
            const Bitmap& image = *map->bitmap;
            // Where this image starts among the pixels: after 10 pixels, one of 2 x 3 fills 10 to
            // 15.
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
    // Called for its reset alone, so that earlier peaks don't count in the first phase.
    explicit PhaseWatch(benchmark::State& state) : state(state) { PeakMegabytes(); }

    // The first report ends the start and the second the materials; later ones pass unheeded until
    // one says that the bar no longer runs. What follows has no report of its own, so the caller
    // ends it through End.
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
    // The clock is read before the memory and started anew after it, so that reading /proc belongs
    // to no phase.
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

/// A temporary folder, and the host with the plug-in.
class LoadedHost
{
public:
    // The folder is created and set before PluginLoad, so that it's there from the plug-in's first
    // call on.
    LoadedHost()
    {
        std::filesystem::create_directories(folder);
        host->SetFolder(Interface::PluginConfigFolder, folder.string());
        PluginLoad(nullptr);
    }
    // The folder goes last, since the maps of the open scene lie in it.
    ~LoadedHost()
    {
        PluginUnload();
        host->OpenScene(nullptr);
        std::filesystem::remove_all(folder);
    }
    Interface* operator->() const { return host; }
    void Export(Max2Zko& exporter) const { exporter.ExportScene(File("scene.zko").c_str(), host, false); }
    std::string File(const char* name) const { return (folder / name).string(); }

private:
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / "quillmar-benchmark";
    Interface* const host = GetCOREInterface();
};

/// One export of a large scene. The counter "ratio" is its time as a multiple of a plain copy's.
void ExportLargeScene(benchmark::State& state)
{
    const LoadedHost host;
    host->OpenScene(MakeSampleScene("large", host.File("maps")));
    for (auto _ : state) {
        const Clock::time_point start = Clock::now();
        CopyPlainly(host->OpenedScene());
        const Clock::time_point copied = Clock::now();
        Max2Zko exporter;
        exporter.options.ExportBlendShapes = true;
        PhaseWatch watch(state);
        // The host keeps a callback that refers to this iteration's watch, so it has to be taken
        // back before the watch goes out of scope.
        host->WatchProgress([&watch](const Progress& progress) { watch(progress); });
        host.Export(exporter);
        watch.End("passesAndFile");
        host->WatchProgress(nullptr);
        // Export time over copy time, with the setup of exporter and watch included: 0.5 s after a
        // copy of 0.02 s gives 25.
        state.counters["ratio"] = (Clock::now() - copied) / std::chrono::duration<double>(copied - start);
    }
}
BENCHMARK(ExportLargeScene)->Iterations(1)->Unit(benchmark::kMillisecond);

/// Houses that move, each with a layered wall, a simpler form and a face behind its window. Two neighbours at
/// a time look the same, and nobody else does. Bricks differ in their place in the texture alone.
std::unique_ptr<Scene> MakeTown(int houseCount, const std::string& mapFolder)
{
    constexpr int KeyCount = 30;
    auto scene = std::make_unique<Scene>();
    scene->animationRange = {0, Frame(KeyCount)};
    SampleImages images(*scene, mapFolder);
    for (int i = 0; i < houseCount; i++) {
        const std::string number = std::to_string(100000 + i);
        // Whole division makes the pairs: houses 0 and 1 get look 0, houses 2 and 3 look 1.
        const auto look = static_cast<float>(i / 2);
        const auto paint = [&](const char* name) {
            auto* material = scene->Make<StandardMaterial>(name + number);
            material->SetMap(
                StandardMap::Diffuse, images.Paint(name + number + ".bmp", 6, 8, [&](float u, float v) {
                    // Look 1 gives 0.37 and 0.011. The first part comes round to about 0 again at
                    // look 100, where the second is about 0.1 and keeps the two apart.
                    return Color{std::fmod(look * 0.37f, 1.0f), std::fmod(look * 0.011f, 1.0f), u * v};
                }));
            return material;
        };
        StandardMaterial* wall = paint("Wall");
        wall->SetMap(StandardMap::Opacity, wall->Map(StandardMap::Diffuse));
        auto* mossy = scene->Make<Material>(CompositeMaterialClass, "Mossy" + number);
        // The wall serves three times: as a layer here, as the second part of the whole and as the
        // simple form's material.
        mossy->subMaterials = {wall, paint("Moss")};
        auto* whole = scene->Make<Material>(MultiMaterialClass, "Whole" + number);
        whole->subMaterials = {mossy, wall};

        const Point3 size{1, 1, 1 + look * 0.01f};
        Node* house = scene->AddNode("House" + number, scene->Make<TriObject>(MakeBox({0, 0, 0}, size)));
        house->material = whole;
        // The house rests at 0 up to key 15, then moves one unit a key and reaches 14 at key 29,
        // so many keys lie on a line between their neighbours.
        std::vector<LinearKey<Point3>> way;
        for (int key = 0; key < KeyCount; key++)
            way.push_back({Frame(key), {look, static_cast<float>(std::max(key - KeyCount / 2, 0)), 0}});
        Place(*scene, house, {})->positionController = scene->Make<KeyedController>(way);
        Node* simple =
            scene->AddNode("House" + number + "_LOD1", scene->Make<TriObject>(MakeSheet(1, 1, size.z, 1)));
        simple->material = wall;
        scene->selectionSets.push_back({"House" + number, {house, simple}});

        Mesh brick = MakeBox({0, 0, 0}, {1, 1, 1});
        // Gives each brick its own place: a corner at (0, 0) of brick 250 goes to (50, 2) * 0.01 =
        // (0.5, 0.02).
        for (Point3& corner : brick.MakeMap(1).vertices)
            corner = (corner + Point3{static_cast<float>(i % 100), static_cast<float>(i / 100), 0}) * 0.01f;
        scene->AddNode("Brick" + number, scene->Make<TriObject>(std::move(brick)));

        Mesh face = MakeSheet(2, 2, size.z, 1);
        auto* morpher = scene->Make<Morpher>();
        MorphChannel& smile = morpher->MakeChannel(1);
        smile.name = "Smile";
        // Has to be taken before the mesh is moved into its object below. Only the first corner
        // gets a new height.
        smile.target = face.vertices;
        smile.target.front().z = 1;
        smile.weightController = scene->Make<KeyedController>(
            std::vector<LinearKey<float>>{{0, 0}, {Frame(9), 0}, {Frame(20), 100}});
        scene->AddNode("Face" + number, scene->Make<DerivedObject>(scene->Make<TriObject>(std::move(face)),
                                                                   std::vector<Modifier*>{morpher}));
    }
    return scene;
}

/// Of the quickest of some exports, since others need the processor, too.
double ProcessorSeconds(const LoadedHost& host, const ExportOptions& options, int exportCount)
{
    std::clock_t least = 0;
    for (int i = 0; i < exportCount; i++) {
        Max2Zko exporter;
        exporter.options = options;
        // std::clock counts the processor time of the whole process, so waiting for the disk is
        // left out, while the work of further threads is included.
        const std::clock_t start = std::clock();
        host.Export(exporter);
        const std::clock_t time = std::clock() - start;
        // The first time replaces the initial 0, which would otherwise remain the least.
        least = i == 0 ? time : std::min(least, time);
    }
    return static_cast<double>(least) / CLOCKS_PER_SEC;
}

struct Pass
{
    const char* name;
    void (*switchOn)(ExportOptions& options);
};

// The benchmark's argument is an index into this table. When the entries are applied together,
// they run in this order, so the last mode set is Character.
constexpr Pass Passes[] = {
    {"nothing more", [](ExportOptions&) {}},
    {"metres", [](ExportOptions& options) { options.unitIsMeter = true; }},
    {"sets as groups", [](ExportOptions& options) { options.SelectionAsGroup = true; }},
    {"cut meshes", [](ExportOptions& options) { options.splitMesh = true; }},
    {"levels of detail", [](ExportOptions& options) { options.LOD = true; }},
    {"blend shapes",
     [](ExportOptions& options) { options.ExportBlendShapes = options.ExportBlendShapeAnims = true; }},
    {"channel settings", [](ExportOptions& options) { options.ReadChannels = true; }},
    {"alpha maps", [](ExportOptions& options) { options.exportAlphaMap = true; }},
    {"sizes of textures", [](ExportOptions& options) { options.usePower2 = true; }},
    {"shared textures", [](ExportOptions& options) { options.DASITexture = true; }},
    {"shared materials", [](ExportOptions& options) { options.DASIMaterial = true; }},
    {"shared meshes", [](ExportOptions& options) { options.DASIMesh = true; }},
    {"shared animations", [](ExportOptions& options) { options.DASIAnimation = true; }},
    {"reduced keys", [](ExportOptions& options) { options.reduceRedondantKeys = true; }},
    {"level", [](ExportOptions& options) { options.SetMode(ExportMode::Level); }},
    {"character",
     [](ExportOptions& options) {
         options.SetMode(ExportMode::Character);
         options.alignAnimOnZ = true;
     }},
};

/// Exports of two scenes, one ten times as large as the other, with an option that adds work. The counter
/// "ratio" is the time for each node of the large one, as a multiple of that in the small one.
void ExportGrowingScene(benchmark::State& state)
{
    constexpr int SmallCount = 300;
    const LoadedHost host;
    ExportOptions options;
    options.ReadChannelsFilename = host.File("channels.txt").c_str();
    // Written whether or not the pass reads it, and closed at the end of the statement, so it's
    // complete before an export. House and moss 100000 are among the first that MakeTown makes.
    std::ofstream(options.ReadChannelsFilename.CStr())
        << "setchannel House100000_Mesh Moss100000 true true one one\n";
    // DenseRange includes its upper end, so the arguments run from 0 to 16 for 16 entries, and the
    // one past the table switches everything on.
    if (const auto index = static_cast<std::size_t>(state.range(0)); index < std::size(Passes)) {
        Passes[index].switchOn(options);
        state.SetLabel(Passes[index].name);
    } else {
        for (const Pass& pass : Passes)
            pass.switchOn(options);
        state.SetLabel("all of them");
    }
    // The first exports of a process also pay for its memory, which would count as growth.
    host->OpenScene(MakeTown(10 * SmallCount, host.File("maps")));
    ProcessorSeconds(host, options, 2);
    for (auto _ : state) {
        host->OpenScene(MakeTown(SmallCount, host.File("maps")));
        const double small = ProcessorSeconds(host, options, 10);
        host->OpenScene(MakeTown(10 * SmallCount, host.File("maps")));
        const double large = ProcessorSeconds(host, options, 2);
        state.SetIterationTime(large);
        // Near 1, the time grows in step with the scene; work that grows with its square would
        // come near 10. For example, 0.1 s and 1.2 s give 1.2.
        state.counters["ratio"] = large / (10 * small);
    }
}
BENCHMARK(ExportGrowingScene)
    ->DenseRange(0, std::size(Passes))
    ->Iterations(1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

} // namespace

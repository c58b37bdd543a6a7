/*
 * Times routines of the math library next to hand-written loops or their standard counterparts.
 * Input is prepared first; then MeasureAgainst gets two callables that do the same work on the
 * same data, the plain one first and the library's second. The conversion to 256 colours has no
 * plain rival and runs its own timed loop. Pictures travel as a JxImageDesc, whose image pointer
 * refers to a buffer held elsewhere, so that buffer must outlive the call.
 */
#include "benchmarks/Ratio.h"

#include "mathlib/containers/JxHashMap.h"
#include "mathlib/math/JxTransform.h"
#include "mathlib/memory/JxMemoryPools.h"
#include "mathlib/pictures/JxPixelConverter.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <numeric>
#include <random>
#include <string>
#include <unordered_map>
#include <vector>

namespace {

struct Vertex
{
    // Has to stay the first member: the library call below passes the address of the whole record
    // as that of its first point.
    JxVec3 position;
    JxVec3 normal;
    JxVec2 texture;
};

/// A million positions in the vertex records of meshes of ordinary size, against a plain loop.
void TransformInterleavedPoints(benchmark::State& state)
{
    constexpr int MeshCount = 1000;
    constexpr int VertexCount = 1000;
    const std::vector<Vertex> source(VertexCount, Vertex{{1, 2, 3}, {0, 0, 1}, {0, 1}});
    std::vector<Vertex> target(VertexCount);
    JxMat4 matrix;
    JxMatrixFromEulerAngles(matrix, 0.1f, 0.2f, 0.3f);

    // Repeats the transform on the same thousand vertices. ClobberMemory makes the compiler assume
    // that memory is read and changed after each mesh, so it can't drop the repeats.
    const auto forEachMesh = [](const auto& transform) {
        for (int mesh = 0; mesh < MeshCount; ++mesh) {
            transform();
            benchmark::ClobberMemory();
        }
    };
    const auto plain = [&] {
        for (int i = 0; i < VertexCount; ++i) {
            const JxVec3 p = source[i].position;
            // Points are row vectors with an implied fourth component of 1, so row 3 of the matrix
            // adds the translation. Normals and texture coordinates stay untouched.
            for (int axis = 0; axis < 3; ++axis)
                target[i].position[axis] =
                    p.x * matrix[0][axis] + p.y * matrix[1][axis] + p.z * matrix[2][axis] + matrix[3][axis];
        }
    };
    const auto library = [&] {
        JxTransformStridedPoints({target.data(), sizeof(Vertex)}, {source.data(), sizeof(Vertex)}, matrix,
                                 VertexCount);
    };
    MeasureAgainst(
        state, [&] { forEachMesh(plain); }, [&] { forEachMesh(library); });
}
BENCHMARK(TransformInterleavedPoints)->UseManualTime()->Unit(benchmark::kMillisecond);

// Pictures: 2048 x 2048 pixels of 32 bits, with some detail in them.

constexpr int PictureSize = 2048;

struct Picture
{
    // Reserves 4 bytes a pixel whatever the format, so a 16-bit picture fills only half: its lines
    // take 2048 * 16 / 8 = 4096 bytes. The description points into this object's own vector; a
    // move keeps that address valid, but a copy would still point into the picture it came from.
    Picture(JxPixelFormat format, int size) : pixels(std::size_t{4} * size * size)
    {
        JxImageDescForPixelFormat(format, desc);
        desc.width = desc.height = size;
        desc.bytesPerLine = static_cast<int>(size * desc.bitsPerPixel / 8);
        desc.image = pixels.data();
    }

    std::vector<std::uint8_t> pixels;
    JxImageDesc desc;
};

const Picture& DetailedPicture()
{
    // Built on the first call and shared by the picture benchmarks, which fetch it before they
    // start measuring.
    static const Picture picture = [] {
        Picture made(JxPixelFormats::Argb8888, PictureSize);
        std::uint8_t* pixel = made.desc.image;
        for (int y = 0; y < PictureSize; ++y)
            for (int x = 0; x < PictureSize; ++x, pixel += 4) {
                // Stays within a byte: the wave spans 28 to 228 and the pattern adds at most 15,
                // so the highest value is 243.
                pixel[0] = static_cast<std::uint8_t>(128 + 100 * std::sin(x * 0.011) + (x ^ y) % 16);
                pixel[1] =
                    static_cast<std::uint8_t>(128 + 100 * std::sin(y * 0.017 + x * 0.003) + x * y % 16);
                pixel[2] = static_cast<std::uint8_t>(x / 8);
                pixel[3] = 255;
            }
        return made;
    }();
    return picture;
}

/// What one writes without a library: each pixel and channel by its masks.
void ConvertByMasks(const JxImageDesc& from, const JxImageDesc& to)
{
    const std::uint32_t masks[4][2] = {{from.redMask, to.redMask},
                                       {from.greenMask, to.greenMask},
                                       {from.blueMask, to.blueMask},
                                       {from.alphaMask, to.alphaMask}};
    for (int y = 0; y < from.height; ++y)
        for (int x = 0; x < from.width; ++x) {
            std::uint32_t pixel;
            std::memcpy(&pixel, from.image + y * from.bytesPerLine + x * 4, 4);
            std::uint32_t result = 0;
            for (const auto& [fromMask, toMask] : masks) {
                // Lines up the highest bits of both masks. With 0x00ff0000 and 0xf800 the widths
                // are 24 and 16, so the channel moves right by 8 and the target mask cuts off its
                // low bits without rounding; a negative difference moves it left.
                const int lost = std::bit_width(fromMask) - std::bit_width(toMask);
                const std::uint32_t channel = pixel & fromMask;
                result |= (lost >= 0 ? channel >> lost : channel << -lost) & toMask;
            }
            std::memcpy(to.image + y * to.bytesPerLine + x * 2, &result, 2);
        }
}

void HalveByPixels(const JxImageDesc& from, const JxImageDesc& to)
{
    for (int y = 0; y < to.height; ++y)
        for (int x = 0; x < to.width; ++x)
            for (int channel = 0; channel < 4; ++channel) {
                const std::uint8_t* const pixel =
                    from.image + 2 * y * from.bytesPerLine + 2 * x * 4 + channel;
                to.image[y * to.bytesPerLine + x * 4 + channel] = static_cast<std::uint8_t>(
                    (pixel[0] + pixel[4] + pixel[from.bytesPerLine] + pixel[from.bytesPerLine + 4]) / 4);
            }
}

void PictureTo16Bits(benchmark::State& state)
{
    const Picture& source = DetailedPicture();
    Picture result(static_cast<JxPixelFormat>(state.range(0)), PictureSize);
    MeasureAgainst(
        state, [&] { ConvertByMasks(source.desc, result.desc); },
        [&] { JxConvertImage(source.desc, result.desc); });
}
BENCHMARK(PictureTo16Bits)
    ->Arg(JxPixelFormats::Rgb565)
    ->Arg(JxPixelFormats::Argb4444)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

void PictureToHalfSize(benchmark::State& state)
{
    const Picture& source = DetailedPicture();
    Picture result(JxPixelFormats::Argb8888, PictureSize / 2);
    MeasureAgainst(
        state, [&] { HalveByPixels(source.desc, result.desc); },
        [&] { JxResizeImage(source.desc, result.desc); });
}
BENCHMARK(PictureToHalfSize)->UseManualTime()->Unit(benchmark::kMillisecond);

void PictureTo256Colors(benchmark::State& state)
{
    const Picture& source = DetailedPicture();
    std::vector<std::uint8_t> indexes(std::size_t{PictureSize} * PictureSize);
    std::uint8_t palette[256][4] = {};
    JxImageDesc result;
    result.width = result.height = result.bytesPerLine = PictureSize;
    result.bitsPerPixel = 8;
    result.redMask = result.greenMask = result.blueMask = result.alphaMask = 0xff;
    result.bytesPerPaletteEntry = 4;
    result.paletteEntryCount = 256;
    result.palette = palette[0];
    result.image = indexes.data();
    for (auto _ : state)
        JxConvertImage(source.desc, result);

    // Computed after the timed loop. Alpha is left out, and the channels run in opposite orders:
    // byte 2 of a source pixel is compared with byte 0 of its palette entry. Bytes 10, 20, 30
    // against an entry of 30, 20, 12 add 2.
    double error = 0;
    for (std::size_t i = 0; i < indexes.size(); ++i)
        for (int channel = 0; channel < 3; ++channel)
            error += std::abs(source.pixels[i * 4 + 2 - channel] - palette[indexes[i]][channel]);
    state.counters["mean_error"] = error / static_cast<double>(indexes.size() * 3);
}
BENCHMARK(PictureTo256Colors)->Unit(benchmark::kMillisecond);

/// Objects of mixed size, made in a row and freed in random order, against the general heap.
void PooledObjects(benchmark::State& state)
{
    struct Object
    {
        std::size_t size;
        void* block;
    };
    std::mt19937 random(1);
    std::vector<Object> objects(state.range(0));
    // Multiples of 8: a remainder of 0 gives 8 and one of 31 gives 256.
    for (Object& object : objects)
        object.size = 8 * (random() % 32 + 1);
    std::vector<int> order(objects.size());
    std::iota(order.begin(), order.end(), 0);
    std::shuffle(order.begin(), order.end(), random);

    const auto makeAndFree = [&](auto make, auto free) {
        // Filling the whole block makes both allocators pay for touching the memory, not just for
        // handing it out.
        for (Object& object : objects)
            std::memset(object.block = make(object.size), 1, object.size);
        for (int index : order)
            free(objects[index].size, objects[index].block);
    };
    JxMemoryPools& pools = JxMemoryPools::Instance();
    MeasureAgainst(
        state,
        [&] {
            makeAndFree([](std::size_t size) { return std::malloc(size); },
                        [](std::size_t, void* block) { std::free(block); });
        },
        [&] {
            makeAndFree([&](std::size_t size) { return pools.AllocateObject(size); },
                        [&](std::size_t size, void* block) { pools.FreeObject(size, block); });
        });
}
BENCHMARK(PooledObjects)->Arg(1'000'000)->UseManualTime()->Unit(benchmark::kMillisecond);

/// Names inserted into a table and looked up in another order, against std::unordered_map.
void TextKeys(benchmark::State& state)
{
    std::vector<std::string> names;
    for (int i = 0; i < state.range(0); ++i)
        names.push_back("Object " + std::to_string(i));
    // The same names as separate strings, so each lookup succeeds but has to compare text, not
    // addresses.
    std::vector<std::string> wanted = names;
    std::shuffle(wanted.begin(), wanted.end(), std::mt19937(1));

    MeasureAgainst(
        state,
        [&] {
            // Made and destroyed inside the measured call, so growth from empty and the release of
            // the entries count as well.
            std::unordered_map<std::string, int> map;
            for (const std::string& name : names)
                map.emplace(name, 1);
            for (const std::string& name : wanted)
                benchmark::DoNotOptimize(map.find(name));
        },
        [&] {
            JxHashMap<JxString, int> map;
            for (const std::string& name : names)
                map.Insert(name.c_str(), 1);
            for (const std::string& name : wanted)
                benchmark::DoNotOptimize(map.FindValue(name.c_str()));
        });
}
BENCHMARK(TextKeys)->Arg(100'000)->UseManualTime()->Unit(benchmark::kMillisecond);

} // namespace

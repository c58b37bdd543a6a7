/*
 * Times the loading and compressing of one generated picture. Where there is a baseline,
 * MeasureAgainst gets it first and the reader second: libjpeg, libpng or libtiff called directly
 * for files, a plain memcpy for pixels in memory. Block compression has no baseline and reports
 * its pixel rate together with its signal-to-noise ratio. The benchmarks share the picture from
 * DetailedPicture and hold their readers in ReaderPtr, which ends them through Dispose instead of
 * delete.
 */
#include "benchmarks/Ratio.h"

#include "Sources/pictures/QXBitmapReader.h"
#include "mathlib/memory/JxAlignedAlloc.h"
#include "readers/dds/DDSReader.h"
#include "readers/image/ImageReaderPlugin.h"
#include "readers/jpg/JpgReader.h"
#include "readers/png/PngReader.h"
#include "readers/tiff/TiffReader.h"
#include "tests/support/TempFolder.h"

#include <cmath>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>
#include <vector>

#include <jpeglib.h>
#include <png.h>
#include <tiffio.h>

// All pictures have 2048 x 2048 pixels with some detail in them.

namespace {

constexpr int PictureSize = 2048;
constexpr std::size_t PixelCount = std::size_t{PictureSize} * PictureSize;

struct DisposeReader
{
    void operator()(QXDataReader* reader) const { reader->Dispose(); }
};
using ReaderPtr = std::unique_ptr<QXBitmapReader, DisposeReader>;

// The downcast is unchecked, so the argument has to be a QXBitmapReader. The returned pointer owns
// it.
ReaderPtr Own(QXDataReader* reader)
{
    return ReaderPtr(static_cast<QXBitmapReader*>(reader));
}

const QXBitmapSettings& DetailedPicture()
{
    static std::vector<std::uint8_t> pixels(PixelCount * 4);
    // Filled on the first call and then shared by reference. The data pointer leads into the
    // static vector above, which is not resized afterwards, so it stays valid.
    static const QXBitmapSettings picture = [] {
        std::uint8_t* pixel = pixels.data();
        for (int y = 0; y < PictureSize; ++y)
            for (int x = 0; x < PictureSize; ++x, pixel += 4) {
                // The sine part spans 28 to 228 and the pattern adds at most 15, so the largest
                // sum, 243, still fits a byte.
                pixel[0] = static_cast<std::uint8_t>(128 + 100 * std::sin(x * 0.011) + (x ^ y) % 16);
                pixel[1] =
                    static_cast<std::uint8_t>(128 + 100 * std::sin(y * 0.017 + x * 0.003) + x * y % 16);
                // Runs from 0 to 2047 / 8 = 255 across the width, while alpha falls from 255 at
                // the top to 255 - 120 = 135 at the bottom.
                pixel[2] = static_cast<std::uint8_t>(x / 8);
                pixel[3] = static_cast<std::uint8_t>(255 - y / 17);
            }
        QXBitmapSettings made;
        JxImageDescForPixelFormat(JxPixelFormats::Argb8888, made.desc);
        made.desc.width = made.desc.height = PictureSize;
        made.desc.bytesPerLine = PictureSize * 4;
        made.data = pixels.data();
        return made;
    }();
    return picture;
}

/// The picture as a file, for as long as the benchmark runs.
struct PictureFile
{
    explicit PictureFile(QXBitmapReader& reader) : name(folder.File("picture"))
    {
        reader.SaveToFile(name.c_str(), &DetailedPicture());
    }

    // Has to stay declared before name, whose initializer calls it.
    const TempFolder folder;
    const std::string name;
};

void LoadWithLibjpeg(const char* name)
{
    jpeg_decompress_struct info;
    jpeg_error_mgr errors;
    // The error manager has to be in place before jpeg_create_decompress, which may already report
    // through it.
    info.err = jpeg_std_error(&errors);
    jpeg_create_decompress(&info);
    std::FILE* const file = std::fopen(name, "rb");
    jpeg_stdio_src(&info, file);
    jpeg_read_header(&info, TRUE);
    jpeg_start_decompress(&info);
    auto* const pixels = static_cast<std::uint8_t*>(std::malloc(PixelCount * 3));
    // jpeg_read_scanlines advances output_scanline, which both ends the loop and places the next
    // row: row 2 starts at byte 2 * 2048 * 3 = 12,288.
    while (info.output_scanline < info.output_height) {
        JSAMPROW line = pixels + std::size_t{info.output_scanline} * PictureSize * 3;
        jpeg_read_scanlines(&info, &line, 1);
    }
    jpeg_finish_decompress(&info);
    jpeg_destroy_decompress(&info);
    std::fclose(file);
    std::free(pixels);
}

void LoadWithLibpng(const char* name)
{
    png_image image = {};
    image.version = PNG_IMAGE_VERSION;
    png_image_begin_read_from_file(&image, name);
    // Set after the header is read, which fills in the file's own format, and before
    // PNG_IMAGE_SIZE, which depends on it: 4 bytes for each pixel here.
    image.format = PNG_FORMAT_BGRA;
    void* const pixels = std::malloc(PNG_IMAGE_SIZE(image));
    png_image_finish_read(&image, nullptr, pixels, 0, nullptr);
    std::free(pixels);
}

void LoadWithLibtiff(const char* name)
{
    TIFFSetWarningHandler(nullptr);
    TIFF* const file = TIFFOpen(name, "r");
    void* const pixels = std::malloc(PixelCount * 4);
    TIFFReadRGBAImageOriented(file, PictureSize, PictureSize, static_cast<std::uint32_t*>(pixels),
                              ORIENTATION_TOPLEFT, 0);
    TIFFClose(file);
    std::free(pixels);
}

/// A file through its reader, against the same calls to the library that it stands on.
void LoadThroughReader(benchmark::State& state, QXDataReader* (*makeReader)(int),
                       void (*loadDirectly)(const char*))
{
    const ReaderPtr reader = Own(makeReader(0));
    const PictureFile file(*reader);
    MeasureAgainst(
        state, [&] { loadDirectly(file.name.c_str()); },
        [&] {
            QXBitmapSettings* loaded = nullptr;
            // Each run makes a new reader, so making and disposing of it is part of the work. The
            // reader lives until the end of this statement.
            Own(makeReader(0))->LoadFromFile(file.name.c_str(), &loaded);
        });
}
BENCHMARK_CAPTURE(LoadThroughReader, jpg, QXGetJpgReader, LoadWithLibjpeg)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadThroughReader, png, QXGetPngReader, LoadWithLibpng)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadThroughReader, tif, QXGetTiffReader, LoadWithLibtiff)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

/// Pixels of 24 bits from memory, against copying as many bytes.
void LoadPixels(benchmark::State& state, int readerIndex, int settingsSize, int isRunLengthEncoded)
{
    const ReaderPtr writer = Own(QXGetImageReader(readerIndex));
    // A copy, so that the size and options set below don't reach the picture that the other
    // benchmarks share.
    QXBitmapSettings settings = DetailedPicture();
    settings.size = settingsSize;
    settings.SetOption(0, 24);
    settings.SetOption(1, isRunLengthEncoded);
    std::uint8_t* file = nullptr;
    const int size = writer->SaveToMemory(&file, &settings);
    MeasureAgainst(
        state,
        [&] {
            void* const copy = std::malloc(PixelCount * 3);
            // Takes 12,582,912 bytes, three quarters of the 32-bit source, which is what the
            // picture has at 24 bits.
            std::memcpy(copy, settings.data, PixelCount * 3);
            benchmark::DoNotOptimize(copy);
            std::free(copy);
        },
        [&] {
            QXBitmapSettings* loaded = nullptr;
            Own(QXGetImageReader(readerIndex))->LoadFromMemory(file, size, &loaded);
        });
    writer->FreeMemory(file);
}
BENCHMARK_CAPTURE(LoadPixels, bmp, ImageReaderIndex::Bmp, 144, 0)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadPixels, tga, ImageReaderIndex::Tga, 148, 0)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(LoadPixels, run_length_tga, ImageReaderIndex::Tga, 148, 1)
    ->UseManualTime()
    ->Unit(benchmark::kMillisecond);

/// Speed and quality together, so that neither is bought with the other.
void CompressBlocks(benchmark::State& state, std::int32_t format)
{
    const ReaderPtr reader = Own(QXGetDdsReader(0));
    QXBitmapSettings settings = DetailedPicture();
    settings.size = QXDdsSettings::Size;
    settings.SetOption(QXDdsSettings::Format, format);
    std::uint8_t* file = nullptr;
    int size = 0;
    for (auto _ : state) {
        // Gives back the result of the previous round, so that one file is held at a time and the
        // last one is left for the quality check below.
        reader->FreeMemory(file);
        size = reader->SaveToMemory(&file, &settings);
    }
    state.counters["pixels"] = benchmark::Counter(PixelCount, benchmark::Counter::kIsIterationInvariantRate);

    QXBitmapSettings* loaded = nullptr;
    reader->LoadFromMemory(file, size, &loaded);
    double error = 0.0;
    for (std::size_t i = 0; i < PixelCount * 4; ++i)
        if (i % 4 != 3) {
            const double difference = settings.data[i] - loaded->data[i];
            error += difference * difference;
        }
    // This is 255 squared over the mean squared error of the three colour bytes; alpha was left
    // out of the sum. A mean of 1 gives 48.1 dB, a mean of 4 gives 42.1 dB.
    state.counters["signal_to_noise_dB"] = 10.0 * std::log10(255.0 * 255.0 * PixelCount * 3 / error);
    reader->FreeMemory(file);
}
BENCHMARK_CAPTURE(CompressBlocks, dxt1, DDSFormats::Dxt1)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(CompressBlocks, dxt5, DDSFormats::Dxt5)->Unit(benchmark::kMillisecond);

} // namespace

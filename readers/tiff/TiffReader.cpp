/*
 * Loads TIFF pictures through libtiff into the base class's bitmap and saves pictures as
 * uncompressed or run-length encoded TIFF. Both loads open a TIFF handle, from a path or through
 * MemoryFile's callbacks, and share Decode before FinishLoad turns the outcome into the answer.
 * Saving goes through memory: the whole file is built in an OutputBlock, and the disk is touched
 * only once that has worked. A MemoryFile has to outlive the handle opened on it, because the
 * library keeps its address for every read, write and seek.
 */
#include "readers/tiff/TiffReader.h"

#include "platform/system/SystemFiles.h"
#include "readers/ReaderSupport.h"

#include <algorithm>
#include <memory>
#include <vector>

#include <tiffio.h>

namespace {

// The numbers are the TIFF format's own, because Encode hands the chosen one to the compression
// tag unchanged.
constexpr const char* OptionTexts[] = {"Enum:Compression Method:None=1,Macintosh RLE=32773"};

QXBitmapSettings Defaults()
{
    QXBitmapSettings settings = MakeReaderSettings(*QXDescribeTiffReader(), "Tiff", QXTiffSettings::Size);
    // PackBits is 32773, the second choice in OptionTexts.
    settings.SetOption(QXTiffSettings::Compression, COMPRESSION_PACKBITS);
    return settings;
}

struct CloseTiff
{
    void operator()(TIFF* file) const { TIFFClose(file); }
};
using OpenTiff = std::unique_ptr<TIFF, CloseTiff>;

/// Keeps the library's warnings about odd files, which are read all the same, off the console.
class QuietOptions
{
public:
    QuietOptions() : options(TIFFOpenOptionsAlloc())
    {
        // The 1 tells the library that the warning is dealt with, so it doesn't go on to the
        // process-wide handler. Errors keep their usual handler.
        const auto dropWarning = [](TIFF*, void*, const char*, const char*, std::va_list) { return 1; };
        TIFFOpenOptionsSetWarningHandlerExtR(options, dropWarning, nullptr);
    }
    ~QuietOptions() { TIFFOpenOptionsFree(options); }
    QuietOptions(const QuietOptions&) = delete;
    QuietOptions& operator=(const QuietOptions&) = delete;

    operator TIFFOpenOptions*() const { return options; }

private:
    TIFFOpenOptions* options;
};

/// A file in memory, as the library reads and writes it. Lives as long as the library has it open.
class MemoryFile
{
public:
    // Only the pointer and the size are kept, so the bytes have to stay in place while the file is
    // open.
    explicit MemoryFile(const FileBytes& file) : bytes(file.Data()), size(file.Size()) {}
    explicit MemoryFile(OutputBlock& file) : output(&file) {}

    OpenTiff Open(const char* mode)
    {
        // The options may be a temporary: the library takes over what it needs during the open
        // call. The name only serves its messages.
        return OpenTiff(TIFFClientOpenExt("dummy", mode, this, Read, Write, Seek, Close, GetSize, Map, Unmap,
                                          QuietOptions()));
    }

private:
    static MemoryFile& From(thandle_t handle) { return *static_cast<MemoryFile*>(handle); }

    static tmsize_t Read(thandle_t handle, void* buffer, tmsize_t count)
    {
        MemoryFile& file = From(handle);
        const toff_t size = GetSize(handle);
        // A read is all or nothing. The first test keeps the unsigned subtraction from wrapping.
        // With 100 bytes and position 90, a count of 10 is served, while 20 exceeds the 10 that
        // are left and gives 0. A negative count turns into a huge one and is refused as well.
        if (file.position > size || static_cast<toff_t>(count) > size - file.position)
            return 0;
        // A file that is being written can be read back too, from what its block holds so far.
        const std::uint8_t* const from = file.output != nullptr ? file.output->Data() : file.bytes;
        std::copy_n(from + file.position, count, static_cast<std::uint8_t*>(buffer));
        file.position += count;
        return count;
    }

    static tmsize_t Write(thandle_t handle, void* buffer, tmsize_t count)
    {
        MemoryFile& file = From(handle);
        // A file opened on plain bytes has no output block, so writing to it gives 0, which the
        // library takes for a failure.
        if (file.output == nullptr || file.position > INT32_MAX ||
            !file.output->Write(static_cast<std::int64_t>(file.position), buffer, count))
            return 0;
        file.position += count;
        return count;
    }

    static toff_t Seek(thandle_t handle, toff_t offset, int origin)
    {
        MemoryFile& file = From(handle);
        if (origin == SEEK_CUR)
            offset += file.position;
        else if (origin == SEEK_END)
            offset += GetSize(handle);
        // The sum is unsigned and wraps, so steps backwards work: from position 100, an offset of
        // -10 ends at 90. Positions beyond the end are accepted here; Read then answers 0.
        return file.position = offset;
    }

    // The memory belongs to the caller, so there is nothing to release.
    static int Close(thandle_t) { return 0; }

    static toff_t GetSize(thandle_t handle)
    {
        const MemoryFile& file = From(handle);
        return static_cast<toff_t>(file.output != nullptr ? file.output->Size() : file.size);
    }

    // 0 means that the file can't be mapped, which makes the library fetch everything through
    // Read.
    static int Map(thandle_t, void**, toff_t*) { return 0; }
    static void Unmap(thandle_t, void*, toff_t) {}

    const std::uint8_t* bytes = nullptr;
    std::int64_t size = 0;
    OutputBlock* output = nullptr;
    toff_t position = 0;
};

/// The library multiplies colours by an alpha that is marked as separate from them. Taken for one that they
/// hold already, it leaves them as they are.
void KeepColors(TIFF* file)
{
    std::uint16_t count = 0;
    const std::uint16_t* kinds = nullptr;
    TIFFGetFieldDefaulted(file, TIFFTAG_EXTRASAMPLES, &count, &kinds);
    if (count == 0 || kinds[0] != EXTRASAMPLE_UNASSALPHA)
        return;
    // Only the first extra sample is tested, but all of them are marked anew, as the tag is set as
    // a whole. Without this, a red of 200 with an alpha of 128 would arrive as about 100.
    const std::vector<std::uint16_t> held(count, EXTRASAMPLE_ASSOCALPHA);
    TIFFSetField(file, TIFFTAG_EXTRASAMPLES, count, held.data());
}

bool SetFields(TIFF* file, const PictureToSave& picture, std::int32_t compression)
{
    // The chain stops at the first value that the library refuses. Four interleaved samples of 8
    // bits match the lines that Encode builds, and one row a strip makes each of those lines a
    // strip of its own.
    return TIFFSetField(file, TIFFTAG_IMAGEWIDTH, picture.Width()) != 0 &&
           TIFFSetField(file, TIFFTAG_IMAGELENGTH, picture.Height()) != 0 &&
           TIFFSetField(file, TIFFTAG_BITSPERSAMPLE, 8) != 0 &&
           TIFFSetField(file, TIFFTAG_COMPRESSION, compression) != 0 &&
           TIFFSetField(file, TIFFTAG_PHOTOMETRIC, PHOTOMETRIC_RGB) != 0 &&
           TIFFSetField(file, TIFFTAG_SAMPLESPERPIXEL, 4) != 0 &&
           TIFFSetField(file, TIFFTAG_PLANARCONFIG, PLANARCONFIG_CONTIG) != 0 &&
           TIFFSetField(file, TIFFTAG_ROWSPERSTRIP, 1) != 0 &&
           TIFFSetField(file, TIFFTAG_FILLORDER, FILLORDER_MSB2LSB) != 0 &&
           TIFFSetField(file, TIFFTAG_ORIENTATION, ORIENTATION_TOPLEFT) != 0 &&
           TIFFSetField(file, TIFFTAG_IMAGEDESCRIPTION, "Quillmar Image") != 0;
}

} // namespace

TiffReader::TiffReader() : BuiltInBitmapReader(*QXDescribeTiffReader(), Defaults(), OptionTexts)
{}

int TiffReader::LoadFromFile(const char* fileName, QXBitmapSettings** loaded)
{
    constexpr int Failed = -1;
    if (fileName == nullptr || loaded == nullptr)
        return Failed;
    // This comes after the null checks, so a call refused for its arguments leaves the present
    // picture alone. A load that fails later doesn't.
    ReleasePicture();
    const OpenTiff file(TIFFOpenExt(SystemPath(fileName).c_str(), "r", QuietOptions()));
    return FinishLoad(file != nullptr && Decode(file.get()) ? 0 : Failed, loaded);
}

int TiffReader::LoadFromMemory(const void* bytes, int size, QXBitmapSettings** loaded)
{
    constexpr int Failed = 1;
    if (loaded == nullptr)
        return Failed;
    ReleasePicture();
    // Declared before the handle, so it is destroyed after it: closing still calls back into this
    // object.
    MemoryFile memory{FileBytes(bytes, size)};
    const OpenTiff file = memory.Open("r");
    return FinishLoad(file != nullptr && Decode(file.get()) ? 0 : Failed, loaded);
}

int TiffReader::SaveToFile(const char* fileName, const QXBitmapSettings* settings)
{
    OutputBlock file;
    // The order matters: a picture that can't be encoded never gets as far as the file of that
    // name.
    return fileName != nullptr && MakeFile(settings, file) && file.SaveAs(fileName) ? 0 : 1;
}

bool TiffReader::Decode(TIFF* file)
{
    // This has to come before TIFFRGBAImageBegin, which reads the alpha's kind and picks its
    // conversion by it.
    KeepColors(file);
    char message[1024]; // as long as the library's longest
    TIFFRGBAImage image;
    if (TIFFRGBAImageBegin(&image, file, 0, message) == 0)
        return false;
    // Only files that are stored from the top are delivered that way.
    if (image.orientation == ORIENTATION_TOPLEFT)
        image.req_orientation = ORIENTATION_TOPLEFT;
    // The library packs each pixel into a 32-bit word with red in the lowest byte and alpha in the
    // highest, which is this format.
    bool isRead = MakePicture(image.width, image.height, JxPixelFormats::Abgr8888);
    // Clearing first makes damaged parts come out as zeros instead of leftover memory. The byte
    // count is worked out in 64 bits, so large pictures don't overflow it.
    if (isRead) {
        // The library leaves out what is damaged and still calls the picture read.
        std::fill_n(settings.data, std::int64_t{settings.desc.bytesPerLine} * settings.desc.height, 0);
        isRead = TIFFRGBAImageGet(&image, reinterpret_cast<std::uint32_t*>(settings.data), image.width,
                                  image.height) != 0;
    }
    // Owed after every successful Begin, also when no picture could be made or read.
    TIFFRGBAImageEnd(&image);
    return isRead;
}

bool TiffReader::Encode(const QXBitmapSettings& settings, OutputBlock& file) const
{
    const PictureToSave picture(settings, JxPixelFormats::Argb8888);
    if (!picture.IsValid())
        return false;
    // Holds one line in the file's byte order; the source picture is left unchanged.
    const JxAlignedPtr<std::uint8_t> line = AllocatePixels(std::int64_t{picture.Width()} * 4);
    MemoryFile memory(file);
    // Destroyed before `memory`, which the library still needs while it closes.
    const OpenTiff tiff = memory.Open("w");
    if (line == nullptr || tiff == nullptr ||
        !SetFields(tiff.get(), picture, settings.GetOption(QXTiffSettings::Compression)))
        return false;
    // Swaps red and blue, since the picture's bytes run blue, green, red, alpha and TIFF wants red
    // first. The bytes 10, 20, 30, 255 become 30, 20, 10, 255.
    for (int y = 0; y < picture.Height(); ++y) {
        const std::uint8_t* const from = picture.Line(y);
        for (std::int64_t x = 0; x < std::int64_t{picture.Width()} * 4; x += 4) {
            line[x] = from[x + 2];
            line[x + 1] = from[x + 1];
            line[x + 2] = from[x];
            line[x + 3] = from[x + 3];
        }
        if (TIFFWriteScanline(tiff.get(), line.get(), y) < 0)
            return false;
    }
    // Writes out what is pending, the directory included, while a failure can still be reported;
    // TIFFClose has no result.
    return TIFFFlush(tiff.get()) != 0;
}

QXDataReader* QXGetTiffReader(int index)
{
    return index == 0 ? new TiffReader : nullptr;
}

const QXPluginEntry* QXDescribeTiffReader()
{
    static const QXPluginEntry entry =
        MakeReaderEntry(QXGuid(0x1c9165c2, 0x177a7391), "Tif", "Tagged-Image File Format", "TIFF");
    return &entry;
}

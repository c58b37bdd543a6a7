/*
 * Loads JPEG files into the reader's settings and saves pictures as JPEG. A load drops the earlier
 * picture, decodes through DecodeJpeg and hands the pixels to the settings, whose Grayscale flag
 * then follows the file. A save first builds the whole file in an OutputBlock: Encode converts one
 * line at a time, and the library's output reaches the block through BlockDestination. The target
 * is opened only when that has worked, so a failed encoding leaves an existing file alone.
 */
#include "readers/jpg/JpgReader.h"

#include "Sources/files/QXStreamWriter.h"
#include "mathlib/files/JxFile.h"
#include "readers/ReaderSupport.h"
#include "readers/jpg/JpegDecoder.h"
#include "readers/jpg/JpegErrors.h"

#include <algorithm>

namespace {

// Each text stands at the index of its option in QXJpgSettings, and the numbers in the last one
// are the values of the flags.
constexpr const char* OptionTexts[] = {
    "Percentage:Compression Level",
    "Percentage:Smoothing",
    "Flags:Options:Optimize=1,Grayscale=2,BaseLine=4",
};

QXBitmapSettings Defaults()
{
    QXBitmapSettings settings = MakeReaderSettings(*QXDescribeJpgReader(), "jpg", QXJpgSettings::Size);
    settings.SetFloatOption(QXJpgSettings::Quality, 0.75f);
    settings.SetOption(QXJpgSettings::Flags, QXJpgSettings::Optimize | QXJpgSettings::BaseLine);
    return settings;
}

/// Passes on whether a file was opened, and tells when it wasn't.
bool ReportOpening(bool isOpen, const char* name)
{
    if (!isOpen)
        std::fprintf(stderr, "can't open %s\n", name);
    return isOpen;
}

/// Collects the library's output in a block, one buffer after the other.
struct BlockDestination
{
    explicit BlockDestination(OutputBlock& output) : output(&output)
    {
        manager.init_destination = StartBuffer;
        manager.empty_output_buffer = [](j_compress_ptr codec) -> boolean {
            Append(codec, BufferSize); // all of it, whatever the library says is free
            StartBuffer(codec);
            return TRUE;
        };
        // jpeg_finish_compress calls this for the rest: with 4000 bytes still free, 96 are
        // appended. Without it the file would lack its end.
        manager.term_destination = [](j_compress_ptr codec) {
            Append(codec, BufferSize - codec->dest->free_in_buffer);
        };
    }

    static BlockDestination& From(j_compress_ptr codec)
    {
        return *reinterpret_cast<BlockDestination*>(codec->dest);
    }

    static void StartBuffer(j_compress_ptr codec)
    {
        codec->dest->next_output_byte = From(codec).buffer;
        codec->dest->free_in_buffer = BufferSize;
    }

    static void Append(j_compress_ptr codec, std::size_t count)
    {
        // The handler in JpegErrors jumps without looking at a message, so none is set here.
        if (!From(codec).output->Append(From(codec).buffer, static_cast<std::int64_t>(count)))
            codec->err->error_exit(reinterpret_cast<j_common_ptr>(codec));
    }

    static constexpr std::size_t BufferSize = 4096;

    jpeg_destination_mgr manager = {}; ///< first, since this is what the library knows of
    OutputBlock* output;
    JOCTET buffer[BufferSize];
};

/// A share that settings give, as the whole percentage that the library wants.
int Percentage(float share)
{
    // 0.75 gives 75 and 1.5 gives 100, while negative numbers and NaN fail the comparison and give
    // 0.
    return share > 0.0f ? static_cast<int>(std::min(share, 1.0f) * 100.0f) : 0;
}

// The bytes 10, 20, 30, 255 (blue, green, red, alpha) become 30, 20, 10, or a single byte for
// grey. The target needs room for three bytes per pixel, or for one.
void ConvertLine(const std::uint8_t* argb, int width, bool toGrey, std::uint8_t* to)
{
    for (int x = 0; x < width; ++x, argb += 4) {
        if (toGrey)
            *to++ = GreyOfPixel(argb);
        else
            to = std::reverse_copy(argb, argb + 3, to);
    }
}

} // namespace

JpgReader::JpgReader() : BuiltInBitmapReader(*QXDescribeJpgReader(), Defaults(), OptionTexts)
{}

int JpgReader::LoadFromFile(const char* fileName, QXBitmapSettings** loaded)
{
    constexpr int Failed = -1;
    if (fileName == nullptr || loaded == nullptr)
        return Failed;
    // Comes after the check of the arguments, so a call with null leaves the earlier picture in
    // place.
    ReleasePicture();
    JxFile file;
    const bool isLoaded =
        ReportOpening(file.Open(fileName, JxFileMode::Read), fileName) && Decode(FileBytes(file));
    return FinishLoad(isLoaded ? 0 : Failed, loaded);
}

int JpgReader::LoadFromMemory(const void* bytes, int size, QXBitmapSettings** loaded)
{
    constexpr int Failed = 1;
    if (loaded == nullptr)
        return Failed;
    ReleasePicture();
    return FinishLoad(Decode(FileBytes(bytes, size)) ? 0 : Failed, loaded);
}

int JpgReader::SaveToFile(const char* fileName, const QXBitmapSettings* settings)
{
    OutputBlock block;
    QXFileStreamWriter file;
    const bool isSaved = fileName != nullptr && MakeFile(settings, block) &&
                         ReportOpening(file.Open(fileName) != 0, fileName) && block.SaveTo(file);
    return isSaved ? 1 : 0;
}

bool JpgReader::Decode(const FileBytes& file)
{
    DecodedJpeg picture;
    if (!DecodeJpeg(file, picture))
        return false;
    // The settings take over the new pixels below without freeing what they had, which is why both
    // loads call ReleasePicture first.
    settings.desc = JxImageDesc{};
    JxImageDescForPixelFormat(JxPixelFormats::Bgr888, settings.desc);
    settings.desc.width = picture.width;
    settings.desc.height = picture.height;
    settings.desc.bytesPerLine = picture.width * 3;
    settings.data = picture.pixels.release();

    // With the default flags, 1 + 4 = 5, a grey file gives 7 and a colour file leaves 5.
    const std::int32_t flags = settings.GetOption(QXJpgSettings::Flags);
    settings.SetOption(QXJpgSettings::Flags,
                       picture.isGrey ? flags | QXJpgSettings::Grayscale : flags & ~QXJpgSettings::Grayscale);
    return true;
}

bool JpgReader::Encode(const QXBitmapSettings& settings, OutputBlock& file) const
{
    struct Encoder
    {
        explicit Encoder(OutputBlock& file) : destination(file) { info.err = &errors.manager; }
        ~Encoder() { jpeg_destroy_compress(&info); }

        JpegErrors errors;
        BlockDestination destination;
        // Zeroed, because the destructor also runs when an invalid picture ends Encode before
        // jpeg_create_compress, and must then find nothing to free.
        jpeg_compress_struct info = {};
    } encoder(file);
    jpeg_compress_struct& info = encoder.info;

    const PictureToSave picture(settings, JxPixelFormats::Argb8888);
    if (!picture.IsValid())
        return false;
    const std::int32_t flags = settings.GetOption(QXJpgSettings::Flags);
    const bool isGrey = (flags & QXJpgSettings::Grayscale) != 0;
    const JxAlignedPtr<std::uint8_t> line = AllocatePixels(std::int64_t{picture.Width()} * 3);
    return line != nullptr && RunUntilJump(encoder.errors.jump, [&] {
               jpeg_create_compress(&info);
               // jpeg_create_compress clears the record except for the error handler, so the
               // destination can't be set earlier.
               info.dest = &encoder.destination.manager;
               info.image_width = picture.Width();
               info.image_height = picture.Height();
               info.input_components = isGrey ? 1 : 3;
               info.in_color_space = isGrey ? JCS_GRAYSCALE : JCS_RGB;
               // Derives its values from in_color_space and overwrites quality, smoothing and
               // optimizing, so it has to stand between them.
               jpeg_set_defaults(&info);
               jpeg_set_quality(&info, Percentage(settings.GetFloatOption(QXJpgSettings::Quality)),
                                (flags & QXJpgSettings::BaseLine) != 0);
               info.smoothing_factor = Percentage(settings.GetFloatOption(QXJpgSettings::Smoothing));
               info.optimize_coding = (flags & QXJpgSettings::Optimize) != 0;
               jpeg_start_compress(&info, TRUE);
               for (int y = 0; y < picture.Height(); ++y) {
                   ConvertLine(picture.Line(y), picture.Width(), isGrey, line.get());
                   JSAMPROW row = line.get();
                   jpeg_write_scanlines(&info, &row, 1);
               }
               jpeg_finish_compress(&info);
           });
}

QXDataReader* QXGetJpgReader(int index)
{
    return index == 0 ? new JpgReader : nullptr;
}

const QXPluginEntry* QXDescribeJpgReader()
{
    // Built at the first call and shared by later ones, so Defaults can use it while a reader is
    // being constructed.
    static const QXPluginEntry entry =
        MakeReaderEntry(QXGuid(0x4ae51ac4, 0x04587d76), "Jpg", "Joint Photographic Experts Group", "JPEG");
    return &entry;
}

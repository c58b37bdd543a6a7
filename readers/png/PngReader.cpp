/*
 * Reads PNG files as 32-bit pixels with blue first, and writes them in colour, in grey or with a
 * palette. Decode has the library convert the pixels, then notes how the file was stored in the
 * settings. For a save, SettingsForSave settles the bit depth and Encode picks by it one of three
 * writers, which differ in their Layout and in the function that supplies a line; WriteFile does
 * the rest for them. Library errors jump back to RunUntilJump, so Decoder and Encoder are built
 * outside of it and free the library's records in their destructors.
 */
#include "readers/png/PngReader.h"

#include "readers/ReaderSupport.h"

#include <algorithm>

#include <png.h>

namespace {

// The texts follow the order of the options in QXPngSettings. The one for interlacing is beyond
// the number that CountOptions reports.
constexpr const char* OptionTexts[] = {
    "Enum:Compression Level:0 (No Compression)=0,1=1,2=2,3=3,4=4,5=5,6=6,7=7,8=8,9 (Max Compression)=9",
    "Flags:Filter Method:None=0,Sub=1,Up=2,Average=4,Paeth=8",
    "Enum:Bit Depth:1=1,2=2,4=4,8=8,24=24",
    "Flags:Options:Grayscale=1,Alpha Channel=2",
    "Enum:Interlace Mode:None=0,Adam7=1",
};
constexpr int ColorDepth = 24; // stands for 8 bits for each channel

constexpr int Failed = -1; // what loads answer

constexpr double ScreenGamma = 2.2;
constexpr double UsualFileGamma = 0.45455;

QXBitmapSettings Defaults()
{
    QXBitmapSettings settings = MakeReaderSettings(*QXDescribePngReader(), "png", QXPngSettings::Size);
    settings.SetOption(QXPngSettings::CompressionLevel, 3);
    settings.SetOption(QXPngSettings::Filters, 8);
    settings.SetOption(QXPngSettings::BitDepth, ColorDepth);
    settings.SetOption(QXPngSettings::Flags, QXPngSettings::AlphaChannel);
    return settings;
}

/// The library's records while a file is read. Whoever runs the library inside RunUntilJump owns this
/// outside.
struct Decoder
{
    explicit Decoder(const FileBytes& file) : file(file)
    {
        // Given no handlers, the library answers an error with a jump through png_jmpbuf, which is
        // what RunUntilJump gets.
        png = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
        info = png != nullptr ? png_create_info_struct(png) : nullptr;
    }
    ~Decoder() { png_destroy_read_struct(&png, &info, nullptr); }
    Decoder(const Decoder&) = delete;
    Decoder& operator=(const Decoder&) = delete;

    static void Read(png_structp png, png_bytep buffer, std::size_t count)
    {
        Decoder& decoder = *static_cast<Decoder*>(png_get_io_ptr(png));
        // The position moves only by counts that passed this check, so the difference can't be
        // negative. With 100 bytes and position 90, a request for 12 ends here, since png_error
        // doesn't return.
        if (count > static_cast<std::size_t>(decoder.file.Size() - decoder.position))
            png_error(png, "read Error");
        std::copy_n(decoder.file.Data() + decoder.position, count, buffer);
        decoder.position += static_cast<std::int64_t>(count);
    }

    // A reference, so the bytes must outlive the decoder; the loads pass a temporary that lasts
    // until Decode has returned.
    const FileBytes& file;
    std::int64_t position = 0;
    png_structp png = nullptr;
    png_infop info = nullptr;
};

/// Asks the library for pixels of 32 bits with blue first, whatever the file has.
void RequestArgb(png_structp png, png_infop info)
{
    png_set_expand(png); // palettes, small depths and transparent colours
    png_set_strip_16(png);
    png_set_gray_to_rgb(png);
    png_set_bgr(png);
    // Adds an opaque alpha byte only where the file brings no transparency, so a pixel has four
    // bytes either way.
    png_set_filler(png, 255, PNG_FILLER_AFTER);

    int intent;
    double gamma = UsualFileGamma;
    // An sRGB file keeps its samples. Others are adjusted by their own gamma or, if they name
    // none, by the usual one, which png_get_gAMA then leaves in place: 0.45455 * 2.2 is about 1,
    // so hardly anything changes.
    if (png_get_sRGB(png, info, &intent) == 0) {
        png_get_gAMA(png, info, &gamma);
        png_set_gamma(png, ScreenGamma, gamma);
    }
}

struct Encoder
{
    explicit Encoder(OutputBlock& file) : file(file)
    {
        png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
        info = png != nullptr ? png_create_info_struct(png) : nullptr;
    }
    ~Encoder() { png_destroy_write_struct(&png, &info); }
    Encoder(const Encoder&) = delete;
    Encoder& operator=(const Encoder&) = delete;

    static void Write(png_structp png, png_bytep buffer, std::size_t count)
    {
        Encoder& encoder = *static_cast<Encoder*>(png_get_io_ptr(png));
        if (!encoder.file.Append(buffer, static_cast<std::int64_t>(count)))
            png_error(png, "write Error");
    }

    OutputBlock& file;
    png_structp png = nullptr;
    png_infop info = nullptr;
};

// Describes the file and not the lines in memory, which have a byte for each sample even at depth
// 1, and four bytes per pixel for both colour types.
struct Layout
{
    int width;
    int height;
    int bitDepth;
    int colorType;
    const png_color* palette = nullptr; ///< of 256 colours
};

/// Writes a whole file. The function answers the pixels of a line, each sample in a byte of its own.
template <class LineOf>
bool WriteFile(const QXBitmapSettings& settings, const Layout& layout, const LineOf& lineOf,
               OutputBlock& file)
{
    Encoder encoder(file);
    png_structp png = encoder.png;
    png_infop info = encoder.info;
    // The info record is null when either of the two couldn't be made, so this one check also
    // protects png_jmpbuf.
    return info != nullptr && RunUntilJump(png_jmpbuf(png), [&] {
               png_set_write_fn(png, &encoder, Encoder::Write, nullptr);
               const bool isInterlaced = (settings.GetOption(QXPngSettings::Interlace) & 1) != 0;
               png_set_IHDR(png, info, layout.width, layout.height, layout.bitDepth, layout.colorType,
                            isInterlaced ? PNG_INTERLACE_ADAM7 : PNG_INTERLACE_NONE,
                            PNG_COMPRESSION_TYPE_DEFAULT, PNG_FILTER_TYPE_DEFAULT);
               png_set_compression_level(png, settings.GetOption(QXPngSettings::CompressionLevel));
               // The library's filter bits lie four places higher: 1 (sub) becomes 16 and 8
               // (Paeth) becomes 128. 0 selects no filter.
               png_set_filter(png, PNG_FILTER_TYPE_BASE,
                              (settings.GetOption(QXPngSettings::Filters) & 15) << 4);
               if (layout.palette != nullptr)
                   png_set_PLTE(png, info, layout.palette, PalettePictureToSave::ColorCount);
               png_write_info(png, info);

               if (layout.colorType == PNG_COLOR_TYPE_RGB)
                   png_set_filler(png, 0, PNG_FILLER_AFTER); // the lines have four bytes for each pixel
               png_set_bgr(png);
               // Squeezes samples of less than 8 bits together: at depth 4 the bytes 15 and 3
               // become the one byte 243.
               png_set_packing(png);
               // 7 for Adam7 and otherwise 1. Each pass needs all lines again, from which the
               // library picks its pixels, so lineOf must answer the same for a line every time.
               const int passCount = png_set_interlace_handling(png);
               for (int pass = 0; pass < passCount; ++pass)
                   for (int y = 0; y < layout.height; ++y)
                       png_write_row(png, lineOf(y));
               png_write_end(png, info);
           });
}

bool WritePaletteFile(const QXBitmapSettings& settings, OutputBlock& file)
{
    const PalettePictureToSave picture(settings);
    if (!picture.IsValid())
        return false;
    png_color palette[PalettePictureToSave::ColorCount];
    for (int i = 0; i < PalettePictureToSave::ColorCount; ++i) {
        const std::uint8_t* const color = picture.Color(i);
        palette[i] = {color[0], color[1], color[2]};
    }
    const Layout layout = {picture.Width(), picture.Height(), 8, PNG_COLOR_TYPE_PALETTE, palette};
    return WriteFile(
        settings, layout, [&](int y) { return picture.Line(y); }, file);
}

bool WriteColorFile(const QXBitmapSettings& settings, bool hasAlpha, OutputBlock& file)
{
    const PictureToSave picture(settings, JxPixelFormats::Argb8888);
    const Layout layout = {picture.Width(), picture.Height(), 8,
                           hasAlpha ? PNG_COLOR_TYPE_RGB_ALPHA : PNG_COLOR_TYPE_RGB};
    return picture.IsValid() && WriteFile(
                                    settings, layout, [&](int y) { return picture.Line(y); }, file);
}

bool WriteGreyFile(const QXBitmapSettings& settings, int bitDepth, bool hasAlpha, OutputBlock& file)
{
    const PictureToSave picture(settings, JxPixelFormats::Argb8888);
    if (!picture.IsValid())
        return false;
    // One buffer serves all lines, so a line is good until lineOf is called again. Two bytes per
    // pixel leave room for alpha.
    const JxAlignedPtr<std::uint8_t> line = AllocatePixels(std::int64_t{picture.Width()} * 2);
    // The highest sample of the depth, to which grey is scaled: at depth 4 it is 15, and a grey of
    // 128 gives 15 * 128 / 255 = 7.
    const int brightest = (1 << bitDepth) - 1;
    const auto lineOf = [&](int y) {
        const std::uint8_t* pixel = picture.Line(y);
        std::uint8_t* to = line.get();
        for (int x = 0; x < picture.Width(); ++x, pixel += 4) {
            *to++ = static_cast<std::uint8_t>(brightest * GreyOfPixel(pixel) / 255);
            if (hasAlpha)
                *to++ = pixel[3];
        }
        return line.get();
    };
    const Layout layout = {picture.Width(), picture.Height(), bitDepth,
                           hasAlpha ? PNG_COLOR_TYPE_GRAY_ALPHA : PNG_COLOR_TYPE_GRAY};
    return line != nullptr && WriteFile(settings, layout, lineOf, file);
}

} // namespace

PngReader::PngReader() : BuiltInBitmapReader(*QXDescribePngReader(), Defaults(), OptionTexts)
{}

int PngReader::CountOptions() const
{
    return QXPngSettings::Interlace;
}

bool PngReader::SavesAlpha(const QXBitmapSettings* settings) const
{
    if (settings == nullptr || settings->size != QXPngSettings::Size)
        return true;
    const std::int32_t flags = settings->GetOption(QXPngSettings::Flags);
    const int depth = settings->GetOption(QXPngSettings::BitDepth);
    const bool isGrey = (flags & QXPngSettings::Grayscale) != 0;
    // Alpha survives in colour and in grey of 8 bits, but not with a palette: depth 8 without
    // Grayscale gives false.
    return (flags & QXPngSettings::AlphaChannel) != 0 && (depth == ColorDepth || (depth == 8 && isGrey));
}

int PngReader::LoadFromFile(const char* fileName, QXBitmapSettings** loaded)
{
    if (fileName == nullptr || loaded == nullptr)
        return Failed;
    ReleasePicture();
    return FinishLoad(Decode(FileBytes(fileName)) ? 0 : Failed, loaded);
}

int PngReader::LoadFromMemory(const void* bytes, int size, QXBitmapSettings** loaded)
{
    if (loaded == nullptr)
        return Failed;
    ReleasePicture();
    return FinishLoad(Decode(FileBytes(bytes, size)) ? 0 : Failed, loaded);
}

int PngReader::SaveToFile(const char* fileName, const QXBitmapSettings* settings)
{
    // The file is built in memory first, so a failed encoding doesn't touch the one on disk.
    OutputBlock file;
    return fileName != nullptr && MakeFile(settings, file) && file.SaveAs(fileName) ? 1 : 0;
}

bool PngReader::Decode(const FileBytes& file)
{
    Decoder decoder(file);
    png_structp png = decoder.png;
    png_infop info = decoder.info;
    bool isRead = false;
    if (info == nullptr)
        return false;
    RunUntilJump(png_jmpbuf(png), [&] {
        png_set_read_fn(png, &decoder, Decoder::Read);
        png_read_info(png, info);
        // Asked before png_read_update_info, which changes info to describe the requested pixels
        // instead of the stored ones.
        const int colorType = png_get_color_type(png, info);
        const int interlaceType = png_get_interlace_type(png, info);
        RequestArgb(png, info);
        const int passCount = png_set_interlace_handling(png);
        png_read_update_info(png, info);

        // The library writes its rows straight into the picture, so their length has to match. At
        // four bytes per pixel, a width of 100 takes 400.
        if (!MakePicture(png_get_image_width(png, info), png_get_image_height(png, info),
                         JxPixelFormats::Argb8888) ||
            png_get_rowbytes(png, info) != static_cast<std::size_t>(settings.desc.bytesPerLine))
            return;
        // Later passes of an interlaced file fill in pixels among those already there, so all
        // passes go to the same lines.
        for (int pass = 0; pass < passCount; ++pass)
            for (std::int64_t y = 0; y < settings.desc.height; ++y)
                png_read_row(png, settings.data + y * settings.desc.bytesPerLine, nullptr);
        png_read_end(png, nullptr);
        // Reached only when the whole file was read, so an error on the way leaves the noted
        // options as they were.
        NoteFileLayout(colorType, interlaceType);
        isRead = true;
    });
    return isRead;
}

void PngReader::NoteFileLayout(int colorType, int interlaceType)
{
    settings.SetOption(QXPngSettings::Interlace, interlaceType);
    // Grey without alpha sets just the depth, grey with alpha neither depth nor flags. Everything
    // else, palettes included, is noted as colour with alpha, like the pixels in memory.
    if (colorType == PNG_COLOR_TYPE_GRAY) {
        settings.SetOption(QXPngSettings::BitDepth, 8);
    } else if (colorType != PNG_COLOR_TYPE_GRAY_ALPHA) {
        settings.SetOption(QXPngSettings::BitDepth, ColorDepth);
        settings.SetOption(QXPngSettings::Flags,
                           settings.GetOption(QXPngSettings::Flags) | QXPngSettings::AlphaChannel);
    }
}

QXBitmapSettings PngReader::SettingsForSave(const QXBitmapSettings& given) const
{
    QXBitmapSettings merged = BuiltInBitmapReader::SettingsForSave(given);
    int depth = merged.GetOption(QXPngSettings::BitDepth);
    // A picture of 32 or 16 bits gives 24, and one of 8 bits stays at 8. The limit below brings a
    // depth of 32 among given options down to 24.
    if (given.size != QXPngSettings::Size)
        depth = given.desc.bitsPerPixel > 8 ? ColorDepth : static_cast<int>(given.desc.bitsPerPixel);
    merged.SetOption(QXPngSettings::BitDepth, std::min(depth, ColorDepth));
    return merged;
}

bool PngReader::Encode(const QXBitmapSettings& settings, OutputBlock& file) const
{
    const std::int32_t flags = settings.GetOption(QXPngSettings::Flags);
    const bool hasAlpha = (flags & QXPngSettings::AlphaChannel) != 0;
    const int depth = settings.GetOption(QXPngSettings::BitDepth);
    switch (depth) {
    case 1:
    case 2:
    case 4:
    case 8:
        return (flags & QXPngSettings::Grayscale) != 0 ? WriteGreyFile(settings, depth, hasAlpha, file)
                                                       : WritePaletteFile(settings, file);
    case ColorDepth:
        return WriteColorFile(settings, hasAlpha, file);
    // A depth of 3 or 16, for instance, makes the save fail.
    default:
        return false;
    }
}

QXDataReader* QXGetPngReader(int index)
{
    return index == 0 ? new PngReader : nullptr;
}

const QXPluginEntry* QXDescribePngReader()
{
    static const QXPluginEntry entry =
        MakeReaderEntry(QXGuid(0x02d45c7b, 0x4aac16ec), "Png", "Portable Network Graphics", "PNG");
    return &entry;
}

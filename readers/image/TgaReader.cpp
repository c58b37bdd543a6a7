/*
 * Loads TGA pictures and saves them in true colour or grey. Decode() checks the header, unpacks
 * run-length packets into a buffer of their own if there are any, and then puts each stored line
 * in its place, as the descriptor's direction bits ask. Pixels of one byte go through a table of
 * 256 colours; others are copied as they are. Encode() reserves room for the worst case, writes a
 * header and the lines from the top down, raw or as packets, and cuts the block to what was used.
 */
#include "readers/image/TgaReader.h"

#include "readers/ReaderSupport.h"
#include "readers/image/ImageReaderPlugin.h"

#include <algorithm>

namespace {

constexpr const char* OptionTexts[] = {
    "Enum:Bit Depth:16 bit=16,24 bit=24,32 bit=32,Greyscale=64",
    "Boolean:Run Length Encoding",
};
constexpr int GreyscaleDepth = 64;

constexpr int HeaderSize = 18;
constexpr int FooterSize = 26; // two offsets and a signature
// Its closing zero counts: these 18 bytes and the two 4-byte offsets make up the 26 of the footer.
constexpr char Signature[] = "TRUEVISION-XFILE.";
constexpr int MostInPacket = 128;

enum ImageType : std::uint8_t
{
    ColorMapped = 1,
    TrueColor = 2,
    Greyscale = 3,
    RunLengthEncoded = 8, ///< added to the others
};

enum DescriptorBit : std::uint8_t
{
    RightToLeft = 0x10,
    TopToBottom = 0x20,
};

QXBitmapSettings Defaults()
{
    QXBitmapSettings settings =
        MakeReaderSettings(*QXDescribeImageReaders(ImageReaderIndex::Tga), "tga", QXTgaSettings::Size);
    settings.SetOption(QXTgaSettings::BitDepth, 32);
    return settings;
}

struct Header
{
    int colorMapSize = 0; ///< in bytes
    int colorCount = 0;
    int bitsPerColor = 0;
    int type = 0; ///< without the bit for run-length encoding
    bool isRunLengthEncoded = false;
    std::int64_t width = 0;
    std::int64_t height = 0;
    int bitsPerPixel = 0;
    int bytesPerPixel = 0;
    std::uint8_t descriptor = 0;
    std::int64_t colorMapOffset = 0;
    std::int64_t pixelOffset = 0;
};

/// False for anything but a TGA file of a kind that can be read.
bool ReadHeader(const FileBytes& file, Header& header)
{
    if (file.Size() < HeaderSize)
        return false;
    const auto byte = [&file](int offset) { return file.Read<std::uint8_t>(offset); };
    const bool hasColorMap = byte(1) != 0;
    // Type 10 is 8 + 2: true colour with run-length encoding.
    header.type = byte(2) & ~RunLengthEncoded;
    header.isRunLengthEncoded = (byte(2) & RunLengthEncoded) != 0;
    header.width = file.Read<std::uint16_t>(12);
    header.height = file.Read<std::uint16_t>(14);
    header.bitsPerPixel = byte(16);
    header.bytesPerPixel = (header.bitsPerPixel + 7) / 8;
    header.descriptor = byte(17);
    if (hasColorMap) {
        header.colorCount = file.Read<std::uint16_t>(5);
        header.bitsPerColor = byte(7);
        header.colorMapSize = header.colorCount * ((header.bitsPerColor + 7) / 8);
    }
    header.colorMapOffset = HeaderSize + byte(0);
    // A map of 256 colours with 24 bits takes 768 bytes, so without an extra field behind the
    // header the pixels start at 18 + 768 = 786.
    header.pixelOffset = header.colorMapOffset + header.colorMapSize;

    switch (header.bitsPerPixel) {
    case 8:
        return (header.type == ColorMapped && hasColorMap) || header.type == Greyscale;
    case 15:
    case 16:
    case 24:
    case 32:
        return header.type == TrueColor;
    default:
        return false;
    }
}

/// The 32-bit ARGB colours of pixels of one byte. Transparent black behind the end of the colour map.
struct Colors
{
    Colors(const FileBytes& file, const Header& header)
    {
        if (header.type == Greyscale) {
            // The multiplication copies the grey value into all three channels: 0x80 becomes
            // 0xff808080.
            for (std::uint32_t i = 0; i < 256; ++i)
                colors[i] = 0xff000000 | i * 0x010101;
            return;
        }
        const int bytesPerColor = (header.bitsPerColor + 7) / 8;
        // A map may have up to 65535 colours, but a pixel of one byte reaches no more than 256.
        for (int i = 0; i < std::min(header.colorCount, 256); ++i)
            colors[i] =
                ReadColor(file, header.colorMapOffset + std::int64_t{i} * bytesPerColor, header.bitsPerColor);
    }

    static std::uint32_t ReadColor(const FileBytes& file, std::int64_t offset, int bits)
    {
        switch (bits) {
        case 15:
        case 16: {
            const std::uint32_t color = file.Read<std::uint16_t>(offset);
            // Each channel's five bits move to the top of its byte, and the highest bit of the
            // colour is ignored. 0x7c00, full red, becomes 0xfff80000.
            return 0xff000000 | (color & 0x7c00) << 9 | (color & 0x03e0) << 6 | (color & 0x001f) << 3;
        }
        case 24:
            return 0xff000000 | file.Read<std::uint8_t>(offset + 2) << 16 | file.Read<std::uint16_t>(offset);
        case 32:
            return file.Read<std::uint32_t>(offset);
        default:
            return 0xffffffff;
        }
    }

    std::uint32_t colors[256] = {};
};

/// Where run-length encoded pixels end at the latest: at the areas that a footer names, at the footer itself,
/// or with the file.
std::int64_t FindPixelEnd(const FileBytes& file, const Header& header)
{
    const std::int64_t footer = file.Size() - FooterSize;
    // The first test also covers files shorter than a footer, where the offset is negative, and
    // has to come before the comparison.
    if (footer < header.pixelOffset ||
        std::memcmp(file.Data() + footer + 8, Signature, sizeof(Signature)) != 0)
        return file.Size();
    // An offset of 0, for an area that isn't there, fails the test below and is passed over.
    for (const std::int64_t field : {footer + 4, footer}) { // developer area, extension area
        const std::int64_t area = file.Read<std::uint32_t>(field);
        if (area > header.pixelOffset && area < footer)
            return area;
    }
    return footer;
}

/// Unpacks pixels until the picture is full or the data ends.
template <int Bytes>
void DecodePackets(const std::uint8_t* from, const std::uint8_t* const end, std::uint8_t* to,
                   const std::uint8_t* const pictureEnd)
{
    // A packet needs its head and at least one pixel, so with 3 bytes per pixel at least 4 must be
    // left.
    while (end - from > Bytes && to < pictureEnd) {
        const bool isRun = (*from & 0x80) != 0;
        // The lower seven bits hold the count less one: 0x83 repeats one pixel four times, 0x03 is
        // followed by four pixels.
        const int size = ((*from & 0x7f) + 1) * Bytes;
        ++from;
        // A packet that doesn't fit ends the unpacking, and the remaining pixels stay zero, as
        // Decode() cleared them.
        if (pictureEnd - to < size || (!isRun && end - from < size))
            return;
        if (isRun) {
            for (int i = 0; i < size; i += Bytes)
                std::memcpy(to + i, from, Bytes);
            from += Bytes;
        } else {
            std::memcpy(to, from, size);
            from += size;
        }
        to += size;
    }
}

void DecodePackets(int bytesPerPixel, const std::uint8_t* from, const std::uint8_t* end, std::uint8_t* to,
                   const std::uint8_t* pictureEnd)
{
    // ReadHeader() lets through depths of one to four bytes only, which keeps the index in range.
    static constexpr decltype(&DecodePackets<1>) Decoders[] = {DecodePackets<1>, DecodePackets<2>,
                                                               DecodePackets<3>, DecodePackets<4>};
    Decoders[bytesPerPixel - 1](from, end, to, pictureEnd);
}

void ReversePixels(std::uint8_t* line, std::int64_t width, int bytesPerPixel)
{
    std::uint8_t* last = line + (width - 1) * bytesPerPixel;
    for (; line < last; line += bytesPerPixel, last -= bytesPerPixel)
        std::swap_ranges(line, line + bytesPerPixel, last);
}

/// Writes a line as packets of equal and of differing pixels and answers where they end: behind one byte more
/// for each pixel at most.
std::uint8_t* EncodeLine(const std::uint8_t* from, int width, int bytesPerPixel, std::uint8_t* to)
{
    const auto equalsNext = [=](const std::uint8_t* pixel) {
        return std::memcmp(pixel, pixel + bytesPerPixel, bytesPerPixel) == 0;
    };
    while (width > 0) {
        const int most = std::min(width, MostInPacket);
        // The last pixel of a line has no neighbour to compare with, so it is never a run.
        const bool isRun = most > 1 && equalsNext(from);
        int count = 1;
        // Pixels A A A B C become 0x82 A, then 0x01 B C. Differing pixels go on until two
        // neighbours are equal, and the first of these still belongs to the packet: A B B B
        // becomes 0x01 A B, then 0x81 B.
        while (count < most && equalsNext(from + (count - 1) * bytesPerPixel) == isRun)
            ++count;
        *to++ = static_cast<std::uint8_t>((isRun ? 0x80 : 0) | (count - 1));
        to = std::copy_n(from, (isRun ? 1 : count) * bytesPerPixel, to);
        from += count * bytesPerPixel;
        width -= count;
    }
    return to;
}

void MakeGrey(const std::uint8_t* from, int width, std::uint8_t* to)
{
    for (int x = 0; x < width; ++x, from += 3)
        to[x] = static_cast<std::uint8_t>((from[0] + from[1] + from[2]) / 3);
}

/// A picture turns grey while it is converted; one that needs no conversion can't be saved so.
bool CanTurnGrey(const JxImageDesc& picture)
{
    // With a width of 5, an Rgb888 picture is refused if its lines have 15 bytes, but not if they
    // are padded to 16.
    return JxPixelFormatOfImage(picture) != JxPixelFormats::Rgb888 ||
           picture.bytesPerLine != picture.width * 3;
}

} // namespace

TgaReader::TgaReader()
    : ImageFileReader(*QXDescribeImageReaders(ImageReaderIndex::Tga), Defaults(), OptionTexts)
{}

// Settings that are missing or of another size count as the default depth of 32 bits.
bool TgaReader::SavesAlpha(const QXBitmapSettings* settings) const
{
    return settings == nullptr || settings->size != QXTgaSettings::Size ||
           settings->GetOption(QXTgaSettings::BitDepth) == 32;
}

// Files are written in the picture's own depth, whatever depth the settings ask for; saving to
// memory keeps the chosen one. The change is made in a copy, so the caller's settings stay as they
// are.
int TgaReader::SaveToFile(const char* fileName, const QXBitmapSettings* settings)
{
    if (settings == nullptr || settings->size != QXTgaSettings::Size)
        return ImageFileReader::SaveToFile(fileName, settings);
    QXBitmapSettings inOwnDepth = *settings;
    inOwnDepth.SetOption(QXTgaSettings::BitDepth, static_cast<std::int32_t>(settings->desc.bitsPerPixel));
    return ImageFileReader::SaveToFile(fileName, &inOwnDepth);
}

int TgaReader::Decode(FileBytes& file)
{
    Header header;
    if (!ReadHeader(file, header))
        return ImageFileResults::NotSupported;
    const JxPixelFormat format = FormatOfDepth(header.bitsPerPixel);
    if (PackedSize(header.width, header.height, JxGetPixelFormatRecord(format).bitsPerPixel) == 0)
        return ImageFileResults::NotSupported;
    const std::int64_t storedSize = header.width * header.height * header.bytesPerPixel;
    // The packed size isn't known before unpacking, so for packets this only makes sure that the
    // pixels start within the file. That also keeps the colour map inside it, which Colors relies
    // on.
    const std::int64_t neededSize = header.isRunLengthEncoded ? 0 : storedSize;
    if (header.pixelOffset + neededSize > file.Size() ||
        !CanHoldPicture(file, header.width, header.height, MostInPacket))
        return ImageFileResults::TooShort;

    // Has to be filled before the file is released below, as the lines are expanded after that.
    const Colors colors(file, header);
    const std::uint8_t* from = file.Data() + header.pixelOffset;
    JxAlignedPtr<std::uint8_t> decoded;
    if (header.isRunLengthEncoded) {
        decoded = AllocatePixels(storedSize);
        if (decoded == nullptr)
            return ImageFileResults::NotSupported;
        std::fill_n(decoded.get(), storedSize, std::uint8_t{0});
        DecodePackets(header.bytesPerPixel, from, file.Data() + FindPixelEnd(file, header), decoded.get(),
                      decoded.get() + storedSize);
        from = decoded.get();
        file.Release();
    }

    if (!MakePicture(header.width, header.height, format))
        return ImageFileResults::NotSupported;
    if (header.bitsPerPixel == 15)
        settings.desc.bitsPerPixel = 15;
    const std::int64_t storedLineSize = header.width * header.bytesPerPixel;
    for (std::int64_t i = 0; i < header.height; ++i, from += storedLineSize) {
        // Without the bit the first stored line is the lowest: with a height of 3, the lines go to
        // rows 2, 1 and 0.
        const std::int64_t y = header.descriptor & TopToBottom ? i : header.height - 1 - i;
        std::uint8_t* const to = settings.data + y * settings.desc.bytesPerLine;
        if (header.bytesPerPixel == 1)
            ExpandIndexes(from, header.width, colors.colors, to);
        else
            std::copy_n(from, storedLineSize, to);
        // Done in the finished row, where indexes have already become colours, so the pixel size
        // is that of the picture and not of the file.
        if (header.descriptor & RightToLeft)
            ReversePixels(to, header.width, settings.desc.bytesPerLine / settings.desc.width);
    }
    return ImageFileResults::Ok;
}

bool TgaReader::Encode(const QXBitmapSettings& settings, OutputBlock& file) const
{
    const int depth = settings.GetOption(QXTgaSettings::BitDepth);
    const bool isRunLengthEncoded = settings.GetOption(QXTgaSettings::RunLength) != 0;
    const bool isGrey = depth == GreyscaleDepth;
    if (depth != 16 && depth != 24 && depth != 32 && !(isGrey && CanTurnGrey(settings.desc)))
        return false;

    const PictureToSave picture(settings, isGrey ? +JxPixelFormats::Rgb888 : FormatOfDepth(depth));
    const int width = picture.Width();
    const int height = picture.Height();
    if (!picture.IsValid() || width > UINT16_MAX || height > UINT16_MAX)
        return false;
    const int bytesPerPixel = isGrey ? 1 : depth / 8;
    // A packet of one pixel costs a head as well, so 24-bit pixels may need 4 bytes each.
    // EncodeLine() writes without checking for space and depends on this.
    const std::int64_t largestPixel = bytesPerPixel + (isRunLengthEncoded ? 1 : 0);
    std::uint8_t* const start = file.Extend(HeaderSize + largestPixel * width * height);
    const JxAlignedPtr<std::uint8_t> greyLine = AllocatePixels(width);
    if (start == nullptr || greyLine == nullptr)
        return false;
    start[2] = static_cast<std::uint8_t>((isGrey ? Greyscale : TrueColor) |
                                         (isRunLengthEncoded ? RunLengthEncoded : 0));
    // Takes the lower two bytes of the int, which needs a little-endian machine. The limit above
    // makes sure that nothing is cut off.
    std::memcpy(start + 12, &width, 2);
    std::memcpy(start + 14, &height, 2);
    start[16] = static_cast<std::uint8_t>(bytesPerPixel * 8);
    start[17] = TopToBottom;

    std::uint8_t* to = start + HeaderSize;
    for (int y = 0; y < height; ++y) {
        const std::uint8_t* line = picture.Line(y);
        if (isGrey) {
            MakeGrey(line, width, greyLine.get());
            line = greyLine.get();
        }
        to = isRunLengthEncoded ? EncodeLine(line, width, bytesPerPixel, to)
                                : std::copy_n(line, width * bytesPerPixel, to);
    }
    // Packets mostly need less than was reserved; the header counts in the size that is kept.
    file.Truncate(to - start);
    return true;
}

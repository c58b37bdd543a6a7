/*
 * Loads PCX pictures and refuses to save them. Decode() checks the header and the file's size,
 * then takes the palette, because ReadPalette() also tells it where run-length data ends. The
 * planes of all lines are unpacked or copied into one buffer, and a second pass turns each line
 * into a row of the picture. The palette stays in a member of the reader, to which the picture's
 * description points.
 */
#include "readers/image/PcxReader.h"

#include "readers/ReaderSupport.h"
#include "readers/image/ImageReaderPlugin.h"

#include <algorithm>

namespace {

constexpr const char* OptionTexts[] = {
    "Enum:Bit Depth:1bit=1,4bit=4,8bit=8,24 bit=24",
    "Boolean:Run Length Encoding",
};

constexpr int HeaderSize = 128;
constexpr int ShortPaletteOffset = 16;
constexpr int ShortPaletteSize = 16 * 3; ///< in the header
constexpr int LongPaletteSize = 256 * 3; ///< at the end of the file, behind a mark

QXBitmapSettings Defaults()
{
    QXBitmapSettings settings =
        MakeReaderSettings(*QXDescribeImageReaders(ImageReaderIndex::Pcx), "pcx", QXPcxSettings::Size);
    settings.SetOption(QXPcxSettings::BitDepth, 24);
    return settings;
}

struct Header
{
    std::uint8_t version = 0;
    bool isRunLengthEncoded = false;
    int bitsPerPlane = 0; ///< of a pixel
    int planeCount = 0;
    std::int64_t width = 0;
    std::int64_t height = 0;
    std::int64_t planeSize = 0; ///< bytes of one plane in a line

    int BitsPerPixel() const { return bitsPerPlane * planeCount; }
    std::int64_t LineSize() const { return planeSize * planeCount; }
};

/// False for anything but a PCX file of a kind that can be read.
bool ReadHeader(const FileBytes& file, Header& header)
{
    constexpr std::uint8_t Magic = 10;
    if (file.Size() < HeaderSize || file.Read<std::uint8_t>(0) != Magic)
        return false;
    const auto number = [&file](int offset) { return file.Read<std::int16_t>(offset); };
    header.version = file.Read<std::uint8_t>(1);
    header.isRunLengthEncoded = file.Read<std::uint8_t>(2) != 0;
    header.bitsPerPlane = file.Read<std::uint8_t>(3);
    header.planeCount = file.Read<std::uint8_t>(65);
    // The header names the first and the last column and row, both inclusive: 0 to 639 gives a
    // width of 640. A last one before the first gives zero or less and is refused below.
    header.width = number(8) - number(4) + 1;
    header.height = number(10) - number(6) + 1;
    header.planeSize = number(66);

    const auto has = [&header](int planes, int bits) {
        return header.planeCount == planes && header.bitsPerPlane == bits;
    };
    // Four bits per pixel come in two shapes: whole 4-bit pixels in one plane, or one bit in each
    // of four planes. Decode() tells them apart by the plane count.
    return header.width > 0 && header.height > 0 && header.planeSize > 0 &&
           (has(1, 1) || has(1, 4) || has(1, 8) || has(3, 8) || has(4, 1));
}

/// A byte from 192 on is a count in its lower six bits, and the next byte is repeated.
void DecodeRuns(const std::uint8_t* from, const std::uint8_t* const end, std::uint8_t* to,
                const std::uint8_t* const decodedEnd)
{
    constexpr int RunMark = 192;
    while (from < end && to < decodedEnd) {
        if (*from < RunMark) {
            *to++ = *from++;
            continue;
        }
        // 197 followed by 9 stands for five bytes of 9. A single byte of 192 or more has to be
        // stored as a run of one, so 200 becomes 193, 200.
        const int count = *from++ - RunMark;
        // A count without a value, or a run longer than the space left, ends the unpacking. The
        // rest of the buffer keeps the zeros that Decode() put there.
        if (from == end || count > decodedEnd - to)
            return;
        to = std::fill_n(to, count, *from++);
    }
}

/// Makes 4-bit indexes of four planes, which hold one bit each. The first plane has the lowest bits.
void JoinBitPlanes(const std::uint8_t* planes, std::int64_t planeSize, std::int64_t width, std::uint8_t* to)
{
    for (std::int64_t x = 0; x < width; ++x) {
        int index = 0;
        // The highest bit of a byte is the leftmost pixel: pixel 10 is bit 5 of byte 1 in each
        // plane. If it is set in planes 0 and 2, the index is 1 + 4 = 5.
        for (int plane = 0; plane < 4; ++plane)
            index |= (planes[plane * planeSize + x / 8] >> (7 - x % 8) & 1) << plane;
        // The even pixel takes the upper half and overwrites the whole byte, so the target needs
        // no clearing first. The order from left to right matters for that.
        if (x % 2 == 0)
            to[x / 2] = static_cast<std::uint8_t>(index << 4);
        else
            to[x / 2] |= static_cast<std::uint8_t>(index);
    }
}

void JoinColorPlanes(const std::uint8_t* planes, std::int64_t planeSize, std::int64_t width, std::uint8_t* to)
{
    for (std::int64_t x = 0; x < width; ++x)
        for (int plane = 0; plane < 3; ++plane)
            to[x * 3 + plane] = planes[plane * planeSize + x];
}

JxImageDesc Layout(int bitsPerPixel)
{
    JxImageDesc layout;
    JxImageDescForPixelFormat(JxPixelFormats::Bgr888, layout); // of the palette's colours too
    layout.bitsPerPixel = bitsPerPixel;
    if (bitsPerPixel <= 8) {
        layout.bytesPerPaletteEntry = 3;
        layout.paletteEntryCount = bitsPerPixel == 8 ? 256 : 16;
    }
    return layout;
}

} // namespace

PcxReader::PcxReader()
    : ImageFileReader(*QXDescribeImageReaders(ImageReaderIndex::Pcx), Defaults(), OptionTexts)
{}

int PcxReader::GetCapabilities() const
{
    return QXReaderCapabilities::LoadsFiles | QXReaderCapabilities::LoadsMemory;
}

bool PcxReader::SavesAlpha(const QXBitmapSettings* settings) const
{
    return settings != nullptr && settings->size == QXPcxSettings::Size &&
           settings->GetOption(QXPcxSettings::BitDepth) == 32;
}

int PcxReader::Decode(FileBytes& file)
{
    Header header;
    if (!ReadHeader(file, header))
        return ImageFileResults::NotSupported;
    const std::int64_t decodedSize = PackedSize(header.LineSize(), header.height, 8);
    if (decodedSize == 0)
        return ImageFileResults::NotSupported;
    constexpr int MostPixelsPerByte = 63 * 8 / 2; // a run of two bytes, with one bit for each pixel
    const bool isWhole = header.isRunLengthEncoded
                             ? CanHoldPicture(file, header.width, header.height, MostPixelsPerByte)
                             : HeaderSize + decodedSize <= file.Size();
    // Ten pixels of 4 bits need (40 + 7) / 8 = 5 bytes. With a smaller plane size, joining a line
    // would read into the next plane or past the buffer.
    if (!isWhole || header.planeSize < (header.width * header.bitsPerPlane + 7) / 8)
        return ImageFileResults::TooShort;

    const bool hasLongPalette = ReadPalette(file, header.version, header.BitsPerPixel());
    const std::uint8_t* const from = file.Data() + HeaderSize;
    const JxAlignedPtr<std::uint8_t> lines = AllocatePixels(decodedSize);
    if (lines == nullptr)
        return ImageFileResults::NotSupported;
    if (header.isRunLengthEncoded) {
        // The mark and the 768 bytes of colours behind the pixels must not be unpacked as runs.
        const std::int64_t paletteSize = hasLongPalette ? LongPaletteSize + 1 : 0;
        std::fill_n(lines.get(), decodedSize, std::uint8_t{0});
        DecodeRuns(from, file.Data() + file.Size() - paletteSize, lines.get(), lines.get() + decodedSize);
    } else {
        std::copy_n(from, decodedSize, lines.get());
    }
    // Palette and pixels have been copied by now, so the file's bytes can go before the picture is
    // made. The pointer into them must not be used from here on.
    file.Release();

    if (!MakePicture(header.width, header.height, Layout(header.BitsPerPixel())))
        return ImageFileResults::NotSupported;
    if (settings.desc.bytesPerPaletteEntry != 0)
        settings.desc.palette = palette;
    const std::uint8_t* line = lines.get();
    std::uint8_t* to = settings.data;
    for (std::int64_t y = 0; y < header.height; ++y) {
        if (header.planeCount == 1)
            std::copy_n(line, settings.desc.bytesPerLine, to);
        else if (header.planeCount == 3)
            JoinColorPlanes(line, header.planeSize, header.width, to);
        else
            JoinBitPlanes(line, header.planeSize, header.width, to);
        line += header.LineSize();
        to += settings.desc.bytesPerLine;
    }
    return ImageFileResults::Ok;
}

bool PcxReader::ReadPalette(const FileBytes& file, int version, int bitsPerPixel)
{
    constexpr int FirstVersion = 5; // with a long palette
    constexpr std::uint8_t Mark = 12;
    const std::int64_t offset = file.Size() - LongPaletteSize;
    // The mark has to lie behind the header, so the smallest file with a long palette has 128 + 1
    // + 768 = 897 bytes.
    const bool isLong = version >= FirstVersion && bitsPerPixel == 8 && offset > HeaderSize &&
                        file.Read<std::uint8_t>(offset - 1) == Mark;
    // Colours of an earlier picture would otherwise remain behind the 16 that a header fills.
    std::fill(std::begin(palette), std::end(palette), std::uint8_t{0});
    if (isLong)
        std::copy_n(file.Data() + offset, LongPaletteSize, palette);
    else
        std::copy_n(file.Data() + ShortPaletteOffset, ShortPaletteSize, palette);
    // Many black-and-white files leave out the palette.
    if (bitsPerPixel == 1 && std::equal(palette, palette + 3, palette + 3)) {
        // With two equal colours nothing could be seen, so index 0 becomes black and index 1
        // white.
        std::fill_n(palette, 3, std::uint8_t{0});
        std::fill_n(palette + 3, 3, std::uint8_t{255});
    }
    return isLong;
}

bool PcxReader::Encode(const QXBitmapSettings&, OutputBlock&) const
{
    return false;
}

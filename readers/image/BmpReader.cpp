/*
 * Reads bitmap files of 1 to 32 bits, from Windows and OS/2, and writes them with 8, 16, 24 or 32
 * bits, those of 8 bits with run-length encoding if asked. A load parses the header, checks sizes,
 * makes the picture and then either runs the decoder or goes through the lines one by one; indexes
 * come out as 32-bit colours. That order matters, as the code that reads palette and plain lines
 * relies on the checks before it. Files have their bottom line first unless the height is
 * negative, so lines are turned over on the way in and out.
 */
#include "readers/image/BmpReader.h"

#include "readers/ReaderSupport.h"
#include "readers/image/ImageReaderPlugin.h"

#include <algorithm>

namespace {

constexpr const char* OptionTexts[] = {
    "Enum:Bit Depth:8 bit=8,8 bit RLE8 compression=9,16 bit=16,24 bit=24,32 bit=32",
};
constexpr int RunLengthDepth = 9; // stands for 8 bits with run-length encoding

constexpr int FileHeaderSize = 14;
constexpr int OldInfoSize = 12; // of files from OS/2
constexpr int InfoSize = 40;
constexpr int LongestInfoSize = 124; // newer ones begin like the plain one

enum Compression : std::uint32_t
{
    Uncompressed = 0,
    RunLength8 = 1,
    RunLength4 = 2,
    BitFields = 3,
};

/// Second byte of a pair whose first byte is 0. Higher values count single pixels.
enum EscapeCode : std::uint8_t
{
    EndOfLine = 0,
    EndOfPicture = 1,
    MovePen = 2,
};

QXBitmapSettings Defaults()
{
    QXBitmapSettings settings =
        MakeReaderSettings(*QXDescribeImageReaders(ImageReaderIndex::Bmp), "bmp", QXBmpSettings::Size);
    settings.SetOption(QXBmpSettings::BitDepth, 24);
    return settings;
}

struct Header
{
    std::int64_t pixelOffset = 0;
    std::int64_t width = 0;
    std::int64_t height = 0;
    bool startsAtTop = false;
    int bitsPerPixel = 0;
    std::uint32_t compression = Uncompressed;
    std::int64_t paletteOffset = 0;
    std::int64_t colorCount = 0;
    int bytesPerColor = 0;

    bool IsRunLengthEncoded() const { return compression == RunLength8 || compression == RunLength4; }
    // Without a palette this is the end of the headers.
    std::int64_t PaletteEnd() const { return paletteOffset + colorCount * bytesPerColor; }
};

/// False for anything but a bitmap file of a kind that can be read.
bool ReadHeader(const FileBytes& file, Header& header)
{
    constexpr std::uint16_t Magic = 0x4d42; // "BM"
    // 18 bytes reach to the end of the field at 14, which tells the size of the second header.
    if (file.Size() < FileHeaderSize + 4 || file.Read<std::uint16_t>(0) != Magic)
        return false;
    header.pixelOffset = file.Read<std::uint32_t>(10);
    const std::uint32_t infoSize = file.Read<std::uint32_t>(14);
    const bool isKnown = infoSize == OldInfoSize || (infoSize >= InfoSize && infoSize <= LongestInfoSize);
    // The second header must be there as a whole before its fields are read below.
    if (!isKnown || header.pixelOffset > file.Size() || file.Size() < FileHeaderSize + infoSize)
        return false;

    std::int64_t colorsUsed = 0;
    if (infoSize == OldInfoSize) {
        header.width = file.Read<std::uint16_t>(18);
        header.height = file.Read<std::uint16_t>(20);
        header.bitsPerPixel = file.Read<std::uint16_t>(24);
        header.bytesPerColor = 3;
    } else {
        header.width = file.Read<std::int32_t>(18);
        const std::int64_t height = file.Read<std::int32_t>(22);
        // Taken with 64 bits, since the lowest 32-bit number has no positive counterpart in 32
        // bits.
        header.height = std::abs(height);
        header.startsAtTop = height < 0;
        header.bitsPerPixel = file.Read<std::uint16_t>(28);
        header.compression = file.Read<std::uint32_t>(30);
        colorsUsed = file.Read<std::uint32_t>(46);
        header.bytesPerColor = 4;
    }
    header.paletteOffset = FileHeaderSize + infoSize;
    if (header.bitsPerPixel <= 8) {
        // At 4 bits there are 16 colours at most. A count of 0 stands for all of them, and a
        // larger one is cut down, which keeps the palette within its 256 entries.
        const std::int64_t most = std::int64_t{1} << header.bitsPerPixel;
        header.colorCount = colorsUsed == 0 ? most : std::min(colorsUsed, most);
    }

    // Each run-length code belongs to one depth, 1 to 8 bits and 2 to 4 bits. Pixels of 16 and 32
    // bits are copied unchanged into a fixed format, so files that bring their own masks are
    // refused.
    switch (header.bitsPerPixel) {
    case 1:
    case 24:
        return !header.IsRunLengthEncoded();
    case 4:
        return header.compression != RunLength8;
    case 8:
        return header.compression != RunLength4;
    case 16:
    case 32:
        return !header.IsRunLengthEncoded() && header.compression != BitFields;
    default:
        return false;
    }
}

/// The data holds the palette and, where that can be told beforehand, all lines.
bool HasAllData(const FileBytes& file, const Header& header)
{
    if (header.PaletteEnd() > file.Size())
        return false;
    // How many pixels the runs yield shows only while decoding, so the decoder watches the end of
    // the data itself.
    if (header.IsRunLengthEncoded())
        return true;
    const std::int64_t packedBits = header.width * header.height * header.bitsPerPixel;
    const std::int64_t lineSize = (header.width * header.bitsPerPixel + 7) / 8;
    const std::int64_t paddedSize = PaddedLineSize(header.width, header.bitsPerPixel);
    // The first test, in bits, asks for enough room behind the palette, wherever the pixel offset
    // points. The second follows the padded lines, with no padding needed behind the last: 2 lines
    // of 3 pixels with 24 bits at offset 54 end at 54 + 12 + 9 = 75.
    return header.PaletteEnd() * 8 + packedBits <= file.Size() * 8 &&
           header.pixelOffset + (header.height - 1) * paddedSize + lineSize <= file.Size();
}

/// Colours as 32-bit ARGB; transparent black behind the end of the palette.
struct Palette
{
    Palette(const FileBytes& file, const Header& header)
    {
        for (std::int64_t i = 0; i < header.colorCount; ++i) {
            const std::int64_t offset = header.paletteOffset + i * header.bytesPerColor;
            // Entries begin with blue, green and red: the bytes 10 20 30 (hex) become 0xff302010.
            // The fourth byte of longer entries is ignored, and reading 2 bytes and 1 never
            // touches the entry behind one of 3 bytes.
            colors[i] =
                0xff000000 | file.Read<std::uint8_t>(offset + 2) << 16 | file.Read<std::uint16_t>(offset);
        }
    }

    // Has room for every 8-bit index, so pixels needn't be compared with the number of colours.
    std::uint32_t colors[256] = {};
};

constexpr int BytesPerColor = 4; // of pixels that had a palette in the file

void PutColor(std::uint8_t* line, std::int64_t x, std::uint32_t color)
{
    std::memcpy(line + x * BytesPerColor, &color, BytesPerColor);
}

void ExpandLine(const std::uint8_t* from, int bitsPerPixel, const Palette& palette, std::uint8_t* to,
                std::int64_t width)
{
    if (bitsPerPixel == 8) {
        ExpandIndexes(from, width, palette.colors, to);
        return;
    }
    const int mask = (1 << bitsPerPixel) - 1;
    for (std::int64_t x = 0; x < width; ++x) {
        // Pixels start at a byte's highest bits. With 4 bits, pixel 0 ends at bit 4 and is shifted
        // down by 4; pixel 1 ends at bit 8, still in byte 0, and isn't shifted.
        const std::int64_t endBit = (x + 1) * bitsPerPixel;
        PutColor(to, x, palette.colors[from[(endBit - 1) / 8] >> (-endBit & 7) & mask]);
    }
}

/// Unpacks run-length encoded pixels. They come in pairs of bytes: a count and what is repeated, or 0 and an
/// escape code.
class RunLengthDecoder
{
public:
    /// The picture has one colour at first; its lines get the order in which the file has them.
    RunLengthDecoder(const Header& header, const Palette& palette, std::uint8_t* picture)
        : width(header.width), pixelCount(header.width * header.height),
          has4Bits(header.compression == RunLength4), palette(palette), picture(picture)
    {
        // Pixels that the data jumps over or doesn't reach keep this colour.
        for (std::int64_t i = 0; i < pixelCount; ++i)
            PutColor(picture, i, palette.colors[0]);
    }

    void Decode(const std::uint8_t* from, const std::uint8_t* const end)
    {
        const std::uint8_t* const start = from;
        // Data that stops early is no error: decoding ends and the picture keeps what it has so
        // far.
        while (end - from >= 2 && lineStart < pixelCount) {
            const int count = from[0];
            const std::uint8_t value = from[1];
            from += 2;
            if (count > 0) {
                PutRun(count, value);
            } else if (value == EndOfLine) {
                StartNextLine();
            } else if (value == EndOfPicture) {
                return;
            } else if (value == MovePen) {
                if (end - from < 2)
                    return;
                // The two bytes are steps to the right and lines onward. With a width of 10, a pen
                // at 3 and the bytes 2 and 1, the pen goes to 3 + 2 + 10 = 15 and the line start
                // moves on by 10.
                pen += from[0] + from[1] * width;
                lineStart += from[1] * width;
                from += 2;
            } else {
                // Only the indexes that will be used have to be there, so a last stretch that is
                // too long for the picture can still be drawn.
                if (end - from < IndexBytes(Clip(value)))
                    return;
                PutSingles(Clip(value), from);
                // Steps over the full stretch, including indexes that were clipped away, or they
                // would be taken for pairs.
                from += std::min<std::ptrdiff_t>(IndexBytes(value), end - from);
                // Stretches are padded to an even size: 5 indexes of 8 bits are followed by 1 more
                // byte. Neither step goes past the end of the data.
                from += std::min<std::ptrdiff_t>((from - start) & 1, end - from);
            }
        }
    }

private:
    /// Runs end with the picture at the latest, and those of 4-bit pixels with their line, as some writers
    /// round them up.
    std::int64_t Clip(std::int64_t count) const
    {
        // A move can take the pen beyond the picture, which leaves no room rather than a negative
        // one.
        const std::int64_t room = std::max<std::int64_t>(pixelCount - pen, 0);
        return std::min({count, room, has4Bits ? width - pen % width : room});
    }
    std::int64_t IndexBytes(std::int64_t count) const { return has4Bits ? (count + 1) / 2 : count; }

    void PutRun(int wanted, std::uint8_t value)
    {
        const std::int64_t count = Clip(wanted);
        // Runs of 4-bit pixels alternate between two colours: a count of 3 with the byte 0x12
        // gives the indexes 1, 2, 1. With 8 bits both are the same.
        const std::uint32_t even = palette.colors[has4Bits ? value >> 4 : value];
        const std::uint32_t odd = palette.colors[has4Bits ? value & 15 : value];
        for (std::int64_t i = 0; i < count; ++i)
            PutColor(picture, pen + i, i & 1 ? odd : even);
        pen += count;
    }

    void PutSingles(std::int64_t count, const std::uint8_t* indexes)
    {
        ExpandLine(indexes, has4Bits ? 4 : 8, palette, picture + pen * BytesPerColor, count);
        pen += count;
    }

    void StartNextLine()
    {
        // Some writers round up lines to whole words. What they add stands on the next line, which replaces
        // it.
        const int mostAdded = has4Bits ? 0 : 3;
        // With a width of 10 and 8 bits, a first line padded to 12 pixels leaves the pen at 12.
        // That is within 10 + 3, so the pen goes back to 10 and the next line covers the extra
        // pixels.
        lineStart += width;
        // A pen at 25 has gone further than padding explains, so its line counts as the current
        // one and the next starts at (25 + 9) / 10 * 10 = 30.
        if (pen > lineStart + mostAdded) // runs may go on over several lines
            lineStart = (pen + width - 1) / width * width;
        pen = lineStart;
    }

    const std::int64_t width;
    const std::int64_t pixelCount;
    const bool has4Bits;
    // Only referred to, so the palette must outlive the decoder.
    const Palette& palette;
    std::uint8_t* const picture;
    // Counts pixels from the start of the picture across all lines, which works because 32-bit
    // lines have no padding between them.
    std::int64_t pen = 0;
    std::int64_t lineStart = 0; ///< of the line on which the pen was after the last end of a line
};

void FlipLines(std::uint8_t* picture, std::int64_t lineSize, std::int64_t height)
{
    // Swaps lines from the outside inwards; with an odd height the middle one stays where it is.
    for (std::int64_t y = 0; y < height / 2; ++y) {
        std::uint8_t* const line = picture + y * lineSize;
        std::swap_ranges(line, line + lineSize, picture + (height - 1 - y) * lineSize);
    }
}

/// Adds the two headers, and room for palette and pixels behind them. Answers where the palette begins.
std::uint8_t* AddHeaders(OutputBlock& file, int width, int height, int bitsPerPixel, Compression compression,
                         int colorCount, std::int64_t pixelBytes)
{
    // With 256 colours the pixels begin at 14 + 40 + 1024 = 1078.
    const int pixelOffset = FileHeaderSize + InfoSize + colorCount * 4;
    std::uint8_t* const start = file.Extend(pixelOffset + pixelBytes);
    if (start == nullptr)
        return nullptr;
    const auto put = [start](int offset, std::uint32_t value) { std::memcpy(start + offset, &value, 4); };
    start[0] = 'B';
    start[1] = 'M';
    put(10, pixelOffset);
    put(14, InfoSize);
    put(18, width);
    // Positive, which says that the bottom line comes first. Both encoders therefore start with
    // the last line.
    put(22, height);
    // Two fields of 16 bits in one go: 24 bits per pixel give 0x00180001.
    put(26, 1 | bitsPerPixel << 16); // one plane
    put(30, compression);
    put(46, colorCount);
    // Without colours this is also where the pixels begin, and EncodeColors relies on it.
    return start + FileHeaderSize + InfoSize;
}

bool EncodeColors(const QXBitmapSettings& settings, int bitsPerPixel, OutputBlock& file)
{
    const PictureToSave picture(settings, FormatOfDepth(bitsPerPixel));
    if (!picture.IsValid())
        return false;
    const std::int64_t lineSize = std::int64_t{picture.Width()} * bitsPerPixel / 8;
    const std::int64_t paddedSize = PaddedLineSize(picture.Width(), bitsPerPixel);
    std::uint8_t* to = AddHeaders(file, picture.Width(), picture.Height(), bitsPerPixel, Uncompressed, 0,
                                  paddedSize * picture.Height());
    if (to == nullptr)
        return false;
    // Moves on by the padded size but copies only the pixels' own bytes.
    for (int y = picture.Height() - 1; y >= 0; --y, to += paddedSize)
        std::copy_n(picture.Line(y), lineSize, to);
    return true;
}

/// Ends a stretch of pixels that all differ from their neighbours.
const std::uint8_t* FindStretchEnd(const std::uint8_t* from, const std::uint8_t* lineEnd)
{
    // The count has to fit in one byte, so longer stretches are split.
    const std::uint8_t* const last = from + std::min<std::ptrdiff_t>(lineEnd - from, 255);
    // Needs a first pixel that differs from the second, which EncodeLine makes sure of by looking
    // for a run first. For 1 2 3 3 the end is behind the 2. Had the pair come first, the stretch
    // would be empty and the caller would never get ahead.
    const std::uint8_t* at = from + 1;
    while (at < last && *at != at[-1])
        ++at;
    // The first of two equal pixels begins the run that follows.
    return at < last ? at - 1 : at;
}

const std::uint8_t* FindRunEnd(const std::uint8_t* from, const std::uint8_t* lineEnd)
{
    const std::uint8_t* const last = from + std::min<std::ptrdiff_t>(lineEnd - from, 255);
    return std::find_if(from, last, [color = *from](std::uint8_t next) { return next != color; });
}

/// Writes a line as pairs and stretches and answers where they end: behind two bytes for each pixel at most.
std::uint8_t* EncodeLine(const std::uint8_t* from, const std::uint8_t* const lineEnd, std::uint8_t* to)
{
    const auto put = [&to](std::uint8_t first, std::uint8_t second) {
        *to++ = first;
        *to++ = second;
    };
    // Every pass takes at least one pixel. Two bytes for each pixel suffice even in the worst
    // case, a stretch of 3: two bytes in front, 3 indexes and 1 of padding make 6.
    while (from < lineEnd) {
        const std::uint8_t* end = FindRunEnd(from, lineEnd);
        const bool isRun = end - from > 1;
        if (!isRun)
            end = FindStretchEnd(from, lineEnd);
        const auto count = static_cast<std::uint8_t>(end - from);
        if (isRun) {
            put(count, *from);
        } else if (count <= 2) { // stretches have three pixels at least
            // Behind a 0, the counts 1 and 2 would be read as the end of the picture and a move of
            // the pen, so these pixels become runs of one.
            std::for_each(from, end, [&](std::uint8_t index) { put(1, index); });
        } else {
            put(0, count);
            to = std::copy(from, end, to);
            if (count & 1)
                *to++ = 0;
        }
        from = end;
    }
    return to;
}

bool EncodeIndexes(const QXBitmapSettings& settings, bool isRunLengthEncoded, OutputBlock& file)
{
    const PalettePictureToSave picture(settings);
    if (!picture.IsValid())
        return false;
    const std::int64_t width = picture.Width();
    const std::int64_t height = picture.Height();
    const std::int64_t paddedSize = PaddedLineSize(width, 8);
    // Two bytes for each pixel, two for the end of each line and two for the end of the picture:
    // 10 by 2 pixels need (20 + 2) * 2 + 2 = 46 at most. EncodeLine writes without checking, so
    // this must not be made smaller.
    const std::int64_t largestSize = isRunLengthEncoded ? (2 * width + 2) * height + 2 : paddedSize * height;
    std::uint8_t* to =
        AddHeaders(file, picture.Width(), picture.Height(), 8, isRunLengthEncoded ? RunLength8 : Uncompressed,
                   PalettePictureToSave::ColorCount, largestSize);
    if (to == nullptr)
        return false;
    // The file has the three channels in the opposite order, and a fourth byte that isn't set
    // here. Afterwards the pointer is at the first pixel.
    for (int i = 0; i < PalettePictureToSave::ColorCount; ++i, to += 4)
        std::reverse_copy(picture.Color(i), picture.Color(i) + 3, to);

    for (int y = picture.Height() - 1; y >= 0; --y) {
        const std::uint8_t* const line = picture.Line(y);
        if (isRunLengthEncoded) {
            to = EncodeLine(line, line + width, to);
            *to++ = 0;
            *to++ = EndOfLine;
        } else {
            std::copy_n(line, width, to);
            to += paddedSize;
        }
    }
    if (isRunLengthEncoded) {
        *to++ = 0;
        *to++ = EndOfPicture;
        // Gives back the room that the runs didn't need; the size is counted from the start of the
        // file, headers included.
        file.Truncate(to - file.Data());
    }
    return true;
}

} // namespace

BmpReader::BmpReader()
    : ImageFileReader(*QXDescribeImageReaders(ImageReaderIndex::Bmp), Defaults(), OptionTexts)
{}

bool BmpReader::SavesAlpha(const QXBitmapSettings* settings) const
{
    // Without usable settings the answer is no, as the default depth of 24 bits has no alpha.
    return settings != nullptr && settings->size == QXBmpSettings::Size &&
           settings->GetOption(QXBmpSettings::BitDepth) == 32;
}

int BmpReader::Decode(FileBytes& file)
{
    Header header;
    if (!ReadHeader(file, header))
        return ImageFileResults::NotSupported;
    const JxPixelFormat format = FormatOfDepth(header.bitsPerPixel);
    // Checked with the depth in memory, which can be far above that in the file: pixels of 1 bit
    // grow to 32.
    if (PackedSize(header.width, header.height, JxGetPixelFormatRecord(format).bitsPerPixel) == 0)
        return ImageFileResults::NotSupported;
    if (!HasAllData(file, header))
        return ImageFileResults::TooShort;
    if (!MakePicture(header.width, header.height, format))
        return ImageFileResults::NotSupported;

    const Palette palette(file, header);
    const std::uint8_t* from = file.Data() + header.pixelOffset;
    const std::int64_t lineSize = settings.desc.bytesPerLine;
    if (header.IsRunLengthEncoded()) {
        // The decoder follows the order of lines in the file, as runs may go on from one line to
        // the next. The picture is turned over only when it is complete.
        RunLengthDecoder(header, palette, settings.data).Decode(from, file.Data() + file.Size());
        if (!header.startsAtTop)
            FlipLines(settings.data, lineSize, header.height);
        return ImageFileResults::Ok;
    }
    const std::int64_t paddedSize = PaddedLineSize(header.width, header.bitsPerPixel);
    for (std::int64_t i = 0; i < header.height; ++i, from += paddedSize) {
        const std::int64_t y = header.startsAtTop ? i : header.height - 1 - i;
        std::uint8_t* const to = settings.data + y * lineSize;
        // Indexes go through the palette; deeper pixels already have the picture's format, and
        // only the padding is dropped.
        if (header.bitsPerPixel <= 8)
            ExpandLine(from, header.bitsPerPixel, palette, to, header.width);
        else
            std::copy_n(from, lineSize, to);
    }
    return ImageFileResults::Ok;
}

bool BmpReader::Encode(const QXBitmapSettings& settings, OutputBlock& file) const
{
    const int depth = settings.GetOption(QXBmpSettings::BitDepth);
    // Depth 9 is 8 bits with run-length encoding, so both share the way through a palette. Other
    // numbers make the save fail.
    switch (depth) {
    case 8:
    case RunLengthDepth:
        return EncodeIndexes(settings, depth == RunLengthDepth, file);
    case 16:
    case 24:
    case 32:
        return EncodeColors(settings, depth, file);
    default:
        return false;
    }
}

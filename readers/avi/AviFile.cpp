/*
 * Finds the frames of an AVI file's first video stream and decodes them one at a time into a
 * single buffer. Opening walks the chunks once: the stream's header gives the frame rate, its
 * format the size and depth, and each frame is noted by offset and size. Reading a frame then
 * takes just that chunk and unpacks it, as plain pixels or as JPEG, with the bottom line first.
 * Buffer, format and list of frames belong to the open file and are dropped together on closing.
 */
#include "readers/avi/AviFile.h"

#include "mathlib/pictures/JxPixelConverter.h"
#include "readers/ReaderSupport.h"
#include "readers/jpg/JpegDecoder.h"

#include <algorithm>

// An AVI file is a tree of chunks. Each has a name of four characters, the size of its data, and the data
// padded to an even size. Lists are chunks that start with a name of their own and hold further chunks.

namespace {

constexpr std::uint32_t ChunkName(const char (&name)[5])
{
    return static_cast<std::uint32_t>(name[0] | name[1] << 8 | name[2] << 16 | name[3] << 24);
}

constexpr std::uint32_t File = ChunkName("RIFF");
constexpr std::uint32_t Avi = ChunkName("AVI ");
constexpr std::uint32_t List = ChunkName("LIST");
constexpr std::uint32_t StreamHeader = ChunkName("strh");
constexpr std::uint32_t StreamFormat = ChunkName("strf");
constexpr std::uint32_t Video = ChunkName("vids");
constexpr std::uint32_t MotionJpeg = ChunkName("MJPG");

constexpr int ChunkHeaderSize = 8;
constexpr int ListHeaderSize = 12;
constexpr int BitmapHeaderSize = 40;

/// Frames are named after the number of their stream, as in "00dc" and "00db".
bool IsFrameOf(int stream, std::uint32_t name)
{
    // The first digit is in the lowest byte: stream 1 gives '0' and then '1', so "01dc" and "01db"
    // match and "01wb" doesn't.
    const std::uint32_t number = ('0' + stream / 10) | ('0' + stream % 10) << 8;
    const std::uint32_t kind = name >> 16;
    return (name & 0xffff) == number && (kind == ('d' | 'c' << 8) || kind == ('d' | 'b' << 8));
}

} // namespace

bool AviFile::Open(const char* fileName)
{
    Close();
    if (!file.Open(fileName, JxFileMode::Read))
        return false;
    FindFrames();
    const std::int64_t size = std::int64_t{BytesPerLine()} * format.height;
    // Without a rate, a known codec and a frame, pixels stays null and everything is closed again.
    if (format.rate != 0 && format.storedBits != 0 && !frames.IsEmpty())
        pixels = AllocatePixels(size);
    if (pixels == nullptr)
        Close();
    return pixels != nullptr;
}

void AviFile::Close()
{
    file.Close();
    frames.Free();
    format = {};
    pixels.reset();
}

int AviFile::FrameTime(int frame) const
{
    if (format.rate == 0)
        return 0;
    // With scale 1 and rate 25, frame 10 begins at 1000 * 10 / 25 = 400 ms. Doubles keep the
    // product from overflowing; the result is rounded and stops at the largest int.
    const double time = 1000.0 * frame * format.scale / format.rate;
    return static_cast<int>(std::min<double>(time + 0.5, INT32_MAX));
}

int AviFile::BytesPerLine() const
{
    return static_cast<int>(PaddedLineSize(format.width, BitsPerPixel()));
}

std::uint8_t* AviFile::ReadFrame(int frame)
{
    if (frame < 0 || frame >= frames.Count())
        return nullptr;
    const FileBytes bytes(file, frames[frame].offset, frames[frame].size);
    const bool isRead = format.isJpeg ? DecodeMotionJpeg(bytes) : DecodePicture(bytes);
    return isRead ? pixels.get() : nullptr;
}

/// Walks over the whole file. Lists are entered, so that their chunks follow like all others.
void AviFile::FindFrames()
{
    const std::int64_t fileSize = file.Size();
    std::uint32_t header[3];
    if (!file.Seek(0) || file.Read(header, ListHeaderSize) == 0 || header[0] != File || header[2] != Avi)
        return;
    int streamCount = 0;
    int videoStream = -1;
    for (std::int64_t offset = ListHeaderSize; offset + ChunkHeaderSize <= fileSize;) {
        if (!file.Seek(offset) || file.Read(header, ChunkHeaderSize) == 0)
            return;
        const std::uint32_t name = header[0];
        if (name == File || name == List) {
            // Skips only the list's name, size and own name, so its first inner chunk comes next.
            // The size of the list isn't needed.
            offset += ListHeaderSize;
            continue;
        }
        Chunk chunk = {offset + ChunkHeaderSize, header[1]};
        // Data of 5 bytes takes up 6. The offset grows by 8 at least, so the walk ends even if
        // sizes are 0.
        offset = chunk.offset + chunk.size + (chunk.size & 1);
        // In a file that was cut off, the last chunk ends with the file. The loop's condition
        // keeps this from going below 0.
        chunk.size = std::min(chunk.size, fileSize - chunk.offset);

        if (name == StreamHeader) {
            if (videoStream < 0 && ReadStreamHeader(chunk))
                videoStream = streamCount;
            // Streams of other kinds count too, since frames are named after the number among all
            // streams.
            ++streamCount;
        } else if (name == StreamFormat && videoStream == streamCount - 1) {
            ReadFormat(chunk);
        } else if (videoStream >= 0 && IsFrameOf(videoStream, name)) {
            // An empty frame shows the one before it again.
            const bool isRepeated = chunk.size == 0 && !frames.IsEmpty();
            frames.PushBack(isRepeated ? frames.Back() : chunk);
        }
    }
}

/// False for anything but video.
bool AviFile::ReadStreamHeader(const Chunk& chunk)
{
    constexpr int NeededSize = 28;
    const FileBytes header(file, chunk.offset, chunk.size);
    if (header.Size() < NeededSize || header.Read<std::uint32_t>(0) != Video)
        return false;
    format.scale = header.Read<std::uint32_t>(20);
    format.rate = header.Read<std::uint32_t>(24);
    return true;
}

/// The format of video is the header of a bitmap, with its palette.
void AviFile::ReadFormat(const Chunk& chunk)
{
    const FileBytes header(file, chunk.offset, chunk.size);
    if (header.Size() < BitmapHeaderSize)
        return;
    const std::int64_t width = header.Read<std::int32_t>(4);
    const std::int64_t height = header.Read<std::int32_t>(8);
    const int bits = header.Read<std::uint16_t>(14);
    const std::uint32_t codec = header.Read<std::uint32_t>(16);

    format.isJpeg = codec == MotionJpeg;
    const bool isPlain = codec == 0 && (bits == 8 || bits == 16 || bits == 24 || bits == 32);
    // The size is checked for 32 bits, the deepest pixels there are. After a return here
    // storedBits is still 0, which makes Open fail.
    if ((!format.isJpeg && !isPlain) || PackedSize(PaddedLineSize(width, 32), std::abs(height), 8) == 0)
        return;
    format.width = static_cast<int>(width);
    format.height = static_cast<int>(std::abs(height));
    format.startsAtTop = height < 0;
    format.storedBits = format.isJpeg ? 24 : bits;

    // Colours follow the header, whose size is its first field: with 40 of 104 bytes used there
    // are 16 colours, and the others stay black.
    const std::int64_t paletteOffset = header.Read<std::uint32_t>(0);
    for (std::int64_t i = 0; i < 256 && paletteOffset + (i + 1) * 4 <= header.Size(); ++i)
        format.palette[i] = header.Read<std::uint32_t>(paletteOffset + i * 4);
}

bool AviFile::DecodePicture(const FileBytes& frame)
{
    const std::int64_t storedLineSize = PaddedLineSize(format.width, format.storedBits);
    const std::int64_t lineSize = BytesPerLine();
    // Frames that were cut short are refused as a whole, before a line is written.
    if (frame.Size() < storedLineSize * format.height)
        return false;
    const std::uint8_t* from = frame.Data();
    for (std::int64_t i = 0; i < format.height; ++i, from += storedLineSize) {
        std::uint8_t* const to = pixels.get() + (format.startsAtTop ? format.height - 1 - i : i) * lineSize;
        if (format.storedBits != 8) {
            // Stored and handed out depths are the same here, and so are the padded lines.
            std::copy_n(from, lineSize, to);
            continue;
        }
        for (std::int64_t x = 0; x < format.width; ++x)
            std::memcpy(to + x * 3, &format.palette[from[x]], 3);
    }
    return true;
}

bool AviFile::DecodeMotionJpeg(const FileBytes& frame)
{
    DecodedJpeg decoded;
    decoded.width = format.width;
    decoded.height = format.height;
    if (!DecodeJpeg(frame, decoded))
        return false;
    JxImageDesc from;
    JxImageDescForPixelFormat(JxPixelFormats::Bgr888, from);
    from.width = decoded.width;
    from.height = decoded.height;
    from.bytesPerLine = decoded.width * 3;
    from.image = decoded.pixels.get();
    JxImageDesc to = from;
    JxImageDescForPixelFormat(JxPixelFormats::Rgb888, to);
    to.bytesPerLine = BytesPerLine();
    to.image = pixels.get();
    // Turns the lines over, as ReadFrame promises the bottom one first, and also changes the order
    // of the channels and pads the lines.
    return JxConvertImageFlipped(from, to);
}

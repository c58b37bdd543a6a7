/*
 * Reads a zlib stream in memory as if it were the unpacked buffer. Read does the work: it takes
 * bytes from a window of unpacked data or unpacks straight into the caller's memory, and position
 * counts unpacked bytes. Methods that need their bytes in one piece get them from Stage and mostly
 * pass them to a QXMemoryBufferParser. The stream runs forward only, so going back means starting
 * again.
 */
#include "Sources/QXStrings.h"
#include "Sources/files/QXBufferParser.h"
#include "Sources/files/QXBuffers.h"
#include "mathlib/files/JxFile.h"

#include <algorithm>
#include <cstring>
#include <utility>

namespace {
constexpr int WindowSize = 65536;
}

QXCompressedMemoryBufferParser::QXCompressedMemoryBufferParser(const void* packed, int packedSize,
                                                               int unpackedSize)
    : packed(packed), packedSize(packedSize), size(QXCanExpandTo(unpackedSize, packedSize) ? unpackedSize : 0)
{
    // With size 0 Read finds nothing to take, so neither stream nor window is needed.
    if (size == 0)
        return;
    if (inflateInit(&stream) != Z_OK) {
        size = 0;
        return;
    }
    window = std::make_unique_for_overwrite<std::uint8_t[]>(WindowSize);
    Restart();
}

QXCompressedMemoryBufferParser::~QXCompressedMemoryBufferParser()
{
    inflateEnd(&stream);
}

void QXCompressedMemoryBufferParser::Restart()
{
    inflateReset(&stream);
    stream.next_in = static_cast<Bytef*>(const_cast<void*>(packed));
    stream.avail_in = static_cast<uInt>(packedSize);
    pendingCount = 0;
    position = 0;
}

/// Unpacks up to room bytes; how many came out. Fewer mean the end of the stream or damage.
int QXCompressedMemoryBufferParser::Inflate(std::uint8_t* destination, int room)
{
    stream.next_out = destination;
    stream.avail_out = static_cast<uInt>(room);
    // Restart hands over the packed bytes as a whole, so there is no input to refill. Any result
    // but Z_OK ends the loop, be it the end of the stream or an error.
    while (stream.avail_out > 0 && inflate(&stream, Z_NO_FLUSH) == Z_OK) {
    }
    return room - static_cast<int>(stream.avail_out);
}

bool QXCompressedMemoryBufferParser::Read(void* destination, int count)
{
    auto* out = static_cast<std::uint8_t*>(destination);
    int missing = std::max(count, 0);
    while (missing > 0) {
        const int wanted = std::min(missing, size - position);
        int taken = 0;
        // Large pieces skip the window, but not before its pending bytes are used up, or the order
        // would break. Reading 100000 bytes with 100 pending copies those 100 and then unpacks
        // 99900 directly.
        if (pendingCount == 0 && out != nullptr && wanted >= WindowSize) {
            taken = Inflate(out, wanted);
        } else if (wanted > 0) {
            if (pendingCount == 0) {
                pending = window.get();
                pendingCount = Inflate(window.get(), WindowSize);
            }
            taken = std::min(wanted, pendingCount);
            if (out != nullptr)
                std::memcpy(out, pending, taken);
            pending += taken;
            pendingCount -= taken;
        }
        if (taken == 0)
            break;
        out += out != nullptr ? taken : 0;
        position += taken;
        missing -= taken;
    }
    // What couldn't be read becomes zero, so ReadInt has a defined value even when it fails.
    if (out != nullptr)
        std::memset(out, 0, missing);
    return missing == 0;
}

char* QXCompressedMemoryBufferParser::ReadText()
{
    const int length = ReadInt();
    const std::uint8_t* const text = Stage(length);
    return text == nullptr ? nullptr : QXDuplicateStringN(reinterpret_cast<const char*>(text), length);
}

std::int32_t QXCompressedMemoryBufferParser::ReadInt()
{
    std::int32_t value;
    Read(&value, sizeof value);
    return value;
}

void QXCompressedMemoryBufferParser::Seek(int target)
{
    // The way to an earlier position is unpacked again from the start, which makes seeking back in
    // a long stream slow.
    if (target < position)
        Restart();
    Skip(target - position);
}

void QXCompressedMemoryBufferParser::Skip(int count)
{
    Read(nullptr, count);
}

/// Reads the next bytes into one piece of memory; null when there are none or not so many.
std::uint8_t* QXCompressedMemoryBufferParser::Stage(int count)
{
    // Tested before the memory is resized, so an impossible count from damaged data neither
    // allocates anything nor moves the position.
    if (count <= 0 || count > size - position)
        return nullptr;
    // The memory is used again by each call, so a returned pointer lasts until the next Stage.
    staging.Resize(count);
    return Read(staging.begin(), count) ? staging.begin() : nullptr;
}

std::unique_ptr<QXChunk> QXCompressedMemoryBufferParser::ExtractChunk(int count, QXSceneFile* file)
{
    std::uint8_t* const bytes = Stage(count);
    if (bytes != nullptr)
        return QXMemoryBufferParser(count, bytes).ExtractChunk(count, file);
    // A count beyond the end moves the position to the end, as far as the stream can be unpacked.
    Skip(count);
    return nullptr;
}

std::uint32_t QXCompressedMemoryBufferParser::Checksum(int count, std::uint32_t start)
{
    // Stage reads the bytes, so the position stands behind them afterwards.
    return QXChecksum(Stage(count), count, start);
}

std::unique_ptr<QXMemoryBufferParser> QXCompressedMemoryBufferParser::ExtractBuffer(int count)
{
    std::uint8_t* const bytes = Stage(count);
    return bytes == nullptr ? nullptr : QXMemoryBufferParser(count, bytes).ExtractBuffer(count);
}

bool QXCompressedMemoryBufferParser::DumpToFile(const char* fileName, int count)
{
    JxFile file;
    // The count is tested before the file is opened, so a wrong one doesn't touch the target.
    if (count <= 0 || count > size - position || !file.Open(fileName, JxFileMode::Write))
        return false;
    const std::uint8_t* const bytes = Stage(count);
    const bool written = bytes != nullptr && file.Write(bytes, count) == count;
    // Close stands first so that it runs after a failed write too; its own failure counts as well.
    return file.Close() && written;
}

std::unique_ptr<QXBufferParser> QXCompressedMemoryBufferParser::Unpack(int unpackedSize, int packedSize)
{
    std::unique_ptr<std::uint8_t[]> content = QXExpandBuffer(unpackedSize, Stage(packedSize), packedSize);
    return content == nullptr ? nullptr
                              : std::make_unique<QXMemoryBufferParser>(unpackedSize, std::move(content));
}

/*
 * Offers the same buffer with its content in a file, so that large data needs little memory. Write
 * gathers bytes in a piece of 256 KB, which Flush puts into the file; the pending bytes are those
 * that end at the position. Reading back goes through ForEachWindow, which flushes first and loads
 * up to 8 MB at a time. Checksum, Pack and WriteToStream build on it and start at the beginning of
 * the content, wherever the position is.
 */
#include "Sources/files/QXBufferParser.h"
#include "Sources/files/QXBuffers.h"
#include "Sources/files/QXStreamWriter.h"

#include <algorithm>
#include <limits>

namespace {
constexpr int WindowSize = 8 * 1024 * 1024; ///< of the content that is in memory when it is read again
constexpr int PieceSize = 256 * 1024;       ///< of what goes into the file at a time
} // namespace

QXMemoryBufferWriter::QXMemoryBufferWriter(int expectedSize)
    : file("qxmbw", std::max(expectedSize, 1)),
      pending(std::make_unique_for_overwrite<std::uint8_t[]>(PieceSize))
{
    size = std::max(expectedSize, 0);
}

bool QXMemoryBufferWriter::Write(const void* bytes, int count)
{
    if (!HasLeft(count))
        return false;
    const auto* from = static_cast<const std::uint8_t*>(bytes);
    while (count > 0) {
        // Flushes just when more bytes are to come, so a full piece may stay pending after the
        // call.
        if (pendingCount == PieceSize && !Flush())
            return false;
        const int taken = std::min(count, PieceSize - pendingCount);
        std::copy_n(from, taken, pending.get() + pendingCount);
        from += taken;
        count -= taken;
        pendingCount += taken;
        position += taken;
    }
    return true;
}

bool QXMemoryBufferWriter::Flush()
{
    // The file offset follows from the position: after 600000 bytes, 75712 are pending and go to
    // 524288. The position must therefore not jump while bytes are pending.
    if (!file.Write(position - pendingCount, pending.get(), pendingCount))
        return false;
    pendingCount = 0;
    return true;
}

void QXMemoryBufferWriter::Seek(int target)
{
    // When the flush fails, the position stays and pendingCount isn't 0, which ForEachWindow takes
    // as failure.
    if (Flush())
        QXMemoryBufferParser::Seek(target);
}

template <class Operation>
bool QXMemoryBufferWriter::ForEachWindow(int count, Operation operation)
{
    const auto window = std::make_unique_for_overwrite<std::uint8_t[]>(std::min(count, WindowSize));
    // Content of 20 MB comes in windows of 8, 8 and 4. The start has 64 bits because the last step
    // could pass the largest int. Afterwards the position is left at the start of the last window,
    // not at the end.
    for (std::int64_t start = 0; start < count; start += WindowSize) {
        const int length = static_cast<int>(std::min<std::int64_t>(WindowSize, count - start));
        Seek(static_cast<int>(start));
        if (pendingCount != 0 || !file.Read(start, window.get(), length) || !operation(window.get(), length))
            return false;
    }
    return true;
}

std::uint32_t QXMemoryBufferWriter::Checksum(int, std::uint32_t)
{
    std::uint32_t sum = 0;
    ForEachWindow(size, [&](const std::uint8_t* bytes, int length) {
        sum = QXChecksum(bytes, length, sum);
        return true;
    });
    return sum;
}

std::unique_ptr<QXMemoryBufferParser> QXMemoryBufferWriter::Pack(int count, int level)
{
    if (count <= 0 || count > size)
        return nullptr;
    // Room for the worst case, as far as an int can tell it. If the packed bytes need more, Write
    // fails and the answer is null.
    auto packed = std::make_unique<QXMemoryBufferWriter>(
        static_cast<int>(std::min<uLong>(compressBound(count), std::numeric_limits<int>::max())));
    z_stream stream = {};
    if (!packed->IsValid() || deflateInit(&stream, level) != Z_OK)
        return nullptr;

    const auto output = std::make_unique_for_overwrite<std::uint8_t[]>(PieceSize);
    const bool complete = ForEachWindow(count, [&](std::uint8_t* bytes, int length) {
        // ForEachWindow has set the position to the window's start, so with 20 MB the third
        // window, at 16 + 4, finishes the stream.
        const bool isLast = position + length == count;
        int result = Z_OK;
        stream.next_in = bytes;
        stream.avail_in = static_cast<uInt>(length);
        // A completely filled output may mean that deflate holds more, so it is called again until
        // some room stays free.
        do {
            stream.next_out = output.get();
            stream.avail_out = PieceSize;
            result = deflate(&stream, isLast ? Z_FINISH : Z_NO_FLUSH);
            if (!packed->Write(output.get(), PieceSize - static_cast<int>(stream.avail_out)))
                return false;
        } while (stream.avail_out == 0);
        return stream.avail_in == 0 && (!isLast || result == Z_STREAM_END);
    });
    deflateEnd(&stream);
    // Until here the size was the room reserved; later readers must stop at the bytes really
    // written.
    packed->size = packed->position;
    return complete ? std::move(packed) : nullptr;
}

bool QXMemoryBufferWriter::WriteToStream(QXStreamWriter& stream)
{
    return ForEachWindow(
        size, [&](const std::uint8_t* bytes, int length) { return stream.Write(bytes, length) != 0; });
}

/*
 * Keeps a large buffer in a temporary file and reaches it through mapped windows, so only a part
 * is in view at a time. MapNext supplies the bytes at the position and maps anew when the current
 * view doesn't cover them. ForEachWindow builds on it to run checksums, packing and stream output
 * piece by piece; it moves the position as it goes and doesn't restore it.
 */
#include "Sources/QXBufferParser.h"
#include "Sources/QXBuffers.h"
#include "Sources/QXStreamWriter.h"

#include <algorithm>
#include <limits>

namespace {
constexpr std::int64_t WindowSize = 8 * 1024 * 1024;
constexpr std::int64_t PackedWindowRoom = WindowSize * 11 / 10;

std::int64_t RoundUpToWindows(std::int64_t size)
{
    // Sizes of 0 or less still get one window; 8 MiB plus 1 byte gets two.
    return (std::max<std::int64_t>(size, 1) + WindowSize - 1) / WindowSize * WindowSize;
}
} // namespace

QXMemoryBufferWriter::QXMemoryBufferWriter(int expectedSize) : file("qxmbw", RoundUpToWindows(expectedSize))
{
    // The size is the exact content length, while the file is rounded up to whole windows.
    size = std::max(expectedSize, 0);
}

std::uint8_t* QXMemoryBufferWriter::MapNext(int count)
{
    const std::int64_t end = std::int64_t{position} + count;
    if (position < viewStart || end > viewEnd) {
        // Maps at least a window when the file has that much left, so that small requests in a row
        // share one view.
        const std::int64_t length =
            std::min(std::max<std::int64_t>(count, WindowSize), file.Size() - position);
        view = reinterpret_cast<std::uint8_t*>(file.Map(position, length));
        viewStart = position;
        // After a failed mapping the view is empty, so the next request for bytes tries again.
        viewEnd = view == nullptr ? position : position + length;
    }
    return end <= viewEnd ? view + (position - viewStart) : nullptr;
}

template <class Operation>
bool QXMemoryBufferWriter::ForEachWindow(int count, Operation operation)
{
    // A count of 20 MiB gives windows of 8, 8 and 4 MiB. The 64-bit start can't overflow on the
    // last step.
    for (std::int64_t start = 0; start < count; start += WindowSize) {
        Seek(static_cast<int>(start));
        const int length = static_cast<int>(std::min(WindowSize, count - start));
        std::uint8_t* const bytes = MapNext(length);
        if (bytes == nullptr || !operation(bytes, length))
            return false;
    }
    return true;
}

std::uint32_t QXMemoryBufferWriter::Checksum(int, std::uint32_t)
{
    std::uint32_t sum = 0;
    ForEachWindow(size, [&](const std::uint8_t* bytes, int length) {
        // Each window continues the sum of the one before, as if the content were read in one
        // pass.
        sum = QXChecksum(bytes, length, sum);
        return true;
    });
    return sum;
}

std::unique_ptr<QXMemoryBufferParser> QXMemoryBufferWriter::Pack(int count, int level)
{
    if (count <= 0 || count > size)
        return nullptr;
    constexpr std::int64_t most = std::numeric_limits<int>::max();
    auto packed = std::make_unique<QXMemoryBufferWriter>(
        static_cast<int>(std::min(std::int64_t{count} * 11 / 10, most)));
    z_stream stream = {};
    if (!packed->IsValid() || deflateInit(&stream, level) != Z_OK)
        return nullptr;

    const bool complete = ForEachWindow(count, [&](std::uint8_t* bytes, int length) {
        // The output room is bounded by the space for one packed window, the rest of the file and
        // the int range of positions.
        const int room = static_cast<int>(
            std::min({PackedWindowRoom, packed->file.Size() - packed->position, most - packed->position}));
        std::uint8_t* const out = packed->MapNext(room);
        if (out == nullptr)
            return false;
        stream.next_in = bytes;
        stream.avail_in = static_cast<uInt>(length);
        stream.next_out = out;
        stream.avail_out = static_cast<uInt>(room);
        // ForEachWindow has set the position to this window's start; only the window that reaches
        // count may finish the zlib stream.
        const bool isLast = position + length == count;
        const int result = deflate(&stream, isLast ? Z_FINISH : Z_NO_FLUSH);
        packed->position += room - static_cast<int>(stream.avail_out);
        // Input left over, or a stream that couldn't finish, means the room ran out and ends the
        // packing.
        return stream.avail_in == 0 && result == (isLast ? Z_STREAM_END : Z_OK);
    });
    deflateEnd(&stream);
    // Replaces the estimated size by the number of bytes deflate produced.
    packed->size = packed->position;
    return complete ? std::move(packed) : nullptr;
}

bool QXMemoryBufferWriter::WriteToStream(QXStreamWriter& stream)
{
    return ForEachWindow(
        size, [&](const std::uint8_t* bytes, int length) { return stream.Write(bytes, length) != 0; });
}

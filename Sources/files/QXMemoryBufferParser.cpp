/*
 * Keeps a block of memory of fixed size and a position in it, from which reading, writing,
 * checksums and packing start. Requests for more than is left are refused, except that Read fills
 * up with zeros and Seek and Skip stop at the ends, so the position stays between 0 and the size.
 * Most methods that succeed move the position past what they handled, but ExtractBuffer and Pack
 * leave it where it was, which matters for calls in sequence.
 */
#include "Sources/QXStrings.h"
#include "Sources/files/QXBufferParser.h"
#include "Sources/files/QXBuffers.h"
#include "Sources/files/QXStreamWriter.h"

#include <algorithm>
#include <cstring>
#include <new>

// Uses the caller's memory without owning it, or else allocates a block filled with zeros; code
// that skips bytes while writing relies on those zeros. When the allocation fails, the size
// becomes 0, so that later requests find nothing left.
QXMemoryBufferParser::QXMemoryBufferParser(int size, void* memory)
    : size(std::max(size, 0)), memory(static_cast<std::uint8_t*>(memory))
{
    if (memory != nullptr)
        return;
    block.reset(new (std::nothrow) std::uint8_t[this->size]());
    this->memory = block.get();
    if (block == nullptr)
        this->size = 0;
}

// The parameter is empty after the move, so the pointer is read from the member. That needs block
// to be declared before memory in the class, as members are initialised in that order.
QXMemoryBufferParser::QXMemoryBufferParser(int size, std::unique_ptr<std::uint8_t[]> block)
    : size(size), block(std::move(block)), memory(this->block.get())
{}

bool QXMemoryBufferParser::Write(const void* bytes, int count)
{
    if (!HasLeft(count))
        return false;
    std::copy_n(static_cast<const std::uint8_t*>(bytes), count, memory + position);
    position += count;
    return true;
}

bool QXMemoryBufferParser::Read(void* destination, int count)
{
    // With 4 bytes left and 6 asked for, 4 are copied, 2 are set to zero and the answer is false.
    // A null destination just moves the position.
    const int available = std::clamp(count, 0, size - position);
    if (destination != nullptr && count > 0) {
        std::memcpy(destination, memory + position, available);
        std::memset(static_cast<std::uint8_t*>(destination) + available, 0, count - available);
    }
    position += available;
    return available >= count;
}

char* QXMemoryBufferParser::ReadText()
{
    // After a length that is 0, negative or beyond the end, the position stays right behind the
    // length word.
    const int length = ReadInt();
    if (length <= 0 || !HasLeft(length))
        return nullptr;
    char* const text = QXDuplicateStringN(reinterpret_cast<const char*>(memory + position), length);
    position += length;
    return text;
}

std::int32_t QXMemoryBufferParser::ReadInt()
{
    std::int32_t value;
    Read(&value, sizeof value);
    return value;
}

void QXMemoryBufferParser::Seek(int target)
{
    position = std::clamp(target, 0, size);
}

void QXMemoryBufferParser::Skip(int count)
{
    // Limits the step before adding it, so a huge count can't overflow: at 8 of 10, a skip of 5
    // ends at 10.
    position += std::clamp(count, -position, size - position);
}

std::unique_ptr<QXChunk> QXMemoryBufferParser::ExtractChunk(int count, QXSceneFile* file)
{
    if (count <= 0)
        return nullptr;
    std::unique_ptr<QXChunk> chunk = QXNewChunk(0, file);
    const bool loaded = HasLeft(count) && chunk->LoadSerialized(memory + position, count);
    // Moves on even when the chunk could not be loaded, so that what follows it can still be read.
    Skip(count);
    return loaded ? std::move(chunk) : nullptr;
}

std::uint32_t QXMemoryBufferParser::Checksum(int count, std::uint32_t start)
{
    if (!HasLeft(count))
        return start;
    const std::uint32_t sum = QXChecksum(memory + position, count, start);
    position += count;
    return sum;
}

std::unique_ptr<QXMemoryBufferParser> QXMemoryBufferParser::ExtractBuffer(int count)
{
    if (count <= 0 || !HasLeft(count))
        return nullptr;
    auto copy = std::make_unique<QXMemoryBufferParser>(count);
    if (!copy->Write(memory + position, count))
        return nullptr;
    copy->Seek(0);
    return copy;
}

bool QXMemoryBufferParser::DumpToFile(const char* fileName, int count)
{
    if (count <= 0 || !HasLeft(count))
        return false;
    const std::uint8_t* const bytes = memory + position;
    // Comes before the file is opened, so the bytes count as consumed even when they can't be
    // saved.
    position += count;
    JxFile file;
    if (!file.Open(fileName, JxFileMode::Write))
        return false;
    const bool written = file.Write(bytes, count) == count;
    return file.Close() && written;
}

std::unique_ptr<QXBufferParser> QXMemoryBufferParser::Unpack(int unpackedSize, int packedSize)
{
    if (packedSize <= 0 || !HasLeft(packedSize))
        return nullptr;
    const std::uint8_t* const packed = memory + position;
    position += packedSize;
    return std::make_unique<QXCompressedMemoryBufferParser>(packed, packedSize, unpackedSize);
}

bool QXMemoryBufferParser::WriteChunk(QXChunk* chunk)
{
    QXStoredChunk stored;
    if (chunk != nullptr)
        stored = chunk->Store();
    const std::int32_t storedSize = stored.Size();
    // Checks size word and content together, in 64 bits, so that a chunk that doesn't fit leaves
    // nothing half written. A chunk of 10 words takes 4 + 4 + 40 = 48 bytes.
    if (!HasLeft(std::int64_t{4} + storedSize) || !Write(&storedSize, 4))
        return false;
    return storedSize == 0 || (Write(&stored.header, 4) && Write(stored.words, 4 * stored.wordCount));
}

std::unique_ptr<QXMemoryBufferParser> QXMemoryBufferParser::Pack(int count, int level)
{
    if (count <= 0 || !HasLeft(count))
        return nullptr;
    int packedSize = 0;
    std::unique_ptr<std::uint8_t[]> packed = QXCompressBuffer(memory + position, count, packedSize, level);
    return packed == nullptr ? nullptr
                             : std::make_unique<QXMemoryBufferParser>(packedSize, std::move(packed));
}

bool QXMemoryBufferParser::WriteToStream(QXStreamWriter& stream)
{
    return stream.Write(memory, size) != 0;
}

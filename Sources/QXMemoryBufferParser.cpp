/*
 * Moves a cursor through one block of memory, borrowed or owned, to read and write values, texts,
 * chunks and packed data. Requests are checked against the bytes left before the block is touched,
 * and the position then advances past what was used. ExtractBuffer, Pack and WriteToStream leave
 * the position where it was. Write and WriteChunk get their room from MapNext, which doesn't move
 * the position, so they advance it themselves.
 */
#include "Sources/QXBufferParser.h"
#include "Sources/QXBuffers.h"
#include "Sources/QXStreamWriter.h"
#include "Sources/QXStrings.h"

#include <algorithm>
#include <cstring>
#include <new>

QXMemoryBufferParser::QXMemoryBufferParser(int size, void* memory)
    : size(std::max(size, 0)), memory(static_cast<std::uint8_t*>(memory))
{
    if (memory != nullptr)
        return;
    // A failed allocation gives null instead of throwing; the size then drops to 0 so that HasLeft
    // refuses every request above 0 bytes.
    block.reset(new (std::nothrow) std::uint8_t[this->size]());
    this->memory = block.get();
    if (block == nullptr)
        this->size = 0;
}

// The block member is declared before memory, so it already owns the bytes when memory takes its
// pointer.
QXMemoryBufferParser::QXMemoryBufferParser(int size, std::unique_ptr<std::uint8_t[]> block)
    : size(size), block(std::move(block)), memory(this->block.get())
{}

std::uint8_t* QXMemoryBufferParser::MapNext(int)
{
    return memory + position;
}

bool QXMemoryBufferParser::Write(const void* bytes, int count)
{
    if (count == 0)
        return true;
    std::uint8_t* const room = HasLeft(count) ? MapNext(count) : nullptr;
    if (room == nullptr)
        return false;
    std::memcpy(room, bytes, count);
    position += count;
    return true;
}

bool QXMemoryBufferParser::Read(void* destination, int count)
{
    // With 2 bytes left, a request for 4 copies 2, clears the other 2, moves to the end and
    // answers false.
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
    const int length = ReadInt();
    // On failure the position stays behind the four length bytes.
    if (length <= 0 || !HasLeft(length))
        return nullptr;
    char* const text = QXDuplicateStringN(reinterpret_cast<const char*>(memory + position), length);
    // Advances by the stored length, even if the text ended earlier at a terminator.
    position += length;
    return text;
}

std::int32_t QXMemoryBufferParser::ReadInt()
{
    std::int32_t value;
    // Needs no check: Read clears whatever the buffer lacks, so value is set in full.
    Read(&value, sizeof value);
    return value;
}

void QXMemoryBufferParser::Seek(int target)
{
    position = std::clamp(target, 0, size);
}

void QXMemoryBufferParser::Skip(int count)
{
    // At position 10 of 16, a count of 20 moves by 6 and -20 moves by -10.
    position += std::clamp(count, -position, size - position);
}

std::unique_ptr<QXChunk> QXMemoryBufferParser::ExtractChunk(int count, QXSceneFile* file)
{
    if (count <= 0)
        return nullptr;
    std::unique_ptr<QXChunk> chunk = QXNewChunk(0, file);
    const bool loaded = HasLeft(count) && chunk->LoadSerialized(memory + position, count);
    // Runs whether or not the chunk loaded, so the caller can go on with what follows it.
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
    // Write left the copy's position at its end; readers expect to start at 0.
    copy->Seek(0);
    return copy;
}

bool QXMemoryBufferParser::DumpToFile(const char* fileName, int count)
{
    if (count <= 0 || !HasLeft(count))
        return false;
    const std::uint8_t* const bytes = memory + position;
    // Advances before the file is opened, so a failed dump skips the bytes too.
    position += count;
    JxFile file;
    if (!file.Open(fileName, JxFileMode::Write))
        return false;
    const bool written = file.Write(bytes, count) == count;
    // Close stands first so that it also runs after a short write.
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
    // Without a destination SaveSerialized only answers the size, which has to be stored in front
    // of the chunk.
    const std::int32_t stored = chunk == nullptr ? 0 : chunk->SaveSerialized(nullptr);
    // Summed in 64 bits, as a size near the int limit plus 4 would overflow. A chunk of 20 bytes
    // takes 24.
    const std::int64_t total = std::int64_t{stored} + 4;
    std::uint8_t* const room = HasLeft(total) ? MapNext(static_cast<int>(total)) : nullptr;
    if (room == nullptr)
        return false;
    std::memcpy(room, &stored, 4);
    if (stored > 0)
        chunk->SaveSerialized(room + 4);
    position += static_cast<int>(total);
    return true;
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

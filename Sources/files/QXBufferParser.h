#pragma once

#include "Sources/files/QXChunk.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/memory/JxPoolObject.h"
#include "platform/system/JxTempFile.h"

#include <memory>
#include <zlib.h>

class QXMemoryBufferParser;
class QXStreamWriter;

/// A cursor over a buffer of bytes: plain values, stored chunks, parts of the buffer, checksums and packing.
/// Sizes and positions are in bytes; the position never leaves the buffer. Whatever asks for more bytes than
/// are left fails: with false, null, 0 or the checksum's start value.
class QXBufferParser : public JxPoolObject
{
public:
    /// All of the bytes or none.
    virtual bool Write(const void* bytes, int count) = 0;
    /// What the buffer lacks is filled with 0. A null destination skips the bytes.
    virtual bool Read(void* destination, int count) = 0;
    /// A length, then the text, to be given back with QXFreeString; null for an empty one.
    virtual char* ReadText() = 0;
    virtual std::int32_t ReadInt() = 0;
    virtual void Seek(int target) = 0;
    virtual void Skip(int count) = 0;
    virtual bool IsValid() const = 0;
    virtual int Size() const = 0;
    virtual int Position() const = 0;
    /// The chunk stored in the next bytes; null when they hold none.
    virtual std::unique_ptr<QXChunk> ExtractChunk(int count, QXSceneFile* file) = 0;
    /// Adler-32 of the next bytes, continued from the start value.
    virtual std::uint32_t Checksum(int count, std::uint32_t start) = 0;
    /// A copy of the next bytes.
    virtual std::unique_ptr<QXMemoryBufferParser> ExtractBuffer(int count) = 0;
    /// True when all of the next bytes have reached the file.
    virtual bool DumpToFile(const char* fileName, int count) = 0;
    /// The content of the packed bytes that follow.
    virtual std::unique_ptr<QXBufferParser> Unpack(int unpackedSize, int packedSize) = 0;
    /// The size of the stored chunk, then the chunk; only a size of 0 for null.
    virtual bool WriteChunk(QXChunk* chunk) = 0;
    /// The next bytes packed by zlib.
    virtual std::unique_ptr<QXMemoryBufferParser> Pack(int count, int level) = 0;
};

/// Over a block of memory.
class QXMemoryBufferParser : public QXBufferParser
{
public:
    /// Borrows the memory; null makes a cleared block of its own, or an invalid parser when there is no room.
    explicit QXMemoryBufferParser(int size, void* memory = nullptr);
    QXMemoryBufferParser(int size, std::unique_ptr<std::uint8_t[]> block);
    QXMemoryBufferParser(const QXMemoryBufferParser&) = delete;
    QXMemoryBufferParser& operator=(const QXMemoryBufferParser&) = delete;

    bool Write(const void* bytes, int count) override;
    bool Read(void* destination, int count) override;
    char* ReadText() override;
    std::int32_t ReadInt() override;
    void Seek(int target) override;
    void Skip(int count) override;
    bool IsValid() const override { return memory != nullptr; }
    int Size() const override { return size; }
    int Position() const override { return position; }
    /// Moves past the bytes, also when they hold no chunk.
    std::unique_ptr<QXChunk> ExtractChunk(int count, QXSceneFile* file) override;
    std::uint32_t Checksum(int count, std::uint32_t start) override;
    /// Leaves the position.
    std::unique_ptr<QXMemoryBufferParser> ExtractBuffer(int count) override;
    bool DumpToFile(const char* fileName, int count) override;
    /// Reads the packed bytes in place: this parser must outlive the answer.
    std::unique_ptr<QXBufferParser> Unpack(int unpackedSize, int packedSize) override;
    bool WriteChunk(QXChunk* chunk) override;
    /// Leaves the position. Null when the packed form would be larger.
    std::unique_ptr<QXMemoryBufferParser> Pack(int count, int level) override;
    /// Writes the whole content, wherever the position stands.
    virtual bool WriteToStream(QXStreamWriter& stream);

protected:
    QXMemoryBufferParser() = default;
    bool HasLeft(std::int64_t count) const { return count >= 0 && count <= size - position; }

    int size = 0;
    int position = 0;

private:
    std::unique_ptr<std::uint8_t[]> block; ///< null when the memory is borrowed
    std::uint8_t* memory = nullptr;
};

/// Reads the content of packed bytes, which it borrows, and unpacks no more than is read.
class QXCompressedMemoryBufferParser : public QXBufferParser
{
public:
    QXCompressedMemoryBufferParser(const void* packed, int packedSize, int unpackedSize);
    ~QXCompressedMemoryBufferParser() override;
    QXCompressedMemoryBufferParser(const QXCompressedMemoryBufferParser&) = delete;
    QXCompressedMemoryBufferParser& operator=(const QXCompressedMemoryBufferParser&) = delete;

    bool Write(const void*, int) override { return false; }
    bool Read(void* destination, int count) override;
    char* ReadText() override;
    std::int32_t ReadInt() override;
    /// Going back unpacks everything up to there once more.
    void Seek(int target) override;
    void Skip(int count) override;
    bool IsValid() const override { return size != 0; }
    int Size() const override { return size; }
    int Position() const override { return position; }
    std::unique_ptr<QXChunk> ExtractChunk(int count, QXSceneFile* file) override;
    std::uint32_t Checksum(int count, std::uint32_t start) override;
    std::unique_ptr<QXMemoryBufferParser> ExtractBuffer(int count) override;
    bool DumpToFile(const char* fileName, int count) override;
    std::unique_ptr<QXBufferParser> Unpack(int unpackedSize, int packedSize) override;
    bool WriteChunk(QXChunk*) override { return false; }
    std::unique_ptr<QXMemoryBufferParser> Pack(int, int) override { return nullptr; }

private:
    void Restart();
    int Inflate(std::uint8_t* destination, int room);
    std::uint8_t* Stage(int count);

    const void* packed;
    int packedSize;
    int size;
    int position = 0;
    z_stream stream = {};
    std::unique_ptr<std::uint8_t[]> window; ///< unpacked ahead of small reads
    const std::uint8_t* pending = nullptr;  ///< next byte of the window
    int pendingCount = 0;
    JxArray<std::uint8_t> staging; ///< what an operation needs in one piece
};

/// Gathers a buffer of any size in a temporary file and keeps little of it in memory. Reads nothing.
class QXMemoryBufferWriter : public QXMemoryBufferParser
{
public:
    /// The content is exactly that long.
    explicit QXMemoryBufferWriter(int expectedSize);

    bool Write(const void* bytes, int count) override;
    bool Read(void*, int) override { return false; }
    char* ReadText() override { return nullptr; }
    std::int32_t ReadInt() override { return 0; }
    void Seek(int target) override;
    void Skip(int) override {}
    bool IsValid() const override { return file.IsValid(); }
    std::unique_ptr<QXChunk> ExtractChunk(int, QXSceneFile*) override { return nullptr; }
    /// Of the whole content, started from 0, whatever is asked for.
    std::uint32_t Checksum(int count, std::uint32_t start) override;
    std::unique_ptr<QXMemoryBufferParser> ExtractBuffer(int) override { return nullptr; }
    bool DumpToFile(const char*, int) override { return false; }
    std::unique_ptr<QXBufferParser> Unpack(int, int) override { return nullptr; }
    /// Of the first bytes, as another writer. The packed form may be larger.
    std::unique_ptr<QXMemoryBufferParser> Pack(int count, int level) override;
    bool WriteToStream(QXStreamWriter& stream) override;

private:
    bool Flush();
    /// Runs the operation on one window of the content after the other; false as soon as it answers false.
    template <class Operation>
    bool ForEachWindow(int count, Operation operation);

    JxTempFile file;
    std::unique_ptr<std::uint8_t[]>
        pending; ///< the bytes in front of the position that aren't in the file yet
    int pendingCount = 0;
};

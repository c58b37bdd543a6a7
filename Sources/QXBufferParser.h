#pragma once

#include "Sources/QXChunk.h"
#include "mathlib/JxPoolObject.h"
#include "platform/system/JxTempWindowFile.h"

#include <memory>
#include <vector>
#include <zlib.h>

class QXMemoryBufferParser;
class QXStreamWriter;

/// A cursor over a buffer of bytes: plain values, stored chunks, sub-buffers, checksums and packing. Sizes
/// and positions are in bytes; a position stays inside the buffer. What asks for more bytes than are left
/// answers false, null or 0.
class QXBufferParser : public JxPoolObject
{
public:
    /// Writes all of the bytes or nothing.
    virtual bool Write(const void* bytes, int count) = 0;
    /// What the buffer lacks is filled with 0. A null destination skips the bytes.
    virtual bool Read(void* destination, int count) = 0;
    /// A length, then the text, as a block that QXFreeString frees; null for an empty one.
    virtual char* ReadText() = 0;
    virtual std::int32_t ReadInt() = 0;
    virtual void Seek(int target) = 0;
    virtual void Skip(int count) = 0;
    virtual bool IsValid() const = 0;
    virtual int Size() const = 0;
    virtual int Position() const = 0;
    /// The stored chunk in the next count bytes, which are passed in any case.
    virtual std::unique_ptr<QXChunk> ExtractChunk(int count, QXSceneFile* file) = 0;
    /// Adler-32 of the next bytes, continued from the start value.
    virtual std::uint32_t Checksum(int count, std::uint32_t start) = 0;
    /// A copy of the next bytes.
    virtual std::unique_ptr<QXMemoryBufferParser> ExtractBuffer(int count) = 0;
    /// True when all of the next bytes stand in the file.
    virtual bool DumpToFile(const char* fileName, int count) = 0;
    /// Content of the packed bytes that follow. The answer of a memory parser reads them in place, so that
    /// parser must outlive it.
    virtual std::unique_ptr<QXBufferParser> Unpack(int unpackedSize, int packedSize) = 0;
    /// The chunk's stored size, 0 for null, then the stored chunk.
    virtual bool WriteChunk(QXChunk* chunk) = 0;
    /// The next bytes packed by zlib.
    virtual std::unique_ptr<QXMemoryBufferParser> Pack(int count, int level) = 0;
};

/// Over a block of memory.
class QXMemoryBufferParser : public QXBufferParser
{
public:
    /// Borrows the memory; null allocates a cleared block.
    explicit QXMemoryBufferParser(int size, void* memory = nullptr);
    /// Takes over a block of JxMemoryPools.
    static std::unique_ptr<QXMemoryBufferParser> TakeOver(int size, void* block);
    ~QXMemoryBufferParser() override;
    QXMemoryBufferParser(const QXMemoryBufferParser&) = delete;
    QXMemoryBufferParser& operator=(const QXMemoryBufferParser&) = delete;

    bool Write(const void* bytes, int count) override;
    bool Read(void* destination, int count) override;
    char* ReadText() override;
    std::int32_t ReadInt() override;
    void Seek(int target) override;
    void Skip(int count) override;
    bool IsValid() const override;
    int Size() const override { return size; }
    int Position() const override { return position; }
    std::unique_ptr<QXChunk> ExtractChunk(int count, QXSceneFile* file) override;
    std::uint32_t Checksum(int count, std::uint32_t start) override;
    std::unique_ptr<QXMemoryBufferParser> ExtractBuffer(int count) override;
    bool DumpToFile(const char* fileName, int count) override;
    std::unique_ptr<QXBufferParser> Unpack(int unpackedSize, int packedSize) override;
    bool WriteChunk(QXChunk* chunk) override;
    /// Null when the packed form would not be smaller.
    std::unique_ptr<QXMemoryBufferParser> Pack(int count, int level) override;
    /// Writes the whole content, wherever the position stands.
    virtual bool WriteToStream(QXStreamWriter& stream);

protected:
    QXMemoryBufferParser() = default;

    int size = 0;
    int position = 0;

private:
    std::uint8_t* memory = nullptr;
    bool owned = false;
};

/// Reads the content of packed bytes and unpacks no more than is read. Seeking starts over. Writes nothing.
class QXCompressedMemoryBufferParser : public QXBufferParser
{
public:
    /// Borrows the packed bytes.
    QXCompressedMemoryBufferParser(const void* packed, int packedSize, int unpackedSize);
    ~QXCompressedMemoryBufferParser() override;
    QXCompressedMemoryBufferParser(const QXCompressedMemoryBufferParser&) = delete;
    QXCompressedMemoryBufferParser& operator=(const QXCompressedMemoryBufferParser&) = delete;

    bool Write(const void* bytes, int count) override;
    bool Read(void* destination, int count) override;
    char* ReadText() override;
    std::int32_t ReadInt() override;
    void Seek(int target) override;
    void Skip(int count) override;
    bool IsValid() const override { return unpackedSize != 0; }
    int Size() const override { return unpackedSize; }
    int Position() const override { return position; }
    std::unique_ptr<QXChunk> ExtractChunk(int count, QXSceneFile* file) override;
    std::uint32_t Checksum(int count, std::uint32_t start) override;
    std::unique_ptr<QXMemoryBufferParser> ExtractBuffer(int count) override;
    bool DumpToFile(const char* fileName, int count) override;
    std::unique_ptr<QXBufferParser> Unpack(int unpackedSize, int packedSize) override;
    bool WriteChunk(QXChunk* chunk) override;
    std::unique_ptr<QXMemoryBufferParser> Pack(int count, int level) override;

private:
    z_stream stream = {};
    int unpackedSize = 0;
    int position = 0;
};

/// Gathers a buffer of any size in a temporary file, of which one window at a time is in memory. Reads
/// nothing.
class QXMemoryBufferWriter : public QXMemoryBufferParser
{
public:
    /// No more than expectedSize bytes can be written, and exactly that many make up the content.
    explicit QXMemoryBufferWriter(std::int64_t expectedSize);

    bool Write(const void* bytes, int count) override;
    bool Read(void* destination, int count) override;
    char* ReadText() override;
    std::int32_t ReadInt() override;
    void Seek(int target) override;
    void Skip(int count) override;
    bool IsValid() const override;
    std::unique_ptr<QXChunk> ExtractChunk(int count, QXSceneFile* file) override;
    /// Of the whole content, started from 0, whatever the arguments say.
    std::uint32_t Checksum(int count, std::uint32_t start) override;
    std::unique_ptr<QXMemoryBufferParser> ExtractBuffer(int count) override;
    bool DumpToFile(const char* fileName, int count) override;
    std::unique_ptr<QXBufferParser> Unpack(int unpackedSize, int packedSize) override;
    bool WriteChunk(QXChunk* chunk) override;
    /// Packs the first count bytes into another writer, also when the packed form is larger.
    std::unique_ptr<QXMemoryBufferParser> Pack(int count, int level) override;
    bool WriteToStream(QXStreamWriter& stream) override;

private:
    JxTempWindowFile file;
};

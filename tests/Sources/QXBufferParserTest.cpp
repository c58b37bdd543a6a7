#include "Sources/files/QXBufferParser.h"
#include "Sources/QXStrings.h"
#include "Sources/files/QXBuffers.h"
#include "Sources/files/QXStreamWriter.h"
#include "tests/support/TempFolder.h"

#include <cstring>
#include <gtest/gtest.h>
#include <random>
#include <vector>

namespace {
using Bytes = std::vector<std::uint8_t>;

/// Bytes that pack well but not to nothing.
Bytes MakeBytes(int size)
{
    std::mt19937 random(size);
    Bytes bytes(size);
    for (int i = 0; i < size; ++i)
        bytes[i] = static_cast<std::uint8_t>(i % 64 == 0 ? random() : i / 64);
    return bytes;
}

Bytes PackBytes(const Bytes& bytes)
{
    int packedSize = 0;
    const auto packed = QXCompressBuffer(bytes.data(), static_cast<int>(bytes.size()), packedSize, 6);
    return Bytes(packed.get(), packed.get() + packedSize);
}

class RecordingStream final : public QXStreamWriter
{
public:
    int Open(const char*) override { return 1; }
    int Write(const void* buffer, int size) override
    {
        const auto* const bytes = static_cast<const std::uint8_t*>(buffer);
        content.insert(content.end(), bytes, bytes + size);
        return content.size() <= limit;
    }
    bool Close(bool isComplete) override { return isComplete; }
    int TestAppend(const char*) override { return 1; }

    Bytes content;
    std::size_t limit = SIZE_MAX;
};
} // namespace

TEST(QXBuffers, UnpacksOnlyWhatWasPacked)
{
    const Bytes bytes = MakeBytes(5000);
    const Bytes packed = PackBytes(bytes);
    const int packedSize = static_cast<int>(packed.size());
    const auto unpacked = QXExpandBuffer(5000, packed.data(), packedSize);
    ASSERT_NE(unpacked, nullptr);
    EXPECT_EQ(std::memcmp(unpacked.get(), bytes.data(), 5000), 0);
    EXPECT_EQ(QXExpandBuffer(4999, packed.data(), packedSize), nullptr);
    EXPECT_EQ(QXExpandBuffer(5001, packed.data(), packedSize), nullptr);
    EXPECT_EQ(QXExpandBuffer(5000, packed.data(), packedSize - 1), nullptr);
    EXPECT_EQ(QXExpandBuffer(0x7FFFFFFF, packed.data(), packedSize), nullptr);

    std::mt19937 random;
    Bytes noise(100);
    std::ranges::generate(noise, random);
    int noiseSize;
    EXPECT_EQ(QXCompressBuffer(noise.data(), 100, noiseSize, 9), nullptr);
}

TEST(QXMemoryBufferParser, ReadsBackWhatItWrote)
{
    const auto chunk = QXNewChunk(5);
    chunk->BeginWriting();
    chunk->PutInt(77);

    QXMemoryBufferParser parser(40);
    const std::int32_t length = 3;
    EXPECT_TRUE(parser.Write("x", 1)); // what follows isn't aligned
    EXPECT_TRUE(parser.Write(&length, 4));
    EXPECT_TRUE(parser.Write("abc", 3));
    EXPECT_TRUE(parser.WriteChunk(chunk.get()));
    EXPECT_TRUE(parser.WriteChunk(nullptr));
    EXPECT_EQ(parser.Position(), 28);

    parser.Seek(1);
    char* const text = parser.ReadText();
    EXPECT_STREQ(text, "abc");
    QXFreeString(text);
    const std::unique_ptr<QXChunk> loaded = parser.ExtractChunk(parser.ReadInt(), nullptr);
    ASSERT_NE(loaded, nullptr);
    EXPECT_EQ(loaded->FetchInt(), 77);
    EXPECT_EQ(parser.ExtractChunk(parser.ReadInt(), nullptr), nullptr);
    EXPECT_EQ(parser.Position(), 28);
}

TEST(QXMemoryBufferParser, StaysInsideItsMemory)
{
    std::uint8_t memory[8] = {0xFF, 0xFF, 0xFF, 0x7F, 1, 2, 3, 4};
    QXMemoryBufferParser parser(8, memory);
    const auto chunk = QXNewChunk(5);
    std::uint8_t bytes[4] = {9, 9, 9, 9};

    EXPECT_FALSE(parser.Write(bytes, 9));
    EXPECT_FALSE(parser.Write(bytes, -1));
    EXPECT_FALSE(parser.WriteChunk(chunk.get())); // takes 12 bytes
    EXPECT_EQ(parser.ReadText(), nullptr);        // of 2 GB
    EXPECT_EQ(parser.Position(), 4);
    for (const int count : {5, 0x7FFFFFFF, 0, -1}) {
        EXPECT_EQ(parser.ExtractBuffer(count), nullptr);
        EXPECT_EQ(parser.Unpack(100, count), nullptr);
        EXPECT_EQ(parser.Pack(count, 9), nullptr);
        EXPECT_FALSE(parser.DumpToFile("/dev/null", count));
        EXPECT_EQ(parser.Checksum(count, 6), 6);
    }
    parser.Seek(6);
    EXPECT_FALSE(parser.Read(bytes, 4));
    EXPECT_EQ(bytes[1], 4);
    EXPECT_EQ(bytes[2], 0);
    parser.Skip(-0x7FFFFFFF);
    EXPECT_EQ(parser.Position(), 0);
    parser.Skip(0x7FFFFFFF);
    EXPECT_EQ(parser.Position(), 8);
    EXPECT_EQ(memory[4], 1);
}

TEST(QXBufferParser, DumpsWholeFilesOrFails)
{
    const TempFolder folder;
    const Bytes bytes = MakeBytes(3000);
    const Bytes packed = PackBytes(bytes);
    QXMemoryBufferParser plain(3000, const_cast<std::uint8_t*>(bytes.data()));
    QXCompressedMemoryBufferParser compressed(packed.data(), static_cast<int>(packed.size()), 3000);
    for (QXBufferParser* parser :
         {static_cast<QXBufferParser*>(&plain), static_cast<QXBufferParser*>(&compressed)}) {
        parser->Seek(1000);
        EXPECT_TRUE(parser->DumpToFile(folder.File("dump").c_str(), 2000));
        const std::string dumped = TempFolder::Read(folder.File("dump"));
        EXPECT_TRUE(std::equal(dumped.begin(), dumped.end(), reinterpret_cast<const char*>(&bytes[1000]),
                               reinterpret_cast<const char*>(bytes.data()) + 3000));
        parser->Seek(0);
        EXPECT_FALSE(parser->DumpToFile("/dev/full", 3000));
        parser->Seek(0);
        EXPECT_FALSE(parser->DumpToFile(folder.File("missing/dump").c_str(), 3000));
    }
}

TEST(QXCompressedMemoryBufferParser, ReadsLikeThePlainBytes)
{
    const Bytes bytes = MakeBytes(400000);
    const Bytes packed = PackBytes(bytes);
    QXCompressedMemoryBufferParser parser(packed.data(), static_cast<int>(packed.size()), 400000);
    ASSERT_TRUE(parser.IsValid());

    std::mt19937 random;
    int position = 0;
    for (int step = 0; step < 300; ++step) {
        SCOPED_TRACE(step);
        const int count = static_cast<int>(random() % (step % 5 == 0 ? 200000 : 500));
        const int available = std::min(count, 400000 - position);
        switch (random() % 8) {
        case 0:
            position = static_cast<int>(random() % 400001);
            parser.Seek(position);
            break;
        case 1:
            parser.Skip(count);
            position += available;
            break;
        case 2:
            if (available == count)
                position += count;
            EXPECT_EQ(parser.Checksum(count, 1),
                      available == count ? QXChecksum(&bytes[position - count], count, 1) : 1);
            break;
        default:
            Bytes read(count, 7);
            EXPECT_EQ(parser.Read(read.data(), count), available == count);
            EXPECT_TRUE(std::equal(read.begin(), read.begin() + available, bytes.begin() + position));
            EXPECT_TRUE(
                std::all_of(read.begin() + available, read.end(), [](int byte) { return byte == 0; }));
            position += available;
        }
        ASSERT_EQ(parser.Position(), position);
    }
}

TEST(QXCompressedMemoryBufferParser, FailsWhereTheStreamEndsEarly)
{
    const Bytes packed = PackBytes(MakeBytes(200000));
    QXCompressedMemoryBufferParser parser(packed.data(), static_cast<int>(packed.size()) / 2, 200000);
    EXPECT_EQ(parser.ExtractBuffer(200000), nullptr);
    EXPECT_GT(parser.Position(), 50000);
    EXPECT_EQ(parser.ReadInt(), 0);
    EXPECT_EQ(parser.ReadText(), nullptr);
    EXPECT_EQ(parser.ExtractChunk(100, nullptr), nullptr);
    EXPECT_EQ(parser.Checksum(100, 6), 6);
    EXPECT_FALSE(QXCompressedMemoryBufferParser(packed.data(), 100, 0x7FFFFFFF).IsValid());
}

TEST(QXMemoryBufferWriter, KeepsContentOfAnyNumberOfWindows)
{
    constexpr int window = 8388608;
    const Bytes bytes = MakeBytes(2 * window + 1);
    for (const int size : {1, window - 1, window, window + 1, 2 * window - 1, 2 * window, 2 * window + 1}) {
        SCOPED_TRACE(size);
        QXMemoryBufferWriter writer(size);
        ASSERT_TRUE(writer.IsValid());
        for (int written = 0; written < size;) {
            const int piece = std::min(1000003, size - written);
            ASSERT_TRUE(writer.Write(&bytes[written], piece));
            written += piece;
        }
        EXPECT_FALSE(writer.Write("x", 1));
        EXPECT_EQ(writer.Checksum(0, 0), QXChecksum(bytes.data(), size, 0));

        RecordingStream plain;
        EXPECT_TRUE(writer.WriteToStream(plain));
        EXPECT_TRUE(
            std::equal(plain.content.begin(), plain.content.end(), bytes.begin(), bytes.begin() + size));
        RecordingStream full;
        full.limit = size - 1;
        EXPECT_FALSE(writer.WriteToStream(full));

        const std::unique_ptr<QXMemoryBufferParser> packed = writer.Pack(size, 1);
        ASSERT_NE(packed, nullptr);
        RecordingStream stream;
        EXPECT_TRUE(packed->WriteToStream(stream));
        EXPECT_EQ(stream.content.size(), packed->Size());
        const auto unpacked = QXExpandBuffer(size, stream.content.data(), packed->Size());
        ASSERT_NE(unpacked, nullptr);
        EXPECT_TRUE(std::equal(bytes.begin(), bytes.begin() + size, unpacked.get()));
    }
}

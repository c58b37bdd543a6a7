/*
 * Checks the file streams against bytes held in memory. ExpectReadsLikeMemory puts the plain file,
 * the cached file and the part of a file through the same random seeks and reads, so all three
 * must behave alike. Other tests cover copying, text lines, names, failures, mappings and
 * packages. Their files lie in a TempFolder, declared first so that it outlives the streams that
 * use it.
 */
#include "mathlib/files/JxCachedFile.h"
#include "mathlib/files/JxFilePackage.h"
#include "mathlib/files/JxMappedFile.h"
#include "mathlib/files/JxSubFile.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>

namespace {

// The generator has a fixed seed, so each run sees the same bytes and a failure can be repeated.
std::string RandomBytes(std::size_t count)
{
    std::mt19937 random(1);
    std::string bytes(count, '\0');
    for (char& byte : bytes)
        byte = static_cast<char>(random());
    return bytes;
}

/// Takes so many bytes and no more, as a disk that fills up.
class NarrowStream : public JxStream
{
public:
    explicit NarrowStream(int room) : room(room) {}

    std::int64_t Position() const override { return Size(); }
    std::int64_t Size() const override { return static_cast<std::int64_t>(taken.size()); }
    bool IsValid() const override { return true; }
    bool Seek(std::int64_t, JxSeekOrigin) override { return false; }
    int Read(void*, int) override { return 0; }
    // Takes what still fits and returns that number, which is 0 once the room is used up. The
    // caller has to notice the short count.
    int Write(const void* buffer, int count) override
    {
        const int moved = std::min(count, room - static_cast<int>(taken.size()));
        taken.append(static_cast<const char*>(buffer), static_cast<std::size_t>(moved));
        return moved;
    }

    std::string taken;

private:
    int room;
};

// Needs a stream that stands at position 0, since the first step may read without a seek. The
// asserts only leave this function; the test that called it goes on.
void ExpectReadsLikeMemory(JxStream& stream, const std::string& bytes)
{
    const int size = static_cast<int>(bytes.size());
    ASSERT_TRUE(stream.IsValid());
    ASSERT_EQ(stream.Size(), size);

    std::mt19937 random(2);
    int position = 0;
    for (int step = 0; step < 2000; ++step) {
        // The end itself is a valid target, hence the + 1. Nothing is read there, because the
        // count below is cut to what remains.
        const int target = static_cast<int>(random() % (bytes.size() + 1));
        // A 3 matches no case and reads on from where the last step stopped, which tests the
        // position the stream keeps itself.
        switch (random() % 4) {
        case 0:
            EXPECT_TRUE(stream.Seek(target, JxSeekOrigin::Start));
            position = target;
            break;
        case 1:
            EXPECT_TRUE(stream.Seek(target - size, JxSeekOrigin::End));
            position = target;
            break;
        case 2:
            EXPECT_TRUE(stream.Seek(target - position, JxSeekOrigin::Current));
            position = target;
            break;
        }
        const int count = static_cast<int>(random() % 40) % (size - position + 1);
        std::string read(static_cast<std::size_t>(count), '?');
        ASSERT_EQ(stream.Read(read.data(), count), count);
        ASSERT_EQ(read, bytes.substr(static_cast<std::size_t>(position), read.size())) << "at " << position;
        position += count;
        ASSERT_EQ(stream.Position(), position);
    }
}

} // namespace

TEST(JxFile, NothingIsWrittenUnderAnotherName)
{
    const TempFolder folder;
    // The folder blocks the name with the colon. Writing must then fail and not turn to the name
    // with a space, which reading, further down, may fall back on.
    std::filesystem::create_directory(folder.File("a:b")); // no file can be written there
    JxFile file;
    EXPECT_FALSE(file.Open(folder.File("a:b").c_str(), JxFileMode::Write));
    EXPECT_FALSE(std::filesystem::exists(folder.File("a b")));

    // The temporary stream closes at the end of the statement, so the text is on disk before the
    // file is opened.
    std::ofstream(folder.File("c d")) << "from another system";
    EXPECT_TRUE(file.Open(folder.File("c:d").c_str(), JxFileMode::Read));
}

TEST(JxStream, ReadsTheSameBytesInEveryForm)
{
    const TempFolder folder;
    const std::string bytes = RandomBytes(500);
    const std::string name = folder.Write("data", bytes);

    JxFile file;
    ASSERT_TRUE(file.Open(name.c_str(), JxFileMode::Read));
    ExpectReadsLikeMemory(file, bytes);

    // Reads of up to 39 bytes go far beyond a cache made with 7, so they have to span several
    // fillings.
    JxCachedFile cached(7);
    ASSERT_TRUE(cached.Open(name.c_str(), JxFileMode::Read));
    ExpectReadsLikeMemory(cached, bytes);

    JxSubFile part;
    // The cached file stands wherever the last check left it; the part must find its own place in
    // it.
    ASSERT_TRUE(part.Open(&cached, 100, 300));
    ExpectReadsLikeMemory(part, bytes.substr(100, 300));
}

TEST(JxStream, CopiesUpToTheEndAndCountsWhatArrived)
{
    const TempFolder folder;
    const std::string bytes = RandomBytes(100000);
    JxFile source;
    ASSERT_TRUE(source.Open(folder.Write("data", bytes).c_str(), JxFileMode::Read));

    // A count of 0 copies up to the end, so from 10 on there are 99990 bytes. Asking for 5000 from
    // 99000 gets the 1000 that are left, and a target with room for 40000 limits the result to
    // that.
    struct Case
    {
        int start, count, room, copied;
    };
    for (const auto& [start, count, room, copied] :
         {Case{0, 0, 200000, 100000}, Case{0, 32769, 200000, 32769}, Case{10, 0, 200000, 99990},
          Case{99000, 5000, 200000, 1000}, Case{0, 65536, 40000, 40000}}) {
        NarrowStream target(room);
        // Each case moves the source, so every one has to set its start again.
        source.Seek(start);
        EXPECT_EQ(target.CopyFrom(source, count), copied);
        EXPECT_EQ(target.taken,
                  bytes.substr(static_cast<std::size_t>(start), static_cast<std::size_t>(copied)));
    }
}

TEST(JxFile, ReadsLinesOfAnySystem)
{
    const TempFolder folder;
    JxFile file;
    ASSERT_TRUE(file.Open(folder.Write("text", "one\r\ntwo\nfull \r\nend\r").c_str(), JxFileMode::ReadText));
    char line[7]; // "full " fills it up to the carriage return
    // Room for six characters and the terminator: "full " and the carriage return fill the buffer
    // while the line feed is still unread, yet the pair must become one newline. A carriage return
    // with no line feed after it stays.
    for (const char* expected : {"one\n", "two\n", "full \n", "end\r"}) {
        ASSERT_TRUE(file.GetString(line, sizeof line));
        EXPECT_STREQ(line, expected);
    }
    EXPECT_FALSE(file.GetString(line, sizeof line));
}

TEST(JxFile, RefusesWhatIsNoFileAndTellsWhenTheDiskIsFull)
{
    const TempFolder folder;
    JxFile file;
    // Linux lets a folder be opened for reading, so the refusal has to come from Open itself.
    EXPECT_FALSE(file.Open(folder.path.c_str(), JxFileMode::Read));
    EXPECT_FALSE(file.Open(folder.File("missing").c_str(), JxFileMode::Update));
    EXPECT_FALSE(file.Open(nullptr, JxFileMode::Read));

    // On this device every write fails for lack of space, but only when the buffer is flushed.
    // Close is then the first call that can tell.
    ASSERT_TRUE(file.Open("/dev/full", JxFileMode::Write));
    EXPECT_EQ(file.Write("x", 1), 1); // still in the buffer
    EXPECT_FALSE(file.Close());
}

TEST(JxCachedFile, SeesWhatItWritesAndEndsWithTheFile)
{
    const TempFolder folder;
    JxCachedFile file(4);
    ASSERT_TRUE(file.Open(folder.Write("data", "0123456789").c_str(), JxFileMode::Update));

    char read[20] = {};
    // Reading one byte moves the position to 3, so the write replaces "345", and the cache must
    // not bring back the old digits.
    file.Seek(2);
    EXPECT_EQ(file.Read(read, 1), 1);
    EXPECT_EQ(file.Write("abc", 3), 3);
    file.Seek(0);
    // Asks for 20 and gets the 10 there are; the zeros behind them end the string for the
    // comparison.
    EXPECT_EQ(file.Read(read, sizeof read), 10);
    EXPECT_STREQ(read, "012abc6789");
    EXPECT_EQ(file.Read(read, 1), 0);
}

TEST(JxSubFile, IsValidOnlyWithinItsParent)
{
    const TempFolder folder;
    JxFile file;
    ASSERT_TRUE(file.Open(folder.Write("data", "0123456789").c_str(), JxFileMode::Read));
    struct Case
    {
        std::int64_t start, size;
        bool isValid;
    };
    // 2 + 8 ends exactly with the file and is valid, one more byte is not, and neither is an empty
    // part. The sum 0xffffffff + 4 would wrap to 3 in 32 bits and seem to fit.
    for (const auto& [start, size, isValid] :
         {Case{2, 8, true}, Case{2, 9, false}, Case{2, 0, false}, Case{0xffffffff, 4, false}}) {
        JxSubFile part;
        part.Open(&file, start, size);
        EXPECT_EQ(part.IsValid(), isValid) << start << ", " << size;
    }
}

TEST(JxMappedFile, TellsWhyThereIsNoMapping)
{
    const TempFolder folder;
    JxMappedFile mapped(folder.Write("data", "content").c_str());
    ASSERT_EQ(mapped.Size(), 7u);
    EXPECT_EQ(std::memcmp(mapped.Data(), "content", 7), 0);
    mapped.Close();
    EXPECT_EQ(mapped.State(), SystemMappingState::NotOpen);

    EXPECT_EQ(JxMappedFile(folder.File("missing").c_str()).State(), SystemMappingState::NotOpen);
    // An empty file can be opened, but there are no bytes to map, so its state differs from that
    // of a missing one.
    EXPECT_EQ(JxMappedFile(folder.Write("empty", "").c_str()).State(), SystemMappingState::NoMapping);
}

TEST(JxFilePackage, FindsFilesByNameWithoutFolderAndCase)
{
    const TempFolder folder;
    JxFilePackage package;
    ASSERT_TRUE(package.Open(folder.Write("data", "xxWOODyySTONEzz").c_str(), "maps/"));
    package.AddEntry("Wood.bmp", 2, 4);
    package.AddEntry("stone.bmp", 8, 5);

    JxSubFile part;
    // The folder and the case of the name are ignored. The part covers 5 bytes from offset 8, and
    // the zero-filled array ends the string.
    ASSERT_TRUE(package.FindEntry("old\\STONE.bmp", &part));
    char read[6] = {};
    EXPECT_EQ(part.Read(read, static_cast<int>(part.Size())), 5);
    EXPECT_STREQ(read, "STONE");
    // Without a part to open, the call only tells whether the entry exists.
    EXPECT_TRUE(package.FindEntry("wood.bmp", nullptr));
    EXPECT_FALSE(package.FindEntry("wood.tga", nullptr));
    package.Close();
    EXPECT_FALSE(package.FindEntry("wood.bmp", nullptr));
}

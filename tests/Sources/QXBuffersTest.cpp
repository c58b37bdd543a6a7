/*
 * Checks packing and checksums of buffers, saving pictures as image files, and writing through a
 * stream writer. The image test steers a registered fake reader through its options, which decide
 * whether a save can succeed. Its steps build on each other: a good file has to exist before the
 * failing saves are tried over it.
 */
#include "Sources/files/QXBuffers.h"

#include "Sources/files/QXStreamWriter.h"
#include "Sources/pictures/QXImageFile.h"
#include "Sources/pictures/QXPicture.h"
#include "tests/support/EngineTest.h"
#include "tests/support/FakeImageReader.h"
#include "tests/support/TempFolder.h"

#include <random>
#include <thread>

namespace {
TEST(QXBuffers, UnpackToWhatWasPackedOrToNothing)
{
    std::vector<std::uint8_t> data(4096);
    int packedSize = 0;
    std::mt19937 random(1);
    std::ranges::generate(data, [&] { return static_cast<std::uint8_t>(random()); });
    // Noise from a fixed seed has nothing to squeeze out, so packing returns null instead of a
    // larger result.
    EXPECT_EQ(QXCompressBuffer(data.data(), 4096, packedSize, 9), nullptr);

    std::fill(data.begin(), data.end(), 7);
    const auto packed = QXCompressBuffer(data.data(), 4096, packedSize, 9);
    ASSERT_NE(packed, nullptr);
    EXPECT_LT(packedSize, 100);
    const auto unpacked = QXExpandBuffer(4096, packed.get(), packedSize);
    ASSERT_NE(unpacked, nullptr);
    EXPECT_TRUE(std::equal(data.begin(), data.end(), unpacked.get()));
    // The stated size must match exactly: one byte less or more than 4096 is refused just like
    // zero, a negative size or the largest int.
    for (const int wrong : {4095, 4097, 0, -1, 0x7FFFFFFF})
        EXPECT_EQ(QXExpandBuffer(wrong, packed.get(), packedSize), nullptr) << wrong;
    EXPECT_EQ(QXExpandBuffer(4096, packed.get(), packedSize - 1), nullptr);

    EXPECT_EQ(QXChecksum(nullptr, 0, 5), 5u);
    // The checksum of one part is the start value for the next, so "ab" followed by "c" gives the
    // same as "abc" in one go.
    EXPECT_EQ(QXChecksum("abc", 3, 1), QXChecksum("c", 1, QXChecksum("ab", 2, 1)));
}

class QXImageFile : public EngineTest
{};

TEST_F(QXImageFile, IsWrittenOrReported)
{
    const TempFolder folder;
    FakeImageReader::Register();
    const QXPicture picture(2, 2, JxPixelFormats::Argb8888);
    const std::string file = folder.File("a.fake");
    EXPECT_EQ(QXSaveImageFile(nullptr, picture.desc), 0);
    EXPECT_EQ(QXSaveImageFile(folder.File("a.none").c_str(), picture.desc), 0);
    EXPECT_EQ(QXSaveImageFile(folder.File("missing/a.fake").c_str(), picture.desc), 0);
    EXPECT_EQ(QXSaveImageFile(file.c_str(), picture.desc), 1);
    EXPECT_GT(std::filesystem::file_size(file), 0u);
    const QXPicture small(3, 2, JxPixelFormats::Rgb565);
    EXPECT_EQ(QXSaveImageFile(file.c_str(), small.desc), 1);

    // An older file doesn't stand for one that can't be made.
    const std::string older = TempFolder::Read(file);
    FakeImageReader::Options().savesNothing = true;
    EXPECT_EQ(QXSaveImageFile(file.c_str(), picture.desc), 0);
    FakeImageReader::Options().capabilities = QXReaderCapabilities::LoadsFiles;
    EXPECT_EQ(QXSaveImageFile(file.c_str(), picture.desc), 0);
    EXPECT_EQ(TempFolder::Read(file), older);
}

TEST(QXStreamWriterTest, ReportsAFullDisk)
{
    QXFileStreamWriter writer;
    // /dev/full is a Linux device whose writes fail for lack of space; elsewhere it can't be
    // opened.
    if (!writer.Open("/dev/full"))
        GTEST_SKIP();
    EXPECT_EQ(writer.Write("abc", 3), 0);
}

TEST(QXStreamWriterTest, ProgramsThatSaveOneFileDontDisturbEachOther)
{
    const TempFolder folder;
    const std::string name = folder.Write("a.zko", "");
    const auto saveAgainAndAgain = [&name](char letter) {
        const std::string half(5000, letter);
        for (int i = 0; i < 50; ++i) {
            QXFileStreamWriter writer;
            ASSERT_TRUE(writer.Open(name.c_str()) != 0 && writer.Write(half.data(), 5000) != 0 &&
                        writer.Write(half.data(), 5000) != 0 && writer.Close(true));
            const std::string found = TempFolder::Read(name);
            // A save is two halves of one letter, so 10000 equal letters prove that one whole save
            // was read, whichever thread made it. A file that is half a and half b, or still
            // short, fails here.
            ASSERT_EQ(found, std::string(10000, found[0]));
        }
    };
    std::thread other(saveAgainAndAgain, 'a');
    saveAgainAndAgain('b');
    other.join();
}
} // namespace

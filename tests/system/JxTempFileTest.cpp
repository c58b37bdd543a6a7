#include "platform/system/JxTempWindowFile.h"
#include "platform/system/SystemEnvironment.h"
#include "platform/system/SystemFiles.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

#include <cstring>

TEST(JxTempWindowFile, KeepsItsContentWhileTheWindowMoves)
{
    JxTempWindowFile file("qxtest", 100000);
    ASSERT_TRUE(file.IsValid());
    for (int offset = 0; offset + 7 <= 100000; offset += 9001)
        std::memcpy(file.Map(offset, 7), &offset, sizeof offset);
    for (int offset = 0; offset + 7 <= 100000; offset += 9001) {
        int read = -1;
        std::memcpy(&read, file.Map(offset, 7), sizeof read);
        EXPECT_EQ(read, offset);
    }
    EXPECT_NE(file.Map(99999, 1), nullptr);
    EXPECT_EQ(file.Map(99999, 2), nullptr);
    EXPECT_EQ(file.Map(-1, 1), nullptr);
}

TEST(JxTempWindowFile, LeavesNothingBehindAndTakesItsRoomAtOnce)
{
    const TempFolder folder;
    const std::string before = SystemTempFolder();
    SystemSetVariable("TMPDIR", folder.path.c_str());
    const JxTempWindowFile file("qxtest", 4096);
    const JxTempWindowFile tooLarge("qxtest", std::int64_t{1} << 60);
    SystemSetVariable("TMPDIR", before.c_str());

    EXPECT_TRUE(file.IsValid());
    EXPECT_FALSE(tooLarge.IsValid());
    EXPECT_TRUE(std::filesystem::is_empty(folder.path));
}

/*
 * Checks that a temporary file of fixed size keeps data within its bounds and leaves no entry in
 * the temp folder.
 */
#include "platform/system/JxTempFile.h"
#include "platform/system/SystemEnvironment.h"
#include "platform/system/SystemFiles.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

TEST(JxTempFile, KeepsWhatIsWrittenInside)
{
    JxTempFile file("qxtest", 100000);
    ASSERT_TRUE(file.IsValid());
    for (int offset = 0; offset + 7 <= 100000; offset += 9001)
        EXPECT_TRUE(file.Write(offset, &offset, sizeof offset));
    int read = -1;
    for (int offset = 0; offset + 7 <= 100000; offset += 9001) {
        EXPECT_TRUE(file.Read(offset, &read, sizeof read));
        EXPECT_EQ(read, offset);
    }
    // 99996 + 4 is exactly 100000, the last place that fits. The last write covered 99011 to
    // 99014, so these bytes were never written and read as 0.
    EXPECT_TRUE(file.Read(99996, &read, 4));
    EXPECT_EQ(read, 0);
    EXPECT_FALSE(file.Write(99997, &read, 4));
    EXPECT_FALSE(file.Read(-1, &read, 1));
}

TEST(JxTempFile, LeavesNothingBehindAndTakesItsRoomAtOnce)
{
    const TempFolder folder;
    const std::string before = SystemTempFolder();
    SystemSetVariable("TMPDIR", folder.path.c_str());
    const JxTempFile file("qxtest", 4096);
    const JxTempFile tooLarge("qxtest", std::int64_t{1} << 60);
    SystemSetVariable("TMPDIR", folder.File("missing").c_str());
    const JxTempFile withoutFolder("qxtest", 4096);
    // The variable holds for the whole process, so later tests would otherwise get the missing
    // folder.
    SystemSetVariable("TMPDIR", before.c_str());

    EXPECT_TRUE(file.IsValid());
    EXPECT_TRUE(withoutFolder.IsValid());
    EXPECT_FALSE(tooLarge.IsValid());
    // The valid file is still alive here, so its name must be gone even while it is in use.
    EXPECT_TRUE(std::filesystem::is_empty(folder.path));
}

/*
 * Tests that the log writes to its file only between Open and Close. Opening a closed log replaces
 * the content with a dated header, while opening it again in between adds another header at the
 * end.
 */
#include "export/GeLog.h"

#include "platform/system/SystemClock.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

TEST(GeFileLog, HoldsWhatIsWrittenWhileItIsOpen)
{
    SystemSetCalendar([] {
        SystemTime time;
        // A fixed clock makes the header predictable. Years count from 1900 and months from 0, so
        // 2 is March and is printed as 3.
        time.local.tm_year = 2004 - 1900;
        time.local.tm_mon = 2;
        time.local.tm_mday = 9;
        time.local.tm_hour = 14;
        time.local.tm_min = 5;
        return time;
    });
    const std::string rule(73, '-');
    const std::string header = rule +
                               "\n Quillmar Export Log File\n\n"
                               " Date: 2004- 3- 9\n"
                               " Time: 14 h  5\n" +
                               rule + "\n\n";
    const TempFolder folder;
    const std::string name = folder.Write("Report.txt", "of the export before");

    GeFileLog log(name.c_str());
    log.WriteLine("too early");
    EXPECT_EQ(log.Printf("%d", 1), 0);
    EXPECT_EQ(TempFolder::Read(name), "of the export before");

    ASSERT_TRUE(log.Open());
    log.WriteLine("Box");
    log.Printf("%s, %.1f", "Tree", 1.5);
    log.WriteSeparator();
    log.WriteNewLine();
    // Printf adds no line break of its own, so the separator follows on the same line.
    EXPECT_EQ(TempFolder::Read(name), header + "Box\r\nTree, 1.5 ; \r\n");

    EXPECT_TRUE(log.Open());
    EXPECT_EQ(TempFolder::Read(name), header + "Box\r\nTree, 1.5 ; \r\n" + header);
    EXPECT_TRUE(log.Close());
    EXPECT_TRUE(log.Close());
    EXPECT_EQ(log.WriteNewLine(), 0);

    ASSERT_TRUE(log.Open());
    EXPECT_EQ(TempFolder::Read(name), header);
    EXPECT_FALSE(GeFileLog(folder.File("missing/Report.txt").c_str()).Open());
    // The calendar outlives this test, so it is put back for the others.
    SystemSetCalendar(nullptr);
}

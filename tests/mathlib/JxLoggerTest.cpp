/*
 * Sends messages through the one logger of the process and compares the exact text that arrives.
 * SetContext stores source, level and place, Report formats the message, and a listener of that
 * source writes it if its mask shares a bit with the level. Logger and listeners outlive a test,
 * so the fixture sets text, calendar and listener settings afresh each time.
 */
#include "mathlib/logs/JxLogListener.h"
#include "platform/system/SystemClock.h"
#include "platform/system/SystemDebugOutput.h"
#include "platform/system/SystemModules.h"
#include "tests/support/TempFolder.h"

#include <gtest/gtest.h>

#include <string>

namespace {

// Global, as is the calendar below, because the hooks that use them are lambdas without captures.
std::string output;

SystemTime today; // what the calendar shows

/// Catches what goes to the debugger and stops the calendar at half past two on the last day of 2026.
class JxLoggerTest : public ::testing::Test
{
protected:
    JxLoggerTest()
    {
        output.clear();
        today.local = {};
        // tm_year counts from 1900 and tm_mon from 0, so 126 and 11 mean December 2026.
        today.local.tm_year = 126;
        today.local.tm_mon = 11;
        today.local.tm_mday = 31;
        today.local.tm_yday = 364;
        today.local.tm_hour = 14;
        today.local.tm_min = 30;
        today.milliseconds = 7;
        // The same moment as the fields above, read as UTC.
        today.secondsSince1970 = 1798727400;
        SystemSetDebugOutput([](const char* text) { output += text; });
        SystemSetCalendar([] { return today; });
    }
    ~JxLoggerTest() override
    {
        SystemSetDebugOutput(nullptr);
        SystemSetCalendar(nullptr);
    }

    /// The listener takes all levels again, without stamp and place.
    JxLogListener& Listener()
    {
        // Asking again for the same kind and name gives back the same listener, so settings of an
        // earlier test would still hold without the three calls below.
        JxLogListener* listener =
            JxLogger::Instance().AddListener(JxListenerKinds::DebugOutput, "Test", source);
        listener->SetLevelMask(JxLogLevel::All);
        listener->SetTimeStampMode(JxTimeStamp::None);
        listener->SetFlags(0);
        return *listener;
    }

    JxLogger& About(std::uint32_t level)
    {
        // The path mixes both separators on purpose of the place stamp, which shows File.cpp
        // alone.
        return JxLogger::Instance().SetContext(source, level, 12, "Sources/deep\\File.cpp");
    }

    const int source = JxLogger::Instance().RegisterSource("Test");
};

} // namespace

TEST_F(JxLoggerTest, WritesTheLevelsThatAListenerWants)
{
    Listener().SetLevelMask(JxLogLevel::Debug | JxLogLevel::Warning);
    About(JxLogLevel::Error).Report("not wanted");
    About(JxLogLevel::Warning).Report("%d of %s", 3, "them");
    // Debug alone fits the mask, and that is enough. Two levels at once have no common name, so
    // the brackets stay empty.
    About(JxLogLevel::Debug | JxLogLevel::Trace).Report("two at once");
    JxLogger::Instance().SetContext(source + 100, JxLogLevel::Warning, 1, "").Report("another source");
    EXPECT_EQ(output, "[Test] [WARNING] : 3 of them\n"
                      "[Test] [] : two at once\n");
}

TEST_F(JxLoggerTest, StampsLinesWithTimeAndPlace)
{
    struct Case
    {
        JxTimeStamp mode;
        std::uint32_t flags;
        const char* line;
    };
    for (const auto& [mode, flags, line] : {
             Case{JxTimeStamp::None, 0, "[Test] [INFO] : text\n"},
             Case{JxTimeStamp::None, JxListenerFlags::ShowPlace, "[Test] [INFO] [File.cpp:12] : text\n"},
             Case{JxTimeStamp::ShortDate, 0, "[Test] [INFO] [31/12/26 14:30:00:007] : text\n"},
             Case{JxTimeStamp::LongDate, 0, "[Test] [INFO] [31/12/2026 14:30:00] : text\n"},
             Case{JxTimeStamp::LongDateMilliseconds, 0, "[Test] [INFO] [31/12/2026 14:30:00:007] : text\n"},
             Case{JxTimeStamp::ShortDateSeconds, 0,
                  "[Test] [INFO] [31/12/26 14:30:00:007 (1798727400)] : text\n"},
         }) {
        output.clear();
        // Listener() resets mode and flags, so the case's own values have to follow it.
        JxLogListener& listener = Listener();
        listener.SetTimeStampMode(mode);
        listener.SetFlags(flags);
        About(JxLogLevel::Info).Report("text");
        EXPECT_EQ(output, line);
    }

    JxString duration;
    JxLogListener::FormatDuration(1250, duration);
    EXPECT_STREQ(duration.CStr(), "00h 00m 01s 250ms");
}

TEST_F(JxLoggerTest, DropsOnlyTheMessageThatIsTooLong)
{
    Listener();
    // 65535 characters still pass; 70000 are refused with -1 and leave no trace in the output.
    const std::string longest(65535, 'x');
    EXPECT_EQ(About(JxLogLevel::Info).Report("%s", std::string(70000, 'x').c_str()), -1);
    EXPECT_EQ(About(JxLogLevel::Info).Report("%s", longest.c_str()), 0);
    EXPECT_EQ(output, "[Test] [INFO] : " + longest + "\n");
}

TEST_F(JxLoggerTest, KnowsSourcesAndListenersByName)
{
    JxLogger& logger = JxLogger::Instance();
    EXPECT_EQ(logger.RegisterSource("Test"), source);
    EXPECT_EQ(logger.RegisterSource(""), -1);
    EXPECT_STREQ(logger.SourceName(source), "Test");
    EXPECT_EQ(logger.SourceName(0), nullptr);

    // Both sides ask for the same listener. The next call fails because another kind already has
    // the name, the last one because the kind is unknown.
    EXPECT_EQ(logger.AddListener(JxListenerKinds::DebugOutput, "Test", source), &Listener());
    EXPECT_EQ(logger.AddListener(JxListenerKinds::File, "Test", source), nullptr);
    EXPECT_EQ(logger.AddListener(QXGuid(1, 2), "Unknown kind", source), nullptr);
}

TEST_F(JxLoggerTest, BeginsANewFileAtMidnight)
{
    const std::string program = SystemModuleFileName(SystemFindModule(nullptr));
    // The log files lie beside the program: for /bin/tests the base is /bin/DailyLogTest.
    const std::string base = program.substr(0, program.rfind('/') + 1) + "DailyLogTest";
    const std::string files[] = {base + "[26 12 31].log", base + "[27 01 01].log"};

    const int daily = JxLogger::Instance().RegisterSource("Daily");
    JxLogListener* listener = JxLogger::Instance().AddListener(JxListenerKinds::File, "DailyLogTest", daily);
    listener->SetFlags(JxListenerFlags::Daily);
    // The context stays in force after a report, so it is set once for all three.
    JxLogger& logger = JxLogger::Instance().SetContext(daily, JxLogLevel::Info, 0, "");
    logger.Report("old");
    logger.Report("year");
    // The hook hands out these fields as they are, so the day of the year has to move along with
    // the date, from 364 to 0.
    today.local.tm_year = 127;
    today.local.tm_mon = 0;
    today.local.tm_mday = 1;
    today.local.tm_yday = 0;
    logger.Report("new year");

    // The listener still exists here, so its lines must have reached the files without waiting for
    // it to close.
    EXPECT_EQ(TempFolder::Read(files[0]), "[Daily] [INFO] : old\n[Daily] [INFO] : year\n");
    EXPECT_EQ(TempFolder::Read(files[1]), "[Daily] [INFO] : new year\n");
    for (const std::string& file : files)
        std::filesystem::remove(file);
}

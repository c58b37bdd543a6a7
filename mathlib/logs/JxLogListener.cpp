/*
 * Holds what the listener kinds share: settings, the sources they accept and the layout of a line.
 * A subclass calls FormatLine from its WriteMessage and sends the result to its own target.
 * FormatLine gets the time through FormatTimeStamp, which uses the system clock or, for elapsed
 * time, the timer that the constructor starts.
 */
#include "mathlib/logs/JxLogListener.h"

#include "mathlib/files/QXPathSplitter.h"
#include "platform/system/SystemClock.h"

#include <algorithm>
#include <cstring>
#include <ctime>

JxLogListener::JxLogListener(const char* name) : name(name)
{
    age.Start();
}

JxLogListener::~JxLogListener() = default;

// Hours are not wrapped into days. For example 3,723,004 gives 01h 02m 03s 004ms: 3,723 whole
// seconds are 62 minutes and 3 seconds, and 62 minutes are 1 hour and 2 minutes.
void JxLogListener::FormatDuration(std::int64_t milliseconds, JxString& out)
{
    const int rest = static_cast<int>(milliseconds % 1000);
    const int seconds = static_cast<int>(milliseconds / 1000 % 60);
    const int minutes = static_cast<int>(milliseconds / (60 * 1000) % 60);
    const int hours = static_cast<int>(milliseconds / (60 * 60 * 1000));
    out.PrintFormatted("%.2dh %.2dm %.2ds %.3dms", hours, minutes, seconds, rest);
}

void JxLogListener::FormatTimeStamp(JxTimeStamp mode, JxString& out)
{
    const SystemTime now = SystemNow();
    char date[30] = "";
    const bool isLong = mode == JxTimeStamp::LongDate || mode == JxTimeStamp::LongDateMilliseconds;
    std::strftime(date, sizeof date, isLong ? "%d/%m/%Y %H:%M:%S" : "%d/%m/%y %H:%M:%S", &now.local);

    switch (mode) {
    case JxTimeStamp::Elapsed:
        FormatDuration(static_cast<std::int64_t>(age.ElapsedMilliseconds()), out);
        return;
    case JxTimeStamp::LongDate:
        out = date;
        return;
    // These two modes differ only in the digits of the year, which the format above has already
    // chosen.
    case JxTimeStamp::ShortDate:
    case JxTimeStamp::LongDateMilliseconds:
        out.PrintFormatted("%s:%.3d", date, now.milliseconds);
        return;
    case JxTimeStamp::ShortDateSeconds:
        out.PrintFormatted("%s:%.3d (%u)", date, now.milliseconds,
                           static_cast<std::uint32_t>(now.secondsSince1970));
        return;
    // None ends here, and FormatLine then leaves out the brackets of the stamp as well.
    default:
        out = "";
    }
}

// Gives the whole text when it has no separator, and an empty one when it ends with a separator.
static const char* AfterLastSeparator(const char* path)
{
    const char* end = path + std::strlen(path);
    while (end > path && !JxIsPathSeparator(end[-1]))
        --end;
    return end;
}

// With a source called Math, level Error, no time stamp and no ShowPlace, the line reads [Math]
// [ERROR] : text.
void JxLogListener::FormatLine(int source, std::uint32_t level, int line, const char* sourceFile,
                               const char* text, JxString& out)
{
    out = "";
    out.EnsureCapacity(static_cast<int>(std::strlen(text)) + 128);
    if (const char* sourceName = JxLogger::Instance().SourceName(source)) {
        out.AppendChar('[');
        out.AppendText(sourceName);
        out.AppendText("] ");
    }
    out.AppendChar('[');
    out.AppendText(JxLogLevelName(level));
    out.AppendText("] ");

    JxString stamp;
    FormatTimeStamp(timeStampMode, stamp);
    if (!stamp.IsEmpty()) {
        out.AppendChar('[');
        out.AppendString(stamp);
        out.AppendText("] ");
    }
    if (flags & JxListenerFlags::ShowPlace) {
        out.AppendChar('[');
        out.AppendText(AfterLastSeparator(sourceFile));
        out.AppendChar(':');
        out.AppendInt(line);
        out.AppendText("] ");
    }
    out.AppendText(": ");
    out.AppendText(text);
    out.AppendChar('\n');
}

#pragma once

#include "mathlib/JxTimer.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/logs/JxLogger.h"

#include <cstdint>

struct JxListenerFlags
{
    enum : std::uint32_t
    {
        Daily = 1,     ///< a new file each day
        ShowPlace = 2, ///< write the reporting source file and line
        Append = 4,    ///< keep what the file holds
    };
};

/// What stands in the time stamp of a line.
enum class JxTimeStamp : std::uint32_t
{
    None = 0,
    Elapsed = 1,   ///< since the listener was made
    ShortDate = 3, ///< with milliseconds
    LongDate = 4,
    LongDateMilliseconds = 5,
    ShortDateSeconds = 6, ///< as ShortDate, with the seconds since 1970
};

/// Writes the reports of some sources and levels somewhere, one line each.
class JxLogListener
{
public:
    explicit JxLogListener(const char* name);
    virtual ~JxLogListener();
    JxLogListener(const JxLogListener&) = delete;
    JxLogListener& operator=(const JxLogListener&) = delete;

    virtual QXGuid KindGuid() const = 0;
    virtual void WriteMessage(int source, std::uint32_t level, int line, const char* sourceFile,
                              const char* text) = 0;

    std::uint32_t LevelMask() const { return levelMask; }
    void SetLevelMask(std::uint32_t mask) { levelMask = mask; }
    void SetTimeStampMode(JxTimeStamp mode) { timeStampMode = mode; }
    void SetFlags(std::uint32_t newFlags) { flags = newFlags; }

    bool AcceptsSource(int source) const { return sources.Contains(source); }
    void AddSource(int source) { sources.AddIfAbsent(source); }

    void FormatTimeStamp(JxTimeStamp mode, JxString& out);

    /// The text of JxTimeStamp::Elapsed.
    static void FormatDuration(std::int64_t milliseconds, JxString& out);

protected:
    const JxString& Name() const { return name; }
    std::uint32_t Flags() const { return flags; }

    /// The whole line that stands for a report, with its line feed.
    void FormatLine(int source, std::uint32_t level, int line, const char* sourceFile, const char* text,
                    JxString& out);

private:
    std::uint32_t levelMask = JxLogLevel::All;
    JxTimeStamp timeStampMode = JxTimeStamp::None;
    std::uint32_t flags = 0;
    JxString name;
    JxArray<int> sources;
    JxTimer age;
};

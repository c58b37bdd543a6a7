#pragma once

#include "mathlib/containers/JxString.h"
#include "mathlib/files/JxFile.h"

#include <cstdarg>
#include <string>

/// Where an export writes what it does, as plain text. Every operation brings its text to the file at once,
/// so that the log is complete up to the last message even when the export stops early.
///
/// The writing operations answer 0, also when there is no open file, and anything else when the text didn't
/// arrive.
class GeLog
{
public:
    virtual ~GeLog() = default;

    virtual bool Open() = 0;
    virtual bool Close() = 0;
    virtual int WriteNewLine() = 0;
    virtual int WriteSeparator() = 0;
    virtual void WriteLine(const char* text) = 0;
    [[gnu::format(printf, 2, 3)]] virtual int Printf(const char* format, ...) = 0;
    [[gnu::format(printf, 2, 0)]] virtual int VPrintf(const char* format, std::va_list arguments) = 0;
};

/// A log in a file of its own.
class GeFileLog final : public GeLog
{
public:
    /// Without a name the file is "QuillmarExport.log" in the folder for temporary files.
    explicit GeFileLog(const char* fileName = nullptr);
    ~GeFileLog() override;

    /// Empties the file, unless it is open already, and writes a header with the present date and time.
    bool Open() override;
    bool Close() override;
    int WriteNewLine() override;
    int WriteSeparator() override;
    void WriteLine(const char* text) override;
    [[gnu::format(printf, 2, 3)]] int Printf(const char* format, ...) override;
    [[gnu::format(printf, 2, 0)]] int VPrintf(const char* format, std::va_list arguments) override;

    const char* GetFileName() const { return name.CStr(); }

private:
    int Write(JxStringRef text);

    JxFile file;
    JxString name;
};

/// Lines that reach a log together. A pass that compares all objects with each other would otherwise wait for
/// the disk most of the time. Without a log it does nothing.
class GeLogLines
{
public:
    explicit GeLogLines(GeLog* log) : log(log) {}
    ~GeLogLines();
    GeLogLines(const GeLogLines&) = delete;
    GeLogLines& operator=(const GeLogLines&) = delete;

    [[gnu::format(printf, 2, 3)]] void Printf(const char* format, ...);

private:
    GeLog* log;
    std::string text;
};

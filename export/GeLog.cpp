/*
 * Writes the messages of an export to a file and flushes after each one. Formatted text passes
 * from Printf through VPrintf to Write, where text is dropped while no file is open. Open
 * therefore needs a valid file before it prints the header. GeLogLines gathers its text in memory
 * and hands it over in one Printf when it is destroyed, so its log has to outlive it.
 */
#include "export/GeLog.h"

#include "mathlib/files/JxDirectories.h"
#include "platform/system/SystemClock.h"

GeFileLog::GeFileLog(const char* fileName) : name(fileName)
{
    if (!name.IsEmpty())
        return;
    JxTempDirectory(name);
    name.AppendText("QuillmarExport.log");
}

GeFileLog::~GeFileLog()
{
    GeFileLog::Close();
}

bool GeFileLog::Open()
{
    // The lines end as they are written on every system.
    if (!file.IsValid() && !file.Open(name.CStr(), JxFileMode::Write))
        return false;
    constexpr const char* rule =
        "-------------------------------------------------------------------------\n";
    const std::tm now = SystemNow().local;
    // The year counts from 1900 and the month from 0, so March 2024 arrives as 124 and 2.
    Printf("%s Quillmar Export Log File\n\n Date: %4d-%2d-%2d\n Time: %2d h %2d\n%s\n", rule,
           now.tm_year + 1900, now.tm_mon + 1, now.tm_mday, now.tm_hour, now.tm_min, rule);
    return true;
}

bool GeFileLog::Close()
{
    return file.Close();
}

int GeFileLog::WriteNewLine()
{
    return Write("\r\n");
}

int GeFileLog::WriteSeparator()
{
    return Write(" ; ");
}

void GeFileLog::WriteLine(const char* text)
{
    // The text is an argument and not the format, so percent signs in it stay as they are. Null
    // gives an empty line.
    Printf("%s\r\n", text ? text : "");
}

int GeFileLog::Printf(const char* format, ...)
{
    std::va_list arguments;
    va_start(arguments, format);
    const int result = VPrintf(format, arguments);
    va_end(arguments);
    return result;
}

int GeFileLog::VPrintf(const char* format, std::va_list arguments)
{
    JxString text;
    text.PrintFormattedList(format, arguments);
    return Write(text);
}

int GeFileLog::Write(JxStringRef text)
{
    if (!file.IsValid())
        return 0;
    file.Write(text.CStr(), text.Length());
    const int flushed = file.Flush();
    // Validity is asked again after writing: a file that has lost it gives EOF, whatever the flush
    // answered.
    return file.IsValid() ? flushed : EOF;
}

GeLogLines::~GeLogLines()
{
    // Text is gathered only when there is a log, so the pointer can't be null here.
    if (!text.empty())
        log->Printf("%s", text.c_str());
}

void GeLogLines::Printf(const char* format, ...)
{
    if (!log)
        return;
    JxString line;
    std::va_list arguments;
    va_start(arguments, format);
    line.PrintFormattedList(format, arguments);
    va_end(arguments);
    text += line.CStr();
}

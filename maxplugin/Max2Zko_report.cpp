#include "maxplugin/Max2Zko.h"

#include "export/GeLog.h"

#include <algorithm>
#include <cstdarg>

void Max2Zko::Report(int level, const char* format, ...)
{
    if (level > std::max<int>(options.reportLevel, ReportLevel::Always))
        return;
    JxString message;
    std::va_list arguments;
    va_start(arguments, format);
    message.PrintFormattedList(format, arguments);
    va_end(arguments);

    reportBuffer += message.CStr();
    if (exportLog)
        exportLog->Printf("%s", message.CStr());
}

JxString Max2Zko::Indentation() const
{
    return JxString(std::string(static_cast<std::size_t>(std::max(running.indentDepth, 0)), ' ').c_str());
}

// What the exporter knows of but doesn't convert. The report names each thing, so that nobody takes the file
// for the whole scene.

void Max2Zko::ReportLoss(int level, const char* kind, const char* what, const std::string& name)
{
    if (!running.losses.insert(std::string(what) + ' ' + name).second)
        return;
    // The line about a node or a material may have begun.
    if (!reportBuffer.ends_with('\n'))
        Report(ReportLevel::Steps, "\r\n");
    Report(level, "%s%s: %s %s\r\n", Indentation().CStr(), kind, what, name.c_str());
}

void Max2Zko::ReportNotConverted(const char* what, const std::string& name)
{
    ReportLoss(ReportLevel::Always, "Not converted", what, name);
}

void Max2Zko::ReportPartNotConverted(const char* what, const std::string& name)
{
    if (!options.exportAnimationOnly)
        ReportNotConverted(what, name);
}

void Max2Zko::ReportLeftOut(const char* what, const std::string& name)
{
    ReportLoss(ReportLevel::Steps, "Left out", what, name);
}

std::string Max2Zko::UntoldFailures() const
{
    // Without a report the buffer holds nothing but failures.
    return options.reportLevel == 0 ? reportBuffer.substr(reportStart) : std::string();
}

// What the exporter knows of but doesn't convert. The report names each thing, so that nobody takes the file
// for the whole scene.

#include "maxplugin/Max2Zko.h"

void Max2Zko::ReportNotConverted(const char* what, const std::string& name)
{
    Report(ReportLevel::Always, "%sNot converted: %s %s\r\n", Indentation().CStr(), what, name.c_str());
}

void Max2Zko::ReportPartNotConverted(const char* what, const std::string& name)
{
    Report(ReportLevel::Always, "\r\n");
    ReportNotConverted(what, name);
}

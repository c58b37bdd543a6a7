/*
 * Cuts a path into four parts and joins four parts into a path, both by copying into fixed buffers
 * that belong to the object. The buffers begin zeroed and Append writes no terminator, so the
 * zeros behind the last copied character end each text. Lengths are therefore checked before the
 * first copy, and input that fails the check leaves the zeroed, empty result behind.
 */
#include "mathlib/files/QXPathSplitter.h"

#include "mathlib/logs/JxLogger.h"

#include <algorithm>
#include <cctype>
#include <string_view>

// The number tells the reports of this file apart in a log; it is no line of it.
static void ReportTooLong(int number, const char* text)
{
    JxLogger::Instance()
        .SetContext(JxLogSource, JxLogLevel::Error, number, "Sources\\win32\\QXPathSplitter")
        .Report("%s", text);
}

static char* Append(char* out, std::string_view part)
{
    return std::copy(part.begin(), part.end(), out);
}

// For example C:\maps\town.tar.gz gives C:, \maps\, town.tar and .gz.
QXPathSplitter::QXPathSplitter(const char* path)
{
    std::string_view rest = path ? path : "";
    if (rest.size() >= JxMaxPath) {
        ReportTooLong(
            17, "Possible Buffer Overrun avoided in QXPathSplitter : filename is larger than _MAX_PATH");
        return;
    }

    if (rest.size() >= 2 && rest[1] == ':' && std::isalpha(static_cast<unsigned char>(rest[0]))) {
        Append(drive, rest.substr(0, 2));
        rest.remove_prefix(2);
    }
    // Where a separator or a dot is missing, the position behind it comes out as 0 or as the end.
    const std::size_t nameStart = rest.find_last_of("/\\") + 1;
    Append(directory, rest.substr(0, nameStart));
    rest.remove_prefix(nameStart);
    // The folder is gone from rest by now, so a dot in a folder's name can't begin an extension.
    const std::size_t nameEnd = std::min(rest.rfind('.'), rest.size());
    Append(name, rest.substr(0, nameEnd));
    Append(extension, rest.substr(nameEnd));
}

PathMaker::PathMaker(const char* drive, const char* directory, const char* name, const char* extension)
{
    const std::string_view parts[] = {drive ? drive : "", directory ? directory : "", name ? name : "",
                                      extension ? extension : ""};
    std::size_t length = 0;
    for (const std::string_view part : parts)
        length += part.size();
    // At most 4,095 characters pass; with the 3 that may be added and the terminator they just
    // fill the 4,099 bytes of path.
    if (length >= JxMaxPath) {
        ReportTooLong(65, "Possible Buffer Overrun avoided in PathMaker : arguments are too larges");
        return;
    }

    char* out = path;
    if (!parts[0].empty()) {
        *out++ = parts[0][0];
        *out++ = ':';
    }
    out = Append(out, parts[1]);
    if (!parts[1].empty() && !JxIsPathSeparator(parts[1].back()))
        *out++ = '\\';
    out = Append(out, parts[2]);
    if (!parts[3].empty() && parts[3][0] != '.')
        *out++ = '.';
    Append(out, parts[3]);
}

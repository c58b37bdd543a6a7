/*
 * Formats each report into one line and flushes it, so that it reaches the output before the
 * program goes on.
 */
#include "mathlib/logs/JxConsoleListener.h"

#include <cstdio>

void JxConsoleListener::WriteMessage(int source, std::uint32_t level, int line, const char* sourceFile,
                                     const char* text)
{
    JxString whole;
    FormatLine(source, level, line, sourceFile, text, whole);
    std::fputs(whole.CStr(), stdout);
    std::fflush(stdout);
}

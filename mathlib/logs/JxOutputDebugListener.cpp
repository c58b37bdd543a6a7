/*
 * Formats each report with the shared line layout and passes the finished line to the debugger
 * output in one call.
 */
#include "mathlib/logs/JxOutputDebugListener.h"

#include "platform/system/SystemDebugOutput.h"

void JxOutputDebugListener::WriteMessage(int source, std::uint32_t level, int line, const char* sourceFile,
                                         const char* text)
{
    JxString whole;
    FormatLine(source, level, line, sourceFile, text, whole);
    SystemDebugOutput(whole.CStr());
}

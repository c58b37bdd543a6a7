/*
 * Opens its log file with the first report rather than in the constructor, so flags set on a new
 * listener still count. Each report then passes through EnsureOpen, which keeps, reopens or
 * replaces the file, and is flushed at once. While the file can't be opened, reports are dropped,
 * and each new one tries again.
 */
#include "mathlib/logs/JxFileListener.h"

#include "mathlib/files/JxDirectories.h"
#include "platform/system/SystemClock.h"
#include "platform/system/SystemModules.h"

#include <ctime>
#include <string>

JxFileListener::JxFileListener(const char* name) : JxLogListener(name)
{
    const std::string program = SystemModuleFileName(SystemFindModule(nullptr));
    // Without a slash rfind gives npos, and adding 1 wraps it to 0: the folder is empty and the
    // log's path relative.
    folder = program.substr(0, program.rfind('/') + 1).c_str();
}

void JxFileListener::EnsureOpen()
{
    const SystemTime now = SystemNow();
    const bool isDaily = (Flags() & JxListenerFlags::Daily) != 0;
    if (file.IsValid() && (!isDaily || now.local.tm_yday == openDay))
        return;
    file.Close();

    JxString path(folder);
    path.AppendString(Name());
    if (isDaily) {
        char date[30] = "";
        std::strftime(date, sizeof date, "[%y %m %d]", &now.local);
        path.AppendText(date);
        openDay = now.local.tm_yday;
    }
    path.AppendText(".log");
    JxCreatePathDirectories(path.CStr());

    // A file that failed while it was written, as on a full disk, keeps what it holds.
    const bool keepsContent = (Flags() & JxListenerFlags::Append) != 0 || path == openPath;
    if (file.Open(path.CStr(), keepsContent ? JxFileMode::AppendText : JxFileMode::WriteText))
        openPath = path;
}

void JxFileListener::WriteMessage(int source, std::uint32_t level, int line, const char* sourceFile,
                                  const char* text)
{
    EnsureOpen();
    if (!file.IsValid())
        return;
    JxString whole;
    FormatLine(source, level, line, sourceFile, text, whole);
    file.WriteFormatted("%s", whole.CStr());
    file.Flush();
}

#include "Sources/files/QXStreamWriter.h"

#include "platform/system/SystemFiles.h"

int QXFileStreamWriter::Open(const char* name)
{
    target = name;
    part = target;
    part.AppendText(".part");
    // Another program may be saving the file, or have been ended while it did.
    for (int i = 1; SystemNameIsTaken(part.CStr()); ++i)
        part.PrintFormatted("%s.part%d", target.CStr(), i);
    if (SystemCanReplaceFile(target.CStr()) && file.Open(part.CStr(), JxFileMode::Write))
        return 1;
    // A device, a link, or a folder that takes no further file.
    part = "";
    return file.Open(name, JxFileMode::Write);
}

int QXFileStreamWriter::Write(const void* buffer, int size)
{
    // Flushed at once: a full disk must show now, not when the file is closed.
    return size == 0 || (file.Write(buffer, size) == size && file.Flush() == 0);
}

bool QXFileStreamWriter::Close(bool isComplete)
{
    const bool isWritten = file.Close() && isComplete;
    if (part.IsEmpty())
        return isWritten;
    if (isWritten && SystemReplaceFile(part.CStr(), target.CStr()))
        return true;
    SystemDeleteFile(part.CStr());
    return false;
}

int QXFileStreamWriter::TestAppend(const char* name)
{
    const bool isNew = !SystemNameIsTaken(name);
    JxFile test;
    if (!test.Open(name, JxFileMode::Append))
        return 0;
    test.Close();
    if (isNew)
        SystemDeleteFile(name);
    return 1;
}

#include "Sources/files/QXStreamWriter.h"

#include "platform/system/SystemFiles.h"

int QXFileStreamWriter::Open(const char* name)
{
    target = SystemFollowLinks(name);
    part = SystemCanReplaceFile(target.c_str()) ? SystemMakePartFile(target.c_str()) : "";
    // Devices have no part, nor have files that are shared or protected or whose folder takes no further one.
    return file.Open(part.empty() ? name : part.c_str(), JxFileMode::Write);
}

int QXFileStreamWriter::Write(const void* buffer, int size)
{
    // Flushed at once: a full disk must show now, not when the file is closed.
    return size == 0 || (file.Write(buffer, size) == size && file.Flush() == 0);
}

bool QXFileStreamWriter::Close(bool isComplete)
{
    const bool isWritten = file.Close() && isComplete;
    if (part.empty())
        return isWritten;
    if (isWritten && SystemReplaceFile(part.c_str(), target.c_str()))
        return true;
    SystemDeleteFile(part.c_str());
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

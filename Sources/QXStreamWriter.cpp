#include "Sources/QXStreamWriter.h"

int QXFileStreamWriter::Open(const char* name)
{
    return file.Open(name, JxFileMode::Write);
}

int QXFileStreamWriter::Write(const void* buffer, int size)
{
    // Flushed at once: a full disk must show now, not when the file is closed.
    return size == 0 || (file.Write(buffer, size) == size && file.Flush() == 0);
}

void QXFileStreamWriter::Close()
{
    file.Close();
}

int QXFileStreamWriter::TestAppend(const char* name)
{
    JxFile test;
    if (!test.Open(name, JxFileMode::Append))
        return 0;
    test.Close();
    return 1;
}

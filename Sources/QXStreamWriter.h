#pragma once

#include "mathlib/JxFile.h"

/// Where the scene-file writer puts its bytes.
class QXStreamWriter
{
public:
    virtual ~QXStreamWriter() = default;
    /// 0 when the file can't be opened.
    virtual int Open(const char* name) = 0;
    /// 0 unless all bytes have reached the file.
    virtual int Write(const void* buffer, int size) = 0;
    virtual void Close() = 0;
    /// Whether a file of that name can be written; leaves its content as it is.
    virtual int TestAppend(const char* name) = 0;
};

class QXFileStreamWriter final : public QXStreamWriter
{
public:
    int Open(const char* name) override;
    int Write(const void* buffer, int size) override;
    void Close() override;
    int TestAppend(const char* name) override;

private:
    JxFile file;
};

#pragma once

#include "mathlib/files/JxFile.h"

#include <string>

/// Where the scene-file writer puts its bytes.
class QXStreamWriter
{
public:
    virtual ~QXStreamWriter() = default;
    /// 0 when the file can't be opened.
    virtual int Open(const char* name) = 0;
    /// 0 unless all bytes have reached the file.
    virtual int Write(const void* buffer, int size) = 0;
    /// Ends the file. One that isn't complete goes, and what stood in its place before stays. False when the
    /// file isn't there afterwards.
    virtual bool Close(bool isComplete) = 0;
    /// Whether a file of that name can be written; leaves everything as it is.
    virtual int TestAppend(const char* name) = 0;
};

class QXFileStreamWriter final : public QXStreamWriter
{
public:
    int Open(const char* name) override;
    int Write(const void* buffer, int size) override;
    bool Close(bool isComplete) override;
    int TestAppend(const char* name) override;

private:
    JxFile file;
    std::string target;
    std::string part; ///< takes the target's place at the end; empty when the target itself is written
};

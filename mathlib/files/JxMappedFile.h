#pragma once

#include "platform/system/SystemMapping.h"

#include <cstddef>
#include <cstdint>

/// A whole file in memory, to be read.
class JxMappedFile
{
public:
    explicit JxMappedFile(const char* name) : file(SystemMapFile(name)) {}
    ~JxMappedFile() { Close(); }
    JxMappedFile(const JxMappedFile&) = delete;
    JxMappedFile& operator=(const JxMappedFile&) = delete;

    void Close() { SystemUnmapFile(file); }

    bool IsValid() const { return file.state == SystemMappingState::Mapped; }
    SystemMappingState State() const { return file.state; }

    /// Null and 0 unless the file is mapped.
    const std::byte* Data() const { return file.data; }
    std::uint32_t Size() const { return file.size; }

private:
    SystemMappedFile file;
};

#pragma once

#include <cstddef>
#include <cstdint>

/// How far SystemMapFile came.
enum class SystemMappingState : std::int32_t
{
    Mapped = 0,
    NotOpen = 1,   ///< the file can't be opened
    NoMapping = 2, ///< it can't be mapped: it is empty, or too large
    NoView = 3,    ///< there is no address space for it
};

struct SystemMappedFile
{
    const std::byte* data = nullptr;
    std::uint32_t size = 0;
    SystemMappingState state = SystemMappingState::NotOpen;
};

/// Maps a whole file for reading.
SystemMappedFile SystemMapFile(const char* name);

/// Takes the mapping away and leaves the record as that of a file that isn't open.
void SystemUnmapFile(SystemMappedFile& file);

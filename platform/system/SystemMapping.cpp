/*
 * Opens a file, checks its size and maps the whole of it privately for reading. The early return
 * keeps the default state NotOpen; the other ways out set their own.
 */
#include "platform/system/SystemMapping.h"

#include "platform/system/SystemFiles.h"

#include <limits>

#include <sys/mman.h>
#include <sys/stat.h>

SystemMappedFile SystemMapFile(const char* name)
{
    SystemMappedFile mapped;
    std::FILE* file = SystemOpenFile(name, "rb");
    if (!file)
        return mapped;

    struct stat status = {};
    const bool known = fstat(fileno(file), &status) == 0;
    // mmap refuses a length of 0, and the record keeps the size in 32 bits, so a file of
    // 4294967295 bytes is the largest that passes.
    if (!known || status.st_size <= 0 || status.st_size > std::numeric_limits<std::uint32_t>::max()) {
        mapped.state = SystemMappingState::NoMapping;
    } else {
        const std::size_t size = static_cast<std::size_t>(status.st_size);
        void* view = mmap(nullptr, size, PROT_READ, MAP_PRIVATE, fileno(file), 0);
        if (view == MAP_FAILED) {
            mapped.state = SystemMappingState::NoView;
        } else {
            mapped.data = static_cast<const std::byte*>(view);
            mapped.size = static_cast<std::uint32_t>(size);
            mapped.state = SystemMappingState::Mapped;
        }
    }
    std::fclose(file); // the mapping keeps the file alive
    return mapped;
}

void SystemUnmapFile(SystemMappedFile& file)
{
    // Data is null unless the mapping worked, so a second call only resets the record.
    if (file.data)
        munmap(const_cast<std::byte*>(file.data), file.size);
    file = {};
}

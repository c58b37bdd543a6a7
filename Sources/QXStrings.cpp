/*
 * Copies and frees texts in the memory pools and cuts paths down to their file names. Copies made
 * here must go back through QXFreeString, not delete or free.
 */
#include "Sources/QXStrings.h"

#include "mathlib/containers/JxString.h"
#include "mathlib/memory/JxMemoryPools.h"

#include <cstring>
#include <string_view>

char* QXDuplicateString(const char* text)
{
    return JxMemoryPools::DuplicateText(text);
}

char* QXDuplicateStringN(const char* text, int length)
{
    const std::size_t size = static_cast<std::size_t>(length < 0 ? 0 : length);
    auto* copy = static_cast<char*>(JxMemoryPools::Allocate(size + 1));
    if (copy == nullptr)
        return nullptr;
    // Stops at an early terminator; a null text gives an empty copy.
    const std::size_t used = text != nullptr ? strnlen(text, size) : 0;
    std::copy_n(text, used, copy);
    copy[used] = 0;
    return copy;
}

void QXFreeString(const char* text)
{
    JxMemoryPools::Free(const_cast<char*>(text));
}

const char* QXFileNameIn(const char* path)
{
    const std::string_view text = path;
    // Without a separator its position comes out as 0.
    const std::size_t start = text.find_last_of("/\\") + 1;
    // Only a path without separators can still start with a drive: "C:a.txt" gives "a.txt".
    const bool hasDrive = start == 0 && text.size() >= 2 && text[1] == ':';
    return path + (hasDrive ? 2 : start);
}

const char* QXStripPath(JxString& path)
{
    // The file name points into path's own text, so a new string is built before path is
    // overwritten.
    path = JxString(QXFileNameIn(path.CStr()));
    return path.CStr();
}

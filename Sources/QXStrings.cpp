#include "Sources/QXStrings.h"

#include "mathlib/JxMemoryPools.h"
#include "mathlib/JxString.h"
#include "mathlib/QXPathSplitter.h"

#include <cstring>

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
    const std::size_t used = text != nullptr ? strnlen(text, size) : 0;
    std::copy_n(text, used, copy);
    copy[used] = 0;
    return copy;
}

void QXFreeString(const char* text)
{
    JxMemoryPools::Free(const_cast<char*>(text));
}

const char* QXStripPath(JxString& path)
{
    if (!path.IsEmpty()) {
        const QXPathSplitter parts(path.CStr());
        JxString file = parts.NamePart();
        file.AppendText(parts.ExtensionPart());
        path = file;
    }
    return path.CStr();
}

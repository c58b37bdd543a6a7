#include "mathlib/files/JxStream.h"

#include "mathlib/memory/JxMemoryPools.h"

#include <algorithm>

std::int64_t JxStream::CopyFrom(JxStream& source, std::int64_t count)
{
    constexpr std::int64_t largestMove = 0x8000;
    // Files read all or nothing, so asking for more than is left would lose the end.
    const std::int64_t left = source.Size() - source.Position();
    const std::int64_t wanted = count == 0 ? left : std::min(count, left);

    const JxScratchBuffer buffer(largestMove);
    std::int64_t copied = 0;
    while (copied < wanted) {
        const int step = static_cast<int>(std::min(wanted - copied, largestMove));
        const int taken = source.Read(buffer.Data(), step);
        const int written = taken > 0 ? Write(buffer.Data(), taken) : 0;
        copied += written;
        if (written < step)
            break;
    }
    return copied;
}

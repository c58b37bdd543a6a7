/*
 * Maps positions in a range onto a borrowed parent stream by adding the range's start, and
 * realigns the parent before each transfer, since other users may have moved it in between.
 */
#include "mathlib/files/JxSubFile.h"

bool JxSubFile::Open(JxStream* newParent, std::int64_t newStart, std::int64_t newSize)
{
    parent = newParent;
    start = newStart;
    size = newSize;
    return Seek(0);
}

bool JxSubFile::IsValid() const
{
    // Subtracting start from the parent's size, instead of adding it to size, keeps huge values
    // from overflowing.
    return parent && parent->IsValid() && start >= 0 && size > 0 && parent->Size() - start >= size;
}

bool JxSubFile::Seek(std::int64_t offset, JxSeekOrigin origin)
{
    switch (origin) {
    case JxSeekOrigin::Start:
        position = offset;
        break;
    case JxSeekOrigin::End:
        position = size + offset;
        break;
    case JxSeekOrigin::Current:
        position += offset;
        break;
    }
    // The new position is kept even when the parent refuses the move, so the next transfer tries
    // it again.
    return parent && parent->Seek(start + position);
}

bool JxSubFile::SyncParentPosition()
{
    return parent && (parent->Position() == start + position || parent->Seek(start + position));
}

int JxSubFile::Read(void* buffer, int count)
{
    const int moved = SyncParentPosition() ? parent->Read(buffer, count) : 0;
    position += moved;
    return moved;
}

int JxSubFile::Write(const void* buffer, int count)
{
    const int moved = SyncParentPosition() ? parent->Write(buffer, count) : 0;
    position += moved;
    return moved;
}

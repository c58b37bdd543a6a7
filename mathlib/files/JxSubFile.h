#pragma once

#include "mathlib/files/JxStream.h"

/// A range of another stream as a stream of its own. It borrows that stream and moves its position. Reads and
/// writes are not held back at the end of the range: callers know the size.
class JxSubFile final : public JxStream
{
public:
    /// Places the range and moves to its start; false when the parent can't be moved there.
    bool Open(JxStream* parent, std::int64_t start, std::int64_t size);

    std::int64_t Position() const override { return position; }
    std::int64_t Size() const override { return size; }

    /// The range isn't empty and lies within a valid parent.
    bool IsValid() const override;

    bool Seek(std::int64_t offset, JxSeekOrigin origin = JxSeekOrigin::Start) override;
    int Read(void* buffer, int count) override;
    int Write(const void* buffer, int count) override;

private:
    bool SyncParentPosition();

    JxStream* parent = nullptr;
    std::int64_t start = 0;
    std::int64_t size = 0;
    std::int64_t position = 0;
};

#pragma once

#include <cstdint>

/// Where the offset of a seek is counted from.
enum class JxSeekOrigin : std::int32_t
{
    Start = 0,
    End = 1, ///< offsets are 0 or negative
    Current = 2,
};

/// Bytes that are read and written at a position. Failures show in the results only.
class JxStream
{
public:
    virtual ~JxStream() = default;

    virtual std::int64_t Position() const = 0;
    virtual std::int64_t Size() const = 0;
    virtual bool IsValid() const = 0;
    virtual bool Seek(std::int64_t offset, JxSeekOrigin origin = JxSeekOrigin::Start) = 0;

    /// Both answer how many bytes were moved.
    virtual int Read(void* buffer, int count) = 0;
    virtual int Write(const void* buffer, int count) = 0;

    /// Copies from the source's position to this one's: count bytes, or for 0 as many as the source's size.
    /// Stops at the first failure and answers how many bytes arrived.
    virtual std::int64_t CopyFrom(JxStream& source, std::int64_t count = 0);
};

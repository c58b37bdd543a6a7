#pragma once

#include <cstdint>
#include <cstring>
#include <type_traits>

/// Writes values one behind the other. Without a buffer it only counts their bytes.
class KeyDumpWriter
{
public:
    explicit KeyDumpWriter(void* buffer) : buffer(static_cast<char*>(buffer)) {}

    template <class T>
    void Put(const T& value)
    {
        PutArray(&value, 1);
    }

    template <class T>
    void PutArray(const T* values, std::int64_t count)
    {
        static_assert(std::is_trivially_copyable_v<T>);
        const std::int64_t bytes = count * static_cast<std::int64_t>(sizeof(T));
        if (buffer && bytes > 0)
            std::memcpy(buffer + size, values, static_cast<std::size_t>(bytes));
        size += bytes;
    }

    void PutZeros(std::int64_t bytes)
    {
        if (buffer && bytes > 0)
            std::memset(buffer + size, 0, static_cast<std::size_t>(bytes));
        size += bytes;
    }

    std::int64_t GetSize() const { return size; }

private:
    char* buffer;
    std::int64_t size = 0;
};

/// Reads values one behind the other and never past the end: what is missing there reads as the default value
/// and makes HasFailed true.
class KeyDumpReader
{
public:
    KeyDumpReader(const void* buffer, std::int64_t available)
        : buffer(static_cast<const char*>(buffer)), left(available)
    {}

    /// Whether that many records can still follow. Ask before memory is taken for them.
    bool Holds(std::int64_t count, std::int64_t recordSize) const
    {
        return count >= 0 && count <= left / recordSize;
    }

    template <class T>
    T Get()
    {
        T value{};
        GetArray(&value, 1);
        return value;
    }

    template <class T>
    void GetArray(T* values, std::int64_t count)
    {
        static_assert(std::is_trivially_copyable_v<T>);
        if (!Holds(count, sizeof(T))) {
            failed = true;
            left = 0;
            return;
        }
        const std::int64_t bytes = count * static_cast<std::int64_t>(sizeof(T));
        if (bytes > 0)
            std::memcpy(values, buffer + used, static_cast<std::size_t>(bytes));
        used += bytes;
        left -= bytes;
    }

    bool HasFailed() const { return failed; }
    std::int64_t GetUsed() const { return used; }

private:
    const char* buffer;
    std::int64_t left;
    std::int64_t used = 0;
    bool failed = false;
};

#pragma once

#include "mathlib/math/JxScalar.h"

#include <algorithm>
#include <cassert>
#include <cstdint>
#include <functional>
#include <limits>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

/// Slots for the elements of a container; none for a count of 0 or less. Numbers and plain records start with
/// any content, all others default-constructed. Fails like any allocation when the bytes don't fit in 32
/// bits.
template <class T>
std::unique_ptr<T[]> JxNewSlots(std::int64_t count)
{
    constexpr std::int64_t most = std::min<std::int64_t>(
        std::numeric_limits<std::uint32_t>::max() / sizeof(T), std::numeric_limits<std::int32_t>::max());
    if (count > most)
        throw std::bad_array_new_length();
    return count > 0 ? std::make_unique_for_overwrite<T[]>(static_cast<std::size_t>(count)) : nullptr;
}

/// A growable array. Its storage has Capacity() slots, all of them constructed; elements are assigned to
/// slots. A removed element stays in its slot until the slot is used again, except for elements that can't be
/// copied (such as a unique_ptr): those are let go at once. Elements without a destructor start at a multiple
/// of 16 bytes.
template <class T>
class JxArray
{
public:
    JxArray() = default;
    /// Empty, with room for exactly so many elements.
    explicit JxArray(int capacity) { Reserve(capacity); }
    JxArray(const JxArray& other) : JxArray(other.count) { CopyFrom(other); }
    JxArray(JxArray&& other) noexcept { Swap(other); }

    /// Keeps the storage when it is large enough, else takes exactly what the other's elements need.
    JxArray& operator=(const JxArray& other)
    {
        if (this == &other)
            return *this;
        if (capacity < other.count) {
            Free();
            Reserve(other.count);
        }
        CopyFrom(other);
        return *this;
    }

    JxArray& operator=(JxArray&& other) noexcept
    {
        JxArray taken(std::move(other));
        Swap(taken);
        return *this;
    }

    int Count() const { return count; }
    int Capacity() const { return capacity; }
    bool IsEmpty() const { return count == 0; }

    T* begin() { return slots.get(); }
    T* end() { return begin() + Size(); }
    const T* begin() const { return slots.get(); }
    const T* end() const { return begin() + Size(); }

    T& operator[](int index)
    {
        assert(index >= 0 && index < count);
        return slots[index];
    }
    const T& operator[](int index) const
    {
        assert(index >= 0 && index < count);
        return slots[index];
    }
    T& Back() { return (*this)[count - 1]; }
    const T& Back() const { return (*this)[count - 1]; }

    /// An element that is a pointer itself, the address of any other; null outside the array.
    auto GetAt(int index) { return At(*this, index); }
    auto GetAt(int index) const { return At(*this, index); }

    /// Position of the first equal element, the end when there is none.
    T* Find(const T& value) { return std::find(begin(), end(), value); }
    const T* Find(const T& value) const { return std::find(begin(), end(), value); }
    /// Index of the first equal element, -1 when there is none.
    int IndexOf(const T& value) const
    {
        const T* const position = Find(value);
        return position == end() ? -1 : static_cast<int>(position - begin());
    }
    bool Contains(const T& value) const { return Find(value) != end(); }

    /// Moves to storage of exactly so many slots, fewer than now as well; elements beyond them are dropped.
    void Reserve(std::int64_t newCapacity)
    {
        std::unique_ptr<T[]> fresh = JxNewSlots<T>(newCapacity);
        capacity = static_cast<int>(std::max<std::int64_t>(newCapacity, 0));
        count = std::min(count, capacity);
        std::move(begin(), end(), fresh.get());
        slots = std::move(fresh);
    }

    /// Grows or shortens to so many elements. New ones hold what their slots held.
    void Resize(int newCount)
    {
        if (newCount > capacity)
            Reserve(newCount);
        SetCount(newCount);
    }
    /// Drops all elements and keeps the storage.
    void Clear() { SetCount(0); }

    /// Adds so many elements at the end, doubling the capacity as often as needed; a negative number drops
    /// elements.
    void GrowBy(int added)
    {
        const std::int64_t wanted = std::int64_t{count} + added;
        std::int64_t room = capacity;
        while (room < wanted)
            room = room == 0 ? 2 : 2 * room;
        if (room != capacity)
            Reserve(room);
        SetCount(static_cast<int>(wanted));
    }

    void PushBack(T value)
    {
        if (count == capacity)
            Reserve(count == 0 ? 2 : 2 * std::int64_t{count});
        slots[count++] = std::move(value);
    }
    /// Adds the value at the end unless an equal element exists; true when it was added.
    bool AddIfAbsent(T value)
    {
        if (Contains(value))
            return false;
        PushBack(std::move(value));
        return true;
    }

    /// Puts the value in front of the position, which may be the end.
    void Insert(const T* position, T value)
    {
        Insert(static_cast<int>(position - begin()), std::move(value));
    }
    void Insert(int index, T value)
    {
        assert(index >= 0 && index <= count);
        if (count == capacity)
            Reserve(capacity == 0 ? (std::is_scalar_v<T> ? 2 : 1) : 2 * std::int64_t{capacity});
        std::move_backward(begin() + index, end(), end() + 1);
        slots[index] = std::move(value);
        ++count;
    }

    /// Appends copies of the other array's elements; it may be this array.
    void AppendArray(const JxArray& other)
    {
        const int added = other.count;
        if (added == 0)
            return;
        const std::int64_t wanted = std::int64_t{count} + added + 1;
        if (capacity < wanted)
            Reserve(wanted);
        std::copy_n(other.begin(), added, end());
        count += added;
    }

    /// Removes the element and answers the position of the one that followed; null outside the array.
    T* RemoveAt(const T* position)
    {
        if (std::less<>()(position, begin()) || !std::less<>()(position, end()))
            return nullptr;
        return RemoveAt(static_cast<int>(position - begin()));
    }
    T* RemoveAt(int index)
    {
        if (index < 0 || index >= count)
            return nullptr;
        T* const position = begin() + index;
        std::move(position + 1, end(), position);
        SetCount(count - 1);
        return position;
    }
    /// Removes the first equal element; its position, or null when there is none.
    T* EraseValue(const T& value) { return RemoveAt(Find(value)); }

    /// Sorts by a three-way comparison `compare(a, b)`: a goes first when the answer is negative. Equal ones
    /// keep their order.
    template <class Compare>
    void SortChildren(Compare compare)
    {
        std::stable_sort(begin(), end(), [&](const T& a, const T& b) { return compare(a, b) < 0; });
    }

    void Swap(JxArray& other) noexcept
    {
        std::swap(slots, other.slots);
        std::swap(count, other.count);
        std::swap(capacity, other.capacity);
    }

    /// Gives the storage back.
    void Free() { JxArray().Swap(*this); }

private:
    // Shows the compiler that the count is never negative; it warns of impossible copies otherwise.
    std::uint32_t Size() const { return static_cast<std::uint32_t>(count); }

    template <class Array>
    static auto At(Array& array, int index)
    {
        const bool inside = index >= 0 && index < array.count;
        if constexpr (std::is_pointer_v<T>)
            return inside ? array[index] : nullptr;
        else
            return inside ? &array[index] : nullptr;
    }

    void CopyFrom(const JxArray& other)
    {
        std::copy_n(other.begin(), other.count, begin());
        SetCount(other.count);
    }

    void SetCount(int newCount)
    {
        newCount = std::max(newCount, 0);
        if constexpr (!std::is_copy_assignable_v<T>)
            for (int i = newCount; i < count; ++i)
                slots[i] = T();
        count = newCount;
    }

    std::unique_ptr<T[]> slots;
    int count = 0;
    int capacity = 0;
};

/// An array of object ids or of pointers, which it doesn't own.
template <class T>
using JxPtrArray = JxArray<T>;

static_assert(__STDCPP_DEFAULT_NEW_ALIGNMENT__ >= 16, "arrays promise storage aligned to 16 bytes");

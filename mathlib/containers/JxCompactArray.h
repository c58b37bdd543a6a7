#pragma once

#include "mathlib/containers/JxArray.h"

/// An array without spare room: each change of its length moves it to new storage. For lists that are many
/// and seldom change.
template <class T>
class JxCompactArray
{
public:
    JxCompactArray() = default;
    JxCompactArray(const JxCompactArray& other) { Assign(other); }
    JxCompactArray(JxCompactArray&& other) noexcept { Swap(other); }
    JxCompactArray& operator=(JxCompactArray other) noexcept
    {
        Swap(other);
        return *this;
    }

    int Count() const { return count; }
    bool IsEmpty() const { return count == 0; }

    T* begin() { return elements.get(); }
    T* end() { return begin() + Size(); }
    const T* begin() const { return elements.get(); }
    const T* end() const { return begin() + Size(); }

    T& operator[](int index)
    {
        assert(index >= 0 && index < count);
        return elements[index];
    }
    const T& operator[](int index) const
    {
        assert(index >= 0 && index < count);
        return elements[index];
    }

    /// Position of the first equal element, the end when there is none.
    T* Find(const T& value) { return std::find(begin(), end(), value); }
    const T* Find(const T& value) const { return std::find(begin(), end(), value); }
    bool Contains(const T& value) const { return Find(value) != end(); }

    /// Numbers and pointers added by this hold any content.
    void Resize(int newCount)
    {
        if (newCount == count)
            return;
        std::unique_ptr<T[]> fresh = JxNewSlots<T>(newCount);
        std::move(begin(), begin() + std::min(count, newCount), fresh.get());
        elements = std::move(fresh);
        count = newCount;
    }

    /// Puts the value in front of the position, which may be the end.
    void InsertAt(const T* position, T value)
    {
        InsertAt(static_cast<int>(position - begin()), std::move(value));
    }
    void InsertAt(int index, T value)
    {
        assert(index >= 0 && index <= count);
        Resize(count + 1);
        std::move_backward(begin() + index, end() - 1, end());
        elements[index] = std::move(value);
    }

    /// Removes the element and answers the new position of the one that followed.
    T* RemoveAt(const T* position) { return RemoveAt(static_cast<int>(position - begin())); }
    T* RemoveAt(int index)
    {
        assert(index >= 0 && index < count);
        std::move(begin() + index + 1, end(), begin() + index);
        Resize(count - 1);
        return begin() + index;
    }
    /// Removes the first equal element; true when there was one.
    bool Remove(const T& value)
    {
        const T* const position = Find(value);
        if (position == end())
            return false;
        RemoveAt(position);
        return true;
    }

    void Assign(const JxCompactArray& other)
    {
        if (this == &other)
            return;
        elements = JxNewSlots<T>(other.count);
        count = other.count;
        std::copy(other.begin(), other.end(), begin());
    }

    void Swap(JxCompactArray& other) noexcept
    {
        std::swap(elements, other.elements);
        std::swap(count, other.count);
    }

    void Free() { JxCompactArray().Swap(*this); }

private:
    // Shows the compiler that the count is never negative; it warns of impossible copies otherwise.
    std::uint32_t Size() const { return static_cast<std::uint32_t>(count); }

    std::unique_ptr<T[]> elements;
    int count = 0;
};

/*
 * Keeps the bits in 32-bit words, either in one word inside the object or in a heap block. The
 * size alone tells which of the two is in use, so it and the union change hands together in Swap.
 * Growing, moving and assigning swap with a second set, whose destructor then frees the old words.
 */
#include "mathlib/containers/JxBitSet.h"

#include <algorithm>
#include <bit>
#include <new>
#include <utility>

// Sizes stay in 32 bits.
static constexpr std::uint32_t IndexLimit = 0x80000000u;

JxBitSet::JxBitSet(int wordCount) : size(32u * static_cast<std::uint32_t>(std::max(wordCount, 1)))
{
    if (wordCount > static_cast<int>(IndexLimit / 32))
        throw std::bad_array_new_length();
    if (size > 32)
        bits.many = new std::uint32_t[size / 32]();
    else
        bits.one = 0;
}

JxBitSet::JxBitSet(const JxBitSet& other) : JxBitSet(static_cast<int>(other.size / 32))
{
    std::copy_n(other.Words(), size / 32, Words());
}

JxBitSet::JxBitSet(JxBitSet&& other) noexcept : JxBitSet()
{
    Swap(other);
}

JxBitSet& JxBitSet::operator=(JxBitSet other) noexcept
{
    Swap(other);
    return *this;
}

JxBitSet::~JxBitSet()
{
    if (size > 32)
        delete[] bits.many;
}

void JxBitSet::SetBit(std::uint32_t index)
{
    // Comes before Words, whose answer goes stale when growth replaces the storage.
    Grow(index);
    Words()[index / 32] |= 1u << (index % 32);
}

void JxBitSet::ClearBit(std::uint32_t index)
{
    if (index < size)
        Words()[index / 32] &= ~(1u << (index % 32));
}

void JxBitSet::ClearAll()
{
    std::fill_n(Words(), size / 32, 0u);
}

bool JxBitSet::IsEmpty() const
{
    return std::all_of(Words(), Words() + size / 32, [](std::uint32_t word) { return word == 0; });
}

void JxBitSet::Grow(std::uint32_t index)
{
    if (index < size)
        return;
    if (index >= IndexLimit)
        throw std::bad_array_new_length();
    std::uint32_t newSize = size;
    while (newSize <= index)
        newSize *= 2;
    // The larger set is complete before the swap, so a failed allocation leaves this one as it
    // was.
    JxBitSet grown(static_cast<int>(newSize / 32));
    std::copy_n(Words(), size / 32, grown.Words());
    Swap(grown);
}

std::uint32_t JxBitSet::FindClearBit(std::uint32_t n)
{
    for (std::uint32_t word = 0; word < size / 32; ++word) {
        std::uint32_t clear = ~Words()[word];
        const auto clearCount = static_cast<std::uint32_t>(std::popcount(clear));
        if (n >= clearCount) {
            n -= clearCount;
            continue;
        }
        // With bits 0, 1 and 3 set, the clear ones are 2, 4, 5 and so on; n = 1 drops bit 2 and
        // the answer is 4.
        for (; n > 0; --n)
            clear &= clear - 1; // drops the lowest
        return 32 * word + static_cast<std::uint32_t>(std::countr_zero(clear));
    }
    const std::uint32_t firstNew = size;
    Grow(firstNew);
    return firstNew;
}

void JxBitSet::Swap(JxBitSet& other) noexcept
{
    std::swap(bits, other.bits);
    std::swap(size, other.size);
}

#pragma once

#include <cstdint>

/// A set of numbers from 0 on, one bit each, that grows when a bit beyond its size is set. Up to 32 bits need
/// no heap block.
class JxBitSet
{
public:
    /// All bits clear; 32 bits for each word, at least one word.
    explicit JxBitSet(int wordCount = 1);
    JxBitSet(const JxBitSet& other);
    JxBitSet(JxBitSet&& other) noexcept;
    JxBitSet& operator=(JxBitSet other) noexcept;
    ~JxBitSet();

    /// Number of bits, a multiple of 32.
    std::uint32_t Size() const { return size; }

    /// Bits beyond the size are clear.
    bool TestBit(std::uint32_t index) const
    {
        return index < size && (Words()[index / 32] >> (index % 32) & 1) != 0;
    }
    void SetBit(std::uint32_t index);
    void ClearBit(std::uint32_t index);
    void ClearAll();

    /// Doubles the size until the bit fits. Throws for an index of 2^31 or more, as negative ones are.
    void Grow(std::uint32_t index);

    /// Position of the n-th clear bit, counted from 0. With fewer clear bits the set grows and the answer is
    /// the first new position.
    std::uint32_t FindClearBit(std::uint32_t n);

    /// Whether no bit is set.
    bool IsEmpty() const;

private:
    std::uint32_t* Words() { return size > 32 ? bits.many : &bits.one; }
    const std::uint32_t* Words() const { return size > 32 ? bits.many : &bits.one; }

    void Swap(JxBitSet& other) noexcept;

    union
    {
        std::uint32_t one;   // up to 32 bits
        std::uint32_t* many; // above
    } bits;
    std::uint32_t size;
};

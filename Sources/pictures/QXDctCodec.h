#pragma once

#include <cstdint>
#include <memory>

/// Reads numbers out of a string of bits, which counts the bits of a byte from the lowest. Bits past the end
/// are 0. The bytes are borrowed.
class QXBitReader
{
public:
    QXBitReader(const std::uint8_t* bytes, int byteCount) : bytes(bytes), byteCount(byteCount) {}

    // These two take the first bit for the lowest.
    std::uint8_t ReadByteAt(std::int64_t bit) const;
    std::uint32_t ReadUint32At(std::int64_t bit) const;

    /// Takes the first bit for the highest, and moves the position behind the last.
    std::uint32_t ReadBits(std::int64_t& position, int count) const;

private:
    std::uint32_t ReadBit(std::int64_t bit) const;
    std::uint32_t ReadLowestFirst(std::int64_t bit, int count) const;

    const std::uint8_t* bytes;
    std::int64_t byteCount;
};

/// Decodes image planes that older files hold in a coding of their own: the cosine transform and quantisation
/// of JPEG, with a simpler code for the coefficients.
class QXDctCodec
{
public:
    /// Makes the plane and answers its width times height. 0 and no plane for bytes that can't hold it.
    static int Decode(const void* coded, int byteCount, std::unique_ptr<std::uint8_t[]>& plane);

private:
    static constexpr int BlockSize = 8;

    QXDctCodec(const QXBitReader& reader, std::int64_t position, int quality);

    void DecodeBlock(double (&pixels)[BlockSize][BlockSize]);
    int DecodeCoefficient();

    const QXBitReader reader;
    std::int64_t position;
    int quantisation[BlockSize * BlockSize];
    int zeroRun = 0; ///< coefficients still to come that are 0; goes on from block to block
};

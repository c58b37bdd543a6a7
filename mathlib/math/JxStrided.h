#pragma once

#include <cstdint>

/// Elements spaced by a number of bytes, such as the normals in an array of vertex records.
struct JxStridedData
{
    void* data = nullptr;
    std::uint32_t stride = 0;
};

/// The same for elements that are only read.
struct JxConstStridedData
{
    const void* data = nullptr;
    std::uint32_t stride = 0;

    constexpr JxConstStridedData() = default;
    constexpr JxConstStridedData(const void* data, std::uint32_t stride) : data(data), stride(stride) {}
    constexpr JxConstStridedData(const JxStridedData& other) : data(other.data), stride(other.stride) {}
};

// Sizes and strides are in bytes. Element sizes are multiples of 4; the functions that answer something
// answer false, and write nothing, for other sizes.

/// Writes one value into every element. Also false when anything is null or 0.
bool JxFillStrided(int count, void* destination, std::uint32_t stride, std::uint32_t elementSize,
                   const void* value);
bool JxFillStridedData(int count, const JxStridedData& destination, std::uint32_t elementSize,
                       const void* value);

/// Also false when anything is null or 0.
bool JxCopyStrided(int count, void* destination, std::uint32_t destinationStride, std::uint32_t elementSize,
                   const void* source, std::uint32_t sourceStride);
bool JxCopyStridedData(int count, const JxStridedData& destination, std::uint32_t elementSize,
                       const JxConstStridedData& source);

/// Copies the source's element indices[i] to the destination's element i.
bool JxGatherStrided(const JxStridedData& destination, const JxConstStridedData& source,
                     std::uint32_t elementSize, const std::uint32_t* indices, int count);

/// Keeps the low 16 bits of each index.
void JxNarrowIndices(std::uint16_t* destination, const std::uint32_t* source, int count);
void JxWidenIndices(std::uint32_t* destination, const std::uint16_t* source, int count);

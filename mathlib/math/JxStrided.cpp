/*
 * Fills, copies and gathers elements that lie a fixed number of bytes apart, and converts index
 * arrays between 16 and 32 bits. After their checks, the strided functions hand a small copy
 * operation to one shared loop, which runs it for each index from 0 upwards. Nothing here knows
 * the arrays' lengths, so counts, strides and indices must fit the memory.
 */
#include "mathlib/math/JxStrided.h"

#include <cstddef>
#include <cstring>
#include <type_traits>

namespace {

constexpr std::uint32_t WordSize = 4;

/// Calls copy(index, bytes) for every element. Common sizes reach it as constants, so that an element moves
/// in a few registers.
template <class Copy>
void ForEachElement(int count, std::uint32_t elementSize, const Copy& copy)
{
    // size is either a type that carries a constant or a plain run-time number. With a constant,
    // std::memcpy and std::memmove can be expanded in place instead of being called.
    const auto run = [count, &copy](auto size) {
        for (int i = 0; i < count; ++i)
            copy(static_cast<std::size_t>(i), size);
    };
    switch (elementSize) {
    case 4:
        return run(std::integral_constant<std::size_t, 4>());
    case 8:
        return run(std::integral_constant<std::size_t, 8>());
    case 12:
        return run(std::integral_constant<std::size_t, 12>());
    case 16:
        return run(std::integral_constant<std::size_t, 16>());
    case 20:
        return run(std::integral_constant<std::size_t, 20>());
    case 24:
        return run(std::integral_constant<std::size_t, 24>());
    // Other sizes, such as 28, give the same result with a run-time length.
    default:
        return run(static_cast<std::size_t>(elementSize));
    }
}

std::byte* Bytes(void* data)
{
    return static_cast<std::byte*>(data);
}
const std::byte* Bytes(const void* data)
{
    return static_cast<const std::byte*>(data);
}

} // namespace

bool JxFillStrided(int count, void* destination, std::uint32_t stride, std::uint32_t elementSize,
                   const void* value)
{
    if (count <= 0 || !destination || !value || stride == 0 || elementSize == 0 ||
        elementSize % WordSize != 0)
        return false;
    // memcpy requires that value doesn't overlap the elements being written.
    ForEachElement(count, elementSize, [=](std::size_t index, auto size) {
        std::memcpy(Bytes(destination) + index * stride, value, size);
    });
    return true;
}

bool JxFillStridedData(int count, const JxStridedData& destination, std::uint32_t elementSize,
                       const void* value)
{
    return JxFillStrided(count, destination.data, destination.stride, elementSize, value);
}

bool JxCopyStrided(int count, void* destination, std::uint32_t destinationStride, std::uint32_t elementSize,
                   const void* source, std::uint32_t sourceStride)
{
    if (count <= 0 || !destination || !source || destinationStride == 0 || sourceStride == 0 ||
        elementSize == 0 || elementSize % WordSize != 0)
        return false;
    // memmove lets an element overlap its own source, as when 12-byte elements are packed in place
    // from stride 16 to 12: element 1 moves from byte 16 to byte 12. Elements go in ascending
    // order, so a move towards higher addresses in the same memory could overwrite sources not yet
    // read.
    ForEachElement(count, elementSize, [=](std::size_t index, auto size) {
        std::memmove(Bytes(destination) + index * destinationStride, Bytes(source) + index * sourceStride,
                     size);
    });
    return true;
}

bool JxCopyStridedData(int count, const JxStridedData& destination, std::uint32_t elementSize,
                       const JxConstStridedData& source)
{
    return JxCopyStrided(count, destination.data, destination.stride, elementSize, source.data,
                         source.stride);
}

bool JxGatherStrided(const JxStridedData& destination, const JxConstStridedData& source,
                     std::uint32_t elementSize, const std::uint32_t* indices, int count)
{
    // Only the size is checked here: pointers and indices must be valid, and a count of 0 or less
    // answers true without writing.
    if (elementSize % WordSize != 0)
        return false;
    ForEachElement(count, elementSize, [&](std::size_t index, auto size) {
        std::memmove(Bytes(destination.data) + index * destination.stride,
                     Bytes(source.data) + static_cast<std::size_t>(indices[index]) * source.stride, size);
    });
    return true;
}

void JxNarrowIndices(std::uint16_t* destination, const std::uint32_t* source, int count)
{
    // 65537 becomes 1, so only indices up to 65535 keep their value.
    for (int i = 0; i < count; ++i)
        destination[i] = static_cast<std::uint16_t>(source[i]);
}

void JxWidenIndices(std::uint32_t* destination, const std::uint16_t* source, int count)
{
    for (int i = 0; i < count; ++i)
        destination[i] = source[i];
}

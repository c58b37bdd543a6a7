/*
 * Collects strided byte ranges to copy from mesh arrays into a vertex buffer, then copies them in
 * one go. Both ways of adding end in Merge, which lengthens an earlier field where it can and
 * otherwise takes a new slot. Run works field by field rather than vertex by vertex, and picks for
 * each the simplest copy that its strides, the vertex list and the colour swap allow.
 */
#include "geometry/mesh/QXVertexCopyList.h"

#include <cassert>
#include <cstring>

namespace {

constexpr std::uint32_t ColorBytes = 4;

const std::uint8_t* BytesAt(const JxConstStridedData& array, std::uint32_t index)
{
    // The stride is widened before the multiplication, so that the product is not cut to 32 bits
    // where size_t is larger.
    return static_cast<const std::uint8_t*>(array.data) + std::size_t{array.stride} * index;
}

std::uint8_t* BytesAt(const JxStridedData& array, std::uint32_t index)
{
    return static_cast<std::uint8_t*>(array.data) + std::size_t{array.stride} * index;
}

std::uint32_t SwapRedAndBlue(std::uint32_t color)
{
    // Alpha and green stay in place while the outer two colour bytes change sides: 0x11223344
    // becomes 0x11443322. Doing it twice gives the first value again.
    return (color & 0xFF00FF00) | (color & 0xFF) << 16 | (color >> 16 & 0xFF);
}

} // namespace

void QXVertexCopyList::Add(const JxConstStridedData& source, const JxStridedData& destination,
                           std::uint32_t size)
{
    Merge({source, destination, size, false});
}

void QXVertexCopyList::AddColor(const JxConstStridedData& source, const JxStridedData& destination)
{
    Merge({source, destination, ColorBytes, true});
}

void QXVertexCopyList::Merge(const Field& added)
{
    if (added.source.data == nullptr || added.destination.data == nullptr || added.size == 0)
        return;
    for (int i = 0; i < fieldCount; ++i) {
        Field& field = fields[i];
        // A field grows only at its end, and only if both sides continue there with equal strides.
        // Positions of 12 bytes followed by normals of 12 bytes become one field of 24. Colours
        // join only colours, because Run swaps bytes throughout a colour field.
        if (BytesAt(field.source, 0) + field.size == added.source.data &&
            BytesAt(field.destination, 0) + field.size == added.destination.data &&
            field.source.stride == added.source.stride &&
            field.destination.stride == added.destination.stride && field.isColor == added.isColor) {
            field.size += added.size;
            return;
        }
    }
    assert(fieldCount < MaxFields);
    fields[fieldCount++] = added;
}

void QXVertexCopyList::Run(const JxArray<std::uint32_t>& vertexList, int count, bool swapColors) const
{
    for (int i = 0; i < fieldCount; ++i) {
        const Field& field = fields[i];
        // Without gaps on either side, the vertices of a field form a single block. A vertex list
        // rules that out, since it may skip or reorder them.
        const bool isPacked = vertexList.IsEmpty() && field.source.stride == field.size &&
                              field.destination.stride == field.size;
        if (field.isColor && swapColors) {
            for (int vertex = 0; vertex < count; ++vertex) {
                const std::uint8_t* const source =
                    BytesAt(field.source, vertexList.IsEmpty() ? vertex : vertexList[vertex]);
                // A merged field can hold several colours for each vertex, so its size is walked
                // in steps of one colour.
                for (std::uint32_t offset = 0; offset < field.size; offset += ColorBytes) {
                    std::uint32_t color = 0;
                    // Copying through a local variable works for any alignment of the arrays.
                    std::memcpy(&color, source + offset, ColorBytes);
                    color = SwapRedAndBlue(color);
                    std::memcpy(BytesAt(field.destination, vertex) + offset, &color, ColorBytes);
                }
            }
        } else if (isPacked) {
            std::memcpy(field.destination.data, field.source.data, std::size_t{field.size} * count);
        } else if (vertexList.IsEmpty()) {
            JxCopyStridedData(count, field.destination, field.size, field.source);
        } else {
            JxGatherStrided(field.destination, field.source, field.size, vertexList.begin(), count);
        }
    }
}

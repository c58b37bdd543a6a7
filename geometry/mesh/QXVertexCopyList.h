#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/math/JxStrided.h"

#include <array>
#include <cstdint>

/// What to copy from the arrays of a mesh into each vertex of a buffer. Fields that follow each other on both
/// sides are copied in one piece.
class QXVertexCopyList
{
public:
    /// Sizes are in bytes. Ignores a field that either side lacks.
    void Add(const JxConstStridedData& source, const JxStridedData& destination, std::uint32_t size);
    /// The same for A8R8G8B8.
    void AddColor(const JxConstStridedData& source, const JxStridedData& destination);

    /// Copies the vertices that the list names, or without one the first `count` in their order. With
    /// swapColors the buffer gets its colours as A8B8G8R8.
    void Run(const JxArray<std::uint32_t>& vertexList, int count, bool swapColors) const;

private:
    static constexpr int MaxFields = 14; ///< of a vertex that has everything

    struct Field
    {
        JxConstStridedData source;
        JxStridedData destination;
        std::uint32_t size = 0;
        bool isColor = false;
    };

    void Merge(const Field& added);

    std::array<Field, MaxFields> fields;
    int fieldCount = 0;
};

#pragma once

#include "mathlib/math/JxVector.h"
#include "render/rasterizer/QXDrawData.h"

#include <array>
#include <cstdint>
#include <vector>

/// An element of an array that AcquireDrawData or a lock has answered.
template <class T>
T& QXElementAt(const JxStridedData& array, int index)
{
    return *reinterpret_cast<T*>(static_cast<std::uint8_t*>(array.data) +
                                 std::size_t{array.stride} * static_cast<std::size_t>(index));
}

/// Arrays for whoever draws a few primitives at once. They keep their memory from one use to the next.
class QXDynamicDrawData
{
public:
    /// Describes arrays with room for so many vertices, with colours only when the QXDrawFlags ask for them.
    QXDrawVertexDataEx& NeedVertices(std::uint32_t flags, int vertexCount);
    /// For arrays that lie elsewhere.
    QXDrawVertexDataEx& Describe(std::uint32_t flags, int vertexCount);
    std::uint16_t* NeedIndexes(int count);

    int GetVertexCapacity() const { return static_cast<int>(positions.size()); }
    int GetIndexCapacity() const { return static_cast<int>(indexes.size()); }

private:
    QXDrawVertexDataEx data;
    std::vector<JxVec4> positions;
    std::vector<JxVec3> normals;
    std::vector<std::uint32_t> diffuse;
    std::vector<std::uint32_t> specular;
    std::array<std::vector<JxVec2>, 1 + QXDrawVertexDataEx::FurtherSetCount> textureSets;
    std::vector<std::uint16_t> indexes;
};

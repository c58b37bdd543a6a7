/*
 * Lends out vertex and index arrays that grow to the largest size asked for so far and never
 * shrink, so repeated drawing soon stops allocating. Requests for vertices share one description,
 * so the latest replaces the one before.
 */
#include "render/scene/QXDynamicDrawData.h"

#include <algorithm>

template <class T>
static JxStridedData Room(std::vector<T>& array, std::size_t count)
{
    // Growing can move the array, so pointers from an earlier request may no longer hold.
    if (array.size() < count)
        array.resize(count);
    return {array.data(), sizeof(T)};
}

QXDrawVertexDataEx& QXDynamicDrawData::Describe(std::uint32_t flags, int vertexCount)
{
    // Clears the arrays of the last use, so colours that aren't asked for stay null.
    data = {};
    data.flags = flags;
    data.vertexCount = vertexCount;
    return data;
}

QXDrawVertexDataEx& QXDynamicDrawData::NeedVertices(std::uint32_t flags, int vertexCount)
{
    Describe(flags, vertexCount);
    const auto count = static_cast<std::size_t>(std::max(vertexCount, 0));
    data.positions = Room(positions, count);
    data.normals = Room(normals, count);
    if ((flags & QXDrawFlags::Diffuse) != 0)
        data.diffuse = Room(diffuse, count);
    if ((flags & QXDrawFlags::Specular) != 0)
        data.specular = Room(specular, count);
    data.textureSet0 = Room(textureSets[0], count);
    for (std::size_t i = 1; i < textureSets.size(); ++i)
        data.furtherSets[i - 1] = Room(textureSets[i], count);
    return data;
}

std::uint16_t* QXDynamicDrawData::NeedIndexes(int count)
{
    Room(indexes, static_cast<std::size_t>(std::max(count, 0)));
    return indexes.data();
}

#pragma once

#include "maxplugin/TextureTransform.h"
#include "platform/host/HostGeometry.h"

#include <array>

/// The corners of a host face in the order in which the engine's face has them.
inline constexpr int EngineCornerOrder[] = {0, 2, 1};

/// The value of a face's corner in a channel; 0 where the channel's faces or vertices end too soon.
inline Point3 CornerValue(const MapChannel& channel, int face, int corner)
{
    const auto faceIndex = static_cast<std::size_t>(face);
    if (faceIndex >= channel.faces.size())
        return {};
    const std::uint32_t vertex = channel.faces[faceIndex][static_cast<std::size_t>(corner)];
    return vertex < channel.vertices.size() ? channel.vertices[vertex] : Point3{};
}

/// The coordinates of a face's corners, in the engine's order.
inline std::array<TextureCoordinates, 3> ReadCorners(const MapChannel& channel, int face)
{
    std::array<TextureCoordinates, 3> corners;
    auto* coordinates = corners.begin();
    for (const int corner : EngineCornerOrder) {
        const Point3 value = CornerValue(channel, face, corner);
        *coordinates++ = {value.x, value.y};
    }
    return corners;
}

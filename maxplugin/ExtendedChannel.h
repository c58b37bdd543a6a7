#pragma once

#include "platform/host/HostGeometry.h"

#include <array>
#include <string>

/// Which numbers of a host channel become the floats of an engine channel.
struct ExtendedChannel
{
    enum Component
    {
        First,
        Second,
        Third,
        Mean,
        Zero,
        One,
    };

    float Value(int component, const Point3& value) const;
    /// R, G or B for the host's components, M for their mean, 0 and 1.
    char Letter(int component) const;

    int dimension = 0; ///< 0: no channel
    std::array<Component, 4> components{Zero, Zero, Zero, Zero};
    char unknownCharacter = 0;
};

/// Reads the format out of a text such as "Wind float rgb". badComponent takes the place of a character that
/// means nothing, which ends the format.
ExtendedChannel ParseExtendedChannel(const std::string& text, int& badComponent);

/// As many components as are needed for all that vary over the mesh.
ExtendedChannel FindVaryingComponents(const MapChannel& channel, int faceCount);

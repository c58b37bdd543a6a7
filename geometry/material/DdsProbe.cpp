/*
 * Reads 128 bytes from a stream and tells by the DDS header in them whether the file holds a cube
 * map, a volume or floats; a short read or another mark leaves all three false, and the stream
 * isn't rewound.
 */
#include "geometry/material/DdsProbe.h"

#include "mathlib/files/JxStream.h"

#include <cstdint>
#include <cstring>

namespace {

constexpr int HeaderSize = 128;
constexpr std::uint32_t Mark = 0x20534444; // "DDS "
constexpr int FourCharacterCode = 84;
constexpr int MoreCapabilities = 112;

constexpr std::uint32_t CubeMapCapability = 0x200;
constexpr std::uint32_t VolumeCapability = 0x200000;

// Formats of floats have a number in place of four characters.
constexpr std::uint32_t FirstFloatFormat = 111;
constexpr std::uint32_t LastFloatFormat = 116;

} // namespace

QXDdsKind QXProbeDdsFile(JxStream& file)
{
    char header[HeaderSize];
    if (file.Size() < HeaderSize || file.Read(header, HeaderSize) != HeaderSize)
        return {};
    const auto word = [&](int offset) {
        std::uint32_t value;
        // memcpy avoids a misaligned or aliased read. The bytes stay in the machine's order, and
        // Mark fits a little-endian one.
        std::memcpy(&value, header + offset, sizeof(value));
        return value;
    };
    QXDdsKind kind;
    if (word(0) != Mark)
        return kind;
    kind.isCubeMap = (word(MoreCapabilities) & CubeMapCapability) != 0;
    kind.isVolume = (word(MoreCapabilities) & VolumeCapability) != 0;
    // Real character codes lie far above this range: DXT1 reads as 0x31545844, while 113 counts as
    // floats.
    kind.isFloat = word(FourCharacterCode) >= FirstFloatFormat && word(FourCharacterCode) <= LastFloatFormat;
    return kind;
}

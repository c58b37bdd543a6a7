#pragma once

#include <cstdint>
#include <memory>

/// Packs the bytes with zlib. Null when the packed form would be larger than they are.
std::unique_ptr<std::uint8_t[]> QXCompressBuffer(const void* data, int size, int& packedSize, int level);

/// Unpacks to exactly that many bytes; null when it isn't what the packed data hold.
std::unique_ptr<std::uint8_t[]> QXExpandBuffer(int unpackedSize, const void* packed, int packedSize);

/// Whether so few packed bytes can hold so many, to be asked before memory is taken for them.
bool QXCanExpandTo(int unpackedSize, int packedSize);

/// Adler-32 of the bytes, continued from the start value.
std::uint32_t QXChecksum(const void* data, int size, std::uint32_t start);

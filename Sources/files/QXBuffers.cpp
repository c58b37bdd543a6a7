/*
 * Packs byte buffers into zlib streams, unpacks them again and computes running checksums. Nothing
 * here records the unpacked size, so the caller has to keep it beside the packed bytes and hand it
 * back for unpacking. Failures of packing and unpacking come back as null, without a reason.
 */
#include "Sources/files/QXBuffers.h"

#include "mathlib/memory/JxMemoryPools.h"

#include <cstring>
#include <new>
#include <zlib.h>

std::unique_ptr<std::uint8_t[]> QXCompressBuffer(const void* data, int size, int& packedSize, int level)
{
    packedSize = 0;
    if (data == nullptr || size <= 0)
        return nullptr;
    const JxScratchBuffer scratch(size);
    // Room for no more than the input's size makes compress2 fail when packing would add bytes; on
    // success it lowers this to the bytes used.
    uLongf written = static_cast<uLongf>(size);
    const int result = compress2(static_cast<Bytef*>(scratch.Data()), &written,
                                 static_cast<const Bytef*>(data), static_cast<uLong>(size), level);
    if (result != Z_OK)
        return nullptr;
    std::unique_ptr<std::uint8_t[]> packed(new (std::nothrow) std::uint8_t[written]);
    if (packed == nullptr)
        return nullptr;
    std::memcpy(packed.get(), scratch.Data(), written);
    packedSize = static_cast<int>(written);
    return packed;
}

std::unique_ptr<std::uint8_t[]> QXExpandBuffer(int unpackedSize, const void* packed, int packedSize)
{
    if (packed == nullptr || !QXCanExpandTo(unpackedSize, packedSize))
        return nullptr;
    std::unique_ptr<std::uint8_t[]> data(new (std::nothrow) std::uint8_t[unpackedSize]);
    uLongf written = static_cast<uLongf>(unpackedSize);
    // A stream that holds fewer bytes still gives Z_OK, so the length is compared too.
    const bool complete = data != nullptr &&
                          uncompress(data.get(), &written, static_cast<const Bytef*>(packed),
                                     static_cast<uLong>(packedSize)) == Z_OK &&
                          written == static_cast<uLongf>(unpackedSize);
    return complete ? std::move(data) : nullptr;
}

bool QXCanExpandTo(int unpackedSize, int packedSize)
{
    constexpr int mostBytesFromOne = 1032; // of a deflate stream
    // The division rounds down: 10 packed bytes pass for up to 11351 unpacked ones, and 11352 is
    // refused.
    return unpackedSize > 0 && packedSize > 0 && unpackedSize / mostBytesFromOne <= packedSize;
}

std::uint32_t QXChecksum(const void* data, int size, std::uint32_t start)
{
    if (data == nullptr || size <= 0)
        return start;
    return static_cast<std::uint32_t>(
        adler32(start, static_cast<const Bytef*>(data), static_cast<uInt>(size)));
}

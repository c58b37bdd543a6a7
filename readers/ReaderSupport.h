#pragma once

#include "Sources/pictures/QXPicture.h"
#include "mathlib/memory/JxAlignedAlloc.h"
#include "mathlib/pictures/JxImageDesc.h"

#include <csetjmp>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <span>

class JxFile;
class QXFileStreamWriter;
struct QXBitmapSettings;

/// The bytes of a whole file: somebody else's, or read from the disk and owned.
class FileBytes
{
public:
    FileBytes(const void* bytes, int size);
    /// Without bytes when the file can't be read, is empty, or has 2 GB and more.
    explicit FileBytes(const char* fileName);
    explicit FileBytes(JxFile& file);
    /// A part of a file.
    FileBytes(JxFile& file, std::int64_t offset, std::int64_t size);

    bool IsEmpty() const { return bytes.empty(); }
    std::int64_t Size() const { return static_cast<std::int64_t>(bytes.size()); }
    const std::uint8_t* Data() const { return bytes.data(); }

    /// A little-endian number. The caller knows that it lies inside.
    template <class Number>
    Number Read(std::int64_t offset) const
    {
        Number number;
        std::memcpy(&number, bytes.data() + offset, sizeof(number));
        return number;
    }

    /// Gives the memory back early, if it is owned.
    void Release();

private:
    std::span<const std::uint8_t> bytes;
    JxAlignedPtr<std::uint8_t> owned;
};

/// A file that is made in memory. Its block can go to whoever asked for it.
class OutputBlock
{
public:
    /// Lengthens the file by bytes that are all 0 and answers where they begin; null when there is no memory
    /// or the file would reach 2 GB.
    std::uint8_t* Extend(std::int64_t count);

    /// Writes over the file or behind it; a gap is filled with 0. False as Extend fails.
    bool Write(std::int64_t position, const void* from, std::int64_t count);
    bool Append(const void* from, std::int64_t count) { return Write(size, from, count); }

    /// Cuts off what follows.
    void Truncate(std::int64_t newSize) { size = newSize; }

    const std::uint8_t* Data() const { return block.get(); }
    std::int64_t Size() const { return size; }

    /// Hands the block over and answers its size; null and 0 for an empty one.
    int Take(std::uint8_t** taken);

    /// False unless all of it arrived on the disk. An older file stays until then.
    bool SaveAs(const char* fileName) const;
    /// The same for a file that was opened, and is closed afterwards.
    bool SaveTo(QXFileStreamWriter& file) const;

private:
    JxAlignedPtr<std::uint8_t> block;
    std::int64_t size = 0;
    std::int64_t capacity = 0;
};

/// Bytes of a picture in packed lines; 0 when it has no pixels, or 2 GB and more. No reader takes such a
/// picture.
std::int64_t PackedSize(std::int64_t width, std::int64_t height, std::int64_t bitsPerPixel);

/// Bytes of a line in formats whose lines begin at multiples of four.
std::int64_t PaddedLineSize(std::int64_t width, std::int64_t bitsPerPixel);

/// How plain files without palette lay out pixels of 15, 16, 24 or 32 bits.
JxPixelFormat FormatOfDepth(int bitsPerPixel);

/// Whether a packed picture of that size can be in the file, of which each byte stands for so many pixels at
/// most: a few bytes must not take gigabytes. Usual sizes always pass, since damaged files may lack their
/// end.
bool CanHoldPicture(const FileBytes& file, std::int64_t width, std::int64_t height, int pixelsPerByte);

/// Null when there is no memory. The pixels are not set.
JxAlignedPtr<std::uint8_t> AllocatePixels(std::int64_t size);

/// The picture of a save in the layout that the file needs: the caller's own pixels where they have it
/// already, else a converted copy.
class PictureToSave
{
public:
    PictureToSave(const QXBitmapSettings& settings, JxPixelFormat format);

    /// False for a picture without pixels, or whose layout is compressed or can't be converted.
    bool IsValid() const { return desc.image != nullptr; }

    int Width() const { return desc.width; }
    int Height() const { return desc.height; }
    const std::uint8_t* Line(int y) const { return desc.image + std::int64_t{y} * desc.bytesPerLine; }
    const JxImageDesc& Desc() const { return desc; }

private:
    JxImageDesc desc;
    QXPicture converted;
};

/// The picture of a save with 256 colours.
class PalettePictureToSave
{
public:
    explicit PalettePictureToSave(const QXBitmapSettings& settings);
    PalettePictureToSave(const PalettePictureToSave&) = delete;
    PalettePictureToSave& operator=(const PalettePictureToSave&) = delete;

    bool IsValid() const { return desc.image != nullptr; }

    int Width() const { return desc.width; }
    int Height() const { return desc.height; }
    /// One index for each pixel.
    const std::uint8_t* Line(int y) const { return desc.image + std::int64_t{y} * desc.bytesPerLine; }

    static constexpr int ColorCount = 256;
    /// Red, green, blue and an unused byte.
    const std::uint8_t* Color(int index) const { return desc.palette + index * 4; }

private:
    JxImageDesc desc;
    JxAlignedPtr<std::uint8_t> indexes;
    std::uint8_t palette[ColorCount * 4] = {};
};

/// The brightness of a 32-bit ARGB pixel.
inline std::uint8_t GreyOfPixel(const std::uint8_t* argb)
{
    return static_cast<std::uint8_t>((299 * argb[2] + 587 * argb[1] + 114 * argb[0]) / 1000);
}

/// Runs a piece of work inside a C library that reports errors by jumping back; then the answer is false.
/// Objects that the work itself makes are not ended by such a jump: whatever needs that belongs to the
/// caller.
template <class Work>
bool RunUntilJump(std::jmp_buf& jump, const Work& work)
{
    if (setjmp(jump) != 0)
        return false;
    work();
    return true;
}

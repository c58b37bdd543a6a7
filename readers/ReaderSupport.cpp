/*
 * Holds the bytes of files being read and files being made, does the size arithmetic for pictures,
 * and brings a picture into the layout that a save needs. Sizes are computed in 64 bits and
 * limited to 0x7fffffff, so that they fit the int parameters of the file calls. AllocatePixels
 * turns a lack of memory into null, which the classes here pass on as false, null or an object
 * without content.
 */
#include "readers/ReaderSupport.h"

#include "Sources/files/QXStreamWriter.h"
#include "Sources/pictures/QXBitmapSettings.h"
#include "mathlib/files/JxFile.h"
#include "mathlib/pictures/BlockCompression.h"
#include "mathlib/pictures/JxPixelConverter.h"

#include <algorithm>
#include <new>

static constexpr std::int64_t LargestBlock = 0x7fffffff;
static constexpr std::size_t BlockAlignment = 16;

JxAlignedPtr<std::uint8_t> AllocatePixels(std::int64_t size)
{
    try {
        return JxAlignedPtr<std::uint8_t>(
            static_cast<std::uint8_t*>(JxAlignedAlloc(static_cast<std::size_t>(size), BlockAlignment)));
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

std::int64_t PackedSize(std::int64_t width, std::int64_t height, std::int64_t bitsPerPixel)
{
    if (width < 1 || height < 1 || width > LargestBlock || height > LargestBlock)
        return 0;
    // Rounds up to whole bytes: 10 pixels of 1 bit take (10 + 7) / 8 = 2. The limit is tested by
    // division because the product of two large sides could overflow even 64 bits.
    const std::int64_t lineSize = (width * bitsPerPixel + 7) / 8;
    return lineSize <= LargestBlock / height ? lineSize * height : 0;
}

std::int64_t PaddedLineSize(std::int64_t width, std::int64_t bitsPerPixel)
{
    // Three pixels of 24 bits give (72 + 31) / 32 * 4 = 12 bytes, where a packed line has 9.
    return (width * bitsPerPixel + 31) / 32 * 4;
}

JxPixelFormat FormatOfDepth(int bitsPerPixel)
{
    switch (bitsPerPixel) {
    case 15:
    case 16:
        return JxPixelFormats::Rgb555;
    case 24:
        return JxPixelFormats::Rgb888;
    default:
        return JxPixelFormats::Argb8888;
    }
}

bool CanHoldPicture(const FileBytes& file, std::int64_t width, std::int64_t height, int pixelsPerByte)
{
    // This is 4096 x 4096 pixels. Beyond it, at one pixel per byte, a picture of 5000 x 5000 needs
    // a file of at least 25000000 bytes.
    constexpr std::int64_t AlwaysAccepted = 1 << 24;
    return width * height <= std::max(AlwaysAccepted, file.Size() * pixelsPerByte);
}

FileBytes::FileBytes(const void* bytes, int size)
{
    // Only a view is kept, so the caller's memory must outlive this object.
    if (bytes != nullptr && size > 0)
        this->bytes = {static_cast<const std::uint8_t*>(bytes), static_cast<std::size_t>(size)};
}

FileBytes::FileBytes(const char* fileName)
{
    JxFile file;
    if (file.Open(fileName, JxFileMode::Read))
        *this = FileBytes(file);
}

FileBytes::FileBytes(JxFile& file) : FileBytes(file, 0, file.Size())
{}

FileBytes::FileBytes(JxFile& file, std::int64_t offset, std::int64_t size)
{
    if (size < 1 || size > LargestBlock || !file.Seek(offset))
        return;
    // The view is set only after the full size was read; a short read leaves the object empty.
    owned = AllocatePixels(size);
    if (owned != nullptr && file.Read(owned.get(), static_cast<int>(size)) == size)
        bytes = {owned.get(), static_cast<std::size_t>(size)};
}

void FileBytes::Release()
{
    // The view has to go too, or it would point into freed memory.
    bytes = {};
    owned.reset();
}

// The answer points into the block, so it becomes stale as soon as a later Extend, Write or Append
// has to grow it.
std::uint8_t* OutputBlock::Extend(std::int64_t count)
{
    if (count > LargestBlock - size)
        return nullptr;
    // With 100 of 100 bytes used, 20 more raise the capacity to max(120, 200) = 200. If that can't
    // be had, the old block and size stay as they were.
    if (size + count > capacity) {
        // Doubling keeps the copying down; a first piece often is the whole file.
        const std::int64_t newCapacity = std::min(std::max(size + count, 2 * capacity), LargestBlock);
        JxAlignedPtr<std::uint8_t> larger = AllocatePixels(newCapacity);
        if (larger == nullptr)
            return nullptr;
        std::copy_n(block.get(), size, larger.get());
        block = std::move(larger);
        capacity = newCapacity;
    }
    std::uint8_t* const added = block.get() + size;
    // Needed without growth too: after Truncate, old bytes still lie behind the end.
    std::fill_n(added, count, std::uint8_t{0});
    size += count;
    return added;
}

bool OutputBlock::Write(std::int64_t position, const void* from, std::int64_t count)
{
    if (count > LargestBlock - position)
        return false;
    const std::int64_t end = position + count;
    // With size 10, position 14 and count 4 the end is 18: Extend adds 8 zeros, the copy covers
    // the last 4, and bytes 10 to 13 stay 0.
    if (end > size && Extend(end - size) == nullptr)
        return false;
    std::copy_n(static_cast<const std::uint8_t*>(from), count, block.get() + position);
    return true;
}

// Size keeps its value while the block is gone, so nothing may be read or added afterwards.
int OutputBlock::Take(std::uint8_t** taken)
{
    *taken = size > 0 ? block.release() : nullptr;
    return static_cast<int>(size);
}

bool OutputBlock::SaveAs(const char* fileName) const
{
    QXFileStreamWriter file;
    return file.Open(fileName) != 0 && SaveTo(file);
}

bool OutputBlock::SaveTo(QXFileStreamWriter& file) const
{
    // Close runs after a failed write as well and is told of the failure.
    return file.Close(file.Write(Data(), static_cast<int>(size)) != 0);
}

PictureToSave::PictureToSave(const QXBitmapSettings& settings, JxPixelFormat format)
{
    JxImageDesc source = settings.desc;
    source.image = settings.data;
    const JxPixelFormat given = JxPixelFormatOfImage(source);
    const std::int64_t size = PackedSize(source.width, source.height, source.bitsPerPixel);
    if (source.image == nullptr || size == 0 || IsBlockCompressed(given))
        return;
    // Here desc refers to the caller's pixels, which must outlive this object. Lines longer than
    // packed ones are fine, since Line steps by bytesPerLine.
    if (given == format && source.bytesPerLine >= size / source.height) {
        desc = source;
        return;
    }
    converted = QXConvertPicture(source, format);
    if (converted.IsEmpty()) // there is no direct way, as from palettes to 24 bits
        converted = QXConvertPicture(QXConvertPicture(source, JxPixelFormats::Argb8888).desc, format);
    desc = converted.desc;
}

// The library stores the colours that it finds as red, green and blue, whatever the masks say.
static JxImageDesc PaletteLayout()
{
    JxImageDesc desc;
    desc.bitsPerPixel = 8;
    desc.redMask = desc.greenMask = desc.blueMask = desc.alphaMask = 0xff;
    desc.bytesPerPaletteEntry = 4;
    desc.paletteEntryCount = PalettePictureToSave::ColorCount;
    return desc;
}

static bool HasPaletteLayout(JxImageDesc desc)
{
    // Size and line length are taken over from the picture, so that they can't make the comparison
    // fail.
    JxImageDesc layout = PaletteLayout();
    layout.width = desc.width;
    layout.height = desc.height;
    layout.bytesPerLine = desc.bytesPerLine;
    return desc.palette != nullptr && !(desc != layout);
}

PalettePictureToSave::PalettePictureToSave(const QXBitmapSettings& settings)
{
    const JxImageDesc& given = settings.desc;
    // Indexes and palette are then used in place and stay the caller's.
    if (HasPaletteLayout(given) && PackedSize(given.width, given.height, 8) > 0 &&
        given.bytesPerLine >= given.width) {
        desc = given;
        desc.image = settings.data;
        return;
    }
    // Any other layout passes through 32-bit colours, from which JxConvertImage fills the palette
    // and indexes of this object.
    const PictureToSave colors(settings, JxPixelFormats::Argb8888);
    if (!colors.IsValid())
        return;
    desc = PaletteLayout();
    desc.width = desc.bytesPerLine = colors.Width();
    desc.height = colors.Height();
    // This points into the object itself, so a copy would refer to the palette of the first one.
    desc.palette = palette;
    indexes = AllocatePixels(std::int64_t{desc.width} * desc.height);
    desc.image = indexes.get();
    // The allocation is tested before the conversion may write to it. Either failure clears the
    // image, which makes IsValid false.
    if (indexes == nullptr || !JxConvertImage(colors.Desc(), desc))
        desc.image = nullptr;
}

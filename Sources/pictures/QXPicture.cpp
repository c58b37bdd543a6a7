/*
 * Makes, copies, compares and converts pictures that own their pixels. QXPictureSize decides
 * whether a picture can exist at all: its 0 becomes an empty picture in the constructor, and the
 * functions here test IsEmpty to pass the failure on. QXConvertPicture goes through Argb8888 where
 * one step isn't enough, and calls itself for the next. QXTakePicture is the link to the readers:
 * it takes over a loaded block that already fits and converts it otherwise.
 */
#include "Sources/pictures/QXPicture.h"

#include "Sources/pictures/QXBitmapReader.h"
#include "mathlib/pictures/BlockCompression.h"
#include "mathlib/pictures/JxPixelConverter.h"

#include <bit>
#include <cstring>
#include <limits>
#include <new>
#include <utility>

namespace {

constexpr std::size_t PixelAlignment = 16;

/// Pictures of floats can't be converted, and those with a palette have more than pixels.
bool CanBeHeld(JxPixelFormat format)
{
    // Relies on the order of the formats: those that can't be held have to come after this one.
    return format <= JxPixelFormats::BumpL8V8U8;
}

/// Alpha of fewer than 8 bits fills only the highest bits of the byte that it is converted to: spreads it, so
/// that opaque stays opaque.
void SpreadAlpha(const JxImageDesc& image, int alphaBits)
{
    // With 4 bits, 0xF0 becomes 15 * 255 / 15 = 255 and 0xA0 becomes 10 * 255 / 15 = 170. The
    // picture must have 4 bytes a pixel with alpha in the last, and no gaps between its lines.
    const std::uint32_t highest = (1u << alphaBits) - 1;
    const std::int64_t pixelCount = std::int64_t{image.width} * image.height;
    for (std::int64_t i = 0; i < pixelCount; ++i) {
        std::uint8_t& alpha = image.image[i * 4 + 3];
        alpha = static_cast<std::uint8_t>((alpha >> (8 - alphaBits)) * 255 / highest);
    }
}

} // namespace

std::int64_t QXPictureSize(int width, int height, JxPixelFormat format)
{
    if (width <= 0 || height <= 0 || !CanBeHeld(format))
        return 0;
    // Reckoned in 64 bits, so that a size above the limit is seen and doesn't wrap around: 65536
    // by 65536 at 32 bits is 16 GB.
    const std::int64_t size =
        IsBlockCompressed(format)
            ? CompressedSize(format, width, height)
            : std::int64_t{width} * JxGetPixelFormatRecord(format).bitsPerPixel / 8 * height;
    return size <= std::numeric_limits<std::int32_t>::max() ? size : 0;
}

QXPicture::QXPicture(int width, int height, JxPixelFormat format)
{
    const std::int64_t size = QXPictureSize(width, height, format);
    if (size == 0)
        return;
    try {
        pixels.reset(static_cast<std::uint8_t*>(JxAlignedAlloc(size, PixelAlignment)));
    } catch (const std::bad_alloc&) {
        // The description isn't filled yet, so a failed allocation leaves the same empty picture
        // as a size of 0.
        return;
    }
    JxImageDescForPixelFormat(format, desc);
    desc.width = width;
    desc.height = height;
    desc.bytesPerLine = static_cast<int>(width * desc.bitsPerPixel / 8);
    desc.image = pixels.get();
}

QXPicture::QXPicture(const JxImageDesc& desc, std::uint8_t* pixels) : desc(desc), pixels(pixels)
{
    // The description of a settings record needn't point at the pixels, which lie in the record's
    // data.
    this->desc.image = pixels;
}

std::int64_t QXPicture::Size() const
{
    return QXPictureSize(desc.width, desc.height, Format());
}

QXPicture QXCopyPicture(const QXPicture& source)
{
    QXPicture copy(source.desc.width, source.desc.height, source.Format());
    if (!copy.IsEmpty())
        std::memcpy(copy.pixels.get(), source.pixels.get(), source.Size());
    return copy;
}

bool QXIsSamePicture(const QXPicture& a, const QXPicture& b)
{
    // The bytes are compared last, when both pictures are known to have pixels and the same size
    // and format, so a's size holds for b as well.
    return !a.IsEmpty() && !b.IsEmpty() && a.desc.width == b.desc.width && a.desc.height == b.desc.height &&
           a.Format() == b.Format() && std::memcmp(a.pixels.get(), b.pixels.get(), a.Size()) == 0;
}

QXPicture QXConvertPicture(const JxImageDesc& source, JxPixelFormat format)
{
    if (IsBlockCompressed(JxPixelFormatOfImage(source))) {
        QXPicture unpacked(source.width, source.height, JxPixelFormats::Argb8888);
        if (unpacked.IsEmpty() || source.image == nullptr)
            return {};
        DecompressPicture(source.image, JxPixelFormatOfImage(source), unpacked.desc);
        // The unpacked picture is no longer block compressed, so the inner call takes the way
        // below.
        return format == JxPixelFormats::Argb8888 ? std::move(unpacked)
                                                  : QXConvertPicture(unpacked.desc, format);
    }
    const int alphaBits = std::popcount(source.alphaMask);
    const bool isSpread =
        alphaBits != 0 && alphaBits < std::popcount(JxGetPixelFormatRecord(format).alphaMask);
    // Spreading works on whole alpha bytes only. From 1 bit to 4, say, the picture goes to
    // Argb8888 first, where a set bit becomes 255; the outer call then finds 8 alpha bits and has
    // nothing to spread.
    if (isSpread && format != JxPixelFormats::Argb8888)
        return QXConvertPicture(QXConvertPicture(source, JxPixelFormats::Argb8888).desc, format);

    QXPicture picture(source.width, source.height, format);
    if (picture.IsEmpty() || !JxConvertImage(source, picture.desc))
        return {};
    if (isSpread)
        SpreadAlpha(picture.desc, alphaBits);
    else if (alphaBits == 0)
        JxFillImageAlpha(picture.desc, 0xFF);
    return picture;
}

bool QXHoldsAllOf(JxPixelFormat format, JxPixelFormat source)
{
    if (format == source)
        return true;
    if (IsBlockCompressed(format))
        return false;
    // Goes by the number of bits in each channel: 5, 6 and 5 bits fit into 8, 8 and 8, but not the
    // other way round. A block-compressed source counts as Argb8888, the format that it is
    // unpacked to.
    const JxPixelFormatRecord& target = JxGetPixelFormatRecord(format);
    const JxPixelFormatRecord& given =
        JxGetPixelFormatRecord(IsBlockCompressed(source) ? +JxPixelFormats::Argb8888 : source);
    const auto holds = [](std::uint32_t mask, std::uint32_t sourceMask) {
        return std::popcount(mask) >= std::popcount(sourceMask);
    };
    return holds(target.redMask, given.redMask) && holds(target.greenMask, given.greenMask) &&
           holds(target.blueMask, given.blueMask) && holds(target.alphaMask, given.alphaMask);
}

QXPicture QXTakePicture(QXBitmapSettings& loaded, JxPixelFormat format)
{
    JxImageDesc source = loaded.desc;
    source.image = loaded.data;
    if (source.image == nullptr)
        return {};
    // A line of 101 pixels at 24 bits has 303 bytes. If a reader pads it to 304, the block can't
    // be taken over as it is.
    const bool hasNoGaps =
        source.bytesPerLine == std::int64_t{source.width} * static_cast<int>(source.bitsPerPixel) / 8;
    if (JxPixelFormatOfImage(source) != format || !hasNoGaps ||
        QXPictureSize(source.width, source.height, format) == 0)
        return QXConvertPicture(source, format);
    // Null in data tells the reader that the pixels are gone, so that it doesn't free them. After
    // a conversion they stay with the reader.
    return {source, std::exchange(loaded.data, nullptr)};
}

void QXAskForPixelFormat(QXBitmapReader& reader, JxPixelFormat format)
{
    QXBitmapSettings* defaults = nullptr;
    reader.GetDefaultSettings(&defaults);
    if (defaults == nullptr)
        return;
    // Starts from the reader's own settings, so that only the pixel format differs in what is
    // handed back.
    QXBitmapSettings settings = *defaults;
    JxImageDescForPixelFormat(format, settings.desc);
    reader.SetDefaultSettings(&settings);
}

/*
 * Converts pictures between pixel layouts, with optional flipping and resizing, and sets alpha
 * values in place. Convert checks both descriptions, lets ChooseConversion fill a Conversion with
 * a row routine and its data, and then runs that routine over each line, after the resampler if
 * the sizes differ. A palette in the destination leads to quantizing, one in the source to
 * expansion, and otherwise masks are mapped onto masks. Conversion, resizing and alpha changes
 * hold the library's lock throughout, since the scratch lines are shared between calls.
 */
#include "mathlib/pictures/JxPixelConverter.h"

#include "mathlib/JxLock.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/pictures/JxImageResize.h"
#include "mathlib/pictures/NeuQuant.h"

#include <bit>
#include <cstdlib>
#include <cstring>
#include <mutex>

namespace {

// Both are given to PixelMove as the missing alpha, which cuts them down to the destination's
// alpha mask.
constexpr std::uint32_t Transparent = 0;
constexpr std::uint32_t Opaque = 0xffffffff;

// An index in a quantized row is one byte, so this is also the largest palette it can address.
constexpr int PaletteSize = 256;
constexpr int SamplingFactor = 15; // one pixel in 15 decides about the palette of a picture

// With fewer samples the quantizer loses colours. Smaller pictures are looked at more closely, the smallest
// ones several times.
constexpr std::int64_t LeastSamples = 1509;

/// 0 for depths that masks can't describe.
int BytesPerPixel(const JxImageDesc& image)
{
    switch (image.bitsPerPixel) {
    case 8:
        return 1;
    case 15:
    case 16:
        return 2;
    case 24:
        return 3;
    case 32:
        return 4;
    default:
        return 0;
    }
}

std::int64_t RowSize(const JxImageDesc& image)
{
    // Pixels of 15 bits are stored in two bytes. Rows are rounded up to whole bytes: 5 pixels of 4
    // bits are 20 bits and need 3 bytes.
    const std::int64_t bits = image.bitsPerPixel == 15 ? 16 : image.bitsPerPixel;
    return (image.width * bits + 7) / 8;
}

bool HasPixels(const JxImageDesc& image)
{
    // The line distance may be negative, for pictures whose lines run backwards in memory, so its
    // absolute value is compared.
    return image.image != nullptr && image.width > 0 && image.height > 0 &&
           std::abs(std::int64_t{image.bytesPerLine}) >= RowSize(image);
}

bool IsCompressed(JxPixelFormat format)
{
    return format >= JxPixelFormats::Dxt1 && format <= JxPixelFormats::Dxt5;
}

bool IsPlain(JxPixelFormat format)
{
    return format >= JxPixelFormats::Argb8888 && format <= JxPixelFormats::LastPlain;
}

bool HasPalette(const JxImageDesc& image)
{
    // Decides just which way a conversion takes. An entry size without a palette pointer still
    // counts, so such a picture is refused on the palette's way instead of having its indices read
    // as colours.
    return image.bytesPerPaletteEntry != 0;
}

bool HasUsablePalette(const JxImageDesc& image)
{
    return image.palette != nullptr && (image.bytesPerPaletteEntry == 3 || image.bytesPerPaletteEntry == 4);
}

template <int Bytes>
std::uint32_t ReadPixel(const std::uint8_t* from)
{
    if constexpr (Bytes == 1)
        return from[0];
    else if constexpr (Bytes == 2) {
        std::uint16_t pixel;
        // Copying the bytes lets a pixel stand at any address, aligned or not.
        std::memcpy(&pixel, from, sizeof(pixel));
        return pixel;
    } else if constexpr (Bytes == 3)
        return from[0] | from[1] << 8 | from[2] << 16;
    else {
        std::uint32_t pixel;
        std::memcpy(&pixel, from, sizeof(pixel));
        return pixel;
    }
}

template <int Bytes>
void WritePixel(std::uint8_t* to, std::uint32_t pixel)
{
    if constexpr (Bytes == 2) {
        const auto half = static_cast<std::uint16_t>(pixel);
        std::memcpy(to, &half, sizeof(half));
    } else if constexpr (Bytes == 4)
        std::memcpy(to, &pixel, sizeof(pixel));
    else
        for (int i = 0; i < Bytes; ++i)
            to[i] = static_cast<std::uint8_t>(pixel >> 8 * i);
}

/// Position just above the lowest run of set bits.
int JxMaskEnd(std::uint32_t mask)
{
    const int shift = std::countr_zero(mask);
    // Mask 0 is handled apart, because shifting by 32 is undefined. Example: 07e0 starts at bit 5
    // and has a run of 6, so its end is 11.
    return mask == 0 ? 0 : shift + std::countr_one(mask >> shift);
}

bool HasMasks(const JxImageDesc& image)
{
    // Without masks each channel would move as 0, so layouts that have none are refused before a
    // move is built.
    return (image.redMask | image.greenMask | image.blueMask | image.alphaMask) != 0;
}

/// Moves the highest bits of one channel to where the other layout has them.
struct ChannelMove
{
    ChannelMove() = default;
    ChannelMove(std::uint32_t from, std::uint32_t to)
    {
        // A channel that one side lacks keeps mask 0 and so adds nothing to the pixel.
        if (from == 0 || to == 0)
            return;
        // Aligning the upper ends keeps the most significant bits. Red from f800 to ff0000 has
        // ends 16 and 24, so it moves left by 8 and 31 becomes f8: the new low bits stay 0. The
        // other way it moves right by 8.
        const int distance = JxMaskEnd(from) - JxMaskEnd(to);
        right = distance > 0 ? distance : 0;
        left = distance < 0 ? -distance : 0;
        // The destination's mask is moved back to the source's place. For ff0000 to f800 this
        // leaves f80000, so the three low bits that don't fit are dropped before the shift and
        // can't spill into the next channel.
        mask = from & (to >> left << right);
    }

    // At most one of the two shifts is not 0.
    std::uint32_t operator()(std::uint32_t pixel) const { return (pixel & mask) >> right << left; }

    std::uint32_t mask = 0; ///< the bits that both layouts have
    int right = 0;
    int left = 0;
};

/// Moves whole pixels from one layout of masks to another.
struct PixelMove
{
    PixelMove() = default;
    /// Where the source has no alpha, the pixels get the given one.
    PixelMove(const JxImageDesc& from, const JxImageDesc& to, std::uint32_t missingAlpha)
        : red(from.redMask, to.redMask), green(from.greenMask, to.greenMask),
          blue(from.blueMask, to.blueMask), alpha(from.alphaMask, to.alphaMask),
          constant(from.alphaMask == 0 ? missingAlpha & to.alphaMask : 0)
    {}

    std::uint32_t operator()(std::uint32_t pixel) const
    {
        // The channels can be joined with a plain or as long as the destination's masks don't
        // overlap.
        return red(pixel) | green(pixel) | blue(pixel) | alpha(pixel) | constant;
    }

    ChannelMove red;
    ChannelMove green;
    ChannelMove blue;
    ChannelMove alpha;
    // Alpha bits added to every pixel; 0 when the source has its own alpha or the destination has
    // none.
    std::uint32_t constant = 0;
};

/// The way from one layout to another: a routine for one row, and what it works with.
struct Conversion
{
    using RowRoutine = void (*)(const Conversion& conversion, const std::uint8_t* from, std::uint8_t* to,
                                int width);

    // Set by the Choose functions when they succeed; Convert calls it only then.
    RowRoutine convertRow = nullptr;
    PixelMove move;
    int bitsPerPixel = 0;              ///< of the source
    // Filled by ChooseExpansion alone and read by ExpandRow alone; without an expansion its
    // content is undefined.
    std::uint32_t colors[PaletteSize]; ///< the source's palette in the destination's layout
    NeuQuant quantizer;
};

void CopyRow(const Conversion& conversion, const std::uint8_t* from, std::uint8_t* to, int width)
{
    // Chosen for plain layouts only, whose depths are whole bytes. Unlike memcpy, memmove allows a
    // row to be copied onto itself.
    std::memmove(to, from, std::int64_t{width} * conversion.bitsPerPixel / 8);
}

template <int FromBytes, int ToBytes>
void MoveRow(const Conversion& conversion, const std::uint8_t* from, std::uint8_t* to, int width)
{
    // Writes through a byte pointer might change the conversion as far as the compiler can tell; a
    // local copy lets it keep masks and shifts in registers.
    const PixelMove move = conversion.move;
    for (std::int64_t x = 0; x < width; ++x)
        WritePixel<ToBytes>(to + x * ToBytes, move(ReadPixel<FromBytes>(from + x * FromBytes)));
}

void ExpandRow(const Conversion& conversion, const std::uint8_t* from, std::uint8_t* to, int width)
{
    const std::uint32_t bits = conversion.bitsPerPixel;
    for (std::int64_t x = 0; x < width; ++x) {
        // The first index has the highest bits of its byte. At some depths one reaches into the next byte.
        const std::int64_t firstBit = x * bits;
        // At 4 bits a byte of a7 gives index a for the first pixel (end 4, shift 12) and 7 for the
        // second (end 8, shift 8).
        const std::uint8_t* const byte = from + firstBit / 8;
        const std::uint32_t end = firstBit % 8 + bits;
        // The next byte is read only when the index reaches into it, as the third one does at 3
        // bits (bits 6 to 8). So the last pixel of a row never reads past the row's own bytes.
        const std::uint32_t window = byte[0] << 8 | (end > 8 ? byte[1] : 0);
        const std::uint32_t index = window >> (16 - end) & ((1u << bits) - 1);
        // ChooseExpansion limits the depth to 8 bits, so the index stays within the 256 colours.
        WritePixel<4>(to + x * 4, conversion.colors[index]);
    }
}

NeuQuant::Color ToColor(std::uint32_t rgb)
{
    // Expects red in bits 16 to 23, which is where the move that ChooseQuantizing sets up puts it.
    return {static_cast<std::uint8_t>(rgb >> 16), static_cast<std::uint8_t>(rgb >> 8),
            static_cast<std::uint8_t>(rgb)};
}

template <int FromBytes>
void QuantizeRow(const Conversion& conversion, const std::uint8_t* from, std::uint8_t* to, int width)
{
    int index = 0; // neighbours often have the same colour, or one that is near
    for (std::int64_t x = 0; x < width; ++x) {
        const std::uint32_t rgb = conversion.move(ReadPixel<FromBytes>(from + x * FromBytes));
        // The last index is passed on as the starting point of the next search, so a row has to be
        // processed in order.
        index = conversion.quantizer.Search(ToColor(rgb), index);
        to[x] = static_cast<std::uint8_t>(index);
    }
}

bool ChooseMove(const JxImageDesc& source, const JxImageDesc& destination, Conversion& conversion)
{
    // Indexed by the byte counts of source and destination, each less one.
    static constexpr Conversion::RowRoutine MoveRoutines[4][4] = {
        {MoveRow<1, 1>, MoveRow<1, 2>, MoveRow<1, 3>, MoveRow<1, 4>},
        {MoveRow<2, 1>, MoveRow<2, 2>, MoveRow<2, 3>, MoveRow<2, 4>},
        {MoveRow<3, 1>, MoveRow<3, 2>, MoveRow<3, 3>, MoveRow<3, 4>},
        {MoveRow<4, 1>, MoveRow<4, 2>, MoveRow<4, 3>, MoveRow<4, 4>},
    };
    const int fromBytes = BytesPerPixel(source);
    const int toBytes = BytesPerPixel(destination);
    if (fromBytes == 0 || toBytes == 0 || !HasMasks(source) || !HasMasks(destination))
        return false;

    // Two layouts without a number of their own both come out as Unknown without being alike. That
    // is why equality leads to a plain copy only for plain layouts.
    const JxPixelFormat from = JxPixelFormatOfImage(source);
    const JxPixelFormat to = JxPixelFormatOfImage(destination);
    // 32-bit pixels that lose their alpha keep its byte.
    if (IsPlain(from) &&
        (from == to || (from == JxPixelFormats::Argb8888 && to == JxPixelFormats::Rgb888In32)))
        conversion.convertRow = CopyRow;
    else
        conversion.convertRow = MoveRoutines[fromBytes - 1][toBytes - 1];
    // Sources of one or two bytes without alpha become transparent, larger ones opaque: Rgb565 to
    // Argb8888 gives alpha 0, Rgb888 gives ff. CopyRow doesn't use the move.
    conversion.move = PixelMove(source, destination, fromBytes < 3 ? Transparent : Opaque);
    return true;
}

bool ChooseExpansion(const JxImageDesc& source, const JxImageDesc& destination, Conversion& conversion)
{
    // The source's masks describe its palette entries here, not its pixels. The destination must
    // have 32 bits, because ExpandRow writes four bytes a pixel.
    if (!HasUsablePalette(source) || !HasMasks(source) || source.bitsPerPixel < 1 ||
        source.bitsPerPixel > 8 || destination.bitsPerPixel != 32 || !HasMasks(destination))
        return false;
    const PixelMove move(source, destination, Opaque);
    const int entrySize = source.bytesPerPaletteEntry;
    for (int i = 0; i < PaletteSize; ++i) {
        const std::uint8_t* const entry = source.palette + i * entrySize;
        // Indices beyond the palette's end give 0 in all channels, and entries that the palette
        // doesn't have are never read.
        if (i >= source.paletteEntryCount)
            conversion.colors[i] = 0;
        else
            conversion.colors[i] = move(entrySize == 3 ? ReadPixel<3>(entry) : ReadPixel<4>(entry));
    }
    conversion.convertRow = ExpandRow;
    return true;
}

/// Finds 256 colours for the whole picture and writes them into the destination's palette.
bool ChooseQuantizing(const JxImageDesc& source, const JxImageDesc& destination, Conversion& conversion)
{
    const int fromBytes = BytesPerPixel(source);
    // All checks come before the first write, so a refused conversion leaves the destination's
    // palette as it was.
    if (HasPalette(source) || fromBytes < 3 || !HasMasks(source) || !HasUsablePalette(destination) ||
        destination.paletteEntryCount != PaletteSize || destination.bitsPerPixel != 8)
        return false;

    JxImageDesc rgb;
    JxImageDescForPixelFormat(JxPixelFormats::Rgb888, rgb);
    // Samples and rows go through the same move to Rgb888, so the colours learned and the colours
    // searched are comparable. Alpha is dropped.
    conversion.move = PixelMove(source, rgb, Transparent);
    const auto readPixel = fromBytes == 3 ? ReadPixel<3> : ReadPixel<4>;
    conversion.convertRow = fromBytes == 3 ? QuantizeRow<3> : QuantizeRow<4>;

    const std::int64_t pixelCount = std::int64_t{source.width} * source.height;
    const auto pixelAt = [&](std::int64_t position) {
        position %= pixelCount;
        const std::int64_t y = position / source.width;
        const std::int64_t x = position % source.width;
        return ToColor(conversion.move(readPixel(source.image + y * source.bytesPerLine + x * fromBytes)));
    };
    NeuQuant& quantizer = conversion.quantizer;
    // The factor grows with the picture so that about 1509 samples remain: 64 x 64 pixels give
    // 4096 / 1509 = 2. From 22635 pixels on it stays at 15.
    quantizer.Init(std::max(pixelCount, LeastSamples),
                   static_cast<int>(std::clamp<std::int64_t>(pixelCount / LeastSamples, 1, SamplingFactor)));
    quantizer.Learn(pixelAt);
    quantizer.Unbias();
    quantizer.BuildIndex();

    // Read from the finished quantizer that QuantizeRow searches later, so index i in a row stands
    // for entry i.
    for (int i = 0; i < PaletteSize; ++i) {
        const NeuQuant::Color color = quantizer.GetColor(i);
        std::uint8_t* const entry = destination.palette + i * destination.bytesPerPaletteEntry;
        // Red comes first in an entry. The fourth byte of a 4-byte entry is left alone.
        entry[0] = color.red;
        entry[1] = color.green;
        entry[2] = color.blue;
    }
    return true;
}

bool ChooseConversion(const JxImageDesc& source, const JxImageDesc& destination, Conversion& conversion)
{
    conversion.bitsPerPixel = static_cast<int>(source.bitsPerPixel);
    // Compressed blocks hold four lines at once, which a routine for single rows can't handle.
    if (IsCompressed(JxPixelFormatOfImage(source)) || IsCompressed(JxPixelFormatOfImage(destination)))
        return false;
    // The destination is asked first, so a conversion from palette to palette ends in
    // ChooseQuantizing, which refuses it.
    if (HasPalette(destination))
        return ChooseQuantizing(source, destination, conversion);
    if (HasPalette(source))
        return ChooseExpansion(source, destination, conversion);
    return ChooseMove(source, destination, conversion);
}

/// Room for lines that are being resampled; guarded by the library's lock.
std::uint8_t* GetScratch(std::int64_t pixelCount)
{
    // Kept between calls, so memory is reserved again only when a wider line comes. A pointer from
    // here may become invalid with the next call. Elements of 32 bits make one element one pixel.
    static JxArray<std::uint32_t> scratch;
    if (scratch.Capacity() < pixelCount)
        scratch.Reserve(pixelCount);
    return reinterpret_cast<std::uint8_t*>(scratch.begin());
}

/// A picture's lines, one after the other from the first or the last one on.
struct LineCursor
{
    // Backwards, it starts at the last line and negates the step: 3 lines of 16 bytes give the
    // offsets 32, 16, 0. A negative line distance works the same way.
    LineCursor(const JxImageDesc& image, bool backwards)
        : line(backwards ? image.image + (std::int64_t{image.height} - 1) * image.bytesPerLine : image.image),
          step(backwards ? -std::int64_t{image.bytesPerLine} : image.bytesPerLine)
    {}

    std::uint8_t* Next()
    {
        std::uint8_t* const current = line;
        line += step;
        return current;
    }

    std::uint8_t* line;
    std::int64_t step;
};

bool Convert(const JxImageDesc& source, const JxImageDesc& destination, bool flipped)
{
    // Held until the last row is written, because another conversion could otherwise reuse or move
    // the scratch lines.
    const std::lock_guard guard(JxLibraryLock());
    const bool resized = source.width != destination.width || source.height != destination.height;
    // The resampler handles pixels of four bytes, so other depths convert only at their own size.
    if (!HasPixels(source) || !HasPixels(destination) || (resized && source.bitsPerPixel != 32))
        return false;
    Conversion conversion;
    // Up to here no pixel of the destination has been written, so false means that it is
    // unchanged.
    if (!ChooseConversion(source, destination, conversion))
        return false;

    // Flipping turns only the order in which the destination is filled; the source is always read
    // from its first line.
    LineCursor to(destination, flipped);
    if (resized) {
        std::uint8_t* const sourceLine = GetScratch(std::int64_t{source.width} + destination.width);
        // One reservation holds two lines: the resampler's own, as wide as the source, and behind
        // it the resampled one. From 100 to 50 pixels that is 150 pixels, with the second line at
        // byte 400.
        std::uint8_t* const resampled = sourceLine + std::int64_t{source.width} * 4;
        JxImageResampler resampler(source, destination.width, destination.height, sourceLine);
        for (int y = 0; y < destination.height; ++y) {
            resampler.MakeLine(resampled);
            // Resampling comes before the conversion, so averages are taken at the source's full
            // depth. A palette has by then been learned from the picture at its old size.
            conversion.convertRow(conversion, resampled, to.Next(), destination.width);
        }
    } else {
        LineCursor from(source, false);
        for (int y = 0; y < source.height; ++y)
            conversion.convertRow(conversion, from.Next(), to.Next(), source.width);
    }
    return true;
}

/// Sets the alpha of a row's pixels: a value for each, or with a step of 0 the same for all.
template <int Bytes>
void SetRowAlpha(std::uint8_t* row, int width, std::uint32_t mask, const std::uint8_t* alpha, int alphaStep)
{
    // SetAlpha lets no mask of 0 through, so the shift stays below 32.
    const int shift = std::countr_zero(mask);
    for (std::int64_t x = 0; x < width; ++x) {
        std::uint8_t* const pixel = row + x * Bytes;
        // The value counts in units of the layout's own alpha and isn't scaled: with mask f000, 5
        // becomes 5000. Bits that don't fit the mask are cut off, so they can't change a colour.
        const std::uint32_t bits = std::uint32_t{alpha[x * alphaStep]} << shift & mask;
        WritePixel<Bytes>(pixel, (ReadPixel<Bytes>(pixel) & ~mask) | bits);
    }
}

void SetAlpha(const JxImageDesc& image, const std::uint8_t* alpha, int alphaStep)
{
    const std::lock_guard guard(JxLibraryLock());
    // With a palette the masks describe its entries, so writing alpha through them would damage
    // the indices.
    if (image.alphaMask == 0 || alpha == nullptr || HasPalette(image) || !HasPixels(image))
        return;
    LineCursor lines(image, false);
    // The alpha values follow each other without padding, whatever the picture's line distance;
    // with a step of 0 the pointer stays where it is.
    for (int y = 0; y < image.height; ++y, alpha += std::int64_t{image.width} * alphaStep) {
        std::uint8_t* const line = lines.Next();
        // Other depths, 24 bits among them, are left unchanged.
        switch (BytesPerPixel(image)) {
        case 1:
            SetRowAlpha<1>(line, image.width, image.alphaMask, alpha, alphaStep);
            break;
        case 2:
            SetRowAlpha<2>(line, image.width, image.alphaMask, alpha, alphaStep);
            break;
        case 4:
            SetRowAlpha<4>(line, image.width, image.alphaMask, alpha, alphaStep);
            break;
        }
    }
}

} // namespace

JxLock& JxLibraryLock()
{
    // Created at the first call, which the language makes safe between threads, so static objects
    // in other places can use it while they are being set up.
    static JxLock lock;
    return lock;
}

bool JxConvertImage(const JxImageDesc& source, const JxImageDesc& destination)
{
    return Convert(source, destination, false);
}

bool JxConvertImageFlipped(const JxImageDesc& source, const JxImageDesc& destination)
{
    return Convert(source, destination, true);
}

bool JxResizeImage(const JxImageDesc& source, const JxImageDesc& destination)
{
    const std::lock_guard guard(JxLibraryLock());
    // Masks aren't looked at: the bytes keep the source's layout, whatever the destination's
    // description says.
    if (!HasPixels(source) || !HasPixels(destination) || source.bitsPerPixel != 32 ||
        destination.bitsPerPixel != 32)
        return false;
    // Lines go straight into the destination, so room for one source line is enough.
    JxImageResampler resampler(source, destination.width, destination.height, GetScratch(source.width));
    LineCursor to(destination, false);
    for (int y = 0; y < destination.height; ++y)
        resampler.MakeLine(to.Next());
    return true;
}

void JxFillImageAlpha(const JxImageDesc& image, std::uint32_t alpha)
{
    // Just the low 8 bits count. With a step of 0 every pixel reads this one local value.
    const auto value = static_cast<std::uint8_t>(alpha);
    SetAlpha(image, &value, 0);
}

void JxCopyAlphaIntoImage(const JxImageDesc& image, const std::uint8_t* alpha)
{
    // Needs one byte for each pixel, width times height in all, beginning with the first line.
    SetAlpha(image, alpha, 1);
}

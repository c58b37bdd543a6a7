/*
 * Translates between format numbers and the depth, masks and format word of a picture's
 * description. One constant table, indexed by format number, serves both directions:
 * JxImageDescForPixelFormat copies a record into a description, and JxPixelFormatOfImage searches
 * the records for one that fits. The rows must therefore stay in the order of the JxPixelFormats
 * numbers. No function here changes a picture's size, pixels or palette.
 */
#include "mathlib/pictures/JxImageDesc.h"

namespace {

// The texts are shown in settings and compared there: their double and trailing blanks belong to them.
constexpr JxPixelFormatRecord FormatRecords[JxPixelFormats::Count] = {
    {0, 0, 0, 0, 0, "Unknown"},
    {32, 0x00ff0000, 0x0000ff00, 0x000000ff, 0xff000000, "32 bits ARGB 8888"},
    {32, 0x00ff0000, 0x0000ff00, 0x000000ff, 0, "32 bits RGB  888 "},
    {24, 0x00ff0000, 0x0000ff00, 0x000000ff, 0, "24 bits RGB  888 "},
    {16, 0xf800, 0x07e0, 0x001f, 0, "16 bits RGB  565 "},
    {16, 0x7c00, 0x03e0, 0x001f, 0, "16 bits RGB  555 "},
    {16, 0x7c00, 0x03e0, 0x001f, 0x8000, "16 bits ARGB 1555"},
    {16, 0x0f00, 0x00f0, 0x000f, 0xf000, "16 bits ARGB 4444"},
    {8, 0xe0, 0x1c, 0x03, 0, "8 bits RGB  332 "},
    {8, 0x30, 0x0c, 0x03, 0xc0, "8 bits ARGB 2222"},
    {32, 0x000000ff, 0x0000ff00, 0x00ff0000, 0xff000000, "32 bits ABGR 8888"},
    {32, 0xff000000, 0x00ff0000, 0x0000ff00, 0x000000ff, "32 bits RGBA 8888"},
    {32, 0x0000ff00, 0x00ff0000, 0xff000000, 0x000000ff, "32 bits BGRA 8888"},
    {32, 0x000000ff, 0x0000ff00, 0x00ff0000, 0, "32 bits BGR  888 "},
    {24, 0x000000ff, 0x0000ff00, 0x00ff0000, 0, "24 bits BGR  888 "},
    {16, 0x001f, 0x07e0, 0xf800, 0, "16 bits BGR  565 "},
    {16, 0x001f, 0x03e0, 0x7c00, 0, "16 bits BGR  555 "},
    {16, 0x001f, 0x03e0, 0x7c00, 0x8000, "16 bits ABGR 1555"},
    {16, 0x000f, 0x00f0, 0x0f00, 0xf000, "16 bits ABGR 4444"},
    {0, 0, 0, 0, 0, "Compressed DXT1"},
    {0, 0, 0, 0, 0, "Compressed DXT2"},
    {0, 0, 0, 0, 0, "Compressed DXT3"},
    {0, 0, 0, 0, 0, "Compressed DXT4"},
    {0, 0, 0, 0, 0, "Compressed DXT5"},
    {16, 0x00ff, 0xff00, 0, 0, "V8U8 BumpMap"},
    {32, 0x0000ffff, 0xffff0000, 0, 0, "V16U16 BumpMap"},
    {16, 0x001f, 0x03e0, 0xfc00, 0, "L6V5U5 BumpMap"},
    {32, 0x000000ff, 0x0000ff00, 0x00ff0000, 0, "L8V8U8 BumpMap"},
    {16, 0xffff, 0, 0, 0, "16 Bits R float16"},
    {32, 0x0000ffff, 0xffff0000, 0, 0, "32 Bits RG float16"},
    {64, 0, 0, 0, 0, "64 Bits RGBA float16"},
    {32, 0xffffffff, 0, 0, 0, "32 Bits R float32"},
    {64, 0, 0, 0, 0, "64 Bits RG float32"},
    {128, 0, 0, 0, 0, "128 Bits RGBA float32"},
    {8, 0, 0, 0, 0, "8 Bits ABGR Paletted"},
    {8, 0, 0, 0, 0, "8 Bits ARGB Paletted"},
    {4, 0, 0, 0, 0, "8 Bits ABGR Paletted"},
    {4, 0, 0, 0, 0, "8 Bits ARGB Paletted"},
    {32, 0, 0, 0, 0, "D24S8 HW Shadow Map"},
    {16, 0, 0, 0, 0, "D16 HW Shadow Map"},
};

// Leaves alpha out, because plain layouts must match it as well while the bump maps are found
// without it.
bool HasDepthAndColours(const JxImageDesc& image, const JxPixelFormatRecord& record)
{
    return image.bitsPerPixel == record.bitsPerPixel && image.redMask == record.redMask &&
           image.greenMask == record.greenMask && image.blueMask == record.blueMask;
}

void SetMasks(JxImageDesc& image, std::uint32_t red, std::uint32_t green, std::uint32_t blue,
              std::uint32_t alpha)
{
    image.redMask = red;
    image.greenMask = green;
    image.blueMask = blue;
    image.alphaMask = alpha;
}

} // namespace

bool JxImageDesc::operator!=(const JxImageDesc& other) const
{
    // The line distance counts, so equal pictures with different padding differ. Of the palette
    // just the form is compared, not the entries. Descriptions that differ in nothing but the
    // format word, such as Dxt2 and Dxt3, count as equal.
    return size != other.size || width != other.width || height != other.height ||
           bytesPerLine != other.bytesPerLine || bitsPerPixel != other.bitsPerPixel ||
           redMask != other.redMask || greenMask != other.greenMask || blueMask != other.blueMask ||
           alphaMask != other.alphaMask || bytesPerPaletteEntry != other.bytesPerPaletteEntry ||
           paletteEntryCount != other.paletteEntryCount;
}

const JxPixelFormatRecord& JxGetPixelFormatRecord(JxPixelFormat format)
{
    // The number is unsigned, so one comparison catches everything outside the table, the format
    // words 40 to 43 included.
    return FormatRecords[format < JxPixelFormats::Count ? format : JxPixelFormats::Unknown];
}

JxPixelFormat JxPixelFormatOfImage(const JxImageDesc& image)
{
    // Masks come before the format word: a plain match is returned whatever the word says. For
    // example, 16 bits with masks f800, 07e0, 001f and no alpha is Rgb565, but with an alpha mask
    // of 8000 it matches no plain record.
    for (JxPixelFormat format = JxPixelFormats::Argb8888; format <= JxPixelFormats::LastPlain; ++format)
        if (HasDepthAndColours(image, FormatRecords[format]) &&
            image.alphaMask == FormatRecords[format].alphaMask)
            return format;
    // Reached only when no plain record fits, so a plain layout wins over a bump map with the same
    // masks.
    for (JxPixelFormat format = JxPixelFormats::BumpV8U8; format <= JxPixelFormats::BumpL8V8U8; ++format)
        if (HasDepthAndColours(image, FormatRecords[format]))
            return format;
    // Compressed layouts have depth 0 and no masks in the table, so just the format word tells
    // them apart. Words up to 18 are refused, since plain layouts go by their masks.
    if (image.format > JxPixelFormats::LastPlain && image.format <= JxPixelFormats::LastFormatWord)
        return image.format;
    return JxPixelFormats::Unknown;
}

void JxImageDescForPixelFormat(JxPixelFormat format, JxImageDesc& image)
{
    if (format == JxPixelFormats::Unknown || format >= JxPixelFormats::Count)
        return;
    const JxPixelFormatRecord& record = FormatRecords[format];
    // Clearing the word for plain layouts keeps a description that held Dxt1 before from carrying
    // 19 next to its new masks.
    image.format = format <= JxPixelFormats::LastPlain ? 0 : format;
    image.bitsPerPixel = record.bitsPerPixel;
    SetMasks(image, record.redMask, record.greenMask, record.blueMask, record.alphaMask);
}

void JxDefaultMasksForDepth(JxImageDesc& image)
{
    // Both 15 and 16 bits get five bits a channel here; a 5-6-5 picture needs its masks from
    // elsewhere, such as JxImageDescForPixelFormat.
    switch (image.bitsPerPixel) {
    case 15:
    case 16:
        SetMasks(image, 0x7c00, 0x03e0, 0x001f, 0);
        break;
    case 24:
        SetMasks(image, 0xff0000, 0xff00, 0xff, 0);
        break;
    case 32:
        SetMasks(image, 0xff0000, 0xff00, 0xff, 0xff000000);
        break;
    }
}

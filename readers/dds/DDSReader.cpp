/*
 * Loads DirectDraw surfaces in the pixel format that the settings describe and saves pictures as
 * such surfaces. A load checks the header against the size of the data, then copies, decompresses
 * or expands the pixels, and converts them in a second step if neither the stored format nor
 * 32-bit ARGB is wanted. A save reserves header and pixels as one block, fills in the pixels and
 * writes the header last. settings.desc plays two parts: it tells a load which format is wanted
 * and then receives the description of the loaded picture.
 */
#include "readers/dds/DDSReader.h"

#include "Sources/pictures/QXPicture.h"
#include "mathlib/pictures/BlockCompression.h"
#include "mathlib/pictures/JxPixelConverter.h"
#include "readers/ReaderSupport.h"

#include <algorithm>
#include <bit>

namespace {

// The numbers are those of DDSFormats in decimal. 827611204 is 0x31545844, which is "DXT1" read
// from the lowest byte up.
constexpr const char* OptionTexts[] = {
    "Enum:Pixel Format:D3DFMT_R8G8B8=20,D3DFMT_A8R8G8B8=21,D3DFMT_R5G6B5=23,D3DFMT_A1R5G5B5=25,"
    "D3DFMT_A4R4G4B4=26,D3DFMT_R3G3B2=27,D3DFMT_DXT1=827611204,D3DFMT_DXT2=844388420,D3DFMT_DXT3=861165636,"
    "D3DFMT_DXT4=877942852,D3DFMT_DXT5=894720068",
};

// What loads answer besides 0.
constexpr int NoArgument = 1;
constexpr int Failed = 2;

constexpr std::uint32_t Magic = 0x20534444; // "DDS "
constexpr int HeaderSize = 128;
constexpr std::uint32_t InfoSize = 124; ///< without the magic number
constexpr std::uint32_t PixelFormatSize = 32;
constexpr std::uint32_t IsTexture = 0x1000;

/// Offsets of the header's fields.
enum Field : int
{
    // Counted from the start of the file, so the 4 bytes of the magic number are included.
    InfoSizeField = 4,
    FlagsField = 8,
    HeightField = 12,
    WidthField = 16,
    PitchField = 20,
    PixelFormatSizeField = 76,
    PixelFlagsField = 80,
    FourCCField = 84,
    BitCountField = 88,
    RedMaskField = 92,
    GreenMaskField = 96,
    BlueMaskField = 100,
    AlphaMaskField = 104,
    CapsField = 108,
};

enum Flag : std::uint32_t
{
    HasPitch = 0x8,
    PlainFlags = 0x100f,       ///< caps, size, pitch and pixel format are set
    CompressedFlags = 0x81007, ///< the same with the whole size in place of the pitch
};

enum PixelFlag : std::uint32_t
{
    HasAlpha = 0x1,
    HasAlphaOnly = 0x2,
    HasFourCC = 0x4,
    HasColors = 0x40,
    HasLuminance = 0x20000,
};

struct SurfaceFormat
{
    std::int32_t number;
    JxPixelFormat format;
};

// Serves twice: it turns numbers in files and options into pixel formats, and it tells
// LoadedFormat which formats a picture may keep.
constexpr SurfaceFormat SurfaceFormats[] = {
    {DDSFormats::R8G8B8, JxPixelFormats::Rgb888},       {DDSFormats::A8R8G8B8, JxPixelFormats::Argb8888},
    {DDSFormats::X8R8G8B8, JxPixelFormats::Rgb888In32}, {DDSFormats::R5G6B5, JxPixelFormats::Rgb565},
    {DDSFormats::X1R5G5B5, JxPixelFormats::Rgb555},     {DDSFormats::A1R5G5B5, JxPixelFormats::Argb1555},
    {DDSFormats::A4R4G4B4, JxPixelFormats::Argb4444},   {DDSFormats::R3G3B2, JxPixelFormats::Rgb332},
    {DDSFormats::V8U8, JxPixelFormats::BumpV8U8},       {DDSFormats::L6V5U5, JxPixelFormats::BumpL6V5U5},
    {DDSFormats::X8L8V8U8, JxPixelFormats::BumpL8V8U8}, {DDSFormats::V16U16, JxPixelFormats::BumpV16U16},
    {DDSFormats::Dxt1, JxPixelFormats::Dxt1},           {DDSFormats::Dxt2, JxPixelFormats::Dxt2},
    {DDSFormats::Dxt3, JxPixelFormats::Dxt3},           {DDSFormats::Dxt4, JxPixelFormats::Dxt4},
    {DDSFormats::Dxt5, JxPixelFormats::Dxt5},
};

/// Unknown for a number that stands for no surface format.
JxPixelFormat FormatOfNumber(std::int32_t number)
{
    for (const SurfaceFormat& known : SurfaceFormats)
        if (known.number == number)
            return known.format;
    return JxPixelFormats::Unknown;
}

bool KeepsAlpha(std::int32_t formatNumber)
{
    // These three are the formats without alpha among those that the options offer.
    return formatNumber != DDSFormats::R8G8B8 && formatNumber != DDSFormats::R5G6B5 &&
           formatNumber != DDSFormats::R3G3B2;
}

/// The format in which a picture is loaded for one that is wanted.
JxPixelFormat LoadedFormat(JxPixelFormat wanted)
{
    // The cases come before the table because it holds Rgb888 and Rgb332 too. Files can have
    // these, but pictures are loaded with wider pixels instead. What isn't in the table becomes
    // 32-bit ARGB.
    switch (wanted) {
    case JxPixelFormats::Rgb888:
        return JxPixelFormats::Rgb888In32;
    case JxPixelFormats::Rgb332:
    case JxPixelFormats::Argb2222:
        return JxPixelFormats::Argb4444;
    default: {
        const bool isSurface =
            std::any_of(std::begin(SurfaceFormats), std::end(SurfaceFormats),
                        [=](const SurfaceFormat& known) { return known.format == wanted; });
        return isSurface ? wanted : +JxPixelFormats::Argb8888;
    }
    }
}

QXBitmapSettings Defaults()
{
    QXBitmapSettings settings = MakeReaderSettings(*QXDescribeDdsReader(), "dds", QXDdsSettings::Size);
    settings.SetOption(QXDdsSettings::Format, DDSFormats::A8R8G8B8);
    JxImageDescForPixelFormat(JxPixelFormats::Argb8888, settings.desc);
    return settings;
}

JxImageDesc DescribePicture(JxPixelFormat format, std::int32_t width, std::int32_t height)
{
    JxImageDesc desc;
    JxImageDescForPixelFormat(format, desc);
    desc.width = width;
    desc.height = height;
    // Rounded up to whole bytes but not padded to words: 3 pixels of 16 bits take (48 + 7) / 8 = 6
    // bytes. The product is made with 64 bits so that wide pictures don't overflow it.
    desc.bytesPerLine = static_cast<std::int32_t>((std::int64_t{width} * desc.bitsPerPixel + 7) / 8);
    return desc;
}

/// Describes the file's first picture. False for what isn't a surface of a known kind with all its data.
bool ReadHeader(const FileBytes& file, JxImageDesc& picture)
{
    const auto field = [&file](Field offset) { return file.Read<std::uint32_t>(offset); };
    if (file.Size() < HeaderSize || file.Read<std::uint32_t>(0) != Magic || field(InfoSizeField) != InfoSize)
        return false;
    const std::int64_t width = field(WidthField);
    const std::int64_t height = field(HeightField);
    // Comes before the casts below, as the fields can hold any 32-bit number. Encode makes the
    // same test before it writes.
    if (PackedSize(width, height, 32) == 0)
        return false;
    picture.width = static_cast<std::int32_t>(width);
    picture.height = static_cast<std::int32_t>(height);
    // Points into the file's bytes, so the file has to stay in memory until the pixels have been
    // loaded.
    picture.image = const_cast<std::uint8_t*>(file.Data()) + HeaderSize; // only read from
    const std::int64_t dataSize = file.Size() - HeaderSize;

    const std::uint32_t pixelFlags = field(PixelFlagsField);
    if (pixelFlags & HasFourCC) {
        picture.format = FormatOfNumber(static_cast<std::int32_t>(field(FourCCField)));
        // The number of an uncompressed format, such as 21, is refused here even though the table
        // knows it. Data behind the first picture is allowed and ignored.
        return IsBlockCompressed(picture.format) && CompressedSize(picture.format, width, height) <= dataSize;
    }

    picture.bitsPerPixel = field(BitCountField);
    picture.redMask = field(RedMaskField);
    // Luminance has a single channel, described by the red mask. Using that mask for all three
    // colours gives grey: with mask 0xff, the value 0x80 becomes 128 in each.
    picture.greenMask = pixelFlags & HasLuminance ? picture.redMask : field(GreenMaskField);
    picture.blueMask = pixelFlags & HasLuminance ? picture.redMask : field(BlueMaskField);
    picture.alphaMask = pixelFlags & (HasAlpha | HasAlphaOnly) ? field(AlphaMaskField) : 0;
    const bool hasMasks = (picture.redMask | picture.greenMask | picture.blueMask | picture.alphaMask) != 0;
    // ReadPlainPicture takes whole bytes and gathers them in 32 bits, so pixels must have 1 to 4
    // bytes.
    if (!hasMasks || picture.bitsPerPixel % 8 != 0 || picture.bitsPerPixel < 8 || picture.bitsPerPixel > 32)
        return false;
    const std::int64_t lineSize = width * picture.bitsPerPixel / 8;
    const std::int64_t pitch = field(FlagsField) & HasPitch ? field(PitchField) : lineSize;
    picture.bytesPerLine = static_cast<std::int32_t>(pitch);
    // Behind the last line no padding is needed: 2 lines of 3 pixels with 24 bits and a pitch of
    // 12 need 12 + 9 = 21 bytes. A pitch below the line's 9 bytes would make lines overlap.
    return pitch >= lineSize && pitch <= dataSize && (height - 1) * pitch + lineSize <= dataSize;
}

/// One channel of a file's pixels, stretched to 8 bits: its highest value becomes 255.
class ChannelReader
{
public:
    // Mask 0xf800 gives shift 11, highest value 31 and scale 255 / 31, so 31 becomes 255 and 16
    // becomes 132. A mask of 0 gets scale 0 and reads as 0, which also avoids a division by zero.
    explicit ChannelReader(std::uint32_t mask)
        : mask(mask), shift(mask != 0 ? std::countr_zero(mask) : 0),
          scale(mask != 0 ? 255.0f / static_cast<float>(mask >> shift) : 0.0f)
    {}

    std::uint8_t operator()(std::uint32_t pixel) const
    {
        return static_cast<std::uint8_t>(static_cast<float>((pixel & mask) >> shift) * scale + 0.5f);
    }

private:
    std::uint32_t mask;
    int shift;
    float scale;
};

void CopyLines(const JxImageDesc& from, const JxImageDesc& to)
{
    // The target's line length decides, so the source's lines must be at least as long; what they
    // have beyond that is left out.
    for (std::int64_t y = 0; y < to.height; ++y)
        std::copy_n(from.image + y * from.bytesPerLine, to.bytesPerLine, to.image + y * to.bytesPerLine);
}

void ReadPlainPicture(const JxImageDesc& from, const JxImageDesc& argb)
{
    // In the order of the bytes of a 32-bit ARGB pixel in memory, so that the index of a reader is
    // also the index of its byte.
    const ChannelReader channels[] = {ChannelReader(from.blueMask), ChannelReader(from.greenMask),
                                      ChannelReader(from.redMask), ChannelReader(from.alphaMask)};
    const std::size_t pixelSize = from.bitsPerPixel / 8;
    for (std::int64_t y = 0; y < from.height; ++y) {
        const std::uint8_t* pixel = from.image + y * from.bytesPerLine;
        std::uint8_t* to = argb.image + y * argb.bytesPerLine;
        for (int x = 0; x < from.width; ++x, pixel += pixelSize, to += 4) {
            // Cleared for each pixel, as pixels of fewer than 4 bytes fill only the lower part.
            std::uint32_t value = 0;
            std::memcpy(&value, pixel, pixelSize);
            for (int i = 0; i < 4; ++i)
                to[i] = channels[i](value);
            // A missing mask reads as 0, which would make the whole picture transparent.
            if (from.alphaMask == 0)
                to[3] = 255;
        }
    }
}

/// Brings a file's picture into memory, as it is or as 32-bit ARGB.
void LoadPicture(const JxImageDesc& stored, const JxImageDesc& to)
{
    // The target must have the stored format or be 32-bit ARGB, since the last two branches write
    // nothing else. Decode sees to that.
    const JxPixelFormat format = JxPixelFormatOfImage(stored);
    const bool isSame = format == JxPixelFormatOfImage(to);
    if (isSame && IsBlockCompressed(format))
        std::copy_n(stored.image, QXPictureSize(stored.width, stored.height, format), to.image);
    else if (isSame)
        CopyLines(stored, to);
    else if (IsBlockCompressed(format))
        DecompressPicture(stored.image, format, to);
    else
        ReadPlainPicture(stored, to);
}

/// Writes the picture of a save as the pixels or blocks of a surface.
bool SavePicture(const QXBitmapSettings& settings, JxPixelFormat format, std::uint8_t* to)
{
    // Blocks that already have the wanted format are copied as they are, which spares them the
    // loss of being compressed again.
    const JxPixelFormat given = JxPixelFormatOfImage(settings.desc);
    if (IsBlockCompressed(given) && given == format) {
        std::copy_n(settings.data, QXPictureSize(settings.desc.width, settings.desc.height, given), to);
        return true;
    }
    if (IsBlockCompressed(given)) {
        const QXPicture unpacked(settings.desc.width, settings.desc.height, JxPixelFormats::Argb8888);
        if (unpacked.IsEmpty())
            return false;
        // Other blocks are unpacked first and go through this function a second time. That call
        // doesn't come back here, as its picture is no longer compressed. The new settings only
        // borrow the pixels, which live until the call returns.
        DecompressPicture(settings.data, given, unpacked.desc);
        QXBitmapSettings unpackedSettings;
        unpackedSettings.desc = unpacked.desc;
        unpackedSettings.data = unpacked.desc.image;
        return SavePicture(unpackedSettings, format, to);
    }

    const bool isCompressed = IsBlockCompressed(format);
    // Blocks are made from 32-bit ARGB; for everything else the picture is brought straight into
    // the surface's format.
    const PictureToSave picture(settings, isCompressed ? +JxPixelFormats::Argb8888 : format);
    if (!picture.IsValid())
        return false;
    if (isCompressed) {
        CompressPicture(picture.Desc(), format, to);
        return true;
    }
    // Describes the lines as the file has them, one right behind the other, so that they match the
    // pitch in the header.
    JxImageDesc lines = DescribePicture(format, picture.Width(), picture.Height());
    lines.image = to;
    CopyLines(picture.Desc(), lines);
    return true;
}

void WriteHeader(const JxImageDesc& picture, std::int32_t formatNumber, std::uint8_t* header)
{
    const auto put = [header](int offset, std::uint32_t value) { std::memcpy(header + offset, &value, 4); };
    const bool isCompressed = IsBlockCompressed(picture.format);
    const std::int64_t size = QXPictureSize(picture.width, picture.height, picture.format);
    put(0, Magic);
    put(InfoSizeField, InfoSize);
    put(FlagsField, isCompressed ? CompressedFlags : PlainFlags);
    put(HeightField, picture.height);
    put(WidthField, picture.width);
    // One field with two meanings, told apart by the flags: the size of all blocks, or the bytes
    // of a line.
    put(PitchField, isCompressed ? static_cast<std::uint32_t>(size) : picture.bytesPerLine);
    put(PixelFormatSizeField, PixelFormatSize);
    put(CapsField, IsTexture);
    if (isCompressed) {
        put(PixelFlagsField, HasFourCC);
        put(FourCCField, formatNumber);
        // Blocks are fully described by their four characters and need neither depth nor masks.
        return;
    }
    put(PixelFlagsField, KeepsAlpha(formatNumber) ? HasColors | HasAlpha : +HasColors);
    put(BitCountField, picture.bitsPerPixel);
    put(RedMaskField, picture.redMask);
    put(GreenMaskField, picture.greenMask);
    put(BlueMaskField, picture.blueMask);
    put(AlphaMaskField, picture.alphaMask);
}

} // namespace

DDSReader::DDSReader() : BuiltInBitmapReader(*QXDescribeDdsReader(), Defaults(), OptionTexts)
{}

bool DDSReader::SavesAlpha(const QXBitmapSettings* settings) const
{
    // Settings of another size aren't this reader's, so their option isn't looked at. The answer
    // is then that of the default format, A8R8G8B8, which has alpha.
    return settings == nullptr || settings->size != QXDdsSettings::Size ||
           KeepsAlpha(settings->GetOption(QXDdsSettings::Format));
}

int DDSReader::LoadFromFile(const char* fileName, QXBitmapSettings** loaded)
{
    if (fileName == nullptr || loaded == nullptr)
        return NoArgument;
    // Has to come before Decode, which puts the new pixels into settings.data without freeing what
    // was there.
    ReleasePicture();
    return FinishLoad(Decode(FileBytes(fileName)) ? 0 : Failed, loaded);
}

int DDSReader::LoadFromMemory(const void* bytes, int size, QXBitmapSettings** loaded)
{
    if (loaded == nullptr)
        return NoArgument;
    ReleasePicture();
    return FinishLoad(Decode(FileBytes(bytes, size)) ? 0 : Failed, loaded);
}

int DDSReader::SaveToFile(const char* fileName, const QXBitmapSettings* settings)
{
    OutputBlock file;
    const bool isSaved = fileName != nullptr && MakeFile(settings, file) && file.SaveAs(fileName);
    return isSaved ? static_cast<int>(file.Size()) : 0;
}

bool DDSReader::Decode(FileBytes&& file)
{
    JxImageDesc stored;
    if (!ReadHeader(file, stored))
        return false;
    const JxPixelFormat wanted = LoadedFormat(JxPixelFormatOfImage(settings.desc));
    // A stored DXT1 picture that is wanted as DXT1 is just copied. Wanted as R5G6B5, it is first
    // unpacked to ARGB and then converted below.
    const bool isStoredSo = JxPixelFormatOfImage(stored) == wanted;
    QXPicture picture(stored.width, stored.height, isStoredSo ? wanted : +JxPixelFormats::Argb8888);
    if (picture.IsEmpty())
        return false;
    LoadPicture(stored, picture.desc);
    // The file isn't needed any more and goes before a second picture is allocated. From here on
    // stored.image is dangling, and only the size in stored may be used.
    file.Release();

    if (!isStoredSo && wanted != JxPixelFormats::Argb8888) {
        QXPicture converted(stored.width, stored.height, wanted);
        if (converted.IsEmpty())
            return false;
        if (IsBlockCompressed(wanted))
            CompressPicture(picture.desc, wanted, converted.desc.image);
        else if (!JxConvertImage(picture.desc, converted.desc))
            return false;
        picture = std::move(converted);
    }
    // Settings are changed only now that nothing can fail. The pixels pass from the picture to
    // settings.data, and the description keeps no second pointer to them.
    settings.desc = picture.desc;
    settings.desc.image = nullptr;
    settings.data = picture.pixels.release();
    return true;
}

bool DDSReader::Encode(const QXBitmapSettings& settings, OutputBlock& file) const
{
    const std::int32_t formatNumber = settings.GetOption(QXDdsSettings::Format);
    const JxPixelFormat format = FormatOfNumber(formatNumber);
    const JxImageDesc& given = settings.desc;
    const std::int64_t size = QXPictureSize(given.width, given.height, format);
    if (size == 0 || settings.data == nullptr || PackedSize(given.width, given.height, 32) == 0)
        return false;
    const JxImageDesc picture = DescribePicture(format, given.width, given.height);
    std::uint8_t* const start = file.Extend(HeaderSize + size);
    if (start == nullptr || !SavePicture(settings, format, start + HeaderSize))
        return false;
    // Describes the surface and not the given picture, whose format may differ.
    WriteHeader(picture, formatNumber, start);
    return true;
}

QXDataReader* QXGetDdsReader(int index)
{
    return index == 0 ? new DDSReader : nullptr;
}

const QXPluginEntry* QXDescribeDdsReader()
{
    // Made on the first call and kept for the whole run, so every reader gets the same entry.
    static const QXPluginEntry entry =
        MakeReaderEntry(QXGuid(0x338a39dd, 0x5d0d31b5), "Dds", "Direct Draw Surface", "Direct Draw Surface");
    return &entry;
}

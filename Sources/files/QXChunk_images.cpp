/*
 * Stores pictures in a chunk and reads them back. The raw layout splits the pixels into a plane of
 * bytes per channel. The encoded layout holds a complete image file made by a bitmap reader
 * plugin, with the alpha behind it where the plugin doesn't save it. A third layout, an image file
 * behind a short text mark, is only read here. Writing and reading go on at the chunk's current
 * position, so a Fetch method has to take the words in exactly the order its Put counterpart wrote
 * them. In the raw and encoded layouts a missing picture is a single 0.
 */
#include "Sources/files/QXChunk.h"
#include "Sources/pictures/QXBitmapReader.h"
#include "Sources/pictures/QXDctCodec.h"
#include "Sources/pictures/QXPicture.h"
#include "Sources/plugins/QXPluginManager.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/pictures/BlockCompression.h"
#include "mathlib/pictures/JxPixelConverter.h"

#include <algorithm>
#include <bitset>
#include <cstring>
#include <utility>

namespace {

constexpr int BytesPerPixel = 4;

/// The bytes of a 32-bit pixel.
enum Channel
{
    Blue = 0,
    Green = 1,
    Red = 2,
    Alpha = 3,
    ChannelCount = 4,
};

/// How the colours of a raw picture are stored.
struct PlaneCoding
{
    enum : std::uint32_t
    {
        Plain = 0,
        Dct = 1,
        Mask = 0x0F,
    };
};

/// First word of an encoded picture.
struct EncodedKind
{
    enum : std::uint32_t
    {
        None = 0,
        Whole = 1,
        WithAlpha = 2, ///< the alpha follows the image file
    };
};

/// Bytes in a chunk, or what was decoded from them.
struct Plane
{
    const std::uint8_t* bytes = nullptr;
    std::int64_t size = 0;
};

bool IsArgb(JxPixelFormat format)
{
    return format == JxPixelFormats::Argb8888 || format == JxPixelFormats::Rgb888In32;
}

/// Planes run from the last line of a picture to its first.
template <class Visit>
void ForEachLine(const JxImageDesc& image, Visit visit)
{
    for (std::int64_t row = 0; row < image.height; ++row)
        visit(image.image + (image.height - 1 - row) * image.bytesPerLine, row * image.width);
}

/// Every fourth byte, from the first one on.
void CopyChannel(const std::uint8_t* line, std::int64_t count, std::uint8_t* out)
{
    // The caller has already moved the line pointer to the channel it wants.
    for (std::int64_t i = 0; i < count; ++i)
        out[i] = line[i * BytesPerPixel];
}

/// Finds out whether all pixels have one alpha.
int CountAlphaValues(const std::uint8_t* alpha, std::int64_t pixelCount)
{
    // One bit for each possible byte; the answer is the number of different values, 0 when there
    // are no pixels.
    std::bitset<256> values;
    for (std::int64_t i = 0; i < pixelCount; ++i)
        values.set(alpha[i]);
    return static_cast<int>(values.count());
}

QXReaderPtr<QXBitmapReader> FindReader(const char* extension, const QXGuid* guid = nullptr)
{
    return QXReaderPtr<QXBitmapReader>(QXGetPluginManager()->FindBitmapReader(extension, guid));
}

QXPicture LoadFromMemory(QXBitmapReader& reader, const Plane& file, JxPixelFormat format)
{
    QXBitmapSettings* loaded = nullptr;
    // A result other than 0 is a failure; it gives an empty picture, just as an empty file does.
    if (file.size == 0 || reader.LoadFromMemory(file.bytes, static_cast<int>(file.size), &loaded) != 0 ||
        loaded == nullptr)
        return {};
    return QXTakePicture(*loaded, format);
}

} // namespace

// Writes eight words (bits per pixel, width, height, four masks, coding), then a size in bytes and
// the padded plane for blue, green, red and alpha in turn.
void QXChunk::PutRawBitmap(const JxImageDesc* image)
{
    QXPicture converted;
    if (image != nullptr && !IsArgb(JxPixelFormatOfImage(*image))) {
        // Block-compressed pictures are converted with alpha even if their alpha mask is 0.
        const bool hasAlpha = image->alphaMask != 0 || IsBlockCompressed(JxPixelFormatOfImage(*image));
        converted =
            QXConvertPicture(*image, hasAlpha ? JxPixelFormats::Argb8888 : JxPixelFormats::Rgb888In32);
        image = &converted.desc;
    }
    // Tested after the conversion, so that a converted picture without pixels is also written as a
    // single 0.
    if (image == nullptr || image->image == nullptr)
        return PutDword(0);
    PutDword(image->bitsPerPixel);
    PutInt(image->width);
    PutInt(image->height);
    PutDword(image->alphaMask);
    PutDword(image->redMask);
    PutDword(image->greenMask);
    PutDword(image->blueMask);
    PutDword(PlaneCoding::Plain);

    // Alpha is 3, which is also the number of colour planes in front of it.
    const int planeCount = image->alphaMask == 0 ? Alpha : ChannelCount;
    const int size = image->width * image->height;
    const int wordCount = (size + 3) / 4;
    // Makes room for the four size words and all planes at once, because the plane addresses taken
    // below must stay valid until the pixels are copied. A 5 x 3 picture without alpha has planes
    // of 15 bytes, or 4 words, and needs 4 + 3 * 4 = 16 words.
    MakeRoom(ChannelCount + planeCount * wordCount);
    std::uint8_t* planes[ChannelCount];
    for (int channel = 0; channel < planeCount; ++channel) {
        PutInt(size);
        planes[channel] = reinterpret_cast<std::uint8_t*>(writer->next);
        writer->next += wordCount;
        std::fill_n(planes[channel] + size, 4 * wordCount - size, 0); // the padding
    }
    // The reader expects four sizes in any case, so a missing alpha plane is written as size 0.
    if (planeCount == Alpha)
        PutInt(0);
    ForEachLine(*image, [&](const std::uint8_t* line, std::int64_t start) {
        for (int channel = 0; channel < planeCount; ++channel)
            CopyChannel(line + channel, image->width, planes[channel] + start);
    });
}

QXPicture QXChunk::FetchRawBitmap()
{
    if (FetchDword() == 0)
        return {};
    const int width = FetchInt();
    const int height = FetchInt();
    SkipWords(4); // the masks are those of 32-bit ARGB
    const std::uint32_t coding = FetchDword() & PlaneCoding::Mask;

    // Sets earlier damage aside, so that the flag tells whether these four planes could be read.
    // It is merged back below.
    const bool wasDamaged = std::exchange(damaged, false);
    Plane planes[ChannelCount];
    for (Plane& plane : planes) {
        plane.size = FetchSize();
        plane.bytes = reinterpret_cast<const std::uint8_t*>(ReadAddress());
        // Without a destination this only steps over the plane; its bytes are used where they
        // stand in the chunk.
        FetchRawBytes(static_cast<int>(plane.size), nullptr);
    }
    const bool hasAllPlanes = !damaged;
    damaged = damaged || wasDamaged;

    // Owns the decoded colours until the pixels are put together; the alpha plane is never
    // decoded.
    std::unique_ptr<std::uint8_t[]> decoded[Alpha];
    if (coding == PlaneCoding::Dct) {
        for (int i = 0; i < Alpha; ++i) {
            planes[i].size =
                QXDctCodec::Decode(planes[i].bytes, static_cast<int>(planes[i].size), decoded[i]);
            planes[i].bytes = decoded[i].get();
        }
    }
    // Colour planes need at least one byte per pixel, and so does alpha unless its size is 0. The
    // product is formed in 64 bits so that large dimensions can't overflow.
    const bool isWhole = std::all_of(std::begin(planes), std::end(planes), [&](const Plane& plane) {
        const bool isMissingAlpha = &plane == &planes[Alpha] && plane.size == 0;
        return isMissingAlpha || plane.size >= std::int64_t{width} * height;
    });
    // An unknown coding gives no picture but isn't damage: the planes have been passed, and
    // reading can go on behind them.
    if (coding > PlaneCoding::Dct)
        return {};
    if (width <= 0 || height <= 0 || !hasAllPlanes || !isWhole) {
        MarkDamaged();
        return {};
    }

    QXPicture picture(width, height, JxPixelFormats::Argb8888);
    if (picture.IsEmpty())
        return {};
    const bool hasAlpha = planes[Alpha].size != 0;
    ForEachLine(picture.desc, [&](std::uint8_t* line, std::int64_t start) {
        for (std::int64_t x = 0; x < width; ++x) {
            std::uint8_t* const pixel = line + x * BytesPerPixel;
            for (const Channel channel : {Blue, Green, Red})
                pixel[channel] = planes[channel].bytes[start + x];
            pixel[Alpha] = hasAlpha ? planes[Alpha].bytes[start + x] : 0xFF;
        }
    });
    return picture;
}

// Returns false when converting or saving fails. Nothing has been written to the chunk by then, so
// the caller can still put something else in this place.
bool QXChunk::PutEncodedBitmap(const JxImageDesc* image, QXBitmapReader& reader,
                               const QXBitmapSettings& settings)
{
    if (image == nullptr || image->image == nullptr) {
        PutDword(EncodedKind::None);
        return true;
    }
    // Formats that masks can't describe are left to the reader.
    QXPicture converted;
    JxImageDesc source = *image;
    if (image->bitsPerPixel != 32 && image->format == 0) {
        converted = QXConvertPicture(*image, JxPixelFormats::Argb8888);
        if (converted.IsEmpty())
            return false;
        source = converted.desc;
    }
    QXBitmapSettings saved = settings;
    // The caller's settings stay untouched; the copy gets the description and pixels of what is
    // really saved.
    saved.desc = source;
    saved.data = source.image;
    std::uint8_t* file = nullptr;
    const int fileSize = reader.SaveToMemory(&file, &saved);
    if (fileSize <= 0 || file == nullptr)
        return false;

    // The mask is that of the given picture but the depth that of the source, so a 16-bit picture
    // with alpha qualifies once it has been converted to 32 bits.
    const bool hasOwnAlpha =
        image->alphaMask != 0 && source.bitsPerPixel == 32 && !reader.SavesAlpha(&settings);
    const QXPluginEntry& plugin = *reader.GetPluginEntry();
    PutDword(hasOwnAlpha ? EncodedKind::WithAlpha : EncodedKind::Whole);
    // The terminating zero is written too, since the text has no size in front and the reader
    // finds its end by that zero.
    PutRawBytes(static_cast<int>(std::strlen(plugin.extension.text)) + 1, plugin.extension.text);
    PutGuid(plugin.guid);
    PutBlock(fileSize, file);
    reader.FreeMemory(file);
    if (!hasOwnAlpha)
        return true;

    // Collects the alpha without gaps from the first line to the last, the opposite of the line
    // order in raw planes.
    const std::int64_t pixelCount = std::int64_t{source.width} * source.height;
    const auto alpha = std::make_unique_for_overwrite<std::uint8_t[]>(pixelCount);
    for (std::int64_t row = 0; row < source.height; ++row)
        for (std::int64_t x = 0; x < source.width; ++x)
            alpha[row * source.width + x] =
                source.image[row * source.bytesPerLine + x * BytesPerPixel + Alpha];
    // The number of different values decides the form: 1 is followed by that alpha in one word,
    // anything else by a block. An opaque 64 x 64 picture takes two words here instead of more
    // than a thousand.
    const int valueCount = CountAlphaValues(alpha.get(), pixelCount);
    PutInt(valueCount);
    if (valueCount == 1)
        PutDword(alpha[0]);
    else
        PutBlock(static_cast<int>(pixelCount), alpha.get());
    return true;
}

QXPicture QXChunk::FetchEncodedBitmap(JxPixelFormat format)
{
    const std::uint32_t kind = FetchDword();
    if (kind == EncodedKind::None)
        return {};
    const char* const extension = reinterpret_cast<const char*>(ReadAddress());
    // The search for the terminating zero must not leave the chunk. If there is none, what follows
    // can't be located, and the rest is given up.
    const std::size_t room = std::size_t{4} * WordsLeft();
    const std::size_t length = strnlen(extension, room);
    if (length == room) {
        MarkDamaged();
        SkipWords(WordsLeft());
        return {};
    }
    // Words of the text with its zero: "Tga" has 3 letters and takes 1 word, a text of 4 letters
    // takes 2.
    SkipWords(static_cast<int>(length / 4 + 1));
    const QXGuid guid = FetchGuid();
    const QXReaderPtr<QXBitmapReader> reader = FindReader(QXFileExtension(extension).text, &guid);

    Plane file;
    file.size = FetchSize();
    file.bytes = reinterpret_cast<const std::uint8_t*>(ReadAddress());
    FetchRawBytes(static_cast<int>(file.size), nullptr);
    if (kind == EncodedKind::WithAlpha)
        format = JxPixelFormats::Argb8888; // takes the whole of the alpha
    QXPicture picture;
    // Without a reader the picture stays empty, but the file has already been passed.
    if (reader != nullptr) {
        QXAskForPixelFormat(*reader, format);
        picture = LoadFromMemory(*reader, file, format);
        // A reader that can't deliver the wanted format gets a second try with 32-bit ARGB, so the
        // result may have another format than asked for.
        if (picture.IsEmpty() && format != JxPixelFormats::Argb8888) {
            QXAskForPixelFormat(*reader, JxPixelFormats::Argb8888);
            picture = LoadFromMemory(*reader, file, JxPixelFormats::Argb8888);
        }
    }
    if (kind != EncodedKind::WithAlpha)
        return picture;

    // The count of different alpha values, as written by PutEncodedBitmap.
    if (FetchInt() == 1) {
        const std::uint32_t alpha = FetchDword();
        JxFillImageAlpha(picture.desc, alpha);
        return picture;
    }
    const std::int64_t alphaSize = FetchSize();
    const auto* const alpha = reinterpret_cast<const std::uint8_t*>(ReadAddress());
    FetchRawBytes(static_cast<int>(alphaSize), nullptr);
    // The alpha needs a byte for every pixel of the decoded picture; with fewer, the whole picture
    // is dropped.
    if (alphaSize < std::int64_t{picture.desc.width} * picture.desc.height) {
        MarkDamaged();
        return {};
    }
    JxCopyAlphaIntoImage(picture.desc, alpha);
    return picture;
}

QXPicture QXChunk::FetchLegacyBitmap()
{
    constexpr int MarkLength = 5;
    struct Mark
    {
        const char* text;
        const char* extension;
    };
    static constexpr Mark Marks[] = {{"QXTGA", "Tga"}, {"QXJPG", "Jpg"}, {"QXDIB", "Bmp"}, {"QXBMP", "Bmp"},
                                     {"QXTIF", "Tif"}, {"QXGIF", "Gif"}, {"QXPCX", "Pcx"}};

    // The first word is passed unread.
    SkipWords(1);
    Plane file;
    file.size = FetchSize();
    file.bytes = reinterpret_cast<const std::uint8_t*>(ReadAddress());
    FetchRawBytes(static_cast<int>(file.size), nullptr);

    // Data without a known mark are handed over whole as Tga.
    const char* extension = "Tga";
    for (const Mark& mark : Marks) {
        if (file.size < MarkLength ||
            JxString(reinterpret_cast<const char*>(file.bytes), MarkLength).CompareIgnoringCase(mark.text) !=
                0)
            continue;
        extension = mark.extension;
        // The mark isn't part of the image file: 1005 bytes starting with "QXJPG" become 1000
        // bytes for the Jpg reader.
        file.bytes += MarkLength;
        file.size -= MarkLength;
        break;
    }
    const QXReaderPtr<QXBitmapReader> reader = FindReader(extension);
    return reader != nullptr ? LoadFromMemory(*reader, file, JxPixelFormats::Argb8888) : QXPicture();
}

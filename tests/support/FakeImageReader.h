/*
 * Gives the engine a picture reader with a simple format of its own, so that tests can steer
 * loading and saving. Register resets the options and announces one factory for each extension.
 * Loading checks the header, copies the pixels and leaves them in the settings member, to which
 * the caller gets a pointer; saving goes through Encode and File, which build the same layout. The
 * options are one static object that all readers share, so a test changes them after Register.
 */
#pragma once

#include "Sources/pictures/QXBitmapReader.h"
#include "Sources/pictures/QXPicture.h"
#include "Sources/plugins/QXPluginManager.h"
#include "mathlib/files/JxFile.h"
#include "mathlib/pictures/BlockCompression.h"

#include <cstring>
#include <string>
#include <vector>

/// What the fake reader does; set by a test after it has registered the reader.
struct FakeImageReaderOptions
{
    int capabilities = QXReaderCapabilities::LoadsFiles | QXReaderCapabilities::SavesFiles |
                       QXReaderCapabilities::LoadsMemory | QXReaderCapabilities::SavesMemory;
    bool savesAlpha = true;
    bool savesNothing = false;  ///< refuses every picture
    bool choosesFormat = false; ///< loads pictures in the format that it is asked for
    int padding = 0;            ///< bytes behind each line of the pictures that it loads
    int loadCount = 0;          ///< pictures loaded so far
};

/// Reads and writes "fake" files: four words (a mark, pixel format, width, height) and the pixels without
/// gaps. Pictures are saved as they are, without their alpha when the reader doesn't save alpha.
class FakeImageReader : public QXBitmapReader
{
public:
    static constexpr char Extension[] = "fake";
    static constexpr QXGuid Guid{0x0FA4E001, 0x0FA4E002};

    static FakeImageReaderOptions& Options()
    {
        static FakeImageReaderOptions options;
        return options;
    }

    /// Makes the running engine know the reader, for the extension "fake" and any others.
    static void Register(std::initializer_list<const char*> moreExtensions = {})
    {
        // The options live as long as the process, so what an earlier test has set is wiped here.
        Options() = {};
        std::vector<const char*> extensions = {Extension};
        extensions.insert(extensions.end(), moreExtensions);
        for (const char* extension : extensions) {
            QXPluginEntry entry = Entry();
            entry.extension = QXFileExtension(extension);
            // The constructor is private; the lambda may call it because it stands inside a member
            // function.
            QXGetPluginManager()->RegisterPlugin(0, &entry, nullptr,
                                                 [](int) -> QXDataReader* { return new FakeImageReader; });
        }
        // With one further extension the count is 2, the same as the number of entries registered
        // above.
        QXGetPluginManager()->AddPluginFile("fake readers", static_cast<int>(extensions.size()));
    }

    /// A file of one colour.
    static std::string File(int width, int height, JxPixelFormat format, std::uint32_t pixel)
    {
        QXPicture picture(width, height, format);
        // The format needs at least 8 bits per pixel, because the loop steps in whole bytes. 24
        // bits give a step of 3, and on a little-endian machine the low three bytes of pixel are
        // copied.
        const int pixelSize = static_cast<int>(picture.desc.bitsPerPixel / 8);
        for (std::int64_t at = 0; at < picture.Size(); at += pixelSize)
            std::memcpy(picture.pixels.get() + at, &pixel, pixelSize);
        return File(picture.desc);
    }

    static std::string File(const JxImageDesc& image)
    {
        const std::uint32_t header[] = {Mark, JxPixelFormatOfImage(image), std::uint32_t(image.width),
                                        std::uint32_t(image.height)};
        std::string file(reinterpret_cast<const char*>(header), sizeof(header));
        // Compressed pictures have no lines of single pixels to walk, so their blocks are appended
        // in one piece.
        if (IsBlockCompressed(JxPixelFormatOfImage(image)))
            return file.append(reinterpret_cast<const char*>(image.image),
                               CompressedSize(JxPixelFormatOfImage(image), image.width, image.height));
        // Only the bytes that hold pixels are taken from each line: 3 pixels of 24 bits give 9
        // bytes, even when bytesPerLine is 12.
        for (int row = 0; row < image.height; ++row)
            file.append(reinterpret_cast<const char*>(image.image) + row * image.bytesPerLine,
                        image.width * image.bitsPerPixel / 8);
        return file;
    }

    const QXPluginEntry* GetPluginEntry() const override
    {
        // Static, because callers get a pointer to it. It names only the first extension, even
        // when Register was given more.
        static const QXPluginEntry entry = Entry();
        return &entry;
    }
    int GetCapabilities() const override { return Options().capabilities; }
    bool SavesAlpha(const QXBitmapSettings*) const override { return Options().savesAlpha; }

    int LoadFromFile(const char* fileName, QXBitmapSettings** loaded) override
    {
        JxFile file;
        if (!file.Open(fileName, JxFileMode::Read))
            return 1;
        std::string bytes(file.Size(), 0);
        file.Read(bytes.data(), static_cast<int>(bytes.size()));
        return LoadFromMemory(bytes.data(), static_cast<int>(bytes.size()), loaded);
    }

    int LoadFromMemory(const void* bytes, int size, QXBitmapSettings** loaded) override
    {
        // Comes before settings.data is overwritten below, while the pointer to an earlier picture
        // is still there.
        ReleasePicture();
        std::uint32_t header[4] = {};
        // The result tells the cause: 1 for a file that doesn't open, 2 for less than the 16 bytes
        // of the header, 3 for a wrong mark, an empty picture or missing pixels.
        if (size < static_cast<int>(sizeof(header)))
            return 2;
        std::memcpy(header, bytes, sizeof(header));
        QXPicture picture(header[2], header[3], header[1]);
        if (header[0] != Mark || picture.IsEmpty() || picture.Size() + int{sizeof(header)} > size)
            return 3;
        std::memcpy(picture.pixels.get(), static_cast<const char*>(bytes) + sizeof(header), picture.Size());
        // The wish has to be read before settings.desc is replaced below. An unknown or block
        // compressed format leaves the picture as it was stored.
        const JxPixelFormat wanted = JxPixelFormatOfImage(settings.desc);
        if (Options().choosesFormat && wanted != JxPixelFormats::Unknown && !IsBlockCompressed(wanted))
            picture = QXConvertPicture(picture.desc, wanted);

        *loaded = &settings;
        ++Options().loadCount;
        settings.desc = picture.desc;
        if (Options().padding == 0) {
            // Without release the pixels would be freed together with the local picture.
            settings.data = picture.pixels.release();
            return 0;
        }
        settings.desc.bytesPerLine += Options().padding;
        // Padded pictures are copied line by line into a wider block: with 12 bytes per line and a
        // padding of 4, lines start 16 bytes apart. The loop doesn't write the padding bytes.
        settings.data = static_cast<std::uint8_t*>(
            JxAlignedAlloc(std::size_t(settings.desc.bytesPerLine) * settings.desc.height, 16));
        for (int row = 0; row < picture.desc.height; ++row)
            std::memcpy(settings.data + row * settings.desc.bytesPerLine,
                        picture.pixels.get() + row * picture.desc.bytesPerLine, picture.desc.bytesPerLine);
        return 0;
    }

    int SaveToFile(const char* fileName, const QXBitmapSettings* saved) override
    {
        const std::string bytes = Encode(*saved);
        JxFile file;
        // A refused picture is noticed before Open, so the file isn't touched.
        if (bytes.empty() || !file.Open(fileName, JxFileMode::Write))
            return 0;
        return file.Write(bytes.data(), static_cast<int>(bytes.size()));
    }

    // The caller gets a block from JxAlignedAlloc and its size in bytes. A refused picture gives 0
    // and a null block.
    int SaveToMemory(std::uint8_t** block, const QXBitmapSettings* saved) override
    {
        const std::string bytes = Encode(*saved);
        *block = nullptr;
        if (bytes.empty())
            return 0;
        *block = static_cast<std::uint8_t*>(JxAlignedAlloc(bytes.size(), 16));
        std::memcpy(*block, bytes.data(), bytes.size());
        return static_cast<int>(bytes.size());
    }

private:
    static constexpr std::uint32_t Mark = 0x454B4146;

    FakeImageReader() : QXBitmapReader(Defaults()) {}

    static QXBitmapSettings Defaults()
    {
        QXBitmapSettings defaults;
        defaults.reader = Guid;
        defaults.shortExtension = QXShortExtension(Extension);
        defaults.extension = QXFileExtension(Extension);
        return defaults;
    }

    static QXPluginEntry Entry()
    {
        return QXPluginEntry(Guid, QXFileExtension(Extension), "fake pictures", "", "", 1, nullptr, nullptr,
                             QXBitmapReaders);
    }

    static std::string Encode(const QXBitmapSettings& saved)
    {
        // The pixels to save are in saved.data, so the copied description is pointed at them
        // first.
        JxImageDesc image = saved.desc;
        image.image = saved.data;
        if (Options().savesNothing)
            return {};
        // The converted picture is a temporary that lives until the end of the full expression, by
        // which time File has copied its pixels.
        return Options().savesAlpha ? File(image)
                                    : File(QXConvertPicture(image, JxPixelFormats::Rgb888).desc);
    }
};

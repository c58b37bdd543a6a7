#include "Sources/pictures/QXImageFile.h"

#include "Sources/files/QXStreamWriter.h"
#include "Sources/pictures/QXBitmapReader.h"
#include "Sources/plugins/QXPluginManager.h"
#include "mathlib/files/JxFile.h"
#include "mathlib/files/QXPathSplitter.h"
#include "mathlib/memory/JxAlignedAlloc.h"
#include "mathlib/pictures/JxImageDesc.h"
#include "mathlib/pictures/JxPixelConverter.h"

namespace {
constexpr int BytesPerPixel = 4;
constexpr std::size_t PixelAlignment = 16;

bool HasContent(const char* fileName)
{
    JxFile file;
    return file.Open(fileName, JxFileMode::Read) && file.Size() > 0;
}

/// An older file stays until the new one is whole.
bool SaveThroughMemory(QXBitmapReader& reader, const char* fileName, const QXBitmapSettings& settings)
{
    std::uint8_t* block = nullptr;
    const int size = reader.SaveToMemory(&block, &settings);
    if (size <= 0 || block == nullptr)
        return false;
    QXFileStreamWriter writer;
    const bool isSaved = writer.Open(fileName) != 0 && writer.Close(writer.Write(block, size) != 0);
    reader.FreeMemory(block);
    return isSaved;
}
} // namespace

int QXSaveImageFile(const char* fileName, const JxImageDesc& image)
{
    if (fileName == nullptr)
        return 0;
    const QXFileExtension extension(QXPathSplitter(fileName).ExtensionPart());
    QXBitmapReader* reader = QXGetPluginManager()->FindBitmapReader(extension.text);
    if (reader == nullptr)
        return 0;
    const auto dispose = [](QXBitmapReader* used) { used->Dispose(); };
    const std::unique_ptr<QXBitmapReader, decltype(dispose)> scope(reader, dispose);

    QXBitmapSettings settings;
    settings.desc = image;
    settings.data = image.image;
    JxAlignedPtr<std::uint8_t> converted;
    if (image.bitsPerPixel != 8 * BytesPerPixel) {
        if (image.width <= 0 || image.height <= 0)
            return 0;
        const std::size_t size =
            static_cast<std::size_t>(image.width) * BytesPerPixel * static_cast<std::size_t>(image.height);
        converted.reset(static_cast<std::uint8_t*>(JxAlignedAlloc(size, PixelAlignment)));
        settings.desc = JxImageDesc{};
        settings.desc.width = image.width;
        settings.desc.height = image.height;
        JxImageDescForPixelFormat(JxPixelFormats::Rgb888In32, settings.desc);
        settings.desc.bytesPerLine = image.width * BytesPerPixel;
        settings.desc.image = converted.get();
        if (!JxConvertImage(image, settings.desc))
            return 0;
        settings.data = converted.get();
    }
    if (reader->GetCapabilities() & QXReaderCapabilities::SavesMemory)
        return SaveThroughMemory(*reader, fileName, settings) ? 1 : 0;
    // What the readers answer for success differs, so the file itself tells. One that is there already does
    // so only if it can be written.
    if (!(reader->GetCapabilities() & QXReaderCapabilities::SavesFiles) ||
        (HasContent(fileName) && !QXFileStreamWriter().TestAppend(fileName)))
        return 0;
    reader->SaveToFile(fileName, &settings);
    return HasContent(fileName) ? 1 : 0;
}

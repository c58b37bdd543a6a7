/*
 * Writes an image to disk by way of the reader found for the file's extension. A picture that
 * hasn't 32 bits per pixel is converted first. It is then saved to memory and written from there
 * or, when the reader can't do that, saved by the reader itself; only this second way judges
 * success by looking at the file.
 */
#include "Sources/pictures/QXImageFile.h"

#include "Sources/files/QXStreamWriter.h"
#include "Sources/pictures/QXBitmapReader.h"
#include "Sources/pictures/QXPicture.h"
#include "Sources/plugins/QXPluginManager.h"
#include "mathlib/files/JxFile.h"
#include "mathlib/files/QXPathSplitter.h"

namespace {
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
    // Write runs first, as part of Close's argument, so an opened file is closed even if writing
    // failed. The block is freed in either case.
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
    const QXReaderPtr<QXBitmapReader> reader(QXGetPluginManager()->FindBitmapReader(extension.text));
    if (reader == nullptr)
        return 0;

    // Has to live until the save is done, because settings only borrows its pixels.
    QXPicture converted;
    QXBitmapSettings settings;
    settings.desc = image;
    if (image.bitsPerPixel != 32) {
        converted = QXConvertPicture(image, JxPixelFormats::Rgb888In32);
        if (converted.IsEmpty())
            return 0;
        settings.desc = converted.desc;
    }
    // Readers expect the pixels in data, not in the description.
    settings.data = settings.desc.image;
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

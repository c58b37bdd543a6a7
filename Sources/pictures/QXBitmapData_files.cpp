#include "Sources/pictures/QXBitmapData.h"

#include "Sources/QXEngine.h"
#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/pictures/QXBitmapReader.h"
#include "Sources/pictures/QXMovieReader.h"
#include "Sources/plugins/QXPluginManager.h"
#include "mathlib/files/JxSubFile.h"
#include "mathlib/files/QXPathSplitter.h"
#include "mathlib/logs/JxLogger.h"

#include <algorithm>
#include <limits>

namespace {

/// Loads a packaged file in the way that the reader knows; 0 for success, as all loads.
int LoadPackagedFile(QXBitmapReader& reader, const QXPathManager& paths, const char* name,
                     QXBitmapSettings** loaded)
{
    constexpr int NotLoaded = -1;
    JxSubFile file;
    if (!paths.OpenPackagedFile(name, &file))
        return NotLoaded;
    if (reader.GetCapabilities() & QXReaderCapabilities::LoadsStreams)
        return reader.LoadFromStream(&file, loaded);
    const std::int64_t size = file.Size();
    if (!(reader.GetCapabilities() & QXReaderCapabilities::LoadsMemory) || size <= 0 ||
        size > std::numeric_limits<std::int32_t>::max())
        return NotLoaded;
    const auto bytes = std::make_unique_for_overwrite<std::uint8_t[]>(size);
    if (file.Read(bytes.get(), size) != size)
        return NotLoaded;
    return reader.LoadFromMemory(bytes.get(), static_cast<int>(size), loaded);
}

} // namespace

bool QXBitmapData::LoadSlotFile(int slot, const JxImageDesc* wanted)
{
    const JxString name = SlotFileName(slot);
    const QXFileExtension extension(QXPathSplitter(name.CStr()).ExtensionPart());
    if (extension.text[0] == 0)
        return false;
    const QXReaderPtr<QXBitmapReader> reader(QXGetPluginManager()->FindBitmapReader(extension.text));
    if (reader == nullptr) {
        JxLogger::Instance()
            .SetContext(QXLogSource, JxLogLevel::Error, __LINE__, "QXBitmapData")
            .Report("Cannot find reader for extension : %s while loading %s", extension.text, name.CStr());
        return false;
    }
    if (state.storageMode != QXBitmapStorageMode::Procedural)
        QXAskForPixelFormat(*reader, state.storedPixelFormat);

    const QXPathManager* const paths = context != nullptr ? context->GetPathManager() : nullptr;
    QXBitmapSettings* loaded = nullptr;
    const int failure = paths != nullptr && paths->IsPackagedName(name.CStr())
                            ? LoadPackagedFile(*reader, *paths, name.CStr(), &loaded)
                            : reader->LoadFromFile(name.CStr(), &loaded);
    if (failure != 0 || loaded == nullptr)
        return false;

    const JxPixelFormat formats[] = {state.storedPixelFormat, state.currentPixelFormat};
    ChoosePixelFormat(loaded->desc, wanted);
    if (!SetSlotImage(slot, QXTakePicture(*loaded, SlotFormat()))) {
        state.storedPixelFormat = formats[0];
        state.currentPixelFormat = formats[1];
        return false;
    }
    if (context == nullptr || context->UpdatesBitmapPropertiesOnLoad())
        SetSaveFormat(loaded);
    return true;
}

/// The format in which a picture that was loaded from a file is held, where the storage mode leaves a choice.
void QXBitmapData::ChoosePixelFormat(const JxImageDesc& loaded, const JxImageDesc* wanted)
{
    constexpr std::uint32_t TrueColorDepth = 24;
    const JxPixelFormat format = JxPixelFormatOfImage(loaded);
    const JxPixelFormat wantedFormat =
        wanted != nullptr ? JxPixelFormatOfImage(*wanted) : state.storedPixelFormat;
    if (state.storageMode == QXBitmapStorageMode::VideoShadow && format == state.storedPixelFormat)
        state.currentPixelFormat = wantedFormat;
    else if (state.storageMode != QXBitmapStorageMode::Procedural && loaded.bitsPerPixel < TrueColorDepth)
        state.storedPixelFormat = state.currentPixelFormat = format;
    else if (wanted != nullptr)
        state.currentPixelFormat = wantedFormat;
    if (format != SlotFormat())
        LeaveCompressedFormat();
}

bool QXBitmapData::LoadSlot(const char* fileName, int slot)
{
    const std::size_t countBefore = slots.size();
    const std::uint32_t flagsBefore = state.flags;
    const JxString nameBefore = SlotFileName(slot);
    if (fileName == nullptr || !SetSlotFileName(slot, fileName))
        return false;
    if (LoadSlotFile(slot))
        return true;
    slots[slot].fileName = nameBefore;
    slots.resize(countBefore);
    state.flags = flagsBefore;
    return false;
}

int QXBitmapData::SaveSlotToFile(const char* fileName, int slot, bool useSaveFormat)
{
    if (fileName == nullptr || SlotPixels(slot) == nullptr)
        return 0;
    const QXPathSplitter path(fileName);
    QXFileExtension extension(path.ExtensionPart()[0] != 0 ? path.ExtensionPart() : ".bmp");
    QXReaderPtr<QXBitmapReader> reader;
    QXBitmapSettings settings;
    if (useSaveFormat && saveFormat != nullptr) {
        reader.reset(QXGetPluginManager()->FindBitmapReader(saveFormat->extension.text, &saveFormat->reader));
        if (reader != nullptr) {
            settings = *saveFormat;
            extension = saveFormat->extension;
        }
    }
    if (reader == nullptr) {
        reader.reset(QXGetPluginManager()->FindBitmapReader(extension.text));
        if (reader == nullptr)
            return 0;
        QXBitmapSettings* defaults = nullptr;
        reader->GetDefaultSettings(&defaults);
        if (defaults != nullptr)
            settings = *defaults;
    }
    const QXPicture& picture = FindSlot(slot)->picture;
    settings.desc = picture.desc;
    settings.data = picture.pixels.get();
    JxString dotted(".");
    dotted.AppendText(extension.text);
    return reader->SaveToFile(
        PathMaker(path.DrivePart(), path.DirectoryPart(), path.NamePart(), dotted.CStr()), &settings);
}

bool QXBitmapData::OpenMovie(const char* fileName)
{
    if (fileName == nullptr)
        return false;
    auto opened = std::make_unique<QXMovieInfo>();
    opened->fileName = fileName;
    DropPictures();
    movie = std::move(opened);
    fileName = movie->fileName.CStr();
    const QXFileExtension extension(QXPathSplitter(fileName).ExtensionPart());
    movie->reader.reset(QXGetPluginManager()->FindMovieReader(extension.text));
    if (movie->reader == nullptr)
        return false;
    if (movie->reader->OpenFile(fileName) != 0 || !ShowFrame(0)) {
        movie->reader.reset();
        return false;
    }
    return true;
}

/// Makes a frame of the movie the picture of the only slot.
bool QXBitmapData::ShowFrame(int frame)
{
    QXBitmapSettings* loaded = nullptr;
    if (movie->reader->ReadFrame(frame, &loaded) != 0 || loaded == nullptr)
        return false;
    JxImageDesc image = loaded->desc;
    image.image = loaded->data;
    QXPicture picture = QXConvertPicture(image, JxPixelFormats::Argb8888);
    if (picture.IsEmpty())
        return false;
    // Readers hand out the last line first.
    for (int row = 0; row < picture.desc.height / 2; ++row) {
        std::uint8_t* const line = picture.pixels.get() + std::int64_t{row} * picture.desc.bytesPerLine;
        std::uint8_t* const opposite =
            picture.pixels.get() + std::int64_t{picture.desc.height - 1 - row} * picture.desc.bytesPerLine;
        std::swap_ranges(line, line + picture.desc.bytesPerLine, opposite);
    }
    if (!SetSlotImage(0, std::move(picture)))
        return false;
    movie->frame = frame;
    return true;
}

const char* QXBitmapData::MovieFileName() const
{
    return movie != nullptr ? movie->fileName.CStr() : nullptr;
}

QXMovieReader* QXBitmapData::MovieReader() const
{
    return movie != nullptr ? movie->reader.get() : nullptr;
}

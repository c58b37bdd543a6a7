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
#include "mathlib/pictures/BlockCompression.h"
#include "mathlib/pictures/JxPixelConverter.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace {

constexpr std::uint32_t AlphaMask = 0xFF000000;
constexpr std::uint32_t OpaqueBlack = AlphaMask;
/// Colours are compared without the lowest bit of each channel.
constexpr std::uint32_t KeyColorMask = 0xFEFEFE;
/// Pixels on a side of what compressed pictures consist of.
constexpr int BlockWidth = 4;

/// A 32-bit pixel of a picture.
class Pixel
{
public:
    Pixel(const JxImageDesc& image, int column, int row)
        : at(image.image + std::int64_t{row} * image.bytesPerLine + std::int64_t{column} * 4)
    {}

    operator std::uint32_t() const
    {
        std::uint32_t value;
        std::memcpy(&value, at, sizeof(value));
        return value;
    }
    void operator=(std::uint32_t value) { std::memcpy(at, &value, sizeof(value)); }

private:
    std::uint8_t* at;
};

bool Has32BitPixels(const JxImageDesc& image)
{
    return image.image != nullptr && image.bitsPerPixel == 32 && image.width > 0 && image.height > 0;
}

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

struct QXBitmapData::QXMovieInfo
{
    JxString fileName;
    QXReaderPtr<QXMovieReader> reader;
    int frame = -1;
};

QXBitmapData::QXBitmapData(QXEngineContext* context) : context(context)
{}

QXBitmapData::~QXBitmapData() = default;

void QXBitmapData::Swap(QXBitmapData& other)
{
    std::swap(context, other.context);
    std::swap(movie, other.movie);
    std::swap(slots, other.slots);
    std::swap(width, other.width);
    std::swap(height, other.height);
    std::swap(currentSlot, other.currentSlot);
    std::swap(flags, other.flags);
    std::swap(keyColor, other.keyColor);
    std::swap(pickThreshold, other.pickThreshold);
    std::swap(saveFormat, other.saveFormat);
    std::swap(saveMode, other.saveMode);
    std::swap(storageMode, other.storageMode);
    std::swap(storedPixelFormat, other.storedPixelFormat);
    std::swap(currentPixelFormat, other.currentPixelFormat);
}

void QXBitmapData::CopyPictures(const QXBitmapData& source)
{
    if (&source == this)
        return;
    DropPictures();
    if (source.movie != nullptr) {
        OpenMovie(source.MovieFileName());
        SelectSlot(source.CurrentSlot());
    }
    slots.clear();
    for (const QXBitmapSlot& slot : source.slots)
        slots.push_back({QXCopyPicture(slot.picture), slot.fileName});
    width = source.width;
    height = source.height;
    currentSlot = source.currentSlot;
    flags = source.flags;
    keyColor = source.keyColor;
    pickThreshold = source.pickThreshold;
    saveFormat = QXCopyBitmapSettings(source.saveFormat.get());
    saveMode = source.saveMode;
    storageMode = source.storageMode;
    storedPixelFormat = source.storedPixelFormat;
    currentPixelFormat = source.currentPixelFormat;
}

// Slots

int QXBitmapData::SlotCount() const
{
    if (movie != nullptr)
        return movie->reader != nullptr ? movie->reader->CountFrames() : 0;
    return static_cast<int>(slots.size());
}

int QXBitmapData::CurrentSlot() const
{
    return movie != nullptr ? movie->frame : currentSlot;
}

bool QXBitmapData::HasSlot(int index) const
{
    return index >= 0 && index < static_cast<int>(slots.size());
}

/// The slot that an index means whose pixels are asked for; null without slots.
const QXBitmapData::QXBitmapSlot* QXBitmapData::FindSlot(int index) const
{
    if (movie != nullptr)
        index = 0;
    else if (!HasSlot(index))
        index = currentSlot;
    return HasSlot(index) ? &slots[index] : nullptr;
}

QXBitmapData::QXBitmapSlot* QXBitmapData::FindSlot(int index)
{
    return const_cast<QXBitmapSlot*>(std::as_const(*this).FindSlot(index));
}

bool QXBitmapData::SelectSlot(int index)
{
    if (movie != nullptr)
        return movie->reader != nullptr && (index == movie->frame || ShowFrame(index));
    if (!HasSlot(index))
        return false;
    if (index != currentSlot) {
        currentSlot = index;
        // All faces of a cube map and all slices of a volume are shown together.
        if ((flags & (QXBitmapDataFlags::CubeMap | QXBitmapDataFlags::Volume)) == 0)
            flags |= QXBitmapDataFlags::Changed;
    }
    return true;
}

/// After slots were removed.
void QXBitmapData::KeepCurrentSlotInside()
{
    if (slots.empty())
        flags |= QXBitmapDataFlags::Invalid;
    if (currentSlot == 0 || HasSlot(currentSlot))
        return;
    currentSlot = std::max(static_cast<int>(slots.size()) - 1, 0);
    flags |= QXBitmapDataFlags::Changed;
}

/// Forgets slots, movie and size.
void QXBitmapData::DropPictures()
{
    movie.reset();
    slots.clear();
    KeepCurrentSlotInside();
    SetImageSize(-1, -1);
}

bool QXBitmapData::SetSlotCount(int count)
{
    if (movie != nullptr || count < 0)
        return false;
    slots.resize(count);
    KeepCurrentSlotInside();
    return true;
}

bool QXBitmapData::RemoveSlot(int index)
{
    if (movie != nullptr || !HasSlot(index))
        return false;
    slots.erase(slots.begin() + index);
    KeepCurrentSlotInside();
    if (index <= currentSlot)
        flags |= QXBitmapDataFlags::Changed;
    return true;
}

bool QXBitmapData::ClearSlots()
{
    return SetSlotCount(0);
}

bool QXBitmapData::SetSlotFileName(int index, const char* name)
{
    if (movie != nullptr || index < 0)
        return false;
    if (!HasSlot(index)) {
        slots.resize(index + 1);
        flags &= ~QXBitmapDataFlags::Invalid;
        flags |= QXBitmapDataFlags::Changed;
    }
    slots[index].fileName = name;
    return true;
}

const char* QXBitmapData::SlotFileName(int index) const
{
    return HasSlot(index) ? slots[index].fileName.CStr() : nullptr;
}

std::uint8_t* QXBitmapData::SlotPixels(int index)
{
    QXBitmapSlot* const slot = FindSlot(index);
    if (slot == nullptr || slot->picture.IsEmpty())
        return nullptr;
    // Size and format may have changed since the picture was made.
    QXPicture& picture = slot->picture;
    if (picture.desc.width != width || picture.desc.height != height)
        picture = {};
    else if (picture.Format() != SlotFormat())
        picture = QXConvertPicture(picture.desc, SlotFormat());
    return picture.pixels.get();
}

bool QXBitmapData::HasSlotPixels(int index) const
{
    const QXBitmapSlot* const slot = FindSlot(index);
    return slot != nullptr && !slot->picture.IsEmpty();
}

bool QXBitmapData::FreeSlotPixels(int index)
{
    QXBitmapSlot* const slot = FindSlot(index);
    if (slot == nullptr)
        return false;
    slot->picture = {};
    return true;
}

std::uint32_t QXBitmapData::PixelAt(int column, int row, int index) const
{
    if (index >= 0 && movie == nullptr && !HasSlot(index))
        return 0;
    const QXBitmapSlot* const slot = FindSlot(index);
    if (slot == nullptr || slot->picture.IsEmpty())
        return 0;
    const JxImageDesc& image = slot->picture.desc;
    if (column < 0 || row < 0 || column >= image.width || row >= image.height)
        return 0;
    const JxPixelFormat format = slot->picture.Format();
    if (format == JxPixelFormats::Argb8888)
        return Pixel(image, column, row);
    // One pixel, or the block that holds it, is enough.
    JxImageDesc part = image;
    if (IsBlockCompressed(format)) {
        part.width = part.height = BlockWidth;
        part.image += CompressedSize(format, image.width, row - row % BlockWidth) +
                      CompressedSize(format, column - column % BlockWidth, BlockWidth);
        column %= BlockWidth;
        row %= BlockWidth;
    } else {
        part.width = part.height = 1;
        part.image += std::int64_t{row} * image.bytesPerLine + column * std::int64_t{image.bitsPerPixel} / 8;
        column = row = 0;
    }
    const QXPicture converted = QXConvertPicture(part, JxPixelFormats::Argb8888);
    return converted.IsEmpty() ? 0 : std::uint32_t{Pixel(converted.desc, column, row)};
}

JxPixelFormat QXBitmapData::SlotFormat() const
{
    const bool isFree = storageMode == QXBitmapStorageMode::VideoShadow ||
                        (storageMode != QXBitmapStorageMode::Procedural && KeepsOriginalFiles());
    const bool isUsable = isFree && QXPictureSize(1, 1, currentPixelFormat) != 0;
    return isUsable ? currentPixelFormat : +JxPixelFormats::Argb8888;
}

void QXBitmapData::DescribeSlotImage(JxImageDesc& image) const
{
    image = {};
    JxImageDescForPixelFormat(SlotFormat(), image);
    image.width = width;
    image.height = height;
    image.bytesPerLine = static_cast<int>(std::int64_t{width} * image.bitsPerPixel / 8);
}

/// For pictures that aren't compressed: only readers make those that are.
void QXBitmapData::LeaveCompressedFormat()
{
    if (IsBlockCompressed(SlotFormat()))
        currentPixelFormat = JxPixelFormats::Argb8888;
}

/// Whether the size of the pictures follows that of a new one in the slot.
bool QXBitmapData::TakesSizeOf(int slot) const
{
    return (flags & QXBitmapDataFlags::Invalid) != 0 || (slots.size() <= 1 && slot == 0) || width < 0 ||
           height < 0;
}

/// Puts a picture into a slot, which is added where it is missing.
bool QXBitmapData::PutPicture(int slot, QXPicture&& picture)
{
    const JxImageDesc& desc = picture.desc;
    const bool hasSize = desc.width == width && desc.height == height;
    if (picture.IsEmpty() || slot < 0 || (movie != nullptr && slot != 0) || (!hasSize && !TakesSizeOf(slot)))
        return false;
    width = desc.width;
    height = desc.height;
    if (!HasSlot(slot))
        slots.resize(slot + 1);
    slots[slot].picture = std::move(picture);
    flags &= ~QXBitmapDataFlags::Invalid;
    flags |= QXBitmapDataFlags::Changed;
    return true;
}

bool QXBitmapData::CreateSlotImage(int newWidth, int newHeight, int /*bitsPerPixel*/, int slot)
{
    if (slot < 0)
        return false;
    if (newWidth <= 0 || newHeight <= 0) {
        if (TakesSizeOf(slot))
            flags |= QXBitmapDataFlags::Invalid;
        return false;
    }
    LeaveCompressedFormat();
    QXPicture picture(newWidth, newHeight, SlotFormat());
    if (picture.IsEmpty())
        return false;
    std::memset(picture.pixels.get(), 0, picture.Size());
    JxFillImageAlpha(picture.desc, 0xFF);
    return PutPicture(slot, std::move(picture));
}

bool QXBitmapData::SetSlotImage(int slot, QXPicture&& picture)
{
    if (picture.IsEmpty())
        return false;
    if (picture.Format() == SlotFormat())
        return PutPicture(slot, std::move(picture));
    LeaveCompressedFormat();
    return PutPicture(slot, QXConvertPicture(picture.desc, SlotFormat()));
}

// Files and movies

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
    if (storageMode != QXBitmapStorageMode::Procedural)
        QXAskForPixelFormat(*reader, storedPixelFormat);

    const QXPathManager* const paths = context != nullptr ? context->GetPathManager() : nullptr;
    QXBitmapSettings* loaded = nullptr;
    const int failure = paths != nullptr && paths->IsPackagedName(name.CStr())
                            ? LoadPackagedFile(*reader, *paths, name.CStr(), &loaded)
                            : reader->LoadFromFile(name.CStr(), &loaded);
    if (failure != 0 || loaded == nullptr)
        return false;

    const JxPixelFormat formats[] = {storedPixelFormat, currentPixelFormat};
    ChoosePixelFormat(loaded->desc, wanted);
    if (!SetSlotImage(slot, QXTakePicture(*loaded, SlotFormat()))) {
        storedPixelFormat = formats[0];
        currentPixelFormat = formats[1];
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
    const JxPixelFormat wantedFormat = wanted != nullptr ? JxPixelFormatOfImage(*wanted) : storedPixelFormat;
    if (storageMode == QXBitmapStorageMode::VideoShadow && format == storedPixelFormat)
        currentPixelFormat = wantedFormat;
    else if (storageMode != QXBitmapStorageMode::Procedural && loaded.bitsPerPixel < TrueColorDepth)
        storedPixelFormat = currentPixelFormat = format;
    else if (wanted != nullptr)
        currentPixelFormat = wantedFormat;
    if (format != SlotFormat())
        LeaveCompressedFormat();
}

bool QXBitmapData::LoadSlot(const char* fileName, int slot)
{
    const std::size_t countBefore = slots.size();
    const std::uint32_t flagsBefore = flags;
    const JxString nameBefore = SlotFileName(slot);
    if (fileName == nullptr || !SetSlotFileName(slot, fileName))
        return false;
    if (LoadSlotFile(slot))
        return true;
    slots[slot].fileName = nameBefore;
    slots.resize(countBefore);
    flags = flagsBefore;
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

// Settings

void QXBitmapData::SetSaveFormat(const QXBitmapSettings* settings)
{
    saveFormat = QXCopyBitmapSettings(settings);
}

QXBitmapSaveMode QXBitmapData::EffectiveSaveMode() const
{
    if (saveMode != QXBitmapSaveMode::UseGlobal)
        return saveMode;
    return context != nullptr ? context->GetBitmapSaveOptions() : QXBitmapSaveMode::RawData;
}

bool QXBitmapData::KeepsOriginalFiles() const
{
    const QXBitmapSaveMode mode = EffectiveSaveMode();
    return mode == QXBitmapSaveMode::ReferenceFiles || mode == QXBitmapSaveMode::IncludeFiles;
}

/// Frees the pixels of the current slot if they can be loaded again.
void QXBitmapData::DropReloadablePixels()
{
    QXBitmapSlot* const slot = FindSlot(currentSlot);
    if (slot != nullptr && !slot->fileName.IsEmpty())
        slot->picture = {};
}

bool QXBitmapData::SetStorageMode(QXBitmapStorageMode mode)
{
    if (mode == storageMode)
        return false;
    storageMode = mode;
    if (movie == nullptr && mode == QXBitmapStorageMode::Discard && context != nullptr)
        for (QXBitmapSlot& slot : slots)
            ResolveFileName(slot.fileName);
    if (!KeepsOriginalFiles())
        return false;
    DropReloadablePixels();
    flags |= QXBitmapDataFlags::Changed | QXBitmapDataFlags::FormatChanged;
    return true;
}

/// False, with the name unchanged, when there is no such file.
bool QXBitmapData::ResolveFileName(JxString& name) const
{
    JxString resolved = name;
    if (context == nullptr ||
        context->GetPathManager()->ResolveFileName(resolved, QXPathManager::BitmapPaths) != 0)
        return false;
    name = resolved;
    return true;
}

void QXBitmapData::SetStoredPixelFormat(JxPixelFormat format)
{
    if (format == storedPixelFormat)
        return;
    storedPixelFormat = format;
    flags |= QXBitmapDataFlags::Changed | QXBitmapDataFlags::FormatChanged;
    if (KeepsOriginalFiles() && storageMode != QXBitmapStorageMode::Procedural)
        DropReloadablePixels();
}

void QXBitmapData::SetImageSize(int newWidth, int newHeight)
{
    width = newWidth;
    height = newHeight;
}

bool QXBitmapData::MarkChanged(int /*slot*/)
{
    flags |= QXBitmapDataFlags::Changed;
    return true;
}

void QXBitmapData::SetKeyColor(std::uint32_t color)
{
    if (IsKeyColorEnabled() && color != keyColor)
        flags |= QXBitmapDataFlags::Changed;
    keyColor = color;
}

void QXBitmapData::EnableKeyColor(bool on)
{
    if (!on)
        flags &= ~QXBitmapDataFlags::KeyColor;
    else if (!IsKeyColorEnabled())
        flags |= QXBitmapDataFlags::KeyColor | QXBitmapDataFlags::Changed;
}

void QXBitmapData::ApplyKeyColor(const JxImageDesc& image) const
{
    if (!Has32BitPixels(image))
        return;
    const std::uint32_t key = keyColor & KeyColorMask;
    for (int row = 0; row < image.height; ++row) {
        for (int column = 0; column < image.width; ++column) {
            Pixel pixel(image, column, row);
            const std::uint32_t color = pixel & KeyColorMask;
            pixel = color == key ? color : color | AlphaMask;
        }
    }
}

void QXBitmapData::ClearBorderAlpha(const JxImageDesc& image)
{
    flags |= QXBitmapDataFlags::BorderCleared;
    if (!Has32BitPixels(image))
        return;
    const auto clear = [&](int column, int row) {
        Pixel pixel(image, column, row);
        pixel = pixel & ~AlphaMask;
    };
    for (int row = 0; row < image.height; ++row) {
        clear(0, row);
        clear(image.width - 1, row);
    }
    for (int column = 0; column < image.width; ++column) {
        clear(column, 0);
        clear(column, image.height - 1);
    }
}

bool QXBitmapData::Resize(int newWidth, int newHeight)
{
    if (movie != nullptr || slots.empty() || width <= 0 || height <= 0 || newWidth <= 0 || newHeight <= 0)
        return false;
    if (newWidth == width && newHeight == height)
        return true;
    if (storageMode == QXBitmapStorageMode::Discard) {
        if (context != nullptr)
            context->OutputToConsole(
                "Image can not be resized in discard mode. Resize the source image file.", true);
        return false;
    }

    std::vector<QXPicture> resized;
    for (int i = 0; i < static_cast<int>(slots.size()); ++i) {
        // Pixels are dropped while they can be loaded again.
        if (!HasSlotPixels(i) && KeepsOriginalFiles())
            LoadSlotFile(i);
        QXPicture picture(newWidth, newHeight, JxPixelFormats::Argb8888);
        if (picture.IsEmpty())
            return false;
        const QXPicture& old = slots[i].picture;
        const QXPicture converted = old.IsEmpty() || old.Format() == JxPixelFormats::Argb8888
                                        ? QXPicture()
                                        : QXConvertPicture(old.desc, JxPixelFormats::Argb8888);
        if (!JxResizeImage(converted.IsEmpty() ? old.desc : converted.desc, picture.desc))
            for (int row = 0; row < newHeight; ++row)
                for (int column = 0; column < newWidth; ++column)
                    Pixel(picture.desc, column, row) = OpaqueBlack;
        resized.push_back(std::move(picture));
    }
    for (std::size_t i = 0; i < slots.size(); ++i)
        slots[i].picture = std::move(resized[i]);
    SetImageSize(newWidth, newHeight);
    flags |= QXBitmapDataFlags::Changed;
    return true;
}

int QXBitmapData::PictureMemorySize() const
{
    constexpr int BytesPerBlock = 16;
    constexpr int BytesPerEntry = 4;
    constexpr int BytesPerPixel = 4;

    const std::int64_t slotCount = static_cast<std::int64_t>(slots.size());
    std::int64_t size = 0;
    if (movie != nullptr) {
        size = QXPictureSize(width, height, SlotFormat());
    } else if (context != nullptr && context->IsSaving()) {
        if (!KeepsOriginalFiles() && width > 0 && height > 0)
            size = std::int64_t{width} * height * BytesPerPixel * slotCount;
    } else {
        for (const QXBitmapSlot& slot : slots)
            if (!slot.picture.IsEmpty())
                size += slot.picture.Size() + BytesPerBlock;
    }
    if (movie == nullptr)
        size += BytesPerEntry * slotCount;
    return static_cast<int>(std::min<std::int64_t>(size, std::numeric_limits<int>::max()));
}

#include "Sources/pictures/QXBitmapData.h"

#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/pictures/QXMovieReader.h"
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

} // namespace

QXBitmapData::QXBitmapData(QXEngineContext* context) : context(context)
{}

QXBitmapData::~QXBitmapData() = default;

void QXBitmapData::Swap(QXBitmapData& other)
{
    std::swap(context, other.context);
    std::swap(movie, other.movie);
    std::swap(slots, other.slots);
    std::swap(saveFormat, other.saveFormat);
    std::swap(state, other.state);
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
    saveFormat = QXCopyBitmapSettings(source.saveFormat.get());
    state = source.state;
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
    return movie != nullptr ? movie->frame : state.currentSlot;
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
        index = state.currentSlot;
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
    if (index != state.currentSlot) {
        state.currentSlot = index;
        // All faces of a cube map and all slices of a volume are shown together.
        if ((state.flags & (QXBitmapDataFlags::CubeMap | QXBitmapDataFlags::Volume)) == 0)
            state.flags |= QXBitmapDataFlags::Changed;
    }
    return true;
}

/// After slots were removed.
void QXBitmapData::KeepCurrentSlotInside()
{
    if (slots.empty())
        state.flags |= QXBitmapDataFlags::Invalid;
    if (state.currentSlot == 0 || HasSlot(state.currentSlot))
        return;
    state.currentSlot = std::max(static_cast<int>(slots.size()) - 1, 0);
    state.flags |= QXBitmapDataFlags::Changed;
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
    if (index <= state.currentSlot)
        state.flags |= QXBitmapDataFlags::Changed;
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
        state.flags &= ~QXBitmapDataFlags::Invalid;
        state.flags |= QXBitmapDataFlags::Changed;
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
    if (picture.desc.width != state.width || picture.desc.height != state.height)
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
    const bool isFree = state.storageMode == QXBitmapStorageMode::VideoShadow ||
                        (state.storageMode != QXBitmapStorageMode::Procedural && KeepsOriginalFiles());
    const bool isUsable = isFree && QXPictureSize(1, 1, state.currentPixelFormat) != 0;
    return isUsable ? state.currentPixelFormat : +JxPixelFormats::Argb8888;
}

void QXBitmapData::DescribeSlotImage(JxImageDesc& image) const
{
    image = {};
    JxImageDescForPixelFormat(SlotFormat(), image);
    image.width = state.width;
    image.height = state.height;
    image.bytesPerLine = static_cast<int>(std::int64_t{state.width} * image.bitsPerPixel / 8);
}

/// For pictures that aren't compressed: only readers make those that are.
void QXBitmapData::LeaveCompressedFormat()
{
    if (IsBlockCompressed(SlotFormat()))
        state.currentPixelFormat = JxPixelFormats::Argb8888;
}

/// Whether the size of the pictures follows that of a new one in the slot.
bool QXBitmapData::TakesSizeOf(int slot) const
{
    return (state.flags & QXBitmapDataFlags::Invalid) != 0 || (slots.size() <= 1 && slot == 0) ||
           state.width < 0 || state.height < 0;
}

/// Puts a picture into a slot, which is added where it is missing.
bool QXBitmapData::PutPicture(int slot, QXPicture&& picture)
{
    const JxImageDesc& desc = picture.desc;
    const bool hasSize = desc.width == state.width && desc.height == state.height;
    if (picture.IsEmpty() || slot < 0 || (movie != nullptr && slot != 0) || (!hasSize && !TakesSizeOf(slot)))
        return false;
    state.width = desc.width;
    state.height = desc.height;
    if (!HasSlot(slot))
        slots.resize(slot + 1);
    slots[slot].picture = std::move(picture);
    state.flags &= ~QXBitmapDataFlags::Invalid;
    state.flags |= QXBitmapDataFlags::Changed;
    return true;
}

bool QXBitmapData::CreateSlotImage(int newWidth, int newHeight, int /*bitsPerPixel*/, int slot)
{
    if (slot < 0)
        return false;
    if (newWidth <= 0 || newHeight <= 0) {
        if (TakesSizeOf(slot))
            state.flags |= QXBitmapDataFlags::Invalid;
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

// Settings

void QXBitmapData::SetSaveFormat(const QXBitmapSettings* settings)
{
    saveFormat = QXCopyBitmapSettings(settings);
}

QXBitmapSaveMode QXBitmapData::EffectiveSaveMode() const
{
    if (state.saveMode != QXBitmapSaveMode::UseGlobal)
        return state.saveMode;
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
    QXBitmapSlot* const slot = FindSlot(state.currentSlot);
    if (slot != nullptr && !slot->fileName.IsEmpty())
        slot->picture = {};
}

bool QXBitmapData::SetStorageMode(QXBitmapStorageMode mode)
{
    if (mode == state.storageMode)
        return false;
    state.storageMode = mode;
    if (movie == nullptr && mode == QXBitmapStorageMode::Discard && context != nullptr)
        for (QXBitmapSlot& slot : slots)
            ResolveFileName(slot.fileName);
    if (!KeepsOriginalFiles())
        return false;
    DropReloadablePixels();
    state.flags |= QXBitmapDataFlags::Changed | QXBitmapDataFlags::FormatChanged;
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
    if (format == state.storedPixelFormat)
        return;
    state.storedPixelFormat = format;
    state.flags |= QXBitmapDataFlags::Changed | QXBitmapDataFlags::FormatChanged;
    if (KeepsOriginalFiles() && state.storageMode != QXBitmapStorageMode::Procedural)
        DropReloadablePixels();
}

void QXBitmapData::SetImageSize(int newWidth, int newHeight)
{
    state.width = newWidth;
    state.height = newHeight;
}

bool QXBitmapData::MarkChanged(int /*slot*/)
{
    state.flags |= QXBitmapDataFlags::Changed;
    return true;
}

void QXBitmapData::SetKeyColor(std::uint32_t color)
{
    if (IsKeyColorEnabled() && color != state.keyColor)
        state.flags |= QXBitmapDataFlags::Changed;
    state.keyColor = color;
}

void QXBitmapData::EnableKeyColor(bool on)
{
    if (!on)
        state.flags &= ~QXBitmapDataFlags::KeyColor;
    else if (!IsKeyColorEnabled())
        state.flags |= QXBitmapDataFlags::KeyColor | QXBitmapDataFlags::Changed;
}

void QXBitmapData::ApplyKeyColor(const JxImageDesc& image) const
{
    if (!Has32BitPixels(image))
        return;
    const std::uint32_t key = state.keyColor & KeyColorMask;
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
    state.flags |= QXBitmapDataFlags::BorderCleared;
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
    if (movie != nullptr || slots.empty() || state.width <= 0 || state.height <= 0 || newWidth <= 0 ||
        newHeight <= 0)
        return false;
    if (newWidth == state.width && newHeight == state.height)
        return true;
    if (state.storageMode == QXBitmapStorageMode::Discard) {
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
    state.flags |= QXBitmapDataFlags::Changed;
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
        size = QXPictureSize(state.width, state.height, SlotFormat());
    } else if (context != nullptr && context->IsSaving()) {
        if (!KeepsOriginalFiles() && state.width > 0 && state.height > 0)
            size = std::int64_t{state.width} * state.height * BytesPerPixel * slotCount;
    } else {
        for (const QXBitmapSlot& slot : slots)
            if (!slot.picture.IsEmpty())
                size += slot.picture.Size() + BytesPerBlock;
    }
    if (movie == nullptr)
        size += BytesPerEntry * slotCount;
    return static_cast<int>(std::min<std::int64_t>(size, std::numeric_limits<int>::max()));
}

/*
 * Keeps the pictures of a bitmap in slots that share one size and one pixel format, or a movie
 * whose current frame sits in slot 0. New pictures pass through PutPicture, which checks the size
 * and lets HoldIn convert all slots to a format that FindSafeFormat accepts. Conversion and
 * resizing work on temporary pictures, which are moved in once all are ready. A slot can carry a
 * hash of its picture as loaded, which shows later whether the file still stands for it.
 * AddBitmapFlags numbers changes, so that copies made elsewhere can tell that they are out of
 * date.
 */
#include "Sources/pictures/QXBitmapData.h"

#include "Sources/QXEngineContext.h"
#include "Sources/managers/QXPathManager.h"
#include "Sources/pictures/QXMovieReader.h"
#include "mathlib/pictures/BlockCompression.h"
#include "mathlib/pictures/JxPixelConverter.h"

#include <algorithm>
#include <atomic>
#include <cstring>
#include <limits>
#include <string_view>

namespace {

constexpr std::uint32_t AlphaMask = 0xFF000000;
constexpr std::uint32_t OpaqueBlack = AlphaMask;
constexpr std::uint32_t Opaque = 0xFF;
/// Colours are compared without the lowest bit of each channel.
constexpr std::uint32_t KeyColorMask = 0xFEFEFE;
/// Pixels on a side of what compressed pictures consist of.
constexpr int BlockWidth = 4;

/// A 32-bit pixel of a picture.
class Pixel
{
public:
    // The row offset is computed in 64 bits, so large pictures don't overflow it. Column and row
    // aren't checked here; callers have to keep them inside the picture.
    Pixel(const JxImageDesc& image, int column, int row)
        : at(image.image + std::int64_t{row} * image.bytesPerLine + std::int64_t{column} * 4)
    {}

    operator std::uint32_t() const
    {
        std::uint32_t value;
        // The bytes are copied because the address need not be aligned for a 32-bit read.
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

std::size_t HashOf(const QXPicture& picture)
{
    const auto* const bytes = reinterpret_cast<const char*>(picture.pixels.get());
    return std::hash<std::string_view>()({bytes, static_cast<std::size_t>(picture.Size())});
}

/// Never the same twice, so that a number goes on standing for one content where pictures are copied and
/// exchanged.
std::uint64_t NumberChange()
{
    // One counter serves all bitmaps and threads. The first number handed out is 1, so 0 never
    // stands for a change.
    static std::atomic<std::uint64_t> last = 0;
    return ++last;
}

} // namespace

bool QXBitmapData::QXBitmapSlot::IsAsLoaded() const
{
    // Where a hash was noted, the whole picture is hashed again to compare. That way writes
    // through the pointer from SlotPixels show up too, though nothing reports them to the slot.
    return !picture.IsEmpty() && file.contentHash.has_value() && *file.contentHash == HashOf(picture);
}

void QXBitmapData::QXBitmapSlot::NotePicture()
{
    file.contentHash = HashOf(picture);
}

void QXBitmapData::QXBitmapSlot::ChangeForm(QXPicture&& changed)
{
    // Has to be asked before the picture is replaced. The new pixels hash differently although
    // they show the same picture, so the hash is noted again below; a picture that was painted on
    // stays without a match.
    const bool wasAsLoaded = IsAsLoaded();
    file.isResized = file.isResized || changed.desc.width != picture.desc.width ||
                     changed.desc.height != picture.desc.height;
    picture = std::move(changed);
    if (wasAsLoaded)
        NotePicture();
}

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
    // Copying onto itself would drop the pictures before they could be read.
    if (&source == this)
        return;
    // Emptied first, since a movie that can't be opened is kept by its name only where there are
    // no pictures.
    DropPictures();
    if (source.movie != nullptr) {
        OpenMovie(source.MovieFileName());
        SelectSlot(source.CurrentSlot());
    }
    slots.clear();
    for (const QXBitmapSlot& slot : source.slots)
        slots.push_back({QXCopyPicture(slot.picture), slot.file});
    saveFormat = QXCopyBitmapSettings(source.saveFormat.get());
    // Comes last, because the steps above change size, flags and change numbers. The copied
    // numbers equal those of the source, as both stand for the same content.
    state = source.state;
}

// Slots

int QXBitmapData::SlotCount() const
{
    // A movie that can't be read counts no slots, whatever the list holds.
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
    // While there is a movie, each index leads to slot 0, so callers needn't know the frame
    // number.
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
    // The frame on show is accepted without being read again.
    if (movie != nullptr)
        return movie->reader != nullptr && (index == movie->frame || ShowFrame(index));
    if (!HasSlot(index))
        return false;
    if (index != state.currentSlot) {
        state.currentSlot = index;
        // Cube maps and volumes show their slots together, so choosing another current slot
        // doesn't change what is seen.
        if (ShowsOneSlot())
            AddBitmapFlags(QXBitmapDataFlags::Changed);
    }
    return true;
}

bool QXBitmapData::ShowsOneSlot() const
{
    return (state.flags & (QXBitmapDataFlags::CubeMap | QXBitmapDataFlags::Volume)) == 0;
}

/// After slots were removed.
void QXBitmapData::KeepCurrentSlotInside()
{
    if (slots.empty())
        AddBitmapFlags(QXBitmapDataFlags::Invalid);
    if (state.currentSlot == 0 || HasSlot(state.currentSlot))
        return;
    // With three slots left and slot 5 current, slot 2 becomes current. For an empty list the
    // index stops at 0 instead of -1.
    state.currentSlot = std::max(static_cast<int>(slots.size()) - 1, 0);
    AddBitmapFlags(QXBitmapDataFlags::Changed);
}

void QXBitmapData::DropPictures()
{
    movie.reset();
    slots.clear();
    KeepCurrentSlotInside();
    state.width = state.height = -1;
    // No pictures are left to convert, so this just works out the format that the next ones start
    // from.
    HoldIn(state.storedPixelFormat);
    AddBitmapFlags(QXBitmapDataFlags::Changed | QXBitmapDataFlags::FormatChanged);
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
    // Removing a slot before the current one moves the later ones up: with slot 3 of five current,
    // removing slot 1 puts the former slot 4 under index 3.
    if (index <= state.currentSlot)
        AddBitmapFlags(QXBitmapDataFlags::Changed);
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
        // Gaps before the index are filled with empty slots: naming slot 4 in a list of two makes
        // it five long.
        slots.resize(index + 1);
        RemoveBitmapFlags(QXBitmapDataFlags::Invalid);
        AddBitmapFlags(QXBitmapDataFlags::Changed);
    }
    // The hash goes along with the old name, so pixels still in the slot don't count as those of
    // the new file.
    slots[index].file = {name, {}, false};
    return true;
}

const char* QXBitmapData::SlotFileName(int index) const
{
    return HasSlot(index) ? slots[index].file.name.CStr() : nullptr;
}

std::uint8_t* QXBitmapData::SlotPixels(int index)
{
    QXBitmapSlot* const slot = FindSlot(index);
    return slot != nullptr ? slot->picture.pixels.get() : nullptr;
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
    // Name and hash stay with the slot; just the pixels go.
    slot->picture = {};
    return true;
}

std::uint32_t QXBitmapData::PixelAt(int column, int row, int index) const
{
    // FindSlot would put the current slot in place of an index that is too high. Here only a
    // negative one may mean that.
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
        // Skips the full rows of blocks above, then the blocks to the left. For column 9 and row 6
        // that is one row of blocks and two more blocks, and the pixel is then at column 1, row 2
        // of the 4 × 4 part.
        part.image += CompressedSize(format, image.width, row - row % BlockWidth) +
                      CompressedSize(format, column - column % BlockWidth, BlockWidth);
        column %= BlockWidth;
        row %= BlockWidth;
    } else {
        part.width = part.height = 1;
        // With 24 bits for each pixel, column 5 starts 15 bytes into its row.
        part.image += std::int64_t{row} * image.bytesPerLine + column * std::int64_t{image.bitsPerPixel} / 8;
        column = row = 0;
    }
    const QXPicture converted = QXConvertPicture(part, JxPixelFormats::Argb8888);
    return converted.IsEmpty() ? 0 : std::uint32_t{Pixel(converted.desc, column, row)};
}

std::uint32_t QXBitmapData::ShownAlphaAt(int column, int row, int slot) const
{
    if (!HasSlotPixels(slot))
        return Opaque;
    const std::uint32_t pixel = PixelAt(column, row, slot);
    // With a key colour the picture's own alpha is ignored, and the answer is either 0 or 255.
    if (!IsKeyColorEnabled())
        return pixel >> 24;
    return IsKeyColor(pixel) ? 0 : Opaque;
}

void QXBitmapData::DescribeSlotImage(JxImageDesc& image) const
{
    image = {};
    JxImageDescForPixelFormat(state.currentPixelFormat, image);
    image.width = state.width;
    image.height = state.height;
    image.bytesPerLine = static_cast<int>(std::int64_t{state.width} * image.bitsPerPixel / 8);
}

// How pictures are held

/// The format in which pictures can be held of which one is wanted: 32-bit ARGB where the storage mode leaves
/// no choice, where it takes no more room, as whoever paints expects it then, or where a picture in memory
/// would lose by the wanted one. That of a slot that is about to get another doesn't count.
JxPixelFormat QXBitmapData::FindSafeFormat(JxPixelFormat wanted, int replacedSlot) const
{
    // The range is tested first, so the record is looked up for plain formats only.
    const bool takesRoomOfArgb =
        wanted <= JxPixelFormats::LastPlain && JxGetPixelFormatRecord(wanted).bitsPerPixel == 32;
    // A format in which a single pixel takes up no bytes can't hold a picture.
    if (state.storageMode == QXBitmapStorageMode::Procedural || takesRoomOfArgb ||
        QXPictureSize(1, 1, wanted) == 0)
        return JxPixelFormats::Argb8888;
    // One picture that would lose decides for all, since the slots share one format. Empty slots
    // have no say.
    for (int i = 0; i < static_cast<int>(slots.size()); ++i) {
        const QXPicture& picture = slots[i].picture;
        if (i != replacedSlot && !picture.IsEmpty() && !QXHoldsAllOf(wanted, picture.Format()))
            return JxPixelFormats::Argb8888;
    }
    return wanted;
}

/// Brings all pictures into the format that is safe for them. False, with nothing changed, when one can't be
/// converted.
bool QXBitmapData::HoldIn(JxPixelFormat wanted)
{
    const JxPixelFormat format = FindSafeFormat(wanted);
    // Converted pictures wait here until each has succeeded, so a failure halfway leaves the slots
    // in their common format.
    std::vector<QXPicture> converted(slots.size());
    for (std::size_t i = 0; i < slots.size(); ++i) {
        const QXPicture& picture = slots[i].picture;
        if (picture.IsEmpty() || picture.Format() == format)
            continue;
        // The picture in memory is converted only when LoadWholePicture brings nothing.
        converted[i] = LoadWholePicture(slots[i], format);
        if (converted[i].IsEmpty())
            converted[i] = QXConvertPicture(picture.desc, format);
        if (converted[i].IsEmpty())
            return false;
    }
    for (std::size_t i = 0; i < slots.size(); ++i)
        if (!converted[i].IsEmpty())
            slots[i].ChangeForm(std::move(converted[i]));
    state.currentPixelFormat = format;
    return true;
}

/// Whether the size of the pictures follows that of a new one in the slot.
bool QXBitmapData::TakesSizeOf(int slot) const
{
    // Another slot with pixels fixes the size, as all slots share it.
    for (int i = 0; i < static_cast<int>(slots.size()); ++i)
        if (i != slot && !slots[i].picture.IsEmpty())
            return false;
    // In a list of several empty slots, a known size still binds the new picture, unless the
    // bitmap is marked invalid.
    return HasBitmapFlags(QXBitmapDataFlags::Invalid) || (slots.size() <= 1 && slot == 0) ||
           state.width < 0 || state.height < 0;
}

/// Puts a picture into a slot, which is added where it is missing, and brings all into the format.
bool QXBitmapData::PutPicture(int slot, QXPicture&& picture, JxPixelFormat format)
{
    // Read now, because the swap below leaves the slot's former picture in this variable.
    const int width = picture.desc.width;
    const int height = picture.desc.height;
    const bool hasOtherSize = width != state.width || height != state.height;
    if (picture.IsEmpty() || slot < 0 || (movie != nullptr && slot != 0) ||
        (hasOtherSize && !TakesSizeOf(slot)))
        return false;
    const std::size_t countBefore = slots.size();
    if (!HasSlot(slot))
        slots.resize(slot + 1);
    std::swap(slots[slot].picture, picture);
    if (!HoldIn(format)) {
        // Gives the slot its former picture and the caller the new one back, then removes slots
        // that were added above.
        std::swap(slots[slot].picture, picture);
        slots.resize(countBefore);
        return false;
    }
    // The name stays, but without a hash the picture doesn't count as that of the file.
    slots[slot].file = {slots[slot].file.name, {}, false};
    state.width = width;
    state.height = height;
    RemoveBitmapFlags(QXBitmapDataFlags::Invalid);
    AddBitmapFlags(QXBitmapDataFlags::Changed | (hasOtherSize ? +QXBitmapDataFlags::FormatChanged : 0));
    return true;
}

bool QXBitmapData::CreateSlotImage(int newWidth, int newHeight, int bitsPerPixel, int slot)
{
    if (slot < 0)
        return false;
    if (newWidth <= 0 || newHeight <= 0) {
        if (TakesSizeOf(slot))
            AddBitmapFlags(QXBitmapDataFlags::Invalid);
        return false;
    }
    // It is going to be painted: only plain pixels can be, and they have the depth that was asked for.
    const bool canBePainted =
        state.currentPixelFormat <= JxPixelFormats::LastPlain &&
        bitsPerPixel <= static_cast<int>(JxGetPixelFormatRecord(state.currentPixelFormat).bitsPerPixel);
    // A 16-bit format serves a request for 16 bits, while one for 24 gets 32-bit ARGB, as does any
    // request while the current format isn't a plain one.
    const JxPixelFormat format = canBePainted ? state.currentPixelFormat : +JxPixelFormats::Argb8888;
    QXPicture picture(newWidth, newHeight, format);
    if (picture.IsEmpty())
        return false;
    std::memset(picture.pixels.get(), 0, picture.Size());
    // The zeros are black but also transparent, so the alpha has to be raised afterwards.
    JxFillImageAlpha(picture.desc, Opaque);
    return PutPicture(slot, std::move(picture), format);
}

bool QXBitmapData::SetSlotImage(int slot, QXPicture&& picture)
{
    return PutPicture(slot, std::move(picture), state.currentPixelFormat);
}

void QXBitmapData::SetImageSize(int newWidth, int newHeight)
{
    const bool hasPixels =
        std::ranges::any_of(slots, [](const QXBitmapSlot& slot) { return !slot.picture.IsEmpty(); });
    // Pixels in memory have a size of their own, which the state must go on matching.
    if (hasPixels)
        return;
    state.width = newWidth;
    state.height = newHeight;
}

bool QXBitmapData::Resize(int newWidth, int newHeight)
{
    if (movie != nullptr || slots.empty() || state.width <= 0 || state.height <= 0 || newWidth <= 0 ||
        newHeight <= 0)
        return false;
    if (newWidth == state.width && newHeight == state.height)
        return true;
    // In this mode pictures are loaded again from their files, which still have the old size.
    if (state.storageMode == QXBitmapStorageMode::Discard) {
        if (context != nullptr)
            context->OutputToConsole(
                "Image can not be resized in discard mode. Resize the source image file.", true);
        return false;
    }

    // All slots are resampled before the first is replaced, so an early return leaves no mix of
    // sizes.
    std::vector<QXPicture> resized;
    for (int i = 0; i < static_cast<int>(slots.size()); ++i) {
        // The pixels may be out of memory, and resampling needs them as its source.
        BringBackPixels(i);
        QXPicture picture(newWidth, newHeight, JxPixelFormats::Argb8888);
        if (picture.IsEmpty())
            return false;
        const QXPicture& old = slots[i].picture;
        // The source has to be in 32-bit ARGB like the target. This stays empty when the slot can
        // be used as it is.
        const QXPicture converted = old.IsEmpty() || old.Format() == JxPixelFormats::Argb8888
                                        ? QXPicture()
                                        : QXConvertPicture(old.desc, JxPixelFormats::Argb8888);
        // A slot that can't be resampled is filled with opaque black, so that it gets a picture of
        // the new size like the others.
        if (!JxResizeImage(converted.IsEmpty() ? old.desc : converted.desc, picture.desc))
            for (int row = 0; row < newHeight; ++row)
                for (int column = 0; column < newWidth; ++column)
                    Pixel(picture.desc, column, row) = OpaqueBlack;
        resized.push_back(std::move(picture));
    }
    // ChangeForm keeps the tie to the file and notes that the size has changed since loading.
    for (std::size_t i = 0; i < slots.size(); ++i)
        slots[i].ChangeForm(std::move(resized[i]));
    state.width = newWidth;
    state.height = newHeight;
    state.currentPixelFormat = JxPixelFormats::Argb8888;
    AddBitmapFlags(QXBitmapDataFlags::Changed | QXBitmapDataFlags::FormatChanged);
    return true;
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
    // Without a context there is no global setting to ask, so raw data is assumed.
    return context != nullptr ? context->GetBitmapSaveOptions() : QXBitmapSaveMode::RawData;
}

bool QXBitmapData::KeepsOriginalFiles() const
{
    const QXBitmapSaveMode mode = EffectiveSaveMode();
    return mode == QXBitmapSaveMode::ReferenceFiles || mode == QXBitmapSaveMode::IncludeFiles;
}

bool QXBitmapData::SetStorageMode(QXBitmapStorageMode mode)
{
    if (mode == state.storageMode)
        return false;
    state.storageMode = mode;
    if (movie == nullptr && mode == QXBitmapStorageMode::Discard) {
        for (QXBitmapSlot& slot : slots) {
            if (slot.picture.IsEmpty())
                ResolveFileName(slot.file.name);
            else
                FindInFile(slot); // the name may lead to another picture by now
        }
    }
    const bool keepsFiles = KeepsOriginalFiles();
    // Comes before HoldIn: pixels that are let go no longer count in FindSafeFormat, which may
    // then accept the stored format.
    if (keepsFiles)
        DropReloadablePixels(state.currentSlot);
    HoldIn(state.storedPixelFormat);
    if (keepsFiles)
        AddBitmapFlags(QXBitmapDataFlags::Changed | QXBitmapDataFlags::FormatChanged);
    // Tells whether original files are kept, not whether the mode changed.
    return keepsFiles;
}

void QXBitmapData::SetStoredPixelFormat(JxPixelFormat format)
{
    if (format == state.storedPixelFormat)
        return;
    state.storedPixelFormat = format;
    // In procedural mode pictures are held as 32-bit ARGB whatever the stored format, so loading
    // them again would gain nothing.
    if (KeepsOriginalFiles() && state.storageMode != QXBitmapStorageMode::Procedural)
        DropReloadablePixels(state.currentSlot);
    HoldIn(format);
    AddBitmapFlags(QXBitmapDataFlags::Changed | QXBitmapDataFlags::FormatChanged);
}

void QXBitmapData::AddBitmapFlags(std::uint32_t bits)
{
    state.flags |= bits;
    // A new number is drawn even if the flag was set before. FormatChanged brings both numbers to
    // the same value, say 7; Changed alone may then take content to 8 and leave format at 7.
    if ((bits & (QXBitmapDataFlags::Changed | QXBitmapDataFlags::FormatChanged)) != 0)
        state.changes.content = NumberChange();
    if ((bits & QXBitmapDataFlags::FormatChanged) != 0)
        state.changes.format = state.changes.content;
}

bool QXBitmapData::MarkChanged(int /*slot*/)
{
    AddBitmapFlags(QXBitmapDataFlags::Changed);
    return true;
}

void QXBitmapData::SetKeyColor(std::uint32_t color)
{
    // While the key colour is off it doesn't affect what is shown, so a new value isn't marked as
    // a change.
    if (IsKeyColorEnabled() && color != state.keyColor)
        AddBitmapFlags(QXBitmapDataFlags::Changed);
    state.keyColor = color;
}

void QXBitmapData::EnableKeyColor(bool on)
{
    if (on == IsKeyColorEnabled())
        return;
    // The early return has made sure that the flag differs from the wanted state, so toggling is
    // enough.
    state.flags ^= QXBitmapDataFlags::KeyColor;
    AddBitmapFlags(QXBitmapDataFlags::Changed);
}

bool QXBitmapData::IsKeyColor(std::uint32_t pixel) const
{
    // The mask has no alpha byte. With a key colour of 0x00FF00, the pixel 0x8001FE01 matches as
    // well, as both come to 0x00FE00.
    return (pixel & KeyColorMask) == (state.keyColor & KeyColorMask);
}

void QXBitmapData::ApplyKeyColor(const JxImageDesc& image) const
{
    if (!Has32BitPixels(image))
        return;
    for (int row = 0; row < image.height; ++row) {
        for (int column = 0; column < image.width; ++column) {
            Pixel pixel(image, column, row);
            // With the key colour 0xFF00FF, 0x80FF00FF becomes 0x00FE00FE, while 0x80123457
            // becomes 0xFF123456.
            pixel = (pixel & KeyColorMask) | (IsKeyColor(pixel) ? 0 : AlphaMask);
        }
    }
}

void QXBitmapData::SetPickThreshold(std::uint32_t threshold)
{
    state.pickThreshold = threshold;
    // Picks read the picture, which may have been let go.
    if (threshold != 0 && state.width > 0 && ShowsOneSlot())
        BringBackPixels(-1);
}

void QXBitmapData::ClearBorderAlpha(const JxImageDesc& image)
{
    AddBitmapFlags(QXBitmapDataFlags::BorderCleared);
    if (!Has32BitPixels(image))
        return;
    const auto clear = [&](int column, int row) {
        Pixel pixel(image, column, row);
        pixel = pixel & ~AlphaMask;
    };
    // Corners are cleared twice, which does no harm. A picture one pixel wide loses the alpha of
    // all its pixels.
    for (int row = 0; row < image.height; ++row) {
        clear(0, row);
        clear(image.width - 1, row);
    }
    for (int column = 0; column < image.width; ++column) {
        clear(column, 0);
        clear(column, image.height - 1);
    }
}

int QXBitmapData::PictureMemorySize() const
{
    constexpr int BytesPerBlock = 16;
    constexpr int BytesPerEntry = 4;
    constexpr int BytesPerPixel = 4;

    const std::int64_t slotCount = static_cast<std::int64_t>(slots.size());
    std::int64_t size = 0;
    if (movie != nullptr) {
        // A movie counts as a single frame, however many it has.
        size = QXPictureSize(state.width, state.height, state.currentPixelFormat);
    } else if (context != nullptr && context->IsSaving()) {
        // While saving, pictures count as raw 32-bit data, even those out of memory: two slots of
        // 256 × 256 come to 524288 bytes, plus 4 for each slot below. Where original files are
        // kept, just those entries count.
        if (!KeepsOriginalFiles() && state.width > 0 && state.height > 0)
            size = std::int64_t{state.width} * state.height * BytesPerPixel * slotCount;
    } else {
        for (const QXBitmapSlot& slot : slots)
            if (!slot.picture.IsEmpty())
                size += slot.picture.Size() + BytesPerBlock;
    }
    if (movie == nullptr)
        size += BytesPerEntry * slotCount;
    // The sum is kept in 64 bits and cut to the largest int, as a plain cast could turn a huge one
    // negative.
    return static_cast<int>(std::min<std::int64_t>(size, std::numeric_limits<int>::max()));
}

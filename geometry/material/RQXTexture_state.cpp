/*
 * Writes a texture's state into a chunk of tagged sections and reads it back, for scene files and
 * for captures in memory. SaveState extends the chunk of the base class with pictures, options, a
 * packed main section and the mip levels, and leaves out storage mode and pick threshold at their
 * usual values. LoadState runs the base class first, then picks the layout by object version. The
 * order of reading matters: the pixel format has to be known before the pictures, and the pictures
 * before the slot number and the mip levels.
 */
#include "geometry/material/RQXTexture.h"

#include "Sources/QXResult.h"
#include "Sources/QXScopedValue.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectState.h"

#include <algorithm>
#include <vector>

namespace {

struct Sections
{
    enum : std::uint32_t
    {
        SaveFormat = 0x80000,
        PickThreshold = 0x200000,
        UserMipLevels = 0x400000,
        StorageMode = 0x800000,
        Main = 0xFFF000,
        OtherMain = 0x2FF000, ///< as some files name it
        // Before object version 5
        OldCurrentSlot = 0x2000,
        OldKeyColor = 0x8000,
        OldFormats = 0x40000,
    };
};

// Handed to the bitmap code for saving and for loading alike, so files stay readable only while
// these tags and their order are kept.
constexpr QXBitmapSectionTags PictureTags = {0x1000, 0x100000, 0x20000, 0x10000, 0x4000};

/// Save flags without which a capture holds only the object.
constexpr std::uint32_t AnyContent = 0xFFF000;

/// First word of the main section. Behind it stand the key colour, the current slot when there are several,
/// and the stored pixel format when there is one; older files leave out more.
struct MainWord
{
    enum : std::uint32_t
    {
        MipmapMask = 0xFF,
        KeyColor = 0x100,
        HasPixelFormat = 0x200,
        CubeMap = 0x400,
        Volume = 0x800,
        SaveModeMask = 0xFF,
    };
    static constexpr int SaveModeShift = 16;
};

// Chunks with a lower object version go through LoadOldSections instead.
constexpr int MainSectionVersion = 5;
constexpr int LongestMainSection = 4; // words

constexpr JxPixelFormat UnknownFormatReplacement = JxPixelFormats::Argb1555;

/// Reads the pixel format of an image description, with or without its size in front.
JxPixelFormat FetchPixelFormatOfDescription(QXChunk& chunk)
{
    // Some descriptions repeat their size as their own first word. When the word after the size
    // equals it, it is skipped; the check for words left comes first so that nothing is read past
    // the end.
    const std::uint32_t size = chunk.FetchDword();
    if (chunk.WordsLeft() > 0 && *chunk.ReadAddress() == size)
        chunk.SkipWords(1);
    JxImageDesc image;
    // Each fetch moves the reading position on, so these lines have to stay in the order of the
    // stored fields.
    image.format = chunk.FetchDword();
    chunk.SkipWords(3); // width, height and bytes per line
    image.bitsPerPixel = chunk.FetchDword();
    image.redMask = chunk.FetchDword();
    image.greenMask = chunk.FetchDword();
    image.blueMask = chunk.FetchDword();
    image.alphaMask = chunk.FetchDword();
    return JxPixelFormatOfImage(image);
}

} // namespace

// Saving

std::unique_ptr<QXChunk> RQXTexture::SaveState(QXSceneFile* file, std::uint32_t saveFlags)
{
    std::unique_ptr<QXChunk> base = QXTexture::SaveState(file, saveFlags);
    // A capture without content flags ends with the base state. A save to a file gets the
    // texture's sections whatever the flags are.
    if (file == nullptr && (saveFlags & AnyContent) == 0)
        return base;

    std::unique_ptr<QXChunk> chunk = QXContinueState(std::move(base), QXClassIds::Texture, file);
    SaveToChunk(*chunk, file, PictureTags);
    // The usual value is left out; LoadState puts Procedural back when a capture has no such
    // section.
    if (StorageMode() != QXBitmapStorageMode::Procedural) {
        chunk->BeginSection(Sections::StorageMode);
        chunk->PutInt(static_cast<std::int32_t>(StorageMode()));
    }
    if (PickThreshold() != 0) {
        chunk->BeginSection(Sections::PickThreshold);
        chunk->PutDword(PickThreshold());
    }

    const bool hasPixelFormat = StoredPixelFormat() != JxPixelFormats::Unknown;
    chunk->BeginSection(Sections::Main);
    // With mipmap mode -1, key colour on, a pixel format and save mode 2, the parts are 0xFF,
    // 0x100, 0x200 and 0x20000, so the word is 0x203FF.
    chunk->PutDword(
        (static_cast<std::uint32_t>(mipmapMode) & MainWord::MipmapMask) |
        (IsKeyColorEnabled() ? +MainWord::KeyColor : 0) | (hasPixelFormat ? +MainWord::HasPixelFormat : 0) |
        (HasBitmapFlags(QXBitmapDataFlags::CubeMap) ? +MainWord::CubeMap : 0) |
        (HasBitmapFlags(QXBitmapDataFlags::Volume) ? +MainWord::Volume : 0) |
        (static_cast<std::uint32_t>(SaveMode()) & MainWord::SaveModeMask) << MainWord::SaveModeShift);
    chunk->PutDword(KeyColor());
    // Left out for a single slot. The reader tells from the slot count whether the word is there,
    // so this condition and the one in LoadMainSection must agree.
    if (SlotCount() > 1)
        chunk->PutInt(CurrentSlot());
    if (hasPixelFormat)
        chunk->PutDword(StoredPixelFormat());

    if (SaveFormat() != nullptr) {
        const QXStoredBitmapSettings stored = QXPackBitmapSettings(*SaveFormat());
        chunk->BeginSection(Sections::SaveFormat);
        chunk->PutBlock(stored.size, stored.bytes);
    }
    // Levels that no longer fit the picture are not saved, as the search gives null for them.
    if (const std::vector<QXPicture>* const levels = FindUserMipLevels()) {
        chunk->BeginSection(Sections::UserMipLevels);
        chunk->PutInt(static_cast<int>(levels->size()));
        for (const QXPicture& level : *levels)
            chunk->PutRawBitmap(&level.desc);
    }
    // The flag is false for a derived class that reports a class id of its own.
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::Texture);
}

// Loading

QXResult RQXTexture::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    QXTexture::LoadState(chunk, file);
    // States leave out what has its usual value. The storage mode of a loaded file follows the settings.
    const bool isReset = file == nullptr && chunk->FindSection(Sections::Main);
    if (chunk->FindSection(Sections::StorageMode))
        SetStorageMode(static_cast<QXBitmapStorageMode>(chunk->FetchInt()));
    else if (isReset)
        SetStorageMode(QXBitmapStorageMode::Procedural);
    // Only a capture with a main section resets these, so that undoing a change also clears a
    // threshold or levels set since. A file leaves them alone.
    if (isReset) {
        SetPickThreshold(0);
        SetUserMipLevels(false);
    }
    if (chunk->ObjectVersion() >= MainSectionVersion) {
        LoadMainSection(*chunk);
        LoadUserMipLevels(*chunk);
        if (chunk->FindSection(Sections::PickThreshold))
            SetPickThreshold(chunk->FetchDword());
        if (chunk->FindSection(Sections::SaveFormat))
            LoadSaveFormat(*chunk);
    } else
        LoadOldSections(*chunk);
    // Runs after both layouts, so a format word out of range never stays in the texture, wherever
    // it came from.
    if (StoredPixelFormat() > JxPixelFormats::LastFormatWord)
        SetStoredPixelFormat(UnknownFormatReplacement);
    // Waits until everything is read, since the pictures and the format may each have changed the
    // stamp.
    ReleaseOldVideoMemory();
    return chunk->LoadResult();
}

void RQXTexture::LoadMainSection(QXChunk& chunk)
{
    int size = chunk.FindSectionWithSize(Sections::Main);
    if (size < 0)
        size = chunk.FindSectionWithSize(Sections::OtherMain);
    // Without a main section only the pictures are read; mipmap mode, flags and key colour stay as
    // they are.
    if (size <= 0)
        return LoadFromChunk(chunk, PictureTags);

    const std::uint32_t states = chunk.FetchDword();
    // A section of 16 bytes has four words, so three follow the first. Longer sections are cut to
    // that, and shorter ones give fewer words, which are sorted out below.
    std::vector<std::uint32_t> words(std::min(size / 4, LongestMainSection) - 1);
    for (std::uint32_t& word : words)
        word = chunk.FetchDword();
    // The pixels are read in the stored format, and how many slots there are decides about the other words.
    if (!words.empty() &&
        ((states & MainWord::HasPixelFormat) != 0 || words.size() == LongestMainSection - 1)) {
        // The format is the last word, so it is taken off first. What remains is the key colour,
        // the current slot, or both.
        SetStoredPixelFormat(words.back());
        words.pop_back();
    }
    // A saved -1 comes back as 255. It still counts as on, and UploadTo turns it into -1 again.
    mipmapMode = states & MainWord::MipmapMask;
    SetSaveMode(static_cast<QXBitmapSaveMode>(states >> MainWord::SaveModeShift & MainWord::SaveModeMask));
    LoadFromChunk(chunk, PictureTags);

    // Cleared first, because the texture may have been a cube map or a volume before this state
    // was loaded.
    RemoveBitmapFlags(QXBitmapDataFlags::CubeMap | QXBitmapDataFlags::Volume);
    AddBitmapFlags(QXBitmapDataFlags::Changed);
    if ((states & MainWord::CubeMap) != 0) {
        SetSlotCount(CubeFaceCount);
        AddBitmapFlags(QXBitmapDataFlags::CubeMap);
    } else if ((states & MainWord::Volume) != 0)
        AddBitmapFlags(QXBitmapDataFlags::Volume);
    EnableKeyColor((states & MainWord::KeyColor) != 0);

    // Two words are the key colour and then the slot. A single word is the key colour when there
    // are fewer than two slots, and the slot number otherwise.
    const bool hasKeyColor = words.size() > 1 || (words.size() == 1 && SlotCount() < 2);
    if (hasKeyColor)
        SetKeyColor(words.front());
    const bool hasCurrentSlot = words.size() > (hasKeyColor ? 1 : 0);
    SelectSlot(hasCurrentSlot ? static_cast<int>(words.back()) : 0);
}

void RQXTexture::LoadUserMipLevels(QXChunk& chunk)
{
    const QXScopedValue<int> loadedMode(mipmapMode, mipmapMode); // which new levels would change
    // The levels are made blank from the size of the current picture, so the pictures must be
    // loaded by now.
    if (!chunk.FindSection(Sections::UserMipLevels) || !SetUserMipLevels(true))
        return;
    // A different count means levels of another size; the blank ones then stay.
    if (chunk.FetchInt() != static_cast<int>(userMipLevels->size()))
        return;
    for (QXPicture& level : *userMipLevels) {
        QXPicture loaded = chunk.FetchRawBitmap();
        // A level of the wrong size stays blank, but it has been fetched, so the ones behind it
        // are still read from the right place.
        if (loaded.desc.width == level.desc.width && loaded.desc.height == level.desc.height)
            level = std::move(loaded);
    }
}

void RQXTexture::LoadSaveFormat(QXChunk& chunk)
{
    std::unique_ptr<std::uint8_t[]> block;
    const int size = chunk.FetchBlock(block);
    SetSaveFormat(QXConvertSavedBitmapSettings(block.get(), size).get());
}

void RQXTexture::LoadOldSections(QXChunk& chunk)
{
    LoadFromChunk(chunk, PictureTags);
    if (chunk.FindSection(Sections::OldKeyColor)) {
        SetKeyColor(chunk.FetchDword());
        EnableKeyColor(chunk.FetchInt() != 0);
    }
    if (chunk.FindSection(Sections::OldCurrentSlot))
        SelectSlot(chunk.FetchInt());
    const int formatsSize = chunk.FindSectionWithSize(Sections::OldFormats);
    if (formatsSize > 0) {
        SetMipmapped(chunk.FetchInt() != 0);
        // The first four bytes are the mipmap switch; a description follows only in a longer
        // section.
        if (formatsSize > 4)
            SetStoredPixelFormat(FetchPixelFormatOfDescription(chunk));
    }
    if (chunk.FindSection(Sections::SaveFormat)) {
        // In old files the save mode stands in front of the block under this tag, so it must be
        // fetched before LoadSaveFormat reads on.
        SetSaveMode(static_cast<QXBitmapSaveMode>(chunk.FetchInt()));
        LoadSaveFormat(chunk);
    }
}

/*
 * Turns a sprite into a chunk of tagged sections and back. A null file means a state kept in
 * memory: it holds the render options and, as far as the save flags ask, key colour and slot, but
 * adds no pictures. With a file, storage mode, pixel format, pictures and save options come along.
 * Loading looks each section up by tag and leaves a setting alone when its section is missing,
 * except for the render options, which a file load resets first. Within a section, values must be
 * fetched in the order in which they were put.
 */
#include "entities/sprites/RQXSprite.h"

#include "Sources/QXResult.h"
#include "Sources/files/QXChunk.h"
#include "Sources/objects/QXObjectCast.h"
#include "Sources/objects/QXObjectState.h"

#include <bit>

namespace {

struct Sections
{
    // In a state in memory, KeyColor and CurrentSlot also serve as bits of the save flags. The
    // others are plain tags: RenderOptions shares a bit with StorageMode and mustn't be tested as
    // a mask.
    enum : std::uint32_t
    {
        CurrentSlot = 0x10000,
        KeyColor = 0x20000,
        SharedPictures = 0x80000, ///< in old files: another sprite has the same
        SaveOptions = 0x20000000,
        PixelFormat = 0x40000000,
        StorageMode = 0x80000000,
        RenderOptions = 0x80800000,
    };
};

// Saving and loading both use this set, so a changed value would leave the pictures of existing
// files unfound.
constexpr QXBitmapSectionTags PictureTags = {0x200000, 0x10000000, 0x800000, 0x400000, 0x40000};

/// The last object version whose save format can't be read.
constexpr int LastVersionWithoutSaveFormat = 6;

// Loading takes any value but 0 as on.
constexpr std::uint32_t KeyColorOn = 2;

} // namespace

std::unique_ptr<QXChunk> RQXSprite::SaveState(QXSceneFile* file, std::uint32_t saveFlags)
{
    std::unique_ptr<QXChunk> chunk =
        QXContinueState(RQX2dEntity::SaveState(file, saveFlags), QXClassIds::Sprite, file);
    if (file != nullptr) {
        SaveToChunk(*chunk, file, PictureTags);
        // A procedural sprite gets no such section, and loading then keeps the storage mode that
        // the sprite already has.
        if (StorageMode() != QXBitmapStorageMode::Procedural) {
            chunk->BeginSection(Sections::StorageMode);
            chunk->PutInt(static_cast<std::int32_t>(StorageMode()));
        }
        chunk->BeginSection(Sections::PixelFormat);
        chunk->PutDword(StoredPixelFormat());
    }
    SaveKeyColorAndSlot(*chunk, file != nullptr ? ~0u : saveFlags);
    if (file != nullptr) {
        chunk->BeginSection(Sections::SaveOptions);
        chunk->PutInt(static_cast<std::int32_t>(SaveMode()));
        if (SaveFormat() != nullptr) {
            const QXStoredBitmapSettings stored = QXPackBitmapSettings(*SaveFormat());
            chunk->PutBlock(stored.size, stored.bytes);
        } else {
            // LoadSaveOptions fetches a block after the mode in any case, so an empty one stands
            // for no format.
            chunk->PutBlock(0, nullptr);
        }
    }
    SaveRenderOptions(*chunk, file);
    // The flag is true for a plain sprite only. A derived class with its own class id still has
    // sections to add.
    return QXEndState(std::move(chunk), ClassId() == QXClassIds::Sprite);
}

void RQXSprite::SaveKeyColorAndSlot(QXChunk& chunk, std::uint32_t saveFlags) const
{
    if ((saveFlags & Sections::KeyColor) != 0) {
        chunk.BeginSection(Sections::KeyColor);
        chunk.PutDword(KeyColor());
        chunk.PutDword(IsKeyColorEnabled() ? KeyColorOn : 0);
    }
    if ((saveFlags & Sections::CurrentSlot) != 0) {
        chunk.BeginSection(Sections::CurrentSlot);
        chunk.PutInt(CurrentSlot());
    }
}

/// Files leave out what has no effect. A state in memory takes back what others switch on later.
void RQXSprite::SaveRenderOptions(QXChunk& chunk, const QXSceneFile* file) const
{
    // Covers bits 0 to 3 and 12 to 15 of the second word. A second word of 0x00F0 gives 0 and a
    // file gets no section; 0x1000 gets one.
    constexpr std::uint32_t switchesAndReserved = 0xF00F;
    // Compiles only while the options are exactly eight bytes and trivially copyable.
    const auto words = std::bit_cast<std::array<std::uint32_t, 2>>(renderOptions);
    if (file != nullptr && (words[1] & switchesAndReserved) == 0)
        return;
    chunk.BeginSection(Sections::RenderOptions);
    chunk.PutRawBytes(sizeof(words), words.data());
}

QXResult RQXSprite::LoadState(QXChunk* chunk, QXSceneFile* file)
{
    if (chunk == nullptr)
        return QXResults::InvalidParameter;
    RQX2dEntity::LoadState(chunk, file);
    const RQXSprite* twin = nullptr;
    // Such a file holds a reference to another sprite. The sections below are then skipped and the
    // image part is copied from that sprite at the end.
    if (chunk->FindSection(Sections::SharedPictures))
        twin = QXCastObject<RQXSprite>(chunk->FetchObject(GetContext()), QXClassIds::Sprite);
    if (file == nullptr) {
        LoadKeyColorAndSlot(*chunk);
        LoadRenderOptions(*chunk);
    } else if (twin == nullptr) {
        if (chunk->FindSection(Sections::StorageMode))
            SetStorageMode(static_cast<QXBitmapStorageMode>(chunk->FetchInt()));
        if (chunk->FindSection(Sections::PixelFormat))
            SetStoredPixelFormat(chunk->FetchDword());
        LoadFromChunk(*chunk, PictureTags);
        // Follows the pictures because the slot number refers to one of them.
        LoadKeyColorAndSlot(*chunk);
        // A file without the section means that no switch was on. Without the reset, a sprite that
        // is loaded again would keep its earlier options.
        renderOptions = {};
        LoadRenderOptions(*chunk);
        if (chunk->FindSection(Sections::SaveOptions))
            LoadSaveOptions(*chunk);
        ReleaseOldVideoMemory();
    }
    if (twin != nullptr && twin != this)
        CopyImagePart(*twin);
    return chunk->LoadResult();
}

void RQXSprite::LoadKeyColorAndSlot(QXChunk& chunk)
{
    if (chunk.FindSection(Sections::KeyColor)) {
        SetKeyColor(chunk.FetchDword());
        EnableKeyColor(chunk.FetchDword() != 0);
    }
    if (chunk.FindSection(Sections::CurrentSlot))
        SelectSlot(chunk.FetchInt());
}

void RQXSprite::LoadRenderOptions(QXChunk& chunk)
{
    if (!chunk.FindSection(Sections::RenderOptions))
        return;
    std::array<std::uint32_t, 2> words;
    chunk.FetchRawBytes(sizeof(words), words.data());
    renderOptions = std::bit_cast<QXSpriteRenderOptions>(words);
}

void RQXSprite::LoadSaveOptions(QXChunk& chunk)
{
    SetSaveMode(static_cast<QXBitmapSaveMode>(chunk.FetchInt()));
    std::unique_ptr<std::uint8_t[]> block;
    const int size = chunk.FetchBlock(block);
    // The block is fetched whatever the version, but used from version 7 on.
    if (size > 0 && chunk.ObjectVersion() > LastVersionWithoutSaveFormat)
        SetSaveFormat(QXConvertSavedBitmapSettings(block.get(), size).get());
}

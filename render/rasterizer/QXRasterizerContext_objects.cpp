/*
 * Keeps a context's objects in one table for each kind, where the kind is a single bit whose
 * position selects the table. MakeObject builds a descriptor and StoreObject puts it into its
 * slot; whatever leaves a slot through StoreObject or DeleteObject goes to LetGo, which holds
 * lately drawn shared buffers back in the list of the current frame slot. BeginScene counts the
 * frames, empties the list of the slot it enters and resets that slot's dynamic buffers. Sprites
 * are grids of textures that are made and loaded tile by tile.
 */
#include "render/rasterizer/QXRasterizerContext.h"

#include "mathlib/memory/JxMemoryPools.h"
#include "render/rasterizer/QXRasterizer.h"
#include "render/rasterizer/QXRasterizerDriver.h"
#include "render/rasterizer/QXSpriteTiles.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <utility>

namespace {

using Kind = QXRasterizerObjectKind;
using Flags = QXRasterizerObjectFlags;

constexpr int ScenesOfFrame = 16;
constexpr int MinSpriteTextureWidth = 8;
// Tiles store their positions and sizes as std::int16_t, so a longer side wouldn't fit.
constexpr int MaxSpriteSide = std::numeric_limits<std::int16_t>::max();

// True for exactly one known bit. Zero and masks of several kinds are refused, as they wouldn't
// name one table.
bool IsKind(std::uint32_t kind)
{
    return std::has_single_bit(kind) && (kind & Kind::All);
}

/// Bytes of a texture with all its mip levels.
float TextureBytes(const QXTextureDesc& texture)
{
    const JxImageDesc& format = texture.format;
    const bool compressed = format.format >= JxPixelFormats::Dxt1 && format.format <= JxPixelFormats::Dxt5;
    // For the Dxt formats bytesPerLine is taken as the size of the whole picture, so the height
    // isn't multiplied in.
    std::int64_t level = std::int64_t{format.bytesPerLine} * (compressed ? 1 : format.height);
    std::int64_t bytes = level;
    // Each level has a quarter of the bytes of the one before, down to 1. A 256 x 256 texture with
    // 1024 bytes per line has 262144 bytes, and 349525 with its levels.
    if (texture.mipLevelCount != 0)
        while ((level /= 4) > 0)
            bytes += level;
    return static_cast<float>(bytes);
}

} // namespace

// Tables

QXRasterizerContext::ObjectPtr* QXRasterizerContext::SlotAt(int index, std::uint32_t kind)
{
    return IsKind(kind) ? objects[static_cast<std::size_t>(QXLowestBitIndex(kind))].GetAt(index) : nullptr;
}

// Null both when there is no such slot and when the slot is empty; use SlotAt to tell the two
// apart.
QXRasterizerObjectDesc* QXRasterizerContext::FindObject(int index, std::uint32_t kind) const
{
    const ObjectPtr* const slot = const_cast<QXRasterizerContext*>(this)->SlotAt(index, kind);
    return slot ? slot->get() : nullptr;
}

QXTextureDesc* QXRasterizerContext::TextureDescAt(int index) const
{
    return ExistingAt<QXTextureDesc>(index, Kind::Texture);
}

QXSpriteDesc* QXRasterizerContext::SpriteDescAt(int index) const
{
    return ExistingAt<QXSpriteDesc>(index, Kind::Sprite);
}

QXVertexBufferDesc* QXRasterizerContext::VertexBufferDescAt(int index) const
{
    return ExistingAt<QXVertexBufferDesc>(index, Kind::VertexBuffer);
}

QXIndexBufferDesc* QXRasterizerContext::IndexBufferDescAt(int index) const
{
    return ExistingAt<QXIndexBufferDesc>(index, Kind::IndexBuffer);
}

// The tables of all kinds get the rasterizer's size, so an index it hands out has a slot in
// whichever table it is meant for.
void QXRasterizerContext::ResizeObjectTables()
{
    for (ObjectTable& table : objects)
        table.Resize(rasterizer->GetIndexTableSize());
}

// kind must be a single valid bit; unlike SlotAt, this doesn't check it.
int QXRasterizerContext::CountObjects(std::uint32_t kind) const
{
    const ObjectTable& table = objects[static_cast<std::size_t>(QXLowestBitIndex(kind))];
    return static_cast<int>(
        std::count_if(table.begin(), table.end(), [](const auto& desc) { return desc != nullptr; }));
}

// Without a lock in the rasterizer the result is an empty guard that owns nothing, so callers can
// hold it in either case.
std::unique_lock<JxLock> QXRasterizerContext::LockObjects() const
{
    JxLock* const lock = rasterizer->GetLock();
    return lock ? std::unique_lock(*lock) : std::unique_lock<JxLock>();
}

// Making

bool QXRasterizerContext::MakeObject(int index, std::uint32_t kind, QXRasterizerObjectDesc* wanted)
{
    if (!wanted)
        return false;
    // The casts below aren't checked, so wanted must have the type that belongs to kind. A sprite
    // is described by a QXTextureDesc, not by a QXSpriteDesc.
    switch (kind) {
    case Kind::Sprite:
        return MakeSprite(index, static_cast<const QXTextureDesc&>(*wanted));
    case Kind::VertexBuffer: {
        auto buffer =
            std::make_unique<QXSoftVertexBufferDesc>(static_cast<const QXVertexBufferDesc&>(*wanted));
        buffer->flags |= Flags::Exists;
        return StoreObject(index, kind, std::move(buffer));
    }
    case Kind::IndexBuffer: {
        auto buffer = std::make_unique<QXSoftIndexBufferDesc>(static_cast<const QXIndexBufferDesc&>(*wanted));
        buffer->flags |= Flags::Exists;
        return StoreObject(index, kind, std::move(buffer));
    }
    case Kind::SharedVertexBuffer:
        return MakeSharedVertexBuffer(index, static_cast<const QXSharedVBDesc*>(wanted));
    case Kind::SharedIndexBuffer:
        return MakeSharedIndexBuffer(index, static_cast<const QXSharedIBDesc*>(wanted));
    // Textures end here too: this function makes none, and MakeSprite fails if it gets no texture
    // for its first tile.
    default:
        return false;
    }
}

// Replaces what the slot holds and takes ownership of desc, which is destroyed when there is no
// such slot.
bool QXRasterizerContext::StoreObject(int index, std::uint32_t kind, ObjectPtr desc)
{
    if (!SlotAt(index, kind))
        return false;
    // Must come before the exchange, because UnbindTexture finds the old texture through the
    // table.
    if (kind == Kind::Texture)
        UnbindTexture(index);
    LetGo(std::exchange(*SlotAt(index, kind), std::move(desc)), kind);
    return true;
}

bool QXRasterizerContext::MakeSprite(int index, const QXTextureDesc& wanted)
{
    const int width = wanted.format.width;
    const int height = wanted.format.height;
    if (!SlotAt(index, Kind::Sprite) || width <= 0 || height <= 0 || width > MaxSpriteSide ||
        height > MaxSpriteSide)
        return false;

    const QXRasterizerCapabilities& limits = driver->GetCapabilities();
    const auto columns = QXSplitSpriteSide(width, std::max(MinSpriteTextureWidth, limits.minTextureWidth),
                                           limits.maxTextureWidth);
    // Keeps tiles from being too flat for the driver: with columns 1024 wide and an aspect of at
    // most 8, rows are at least 128 high. An aspect of 0 sets no such limit.
    const int flattest = limits.maxTextureAspect > 0 ? columns[0].textureSize / limits.maxTextureAspect : 0;
    const auto rows =
        QXSplitSpriteSide(height, std::max(limits.minTextureHeight, flattest), limits.maxTextureHeight);

    auto made = std::make_unique<QXSpriteDesc>(rasterizer);
    QXSpriteDesc& sprite = *made;
    // The descriptor lives on the heap, so the reference stays good after its pointer has moved
    // into the table.
    StoreObject(index, Kind::Sprite, std::move(made));

    QXTextureDesc texture(wanted);
    for (const QXSpriteTileSpan& row : rows)
        for (const QXSpriteTileSpan& column : columns) {
            QXSpriteTile tile;
            tile.textureIndex = rasterizer->AllocateObjectIndex(Kind::Texture, true);
            tile.x = static_cast<std::int16_t>(column.start);
            tile.y = static_cast<std::int16_t>(row.start);
            // width and height are the part that shows the sprite; textureWidth and textureHeight
            // are the whole texture, which can be larger.
            tile.width = static_cast<std::int16_t>(column.size);
            tile.height = static_cast<std::int16_t>(row.size);
            tile.textureWidth = static_cast<std::uint16_t>(column.textureSize);
            tile.textureHeight = static_cast<std::uint16_t>(row.textureSize);
            sprite.tiles.PushBack(tile);

            texture.format.width = column.textureSize;
            texture.format.height = row.textureSize;
            MakeObject(tile.textureIndex, Kind::Texture, &texture);
        }

    const QXTextureDesc* const first = TextureDescAt(sprite.tiles[0].textureIndex);
    if (!first)
        return false;
    // Flags and format come from the texture that was really made, not from wanted; the size is
    // then set back from one tile to the whole sprite.
    sprite.flags = first->flags | Flags::Sprite;
    sprite.format = first->format;
    sprite.format.width = width;
    sprite.format.height = height;
    return true;
}

bool QXRasterizerContext::LoadSprite(int spriteIndex, const JxImageDesc& image)
{
    const QXSpriteDesc* const sprite = SpriteDescAt(spriteIndex);
    const std::size_t pixelBytes = image.bitsPerPixel / 8;
    // The image may be larger than the sprite, and the surplus on the right and at the bottom is
    // ignored. Fewer than 8 bits per pixel give 0 bytes and are refused.
    if (!sprite || sprite->tiles.IsEmpty() || !image.image || pixelBytes == 0 ||
        image.width < sprite->format.width || image.height < sprite->format.height)
        return false;

    const auto textureBytes = [&](const QXSpriteTile& tile) {
        return std::size_t{tile.textureWidth} * tile.textureHeight * pixelBytes;
    };
    // One scratch buffer, large enough for the largest tile, serves all tiles in turn.
    std::size_t largest = 0;
    for (const QXSpriteTile& tile : sprite->tiles)
        largest = std::max(largest, textureBytes(tile));
    const JxScratchBuffer scratch(largest);
    auto* const pixels = static_cast<std::uint8_t*>(scratch.Data());

    bool loaded = true;
    for (const QXSpriteTile& tile : sprite->tiles) {
        // The copy below fills only the sprite's part, so the rest would otherwise show the
        // previous tile or whatever the scratch memory held.
        if (tile.width < tile.textureWidth || tile.height < tile.textureHeight)
            std::memset(pixels, 0, textureBytes(tile));
        const std::size_t lineBytes = tile.textureWidth * pixelBytes;
        // Copies line by line because the two strides differ. For a tile at x = 256 with 4 bytes
        // per pixel, each source line starts 1024 bytes in.
        for (int line = 0; line < tile.height; ++line)
            std::memcpy(pixels + static_cast<std::size_t>(line) * lineBytes,
                        image.image + std::ptrdiff_t{image.bytesPerLine} * (tile.y + line) +
                            static_cast<std::size_t>(tile.x) * pixelBytes,
                        static_cast<std::size_t>(tile.width) * pixelBytes);

        JxImageDesc part = image;
        part.width = tile.textureWidth;
        part.height = tile.textureHeight;
        part.bytesPerLine = static_cast<std::int32_t>(lineBytes);
        part.image = pixels;
        // LoadTexture stands first so that the remaining tiles are still loaded after one has
        // failed.
        loaded = LoadTexture(tile.textureIndex, part, -1) && loaded;
    }
    return loaded;
}

// Deleting

bool QXRasterizerContext::DeleteObject(int index, std::uint32_t kind)
{
    const auto guard = LockObjects();
    if (!SlotAt(index, kind))
        return false;
    if (kind == Kind::Texture)
        UnbindTexture(index);
    // Out of the table first: what follows may come back here for the same object.
    ObjectPtr desc = std::move(*SlotAt(index, kind));
    // Deleting from an empty slot counts as success.
    if (!desc)
        return true;
    // The pool can't outlive its buffer. ReleasePoolOf comes back here for the same index, finds
    // the slot empty and returns.
    if ((kind & (Kind::VertexBuffer | Kind::IndexBuffer)) && (desc->flags & Flags::PoolOwned))
        ReleasePoolOf(index, kind);
    LetGo(std::move(desc), kind);
    return true;
}

// Owns desc, so anything not put on the deferred list is destroyed on return. A shared buffer that
// waits there keeps its range from being handed out again until BeginScene next enters that slot.
void QXRasterizerContext::LetGo(ObjectPtr desc, std::uint32_t kind)
{
    const bool shared = (kind & (Kind::SharedVertexBuffer | Kind::SharedIndexBuffer)) != 0;
    if (desc && shared && WasDrawnLately(static_cast<const QXSharedBufferDesc&>(*desc)))
        deferred[FrameSlot()].PushBack(std::move(desc));
}

// Takes the texture out of use as target and in all stages. It must run while the texture is still
// in its table, since stages are compared by the descriptor's address.
void QXRasterizerContext::UnbindTexture(int index)
{
    const QXRasterizerObjectDesc* const texture = FindObject(index, Kind::Texture);
    if (!texture)
        return;
    if ((texture->flags & Flags::RenderTarget) || index == targetTexture)
        SetTargetTexture(0, 0, 0, 0, 0);
    for (std::uint32_t stage = 0; stage < boundTextures.size(); ++stage) {
        if (boundTextures[stage] != texture)
            continue;
        BindTexture(0, stage);
        boundTextures[stage] = nullptr;
    }
}

// Empties the tables of the given kinds at once, without the deferral of LetGo. The slots
// themselves remain.
bool QXRasterizerContext::FlushObjects(std::uint32_t kinds)
{
    const auto guard = LockObjects();
    // Any one of the four buffer kinds is enough to end the dynamic buffers and all pools, so
    // flushing vertex buffers alone also leaves shared index buffers without a range.
    if (kinds &
        (Kind::VertexBuffer | Kind::IndexBuffer | Kind::SharedVertexBuffer | Kind::SharedIndexBuffer)) {
        DropDynamicBuffers();
        for (auto& list : deferred)
            list.Clear();
        ReleaseAllPools();
    }
    if (kinds & Kind::Texture) {
        if (targetTexture != 0)
            SetTargetTexture(0, 0, 0, 0, 0);
        // Stage 0 is unbound even when no texture is noted for it. This happens before the tables
        // are emptied, while the noted pointers are still good.
        for (std::uint32_t stage = 0; stage < boundTextures.size(); ++stage)
            if (stage == 0 || boundTextures[stage])
                BindTexture(0, stage);
        boundTextures.fill(nullptr);
    }
    for (std::size_t i = 0; i < objects.size(); ++i)
        if (kinds >> i & 1)
            for (ObjectPtr& desc : objects[i])
                desc.reset();
    return true;
}

// Frees the indexes as well, since GetDynamicVertexBuffer allocated them; with the maps empty, its
// next call allocates new ones.
void QXRasterizerContext::DropDynamicBuffers()
{
    for (auto& buffers : dynamicBuffers) {
        for (const auto& entry : buffers) {
            DeleteObject(entry.value, Kind::VertexBuffer);
            rasterizer->FreeObjectIndex(entry.value, Kind::VertexBuffer, true);
        }
        buffers.Clear();
    }
}

// Starts a new frame unless the frame is held or the scene goes into a texture. Of scenes in
// textures, the first 15 stay in the current frame and the 16th begins a new one.
bool QXRasterizerContext::BeginScene()
{
    if (frameHeld)
        return true;
    // A few pictures in textures belong to the window's next frame. Many are frames of their own: the window
    // may not be drawn at all.
    if (targetTexture != 0 && ++scenesInTextures < ScenesOfFrame)
        return true;
    scenesInTextures = 0;
    // Must come before FrameSlot is used, so that the slot emptied is the one being entered and
    // not the one just drawn from.
    ++frame;
    deferred[FrameSlot()].Clear();
    for (const auto& entry : dynamicBuffers[FrameSlot()]) {
        OnVertexBufferRecycled(entry.value);
        if (QXVertexBufferDesc* const buffer = VertexBufferDescAt(entry.value))
            buffer->usedVertexCount = 0;
    }
    return true;
}

// Any of the four pointers may be null when the caller doesn't want that figure.
float QXRasterizerContext::TextureMemoryStatistics(int* textureCount, int* spriteCount, float* textureBytes,
                                                   float* spriteBytes) const
{
    int textures = 0;
    int sprites = 0;
    float bytesOfTextures = 0.0f;
    float bytesOfSprites = 0.0f;
    for (int i = 0; i < rasterizer->GetIndexTableSize(); ++i) {
        if (const QXTextureDesc* const texture = TextureDescAt(i)) {
            ++textures;
            bytesOfTextures += TextureBytes(*texture);
        }
        if (const QXSpriteDesc* const sprite = SpriteDescAt(i)) {
            ++sprites;
            // Worked out in 64 bits, without mip levels or unused texture parts: 1024 x 512 at 16
            // bits gives 1048576 bytes.
            bytesOfSprites += static_cast<float>(std::int64_t{sprite->format.bitsPerPixel} *
                                                 sprite->format.height * sprite->format.width / 8);
        }
    }
    if (textureCount)
        *textureCount = textures;
    if (spriteCount)
        *spriteCount = sprites;
    if (textureBytes)
        *textureBytes = bytesOfTextures;
    if (spriteBytes)
        *spriteBytes = bytesOfSprites;
    return bytesOfTextures + bytesOfSprites;
}

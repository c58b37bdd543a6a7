#pragma once

#include "Sources/pictures/QXPicture.h"
#include "mathlib/containers/JxArray.h"
#include "mathlib/memory/JxAlignedAlloc.h"
#include "mathlib/memory/JxPoolObject.h"
#include "mathlib/pictures/JxImageDesc.h"
#include "render/rasterizer/QXVertexFormat.h"

#include <cstdint>
#include <memory>

class QXRasterizer;
class QXSharedBufferPool;

/// Kinds of numbered objects, one bit each: one index may stand for objects of several kinds.
struct QXRasterizerObjectKind
{
    enum : std::uint32_t
    {
        Texture = 1,
        Sprite = 2,
        VertexBuffer = 4,
        IndexBuffer = 8,
        SharedVertexBuffer = 64,
        SharedIndexBuffer = 128,
        All = 255,
    };
    static constexpr int Count = 8;
};

/// Flags of a descriptor.
struct QXRasterizerObjectFlags
{
    enum : std::uint32_t
    {
        Exists = 0x1,     ///< the context holds the object
        Buffer = 0x4,     ///< on every vertex and index buffer that is asked for
        Dynamic = 0x8,    ///< a buffer filled often
        PoolOwned = 0x10, ///< a buffer from which shared buffers take their ranges

        Managed = 0x80,       ///< the rasterizer may drop the texture and load it again
        BitmapFlag40 = 0x100, ///< flag 0x40 of the bitmap data, for rasterizers that know it
        Sprite = 0x400,
        Alpha = 0x1000,
        CubeMap = 0x2000,
        BumpMap = 0x4000,
        ColorKey = 0x10000,
        Volume = 0x100000,
        TexelCoordinates = 0x200000, ///< texture coordinates may count texels
        UserMipLevels = 0x400000,
        RenderTarget = 0x10000000, ///< the texture is being drawn into
    };
};

/// What a rasterizer context knows of one object. Callers also describe with it what they want made.
struct QXRasterizerObjectDesc : JxPoolObject
{
    std::uint32_t flags = 0; ///< QXRasterizerObjectFlags
};

struct QXTextureDesc : QXRasterizerObjectDesc
{
    JxImageDesc format; ///< with the texture's size; holds no pixels
    int depth = 0;      ///< slices of a volume texture
    int mipLevelCount = 0;

    // Kept here by whoever copies pictures into the texture
    QXPictureChanges pictures;         ///< the last ones that the copy has
    bool hasTransparentBorder = false; ///< whatever the pictures have there
};

/// One of the textures that a sprite is cut into.
struct QXSpriteTile
{
    int textureIndex = 0;
    std::int16_t x = 0; ///< in the sprite, in pixels
    std::int16_t y = 0;
    std::int16_t width = 0;
    std::int16_t height = 0;
    std::uint16_t textureWidth = 0; ///< at least the tile's
    std::uint16_t textureHeight = 0;
};

/// A picture in as many textures as it needs. Its format is that of the first tile, its size its own.
struct QXSpriteDesc : QXTextureDesc
{
    explicit QXSpriteDesc(QXRasterizer* rasterizer) : rasterizer(rasterizer) {}
    QXSpriteDesc(const QXSpriteDesc&) = delete;
    QXSpriteDesc& operator=(const QXSpriteDesc&) = delete;
    /// Gives the tiles' texture indexes back.
    ~QXSpriteDesc() override;

    JxArray<QXSpriteTile> tiles; ///< row by row
    QXRasterizer* rasterizer;
    std::uint32_t modulateColor = 0; ///< A8R8G8B8, written before the sprite is drawn
};

struct QXVertexBufferDesc : QXRasterizerObjectDesc
{
    QXVertexFormat format = 0;
    int maxVertexCount = 0;
    std::uint32_t vertexSize = 0; ///< in bytes
    int usedVertexCount = 0;

    // Kept here by whoever fills the buffer: the last changes that its vertices have; 0 for none
    std::uint32_t positionsChange = 0;
    std::uint32_t streamsChange = 0; ///< of all but the positions
};

struct QXIndexBufferDesc : QXRasterizerObjectDesc
{
    int maxIndexCount = 0; ///< of 16 bits each
    int usedIndexCount = 0;
};

/// A vertex buffer in system memory.
struct QXSoftVertexBufferDesc : QXVertexBufferDesc
{
    /// Takes over what is wanted and gets the memory for it.
    explicit QXSoftVertexBufferDesc(const QXVertexBufferDesc& wanted);

    JxAlignedPtr<std::uint8_t> memory; ///< 16-byte aligned
};

/// An index buffer in system memory.
struct QXSoftIndexBufferDesc : QXIndexBufferDesc
{
    explicit QXSoftIndexBufferDesc(const QXIndexBufferDesc& wanted);

    std::unique_ptr<std::uint16_t[]> memory;
};

/// The range that a shared buffer holds in the buffer of a pool.
struct QXPoolRange
{
    QXSharedBufferPool* pool = nullptr; ///< null when there is none, or no longer
    int first = 0;
    int length = 0; ///< may be a little more than was asked for
};

/// What shared vertex and index buffers have in common.
struct QXSharedBufferDesc : QXRasterizerObjectDesc
{
    QXSharedBufferDesc() = default;
    QXSharedBufferDesc(const QXSharedBufferDesc&) = delete;
    QXSharedBufferDesc& operator=(const QXSharedBufferDesc&) = delete;
    /// Gives the range back.
    ~QXSharedBufferDesc() override;

    QXPoolRange range;
    std::int64_t lastFrameDrawn = -1; ///< -1 for never
    /// Kept here by whoever fills the buffer: the last change that its content has; 0 for none.
    std::uint32_t contentChange = 0;
};

/// A vertex buffer that is a range of a larger one.
struct QXSharedVBDesc : QXSharedBufferDesc
{
    QXVertexFormat format = 0;
    std::uint32_t vertexSize = 0; ///< in bytes
    int vertexCount = 0;
};

/// An index buffer that is a range of a larger one.
struct QXSharedIBDesc : QXSharedBufferDesc
{
    int indexCount = 0; ///< of 16 bits each
};

#pragma once

#include "Sources/objects/QXBeObject.h"
#include "Sources/pictures/QXBitmapData.h"

class QXRasterizerContext;
class QXRenderContext;
struct JxRect;
struct QXTextureDesc;

/// False for 0 and below.
bool QXIsPowerOfTwo(int value);

/// What is left of a texture stage after a texture was put on it.
enum class QXTextureBinding : std::int32_t
{
    None = 0,
    Bound = 1,
    BoundWithAlphaTest = 2, ///< the texture has set up the alpha test itself
};

/// A picture, or the faces of a cube map, the slices of a volume or the frames of a movie, that materials put
/// on texture stages. Its pictures are in its bitmap data; once it is drawn it also has a copy in the video
/// memory of one rasterizer context, which is kept up to date when it is drawn again.
///
/// Operations answer false when they refuse.
class QXTexture : public QXBeObject, public QXBitmapData
{
public:
    explicit QXTexture(QXEngineContext* context, const char* name = nullptr)
        : QXBeObject(context, name), QXBitmapData(context)
    {}

    virtual bool Create(int width, int height, int bitsPerPixel = 32, int slot = 0) = 0;
    /// The file is looked for in the bitmap paths. Cube maps, volumes and pictures of floats keep only their
    /// file's name; false for them also while there is no render context that could load them.
    virtual bool LoadImage(const char* fileName, int slot = 0) = 0;
    virtual bool LoadMovie(const char* fileName) = 0;

    /// Clamp asks for transparent outermost pixels, so that nothing shows beyond the texture's edge.
    virtual QXTextureBinding ApplyToStage(QXRenderContext* renderContext, bool clamp, int stage) = 0;
    /// Copies the pictures into the video copy.
    virtual bool RefreshVideoMemory(bool clamp) = 0;
    /// Makes a new video copy.
    virtual bool UploadToVideoMemory(QXRenderContext* renderContext, bool clamp) = 0;
    virtual bool ReleaseVideoMemory() = 0;
    virtual bool IsInVideoMemory() const = 0;
    /// Null stands for the whole of the target or texture.
    virtual bool CopyFromRenderTarget(QXRenderContext* renderContext, const JxRect* source,
                                      const JxRect* destination, int face) = 0;

    virtual bool SetMipmapped(bool mipmapped) = 0;
    /// 0 for none; any other value is mipmapped.
    virtual int GetMipmapMode() const = 0;
    virtual bool GetVideoFormat(JxImageDesc& image) const = 0;
    virtual JxPixelFormat GetVideoPixelFormat() const = 0;
    virtual void GetSystemImageDesc(JxImageDesc& image) const = 0;

    /// Mip levels that users fill themselves, from half the texture's size downward.
    virtual bool SetUserMipLevels(bool on) = 0;
    /// Describes a level with its pixels. Level 0 is the first one below the texture itself.
    virtual bool GetUserMipLevel(int level, JxImageDesc& image) const = 0;

    /// Of the video copy, in all rasterizer contexts; 0 without a rasterizer.
    virtual int GetRasterizerIndex() const = 0;
    /// Takes QXBufferLockFlags of the rasterizer.
    virtual bool LockVideoMemory(JxImageDesc& image, int level, std::uint32_t lockFlags) = 0;
    virtual bool UnlockVideoMemory(int level) = 0;
    /// Copies the video copy into the current slot.
    virtual bool ReadBackVideoMemory() = 0;
    virtual const QXTextureDesc* GetRasterizerDesc() const = 0;
    virtual bool EnsureInVideoMemory(QXRenderContext* renderContext, bool clamp) = 0;

    /// Exchanges pictures and video copies.
    virtual void SwapContent(QXTexture& other) = 0;
    /// Copies the other texture's video copy into a slot of the same size.
    virtual bool ReadVideoMemoryOf(QXTexture& other, int slot) = 0;
};

#pragma once

#include "Sources/objects/QXMediaObject.h"
#include "Sources/pictures/QXBitmapData.h"
#include "entities/sprites/RQX2dEntity.h"
#include "render/RasterizerIndex.h"
#include "render/rasterizer/QXRenderStates.h"

class QXRasterizerContext;
struct JxColor;
struct JxIntRect;
struct QXSpriteDesc;

/// How a sprite is drawn. Files hold it as two words.
struct QXSpriteRenderOptions
{
    std::uint32_t modulateColor = 0xFFFFFFFF; ///< A8R8G8B8

    // From the lowest bit on
    std::uint32_t alphaTest : 1 = 0;
    std::uint32_t blending : 1 = 0;
    std::uint32_t modulates : 1 = 0; ///< by the colour
    std::uint32_t filtering : 1 = 0;
    std::uint32_t alphaFunction : 4 = QXCompareFunction::Greater;
    std::uint32_t sourceBlend : 4 = QXBlendFactor::SourceAlpha;
    std::uint32_t reserved : 4 = 0;
    std::uint32_t destinationBlend : 8 = QXBlendFactor::InverseSourceAlpha;
    std::uint32_t alphaReference : 8 = 0;
};
static_assert(sizeof(QXSpriteRenderOptions) == 8);

/// A picture on the screen. It is drawn without a material, from a copy in the video memory of the rasterizer
/// context that it was last drawn in. Its texture window counts in pixels of the picture.
///
/// Operations answer false when they refuse.
class RQXSprite : public RQX2dEntity, public QXBitmapData, public QXMediaObject
{
public:
    explicit RQXSprite(QXEngineContext* context, const char* name = nullptr);

    QXClassId ClassId() const override;
    std::unique_ptr<QXChunk> SaveState(QXSceneFile* file, std::uint32_t saveFlags) override;
    QXResult LoadState(QXChunk* chunk, QXSceneFile* file) override;
    int MemorySize() const override;
    QXResult CopyFrom(const QXObject& source, QXDependencyContext& walk) override;

    const QXDataReader* GetMediaReader() const override;
    QXBitmapSaveMode GetPictureSaveOption() const override { return SaveMode(); }
    QXGuid GetPictureReaderGuid() const override;
    std::vector<JxString> GetPictureFiles() const override { return ListFileNames(); }

    QXResult Draw(QXRenderContext* renderContext) override;
    void FitRectToImage() override;

    // Pictures. The entity takes over their size.

    virtual bool Create(int width, int height, int bitsPerPixel = 32, int slot = 0);
    /// The file is looked for in the bitmap paths. One that can't be loaded still gives the slot its name.
    virtual bool LoadImage(const char* fileName, int slot = 0);
    virtual bool LoadMovie(const char* fileName);
    /// Of a 32-bit picture. Negative: current slot.
    virtual bool SetPixel(int x, int y, std::uint32_t argb, int slot = -1);

    // The copy in video memory

    virtual bool RefreshVideoMemory();
    virtual bool UploadToVideoMemory(QXRenderContext* renderContext);
    virtual bool ReleaseVideoMemory();
    virtual bool IsInVideoMemory() const;
    virtual bool CopyFromRenderTarget(QXRenderContext* renderContext, const JxRect* source,
                                      const JxRect* destination);
    virtual bool GetVideoFormat(JxImageDesc& image) const;
    virtual JxPixelFormat GetVideoPixelFormat() const;
    /// The copy is cut into tiles, each in a texture of its own. The rectangle tells where the texture lies.
    virtual bool LockTileVideoMemory(int tile, JxImageDesc& image, JxIntRect& rect, std::uint32_t lockFlags);
    virtual bool UnlockTileVideoMemory(int tile);
    virtual int GetTileCount() const;

    // How it is drawn. What is switched off keeps its values.

    virtual void SetRenderOptions(const QXSpriteRenderOptions& options) { renderOptions = options; }
    virtual const QXSpriteRenderOptions& GetRenderOptions() const { return renderOptions; }
    virtual void SetAlphaTest(bool on, std::uint32_t reference = 0,
                              std::uint32_t function = QXCompareFunction::Greater);
    virtual void SetBlending(bool on, std::uint32_t source = QXBlendFactor::SourceAlpha,
                             std::uint32_t destination = QXBlendFactor::InverseSourceAlpha);
    virtual void SetFiltering(bool on) { renderOptions.filtering = on; }
    virtual void SetModulateColor(bool on, const JxColor& color);
    virtual bool IsAlphaTestEnabled() const { return renderOptions.alphaTest; }
    virtual std::uint32_t GetAlphaReference() const { return renderOptions.alphaReference; }
    virtual std::uint32_t GetAlphaFunction() const { return renderOptions.alphaFunction; }
    virtual bool IsFilteringEnabled() const { return renderOptions.filtering; }
    virtual bool IsBlendingEnabled() const { return renderOptions.blending; }
    virtual std::uint32_t GetSourceBlend() const { return renderOptions.sourceBlend; }
    virtual std::uint32_t GetDestinationBlend() const { return renderOptions.destinationBlend; }
    virtual bool IsModulateColorEnabled() const { return renderOptions.modulates; }
    virtual JxColor GetModulateColor() const;

    /// For the render manager, when a rasterizer context is about to end.
    void ForgetRasterizerContext(const QXRasterizerContext* ending);

protected:
    JxRect GetSourceRect() override;
    bool IsOpaqueAt(const QXRenderContext& renderContext, const JxVec2& point) const override;
    void SaveKeyColorAndSlot(QXChunk& chunk, std::uint32_t saveFlags) const;
    void SaveRenderOptions(QXChunk& chunk, const QXSceneFile* file) const;

private:
    void TakeImageSize(bool withTextureWindow);
    void LoadMissingPicture();
    void ReleaseOldVideoMemory();
    void CopyImagePart(const RQXSprite& source);
    QXSpriteDesc* GetVideoDesc() const;
    /// Brings the copy up to date.
    void PrepareVideoMemory(QXRenderContext& renderContext, QXRasterizerContext& target);
    void WriteStates(QXRasterizerContext& target) const;
    void LoadSaveOptions(QXChunk& chunk);
    void LoadKeyColorAndSlot(QXChunk& chunk);
    void LoadRenderOptions(QXChunk& chunk);

    QXRasterizerContext* rasterizerContext = nullptr; ///< the one that it was last drawn in; borrowed
    RasterizerIndex spriteIndex;
    QXSpriteRenderOptions renderOptions;
};
